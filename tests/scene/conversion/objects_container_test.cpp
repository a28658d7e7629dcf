/*
 * Checks what CollectChildren gathers below a root: first the nodes that each mode and skip list
 * select, then the curves of those nodes across their takes. Each test builds a small tree, runs
 * the container on it and compares its lists with names or curves fetched straight from the nodes.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/conversion/objects_container.h"
#include "nyxfilesdk/scene/scene.h"

using ObjectsContainer = SceneTest;
using Container = KNyxObjectsContainer;

TEST_F(ObjectsContainer, CollectsNodesByTheirPlace)
{
    KNyxNode* root = KNyxScene::Create(mManager, "scene")->GetRootNode();
    KNyxNode* a = Make("a", root);
    KNyxNode* a1 = Make("a1", a);
    Make("a2", a1);
    Make("a3", a1)->InheritType.Set(eRrs);
    KNyxNode* marked = Make("m", root);
    marked->SetNodeAttribute(KNyxMarker::Create(mManager, ""));
    Make("m1", marked)->InheritType.Set(eRrs);

    KArrayTemplate<int> markers;
    markers.Add(KNyxNodeAttribute::eMarker);
    const struct
    {
        Container::EMode mode;
        // A reference works here because a temporary made from {} in the braces of the aggregate
        // lives as long as cases does.
        const KArrayTemplate<int>& skip;
        const char* names;
    } cases[] = {
        {Container::eChildren, {}, "a m "},
        {Container::eAllBelow, {}, "a a1 a2 a3 m m1 "},
        {Container::eAllBelow, markers, "a a1 a2 a3 "},
        {Container::eBelowChildrenRrs, {}, "a3 m1 "},
    };
    Container container;
    for (const auto& [mode, skip, expected] : cases) {
        // One container serves all the cases, so a call must replace the nodes of the one before.
        // Skipping markers drops m and also m1 below it, though m1 has no marker itself.
        container.CollectChildren(*root, mode, skip);
        KString names;
        for (const KNyxNode* node : container.GetNodes())
            names += KString(node->GetName()) + " ";
        EXPECT_STREQ(names, expected);
        EXPECT_EQ(container.GetRootNode(), root);
    }
}

TEST_F(ObjectsContainer, CollectsTheCurvesOfAllTakes)
{
    KNyxNode* root = KNyxScene::Create(mManager, "scene")->GetRootNode();
    KNyxNode* node = Make("node", root);
    node->CreateTakeNode("Walk");
    for (const char* take : {"Default", "Walk"})
        node->LclTranslation.CreateKFCurveNode(take);
    KFCurveNode* rotation = node->LclRotation.CreateKFCurveNode("Walk");
    rotation->Delete(2);

    Container container;
    container.CollectChildren(*root, Container::eChildren);
    const KArrayTemplate<KFCurve*>& curves = container.GetTranslationCurves();
    ASSERT_EQ(curves.GetCount(), 6);
    EXPECT_EQ(curves[0], node->LclTranslation.GetKFCurve("X", "Default"));
    // Default's X, Y and Z come first, so index 5 is Walk's Z.
    EXPECT_EQ(curves[5], node->LclTranslation.GetKFCurve("Z", "Walk"));
    EXPECT_EQ(container.GetRotationCurves().GetCount(), 0) << "z is missing";
}

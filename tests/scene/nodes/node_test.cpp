/*
 * Checks the hierarchy of nodes and what hangs on them: children, attributes and materials.
 * Connections between nodes must stay free of cycles, and searches and counts must handle nodes
 * that are reached by several ways. A node with attributes has one default among them, which has
 * to survive the removal of others. A small node class that destroys itself on losing its parent
 * shows what moving a child has to withstand.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node_finder.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

/// A host's node that ends itself when it loses its parent.
class Guest : public KNyxNode
{
    NYX_OBJECT_CLASS(Guest, KNyxNode)

public:
    bool ConnecNotify(const KNyxConnectEvent& event) override
    {
        // The base class is asked first and its answer kept in a local variable, because no member
        // may be touched once Destroy has run.
        const bool isAgreed = KNyxNode::ConnecNotify(event);
        if (event.GetType() == eDisconnected && event.GetSrc() == GetRootProperty())
            Destroy();
        return isAgreed;
    }
};

NYX_REGISTER_CLASS(Guest)

using Node = SceneTest;

TEST_F(Node, BeginsWithDefaults)
{
    KNyxNode* node = Make("node");
    EXPECT_EQ(node->Visibility.Get(), 1);
    EXPECT_TRUE(node->Show.Get());
    EXPECT_EQ(node->LclScaling.Get(), nyxVectorTemplate3<double>(1));
    // There is no attribute yet, and -1 stands for that.
    EXPECT_EQ(node->GetDefaultNodeAttributeIndex(), -1);
    EXPECT_EQ(node->GetShadingMode(), KNyxNode::eShadingY);
    EXPECT_STREQ(node->GetCurrentTakeNodeName(), "Default");
    EXPECT_STREQ(node->RotationOrder.GetEnumValue(6), "Spheric XYZ");
    EXPECT_TRUE(node->LclTranslation.GetFlag(eFlagAnimatable));
    EXPECT_STREQ(node->GetFirstProperty().GetName(), "QuaternionInterpolate");
    EXPECT_EQ(node->GetLastErrorID(), KNyxNode::eNoError);
    EXPECT_EQ(node->GetTypeName(), "Null");
}

TEST_F(Node, MovesChildrenBetweenParents)
{
    KNyxNode* a = Make("a");
    KNyxNode* b = Make("b");
    KNyxNode* x = Make("x", a);
    KNyxNode* y = Make("y", a);
    // Adding a child again moves it to the end: x, y becomes y, x.
    EXPECT_TRUE(a->AddChild(x)) << "goes behind the others";
    EXPECT_EQ(a->GetChild(0), y);
    EXPECT_EQ(a->GetChild(1), x);
    EXPECT_TRUE(b->AddChild(y));
    EXPECT_EQ(y->GetParent(), b);
    EXPECT_EQ(a->GetChildCount(), 1);
    EXPECT_EQ(a->RemoveChild(x), x);
    EXPECT_EQ(x->GetParent(), nullptr);
    EXPECT_EQ(a->GetChild(0), nullptr);
    EXPECT_FALSE(a->AddChild(nullptr));
}

TEST_F(Node, MayEndWhenItLosesItsParent)
{
    mManager->RegisterNyxClass<Guest>("Guest", KNyxNode::ClassId);
    KNyxNode* a = Make("a");
    KNyxNode* b = Make("b");
    Guest* guest = Guest::Create(mManager, "guest");
    ASSERT_TRUE(a->AddChild(guest));
    // The move first takes the guest from its old parent, at which it destroys itself. The call
    // has to notice this and report failure instead of connecting it, so neither parent has a
    // child.
    EXPECT_FALSE(b->AddChild(guest));
    EXPECT_EQ(a->GetChildCount() + b->GetChildCount(), 0);
}

TEST_F(Node, IsNeverConnectedBelowItself)
{
    KNyxNode* top = Make("top");
    KNyxNode* middle = Make("middle", top);
    KNyxNode* bottom = Make("bottom", middle);
    // The last round tries to put the node below itself. A refused call must also leave the child
    // with the parent it had.
    for (KNyxNode* child : {top, middle, bottom}) {
        KNyxNode* parent = child->GetParent();
        EXPECT_FALSE(bottom->AddChild(child));
        EXPECT_EQ(bottom->GetLastErrorID(), KNyxNode::eCyclicGraph);
        EXPECT_FALSE(bottom->ConnectSrcObject(child));
        EXPECT_EQ(child->GetParent(), parent);
    }
    // Files may connect a node to several others.
    KNyxNode* other = Make("other");
    // The middle node now has a second parent. Connecting that one below the bottom node would
    // close a ring through this extra connection, so it is refused as well.
    EXPECT_TRUE(other->ConnectSrcObject(middle));
    EXPECT_FALSE(bottom->ConnectSrcObject(other));
}

TEST_F(Node, FindsTheFirstInTheOrderOfTheHierarchy)
{
    KNyxNode* root = Make("root");
    KNyxNode* x = Make("x", root);
    KNyxNode* below = Make("b", x);
    KNyxNode* beside = Make("b", root);
    // The search goes down into x before it looks at the next sibling, so the deeper node wins.
    // Without recursion just the direct children count.
    EXPECT_EQ(root->FindChild("b"), below);
    EXPECT_EQ(root->FindChild("b", false), beside);
    EXPECT_EQ(root->FindChild("B"), nullptr);
    EXPECT_EQ(root->FindChild("root"), nullptr);
    below->SetName("c");
    EXPECT_EQ(root->FindChild("b"), beside);
    // The last argument makes the search use initial names, and the renamed node still has b as
    // its initial one.
    EXPECT_EQ(root->FindChild("b", true, true), below);
    EXPECT_EQ(root->GetChildCount(true), 3);
}

TEST_F(Node, FindersCollectTheNodesThatTheyAccept)
{
    class HiddenNodes : public KNyxNodeFinder
    {
    public:
        // Resetting is left to the base class, which empties the array of accepted nodes.
        void Reset() override { KNyxNodeFinder::Reset(); }

    protected:
        bool CheckNode(KNyxNode& node) override { return !node.Show.Get(); }
    };
    KNyxNode* root = Make("root");
    KNyxNode* a = Make("a", root);
    KNyxNode* below = Make("below", a);
    KNyxNode* b = Make("b", root);
    for (KNyxNode* node : {root, below, b})
        node->SetVisibility(false);
    HiddenNodes finder;
    // This refers to the finder's own array, so it also shows the results of later calls.
    const KArrayTemplate<KNyxNode*>& found = finder.Apply(*root);
    ASSERT_EQ(found.GetCount(), 3);
    // The visible node is not accepted, but the search still goes on below it.
    EXPECT_TRUE(found[0] == root && found[1] == below && found[2] == b);
    finder.Apply(*a);
    EXPECT_EQ(found.GetCount(), 4) << "of both searches";
    finder.Reset();
    EXPECT_EQ(found.GetCount(), 0);
}

TEST_F(Node, DependsOnAllNodesAbove)
{
    KNyxNode* top = Make("top");
    KNyxNode* node = Make("node", Make("parent", top));
    // Both ids are read before the change. A node's own id stays the same when a node above it
    // moves, while the dependency id has to change.
    int own = node->GetUpdateId();
    int all = node->GetUpdateId(KNyxObject::eUpdateIdDependency);
    top->LclTranslation.Set({1, 2, 3});
    EXPECT_EQ(node->GetUpdateId(), own);
    EXPECT_NE(node->GetUpdateId(KNyxObject::eUpdateIdDependency), all);
}

TEST_F(Node, DeepAndTangledHierarchiesEnd)
{
    // Each node hangs twice below the one before, which makes more ways down than could ever be walked.
    KNyxNode* root = Make("root");
    KNyxNode* last = root;
    for (int i = 0; i < 64; ++i) {
        KNyxNode* next = Make("next", last);
        last->ConnectSrcObject(next);
        last = next;
    }
    // Two ways at each of 64 steps would make 2 to the power of 64 paths, so a node has to be
    // counted once, however it is reached.
    EXPECT_EQ(root->GetChildCount(true), 64);

    // A chain this long would also strain code that calls itself for each level. The count becomes
    // 64 + 30,000.
    for (int i = 0; i < 30'000; ++i)
        last = Make("deep", last);
    EXPECT_EQ(root->GetChildCount(true), 30'064);
    last->LclTranslation.Set({1, 2, 3});
    // The nodes above are at their defaults, so the global position equals the local one.
    EXPECT_EQ(last->GetGlobalFromDefaultTake().GetT(), KNyxVector4(1, 2, 3));
    root->Destroy(true);
}

TEST_F(Node, KeepsOneDefaultAttribute)
{
    KNyxNode* node = Make("node");
    KNyxNode* other = Make("other");
    KNyxNodeAttribute* a[4];
    for (KNyxNodeAttribute*& attribute : a)
        attribute = KNyxNodeAttribute::Create(mManager, "attribute");
    for (int i = 0; i < 3; ++i)
        EXPECT_TRUE(node->AddNodeAttribute(a[i]));
    EXPECT_FALSE(node->AddNodeAttribute(a[0]));
    EXPECT_EQ(node->GetNodeAttribute(), a[0]);
    EXPECT_EQ(a[0]->GetNode(), node);
    EXPECT_FALSE(node->SetDefaultNodeAttributeIndex(3));
    EXPECT_EQ(node->GetLastErrorID(), KNyxNode::eIndexOutOfRange);
    // The attribute is already on the node, so it just becomes the default. Nothing is replaced
    // and null is returned.
    EXPECT_EQ(node->SetNodeAttribute(a[1]), nullptr);
    EXPECT_EQ(node->GetNodeAttribute(), a[1]);

    other->AddNodeAttribute(a[2]);
    // The new attribute replaces all three others. The former default is handed back and has no
    // node any more, and the one shared with the other node stays there.
    EXPECT_EQ(node->SetNodeAttribute(a[3]), a[1]) << "the former default one lives on";
    EXPECT_EQ(node->GetNodeAttributeCount(), 1);
    EXPECT_EQ(node->GetNodeAttribute(), a[3]);
    EXPECT_EQ(a[1]->GetNode(), nullptr);
    EXPECT_EQ(other->GetNodeAttribute(), a[2]) << "it is in use";

    EXPECT_EQ(node->RemoveNodeAttributeByIndex(-1), nullptr);
    EXPECT_EQ(node->RemoveNodeAttribute(a[3]), a[3]);
    EXPECT_EQ(node->GetNodeAttribute(), nullptr);
}

TEST_F(Node, KeepsTheDefaultAttributeWhenOthersLeave)
{
    using Leave = void (*)(KNyxNode*, KNyxNodeAttribute*);
    // An attribute may leave by its own doing or the node's. The default must come out the same
    // whichever way is taken.
    const Leave ways[] = {
        [](KNyxNode*, KNyxNodeAttribute* attribute) { attribute->Destroy(); },
        [](KNyxNode* node, KNyxNodeAttribute* attribute) { node->DisconnectSrcObject(attribute); },
        [](KNyxNode* node, KNyxNodeAttribute* attribute) { node->RemoveNodeAttribute(attribute); },
        [](KNyxNode*, KNyxNodeAttribute* attribute) { attribute->DisconnectAllDstObject(); },
    };
    for (Leave leave : ways) {
        KNyxNode* node = Make("node");
        KNyxNodeAttribute* a[4];
        for (KNyxNodeAttribute*& attribute : a) {
            attribute = KNyxNodeAttribute::Create(mManager, "attribute");
            node->AddNodeAttribute(attribute);
        }
        node->SetDefaultNodeAttributeIndex(2);
        leave(node, a[3]);
        EXPECT_EQ(node->GetNodeAttribute(), a[2]);
        // Taking away the first attribute moves the default from place 2 to place 1, so a stored
        // index has to follow it.
        leave(node, a[0]);
        EXPECT_EQ(node->GetNodeAttribute(), a[2]);
        leave(node, a[2]);
        // When the default itself leaves, the attribute that remains takes over.
        EXPECT_EQ(node->GetNodeAttribute(), a[1]);
        leave(node, a[1]);
        EXPECT_EQ(node->GetNodeAttribute(), nullptr);
    }
}

TEST_F(Node, HasEachMaterialOnce)
{
    KNyxNode* node = Make("node");
    KNyxSurfaceMaterial* wood = KNyxSurfaceMaterial::Create(mManager, "wood");
    KNyxSurfaceMaterial* steel = KNyxSurfaceMaterial::Create(mManager, "steel");
    EXPECT_EQ(node->AddMaterial(wood), 0);
    EXPECT_EQ(node->AddMaterial(steel), 1);
    // A material that the node already has is refused, and -1 is no valid index.
    EXPECT_EQ(node->AddMaterial(wood), -1);
    EXPECT_EQ(node->AddMaterial(nullptr), -1);
    EXPECT_EQ(node->GetMaterialIndex("steel"), 1);
    EXPECT_EQ(node->GetMaterialIndex("Steel"), -1);
    EXPECT_TRUE(node->RemoveMaterial(wood));
    EXPECT_FALSE(node->RemoveMaterial(wood));
    // Steel moves up from index 1 to 0 when wood is removed.
    EXPECT_EQ(node->GetMaterial(0), steel);
    node->RemoveAllMaterials();
    EXPECT_EQ(node->GetMaterialCount(), 0);
}

/*
 * Checks how a document's takes follow from the take nodes of its textures: takes are made,
 * selected and removed by name on the members, and the document lists the union of what it finds
 * there. A call can report failure and still have changed some members, so return values, error
 * texts and the state left behind are checked together. Take information is kept by the document
 * under the same names but has its own lifetime.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

class DocumentTakes : public ManagerTest
{
protected:
    KString GetTakeNames() const
    {
        KArrayTemplate<KString*> names;
        // Filling must empty the array first: the expected texts do not contain this entry.
        names.Add(new KString("left from before"));
        mDocument->FillTakeNameArray(names);
        KString text;
        for (int i = 0; i < names.GetCount(); ++i)
            text += *names[i] + ' ';
        names.DeleteAndClear();
        return text;
    }

    KNyxDocument* mDocument = KNyxDocument::Create(mManager, "scene");
};

} // namespace

TEST_F(DocumentTakes, AreMadeAndRemovedOnAllMembers)
{
    EXPECT_TRUE(mDocument->CreateTake("Walk") && mDocument->SetCurrentTake("Walk") &&
                mDocument->RemoveTake("Walk"))
        << "there is nothing to animate";
    KNyxTexture* first = KNyxTexture::Create(mDocument, "first");
    KNyxTexture* second = KNyxTexture::Create(mDocument, "second");
    second->CreateTakeNode("Run");
    EXPECT_TRUE(mDocument->CreateTake("Walk"));
    // Names are gathered member by member without repeats: first gives Default and Walk, then
    // second, which holds Default, Run and Walk, adds just Run.
    EXPECT_EQ(GetTakeNames(), "Default Walk Run ");

    EXPECT_FALSE(mDocument->CreateTake("Run"));
    EXPECT_STREQ(mDocument->GetLastErrorString(),
                 "At least one node, texture or material already has a take called Run");
    EXPECT_EQ(first->GetTakeNodeCount(), 3) << "the other one has it now";
    EXPECT_TRUE(mDocument->SetCurrentTake("Run"));
    EXPECT_STREQ(first->GetCurrentTakeNodeName(), "Run");

    first->RemoveTakeNode("Run");
    // Run is now missing on one member, so selecting it fails, yet the document still names it as
    // current.
    EXPECT_FALSE(mDocument->SetCurrentTake("Run"));
    EXPECT_STREQ(mDocument->GetLastErrorString(), "Not all nodes have a take node called Run");
    EXPECT_STREQ(mDocument->GetCurrentTakeName(), "Run");
    EXPECT_FALSE(mDocument->RemoveTake("Default"));
    EXPECT_STREQ(mDocument->GetLastErrorString(),
                 "Not all nodes, textures, materials and shaders have a take called Default");
    // The argument points into a take node that is about to be removed, so the name must stay
    // usable until second has been searched too.
    EXPECT_TRUE(mDocument->RemoveTake(first->GetTakeNodeName(1))) << "by the take's own text";
    EXPECT_EQ(GetTakeNames(), "Default Run ");
}

TEST_F(DocumentTakes, HaveAPoseOfEachThingThatIsNew)
{
    auto* texture = KNyxTexture::Create(mDocument, "new");
    for (const auto& [take, value] : {std::pair("Day", 0.5), std::pair("Night", 0.)}) {
        mDocument->SetCurrentTake(take);
        // Passing true makes the missing take and channel. The later write for Night must leave
        // Day at 0.5.
        texture->TextureAlpha.GetKFCurveNode(true, take);
        texture->TextureAlpha.Set(value);
    }
    EXPECT_EQ(texture->TextureAlpha.GetKFCurve(nullptr, "Day")->GetValue(), 0.5);
    EXPECT_EQ(texture->TextureAlpha.GetKFCurve(nullptr, "Night")->GetValue(), 0);
}

TEST_F(DocumentTakes, AreFoundAmongManyByTheirPresentNames)
{
    KNyxTexture* texture = KNyxTexture::Create(mDocument, "texture");
    KNyxTakeInfo info;
    for (int i = 0; i < 40; ++i) {
        info.mName = KString("take") + i;
        texture->CreateTakeNode(info.mName);
        ASSERT_TRUE(mDocument->SetTakeInfo(info));
    }
    EXPECT_TRUE(texture->FindTakeNode("take30"));
    EXPECT_FALSE(texture->CreateTakeNode("take30"));
    texture->FindTakeNode("take30")->SetName("walk");
    // Behind Default, take25 has index 26, so its removal moves take39 from 40 to 39. Lookups must
    // follow this shift as well as the rename.
    texture->RemoveTakeNode("take25");
    EXPECT_TRUE(texture->CreateTakeNode("take30"));
    EXPECT_STREQ(texture->FindTakeNode("walk")->GetName(), "walk");
    EXPECT_STREQ(texture->FindTakeNode("take39")->GetName(), "take39");
    EXPECT_FALSE(texture->FindTakeNode("take25"));

    // The name changes through the pointer, without a call to the document, so a lookup has to
    // compare present names.
    mDocument->GetTakeInfo("take30")->mName = "walk";
    EXPECT_FALSE(mDocument->GetTakeInfo("take30"));
    EXPECT_TRUE(mDocument->GetTakeInfo("walk"));
    info.mDescription = "again";
    info.mName = "walk";
    EXPECT_TRUE(mDocument->SetTakeInfo(info));
    EXPECT_STREQ(mDocument->GetTakeInfo("walk")->mDescription, "again");
}

TEST_F(DocumentTakes, HaveInformationOnceTheyExist)
{
    KNyxTakeInfo info;
    info.mName = "Walk";
    EXPECT_FALSE(mDocument->SetTakeInfo(info));
    KNyxTexture::Create(mDocument, "texture")->CreateTakeNode("Walk");
    EXPECT_TRUE(mDocument->SetTakeInfo(info));
    const KNyxTakeInfo* kept = mDocument->GetTakeInfo("Walk");
    info.mDescription = "slow";
    EXPECT_TRUE(mDocument->SetTakeInfo(info));
    // Setting information again overwrites the record in place, which keeps pointers handed out
    // earlier valid.
    EXPECT_EQ(mDocument->GetTakeInfo("Walk"), kept);
    EXPECT_EQ(kept->mDescription, "slow");
    EXPECT_EQ(mDocument->GetTakeInfo("walk"), nullptr);
    EXPECT_TRUE(mDocument->RemoveTake("Walk"));
    // Removing the take leaves its information, and the clone below still receives a copy of it.
    EXPECT_EQ(mDocument->GetTakeInfo("Walk"), kept);

    const KNyxDocument* copy = mDocument->TypedClone(nullptr, KNyxObject::eCloneCopy);
    ASSERT_NE(copy->GetTakeInfo("Walk"), nullptr);
    EXPECT_NE(copy->GetTakeInfo("Walk"), kept);
}

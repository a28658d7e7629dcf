/*
 * Tests renaming of whole scenes: by numbered modes, by the strategies of single formats, and by
 * an object that restores names when it goes out of scope. The fixture fills a scene, keeps its
 * objects in the order they were added, and compares their names and namespaces as text after a
 * renaming. Modes that add marks are paired with modes that remove them, to show what survives the
 * way there and back.
 */
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/utilities/renaming/format_renaming.h"
#include "nyxfilesdk/utilities/renaming/kept_names.h"
#include "nyxfilesdk/utilities/renaming/scene_renamer.h"
#include "tests/scene/scene_fixture.h"

namespace
{

using Texts = std::vector<std::string>;

class SceneRenaming : public SceneTest
{
protected:
    /// A new scene with nodes of these names below its root.
    void Fill(const Texts& names)
    {
        // Must come before AddMaterial and RenameFor, which work on the current scene. The list is
        // cleared as well, so that Names() tells of this scene alone.
        mScene = KNyxScene::Create(mManager, "");
        mObjects.clear();
        for (const std::string& name : names)
            mObjects.push_back(Make(name.c_str(), mScene->GetRootNode()));
    }
    void AddMaterial(const char* name) { mObjects.push_back(KNyxSurfaceMaterial::Create(mScene, name)); }
    // The cast lets the tables hold plain numbers.
    void RenameFor(int mode) { KNyxSceneRenamer(mScene).RenameFor(KNyxSceneRenamer::ERenamingMode(mode)); }

    /// "name", or "name in namespace".
    Texts Names() const
    {
        Texts names;
        for (const KNyxObject* object : mObjects) {
            const KString nameSpace = object->GetNameSpaceOnly();
            names.emplace_back(
                (KString(object->GetName()) + (nameSpace.IsEmpty() ? "" : " in ") + nameSpace).View());
        }
        return names;
    }

    KNyxScene* mScene = nullptr;
    std::vector<KNyxObject*> mObjects;
};

TEST_F(SceneRenaming, EachModeGivesItsNames)
{
    const Texts plain = {"Arm", "ARM", "ARM", "1 a.b", "n:x", "n:y"};
    // The mask 6 is binary 110 and raises the second and third letter, so "Arm" turns back into
    // "ARM".
    const Texts marked = {"Arm_ncl2_lu6", "Leg_ncl1_1", "a b", "n:x", "n_NSclash1:y"};
    const struct
    {
        // Modes of one row must give the same names. They differ between rows in whether clashing
        // namespaces are numbered, which characters are replaced, and what separates a namespace:
        // a dot in mode 10, an underscore in mode 17. The modes of the last row change nothing.
        std::vector<int> modes;
        Texts before, after;
    } cases[] = {
        {{1, 3},
         plain,
         {"Arm", "Arm_ncl2_lu6", "Arm_ncl2_lu6_ncl1_1", "1_a_b", "n:x in n", "n_NSclash1:y in n_NSclash1"}},
        {{2, 6}, plain, {"Arm", "Arm_ncl2_lu6", "Arm_ncl2_lu6_ncl1_1", "1_a_b", "n:x in n", "n:y in n"}},
        {{4}, plain, {"Arm", "ARM", "ARM_ncl1_1", "1 a.b", "n:x in n", "n_NSclash1:y in n_NSclash1"}},
        {{10}, plain, {"Arm", "ARM", "ARM_ncl1_1", "1_a:b in 1_a", "n:x in n", "n:y in n"}},
        {{12}, plain, {"Arm", "ARM", "ARM_ncl1_1", "1 a.b", "n:x in n", "n:y in n"}},
        {{16}, plain, {"Arm", "ARM", "ARM_ncl1_1", "1_a_b", "n:x in n", "n:y in n"}},
        {{17}, {"1a", "left_arm", "n:x"}, {"_1a", "left_arm in left", "n_x in n"}},
        {{7}, marked, {"ARM", "Leg", "a_b", "n:x in n", "n:y in n"}},
        {{11}, {"Leg_ncl1_1", "n:x", "n:y"}, {"Leg", "n.x in n", "n_NSclash1.y in n_NSclash1"}},
        {{13}, marked, {"ARM", "Leg", "a b", "n:x", "n:y in n"}},
        {{0, 5, 8, 9, 14, 15, 18}, plain, plain},
    };
    for (const auto& [modes, before, after] : cases) {
        for (int mode : modes) {
            // Renaming changes the objects in place, so each mode needs a scene of its own.
            Fill(before);
            RenameFor(mode);
            EXPECT_EQ(Names(), after) << mode;
        }
    }
}

TEST_F(SceneRenaming, LettersKeepTheirCaseBehindANamespaceThatClashes)
{
    // In the last pair the differing letter is at index 28. The nine characters of "_NSclash1"
    // push it to 37, beyond a 32-bit mask that counted from the start of the whole name.
    for (const Texts& names : {Texts{"hero:Arm", "hero:arm"},
                               {"hero:arm", "Hero:ARM"},
                               {"the_hero_of_the_second_reel:Arm", "the_hero_of_the_second_reel:arm"}}) {
        Fill(names);
        RenameFor(1);
        // The clash is marked behind the original namespace, so the position is greater than 0.
        EXPECT_TRUE(mObjects[1]->GetNameSpaceOnly().Find("_NSclash1") > 0);
        RenameFor(7);
        for (size_t i = 0; i < names.size(); ++i)
            EXPECT_EQ(mObjects[i]->GetName(), names[i]);
    }
}

TEST_F(SceneRenaming, NamesClashWithinTheirClassAlone)
{
    Fill({"Arm", "RootNode"});
    AddMaterial("Arm");
    AddMaterial("Arm");
    RenameFor(2);
    // "RootNode" is numbered because the scene's own root already has that name among the nodes.
    // The first material keeps "Arm" although a node has it too.
    EXPECT_EQ(Names(), (Texts{"Arm", "RootNode_ncl1_1", "Arm", "Arm_ncl1_1"}));
}

TEST_F(SceneRenaming, AFormatGetsNamesThatAreUniqueOverAllClassesAndLeadBack)
{
    Fill({"Hip", "Hip_ncl1_1", "Hip", "", "", "n:a"});
    AddMaterial("Hip");
    KNyxRenamingStrategyNyx6 strategy;
    EXPECT_TRUE(strategy.EncodeScene(mScene));
    // Here nodes and materials share one set of names. Number 1 is taken by a node, so the third
    // Hip gets 2 and the material 3. Of the two empty names, the second becomes a bare counter.
    EXPECT_EQ(Names(), (Texts{"Hip", "Hip_ncl1_1", "Hip_ncl1_2", "", "_ncl1_1", "n:a in n", "Hip_ncl1_3"}));
    EXPECT_TRUE(strategy.DecodeScene(mScene));
    // Marks are recognised by their form, so the node that was called "Hip_ncl1_1" from the
    // beginning also ends up as "Hip". A second decoding finds nothing to do and returns false.
    EXPECT_EQ(Names(), (Texts{"Hip", "Hip", "Hip", "", "", "n:a", "Hip"}));
    EXPECT_FALSE(strategy.DecodeScene(mScene));

    // Drops the recorded names, so "Hip" no longer clashes.
    strategy.CleanUp();
    KName name("Hip");
    EXPECT_FALSE(strategy.EncodeString(name));
}

TEST(FormatRenaming, CodesSingleNames)
{
    KNyxRenamingStrategyAmc common;
    KNyxRenamingStrategyGestalor gestalor;
    KNyxRenamingStrategyZarn zarn;
    KNyxRenamingStrategyPelmo pelmo;
    KNyxRenamingStrategyNyx7 nyx7;
    // Pointers to the base class's methods, so that one table can run both directions for every
    // strategy.
    const auto decode = &KNyxRenamingStrategyBase::DecodeString;
    const auto encode = &KNyxRenamingStrategyBase::EncodeString;
    const struct
    {
        // A reference, so rows share the strategy's state and their order matters: the same name
        // encoded twice by zarn gets a counter the second time.
        KNyxRenamingStrategyBase& strategy;
        decltype(decode) code;
        const char *before, *after;
        // What counts as success differs: zarn returns false after replacing bytes alone, pelmo
        // returns true, and nyx7 returns true for a name it leaves unchanged.
        bool result;
    } cases[] = {
        {common, decode, "hip_ncl2_lu1", "Hip", true},
        {common, decode, "Cube(3)", "Cube", true},
        {common, decode, "Cube(3)_ncl1_1", "Cube(3)", true},
        {common, decode, "_ncl1_x", "_ncl1_x", false},
        {gestalor, decode, "Arm_ncl2_lu2", "Arm_ncl2_lu2", false},
        {gestalor, decode, "_ncl1_12", "", true},
        {zarn, encode, "1 n:arm", "NYXASC049NYXASC032n:arm", false},
        {zarn, encode, "1 n:arm", "NYXASC049NYXASC032n:arm_ncl1_1", true},
        {zarn, decode, "NYXASC049NYXASC032arm", "1 arm", false},
        {pelmo, encode, "a.b c", "a.bNYXASC032c", true},
        {pelmo, decode, "a.bNYXASC032c_ncl1_1", "a.b c_ncl1_1", true},
        {nyx7, decode, "a_ncl1_1", "a_ncl1_1", true},
    };
    for (const auto& [strategy, code, before, after, result] : cases) {
        KName name(before);
        EXPECT_EQ((strategy.*code)(name), result) << before;
        EXPECT_STREQ(name.GetCurrentName(), after);
    }
}

TEST_F(SceneRenaming, KeptNamesComeBack)
{
    Fill({"a b", "n:x", "n:y", "own", "gone"});
    // A namespace that the name does not show, so it has to be restored on its own.
    mObjects[3]->SetNameSpace("space");
    KNyxObject* gone = mObjects.back();
    // Taken off the list because the object is destroyed below, and Names() would otherwise read
    // it.
    mObjects.pop_back();
    const Texts before = Names();
    try {
        // Must exist before the renaming, as it holds the names to go back to. The exception
        // leaves the block and destroys it, which puts them back, even though one of the objects
        // has ended in the meantime.
        const KKeptNames kept(*mScene);
        RenameFor(1);
        EXPECT_NE(Names(), before);
        gone->Destroy();
        throw std::bad_alloc();
    } catch (const std::bad_alloc&) {
    }
    EXPECT_EQ(Names(), before);
}

} // namespace

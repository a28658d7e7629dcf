/*
 * Tests the renaming strategy on single names and on namespaces in a node tree. A strategy
 * remembers the names it has given, so results depend on the order of calls, and most tests start
 * with a new one. Towards NYX it adds marks and replaces characters; from NYX it removes the
 * marks. For namespaces, the same name used in separate branches gets numbered variants, which can
 * be taken back later.
 */
#include "nyxfilesdk/utilities/renaming/renaming_strategy.h"

#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "tests/scene/scene_fixture.h"

#include <sstream>

namespace
{

using Strategy = KNyxRenamingStrategy;

/// Renames each name of a text and returns the new ones.
std::string RenameAll(Strategy& strategy, const char* names)
{
    // Splits at white space, so names that contain spaces have to be tested without this function.
    std::istringstream stream(names);
    std::string result;
    for (std::string name; stream >> name;) {
        KName renamed(name.c_str());
        strategy.Rename(renamed);
        result += (result.empty() ? "" : " ") + std::string(renamed.GetCurrentName());
    }
    return result;
}

} // namespace

TEST(RenamingStrategy, MakesNamesUnique)
{
    const struct
    {
        Strategy::EClashType type;
        bool caseSensitive;
        const char *names, *result;
    } cases[] = {
        {Strategy::eAllClashes, false, "Bone Bone Bone", "Bone Bone_ncl1_1 Bone_ncl1_2"},
        {Strategy::eAllClashes, false, "Bone BONE bone", "Bone Bone_ncl2_lu14 Bone_ncl2_ul1"},
        {Strategy::eAllClashes, false, "Bone BONE BONE", "Bone Bone_ncl2_lu14 Bone_ncl2_lu14_ncl1_1"},
        {Strategy::eAllClashes, false, "Bone_ncl1_1 Bone Bone", "Bone_ncl1_1 Bone Bone_ncl1_2"},
        {Strategy::eAllClashes, false, "BONE_ncl1_1 Bone Bone", "BONE_ncl1_1 Bone Bone_ncl1_2"},
        {Strategy::eAllClashes, true, "Bone BONE Bone", "Bone BONE Bone_ncl1_1"},
        {Strategy::eRepetitions, false, "Bone BONE Bone", "Bone BONE Bone_ncl1_1"},
        {Strategy::eCaseDifferences, false, "Bone Bone BONE", "Bone Bone Bone_ncl2_lu14"},
    };
    // A name that differs in case is written as the first name plus a mask. If that result is
    // taken too, a counter follows, as in Bone_ncl2_lu14_ncl1_1. Counters skip numbers in use:
    // with Bone_ncl1_1 present, the next Bone gets 2, and without case sensitivity BONE_ncl1_1
    // blocks the 1 as well. eRepetitions ignores differences in case, and eCaseDifferences ignores
    // exact repetitions.
    for (const auto& c : cases) {
        Strategy strategy(Strategy::eToNYX);
        strategy.SetReplaceNonAlphaNum(false);
        strategy.SetClashSoverType(c.type);
        strategy.SetCaseSensibility(c.caseSensitive);
        // Copied before any renaming. If the two shared their record of names, the second run
        // would find all of them taken.
        Strategy copy = strategy;
        EXPECT_EQ(RenameAll(strategy, c.names), c.result);
        EXPECT_EQ(RenameAll(copy, c.names), c.result) << "Copies have names of their own";
    }

    Strategy strategy(Strategy::eToNYX);
    RenameAll(strategy, "Bone");
    // Setting eAllClashes here keeps the recorded "Bone", so the next one is numbered. The change
    // to eRepetitions below drops the record.
    strategy.SetClashSoverType(Strategy::eAllClashes);
    EXPECT_EQ(RenameAll(strategy, "Bone"), "Bone_ncl1_1");
    strategy.SetClashSoverType(Strategy::eRepetitions);
    EXPECT_EQ(RenameAll(strategy, "Bone"), "Bone") << "Another type begins anew";
}

TEST(RenamingStrategy, ReplacesWhatNamesMayNotHold)
{
    Strategy strategy(Strategy::eToNYX);
    strategy.SetFirstNotNum(true);
    KName name("a b:c-\xC3\xA4");
    // The result tells of clashes, not of replaced characters, so it is false here. The hyphen and
    // both bytes of the last letter each give an underscore, while the colon stays as the
    // namespace separator.
    EXPECT_FALSE(strategy.Rename(name));
    EXPECT_STREQ(name.GetCurrentName(), "a_b:c___");
    EXPECT_STREQ(name.GetNameSpace(), "a_b");
    // A leading digit is kept and gets an underscore in front. An empty name stays empty, even
    // under this rule.
    EXPECT_EQ(RenameAll(strategy, "1Arm"), "_1Arm");
    name = KName("");
    strategy.Rename(name);
    EXPECT_STREQ(name.GetCurrentName(), "");

    const struct
    {
        const char *in, *out, *name, *result;
    } symbols[] = {{".", ":", "x.y.arm", "x:y:arm"},
                   {"::", ":", "x:::arm", "x:arm"},
                   {":", "::", "x:arm", "x::arm"},
                   {"", "::", "x:arm", "x:arm"}};
    // The first symbol separates namespaces in the incoming name, the second in the result. A
    // colon left over after "::" is not doubled, so "x:::arm" gives "x:arm". An empty incoming
    // symbol leaves the name as it is.
    for (const auto& c : symbols) {
        Strategy other(Strategy::eToNYX);
        other.SetInNameSpaceSymbol(c.in);
        other.SetOutNameSpaceSymbol(c.out);
        EXPECT_EQ(RenameAll(other, c.name), c.result) << c.in;
    }
}

TEST(RenamingStrategy, TurnsNamesBack)
{
    const struct
    {
        bool replace;
        const char *name, *result, *nameSpace;
        // Expected result of Rename: true when a mark was removed. "ns:a b" is changed to "ns:a_b"
        // and still gives false.
        bool isMarked;
    } cases[] = {
        {true, "Bone_ncl1_3", "Bone", "", true},
        {true, "Bone_ncl2_lu14", "BONE", "", true},
        {true, "Bone_ncl2_lu14_ncl1_1", "BONE", "", true},
        {true, "Arm(2)_ncl1_1", "Arm", "", true},
        {false, "Wheel(1)_left_ncl1_1", "Wheel(1)_left", "", true},
        {false, "Arm(x)_ncl1_1", "Arm(x)_ncl1_1", "", false},
        {true, "ns:a b", "ns:a_b", "ns", false},
        {false, "a b", "a b", "", false}, // not in the namespace of the name before
        {true, "_ncl1_3", "_ncl1_3", "", false},
    };
    // One strategy serves all rows, so a namespace kept from one name would show up in the next.
    Strategy strategy(Strategy::eFromNYX);
    for (const auto& c : cases) {
        strategy.SetReplaceNonAlphaNum(c.replace);
        KName name(c.name);
        EXPECT_EQ(strategy.Rename(name), c.isMarked) << c.name;
        EXPECT_STREQ(name.GetCurrentName(), c.result);
        EXPECT_STREQ(name.GetNameSpace(), c.nameSpace);
        EXPECT_STREQ(strategy.GetNameSpace(), c.nameSpace);
    }
    EXPECT_STREQ(Strategy::NoPrefixName("Model::Arm"), "Arm");
    EXPECT_STREQ(Strategy::NoPrefixName(nullptr), "");
}

class NameSpaceClashes : public SceneTest
{
protected:
    KNyxNode* Add(KNyxNode* parent, const char* name)
    {
        KNyxNode* node = Make(name, parent);
        const KString text(name);
        // Everything before the last colon: "bonsai:ns:B" has it at 9 and gives "bonsai:ns".
        // Without a colon the position is negative, and max makes it 0, an empty namespace.
        node->SetNameSpace(text.Left(size_t(std::max(text.ReverseFind(':'), 0))));
        return node;
    }
    /// The names below the root with their namespaces: "ns:A=ns".
    std::string GetNames() const
    {
        std::string names;
        // The walk includes the root itself, which is left out of the text.
        for (KNyxNodeWalk walk(*mRoot); KNyxNode* node = walk.Next();) {
            if (node != mRoot)
                names += std::string(node->GetName()) + "=" + node->GetNameSpaceOnly().Buffer() + " ";
        }
        return names;
    }

    KNyxNode* mRoot = Make("root");
    Strategy mStrategy{Strategy::eToNYX};
};

TEST_F(NameSpaceClashes, GetNamesOfTheirOwn)
{
    Add(mRoot, "ns:A");
    KNyxNode* second = Add(mRoot, "ns:lens");
    KNyxNode* plain = Add(Add(second, "ns:C"), "plain");
    Add(second, "bonsai:ns:B");
    Add(mRoot, "ns_NSclash2:taken");
    Add(mRoot, "ns:D");
    Add(Add(mRoot, "x:E"), "x:y:F");
    const std::string before = GetNames();
    // Set after the names were noted down. The renaming goes by names, so this namespace is
    // emptied and does not make the later "x:E" clash.
    plain->SetNameSpace("x"); // which its name does not tell

    // The first branch keeps "ns". The second gets number 1 together with its descendants, also
    // where "ns" is just a part of the namespace. The number 2 is in use by another node, so
    // "ns:D" gets 3.
    EXPECT_FALSE(mStrategy.RenameUnparentNameSpace(mRoot, true));
    EXPECT_EQ(GetNames(), "ns:A=ns "
                          "ns_NSclash1:lens=ns_NSclash1 ns_NSclash1:C=ns_NSclash1 plain= "
                          "bonsai:ns_NSclash1:B=bonsai:ns_NSclash1 "
                          "ns_NSclash2:taken=ns_NSclash2 ns_NSclash3:D=ns_NSclash3 x:E=x x:y:F=x:y ");

    KArrayTemplate<KString*> above;
    // Both named nodes above "plain" have the same namespace, which is listed once. The strings
    // belong to the caller, who deletes them below.
    mStrategy.GetParentsNameSpaceList(mRoot->GetChild(1)->GetChild(0)->GetChild(0), above);
    ASSERT_EQ(above.GetCount(), 1);
    EXPECT_EQ(*above[0], "ns_NSclash1");
    above.DeleteAndClear();

    // This node had the look of a clash from the start. It is removed first, and its entry is cut
    // out of the expected text.
    mRoot->GetChild(2)->Destroy();
    mStrategy.RemoveImportNameSpaceClash(mRoot);
    EXPECT_EQ(GetNames(), before.substr(0, before.find("ns_NSclash2")) + before.substr(before.find("ns:D")));
    // Applies to the branch of the given node, so its sibling with the same namespace keeps it.
    mStrategy.PropagateNameSpaceChange(mRoot->GetChild(1), "ns", "other");
    EXPECT_STREQ(mRoot->GetChild(1)->GetName(), "other:lens");
    EXPECT_STREQ(mRoot->GetChild(0)->GetName(), "ns:A");
}

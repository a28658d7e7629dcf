/*
 * Checks a name with its initial and current form, the strategy that numbers repeated names, and
 * the list that stores objects under names. The strategy remembers what it was given and changes
 * the name passed in. The list returns the name it settled on, which is then the key for finding
 * and removing the object.
 */
#include "nyxfilesdk/base/text/name.h"
#include "nyxfilesdk/base/text/unique_name_list.h"

#include <gtest/gtest.h>

#include <memory>

using namespace nyxsdk_cm_infra;

TEST(Name, KeepsTheInitialName)
{
    KName name("Cube");
    // True here means that the current name still equals the initial one.
    EXPECT_TRUE(name.IsRenamed());
    name.SetCurrentName("Cube1");
    name.SetNameSpace("a:b");
    EXPECT_FALSE(name.IsRenamed());
    KName copy(name);
    // Neither copying nor assigning takes over the name space; the target keeps its own.
    EXPECT_STREQ(copy.GetNameSpace(), "");
    EXPECT_STREQ(copy.GetInitialName(), "Cube");
    copy.SetNameSpace("c");
    copy = name;
    EXPECT_STREQ(copy.GetNameSpace(), "c");
    copy.SetInitialName(copy.GetCurrentName());
    EXPECT_STREQ(copy.GetInitialName(), "Cube1");
}

TEST(Name, SplitsItsNameSpace)
{
    // The parts come innermost first, and empty ones count: "a:" gives an empty part and then "a".
    // An empty text has no parts.
    const std::pair<const char*, const char*> cases[] = {
        {"a:b:c", "c|b|a|"}, {"abc", "abc|"}, {"a:", "|a|"}, {":a", "a||"}, {"a::b", "b||a|"}, {"", ""}};
    for (auto [nameSpace, expected] : cases) {
        KName name;
        name.SetNameSpace(nameSpace);
        KArrayTemplate<KString*> parts = name.GetNameSpaceArray(':');
        KString joined;
        for (KString* part : parts)
            joined = joined + *part + '|';
        EXPECT_STREQ(joined, expected);
        // The array holds pointers that the caller has to free.
        parts.DeleteAndClear();
    }
}

TEST(NumberRenamingStrategy, NumbersRepetitions)
{
    KNumberRenamingStrategy strategy;
    // Repetitions are counted by the given name: the Box1 made from the second Box does not make a
    // given Box1 a repetition.
    const std::pair<const char*, const char*> cases[] = {
        {"Box", "Box"}, {"Box", "Box1"}, {"Box1", "Box1"}, {"box", "box"}, {"Box", "Box2"}};
    auto rename = [](KRenamingStrategy& strategy, const char* given) {
        KName name(given);
        bool isChanged = strategy.Rename(name);
        EXPECT_EQ(isChanged, !name.IsRenamed());
        return KString(name.GetCurrentName());
    };
    for (auto [given, expected] : cases)
        EXPECT_STREQ(rename(strategy, given), expected);
    KNumberRenamingStrategy copy = strategy;
    EXPECT_STREQ(rename(copy, "Box"), "Box3");
    EXPECT_STREQ(rename(strategy, "Box"), "Box3");
    // Unlike a copy, a clone starts without the counts.
    std::unique_ptr<KRenamingStrategy> clone(strategy.Clone());
    EXPECT_STREQ(rename(*clone, "Box"), "Box");
    strategy.Clear();
    EXPECT_STREQ(rename(strategy, "Box"), "Box");
}

TEST(UniqueNameObjectList, NumbersNamesThatMatch)
{
    // A number at the end is raised, without its leading zeros, unless it belongs to an ending
    // such as .mp3 or the next one would pass an int; then " 1" is appended.
    const struct
    {
        const char* given;
        const char* second;
    } cases[] = {
        {"Box", "Box 1"},     {"Box3", "Box4"},           {"Box007", "Box8"},
        {"123", "124"},       {"clip.mp3", "clip.mp3 1"}, {"movie.mpg2", "movie.mpg2 1"},
        {"a.sd2", "a.sd2 1"}, {"clip.mp31", "clip.mp32"}, {"Box2147483647", "Box2147483647 1"},
        {"  Ab  ", "Ab 1"},   {"   ", "Default 1"},
    };
    for (const auto& c : cases) {
        KUniqueNameObjectList list;
        list.AddObject(c.given, nullptr);
        EXPECT_STREQ(list.AddObject(c.given, nullptr), c.second);
    }
    KUniqueNameObjectList list;
    EXPECT_EQ(list.AddObject("", &list), nullptr);
    EXPECT_STREQ(list.AddObject("Ab", &list), "Ab");
    EXPECT_STREQ(list.AddObject("aB", &list), "aB 1"); // the same sum of bytes
    EXPECT_STREQ(list.AddObject("AB", &list), "AB");
    std::string longName(5000, 'x');
    list.AddObject(longName.c_str(), &list);
    EXPECT_EQ(list.AddObject(longName.c_str(), &list), longName + " 1");
}

TEST(UniqueNameObjectList, ReusesTheLowestFreeSlot)
{
    int objects[4];
    KUniqueNameObjectList list;
    for (int& object : objects)
        list.AddObject("Box", &object);
    EXPECT_EQ(list.GetObjectByName("Box 2"), &objects[2]);
    EXPECT_STREQ(list.GetNameByObject(&objects[1]), "Box 1");
    list.RemoveObject("Box 1");
    list.RemoveObject("Box 2");
    EXPECT_EQ(list.GetObjectByName("Box 1"), nullptr);
    // Removing slot 1 did not move slot 2: a hole keeps its index and answers with this text.
    EXPECT_STREQ(list.GetObjectNameByIndex(2), "Empty Space");
    EXPECT_STREQ(list.AddObject("Box", nullptr), "Box 1");
    EXPECT_STREQ(list.GetObjectNameByIndex(1), "Box 1");
    EXPECT_STREQ(list.GetNameByObject(nullptr), "Box 1");
    KUniqueNameObjectList copy = list;
    list.RemoveObject("Box 3");
    // With the last slot gone, the hole before it goes too.
    EXPECT_EQ(list.GetObjectNameByIndex(2), nullptr);
    list.ClearObject();
    EXPECT_EQ(list.GetObjectNameByIndex(0), nullptr);
    EXPECT_EQ(copy.GetObjectByName("Box 3"), &objects[3]);
}

/*
 * Checks the orders in which a node iterator walks a hierarchy and how it behaves past its ends.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/scene/nodes/node_iterator.h"

using NodeIterator = SceneTest;
using Iterator = KNyxNodeIterator;

TEST_F(NodeIterator, StepsInItsOrder)
{
    KNyxNode* root = Make("R");
    KNyxNode* a = Make("A", root);
    KNyxNode* b = Make("B", root);
    Make("A1", a);
    KNyxNode* shared = Make("A2", a);
    // A2 now hangs below A and B. Each order must still list it once, at the place where it is
    // first reached.
    b->ConnectSrcObject(shared);
    const std::pair<Iterator::TraversalType, const char*> cases[] = {
        {Iterator::eChildrenFirst, "A1 A2 A B R "},
        {Iterator::eChildrenTogether, "R A B A1 A2 "},
        {Iterator::eParentsFirst, "R A A1 A2 B "},
        {Iterator::TraversalType(3), ""},
    };
    for (auto [type, expected] : cases) {
        KString names;
        Iterator iterator(root, type);
        // Get yields the starting element, and Next is called after it. For the unknown order Get
        // is null at once, so the string stays empty.
        for (KNyxNode* node = iterator.Get(); node; node = iterator.Next())
            names += KString(node->GetName()) + " ";
        EXPECT_STREQ(names, expected);
    }
}

TEST_F(NodeIterator, StopsAtBothEnds)
{
    KNyxNode* node = Make("node");
    Iterator iterator(node, Iterator::eParentsFirst);
    // However often Prev is called at the start, the iterator goes just one place in front of it,
    // so a single Next returns to the node.
    EXPECT_EQ(iterator.Prev(), nullptr);
    EXPECT_EQ(iterator.Prev(), nullptr);
    EXPECT_EQ(iterator.Next(), node);
    EXPECT_EQ(iterator.Next(), nullptr);
    EXPECT_EQ(iterator.Prev(), node);
    EXPECT_EQ(Iterator(nullptr, Iterator::eParentsFirst).Get(), nullptr);
}

/*
 * Tests that a tree node owns its adopted children and ends them below itself. Each node adds its
 * name to a shared string as it is destroyed, which makes the order visible.
 */
#include "nyxfilesdk/base/containers/ui_tree.h"

#include <gtest/gtest.h>

#include <string>

using namespace nyxsdk_cm_infra;

namespace
{

class Node : public KNyxUITree<Node>
{
public:
    Node(char name, std::string& ended) : mName(name), mEnded(ended) {}
    void Destroy()
    {
        mEnded += mName;
        delete this;
    }

private:
    char mName;
    std::string& mEnded;
};

} // namespace

TEST(UITree, OwnsItsChildren)
{
    std::string ended;
    {
        Node root('r', ended);
        Node* first = new Node('a', ended);
        first->AdoptChildNode(new Node('b', ended));
        root.AdoptChildNode(first);
        root.AdoptChildNode(new Node('c', ended));

        // A copy starts without children, as two owners would delete the same nodes twice.
        Node copy = root;
        EXPECT_EQ(copy.GetChildren().GetCount(), 0);
        root.RecursiveDelete();
        // Children end before their parent, and siblings in order of adoption. The root stays, so
        // it can live on the stack.
        EXPECT_EQ(ended, "bac");
        EXPECT_EQ(root.GetChildren().GetCount(), 0);
        root.AdoptChildNode(new Node('d', ended));
    }
    EXPECT_EQ(ended, "bacd");
}

TEST(UITree, MayBeOfAnyDepth)
{
    // Deep enough that one nested call per level would exhaust a usual stack.
    constexpr size_t kDepth = 300'000;
    std::string ended;
    Node root('r', ended);
    Node* last = &root;
    for (size_t i = 0; i < kDepth; ++i) {
        Node* child = new Node('a', ended);
        last->AdoptChildNode(child);
        last = child;
    }
    root.RecursiveDelete();
    EXPECT_EQ(ended.size(), kDepth);
}

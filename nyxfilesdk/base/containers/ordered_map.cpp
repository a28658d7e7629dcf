#include "nyxfilesdk/base/containers/ordered_map.h"

namespace nyxsdk_cm_infra
{

// A side is 0 for left and 1 for right, so that a case and its mirror image share their code.

KTreeBase::KNode* KTreeBase::GetEnd(KNode* node, KSide side)
{
    while (node && node->mChildren[side])
        node = node->mChildren[side];
    return node;
}

KTreeBase::KNode* KTreeBase::GetNext(const KNode* node, KSide side)
{
    if (node->mChildren[side])
        return GetEnd(node->mChildren[side], side == eLeft ? eRight : eLeft);
    KNode* parent = node->mParent;
    while (parent && parent->mChildren[side] == node) {
        node = parent;
        parent = parent->mParent;
    }
    return parent;
}

KTreeBase::KNode*& KTreeBase::GetLinkTo(const KNode* node)
{
    KNode* parent = node->mParent;
    return parent ? parent->mChildren[parent->mChildren[eRight] == node] : mRoot;
}

/// Moves the node down to the given side; its other child takes its place.
void KTreeBase::Rotate(KNode* node, int side)
{
    KNode* child = node->mChildren[!side];
    KNode* middle = child->mChildren[side];
    GetLinkTo(node) = child;
    child->mParent = node->mParent;
    child->mChildren[side] = node;
    node->mParent = child;
    node->mChildren[!side] = middle;
    if (middle)
        middle->mParent = node;
}

void KTreeBase::Link(KNode* node, KNode* parent, KNode*& link)
{
    node->mParent = parent;
    link = node;
    while (node->mParent && !node->mParent->mIsBlack) {
        parent = node->mParent;
        KNode* grandparent = parent->mParent;
        int side = grandparent->mChildren[eRight] == parent;
        KNode* uncle = grandparent->mChildren[!side];
        grandparent->mIsBlack = false;
        if (uncle && !uncle->mIsBlack) {
            parent->mIsBlack = uncle->mIsBlack = true;
            node = grandparent;
            continue;
        }
        if (parent->mChildren[!side] == node) {
            Rotate(parent, side);
            std::swap(node, parent);
        }
        parent->mIsBlack = true;
        Rotate(grandparent, !side);
    }
    mRoot->mIsBlack = true;
}

void KTreeBase::Unlink(KNode* node)
{
    if (node->mChildren[eLeft] && node->mChildren[eRight]) {
        // The successor leaves its own place and takes this one, so that no record's data moves.
        KNode* next = GetNext(node, eRight);
        Unlink(next);
        GetLinkTo(node) = next;
        *next = *node;
        for (KNode* child : next->mChildren) {
            if (child)
                child->mParent = next;
        }
    } else {
        KNode* child = node->mChildren[node->mChildren[eRight] != nullptr];
        GetLinkTo(node) = child;
        if (child)
            child->mParent = node->mParent;
        if (node->mIsBlack)
            Rebalance(node->mParent, child);
    }
    *node = KNode();
}

/// Makes up for a black node that is missing on the way to the given one, which may be null.
void KTreeBase::Rebalance(KNode* parent, KNode* node)
{
    auto isBlack = [](const KNode* node) { return !node || node->mIsBlack; };
    while (parent && isBlack(node)) {
        int side = parent->mChildren[eRight] == node;
        KNode* sibling = parent->mChildren[!side];
        if (!sibling->mIsBlack) {
            sibling->mIsBlack = true;
            parent->mIsBlack = false;
            Rotate(parent, side);
            sibling = parent->mChildren[!side];
        }
        KNode* near = sibling->mChildren[side];
        KNode* far = sibling->mChildren[!side];
        if (isBlack(near) && isBlack(far)) {
            sibling->mIsBlack = false;
            node = parent;
            parent = node->mParent;
            continue;
        }
        if (isBlack(far)) {
            Rotate(sibling, !side);
            far = sibling;
            sibling = near;
        }
        sibling->mIsBlack = parent->mIsBlack;
        parent->mIsBlack = far->mIsBlack = true;
        Rotate(parent, side);
        return;
    }
    if (node)
        node->mIsBlack = true;
}

} // namespace nyxsdk_cm_infra

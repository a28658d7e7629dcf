#pragma once

#include "nyxfilesdk/objects/weak_pointer.h"

#include <atomic>
#include <cstdint>

// What programs have done to the materials of nodes lately. It tells who may replace whom, and whose order a
// program relies on.

namespace nyxsdk_cm_infra
{

class KNyxNode;

inline constinit thread_local bool tIsExchanging = false;

/// The only node that will get the copies which are made now.
inline constinit thread_local const KNyxNode* tCopyingFor = nullptr;

/// Whose materials a program has looked at last. None once they have changed, or a material has left any.
inline constinit thread_local const KNyxNode* tAskedNode = nullptr;

/// What has happened since a material came or left.
struct KSinceChange
{
    const KNyxNode* addedTo = nullptr; // that has got it: the program may be about to write its index
    const KNyxNode* leftFrom = nullptr;
    bool isExchange = false; // it has come after one has left the same node
    bool isAsked = false;
    bool isEntered = false; // a program has gone on to the contents of nodes, whose indices it may have read
    bool isListed = false;  // a program has gone through the materials of a node since one left
    int askedIndex = 0;
    bool isIndexRead = false; // since it has asked for a material
};
inline constinit thread_local KSinceChange tSinceChange;

inline void BeginChange(const KNyxNode& node, bool isLeaving)
{
    tAskedNode = isLeaving || tAskedNode == &node ? nullptr : tAskedNode;
    const bool isExchange = !isLeaving && tSinceChange.leftFrom == &node;
    tSinceChange = {.leftFrom = isLeaving ? &node : nullptr, .isExchange = isExchange};
}

/// How often the library has kept a former order of a node's materials, which a program may still go by.
inline constinit thread_local uint64_t tFormerOrderCount = 0;

/// Whose materials a program has listed last, maybe for another node that gets the same.
struct KListed
{
    KNyxWeakPointer<KNyxNode> node;
    uint64_t formerOrderCount = 0; // at that time: the program knows what has come of these orders
    bool isFilledAnew = false;     // since then
};
inline thread_local KListed tListed;
inline thread_local KListed tListedBefore;
inline thread_local KNyxWeakPointer<KNyxNode> tFilledNode; // that has got the last one

/// The last node that was filled from the list of another, if none has left it since. It shows what that one
/// does, also if it has places of its own.
inline thread_local KNyxWeakPointer<KNyxNode> tFilledFromOther;

/// The last one but for this, which a program asks while it fills it.
inline const KListed& GetListed(const KNyxNode& filled)
{
    return tListed.node == &filled ? tListedBefore : tListed;
}

/// How often materials and geometries have joined and left nodes. Without any change, no element needs to
/// look at its node.
inline constinit std::atomic<uint64_t> gMoveCount = 0;

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/objects/connections/connected_objects.h"

#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

/// Follows the links at one end to objects of a class, and on from each of these once.
class KLinkWalk
{
public:
    KLinkWalk(const KNyxObject& start, ENyxConnectionEnd end, const kNyxClassId& classId)
        : mPlaces{{&start, 0}}, mEnd(end), mWhich(classId)
    {}

    /// Where the next link leads; null after the last one.
    const KNyxObject* Next()
    {
        for (; !mPlaces.empty(); mPlaces.pop_back()) {
            auto& [object, index] = mPlaces.back();
            if (const KNyxObject* next = object->GetRootProperty().GetObject(mEnd, mWhich, index++)) {
                if (mSeen.insert(next).second)
                    mPlaces.emplace_back(next, 0);
                return next;
            }
        }
        return nullptr;
    }

private:
    std::vector<std::pair<const KNyxObject*, int>> mPlaces;
    std::unordered_set<const KNyxObject*> mSeen;
    ENyxConnectionEnd mEnd;
    KNyxCriteria mWhich;
};

} // namespace

bool IsSameOrAbove(const KNyxObject& upper, const KNyxObject& lower, const kNyxClassId& classId)
{
    if (&upper == &lower)
        return true;
    if (!upper.GetSrcObject(classId) || !lower.GetDstObject(classId))
        return false;
    // Either way alone gives the answer. Taking turns costs what the shorter one costs, so a hierarchy may be
    // put together in any order.
    KLinkWalk up(lower, eDstEnd, classId), down(upper, eSrcEnd, classId);
    for (;;) {
        const KNyxObject* above = up.Next();
        const KNyxObject* below = down.Next();
        if (above == &upper || below == &lower)
            return true;
        if (!above || !below)
            return false;
    }
}

} // namespace nyxsdk_cm_infra

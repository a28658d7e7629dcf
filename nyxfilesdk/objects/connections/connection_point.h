#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/objects/connections/connection_list.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KMemoryAllocator;

/// One of the two lists of links that a point has.
enum ENyxConnectionEnd {
    eSrcEnd, // its sources
    eDstEnd, // its destinations
};

/// Chooses the links that a caller wants to see.
class NYXSDK_API KNyxConnectionPointFilter
{
public:
    virtual ~KNyxConnectionPointFilter() = default;
    /// The pointer that a point keeps until it calls Unref.
    virtual KNyxConnectionPointFilter* Ref() { return this; }
    virtual void Unref() {}
    virtual int GetUniqueId() const { return 0; }
    virtual bool IsValid(KNyxConnectionPoint*) const { return false; }
    virtual bool IsValidConnection(KNyxConnectionPoint* point, kNyxConnectionType) const
    {
        return IsValid(point);
    }
    /// Whether both admit the same links, so that a view made for one serves the other.
    virtual bool IsEqual(const KNyxConnectionPointFilter*) const { return false; }
    /// A walk through a long list comes to these points next.
    virtual void Prefetch(std::span<KNyxConnectionPoint* const>) const {}
};

/// A node of the connection graph. A link leads from a source to a destination, and both ends list it.
/// Linking the same pair again makes another link; taking one away takes the last. A host may derive from the
/// class to watch and refuse changes.
class NYXSDK_API KNyxConnectionPoint
{
public:
    enum kDirection {
        eDirAcceptSrc = 1,
        eDirAcceptDst = 2,
        eDirOneWay = 4, // links to this destination are one-way
    };
    enum kType {
        eTypePlain = 0,
        eTypeSubConnect = 8, // a filtered view of its owner's links
    };
    enum kAttribute {
        eAttrNoForward = 16, // notifications don't go on to the owner
    };

    /// What ConnectNotify tells; the last two letters name the receiver's list that changes.
    enum kConnectAction {
        eRequestSrc, // false from a request refuses the link
        eRequestDst,
        eBeforeConnectSrc,
        eBeforeConnectDst,
        eAfterConnectSrc,
        eAfterConnectDst,
        eBeforeDisconnectSrc,
        eBeforeDisconnectDst,
        eAfterDisconnectSrc,
        eAfterDisconnectDst,
        eBeforeReplaceDst,
        eAfterReplaceDst,
        eBeforeReplaceSrc,
        eAfterReplaceSrc,
        eBeforeMoveSrc,
        eAfterMoveSrc,
        eBeginChange,
        eEndChange,
        eDestroy = 23,
    };

    explicit KNyxConnectionPoint(void* data = nullptr);
    KNyxConnectionPoint(const KNyxConnectionPoint&) = delete;
    KNyxConnectionPoint& operator=(const KNyxConnectionPoint&) = delete;
    /// Removes all links, also those that the other end would not let go.
    virtual ~KNyxConnectionPoint();
    /// Deletes a point made with new, after telling so.
    void Destroy();
    void InternalClear();

    void* GetData() const { return mData; }
    KNyxConnectionPointFilter* GetFilter() const;
    /// The point whose links this one shows; null unless it is a view.
    KNyxConnectionPoint* GetSubOwnerConnect() const { return IsSubConnect() ? GetOwnerConnect() : nullptr; }

    // Each operation on one end's list also exists by the name of that end. Out of range, points are null and
    // types 0. A filter leaves out what it doesn't admit.
    int GetCount(ENyxConnectionEnd end, KNyxConnectionPointFilter* filter = nullptr);
    KNyxConnectionPoint* GetPoint(ENyxConnectionEnd end, int index,
                                  KNyxConnectionPointFilter* filter = nullptr);
    kNyxConnectionType GetType(ENyxConnectionEnd end, int index, KNyxConnectionPointFilter* filter = nullptr);
    /// The place of the last link with the point; -1 for none.
    int Find(ENyxConnectionEnd end, const KNyxConnectionPoint* point) const;
    bool IsConnected(ENyxConnectionEnd end, const KNyxConnectionPoint* point) const;

    int GetSrcCount(KNyxConnectionPointFilter* filter = nullptr) { return GetCount(eSrcEnd, filter); }
    int GetDstCount(KNyxConnectionPointFilter* filter = nullptr) { return GetCount(eDstEnd, filter); }
    KNyxConnectionPoint* GetSrc(int index, KNyxConnectionPointFilter* filter = nullptr)
    {
        return GetPoint(eSrcEnd, index, filter);
    }
    KNyxConnectionPoint* GetDst(int index, KNyxConnectionPointFilter* filter = nullptr)
    {
        return GetPoint(eDstEnd, index, filter);
    }
    kNyxConnectionType GetSrcType(int index, KNyxConnectionPointFilter* filter = nullptr)
    {
        return GetType(eSrcEnd, index, filter);
    }
    kNyxConnectionType GetDstType(int index, KNyxConnectionPointFilter* filter = nullptr)
    {
        return GetType(eDstEnd, index, filter);
    }
    int FindSrc(const KNyxConnectionPoint* point) const { return Find(eSrcEnd, point); }
    int FindDst(const KNyxConnectionPoint* point) const { return Find(eDstEnd, point); }
    bool IsConnectedSrc(const KNyxConnectionPoint* point) const { return IsConnected(eSrcEnd, point); }
    bool IsConnectedDst(const KNyxConnectionPoint* point) const { return IsConnected(eDstEnd, point); }
    bool IsConnected(const KNyxConnectionPoint* point) const
    {
        return IsConnectedSrc(point) || IsConnectedDst(point);
    }

    // Whether the point would take such a link. A request also asks ConnectNotify.
    bool IsValid(ENyxConnectionEnd end, KNyxConnectionPoint* point) const;
    bool IsValidConnection(ENyxConnectionEnd end, KNyxConnectionPoint* point, kNyxConnectionType type) const;
    bool RequestValidConnection(ENyxConnectionEnd end, KNyxConnectionPoint* point, kNyxConnectionType type);
    bool IsValidSrc(KNyxConnectionPoint* point) const { return IsValid(eSrcEnd, point); }
    bool IsValidDst(KNyxConnectionPoint* point) const { return IsValid(eDstEnd, point); }
    bool IsValidSrcConnection(KNyxConnectionPoint* point, kNyxConnectionType type) const
    {
        return IsValidConnection(eSrcEnd, point, type);
    }
    bool IsValidDstConnection(KNyxConnectionPoint* point, kNyxConnectionType type) const
    {
        return IsValidConnection(eDstEnd, point, type);
    }
    bool RequestValidSrcConnection(KNyxConnectionPoint* point, kNyxConnectionType type)
    {
        return RequestValidConnection(eSrcEnd, point, type);
    }
    bool RequestValidDstConnection(KNyxConnectionPoint* point, kNyxConnectionType type)
    {
        return RequestValidConnection(eDstEnd, point, type);
    }

    // All return false when nothing was linked. An index out of range appends.
    static bool ConnectConnect(KNyxConnectionPoint* src, KNyxConnectionPoint* dst, kNyxConnectionType type)
    {
        return UserConnectBefore(src, nullptr, dst, nullptr, type);
    }
    static bool ConnectAt(KNyxConnectionPoint* src, int srcIndex, KNyxConnectionPoint* dst, int dstIndex,
                          kNyxConnectionType type);
    bool ConnectSrc(KNyxConnectionPoint* src, kNyxConnectionType type)
    {
        return ConnectConnect(src, this, type);
    }
    bool ConnectDst(KNyxConnectionPoint* dst, kNyxConnectionType type)
    {
        return ConnectConnect(this, dst, type);
    }
    bool ConnectSrcAt(int index, KNyxConnectionPoint* src, kNyxConnectionType type)
    {
        return UserConnectBefore(src, nullptr, this, GetSrc(index), type);
    }
    bool ConnectDstAt(int index, KNyxConnectionPoint* dst, kNyxConnectionType type)
    {
        return UserConnectBefore(this, GetDst(index), dst, nullptr, type);
    }

    // All return false when there was no such link, or when an end doesn't let it go.
    static bool DisconnectConnect(KNyxConnectionPoint* src, KNyxConnectionPoint* dst)
    {
        return Disconnect(src, dst, false);
    }
    bool DisconnectSrc(KNyxConnectionPoint* src) { return DisconnectConnect(src, this); }
    bool DisconnectDst(KNyxConnectionPoint* dst) { return DisconnectConnect(this, dst); }
    bool DisconnectSrcAt(int index) { return DisconnectSrc(GetSrc(index)); }
    bool DisconnectDstAt(int index) { return DisconnectDst(GetDst(index)); }
    void DisconnectAllSrc() { DisconnectAll(eSrcEnd, false); }
    void DisconnectAllDst() { DisconnectAll(eDstEnd, false); }

    /// Puts a new link, of type 0, in the place of one with the old point. An index beyond the last link
    /// appends one; the last argument says where this point goes in the new point's list.
    bool ReplaceInDst(KNyxConnectionPoint* oldDst, KNyxConnectionPoint* newDst, int indexInNewDst)
    {
        return Replace(eDstEnd, oldDst, newDst, indexInNewDst);
    }
    bool ReplaceInSrc(KNyxConnectionPoint* oldSrc, KNyxConnectionPoint* newSrc, int indexInNewSrc)
    {
        return Replace(eSrcEnd, oldSrc, newSrc, indexInNewSrc);
    }
    bool ReplaceDstAt(int index, KNyxConnectionPoint* newDst) { return ReplaceAt(eDstEnd, index, newDst); }
    bool ReplaceSrcAt(int index, KNyxConnectionPoint* newSrc) { return ReplaceAt(eSrcEnd, index, newSrc); }
    /// Makes the heir the source of one of this point's links, and asks and tells nobody. At its destination
    /// the link keeps its place and type, however long the list is. None of the points may be a view.
    bool HandOverDstAt(int index, KNyxConnectionPoint& heir, int indexInHeir = -1);

    /// The source ends at the other one's place.
    bool MoveSrcAt(int index, int atIndex);
    bool MoveSrcAt(KNyxConnectionPoint* src, KNyxConnectionPoint* atSrc);
    bool SwapSrc(int indexA, int indexB);

    void SetFilter(KNyxConnectionPointFilter* filter, kType type);
    /// Drops the filtered views; they are made again when needed.
    void SubConnectRemoveAll();

    void SetDirection(int direction) { SetFlags(kDirectionMask, direction); }
    kDirection GetDirection() const { return kDirection(mFlags & kDirectionMask); }
    void SetConnectType(kType type) { SetFlags(eTypeSubConnect, type); }
    kType GetConnectType() const { return kType(mFlags & eTypeSubConnect); }
    void SetAttribute(int attribute) { SetFlags(eAttrNoForward, attribute); }
    kAttribute GetAttribute() const { return kAttribute(mFlags & eAttrNoForward); }
    void SetAllocatedFlag(bool value) { SetFlags(kAllocated, value ? kAllocated : 0); }
    bool GetAllocatedFlag() const { return mFlags & kAllocated; }
    /// Set when the point's destruction has begun.
    void SetCleanedFlag(bool value) { SetFlags(kCleaned, value ? kCleaned : 0); }
    bool GetCleanedFlag() const { return mFlags & kCleaned; }

    // The notifications go on to the owner; a point without one answers yes.
    virtual bool IsInReplace(KNyxConnectionPoint* a, KNyxConnectionPoint* b);
    virtual bool ConnectDataNotify(kConnectAction action, KNyxConnectionPoint* point, void* a, void* b,
                                   int value);
    virtual bool ConnectStateNotify(kConnectAction action, KNyxConnectionPoint* point, void* a, void* b,
                                    int value);
    virtual bool ConnectNotify(kConnectAction action, KNyxConnectionPoint* point, int index,
                               KNyxConnectionPoint* other, kNyxConnectionType type,
                               KNyxConnectionPoint* replacement);
    /// Called at the end of a disconnect or replace.
    virtual void ConnectCleanUp(KNyxConnectionPoint* point);
    virtual bool BeginChange();
    virtual void EndChange();
    virtual bool ValidateConnections() { return true; }

protected:
    // Views: points that list those links of their owner that pass a filter, in the same order.
    void SubConnectAdd(KNyxConnectionPoint* sub);
    void SubConnectRemove(KNyxConnectionPoint* sub);
    /// This point itself for null, null when there is no view for the filter.
    KNyxConnectionPoint* SubConnectFind(KNyxConnectionPointFilter* filter);
    KNyxConnectionPoint* SubConnectGetOrCreate(KNyxConnectionPointFilter* filter);
    void SubConnectFill(KNyxConnectionPoint* sub);

    // Where a link that stands at the owner's index stands, or would stand, in this view.
    int FindIndexFromOwnerConnectIndex(ENyxConnectionEnd end, const KNyxConnectionPoint* owner,
                                       int ownerIndex) const;
    int FindSrcIndexFromOwnerConnectIndex(const KNyxConnectionPoint* owner, int ownerIndex) const
    {
        return FindIndexFromOwnerConnectIndex(eSrcEnd, owner, ownerIndex);
    }
    int FindDstIndexFromOwnerConnectIndex(const KNyxConnectionPoint* owner, int ownerIndex) const
    {
        return FindIndexFromOwnerConnectIndex(eDstEnd, owner, ownerIndex);
    }
    bool InternalMoveSrcBefore(int index, int beforeIndex);

private:
    static constexpr int kDirectionMask = 7;
    static constexpr int kAllocated = 32;
    static constexpr int kCleaned = 64;
    struct KSide;
    struct KExtras;

    KExtras& MakeExtras();
    KNyxConnectionPoint* GetOwnerConnect() const;
    virtual bool SetOwnerConnect(KNyxConnectionPoint* owner);
    bool ConnectOwnedConnect(KNyxConnectionPoint* point);
    bool DisconnectOwnedConnect(KNyxConnectionPoint* point);

    void SetFlags(int mask, int flags) { mFlags = (mFlags & ~mask) | flags; }
    bool IsSubConnect() const { return mFlags & eTypeSubConnect; }
    bool Accepts(ENyxConnectionEnd end) const { return mFlags & (eDirAcceptSrc << end); }
    /// The list to read; it needs the filter no more when the filter becomes null.
    const KNyxConnectionPointEntryList& GetLinks(ENyxConnectionEnd end, KNyxConnectionPointFilter*& filter);
    static int CountLinks(const KNyxConnectionPoint* src, const KNyxConnectionPoint* dst);
    int CountOneWayLinks(const KNyxConnectionPoint* dst) const;
    template <class Function>
    void ForEachSubConnect(Function function);

    static bool UserConnectBefore(KNyxConnectionPoint* src, KNyxConnectionPoint* srcBefore,
                                  KNyxConnectionPoint* dst, KNyxConnectionPoint* dstBefore,
                                  kNyxConnectionType type);
    static bool InternalConnectBefore(KNyxConnectionPoint* src, KNyxConnectionPoint* srcBefore,
                                      KNyxConnectionPoint* dst, KNyxConnectionPoint* dstBefore,
                                      kNyxConnectionType type);
    static bool Disconnect(KNyxConnectionPoint* src, KNyxConnectionPoint* dst, bool evenIfRefused);
    void DisconnectAll(ENyxConnectionEnd end, bool evenIfRefused);
    bool Replace(ENyxConnectionEnd end, KNyxConnectionPoint* oldPoint, KNyxConnectionPoint* newPoint,
                 int indexInNew);
    bool ReplaceAt(ENyxConnectionEnd end, int index, KNyxConnectionPoint* newPoint);
    static void EmitReplaceNotify(kConnectAction dstAction, KNyxConnectionPoint* src,
                                  KNyxConnectionPoint* dst, KNyxConnectionPoint* replacement);

    void* mData;
    KNyxConnectionPointEntryList mLinks[2]; // by ENyxConnectionEnd
    std::unique_ptr<KExtras> mExtras;       // what only few points have
    int mFlags = eDirAcceptSrc | eDirAcceptDst | kAllocated;
};

/// The allocator of the connection points' memory.
NYXSDK_API KMemoryAllocator* GetConnectionPointAllocator();

} // namespace nyxsdk_cm_infra

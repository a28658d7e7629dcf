/*
 * Builds, ends, moves and replaces the links between points, and answers filtered questions about
 * them. Connecting and disconnecting first climb from views to the points that own them, then run
 * in fixed phases: tell the points and views, change the lists, tell them again. The link's
 * number, drawn from one counter, names it in each list that has it, so a view's copy is found
 * although its index differs. Questions with a filter test short lists on the spot and go to a
 * cached view for long ones; such views are filled from the owner's lists and can be thrown away
 * and refilled. Notices climb the chain of owners, whose answer decides requests.
 */
#include "nyxfilesdk/objects/connections/connection_point.h"

#include "nyxfilesdk/base/memory/allocation.h"

#include <algorithm>
#include <span>
#include <vector>

// Both ends of a link list it, and so does each view that lets it through: a link is made or ended in all of
// these lists at once. Before that all are asked, around it all are told, and any of them may end then. So
// every change first notes whom it concerns, and looks again after each notice. Most points have a few links
// and none of the extras, which keeps them small.

namespace nyxsdk_cm_infra
{

namespace
{

/// The most links that are filtered anew for each question. Nearly all points have fewer, and need no views.
constexpr int kMostWithoutView = 32;

// Raised before use, so the first link gets 1 and no link has 0, the number of the empty entry. A
// failed insertion uses up its number, which does no harm: only order and uniqueness count.
int64_t gLastLinkNumber = 0;

bool Passes(const KNyxConnectionPointFilter& filter, const KNyxConnectionPointEntry& link)
{
    return filter.IsValidConnection(link.point, kNyxConnectionType(link.type));
}

/// For each step of a walk. Now and then it tells the filter of the links that follow.
void LookAhead(const KNyxConnectionPointEntryList& links, int index, const KNyxConnectionPointFilter* filter)
{
    // Fires at indices 31, 63, 95 and so on, for at most 32 links each. With 100 links, index 31
    // announces 32 to 63, index 63 announces 64 to 95, and index 95 the last four. The first 32
    // are never announced, and a list of exactly 32 gives an empty span.
    constexpr int kCount = 32;
    if (index % kCount != kCount - 1 || !filter)
        return;
    KNyxConnectionPoint* points[kCount];
    int count = 0;
    for (; count < std::min(kCount, links.GetCount() - 1 - index); ++count)
        points[count] = links.GetPoint(index + 1 + count);
    filter->Prefetch({points, size_t(count)});
}

/// The link that is the index-th to pass the filter; none when fewer do.
KNyxConnectionPointEntry GetPassing(const KNyxConnectionPointEntryList& links,
                                    const KNyxConnectionPointFilter* filter, int index)
{
    if (!filter)
        return links.GetAt(index);
    // The index counts down only on links that pass, because the decrement stands behind the test.
    // For index 1 and links that fail, pass, pass, the first pass lowers it to 0 and the second is
    // returned. A negative index skips the loop and gives none.
    for (int i = 0; i < links.GetCount() && index >= 0; ++i) {
        const KNyxConnectionPointEntry link = links.GetAt(i);
        if (Passes(*filter, link) && index-- == 0)
            return link;
    }
    return {};
}

/// Where the views that show a link have it, while it is made or ended.
class KViewPlaces
{
public:
    void Set(const KNyxConnectionPoint& view, int place)
    {
        // Places of -1 are dropped here, so callers can pass on the result of a search unchecked.
        if (place >= 0)
            mPlaces.emplace_back(&view, place);
    }
    /// -1 for a view without it.
    int Get(const KNyxConnectionPoint& view) const
    {
        const auto found =
            std::ranges::find(mPlaces, &view, &std::pair<const KNyxConnectionPoint*, int>::first);
        return found == mPlaces.end() ? -1 : found->second;
    }

private:
    // The addresses are only compared, never followed, so an entry may outlast its view.
    std::vector<std::pair<const KNyxConnectionPoint*, int>> mPlaces;
};

} // namespace

/// What only few points have.
struct KNyxConnectionPoint::KExtras
{
    KNyxConnectionPoint* owner = nullptr;
    // Holds a reference: SetFilter takes it, and SetFilter or the destructor gives it back.
    KNyxConnectionPointFilter* filter = nullptr;
    // The newest stands last. It mixes views made here, which carry eAttrNoForward and are
    // destroyed with the list, and views that belong to others.
    std::vector<KNyxConnectionPoint*> subConnects;
    KNyxConnectionPointEntryList oneWayLinks; // to destinations that alone show the link
    // Such a view has gaps and must not answer questions. GetLinks looks at this before it uses a
    // view.
    bool lacksLinks = false;                  // of a view for which there was no memory
};

/// One end of a link that changes.
struct KNyxConnectionPoint::KSide
{
    KNyxConnectionPoint* point;
    KNyxConnectionPoint* other;
    ENyxConnectionEnd end; // the point's list in which the other one stands
    int index = -1;

    /// Takes the action for the source list.
    bool Tell(KNyxConnectionPoint* receiver, int action, int place, kNyxConnectionType type = 0) const
    {
        // Adding the end to the action turns the source action into the destination one, so in the
        // enumeration each pair must lie as far apart as the two ends do.
        return receiver->ConnectNotify(kConnectAction(action + end), receiver, place, other, type, nullptr);
    }

    /// The place of the last link with the other one. The number of an only link may come from a shorter
    /// list.
    int FindLast(bool isOnlyLink) const
    {
        const KNyxConnectionPointEntryList& links = point->mLinks[end];
        const KNyxConnectionPointEntryList& others = other->mLinks[end == eSrcEnd ? eDstEnd : eSrcEnd];
        // The shortcut holds for an only link: with several, the last one in the other list need
        // not be the last one here. A one-way link is missing from the source's list, so the
        // number found there is 0, and the plain search below takes over.
        const bool asksOther = isOnlyLink && others.GetCount() < links.GetCount();
        const int place = asksOther ? links.FindNumber(others.GetAt(others.FindLast(point)).number) : -1;
        return place >= 0 ? place : links.FindLast(other);
    }

    /// Calls the function with each view of the points and its side.
    template <class Function>
    static void ForEachView(std::span<KSide> sides, Function function)
    {
        for (KSide& side : sides)
            side.point->ForEachSubConnect([&](KNyxConnectionPoint& view) { function(view, side); });
    }
};

KNyxConnectionPoint::KNyxConnectionPoint(void* data) : mData(data) {}

KNyxConnectionPoint::~KNyxConnectionPoint()
{
    // A view's lists are mere copies of its owner's links, so a view that goes must not end them.
    if (!IsSubConnect()) {
        DisconnectAll(eSrcEnd, true);
        DisconnectAll(eDstEnd, true);
        // No list of destinations shows these links, so the two calls above miss them. Without
        // this loop the destinations would keep a pointer to a point that is gone.
        for (int i = mExtras ? mExtras->oneWayLinks.GetCount() - 1 : -1; i >= 0; --i)
            Disconnect(this, mExtras->oneWayLinks.GetPoint(i), true);
    }
    SubConnectRemoveAll();
    if (GetFilter())
        GetFilter()->Unref();
}

void KNyxConnectionPoint::Destroy()
{
    // Told first, while links and views still stand. The point must come from new, must already be
    // out of its owner's list of views if it was one, and must not be touched after this call.
    ConnectStateNotify(eDestroy, this, nullptr, nullptr, 0);
    SetCleanedFlag(true);
    InternalClear();
    delete this;
}

void KNyxConnectionPoint::InternalClear()
{
    if (!IsSubConnect()) {
        DisconnectAllSrc();
        DisconnectAllDst();
    }
    SubConnectRemoveAll();
}

KNyxConnectionPoint::KExtras& KNyxConnectionPoint::MakeExtras()
{
    if (!mExtras)
        mExtras = std::make_unique<KExtras>();
    return *mExtras;
}

KNyxConnectionPoint* KNyxConnectionPoint::GetOwnerConnect() const
{
    // Null both for a point without extras and for one with extras but no owner.
    return mExtras ? mExtras->owner : nullptr;
}

KNyxConnectionPointFilter* KNyxConnectionPoint::GetFilter() const
{
    return mExtras ? mExtras->filter : nullptr;
}

/// The function may change the views.
template <class Function>
void KNyxConnectionPoint::ForEachSubConnect(Function function)
{
    // Size and extras are read anew at each step, and an index is used instead of an iterator,
    // because the vector may grow and move its storage during the call. A view added meanwhile is
    // visited too.
    for (size_t i = 0; mExtras && i < mExtras->subConnects.size(); ++i)
        function(*mExtras->subConnects[i]);
}

// Reading

inline const KNyxConnectionPointEntryList& KNyxConnectionPoint::GetLinks(ENyxConnectionEnd end,
                                                                         KNyxConnectionPointFilter*& filter)
{
    // The filter is also a result. Left as it is, the caller must still test each link; set to
    // null, the list returned has been filtered already. Up to 32 links come back with the filter
    // kept, and the 33rd brings in a view.
    if (!filter || mLinks[end].GetCount() <= kMostWithoutView)
        return mLinks[end];
    // A walk asks for the same view again and again, mostly for the newest.
    KNyxConnectionPoint* view =
        mExtras && !mExtras->subConnects.empty() ? mExtras->subConnects.back() : nullptr;
    // Only the pointer is compared here. An equal filter in another object, or a view further
    // back, is found by the full search.
    if (!view || view->GetFilter() != filter)
        view = SubConnectGetOrCreate(filter);
    if (view->mExtras->lacksLinks) {
        SubConnectRemove(view); // it is made anew when there is memory again
        view->Destroy();
        return mLinks[end];
    }
    // Tells the caller to count and index this list directly.
    filter = nullptr;
    return view->mLinks[end];
}

int KNyxConnectionPoint::GetCount(ENyxConnectionEnd end, KNyxConnectionPointFilter* filter)
{
    const KNyxConnectionPointEntryList& links = GetLinks(end, filter);
    int count = 0;
    // Runs only when GetLinks left the filter in place; otherwise the size of the list is the
    // answer.
    for (int i = 0; filter && i < links.GetCount(); ++i)
        count += Passes(*filter, links.GetAt(i));
    return filter ? count : links.GetCount();
}

KNyxConnectionPoint* KNyxConnectionPoint::GetPoint(ENyxConnectionEnd end, int index,
                                                   KNyxConnectionPointFilter* filter)
{
    const KNyxConnectionPointEntryList& links = GetLinks(end, filter);
    return filter ? GetPassing(links, filter, index).point : links.GetPoint(index);
}

kNyxConnectionType KNyxConnectionPoint::GetType(ENyxConnectionEnd end, int index,
                                                KNyxConnectionPointFilter* filter)
{
    const KNyxConnectionPointEntryList& links = GetLinks(end, filter);
    // Gives 0 for an index out of range, since the empty entry has type 0.
    return kNyxConnectionType(GetPassing(links, filter, index).type);
}

int KNyxConnectionPoint::Find(ENyxConnectionEnd end, const KNyxConnectionPoint* point) const
{
    return mLinks[end].FindLast(point);
}

/// Asks the end with fewer links.
int KNyxConnectionPoint::CountLinks(const KNyxConnectionPoint* src, const KNyxConnectionPoint* dst)
{
    // Both ways give the same number, since a one-way link is in the destination's sources but not
    // in the source's destinations, and so has to be added in the second. With one ordinary and
    // one one-way link between the two, the first way counts 2 and the second 1 + 1. Neither point
    // may be null.
    const KNyxConnectionPointEntryList& srcs = dst->mLinks[eSrcEnd];
    const KNyxConnectionPointEntryList& dsts = src->mLinks[eDstEnd];
    return srcs.GetCount() < dsts.GetCount() ? srcs.CountOf(src)
                                             : dsts.CountOf(dst) + src->CountOneWayLinks(dst);
}

int KNyxConnectionPoint::CountOneWayLinks(const KNyxConnectionPoint* dst) const
{
    return mExtras ? mExtras->oneWayLinks.CountOf(dst) : 0;
}

bool KNyxConnectionPoint::IsConnected(ENyxConnectionEnd end, const KNyxConnectionPoint* point) const
{
    // Links join owners, not views, so a view is not to be found in the other end's list. Counting
    // from the shorter side would miss it, and only this point's own list is searched.
    if (!point || IsSubConnect() || point->IsSubConnect())
        return Find(end, point) >= 0;
    if (end == eSrcEnd)
        return CountLinks(point, this) > 0;
    // The destination may also list one-way links, which don't count here.
    return CountLinks(this, point) > CountOneWayLinks(point);
}

bool KNyxConnectionPoint::IsValid(ENyxConnectionEnd end, KNyxConnectionPoint* point) const
{
    // Judges the other point alone, whatever the type of the link. Without a filter, all that the
    // direction flags accept is valid.
    return Accepts(end) && (!GetFilter() || GetFilter()->IsValid(point));
}

bool KNyxConnectionPoint::IsValidConnection(ENyxConnectionEnd end, KNyxConnectionPoint* point,
                                            kNyxConnectionType type) const
{
    return Accepts(end) && (!GetFilter() || GetFilter()->IsValidConnection(point, type));
}

bool KNyxConnectionPoint::RequestValidConnection(ENyxConnectionEnd end, KNyxConnectionPoint* point,
                                                 kNyxConnectionType type)
{
    // The filter decides first, and a link it refuses raises no request. Otherwise the answer is
    // that of the owners, which is yes when there are none.
    return IsValidConnection(end, point, type) &&
           ConnectNotify(kConnectAction(eRequestSrc + int(end)), this, -1, point, type, nullptr);
}

// Connecting

bool KNyxConnectionPoint::ConnectAt(KNyxConnectionPoint* src, int srcIndex, KNyxConnectionPoint* dst,
                                    int dstIndex, kNyxConnectionType type)
{
    // The null test must come first, as both points are asked for their neighbours. An index out
    // of range yields a null before-point, and so the end of the list.
    return src && dst && UserConnectBefore(src, src->GetDst(srcIndex), dst, dst->GetSrc(dstIndex), type);
}

/// Asks both ends, and the owners of views, whether they take the link. The before-points stand in the lists
/// of the source's destinations and of the destination's sources; null means the end of the list.
bool KNyxConnectionPoint::UserConnectBefore(KNyxConnectionPoint* src, KNyxConnectionPoint* srcBefore,
                                            KNyxConnectionPoint* dst, KNyxConnectionPoint* dstBefore,
                                            kNyxConnectionType type)
{
    // Each round asks the current pair, then moves views up to their owners. A view linked to a
    // plain point takes two rounds, and the plain point is asked in both. The before-points need
    // no translation, because a view lists the same far ends as its owner.
    for (;;) {
        // Also ends the climb when a view has no owner, or when both views turn out to belong to
        // the same point.
        if (!src || !dst || src == dst)
            return false;
        // Once set, the flag stays for the later rounds. Type 1 becomes 129, which as a signed
        // char is -127; the test with 128 still finds the bit.
        if (dst->mFlags & eDirOneWay)
            type = kNyxConnectionType(type | kNyxConnectionOneWay);
        if (!dst->RequestValidSrcConnection(src, type))
            return false;
        // The source of a one-way link is not asked, as it won't show the link.
        if (!(type & kNyxConnectionOneWay) && !src->RequestValidDstConnection(dst, type))
            return false;
        if (!src->IsSubConnect() && !dst->IsSubConnect())
            return InternalConnectBefore(src, srcBefore, dst, dstBefore, type);
        if (src->IsSubConnect())
            src = src->GetOwnerConnect();
        if (dst->IsSubConnect())
            dst = dst->GetOwnerConnect();
    }
}

bool KNyxConnectionPoint::InternalConnectBefore(KNyxConnectionPoint* src, KNyxConnectionPoint* srcBefore,
                                                KNyxConnectionPoint* dst, KNyxConnectionPoint* dstBefore,
                                                kNyxConnectionType type)
{
    // A one-way link doesn't show at its source, which only remembers it for the time of its own destruction.
    bool isOneWay = type & kNyxConnectionOneWay;
    // The destination comes first because it lists the link in both cases. Cutting the span to one
    // side leaves the source and its views out of all notices and insertions below.
    KSide bothSides[] = {{dst, src, eSrcEnd}, {src, dst, eDstEnd}};
    std::span<KSide> sides(bothSides, isOneWay ? 1 : 2);

    for (KSide& side : sides)
        side.Tell(side.point, eBeforeConnectSrc, -1, type);
    // Places are looked up only after the first notices, which may have changed the lists. A
    // before-point that is gone by now means appending.
    for (KSide& side : sides) {
        KNyxConnectionPoint* before = side.end == eSrcEnd ? dstBefore : srcBefore;
        int index = before ? side.point->Find(side.end, before) : -1;
        side.index = index >= 0 ? index : side.point->mLinks[side.end].GetCount();
    }
    KViewPlaces places;
    KSide::ForEachView(sides, [&](KNyxConnectionPoint& view, KSide& side) {
        // The view's place is worked out while neither list has the new link, since the count
        // walks both in step. A view that refuses gets no place, and the later steps pass it over.
        if (view.RequestValidConnection(side.end, side.other, type))
            places.Set(view, view.FindIndexFromOwnerConnectIndex(side.end, side.point, side.index));
    });
    KSide::ForEachView(sides, [&](KNyxConnectionPoint& view, KSide& side) {
        if (places.Get(view) >= 0)
            side.Tell(&view, eBeforeConnectSrc, -1, type);
    });

    KNyxConnectionPointEntryList& srcs = dst->mLinks[eSrcEnd];
    // For a one-way link the source's side keeps its index of -1, so the entry is simply appended
    // to the list of one-way links.
    KNyxConnectionPointEntryList& dsts = isOneWay ? src->MakeExtras().oneWayLinks : src->mLinks[eDstEnd];
    const int64_t number = ++gLastLinkNumber;
    if (!srcs.Insert(bothSides[0].index, {src, number, type}))
        return false;
    // Undoes the first insertion, so that no link is listed at one end only. Searching by number
    // finds it wherever Insert put it.
    if (!dsts.Insert(bothSides[1].index, {dst, number, type})) {
        srcs.RemoveAt(srcs.FindNumber(number));
        return false;
    }
    KSide::ForEachView(sides, [&](KNyxConnectionPoint& view, KSide& side) {
        // A view that can't take the link doesn't undo the link itself. It is marked as
        // incomplete, and an earlier mark is kept.
        if (const int place = places.Get(view); place >= 0)
            view.mExtras->lacksLinks |= !view.mLinks[side.end].Insert(place, {side.other, number, type});
    });

    // By now all lists have the link, so whoever is told here sees it from both ends.
    for (KSide& side : sides)
        side.Tell(side.point, eAfterConnectSrc, side.index, type);
    KSide::ForEachView(sides, [&](KNyxConnectionPoint& view, KSide& side) {
        if (const int place = places.Get(view); place >= 0)
            side.Tell(&view, eAfterConnectSrc, place, type);
    });
    return true;
}

// Disconnecting

bool KNyxConnectionPoint::Disconnect(KNyxConnectionPoint* src, KNyxConnectionPoint* dst, bool evenIfRefused)
{
    // A view of a view needs more than one step, hence the loop. A view without an owner ends as
    // null and is turned away below.
    while (src && src->IsSubConnect())
        src = src->GetOwnerConnect();
    while (dst && dst->IsSubConnect())
        dst = dst->GetOwnerConnect();
    if (!src || !dst)
        return false;
    // Asks only the direction flags and the filters of both ends; no request goes to the owners.
    if (!evenIfRefused && (!dst->IsValidSrc(src) || !src->IsValidDst(dst)))
        return false;

    const int linkCount = CountLinks(src, dst);
    if (linkCount == 0)
        return false;
    KSide bothSides[] = {{dst, src, eSrcEnd}, {src, dst, eDstEnd}};
    bothSides[0].index = bothSides[0].FindLast(linkCount == 1);
    // Read from the destination's list, the one that shows every kind of link. The answer decides
    // whether the source has a side at all.
    bool isOneWay = dst->mLinks[eSrcEnd].GetType(bothSides[0].index) & kNyxConnectionOneWay;
    std::span<KSide> sides(bothSides, isOneWay ? 1 : 2);
    if (!isOneWay)
        bothSides[1].index = bothSides[1].FindLast(linkCount == 1);

    // The points still have the link and learn its index. Views learn only that one is about to
    // go, with -1 for the place.
    for (KSide& side : sides)
        side.Tell(side.point, eBeforeDisconnectSrc, side.index);
    KSide::ForEachView(sides, [&](KNyxConnectionPoint& view, KSide& side) {
        if (view.IsValid(side.end, side.other))
            side.Tell(&view, eBeforeDisconnectSrc, -1);
    });

    KViewPlaces places;
    for (KSide& side : sides) {
        KNyxConnectionPointEntryList& links = side.point->mLinks[side.end];
        KNyxConnectionPointEntry link = links.GetAt(side.index);
        if (link.point != side.other) { // whoever was told may have changed the list
            // If a receiver removed the link at 2 while this one stood at 5, it now stands at 4,
            // and slot 5 holds another link or nothing.
            side.index = links.FindLast(side.other);
            link = links.GetAt(side.index);
        }
        links.RemoveAt(side.index);
        side.point->ForEachSubConnect([&](KNyxConnectionPoint& view) {
            // The view is searched by number, as its indices differ from the owner's. The place is
            // noted before the removal, because the later notice reports where the link stood.
            const int place = view.mLinks[side.end].FindNumber(link.number);
            places.Set(view, place);
            view.mLinks[side.end].RemoveAt(place);
        });
    }
    if (isOneWay) {
        KNyxConnectionPointEntryList& oneWayLinks = src->MakeExtras().oneWayLinks;
        // An entry left behind would still be counted by CountLinks, and the source's destructor
        // would try to end the link once more.
        oneWayLinks.RemoveAt(oneWayLinks.FindLast(dst));
    }

    for (KSide& side : sides)
        side.Tell(side.point, eAfterDisconnectSrc, side.index);
    KSide::ForEachView(sides, [&](KNyxConnectionPoint& view, KSide& side) {
        if (const int place = places.Get(view); place >= 0)
            side.Tell(&view, eAfterDisconnectSrc, place);
    });
    // During a replacement the clean-up waits: Replace does it for both ends once the new link has
    // had its chance.
    if (!src->IsInReplace(dst, src)) {
        dst->ConnectCleanUp(dst);
        src->ConnectCleanUp(src);
    }
    return true;
}

void KNyxConnectionPoint::DisconnectAll(ENyxConnectionEnd end, bool evenIfRefused)
{
    const KNyxConnectionPointEntryList& links = mLinks[end];
    // Going backwards keeps the lower indices valid, and the minimum covers notices that end
    // further links. From index 4 of 5, one removal goes on at 3; if only two links are left, it
    // goes on at 1. A refused link stays and is passed over.
    for (int i = links.GetCount() - 1; i >= 0; i = std::min(i, links.GetCount()) - 1) {
        KNyxConnectionPoint* other = links.GetPoint(i);
        Disconnect(end == eSrcEnd ? other : this, end == eSrcEnd ? this : other, evenIfRefused);
    }
}

// Replacing

bool KNyxConnectionPoint::ReplaceAt(ENyxConnectionEnd end, int index, KNyxConnectionPoint* newPoint)
{
    // Past the end there is nothing to replace, so this becomes a plain connection of type 0. A
    // negative index finds no old point and fails in Replace.
    if (index >= mLinks[end].GetCount())
        return end == eSrcEnd ? ConnectSrc(newPoint, 0) : ConnectDst(newPoint, 0);
    return Replace(end, GetPoint(end, index), newPoint, -1);
}

bool KNyxConnectionPoint::Replace(ENyxConnectionEnd end, KNyxConnectionPoint* oldPoint,
                                  KNyxConnectionPoint* newPoint, int indexInNew)
{
    int index = oldPoint ? Find(end, oldPoint) : -1;
    if (index < 0)
        return false;
    KNyxConnectionPoint* src = end == eSrcEnd ? oldPoint : this;
    KNyxConnectionPoint* dst = end == eSrcEnd ? this : oldPoint;

    EmitReplaceNotify(eBeforeReplaceSrc, src, dst, newPoint);
    bool isReplaced = false;
    if (end == eSrcEnd ? DisconnectSrcAt(index) : DisconnectDstAt(index)) {
        // After the removal this index holds the link that followed. Replacing B in A, B, C leaves
        // C at 1, and the new link goes before C, into B's old place. If B was last, null means
        // the end.
        KNyxConnectionPoint* before = GetPoint(end, index);
        // The new link has type 0; that of the old one is not carried over. Without a new point
        // the old link is only ended, and the result is false.
        if (newPoint && end == eSrcEnd)
            isReplaced = UserConnectBefore(newPoint, newPoint->GetDst(indexInNew), this, before, 0);
        else if (newPoint)
            isReplaced = UserConnectBefore(this, before, newPoint, newPoint->GetSrc(indexInNew), 0);
    }
    // Sent even when the replacement failed, so that each notice before has its notice after.
    EmitReplaceNotify(eAfterReplaceSrc, src, dst, newPoint);
    src->ConnectCleanUp(src);
    dst->ConnectCleanUp(dst);
    return isReplaced;
}

bool KNyxConnectionPoint::HandOverDstAt(int index, KNyxConnectionPoint& heir, int indexInHeir)
{
    const KNyxConnectionPointEntry link = mLinks[eDstEnd].GetAt(index);
    KNyxConnectionPoint* dst = link.point;
    // The insertion is the step that can fail for lack of memory, so it comes before any other
    // change. The link keeps its number and type, and no one is notified.
    if (!dst || &heir == dst || &heir == this || !heir.mLinks[eDstEnd].Insert(indexInHeir, link))
        return false;
    mLinks[eDstEnd].RemoveAt(index);
    // Both lists of destinations have changed, so the views of both points are dropped rather than
    // mended.
    SubConnectRemoveAll();
    heir.SubConnectRemoveAll();
    // Only the far end changes, so the link keeps its place among the destination's sources.
    dst->mLinks[eSrcEnd].SetPoint(dst->mLinks[eSrcEnd].FindNumber(link.number), &heir);

    // A view that shows only one of the two is made anew when it is needed.
    for (size_t i = dst->mExtras ? dst->mExtras->subConnects.size() : 0; i-- > 0;) {
        KNyxConnectionPoint* view = dst->mExtras->subConnects[i];
        const int place = view->mLinks[eSrcEnd].FindNumber(link.number);
        // Compares whether the view shows the link with whether it would accept the heir. Shown
        // and accepted, the far end is exchanged; shown but refused, or hidden but now accepted,
        // the view is discarded. The walk runs backwards so that erasing a view leaves those still
        // to come in place.
        if ((place >= 0) == view->IsValidSrcConnection(&heir, kNyxConnectionType(link.type))) {
            view->mLinks[eSrcEnd].SetPoint(place, &heir);
        } else {
            dst->SubConnectRemove(view);
            view->Destroy();
        }
    }
    return true;
}

/// Takes the action for the destination, whose source is replaced.
void KNyxConnectionPoint::EmitReplaceNotify(kConnectAction dstAction, KNyxConnectionPoint* src,
                                            KNyxConnectionPoint* dst, KNyxConnectionPoint* replacement)
{
    // Carries the distance from the first source action over to the destination actions, so both
    // groups must list before and after at the same spacing.
    auto srcAction = kConnectAction(dstAction - eBeforeReplaceSrc + eBeforeReplaceDst);
    dst->ConnectNotify(dstAction, dst, -1, src, 0, replacement);
    src->ConnectNotify(srcAction, src, -1, dst, 0, replacement);
    // Views hear of it with the owner as the point concerned, unlike in KSide::Tell, which names
    // the view itself.
    dst->ForEachSubConnect(
        [&](KNyxConnectionPoint& view) { view.ConnectNotify(dstAction, dst, -1, src, 0, replacement); });
    src->ForEachSubConnect(
        [&](KNyxConnectionPoint& view) { view.ConnectNotify(srcAction, src, -1, dst, 0, replacement); });
}

// Moving

bool KNyxConnectionPoint::MoveSrcAt(int index, int atIndex)
{
    KNyxConnectionPoint* src = GetSrc(index);
    KNyxConnectionPoint* atSrc = GetSrc(atIndex);
    if (!src || !atSrc || index == atIndex)
        return false;
    // The indices count the view's links, not the owner's, so the move is passed on by points. The
    // owner then moves the link in its views as well, this one included.
    if (KNyxConnectionPoint* owner = GetSubOwnerConnect())
        return owner->MoveSrcAt(src, atSrc);
    // Moving forward must go before the following link to end at the wanted index. In A, B, C, D,
    // moving 1 to 2 means before index 3 and gives A, C, B, D. Moving back, the index serves as it
    // is.
    return InternalMoveSrcBefore(index, index < atIndex ? atIndex + 1 : atIndex);
}

bool KNyxConnectionPoint::MoveSrcAt(KNyxConnectionPoint* src, KNyxConnectionPoint* atSrc)
{
    // A point that isn't listed gives -1, which the other overload refuses.
    return MoveSrcAt(FindSrc(src), FindSrc(atSrc));
}

bool KNyxConnectionPoint::SwapSrc(int indexA, int indexB)
{
    auto [low, high] = std::minmax(indexA, indexB);
    if (low != high) {
        // Swapping 0 and 2 in A, B, C, D first gives C, A, B, D. The old low link now stands at
        // low + 1, and moving it to 2 gives C, B, A, D. For neighbours the first move is enough,
        // and the second does nothing.
        MoveSrcAt(high, low);
        MoveSrcAt(low + 1, high);
    }
    return true;
}

bool KNyxConnectionPoint::InternalMoveSrcBefore(int index, int beforeIndex)
{
    KNyxConnectionPointEntryList& srcs = mLinks[eSrcEnd];
    const KNyxConnectionPointEntry link = srcs.GetAt(index);
    KNyxConnectionPoint* src = link.point;
    auto type = kNyxConnectionType(link.type);
    // The target counts positions before the removal, so both the link's own index and the next
    // one mean no change. The count itself is allowed and means the end.
    bool isInPlace = beforeIndex == index || beforeIndex == index + 1;
    if (!src || beforeIndex < 0 || beforeIndex > srcs.GetCount() || isInPlace)
        return false;

    // Views go first, while this list still has the old order from which their target is counted.
    // Let the owner have 1, 2, 3, 4 and the view 2, 4: moving 2 before index 3 gives the view the
    // target 1, right behind 2, so it neither changes nor sends a notice.
    ForEachSubConnect([&](KNyxConnectionPoint& view) {
        if (int place = view.mLinks[eSrcEnd].FindNumber(link.number); place >= 0)
            view.InternalMoveSrcBefore(place, view.FindSrcIndexFromOwnerConnectIndex(this, beforeIndex));
    });
    ConnectNotify(eBeforeMoveSrc, this, index, src, type, nullptr);
    srcs.RemoveAt(index);
    // Removal shifts the later links down by one. Moving 1 before 3 therefore inserts at 2.
    int newIndex = beforeIndex > index ? beforeIndex - 1 : beforeIndex;
    srcs.Insert(newIndex, link);
    ConnectNotify(eAfterMoveSrc, this, newIndex, src, type, nullptr);
    return true;
}

// Views and owners

void KNyxConnectionPoint::SetFilter(KNyxConnectionPointFilter* filter, kType type)
{
    KNyxConnectionPointFilter* oldFilter = GetFilter();
    // The new reference is taken before the old one is released at the end, so setting the same
    // filter again can't drop its last reference. The filter must also be in place before the type
    // changes, because joining the owner fills the view at once.
    MakeExtras().filter = filter ? filter->Ref() : nullptr;
    if (type != GetConnectType()) {
        SetConnectType(type);
        if (GetSubOwnerConnect())
            GetSubOwnerConnect()->SubConnectAdd(this);
    }
    if (oldFilter)
        oldFilter->Unref();
}

void KNyxConnectionPoint::SubConnectAdd(KNyxConnectionPoint* sub)
{
    MakeExtras().subConnects.push_back(sub);
    SubConnectFill(sub);
}

void KNyxConnectionPoint::SubConnectRemove(KNyxConnectionPoint* sub)
{
    // Only takes the view out of the list; destroying it is up to the caller.
    std::vector<KNyxConnectionPoint*>& subs = MakeExtras().subConnects;
    auto found = std::find(subs.begin(), subs.end(), sub);
    if (found != subs.end())
        subs.erase(found);
}

void KNyxConnectionPoint::SubConnectRemoveAll()
{
    while (mExtras && !mExtras->subConnects.empty()) {
        KNyxConnectionPoint* sub = mExtras->subConnects.back();
        // Taken out before it is destroyed, so the list never names a view that is gone.
        mExtras->subConnects.pop_back();
        // Only the views that this point made for itself are its own.
        if (sub->mFlags & eAttrNoForward)
            sub->Destroy();
    }
}

KNyxConnectionPoint* KNyxConnectionPoint::SubConnectFind(KNyxConnectionPointFilter* filter)
{
    // Without a filter the point itself shows all the links.
    if (!filter)
        return this;
    if (!mExtras)
        return nullptr;
    const std::vector<KNyxConnectionPoint*>& subs = mExtras->subConnects;
    // Searches from the newest, and compares pointers before it asks for equality. The view found
    // may therefore hold another filter object than the one given.
    auto found = std::find_if(subs.rbegin(), subs.rend(), [&](const KNyxConnectionPoint* sub) {
        KNyxConnectionPointFilter* other = sub->GetFilter();
        return other == filter || (other && other->IsEqual(filter));
    });
    return found != subs.rend() ? *found : nullptr;
}

KNyxConnectionPoint* KNyxConnectionPoint::SubConnectGetOrCreate(KNyxConnectionPointFilter* filter)
{
    if (KNyxConnectionPoint* found = SubConnectFind(filter))
        return found;
    auto* view = new KNyxConnectionPoint;
    // The owner must be known before SetFilter makes this a view, or the view would be neither
    // registered nor filled. The attribute then marks it as made here, for SubConnectRemoveAll to
    // destroy.
    ConnectOwnedConnect(view);
    view->SetFilter(filter, eTypeSubConnect);
    view->SetAttribute(eAttrNoForward);
    return view;
}

void KNyxConnectionPoint::SubConnectFill(KNyxConnectionPoint* sub)
{
    for (ENyxConnectionEnd end : {eSrcEnd, eDstEnd}) {
        const KNyxConnectionPointEntryList& links = mLinks[end];
        for (int i = 0; i < links.GetCount(); ++i) {
            LookAhead(links, i, sub->GetFilter());
            const KNyxConnectionPointEntry link = links.GetAt(i);
            // Appending keeps the owner's order, on which FindIndexFromOwnerConnectIndex relies,
            // and the copy keeps its number. Only flags and filter decide here; the request sent
            // for a new link is not repeated.
            if (sub->IsValidConnection(end, link.point, kNyxConnectionType(link.type)) &&
                !sub->mLinks[end].Insert(-1, link)) {
                // What was copied so far stays, but the mark makes GetLinks discard the view
                // instead of reading it.
                sub->MakeExtras().lacksLinks = true;
                return;
            }
        }
    }
}

int KNyxConnectionPoint::FindIndexFromOwnerConnectIndex(ENyxConnectionEnd end,
                                                        const KNyxConnectionPoint* owner,
                                                        int ownerIndex) const
{
    const KNyxConnectionPointEntryList& links = mLinks[end];
    const KNyxConnectionPointEntryList& ownerLinks = owner->mLinks[end];
    if (ownerIndex < 0)
        return -1;
    if (ownerIndex >= ownerLinks.GetCount())
        return links.GetCount();
    // The view shows some of the owner's links in the same order: count those before the index.
    int place = 0;
    // With owner numbers 5, 7, 8, 9, view numbers 7, 9 and index 3, only 7 is matched before the
    // index, so the place is 1, just before 9. Both lists must still be in step, so call this
    // before changing either.
    for (int i = 0; i < ownerIndex && place < links.GetCount(); ++i) {
        if (ownerLinks.GetAt(i).number == links.GetAt(place).number)
            ++place;
    }
    return place;
}

bool KNyxConnectionPoint::SetOwnerConnect(KNyxConnectionPoint* owner)
{
    KNyxConnectionPoint* oldOwner = GetOwnerConnect();
    if (owner == oldOwner)
        return false;
    // A change of owner first runs the detaching branch through a call with null, so the old owner
    // forgets the view before the new one lists it.
    if (owner)
        SetOwnerConnect(nullptr);
    else if (IsSubConnect())
        oldOwner->SubConnectRemove(this);
    MakeExtras().owner = owner;
    // Needs the owner set just above. Points that aren't views get an owner but don't enter its
    // list.
    if (GetSubOwnerConnect())
        owner->SubConnectAdd(this);
    return true;
}

bool KNyxConnectionPoint::ConnectOwnedConnect(KNyxConnectionPoint* point)
{
    KNyxConnectionPoint* oldOwner = point->GetOwnerConnect();
    if (oldOwner == this)
        return false;
    if (oldOwner)
        oldOwner->DisconnectOwnedConnect(point);
    return point->SetOwnerConnect(this);
}

bool KNyxConnectionPoint::DisconnectOwnedConnect(KNyxConnectionPoint* point)
{
    // Only the present owner can release a point; for others this fails and changes nothing.
    return point->GetOwnerConnect() == this && point->SetOwnerConnect(nullptr);
}

// Notifications

bool KNyxConnectionPoint::IsInReplace(KNyxConnectionPoint* a, KNyxConnectionPoint* b)
{
    // Goes up the owners until one overrides the answer; at the top it is no.
    return GetOwnerConnect() && GetOwnerConnect()->IsInReplace(a, b);
}

bool KNyxConnectionPoint::ConnectDataNotify(kConnectAction action, KNyxConnectionPoint* point, void* a,
                                            void* b, int value)
{
    KNyxConnectionPoint* owner = GetAttribute() ? nullptr : GetOwnerConnect();
    return !owner || owner->ConnectDataNotify(action, point, a, b, value);
}

bool KNyxConnectionPoint::ConnectStateNotify(kConnectAction action, KNyxConnectionPoint* point, void* a,
                                             void* b, int value)
{
    KNyxConnectionPoint* owner = GetAttribute() ? nullptr : GetOwnerConnect();
    return !owner || owner->ConnectStateNotify(action, point, a, b, value);
}

bool KNyxConnectionPoint::ConnectNotify(kConnectAction action, KNyxConnectionPoint* point, int index,
                                        KNyxConnectionPoint* other, kNyxConnectionType type,
                                        KNyxConnectionPoint* replacement)
{
    // The attribute stops a notice at the views made here. The point itself is told of the same
    // change, so passing theirs on would reach the owner twice. With no one to pass it to, the
    // answer is yes, which lets requests through.
    KNyxConnectionPoint* owner = GetAttribute() ? nullptr : GetOwnerConnect();
    return !owner || owner->ConnectNotify(action, point, index, other, type, replacement);
}

void KNyxConnectionPoint::ConnectCleanUp(KNyxConnectionPoint* point)
{
    // Unlike the notices, this goes up whatever the attribute says.
    if (GetOwnerConnect())
        GetOwnerConnect()->ConnectCleanUp(point);
}

bool KNyxConnectionPoint::BeginChange() { return ConnectNotify(eBeginChange, this, -1, nullptr, 0, nullptr); }
void KNyxConnectionPoint::EndChange() { ConnectNotify(eEndChange, this, -1, nullptr, 0, nullptr); }

KMemoryAllocator* GetConnectionPointAllocator()
{
    // Created at the first call and never destroyed, so it is still there for points that go while
    // the program ends.
    static auto& allocator = *new KMemoryAllocator("KNyxConnectionPoint");
    return &allocator;
}

} // namespace nyxsdk_cm_infra

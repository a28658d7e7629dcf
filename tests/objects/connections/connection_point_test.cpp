/*
 * Checks how links between connection points are made, ordered, moved, filtered and undone, and
 * what each end is told on the way. A point carries a letter, so a list of links reads as a string
 * such as "ABA", and a watcher turns the calls it gets into words of a log. The two long tests
 * apply random changes to a real list and to a plain vector beside it, and compare both, filtered
 * reads included, every 16 steps. The vector code there spells out the rules of order that the
 * list has to follow.
 */
#include "nyxfilesdk/objects/connections/connection_point.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

/// A point with a letter for its name.
class Point : public KNyxConnectionPoint
{
public:
    // The letter is stored as the pointer value itself. It points to nothing and must not be
    // dereferenced.
    explicit Point(char name) : KNyxConnectionPoint(reinterpret_cast<void*>(intptr_t(name))) {}
};

char NameOf(const KNyxConnectionPoint* point) { return point ? char(intptr_t(point->GetData())) : '-'; }

// Count and entries are asked with the same filter. If they disagreed, the string would show a '-'
// or come out too short.
std::string NamesOf(KNyxConnectionPoint& point, ENyxConnectionEnd end,
                    KNyxConnectionPointFilter* filter = nullptr)
{
    std::string names;
    for (int i = 0; i < point.GetCount(end, filter); ++i)
        names += NameOf(point.GetPoint(end, i, filter));
    return names;
}
std::string SourcesOf(KNyxConnectionPoint& point) { return NamesOf(point, eSrcEnd); }
std::string DestinationsOf(KNyxConnectionPoint& point) { return NamesOf(point, eDstEnd); }

/// Admits what a function says and counts its holders.
class Filter : public KNyxConnectionPointFilter
{
public:
    using Test = std::function<bool(const KNyxConnectionPoint*, kNyxConnectionType)>;

    explicit Filter(Test test) : mTest(std::move(test)) {}
    KNyxConnectionPointFilter* Ref() override
    {
        ++mHolderCount;
        return this;
    }
    // Deletes nothing at zero, because the filters live on the stack of a test.
    void Unref() override { --mHolderCount; }
    // There is no type to pass on here, so the function is given 6, the type that most links of
    // these tests have.
    bool IsValid(KNyxConnectionPoint* point) const override { return mTest(point, 6); }
    bool IsValidConnection(KNyxConnectionPoint* point, kNyxConnectionType type) const override
    {
        return mTest(point, type);
    }
    bool IsEqual(const KNyxConnectionPointFilter* other) const override { return other == this; }

    Test mTest;
    int mHolderCount = 0;
};

/// Writes down what it is told, and refuses links with one other point.
class Watcher : public Point
{
public:
    Watcher(char name, std::string& log) : Point(name), mLog(log) {}
    // Each call becomes one word: the point told, the number of the action, the other end, then
    // "@" with the index unless that is negative, then "=" with the replacement. "D12A=N" reads: D
    // is told action 12 about A, with N to take its place.
    bool ConnectNotify(kConnectAction action, KNyxConnectionPoint* point, int index,
                       KNyxConnectionPoint* other, kNyxConnectionType,
                       KNyxConnectionPoint* replacement) override
    {
        mLog += NameOf(point) + std::to_string(action) + NameOf(other);
        if (index >= 0)
            mLog += "@" + std::to_string(index);
        if (replacement)
            mLog += std::string("=") + NameOf(replacement);
        mLog += ' ';
        // A false answer refuses the link, so X is the partner that a watcher turns down.
        return NameOf(other) != 'X';
    }
    void ConnectCleanUp(KNyxConnectionPoint* point) override
    {
        mLog += std::string("clean") + NameOf(point) + ' ';
    }

    // Shared by all watchers of a test, which keeps the order of calls across both ends.
    std::string& mLog;
};

} // namespace

TEST(ConnectionPoint, LinksShowAtBothEnds)
{
    Point a('A'), b('B'), d('D');
    EXPECT_TRUE(d.ConnectSrc(&a, 6));
    EXPECT_TRUE(b.ConnectDst(&d, 5));
    EXPECT_TRUE(d.ConnectSrc(&a, 9));
    EXPECT_EQ(SourcesOf(d), "ABA");
    EXPECT_EQ(DestinationsOf(a), "DD");
    EXPECT_EQ(d.GetSrcType(2), 9);
    // A stands at 0 and 2. The search gives the last of them, and DisconnectSrc below takes away
    // that same link.
    EXPECT_EQ(d.FindSrc(&a), 2);
    EXPECT_TRUE(a.IsConnectedDst(&d));
    EXPECT_FALSE(a.IsConnectedSrc(&d));

    EXPECT_TRUE(d.DisconnectSrc(&a)); // the last one
    EXPECT_EQ(SourcesOf(d), "AB");
    // The link of type 9 has to go from A's list too, so the one of type 6 remains there.
    EXPECT_EQ(a.GetDstType(0), 6);

    Point x('X'), y('Y');
    EXPECT_TRUE(d.ConnectSrcAt(0, &x, 0));
    // An index past the end appends, while 0 above puts the link in front.
    EXPECT_TRUE(d.ConnectSrcAt(99, &y, 0));
    EXPECT_EQ(SourcesOf(d), "XABY");
    // With four links, index 4 is already one too far. Reading out of range gives null or type 0
    // and does not fail.
    EXPECT_EQ(d.GetSrc(4), nullptr);
    EXPECT_EQ(d.GetSrcType(-1), 0);

    EXPECT_FALSE(d.ConnectSrc(&d, 6));
    EXPECT_FALSE(d.ConnectSrc(nullptr, 6));
    EXPECT_FALSE(a.DisconnectSrc(&d));
    EXPECT_FALSE(d.DisconnectSrcAt(4));
    // B now takes sources only, so it can't become the source of A. A's empty list shows that no
    // half of a link stays behind.
    b.SetDirection(KNyxConnectionPoint::eDirAcceptSrc);
    EXPECT_FALSE(b.ConnectDst(&a, 6));
    EXPECT_EQ(SourcesOf(a), "");
}

TEST(ConnectionPoint, MovesAndReplaces)
{
    Point a('A'), b('B'), c('C'), d('D');
    // Each case starts from "ABC" and reads the result before it unlinks everything, so the cases
    // don't depend on each other.
    auto linked = [&](auto change) {
        for (Point* point : {&a, &b, &c})
            d.ConnectSrc(point, 6);
        change();
        std::string sources = SourcesOf(d);
        d.DisconnectAllSrc();
        return sources;
    };
    // The target index counts in the list without the moved link: A is taken out of "ABC", then
    // put at 2 of "BC", which gives "BCA".
    EXPECT_EQ(linked([&] { d.MoveSrcAt(0, 2); }), "BCA");
    EXPECT_EQ(linked([&] { d.MoveSrcAt(2, 0); }), "CAB");
    // Given two points, the first is put before the second.
    EXPECT_EQ(linked([&] { d.MoveSrcAt(&c, &b); }), "ACB");
    EXPECT_EQ(linked([&] { d.SwapSrc(0, 2); }), "CBA");
    EXPECT_EQ(linked([&] { d.SwapSrc(1, 1); }), "ABC");
    // Moving to the same place, past the end or from a negative index is refused and leaves the
    // order alone.
    EXPECT_EQ(linked([&] { EXPECT_FALSE(d.MoveSrcAt(1, 1) || d.MoveSrcAt(0, 3) || d.MoveSrcAt(-1, 0)); }),
              "ABC");

    Point n('N');
    EXPECT_EQ(linked([&] { EXPECT_TRUE(d.ReplaceInSrc(&b, &n, -1)); }), "ANC");
    // Replacing past the end appends N. The next case shows that a negative index, or a point that
    // isn't linked, is refused instead.
    EXPECT_EQ(linked([&] { EXPECT_TRUE(d.ReplaceSrcAt(7, &n)); }), "ABCN");
    EXPECT_EQ(linked([&] { EXPECT_FALSE(d.ReplaceSrcAt(-1, &n) || d.ReplaceInSrc(&n, &a, 0)); }), "ABC");
    // Seen from the source: B gives up its destination D for N, so it leaves D's list and appears
    // in that of N.
    EXPECT_EQ(linked([&] { EXPECT_TRUE(b.ReplaceDstAt(0, &n)); }), "AC");
    EXPECT_EQ(SourcesOf(n), "B");
}

TEST(ConnectionPoint, OneWayLinksShowAtTheDestinationOnly)
{
    Point d('D');
    d.SetDirection(KNyxConnectionPoint::eDirAcceptSrc | KNyxConnectionPoint::eDirOneWay);
    {
        // These two end before D. Their own lists show no destination, yet D has to lose its links
        // with them when the scope closes.
        Point a('A'), b('B');
        EXPECT_TRUE(d.ConnectSrc(&a, 6) && d.ConnectSrc(&b, 6) && d.ConnectSrc(&a, 6));
        EXPECT_EQ(SourcesOf(d), "ABA");
        // The type 6 with the highest bit of a byte added is 6 + 128 = 134, which a signed byte
        // reads as 134 - 256 = -122.
        EXPECT_EQ(d.GetSrcType(0), -122);
        EXPECT_EQ(DestinationsOf(a), "");
        EXPECT_TRUE(d.IsConnectedSrc(&a));
        EXPECT_FALSE(a.IsConnectedDst(&d));
        EXPECT_TRUE(d.DisconnectSrc(&a));
        EXPECT_EQ(SourcesOf(d), "AB");
    }
    EXPECT_EQ(SourcesOf(d), ""); // the sources are gone
}

TEST(ConnectionPoint, NoLinkOutlivesAPoint)
{
    Point a('A');
    {
        Point d('D');
        d.ConnectSrc(&a, 6);
        a.SetDirection(0); // lets nothing go
        // A's direction counts although D is asked, so neither this call nor DisconnectAllSrc can
        // undo the link. Only the end of D does, or else A would keep a pointer to a dead point.
        EXPECT_FALSE(d.DisconnectSrc(&a));
        d.DisconnectAllSrc();
        EXPECT_EQ(SourcesOf(d), "A");
    }
    EXPECT_EQ(DestinationsOf(a), "");
}

TEST(ConnectionPoint, TellsBothEndsOfEachStep)
{
    // Declared before the watchers, which hold a reference to it, so it ends after them.
    std::string log;
    Watcher a('A', log), d('D', log), n('N', log);
    Watcher x('X', log);
    auto logOf = [&](auto change) {
        log.clear();
        change();
        return log;
    };
    // The destination hears each step before the source. The first four calls carry no index, and
    // the last two give the place of the new link at either end.
    EXPECT_EQ(logOf([&] { EXPECT_TRUE(d.ConnectSrc(&a, 6)); }), "D0A A1D D2A A3D D4A@0 A5D@0 ");
    // D is asked first and refuses, so X isn't told a thing.
    EXPECT_EQ(logOf([&] { EXPECT_FALSE(d.ConnectSrc(&x, 6)); }), "D0X ");
    // A replacement wraps a whole disconnect and a whole connect: 12 and 10 announce it, 6 to 9
    // undo the old link, 0 to 5 make the new one, 13 and 11 close it. Each half ends with its own
    // clean-up.
    EXPECT_EQ(logOf([&] { EXPECT_TRUE(a.ReplaceInDst(&d, &n, -1)); }),
              "D12A=N A10D=N D6A@0 A7D@0 D8A@0 A9D@0 cleanD cleanA "
              "N0A A1N N2A A3N N4A@0 A5N@0 D13A=N A11D=N cleanA cleanD ");
    EXPECT_EQ(logOf([&] { a.BeginChange(), a.EndChange(); }), "A16- A17- ");
}

// Long lists are read through views that are kept in step with every change.
TEST(ConnectionPoint, FilteredLinksFollowAllChanges)
{
    std::vector<std::unique_ptr<Point>> points;
    for (int i = 0; i < 400; ++i)
        points.push_back(std::make_unique<Point>(char('a' + i % 26)));
    // One filter looks at the type of the link and the other at the point, so the views depend on
    // both.
    Filter filters[] = {
        Filter([](const KNyxConnectionPoint*, kNyxConnectionType type) { return type & 1; }),
        Filter([](const KNyxConnectionPoint* point, kNyxConnectionType) { return NameOf(point) < 'h'; }),
    };
    // Kept on the heap so that it can be ended before the filters and the points.
    auto scene = std::make_unique<Point>('S');
    std::vector<std::pair<KNyxConnectionPoint*, kNyxConnectionType>> expected;
    // The fixed seed makes each run take the same steps.
    std::minstd_rand random(1);
    auto lastOf = [&](const KNyxConnectionPoint* point) {
        int i = int(expected.size()) - 1;
        while (i >= 0 && expected[size_t(i)].first != point)
            --i;
        return i;
    };

    for (int step = 0; step < 4000; ++step) {
        KNyxConnectionPoint* point = points[random() % points.size()].get();
        // The first half of the steps fills the list, the second half empties it.
        int action = int(random() % 8) + (step < 2000 ? 0 : 3);
        int count = int(expected.size());
        // Half of the indices fall among the first five places, the others anywhere. An index
        // equal to the count, or above it in a short list, appends.
        int index = random() % 2 ? int(random() % 5) : int(random() % unsigned(count + 1));
        // The first half draws actions 0 to 7, of which four insert. The second half draws 3 to
        // 10, of which only 3 inserts and five remove.
        if (action < 4) {
            auto type = kNyxConnectionType(4 + random() % 2);
            ASSERT_TRUE(scene->ConnectSrcAt(index, point, type));
            // The new link goes before the last link of the point that stands at the index, not
            // always at the index itself. With "ABA" and index 0 the point is A, its last link is
            // at 2, and N gives "ABNA".
            int before = index < count ? lastOf(expected[size_t(index)].first) : count;
            expected.insert(expected.begin() + before, {point, type});
        } else if (action < 6 && index < count) {
            int to = int(random() % unsigned(count));
            // A move goes by index and so takes exactly that link, even if its point is linked
            // several times.
            ASSERT_EQ(scene->MoveSrcAt(index, to), index != to);
            auto moved = expected[size_t(index)];
            expected.erase(expected.begin() + index);
            expected.insert(expected.begin() + to, moved);
        } else if (index < count) {
            // The index only picks a point. Disconnecting by point removes its last link, which
            // may stand further back.
            point = expected[size_t(index)].first;
            ASSERT_TRUE(scene->DisconnectSrc(point));
            expected.erase(expected.begin() + lastOf(point));
        }

        // Between two comparisons up to 16 changes pile up, which the filtered reads must all take
        // into account.
        if (step % 16)
            continue;
        ASSERT_EQ(scene->GetSrcCount(), int(expected.size()));
        for (size_t i = 0; i < expected.size(); ++i)
            ASSERT_EQ(std::pair(scene->GetSrc(int(i)), scene->GetSrcType(int(i))), expected[i]) << step;
        for (Filter& filter : filters) {
            std::string names;
            for (auto [source, type] : expected) {
                if (filter.mTest(source, type))
                    names += NameOf(source);
            }
            ASSERT_EQ(NamesOf(*scene, eSrcEnd, &filter), names) << step;
        }
    }
    // However often the filter was used for reading, the scene holds it once, and it lets go when
    // all links are removed.
    EXPECT_EQ(filters[0].mHolderCount, 1);
    scene->SubConnectRemoveAll();
    EXPECT_EQ(filters[0].mHolderCount, 0);
    // Uses the other filter once more, so that this time the end of the scene has to release it.
    scene->GetSrcCount(&filters[1]);
    scene = nullptr;
    EXPECT_EQ(filters[1].mHolderCount, 0);
    for (auto& point : points)
        EXPECT_EQ(point->GetDstCount(), 0);
}

TEST(ConnectionPoint, LongListsLoseLinksInAnyOrder)
{
    std::vector<std::unique_ptr<Point>> points;
    for (int i = 0; i < 600; ++i)
        points.push_back(std::make_unique<Point>(char('a' + i % 26)));
    Filter filter([](const KNyxConnectionPoint* point, kNyxConnectionType) { return NameOf(point) < 'n'; });
    std::string log;
    Watcher scene('S', log);
    std::vector<KNyxConnectionPoint*> expected;
    std::minstd_rand random(1);

    // The list grows and shrinks by turns. Some points stand in it several times.
    for (int step = 0; step < 6000; ++step) {
        // Even thousands of steps add in four cases of five, odd ones in one of five. The list
        // thus grows by about 600 links and then shrinks by as many.
        if (expected.empty() || random() % 5 < (step / 1000 % 2 ? 1 : 4)) {
            expected.push_back(points[random() % points.size()].get());
            ASSERT_TRUE(scene.ConnectSrc(expected.back(), 6));
        } else {
            // For 150 of every 400 steps the first entry is chosen, which wears the list down from
            // the front. In the other steps the choice is random.
            KNyxConnectionPoint* point = expected[step % 400 < 150 ? 0 : random() % expected.size()];
            // The base of a reverse iterator stands one past its element, so the step back gives
            // the last link with the point.
            auto last = std::find(expected.rbegin(), expected.rend(), point).base() - 1;
            // The index told must be the one the link had before it was removed, as in "S8c@17".
            const std::string told =
                std::string("S8") + NameOf(point) + "@" + std::to_string(last - expected.begin());
            expected.erase(last);
            log.clear();
            ASSERT_TRUE(scene.DisconnectSrc(point));
            // The added space keeps "@1" from matching "@17".
            ASSERT_NE(log.find(told + ' '), std::string::npos) << log;
        }
        if (step % 16)
            continue;
        std::string names;
        for (size_t i = 0; i < expected.size(); ++i) {
            ASSERT_EQ(scene.GetSrc(int(i)), expected[i]) << step;
            if (filter.IsValid(expected[i]))
                names += NameOf(expected[i]);
        }
        ASSERT_EQ(scene.GetSrcCount(), int(expected.size()));
        ASSERT_EQ(NamesOf(scene, eSrcEnd, &filter), names) << step;
    }
}

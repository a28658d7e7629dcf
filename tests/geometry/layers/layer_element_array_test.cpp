/*
 * Checks the typed element array: edits by index and by value, lock counting, conversion while
 * locked, copies of the whole array and inserting one of its own entries. Values reads through a
 * const KNyxLockedArray and so needs an array that nobody is writing, while Fill clears first to
 * give a test known content. Refused calls leave the elements as they were and are told apart
 * through GetStatus, which is read right after the call because the next one may change it.
 */
#include "nyxfilesdk/geometry/layers/layer_element_array.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;
using Array = KNyxLayerElementArray;
using enum LockAccessStatus::ELockAccessStatus;
using testing::ElementsAre;

namespace
{

template <class T>
std::vector<T> Values(const KNyxLayerElementArrayTemplate<T>& array)
{
    // The result is built before the view is destroyed, so the elements are copied out while they
    // are still locked.
    KNyxLockedArray<const T> values(array);
    return {values.begin(), values.end()};
}

template <class T>
void Fill(KNyxLayerElementArrayTemplate<T>& array, std::initializer_list<T> values)
{
    array.Clear();
    for (T value : values)
        array.Add(value);
}

} // namespace

TEST(LayerElementArray, EditsElementsOfItsTypeAlone)
{
    KNyxLayerElementArrayTemplate<int> array;
    EXPECT_EQ(array.GetStride(), sizeof(int));
    Fill(array, {7, 8, 9});
    // An index equal to the count appends. With 7, 8, 9, 8 in the array, index 10 is too far.
    EXPECT_EQ(array.InsertAt(3, 8), 3);
    EXPECT_EQ(array.InsertAt(10, 1), -1);
    EXPECT_EQ(array.GetStatus(), eBadArgument);
    // The count is 4 by now, and SetAt doesn't grow the array.
    array.SetAt(4, 1);
    EXPECT_EQ(array.GetStatus(), eBadArgument);
    EXPECT_EQ(array.Find(8), 1);
    int eight = 8;
    // Both searches leave out the index they are given: behind 1 the next 8 is at 3, and before 3
    // it is at 1.
    EXPECT_EQ(array.FindAfter(1, &eight, eInteger), 3);
    EXPECT_EQ(array.FindBefore(3, &eight, eInteger), 1);
    // Before index 1 there is just the 7, and before the others nothing. INT_MIN here and INT_MAX
    // below would overflow if the index were stepped unchecked.
    for (int before : {1, 0, -1, INT_MIN})
        EXPECT_EQ(array.FindBefore(before, &eight, eInteger), -1) << before;
    EXPECT_EQ(array.FindAfter(INT_MAX, &eight, eInteger), -1);
    void* item = &eight;
    // One match goes, the first: 7, 8, 9, 8 becomes 7, 9, 8.
    EXPECT_TRUE(array.RemoveIt(&item, eInteger));
    EXPECT_THAT(Values(array), ElementsAre(7, 9, 8));
    EXPECT_EQ(array.RemoveAt(0), 7);
    array[0] = 5;
    array[-1] = array[2] = 6; // both are the spare value
    EXPECT_THAT(Values(array), ElementsAre(5, 8));
    // Adding doesn't convert, so a double is refused by an array of ints.
    double number = 3;
    EXPECT_EQ(array.Add(&number, eNumber), -1);
    EXPECT_EQ(array.GetStatus(), eWrongType);

    // Growing again gives zeros; the 8 cut off at index 1 must not come back.
    array.SetCount(1);
    array.SetCount(3);
    EXPECT_THAT(Values(array), ElementsAre(5, 0, 0));
    // Neither a negative count nor one of INT_MAX elements may touch the three that are there.
    array.SetCount(-1);
    array.Resize(std::numeric_limits<int>::max());
    EXPECT_EQ(array.GetCount(), 3);

    // Colours and vectors are stored alike; what can't be read is white or zero.
    KNyxLayerElementArrayTemplate<KNyxVector4> vectors;
    KNyxColor color(0.1, 0.2, 0.3, 0.4);
    vectors.Add(&color, eVector4);
    EXPECT_EQ(vectors.GetAt(0)[2], 0.3);
    EXPECT_EQ(vectors.GetAt(1)[3], 0);
    EXPECT_EQ(KNyxLayerElementArrayTemplate<KNyxColor>().GetAt(0), KNyxColor(1, 1, 1, 1));
    EXPECT_EQ(KNyxLayerElementArray(eReference).GetStride(), sizeof(void*));
}

TEST(LayerElementArray, LocksKeepReadersAndWritersApart)
{
    KNyxLayerElementArrayTemplate<int> array;
    EXPECT_EQ(array.GetLocked(), nullptr); // empty: no lock stays
    EXPECT_FALSE(array.IsInUse());
    Fill(array, {1, 2, 3});

    // While someone reads, everybody may read and nobody write.
    void* reading = array.GetLocked(Array::eReadLock);
    // The pointer of GetLocked counts as one reader, so this is the second.
    EXPECT_EQ(array.ReadLock(), 2);
    EXPECT_EQ(array.GetAt(2), 3);
    array.SetAt(2, 4);
    EXPECT_EQ(array.GetStatus(), eNoWriteAccess);
    array.Clear();
    EXPECT_EQ(array.GetLocked(Array::eWriteLock), nullptr);
    EXPECT_EQ(array.GetStatus(), eLockConflict);
    EXPECT_FALSE(array.ReadWriteLock());
    // Release takes one of the two read locks and ReadUnlock the other. With none left, ReadUnlock
    // answers -1 instead of counting below zero.
    array.Release(&reading);
    EXPECT_EQ(reading, nullptr);
    EXPECT_EQ(array.ReadUnlock(), 0);
    EXPECT_EQ(array.ReadUnlock(), -1);

    // While someone writes, nobody else does, and the elements stay where they are.
    void* writing = array.GetLocked(Array::eReadWriteLock);
    ASSERT_NE(writing, nullptr);
    // Even the count is withheld from others while a writer holds the elements.
    EXPECT_EQ(array.GetCount(), -1);
    EXPECT_EQ(array.GetAt(0), 0);
    EXPECT_EQ(array.GetLocked(Array::eReadLock), nullptr);
    EXPECT_EQ(array.GetStatus(), eLockConflict);
    // The status tells the refusals apart: a reader meets a lock conflict, a second writer a
    // pointer that is in use.
    EXPECT_EQ(array.GetLocked(Array::eReadWriteLock), nullptr);
    EXPECT_EQ(array.GetStatus(), ePointerInUse);
    EXPECT_EQ(array.Add(4), -1);
    array.SetCount(1000);
    EXPECT_FALSE(array.WriteLock());
    EXPECT_EQ(array.GetStatus(), ePointerInUse);
    // A pointer that the array didn't hand out must not end the writer's lock.
    void* foreign = &array;
    array.Release(&foreign);
    EXPECT_EQ(array.GetStatus(), eUnknownPointer);
    EXPECT_TRUE(array.IsWriteLocked());
    static_cast<int*>(writing)[1] = 5;
    array.Release(&writing);
    EXPECT_FALSE(array.IsInUse());
    EXPECT_THAT(Values(array), ElementsAre(1, 5, 3));

    // Write locks don't count: any change ends them.
    EXPECT_TRUE(array.ReadWriteLock() && array.ReadWriteLock());
    array.SetAt(0, 6);
    EXPECT_THAT(Values(array), ElementsAre(6, 5, 3));
    // A lock is left over before each way of changing the array: SetAt, the index operator and a
    // locked view.
    array.ReadWriteLock();
    array[2] = 7;
    EXPECT_THAT(Values(array), ElementsAre(6, 5, 7));
    array.ReadWriteLock();
    EXPECT_EQ(KNyxLockedArray<int>(array).size(), 3u);
    // A plain write lock is for those who write all values.
    KNyxLockedArray<int>(array, Array::eWriteLock)[1] = 1;
    EXPECT_THAT(Values(array), ElementsAre(0, 1, 0));
}

TEST(LayerElementArray, HandsOutConvertedValuesAndTakesThemBack)
{
    KNyxLayerElementArrayTemplate<double> array;
    Fill(array, {1.25, -2.0});
    {
        KNyxLockedArray<float> floats(array);
        EXPECT_THAT(floats, ElementsAre(1.25f, -2.0f));
        // The stride is that of the type handed out for as long as the view lives.
        EXPECT_EQ(array.GetStride(), sizeof(float));
        // This changes a converted value; the double follows when the view is destroyed.
        floats[0] = 2.5f;
    }
    EXPECT_THAT(Values(array), ElementsAre(2.5, -2.0));
    {
        // Nothing is converted on the way out, so index 0 comes back as 0 and its 2.5 is lost.
        KNyxLockedArray<int> ints(array, Array::eWriteLock);
        EXPECT_THAT(ints, ElementsAre(0, 0));
        ints[1] = 7;
    }
    EXPECT_THAT(Values(array), ElementsAre(0, 7));

    // A number becomes a vector, which doesn't become a number of this kind again.
    KNyxLayerElementArrayTemplate<int> ints;
    Fill(ints, {3, 4});
    for (auto mode : {Array::eReadWriteLock, Array::eWriteLock}) {
        void* vectors = ints.GetLocked(mode, eVector2);
        ASSERT_NE(vectors, nullptr);
        // The lock ends although the values can't be taken back, and the ints stay as they were.
        ints.Release(&vectors, eVector2);
        EXPECT_EQ(ints.GetStatus(), eNotConvertedBack);
        EXPECT_THAT(Values(ints), ElementsAre(3, 4));
    }

    KNyxLayerElementArrayTemplate<void*> references;
    references.Add(&array);
    // A failed conversion must not leave a read lock behind.
    EXPECT_EQ(references.GetLocked(Array::eReadLock, eInteger), nullptr);
    EXPECT_FALSE(references.IsInUse());
}

TEST(LayerElementArray, CopiesAndComparesInOnePiece)
{
    KNyxLayerElementArrayTemplate<int> a, b;
    EXPECT_FALSE(a.IsEqual(b)); // neither had elements yet
    // Resizing to zero is enough to count as having elements, and two such arrays are equal.
    a.Resize(0);
    b.Resize(0);
    EXPECT_TRUE(a.IsEqual(b));
    Fill(a, {1, 2, 3, 4, 5});
    Fill(b, {9});
    b = a;
    EXPECT_TRUE(a.IsEqual(b));
    {
        KNyxLockedArray<const int> reading(b);
        b = KNyxLayerElementArrayTemplate<int>();
        EXPECT_EQ(b.GetStatus(), eNoWriteAccess);
    }
    b.SetAt(0, 0);
    EXPECT_FALSE(a.IsEqual(b));

    const int indices[] = {4, 0, 0, -1, 5};
    // Source and target are the same array, so the old values must be kept until the end: with 5
    // already written to index 0, the next entry would read 5 instead of 1. The indices -1 and 5
    // are out of range and give 0.
    EXPECT_TRUE(a.Gather(a, indices));
    EXPECT_THAT(Values(a), ElementsAre(5, 1, 1, 0, 0));
    KArrayTemplate<int> copy;
    a.CopyTo(copy);
    EXPECT_THAT(std::span(copy.begin(), copy.end()), ElementsAre(5, 1, 1, 0, 0));
    KArrayTemplate<double> wrong;
    wrong.Add(1);
    // A target of another type is emptied as well, so old content can't pass for a copy.
    a.CopyTo(wrong);
    EXPECT_EQ(wrong.GetCount(), 0);
    EXPECT_EQ(a.GetStatus(), eWrongType);
}

TEST(LayerElementArray, TakesOneOfItsOwnEntries)
{
    KNyxLayerElementArrayTemplate<int> array(GetValueType<int>());
    array.Add(1);
    array.Add(2);
    // The read lock ends with this statement, since it would keep the array from being changed.
    // The pointer still leads into the array, and making room at index 0 moves the 2 away from
    // where it points.
    const int* entries = KNyxLockedArray<const int>(array).data();
    array.InsertAt(0, entries + 1, GetValueType<int>());
    EXPECT_EQ(array.GetAt(0), 2);
}

#pragma once

namespace nyxsdk_cm_infra
{

/// An object's place in a list. It leaves the list when it is destroyed; a copy stands in none.
template <class T>
class KIntrusiveListNode
{
public:
    KIntrusiveListNode() = default;
    KIntrusiveListNode(const KIntrusiveListNode&) {}
    KIntrusiveListNode& operator=(const KIntrusiveListNode&) { return *this; }
    ~KIntrusiveListNode() { Unlink(); }

    void Unlink()
    {
        if (mPrev)
            mPrev->mNext = mNext;
        if (mNext)
            mNext->mPrev = mPrev;
        mNext = mPrev = nullptr;
    }

private:
    template <class, int>
    friend class KIntrusiveList;

    KIntrusiveListNode* mNext = nullptr;
    KIntrusiveListNode* mPrev = nullptr;
    T* mItem = nullptr; // null in a list's head
};

/// Base of objects that stand in up to Count lists at once.
template <class T, int Count = 1>
class KIntrusiveListItem
{
public:
    KIntrusiveListNode<T>& GetListNode(int index) { return mListNodes[index]; }

private:
    KIntrusiveListNode<T> mListNodes[Count];
};

/// A list whose places lie inside its objects, so that adding and removing allocates nothing. It owns none of
/// them. N says which of an object's places this list uses.
template <class T, int N = 0>
class KIntrusiveList
{
    using Node = KIntrusiveListNode<T>;

public:
    KIntrusiveList() { mHead.mNext = mHead.mPrev = &mHead; }
    KIntrusiveList(const KIntrusiveList&) = delete;
    KIntrusiveList& operator=(const KIntrusiveList&) = delete;
    ~KIntrusiveList()
    {
        while (!Empty())
            mHead.mNext->Unlink();
    }

    bool Empty() const { return mHead.mNext == &mHead; }
    /// Null when the list is empty.
    T* GetFirst() const { return mHead.mNext->mItem; }
    /// Null behind the last object.
    T* GetNext(T& object) const { return object.GetListNode(N).mNext->mItem; }

    /// Appends an object that does not stand in this list yet.
    void Add(T& object) { Insert(object, *mHead.mPrev); }
    /// Puts an object, wherever it stands, behind another one of this list.
    void MoveBehind(T& object, T& other)
    {
        object.GetListNode(N).Unlink();
        Insert(object, other.GetListNode(N));
    }

    class Iterator
    {
    public:
        T& operator*() const { return *mNode->mItem; }
        Iterator& operator++()
        {
            mNode = mNode->mNext;
            return *this;
        }
        bool operator==(const Iterator&) const = default;

    private:
        friend KIntrusiveList;
        explicit Iterator(const Node* node) : mNode(node) {}

        const Node* mNode;
    };
    Iterator begin() const { return Iterator(mHead.mNext); }
    Iterator end() const { return Iterator(&mHead); }

private:
    void Insert(T& object, Node& previous)
    {
        Node& node = object.GetListNode(N);
        node.mItem = &object;
        node.mPrev = &previous;
        node.mNext = previous.mNext;
        previous.mNext->mPrev = &node;
        previous.mNext = &node;
    }

    Node mHead;
};

} // namespace nyxsdk_cm_infra

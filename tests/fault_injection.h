#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// Ways to make the surroundings fail. Each lasts as long as its object.

/// Memory runs out: the allocation handlers, operator new and the XML library refuse the request of a number,
/// and from then on all large ones. Requests of other threads pass.
class KMemoryShortage
{
public:
    static constexpr long kNever = -1;

    /// Requests are numbered from 0; those below the size to count have no number.
    KMemoryShortage(long refusedRequest, size_t sizeToCount, size_t largeSize);
    ~KMemoryShortage();

    long GetRequestCount() const { return mCount; }
    bool HasBegun() const { return mRefusedRequest != kNever && mCount > mRefusedRequest; }

    /// Asks the calling thread's shortage, if there is one.
    static bool Refuses(size_t size);

private:
    long mRefusedRequest;
    size_t mSizeToCount;
    size_t mLargeSize;
    long mCount = 0;
};

/// Native files of 4 GiB, and arrays and media of 2 GiB, are as small as this.
class KSmallFiles
{
public:
    KSmallFiles(uint64_t mostBytes, uint64_t mostBytesOfArray);
    ~KSmallFiles();

private:
    uint64_t mFormer[2];
};

/// No file grows beyond a size.
class KFullDisk
{
public:
    explicit KFullDisk(size_t size);
    ~KFullDisk();

private:
    uint64_t mFormerLimit;
    void (*mFormerHandler)(int);
};

/// Another process makes a file of that name, right after somebody has looked so many times and found none.
class KRival
{
public:
    KRival(const std::string& name, const std::string& content, int look);
    ~KRival();

    bool HasCome() const { return mLooksLeft == 0; }

    void NoteLook(std::string_view name);

private:
    std::string mName, mContent;
    int mLooksLeft;
};

/// The rights of files can't be changed, and a new name isn't known to be free.
class KNetworkShare
{
public:
    KNetworkShare();
    ~KNetworkShare();
};

/// The rights of files and folders hold, also for a process that began with all rights.
class KOrdinaryUser
{
public:
    KOrdinaryUser();
    ~KOrdinaryUser();

private:
    bool mWasRoot;
};

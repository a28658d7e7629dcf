#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/layouts.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/streams.h"

// Finding, reading and building chunks. A null chunk is one that is not there, and while an error is pending
// nothing is added: a run of these needs one test at its end.
namespace nyxsdk_cm_infra::vtsftk
{

struct KChunkRelease
{
    void operator()(chunkvts* chunk) const { ReleaseChunkvts(&chunk); }
};
/// A chunk that is in no tree yet.
using KChunkPtr = std::unique_ptr<chunkvts, KChunkRelease>;

// Finding

/// The chunk itself or a sibling behind it.
chunkvts* Next(chunkvts* chunk, uint32_t tag);
/// The chunk itself or one below it, depth first.
chunkvts* Find(chunkvts* chunk, uint32_t tag);
inline chunkvts* Child(chunkvts* parent, uint32_t tag)
{
    return parent ? Next(parent->children, tag) : nullptr;
}

/// Walks a chunk and the later siblings of its tag.
struct KSameTag
{
    chunkvts* mChunk;

    KSameTag begin() const { return *this; }
    KSameTag end() const { return {nullptr}; }
    chunkvts* operator*() const { return mChunk; }
    void operator++() { mChunk = Next(mChunk->sibling, mChunk->tag); }
    bool operator==(const KSameTag&) const = default;
    size_t GetCount() const;
};

// Data

/// The open file from which the chunk's data can be read.
filevts* FileOf(const chunkvts* chunk);
/// Of the chunk as its file or its data has it; a save may have changed the size since.
uint32_t GetStoredSize(const chunkvts* chunk);
/// Makes the chunk's file current.
KInput OpenChunk(const chunkvts* chunk, uint32_t offset = kHeaderSize);
/// Passes over the fields before the sub-chunks.
bool SkipData(KInput& input, uint32_t tag);
void WriteData(KOutput& output, const chunkvts* chunk);

/// A chunk's data for a while. What was read for this is dropped again.
template <class Data>
class KData
{
public:
    explicit KData(chunkvts* chunk) : mChunk(chunk), mIsOwn(chunk && !chunk->data)
    {
        mData = chunk ? static_cast<Data*>(ReadChunkDatavts(chunk)) : nullptr;
    }
    ~KData()
    {
        if (mIsOwn)
            FreeChunkDatavts(mChunk);
    }
    KData(const KData&) = delete;
    KData& operator=(const KData&) = delete;

    explicit operator bool() const { return mData != nullptr; }
    Data& operator*() const { return *mData; }
    Data* operator->() const { return mData; }

    /// A block that the data points to, for the caller to keep: itself where it would be dropped, else a
    /// copy.
    template <class T>
    T* Take(T*& block, size_t size) const
    {
        return mIsOwn ? std::exchange(block, nullptr) : static_cast<T*>(Duplicate(block, size));
    }

private:
    chunkvts* mChunk;
    bool mIsOwn;
    Data* mData;
};

/// Copies data that is numbers alone, or as much of it as there is room for. False leaves the value as it
/// was.
bool GetValue(chunkvts* chunk, void* value, size_t room = SIZE_MAX);

/// The data, to be changed: the chunk lives in memory from then on.
void* Edit(chunkvts* chunk);

template <class Data>
Data* Edit(chunkvts* chunk)
{
    return static_cast<Data*>(Edit(chunk));
}

// Building

KChunkPtr NewChunk(uint32_t tag);
KChunkPtr CopyOf(chunkvts* chunk);
/// By rank. The search for the place may begin behind a sub-chunk that is known to lie before it.
chunkvts* Insert(chunkvts* parent, KChunkPtr child, chunkvts* known = nullptr);
inline chunkvts* Add(chunkvts* parent, uint32_t tag) { return Insert(parent, NewChunk(tag)); }
/// The first sub-chunk of the tag, emptied, or a new one.
chunkvts* Renew(chunkvts* parent, uint32_t tag);
/// Puts a chunk's content in the place of another's, which keeps its address and its siblings.
void Replace(chunkvts* old, KChunkPtr replacement);

/// New data, all zero.
template <class Data>
Data* NewData(chunkvts* chunk)
{
    return chunk ? static_cast<Data*>(InitChunkDatavts(chunk)) : nullptr;
}

// These three give the chunk its data and return it.

/// As many bytes as the tag's numbers take.
chunkvts* SetValue(chunkvts* chunk, const void* value);
chunkvts* SetText(chunkvts* chunk, std::string_view name);
chunkvts* SetBytes(chunkvts* chunk, const void* bytes, uint32_t size);

/// Writes the chunk with all below it, and tells it its size.
void WriteTree(KOutput& output, chunkvts* chunk, uint8_t slot);

} // namespace nyxsdk_cm_infra::vtsftk

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/streams.h"

#include "nyxfilesdk/base/byte_order.h"

#include <bit>

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

constexpr bool kIsSwapped = std::endian::native != std::endian::little;

std::FILE* StreamOf(const filevts* file) { return file ? file->stream : nullptr; }

/// The way out for a single value into the current file.
struct KCurrentOutput : KOutput
{
    KCurrentOutput() : KOutput(GetCurrentFilevts(), {}) {}
};

/// A structure of numbers of one width keeps its defaults from the first one that cannot be read.
template <class Number, class Structure>
void ReadStructure(Structure* structure, const Structure& defaults)
{
    if (!AreGiven(structure))
        return;
    *structure = defaults;
    KInput input;
    for (size_t offset = 0; offset < sizeof(Structure); offset += sizeof(Number))
        if (const Number value = input.Read<Number>(); input.IsGood())
            StoreNumber(reinterpret_cast<char*>(structure) + offset, value, false);
}

template <class Number, class Structure>
void WriteStructure(const Structure* structure)
{
    if (AreGiven(structure))
        KCurrentOutput().WriteNumbers(structure, sizeof(Number), sizeof(Structure) / sizeof(Number));
}

} // namespace

int64_t vtsftk::GetFileSize(const filevts* file)
{
    std::FILE* stream = StreamOf(file);
    const long position = stream ? std::ftell(stream) : -1;
    if (position < 0 || std::fseek(stream, 0, SEEK_END) != 0)
        return -1;
    const long size = std::ftell(stream);
    return std::fseek(stream, position, SEEK_SET) == 0 ? size : -1;
}

const char* KLongNames::GetShort(const char* name, size_t size)
{
    constexpr char kMark = '\1'; // begins the short ones, and no other name in a record
    if (std::strlen(name) < size && *name != kMark)
        return name;
    const char* shortName = "";
    WhileMemoryLasts([&] {
        const auto [place, isNew] = mShortNames.try_emplace(name);
        if (isNew) {
            place->second = kMark + std::to_string(mShortNames.size());
            mWholeNames.emplace(place->second, name);
        }
        shortName = place->second.c_str();
    });
    return shortName;
}

const char* KLongNames::GetWhole(const char* name) const
{
    const auto found = mWholeNames.find(name);
    return found == mWholeNames.end() ? name : found->second.c_str();
}

KInput::KInput(const filevts* file, uint64_t size)
    : mStream(StreamOf(file)), mLongNames(file ? file->longnames : nullptr), mLeft(size)
{
    if (!mStream)
        PushErrorvts(ERR_READING_FILE);
}

KInput::KInput(const filevts* file, uint64_t position, uint64_t size) : KInput(file, size)
{
    // A seek calls the system even within the stream's buffer: a short way forward is read instead.
    char passed[256];
    const uint64_t distance = mStream ? position - uint64_t(std::ftell(mStream)) : 0;
    if (distance == 0 || (distance <= sizeof(passed) && std::fread(passed, 1, distance, mStream) == distance))
        return;
    if (std::fseek(mStream, long(position), SEEK_SET) != 0)
        Fail();
}

bool KInput::Fail(int32_t code)
{
    if (std::exchange(mStream, nullptr))
        PushErrorvts(code);
    return false;
}

bool KInput::Holds(uint64_t size) { return (IsGood() && size <= mLeft) || Fail(); }

bool KInput::ReadBytes(void* bytes, size_t size)
{
    const size_t done = Holds(size) && size ? std::fread(bytes, 1, size, mStream) : 0;
    mLeft -= done;
    if (done == size)
        return IsGood();
    std::memset(static_cast<char*>(bytes) + done, 0, size - done);
    return Fail();
}

bool KInput::ReadNumbers(void* numbers, size_t width, size_t count)
{
    auto* bytes = static_cast<char*>(numbers);
    if (!ReadBytes(bytes, width * count))
        std::fill_n(bytes, width * count, 0);
    for (size_t i = 0; kIsSwapped && i < count; ++i)
        std::reverse(bytes + i * width, bytes + (i + 1) * width);
    return IsGood();
}

bool KInput::ReadText(char* text, size_t size)
{
    for (size_t i = 0; i < size; ++i)
        if (ReadBytes(text + i, 1); text[i] == 0)
            return IsGood();
    if (size)
        text[size - 1] = 0;
    return Fail();
}

bool KInput::ReadName(char* name, size_t size)
{
    if (!mLongNames)
        return ReadText(name, size);
    char whole[kLongestName + 1];
    const bool isRead = ReadText(whole, sizeof(whole));
    SetName(name, size, mLongNames->GetShort(whole, size));
    return isRead;
}

bool KInput::ReadFixedName(char* name)
{
    ReadBytes(name, kFixedNameSize);
    if (std::memchr(name, 0, kFixedNameSize))
        return IsGood();
    name[kFixedNameSize - 1] = 0;
    return Fail();
}

keyheadervts KInput::ReadKeyHeader()
{
    keyheadervts key = {};
    key.frame = Read<uint32_t>();
    key.flags = Read<uint16_t>();
    for (size_t bit = 0; bit < std::size(kKeyValues); ++bit)
        if (key.flags >> bit & 1)
            key.*kKeyValues[bit] = Read<float>();
    return key;
}

trackheadervts KInput::ReadTrackHeader()
{
    trackheadervts header = {Read<uint16_t>(), Read<uint32_t>(), Read<uint32_t>(), Read<uint32_t>()};
    if (!IsGood())
        header.keycount = 1;
    return header;
}

bool KInput::Skip(uint64_t size)
{
    char passed[4096];
    if (!Holds(size))
        return false;
    // Where the part has no known end, only a read tells that the bytes are there.
    if (size > sizeof(passed)) {
        if (std::fseek(mStream, long(size - 1), SEEK_CUR) != 0)
            return Fail();
        mLeft -= size - 1;
        size = 1;
    }
    return ReadBytes(passed, size);
}

KOutput::KOutput(filevts* file, std::span<char> buffer) : mFile(file), mBuffer(buffer)
{
    if (!StreamOf(file))
        Fail();
}

void KOutput::Fail(int32_t code)
{
    if (std::exchange(mIsGood, false))
        PushErrorvts(code);
    if (mFile)
        mFile->hasfailed = true;
}

void KOutput::PassOn(const void* bytes, size_t size)
{
    if (mFile && mIsGood && size && std::fwrite(bytes, 1, size, mFile->stream) != size)
        Fail();
    mFlushed += size;
}

void KOutput::Flush() { PassOn(mBuffer.data(), std::exchange(mUsed, 0)); }

void KOutput::WriteBytes(const void* bytes, size_t size)
{
    if (size == 0)
        return;
    if (!bytes)
        return Fail(ERR_INVALID_DATA);
    if (size > mBuffer.size() - mUsed)
        Flush();
    if (size > mBuffer.size())
        return PassOn(bytes, size);
    std::memcpy(mBuffer.data() + mUsed, bytes, size);
    mUsed += size;
}

void KOutput::WriteNumbers(const void* numbers, size_t width, size_t count)
{
    if (!kIsSwapped || !numbers)
        return WriteBytes(numbers, width * count);
    for (auto* bytes = static_cast<const char*>(numbers); count--; bytes += width) {
        char swapped[sizeof(double)];
        std::reverse_copy(bytes, bytes + width, swapped);
        WriteBytes(swapped, width);
    }
}

void KOutput::WriteName(std::string_view name)
{
    WriteBytes(name.data(), name.size());
    Write('\0');
}

void KOutput::WriteFixedName(std::string_view name)
{
    constexpr char kZeros[kFixedNameSize] = {};
    WriteBytes(name.data(), name.size());
    WriteBytes(kZeros, kFixedNameSize - std::min<size_t>(name.size(), kFixedNameSize));
}

void KOutput::WriteKeyHeader(const keyheadervts& key)
{
    Write(key.frame);
    Write(key.flags);
    for (size_t bit = 0; bit < std::size(kKeyValues); ++bit)
        if (key.flags >> bit & 1)
            Write(key.*kKeyValues[bit]);
}

void KOutput::WriteTrackHeader(const trackheadervts& header)
{
    Write(header.flags);
    Write(header.reserved1);
    Write(header.reserved2);
    Write(header.keycount);
}

void KOutput::Overwrite(uint64_t place, uint32_t value)
{
    if (place >= mFlushed)
        return StoreNumber(mBuffer.data() + (place - mFlushed), value, kIsSwapped);
    if (!mFile || !mIsGood)
        return;
    char bytes[sizeof(value)];
    StoreNumber(bytes, value, kIsSwapped);
    const long distance = long(mFlushed - place);
    if (std::fseek(mFile->stream, -distance, SEEK_CUR) != 0 ||
        std::fwrite(bytes, sizeof(bytes), 1, mFile->stream) != 1 ||
        std::fseek(mFile->stream, distance - long(sizeof(bytes)), SEEK_CUR) != 0)
        Fail();
}

// Values in the current file

// clang-format off
void WriteBytevts(int8_t value)     { KCurrentOutput().Write(value); }
void WriteUBytevts(uint8_t value)   { KCurrentOutput().Write(value); }
void WriteShortvts(int16_t value)   { KCurrentOutput().Write(value); }
void WriteUShortvts(uint16_t value) { KCurrentOutput().Write(value); }
void WriteLongvts(int32_t value)    { KCurrentOutput().Write(value); }
void WriteULongvts(uint32_t value)  { KCurrentOutput().Write(value); }
void WriteFloatvts(float value)     { KCurrentOutput().Write(value); }
void WriteDoublevts(double value)   { KCurrentOutput().Write(value); }

int8_t ReadBytevts()     { return KInput().Read<int8_t>(); }
uint8_t ReadUBytevts()   { return KInput().Read<uint8_t>(); }
int16_t ReadShortvts()   { return KInput().Read<int16_t>(); }
uint16_t ReadUShortvts() { return KInput().Read<uint16_t>(); }
int32_t ReadLongvts()    { return KInput().Read<int32_t>(); }
uint32_t ReadULongvts()  { return KInput().Read<uint32_t>(); }
float ReadFloatvts()     { return KInput().Read<float>(); }
double ReadDoublevts()   { return KInput().Read<double>(); }

void WritePointvts(const pointvts* value)       { WriteStructure<float>(value); }
void WriteTextVertvts(const textvertvts* value) { WriteStructure<float>(value); }
void WriteFacevts(const facevts* value)         { WriteStructure<uint16_t>(value); }
void ReadPointvts(pointvts* value)              { ReadStructure<float>(value, {}); }
void ReadTextVertvts(textvertvts* value)        { ReadStructure<float>(value, {}); }
void ReadFacevts(facevts* value)                { ReadStructure<uint16_t>(value, {0, 1, 2, 0}); }

void WriteVoidvts(uint32_t count, const void* bytes)  { if (!count || AreGiven(bytes)) KCurrentOutput().WriteBytes(bytes, count); }
void WriteStringvts(const char* text)                 { if (AreGiven(text)) KCurrentOutput().WriteName(text); }
void WriteFixedStringvts(const char* text)            { if (AreGiven(text)) KCurrentOutput().WriteFixedName(text); }
void WriteTrackHeadervts(const trackheadervts* value) { if (AreGiven(value)) KCurrentOutput().WriteTrackHeader(*value); }
void WriteKeyHeadervts(const keyheadervts* value)     { if (AreGiven(value)) KCurrentOutput().WriteKeyHeader(*value); }

void ReadVoidvts(uint32_t count, void* bytes)    { if (!count || AreGiven(bytes)) KInput().ReadBytes(bytes, count); }
void ReadStringvts(char* buffer, uint32_t limit) { if (AreGiven(buffer)) KInput().ReadText(buffer, limit); }
void ReadFixedStringvts(char buffer[11])         { if (AreGiven(buffer)) KInput().ReadFixedName(buffer); }
void ReadTrackHeadervts(trackheadervts* value)   { if (AreGiven(value)) *value = KInput().ReadTrackHeader(); }
void ReadKeyHeadervts(keyheadervts* value)       { if (AreGiven(value)) *value = KInput().ReadKeyHeader(); }
void SkipBytesvts(uint32_t count)                { KInput().Skip(count); }
// clang-format on

void ReadStringAllocvts(char** text, uint32_t limit)
{
    if (!AreGiven(text))
        return;
    const KMemoryPtr<char> name(static_cast<char*>(Allocate(size_t(limit) + 1)));
    *text = name && KInput().ReadText(name.get(), size_t(limit) + 1) ? DuplicateText(name.get()) : nullptr;
}

void ReadFixedStringAllocvts(char** text)
{
    char name[kFixedNameSize];
    if (AreGiven(text))
        *text = KInput().ReadFixedName(name) ? DuplicateText(name) : nullptr;
}

void WriteHeadervts(uint32_t tag, uint32_t length)
{
    KCurrentOutput output;
    output.Write(uint16_t(tag));
    output.Write(length);
}

void ReadHeadervts(uint32_t* tag, uint32_t* length)
{
    if (!AreGiven(tag, length))
        return;
    KInput input;
    *tag = input.Read<uint16_t>();
    *length = input.Read<uint32_t>();
}

void FinishHeadervts(uint32_t start, uint32_t end)
{
    SetFilePositionvts(start + sizeof(uint16_t));
    WriteULongvts(end - start);
    SetFilePositionvts(end);
}

} // namespace nyxsdk_cm_infra

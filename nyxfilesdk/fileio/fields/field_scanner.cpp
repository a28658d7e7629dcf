#include "nyxfilesdk/fileio/fields/field_scanner.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/fields/field_value.h"
#include "nyxfilesdk/fileio/streams/chained_file.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr long kBufferSize = 64 << 10;
constexpr long kLargeBlock = 4 << 10;

/// A few zeros may come from a careless program. Disks and downloads lose 512 bytes or more, half of which at
/// least are loaded at once.
constexpr char kManyZeros[256] = {};

/// What a character means outside of quotes.
enum EKind : unsigned {
    ePlain = 1,
    eBlank = 2,
    eLineEnd = 4,
    eSeparator = 8,
    eBrace = 16,
    eQuote = 32,
};
constexpr unsigned kVisible = ePlain | eSeparator | eBrace | eQuote;
constexpr unsigned kTokenEnd = eLineEnd | eSeparator | eBrace;

constexpr auto kKinds = [] {
    std::array<unsigned char, 256> kinds;
    kinds.fill(ePlain);
    auto set = [&](std::string_view characters, EKind kind) {
        for (unsigned char character : characters)
            kinds[character] = kind;
    };
    set({" \t\v\f\0", 5}, eBlank);
    set("\n\r", eLineEnd);
    set(",:@", eSeparator);
    set("{}", eBrace);
    set("\"", eQuote);
    return kinds;
}();

unsigned GetKind(char character) { return kKinds[(unsigned char)character]; }

} // namespace

KFieldScanner::KFieldScanner(KChainedFile& stream, long begin, long end, KFieldBlockEnds& blockEnds)
    : mStream(stream), mEnd(end), mBlockEnds(blockEnds),
      mBuffer(size_t(std::clamp(end - begin, 1L, kBufferSize)) + 1), mBufferPosition(begin)
{
    mStream.SetPosition(begin);
}

KFieldScanner::EToken KFieldScanner::Next(std::string_view& text)
{
    for (;;) {
        text = {};
        if (mIsLineBegin || GetKind(Peek(0)) == eLineEnd) {
            mIsLineCutOff = !mIsLineBegin && mAt == mBufferEnd;
            mIsLineBegin = false;
            if (!BeginLine())
                return eEnd;
            if (Peek(0) == ':') { // the name is empty
                ++mAt;
                return eName;
            }
        }
        const char first = Peek(0);
        if (GetKind(first) == eBrace) {
            ++mAt;
            return first == '{' ? eBlock : eBlockEnd;
        }
        if (GetKind(first) & (eBlank | eSeparator)) {
            ++mAt;
            continue;
        }

        // What stands in quotes is the text; without quotes it is the word. All places are distances from
        // here, since the buffer moves when more is loaded.
        size_t end = 0, word = 0, quoteBegin = 0, quoteEnd = 0;
        bool hasWord = false;
        for (unsigned kind = GetKind(first); !(kind & kTokenEnd); kind = GetKind(Peek(end))) {
            if (kind == eQuote) {
                if (size_t partner = FindPartner(end)) {
                    quoteBegin = end + 1;
                    quoteEnd = end = partner;
                }
                ++end;
            } else if (kind == ePlain) {
                word = hasWord ? word : end;
                hasWord = true;
                end = Find(end, ~ePlain);
            } else {
                if (hasWord)
                    end = FindNameEnd(end);
                break;
            }
        }
        const bool isName = Peek(end) == ':';
        const char* here = mBuffer.data() + mAt;
        mAt += end;
        if (quoteBegin)
            text = {here + quoteBegin, quoteEnd - quoteBegin};
        else if (hasWord)
            text = {here + word, end - word};
        else
            continue;
        return isName ? eName : eValue;
    }
}

/// The other quote; 0 for none. A text may have several lines, but then the last of them has an odd count of
/// quotes, and no block begins or ends before. Any other quote without a partner means nothing: a damaged
/// byte must not swallow the lines that follow.
size_t KFieldScanner::FindPartner(size_t quote)
{
    size_t partner = Find(quote + 1, eQuote | eLineEnd);
    if (Peek(partner) == '"')
        return partner;
    partner = Find(quote + 1, eQuote | eBrace);
    bool isOdd = false;
    for (size_t next = partner; Peek(next) == '"'; next = Find(next + 1, eQuote | eLineEnd))
        isOdd = !isOdd;
    return isOdd ? partner : 0;
}

/// A name may have several words, such as "Lcl Translation:". From the blank behind a word this leads to the
/// colon, if nothing but words stand before it.
size_t KFieldScanner::FindNameEnd(size_t blank)
{
    if (GetPosition() + long(blank) < mNoNameEndBefore)
        return blank;
    const size_t end = Find(blank, kTokenEnd | eQuote);
    if (Peek(end) == ':')
        return end;
    mNoNameEndBefore = GetPosition() + long(end);
    return blank;
}

long KFieldScanner::PassBlock()
{
    const long begin = GetPosition();
    auto known = mBlockEnds.find(begin);
    if (known != mBlockEnds.end()) {
        SetPosition(known->second);
        return known->second;
    }

    long begins[kMaximumFieldLevels] = {begin};
    size_t depth = 1;
    auto close = [&] {
        --depth;
        if (depth < kMaximumFieldLevels && GetPosition() - begins[depth] >= kLargeBlock)
            mBlockEnds.emplace(begins[depth], GetPosition());
    };
    bool isLineBegin = true;
    while (depth > 0 && (!isLineBegin || BeginLine()) && PassLine()) {
        const char c = mBuffer[mAt];
        mAt += c == '"' ? FindPartner(0) + 1 : 1;
        isLineBegin = c != '"' && c != '}';
        if (c == '{') {
            if (depth < kMaximumFieldLevels)
                begins[depth] = GetPosition();
            ++depth;
        } else if (c == '}') {
            close();
        }
    }
    mIsBlockCutOff = depth > 0;
    while (depth > 0)
        close();
    return GetPosition();
}

/// From the begin of a line to the first character that is no comment. False at the end of the file.
bool KFieldScanner::BeginLine()
{
    while (Pass(kVisible)) {
        if (mBuffer[mAt] != ';')
            return true;
        Pass(eLineEnd);
    }
    return false;
}

/// Moves to the next character of these kinds. False at the end of the file.
bool KFieldScanner::Pass(unsigned kinds)
{
    do {
        for (; mAt < mBufferEnd; ++mAt) {
            if (GetKind(mBuffer[mAt]) & kinds)
                return true;
        }
    } while (Fill());
    return false;
}

/// The same for what matters inside a block that is passed: quotes, braces and line ends. Most bytes of a
/// large file come through here, so the C library looks at many of them at once.
bool KFieldScanner::PassLine()
{
    do {
        for (; mAt < mBufferEnd; ++mAt) { // a zero in the text ends the search too
            mAt += std::strcspn(mBuffer.data() + mAt, "\"{}\n\r");
            if (mAt == mBufferEnd)
                break;
            if (mBuffer[mAt] != 0)
                return true;
        }
    } while (Fill());
    return false;
}

/// As Pass, without moving: returns how far it is from here.
size_t KFieldScanner::Find(size_t distance, unsigned kinds)
{
    do {
        for (; mAt + distance < mBufferEnd; ++distance) {
            if (GetKind(mBuffer[mAt + distance]) & kinds)
                return distance;
        }
    } while (Fill());
    return distance;
}

/// The character at a distance from here. The file ends with a line end.
char KFieldScanner::Peek(size_t distance)
{
    while (mAt + distance >= mBufferEnd) {
        if (!Fill())
            return '\n';
    }
    return mBuffer[mAt + distance];
}

/// Loads more behind what is left, which moves to the front.
bool KFieldScanner::Fill()
{
    std::memmove(mBuffer.data(), mBuffer.data() + mAt, mBufferEnd - mAt);
    mBufferPosition += long(mAt);
    mBufferEnd -= mAt;
    mAt = 0;
    if (mBufferEnd + 1 == mBuffer.size()) {
        if (!KHasMemory(3 * mBufferEnd))
            throw std::bad_alloc();
        mBuffer.resize(2 * mBufferEnd + 1);
    }
    const size_t room = std::min(mBuffer.size() - 1, size_t(mEnd - mBufferPosition)) - mBufferEnd;
    const size_t count = mStream.Read(mBuffer.data() + mBufferEnd, room);
    const std::string_view loaded(mBuffer.data() + mBufferEnd, count);
    mBufferEnd += count;
    mBuffer[mBufferEnd] = 0;

    const size_t zeros = mAreManyZerosLast ? 0 : loaded.find({kManyZeros, sizeof kManyZeros});
    if (zeros != loaded.npos) {
        mAreManyZerosLast = loaded.find_first_not_of('\0', zeros) == loaded.npos;
        mHasGap |= !mAreManyZerosLast;
    }
    return count > 0;
}

void KFieldScanner::SetPosition(long position)
{
    if (position > mBufferPosition + long(mBufferEnd)) {
        mStream.SetPosition(position);
        mBufferPosition = position;
        mAt = mBufferEnd = 0;
    } else {
        mAt = size_t(position - mBufferPosition);
    }
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/fileio/field_scanner.h"

#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/fileio/chained_file.h"
#include "nyxfilesdk/fileio/field_value.h"

#include <algorithm>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr size_t kBufferSize = 8 << 10;
constexpr long kLargeBlock = 4 << 10;

bool IsLineEnd(char c) { return c == '\n' || c == '\r'; }
bool IsBlank(char c) { return IsAsciiSpace(c) || c == 0; }
bool IsSeparator(char c) { return c == ',' || c == ':' || c == '@'; }
bool IsBrace(char c) { return c == '{' || c == '}'; }

} // namespace

KFieldScanner::KFieldScanner(KChainedFile& stream, long position, KFieldBlockEnds& blockEnds)
    : mStream(stream), mBlockEnds(blockEnds), mBuffer(kBufferSize), mBufferPosition(position)
{
    mStream.SetPosition(position);
}

KFieldScanner::EToken KFieldScanner::Next(std::string_view& text)
{
    for (;;) {
        text = {};
        if (mAt == mLineEnd) {
            if (!NextVisibleLine())
                return eEnd;
            if (mBuffer[mAt] == ':') { // the name is empty
                ++mAt;
                return eName;
            }
        }
        char first = mBuffer[mAt];
        if (IsBrace(first)) {
            ++mAt;
            return first == '{' ? eBlock : eEnd;
        }
        if (IsBlank(first) || IsSeparator(first)) {
            ++mAt;
            continue;
        }

        // What stands in quotes is the text; without quotes it is the word.
        size_t word = mLineEnd;
        bool isQuoted = false;
        for (; mAt < mLineEnd && !IsSeparator(mBuffer[mAt]) && !IsBrace(mBuffer[mAt]); ++mAt) {
            if (mBuffer[mAt] == '"') {
                size_t quote = mAt;
                if (PassQuotes()) {
                    text = {&mBuffer[quote + 1], mAt - quote - 1};
                    isQuoted = true;
                }
            } else if (!IsBlank(mBuffer[mAt])) {
                word = std::min(word, mAt);
            } else {
                if (word < mAt)
                    PassNameEnd();
                break;
            }
        }
        if (!isQuoted && word == mLineEnd)
            continue;
        if (!isQuoted)
            text = {&mBuffer[word], mAt - word};
        return mAt < mLineEnd && mBuffer[mAt] == ':' ? eName : eValue;
    }
}

/// Moves from a quote to its partner on the same line. One without a partner means nothing: a damaged byte
/// must not swallow the lines that follow.
bool KFieldScanner::PassQuotes()
{
    const char* begin = &mBuffer[mAt];
    const void* partner = std::memchr(begin + 1, '"', mLineEnd - mAt - 1);
    if (partner)
        mAt += size_t(static_cast<const char*>(partner) - begin);
    return partner != nullptr;
}

/// A name may have several words, such as "Lcl Translation:". From the blank behind a word this moves to the
/// colon, if nothing but words stand before it.
void KFieldScanner::PassNameEnd()
{
    if (mAt < mNoNameEndBefore)
        return;
    size_t end = mAt;
    while (end < mLineEnd && !IsSeparator(mBuffer[end]) && !IsBrace(mBuffer[end]) && mBuffer[end] != '"')
        ++end;
    if (end < mLineEnd && mBuffer[end] == ':')
        mAt = end;
    else
        mNoNameEndBefore = end;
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
    auto close = [&](long end) {
        --depth;
        if (depth < kMaximumFieldLevels && end - begins[depth] >= kLargeBlock)
            mBlockEnds.emplace(begins[depth], end);
    };
    do {
        for (; mAt < mLineEnd; ++mAt) {
            char c = mBuffer[mAt];
            if (c == '"') {
                PassQuotes();
            } else if (c == '{') {
                if (depth < kMaximumFieldLevels)
                    begins[depth] = GetPosition() + 1;
                ++depth;
            } else if (c == '}') {
                close(GetPosition() + 1);
                if (depth == 0) {
                    ++mAt;
                    return GetPosition();
                }
            }
        }
    } while (NextVisibleLine());
    while (depth > 0)
        close(GetPosition());
    return GetPosition();
}

void KFieldScanner::SetPosition(long position)
{
    if (position > mBufferPosition + long(mBufferEnd)) {
        mStream.SetPosition(position);
        mBufferPosition = position;
        mBufferEnd = 0;
    }
    mNextLine = size_t(position - mBufferPosition);
    NextLine();
}

/// Passes empty lines and comments. At the end of the file it returns false and stays there.
bool KFieldScanner::NextVisibleLine()
{
    while (NextLine()) {
        while (mAt < mLineEnd && IsBlank(mBuffer[mAt]))
            ++mAt;
        if (mAt < mLineEnd && mBuffer[mAt] != ';')
            return true;
    }
    return false;
}

bool KFieldScanner::NextLine()
{
    mAt = mNextLine;
    mNoNameEndBefore = 0;
    size_t end = mAt;
    for (;;) {
        while (end < mBufferEnd && !IsLineEnd(mBuffer[end]))
            ++end;
        if (end < mBufferEnd)
            break;
        end -= mAt;
        if (!Fill())
            break;
    }
    mLineEnd = end;
    mNextLine = std::min(end + 1, mBufferEnd);
    return mAt < mBufferEnd;
}

/// Loads more behind the line that has begun, which moves to the front.
bool KFieldScanner::Fill()
{
    std::memmove(mBuffer.data(), mBuffer.data() + mAt, mBufferEnd - mAt);
    mBufferPosition += long(mAt);
    mBufferEnd -= mAt;
    mAt = 0;
    if (mBufferEnd == mBuffer.size())
        mBuffer.resize(2 * mBufferEnd);
    size_t count = mStream.Read(mBuffer.data() + mBufferEnd, mBuffer.size() - mBufferEnd);
    mBufferEnd += count;
    return count > 0;
}

} // namespace nyxsdk_cm_infra

#pragma once

#include <cstddef>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

class KChainedFile;

/// Where the larger blocks of a text file end, by where they begin. A scanner that passes a block notes the
/// blocks inside it, so that their own readers don't search the same text again.
using KFieldBlockEnds = std::unordered_map<long, long>;

/// Reads the text form of one block: names, values and the places of the blocks inside it. Damaged text gives
/// what can be found in it.
class KFieldScanner
{
public:
    /// The block's first character stands at the begin, all others before the end.
    KFieldScanner(KChainedFile& stream, long begin, long end, KFieldBlockEnds& blockEnds);

    enum EToken {
        eName,
        eValue,
        eBlock,    // one begins here; PassBlock leads behind it
        eBlockEnd, // of this block
        eEnd       // of the file
    };
    /// The text lacks its quotes but keeps its escapes. It lives until the next call.
    EToken Next(std::string_view& text);
    /// Returns the position behind the block.
    long PassBlock();
    /// Whether the file ended before that block did.
    bool IsBlockCutOff() const { return mIsBlockCutOff; }
    /// Whether the file ended before the line of the last token did.
    bool IsLineCutOff() const { return mIsLineCutOff; }
    /// Whether many zeros lie in what has been passed, as a disk leaves them that has lost a part. At the end
    /// of the file they mean nothing.
    bool HasGap() const { return mHasGap; }
    /// Behind the last token.
    long GetPosition() const { return mBufferPosition + long(mAt); }

    /// The text behind the last token, as far as it is loaded, for a caller that parses it faster itself. A
    /// zero stands behind it.
    std::string_view GetLoadedText() const { return {mBuffer.data() + mAt, mBufferEnd - mAt}; }
    /// Goes on behind the part that the caller has parsed.
    void Skip(size_t count) { mAt += count; }

private:
    bool Pass(unsigned kinds);
    bool PassLine();
    size_t Find(size_t distance, unsigned kinds);
    char Peek(size_t distance);
    bool Fill();
    void SetPosition(long position);
    bool BeginLine();
    size_t FindPartner(size_t quote);
    size_t FindNameEnd(size_t blank);

    KChainedFile& mStream;
    const long mEnd;
    KFieldBlockEnds& mBlockEnds;
    std::vector<char> mBuffer; // a zero follows the text
    long mBufferPosition;      // in the stream
    size_t mBufferEnd = 0;
    size_t mAt = 0;
    bool mIsBlockCutOff = false;
    bool mIsLineCutOff = false;
    bool mAreManyZerosLast = false; // of all that was loaded
    bool mHasGap = false;
    bool mIsLineBegin = true;  // a block begins like a line
    long mNoNameEndBefore = 0; // a position in the stream
};

} // namespace nyxsdk_cm_infra

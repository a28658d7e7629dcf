#pragma once

#include <cstddef>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

class KChainedFile;

/// Where the larger blocks of a text file end, by where they begin. Whoever passes a block notes those inside
/// it, so that the readers of its own level do not search the same text again.
using KFieldBlockEnds = std::unordered_map<long, long>;

/// Reads the text form of one block: names, values and the places of the blocks inside it. Damaged text gives
/// what can be found in it.
class KFieldScanner
{
public:
    /// The position is that of the block's first character.
    KFieldScanner(KChainedFile& stream, long position, KFieldBlockEnds& blockEnds);

    enum EToken {
        eName,
        eValue,
        eBlock, // one begins here; PassBlock leads behind it
        eEnd    // of this block, or of the file
    };
    /// The text lacks its quotes but keeps its escapes. It lives until the next call.
    EToken Next(std::string_view& text);
    /// Returns the position behind the block.
    long PassBlock();
    /// Behind the last token.
    long GetPosition() const { return mBufferPosition + long(mAt); }

private:
    bool NextLine();
    bool NextVisibleLine();
    bool Fill();
    void SetPosition(long position);
    bool PassQuotes();
    void PassNameEnd();

    KChainedFile& mStream;
    KFieldBlockEnds& mBlockEnds;
    std::vector<char> mBuffer;
    long mBufferPosition;  // in the stream
    size_t mBufferEnd = 0; // this and what follows are offsets in the buffer
    size_t mAt = 0;
    size_t mLineEnd = 0;
    size_t mNextLine = 0;
    size_t mNoNameEndBefore = 0;
};

} // namespace nyxsdk_cm_infra

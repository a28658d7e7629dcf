/*
 * Reads a text file line by line and takes words, numbers and tokens from the current line.
 * NextLine loads mLine and sets mCursor to its first character that is no delimiter; the Get
 * functions and Handle then move the cursor on, and none of them goes past the line. The cursor
 * points into mLine, so each new line sets it again. Print writes to the same stream, with
 * mIsWriting marking the direction.
 */
#include "nyxfilesdk/fileio/streams/text_file.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/streams/printed_text.h"
#include "nyxfilesdk/platform/file_system.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

KTextFile::KTextFile(const char* name, const char* delimiters, const char* commentCharacters,
                     bool isCaseSensitive, bool hasMessages)
    : mName(name), mDelimiters(delimiters), mStringDelimiters(delimiters),
      mCommentCharacters(commentCharacters), mIsCaseSensitive(isCaseSensitive), mHasMessages(hasMessages)
{}

bool KTextFile::Open(const char* fileName, const char* mode)
{
    Close();
    mFile = platform::OpenStream(fileName, mode);
    // The count starts before FirstLine, because that already loads and counts a line.
    mLineNumber = 0;
    if (mFile)
        FirstLine();
    return mFile;
}

bool KTextFile::Close()
{
    const bool isClosed = mFile && std::fclose(mFile) == 0;
    mFile = nullptr;
    // Without a file this finds no line, which empties mLine, sets the end and leaves the cursor
    // on valid empty text.
    NextLine();
    return isClosed;
}

bool KTextFile::FirstLine()
{
    if (mFile)
        std::rewind(mFile);
    // The rewind is a seek already, so the next read needs no other.
    mIsWriting = false;
    return NextLine();
}

bool KTextFile::NextLine()
{
    mIsLineSkipped = false;
    while (ReadLine()) {
        // Skipped lines count too, so that messages name the line as it stands in the file.
        ++mLineNumber;
        mCursor = Strip(mLine.c_str());
        // Without delimiters an empty line counts too.
        const bool isBlank = !*mCursor && !KString::ViewOf(mDelimiters).empty();
        if (!isBlank && !Find(mCommentCharacters, *mCursor))
            return true;
        mIsLineSkipped = true;
    }
    mIsAtEnd = true;
    mCursor = mLine.c_str();
    return false;
}

/// Reads into mLine, without the line's end. False, with an empty line, when there is none.
bool KTextFile::ReadLine()
{
    mLine.clear();
    if (!mFile)
        return false;
    // The C library wants a seek between writing and reading.
    if (std::exchange(mIsWriting, false))
        std::fseek(mFile, 0, SEEK_CUR);
    for (int byte = 0; byte != '\n' && (byte = getc_unlocked(mFile)) != EOF;)
        mLine += char(byte);
    // The end is tested while the line feed is still there: a blank line holds "\n" and is no end.
    // A last line without a line feed counts as well.
    mIsAtEnd = mLine.empty();
    if (mLine.ends_with('\n'))
        mLine.pop_back();
    if (mLine.ends_with('\r'))
        mLine.pop_back();
    return !mIsAtEnd;
}

const char* KTextFile::SetDel(const char* delimiters) { return std::exchange(mDelimiters, delimiters); }
const char* KTextFile::SetStringDel(const char* delimiters)
{
    return std::exchange(mStringDelimiters, delimiters);
}

const char* KTextFile::Strip(const char* text) const
{
    while (*text && Find(mDelimiters, *text))
        ++text;
    return text;
}

bool KTextFile::Find(const char* set, char character)
{
    for (char c : KString::ViewOf(set)) {
        if (ToAsciiLower(c) == character)
            return true;
    }
    return false;
}

int KTextFile::Compare(const char* a, const char* b) const
{
    return mIsCaseSensitive ? KString::ViewOf(a).compare(KString::ViewOf(b))
                            : CompareNoCase(KString::ViewOf(a), KString::ViewOf(b));
}

const char* KTextFile::CmpTok(const char* text, const char* token)
{
    const std::string_view word = KString::ViewOf(token);
    // Compares the beginning only, in either case of letters, and returns the place behind it:
    // "integer" matches the token "int".
    return EqualNoCase(KString::ViewOf(text).substr(0, word.size()), word) ? text + word.size() : nullptr;
}

bool KTextFile::InitTokens(KToken* table)
{
    for (; *table->mText; ++table)
        table->mCount = 0;
    return false;
}

int KTextFile::Check(const KToken* table) const
{
    // An entry with empty text ends the table. The first match wins, so a longer token must stand
    // before one that it begins with.
    for (int i = 0; *table[i].mText; ++i) {
        if (CmpTok(mCursor, table[i].mText))
            return i;
    }
    return -1;
}

int KTextFile::Handle(KToken* table)
{
    const int index = Check(table);
    if (index >= 0) {
        // Moves past the token and the delimiters after it. Without a match, cursor and counts
        // stay.
        mCursor = Strip(CmpTok(mCursor, table[index].mText));
        ++table[index].mCount;
    }
    return index;
}

bool KTextFile::PeakChar(char& character) const
{
    if (*mCursor)
        character = *mCursor;
    return *mCursor;
}

bool KTextFile::GetChar(char& character)
{
    const bool hasCharacter = PeakChar(character);
    // Adds 1 or 0, so the cursor stays on the final zero. Delimiters are not skipped here.
    mCursor += hasCharacter;
    return hasCharacter;
}

std::string_view KTextFile::TakeWord(size_t maximum)
{
    const char* begin = mCursor;
    const char* end = begin;
    // String delimiters end the word, but Strip skips only the general ones, so a character in the
    // first set alone stays at the cursor. A word above the maximum is cut and its rest comes
    // next. The result points into mLine and holds until the next line is read.
    while (*end && size_t(end - begin) < maximum && !Find(mStringDelimiters, *end))
        ++end;
    mCursor = Strip(end);
    return {begin, end};
}

bool KTextFile::GetString(KString& text)
{
    if (!*mCursor)
        return false;
    text = TakeWord(1023);
    return true;
}

bool KTextFile::GetString(char* buffer, int size)
{
    if (!*mCursor)
        return false;
    // One byte is kept for the zero: with size 4, "abcdef" gives "abc" and leaves "def". With size
    // 0 nothing is written.
    const std::string_view word = TakeWord(size > 0 ? size_t(size) - 1 : 0);
    if (size > 0)
        buffer[word.copy(buffer, word.size())] = 0;
    return true;
}

bool KTextFile::GetInteger(int& value)
{
    const size_t length = ParseNumber(GetRest(mCursor), value);
    if (length > 0)
        mCursor = Strip(mCursor + length);
    return length > 0;
}

bool KTextFile::GetNumbers(std::initializer_list<double*> values, double scale, bool hasDelimiters)
{
    // The cursor moves only when all numbers were found. Values before the one that failed have
    // been stored by then.
    const char* place = mCursor;
    for (double* value : values) {
        const size_t length = ParseNumber(GetRest(place), *value);
        if (length == 0)
            return false;
        // Infinity is left as it is, since a scale of 0 would turn it into NaN.
        if (!std::isinf(*value))
            *value *= scale;
        place += length;
        if (hasDelimiters)
            place = Strip(place);
    }
    mCursor = Strip(place);
    return true;
}

void KTextFile::Report(Callback callback, const char* kind, const char* format, va_list arguments) const
{
    // The text is formatted only when someone will receive it.
    if (mHasMessages && callback) {
        const KPrintedText text(format, arguments);
        callback(KString(mName) + " read " + kind + " (line " + mLineNumber + "): " + text.Buffer());
    }
}

bool KTextFile::Debug(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Report(mDebug, "debug", format, arguments);
    va_end(arguments);
    return false;
}

bool KTextFile::Warning(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Report(mWarning, "warning", format, arguments);
    va_end(arguments);
    return false;
}

bool KTextFile::Error(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Report(mError, "error", format, arguments);
    va_end(arguments);
    // Error returns true where Debug and Warning return false, so a caller can pass the result on.
    return true;
}

int KTextFile::Print(int indent, const char* format, ...)
{
    if (!mFile)
        return -1;
    // The C library also wants a seek between reading and writing; ReadLine does the same for the
    // way back.
    if (!std::exchange(mIsWriting, true))
        std::fseek(mFile, 0, SEEK_CUR);
    // Two spaces per level, so 3 gives 6. They are not part of the count returned.
    std::fprintf(mFile, "%*s", 2 * indent, "");
    va_list arguments;
    va_start(arguments, format);
    const int count = std::vfprintf(mFile, format, arguments);
    va_end(arguments);
    return count;
}

} // namespace nyxsdk_cm_infra

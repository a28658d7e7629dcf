#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdio>
#include <initializer_list>
#include <string>
#include <string_view>

namespace nyxsdk_cm_infra
{

/// A word of a text format, and how often Handle found it. A table of them ends with an empty word.
struct KToken
{
    const char* mText;
    int mCount;
};

/// Reads a text file line by line, without blank lines and comments, and each line word by word. What a
/// function takes from the line, it takes with the delimiters behind it; when it returns false, the line
/// stays as it is.
class NYXSDK_API KTextFile
{
public:
    using Callback = void (*)(const char* text);

    /// The name stands in messages. The other texts are sets of characters: those that separate words, and
    /// those that a comment line begins with. All texts have to live as long as this object.
    KTextFile(const char* name, const char* delimiters, const char* commentCharacters, bool isCaseSensitive,
              bool hasMessages);
    virtual ~KTextFile() { Close(); }
    KTextFile(const KTextFile&) = delete;
    KTextFile& operator=(const KTextFile&) = delete;

    /// The mode is one of fopen. Reads the first line.
    bool Open(const char* fileName, const char* mode);
    bool Close();
    /// Begins again, but goes on counting lines.
    bool FirstLine();
    bool NextLine();
    bool Eof() const { return mIsAtEnd; }
    /// Whether NextLine passed a blank line or a comment.
    bool EmptyLineSkipped() const { return mIsLineSkipped; }
    /// What is left of the line.
    operator const char*() const { return mCursor; }

    // Both return the set before. GetString ends a word at the string delimiters; at first both sets are the
    // same.
    const char* SetDel(const char* delimiters);
    const char* SetStringDel(const char* delimiters);
    /// The text behind its leading delimiters.
    const char* Strip(const char* text) const;
    /// Compares in lower case, but only the set's characters are lowered.
    static bool Find(const char* set, char character);
    int Compare(const char* a, const char* b) const;
    /// The text behind the word that it begins with, in any case; null when it begins otherwise.
    static const char* CmpTok(const char* text, const char* token);

    static bool InitTokens(KToken* table);
    /// Takes a word of the table and counts it. Returns its index, -1 when there is none.
    int Handle(KToken* table);
    /// The same without taking and counting.
    int Check(const KToken* table) const;

    bool PeakChar(char& character) const;
    bool GetChar(char& character);
    /// At most 1023 characters.
    bool GetString(KString& text);
    bool GetString(char* buffer, int size);
    bool GetInteger(int& value);
    // Numbers are multiplied with the scale; "inf" and "-inf" are infinite.
    bool GetDouble(double& value, double scale = 1) { return GetNumbers({&value}, scale, false); }
    bool GetPair(double& first, double& second, double scale = 1)
    {
        return GetNumbers({&first, &second}, scale, true);
    }
    /// White space alone separates the numbers.
    bool GetVector(double& x, double& y, double& z, double scale = 1)
    {
        return GetNumbers({&x, &y, &z}, scale, false);
    }

    // Each formats its text as printf, puts the name and the line number before it and hands it to its
    // callback. The results are for a parser to return.

    bool Debug(const char* format, ...) __attribute__((format(printf, 2, 3)));   // false
    bool Warning(const char* format, ...) __attribute__((format(printf, 2, 3))); // false
    bool Error(const char* format, ...) __attribute__((format(printf, 2, 3)));   // true
    void SetDebugCallback(Callback callback) { mDebug = callback; }
    void SetWarningCallback(Callback callback) { mWarning = callback; }
    void SetErrorCallback(Callback callback) { mError = callback; }

    /// Writes to the file, behind two blanks for each level. Returns what printf returns.
    int Print(int indent, const char* format, ...) __attribute__((format(printf, 3, 4)));

private:
    bool ReadLine();
    std::string_view GetRest(const char* place) const
    {
        return {place, size_t(mLine.data() + mLine.size() - place)};
    }
    std::string_view TakeWord(size_t maximum);
    bool GetNumbers(std::initializer_list<double*> values, double scale, bool hasDelimiters);
    void Report(Callback callback, const char* kind, const char* format, va_list arguments) const;

    const char* mName;
    const char* mDelimiters;
    const char* mStringDelimiters;
    const char* mCommentCharacters;
    bool mIsCaseSensitive;
    bool mHasMessages;
    std::FILE* mFile = nullptr;
    bool mIsWriting = false;
    int mLineNumber = 0;
    std::string mLine;
    const char* mCursor = mLine.c_str();
    bool mIsAtEnd = true;
    bool mIsLineSkipped = false;
    Callback mDebug = nullptr;
    Callback mWarning = nullptr;
    Callback mError = nullptr;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/text/number_text.h"
#include "nyxfilesdk/platform/file_system.h"

#include <memory>

namespace nyxsdk_cm_infra
{

/// A text file that takes the place of the old one when all of it is written. A write that fails is
/// remembered, so only the end needs a check. Numbers are the same in every locale.
class KTextWriter
{
public:
    explicit KTextWriter(const char* name) : mFile(name) {}

    /// False when the file could not be made, and after a failure.
    bool IsGood() const { return *mFile.GetName(); }
    /// Hands all that was written to the system. False when anything has failed.
    bool Flush();
    /// The same, and replaces the old file. Without this call, or when it fails, that stays as it was.
    bool Finish() { return Flush() && mFile.Finish(); }

    KTextWriter& operator<<(std::string_view text);
    KTextWriter& operator<<(const char* text) { return *this << KString::ViewOf(text); }
    KTextWriter& operator<<(const KString& text) { return *this << text.View(); }
    KTextWriter& operator<<(char character)
    {
        MakeRoom();
        *mNext++ = character;
        return *this;
    }
    template <std::integral Integer>
    KTextWriter& operator<<(Integer number)
    {
        MakeRoom();
        mNext = std::to_chars(mNext, mNext + kRoom, +number).ptr;
        return *this;
    }
    /// As "%f". For other forms, write a KNumberText.
    KTextWriter& operator<<(double number);

private:
    static constexpr size_t kSize = 256 << 10;
    static constexpr size_t kRoom = 32; // behind that size, for one short number

    void MakeRoom()
    {
        if (mNext >= mBuffer.get() + kSize)
            Flush();
    }

    platform::KReplacementFile mFile;
    std::unique_ptr<char[]> mBuffer = std::make_unique_for_overwrite<char[]>(kSize + kRoom);
    char* mNext = mBuffer.get();
};

} // namespace nyxsdk_cm_infra

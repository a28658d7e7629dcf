#pragma once

#include "nyxfilesdk/base/text/number_text.h"
#include "nyxfilesdk/platform/file_system.h"

#include <array>
#include <bit>
#include <cstring>
#include <memory>

namespace nyxsdk_cm_infra
{

/// A text file that takes the place of the old one when all of it is written. It remembers a failure, so that
/// only the end needs a check. Numbers are the same in every locale.
class KTextWriter
{
public:
    explicit KTextWriter(const char* name) : mFile(name) {}

    /// The file that is being written, in the folder of the finished one.
    const char* GetName() const { return mFile.GetName(); }
    /// False when the file could not be made, and after a failure.
    bool IsGood() const { return *mFile.GetName(); }
    /// Hands all that was written to the system. False when anything has failed.
    bool Flush();
    /// The same, and waits until the disk holds it, if there is an old file.
    bool Sync() { return Flush() && mFile.Sync(); }
    /// Flushes and replaces the old file, which stays as it was without this call, or when it fails.
    bool Finish() { return Flush() && mFile.Finish(); }
    const char* GetRefusal() const { return mFile.GetRefusal(); }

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
        mNext = PutInteger(mNext, number);
        return *this;
    }
    /// Both at once, for lists of many numbers.
    template <std::integral Integer>
    void Put(char separator, Integer number)
    {
        MakeRoom();
        char* next = mNext;
        *next = separator;
        mNext = PutInteger(next + 1, number);
    }
    /// As "%f". For other forms, write a KNumberText.
    KTextWriter& operator<<(double number);
    /// The same, but a small number keeps its digits: it may be all that a small mesh has.
    KTextWriter& PutPrecise(double number);

private:
    static constexpr size_t kSize = 256 << 10;
    static constexpr size_t kRoom = 32; // behind kSize, for one short number
    static constexpr int kEightDigits = 100'000'000;

    /// The digits of each number below 10,000, as values in four bytes. The first is the lowest.
    static const std::array<uint32_t, 10'000> kFourDigits;
    /// Leaves out leading zeros, but always writes eight bytes. Returns the end of the digits.
    static char* PutDigits(char* next, unsigned number)
    {
        static_assert(std::endian::native == std::endian::little);
        const uint64_t digits = kFourDigits[number / 10'000] | uint64_t(kFourDigits[number % 10'000]) << 32;
        const int zeros = std::countr_zero(digits | uint64_t(1) << 56) / 8;
        const uint64_t text = (digits | 0x30303030'30303030) >> 8 * zeros;
        std::memcpy(next, &text, 8);
        return next + 8 - zeros;
    }
    template <std::integral Integer>
    static char* PutInteger(char* next, Integer number)
    {
        if (std::in_range<unsigned>(+number) && +number < kEightDigits)
            return PutDigits(next, unsigned(number));
        return std::to_chars(next, next + kRoom - 1, +number).ptr;
    }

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

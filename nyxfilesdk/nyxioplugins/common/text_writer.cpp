#include "nyxfilesdk/nyxioplugins/common/text_writer.h"

#include <algorithm>
#include <cmath>

namespace nyxsdk_cm_infra
{

constinit const std::array<uint32_t, 10'000> KTextWriter::kFourDigits = [] {
    std::array<uint32_t, 10'000> digits{};
    for (uint32_t i = 0; i < digits.size(); ++i)
        digits[i] = i / 1000 | i / 100 % 10 << 8 | i / 10 % 10 << 16 | i % 10 << 24;
    return digits;
}();

bool KTextWriter::Flush()
{
    const std::string_view text(mBuffer.get(), mNext);
    mNext = mBuffer.get();
    return IsGood() && mFile.Write(text);
}

KTextWriter& KTextWriter::operator<<(std::string_view text)
{
    while (!text.empty()) {
        MakeRoom();
        const size_t count = std::min(text.size(), size_t(mBuffer.get() + kSize - mNext));
        mNext = std::copy_n(text.data(), count, mNext);
        text.remove_prefix(count);
    }
    return *this;
}

KTextWriter& KTextWriter::operator<<(double number)
{
    // Below 1e13 the product is off by less than 0.001, so it rounds as the number itself does unless it lies
    // that near to a half.
    const double millionths = std::fabs(number) * 1e6;
    const int64_t rounded = millionths < 1e13 ? int64_t(millionths + 0.5) : 0;
    if (!(std::fabs(millionths - double(rounded)) < 0.498))
        return *this << std::string_view(KNumberText(number));

    MakeRoom();
    char* next = mNext;
    *next = '-';
    next += std::signbit(number);
    next = PutDigits(next, unsigned(rounded / 1'000'000));
    // The 1 in front keeps the zeros, and gives way to the point.
    mNext = PutDigits(next, unsigned(rounded % 1'000'000) + 1'000'000);
    *next = '.';
    return *this;
}

KTextWriter& KTextWriter::PutPrecise(double number)
{
    // Of a small number six decimals leave few digits. What is smaller still is the noise of zeros.
    constexpr double kSmall = 1e4, kNoise = 1e-3;
    const double millionths = std::fabs(number) * 1e6;
    if (millionths < kSmall && std::fabs(millionths - std::round(millionths)) > kNoise)
        return *this << std::string_view(KNumberText::General(number, 8));
    return *this << number;
}

} // namespace nyxsdk_cm_infra

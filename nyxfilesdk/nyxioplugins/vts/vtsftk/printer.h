#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/support.h"

#include <concepts>
#include <initializer_list>
#include <span>

namespace nyxsdk_cm_infra::vtsftk
{

/// A number or a text for a format. A number suits any conversion of numbers.
struct KPrinted
{
    KPrinted() = default;
    template <class Number>
    requires std::is_arithmetic_v<Number> KPrinted(Number number) : mNumber(double(number)) {}
    KPrinted(std::string_view text) : mText(text) {}
    KPrinted(const char* text) : mText(TextOf(text)) {}

    double mNumber = 0;
    std::string_view mText = "";
};

/// As fprintf with %s, %i, %d, %u, %x, %f and %.2f, but in the "C" form whatever the locale, and with an
/// indent before each line.
class KPrinter
{
public:
    explicit KPrinter(std::FILE* stream, const char* indent = "") : mStream(stream), mIndent(indent) {}

    void Print(std::string_view format, std::span<const KPrinted> values);
    void operator()(std::string_view format, std::initializer_list<KPrinted> values = {})
    {
        Print(format, values);
    }

    /// Twelve numbers with their indices, in four lines.
    void PrintMatrix(const float* matrix);
    void PrintMapInfo(const meshmapvts& map);

private:
    void Write(std::string_view text) { std::fwrite(text.data(), 1, text.size(), mStream); }

    std::FILE* mStream;
    const char* mIndent;
    bool mIsInLine = false;
};

} // namespace nyxsdk_cm_infra::vtsftk

#pragma once

#include "nyxfilesdk/objects/values/value_types.h"

#include <concepts>

namespace nyxsdk_cm_infra
{

/// Converts a value into one of another type. False, with the destination unchanged, when there is no such
/// conversion. Both point to valid values; the destination's may matter: a Vector sets the first three
/// components of a Vector4. Of several values in a row, the first that can't be converted ends the call.
NYXSDK_API bool nyxConvertValue(void* destination, ENyxType destinationType, const void* source,
                                ENyxType sourceType, size_t count = 1);

/// Numbers compare as numbers, texts by their bytes, file names without regard to case. Never true for
/// references and types without a value.
NYXSDK_API bool nyxValueEqual(const void* a, const void* b, ENyxType type);

/// Reads the number that the text begins with, 0 when there is none. A bool is true for "true" alone. Always
/// returns true.
template <class T>
requires std::integral<T> || std::same_as<T, double> || std::same_as<T, nyxHalfFloat>
bool nyxCopyStr(T& value, const KString& text)
{
    if constexpr (std::same_as<T, bool>) {
        value = text == "true";
    } else if constexpr (!std::integral<T>) {
        double number = 0;
        ParseNumber(text, number);
        value = T(number);
    } else {
        // Narrow types take the low bits of a 32-bit number.
        std::conditional_t<sizeof(T) < sizeof(int), int, T> number = 0;
        if (!ParseNumber(text, number) && std::unsigned_integral<T>) {
            // A negative number wraps around.
            long long negative = 0;
            ParseNumber(text, negative);
            constexpr T kMax = std::numeric_limits<T>::max();
            number = 0 - (unsigned long long)negative > kMax ? kMax : T(negative);
        }
        value = T(number);
    }
    return true;
}

} // namespace nyxsdk_cm_infra

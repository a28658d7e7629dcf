#pragma once

#include <algorithm>
#include <cstring>
#include <type_traits>

namespace nyxsdk_cm_infra
{

/// The number with its bytes in the other order.
template <class Number>
requires std::is_arithmetic_v<Number> Number Swapped(Number value)
{
    char bytes[sizeof(Number)];
    std::memcpy(bytes, &value, sizeof(Number));
    std::reverse(bytes, bytes + sizeof(Number));
    std::memcpy(&value, bytes, sizeof(Number));
    return value;
}

// Numbers in files lie anywhere, in either order.

template <class Number>
Number LoadNumber(const void* bytes, bool isSwapped)
{
    Number value;
    std::memcpy(&value, bytes, sizeof(Number));
    return isSwapped ? Swapped(value) : value;
}

template <class Number>
void StoreNumber(void* bytes, Number value, bool isSwapped)
{
    if (isSwapped)
        value = Swapped(value);
    std::memcpy(bytes, &value, sizeof(Number));
}

} // namespace nyxsdk_cm_infra

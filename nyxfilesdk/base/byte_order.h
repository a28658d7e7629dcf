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

} // namespace nyxsdk_cm_infra

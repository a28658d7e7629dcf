#pragma once

#include <concepts>

namespace nyxsdk_cm_infra
{

/// A fixed count of components, zero at first, and nothing else in memory. Components compare exactly.
/// Storage of one kind is handed out as another, so the compiler must not take the kinds apart.
template <class T, int count>
class __attribute__((may_alias)) KVectorValue
{
public:
    constexpr KVectorValue() = default;
    constexpr KVectorValue(const T& all) { *this = all; }
    template <class... Components>
    requires(sizeof...(Components) == count) constexpr KVectorValue(const Components&... components)
        : mData{T(components)...}
    {}

    constexpr KVectorValue& operator=(const T& all)
    {
        T value = all; // may be one of the components
        for (T& component : mData)
            component = value;
        return *this;
    }
    /// Sets three of four components.
    constexpr KVectorValue& operator=(const KVectorValue<T, count - 1>& first) requires(count == 4)
    {
        for (int i = 0; i < count - 1; ++i)
            mData[i] = first[i];
        return *this;
    }

    constexpr T& operator[](std::integral auto index) { return mData[index]; }
    constexpr const T& operator[](std::integral auto index) const { return mData[index]; }
    constexpr operator T*() { return mData; }
    constexpr operator const T*() const { return mData; }
    /// Three of four components, in place.
    operator KVectorValue<T, count - 1>&() requires(count == 4)
    {
        return reinterpret_cast<KVectorValue<T, count - 1>&>(*this);
    }

    friend constexpr bool operator==(const KVectorValue&, const KVectorValue&) = default;

private:
    T mData[count] = {};
};

template <class T>
using nyxVectorTemplate2 = KVectorValue<T, 2>;
template <class T>
using nyxVectorTemplate3 = KVectorValue<T, 3>;
template <class T>
using nyxVectorTemplate4 = KVectorValue<T, 4>;

} // namespace nyxsdk_cm_infra

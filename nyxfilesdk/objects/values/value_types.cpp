#include "nyxfilesdk/objects/values/value_types.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace nyxsdk_cm_infra
{

uint16_t nyxHalfFloat::FtoHF(float value)
{
    uint32_t bits = std::bit_cast<uint32_t>(value);
    uint32_t sign = bits >> 16 & 0x8000;
    uint32_t exponent = bits >> 23 & 0xFF;
    uint32_t fraction = bits & 0x7FFFFF;
    if (exponent >= 143)
        return uint16_t(sign | (exponent == 255 && fraction ? 0x7FFF : 0x7C00));
    if (exponent >= 113)
        return uint16_t(sign | (exponent - 112) << 10 | fraction >> 13);
    if (exponent >= 103)
        return uint16_t(sign | (fraction | 0x800000) >> (126 - exponent));
    return uint16_t(sign);
}

float nyxHalfFloat::HFtoF(uint16_t bits)
{
    uint32_t sign = uint32_t(bits & 0x8000) << 16;
    uint32_t exponent = bits >> 10 & 0x1F;
    uint32_t fraction = bits & 0x3FF;
    if (exponent == 31)
        return std::bit_cast<float>(sign | (fraction ? 0x7FFFFFFFu : 0x7F800000u));
    if (exponent == 0)
        return std::copysign(std::ldexp(float(fraction), -24), std::bit_cast<float>(sign));
    return std::bit_cast<float>(sign | (exponent + 112) << 23 | fraction << 13);
}

nyxBlob::nyxBlob(int size)
{
    if (size <= 0)
        return;
    mShared = static_cast<Shared*>(NyxSdkMalloc(sizeof(Shared) + size_t(size)));
    if (!mShared)
        throw std::bad_alloc(); // an empty blob would pass for the value
    *mShared = {1, size};
}

nyxBlob::nyxBlob(const nyxBlob& other) : mShared(other.mShared)
{
    if (mShared)
        ++mShared->references;
}

nyxBlob::~nyxBlob()
{
    if (mShared && --mShared->references == 0)
        NyxSdkFree(mShared);
}

void nyxBlob::Assign(const void* data, int size)
{
    nyxBlob copy(size); // the data may be this blob's own
    if (copy.mShared)
        std::memcpy(copy.mShared + 1, data, size_t(size));
    std::swap(mShared, copy.mShared);
}

void* nyxBlob::Modify()
{
    if (mShared && mShared->references > 1)
        Assign(Access(), Size());
    return mShared ? mShared + 1 : nullptr;
}

bool operator==(const nyxBlob& a, const nyxBlob& b)
{
    return a.Size() == b.Size() && (a.Size() == 0 || std::memcmp(a.Access(), b.Access(), a.Size()) == 0);
}

void KNyxColor::Set(double red, double green, double blue, double alpha)
{
    auto toRange = [](double value) { return value < 0 ? 0 : value > 1 ? 1 : value; };
    mRed = toRange(red);
    mGreen = toRange(green);
    mBlue = toRange(blue);
    mAlpha = toRange(alpha);
}

bool KNyxColor::IsValid() const
{
    auto isInRange = [](double value) { return value >= 0 && value <= 1; };
    return isInRange(mRed) && isInRange(mGreen) && isInRange(mBlue) && isInRange(mAlpha);
}

size_t GetValueSize(ENyxType type)
{
    return WithValueType(type, []<class T>(std::type_identity<T>) { return sizeof(T); });
}

void* nyxCreate(ENyxType type)
{
    return WithValueType(type, []<class T>(std::type_identity<T>) -> void* { return new T(); });
}

bool nyxDestroy(ENyxType type, void* value)
{
    return WithValueType(type, [=]<class T>(std::type_identity<T>) {
        delete static_cast<T*>(value);
        return true;
    });
}

} // namespace nyxsdk_cm_infra

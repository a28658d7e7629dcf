#pragma once

#include "nyxfilesdk/base/api.h"

#include <utility>

namespace nyxsdk_cm_infra
{

/// A text that takes no more room than it needs: a scene has millions of names, most of them short.
class NYXSDK_API KSmallText
{
public:
    KSmallText() = default;
    KSmallText(const KSmallText& other) { Set(other.mText); }
    KSmallText(KSmallText&& other) noexcept : mText(std::exchange(other.mText, nullptr)) {}
    KSmallText& operator=(KSmallText other) noexcept
    {
        std::swap(mText, other.mText);
        return *this;
    }
    ~KSmallText() { Set(nullptr); }

    /// False after null. The text is empty then, but that alone does not tell.
    bool IsSet() const { return mText; }
    const char* Get() const { return mText ? mText : ""; }
    /// The text may be this one.
    void Set(const char* text);

private:
    char* mText = nullptr;
};

} // namespace nyxsdk_cm_infra

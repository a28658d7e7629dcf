/*
 * Prints into a fixed buffer inside the object, so that no heap is needed and the text lives as
 * long as the object.
 */
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdio>

namespace nyxsdk_cm_infra
{

/// What printf would print, on the stack. Cut at 16,383 bytes.
class KPrintedText
{
public:
    KPrintedText(const char* format, va_list arguments)
    {
        int length = std::vsnprintf(mText, sizeof(mText), format, arguments);
        // The result is the full length even when the text was cut: 20,000 becomes 16,383. An
        // error gives empty text.
        mLength = length < 0 ? 0 : length < int(sizeof(mText)) ? size_t(length) : sizeof(mText) - 1;
        mText[mLength] = 0;
    }
    KPrintedText(const KPrintedText&) = delete;
    KPrintedText& operator=(const KPrintedText&) = delete;

    const char* Buffer() const { return mText; }
    size_t GetLen() const { return mLength; }

private:
    char mText[16384];
    size_t mLength;
};

} // namespace nyxsdk_cm_infra

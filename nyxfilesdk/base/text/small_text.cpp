#include "nyxfilesdk/base/text/small_text.h"

#include "nyxfilesdk/base/memory/small_blocks.h"

#include <cstring>

namespace nyxsdk_cm_infra
{

void KSmallText::Set(const char* text)
{
    char* copy = nullptr;
    if (text) {
        const size_t size = std::strlen(text) + 1;
        copy = static_cast<char*>(NewSmallBlock(size));
        std::memcpy(copy, text, size);
    }
    if (mText)
        DeleteSmallBlock(mText);
    mText = copy;
}

} // namespace nyxsdk_cm_infra

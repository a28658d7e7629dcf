#include "nyxfilesdk/nyxioplugins/native/records/record_tables.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

KString WithPrefix(const char* name)
{
    return KNyxObject::StripPrefix(name) != name ? KString("::") + name : KString(name);
}

const char* GetWord(std::span<const KWord> words, int value)
{
    auto found = std::ranges::find(words, value, &KWord::value);
    return (found != words.end() ? *found : words.front()).text;
}

int FindWord(std::span<const KWord> words, const char* text, bool ignoreCase)
{
    auto isMeant = [&, text = KString::ViewOf(text)](const KWord& word) {
        return ignoreCase ? EqualNoCase(word.text, text) : word.text == text;
    };
    auto found = std::ranges::find_if(words, isMeant);
    return (found != words.end() ? *found : words.front()).value;
}

} // namespace nyxsdk_cm_infra

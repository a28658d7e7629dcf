#include "nyxfilesdk/objects/values/string_symbol.h"

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/objects/values/record_pool.h"

#include <map>
#include <string>
#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

class KSymbolTable
{
public:
    KSymbolTable() { mPool.AddBlock(1 << 14); }

    const char* Find(std::string_view text) const
    {
        auto found = mTexts.find(text);
        return found != mTexts.end() ? found->data() : nullptr;
    }

    const char* FindOrAdd(std::string_view text)
    {
        if (const char* found = Find(text))
            return found;
        char* copy = static_cast<char*>(mPool.Allocate(text.size() + 1));
        copy[text.copy(copy, text.size())] = 0;
        mTexts.emplace(copy, text.size());
        return copy;
    }

private:
    KBlockAllocator mPool{1}; // the texts with their ending zeros
    std::unordered_set<std::string_view> mTexts;
};

std::unique_ptr<KSymbolTable> gTable;

} // namespace

void KNyxStringSymbol::AllocateGlobalStringSymbolMap()
{
    if (!gTable)
        gTable = std::make_unique<KSymbolTable>();
}

void KNyxStringSymbol::FreeGlobalStringSymbolMap() { gTable = nullptr; }

KNyxStringSymbol KNyxStringSymbol::Find(std::string_view text)
{
    KNyxStringSymbol symbol;
    symbol.mText = gTable ? gTable->Find(text) : nullptr;
    return symbol;
}

KNyxStringSymbol::KNyxStringSymbol(const char* text)
    : mText(gTable ? gTable->FindOrAdd(KString::ViewOf(text)) : nullptr)
{}

KNyxStringSymbol& KNyxStringSymbol::operator=(const char* text)
{
    return *this = text ? KNyxStringSymbol(text) : KNyxStringSymbol();
}

uint32_t KNyxSymbol::LookupId(const char* name, const char* realm)
{
    static auto& ids = *new std::map<std::pair<std::string, std::string>, uint32_t>;
    std::pair key(std::string(KString::ViewOf(name)), std::string(KString::ViewOf(realm)));
    return ids.emplace(std::move(key), uint32_t(ids.size() + 1)).first->second;
}

} // namespace nyxsdk_cm_infra

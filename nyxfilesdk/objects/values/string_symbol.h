#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstdint>
#include <string_view>

namespace nyxsdk_cm_infra
{

/// A text of the process-wide table in which every property name stands once: equal texts are one pointer.
/// The table lives as long as there is a manager; without it all symbols are null.
class NYXSDK_API KNyxStringSymbol
{
public:
    static void AllocateGlobalStringSymbolMap();
    /// Symbols made before must not be read any more.
    static void FreeGlobalStringSymbolMap();

    /// The symbol of a text that has one already, else null.
    static KNyxStringSymbol Find(std::string_view text);

    KNyxStringSymbol() = default;
    /// A null text stands for the empty one.
    KNyxStringSymbol(const char* text);
    /// A null text gives the null symbol.
    KNyxStringSymbol& operator=(const char* text);

    operator const char*() const { return mText; }
    /// The empty text for the null symbol.
    const char* GetText() const { return mText ? mText : ""; }
    bool IsEmpty() const { return !mText || !*mText; }

private:
    const char* mText = nullptr;
};

/// A number for a name within a realm, the same as long as the process runs.
class NYXSDK_API KNyxSymbol
{
public:
    KNyxSymbol(const char* name, const char* realm) : mId(LookupId(name, realm)) {}
    /// The pair's number; a new pair gets the next one, from 1.
    static uint32_t LookupId(const char* name, const char* realm);

    uint32_t GetID() const { return mId; }
    bool operator==(const KNyxSymbol&) const = default;

private:
    uint32_t mId;
};

} // namespace nyxsdk_cm_infra

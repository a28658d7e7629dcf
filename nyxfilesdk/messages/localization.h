#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <memory>
#include <string_view>

namespace nyxsdk_cm_infra
{

/// The texts of one locale by their ids. Any number of threads may read a table while nobody adds to it.
class NYXSDK_API KNyxLocalization
{
public:
    /// An empty table that the caller deletes.
    static KNyxLocalization* Create(const char* locale);
    ~KNyxLocalization();
    KNyxLocalization(const KNyxLocalization&) = delete;
    KNyxLocalization& operator=(const KNyxLocalization&) = delete;

    const KString& GetLocaleName() const;

    /// Adds an entry, or replaces the one of that id. Without an id the source text, in English, serves as
    /// id. The target is the text in this locale; when it is null nothing is added.
    void AddLocalizedMessage(const char* id, const char* source, const char* target);

    // Texts stay valid until the table is deleted.

    /// The target text; null when the table has no such id.
    const char* FindMessage(std::string_view id) const;
    /// The same, but an unknown id gives the default or, when that is null, the id itself.
    const char* GetLocalizedMessage(const char* id, const char* defaultText) const;
    bool HasLocalizedMessage(const char* id) const { return FindMessage(KString::ViewOf(id)); }

    int GetLocalizedCount() const;
    /// The entries are in the order of their ids. Each output may be null.
    bool GetLocalizedMessageByIndex(int index, KString* id, KString* source, KString* target) const;

protected:
    explicit KNyxLocalization(const char* locale);

private:
    struct KImpl;
    std::unique_ptr<KImpl> mImpl;
};

/// Reads an XLIFF file into a new table that the caller deletes. Null when the file cannot be read.
NYXSDK_API KNyxLocalization* LoadXLIFF(const char* locale, const char* fileName);
/// Adds what the file has for the table's locale. False when the file cannot be read.
NYXSDK_API bool LoadXLIFF(KNyxLocalization* table, const char* fileName);
NYXSDK_API bool SaveXLIFF(const KNyxLocalization* table, const char* fileName);

} // namespace nyxsdk_cm_infra

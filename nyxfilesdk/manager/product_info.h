#pragma once

#include "nyxfilesdk/base/containers/string_list.h"

#include <vector>

struct _xmlNode;

namespace nyxsdk_cm_infra
{

/// An entry of the published list of products: where to get a version, and what to tell the user about it.
class NYXSDK_API KNyxProductInfo
{
public:
    /// Takes over the messages, which may be null: the language of each as its text, and as its reference a
    /// KString made with new.
    KNyxProductInfo(const KString& product, const KString& packageVersion, const KString& os,
                    const KString& version, const KString& buildNumber, const KString& url,
                    KStringList* messages, bool show);
    KNyxProductInfo(const KString& product, const KString& packageVersion, const KString& os,
                    const KString& version, const KString& buildNumber, const KString& url,
                    const KString& language, const KString& message);
    virtual ~KNyxProductInfo() = default;

    KString GetProduct() const { return mProduct; }
    KString GetPackageVersion() const { return mPackageVersion; }
    /// The operating system that the version is for.
    KString GetOS() const { return mOS; }
    KString GetVersion() const { return mVersion; }
    KString GetBuildNumber() const { return mBuildNumber; }
    KString GetURL() const { return mURL; }
    /// Whether users are to see the entry.
    bool Show() const { return mShow; }

    // The messages. Out of range the texts are empty.
    int GetLangCount() const { return int(mMessages.size()); }
    KString GetLang(int index) const { return Get(index).mLanguage; }
    KString GetMessageStr(int index) const { return Get(index).mText; }

private:
    friend class KNyxProductInfoBuilder;

    struct KMessage
    {
        KString mLanguage;
        KString mText;
    };

    /// Reads an entry of a list.
    KNyxProductInfo(_xmlNode* element, const KString& os, const KString& language);
    KMessage Get(int index) const
    {
        return index >= 0 && index < GetLangCount() ? mMessages[size_t(index)] : KMessage();
    }

    KString mProduct;
    bool mShow = true;
    KString mPackageVersion;
    KString mOS;
    KString mVersion;
    KString mBuildNumber;
    KString mURL;
    std::vector<KMessage> mMessages;
};

/// Reads published lists of products.
class NYXSDK_API KNyxProductInfoBuilder
{
public:
    /// As for qsort.
    using KCompareFunction = int (*)(const void* a, const void* b);

    KNyxProductInfoBuilder() = default;
    virtual ~KNyxProductInfoBuilder() = default;

    /// Downloads a list and adds to the result what is newer than the current product, then sorts the whole
    /// result. Considered are the entries of all lists that this builder has read. False when there is no
    /// list at the address.
    ///
    /// Match gets the current product and an entry, and returns 0 when the entry counts at all. Order gets
    /// pointers to two such pointers.
    ///
    /// The entries stay for the life of the program unless the host deletes them, which it may do when it
    /// calls this builder no more.
    bool FillArray(const KString& address, KArrayTemplate<KNyxProductInfo*>& result, KNyxProductInfo* current,
                   KCompareFunction match, KCompareFunction order, const KString& language);

private:
    void ReadList(_xmlNode* root, const KString& language);

    KArrayTemplate<KNyxProductInfo*> mProducts;
};

/// Downloads a text. Null when there is none.
NYXSDK_API char* NYXGet_Internet_Source_File(const char* address);
/// Frees what the function above returned; null changes nothing.
NYXSDK_API void NYXFree_Internet_Buffer(char* buffer);

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/objects/values/value_types.h"

namespace nyxsdk_cm_infra
{

enum EUriScheme {
    eUriSchemeFile,
    eUriSchemeHttp,
    eUriSchemeOther,
    eUriSchemeNone, // a plain path
};

/// A property's references to files and other resources. Files are held as "file:///C:/dir/a.png", relative
/// ones as "maps/a.png". Compares without regard to case.
class NYXSDK_API nyxURI
{
public:
    nyxURI() = default;
    nyxURI(const char* fileNames) { SetByFileName(fileNames); }
    nyxURI(const KString& fileNames) { SetByFileName(fileNames); }

    /// Takes the references that "|" separates.
    void SetByFileName(const KString& fileNames);
    /// The names to open the files by, separated by "|".
    KString ConvertToFileName() const;

    bool AddURI(const KString& uri) { return mURIs.Add(CleanURI(uri)); }
    /// Takes the text as it is.
    bool SetURI(const KString& uri, size_t index) { return mURIs.Set(uri, index); }
    /// Empty when out of range.
    KString GetURI(size_t index) const { return mURIs.Get(index); }
    const nyxStringList& GetURIs() const { return mURIs; }
    size_t GetNumberOfURIs() const { return mURIs.Size(); }
    void SetNumberOfURIs(size_t count) { mURIs.SetSize(count); }

    EUriScheme Scheme(size_t index) const { return Scheme(mURIs.begin()[index]); }
    static EUriScheme Scheme(const KString& uri);
    /// The text with "/" for "\".
    static KString CleanURI(const KString& uri);

    NYXSDK_API friend bool operator==(const nyxURI& a, const nyxURI& b);

private:
    nyxStringList mURIs;
};

} // namespace nyxsdk_cm_infra

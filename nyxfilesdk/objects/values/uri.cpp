#include "nyxfilesdk/objects/values/uri.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"

namespace nyxsdk_cm_infra
{
namespace
{

bool BeginsWith(std::string_view text, std::string_view start)
{
    return EqualNoCase(text.substr(0, start.size()), start);
}

/// Whether the path begins with a single "/". Such paths keep their slashes; the others are stored with "/"
/// and opened with "\".
bool HasSlashRoot(std::string_view path) { return path.starts_with('/') && !path.starts_with("//"); }

KString ToFileName(const KString& uri)
{
    KString name = uri;
    switch (nyxURI::Scheme(uri)) {
    case eUriSchemeFile:
        name = uri.Mid(BeginsWith(uri, "file:///") ? 8 : 5);
        if (GetIsRelativePath(name))
            name = KString("/") + name;
        break;
    case eUriSchemeNone:
        break;
    default:
        return name;
    }
    if (!HasSlashRoot(name))
        name.ReplaceAll('/', '\\');
    return name;
}

/// What a full path has in front as a URI.
const char* GetFileScheme(const KString& path)
{
    if (path.View().starts_with("\\\\"))
        return "file:";
    return HasSlashRoot(path) ? "file://" : "file:///";
}

} // namespace

void nyxURI::SetByFileName(const KString& fileNames)
{
    mURIs.SetSize(0);
    // A file that is there may have a "|" in its name.
    const bool isOne = fileNames.Find('|') >= 0 && FileExist(fileNames);
    KTokenWalker names(fileNames, isOne ? "" : "|");
    for (std::string_view token; names.Next(token);) {
        KString name(token);
        if (Scheme(name) == eUriSchemeNone && !GetIsRelativePath(name))
            name = KString(GetFileScheme(name)) + name;
        AddURI(name);
    }
}

KString nyxURI::ConvertToFileName() const
{
    KString names;
    for (const KString& uri : mURIs) {
        if (&uri != mURIs.begin())
            names += '|';
        names += ToFileName(uri);
    }
    return names;
}

EUriScheme nyxURI::Scheme(const KString& uri)
{
    if (BeginsWith(uri, "file://"))
        return eUriSchemeFile;
    if (BeginsWith(uri, "http://"))
        return eUriSchemeHttp;
    return uri.Find("://") >= 0 ? eUriSchemeOther : eUriSchemeNone;
}

KString nyxURI::CleanURI(const KString& uri)
{
    KString cleaned = uri;
    cleaned.ReplaceAll('\\', '/');
    return cleaned;
}

bool operator==(const nyxURI& a, const nyxURI& b)
{
    auto isSame = [](const KString& x, const KString& y) { return EqualNoCase(x, y); };
    return std::equal(a.mURIs.begin(), a.mURIs.end(), b.mURIs.begin(), b.mURIs.end(), isSame);
}

} // namespace nyxsdk_cm_infra

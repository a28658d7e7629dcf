#include "nyxfilesdk/documents/xref_manager.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/file_system.h"

namespace nyxsdk_cm_infra
{
namespace
{

KString CleanUrl(const KString& url) { return url.Find("://") < 0 ? KCleanPath(url) : url; }

/// URLs come from files and may name a device or a pipe, where whoever opens them might wait for ever.
bool UrlExist(const char* url)
{
    platform::KFileStatus status;
    return platform::GetStatus(url, status) && (status.mIsFolder || (status.mIsFile && FileExist(url)));
}

/// Ends in "/"; the current folder stays empty.
KString GetCleanFolder(const KString& path) { return MakeFullPathNoClean(KCleanPath(path), ""); }

KString GetMediaFolder(const KString& document)
{
    return document.IsEmpty() ? document : GetCleanFolder(ChangeFileExtension(document, ".qmd"));
}

/// Where the files that a document refers to may lie, the likeliest place first. An empty one is the current
/// folder. A document inside another one lies in the file of that.
std::vector<KString> GetFolders(const KNyxDocument* document)
{
    std::vector<KString> folders;
    for (; document; document = document->GetDocument()) {
        const KNyxDocumentInfo* info = document->GetDocumentInfo();
        if (!info) {
            folders.emplace_back();
            continue;
        }
        const KString embedded = info->DocumentEmbeddedUrl.Get().ConvertToFileName();
        if (!embedded.IsEmpty())
            folders.push_back(GetCleanFolder(embedded));
        for (const auto* url : {&info->DocumentUrl, &info->SrcDocumentUrl}) {
            const KString file = url->Get().ConvertToFileName();
            folders.push_back(GetCleanFolder(ExtractDirectoryFromFilePath(file)));
            folders.push_back(GetMediaFolder(file));
        }
    }
    return folders;
}

/// The file of a folder whose name begins like the path's; empty when there is none.
KString FindMatch(const KString& folder, const char* prefix, const char* extension)
{
    const KString path = MakeFullPathNoClean(folder, prefix);
    const size_t nameStart = path.View().find_last_of("/\\") + 1;
    const std::string_view name = path.View().substr(nameStart);
    const KString directory = KFullPath(path.Left(nameStart));
    KDir entries;
    for (bool isOpen = entries.Open(directory); isOpen; isOpen = entries.Next()) {
        const std::string_view entry = entries.Name();
        if (entries.GetType() != eFileEntry || !EqualNoCase(entry.substr(0, name.size()), name) ||
            (extension && !EqualNoCase(entries.GetExt(), extension)))
            continue;
        const KString file = MakeFullPath(directory, entries.Name());
        if (UrlExist(file))
            return file;
    }
    return KString();
}

} // namespace

// Projects

bool KNyxXRefManager::AddXRefProject(const char* name, const char*, const char* url)
{
    const size_t index = size_t(FindProject(name) - mProjects.begin());
    if (index == mProjects.size())
        mProjects.push_back({name, KString()});
    mProjects[index].mUrl = KCleanPath(url);
    return true;
}

bool KNyxXRefManager::AddXRefProject(KNyxDocument* document)
{
    const KNyxDocumentInfo* info = document ? document->GetDocumentInfo() : nullptr;
    if (!info)
        return false;
    KString folder = info->DocumentEmbeddedUrl.Get().ConvertToFileName();
    if (folder.IsEmpty())
        folder = GetMediaFolder(info->SrcDocumentUrl.Get().ConvertToFileName());
    return !folder.IsEmpty() && AddXRefProject(document->GetName(), folder);
}

bool KNyxXRefManager::RemoveXRefProject(const char* name)
{
    const auto project = FindProject(name);
    if (project == mProjects.end())
        return false;
    mProjects.erase(project);
    return true;
}

bool KNyxXRefManager::RemoveAllXRefProjects()
{
    mProjects.clear();
    return true;
}

const char* KNyxXRefManager::GetXRefProjectName(int index) const
{
    return size_t(index) < mProjects.size() ? mProjects[size_t(index)].mName.Buffer() : nullptr;
}

const char* KNyxXRefManager::GetXRefProjectUrl(int index) const
{
    return size_t(index) < mProjects.size() ? mProjects[size_t(index)].mUrl.Buffer() : nullptr;
}

// The URLs of properties

int KNyxXRefManager::GetUrlCount(const KNyxProperty& property)
{
    return GetUrlCount(property.Get<KString>());
}

KString KNyxXRefManager::GetUrl(const KNyxProperty& property, int index)
{
    return CleanUrl(property.Get<KString>().GetToken(index, "|"));
}

std::vector<KString> KNyxXRefManager::GetUrls(const KNyxProperty& property)
{
    const KString text = property.Get<KString>();
    std::vector<KString> urls;
    KTokenWalker tokens(text, "|");
    for (std::string_view token; tokens.Next(token);)
        urls.push_back(CleanUrl(KString(token)));
    return urls;
}

bool KNyxXRefManager::IsRelativeUrl(const KNyxProperty& property, int index)
{
    return GetIsRelativePath(GetUrl(property, index));
}

// Resolution

/// Empty when the URL leads nowhere.
KString KNyxXRefManager::FindInProjects(const KString& url) const
{
    if (url.IsEmpty())
        return url;
    if (!GetIsRelativePath(url)) {
        if (UrlExist(url))
            return KCleanPath(url);
    } else {
        for (const KProject& project : mProjects) {
            const KString path = MakeFullPathNoClean(project.mUrl, url);
            if (UrlExist(path))
                return KCleanPath(path);
        }
    }
    const KString name = ExtractFileName(url, true);
    return name == url ? KString() : FindInProjects(name);
}

bool KNyxXRefManager::GetResolvedUrl(const char* url, KString& resolved) const
{
    if (!url)
        return false;
    const KString found = FindInProjects(url);
    resolved = found.IsEmpty() ? CleanUrl(url) : found;
    return !found.IsEmpty();
}

bool KNyxXRefManager::GetResolvedUrl(const char* url, const KNyxDocument* document, KString& resolved) const
{
    const KString given = url; // which may be the text of the result
    if (given.IsEmpty())
        return GetResolvedUrl("", resolved);
    const bool isRelative = GetIsRelativePath(given);
    if (!isRelative && UrlExist(given)) {
        resolved = given;
        return true;
    }
    for (const KString& folder : GetFolders(document)) {
        KString found;
        if (isRelative) {
            found = MakeFullPathNoClean(folder, given);
            if (!UrlExist(found))
                continue;
        } else if (!folder.IsEmpty()) {
            found = FindInProjects(GetRelativePath(folder, KCleanPath(given)));
        }
        if (!found.IsEmpty()) {
            resolved = found;
            return true;
        }
    }
    return GetResolvedUrl(given, resolved);
}

bool KNyxXRefManager::GetResolvedUrl(const KNyxProperty& property, int index, KString& resolved) const
{
    const KNyxObject* owner = property.GetNyxObject();
    return GetResolvedUrl(GetUrl(property, index), owner ? owner->GetDocument() : nullptr, resolved);
}

bool KNyxXRefManager::GetFirstMatchingUrl(const char* prefix, const char* extension,
                                          const KNyxDocument* document, KString& resolved) const
{
    if (!prefix)
        return false;
    std::vector<KString> folders;
    if (!GetIsRelativePath(prefix)) {
        folders.emplace_back();
    } else {
        if (document && document->GetDocumentInfo())
            folders = GetFolders(document);
        for (const KProject& project : mProjects)
            folders.push_back(project.mUrl);
    }
    if (extension && *extension == '.')
        ++extension;
    for (const KString& folder : folders) {
        const KString found = FindMatch(folder, prefix, extension);
        if (!found.IsEmpty()) {
            resolved = found;
            return true;
        }
    }
    return false;
}

} // namespace nyxsdk_cm_infra

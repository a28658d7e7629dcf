/*
 * Turns the URLs in the properties of a scene into full paths of files or folders that are there.
 * The text of a property is split into URLs, the object that really holds the value leads to its
 * document, and the document gives an ordered list of folders. A URL is tried in these folders
 * first, then in the projects, and there at last by its file name alone. The searches share the
 * list of projects, whose order decides which of several matches wins.
 */
#include "nyxfilesdk/documents/xref_manager.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/file_system.h"

namespace nyxsdk_cm_infra
{
namespace
{

KString CleanUrl(const KString& url) { return url.Find("://") < 0 ? KCleanPath(url) : url; }

/// URLs come from files and may name a device or a pipe, and a program that opens one may wait for ever.
bool UrlExist(const char* url)
{
    platform::KFileStatus status;
    // The status comes first because FileExist opens the file, so only a regular file gets that
    // far. A file that can't be opened for reading counts as missing.
    return platform::GetStatus(url, status) && (status.mIsFolder || (status.mIsFile && FileExist(url)));
}

/// Ends in "/"; the current folder stays empty.
KString GetCleanFolder(const KString& path) { return MakeFullPathNoClean(KCleanPath(path), ""); }

KString GetMediaFolder(const KString& document)
{
    // For "/work/car.nyx" this is "/work/car.qmd/". An empty name stays empty, which
    // AddXRefProject takes to mean that there is no folder.
    return document.IsEmpty() ? document : GetCleanFolder(ChangeFileExtension(document, ".qmd"));
}

/// The file of a folder whose name begins like the path's; empty when there is none.
KString FindMatch(const KString& folder, const char* prefix, const char* extension)
{
    // Joining comes first, since the prefix may begin with a folder: "/work/" and "maps/bri" make
    // "/work/maps/bri", so "/work/maps/" is listed and its names are compared with "bri".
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
    // For an unknown name this is the size of the list, the index that push_back then fills. A
    // known name keeps its place in the search order and only changes its folder.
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
    // A negative index turns into a huge number by the cast and fails the same test as one past
    // the end. The text belongs to the project, so don't keep the pointer across a change of the
    // projects.
    return size_t(index) < mProjects.size() ? mProjects[size_t(index)].mName.Buffer() : nullptr;
}

const char* KNyxXRefManager::GetXRefProjectUrl(int index) const
{
    return size_t(index) < mProjects.size() ? mProjects[size_t(index)].mUrl.Buffer() : nullptr;
}

// The URLs of properties

std::vector<KString> KNyxXRefManager::SplitUrls(const KString& urls)
{
    // The disk decides here: "a|b.png" stays one URL if such a file is there, and becomes "a" and
    // "b.png" if not. Looking for the bar first spares other URLs the disk access.
    if (urls.Find('|') >= 0 && UrlExist(urls))
        return {urls};
    std::vector<KString> result;
    KTokenWalker tokens(urls, "|");
    for (std::string_view token; tokens.Next(token);)
        result.emplace_back(token);
    return result;
}

KString KNyxXRefManager::JoinUrls(const std::vector<KString>& urls)
{
    KString result;
    for (const KString& url : urls)
        result += (result.IsEmpty() ? "" : "|") + url;
    return result;
}

int KNyxXRefManager::GetUrlCount(const KNyxProperty& property)
{
    return GetUrlCount(property.Get<KString>());
}

KString KNyxXRefManager::GetUrl(const KNyxProperty& property, int index)
{
    const std::vector<KString> urls = SplitUrls(property.Get<KString>());
    return size_t(index) < urls.size() ? CleanUrl(urls[size_t(index)]) : KString();
}

std::vector<KString> KNyxXRefManager::GetUrls(const KNyxProperty& property)
{
    std::vector<KString> urls = SplitUrls(property.Get<KString>());
    for (KString& url : urls)
        url = CleanUrl(url);
    return urls;
}

bool KNyxXRefManager::IsRelativeUrl(const KNyxProperty& property, int index)
{
    return GetIsRelativePath(GetUrl(property, index));
}

KNyxObject* KNyxXRefManager::GetHolder(const KNyxProperty& property)
{
    const int id = property.GetPropertyHandle().GetId();
    auto inherits = [&](const KNyxObject& object) {
        const KNyxPropertyHandle own(object.GetPropertyHandle().GetPage(), id);
        return KNyxProperty(own).GetValueInheritType() == eInherit;
    };
    KNyxObject* holder = property.GetNyxObject();
    // If an instance refers to a second one and that to an original, and only the first inherits
    // the value, the walk stops at the second. It also ends at an object that refers to no other,
    // and gives null when the property has no object.
    while (holder && holder->GetReferenceTo() && inherits(*holder))
        holder = holder->GetReferenceTo();
    return holder;
}

KNyxDocument* KNyxXRefManager::GetHome(const KNyxProperty& property)
{
    const KNyxObject* holder = GetHolder(property);
    return holder ? holder->GetDocument() : nullptr;
}

std::vector<KNyxProperty> KNyxXRefManager::GetUrlProperties(const KNyxObject& object)
{
    std::vector<KNyxProperty> properties;
    KNyxPropertyPage* page = object.GetPropertyHandle().GetPage();
    // Visits only the ids with a value of their own, up to the end mark -1, so an inherited URL is
    // left to the object that it comes from.
    for (int id = page->GetNextWithOwnValue(0); id != -1; id = page->GetNextWithOwnValue(id)) {
        if (const KNyxProperty property(KNyxPropertyHandle(page, id));
            property.GetPropertyDataType() == DTXRefUri)
            properties.push_back(property);
    }
    return properties;
}

// Resolution

std::vector<KString> KNyxXRefManager::GetFolders(const KNyxDocument* document)
{
    std::vector<KString> folders;
    // A folder that turns up twice keeps its first place, because this order is the order of the
    // search.
    auto add = [&](const KString& folder) {
        if (std::ranges::find(folders, folder) == folders.end())
            folders.push_back(folder);
    };
    for (const KNyxDocument* next = document; next; next = next->GetDocument()) {
        const KNyxDocumentInfo* info = next->GetDocumentInfo();
        if (!info)
            continue;
        if (const KString embedded = info->DocumentEmbeddedUrl.Get().ConvertToFileName(); !embedded.IsEmpty())
            add(GetCleanFolder(embedded));
        for (const KString& name : info->GetFileNames()) {
            const KString file = KCleanPath(name);
            // A file "/work/car.nyx" adds "/work/" and then "/work/car.qmd/".
            add(MakeFullPathNoClean(ExtractDirectoryFromFilePath(file), ""));
            add(ChangeFileExtension(file, ".qmd") + "/");
        }
    }
    if (document && folders.empty())
        folders.emplace_back(); // paths in a new document count from the working folder
    return folders;
}

KString KNyxXRefManager::GetFullUrl(const KString& url, const KNyxDocument* document) const
{
    // Most names need no folders.
    return url.IsEmpty() || !GetIsRelativePath(url) ? url : GetFullUrl(url, GetFolders(document));
}

KString KNyxXRefManager::GetFullUrl(const KString& url, const std::vector<KString>& folders) const
{
    if (url.IsEmpty() || !GetIsRelativePath(url) || url.Find("://") >= 0)
        return url;
    KString path;
    if (GetResolvedUrl(url, folders, path))
        return path;
    // A missing file belongs beside that of the document, and not among the media from inside it.
    const KString folder = GetFileFolder(folders);
    return folder.IsEmpty() ? url : KFullPath(MakeFullPathNoClean(folder, url));
}

/// Empty when the URL leads nowhere.
KString KNyxXRefManager::FindInProjects(const KString& url, EUser user) const
{
    if (url.IsEmpty())
        return url;
    if (!GetIsRelativePath(url)) {
        if (UrlExist(url))
            return KFullPath(url);
    } else {
        // The whole URL is tried in the projects before its bare name, so a full match in the last
        // project beats a match by name in the first.
        for (const KProject& project : mProjects) {
            if (user == eDocument && project.mName == sLastMediaProject)
                continue;
            if (const KString path = MakeFullPathNoClean(project.mUrl, url); UrlExist(path))
                return KFullPath(path);
        }
    }
    // After "/old/maps/brick.png" the next pass looks for "brick.png" in the projects. There the
    // name equals the URL, and the recursion ends.
    const KString name = ExtractFileName(url, true);
    return name == url ? KString() : FindInProjects(name, user);
}

bool KNyxXRefManager::GetResolvedUrl(const char* url, KString& resolved) const
{
    if (!url)
        return false;
    const KString found = FindInProjects(url, eHost);
    // The result is written on failure too, so a caller must go by the returned value and not by
    // the text.
    resolved = found.IsEmpty() ? CleanUrl(url) : found;
    return !found.IsEmpty();
}

bool KNyxXRefManager::GetResolvedUrl(const char* url, const KNyxDocument* document, KString& resolved) const
{
    const bool isThere = url && !GetIsRelativePath(url) && UrlExist(url);
    if (isThere)
        resolved = KFullPath(url);
    return isThere || GetResolvedUrl(url, GetFolders(document), resolved);
}

bool KNyxXRefManager::GetResolvedUrl(const char* url, const std::vector<KString>& folders,
                                     KString& resolved) const
{
    const KString given = url; // which may be the text of the result
    resolved = given;
    if (given.IsEmpty())
        return false;
    KString found;
    if (GetIsRelativePath(given)) {
        for (const KString& folder : folders) {
            if (const KString path = MakeFullPathNoClean(folder, given); UrlExist(path)) {
                found = KFullPath(path);
                break;
            }
        }
    } else if (UrlExist(given)) {
        found = KFullPath(given);
    } else {
        // A full path that leads nowhere may come from another machine, so the part relative to a
        // document's folder is tried. With "/work/" the missing "/work/maps/brick.png" is looked
        // for as "maps/brick.png" in the projects. An empty folder gives no base to count from.
        for (const KString& folder : folders) {
            if (!folder.IsEmpty())
                found = FindInProjects(GetRelativePath(folder, KCleanPath(given)), eDocument);
            if (!found.IsEmpty())
                break;
        }
    }
    if (found.IsEmpty())
        found = FindInProjects(given, eDocument);
    resolved = found.IsEmpty() ? CleanUrl(given) : found;
    return !found.IsEmpty();
}

bool KNyxXRefManager::GetResolvedUrl(const KNyxProperty& property, int index, KString& resolved) const
{
    const KNyxObject* holder = GetHolder(property);
    const KString url = GetUrl(property, index);
    const KNyxDocument* home = holder ? holder->GetDocument() : nullptr;
    // Without a holder, home is null too and the search has no folders of a document. A holder
    // outside any document gets its folders from the namespace's function, which needs its
    // qualified name because the member GetFolders hides it.
    return !holder || home ? GetResolvedUrl(url, home, resolved)
                           : GetResolvedUrl(url, nyxsdk_cm_infra::GetFolders(*holder), resolved);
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
        folders = GetFolders(document);
        for (const KProject& project : mProjects) {
            // Without a document the search is for a host, which may use the media folder of the
            // last import too.
            if (!document || project.mName != sLastMediaProject)
                folders.push_back(project.mUrl);
        }
    }
    // GetExt gives an extension without its dot, so ".png" and "png" must mean the same here.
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

#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <algorithm>
#include <cstdint>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;
class KNyxProperty;

/// Finds the files that scenes refer to. Their URLs are often relative, or name a place on another machine:
/// then the file may still lie near the document, or in one of the folders listed here as projects.
class NYXSDK_API KNyxXRefManager
{
public:
    // The projects of the folders that hold the files embedded in documents, and of temporary ones.
    static constexpr const char* sEmbeddedFileProject = "EmbeddedFileProject";
    static constexpr const char* sTemporaryFileProject = "TemporaryFileProject";
    // That of the media folder of the last import. It tells hosts, and no document finds its files there.
    static constexpr const char* sLastMediaProject = "QMDPath";

    KNyxXRefManager() = default;
    virtual ~KNyxXRefManager() = default;

    // Projects have a name and the path of a folder. They are searched in the order of their adding.

    /// Gives a project of that name its new folder. The extension changes nothing.
    bool AddXRefProject(const char* name, const char* extension, const char* url);
    bool AddXRefProject(const char* name, const char* url) { return AddXRefProject(name, "", url); }
    /// Adds, by the document's name, the folder of the files that were embedded in it or, when there is none,
    /// the media folder of the file that it was read from. False without either.
    bool AddXRefProject(KNyxDocument* document);
    bool RemoveXRefProject(const char* name);
    bool RemoveAllXRefProjects();

    int GetXRefProjectCount() const { return int(mProjects.size()); }
    // Null when there is no such project.
    const char* GetXRefProjectName(int index) const;
    const char* GetXRefProjectUrl(int index) const;
    const char* GetXRefProjectUrl(const char* name) const
    {
        const auto project = FindProject(name);
        return project != mProjects.end() ? project->mUrl.Buffer() : nullptr;
    }
    bool HasXRefProject(const char* name) const { return GetXRefProjectUrl(name); }

    // A property may hold several URLs, separated by "|". A file that is there may have one in its name.

    static std::vector<KString> SplitUrls(const KString& urls);
    static KString JoinUrls(const std::vector<KString>& urls);
    static int GetUrlCount(const KString& urls) { return int(SplitUrls(urls).size()); }
    static int GetUrlCount(const KNyxProperty& property);
    /// As a cleaned path, unless it has a scheme such as "http://".
    static KString GetUrl(const KNyxProperty& property, int index);
    /// All of them in that form.
    static std::vector<KString> GetUrls(const KNyxProperty& property);
    static bool IsRelativeUrl(const KNyxProperty& property, int index);
    /// The object that holds the property's value: for a value that an instance inherits, its original.
    static KNyxObject* GetHolder(const KNyxProperty& property);
    /// The document of that object, from which relative URLs count.
    static KNyxDocument* GetHome(const KNyxProperty& property);
    /// The object's properties with URLs that it doesn't inherit.
    static std::vector<KNyxProperty> GetUrlProperties(const KNyxObject& object);

    /// The folders that relative URLs of a document may lead into, the likeliest first: that of its embedded
    /// media, that of the file that it was read from and the media folder there, the same two for the path
    /// that the document itself names, and then those of the documents around it. None without a document.
    static std::vector<KString> GetFolders(const KNyxDocument* document);
    /// The full path for a relative URL of the document. A missing file counts as one beside the document's
    /// file. The URL stays as it is if the document has no file, or if it is not relative.
    KString GetFullUrl(const KString& url, const KNyxDocument* document) const;
    KString GetFullUrl(const KString& url, const std::vector<KString>& folders) const;

    // Each of these functions looks for a file or folder, and returns whether it has found its full path.

    /// Looks in the projects for the URL, then for its file name alone. If that fails, gives the cleaned URL.
    bool GetResolvedUrl(const char* url, KString& resolved) const;
    /// Looks in the folders of the document first, which may be null.
    bool GetResolvedUrl(const char* url, const KNyxDocument* document, KString& resolved) const;
    /// The same with the result of GetFolders, for callers that look for many files of a document.
    bool GetResolvedUrl(const char* url, const std::vector<KString>& folders, KString& resolved) const;
    /// The same with the document that GetHome gives for the property.
    bool GetResolvedUrl(const KNyxProperty& property, int index, KString& resolved) const;
    /// Looks in the same folders for the first file whose name begins with the prefix. The prefix may begin
    /// with a folder; a null extension admits all. Case makes no difference. Nothing found changes nothing.
    bool GetFirstMatchingUrl(const char* prefix, const char* extension, const KNyxDocument* document,
                             KString& resolved) const;

private:
    friend void NoteForeignFiles(const KNyxDocument& document, uint64_t firstNewId,
                                 const std::vector<KString>& folders);
    friend bool MayGoAlong(const KNyxObject& user, const KString& path);

    struct KProject
    {
        KString mName;
        KString mUrl;
    };

    std::vector<KProject>::const_iterator FindProject(const char* name) const
    {
        return std::find_if(mProjects.begin(), mProjects.end(),
                            [&](const KProject& project) { return project.mName == name; });
    }
    enum EUser { eHost, eDocument };
    KString FindInProjects(const KString& url, EUser user) const;

    std::vector<KProject> mProjects;
    std::unordered_set<KString> mForeignFiles; // see NoteForeignFiles
};

} // namespace nyxsdk_cm_infra

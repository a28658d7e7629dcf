/*
 * Copies the shaders that a binding table names, and the files they include, into one folder and
 * points the table at the copies. The folder is made when first needed. Each file gets a free name
 * there, its includes are followed in turn, and then the directives in its copy are rewritten to
 * the new names. mFileMap leads from source to copy for the table in hand, while mOwnFiles and
 * mOwnFolders gather over several tables what Destruct may remove.
 */
#include "nyxfilesdk/utilities/shader_dependency.h"

#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/platform/process.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxProcessorShaderDependency)

namespace
{

using Processor = KNyxProcessorShaderDependency;

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&Processor::RootProcessPath>,        "RootProcessPath",        &DTString, ""},
    {PropertyMember<&Processor::CleanupOnDestroy>,       "CleanupOnDestroy",       &DTBool,   true},
    {PropertyMember<&Processor::AdditionalIncludePaths>, "AdditionalIncludePaths", &DTString, ""},
};
// clang-format on

constexpr int64_t kLargestShader = 5 << 20;
constexpr int kLastNumber = 9997;

bool ReadShader(const char* path, std::string& text)
{
    // A file larger than 5 << 20, that is 5,242,880, isn't read. It is still copied, but its
    // includes are neither followed nor rewritten.
    platform::KFileStatus status;
    return platform::GetStatus(path, status) && status.mIsFile && status.mSize <= kLargestShader &&
           platform::ReadFile(path, text);
}

/// Calls the function with each directive and the name in it.
template <class Function>
void ForEachDirective(std::string_view text, Function function)
{
    for (size_t start = 0; (start = text.find("#include", start)) != text.npos;) {
        // The search starts behind the "#" of the directive itself. Another "#" or the end of the
        // line before a name means that there is none, as in "#include MACRO", and the scan goes
        // on from there.
        const size_t open = text.find_first_of("<\"#\r\n", start + 1);
        if (open == text.npos || (text[open] != '<' && text[open] != '"')) {
            start = open;
            continue;
        }
        // A name has to close on its own line with the sign that fits its opening; otherwise it is
        // passed over.
        const size_t close = text.find_first_of(text[open] == '<' ? ">\r\n" : "\"\r\n", open + 1);
        if (close != text.npos && (text[close] == '>' || text[close] == '"'))
            function(text.substr(start, close + 1 - start), text.substr(open + 1, close - open - 1));
        start = close;
    }
}

/// Included files are listed in the order of this number.
uint32_t GetBucket(const KString& path)
{
    uint32_t hash = 0;
    for (const char byte : path.View()) {
        // The byte counts as signed whatever char is on the platform: 0xC3 adds -61. Otherwise the
        // order of the list would differ between platforms.
        hash = (hash + uint32_t(static_cast<signed char>(byte))) * 1025;
        hash ^= hash >> 16;
    }
    hash *= 9;
    hash ^= hash >> 11;
    return hash * 32769 % 30;
}

/// For this user alone. Where the name is taken, a number is added.
KString MakeDefaultFolder(const KString& name)
{
    const KString parent = platform::GetTemporaryFolder();
    const KString made = platform::MakePrivateFolder(parent, name + ".");
    // A failed renaming moves on to the next number: "name", "name.1", "name.2".
    for (int number = 0; !made.IsEmpty() && number <= kLastNumber; ++number) {
        const KString path = number ? parent + name + "." + number : parent + name;
        if (platform::Rename(made, path, false))
            return path + "/";
    }
    return made;
}

} // namespace

Processor& KNyxProcessorShaderDependency::operator=(const KNyxProcessorShaderDependency& other)
{
    if (this != &other) {
        KNyxObject::operator=(other);
        // The lists of files and folders made aren't assigned here, so cleaning up stays with the
        // object that made them.
        CopyPropertiesFrom(other);
    }
    return *this;
}

bool KNyxProcessorShaderDependency::ConstructProperties(bool forceSet)
{
    KNyxProcessor::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxObject* KNyxProcessorShaderDependency::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

void KNyxProcessorShaderDependency::Destruct(bool recursive, bool dependents)
{
    // The property may name any folder at all, so only what was made here goes.
    if (CleanupOnDestroy.Get()) {
        for (const KString& file : mOwnFiles) {
            if (platform::RemoveFile(file))
                platform::RemoveFolder(ExtractDirectory(file));
        }
        for (const KString& folder : mOwnFolders)
            KDirectoryRemove(folder, true);
        // With an empty path, MakeFolder would make a new folder instead of relying on the removed
        // one.
        RootProcessPath.Set(KString());
    }
    KNyxProcessor::Destruct(recursive, dependents);
}

bool KNyxProcessorShaderDependency::MakeFolder()
{
    if (RootProcessPath.Get().IsEmpty()) {
        // The numbers of the object and the process keep processors apart, as in
        // "nyx.shader.temp.12.3456".
        const KString made = MakeDefaultFolder(KString("nyx.shader.temp.") + int(GetUniqueID()) + "." +
                                               platform::GetProcessId());
        if (made.IsEmpty())
            return false;
        mOwnFolders.push_back(made);
        RootProcessPath.Set(made);
    }
    // The "x" takes the place of a file name, because copies get their path by plain joining.
    // "out/" thus means the folder "out", whereas "out" is a mere prefix for files in the folder
    // above.
    const KString folder = ExtractDirectory(KFullPath(RootProcessPath.Get() + "x")) + "/";
    if (KDirectoryExist(folder))
        return true;
    if (!KEnsureDirectoryExistance(folder))
        return false;
    // Only a folder that wasn't there before is noted for removal.
    mOwnFolders.push_back(folder);
    return true;
}

bool KNyxProcessorShaderDependency::internal_ProcessObject(KNyxObject* object)
{
    // Objects of other kinds need nothing and count as done.
    if (!KNyxCast<KNyxBindingTable>(object))
        return true;
    if (!MakeFolder())
        return false;
    // Each table starts with an empty map. A shader that two tables share is therefore copied
    // twice, the second time under another name.
    mFileMap.clear();
    mXRefManager.RemoveAllXRefProjects();

    KNyxProperty property = object->FindProperty("DescAbsoluteURL");
    const std::vector<KString> urls = KNyxXRefManager::GetUrls(property);
    bool isDone = !urls.empty();
    // The remaining files are processed even after a failure. The table then keeps its old URLs,
    // and the copies made so far stay listed for Destruct.
    for (const KString& url : urls)
        isDone &= ProcessShaderFile(url);
    if (!isDone)
        return false;

    std::vector<KString> copies;
    // Each URL is in the map by now, since ProcessShaderFile succeeds only for files that have an
    // entry. Their copies come first, in the order of the URLs.
    for (const KString& url : urls)
        copies.push_back(mFileMap.at(url).mPath);
    std::map<std::pair<uint32_t, int>, KString> included; // within a bucket the later one first
    for (const auto& [source, copy] : mFileMap) {
        // In bucket 7, the copies number 2 and 5 get the keys {7, -5} and {7, -2}, so 5 comes
        // first. The numbers are unique within the map, so no key replaces another.
        if (std::ranges::find(urls, source) == urls.end())
            included[{GetBucket(source), -copy.mNumber}] = copy.mPath;
    }
    for (const auto& [order, copy] : included)
        copies.push_back(copy);
    property.Set(nyxURI(KNyxXRefManager::JoinUrls(copies)));
    return true;
}

bool KNyxProcessorShaderDependency::ProcessShaderFile(const KString& path)
{
    if (mFileMap.contains(path))
        return true;
    const KString copy = CopyToFreeName(path);
    if (copy.IsEmpty())
        return false;
    // The entry has to exist before the includes are followed: two files that include each other
    // would otherwise call this without end. The number is the count of entries before this one, 0
    // for the first.
    mFileMap.emplace(path, KCopy{copy, int(mFileMap.size())});

    // The folder of this file has to be known to the manager before CollectIncludes resolves
    // names, and it stays so until the included files are done.
    mXRefManager.AddXRefProject(path, "", ExtractDirectoryFromFilePath(path));
    std::vector<KNyxIncludeRecord> records;
    bool isDone = true;
    // A file that can't be read as a shader isn't a failure here; it just has no includes to
    // follow.
    if (CollectIncludes(path, records, mXRefManager)) {
        for (const KNyxIncludeRecord& record : records)
            isDone &= ProcessShaderFile(record.mPath);
    }
    // Only after the loop do the included files have the copies whose names go into the
    // directives.
    if (isDone)
        RewriteIncludes(path, copy, records);
    mXRefManager.RemoveXRefProject(path);
    return isDone;
}

/// "a.fx", then "a1.fx" and so on. Empty after a failure.
KString KNyxProcessorShaderDependency::CopyToFreeName(const KString& path)
{
    const KString name = ExtractFileName(path, true);
    for (int number = 0; number <= kLastNumber; ++number) {
        const KString copy =
            RootProcessPath.Get() +
            (number ? ExtractFileName(name, false) + number + "." + ExtractFileExtension(name) : name);
        // A link counts as taken even if GetStatus finds nothing behind it.
        if (platform::KFileStatus status; platform::GetStatus(copy, status) || platform::IsLink(copy))
            continue;
        const KString full = KFullPath(copy);
        KMediaFile file(ExtractDirectory(full) + "/", ExtractFileName(full, true), KMediaFile::eReplace);
        // A failed copy ends the search, as only a taken name is a reason to try the next number.
        if (!file.CopyFrom(path))
            break;
        // The full path is kept for removal, so it holds even if the current folder changes. The
        // caller gets the path in the form of RootProcessPath.
        mOwnFiles.push_back(full);
        return copy;
    }
    return KString();
}

bool KNyxProcessorShaderDependency::CollectIncludes(const KString& path,
                                                    std::vector<KNyxIncludeRecord>& records,
                                                    KNyxXRefManager& manager)
{
    std::string text;
    if (!ReadShader(path, text))
        return false;
    ForEachDirective(text, [&](std::string_view directive, std::string_view name) {
        // A name that can't be resolved, leads to a folder or may not go along is left out without
        // a failure, and its directive stays in the copy as it was.
        if (KString resolved; manager.GetResolvedUrl(KString(name), resolved) && !KDirectoryExist(resolved) &&
                              MayGoAlongWithShader(path, resolved))
            records.push_back({KString(directive), resolved});
    });
    return true;
}

bool KNyxProcessorShaderDependency::RewriteIncludes(const KString& source, const KString& copy,
                                                    const std::vector<KNyxIncludeRecord>& records)
{
    // The keys are views into the records, which outlive the map. They hold whole directives, so
    // the same name in <> and in quotes has two entries.
    std::map<std::string_view, KString> replacements;
    for (const KNyxIncludeRecord& record : records) {
        const auto included = mFileMap.find(record.mPath);
        if (included == mFileMap.end())
            return false;
        // The bare file name is enough because the copies lie in one folder: #include "lib/b.fx"
        // becomes #include "b.fx", or "b1.fx" where the name was taken.
        const KString replacement = "#include \"" + ExtractFileName(included->second.mPath, true) + "\"";
        if (replacement != record.mDirective)
            replacements[record.mDirective.View()] = replacement;
    }
    // If each directive already fits, the plain copy stays as it is.
    if (replacements.empty())
        return true;
    std::string text, result;
    if (!ReadShader(source, text))
        return false;
    // Points to the first byte not yet taken over. Each replacement first appends what lies
    // between there and its directive, then moves the pointer behind it; the text after the last
    // one follows below.
    const char* rest = text.data();
    ForEachDirective(text, [&](std::string_view directive, std::string_view) {
        if (const auto replacement = replacements.find(directive); replacement != replacements.end()) {
            result.append(rest, directive.data()).append(replacement->second.View());
            rest = directive.data() + directive.size();
        }
    });
    result.append(text, size_t(rest - text.data()));
    platform::KReplacementFile file(copy, platform::KReplacementFile::eName);
    return file.Write(result) && file.Finish();
}

} // namespace nyxsdk_cm_infra

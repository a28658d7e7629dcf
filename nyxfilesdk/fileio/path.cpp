#include "nyxfilesdk/fileio/path.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>
#include <string>
#include <vector>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kSeparators = "/\\";
constexpr size_t kNone = std::string_view::npos;

bool IsSeparator(char c) { return c == '/' || c == '\\'; }

/// "//server" or "\\server".
bool IsNetworkPath(std::string_view path)
{
    return path.size() > 1 && IsSeparator(path[0]) && path[0] == path[1];
}

/// The first name when it ends in ":", such as "C:"; else empty.
std::string_view GetDriveName(std::string_view path)
{
    std::string_view name = path.substr(0, path.find_first_of(kSeparators));
    return name.ends_with(':') ? name : std::string_view();
}

/// Behind a link ".." leads to the folder above its target, which only the system knows. Such a beginning of
/// an absolute path is replaced by where it leads.
KString FollowLinks(KString path)
{
    KString folder; // clean
    for (size_t end = 0; end < path.GetLen();) {
        const size_t begin = end + 1;
        end = std::min(path.View().find_first_of(kSeparators, begin), path.GetLen());
        const std::string_view name = path.View().substr(begin, end - begin);
        if (name != "..") {
            if (!name.empty() && name != ".")
                folder = folder + '/' + KString(name);
            continue;
        }
        const KString above = platform::IsLink(folder) ? platform::GetRealFolder(folder + "/..") : KString();
        if (above.IsEmpty()) {
            folder = folder.Left(std::min(folder.View().rfind('/'), folder.GetLen()));
        } else {
            const KString rest = path.Mid(end);
            folder = above == "/" ? KString() : above;
            path = folder.IsEmpty() && rest.IsEmpty() ? above : folder + rest;
            end = folder.GetLen();
        }
    }
    return path;
}

struct ParsedPath
{
    explicit ParsedPath(std::string_view path)
    {
        std::string_view drive = GetDriveName(path);
        if (!drive.empty())
            root = KString(drive) + '\\';
        else if (IsNetworkPath(path))
            root = "\\\\";
        else if (path.starts_with('/'))
            root = "/";

        names.reserve(16);
        KTokenWalker tokens(path.substr(drive.size()), kSeparators);
        for (std::string_view name; tokens.Next(name);) {
            if (name == ".." && names.size() > stepsUp) {
                names.pop_back();
            } else if (name != ".") {
                names.push_back(name);
                stepsUp += name == "..";
            }
        }
    }

    KString root; // empty for a relative path
    std::vector<std::string_view> names;
    size_t stepsUp = 0; // the first names, which are ".."
};

/// The last "/" or, when there is none, the last "\".
size_t FindLastSeparator(std::string_view path)
{
    size_t slash = path.rfind('/');
    return slash != kNone ? slash : path.rfind('\\');
}

size_t FindNextSeparator(std::string_view path)
{
    size_t slash = path.find('/');
    return slash != kNone ? slash : path.find('\\');
}

/// The place of the extension's dot; the length of a path without one.
size_t FindExtension(std::string_view path)
{
    size_t dot = path.rfind('.');
    size_t separator = path.find_last_of(kSeparators);
    return dot == kNone || (separator != kNone && separator > dot) ? path.size() : dot;
}

} // namespace

KString KCleanPath(const char* path)
{
    ParsedPath parsed(KString::ViewOf(path));
    if (!parsed.root.IsEmpty() && parsed.stepsUp > 0)
        return KString();

    KString result = parsed.root;
    const char separator = parsed.root == "/" ? '/' : '\\';
    for (size_t i = 0; i < parsed.names.size(); ++i) {
        if (i > 0)
            result += separator;
        result += parsed.names[i];
    }
    return result;
}

void KCleanPathW(char16_t* destination, const char16_t* path)
{
    // A unit beyond ASCII goes through as three bytes, half of a pair as well.
    constexpr int kShifts[] = {12, 6, 0};
    std::string bytes;
    for (; path && *path; ++path) {
        if (*path < 0x80) {
            bytes += char(*path);
        } else {
            for (int shift : kShifts)
                bytes += char(0x80 | (*path >> shift & 0x3F));
        }
    }
    if (bytes.starts_with("//"))
        bytes.erase(0, bytes.find_first_not_of('/'));

    const KString cleaned = KCleanPath(bytes.c_str());
    std::u16string units;
    for (const char* byte = cleaned.Buffer(); *byte; ++byte) {
        if ((*byte & 0x80) == 0) {
            units += char16_t(*byte);
        } else {
            units += char16_t((byte[0] & 0x3F) << 12 | (byte[1] & 0x3F) << 6 | (byte[2] & 0x3F));
            byte += 2;
        }
    }
    constexpr size_t kMaximumUnits = 259;
    if (units.size() > kMaximumUnits)
        units.clear();
    std::ranges::copy(units, destination);
    destination[units.size()] = 0;
}

KString MakeFullPathNoClean(const char* base, const char* path)
{
    std::string_view name = KString::ViewOf(path);
    if (!GetIsRelativePath(path))
        return KString(name);
    if (name.starts_with('\\')) // from the root of the current directory
        return KString("/") + name.substr(1);
    KString result = base;
    if (!result.IsEmpty() && !IsSeparator(result.View().back()))
        result += '/';
    return result + name;
}

KString MakeFullPath(const char* base, const char* path)
{
    return KCleanPath(MakeFullPathNoClean(base, path));
}

KString KFullPath(const char* path)
{
    if (!path)
        return KString();
    KString full = path;
    if (GetIsRelativePath(path)) {
        const KString folder = platform::GetCurrentFolder();
        full = folder + (folder == "/" ? "" : "/") + path; // two of them would begin a network path
    }
    const bool mayLeadElsewhere =
        full.View().starts_with('/') && !IsNetworkPath(full) && full.View().find("..") != kNone;
    return KCleanPath(mayLeadElsewhere ? FollowLinks(full) : full);
}

bool GetIsRelativePath(const char* path)
{
    std::string_view text = KString::ViewOf(path);
    return path && !text.starts_with('/') && !IsNetworkPath(text) && GetDriveName(text).empty();
}

KString GetRelativePath(const char* reference, const char* target)
{
    const KString currentFolder = platform::GetCurrentFolder();
    const KString fromPath = MakeFullPathNoClean(currentFolder, reference);
    const KString toPath = MakeFullPathNoClean(currentFolder, target);
    const KString drive = ExtractDrive(KCleanPath(fromPath));
    if (drive != ExtractDrive(KCleanPath(toPath)))
        return KFullPath(toPath);

    auto getFolders = [](const KString& path) {
        size_t nameStart = path.View().find_last_of(kSeparators) + 1;
        return ParsedPath(path.View().substr(0, nameStart)).names;
    };
    std::vector<std::string_view> from = getFolders(fromPath);
    std::vector<std::string_view> to = getFolders(toPath);
    size_t common = 0;
    while (common < from.size() && common < to.size() &&
           (drive.IsEmpty() ? from[common] == to[common] : EqualNoCase(from[common], to[common])))
        ++common;

    KString result;
    for (size_t i = common; i < from.size(); ++i)
        result += "../";
    for (size_t i = common; i < to.size(); ++i)
        (result += to[i]) += '/';
    return result + ExtractFileName(toPath, true);
}

KString GetRelativeFilePath(const char* reference, const char* path)
{
    KString folder = ExtractDirectoryFromFilePath(path);
    if (folder.IsEmpty())
        folder = platform::GetCurrentFolder();
    return MakeFullPath(GetRelativePath(reference, MakeFullPathNoClean(folder, "")),
                        ExtractFileName(path, true));
}

KString ChangeFileExtension(const char* path, const char* extension)
{
    std::string_view text = KString::ViewOf(path);
    return KString(text.substr(0, FindExtension(text))) + extension;
}

KString ExtractFileName(const char* path, bool withExtension)
{
    std::string_view name = KString::ViewOf(path);
    name = name.substr(name.find_last_of(kSeparators) + 1);
    return KString(withExtension ? name : name.substr(0, FindExtension(name)));
}

KString ExtractFileExtension(const char* path)
{
    std::string_view text = KString::ViewOf(path);
    text = text.substr(FindExtension(text));
    return KString(text.empty() ? text : text.substr(1));
}

KString ExtractDirectory(const char* path)
{
    return FindLastSeparator(KString::ViewOf(path)) == kNone ? KString(path)
                                                             : ExtractDirectoryFromFilePath(path);
}

KString ExtractDirectoryFromFilePath(const char* path)
{
    std::string_view text = KString::ViewOf(path);
    size_t separator = FindLastSeparator(text);
    if (separator == kNone)
        return KString();
    bool isRoot = separator == 0 && text[0] == '/';
    return KString(text.substr(0, isRoot ? 1 : separator));
}

KString ExtractParentDirectory(const char* path, int level)
{
    if (level == -1)
        return ExtractDirectory(path);
    std::string_view text = KString::ViewOf(path);
    for (int step = 0; step <= level; ++step) {
        size_t separator = FindNextSeparator(text);
        if (step == 0 && text.starts_with("\\\\")) { // the server and the share are one step
            size_t serverEnd = text.find('\\', 2);
            separator = serverEnd == kNone ? kNone : text.find('\\', serverEnd + 1);
        }
        if (separator == kNone)
            return KString();
        text.remove_prefix(separator + 1);
    }
    return KString(text.substr(0, FindNextSeparator(text)));
}

KString ExtractDrive(const char* path)
{
    std::string_view text = KString::ViewOf(path);
    std::string_view drive = GetDriveName(text);
    if (drive.empty() && IsNetworkPath(text)) {
        size_t share = text.find_first_of(kSeparators, 2);
        if (share != kNone)
            drive = text.substr(0, text.find_first_of(kSeparators, share + 1));
    }
    return KString(drive).Upper();
}

bool TestFileExtension(const char* path, const char* extension)
{
    return EqualNoCase(ExtractFileExtension(path), KString::ViewOf(extension));
}

bool TestQZFileExtension(const char* path) { return TestFileExtension(path, "nyx"); }

bool KTranslateSubPath(KString& destination, const char* path, const char* reference, const char* newBase)
{
    std::string_view from = KString::ViewOf(path);
    std::string_view other = KString::ViewOf(reference);
    std::string_view base = KString::ViewOf(newBase);
    if (from.empty() || other.empty() || base.empty())
        return false;

    size_t baseEnd = base.rfind('/');
    if (baseEnd == kNone || baseEnd + 1 == base.size()) {
        destination = from;
        return false;
    }
    size_t common = 0;
    while (common < from.size() && common < other.size() && from[common] == other[common])
        ++common;
    size_t subPath = from.substr(0, common).rfind('/') + 1;
    destination = KString(base.substr(0, baseEnd + 1)) + from.substr(subPath);
    return true;
}

void GetNameAndIndex(const char* text, KString& name, int& index)
{
    std::string_view whole = KString::ViewOf(text);
    size_t open = whole.ends_with(')') ? whole.rfind('(') : kNone;
    index = 0;
    if (open != kNone)
        ParseNumber(whole.substr(open + 1), index);
    name = KString(whole.substr(0, open));
}

} // namespace nyxsdk_cm_infra

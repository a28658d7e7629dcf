/*
 * Reads and changes a settings file as a list of parsed lines, each of which keeps its text, so
 * that a change to one entry leaves the text of the others alone. Without memory mode, Get loads
 * the file anew at each call, and Set loads it, changes one entry and replaces the whole file. In
 * memory mode the constructor loads it once, all calls work on that content, and the destructor
 * writes it if a Set has marked it as changed.
 */
#include "nyxfilesdk/fileio/config_file.h"

#include "nyxfilesdk/base/system_info.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

namespace nyxsdk_cm_infra
{
namespace
{

KString GetFileName(const KString& directory, std::string_view name)
{
    // Without a directory the file is in the current one.
    KString fileName = directory.IsEmpty() ? directory : directory + "/";
    // On a computer called "node7", "@view.cfg" becomes "node7.view.cfg".
    if (name.starts_with('@')) {
        char computer[256];
        KLib_GetComputerName(computer, sizeof(computer));
        fileName += KString(computer) + ".";
        name.remove_prefix(1);
    }
    return fileName + name;
}

} // namespace

/// The lines of a file. Those that are neither headers nor entries have no name and stay as they are.
struct KConfigFile::KContent
{
    // Print writes only the text, while lookups go by the name and value, so a line must be
    // replaced as a whole and not in one of its fields. An entry belongs to the nearest header
    // above it.
    struct KLine
    {
        std::string mText;
        bool mIsHeader;
        std::string mName; // of the section or the key
        std::string mValue;
    };

    static KLine Parse(std::string_view text);
    static KLine MakeHeader(std::string_view name)
    {
        return {'[' + std::string(name) + ']', true, std::string(name), {}};
    }
    static KLine MakeEntry(std::string_view key, std::string_view value, const char* comment);
    /// False for a file that is there but cannot be read. A missing one is empty.
    bool Load(const char* fileName);
    std::string Print() const;
    std::string PrintSorted() const;

    KLine* FindEntry(std::string_view section, std::string_view key);
    void Set(std::string_view section, std::string_view key, std::string_view value, const char* comment);

    std::vector<KLine> mLines;
};

KConfigFile::KContent::KLine KConfigFile::KContent::Parse(std::string_view text)
{
    KLine line{std::string(text), false, {}, {}};
    // The comment is cut off before the search for "]" and "=", so "size = 4 ; a=b" gives the key
    // "size" and the value "4". Only the first "=" divides: "path = a=b" has the value "a=b".
    const std::string_view content = Trimmed(text.substr(0, text.find(';')));
    const size_t bracket = content.find(']');
    const size_t equals = content.find('=');
    if (content.starts_with('[') && bracket != content.npos) {
        line.mIsHeader = true;
        line.mName = content.substr(1, bracket - 1);
    } else if (equals != content.npos) {
        line.mName = Trimmed(content.substr(0, equals));
        line.mValue = Trimmed(content.substr(equals + 1));
    }
    return line;
}

KConfigFile::KContent::KLine KConfigFile::KContent::MakeEntry(std::string_view key, std::string_view value,
                                                              const char* comment)
{
    KLine line{std::string(key) + " = " + std::string(value), false, std::string(key), std::string(value)};
    if (comment)
        line.mText += std::string(" ; ") + comment;
    return line;
}

bool KConfigFile::KContent::Load(const char* fileName)
{
    mLines.clear();
    platform::KFileStatus status;
    // A missing file must count as success, or Set could never create one. A failed read must not,
    // or Set would replace content that it has not seen.
    if (!platform::GetStatus(fileName, status))
        return true;
    std::string text;
    if (!platform::ReadFile(fileName, text))
        return false;
    KTokenWalker lines(text, "\r\n"); // passes empty lines too
    for (std::string_view line; lines.Next(line);)
        mLines.push_back(Parse(line));
    return true;
}

std::string KConfigFile::KContent::Print() const
{
    std::string text;
    for (const KLine& line : mLines) {
        if (line.mIsHeader && !text.empty())
            text += '\n';
        text += line.mText + '\n';
    }
    return text;
}

std::string KConfigFile::KContent::PrintSorted() const
{
    using KEntries = std::map<std::string_view, std::string_view, KNoCaseOrder>;
    // The maps hold views into mLines, which must not change until MakeHeader and MakeEntry have
    // copied them. Sections of the same name are merged, and of equal keys the first stays, which
    // is also the one that FindEntry returns. Lines without a name and entries above the first
    // header are left out.
    std::map<std::string_view, KEntries, KNoCaseOrder> sections;
    KEntries* entries = nullptr;
    for (const KLine& line : mLines) {
        if (line.mIsHeader)
            entries = &sections[line.mName];
        else if (entries && !line.mName.empty())
            entries->try_emplace(line.mName, line.mValue);
    }
    KContent sorted;
    for (const auto& [section, values] : sections) {
        sorted.mLines.push_back(MakeHeader(section));
        for (const auto& [key, value] : values)
            sorted.mLines.push_back(MakeEntry(key, value, nullptr));
    }
    return sorted.Print();
}

KConfigFile::KContent::KLine* KConfigFile::KContent::FindEntry(std::string_view section, std::string_view key)
{
    // Each header sets this anew, so a section that appears twice is searched in both places. The
    // returned pointer leads into mLines and doesn't survive an insertion there.
    bool isInside = false;
    for (KLine& line : mLines) {
        if (line.mIsHeader)
            isInside = EqualNoCase(line.mName, section);
        else if (isInside && !line.mName.empty() && EqualNoCase(line.mName, key))
            return &line;
    }
    return nullptr;
}

void KConfigFile::KContent::Set(std::string_view section, std::string_view key, std::string_view value,
                                const char* comment)
{
    KLine entry = MakeEntry(key, value, comment);
    // The whole line is replaced, and its old comment goes with it.
    if (KLine* old = FindEntry(section, key)) {
        *old = std::move(entry);
        return;
    }
    auto place = std::ranges::find_if(
        mLines, [=](const KLine& line) { return line.mIsHeader && EqualNoCase(line.mName, section); });
    // The insertion makes the old iterator invalid, so the place is taken from its result. It then
    // points to a header in either case, and the search for the next header can begin right after
    // it.
    if (place == mLines.end())
        place = mLines.insert(place, MakeHeader(section));
    mLines.insert(std::find_if(place + 1, mLines.end(), [](const KLine& line) { return line.mIsHeader; }),
                  std::move(entry));
}

KConfigFile::KConfigFile(const char* name, bool isInMemory) : KConfigFile(name, KLib_GetConfigDirectory())
{
    if (isInMemory) {
        mContent = std::make_unique<KContent>();
        mIsReadable = mContent->Load(mFileName);
    }
}

KConfigFile::KConfigFile(const char* name, const char* directory)
    : mFileName(GetFileName(directory, KString::ViewOf(name)))
{}

KConfigFile::~KConfigFile()
{
    // Only Set in memory mode sets this flag, so there is content to print whenever it is true.
    if (mIsChanged)
        Save(mContent->PrintSorted());
}

bool KConfigFile::Save(const std::string& text) const
{
    platform::KReplacementFile file(mFileName);
    return file.Write(text) && file.Finish();
}

bool KConfigFile::Set(const char* section, const char* key, const char* value, const char* comment)
{
    const std::string_view texts[] = {KString::ViewOf(section), KString::ViewOf(key), KString::ViewOf(value)};
    if (mContent) {
        mContent->Set(texts[0], texts[1], texts[2], comment);
        // The new value can be read back from memory even when this returns false.
        mIsChanged = mIsReadable; // what could not be read is not replaced
        return mIsChanged;
    }
    KContent content;
    if (!content.Load(mFileName))
        return false;
    // This must be found out before Set, which always leaves at least one line.
    const char* end = content.mLines.empty() ? "\n" : ""; // a new file ends with an empty line
    content.Set(texts[0], texts[1], texts[2], comment);
    return Save(content.Print() + end);
}

const char* KConfigFile::Get(const char* section, const char* key, const char* defaultValue)
{
    KContent content;
    if (!mContent)
        content.Load(mFileName);
    const KContent::KLine* entry =
        (mContent ? *mContent : content).FindEntry(KString::ViewOf(section), KString::ViewOf(key));
    if (!entry && !defaultValue)
        return nullptr;
    // Content that was loaded for this call dies with it, so the value is copied to a member that
    // the returned pointer can lead to.
    mValue = entry ? entry->mValue : KString::ViewOf(defaultValue);
    return mValue;
}

bool KConfigFile::GetOrSet(const char* section, const char* key, const char* value, const char* comment)
{
    // The null default lets Get tell a missing entry from one that is there.
    return Get(section, key, nullptr) || Set(section, key, value, comment);
}

void KConfigFile::ClearFile()
{
    // If a Set follows, the destructor writes only what was set since the clearing.
    if (mContent)
        mContent->mLines.clear();
    else
        Save("");
}

} // namespace nyxsdk_cm_infra

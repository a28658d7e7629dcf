/*
 * Keeps a user's settings in a text file and, in memory, as a map from key paths to named values.
 * The constructor reads the file once, and lookups are answered from that copy. Change reads the
 * file anew under a lock, alters the result, writes it and only then takes it over as the copy, so
 * that changes by other processes are kept and a failed one leaves the map alone. Read undoes what
 * Write does, with Decode and AppendCoded for bytes that the line format needs for itself.
 */
#include "nyxfilesdk/platform/settings_store.h"

#include "nyxfilesdk/platform/file_system.h"

#include <cstdlib>
#include <filesystem>

namespace nyxsdk_cm_infra::platform
{
namespace
{

// The file has a line for each key, "[Software\Company]", followed by one for each of its values,
// "name=type:data". Bytes that would break a line stand as "%0A".
constexpr std::string_view kFirstLine = "nyx settings 1\n";

// A line feed, byte 10, becomes "%0A": 10 >> 4 is 0 and 10 & 15 is 10, the digit A. Bytes from
// 0x80 on pass unchanged, so UTF-8 stays legible. The reserved characters must include '%', or
// Decode would take a plain one for a code.
void AppendCoded(std::string& text, std::string_view bytes, std::string_view reserved = "%")
{
    constexpr char kDigits[] = "0123456789ABCDEF";
    for (char c : bytes) {
        unsigned byte = static_cast<unsigned char>(c);
        if (byte >= ' ' && byte != 0x7F && reserved.find(c) == reserved.npos)
            text += c;
        else
            text.append({'%', kDigits[byte >> 4], kDigits[byte & 15]});
    }
}

bool Decode(std::string_view text, std::string& bytes)
{
    bytes.clear();
    bytes.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        if (c == '%') {
            unsigned byte = 0;
            // Exactly two hexadecimal digits must follow. A '%' at the very end leaves an empty
            // piece, as substr accepts a start equal to the size, and is refused too.
            if (ParseNumber(text.substr(i + 1, 2), byte, 16) != 2)
                return false;
            c = char(byte);
            i += 2;
        }
        bytes += c;
    }
    return true;
}

std::string GetConfigurationFolder()
{
    // A relative path is passed over in favour of HOME. Without either the result is empty, which
    // Read and Change take for a failure.
    const char* folder = std::getenv("XDG_CONFIG_HOME");
    if (folder && *folder == '/')
        return std::string(folder) + "/nyxsdk";
    const char* home = std::getenv("HOME");
    return home && *home ? std::string(home) + "/.config/nyxsdk" : std::string();
}

/// The key, made with all its parents when it is not there.
KSettingsStore::KValues& AddKey(KSettingsStore::KKeys& keys, std::string_view path)
{
    // For "Software\Company\Tool" this adds "Software" and "Software\Company", then the whole path
    // below. try_emplace leaves keys that exist as they are. The reference returned stays valid
    // while further keys are added, since a map does not move its elements.
    for (size_t end = path.find('\\'); end != path.npos; end = path.find('\\', end + 1))
        keys.try_emplace(std::string(path.substr(0, end)));
    return keys[std::string(path)];
}

} // namespace

KSettingsStore::KSettingsStore(const KString& name) : mFolder(GetConfigurationFolder())
{
    mFile = mFolder + "/" + name.Buffer() + ".txt";
    // The result is dropped: what stands before a broken line can still be looked up, whereas
    // Change refuses to write over such a file.
    Read(mKeys);
}

std::string KSettingsStore::GetPath(std::string_view path)
{
    std::string result;
    KTokenWalker parts(path, "\\");
    // The loop adds each part after its body has run, so the separator comes before every part but
    // the first: "\Software\\Company\" becomes "Software\Company".
    for (std::string_view part; parts.Next(part); result += part) {
        if (!result.empty())
            result += '\\';
    }
    return result;
}

const KSettingsStore::KValues* KSettingsStore::FindKey(std::string_view path) const
{
    auto key = mKeys.find(GetPath(path));
    return key == mKeys.end() ? nullptr : &key->second;
}

const KSettingsStore::KValue* KSettingsStore::FindValue(std::string_view path, std::string_view name) const
{
    const KValues* values = FindKey(path);
    if (!values)
        return nullptr;
    auto value = values->find(name);
    return value == values->end() ? nullptr : &value->second;
}

bool KSettingsStore::Read(KKeys& keys) const
{
    keys.clear();
    keys[std::string()]; // what all others stand in is always there
    KFileStatus status;
    // Having no folder is a failure, while a file that is not there is just an empty store.
    if (mFolder.empty() || !GetStatus(mFile.c_str(), status))
        return !mFolder.empty();
    std::string text;
    if (!ReadFile(mFile.c_str(), text))
        return false;
    if (text.empty()) // as the machine's sudden end may leave a new file
        return true;
    if (!text.starts_with(kFirstLine))
        return false;

    // The key that the value lines belong to. It is null until the first key line, so a value
    // ahead of all keys is refused.
    KValues* values = nullptr;
    std::string name;
    size_t end;
    for (size_t start = kFirstLine.size(); start < text.size(); start = end + 1) {
        end = text.find('\n', start);
        // Write ends each line with a line feed, so a last line without one shows that the file
        // was cut off.
        if (end == text.npos)
            return false;
        std::string_view line = std::string_view(text).substr(start, end - start);
        if (line.starts_with('[') && line.ends_with(']')) {
            if (!Decode(line.substr(1, line.size() - 2), name))
                return false;
            values = &AddKey(keys, name);
            continue;
        }
        size_t equals = line.find('=');
        // The colon is sought only behind the equals sign, since names may contain colons. In
        // "a:b=1:x:y" the sign is at 3 and the colon at 5, so the name is "a:b", the type 1 and
        // the data "x:y". Without an equals sign the search starts at the line's end and finds
        // nothing.
        size_t colon = line.find(':', equals == line.npos ? line.size() : equals);
        KValue value;
        // The type must fill the whole space between the two signs, in the example 5 - 3 - 1 = 1
        // character.
        if (!values || colon == line.npos || !Decode(line.substr(0, equals), name) ||
            ParseNumber(line.substr(equals + 1), value.mType) != colon - equals - 1 ||
            !Decode(line.substr(colon + 1), value.mData))
            return false;
        values->insert_or_assign(name, std::move(value));
    }
    return true;
}

bool KSettingsStore::Write(const KKeys& keys) const
{
    std::string text(kFirstLine);
    for (const auto& [path, values] : keys) {
        // The root has an empty path and is written as "[]", which Read accepts.
        text += '[';
        AppendCoded(text, path);
        text += "]\n";
        for (const auto& [name, value] : values) {
            // An '=' in the name would end it too early. With a plain '[' at its start and data
            // ending in ']', the line would be read as a key.
            AppendCoded(text, name, "%=[");
            text += '=';
            text += KNumberText(value.mType);
            text += ':';
            AppendCoded(text, value.mData);
            text += '\n';
        }
    }

    KReplacementFile file(mFile.c_str(), true);
    return file.Write(text) && file.Finish();
}

// Makes the key if need be; a null value stops at that.
bool KSettingsStore::Change(std::string_view path, std::string_view name, const KValue* value)
{
    namespace fs = std::filesystem;
    std::error_code error;
    if (mFolder.empty())
        return false;
    // Only a folder made just now is closed to other users; one that was there keeps its
    // permissions. Errors need no check here, as the lock cannot be opened without the folder.
    if (fs::create_directories(mFolder, error))
        fs::permissions(mFolder, fs::perms::owner_all, error);
    // The lock is a file of its own because the settings file is replaced: a lock on that one
    // would stay with the old file, and the next process would not meet it.
    std::string lockName = mFolder + "/lock";
    KDiskFile lock;
    if (!lock.Open(lockName.c_str(), KDiskFile::eAppend) || !lock.Lock())
        return false;
    fs::permissions(lockName, fs::perms::owner_read | fs::perms::owner_write, error);

    KKeys keys;
    // The copy in memory may be older than the file, and writing it back would undo what other
    // processes have changed since.
    if (!Read(keys))
        return false;
    KValues& values = AddKey(keys, GetPath(path));
    if (value)
        values.insert_or_assign(std::string(name), *value);
    if (!Write(keys))
        return false;
    mKeys = std::move(keys);
    return true;
}

} // namespace nyxsdk_cm_infra::platform

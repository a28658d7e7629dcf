#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <map>
#include <string>

namespace nyxsdk_cm_infra::platform
{

/// Settings of this user: keys such as "Software\Company", each with named values. They live in a text file
/// below the user's configuration folder that no other user can read. Names ignore case and keep their first
/// spelling.
class KSettingsStore
{
public:
    struct KValue
    {
        uint32_t mType = 0;
        std::string mData;
    };
    using KValues = std::map<std::string, KValue, KNoCaseOrder>;
    using KKeys =
        std::map<std::string, KValues, KNoCaseOrder>; // by whole path; each has its parents beside it

    /// Reads the store; one that does not exist is empty.
    explicit KSettingsStore(const KString& name);

    /// The path without empty parts, as the keys have it.
    static std::string GetPath(std::string_view path);

    /// What could be read at first or at the last change.
    const KKeys& GetKeys() const { return mKeys; }
    /// Null when there is no such key or value.
    const KValues* FindKey(std::string_view path) const;
    const KValue* FindValue(std::string_view path, std::string_view name) const;

    // These read the file again, change it and replace it as a whole, one process after the other. They fail,
    // with the file as it was, when it cannot be read whole.
    bool MakeKey(std::string_view path) { return Change(path, {}, nullptr); }
    bool SetValue(std::string_view path, std::string_view name, const KValue& value)
    {
        return Change(path, name, &value);
    }

private:
    bool Read(KKeys& keys) const;
    bool Write(const KKeys& keys) const;
    bool Change(std::string_view path, std::string_view name, const KValue* value);

    std::string mFolder; // empty when this user has none
    std::string mFile;
    KKeys mKeys;
};

} // namespace nyxsdk_cm_infra::platform

#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <memory>

namespace nyxsdk_cm_infra
{

/// A text file of settings: sections "[name]" with lines "key = value ; comment". Names of sections and keys
/// compare without regard to case.
class NYXSDK_API KConfigFile
{
public:
    /// A file in the library's configuration directory; "@name" is one for this computer alone. In memory,
    /// the file is read once and written with the end of this object, sorted and without comments, if
    /// anything was set.
    explicit KConfigFile(const char* name, bool isInMemory = false);
    KConfigFile(const char* name, const char* directory);
    ~KConfigFile();
    KConfigFile(const KConfigFile&) = delete;
    KConfigFile& operator=(const KConfigFile&) = delete;

    /// A value ends at its first ";". The comment may be null.
    bool Set(const char* section, const char* key, const char* value, const char* comment);
    /// The default may be null. Valid until the next call.
    const char* Get(const char* section, const char* key, const char* defaultValue);
    /// Sets the value unless there is one.
    bool GetOrSet(const char* section, const char* key, const char* value, const char* comment);
    /// In memory, this alone changes nothing on the disk.
    void ClearFile();

private:
    struct KContent;
    bool Save(const std::string& text) const;

    KString mFileName;
    KString mValue;                     // the last one returned
    std::unique_ptr<KContent> mContent; // in memory only
    bool mIsReadable = true;
    bool mIsChanged = false;
};

} // namespace nyxsdk_cm_infra

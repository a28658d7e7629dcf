#pragma once

#include "nyxfilesdk/base/containers/string_list.h"
#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <memory>
#include <string>

namespace nyxsdk_cm_infra
{

namespace platform
{
class KSettingsStore;
}

/// The trees of settings. Each is a store of this user's.
enum class KRegistryRoot {
    eClassesRoot,
    eCurrentUser,
    eLocalMachine,
    eUsers,
    ePerformanceData,
    eCurrentConfig,
    eDynData
};

/// One tree, and the key in it whose values the functions read and write. "\" separates the names of a path.
class NYXSDK_API KRegistryImpl
{
public:
    enum EStatus {
        eSuccess = 0,
        eNotFound = 2,          // also when the tree cannot be written
        eInvalidParameter = 87, // a null name or text
        eBufferTooSmall = 234
    };
    enum EType : uint32_t { eText = 1, eBinary = 3, eNumber = 4 };

    KRegistryImpl();
    ~KRegistryImpl();
    KRegistryImpl(const KRegistryImpl&) = delete;
    KRegistryImpl& operator=(const KRegistryImpl&) = delete;

    /// Reads the tree once. There is one view of it.
    bool Connect(KRegistryRoot root, bool isView64 = false);
    bool Close();
    bool OpenKey(const char* path);
    /// Makes the key, and those above it, when it is missing.
    bool CreateKey(const char* path);

    /// The size is the buffer's before, and the value's after.
    bool ReadValue(const char* name, uint32_t& type, void* data, uint32_t& size);
    /// Any value of four bytes.
    bool ReadDword(const char* name, uint32_t& value);
    /// Text up to its first zero byte.
    bool ReadString(const char* name, KString& text);
    /// False for a value that is longer than the buffer.
    bool ReadLargeString(const char* name, KString& text, char* buffer, int size);
    // The names are appended. False when the list is still empty.
    bool ReadValueNames(KStringList& names);
    bool ReadKeyNames(KStringList& names);

    bool WriteValue(const char* name, uint32_t type, const void* data, uint32_t size);
    bool WriteDword(const char* name, uint32_t value);
    bool WriteString(const char* name, const char* text);

    /// How the last call ended.
    EStatus GetStatus() const { return mStatus; }

private:
    const std::string* FindValue(const char* name, uint32_t* type = nullptr);
    bool Finish(EStatus status);

    std::unique_ptr<platform::KSettingsStore> mStore;
    KString mPath;
    EStatus mStatus = eSuccess;
};

/// Settings below one key of this user's or the machine's tree. Reads give the default for what is missing.
class NYXSDK_API KRegistry
{
public:
    KRegistry() = default;
    // A copy is not connected.
    KRegistry(const KRegistry& other) : mKeyPath(other.mKeyPath), mSubKeyPath(other.mSubKeyPath) {}
    KRegistry& operator=(const KRegistry& other);

    /// Nothing is written before the first write, so there is no more to it.
    void ConnectReadOnly(bool) {}
    /// False when the key is missing and shall not be made.
    bool Connect(const char* keyPath, const char* subKeyPath, bool isLocalMachine, bool isCreated,
                 bool isView64);
    bool Close() { return mImpl.Close(); }

    int ReadInt(const char* subKey, const char* name, int defaultValue);
    float ReadFloat(const char* subKey, const char* name, float defaultValue);
    KString& ReadString(const char* subKey, const char* name, const char* defaultValue, KString& text);
    /// The buffer's size bounds the text.
    KString& ReadLargeString(const char* subKey, const char* name, const char* defaultValue, char* buffer,
                             int size, KString& text);
    // The names of the connected key are appended. False when the list is still empty.
    bool ReadValueNames(KStringList& names);
    bool ReadKeyNames(KStringList& names);

    // These make the sub-key when it is missing.
    bool WriteInt(const char* subKey, const char* name, int value);
    bool WriteFloat(const char* subKey, const char* name, float value);
    bool WriteString(const char* subKey, const char* name, const char* text);

private:
    KString GetPath(const char* subKey) const { return mKeyPath + '\\' + mSubKeyPath + '\\' + subKey; }

    KString mKeyPath;
    KString mSubKeyPath;
    KRegistryImpl mImpl;
};

} // namespace nyxsdk_cm_infra

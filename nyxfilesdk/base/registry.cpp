/*
 * Keeps settings as typed byte strings under the keys of a tree that a platform store holds.
 * KRegistryImpl works on one key at a time: Connect() picks the tree, OpenKey() or CreateKey()
 * sets the path, and the reads, writes and listings that follow use that path. KRegistry joins its
 * two base paths and a sub-key into a full path and opens it anew for each read or write, so no
 * call depends on the key that an earlier one left open.
 */
#include "nyxfilesdk/base/registry.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/platform/settings_store.h"

#include <bit>
#include <cstring>

namespace nyxsdk_cm_infra
{

using platform::KSettingsStore;

KRegistryImpl::KRegistryImpl() = default;
KRegistryImpl::~KRegistryImpl() = default;

// Keeps the status for GetStatus() and turns it into the result, so that one return statement does
// both.
bool KRegistryImpl::Finish(EStatus status)
{
    mStatus = status;
    return status == eSuccess;
}

bool KRegistryImpl::Connect(KRegistryRoot root, bool)
{
    // The root's value is the index, so the names must stay in the order of KRegistryRoot:
    // eLocalMachine is 2.
    constexpr const char* kNames[] = {"HKEY_CLASSES_ROOT", "HKEY_CURRENT_USER",     "HKEY_LOCAL_MACHINE",
                                      "HKEY_USERS",        "HKEY_PERFORMANCE_DATA", "HKEY_CURRENT_CONFIG",
                                      "HKEY_DYN_DATA"};
    mStore = std::make_unique<KSettingsStore>(kNames[int(root)]);
    mPath.Empty();
    return Finish(eSuccess);
}

bool KRegistryImpl::Close()
{
    // Without a store, lookups and writes with valid arguments end with eNotFound until the next
    // Connect().
    mStore.reset();
    mPath.Empty();
    return Finish(eSuccess);
}

bool KRegistryImpl::OpenKey(const char* path)
{
    // The path is kept even when the key is missing: CreateKey() then makes the key there, and the
    // writes of KRegistry rely on it too.
    mPath = path;
    return Finish(mStore && mStore->FindKey(mPath) ? eSuccess : eNotFound);
}

bool KRegistryImpl::CreateKey(const char* path)
{
    if (!path)
        return Finish(eInvalidParameter);
    if (OpenKey(path))
        return true;
    return Finish(mStore && mStore->MakeKey(mPath) ? eSuccess : eNotFound);
}

/// The value's bytes; null, with the status set, when there is none.
const std::string* KRegistryImpl::FindValue(const char* name, uint32_t* type)
{
    // The result points into the store, which Close() destroys, so the callers copy from it before
    // they return.
    const KSettingsStore::KValue* value = mStore && name ? mStore->FindValue(mPath, name) : nullptr;
    Finish(value ? eSuccess : name ? eNotFound : eInvalidParameter);
    if (value && type)
        *type = value->mType;
    return value ? &value->mData : nullptr;
}

bool KRegistryImpl::ReadValue(const char* name, uint32_t& type, void* data, uint32_t& size)
{
    const std::string* value = FindValue(name, &type);
    if (!value)
        return false;
    bool isRoom = value->size() <= size;
    if (isRoom)
        std::memcpy(data, value->data(), value->size());
    // The size is handed back in both cases: for a value of 10 bytes and a buffer of 4, nothing is
    // copied, size becomes 10 and the status is eBufferTooSmall.
    size = uint32_t(value->size());
    return Finish(isRoom ? eSuccess : eBufferTooSmall);
}

bool KRegistryImpl::ReadDword(const char* name, uint32_t& number)
{
    const std::string* value = FindValue(name);
    if (!value)
        return false;
    if (value->size() != sizeof(number))
        return Finish(eBufferTooSmall);
    std::memcpy(&number, value->data(), sizeof(number));
    return true;
}

bool KRegistryImpl::ReadString(const char* name, KString& text)
{
    const std::string* value = FindValue(name);
    if (value)
        text = value->c_str();
    return value;
}

bool KRegistryImpl::ReadLargeString(const char* name, KString& text, char* buffer, int size)
{
    uint32_t type = 0;
    uint32_t length = uint32_t(size);
    // Cleared before the lookup, so that the buffer holds no old bytes when the value is missing
    // or too long.
    std::memset(buffer, 0, size_t(size));
    if (!ReadValue(name, type, buffer, length))
        return false;
    text.Empty().Append(buffer, length);
    return true;
}

bool KRegistryImpl::ReadValueNames(KStringList& names)
{
    const KSettingsStore::KValues* values = mStore ? mStore->FindKey(mPath) : nullptr;
    if (!values)
        return Finish(eNotFound);
    for (const auto& [name, value] : *values)
        names.Add(name.c_str());
    return names.GetCount() > 0;
}

bool KRegistryImpl::ReadKeyNames(KStringList& names)
{
    if (!mStore || !mStore->FindKey(mPath))
        return Finish(eNotFound);
    // The separator at the end keeps out neighbours that merely begin alike: "A\" matches "A\B"
    // but not "AB".
    std::string start = KSettingsStore::GetPath(mPath);
    if (!start.empty())
        start += '\\';
    const KSettingsStore::KKeys& keys = mStore->GetKeys();
    // The keys are ordered, so the search starts at the first possible one and ends at the first
    // without the prefix. Only direct children count: below "A", the key "A\B" gives "B", while
    // "A\B\C" leaves "B\C" and is passed over.
    for (auto key = keys.lower_bound(start); key != keys.end(); ++key) {
        std::string_view path = key->first;
        if (!EqualNoCase(path.substr(0, start.size()), start))
            break;
        path.remove_prefix(start.size());
        if (!path.empty() && path.find('\\') == path.npos)
            names.Add(KString(path));
    }
    return names.GetCount() > 0;
}

bool KRegistryImpl::WriteValue(const char* name, uint32_t type, const void* data, uint32_t size)
{
    if (!name || !data)
        return Finish(eInvalidParameter);
    KSettingsStore::KValue value{type, std::string(static_cast<const char*>(data), size)};
    return Finish(mStore && mStore->SetValue(mPath, name, value) ? eSuccess : eNotFound);
}

bool KRegistryImpl::WriteDword(const char* name, uint32_t value)
{
    return WriteValue(name, eNumber, &value, sizeof(value));
}

bool KRegistryImpl::WriteString(const char* name, const char* text)
{
    // The terminating zero is stored too, so "abc" takes four bytes. A null text gets size 0 and
    // is turned down by WriteValue().
    return WriteValue(name, eText, text, text ? uint32_t(std::strlen(text) + 1) : 0);
}

KRegistry& KRegistry::operator=(const KRegistry& other)
{
    // Only the paths are taken over. This object's own connection stays as it was, so later calls
    // look for the new paths in the tree it already has.
    mKeyPath = other.mKeyPath;
    mSubKeyPath = other.mSubKeyPath;
    return *this;
}

bool KRegistry::Connect(const char* keyPath, const char* subKeyPath, bool isLocalMachine, bool isCreated,
                        bool isView64)
{
    mKeyPath = keyPath;
    mSubKeyPath = subKeyPath;
    mImpl.Connect(isLocalMachine ? KRegistryRoot::eLocalMachine : KRegistryRoot::eCurrentUser, isView64);
    return isCreated ? mImpl.CreateKey(GetPath("")) : mImpl.OpenKey(GetPath(""));
}

int KRegistry::ReadInt(const char* subKey, const char* name, int defaultValue)
{
    uint32_t value = 0;
    return mImpl.OpenKey(GetPath(subKey)) && mImpl.ReadDword(name, value) ? int(value) : defaultValue;
}

float KRegistry::ReadFloat(const char* subKey, const char* name, float defaultValue)
{
    // The default travels through ReadInt() as its bits and comes back unchanged; 1.0f is
    // 0x3F800000 on the way.
    return std::bit_cast<float>(ReadInt(subKey, name, std::bit_cast<int>(defaultValue)));
}

KString& KRegistry::ReadString(const char* subKey, const char* name, const char* defaultValue, KString& text)
{
    if (!mImpl.OpenKey(GetPath(subKey)) || !mImpl.ReadString(name, text))
        text = defaultValue;
    return text;
}

KString& KRegistry::ReadLargeString(const char* subKey, const char* name, const char* defaultValue,
                                    char* buffer, int size, KString& text)
{
    if (!mImpl.OpenKey(GetPath(subKey)) || !mImpl.ReadLargeString(name, text, buffer, size))
        text = defaultValue;
    return text;
}

bool KRegistry::ReadValueNames(KStringList& names)
{
    return mImpl.OpenKey(GetPath("")) && mImpl.ReadValueNames(names);
}

bool KRegistry::ReadKeyNames(KStringList& names)
{
    return mImpl.OpenKey(GetPath("")) && mImpl.ReadKeyNames(names);
}

bool KRegistry::WriteInt(const char* subKey, const char* name, int value)
{
    // The result does not matter here: the call is made for the path it sets, which the write then
    // uses.
    mImpl.OpenKey(GetPath(subKey));
    return mImpl.WriteDword(name, uint32_t(value));
}

bool KRegistry::WriteFloat(const char* subKey, const char* name, float value)
{
    return WriteInt(subKey, name, std::bit_cast<int>(value));
}

bool KRegistry::WriteString(const char* subKey, const char* name, const char* text)
{
    mImpl.OpenKey(GetPath(subKey));
    return mImpl.WriteString(name, text);
}

} // namespace nyxsdk_cm_infra

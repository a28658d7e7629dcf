/*
 * Holds the options of import and export as a tree of properties, with labels by language in a map
 * beside it, keyed by property id. Building methods create a property, set its flags and enter it
 * in that map. Reading and writing methods first turn a path into a property through GetProperty,
 * and reads then pass through GetValue, which decides between the fallbacks. One tree is shared
 * through a weak pointer, so AllocateIOSettings has to run before IOSettingsRef or a
 * ScopedIOSettings is used.
 */
#include "nyxfilesdk/io/options/io_settings.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kRootName = "IOSRoot";

KNyxWeakPointer<KNyxIOSettings>& GetSharedSettings()
{
    // Allocated once and not deleted, so no destructor runs at program exit and code that runs
    // late in the shutdown can still query the pointer.
    static auto& settings = *new KNyxWeakPointer<KNyxIOSettings>;
    return settings;
}

} // namespace

NYX_REGISTER_CLASS(KNyxIOSettings)

void KNyxIOSettings::AllocateIOSettings(KNyxSdkManager& manager)
{
    // When a tree exists, a further manager's call changes nothing, and the tree stays with the
    // manager it was created for.
    if (!IsIOSettingsAllocated())
        GetSharedSettings() = Create(&manager, kRootName);
}

bool KNyxIOSettings::IsIOSettingsAllocated() { return GetSharedSettings(); }
KNyxIOSettings& KNyxIOSettings::IOSettingsRef() { return *GetSharedSettings(); }

void KNyxIOSettings::FreeIOSettings()
{
    // The pointer is not reset here. A later AllocateIOSettings makes a new tree only because a
    // weak pointer becomes empty once its object is gone.
    if (IsIOSettingsAllocated())
        GetSharedSettings()->Destroy();
}

void KNyxIOSettings::Construct(const KNyxObject* from)
{
    KNyxObject::Construct(from);
    // An instance has the properties of the other object under the same ids.
    if (const auto* other = KNyxCast<KNyxIOSettings>(from))
        mPropInfos = other->mPropInfos;
    // As a group, the root has no value to read, so GetValue on "IOSRoot" gives its fallback for
    // unreadable options.
    GetRootProperty().ModifyFlag(eFlagUIGroup | eFlagUIHidden, true);
    // This comes after the map is copied, so a root entry taken from the other object is replaced
    // by a fresh one that has only the English label.
    AddPropInfo(GetRootProperty());
}

KNyxIOSettings& KNyxIOSettings::operator=(const KNyxIOSettings& other)
{
    KNyxObject::operator=(other);
    mUILanguage = other.mUILanguage;
    CopyOptions(GetRootProperty(), other, other.GetRootProperty());
    return *this;
}

// Copies depth first: each copy is made before its children, because it is their parent in the
// next call. Nothing is removed here.
void KNyxIOSettings::CopyOptions(const KNyxProperty& parent, const KNyxIOSettings& other,
                                 const KNyxProperty& otherParent)
{
    for (KNyxProperty source = otherParent.GetChild(); source.IsValid(); source = source.GetSibling()) {
        KNyxProperty copy = KNyxProperty::Create(parent, source);
        // Each flag is set or cleared to match the source, so a copy that existed before also
        // loses flags that the source lacks.
        for (eNyxPropertyFlags flag : {eFlagNotSaved, eFlagUIHidden, eFlagUIDisabled, eFlagUIGroup,
                                       eFlagUIBoolGroup, eFlagUIExpanded, eFlagBit11, eFlagUIPanel})
            copy.ModifyFlag(flag, source.GetFlag(flag));
        // The two trees number their properties separately. If the source has id 12 and its copy
        // id 40, the entry is looked up under 12 in the other map and stored under 40 in this one.
        auto info = other.mPropInfos.find(source.GetPropertyHandle().GetId());
        if (info != other.mPropInfos.end())
            mPropInfos[copy.GetPropertyHandle().GetId()] = info->second;
        CopyOptions(copy, other, source);
    }
}

KNyxObject* KNyxIOSettings::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

// Building the tree

void KNyxIOSettings::AddPropInfo(const KNyxProperty& property)
{
    if (!property.IsValid())
        return;
    // Assigning a new PropInfo discards an earlier entry, so adding an option again drops its
    // labels in the other languages.
    PropInfo& info = mPropInfos[property.GetPropertyHandle().GetId()] = PropInfo();
    info.mLabels[eENU] = property.GetLabel(false);
}

KNyxProperty KNyxIOSettings::AddPropertyGroup(const char* name, const KNyxDataType& type, const char* label)
{
    KNyxProperty property = KNyxProperty::Create(GetRootProperty(), name, type, label);
    property.ModifyFlag(eFlagUIGroup, true);
    AddPropInfo(property);
    return property;
}

KNyxProperty KNyxIOSettings::AddPropertyGroup(const KNyxProperty& parent, const char* name,
                                              const KNyxDataType& type, const char* label, bool visible,
                                              bool savable, bool enabled)
{
    // The null value makes AddProperty skip its write, so the type eUndefined is not used.
    KNyxProperty property =
        AddProperty(parent, name, type, label, nullptr, eUndefined, visible, savable, enabled);
    property.ModifyFlag(eFlagUIGroup, true);
    return property;
}

KNyxProperty KNyxIOSettings::AddProperty(const KNyxProperty& parent, const char* name,
                                         const KNyxDataType& type, const char* label, const void* value,
                                         ENyxType valueType, bool visible, bool savable, bool enabled)
{
    KNyxProperty property = KNyxProperty::Create(parent, name, type, label);
    if (value)
        property.Set(value, valueType);
    // The parameters are positive but the flags negative, hence the inversions: visible = true
    // clears eFlagUIHidden.
    property.ModifyFlag(eFlagUIHidden, !visible);
    property.ModifyFlag(eFlagNotSaved, !savable);
    property.ModifyFlag(eFlagUIDisabled, !enabled);
    AddPropInfo(property);
    return property;
}

KNyxProperty KNyxIOSettings::AddPropertyMinMax(const KNyxProperty& parent, const char* name,
                                               const KNyxDataType& type, const char* label, const void* value,
                                               const double* minimum, const double* maximum,
                                               ENyxType valueType, bool visible, bool savable, bool enabled)
{
    KNyxProperty property =
        AddProperty(parent, name, type, label, value, valueType, visible, savable, enabled);
    // A null limit leaves that side as it is.
    if (minimum)
        property.SetMinLimit(*minimum);
    if (maximum)
        property.SetMaxLimit(*maximum);
    return property;
}

// Finding, reading and writing

KNyxProperty KNyxIOSettings::GetProperty(const char* path) const
{
    std::string_view rest = KString::ViewOf(path);
    if (rest == kRootName)
        return GetRootProperty();
    // Must match kRootName plus the separator. "IOSRoot|Import" is searched as "Import", the
    // pointer moving on by 8 characters, while "IOSRoot|" alone is not shortened, since nothing
    // would be left.
    constexpr std::string_view prefix = "IOSRoot|";
    if (rest.size() > prefix.size() && rest.starts_with(prefix))
        path += prefix.size();
    return GetRootProperty().FindHierarchical(path);
}

// A missing option gives defaultValue, while a group or a value that does not convert gives
// unreadable. Most callers pass the same value for both; times and texts pass an empty one as the
// second.
template <class T>
T KNyxIOSettings::GetValue(const char* path, const T& defaultValue, const T& unreadable, ENyxType type) const
{
    KNyxProperty property = GetProperty(path);
    if (!property.IsValid())
        return defaultValue;
    T value = unreadable;
    if (!property.GetFlag(eFlagUIGroup)) // groups are texts, but have no value
        property.Get(&value, type);
    return value;
}

bool KNyxIOSettings::GetBoolProp(const char* path, bool defaultValue) const
{
    return GetValue(path, defaultValue, defaultValue, eBool);
}

int KNyxIOSettings::GetIntProp(const char* path, int defaultValue) const
{
    return GetValue(path, defaultValue, defaultValue, eInteger);
}

double KNyxIOSettings::GetDoubleProp(const char* path, double defaultValue) const
{
    return GetValue(path, defaultValue, defaultValue, eNumber);
}

KTime KNyxIOSettings::GetKTimeProp(const char* path, KTime defaultValue) const
{
    return GetValue(path, defaultValue, KTime(), eTime);
}

KString KNyxIOSettings::GetStringProp(const char* path, const KString& defaultValue) const
{
    return GetValue(path, defaultValue, KString(), eKString);
}

int KNyxIOSettings::GetEnumProp(const char* path, int defaultValue) const
{
    return GetValue(path, defaultValue, defaultValue, eEnum);
}

KString KNyxIOSettings::GetEnumProp(const char* path, const KString& defaultValue) const
{
    // The int argument picks the other overload. Since -1 stands for "nothing found", a stored
    // index of -1 also yields defaultValue.
    int index = GetEnumProp(path, -1);
    return index == -1 ? defaultValue : KString(GetProperty(path).GetEnumValue(index));
}

void KNyxIOSettings::SetBoolProp(const char* path, bool value) { GetProperty(path).Set(value); }
void KNyxIOSettings::SetIntProp(const char* path, int value) { GetProperty(path).Set(value); }
void KNyxIOSettings::SetDoubleProp(const char* path, double value) { GetProperty(path).Set(value); }
void KNyxIOSettings::SetKTimeProp(const char* path, KTime value) { GetProperty(path).Set(value); }
void KNyxIOSettings::SetStringProp(const char* path, const KString& value) { GetProperty(path).Set(value); }
// The type is passed explicitly, as a plain int does not tell Set that an enumeration index is
// meant.
void KNyxIOSettings::SetEnumProp(const char* path, int index) { GetProperty(path).Set(&index, eEnum); }

void KNyxIOSettings::SetEnumProp(const char* path, const KString& value)
{
    int index = GetEnumIndex(GetProperty(path), value, true);
    if (index >= 0)
        SetEnumProp(path, index);
}

int KNyxIOSettings::GetEnumIndex(const char* path, const KString& value) const
{
    return GetEnumIndex(GetProperty(path), value);
}

int KNyxIOSettings::GetEnumIndex(const KNyxProperty& property, const KString& value, bool ignoreCase) const
{
    // With the items "Binary" and "binary", the value "binary" gives 1 when case counts and 0 when
    // it is ignored, because the first match wins.
    for (int i = 0, count = property.GetEnumCount(); i < count; ++i) {
        std::string_view item = KString::ViewOf(property.GetEnumValue(i));
        if (ignoreCase ? EqualNoCase(item, value) : item == value.View())
            return i;
    }
    return -1;
}

bool KNyxIOSettings::IsEnumExist(const KNyxProperty& property, const KString& value) const
{
    return GetEnumIndex(property, value, true) >= 0;
}

void KNyxIOSettings::RemoveEnumPropValue(const char* path, const KString& value)
{
    KNyxProperty property = GetProperty(path);
    int index = GetEnumIndex(property, value, true);
    if (index >= 0)
        property.RemoveEnumValue(index);
    if (index == 0)
        SetEnumProp(path, 0);
}

void KNyxIOSettings::EmptyEnumProp(const char* path)
{
    KNyxProperty property = GetProperty(path);
    // Removing from the end keeps the indices of the remaining items unchanged, and the count is
    // read anew on each pass.
    while (property.GetEnumCount() > 0)
        property.RemoveEnumValue(property.GetEnumCount() - 1);
    SetEnumProp(path, 0);
}

// Flags and labels

bool KNyxIOSettings::SetFlag(const char* path, eNyxPropertyFlags flag, bool value)
{
    KNyxProperty property = GetProperty(path);
    property.ModifyFlag(flag, value);
    return property.IsValid();
}

void KNyxIOSettings::SetPropVisible(KNyxProperty& property, bool recursive, bool visible)
{
    property.ModifyFlag(eFlagUIHidden, !visible);
    // Without recursion this stays invalid, so the loop does not run and only the property itself
    // changes.
    KNyxProperty below = recursive ? property.GetFirstDescendent() : KNyxProperty();
    for (; below.IsValid(); below = property.GetNextDescendent(below))
        below.ModifyFlag(eFlagUIHidden, !visible);
}

PropInfo* KNyxIOSettings::GetPropInfo(const KNyxProperty& property)
{
    auto found = mPropInfos.find(property.GetPropertyHandle().GetId());
    // Ids are unique only within one tree, so a foreign property could hit an entry by chance;
    // comparing the pages rules that out. The returned pointer stays good while other options are
    // added, since std::map does not move its entries.
    bool isOwn = property.GetPropertyHandle().GetPage() == GetPropertyHandle().GetPage();
    return isOwn && found != mPropInfos.end() ? &found->second : nullptr;
}

KString KNyxIOSettings::GetLanguageLabel(const KNyxProperty& property)
{
    const PropInfo* info = GetPropInfo(property);
    if (!info)
        return property.GetLabel(false);
    // The language is used as an array index, so it must stay below eUILanguageCount.
    const KString& label = info->mLabels[mUILanguage];
    return label.IsEmpty() ? info->mLabels[eENU] : label;
}

void KNyxIOSettings::SetLanguageLabel(KNyxProperty& property, const KString& label)
{
    // The label is kept in both the map and the property, which must agree; a foreign property
    // gets only its own.
    if (PropInfo* info = GetPropInfo(property))
        info->mLabels[eENU] = label;
    property.SetLabel(label);
}

ScopedIOSettings::ScopedIOSettings(std::initializer_list<const char*> paths, bool value,
                                   const KString& prefix)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    for (const char* rest : paths) {
        // The two parts are joined as they are, so the prefix has to end with the separator:
        // "Export|IncludeGrp|" and "EmbedTexture" give "Export|IncludeGrp|EmbedTexture".
        const KString path = prefix + rest;
        // The former value has to be read before the next line overwrites it. Paths should be
        // distinct, as a repeated one would record the value just set.
        mFormerValues.emplace_back(path, settings.GetBoolProp(path, false));
        settings.SetBoolProp(path, value);
    }
}

ScopedIOSettings::~ScopedIOSettings()
{
    // The shared tree is fetched again rather than remembered, so it must still exist when the
    // scope ends. Nested scopes unwind from the inside out, each restoring what it found.
    for (const auto& [path, value] : mFormerValues)
        KNyxIOSettings::IOSettingsRef().SetBoolProp(path, value);
}

} // namespace nyxsdk_cm_infra

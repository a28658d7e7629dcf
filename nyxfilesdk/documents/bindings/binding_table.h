#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/values/uri.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Joins something on the source side, such as a property of a material, to something on the destination
/// side, such as a parameter of a shader. Each side has a name and an entry type, which says what the name
/// stands for; the views below read and write them.
class NYXSDK_API KNyxBindingTableEntry
{
public:
    // Null texts are empty.
    void SetSource(const char* name) { mSource.name = name; }
    const char* GetSource() const { return mSource.name; }
    void SetDestination(const char* name) { mDestination.name = name; }
    const char* GetDestination() const { return mDestination.name; }
    void SetEntryType(const char* type, bool asSource) { (asSource ? mSource : mDestination).type = type; }
    const char* GetEntryType(bool asSource) const { return (asSource ? mSource : mDestination).type; }

    /// A host's own pointer.
    void SetUserDataPtr(void* data) { mUserData = data; }
    void* GetUserDataPtr() const { return mUserData; }

private:
    struct KSide
    {
        KString name;
        KString type = "NyxUnknownEntry";
    };

    KSide mSource, mDestination;
    void* mUserData = nullptr;
};

/// The entries of a table, one after the other in memory.
class NYXSDK_API KNyxBindingTableEntryArray
{
public:
    KNyxBindingTableEntryArray() = default;
    /// Reserves what the other one has reserved.
    KNyxBindingTableEntryArray(const KNyxBindingTableEntryArray& other) { *this = other; }
    KNyxBindingTableEntryArray& operator=(const KNyxBindingTableEntryArray& other);

    void Reserve(size_t count) { mEntries.reserve(count); }
    size_t GetCapacity() const { return mEntries.capacity(); }
    size_t GetCount() const { return mEntries.size(); }
    KNyxBindingTableEntry& operator[](size_t index) { return mEntries[index]; }
    const KNyxBindingTableEntry& operator[](size_t index) const { return mEntries[index]; }
    const KNyxBindingTableEntry* begin() const { return mEntries.data(); }
    const KNyxBindingTableEntry* end() const { return mEntries.data() + mEntries.size(); }
    /// Appends an entry, which stays where it is until the next one is added.
    KNyxBindingTableEntry& Add();

private:
    std::vector<KNyxBindingTableEntry, KHandlerAllocator<KNyxBindingTableEntry>> mEntries;
};

/// What binding tables and binding operators have in common: a list of entries.
class NYXSDK_API KNyxBindingTableBase : public KNyxObject
{
    NYX_ABSTRACT_OBJECT_CLASS(KNyxBindingTableBase, KNyxObject)

public:
    /// References to entries, and views of them, end with the next addition.
    KNyxBindingTableEntry& AddNewEntry() { return mEntries.Add(); }
    size_t GetEntryCount() const { return mEntries.GetCount(); }
    KNyxBindingTableEntry& GetEntry(size_t index) { return mEntries[index]; }
    const KNyxBindingTableEntry& GetEntry(size_t index) const { return mEntries[index]; }
    // The first entry with this name on that side; null when there is none.
    const KNyxBindingTableEntry* GetEntryForSource(const char* name) const;
    const KNyxBindingTableEntry* GetEntryForDestination(const char* name) const;

    /// Copies the entries alone.
    KNyxBindingTableBase& operator=(const KNyxBindingTableBase& other);

protected:
    ~KNyxBindingTableBase() override = 0;

private:
    KNyxBindingTableEntryArray mEntries;
};

/// Says what a shader's parameters are bound to. An implementation finds its tables by their target names.
class NYXSDK_API KNyxBindingTable : public KNyxBindingTableBase
{
    NYX_OBJECT_CLASS(KNyxBindingTable, KNyxBindingTableBase)

public:
    // clang-format off
    static constexpr const char* sTargetName      = "TargetName";
    static constexpr const char* sTargetType      = "TargetType";
    static constexpr const char* sDescRelativeURL = "DescRelativeURL";
    static constexpr const char* sDescAbsoluteURL = "DescAbsoluteURL";
    static constexpr const char* sDescTAG         = "DescTAG";
    static constexpr const char* sCodeRelativeURL = "CodeRelativeURL";
    static constexpr const char* sCodeAbsoluteURL = "CodeAbsoluteURL";
    static constexpr const char* sCodeTAG         = "CodeTAG";

    static constexpr const char* sDefaultTargetName      = "";
    static constexpr const char* sDefaultTargetType      = "";
    static constexpr const char* sDefaultDescRelativeURL = "";
    static constexpr const char* sDefaultDescAbsoluteURL = "";
    static constexpr const char* sDefaultDescTAG         = "shader";
    static constexpr const char* sDefaultCodeRelativeURL = "";
    static constexpr const char* sDefaultCodeAbsoluteURL = "";
    static constexpr const char* sDefaultCodeTAG         = "shader";
    // clang-format on

    KStringProperty TargetName;
    KStringProperty TargetType; // what the table binds to
    // The files that describe the shader and that hold its code, each with the shader's name in them.
    KNyxTypedProperty<nyxURI> DescRelativeURL, DescAbsoluteURL;
    KStringProperty DescTAG;
    KNyxTypedProperty<nyxURI> CodeRelativeURL, CodeAbsoluteURL;
    KStringProperty CodeTAG;

    /// Copies the entries and the properties, but not the name.
    KNyxBindingTable& operator=(const KNyxBindingTable& other);
    /// An instance shares the properties and has no entries; a copy has no name.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
};

/// Reads and writes one side of an entry, when that is of the view's entry type. The entry may be null.
class NYXSDK_API KNyxEntryView
{
public:
    static constexpr const char* sEntryType = "NyxUnknownEntry";

    /// With create the side becomes one of the view's type.
    KNyxEntryView(KNyxBindingTableEntry* entry, bool asSource, bool create = false)
        : mAsSource(asSource), mEntry(entry)
    {
        if (create)
            KNyxEntryView::Create();
    }
    virtual ~KNyxEntryView() = default;

    virtual bool IsValid() const
    {
        return mEntry && EntryType() == KString::ViewOf(mEntry->GetEntryType(mAsSource));
    }
    /// Makes the side one of the view's type.
    virtual bool Create();
    virtual const char* EntryType() const { return sEntryType; }

protected:
    // The name on the view's side, whatever its type.
    const char* GetAnyName() const;
    void SetAnyName(const char* name);
    // The same for a valid view; others read as the empty text and change nothing.
    const char* GetName() const { return IsValid() ? GetAnyName() : ""; }
    void SetName(const char* name)
    {
        if (IsValid())
            SetAnyName(name);
    }

private:
    bool mAsSource;
    KNyxBindingTableEntry* mEntry;
};

/// A view whose entry type is the text View::sEntryType.
template <class View>
class NYXSDK_API KNyxTypedEntryView : public KNyxEntryView
{
public:
    KNyxTypedEntryView(KNyxBindingTableEntry* entry, bool asSource, bool create = false)
        : KNyxEntryView(entry, asSource)
    {
        if (create)
            Create();
    }
    const char* EntryType() const override { return View::sEntryType; }
};

/// A property of the object that is shaded.
class NYXSDK_API KNyxPropertyEntryView : public KNyxTypedEntryView<KNyxPropertyEntryView>
{
public:
    static constexpr const char* sEntryType = "KNyxPropertyEntry";
    using KNyxTypedEntryView::KNyxTypedEntryView;
    const char* GetProperty() const { return GetName(); }
    void SetProperty(const char* name) { SetName(name); }
};

/// The result of a binding operator of the same implementation, by its target name.
class NYXSDK_API KNyxOperatorEntryView : public KNyxTypedEntryView<KNyxOperatorEntryView>
{
public:
    static constexpr const char* sEntryType = "KNyxOperatorEntry";
    using KNyxTypedEntryView::KNyxTypedEntryView;
    const char* GetOperatorName() const { return GetName(); }
    void SetOperatorName(const char* name) { SetName(name); }
};

/// A constant of the implementation.
class NYXSDK_API KNyxConstantEntryView : public KNyxTypedEntryView<KNyxConstantEntryView>
{
public:
    static constexpr const char* sEntryType = "KNyxConstantEntry";
    using KNyxTypedEntryView::KNyxTypedEntryView;
    const char* GetConstantName() const { return GetName(); }
    void SetConstantName(const char* name) { SetName(name); }
};

/// Another binding table of the implementation, by its target name.
class NYXSDK_API KNyxBindingsEntryView : public KNyxTypedEntryView<KNyxBindingsEntryView>
{
public:
    static constexpr const char* sEntryType = "KNyxBindingsEntry";
    using KNyxTypedEntryView::KNyxTypedEntryView;
    const char* GetBindingTableName() const { return GetName(); }
    void SetBindingTableName(const char* name) { SetName(name); }
};

/// A shader's parameter by its own name.
class NYXSDK_API KNyxMentalShaderParameterView : public KNyxTypedEntryView<KNyxMentalShaderParameterView>
{
public:
    static constexpr const char* sEntryType = "KNyxMentalShaderParameterEntry";
    using KNyxTypedEntryView::KNyxTypedEntryView;
    const char* GetParameter() const { return GetName(); }
    void SetParameter(const char* name) { SetName(name); }
};

/// What a shader's parameter means, such as "TEXCOORD12". The name is read and set whatever the side's type.
class NYXSDK_API KNyxSemanticEntryView : public KNyxTypedEntryView<KNyxSemanticEntryView>
{
public:
    static constexpr const char* sEntryType = "NyxSemanticEntry";
    using KNyxTypedEntryView::KNyxTypedEntryView;
    void SetSemantic(const char* name) { SetAnyName(name); }
    /// Without its index: "TEXCOORD". A single letter keeps it.
    KString GetSemantic(bool withIndex = true) const;
    /// 12, or 0 without one.
    int GetIndex() const;
};

} // namespace nyxsdk_cm_infra

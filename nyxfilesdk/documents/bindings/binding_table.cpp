/*
 * Keeps the joins between named sources and named destinations, and lets typed views read and
 * write one side of a join. The entries sit in one growing array, which lookups by name scan from
 * the front. Views own no entry: they change it in place, and the side's type text decides whether
 * their guarded names can be read or set.
 */
#include "nyxfilesdk/documents/bindings/binding_table.h"

#include "nyxfilesdk/objects/properties/property_table.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_ABSTRACT_CLASS(KNyxBindingTableBase)
NYX_REGISTER_CLASS(KNyxBindingTable)

// Entries

KNyxBindingTableEntryArray& KNyxBindingTableEntryArray::operator=(const KNyxBindingTableEntryArray& other)
{
    // Assigning a vector brings the elements but not the spare room, so the other's capacity is
    // asked for separately.
    Reserve(other.GetCapacity());
    mEntries = other.mEntries;
    return *this;
}

KNyxBindingTableEntry& KNyxBindingTableEntryArray::Add()
{
    // Grows by half, but by at least one entry: from 4 to 6, and from 0 to 1 or 1 to 2, where half
    // rounds down to nothing.
    if (GetCount() == GetCapacity())
        Reserve(std::max(GetCapacity() + GetCapacity() / 2, GetCount() + 1));
    return mEntries.emplace_back();
}

// Pure to keep the class abstract, but derived destructors still call it, so it needs a body.
KNyxBindingTableBase::~KNyxBindingTableBase() = default;

KNyxBindingTableBase& KNyxBindingTableBase::operator=(const KNyxBindingTableBase& other)
{
    mEntries = other.mEntries;
    return *this;
}

static const KNyxBindingTableEntry* Find(const KNyxBindingTableEntryArray& entries,
                                         const char* (KNyxBindingTableEntry::*getName)() const,
                                         const char* name)
{
    for (const KNyxBindingTableEntry& entry : entries) {
        if (KString::ViewOf(name) == (entry.*getName)())
            return &entry;
    }
    return nullptr;
}

const KNyxBindingTableEntry* KNyxBindingTableBase::GetEntryForSource(const char* name) const
{
    return Find(mEntries, &KNyxBindingTableEntry::GetSource, name);
}

const KNyxBindingTableEntry* KNyxBindingTableBase::GetEntryForDestination(const char* name) const
{
    return Find(mEntries, &KNyxBindingTableEntry::GetDestination, name);
}

// Tables

// clang-format off
static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxBindingTable::TargetName>,      KNyxBindingTable::sTargetName,      &DTString,  KNyxBindingTable::sDefaultTargetName},
    {PropertyMember<&KNyxBindingTable::TargetType>,      KNyxBindingTable::sTargetType,      &DTString,  KNyxBindingTable::sDefaultTargetType},
    {PropertyMember<&KNyxBindingTable::CodeAbsoluteURL>, KNyxBindingTable::sCodeAbsoluteURL, &DTXRefUri, KNyxBindingTable::sDefaultCodeAbsoluteURL},
    {PropertyMember<&KNyxBindingTable::CodeRelativeURL>, KNyxBindingTable::sCodeRelativeURL, &DTXRefUri, KNyxBindingTable::sDefaultCodeRelativeURL},
    {PropertyMember<&KNyxBindingTable::CodeTAG>,         KNyxBindingTable::sCodeTAG,         &DTString,  KNyxBindingTable::sDefaultCodeTAG},
    {PropertyMember<&KNyxBindingTable::DescAbsoluteURL>, KNyxBindingTable::sDescAbsoluteURL, &DTXRefUri, KNyxBindingTable::sDefaultDescAbsoluteURL},
    {PropertyMember<&KNyxBindingTable::DescRelativeURL>, KNyxBindingTable::sDescRelativeURL, &DTXRefUri, KNyxBindingTable::sDefaultDescRelativeURL},
    {PropertyMember<&KNyxBindingTable::DescTAG>,         KNyxBindingTable::sDescTAG,         &DTString,  KNyxBindingTable::sDefaultDescTAG},
};
// clang-format on

bool KNyxBindingTable::ConstructProperties(bool forceSet)
{
    KNyxBindingTableBase::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxBindingTable& KNyxBindingTable::operator=(const KNyxBindingTable& other)
{
    // The base brings the entries without calling KNyxObject's assignment.
    KNyxBindingTableBase::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxBindingTable::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eNone, "");
}

// Views

bool KNyxEntryView::Create()
{
    // The side keeps its name. EntryType is virtual, so typed views call Create in their own
    // constructor: during the base's, it would still give the base's type.
    if (mEntry)
        mEntry->SetEntryType(EntryType(), mAsSource);
    return mEntry;
}

const char* KNyxEntryView::GetAnyName() const
{
    if (!mEntry)
        return "";
    return mAsSource ? mEntry->GetSource() : mEntry->GetDestination();
}

void KNyxEntryView::SetAnyName(const char* name)
{
    if (mEntry)
        mAsSource ? mEntry->SetSource(name) : mEntry->SetDestination(name);
}

KString KNyxSemanticEntryView::GetSemantic(bool withIndex) const
{
    const std::string_view name = GetAnyName();
    // In "TEXCOORD12" the last character that is no digit is at 7, so the first 8 stay. A name of
    // digits alone gives npos and is returned whole.
    const size_t last = name.find_last_not_of("0123456789");
    return KString(withIndex || last == 0 || last == name.npos ? name : name.substr(0, last + 1));
}

int KNyxSemanticEntryView::GetIndex() const
{
    int index = 0;
    // The bare semantic's length is where the digits start: 8 in "TEXCOORD12", which leaves "12".
    // For "C3" nothing is left and the index stays 0.
    ParseNumber(GetAnyName() + GetSemantic(false).GetLen(), index);
    return index;
}

} // namespace nyxsdk_cm_infra

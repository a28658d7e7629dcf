#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>
#include <cstring>
#include <optional>

// Blocks of properties. Each property has a record with its name, type, flags and value:
//
//     Properties60: { Property: "Visibility", "Visibility", "A+", 1 }
//
// ForEachToWrite says which properties have no record, since the reader's object has their values anyway.
// Before version 7 the block of a node also holds the properties of its attribute.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr unsigned kSavedObjectFlags = 0xFFFFF;

/// The flags that a record holds, each as a letter, in this order.
struct KFlagLetter
{
    eNyxPropertyFlags flag;
    char letter;
};
constexpr KFlagLetter kFlagLetters[] = {
    {eFlagAnimatable, 'A'}, {eFlagAnimated, '+'}, {eFlagUserDefined, 'U'},
    {eFlagBit13, 'P'},      {eFlagBit14, 'L'},
};

/// For the name "a|b|c", creates "c" below the property "a|b", else "b|c" below "a", else "a|b|c" itself.
KNyxProperty CreateProperty(KNyxObject& object, const KString& name, const KNyxDataType& type)
{
    int searches = 10; // no more, since the name in a damaged file may have any number of separators
    for (size_t end = name.GetLen(); end > 0 && searches > 0; --searches) {
        end = name.View().rfind(*KNyxProperty::sHierarchicalSeparator, end - 1);
        if (end == std::string_view::npos)
            break;
        if (const KNyxProperty parent = object.FindPropertyHierarchical(name.Left(end)); parent.IsValid())
            return KNyxProperty::Create(parent, name.Mid(end + 1), type);
    }
    return KNyxProperty::Create(&object, name, type);
}

bool IsOwn(const KNyxPropertyPage& page, int id)
{
    const KNyxPropertyPage* holder = nullptr;
    page.GetPropertyEntry(id, &holder);
    return holder == &page;
}

/// The page of the object's class. Null for an instance, and for an object of a host's class.
KNyxPropertyPage* FindClassPage(const KNyxObject& object)
{
    KNyxPropertyPage* page = object.GetPropertyHandle().GetPage()->GetInstanceOf();
    return page && !page->GetDataPtr() && IsOfLibraryClass(object) ? page : nullptr;
}

/// The id of the next property that the object or one of its originals has changed or added; -1 for none.
int GetNextChanged(const KNyxPropertyPage& page, int id)
{
    unsigned next = unsigned(-1);
    for (const KNyxPropertyPage* own = &page; own->GetDataPtr(); own = own->GetInstanceOf())
        next = std::min(next, unsigned(own->GetNextWithOwnEntry(id)));
    return int(next);
}

const char* GetRecordName(ELayout layout) { return layout == eVersion7 ? "P" : "Property"; }

/// Marks the properties of the attribute in the block of a node.
constexpr char kAttributeLetter = 'N';

/// Reads the open block of properties into an object and, for a node, into its attribute.
class KBlockReader
{
public:
    /// The attribute may be null, and so may "passed": see FindPassedRecords.
    KBlockReader(KRecordReader& in, KNyxObject& object, KNyxObject* attribute, bool hasTypeNames,
                 KPassedRecords* passed)
        : mIn(in), mObject(object), mAttribute(attribute), mHasTypeNames(hasTypeNames),
          mPassed(in.GetFile().FieldGetCount() == 1 ? passed : nullptr)
    {}

    /// Passes over the records of the attribute if they were read before, for another node.
    void Read(bool takesAttributeRecords)
    {
        const char* recordName = GetRecordName(mIn.GetLayout());
        std::vector<int> unclear; // records that only the attribute has a property for
        for (int place = 0; auto record = mIn.Open(recordName); ++place) {
            if (!ReadHead())
                continue;
            const bool isOfAttribute = Has(kAttributeLetter) && !mIn.Is(eVersion7);
            if (isOfAttribute && mAttribute)
                mAttributeNames.emplace_back(mName);
            if (isOfAttribute && !takesAttributeRecords)
                continue;
            KNyxObject& owner = isOfAttribute && mAttribute ? *mAttribute : mObject;
            const KNyxProperty property = Find(owner);
            if (!property.IsValid() && mAttribute && !isOfAttribute && !Has('U') &&
                Find(*mAttribute).IsValid())
                unclear.push_back(place);
            else
                ReadInto(owner, property);
            if (mPassed && !isOfAttribute && !Has('U') && property.IsValid() &&
                !IsOwn(*property.GetPropertyHandle().GetPage(), property.GetPropertyHandle().GetId()))
                mPassed->Add(size_t(place));
        }
        if (!mAttribute)
            return;
        // Other programs write properties of the attribute as if they were the node's. But a node may also
        // have a property of this name, if the attribute has a record of its own for it.
        std::ranges::sort(mAttributeNames);
        for (int place : unclear) {
            mIn.GetFile().FieldReadBegin(recordName, place);
            ReadHead();
            KNyxObject& owner = HasAttributeRecord(mName) ? mObject : *mAttribute;
            ReadInto(owner, Find(owner));
            mIn.GetFile().FieldReadEnd();
        }
        if (takesAttributeRecords)
            CopyValuesToAttribute();
    }

private:
    /// False for a record of an unknown type.
    bool ReadHead()
    {
        KNyx& file = mIn.GetFile();
        mName = file.FieldReadC();
        mType = &mIn.FindDataType(file.FieldReadC());
        if (const char* ownName = mHasTypeNames ? file.FieldReadC() : ""; *ownName) {
            // Of two types with this name, the first type of the record tells which is meant.
            if (const KNyxDataType& own = FindNyxDataType(ownName, mType->GetType()); own.Valid())
                mType = &own;
            else if (*mType == DTAction) // which would have no value, but stands for all types made of a bool
                mType = &DTBool;
        }
        mLetters = file.FieldReadC();
        return mType->Valid();
    }

    bool Has(char letter) const { return std::ranges::find(mLetters, letter) != mLetters.end(); }
    bool HasAttributeRecord(std::string_view name) const
    {
        return std::ranges::binary_search(mAttributeNames, name, std::less<>());
    }

    /// Looks at the next property first: most records stand in the order of the properties.
    KNyxProperty Find(KNyxObject& owner)
    {
        KNyxPropertyPage* page = owner.GetPropertyHandle().GetPage();
        const int next = page->GetMinimumPropertyId(&owner == mLastOwner ? mLastId : 0, false);
        const bool isNext =
            next != -1 && std::strcmp(mName, page->GetName(next)) == 0 && page->GetParent(next) == 0;
        const KNyxProperty property =
            isNext ? KNyxProperty(KNyxPropertyHandle(page, next)) : owner.FindPropertyHierarchical(mName);
        if (isNext || property.IsValid()) {
            mLastOwner = &owner;
            mLastId = property.GetPropertyHandle().GetId();
        }
        return property;
    }

    void ReadInto(KNyxObject& owner, KNyxProperty property)
    {
        if (!property.IsValid())
            property = CreateProperty(owner, mName, *mType);
        if (!property.IsValid())
            return;
        const eNyxPropertyFlags flags = property.GetPropertyHandle().GetFlags();
        for (auto [flag, letter] : kFlagLetters) {
            if (const bool isSet = Has(letter); bool(flags & flag) != isSet)
                property.ModifyFlag(flag, isSet);
        }
        // A reference has no value in the file, and the property keeps its own: a colour below a texture.
        if (mType->GetType() != eUndefined && mType->GetType() != eReference && *mType != DTAction)
            ReadValue(mIn, property, mType->GetType(), Has('U'));
    }

    /// Copies values of the node to the attribute's properties of the same names, unless these have records.
    void CopyValuesToAttribute()
    {
        KNyxPropertyPage* page = mObject.GetPropertyHandle().GetPage();
        for (int id = page->GetNextWithOwnValue(0); id != -1; id = page->GetNextWithOwnValue(id)) {
            const KNyxProperty given = KNyxPropertyHandle(page, id);
            KNyxProperty same = mAttribute->FindProperty(given.GetName());
            if (same.IsValid() && same.GetPropertyDataType() == given.GetPropertyDataType() &&
                !given.GetFlag(eFlagUserDefined) && !HasAttributeRecord(given.GetName()))
                same.CopyValue(given);
        }
    }

    KRecordReader& mIn;
    KNyxObject& mObject;
    KNyxObject* mAttribute;
    bool mHasTypeNames;
    KPassedRecords* mPassed;
    std::vector<std::string> mAttributeNames; // in the records of the attribute
    const KNyxObject* mLastOwner = nullptr;
    int mLastId = 0;

    // The open record. The texts live as long as the block.
    const char* mName = "";
    const KNyxDataType* mType = nullptr;
    std::string_view mLetters;
};

/// The records that changed nothing in earlier objects of the class, and needn't be read again. Null for an
/// object that isn't new, or not of the library's class.
KPassedRecords* FindPassedRecords(KRecordReader& in, const KNyxObject& object)
{
    const KNyxPropertyPage* classPage = in.GetFile().IsBinary() ? FindClassPage(object) : nullptr;
    if (!classPage || object.GetPropertyHandle().GetPage()->GetNextWithOwnEntry(0) != -1)
        return nullptr;
    KPassedRecords& passed = in.mPassedRecords[classPage];
    passed.BeginBlock();
    return &passed;
}

void ReadBlock(KRecordReader& in, KNyxObject& object, KNyxObject* attribute, bool takesAttributeRecords)
{
    const bool isNewBlock = in.Is(eVersion7) || in.GetFile().FieldGetInstanceCount("Properties70") > 0;
    const char* name = isNewBlock ? "Properties70" : "Properties60";
    while (auto record = in.Open(name)) {
        KPassedRecords* passed = isNewBlock ? nullptr : FindPassedRecords(in, object);
        if (KNyxImpl::Of(in.GetFile()).BeginBlock(passed)) {
            const KRecordScope block(in.GetFile(), true, KRecordScope::eBlock);
            return KBlockReader(in, object, attribute, isNewBlock, passed).Read(takesAttributeRecords);
        }
        in.CheckFile(name);
    }
}

/// The properties that the object has in a reader before its block is read: those of its original or its
/// class. Null if they aren't certain, so that all properties have to be written.
KNyxPropertyPage* FindReaderDefaults(KRecordWriter& out, const KNyxObject& object)
{
    if (const KNyxObject* original = out.GetOriginal(object))
        return original->GetPropertyHandle().GetPage();
    // A new marker has another colour than its class. Only readers of version 7 allow for that.
    if (!out.Is(eVersion7) && object.Is(KNyxMarker::ClassId))
        return nullptr;
    KNyxPropertyPage* page = out.HasTemplate(object) ? object.GetPropertyHandle().GetPage() : nullptr;
    while (page && page->GetDataPtr())
        page = page->GetInstanceOf();
    return page;
}

/// Whether a record of the property would change nothing in the reader's object.
bool IsReaderDefault(KNyxPropertyPage& page, KNyxPropertyPage& defaults, int id)
{
    const KNyxPropertyEntry* inherited = defaults.GetPropertyEntry(id);
    if (page.GetPropertyEntry(id) == inherited)
        return true;
    const unsigned changedFlags = page.GetFlags(id) ^ defaults.GetFlags(id);
    auto isChanged = [&](const KFlagLetter& saved) { return changedFlags & saved.flag; };
    if (!inherited || changedFlags & eFlagNotSaved || std::ranges::any_of(kFlagLetters, isChanged))
        return false;
    if (page.FindPropertyValue(id) == defaults.FindPropertyValue(id))
        return true;
    // A value that was set is written, even if it equals that of the class or of a missing original.
    return defaults.GetDataPtr() &&
           !InheritsFromMissing(*static_cast<const KNyxObject*>(page.GetDataPtr())) &&
           KNyxProperty(KNyxPropertyHandle(&page, id)).CompareValue(KNyxPropertyHandle(&defaults, id));
}

/// Whether the object has a property of the same name, below the same compound.
bool HasSame(const KNyxObject& object, KNyxPropertyPage& page, int id)
{
    if (page.GetParent(id) == 0)
        return object.FindProperty(page.GetName(id)).IsValid();
    return object.FindPropertyHierarchical(KNyxProperty(KNyxPropertyHandle(&page, id)).GetHierarchicalName())
        .IsValid();
}

/// Whether a host has added the property to a node whose attribute has one of the same name, such as "Color".
/// Readers would confuse the two. They give a node without an attribute a null, whose names count there.
bool LooksLikeAttributeProperty(const KNyxProperty& property)
{
    const auto* node = KNyxCast<KNyxNode>(property.GetNyxObject());
    KNyxPropertyPage* page = property.GetPropertyHandle().GetPage();
    const int id = property.GetPropertyHandle().GetId();
    if (!node || !page->GetInstanceOf() || page->GetInstanceOf()->GetPropertyEntry(id))
        return false;
    if (const KNyxNodeAttribute* attribute = node->GetNodeAttribute())
        return HasSame(*attribute, *page, id);
    constexpr std::string_view kOfNull[] = {KNyxNull::sColor, KNyxNull::sSize, KNyxNull::sLook};
    return std::ranges::find(kOfNull, property.GetName()) != std::end(kOfNull);
}

bool IsUnknownTo(const KExportTarget& target, const KNyxProperty& property)
{
    return target.leftOutTypes >> property.GetPropertyHandle().GetType() & 1 ||
           (target.leavesOutCompounds &&
            KString::ViewOf(property.GetPropertyDataType().GetName()) == "Compound");
}

/// Whether the object's class or original has the same property with the same value.
bool IsUnchanged(const KNyxProperty& property)
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    KNyxPropertyPage* former = property.GetNyxObject()->GetPropertyHandle().GetPage()->GetInstanceOf();
    return former && former->GetPropertyEntry(handle.GetId()) &&
           (handle.GetType() == eUndefined ||
            property.CompareValue(KNyxPropertyHandle(former, handle.GetId())));
}

/// Calls the function for each property that needs a record. The page is the object's own, or has other
/// values for the file. An attribute in the record of a node also needs a record for each property whose name
/// the node has too: readers would give it the node's value. For all other objects, the outer node is null.
template <class Function>
void ForEachToWrite(KRecordWriter& out, KNyxObject& object, KNyxPropertyPage& page,
                    const KNyxObject* outerNode, Function function)
{
    KNyxPropertyPage* defaults = FindReaderDefaults(out, object);
    const bool leavesOut = out.mTarget.leftOutTypes && out.GetScene() && LiesIn(object, out.GetDocument());
    // A reader's new instance has no default attribute, even if its original has one.
    const auto* node = defaults && defaults->GetDataPtr() ? KNyxCast<KNyxNode>(&object) : nullptr;
    const int notInherited = node && node->DefaultAttributeIndex.Get() != -1
                                 ? node->DefaultAttributeIndex.GetPropertyHandle().GetId()
                                 : -1;
    const bool isOfClass = defaults && defaults == FindClassPage(object) && !outerNode;
    for (int id = 0;
         (id = isOfClass ? GetNextChanged(page, id) : page.GetMinimumPropertyId(id, false)) != -1;) {
        const bool isKnown = defaults && id != notInherited && IsReaderDefault(page, *defaults, id) &&
                             !(outerNode && HasSame(*outerNode, page, id));
        if (isKnown || page.GetFlags(id) & eFlagNotSaved)
            continue;
        if (const KNyxProperty property = KNyxPropertyHandle(&page, id);
            !leavesOut || !IsUnknownTo(out.mTarget, property))
            function(property);
        else if (property.GetFlag(eFlagUserDefined) || !IsUnchanged(property))
            out.WarnOnce(object, "the chosen version does not have all types of its properties");
    }
}

/// Whether records also have the name of the data type, as in version 7.
bool HasNewBlocks(const KRecordWriter& out) { return out.Is(eVersion7) || out.mTarget.hasTemplates; }

/// The texts in the record of the property. They are made once for all objects of a class.
const KPropertyTexts& GetTexts(KRecordWriter& out, const KNyxProperty& property, KPropertyTexts& room)
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    const KNyxPropertyPage* holder = nullptr;
    const KNyxPropertyInfo* info = handle.GetPage()->FindPropertyInfo(handle.GetId(), &holder);
    if (const auto known = out.mClassTexts.find(info); known != out.mClassTexts.end())
        return known->second;
    const KNyxDataType type = property.GetPropertyDataType();
    room = {property.GetHierarchicalName(), type.GetName(), NyxDataTypeToFormatPropertyType(type),
            type.GetName()};
    if (type.GetType() == eBool && type != DTAction)
        room.formatName = "bool"; // an "Action" would lose its value
    // Programs that don't know a host's own type need the name of a type of the format. Where a record has
    // room for one name only, the host needs the name of its own type.
    const bool isFound = FindStoredDataType(room.typeName) == type;
    if (!isFound || (HasNewBlocks(out) && !IsBuiltInDataType(type)))
        room.animatedName = room.formatName;
    // By the type of its values alone, a "Vector3D" or a user's "Rotation" would come back as a colour.
    const bool isOther = property.GetFlag(eFlagUserDefined) && IsBuiltInDataType(type) &&
                         FindStoredDataType(room.formatName) != type;
    if (!HasNewBlocks(out) && isFound && (isOther || FormatPropertyTypeToNyxDataType(room.typeName).Valid()))
        room.formatName = room.typeName;
    if (holder && !holder->GetDataPtr())
        out.mClassTexts[info] = room;
    return room;
}

// Most properties are as in the class. Their records are made once, and repeated for each object.

/// Empty if the class has properties whose records hold more than a value.
const KClassRecords& GetClassRecords(KRecordWriter& out, KNyxPropertyPage& page, EPropertyOwner owner)
{
    const auto [found, isNew] = out.mClassRecords.try_emplace({&page, owner == eOfAttribute});
    KClassRecords& records = found->second;
    if (!isNew)
        return records;
    for (int id = 0; (id = page.GetMinimumPropertyId(id, false)) != -1;) {
        const KNyxProperty property = KNyxPropertyHandle(&page, id);
        if (property.GetFlag(eFlagUserDefined) || property.GetPropertyHandle().GetType() == eBlob) {
            records = {};
            return records;
        }
        records.places.resize(size_t(id) + 1, records.bytes.size());
        records.bytes +=
            KNyxImpl::Of(out.GetFile()).mRecords.MakeRecord([&] { WriteProperty(out, property, owner); });
    }
    records.places.push_back(records.bytes.size());
    return records;
}

/// False, with nothing written, for an object that can't use the records of its class.
bool WriteWithClassRecords(KRecordWriter& out, const KNyxObject& object, KNyxPropertyPage& page,
                           EPropertyOwner owner)
{
    KNyxPropertyPage* classPage = FindClassPage(object);
    if (!classPage || out.Is(eVersion7) || out.mTarget.hasTemplates || out.mTarget.leftOutTypes ||
        !out.GetFile().IsBinary() || out.HasRenamed(page))
        return false;
    const KClassRecords& records = GetClassRecords(out, *classPage, owner);
    if (records.places.empty())
        return false;
    auto find = [&](int id) { return records.places[std::min(size_t(id), records.places.size() - 1)]; };
    for (int id = 0, next = 0; id != -1; id = next) {
        if (id != 0)
            WriteProperty(out, KNyxPropertyHandle(&page, id), owner);
        next = GetNextChanged(page, id);
        const size_t begin = find(id + 1), end = find(next);
        KNyxImpl::Of(out.GetFile()).mRecords.PutRecords({&records.bytes[begin], end - begin});
    }
    return true;
}

/// The page is the object's own, or has other values for the file.
void WriteBlock(KRecordWriter& out, KNyxObject& object, KNyxPropertyPage& page, KNyxObject* attribute)
{
    std::optional<KRecordScope> block;
    auto openBlock = [&] {
        out.GetFile().FieldWriteBegin(GetPropertyBlockName(out));
        out.GetFile().FieldWriteBlockBegin();
        block.emplace(out.GetFile(), false, KRecordScope::eRecordWithBlock);
    };
    if (!out.Is(eVersion7)) // which leaves an empty one out
        openBlock();
    if (!WriteWithClassRecords(out, object, page, eOfObject))
        ForEachToWrite(out, object, page, nullptr, [&](const KNyxProperty& property) {
            if (!block)
                openBlock();
            WriteProperty(out, property);
        });
    KNyxPropertyPage* attributePage = attribute ? attribute->GetPropertyHandle().GetPage() : nullptr;
    if (attribute && !WriteWithClassRecords(out, *attribute, *attributePage, eOfAttribute))
        ForEachToWrite(out, *attribute, *attributePage, &object,
                       [&](const KNyxProperty& property) { WriteProperty(out, property, eOfAttribute); });
}

// Version 5 has one record for each property that is not animatable: its name with the value alone.

constexpr int kBareValuesVersion = 100;

bool HasBareValue(ENyxType type)
{
    constexpr ENyxType kTypes[] = {eBool,   eInteger, eFloat,   eNumber, eVector,  eVector4,
                                   eMatrix, eEnum,    eKString, eTime,   eDistance};
    return std::ranges::find(kTypes, type) != std::end(kTypes);
}

/// Goes through the properties whose names can name a record: the object's, then the attribute's.
template <class Function>
void ForEachBareValue(KNyxObject& object, KNyxObject* attribute, Function function)
{
    for (KNyxObject* owner : {&object, attribute}) {
        for (KNyxProperty property = owner ? owner->GetFirstProperty() : KNyxProperty(); property.IsValid();
             property = owner->GetNextProperty(property)) {
            const std::string_view name = property.GetName();
            if (!property.GetFlag(eFlagAnimatable) && name.size() - 1 < UCHAR_MAX &&
                name.find_first_of("\"\r\n") == name.npos)
                function(property, property.GetPropertyHandle().GetType());
        }
    }
}

void WriteBareValues(KRecordWriter& out, KNyxObject& object, KNyxObject* attribute)
{
    auto block = out.OpenBlock("Properties");
    out.Put("Version", kBareValuesVersion);
    ForEachBareValue(object, attribute, [&](const KNyxProperty& property, ENyxType type) {
        out.GetFile().FieldWriteBegin(property.GetName());
        if (HasBareValue(type))
            WriteValue(out, property, false);
        out.GetFile().FieldWriteEnd();
    });
}

} // namespace

bool IsOfLibraryClass(const KNyxObject& object)
{
    const kNyxClassId classId = object.GetClassId(); // the one that its defaults come from
    return classId.GetClassIdInfo()->mOrigin == KNyxClassOrigin::eLibrary &&
           classId == object.GetRuntimeClassId();
}

const char* GetPropertyBlockName(const KRecordWriter& out)
{
    return HasNewBlocks(out) ? "Properties70" : "Properties60";
}

void WriteProperties(KRecordWriter& out, KNyxObject& object, KNyxObject* attribute)
{
    if (&object == out.mInside.attribute)
        return;
    if (out.Is(kVersion5)) {
        if (object.Is(KNyxNode::ClassId))
            WriteBareValues(out, object, attribute);
        return;
    }
    WriteBlock(out, object, *object.GetPropertyHandle().GetPage(), attribute);
}

void WriteProperties(KRecordWriter& out, KNyxObject& object, const KFileValues& values)
{
    if (!out.Is(kVersion5))
        WriteBlock(out, object, values.GetPage(), nullptr);
}

void WriteProperty(KRecordWriter& out, KNyxProperty property, EPropertyOwner owner)
{
    eNyxPropertyFlags flags = property.GetPropertyHandle().GetFlags();
    if (!property.IsValid() || flags & eFlagNotSaved)
        return;
    if (owner == eOfObject && !out.Is(eVersion7) && LooksLikeAttributeProperty(property))
        flags = flags | eFlagUserDefined; // so that readers leave it with the node
    KPropertyTexts room;
    const KPropertyTexts& texts = GetTexts(out, property, room);
    const char* formatName = flags & eFlagAnimatable ? texts.animatedName : texts.formatName;
    std::string letters;
    for (auto [flag, letter] : kFlagLetters) {
        const bool isMeant = flag != eFlagAnimated || flags & eFlagAnimatable;
        if (flags & flag && isMeant)
            letters += letter;
    }
    if (owner == eOfAttribute)
        letters += kAttributeLetter;

    for (const KString& name : out.GetNames(property, texts.name)) {
        out.GetFile().FieldWriteBegin(GetRecordName(out.GetLayout()));
        out.Add(name);
        out.Add(formatName);
        if (HasNewBlocks(out))
            out.Add(EqualNoCase(texts.typeName, formatName) ? "" : texts.typeName);
        out.Add(letters.c_str());
        WriteValue(out, property, flags & eFlagUserDefined);
        out.GetFile().FieldWriteEnd();
    }
}

void WriteObjectFlags(KRecordWriter& out, const KNyxObject& object)
{
    if (&object == out.mInside.attribute || out.Is(kVersion5))
        return;
    const unsigned flags = object.GetObjectFlags() & kSavedObjectFlags;
    // An instance without flags must not inherit those of its original.
    const KNyxObject* original = object.GetReferenceTo();
    if (flags || (original && original->GetObjectFlags() & kSavedObjectFlags))
        out.Put("ObjectFlags", int(flags));
}

void ReadProperties(KRecordReader& in, KNyxObject& object)
{
    if (in.Is(kVersion5)) {
        if (in.Is(eLater5) && &object != in.mInside.attribute)
            ReadBareValues(in, object, nullptr);
    } else if (&object == in.mInside.attribute)
        ReadBlock(in, *in.mInside.node, &object, true);
    else
        ReadBlock(in, object, nullptr, true);
}

void ReadNodeProperties(KRecordReader& in, KNyxNode& node, KNyxObject* sharedAttribute)
{
    ReadBlock(in, node, sharedAttribute, false);
}

bool ReadBareValues(KRecordReader& in, KNyxObject& object, KNyxObject* attribute)
{
    auto block = in.OpenBlock("Properties");
    if (!block || in.GetFile().FieldReadI("Version") < kBareValuesVersion)
        return false;
    ForEachBareValue(object, attribute, [&](KNyxProperty& property, ENyxType type) {
        if (auto record = in.Open(property.GetName()); record && HasBareValue(type))
            ReadValue(in, property, type, property.GetFlag(eFlagUserDefined));
    });
    return true;
}

void ReadObjectFlags(KRecordReader& in, KNyxObject& object)
{
    unsigned flags = 0;
    if (&object != in.mInside.attribute && in.Get("ObjectFlags", flags))
        object.SetObjectFlags((object.GetObjectFlags() & ~kSavedObjectFlags) | flags);
}

} // namespace nyxsdk_cm_infra

/*
 * Copies property values between a host's assets and objects, matching them by property name. Both
 * directions work from a list that grows while it is walked: a connection found during filling
 * adds its other end, so one call converts the whole connected net. The converter's maps outlast a
 * call, so something converted before is returned as it is and not filled again. An object to be
 * left out must therefore be registered before the first conversion that could reach it. Values of
 * an unknown type or unexpected kind are skipped without an error. Resolving URIs is a separate
 * walk over assets, with its own memory of visited ones.
 */
#include "nyxfilesdk/assets/asset_conversion.h"

#include "nyxfilesdk/assets/asset_units.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/values/uri.h"

#include <climits>

// Properties of a host's assets and of objects. A row of kValueKinds has the functions for both ways. Assets
// that refer to each other are made first and filled later, from a list: they may go in circles.

namespace nyxsdk_cm_infra
{
namespace
{

using namespace assets;
using IProperty = IPropertyTable::IProperty;
using Double2 = nyxVectorTemplate2<double>;
using Double3 = nyxVectorTemplate3<double>;
using Double4 = nyxVectorTemplate4<double>;
using Double44 = nyxVectorTemplate4<Double4>;

// The numbers are those that IProperty::GetType returns, and they follow from position: eText3 is
// 11 and eLink2 is 12. A new entry in the middle would shift all later ones. Zero stays free,
// because kValueKinds uses it as padding.
enum EAssetType {
    eBinary = 1,
    eText,
    eText2,
    eUri,
    eBoolean,
    eWhole,
    eScalar,
    eColor,
    eLink,
    eChoice,
    eText3,
    eLink2
};
// Bits of IProperty::GetFlags, to be tested with &. A property can carry several, so 5 means a
// list that has labels.
enum EAssetFlag { eHasLabels = 1, eIsNotFilled = 2, eIsList = 4, eIsDistance = 0x400 };

// Name of a child property that exists on imported properties only when the connection is
// disabled. If it is missing, the connection counts as enabled.
constexpr const char* kConnectionEnabled = "connectionEnabled";
// Serves as asset type and as class name, and is also the text stored in the "assettype" mark.
constexpr const char* kUVGeometry = "ZUVGeometry";

// clang-format off
constexpr struct { int code; const char* name; KNyxSystemUnit unit; } kUnits[] = {
    {8206, "mm",   KNyxSystemUnit::mm},
    {8204, "dm",   KNyxSystemUnit::dm},
    {8205, "cm",   KNyxSystemUnit::cm},
    {8193, "m",    KNyxSystemUnit::m},
    {8201, "km",   KNyxSystemUnit::km},
    {8214, "inch", KNyxSystemUnit::Inch},
    {8215, "ft",   KNyxSystemUnit::Foot},
    {8225, "mile", KNyxSystemUnit::Mile},
    {8221, "yd",   KNyxSystemUnit::Yard},
};
// Asset type on the left, object class on the right. Types without a row become a plain
// KNyxObject.
constexpr std::pair<const char*, const char*> kClasses[] = {
    {"texture",            "KNyxTexture"},
    {"materialappearance", "KNyxSurfaceMaterial"},
    {"lightappearance",    "KNyxLight"},
    {"proceduralgeometry", "KNyxProceduralGeometry"},
    {"sceneeffect",        "KNyxSceneEffect"},
    {"swatchscene",        "KNyxSwatchScene"},
    {"environment",        "KNyxEnvironment"},
    {kUVGeometry,          kUVGeometry},
};
// clang-format on

const char* GetClassNameFromAssetType(const KString& type)
{
    for (auto [assetType, className] : kClasses) {
        if (type == assetType)
            return className;
    }
    return "KNyxObject";
}

enum EAccess { eToRead, eToWrite };

// Calls the function for each property that isn't null. The iterator's deleter must match the way
// it was opened, so both choices depend on the same access value. The deleter also runs if the
// function throws, and isn't called when opening gave null.
template <class Function>
void ForEachProperty(IAssetInstance& asset, EAccess access, Function function)
{
    auto close = [&](IAssetPropertyIterator* open) {
        access == eToWrite ? asset.ClosePropertiesForWrite(open) : asset.CloseProperties(open);
    };
    const std::unique_ptr<IAssetPropertyIterator, decltype(close)> walk(
        access == eToWrite ? asset.OpenPropertiesForWrite() : asset.OpenProperties(), close);
    for (; walk && walk->IsValid(); walk->Next()) {
        if (IProperty* property = walk->Current())
            function(*property);
    }
}

KString GetName(const IProperty& property)
{
    KString name;
    property.GetName(name);
    return name;
}

// Entries. Colours go as four doubles, since KNyxColor would cut them to 0 to 1.

auto GetEntry(const auto& value, int index) { return value.Get(index); }
// IColorValue hands out its channels through references, so it needs its own overload. Being no
// template, it wins over the generic one for the same argument type.
Double4 GetEntry(const IColorValue& value, int index)
{
    Double4 color;
    value.Get(color[0], color[1], color[2], color[3], index);
    return color;
}

void SetEntry(auto& value, const auto& entry, int index) { value.Set(entry, index); }
void SetEntry(IColorValue& value, const Double4& color, int index)
{
    value.Set(color[0], color[1], color[2], color[3], index);
}

// The type that GetEntry returns for a value class, such as KString for IStringValue and Double4
// for IColorValue. Readers and writers both take their entry type from here, so a property is read
// back as the type it was set with.
template <class Value>
using KEntry = decltype(GetEntry(std::declval<const Value&>(), 0));

// To the object. The result is invalid for a value that is of another kind, or has no entry.

KNyxProperty Put(KNyxObject& object, const IProperty& from, const KNyxDataType& type, const auto& value)
{
    KNyxProperty property = KNyxProperty::Create(&object, GetName(from), type);
    property.Set(value);
    return property;
}

// Only entry 0 is taken. A missing value, one of another class and one without entries all give an
// invalid property, which the caller skips.
template <class Value>
KNyxProperty ReadOne(KNyxObject& object, const IProperty& from, const KNyxDataType& type)
{
    const auto* value = dynamic_cast<const Value*>(from.GetValue());
    return value && value->GetCount() > 0 ? Put(object, from, type, GetEntry(*value, 0)) : KNyxProperty();
}

// Unlike ReadOne, an empty list still gives a valid property, holding an empty list. Only a
// missing value or one of another class is skipped.
template <class Value>
KNyxProperty ReadList(KNyxObject& object, const IProperty& from, const KNyxDataType& type)
{
    const auto* value = dynamic_cast<const Value*>(from.GetValue());
    KNyxValueList<KEntry<Value>> list;
    for (int i = 0; value && i < value->GetCount(); ++i)
        list.Add(GetEntry(*value, i));
    return value ? Put(object, from, type, list) : KNyxProperty();
}

KNyxProperty ReadBinary(KNyxObject& object, const IProperty& from, const KNyxDataType& type)
{
    const auto* value = dynamic_cast<const IBinaryValue*>(from.GetValue());
    return value ? Put(object, from, type, nyxBlob(value->GetData(0), value->GetSize(0))) : KNyxProperty();
}

// Used for single URIs and lists alike, since nyxURI can hold several.
KNyxProperty ReadUris(KNyxObject& object, const IProperty& from, const KNyxDataType& type)
{
    const auto* value = dynamic_cast<const IUriValue*>(from.GetValue());
    nyxURI uris;
    for (int i = 0; value && i < value->GetCount(); ++i)
        uris.AddURI(value->Get(i));
    return value ? Put(object, from, type, uris) : KNyxProperty();
}

// Makes a property without a value. CreateObjectFromAsset connects the objects afterwards, when it
// goes through the connections.
KNyxProperty ReadLink(KNyxObject& object, const IProperty& from, const KNyxDataType& type)
{
    return KNyxProperty::Create(&object, GetName(from), type);
}

// Chooses the property's type by what the value holds, and uses the row's type only as the
// fallback. The unit is tested first, so a value with a unit keeps only its first entry.
KNyxProperty ReadScalar(KNyxObject& object, const IProperty& from, const KNyxDataType& type)
{
    const auto* value = dynamic_cast<const IScalarValue*>(from.GetValue());
    if (!value || value->GetCount() < 1)
        return {};
    // With code 8205 and the distance flag, 2.5 becomes a distance of 2.5 cm. Without the flag, or
    // with a code that kUnits lacks, the pair (2.5, code) is stored, so the unit's number isn't
    // lost.
    if (const int unit = value->GetUnit()) {
        const char* unitName = GetAssetUnitName(unit);
        return unitName && from.GetFlags() & eIsDistance
                   ? Put(object, from, DTDistance, nyxDistance(value->Get(0), unitName))
                   : Put(object, from, DTDouble2, Double2(value->Get(0), unit));
    }
    // Entries fill the matrix row by row: entry 6 goes to rows[1][2]. The limit of 16 keeps longer
    // values inside it. Counts other than 3, 4 and 16 use just the first entry.
    Double44 rows;
    for (int i = 0; i < std::min(value->GetCount(), 16); ++i)
        rows[i / 4][i % 4] = value->Get(i);
    switch (value->GetCount()) {
    case 3:
        return Put(object, from, DTDouble3, Double3(rows[0][0], rows[0][1], rows[0][2]));
    case 4:
        return Put(object, from, DTDouble4, rows[0]);
    case 16:
        return Put(object, from, DTDouble44, rows);
    default:
        return Put(object, from, type, rows[0][0]);
    }
}

// To the asset

template <class Value>
void WriteOne(const KNyxProperty& from, IValue* to)
{
    // The asset's value is never resized here, so one without entries stays empty.
    if (auto* value = dynamic_cast<Value*>(to); value && value->GetCount() > 0)
        SetEntry(*value, from.Get<KEntry<Value>>(), 0);
}

// With kResizes the asset's list takes the length of the property's list. Lists of choices pass
// false and keep the number of entries that the asset has.
template <class Value, bool kResizes = true>
void WriteList(const KNyxProperty& from, IValue* to)
{
    const auto list = from.Get<KNyxValueList<KEntry<Value>>>();
    auto* value = dynamic_cast<Value*>(to);
    if (value && kResizes)
        value->Resize(int(list.Size()));
    for (int i = 0; value && i < value->GetCount(); ++i)
        SetEntry(*value, list.Get(size_t(i)), i);
}

void WriteBinary(const KNyxProperty& from, IValue* to)
{
    const nyxBlob blob = from.Get<nyxBlob>();
    if (auto* value = dynamic_cast<IBinaryValue*>(to))
        value->SetData(blob.Access(), blob.Size(), 0);
}

// A list is resized to the number of URIs. A single value gets at most the first one, and keeps
// what it has if the property holds none.
template <bool kIsList>
void WriteUris(const KNyxProperty& from, IValue* to)
{
    const nyxURI uris = from.Get<nyxURI>();
    const int count = int(uris.GetNumberOfURIs());
    auto* value = dynamic_cast<IUriValue*>(to);
    if (value && kIsList)
        value->Resize(count);
    for (int i = 0; value && i < std::min(value->GetCount(), kIsList ? INT_MAX : std::min(count, 1)); ++i)
        value->Set(uris.GetURI(size_t(i)), i);
}

// Counterpart of ReadScalar. The property's type decides first, as it tells whether there is a
// unit; after that the asset's own count decides how many entries are read from the property.
void WriteScalar(const KNyxProperty& from, IValue* to)
{
    auto* value = dynamic_cast<IScalarValue*>(to);
    if (!value || value->GetCount() < 1)
        return;
    auto setAll = [&](const auto& entries, int count, int first = 0) {
        for (int i = 0; i < count; ++i)
            value->Set(entries[i], first + i);
    };
    if (from.GetPropertyDataType() == DTDistance) {
        value->SetUnit(GetAssetUnitCode(from.Get<nyxDistance>().unit()));
        value->Set(from.Get<nyxDistance>().value(), 0);
    } else if (from.GetPropertyDataType() == DTDouble2) {
        // The second number is the unit code, as ReadScalar stored it: (2.5, 8205) sets unit 8205
        // and value 2.5. The range test comes before the cast, because converting a double that
        // doesn't fit an int is undefined; 3e9 thus gives unit 0, which means none.
        const Double2 pair = from.Get<Double2>();
        value->SetUnit(std::abs(pair[1]) <= INT_MAX ? int(pair[1]) : 0);
        value->Set(pair[0], 0);
    } else if (value->GetCount() == 3) {
        setAll(from.Get<Double3>(), 3);
    } else if (value->GetCount() == 4) {
        setAll(from.Get<Double4>(), 4);
    } else if (value->GetCount() == 16) {
        // Row 1 starts at entry 4, so its element 2 lands in entry 6, the same order as in
        // ReadScalar.
        for (int row = 0; row < 4; ++row)
            setAll(from.Get<Double44>()[row], 4, 4 * row);
    } else {
        value->Set(from.Get<double>(), 0);
    }
}

enum EForm { eSingle, eList, eBoth };

// One row for a set of type codes in a given form. FindKind takes the first row that fits.
struct KValueKind
{
    // Unused places are zero: {eBinary} is stored as 1, 0, 0.
    int codes[3];
    EForm form;
    const KNyxDataType* type;
    // Gets the row's type as an argument but may create the property with another one, as
    // ReadScalar does.
    KNyxProperty (*toObject)(KNyxObject&, const IProperty&, const KNyxDataType&);
    // Null for references, whose content is only their connections. Check it before calling.
    void (*toAsset)(const KNyxProperty&, IValue*);
};

// clang-format off
constexpr KValueKind kValueKinds[] = {
    {{eBinary},               eBoth,   &DTBlob,        ReadBinary,              WriteBinary},
    {{eText, eText2, eText3}, eSingle, &DTString,      ReadOne<IStringValue>,   WriteOne<IStringValue>},
    {{eText, eText2, eText3}, eList,   &DTStringList,  ReadList<IStringValue>,  WriteList<IStringValue>},
    {{eUri},                  eSingle, &DTXRefUri,     ReadUris,                WriteUris<false>},
    {{eUri},                  eList,   &DTXRefUri,     ReadUris,                WriteUris<true>},
    {{eBoolean},              eBoth,   &DTBool,        ReadOne<IBooleanValue>,  WriteOne<IBooleanValue>},
    {{eWhole},                eSingle, &DTInteger,     ReadOne<IIntegerValue>,  WriteOne<IIntegerValue>},
    {{eWhole},                eList,   &DTIntegerList, ReadList<IIntegerValue>, WriteList<IIntegerValue>},
    {{eScalar},               eSingle, &DTDouble,      ReadScalar,              WriteScalar},
    {{eScalar},               eList,   &DTScalarList,  ReadList<IScalarValue>,  WriteList<IScalarValue>},
    {{eColor},                eSingle, &DTColor4,      ReadOne<IColorValue>,    WriteOne<IColorValue>},
    {{eColor},                eList,   &DTColor4List,  ReadList<IColorValue>,   WriteList<IColorValue>},
    {{eLink, eLink2},         eBoth,   &DTReference,   ReadLink,                nullptr},
    {{eChoice},               eSingle, &DTEnum,        ReadOne<IIntegerValue>,  WriteOne<IIntegerValue>},
    {{eChoice},               eList,   &DTIntegerList, ReadList<IIntegerValue>, WriteList<IIntegerValue, false>},
};
// clang-format on

const KValueKind* FindKind(const IProperty& property)
{
    const int code = property.GetType();
    const EForm form = property.GetFlags() & eIsList ? eList : eSingle;
    for (const KValueKind& kind : kValueKinds) {
        // The test of code is needed because of the zeros that pad the codes. Without it, a
        // property of type 0 would match the first row with a fitting form and be treated as
        // binary.
        if (code && std::ranges::count(kind.codes, code) && (kind.form == eBoth || kind.form == form))
            return &kind;
    }
    return nullptr;
}

/// All but the connections.
KNyxProperty CopyToObject(const IProperty& from, KNyxObject& object)
{
    const KValueKind* kind = FindKind(from);
    KNyxProperty property = kind ? kind->toObject(object, from, *kind->type) : KNyxProperty();
    // An unknown type or unreadable value ends here. The caller sees the invalid property and
    // doesn't follow its connections either.
    if (!property.IsValid())
        return property;
    property.SetTessanePropFlags(eTessanePropertyFlags(from.GetFlags()));
    KString label, secondLabel;
    from.GetLabels(label, secondLabel);
    if (from.GetFlags() & eHasLabels && !label.IsEmpty())
        property.ModifyFlag(eFlagBit13, true);
    if (!from.IsConnectionEnabled())
        KNyxProperty::Create(property, kConnectionEnabled, DTBool).Set(false);
    return property;
}

// Null if the manager has no such class. An asset without a schema has an empty type and so
// becomes a KNyxObject. The properties are filled later by CreateObjectFromAsset.
KNyxObject* CreateEmptyObject(IAssetInstance& asset, KNyxSdkManager& manager)
{
    KString type, name;
    if (const IAssetSchema* schema = asset.GetSchema())
        schema->GetTypeName(type);
    if (const KReleased<IAssetInfo> info{asset.GetInfo()})
        info->GetName(name);
    const kNyxClassId classId = manager.FindClass(GetClassNameFromAssetType(type));
    auto* object =
        classId.IsValid() ? KNyxCastOrDestroy<KNyxObject>(manager.CreateClass(classId, name)) : nullptr;
    if (object && type == kUVGeometry) {
        KNyxProperty mark = KNyxProperty::Create(object, "assettype", DTString);
        mark.Set(type);
        mark.ModifyFlag(eFlagBit14, true);
    }
    return object;
}

} // namespace

// Null for a code that isn't in kUnits; ReadScalar then stores the bare number.
const char* GetAssetUnitName(int code)
{
    const auto* row = std::ranges::find_if(kUnits, [&](const auto& tried) { return tried.code == code; });
    return row != std::end(kUnits) ? row->name : nullptr;
}

// Gives 0 for a unit that kUnits lacks, which IScalarValue reads as no unit.
int GetAssetUnitCode(const KNyxSystemUnit& unit)
{
    const auto* row = std::ranges::find_if(kUnits, [&](const auto& tried) { return tried.unit == unit; });
    return row != std::end(kUnits) ? row->code : 0;
}

// Every handle is kept, even for an asset already held, since each has to be released by itself.
// Keeping them also keeps the addresses valid that serve as keys and values in the maps; after an
// early release, a new asset could appear at an old address.
IAssetInstance* KAssetConverter::Hold(IAssetInstance* asset)
{
    if (KReleased<IAssetInstance> handle{asset})
        mHandles.push_back(std::move(handle));
    return asset;
}

IAssetInstance* KAssetConverter::GetAssetForObject(KNyxObject& object, IAssetLibraryManager& library)
{
    std::vector<KNyxObject*> unfilled;
    auto get = [&](KNyxObject& user) -> IAssetInstance* {
        const KNyxProperty schemaName = user.FindProperty("BaseSchema");
        if (!schemaName.IsValid())
            return nullptr;
        // The entry is made before the asset and stays null on failure, so an object whose schema
        // is unknown is tried once only. The entry from LeaveOut works the same way: it isn't new,
        // so null is returned.
        const auto [place, isNew] = mAssets.try_emplace(&user);
        IAssetSchema* schema = isNew ? library.FindSchema(schemaName.Get<KString>()) : nullptr;
        if (schema)
            place->second = Hold(library.CreateAsset(schema, "", user.GetName()));
        if (isNew && place->second)
            unfilled.push_back(&user);
        return place->second;
    };
    IAssetInstance* result = get(object);
    // Goes by index because get appends to the vector during the loop, which would invalidate
    // iterators. Circles end, since get lists an object only when its entry is new.
    for (size_t next = 0; next < unfilled.size(); ++next) {
        KNyxObject* user = unfilled[next];
        ForEachProperty(*mAssets[user], eToWrite, [&](IProperty& to) {
            const KNyxProperty from = user->FindProperty(GetName(to));
            // Only properties that the new asset already has are filled. Others of the object are
            // passed over.
            if (!from.IsValid() || to.GetFlags() & eIsNotFilled)
                return;
            if (const KValueKind* kind = FindKind(to); kind && kind->toAsset)
                kind->toAsset(from, to.GetValue());
            const KNyxProperty isEnabled = from.Find(kConnectionEnabled);
            to.SetConnectionEnabled(!isEnabled.IsValid() || isEnabled.Get<bool>());
            // Stops at the first index without a source. Sources that give no asset are left
            // unconnected, but the search goes on behind them.
            for (int i = 0; KNyxObject* source = from.GetSrcObject(i); ++i) {
                if (IAssetInstance* connected = get(*source))
                    to.Connect(connected);
            }
        });
    }
    return result;
}

KNyxObject* KAssetConverter::CreateObjectFromAsset(IAssetInstance& asset, KNyxSdkManager& manager)
{
    std::vector<IAssetInstance*> unread;
    auto get = [&](IAssetInstance& wanted) {
        // Entered before its properties are read, so an asset that leads back to itself finds its
        // own object. A null entry remembers that no object could be made.
        const auto [place, isNew] = mObjects.try_emplace(&wanted);
        if (isNew)
            place->second = CreateEmptyObject(wanted, manager);
        if (isNew && place->second) {
            mObjectsMade.push_back(place->second);
            unread.push_back(&wanted);
        }
        return place->second;
    };
    KNyxObject* result = get(asset);
    for (size_t next = 0; next < unread.size(); ++next) {
        KNyxObject* object = mObjects[unread[next]];
        ForEachProperty(*unread[next], eToRead, [&](const IProperty& from) {
            KNyxProperty property = CopyToObject(from, *object);
            // Each connection comes as a new handle, which Hold takes over before the asset is
            // used as a key.
            for (int i = 0; property.IsValid() && i < from.GetConnectionCount(); ++i) {
                IAssetInstance* connected = Hold(from.GetConnection(i));
                if (KNyxObject* source = connected ? get(*connected) : nullptr)
                    property.ConnectSrcObject(source);
            }
        });
    }
    return result;
}

void KAssetConverter::ResolveAssetUris(IAssetInstance& asset, IAssetLibraryHandle& file,
                                       const KString& baseFolder)
{
    for (std::vector waiting = {&asset}; !waiting.empty();) {
        IAssetInstance* next = waiting.back();
        waiting.pop_back();
        // Skips null connections and assets seen before, also in earlier calls on this converter.
        // That ends circles and keeps shared assets from being rewritten twice.
        if (!next || !mResolvedAssets.insert(next).second)
            continue;
        ForEachProperty(*next, eToWrite, [&](IProperty& property) {
            for (int i = 0; i < property.GetConnectionCount(); ++i)
                waiting.push_back(Hold(property.GetConnection(i)));
            auto* uris = property.GetType() == eUri ? dynamic_cast<IUriValue*>(property.GetValue()) : nullptr;
            for (int i = 0; uris && i < uris->GetCount(); ++i) {
                const KString uri = uris->Get(i);
                // Only URIs with one of these two beginnings are rewritten; the rest stay
                // untouched.
                if (!uri.View().starts_with("hvp:?asset=/") && !uri.View().starts_with("hvp:?asset=\\"))
                    continue;
                // Only successes are remembered. A URI that can't be resolved keeps its text and
                // is asked for again at its next use. The key is the URI alone, so a result also
                // holds for later calls, whatever file or base folder they pass.
                if (KString resolved;
                    !mResolvedUris.contains(uri) && file.ResolveUri(resolved, uri, baseFolder, 0))
                    mResolvedUris[uri] = resolved;
                if (mResolvedUris.contains(uri))
                    uris->Set(mResolvedUris[uri], i);
            }
        });
    }
}

} // namespace nyxsdk_cm_infra

/*
 * Implements the asset interfaces on plain containers, so callers can create, connect, save and
 * find assets without a real library behind them. A Library returns itself in most of its roles
 * and builds Assets, whose Property rows own their values. Calls that open, create or duplicate
 * raise gHandles and the matching closes and releases lower it, so a balanced caller leaves the
 * count where it was. Releasing frees nothing: schemas and assets live as long as their Library,
 * in containers that keep element addresses stable, because raw pointers to them are handed out.
 */
#pragma once

#include "nyxfilesdk/assets/asset_interfaces.h"
#include "nyxfilesdk/math/value_templates.h"

#include <deque>
#include <map>
#include <memory>
#include <stdexcept>
#include <vector>

namespace memory_library
{

using namespace nyxsdk_cm_infra;
using namespace halvoran::platform::assets;

// An asset library that keeps its assets in memory. An id is an asset's number, and the image is one word.

using Double4 = nyxVectorTemplate4<double>;
// Handles currently open, over all libraries and assets. Being inline, it is one counter for every
// source file that includes the header.
inline int gHandles = 0;

// Argument is separate from Entry so that texts can be set by const reference and still be
// returned by value. An index out of range, negative ones included, throws std::out_of_range
// through at().
template <class Base, class Entry, class Argument = Entry>
struct Entries : Base
{
    int GetCount() const override { return int(entries.size()); }
    void Resize(int count) override { entries.resize(size_t(count)); }
    Entry Get(int i) const override { return entries.at(size_t(i)); }
    void Set(Argument value, int i) override { entries.at(size_t(i)) = value; }
    // Starts with one entry, so a single value can be set at index 0 without a Resize first.
    std::vector<Entry> entries = std::vector<Entry>(1);
};

struct Scalar : Entries<IScalarValue, double>
{
    int GetUnit() const override { return unit; }
    // Only the code is stored; the numbers in entries are not converted.
    void SetUnit(int code) override { unit = code; }
    int unit = 0;
};

// Works like Entries, but the interface passes four channels apart, so they are packed into one
// vector per index, in the order r, g, b, a.
struct Color : IColorValue
{
    int GetCount() const override { return int(entries.size()); }
    void Resize(int count) override { entries.resize(size_t(count)); }
    void Get(double& r, double& g, double& b, double& a, int i) const override
    {
        const Double4& c = entries.at(size_t(i));
        r = c[0], g = c[1], b = c[2], a = c[3];
    }
    void Set(double r, double g, double b, double a, int i) override
    {
        entries.at(size_t(i)) = Double4(r, g, b, a);
    }
    std::vector<Double4> entries = std::vector<Double4>(1);
};

// Holds a single block of bytes and ignores the index. The pointer from GetData is good only until
// the next SetData.
struct Binary : IBinaryValue
{
    int GetSize(int) const override { return int(bytes.size()); }
    const void* GetData(int) const override { return bytes.data(); }
    void SetData(const void* data, int size, int) override
    {
        // Copies exactly size bytes, so zero bytes inside the data are kept.
        bytes.assign(static_cast<const char*>(data), size_t(size));
    }
    std::string bytes;
};

using Texts = Entries<IStringValue, KString, const KString&>;
using Uris = Entries<IUriValue, KString, const KString&>;
using Integers = Entries<IIntegerValue, int>;

// The caller owns the result; in the rows of Asset, a Property takes it over.
template <class Value>
Value* WithCount(int count)
{
    auto* value = new Value;
    value->Resize(count);
    return value;
}

// Owns its value but not its name, which must outlive it; the rows of Asset pass string literals.
struct Property : IPropertyTable::IProperty
{
    Property(const char* name, int type, int flags, IValue* value)
        : name(name), type(type), flags(flags), value(value)
    {}
    void GetName(KString& out) const override { out = name; }
    int GetType() const override { return type; }
    int GetFlags() const override { return flags; }
    // Null for a row without a value, such as "link", so callers must check before use.
    const IValue* GetValue() const override { return value.get(); }
    IValue* GetValue() override { return value.get(); }
    bool IsConnectionEnabled() const override { return isEnabled; }
    void SetConnectionEnabled(bool enabled) override { isEnabled = enabled; }
    int GetConnectionCount() const override { return int(links.size()); }
    // Counts as a new handle, which the caller has to release. The index is not checked and must
    // be below GetConnectionCount().
    IAssetInstance* GetConnection(int i) const override { return links[size_t(i)]->Duplicate(); }
    // Keeps the bare pointer without raising gHandles, so the asset has to outlive this property.
    void Connect(IAssetInstance* asset) override { links.push_back(asset); }
    void GetLabels(KString&, KString&) const override {}

    const char* name;
    int type, flags;
    bool isEnabled = true;
    std::unique_ptr<IValue> value;
    std::vector<IAssetInstance*> links;
};

struct Schema : IAssetSchema
{
    void GetTypeName(KString& out) const override { out = type; }
    KString type;
};

// Serves as its own info and property iterator. All iterations therefore share place, and opening
// a second one restarts the first.
struct Asset : IAssetInstance, IAssetInfo, IAssetPropertyIterator
{
    // Gives every asset the same rows: name, type, flags and a new value. The raw pointers pass
    // straight into the unique_ptr of each Property.
    Asset(IAssetSchema* schema, const KString& name) : schema(schema), name(name)
    {
        // clang-format off
        const std::tuple<const char*, int, int, IValue*> rows[] = {
            {"BaseSchema", 2,  0,     new Texts},
            {"words",      11, 4,     new Texts},
            {"bytes",      1,  0,     new Binary},
            {"image",      4,  0,     new Uris},
            {"images",     4,  4,     new Uris},
            {"switch",     5,  0,     new Entries<IBooleanValue, bool>},
            {"number",     6,  0,     new Integers},
            {"numbers",    6,  4,     new Integers},
            {"choice",     10, 0,     new Integers},
            {"choices",    10, 4,     WithCount<Integers>(2)},
            {"weight",     7,  0,     new Scalar},
            {"weights",    7,  4,     new Scalar},
            {"depth",      7,  0x400, new Scalar},
            {"measure",    7,  0,     new Scalar},
            {"point",      7,  0,     WithCount<Scalar>(3)},
            {"plane",      7,  0,     WithCount<Scalar>(4)},
            {"matrix",     7,  0,     WithCount<Scalar>(16)},
            {"glow",       8,  0,     new Color},
            {"palette",    8,  4,     new Color},
            {"link",       9,  0,     nullptr},
        };
        // clang-format on
        for (auto [key, type, flags, value] : rows)
            properties.emplace_back(key, type, flags, value);
    }
    // The comma operator raises the count and rewinds to the first row before returning this.
    IAssetPropertyIterator* OpenProperties() override { return ++gHandles, place = 0, this; }
    void CloseProperties(IAssetPropertyIterator*) override { --gHandles; }
    IAssetPropertyIterator* OpenPropertiesForWrite() override { return OpenProperties(); }
    void ClosePropertiesForWrite(IAssetPropertyIterator*) override { --gHandles; }
    void Release() override { --gHandles; }
    IAssetInfo* GetInfo() override { return ++gHandles, this; }
    IAssetInstance* Duplicate() override { return ++gHandles, this; }
    IAssetSchema* GetSchema() override { return schema; }
    void GetName(KString& out) const override { out = name; }
    bool IsValid() const override { return place < properties.size(); }
    // Valid only while IsValid() holds, since place may equal the number of rows after the last
    // Next().
    Property* Current() override { return &properties[place]; }
    void Next() override { ++place; }

    IAssetSchema* schema;
    KString name;
    std::deque<Property> properties;
    size_t place = 0;
};

struct Library : IAssetLibraryManager,
                 IAssetLibraryExport,
                 IAssetLibraryImport,
                 IAssetLibraryHandle,
                 IAssetSearchPaths,
                 ILibraryRequest
{
    IAssetLibraryHandle* OpenLibraryFile(const KString&) override { return ++gHandles, this; }
    void CloseLibraryFile(IAssetLibraryHandle*) override { --gHandles; }
    IAssetLibraryExport* CreateExportLibrary(const ExportOptions&) override { return ++gHandles, this; }
    IAssetLibraryImport* CreateImportLibrary() override { return ++gHandles, this; }
    IAssetSearchPaths* GetSearchPaths() override { return this; }
    int GetCount() const override { return 1; }
    bool GetFolder(int, KString& out) const override { return out = "/assets/maps", true; }
    bool Resolve(const KString& path, KString& out) const override { return out = path, true; }
    void GetRootFolder(KString& out) override { out = "/assets"; }
    IAssetSchema* FindSchema(const KString& name) override
    {
        // Never fails: an unknown name gets its schema here, and a known one yields the same
        // address again. No handle is counted.
        return schemas[name].type = name, &schemas[name];
    }
    IAssetInstance* CreateAsset(IAssetSchema* schema, const KString&, const KString& name) override
    {
        // The asset stays in assets even if it is never added; Duplicate is called for its handle
        // count.
        return assets.emplace_back(schema, name).Duplicate();
    }
    void Release() override { --gHandles; }
    bool AddAsset(IAssetInstance* asset, KString& id) override
    {
        // The cast requires that every asset passed in is an Asset. A refused one leaves id
        // untouched.
        if (static_cast<Asset*>(asset)->name == refused)
            return false;
        // The number is the count of assets added so far: 0 for the first, 1 for the second. It
        // stays unique as long as nothing is taken out of added.
        id = KString("id") + int(added.size());
        return added.emplace(id, asset).second;
    }
    bool Serialize(KFile& stream, IAssetSerializer::IPathSerializer& serializer) override
    {
        // Runs before either failure below, so the paths are visited even when saving fails or
        // throws.
        for (auto& [path, stored] : paths)
            serializer.SerializePath(path, stored);
        if (throws)
            throw std::runtime_error("");
        // With fails set, the short circuit leaves the stream unwritten.
        return !fails && stream.Write("image", 5) == 5;
    }
    void SetOptions(const ExportOptions&) override {}
    bool Load(KFile& stream, ILibraryRequest*) override
    {
        char image[8] = {};
        // Asks for more than the five bytes Serialize writes, so a longer image is rejected too:
        // six bytes would read as 6, not 5. The content itself is not compared.
        return stream.Read(image, 7) == 5 && !fails;
    }
    // An unknown id throws std::out_of_range instead of returning null.
    IAssetInstance* FindAsset(const KString& id) override { return added.at(id)->Duplicate(); }
    bool ResolveUri(KString& out, const KString&, const KString&, int) override
    {
        return out = "found.png", true;
    }

    std::map<KString, Schema> schemas;
    // A deque, because growing at the end leaves the pointers in added and those held by callers
    // valid.
    std::deque<Asset> assets;
    std::map<KString, IAssetInstance*> added;
    std::map<KString, KString> paths; // and how they were stored
    KString refused = "none";         // the name of an asset
    // With fails, Serialize and Load return false; throws affects Serialize only and takes
    // precedence there.
    bool fails = false, throws = false;
};

} // namespace memory_library

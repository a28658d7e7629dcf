#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/fileio/streams/file.h"

// What a host implements to have its own library of assets carried inside native files. It installs an
// IAssetLibraryManager and an ILibraryRequest with KNyxSdkManager.

namespace halvoran::platform::core
{
using FileDataStream = nyxsdk_cm_infra::KFile;

namespace string
{
using IString = nyxsdk_cm_infra::KString;
using UTF8String = nyxsdk_cm_infra::KString;
using WideString = nyxsdk_cm_infra::KString;
} // namespace string
} // namespace halvoran::platform::core

namespace halvoran::platform::assets
{

using core::FileDataStream;
using core::string::UTF8String;
using core::string::WideString;

class IAssetInstance;

class NYXSDK_API ILibraryRequest
{
public:
    virtual ~ILibraryRequest() = default;
};

class NYXSDK_API IPropertyTable
{
public:
    virtual ~IPropertyTable() = default;

    class NYXSDK_API IProperty
    {
    public:
        class NYXSDK_API IValue
        {
        public:
            virtual ~IValue() = default;
        };

        virtual ~IProperty() = default;
        virtual void GetName(UTF8String& name) const = 0;
        /// 1 binary; 2, 3, 11 text; 4 URI; 5 boolean; 6 integer; 7 scalar; 8 colour; 9, 12 reference; 10
        /// choice.
        virtual int GetType() const = 0;
        /// 1 has labels, 2 is not filled from objects, 4 is a list, 0x400 is a distance.
        virtual int GetFlags() const = 0;
        virtual const IValue* GetValue() const = 0;
        virtual IValue* GetValue() = 0;
        virtual bool IsConnectionEnabled() const = 0;
        virtual void SetConnectionEnabled(bool enabled) = 0;
        virtual int GetConnectionCount() const = 0;
        /// The caller releases it.
        virtual IAssetInstance* GetConnection(int index) const = 0;
        virtual void Connect(IAssetInstance* asset) = 0;
        virtual void GetLabels(UTF8String& first, UTF8String& second) const = 0;
    };
};

using IValue = IPropertyTable::IProperty::IValue;

class NYXSDK_API IBinaryValue : public IValue
{
public:
    virtual int GetSize(int index) const = 0;
    virtual const void* GetData(int index) const = 0;
    virtual void SetData(const void* data, int size, int index) = 0;
};

/// What the values of simple entries share.
template <class Entry, class Argument = Entry>
class NYXSDK_API IEntries : public IValue
{
public:
    virtual int GetCount() const = 0;
    virtual void Resize(int count) = 0;
    virtual Entry Get(int index) const = 0;
    virtual void Set(Argument value, int index) = 0;
};

class NYXSDK_API IStringValue : public IEntries<UTF8String, const UTF8String&>
{};
class NYXSDK_API IUriValue : public IEntries<UTF8String, const UTF8String&>
{};
class NYXSDK_API IBooleanValue : public IEntries<bool>
{};
class NYXSDK_API IIntegerValue : public IEntries<int>
{};

class NYXSDK_API IScalarValue : public IEntries<double>
{
public:
    /// 0 for none.
    virtual int GetUnit() const = 0;
    virtual void SetUnit(int code) = 0;
};

class NYXSDK_API IColorValue : public IValue
{
public:
    virtual int GetCount() const = 0;
    virtual void Resize(int count) = 0;
    virtual void Get(double& red, double& green, double& blue, double& alpha, int index) const = 0;
    virtual void Set(double red, double green, double blue, double alpha, int index) = 0;
};

class NYXSDK_API IAssetPropertyIterator
{
public:
    virtual ~IAssetPropertyIterator() = default;
    virtual bool IsValid() const = 0;
    virtual IPropertyTable::IProperty* Current() = 0;
    virtual void Next() = 0;
};

class NYXSDK_API IAssetInfo
{
public:
    virtual ~IAssetInfo() = default;
    virtual void GetName(UTF8String& name) const = 0;
    virtual void Release() = 0;
};

class NYXSDK_API IAssetSchema
{
public:
    virtual ~IAssetSchema() = default;
    virtual void GetTypeName(UTF8String& name) const = 0;
};

/// A handle of an asset. An asset has one address for as long as any handle of it is held: caches rely on it.
class NYXSDK_API IAssetInstance
{
public:
    virtual ~IAssetInstance() = default;
    virtual IAssetPropertyIterator* OpenProperties() = 0;
    virtual void CloseProperties(IAssetPropertyIterator* iterator) = 0;
    virtual IAssetPropertyIterator* OpenPropertiesForWrite() = 0;
    virtual void ClosePropertiesForWrite(IAssetPropertyIterator* iterator) = 0;
    virtual void Release() = 0;
    /// The caller releases it.
    virtual IAssetInfo* GetInfo() = 0;
    /// One more handle, which is released by itself.
    virtual IAssetInstance* Duplicate() = 0;
    virtual IAssetSchema* GetSchema() = 0;
};

class NYXSDK_API IAssetSerializer
{
public:
    virtual ~IAssetSerializer() = default;

    /// Is asked for each path that a library stores.
    class NYXSDK_API IPathSerializer
    {
    public:
        virtual ~IPathSerializer() = default;
        virtual void SerializePath(const core::string::IString& input, core::string::IString& output) = 0;
    };
};

/// Byte 0: external assets are embedded too. Byte 2: the older form of the image.
struct ExportOptions
{
    unsigned char mBytes[4];
};

class NYXSDK_API IAssetLibraryExport
{
public:
    virtual ~IAssetLibraryExport() = default;
    virtual void Release() = 0;
    /// False when the asset is refused.
    virtual bool AddAsset(IAssetInstance* asset, UTF8String& id) = 0;
    virtual bool Serialize(FileDataStream& stream, IAssetSerializer::IPathSerializer& paths) = 0;
    virtual void SetOptions(const ExportOptions& options) = 0;
};

class NYXSDK_API IAssetLibraryImport
{
public:
    virtual ~IAssetLibraryImport() = default;
    virtual void Release() = 0;
    virtual bool Load(FileDataStream& stream, ILibraryRequest* request) = 0;
    /// The caller releases it. Null for an id that is not known.
    virtual IAssetInstance* FindAsset(const UTF8String& id) = 0;
};

class NYXSDK_API IAssetLibraryHandle
{
public:
    virtual ~IAssetLibraryHandle() = default;
    virtual bool ResolveUri(UTF8String& resolved, const UTF8String& uri, const UTF8String& baseFolder,
                            int flags) = 0;
};

class NYXSDK_API IAssetSearchPaths
{
public:
    virtual ~IAssetSearchPaths() = default;
    virtual int GetCount() const = 0;
    virtual bool GetFolder(int index, UTF8String& folder) const = 0;
    virtual bool Resolve(const UTF8String& path, UTF8String& resolved) const = 0;
};

/// Each function that gives an object may give null.
class NYXSDK_API IAssetLibraryManager
{
public:
    virtual ~IAssetLibraryManager() = default;
    virtual IAssetLibraryHandle* OpenLibraryFile(const WideString& path) = 0;
    virtual void CloseLibraryFile(IAssetLibraryHandle* handle) = 0;
    virtual IAssetLibraryExport* CreateExportLibrary(const ExportOptions& options) = 0;
    virtual IAssetLibraryImport* CreateImportLibrary() = 0;
    virtual IAssetSearchPaths* GetSearchPaths() = 0;
    virtual void GetRootFolder(UTF8String& folder) = 0;
    virtual IAssetSchema* FindSchema(const UTF8String& name) = 0;
    /// The caller releases it.
    virtual IAssetInstance* CreateAsset(IAssetSchema* schema, const UTF8String& id,
                                        const UTF8String& name) = 0;
};

} // namespace halvoran::platform::assets

#include "nyxfilesdk/assets/asset_context.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/memory_file.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/connections/connection_point.h"
#include "nyxfilesdk/objects/properties/property_records.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <climits>
#include <ranges>
#include <unordered_map>

namespace nyxsdk_cm_infra
{
namespace
{

using namespace assets;

constexpr const char* kIdProperty = "HLVRAssetReferenceID";
/// Below a property of a proxy: the indices of its sources. The asset holds the sources in between.
constexpr const char* kIndicesProperty = "HLVRAssetReferencePlaces";

// clang-format off
/// The forms of the references object. The first that a file has is read; the second is never written.
constexpr struct KForm { const char* object; const char* blob; } kForms[] = {
    {"HLVRAssetReferencesVersion3.0", "HLVRAssetReferencesBlobVersion3.0"},
    {"HLVRAssetReferencesCurrent",    "HLVRAssetReferencesBlobCurrent"},
    {"HLVRAssetReferences",           "HLVRAssetReferencesBlob"},
};
// clang-format on

IAssetLibraryManager* GetLibraries()
{
    return static_cast<IAssetLibraryManager*>(KNyxSdkManager::GetHLVRAssetLibraryManager());
}

/// Makes the paths of a library relative to its search folders.
class KNyx7AssetPathSerializer : public IAssetSerializer::IPathSerializer
{
public:
    explicit KNyx7AssetPathSerializer(IAssetLibraryManager& libraries) : mLibraries(libraries) {}

    void SerializePath(const KString& input, KString& output) override
    {
        const KString path = output = input;
        KString root, resolved, folder;
        if (!GetIsRelativePath(path)) {
            mLibraries.GetRootFolder(root);
            if (!path.View().starts_with(root.View()))
                return;
        }
        const IAssetSearchPaths* folders = mLibraries.GetSearchPaths();
        if (!folders || !folders->Resolve(path, resolved))
            return;
        for (int i = 0; i < folders->GetCount(); ++i) {
            if (!folders->GetFolder(i, folder))
                continue;
            const KString relative = GetRelativeFilePath(folder + "/", resolved);
            if (!GetIsRelativePath(relative))
                continue;
            output = relative;
            if (output.GetLen() == path.GetLen())
                return;
        }
    }

private:
    IAssetLibraryManager& mLibraries;
};

/// Empty after a failure.
nyxBlob Serialize(IAssetLibraryExport& library, IAssetLibraryManager& libraries)
{
    struct KStream : KMemoryFile // which leaves its buffer to its user
    {
        ~KStream() override
        {
            unsigned long size = 0;
            NyxSdkFree(GetMemoryFileInfo(size));
        }
    } stream;
    KNyx7AssetPathSerializer paths(libraries);
    if (!stream.Open(nullptr, 0, true) || !library.Serialize(stream, paths))
        return {};
    unsigned long size = 0;
    const void* bytes = stream.GetMemoryFileInfo(size);
    return size <= INT_MAX ? nyxBlob(bytes, int(size)) : nyxBlob();
}

/// All objects in a document that have to do with assets.
struct KAssetObjects
{
    explicit KAssetObjects(const KNyxDocument& document)
    {
        std::set<KNyxObject*> known;
        document.ForEachHeld<KNyxDocument>([&](KNyxObject& object) {
            const bool isProxy = object.FindProperty(kIdProperty).IsValid();
            if ((isProxy || object.FindProperty("BaseSchema").IsValid()) && known.insert(&object).second)
                (isProxy ? proxies : withSchema).push_back(&object);
            const std::string_view name = object.GetName();
            for (const KForm& form : kForms) {
                if (name == form.object && object.GetDocument() == &document)
                    references.emplace(&form, &object);
            }
        });
    }

    std::vector<KNyxObject*> withSchema;
    std::vector<KNyxObject*> proxies;
    std::multimap<const KForm*, KNyxObject*> references; // the preferred form first
};

/// The end of the property's own links. Null if it never had any. No object is told of changes made here.
KNyxConnectionPoint* GetPoint(const KNyxProperty& property)
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    const KNyxPropertyPage* holder = nullptr;
    KNyxPropertyConnect* connect = handle.GetPage()->FindPropertyConnect(handle.GetId(), &holder);
    return connect && holder == handle.GetPage() ? connect->GetConnectionPoint() : nullptr;
}

KNyxConnectionPoint& MakePoint(const KNyxProperty& property)
{
    // The property refuses a link to itself, but has a point afterwards.
    KNyxPropertyHandle(property.GetPropertyHandle()).ConnectSrc(property.GetPropertyHandle(), 0);
    if (KNyxConnectionPoint* point = GetPoint(property))
        return *point;
    throw std::bad_alloc();
}

/// The properties of the object, with its root, that have links of their own.
std::vector<KNyxProperty> GetLinkedProperties(const KNyxObject& object)
{
    std::vector<KNyxProperty> properties;
    KNyxPropertyPage* page = object.GetPropertyHandle().GetPage();
    for (int id = 0; id != -1; id = page->GetNextConnected(id)) {
        if (const KNyxProperty property(KNyxPropertyHandle(page, id)); GetPoint(property))
            properties.push_back(property);
    }
    return properties;
}

/// Whether it is connected into a property of an object that is an asset.
bool IsHeldByAsset(const KNyxObject& object)
{
    const KNyxProperty root = object.GetRootProperty();
    for (int i = 0; i < root.GetDstCount(); ++i) {
        const KNyxProperty user = root.GetDst(i);
        if (!user.IsRoot() && user.GetNyxObject()->FindProperty("BaseSchema").IsValid())
            return true;
    }
    return false;
}

/// The object's property with the same path as that of another object. Is created if it is missing.
KNyxProperty GetCounterpart(KNyxObject& object, const KNyxProperty& property)
{
    std::vector<KNyxProperty> path;
    for (KNyxProperty step = property; step.IsValid() && !step.IsRoot(); step = step.GetParent())
        path.push_back(step);
    KNyxProperty result = object.GetRootProperty();
    for (const KNyxProperty& step : path | std::views::reverse) {
        const KNyxProperty found = result.Find(step.GetName());
        result = found.IsValid() ? found : KNyxProperty::Create(result, step);
    }
    return result;
}

/// Gives the object all links of the proxy, which ends. The object is told of them, as a light of its node.
void TakePlaceOfProxy(KNyxObject& object, KNyxObject& proxy)
{
    for (const KNyxProperty& property : GetLinkedProperties(proxy)) {
        KNyxConnectionPoint* point = GetPoint(property);
        while (point->GetDstCount() > 0) {
            KNyxProperty own = GetCounterpart(object, property), destination = property.GetDst(0);
            // The object may have joined the document already, together with an object that uses it.
            const bool isMember = destination.IsRoot() &&
                                  KNyxCast<KNyxDocument>(destination.GetNyxObject()) &&
                                  own.IsConnectedDst(destination);
            // The new link is last in its list. So the proxy's link, which has the right index, replaces it.
            const bool isLinked = isMember || own.ConnectDst(destination, point->GetDstType(0));
            const bool isReplaced = isLinked && GetPoint(own)->DisconnectDst(point->GetDst(0));
            if (!(isReplaced ? point->HandOverDstAt(0, *GetPoint(own)) : point->DisconnectDstAt(0)))
                break;
        }
        const auto indices = property.Find(kIndicesProperty).Get<KNyxValueList<int>>();
        for (int i = 0; i < point->GetSrcCount(); ++i) {
            KNyxProperty own = GetCounterpart(object, property);
            for (const eNyxPropertyFlags flag : {eFlagAnimatable, eFlagAnimated}) { // assets lack these
                if (property.GetFlag(flag))
                    own.ModifyFlag(flag, true);
            }
            if (own.ConnectSrc(property.GetSrc(i), point->GetSrcType(i)))
                GetPoint(own)->MoveSrcAt(own.GetSrcCount() - 1, indices.Get(size_t(i)));
        }
        point->DisconnectAllSrc();
    }
    proxy.Destroy();
}

/// Turns exceptions of the host's asset library into a failure. Those for lack of memory go to the caller.
template <class Work>
bool Attempt(Work work)
{
    try {
        return work();
    } catch (const std::bad_alloc&) {
        throw;
    } catch (...) {
        return false;
    }
}

} // namespace

// Out

bool KNyx7AssetContext::ExportAssetReferences(KNyxDocument& document)
{
    return Attempt([&] {
        if (IAssetLibraryManager* libraries = GetLibraries())
            Export(document, *libraries);
        return true;
    });
}

KNyxObject* KNyx7AssetContext::MakeObject(const kNyxClassId& classId, const KString& name,
                                          const char* property, const KNyxDataType& type, const auto& value)
{
    KNyxObject*& object = mTemporaryObjects.emplace_back();
    object = KNyxCast<KNyxObject>(mManager.CreateClass(classId, name));
    if (!object)
        throw std::bad_alloc();
    KNyxProperty::Create(object, property, type).Set(value);
    return object;
}

void KNyx7AssetContext::Export(KNyxDocument& document, IAssetLibraryManager& libraries)
{
    const KAssetObjects found(document);
    // No library knew the assets of these proxies during the read, so the image from that file must stay.
    if (!found.proxies.empty() && !found.references.empty())
        return;
    ExportOptions options = {
        {KNyxIOSettings::IOSettingsRef().GetBoolProp("Export|AdvOptGrp|Nyx|Embed_Asset_Extern", false)}};
    KReleased<IAssetLibraryExport> library;
    std::vector<std::pair<KNyxObject*, KString>> accepted; // with their ids
    std::vector<KNyxObject*> refused;
    // An asset contains the objects that are linked into its properties. If the library refuses one of these,
    // the file has that object itself, so it must not be in an asset as well: begin again without it.
    for (bool isHeld = true; std::exchange(isHeld, false);) {
        accepted.clear();
        library.reset();
        mConverter = {};
        for (KNyxObject* object : refused)
            mConverter.LeaveOut(*object);
        library.reset(libraries.CreateExportLibrary(options));
        if (!library)
            return;
        for (KNyxObject* object : found.withSchema) {
            IAssetInstance* asset = mConverter.GetAssetForObject(*object, libraries);
            if (KString id; asset && library->AddAsset(asset, id)) {
                accepted.emplace_back(object, id);
            } else if (asset) {
                refused.push_back(object);
                isHeld |= IsHeldByAsset(*object);
            }
        }
    }
    KProxies proxies;
    for (const auto& [object, id] : accepted) {
        // A proxy of a material is one itself, so that the indices of polygons fit without the library, too.
        const kNyxClassId& classId =
            object->Is(KNyxSurfaceMaterial::ClassId) ? KNyxSurfaceMaterial::ClassId : KNyxObject::ClassId;
        proxies.emplace_back(object, MakeObject(classId, KString("ProxyObject_") + object->GetName(),
                                                kIdProperty, DTString, id));
    }

    const nyxBlob image = Serialize(*library, libraries);
    if (image.Size() == 0)
        return;
    nyxBlob olderImage;
    if (!document.FindProperty("OOP").IsValid()) {
        options.mBytes[2] = 1;
        library->SetOptions(options);
        olderImage = Serialize(*library, libraries);
    }

    for (const auto& [form, outdated] : found.references) // no proxy needs them
        outdated->Destroy();
    Swap(proxies);
    for (const auto& [form, blob] : {std::pair(kForms[0], image), std::pair(kForms[2], olderImage)}) {
        if (blob.Size() == 0)
            continue;
        KNyxObject* references = MakeObject(KNyxObject::ClassId, form.object, form.blob, DTBlob, blob);
        references->SetNameSpace("HLVRAsset");
        AddLink(references->GetRootProperty(), document.GetRootProperty());
        AddLink(references->GetRootProperty(), document.FindProperty("SourceObject"));
    }
}

void KNyx7AssetContext::Swap(const KProxies& proxies)
{
    const std::unordered_map<KNyxObject*, KNyxObject*> proxyOf(proxies.begin(), proxies.end());
    auto isAsset = [&](const KNyxProperty& end) { return proxyOf.contains(end.GetNyxObject()); };
    auto inFile = [&](const KNyxProperty& end) {
        return isAsset(end) ? GetCounterpart(*proxyOf.at(end.GetNyxObject()), end) : end;
    };
    for (const auto& [object, proxy] : proxies) {
        for (const KNyxProperty& property : GetLinkedProperties(*object)) {
            KNyxConnectionPoint *point = GetPoint(property), *proxyPoint = nullptr;
            for (int kept = 0, index = 0; kept < point->GetDstCount(); ++index) {
                if (isAsset(property.GetDst(kept))) {
                    ++kept;
                    continue;
                }
                proxyPoint = proxyPoint ? proxyPoint : &MakePoint(inFile(property));
                mMovedLinks.push_back({point, proxyPoint, index});
                if (!point->HandOverDstAt(kept, *proxyPoint)) {
                    mMovedLinks.pop_back();
                    throw std::bad_alloc();
                }
            }
        }
    }
    // An asset contains the assets that are linked into its properties. The proxy gets all other sources.
    for (const auto& [object, proxy] : proxies) {
        for (const KNyxProperty& property : GetLinkedProperties(*object)) {
            KNyxValueList<int> indices;
            bool isMixed = false;
            for (int i = 0; i < property.GetSrcCount(); ++i) {
                const KNyxProperty source = property.GetSrc(i);
                if (property.IsRoot() || !source.IsRoot() || !isAsset(source)) {
                    AddLink(inFile(source), inFile(property), GetPoint(property)->GetSrcType(i));
                    indices.Add(i);
                } else {
                    isMixed |= indices.Size() > 0;
                }
            }
            if (isMixed)
                KNyxProperty::Create(inFile(property), kIndicesProperty, DTIntegerList).Set(indices);
        }
    }
}

void KNyx7AssetContext::AddLink(const KNyxProperty& source, const KNyxProperty& destination,
                                kNyxConnectionType type)
{
    if (!source.IsValid() || !destination.IsValid())
        return;
    const auto [from, to] = mAddedLinks.emplace_back(&MakePoint(source), &MakePoint(destination));
    if (!to->ConnectSrc(from, type))
        mAddedLinks.pop_back();
}

void KNyx7AssetContext::RestoreAssetReferences()
{
    for (; !mAddedLinks.empty(); mAddedLinks.pop_back())
        mAddedLinks.back().second->DisconnectSrc(mAddedLinks.back().first);
    for (const KMovedLink& link : std::exchange(mMovedLinks, {}))
        link.proxy->HandOverDstAt(0, *link.object, link.index);
    for (KNyxObject* object : std::exchange(mTemporaryObjects, {})) {
        if (object)
            object->Destroy();
    }
}

// In

bool KNyx7AssetContext::ImportAssetReferences(KNyxDocument& document, const KString& baseFolder)
{
    IAssetLibraryManager* libraries = GetLibraries();
    if (!libraries || !KNyxSdkManager::GetHLVRAssetLibraryRequest())
        return true;
    const KAssetObjects found(document);
    KNyxProperty image;
    for (const KForm& form : kForms) {
        if (!image.IsValid() && !found.references.empty())
            image = found.references.begin()->second->FindProperty(form.blob);
    }
    if (image.Get<nyxBlob>().Size() == 0)
        return found.proxies.empty();

    const bool isWhole =
        Attempt([&] { return Import(found.proxies, *libraries, image.Get<nyxBlob>(), baseFolder); });
    for (KNyxObject* object : mConverter.GetObjectsMade()) {
        if (auto* scene = KNyxCast<KNyxScene>(&document))
            scene->AddAssetInstances(object);
        if (!object->GetDocument())
            document.AddMember(object);
    }
    if (isWhole) {
        for (const auto& [form, references] : found.references)
            references->Destroy();
    }
    return isWhole;
}

bool KNyx7AssetContext::Import(const std::vector<KNyxObject*>& proxies, IAssetLibraryManager& libraries,
                               const nyxBlob& image, const KString& baseFolder)
{
    const KScratchFolder scratch;
    if (scratch.GetPath().IsEmpty())
        return false;
    KMediaFile file(scratch.GetPath(), "HLVRAssets_0.hlvrlib");
    KFile stream;
    if (!file.Write({static_cast<const char*>(image.Access()), size_t(image.Size())}) || !file.Finish() ||
        !stream.Open(file.GetPath(), "rb+"))
        return false;
    auto close = [&](IAssetLibraryHandle* open) { libraries.CloseLibraryFile(open); };
    std::unique_ptr<IAssetLibraryHandle, decltype(close)> handle(nullptr, close);
    const KReleased<IAssetLibraryImport> library(libraries.CreateImportLibrary());
    if (!library || !library->Load(stream, KNyxSdkManager::GetHLVRAssetLibraryRequest()))
        return false;
    handle.reset(libraries.OpenLibraryFile(file.GetPath()));

    bool isWhole = true;
    for (KNyxObject* proxy : proxies) {
        IAssetInstance* asset =
            mConverter.Hold(library->FindAsset(proxy->FindProperty(kIdProperty).Get<KString>()));
        if (asset && handle)
            mConverter.ResolveAssetUris(*asset, *handle, baseFolder);
        if (KNyxObject* object = asset ? mConverter.CreateObjectFromAsset(*asset, mManager) : nullptr)
            TakePlaceOfProxy(*object, *proxy);
        else
            isWhole = false;
    }
    return isWhole;
}

} // namespace nyxsdk_cm_infra

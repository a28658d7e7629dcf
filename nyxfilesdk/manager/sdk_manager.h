#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/objects/object.h"

#include <functional>
#include <memory>

namespace halvoran::platform::assets
{
class ILibraryRequest;
}

namespace nyxsdk_cm_infra
{

class KNyxCluster;
class KNyxIOPluginRegistry;
class KNyxIOSettings;
class KNyxImageConverter;
class KNyxLocalizationManager;
class KNyxMessageEmitter;
class KNyxNode;
class KNyxPlugin;
class KNyxPreviewManager;
class KNyxSurfaceMaterial;
class KNyxTexture;
class KNyxUserNotification;
class KNyxXRefManager;
struct KNyxSdkManagerImpl;

/// The first object that a host makes and the last that it destroys. It makes all others and owns them until
/// their Destroy or its own. An object that joins a document of another manager belongs to that manager from
/// then on. Documents and character poses stay with the one that made them.
///
/// One thread at a time uses the library, whatever the manager: what shall run side by side, such as
/// conversions, does so in processes of its own.
class NYXSDK_API KNyxSdkManager
{
public:
    enum EError {
        eNoError = -1,
        eObjectNotFound,
    };

    static KNyxSdkManager* Create();
    virtual void Destroy();
    /// The manager that was made while there was no other; null after its end.
    static KNyxSdkManager* GetDefaultKNyxManager();
    /// Installs a host's memory functions, before the first manager is made.
    static bool SetMemoryAllocator(const KNyxMemoryAllocator* allocator);

    /// Makes an object of a class that is known only at run time. Null when the class has no objects. The
    /// file names change nothing.
    KNyxPlug* CreateClass(const kNyxClassId& classId, const char* name, const char* fileTypeName = nullptr,
                          const char* fileSubTypeName = nullptr);
    /// Also makes the new object a source of the container.
    KNyxPlug* CreateClass(KNyxObject* container, const kNyxClassId& classId, const char* name,
                          const char* fileTypeName = nullptr, const char* fileSubTypeName = nullptr);
    /// The new object takes its values and its run-time class from the given one.
    KNyxPlug* CreateClassFrom(const kNyxClassId& classId, const char* name, const KNyxObject* from,
                              const char* fileTypeName = nullptr, const char* fileSubTypeName = nullptr);

    /// Files an object with this manager, as every function that makes one does. Twice makes two entries.
    void RegisterObject(const KNyxPlug* plug);
    /// Removes one entry.
    void UnregisterObject(const KNyxPlug* plug);

    // The objects of one kind in the order of their making: GetSrcObject((const KNyxNode*)0, index). The
    // kinds are image converters, nodes, textures, clusters, documents, scenes and surface materials.
    template <class T>
    int GetSrcObjectCount(const T* kind) const
    {
        return GetObjectCount(GetKind(kind));
    }
    /// Null when the index is out of range.
    template <class T>
    T* GetSrcObject(const T* kind, int index) const
    {
        return static_cast<T*>(GetObject(GetKind(kind), index));
    }

    /// Whether a source of the object is destroyed with it.
    bool CanDestroyNyxSrcObject(KNyxObject* object, KNyxObject* source, bool recursive,
                                bool dependents) const;

    // Classes, the same for all managers.

    /// Invalid when no class has this name. Case counts.
    kNyxClassId FindClass(const char* className) const;
    /// The class that has these names in files. A manager made while another lived knows only what was
    /// registered through it.
    kNyxClassId FindNyxFileClass(const char* fileTypeName, const char* fileSubTypeName) const;
    /// For readers: every manager knows the built-in classes here.
    kNyxClassId FindClassForReading(const char* fileTypeName, const char* fileSubTypeName) const;
    int GetNyxClassCount() const;
    /// Walks the classes by their names, from an invalid id to an invalid id.
    kNyxClassId GetNextNyxClass(const kNyxClassId& classId) const;

    /// Registers a host's own class T, written with NYX_OBJECT_CLASS: without this T::Create gives null. Call
    /// it while T::ClassId is invalid, and not with a name that files have for the library's own classes,
    /// such as "Marker" or "Light".
    template <class T>
    kNyxClassId RegisterNyxClass(const char* className, const kNyxClassId& parent,
                                 const char* fileTypeName = nullptr, const char* fileSubTypeName = nullptr)
    {
        return T::ClassId = Internal_RegisterNyxClass(className, parent, KNyxClassPattern::New<T>,
                                                      fileTypeName, fileSubTypeName);
    }
    /// Registers a class without code of its own: its objects are made as those of Parent.
    template <class Parent>
    kNyxClassId RegisterRuntimeNyxClass(const char* className, const char* fileTypeName = nullptr,
                                        const char* fileSubTypeName = nullptr)
    {
        return Internal_RegisterNyxClass(className, Parent::ClassId, KNyxClassPattern::New<Parent>,
                                         fileTypeName, fileSubTypeName);
    }
    /// From now on the objects of the class are made as those of T, which must be registered first, with the
    /// class as its parent.
    template <class T>
    kNyxClassId OverrideNyxClass(const kNyxClassId& classId)
    {
        return Internal_OverrideNyxClass(classId, KNyxClassPattern::New<T>);
    }
    /// Destroys this manager's objects of the class first.
    void UnregisterRuntimeNyxClass(const char* className);

    // Data types, the same for all managers. They end with the last one: a host that keeps one of its own
    // makes it anew for the next manager.

    static KNyxDataType CreateNyxDataType(const char* name, ENyxType type);
    /// The first one of that name; DTNone when there is none.
    static const KNyxDataType& GetNyxDataTypeFromName(const char* name);
    static int GetNyxDataTypeCount();
    static const KNyxDataType& GetNyxDataType(int index);

    // Messages.

    KNyxMessageEmitter& GetMessageEmitter();
    /// Takes over the emitter, which takes over the listeners of the one before. Null stands for a new one.
    bool SetMessageEmitter(KNyxMessageEmitter* emitter);
    /// Null when there is none.
    KNyxUserNotification* GetUserNotification() const;
    /// The one before is not deleted; the one that is set at the end is deleted with the manager.
    void SetUserNotification(KNyxUserNotification* notification);

    // Translations of texts for users. The managers of localisations belong to the host.

    void AddLocalization(KNyxLocalizationManager* localizations);
    void RemoveLocalization(KNyxLocalizationManager* localizations);
    /// False when any of the managers has no such locale, and when there is no manager at all.
    bool SetLocale(const char* locale);
    const char* GetLocale() const;
    /// The text of that id; the default or, when that is null, the id itself when there is none. Valid until
    /// the managers forget their locales.
    const char* Localize(const char* id, const char* defaultText = nullptr) const;

    /// Finds the files that scenes refer to.
    KNyxXRefManager& GetXRefManager();
    /// Keeps the factories of previews, and the previews that they have made.
    KNyxPreviewManager& GetPreviewManager();

    // The manager's own libraries; the first one holds the others. Null after a host has destroyed one.

    KNyxLibrary* GetRootLibrary() const;
    KNyxLibrary* GetSystemLibraries() const;
    KNyxLibrary* GetUserLibraries() const;

    // The library of assets, which a host may install; null until then. The same for all managers.

    static void* GetHLVRAssetLibraryManager();
    static void SetHLVRAssetLibraryManager(void* libraryManager);
    static halvoran::platform::assets::ILibraryRequest* GetHLVRAssetLibraryRequest();
    static void SetHLVRAssetLibraryRequest(halvoran::platform::assets::ILibraryRequest* request);

    /// The name with this prefix in place of its own, which ends with the first "::". A name that is nothing
    /// but a prefix becomes empty.
    static KString PrefixName(const char* prefix, const char* name);

    // Import and export

    /// The file formats that this manager knows.
    KNyxIOPluginRegistry* GetIOPluginRegistry() const;
    // These add options to settings of a host's own; the shared ones have them already. First comes what all
    // formats share, then the options of each format that is registered.
    void FillCommonIOSettings(KNyxIOSettings& settings, bool isImport);
    void FillIOSettingsForReadersRegistered(KNyxIOSettings& settings);
    void FillIOSettingsForWritersRegistered(KNyxIOSettings& settings);
    // Options that motion formats share; a host's format may want them.
    void Fill_Motion_Base_ReaderIOSettings(KNyxIOSettings& settings);
    void Fill_Motion_Base_WriterIOSettings(KNyxIOSettings& settings);

    // Bind poses

    /// Adds one bind pose to the scene, with all nodes of this manager that have a skin but are in no bind
    /// pose yet, and with the links of their skins.
    void CreateMissingBindPoses(KNyxScene* scene);
    int GetBindPoseCount(KNyxScene* scene) const;

    // Plug-ins: plugin.h says what they are. A library that is loaded twice has its plug-ins twice.

    /// Loads the libraries of a folder that have this extension, given without its dot. True when at least
    /// one plug-in has started.
    bool LoadPluginsDirectory(const char* directory, const char* extension);
    /// True when the library has plug-ins and all have started.
    bool LoadPlugin(const char* fileName);
    /// Ends all plug-ins, as the manager's own end does. Always true.
    bool UnloadPlugins();
    /// Sends the event to all plug-ins. Always true.
    bool EmitPluginsEvent(const knyxevents::KNyxEventBase& event);

    // The plug-ins in the order of their loading.
    KArrayTemplate<const KNyxPlugin*> GetPlugins() const;
    int GetPluginCount() const;
    void ForEachPlugin(const std::function<void(KNyxPlugin&)>& visit) const;
    /// The first one with exactly these texts; null when there is none.
    KNyxPlugin* FindPlugin(const char* name, const char* version) const;

    KError& GetError();
    EError GetLastErrorID() const;
    const char* GetLastErrorString() const;

protected:
    KNyxSdkManager();
    virtual ~KNyxSdkManager();
    KNyxSdkManager(const KNyxSdkManager&) = delete;
    KNyxSdkManager& operator=(const KNyxSdkManager&) = delete;

    /// Destroys all objects but the manager's own. Objects whose run-time class is in the list stay too,
    /// unless they are scenes, nodes or documents.
    virtual void Clear(const KArrayTemplate<kNyxClassId>* classesToSpare, bool deleteUserNotification);

    // The built-in classes come with the first manager and go with the last. Both return true.
    bool ClassInit();
    bool ClassRelease();

private:
    friend class KNyxObject;

    static constexpr KNyxClassKind GetKind(const KNyxImageConverter*)
    {
        return KNyxClassKind::eImageConverter;
    }
    static constexpr KNyxClassKind GetKind(const KNyxNode*) { return KNyxClassKind::eNode; }
    static constexpr KNyxClassKind GetKind(const KNyxTexture*) { return KNyxClassKind::eTexture; }
    static constexpr KNyxClassKind GetKind(const KNyxCluster*) { return KNyxClassKind::eCluster; }
    static constexpr KNyxClassKind GetKind(const KNyxDocument*) { return KNyxClassKind::eDocument; }
    static constexpr KNyxClassKind GetKind(const KNyxScene*) { return KNyxClassKind::eScene; }
    static constexpr KNyxClassKind GetKind(const KNyxSurfaceMaterial*)
    {
        return KNyxClassKind::eSurfaceMaterial;
    }
    template <class T>
    static KNyxClassKind GetKind(const T*) = delete; // its objects stand among others of their kind
    /// Adds the object to its lists (1) or takes it out once (-1).
    void ChangeLists(const KNyxPlug* plug, int change);
    /// Takes an object that is about to end out of all lists.
    void ForgetObject(KNyxObject* object);
    /// Destroys the objects of a kind, the first one first.
    void DestroyObjects(KNyxClassKind kind, bool recursive);
    /// Keeps the object through every Clear.
    void AddSystemObject(KNyxObject* object);
    /// Hands the settings that all managers share on to another one, or ends them with the last.
    void LetGoOfIOSettings();
    int GetObjectCount(KNyxClassKind kind) const;
    KNyxObject* GetObject(KNyxClassKind kind, int index) const;

    kNyxClassId Internal_RegisterNyxClass(const char* className, const kNyxClassId& parent,
                                          KNyxCreateFunction create, const char* fileTypeName,
                                          const char* fileSubTypeName);
    bool Internal_RegisterNyxClass(const kNyxClassId& classId);
    kNyxClassId Internal_OverrideNyxClass(const kNyxClassId& classId, KNyxCreateFunction create);
    void Internal_UnregisterNyxClass(const kNyxClassId& classId);

    std::unique_ptr<KNyxSdkManagerImpl> mMember;
};

// The same for a manager that may be null.
template <class T>
int KNyxGetManagerSrcCount(const KNyxSdkManager* manager)
{
    return manager ? manager->GetSrcObjectCount(static_cast<const T*>(nullptr)) : 0;
}
template <class T>
T* KNyxGetManagerSrc(const KNyxSdkManager* manager, int index)
{
    return manager ? manager->GetSrcObject(static_cast<const T*>(nullptr), index) : nullptr;
}
template <class T>
T* KNyxGetManagerFirstSrc(const KNyxSdkManager* manager)
{
    return KNyxGetManagerSrc<T>(manager, 0);
}

} // namespace nyxsdk_cm_infra

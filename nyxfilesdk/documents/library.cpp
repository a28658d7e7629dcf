/*
 * Keeps assets as members of a document and finds, moves, clones and translates them. Lookups
 * whose filter admits everything go straight to the member list; narrower ones go through a
 * KAdmitted list, which is refilled when the edit stamp or the filter's texts have changed.
 * ImportAssets copies media files before it moves the assets, because their relative names are
 * resolved from the source. The settings live as properties of the document info, so without one
 * the setters do nothing. The localization manager is made on first use, registered with the SDK
 * manager, and taken out again in Destruct.
 */
#include "nyxfilesdk/documents/library.h"

#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/widgets/ui_definition.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_manager.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/objects/connections/query.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/clone_object.h"
#include "nyxfilesdk/utilities/images/document_videos.h"
#include "nyxfilesdk/utilities/xref_copy.h"

#include <optional>
#include <typeinfo>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxLibrary)

namespace
{

constexpr const char* kSystemLibrary = "SystemLibrary";
constexpr const char* kLocalizationPrefix = "LocalizationPrefix";

// The first class id is wrapped in a KNyxCriteria so that || joins criteria instead of being the
// built-in operator.
KNyxCriteria GetShadingObjects()
{
    return KNyxCriteria(KNyxLight::ClassId) || KNyxSurfaceMaterial::ClassId || KNyxTexture::ClassId;
}

// A single text other than "*" is enough to send the caller to the filtered list.
bool AdmitsAll(const KNyxImplementationFilter& filter)
{
    return filter.mShadingAPI == "*" && filter.mShadingAPIVersion == "*" && filter.mShadingLanguage == "*" &&
           filter.mShadingLanguageVersion == "*";
}

/// Whether the filter admits the object or one of its implementations. Those that were read from descriptions
/// are connected into it, all others the other way round.
bool Admits(const KNyxImplementationFilter& filter, const KNyxObject& object)
{
    bool isAdmitted = filter.Match(&object) || object.GetImplementationCount(&filter) > 0;
    const KNyxImplementation* own = nullptr;
    for (int i = 0; !isAdmitted && (own = object.GetSrcObject<KNyxImplementation>(i)); ++i)
        isAdmitted = filter.Match(own);
    return isAdmitted;
}

KNyxObject* GetAt(const std::vector<KNyxObject*>& objects, int index)
{
    // One comparison covers both ends: an index of -1 turns into the largest size_t, which is past
    // the end of the vector.
    return size_t(index) < objects.size() ? objects[size_t(index)] : nullptr;
}

/// Objects of this class alone, without those below it.
KNyxCriteria IsExactly(const kNyxClassId& classId)
{
    KNyxQuery* query = KNyxQueryIsA::Create(classId);
    const KNyxCriteria criteria(query);
    // Gives up the reference that came from Create. This has to wait until the criteria has been
    // built from the query.
    query->Unref();
    return criteria;
}

/// The assets and all that they depend on, each once.
std::vector<KNyxObject*> WithDependents(std::vector<KNyxObject*> objects)
{
    const KNyxCriteria filter = KNyxLibrary::GetAssetDependentsFilter();
    // Starts with the assets themselves, so that an asset which belongs to another one is not
    // listed twice and a cycle comes to an end.
    std::unordered_set<KNyxObject*> known(objects.begin(), objects.end());
    // The vector is its own work list: what is appended gets visited later. With A and B given, C
    // belonging to A and A to C, the result is A, B, C. It goes by index because push_back may
    // move the elements. A belonging that the filter rejects is not followed any further.
    for (size_t next = 0; next < objects.size(); ++next) {
        ForEachBelonging(*objects[next], [&](KNyxObject& belonging) {
            if (filter.GetQuery()->IsValid(belonging.GetRootProperty()) && known.insert(&belonging).second)
                objects.push_back(&belonging);
        });
    }
    return objects;
}

} // namespace

// Defined here rather than in the header, where KNyxLocalizationManager is only declared and
// unique_ptr could not delete it.
KNyxLibrary::~KNyxLibrary() = default;

// Spares a loop over indices from scanning the members anew for each index. The kind is not
// compared with that of the previous call, so one KAdmitted must be asked for one kind only; that
// is why sub-libraries and shading objects have separate ones. The returned reference shows other
// contents after the next refill.
const std::vector<KNyxObject*>& KNyxLibrary::KAdmitted::Get(const KNyxLibrary& library,
                                                            const KNyxCriteria& kind,
                                                            const KNyxImplementationFilter& filter)
{
    const std::array texts{filter.mShadingAPI, filter.mShadingAPIVersion, filter.mShadingLanguage,
                           filter.mShadingLanguageVersion};
    // A derived filter may match by state that the four texts don't show, so equal texts would not
    // prove an equal result.
    const bool isPlain =
        typeid(filter) == typeid(KNyxImplementationFilter); // a host's own may go by anything
    if (isPlain && mEditStamp == GetEditStamp() && mFilter == texts)
        return mMembers;
    // Marks the list as outdated before it is cleared. If the scan were left by an exception, a
    // partial list would not carry a current stamp.
    mEditStamp = 0;
    mMembers.clear();
    for (int i = 0; KNyxObject* member = library.GetMember(kind, i); ++i) {
        if (Admits(filter, *member))
            mMembers.push_back(member);
    }
    mFilter = texts;
    // Zero after a host's own filter makes the next call scan again. Otherwise a plain filter with
    // the same four texts could be given the list which the host's filter chose.
    mEditStamp = isPlain ? GetEditStamp() : 0;
    return mMembers;
}

// Assigns the document part alone. The lists point to this library's own members and the
// localization manager is registered by its address, so neither can be taken from the other
// library.
KNyxLibrary& KNyxLibrary::operator=(const KNyxLibrary& other)
{
    KNyxDocument::operator=(other);
    return *this;
}

void KNyxLibrary::Construct(const KNyxObject* from)
{
    // Must come first: the two setters below write to the document info and silently skip their
    // work when there is none.
    KNyxDocument::Construct(from);
    SystemLibrary(false);
    LocalizationBaseNamePrefix("");
}

void KNyxLibrary::Destruct(bool recursive, bool dependents)
{
    HandOverMembers(*this); // first: who uses a member itself keeps it
    LeaveOriginals(*this);
    // The SDK manager was given a plain pointer, so it has to drop it before reset deletes the
    // object.
    if (mLocalizationManager)
        GetNyxSdkManager()->RemoveLocalization(mLocalizationManager.get());
    mLocalizationManager.reset();
    KNyxDocument::Destruct(recursive, dependents);
}

KNyxObject* KNyxLibrary::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eNone, "");
}

// Has no effect without a document info, in which case IsSystemLibrary answers false.
void KNyxLibrary::SystemLibrary(bool system)
{
    if (GetDocumentInfo())
        KNyxProperty::Create(GetDocumentInfo(), kSystemLibrary, DTBool).Set(system);
}

bool KNyxLibrary::IsSystemLibrary() const
{
    return GetDocumentInfo() && GetDocumentInfo()->FindProperty(kSystemLibrary).Get<bool>();
}

// Members

int KNyxLibrary::GetSubLibraryCount(const KNyxImplementationFilter& filter) const
{
    // The count and the getter choose between list and members by the same test, so the indices
    // from 0 to count - 1 fit the getter.
    return AdmitsAll(filter) ? GetMemberCount(ClassId)
                             : int(mSubLibraries.Get(*this, ClassId, filter).size());
}

KNyxLibrary* KNyxLibrary::GetSubLibrary(int index, const KNyxImplementationFilter& filter) const
{
    // The cast holds because both branches look among members of this class id.
    return static_cast<KNyxLibrary*>(AdmitsAll(filter)
                                         ? GetMember(ClassId, index)
                                         : GetAt(mSubLibraries.Get(*this, ClassId, filter), index));
}

bool KNyxLibrary::AddShadingObject(KNyxObject* object)
{
    // The type is tested first, so a rejected object is never connected.
    return KNyxImplementationFilter::IsShadingObject(object) && ConnectSrcObject(object);
}

int KNyxLibrary::GetShadingObjectCount() const { return GetMemberCount(GetShadingObjects()); }
KNyxObject* KNyxLibrary::GetShadingObject(int index) const { return GetMember(GetShadingObjects(), index); }

int KNyxLibrary::GetShadingObjectCount(const KNyxImplementationFilter& filter) const
{
    return AdmitsAll(filter) ? GetShadingObjectCount()
                             : int(mShadingObjects.Get(*this, GetShadingObjects(), filter).size());
}

KNyxObject* KNyxLibrary::GetShadingObject(int index, const KNyxImplementationFilter& filter) const
{
    return AdmitsAll(filter) ? GetShadingObject(index)
                             : GetAt(mShadingObjects.Get(*this, GetShadingObjects(), filter), index);
}

// Assets

KNyxCriteria KNyxLibrary::GetAssetCriteriaFilter()
{
    // Excludes these two classes exactly; an object of a class derived from KNyxCollection still
    // counts as an asset.
    return !IsExactly(KNyxCollection::ClassId) && !IsExactly(KNyxGlobalSettings::ClassId);
}

KNyxCriteria KNyxLibrary::GetAssetDependentsFilter()
{
    // WithDependents and CloneAsset share this filter, so an import copies files for the same
    // kinds of dependents that a clone brings along.
    return KNyxCriteria(KNyxObject::ClassId) && !KNyxCriteria(KNyxUIObject::ClassId) &&
           !KNyxCriteria(KNyxImplementation::ClassId) && !KNyxCriteria(KNyxBindingTable::ClassId) &&
           !KNyxCriteria(KNyxSwatchScene::ClassId);
}

bool KNyxLibrary::ImportAssets(KNyxLibrary* source, const KNyxCriteria& criteria)
{
    if (!source || source == this)
        return false;
    // Gathered before anything moves, because removing members shifts the indices. Of A, B and C,
    // taking A out during the loop would put B at 0, and index 1 would skip it.
    std::vector<KNyxObject*> assets;
    for (int i = 0; KNyxObject* asset = source->GetMember(criteria, i); ++i)
        assets.push_back(asset);
    // All files are copied before the first asset moves. From then on their names count from the new folder.
    const KNyxDocumentInfo* info = GetDocumentInfo();
    // A library without a file of its own has no place for a media folder. Its assets are then
    // moved without copying files.
    const bool hasFile = info && !info->SrcDocumentUrl.Get().ConvertToFileName().IsEmpty();
    const KString file = hasFile ? info->GetFileNames()[0] : KString();
    // Declared outside the block below so that the folder stays in force while the assets move.
    std::optional<KNewMediaFolder> mediaFolder;
    if (!assets.empty() && !file.IsEmpty()) {
        if (const KNyxObjectOwner copier(KNyxProcessorXRefCopyUserLibrary::Create(GetNyxSdkManager(), ""));
            copier) {
            // The folder lies beside the library's file and has its name: for "props/wood.abc" it
            // is "props/wood.qmd".
            copier->OutputDirectory.Set(ChangeFileExtension(file, ".qmd"));
            copier->CopyExternalAssets.Set(false);
            KDir().Create(copier->OutputDirectory.Get());
            const std::vector<KNyxObject*> objects = WithDependents(assets);
            copier->AddFilesOf(objects, *this);
            mediaFolder.emplace(*source, copier->OutputDirectory.Get());
            GiveVideosFullPaths(objects);
        }
    }
    // An asset leaves the source only once it is a member here, so one that could not be added
    // stays where it was.
    for (KNyxObject* asset : assets) {
        AddMember(asset); // what it depends on follows it
        // This library itself may lie in the source. It can't join itself, and so has to stay there.
        if (IsMember(asset))
            source->RemoveMember(asset);
    }
    if (mediaFolder) {
        // Ends the folder set for the source before the imported documents are given theirs.
        mediaFolder.reset();
        for (KNyxObject* asset : assets) {
            // Assets that are not documents, or that did not join, are passed over.
            if (auto* library = KNyxCast<KNyxDocument>(asset); library && IsMember(asset))
                KNewMediaFolder(*library, ChangeFileExtension(file, ".qmd")).Keep();
        }
    }
    // Counts by the same criteria, so members that were not asked for don't matter. A source with
    // nothing to import gives true.
    return source->GetMemberCount(criteria) == 0;
}

KNyxObject* KNyxLibrary::CloneAsset(KNyxObject* asset, KNyxObject* container) const
{
    return KCloneNyxObject(asset, container, KNyxCloneManager::sConnectToClone, 0, eCloneInstance,
                           GetAssetDependentsFilter(), KNyxCloneManager::sMaximumCloneDepth);
}

// Translations

KString KNyxLibrary::LocalizationBaseNamePrefix() const
{
    const KNyxDocumentInfo* info = GetDocumentInfo();
    // Empty rather than the default name, so GetLocalizationManager puts off its search and asks
    // again on the next call.
    if (!info)
        return KString();
    KString prefix = info->FindProperty(kLocalizationPrefix).Get<KString>();
    if (prefix.IsEmpty()) {
        const KString file = ExtractFileName(info->SrcDocumentUrl.Get().ConvertToFileName(), true);
        // A file "wood.v2.abc" gives "wood".
        prefix = file.Left(file.View().find('.'));
    }
    return prefix.IsEmpty() ? "assetlibrary_base" : prefix;
}

void KNyxLibrary::LocalizationBaseNamePrefix(const char* prefix)
{
    // Setting an empty text brings back the name derived from the file.
    if (GetDocumentInfo())
        KNyxProperty::Create(GetDocumentInfo(), kLocalizationPrefix, DTString).Set(KString(prefix));
}

KNyxLocalizationManager& KNyxLibrary::GetLocalizationManager() const
{
    KNyxSdkManager& manager = *GetNyxSdkManager();
    if (!mLocalizationManager) {
        mLocalizationManager = std::make_unique<KNyxLocalizationManager>();
        // The SDK manager refers to the object by plain pointer from here on; Destruct takes it
        // out.
        manager.AddLocalization(mLocalizationManager.get());
    }
    KNyxLocalizationManager& localizations = *mLocalizationManager;
    KString prefix;
    // The search runs only while the manager has no prefix. Once one was set, later calls return
    // the manager as it is.
    if (localizations.GetLocalizationBaseNamePrefix().IsEmpty())
        prefix = LocalizationBaseNamePrefix();
    if (!prefix.IsEmpty()) {
        // The prefix may contain a folder. The search below uses it whole, while the manager gets
        // just the name.
        localizations.SetLocalizationBaseNamePrefix(ExtractFileName(prefix, true));
        // The dash closes the name: "wood-" begins "wood-de.xlf" but not "woodland-de.xlf". A
        // prefix that already ends in one is left alone.
        if (!prefix.View().ends_with('-'))
            prefix += '-';
        KString file;
        manager.GetXRefManager().GetFirstMatchingUrl(prefix, "xlf", this, file);
        localizations.SetLocalizationRepositoryFolder(ExtractDirectoryFromFilePath(file));
        localizations.ResetKnownLocales(); // while it had no prefix, it found none
        // Comes last, when prefix, folder and the list of locales are in place for choosing the
        // language.
        localizations.SetCurrentLocalization(manager.GetLocale());
    }
    return localizations;
}

const char* KNyxLibrary::Localize(const char* id, const char* defaultText) const
{
    const KNyxLocalization* table = GetLocalizationManager().GetCurrentLocalization();
    // A null or empty id is not looked up here. It falls through to the base class, as does an id
    // that the table lacks.
    const char* text = table && id && *id ? table->FindMessage(id) : nullptr;
    return text ? text : KNyxDocument::Localize(id, defaultText);
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/document.h"

#include <array>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxLocalizationManager;

/// A document of assets, such as materials, that other documents take or copy. Libraries may hold libraries.
/// Each can translate its texts by XLIFF files that lie near its own file. Whether it is a system library and
/// what these files are called is kept in the document's information, and lost with that.
class NYXSDK_API KNyxLibrary : public KNyxDocument
{
    NYX_OBJECT_CLASS(KNyxLibrary, KNyxDocument)

public:
    /// A clone has no members and is no system library; a copy has no name either.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

    void SystemLibrary(bool system);
    bool IsSystemLibrary() const;

    // A filter other than "any" admits what matches it and what has an implementation that does. Objects are
    // null when the index is out of range.

    bool AddSubLibrary(KNyxLibrary* library) { return ConnectSrcObject(library); }
    bool RemoveSubLibrary(KNyxLibrary* library) { return DisconnectSrcObject(library); }
    int GetSubLibraryCount() const { return GetSrcObjectCount<KNyxLibrary>(); }
    KNyxLibrary* GetSubLibrary(int index) const { return GetSrcObject<KNyxLibrary>(index); }
    int GetSubLibraryCount(const KNyxImplementationFilter& filter) const;
    KNyxLibrary* GetSubLibrary(int index, const KNyxImplementationFilter& filter) const;

    /// False for anything but lights, materials and textures. Takes the object, with what belongs to it, out
    /// of its document, unless nodes there use it.
    bool AddShadingObject(KNyxObject* object);
    bool RemoveShadingObject(KNyxObject* object) { return DisconnectSrcObject(object); }
    int GetShadingObjectCount() const;
    KNyxObject* GetShadingObject(int index) const;
    int GetShadingObjectCount(const KNyxImplementationFilter& filter) const;
    KNyxObject* GetShadingObject(int index, const KNyxImplementationFilter& filter) const;

    /// What counts as an asset: all but plain collections and global settings.
    static KNyxCriteria GetAssetCriteriaFilter();
    /// What goes with an asset: all but descriptions of user interfaces, implementations, binding tables and
    /// swatch scenes.
    static KNyxCriteria GetAssetDependentsFilter();
    /// Takes the assets over from another library, with what they depend on. Media that they name by full
    /// paths stay where they are. False when any asset stayed there.
    bool ImportAssets(KNyxLibrary* source) { return ImportAssets(source, GetAssetCriteriaFilter()); }
    bool ImportAssets(KNyxLibrary* source, const KNyxCriteria& criteria);
    /// Clones an asset, of any library, into a container together with what it depends on. The clones are
    /// instances: they have from the library what they don't change, and follow it as long as it is open.
    KNyxObject* CloneAsset(KNyxObject* asset, KNyxObject* container) const;

    /// What the names of the XLIFF files begin with. When it was not set, the name of the library's file up
    /// to its first dot serves.
    KString LocalizationBaseNamePrefix() const;
    void LocalizationBaseNamePrefix(const char* prefix);
    /// Looks for the files when it is first asked for.
    KNyxLocalizationManager& GetLocalizationManager() const;
    /// The text in the library's own translation, else in that of the manager.
    const char* Localize(const char* id, const char* defaultText = nullptr) const override;

protected:
    ~KNyxLibrary() override;
    /// Both keep their own translations.
    KNyxLibrary& operator=(const KNyxLibrary& other);
    using KNyxDocument::Construct;
    void Construct(const KNyxObject* from) override;
    void Destruct(bool recursive, bool dependents) override;

private:
    /// The members that a filter admits, kept for loops that ask for one after the other.
    struct KAdmitted
    {
        const std::vector<KNyxObject*>& Get(const KNyxLibrary& library, const KNyxCriteria& kind,
                                            const KNyxImplementationFilter& filter);

        std::vector<KNyxObject*> mMembers;
        std::array<KString, 4> mFilter;
        uint64_t mEditStamp = 0;
    };

    mutable KAdmitted mSubLibraries;
    mutable KAdmitted mShadingObjects;
    mutable std::unique_ptr<KNyxLocalizationManager> mLocalizationManager;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/containers/ordered_map.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/utilities/processor.h"

#include <map>
#include <memory>
#include <set>
#include <span>

namespace nyxsdk_cm_infra
{

/// A property that was rewritten, and the value that it had before.
struct KNyxPropertyUpdate
{
    KNyxPropertyUpdate(const KNyxProperty& property, const KString& oldValue)
        : mProperty(property), mOldValue(oldValue), mOwner(property.GetNyxObject()),
          mName(property.GetHierarchicalName()), mWasInherited(property.GetValueInheritType() == eInherit)
    {}
    auto operator<=>(const KNyxPropertyUpdate& other) const { return mName.View() <=> other.mName.View(); }
    bool operator==(const KNyxPropertyUpdate& other) const { return mName == other.mName; }

    KNyxProperty mProperty; // only while it has an owner
    KString mOldValue;
    KNyxWeakPointer<KNyxObject> mOwner;
    KString mName; // hierarchical
    bool mWasInherited;
};

/// Copies the files that objects refer to into one folder, and lets their properties name the copies. These
/// keep relative names. The others get their own, or the first free one of "0000/wood.png" and so on.
/// Pictures are files of videos, which new scenes and those of other formats get from ConnectVideos. The new
/// names count from the place of the document: a program saves it in that folder first and once more
/// afterwards, or they may lead to files of these names at the former place.
class NYXSDK_API KNyxProcessorXRefCopy : public KNyxProcessor
{
    NYX_OBJECT_CLASS(KNyxProcessorXRefCopy, KNyxProcessor)

public:
    class NYXSDK_API KNyxMissingUrlHandler
    {
    public:
        virtual ~KNyxMissingUrlHandler() = default;
        /// The property keeps the URL as this leaves it.
        virtual void MissingUrl(KString& url, KNyxProperty& property) = 0;
    };

    struct KNyxAutoRevertPropertyChanges
    {
        KNyxAutoRevertPropertyChanges(KNyxProcessorXRefCopy* processor) : mProcessor(processor) {}
        ~KNyxAutoRevertPropertyChanges()
        {
            if (mProcessor)
                mProcessor->RevertPropertyChanges();
        }

        KNyxProcessorXRefCopy* mProcessor;
    };

    using KUpdatedProperties = KMap<KNyxObject*, KSet2<KNyxPropertyUpdate>>;

    KNyxTypedProperty<KString> OutputDirectory;
    KNyxTypedProperty<bool> UpdateProperties;
    KNyxTypedProperty<bool> TrackUpdatedProperties;
    KNyxTypedProperty<bool> ForceCopy; // also variants in numbered folders that seem to be there already
    KNyxTypedProperty<bool> CopyFileTimes;

    KNyxMissingUrlHandler* mMissingUrlHandler = nullptr; // the caller's

    KUpdatedProperties& GetUpdatedProperties() { return mUpdatedProperties; }
    /// Gives the tracked properties their old values. The records stay.
    void RevertPropertyChanges();

    /// Copies the settings.
    KNyxProcessorXRefCopy& operator=(const KNyxProcessorXRefCopy& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;

    bool internal_ProcessCollectionBegin(KNyxCollection* collection) override;
    bool internal_ProcessCollectionEnd(KNyxCollection* collection) override;
    bool internal_ProcessObject(KNyxObject* object) override;

    virtual bool ValidPropertyForXRefCopy(KNyxObject* object, KNyxProperty& property) const;
    bool ProcessPathProperty(KNyxProperty& property);
    bool ShouldCopyFile(const KString& target, const KString& source) const;
    /// Whether the document alone leads to the file, without the manager's projects.
    bool IsNearDocument(const KString& url, const KNyxDocument* document) const;

private:
    friend class KNyxLibrary;
    struct KWalk;

    /// One walk for the media folder of a document that has files of its own, which all stay as they are.
    void AddFilesOf(std::span<KNyxObject* const> objects, const KNyxDocument& owner);
    void NoteFilesOf(const KNyxObject& object);
    // The names are those of the copies, as seen from the folder; empty after a failure.
    KString Gather(KWalk& walk, const KNyxProperty& property, const KString& url, const KString& source);
    KString Copy(const KNyxProperty& property, const KString& name, const KString& source);
    void CopyVariants(KWalk& walk, const KNyxProperty& property, const KString& name, const KString& source);
    bool LeadsElsewhere(const KWalk& walk, const KString& name, const KString& source) const;
    bool IsTaken(const KWalk& walk, const KString& name, const KString& source) const;

    KUpdatedProperties mUpdatedProperties;
    std::map<KString, KString> mSources; // of all copies made, by their paths in lower case
    /// Rewritten values that instances may inherit, by the ids of their objects and properties.
    std::set<std::pair<uint64_t, int>> mRewrittenOriginals;
    std::shared_ptr<KWalk> mWalk; // while one lasts
};

/// The same for a library that builds on system libraries, whose files are left where they are.
class NYXSDK_API KNyxProcessorXRefCopyUserLibrary : public KNyxProcessorXRefCopy
{
    NYX_OBJECT_CLASS(KNyxProcessorXRefCopyUserLibrary, KNyxProcessorXRefCopy)

public:
    KNyxTypedProperty<bool> CopyAllAssets;
    KNyxTypedProperty<bool> CopyExternalAssets; // also relative URLs that don't lead near the document
    KNyxTypedProperty<bool> CopyAbsoluteUrlAssets;

    KNyxProcessorXRefCopyUserLibrary& operator=(const KNyxProcessorXRefCopyUserLibrary& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
    bool ValidPropertyForXRefCopy(KNyxObject* object, KNyxProperty& property) const override;

private:
    bool ComesFromSystemLibrary(const KNyxObject* object, const KNyxProperty& property,
                                const KString& url) const;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxThumbnail;

/// Says what a document is about, where it lies, and which programs made it and saved it last.
class NYXSDK_API KNyxDocumentInfo : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxDocumentInfo, KNyxObject)

public:
    KNyxTypedProperty<nyxURI> DocumentUrl;
    KNyxTypedProperty<nyxURI> SrcDocumentUrl; // the file that the document was read from
    KNyxProperty Original;                    // the program that made the document
    KNyxTypedProperty<KString> OriginalApplicationVendor;
    KNyxTypedProperty<KString> OriginalApplicationName;
    KNyxTypedProperty<KString> OriginalApplicationVersion;
    KNyxTypedProperty<nyxDateTime> OriginalDateTimeGmt;
    KNyxTypedProperty<KString> OriginalFileName;
    KNyxProperty LastSaved; // the program that saved it last
    KNyxTypedProperty<KString> LastSavedApplicationVendor;
    KNyxTypedProperty<KString> LastSavedApplicationName;
    KNyxTypedProperty<KString> LastSavedApplicationVersion;
    KNyxTypedProperty<nyxDateTime> LastSavedDateTimeGmt;
    KNyxTypedProperty<nyxURI> DocumentEmbeddedUrl; // where embedded media were put; not saved

    KString mTitle;
    KString mSubject;
    KString mAuthor;
    KString mKeywords;
    KString mRevision;
    KString mComment;

    /// Null for none, and when it was destroyed. It is not owned, and copies share it.
    KNyxThumbnail* GetSceneThumbnail() const;
    void SetSceneThumbnail(KNyxThumbnail* thumbnail);

    /// The full names of the document's file, the likeliest first: what SrcDocumentUrl names, then
    /// DocumentUrl, which a file may bring along from another place.
    std::vector<KString> GetFileNames() const;
    /// What relative names of the file count from: where the host worked when it was read or written. Empty
    /// for the present working folder.
    const KString& GetWorkingFolder() const { return mWorkingFolder; }
    void SetWorkingFolder(const KString& folder) { mWorkingFolder = folder; }

    /// Empties all but DocumentUrl and SrcDocumentUrl.
    void Clear();

    /// Copies the texts, the thumbnail and all properties, but not the name.
    KNyxDocumentInfo& operator=(const KNyxDocumentInfo& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
    void Destruct(bool recursive, bool dependents) override;

private:
    friend class KNyxDocument;

    KNyxWeakPointer<KNyxThumbnail> mSceneThumbnail;
    KString mWorkingFolder;
    KNyxDocument* mDocument = nullptr; // the one that owns this
};

} // namespace nyxsdk_cm_infra

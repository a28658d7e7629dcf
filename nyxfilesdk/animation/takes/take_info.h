#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

class KNyxThumbnail;

struct KNyxTakeInfoLayer
{
    KString mName;
    int mId = 0;
};

/// What a document knows of a take as a whole; the animation itself is with the objects.
class NYXSDK_API KNyxTakeInfo
{
public:
    KNyxTakeInfo() = default;
    KNyxTakeInfo(const KNyxTakeInfo& other) { *this = other; }
    virtual ~KNyxTakeInfo() { mLayers.DeleteAndClear(); }
    KNyxTakeInfo& operator=(const KNyxTakeInfo& other);

    /// Replaces the layers and the current one by copies of the other take's.
    void CopyLayers(const KNyxTakeInfo& other);

    KNyxThumbnail* GetTakeThumbnail() const;
    /// The thumbnail stays the caller's; copies share it. When it is destroyed, the take has none.
    void SetTakeThumbnail(KNyxThumbnail* thumbnail);

    KString mName;
    KString mImportName; // who renames an importer's take sets this: by another mName it is not found
    KString mDescription;
    bool mSelect = true; // before version 7, a take without it is neither read nor written
    KTimeSpan mLocalTimeSpan;
    KTimeSpan mReferenceTimeSpan;
    KTime mTime;
    int mMode = 1;
    KArrayTemplate<KNyxTakeInfoLayer*> mLayers; // owned
    int mCurrentLayer = -1;

private:
    KNyxWeakPointer<KNyxThumbnail> mTakeThumbnail;
};

} // namespace nyxsdk_cm_infra

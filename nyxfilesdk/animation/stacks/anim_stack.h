#pragma once

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/documents/collection.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

class KNyxTakeInfo;
class KNyxThumbnail;

/// One animation of a scene: its members are the layers, which are combined in their order. Files of version
/// 7 are read into stacks without takes, which KNyxDocument::CreateTake makes of them. Scenes from older
/// files have takes, and their stacks have curves without keys. Where a property has keys in a take of the
/// stack's name as well, files have those of the take.
class NYXSDK_API KNyxAnimStack : public KNyxCollection
{
    NYX_OBJECT_CLASS(KNyxAnimStack, KNyxCollection)

public:
    KNyxTypedProperty<KString> Description;
    KNyxTypedProperty<KTime> LocalStart;
    KNyxTypedProperty<KTime> LocalStop;
    KNyxTypedProperty<KTime> ReferenceStart;
    KNyxTypedProperty<KTime> ReferenceStop;

    // Setting a span also sets that of the take with the stack's name, which counts in files. Setting the
    // properties alone does not.

    KTimeSpan GetLocalTimeSpan() const { return {LocalStart.Get(), LocalStop.Get()}; }
    void SetLocalTimeSpan(const KTimeSpan& span);
    KTimeSpan GetReferenceTimeSpan() const { return {ReferenceStart.Get(), ReferenceStop.Get()}; }
    void SetReferenceTimeSpan(const KTimeSpan& span);

    /// Brings the defaults of all properties back, then takes the spans and the thumbnail of the take.
    void Reset(const KNyxTakeInfo* take = nullptr);

    /// Not owned; null once it is destroyed.
    KNyxThumbnail* GetTakeThumbnail() const;
    void SetTakeThumbnail(KNyxThumbnail* thumbnail);

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    virtual KNyxAnimStack* GetAnimStack() { return this; }

protected:
    KNyxAnimStack& operator=(const KNyxAnimStack& other);
    bool ConstructProperties(bool forceSet) override;

private:
    KNyxWeakPointer<KNyxThumbnail> mThumbnail;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

class KNyxCollection;

/// Does one job on each member of a collection. Derived classes say what the job is.
class NYXSDK_API KNyxProcessor : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxProcessor, KNyxObject)

public:
    /// False when the processor refuses the collection.
    bool ProcessCollection(KNyxCollection* collection);
    bool ProcessObject(KNyxObject* object) { return internal_ProcessObject(object); }

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    /// Comes before the members. False leaves them, and the end, out.
    virtual bool internal_ProcessCollectionBegin(KNyxCollection*) { return true; }
    /// Comes after the members; its answer changes nothing.
    virtual bool internal_ProcessCollectionEnd(KNyxCollection*) { return true; }
    virtual bool internal_ProcessObject(KNyxObject*) { return false; }
    /// Processes each member, but not what members hold.
    virtual bool internal_ProcessCollection(KNyxCollection* collection);
};

} // namespace nyxsdk_cm_infra

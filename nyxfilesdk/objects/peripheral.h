#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

class KNyxObject;

/// A place outside memory for the bulky content of objects. A document that has one shares it with all its
/// members.
class NYXSDK_API KNyxPeripheral
{
public:
    KNyxPeripheral() = default;
    // There is nothing to copy.
    KNyxPeripheral(const KNyxPeripheral&) {}
    KNyxPeripheral& operator=(const KNyxPeripheral&) { return *this; }
    virtual ~KNyxPeripheral() = default;

    /// Forgets everything stored.
    virtual void Reset() = 0;
    virtual bool StoreContent(KNyxObject* object) = 0;
    virtual bool RestoreContent(KNyxObject* object) = 0;
    virtual bool CanStore(KNyxObject* object) = 0;
    virtual bool CanRestore(KNyxObject* object) = 0;
};

} // namespace nyxsdk_cm_infra

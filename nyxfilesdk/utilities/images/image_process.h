#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

namespace nyxsdk_cm_infra
{

struct KNyxImageData;

/// Base of a host's filters for rendered pictures.
class NYXSDK_API KNyxImageProcess : public KNyxObject
{
    NYX_ABSTRACT_OBJECT_CLASS(KNyxImageProcess, KNyxObject)

public:
    /// A bit for each kind of frame buffer; the host says which.
    enum EFrameBufferType : int {};

    KIntegerProperty FrameBufferFilter; // the kinds that the filter wants: all, unless changed

    virtual bool WantsBufferType(EFrameBufferType type) const { return type & FrameBufferFilter.Get(); }
    /// What the numbers mean is between the host and its filter.
    bool ProcessInplaceImageData(KNyxImageData* data, EFrameBufferType* types, int a, int b, int c, int d)
    {
        return ProcessImageData(data, types, a, b, c, d);
    }

protected:
    virtual bool ProcessImageData(KNyxImageData* data, EFrameBufferType* types, int a, int b, int c,
                                  int d) = 0;
    bool ConstructProperties(bool forceSet) override;
};

} // namespace nyxsdk_cm_infra

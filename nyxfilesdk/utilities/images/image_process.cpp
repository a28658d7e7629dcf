/*
 * Sets up the mask by which a picture filter chooses frame buffers: the default -1 has all bits
 * set, so WantsBufferType accepts every nonzero type.
 */
#include "nyxfilesdk/utilities/images/image_process.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_ABSTRACT_CLASS(KNyxImageProcess)

static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxImageProcess::FrameBufferFilter>, "FrameBufferFilter", &DTInteger, -1},
};

bool KNyxImageProcess::ConstructProperties(bool forceSet)
{
    ConstructFromTable(*this, kProperties, forceSet);
    return false;
}

} // namespace nyxsdk_cm_infra

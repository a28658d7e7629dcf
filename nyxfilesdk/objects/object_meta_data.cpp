/*
 * Holds only the registration of the class, whose overrides stand inline in the header.
 */
#include "nyxfilesdk/objects/object_meta_data.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxObjectMetaData)

} // namespace nyxsdk_cm_infra

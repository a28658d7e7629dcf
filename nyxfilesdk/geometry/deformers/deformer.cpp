/*
 * Registers both base classes and builds their error records. The container base gets the record's
 * address before the record is constructed, so its constructor may keep the address but must not
 * use the record.
 */
#include "nyxfilesdk/geometry/deformers/deformer.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxDeformer)
NYX_REGISTER_CLASS(KNyxSubDeformer)

static const char* const kErrors[] = {"Error"};

KNyxDeformer::KNyxDeformer(KNyxSdkManager& manager, const char* name)
    : KNyxTakeNodeContainer(manager, name, &mError), mError(kErrors, std::size(kErrors))
{}

KNyxSubDeformer::KNyxSubDeformer(KNyxSdkManager& manager, const char* name)
    : KNyxTakeNodeContainer(manager, name, &mError), mError(kErrors, std::size(kErrors))
{}

} // namespace nyxsdk_cm_infra

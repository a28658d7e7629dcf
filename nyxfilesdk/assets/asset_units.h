#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

class KNyxSystemUnit;

/// The name, as nyxDistance knows it, of a unit of the asset library. Null for other codes.
NYXSDK_API const char* GetAssetUnitName(int code);
/// 0 for a unit that the asset library doesn't have.
NYXSDK_API int GetAssetUnitCode(const KNyxSystemUnit& unit);

} // namespace nyxsdk_cm_infra

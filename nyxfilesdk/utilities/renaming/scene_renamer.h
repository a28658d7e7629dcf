#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

/// Renames the objects of a scene between the native naming and that of another program or format.
class NYXSDK_API KNyxSceneRenamer
{
public:
    /// One conversion each, from 1 to 17.
    enum ERenamingMode : int {};
};

} // namespace nyxsdk_cm_infra

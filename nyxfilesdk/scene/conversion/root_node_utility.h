#pragma once

#include "nyxfilesdk/objects/values/system_unit.h"

namespace nyxsdk_cm_infra
{

class KNyxAxisSystem;

/// Converts scenes to another axis system and unit without a change to their nodes: an extra node above them,
/// the Nyx root, turns and scales them all.
class NYXSDK_API KNyxRootNodeUtility
{
public:
    /// Known by "Nyx_Root" in its name.
    static bool IsNyxRootNode(const KNyxNode* node);
    /// Removes the scene's Nyx roots first, and makes a new one unless the scene is as asked for then.
    static bool InsertNyxRoot(
        KNyxScene* scene, const KNyxAxisSystem& axisSystem, const KNyxSystemUnit& unit,
        const KNyxSystemUnit::KNyxUnitConversionOptions& options = KNyxSystemUnit::DefaultConversionOptions);
    /// The nodes below take over what the roots did.
    static bool RemoveAllNyxRoots(KNyxScene* scene);

protected:
    KNyxRootNodeUtility() = default;
};

} // namespace nyxsdk_cm_infra

#pragma once

namespace nyxsdk_cm_infra
{

class KNyxLayerElementArray;

/// After a copy: materials that the source only shows, since its node has them, are no more than that in the
/// copy either. Nothing happens for other arrays.
void CopyShownMaterials(KNyxLayerElementArray& copy, const KNyxLayerElementArray& source);

} // namespace nyxsdk_cm_infra

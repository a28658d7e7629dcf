#pragma once

#include "nyxfilesdk/scene/shading/texture.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Textures on top of each other: those that are connected into this one, the first one at the bottom. Each
/// has a blend mode of its own.
class NYXSDK_API KNyxLayeredTexture : public KNyxTexture
{
    NYX_OBJECT_CLASS(KNyxLayeredTexture, KNyxTexture)

public:
    // False when there is no such texture. A new one is translucent.
    bool SetTextureBlendMode(int index, EBlendMode mode);
    bool GetTextureBlendMode(int index, EBlendMode& mode) const;

    /// Whether both have the same textures in the same order with the same blend modes. Nothing else counts.
    bool operator==(const KNyxLayeredTexture& other) const;
    /// Textures and blend modes stay.
    KNyxLayeredTexture& operator=(const KNyxLayeredTexture& other);
    /// Makes instances only.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    bool ConnecNotify(const KNyxConnectEvent& event) override;

private:
    std::vector<EBlendMode> mBlendModes; // one for each texture
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

class KNyxMesh;

/// A subdivision surface as a mesh for each level, from the base mesh to the finest one. It subdivides
/// nothing itself, and the meshes are not its own. Missing ones are null.
class NYXSDK_API KNyxSubdiv : public KNyxGeometry
{
    NYX_OBJECT_CLASS(KNyxSubdiv, KNyxGeometry)

public:
    // Numbers that files carry
    enum SubdivScheme : int {};
    enum TessPattern : int {};
    enum SubdivDisplaySmoothness : int {};

    /// Meshes of levels that remain are kept.
    void InitSubdivLevel(int levelCount, SubdivScheme scheme, TessPattern pattern);
    int GetLevelCount() const { return int(mLevels.size()); }
    /// The level becomes the current one. Out of range nothing happens.
    void SetSubdivLevelMesh(int level, KNyxMesh* mesh);
    /// Null for the base mesh.
    KNyxMesh* GetMesh(int level) const { return level > 0 ? GetLevelMesh(level) : nullptr; }

    // False without levels
    bool SetBaseMesh(KNyxMesh* mesh);
    bool SetFinestMesh(KNyxMesh* mesh);
    KNyxMesh* GetBaseMesh() const { return GetLevelMesh(0); }
    KNyxMesh* GetFinestMesh() const { return GetLevelMesh(GetLevelCount() - 1); }
    /// The finest mesh once SetFinestMesh was called with one, otherwise the base mesh.
    KNyxMesh* GetCurrentMesh() const { return mHasFinestMesh ? GetFinestMesh() : GetBaseMesh(); }

    int GetCurrentLevel() const { return mCurrentLevel; }
    void SetCurrentLevel(int level) { mCurrentLevel = level; }
    SubdivScheme GetSubdivScheme() const { return mScheme; }
    void SetSubdivScheme(SubdivScheme scheme) { mScheme = scheme; }
    TessPattern GetTessPattern() const { return mPattern; }
    void SetTessPattern(TessPattern pattern) { mPattern = pattern; }
    SubdivDisplaySmoothness GetDisplaySmoothness() const { return mDisplaySmoothness; }
    void SetDisplaySmoothness(SubdivDisplaySmoothness smoothness) { mDisplaySmoothness = smoothness; }

    EAttributeType GetAttributeType() const override { return eSubdiv; }
    KString GetTypeName() const override { return "Subdiv"; }
    KStringList GetTypeFlags() const override { return {}; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// The copy refers to the same meshes.
    KNyxSubdiv& operator=(const KNyxSubdiv& other);

private:
    KNyxMesh* GetLevelMesh(int level) const;

    std::vector<KNyxWeakPointer<KNyxMesh>> mLevels;
    bool mHasFinestMesh = false;
    int mCurrentLevel = 0;
    SubdivScheme mScheme{};
    TessPattern mPattern{};
    SubdivDisplaySmoothness mDisplaySmoothness{};
};

} // namespace nyxsdk_cm_infra

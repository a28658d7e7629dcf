/*
 * Keeps a weak pointer to a mesh for each level and guards access by index. InitSubdivLevel sets
 * the number of levels and has to come first: until then the mesh setters have no slot to fill and
 * the mesh getters give null.
 */
#include "nyxfilesdk/geometry/meshes/subdiv.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxSubdiv)

void KNyxSubdiv::InitSubdivLevel(int levelCount, SubdivScheme scheme, TessPattern pattern)
{
    constexpr int kMaxLevelCount = 100; // each level has four times the polygons of the one before
    mScheme = scheme;
    mPattern = pattern;
    mLevels.resize(std::clamp(levelCount, 0, kMaxLevelCount));
    // Asked anew because another level may now be the last: cut from 4 levels to 2, level 1 is the
    // finest. Without levels this asks for level -1, which gives null.
    mHasFinestMesh = GetFinestMesh();
}

KNyxMesh* KNyxSubdiv::GetLevelMesh(int level) const
{
    return level >= 0 && level < GetLevelCount() ? mLevels[level] : nullptr;
}

void KNyxSubdiv::SetSubdivLevelMesh(int level, KNyxMesh* mesh)
{
    if (level < 0 || level >= GetLevelCount())
        return;
    mLevels[level] = mesh;
    mCurrentLevel = level;
}

bool KNyxSubdiv::SetBaseMesh(KNyxMesh* mesh)
{
    if (mLevels.empty())
        return false;
    mLevels.front() = mesh;
    return true;
}

bool KNyxSubdiv::SetFinestMesh(KNyxMesh* mesh)
{
    if (mLevels.empty())
        return false;
    mLevels.back() = mesh;
    mHasFinestMesh = mesh;
    return true;
}

KNyxSubdiv& KNyxSubdiv::operator=(const KNyxSubdiv& other)
{
    KNyxGeometry::operator=(other);
    mLevels = other.mLevels;
    mHasFinestMesh = other.mHasFinestMesh;
    mCurrentLevel = other.mCurrentLevel;
    mScheme = other.mScheme;
    mPattern = other.mPattern;
    mDisplaySmoothness = other.mDisplaySmoothness;
    return *this;
}

KNyxObject* KNyxSubdiv::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

} // namespace nyxsdk_cm_infra

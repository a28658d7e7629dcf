/*
 * Manages a skin purely through connections: the skin is connected into its geometry and node, and
 * clusters are connected into the skin. The accessors read those connections directly, so no list
 * has to be kept in step. Copying goes through CopySettingsFrom, to which assignment adds clones
 * of the clusters.
 */
#include "nyxfilesdk/geometry/deformers/skin.h"

#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <unordered_set>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxSkin)

namespace
{

/// Makes the object the only one of its class that the skin is connected into.
template <class T>
bool SetTarget(KNyxSkin& skin, T* target)
{
    T* current = skin.GetDstObject<T>();
    // A target that is already set counts as success and its connection is left untouched.
    if (target == current)
        return true;
    if (current)
        skin.DisconnectDstObject(current);
    // For null, taking off the current target was all there was to do.
    return !target || skin.ConnectDstObject(target);
}

} // namespace

bool KNyxSkin::SetGeometry(KNyxGeometry* geometry) { return SetTarget(*this, geometry); }
KNyxGeometry* KNyxSkin::GetGeometry() const { return GetDstObject<KNyxGeometry>(); }
bool KNyxSkin::SetNode(KNyxNode* node) { return SetTarget(*this, node); }
KNyxNode* KNyxSkin::GetNode() const { return GetDstObject<KNyxNode>(); }

bool KNyxSkin::AddCluster(KNyxCluster* cluster) { return cluster && ConnectSrcObject(cluster); }

KNyxCluster* KNyxSkin::RemoveCluster(KNyxCluster* cluster)
{
    return cluster && DisconnectSrcObject(cluster) ? cluster : nullptr;
}

int KNyxSkin::GetClusterCount() const { return GetSrcObjectCount<KNyxCluster>(); }
KNyxCluster* KNyxSkin::GetCluster(int index) { return GetSrcObject<KNyxCluster>(index); }
const KNyxCluster* KNyxSkin::GetCluster(int index) const { return GetSrcObject<KNyxCluster>(index); }

void KNyxSkin::CopySettingsFrom(const KNyxSkin& other)
{
    // Clusters are left out here, which lets Clone make a skin without them.
    mDeformAccuracy = other.mDeformAccuracy;
    SetMultiLayer(other.GetMultiLayer());
    CopyPropertiesFrom(other);
    CopyTakesFrom(other);
}

KNyxSkin& KNyxSkin::operator=(const KNyxSkin& other)
{
    if (this == &other)
        return *this;
    CopySettingsFrom(other);
    // Listed before the copies are added, so that the loop at the end removes just the old
    // clusters, and does not walk connections that it is changing.
    const std::vector<KNyxCluster*> former = GetConnected<KNyxCluster>(*this);
    for (int i = 0, count = other.GetClusterCount(); i < count; ++i) {
        KNyxCluster* copy = other.GetCluster(i)->TypedClone(nullptr, eCloneCopy);
        copy->SetName("");
        AddCluster(copy);
    }
    for (KNyxCluster* cluster : former) {
        // A cluster that another skin still uses is only disconnected; it is destroyed when no
        // skin is left.
        if (RemoveCluster(cluster) && !cluster->GetDstObject<KNyxSkin>())
            cluster->Destroy();
    }
    return *this;
}

KNyxObject* KNyxSkin::Clone(KNyxObject* container, ECloneType type) const
{
    // The container is held back from CloneObject and connected at the end, once the settings are
    // in place.
    KNyxSkin* clone = type == eCloneWithoutClusters ? Create(GetNyxSdkManager(), GetName())
                                                    : CloneObject(*this, nullptr, type);
    if (clone && type != eCloneCopy)
        clone->CopySettingsFrom(*this);
    if (clone && container)
        container->ConnectSrcObject(clone);
    return clone;
}

std::vector<KNyxCluster*> GetClusters(const KNyxGeometry& geometry)
{
    std::vector<KNyxCluster*> clusters;
    std::unordered_set<const KNyxCluster*> known; // skins may share one
    for (int i = 0; KNyxSkin* skin = geometry.GetSrcObject<KNyxSkin>(i); ++i) {
        for (int j = 0; KNyxCluster* cluster = skin->GetCluster(j); ++j) {
            // The set decides and the vector keeps the order of first appearance: skins with A, B
            // and B, C give A, B, C.
            if (known.insert(cluster).second)
                clusters.push_back(cluster);
        }
    }
    return clusters;
}

} // namespace nyxsdk_cm_infra

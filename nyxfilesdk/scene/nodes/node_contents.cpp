/*
 * Manages what is connected to a node as a source object: its attributes and its surface
 * materials, both found by class and index. One attribute is the default, named by
 * DefaultAttributeIndex, and the typed getters start from what GetNodeAttribute gives.
 * SetNodeAttribute swaps the whole set and then derives the node's layer and take modes from the
 * new attribute, while AddNodeAttribute and RemoveNodeAttribute change one connection. An index is
 * a position among the connected objects of a class, so it holds only until a connection changes.
 */
#include "nyxfilesdk/geometry/layers/material_indices.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/meshes/subdiv.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/lod_group.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/optical_reference.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

// What a node carries: its attributes and materials.

namespace nyxsdk_cm_infra
{

int KNyxNode::GetNodeAttributeCount() const { return GetSrcObjectCount<KNyxNodeAttribute>(); }

KNyxNodeAttribute* KNyxNode::GetNodeAttributeByIndex(int index) const
{
    return GetSrcObject<KNyxNodeAttribute>(index);
}

int KNyxNode::GetNodeAttributeIndex(const KNyxNodeAttribute* attribute) const
{
    // A null attribute starts at -1, skips the search and ends in the same error as an attribute
    // that is not connected here.
    int index = attribute ? GetNodeAttributeCount() - 1 : -1;
    while (index >= 0 && GetNodeAttributeByIndex(index) != attribute)
        --index;
    if (index < 0)
        mError.SetLastErrorID(eAttributeNotConnected);
    return index;
}

bool KNyxNode::SetDefaultNodeAttributeIndex(int index)
{
    // A refused index leaves the former default in place. With two attributes, 0 and 1 pass, while
    // -1 and 2 set the error.
    if (index < 0 || index >= GetNodeAttributeCount()) {
        mError.SetLastErrorID(eIndexOutOfRange);
        return false;
    }
    DefaultAttributeIndex.Set(index);
    return true;
}

KNyxNodeAttribute* KNyxNode::SetNodeAttribute(KNyxNodeAttribute* attribute)
{
    // An attribute that the node already has only becomes the default. The others stay connected,
    // and null is returned because nothing was taken off.
    int present = GetNodeAttributeIndex(attribute);
    if (present >= 0) {
        SetDefaultNodeAttributeIndex(present);
        return nullptr;
    }

    // The former default is spared in the loop below and returned, so it is for the caller to keep
    // or destroy, as DeepCopy does.
    KNyxNodeAttribute* former = GetNodeAttribute();
    // Counting down keeps the remaining indices valid while objects are disconnected. An attribute
    // that another node still uses survives; the test comes after the disconnection so that this
    // node no longer counts.
    for (int i = GetNodeAttributeCount() - 1; i >= 0; --i) {
        KNyxNodeAttribute* old = GetNodeAttributeByIndex(i);
        DisconnectSrcObject(old);
        if (old != former && !old->GetDstObject<KNyxNode>())
            old->Destroy();
    }
    if (attribute) {
        ConnectSrcObject(attribute);
        // The new attribute is now the only one, so the default index that belonged to the old set
        // must go back to 0.
        DefaultAttributeIndex.Set(0);
    }
    if (GetNodeAttributeCount() == 0)
        mError.SetLastErrorID(eIndexOutOfRange);

    // This is read after the swap, so that both modes follow the new attribute. Without a marker
    // the type counts as standard, which switches multi-layer off.
    const KNyxMarker* marker = GetMarker();
    KNyxMarker::EType markerType = marker ? marker->GetType() : KNyxMarker::eStandard;
    SetMultiLayer(markerType == KNyxMarker::eEffectorFK || markerType == KNyxMarker::eEffectorIK);
    bool isSingleTake = GetLight() || GetCamera() || markerType == KNyxMarker::eOptical;
    SetMultiTakeMode(isSingleTake ? eMultiTakeOff : eMultiTakeOn);
    return former;
}

bool KNyxNode::AddNodeAttribute(KNyxNodeAttribute* attribute)
{
    if (!attribute || GetNodeAttributeIndex(attribute) >= 0 || !ConnectSrcObject(attribute))
        return false;
    // Only a node without a default gets one here: a second attribute does not displace the first.
    if (GetDefaultNodeAttributeIndex() < 0)
        SetDefaultNodeAttributeIndex(0);
    return true;
}

KNyxNodeAttribute* KNyxNode::RemoveNodeAttribute(KNyxNodeAttribute* attribute)
{
    return RemoveNodeAttributeByIndex(GetNodeAttributeIndex(attribute));
}

KNyxNodeAttribute* KNyxNode::RemoveNodeAttributeByIndex(int index)
{
    KNyxNodeAttribute* attribute = GetNodeAttributeByIndex(index);
    if (!attribute)
        return nullptr;
    // The attribute is disconnected but not destroyed, so the caller decides what becomes of it.
    DisconnectSrcObject(attribute);
    return attribute;
}

// Attributes of one kind

KNyxNull* KNyxNode::GetNull() const { return KNyxCast<KNyxNull>(GetNodeAttribute()); }
KNyxMarker* KNyxNode::GetMarker() const { return KNyxCast<KNyxMarker>(GetNodeAttribute()); }
KNyxSkeleton* KNyxNode::GetSkeleton() const { return KNyxCast<KNyxSkeleton>(GetNodeAttribute()); }
KNyxCamera* KNyxNode::GetCamera() const { return KNyxCast<KNyxCamera>(GetNodeAttribute()); }
KNyxCameraSwitcher* KNyxNode::GetCameraSwitcher() const
{
    return KNyxCast<KNyxCameraSwitcher>(GetNodeAttribute());
}
KNyxLight* KNyxNode::GetLight() const { return KNyxCast<KNyxLight>(GetNodeAttribute()); }
KNyxOpticalReference* KNyxNode::GetOpticalReference() const
{
    return KNyxCast<KNyxOpticalReference>(GetNodeAttribute());
}
KNyxLodGroup* KNyxNode::GetLodGroup() const { return KNyxCast<KNyxLodGroup>(GetNodeAttribute()); }

KNyxGeometry* KNyxNode::GetGeometry() const
{
    auto* geometry = KNyxCast<KNyxGeometry>(GetNodeAttribute());
    // Geometry whose type is still unidentified counts as none.
    return geometry && geometry->GetAttributeType() != KNyxNodeAttribute::eUnidentified ? geometry : nullptr;
}

// Prefers the default attribute and falls back on the first connected one of the class. A node
// with a null as default and a mesh behind it thus still gives its mesh, while GetSkeleton and its
// like look at the default alone.
template <class T>
static T* GetDefaultOrFirst(const KNyxNode& node)
{
    T* attribute = KNyxCast<T>(node.GetNodeAttribute());
    return attribute ? attribute : node.GetSrcObject<T>();
}

KNyxMesh* KNyxNode::GetMesh() const { return GetDefaultOrFirst<KNyxMesh>(*this); }
KNyxNurb* KNyxNode::GetNurb() const { return GetDefaultOrFirst<KNyxNurb>(*this); }
KNyxPatch* KNyxNode::GetPatch() const { return GetDefaultOrFirst<KNyxPatch>(*this); }
KNyxNurbsCurve* KNyxNode::GetNurbsCurve() const { return GetDefaultOrFirst<KNyxNurbsCurve>(*this); }
KNyxTrimNurbsSurface* KNyxNode::GetTrimNurbsSurface() const
{
    return GetDefaultOrFirst<KNyxTrimNurbsSurface>(*this);
}
KNyxNurbsSurface* KNyxNode::GetNurbsSurface() const { return GetDefaultOrFirst<KNyxNurbsSurface>(*this); }
KNyxSubdiv* KNyxNode::GetSubdiv() const { return GetDefaultOrFirst<KNyxSubdiv>(*this); }

// Materials

int KNyxNode::AddMaterial(KNyxSurfaceMaterial* material)
{
    // Null and a material that is already connected both give -1, so -1 does not mean that the
    // node lacks the material.
    if (!material || IsConnectedSrcObject(material))
        return -1;
    ConnectSrcObject(material);
    // The index is searched from the end, where a newly connected object is expected: a third
    // material is found at 2 in the first step.
    int index = GetMaterialCount() - 1;
    while (index >= 0 && GetMaterial(index) != material)
        --index;
    return index;
}

bool KNyxNode::RemoveMaterial(KNyxSurfaceMaterial* material) { return DisconnectSrcObject(material); }

void KNyxNode::RemoveAllMaterials()
{
    // Settle needs its turn while the materials are still connected, and ForgetOrder comes when
    // they are gone. Keep the disconnection between the two.
    ForEachMaterialIndices(*this, &KMaterialIndices::Settle);
    DisconnectAllSrcObject(KNyxSurfaceMaterial::ClassId);
    ForEachMaterialIndices(*this, &KMaterialIndices::ForgetOrder);
}

int KNyxNode::GetMaterialCount() const { return GetSrcObjectCount<KNyxSurfaceMaterial>(); }
KNyxSurfaceMaterial* KNyxNode::GetMaterial(int index) const
{
    return GetSrcObject<KNyxSurfaceMaterial>(index);
}

int KNyxNode::GetMaterialIndex(const char* name) const
{
    // The loop ends at the first index without a material. Of several materials with one name, the
    // first is found.
    for (int i = 0; const KNyxSurfaceMaterial* material = GetMaterial(i); ++i) {
        if (KString::ViewOf(name) == material->GetName())
            return i;
    }
    return -1;
}

} // namespace nyxsdk_cm_infra

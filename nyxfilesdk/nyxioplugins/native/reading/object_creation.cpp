#include "nyxfilesdk/nyxioplugins/native/reading/object_creation.h"

#include "nyxfilesdk/assets/asset_interfaces.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/reading/references.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

struct KClassName
{
    const char* name;
    const char* replacement;
};

/// Types of older files whose classes have other names today.
constexpr KClassName kOlderTypes[] = {
    {"KNyxProceduralGeometry", "HLVRProceduralGeometryDefinition"},
    {"ZUVGeometry", "HLVRProceduralGeometryDefinition"},
    {"KNyxEnvironment", "HLVREnvironmentDefinition"},
    {"KNyxSwatchScene", "HLVRSwatchSceneDefinition"},
    {"KNyxSceneEffect", "HLVRSceneEffectDefinition"},
};

/// Classes that make these objects when a host has registered them.
constexpr KClassName kSubstitutes[] = {
    {"KNyxTexture", "HLVRTextureDefinition"},
    {"KNyxLight", "HLVRLightDefinition"},
};

/// Makes up a class whose objects are made as those of the parent.
kNyxClassId Register(KNyxSdkManager& manager, kNyxClassId parent, const char* name,
                     const char* type = nullptr, const char* subtype = nullptr)
{
    kNyxClassId classId = manager.RegisterRuntimeNyxClass<KNyxObject>(name, type, subtype);
    KNyxClassIdInfo& info = *classId.GetClassIdInfo();
    info.mParent = parent.GetClassIdInfo();
    info.mKinds = info.mParent->mKinds;
    info.mCreate = nullptr; // the nearest ancestor's serves
    info.mOrigin = KNyxClassOrigin::eReader;
    return classId;
}

/// The parent of an unknown class, by the type of its objects and the records in their blocks.
struct KStandIn
{
    const char* type;   // null for any
    const char* record; // null for any
    const char* value;  // of the record; null for any
    const kNyxClassId& parent;
};

// clang-format off
const KStandIn kStandIns[] = {
    {"Geometry",      "PolygonVertexIndex", nullptr,   KNyxMesh::ClassId},
    {"Geometry",      "Vertices",           nullptr,   KNyxMesh::ClassId},
    {"Geometry",      "NurbsSurfaceOrder",  nullptr,   KNyxNurbsSurface::ClassId},
    {"Geometry",      "NurbOrder",          nullptr,   KNyxNurb::ClassId},
    {"Geometry",      "PatchType",          nullptr,   KNyxPatch::ClassId},
    {"Geometry",      "NurbsCurveVersion",  nullptr,   KNyxNurbsCurve::ClassId},
    {"Geometry",      "TrimmedNurbVersion", nullptr,   KNyxTrimNurbsSurface::ClassId},
    {"Geometry",      "BoundaryVersion",    nullptr,   KNyxBoundary::ClassId},
    {"Geometry",      nullptr,              nullptr,   KNyxGeometry::ClassId},
    {"Deformer",      "TransformLink",      nullptr,   KNyxCluster::ClassId},
    {"Deformer",      "Link_DeformAcuracy", nullptr,   KNyxSkin::ClassId},
    {"Material",      "ShadingModel",       "phong",   KNyxSurfacePhong::ClassId},
    {"Material",      "ShadingModel",       "lambert", KNyxSurfaceLambert::ClassId},
    {"Material",      nullptr,              nullptr,   KNyxSurfaceMaterial::ClassId},
    {"NodeAttribute", nullptr,              nullptr,   KNyxNodeAttribute::ClassId},
    {"Constraint",    nullptr,              nullptr,   KNyxConstraintCustom::ClassId},
    {nullptr,         "NodeAttributeName",  nullptr,   KNyxNodeAttribute::ClassId},
    {nullptr,         nullptr,              nullptr,   KNyxTakeNodeContainer::ClassId},
};
// clang-format on

bool HasRecord(KNyx& file, const char* name, const char* value)
{
    if (!value)
        return file.FieldGetInstanceCount(name) > 0;
    if (!file.FieldReadBegin(name, 0))
        return false;
    const bool isFitting = EqualNoCase(file.FieldReadC(), value);
    file.FieldReadEnd();
    return isFitting;
}

/// Without a file only the type tells.
const KStandIn& FindStandIn(const KString& type, KNyx* file)
{
    return *std::ranges::find_if(kStandIns, [&](const KStandIn& row) {
        return (!row.type || type == row.type) &&
               (!row.record || (file && HasRecord(*file, row.record, row.value)));
    });
}

kNyxClassId FindReplacement(const KNyxSdkManager& manager, std::span<const KClassName> names,
                            const char* name)
{
    for (const KClassName& row : names) {
        if (std::string_view(row.name) == name)
            return manager.FindClass(row.replacement);
    }
    return {};
}

kNyxClassId FindClassOfKind(KRecordReader& in, const KString& type, const KObjectKind& kind)
{
    if (kind.body && kind.body->findClass)
        return kind.body->findClass(in);
    KNyxSdkManager& manager = in.GetManager();
    const kNyxClassId base = manager.FindClass(kind.className);
    if (kind.subtype)
        return base;
    // A row for any subtype also stands for the classes below its own.
    if (const kNyxClassId named = manager.FindClassForReading(type, in.mHead.subtype); named.Is(base))
        return named;
    // No object is a plain KNyxConstraint.
    return base.Is(KNyxClassKind::eConstraint) ? FindOrRegisterClass(manager, type, in.mHead.subtype) : base;
}

KNyxObject* CreateInstance(KRecordReader& in, KNyxObject& original, const KString& name)
{
    const bool isLoaded = original.ContentIsLoaded() || original.ContentLoad();
    if (!isLoaded && !dynamic_cast<const halvoran::platform::assets::IAssetInstance*>(&original))
        return &original;
    // Geometries have their own points in the file.
    const KNyx& file = in.GetFile();
    const bool hasPoints =
        original.Is(KNyxGeometry::ClassId) &&
        (file.FieldGetInstanceCount("Vertices") > 0 || file.FieldGetInstanceCount("Points") > 0);
    KNyxObject* instance = hasPoints ? nullptr : original.Clone(nullptr, KNyxObject::eCloneInstance);
    // Classes that make no instances themselves have nothing but their properties.
    if (!instance)
        instance = KNyxCast<KNyxObject>(
            original.GetNyxSdkManager()->CreateClassFrom(original.GetRuntimeClassId(), name, &original));
    if (instance)
        instance->SetInitialName(name);
    return instance;
}

void DestroySources(KNyxObject& object, std::initializer_list<kNyxClassId> kinds)
{
    for (const kNyxClassId& kind : kinds) {
        for (int i = object.GetSrcObjectCount(kind); i-- > 0;)
            object.GetSrcObject(kind, i)->Destroy();
    }
}

/// An instance comes with copies of its original's takes, deformers, boundaries and their curves, and with
/// some links: a node with its target, a cluster with its bone, a trimmed surface with what it trims. The
/// file has all that are its own.
void DropCopiedParts(KNyxObject& instance)
{
    auto* animated = KNyxCast<KNyxTakeNodeContainer>(&instance);
    while (animated && animated->GetTakeNodeCount() > 1)
        animated->RemoveTakeNode(animated->GetTakeNodeCount() - 1);

    if (instance.Is(KNyxGeometry::ClassId)) {
        for (const kNyxClassId& kind : {KNyxDeformer::ClassId, KNyxBoundary::ClassId}) {
            for (int i = 0; KNyxObject* part = instance.GetSrcObject(kind, i); ++i)
                DestroySources(*part, {KNyxCluster::ClassId, KNyxNurbsCurve::ClassId});
        }
        DestroySources(instance, {KNyxDeformer::ClassId, KNyxBoundary::ClassId, KNyxNurbsCurve::ClassId});
    }

    const auto* node = KNyxCast<KNyxNode>(&instance);
    KNyxProperty links = node ? node->LookAtProperty : instance.GetRootProperty();
    for (const kNyxClassId& kind : {KNyxNode::ClassId, KNyxNurbsSurface::ClassId}) {
        for (int i = links.GetSrcObjectCount(kind); i-- > 0;)
            links.DisconnectSrcObject(links.GetSrcObject(kind, i));
    }
}

} // namespace

kNyxClassId FindOrRegisterClass(KNyxSdkManager& manager, const KString& type, const KString& subtype,
                                KNyx* file)
{
    const KStandIn& standIn = FindStandIn(type, file);
    const KString stem = type + "_" + subtype; // as another manager may have it
    KString name = stem;
    // "a_b" and "c" make the same name as "a" and "b_c".
    auto isOfOthers = [&](const kNyxClassId& made) {
        return made.IsValid() && made.GetClassIdInfo()->mOrigin == KNyxClassOrigin::eReader &&
               (type != made.GetNyxFileTypeName(false) || subtype != made.GetNyxFileSubTypeName());
    };
    for (int number = 2; isOfOthers(manager.FindClass(name)); ++number)
        name = stem + "_" + number;
    // The host may have registered its class since one was made up.
    for (const bool isMadeUp : {false, true}) {
        for (kNyxClassId classId :
             {FindReplacement(manager, kOlderTypes, type), manager.FindClassForReading(type, subtype),
              manager.FindClass(subtype), manager.FindClass(type), manager.FindClass(name)}) {
            // An earlier object of an unknown class may have told less.
            if (classId.IsValid() && !isOfOthers(classId) &&
                isMadeUp == (classId.GetClassIdInfo()->mOrigin == KNyxClassOrigin::eReader) &&
                (!isMadeUp || classId.Is(standIn.parent)))
                return classId;
        }
    }
    return Register(manager, standIn.parent, name, type, subtype);
}

kNyxClassId FindNamedClass(KRecordReader& in, const KObjectKind* kind, const kNyxClassId& told)
{
    KString name;
    if (!in.Is(kSince6) || !in.Get(GetClassRecord(kind), name) || name.IsEmpty())
        return told;
    KNyxSdkManager& manager = in.GetManager();
    // An instance is of its original's class, whatever has got that name since.
    const kNyxClassId ofOriginal = in.mHead.original ? in.mHead.original->GetRuntimeClassId() : kNyxClassId();
    kNyxClassId named =
        ofOriginal.IsValid() && name == ofOriginal.GetName() ? ofOriginal : manager.FindClass(name);
    auto isOf = [](const kNyxClassId& classId, KNyxClassOrigin origin) {
        return classId.IsValid() && classId.GetClassIdInfo()->mOrigin == origin;
    };
    // A material's shading model may lead to another class than the host's own.
    kNyxClassId base = kind ? manager.FindClass(kind->className) : told;
    // Another file may have had another class of that name.
    auto isFree = [&](const kNyxClassId& parent) {
        return !named.IsValid() || (isOf(named, KNyxClassOrigin::eReader) && !named.Is(parent));
    };
    const bool isMadeUp = isOf(told, KNyxClassOrigin::eReader); // and says nothing of the class
    if (isMadeUp && isFree(told))
        named = Register(manager, told, name, nullptr, told.GetNyxFileSubTypeName());
    else if (isOf(told, KNyxClassOrigin::eLibrary) && isFree(base)) // a plain object's may be animated
        named = Register(manager, told == KNyxObject::ClassId ? KNyxTakeNodeContainer::ClassId : told, name);
    if (isMadeUp && (!kind || isOf(named, KNyxClassOrigin::eReader)))
        base = KNyxObject::ClassId;
    return named.IsValid() && !isOf(named, KNyxClassOrigin::eLibrary) && named.Is(base) ? named : told;
}

KNyxObject* CreateObject(KRecordReader& in, const KString& type, const KObjectKind* kind)
{
    KNyxSdkManager& manager = in.GetManager();
    KObjectHead& head = in.mHead;
    const kNyxClassId classId =
        FindNamedClass(in, kind,
                       kind ? FindClassOfKind(in, type, *kind)
                            : FindOrRegisterClass(manager, type, head.subtype, &in.GetFile()));
    const kNyxClassId substitute = FindReplacement(manager, kSubstitutes, classId.GetName());
    const kNyxClassId newClass = kind && substitute.Is(classId) ? substitute : classId;
    if (!head.original && !head.originalName.IsEmpty() && in.mReferences)
        head.original = in.mReferences->ReplaceMissing(in, head.originalName, newClass);
    if (head.original && (!kind || head.original->IsRuntime(classId))) {
        KNyxObject* instance = CreateInstance(in, *head.original, head.name);
        if (instance && instance != head.original)
            DropCopiedParts(*instance);
        return instance;
    }
    return KNyxCast<KNyxObject>(manager.CreateClass(newClass, head.name));
}

} // namespace nyxsdk_cm_infra

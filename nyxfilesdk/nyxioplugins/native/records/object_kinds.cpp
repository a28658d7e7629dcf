#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/scene.h"

#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr int kLast = KObjectKind::kLastPass;

// clang-format off
constexpr KObjectKind kObjectKinds[] = {
    // type                 subtype                class                      passes        body                    option        flags
    {"Geometry",            "Mesh",                "KNyxMesh",                1,     10,    &kMeshBody,             "Model"},
    {"Geometry",            "Nurb",                "KNyxNurb",                1,     10,    &kNurbBody,             "Model"},
    {"Geometry",            "NurbsSurface",        "KNyxNurbsSurface",        1,     10,    &kNurbsSurfaceBody,     "Model"},
    {"Geometry",            "Patch",               "KNyxPatch",               1,     10,    &kPatchBody,            "Model"},
    {"Geometry",            "NurbsCurve",          "KNyxNurbsCurve",          1,     10,    &kNurbsCurveBody,       "Model"},
    {"Geometry",            "TrimNurbsSurface",    "KNyxTrimNurbsSurface",    1,     10,    &kTrimNurbsSurfaceBody, "Model"},
    {"Geometry",            "Boundary",            "KNyxBoundary",            1,     10,    &kBoundaryBody,         "Model"},
    {"Geometry",            "Subdiv",              "KNyxSubdiv",              1,     10,    nullptr,                "Model"},
    {"NodeAttribute",       "Null",                "KNyxNull",                1,     10,    &kNullBody,             "Model"},
    {"NodeAttribute",       "Marker",              "KNyxMarker",              1,     10,    &kMarkerBody,           "Model"},
    {"NodeAttribute",       "OpticalMarker",       "KNyxMarker",              1,     10,    &kMarkerBody,           "Model"},
    {"NodeAttribute",       "FKEffector",          "KNyxMarker",              1,     10,    &kMarkerBody,           "Model"},
    {"NodeAttribute",       "IKEffector",          "KNyxMarker",              1,     10,    &kMarkerBody,           "Model"},
    {"NodeAttribute",       "Root",                "KNyxSkeleton",            1,     10,    &kSkeletonBody,         "Model"},
    {"NodeAttribute",       "Limb",                "KNyxSkeleton",            1,     10,    &kSkeletonBody,         "Model"},
    {"NodeAttribute",       "LimbNode",            "KNyxSkeleton",            1,     10,    &kSkeletonBody,         "Model"},
    {"NodeAttribute",       "Effector",            "KNyxSkeleton",            1,     10,    &kSkeletonBody,         "Model"},
    {"NodeAttribute",       "Camera",              "KNyxCamera",              1,     10,    &kCameraBody,           "Model"},
    {"NodeAttribute",       "CameraSwitcher",      "KNyxCameraSwitcher",      1,     10,    &kCameraSwitcherBody,   "Model"},
    {"NodeAttribute",       "Light",               "KNyxLight",               1,     10,    &kLightBody,            "Model"},
    {"NodeAttribute",       "Optical",             "KNyxOpticalReference",    1,     10,    nullptr,                "Model"},
    {"NodeAttribute",       "LodGroup",            "KNyxLodGroup",            1,     10,    nullptr,                "Model"},
    {nullptr,               nullptr,               "KNyxNodeAttribute",       1,     10,    nullptr,                "Model"}, // others
    {nullptr,               nullptr,               "KNyxShape",               0,     0}, // stands in its geometry
    {"GeometryWeightedMap", nullptr,               "KNyxGeometryWeightedMap", 2,     16,    &kWeightedMapBody,      "Model"},
    {"Model",               nullptr,               "KNyxNode",                3,     11,    &kNodeBody},
    {"GenericNode",         nullptr,               "KNyxGenericNode",         4,     17,    &kPlainBody},
    {"Pose",                "BindPose",            "KNyxPose",                5,     18,    &kPoseBody,             nullptr,      eSceneOnly},
    {"Pose",                "RestPose",            "KNyxPose",                5,     18,    &kPoseBody,             nullptr,      eSceneOnly},
    {"Material",            nullptr,               "KNyxSurfaceMaterial",     6,     1,     &kMaterialBody},
    {"Deformer",            "Skin",                "KNyxSkin",                7,     19,    &kSkinBody,             nullptr,      eSceneOnly},
    {"Deformer",            "Cluster",             "KNyxCluster",             8,     20,    &kClusterBody,          nullptr,      eSceneOnly},
    {"Deformer",            "VertexCacheDeformer", "KNyxVertexCacheDeformer", 9,     21,    &kPlainBody,            nullptr,      eSceneOnly},
    {"Video",               nullptr,               "KNyxVideo",               10,    2,     &kVideoBody},
    {"Texture",             nullptr,               "KNyxTexture",             11,    3,     &kTextureBody},
    {"Cache",               nullptr,               "KNyxCache",               12,    22,    &kPlainBody,            nullptr,      eSceneOnly | eElsePlain},
    {"Implementation",      nullptr,               "KNyxImplementation",      13,    4,     &kPlainBody},
    {"BindingTable",        nullptr,               "KNyxBindingTable",        14,    5,     &kBindingTableBody},
    {"BindingOperator",     nullptr,               "KNyxBindingOperator",     15,    6,     &kBindingTableBody},
    {"LayeredTexture",      nullptr,               "KNyxLayeredTexture",      16,    7,     &kLayeredTextureBody},
    {"Collection",          nullptr,               "KNyxCollection",          17,    8,     &kPlainBody,            nullptr,      eInOrder},
    {"Thumbnail",           nullptr,               "KNyxThumbnail",           18,    9,     &kThumbnailBody},
    {"Pose",                "CharacterPose",       "KNyxCharacterPose",       19,    23,    &kCharacterPoseBody,    "Character",  eSceneOnly | eInOrder},
    {"ControlSetPlug",      "ControlSetPlug",      "KNyxControlSetPlug",      20,    24,    &kControlSetPlugBody,   "Character",  eSceneOnly | eElsePlain | eInOrder},
    {"Constraint",          "Character",           "KNyxCharacter",           21,    25,    &kCharacterBody,        "Character",  eInOrder},
    {"Constraint",          nullptr,               "KNyxConstraint",          21,    25,    &kConstraintBody,       "Constraint", eInOrder},
    {"AnimationStack",      nullptr,               "KNyxAnimStack",           22,    12,    &kAnimStackBody},
    {"AnimationLayer",      nullptr,               "KNyxAnimLayer",           23,    13},
    {"AnimationCurveNode",  nullptr,               "KNyxAnimCurveNode",       24,    14},
    {"AnimationCurve",      nullptr,               "KNyxAnimCurveKFCurve",    25,    15,    &kAnimCurveBody},
    {"AnimationCurve",      nullptr,               "KNyxAnimCurve",           25,    15,    &kAnimCurveBody}, // of hosts
    {"GlobalSettings",      nullptr,               "KNyxGlobalSettings",      26,    26,    &kGlobalSettingsBody,   nullptr,      eSceneOnly | eElsePlain | eInOrder | eNoHead},
    {"ExposureControl",     nullptr,               "KNyxExposureControl",     kLast, kLast},
    {"ObjectMetaData",      nullptr,               "KNyxObjectMetaData",      kLast, kLast},
    {"Container",           "Container",           "KNyxContainer",           kLast, kLast},
    {"Object",              "ContainerTemplate",   "KNyxContainerTemplate",   kLast, kLast},
    {"Object",              "SceneEffect",         "KNyxSceneEffect",         kLast, kLast},

    // What the file has a section of its own for, and what is passed over
    {"Document",            nullptr,               "KNyxDocument",            0,     0},
    {nullptr,               nullptr,               "KNyxDocumentInfo",        0,     0},
    {"SceneInfo",           nullptr,               nullptr,                   0,     0},
    {"Pose",                nullptr,               nullptr,                   0,     0},
    {"ControlSetPlug",      nullptr,               nullptr,                   0,     0},
};
// clang-format on

bool Fits(const char* expected, const char* text)
{
    return !expected || (*expected == *text && std::strcmp(expected, text) == 0);
}

/// Null also for an object that only goes by a class of the kind, without being of it.
const KRecordBody* FindBody(const KNyxObject& object, const KObjectKind* kind)
{
    const bool isOfKind = kind && (object.GetRuntimeClassId() == object.GetClassId() ||
                                   object.Is(object.GetNyxSdkManager()->FindClass(kind->className)));
    return isOfKind ? kind->body : nullptr;
}

KString GetSubtype(const KNyxObject& object, const KObjectKind* kind, const KRecordBody* body)
{
    if (!kind || kind->type)
        return body && body->getSubtype ? KString(body->getSubtype(object)) : object.GetTypeName();
    // A class that a reader has made for an unknown subtype keeps that.
    const kNyxClassId classId = object.GetRuntimeClassId();
    const KString subtype = object.IsRuntimePlug() ? classId.GetNyxFileSubTypeName() : "";
    return subtype.IsEmpty() ? KString(classId.GetName()) : subtype;
}

/// Its name, what it is, and where it belongs if that is not the written document itself.
void WriteHead(KRecordWriter& out, const KNyxObject& object, const KString& subtype)
{
    out.Add(&object);
    const KString prefix = object.GetNameSpacePrefix();
    out.Add(prefix.IsEmpty() ? WithPrefix(object.GetName()) : prefix + object.GetName());
    out.Add(subtype);
    if (const KString* originalName = out.FindOriginalName(out.GetOriginal(object))) {
        out.Add("ReferenceTo");
        out.Add(*originalName);
    }
    if (const KNyxDocument* document = object.GetDocument(); document != &out.GetDocument()) {
        out.Add("Doc");
        out.Add(document);
    }
}

} // namespace

std::span<const KObjectKind> GetObjectKinds() { return kObjectKinds; }

const KObjectKind* FindObjectKind(const char* type, const char* subtype)
{
    for (const KObjectKind& kind : kObjectKinds) {
        if (kind.type && Fits(kind.type, type) && Fits(kind.subtype, subtype))
            return &kind;
    }
    return nullptr;
}

const KObjectKind* FindObjectKind(const kNyxClassId& classId)
{
    for (kNyxClassId ancestor = classId; ancestor.IsValid(); ancestor = ancestor.GetParent()) {
        for (const KObjectKind& kind : kObjectKinds) {
            if (kind.className && Fits(kind.className, ancestor.GetName()))
                return &kind;
        }
    }
    return nullptr;
}

const char* GetRecordName(const KObjectKind* kind, const kNyxClassId& classId)
{
    // A class of a host keeps the name that it has registered, where the kind has no records of its own.
    return kind && kind->type && kind->scenePass != kLast ? kind->type : classId.GetNyxFileTypeName(true);
}

bool IsPassedOver(const KObjectKind* kind, const KNyxDocument& document)
{
    return kind && (kind->flags & (eSceneOnly | eElsePlain)) == eSceneOnly &&
           !document.Is(KNyxScene::ClassId);
}

void WriteObject(KRecordWriter& out, KNyxObject& object, const KObjectKind* kind)
{
    const KRecordBody* body = FindBody(object, kind);
    if (body && body->isWorthRecord && !body->isWorthRecord(object))
        return;
    KNyx& file = out.GetFile();
    file.FieldWriteBegin(GetRecordName(kind, object.GetRuntimeClassId()));
    if (!kind || !(kind->flags & eNoHead) || object.GetDocument() != out.GetScene())
        WriteHead(out, object, GetSubtype(object, kind, body));
    file.FieldWriteBlockBegin();
    KRecordScope block(file, false, KRecordScope::eRecordWithBlock);
    if (body) {
        body->write(out, object);
    } else {
        WriteProperties(out, object);
        WriteObjectFlags(out, object);
    }
}

} // namespace nyxsdk_cm_infra

/*
 * Ties the types and subtypes in a file to classes and to the bodies that write and read them, and
 * puts whole object records together. Reading looks a kind up by type and subtype, writing by
 * class, both in the same table. WriteObject then puts the head, the name of a class that the head
 * can't tell, and the body. An object without a body of its own falls back to plain properties and
 * flags. Originals from other documents get a section of their own, and instances may hold a
 * second body that counts only when their originals are found.
 */
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"

#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/reading/references.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <cstring>
#include <utility>

namespace nyxsdk_cm_infra
{
namespace
{

// Besides standing for the last pass, this tells GetRecordName that a kind has no records of its
// own in the scene, so it is more than a large number.
constexpr int kLast = KObjectKind::kLastPass;
// Pointers to members, so that the constant table can name an option without an object of options
// at hand.
constexpr auto kModel = &KContentOptions::model, kCharacter = &KContentOptions::character,
               kConstraint = &KContentOptions::constraint;

// clang-format off
constexpr KObjectKind kObjectKinds[] = {
    // type                 subtype                class                      passes        before 7      body                    option        flags
    {"Geometry",            "Mesh",                "KNyxMesh",                1,     10,    3,     12,    &kMeshBody,             kModel,       eInModel},
    {"Geometry",            "Nurb",                "KNyxNurb",                1,     10,    3,     12,    &kNurbBody,             kModel,       eInModel},
    {"Geometry",            "NurbsSurface",        "KNyxNurbsSurface",        1,     10,    3,     12,    &kNurbsSurfaceBody,     kModel},
    {"Geometry",            "Patch",               "KNyxPatch",               1,     10,    3,     12,    &kPatchBody,            kModel,       eInModel},
    {"Geometry",            "NurbsCurve",          "KNyxNurbsCurve",          1,     10,    3,     12,    &kNurbsCurveBody,       kModel},
    {"Geometry",            "TrimNurbsSurface",    "KNyxTrimNurbsSurface",    1,     10,    3,     12,    &kTrimNurbsSurfaceBody, kModel},
    {"Geometry",            "Boundary",            "KNyxBoundary",            1,     10,    3,     12,    &kBoundaryBody,         kModel},
    {"Geometry",            "Subdiv",              "KNyxSubdiv",              1,     10,    3,     12,    &kSubdivBody,           kModel},
    {"NodeAttribute",       "Null",                "KNyxNull",                1,     10,    3,     12,    &kNullBody,             kModel,       eInModel},
    {"NodeAttribute",       "Marker",              "KNyxMarker",              1,     10,    3,     12,    &kMarkerBody,           kModel,       eInModel},
    {"NodeAttribute",       "OpticalMarker",       "KNyxMarker",              1,     10,    3,     12,    &kMarkerBody,           kModel,       eInModel},
    {"NodeAttribute",       "FKEffector",          "KNyxMarker",              1,     10,    3,     12,    &kMarkerBody,           kModel,       eInModel},
    {"NodeAttribute",       "IKEffector",          "KNyxMarker",              1,     10,    3,     12,    &kMarkerBody,           kModel,       eInModel},
    {"NodeAttribute",       "Root",                "KNyxSkeleton",            1,     10,    3,     12,    &kSkeletonBody,         kModel,       eInModel},
    {"NodeAttribute",       "Limb",                "KNyxSkeleton",            1,     10,    3,     12,    &kSkeletonBody,         kModel,       eInModel},
    {"NodeAttribute",       "LimbNode",            "KNyxSkeleton",            1,     10,    3,     12,    &kSkeletonBody,         kModel,       eInModel},
    {"NodeAttribute",       "Effector",            "KNyxSkeleton",            1,     10,    3,     12,    &kSkeletonBody,         kModel,       eInModel},
    {"NodeAttribute",       "Camera",              "KNyxCamera",              0,     0,     3,     12,    &kEarlyCameraBody,      kModel,       eInModel, kVersion5},
    {"NodeAttribute",       "Camera",              "KNyxCamera",              1,     10,    3,     12,    &kCameraBody,           kModel,       eInModel},
    {"NodeAttribute",       "CameraSwitcher",      "KNyxCameraSwitcher",      1,     10,    3,     12,    &kCameraSwitcherBody,   kModel,       eInModel},
    {"NodeAttribute",       "Light",               "KNyxLight",               1,     10,    3,     12,    &kLightBody,            kModel,       eInModel},
    {"NodeAttribute",       "Optical",             "KNyxOpticalReference",    1,     10,    3,     12,    nullptr,                kModel,       eInModel},
    {"NodeAttribute",       "LodGroup",            "KNyxLodGroup",            1,     10,    3,     12,    nullptr,                kModel,       eInModel, kSince6},
    {nullptr,               nullptr,               "KNyxNodeAttribute",       1,     10,    3,     12,    nullptr,                kModel}, // others
    {nullptr,               nullptr,               "KNyxShape",               0,     0,     0,     0}, // stands in its geometry
    {"GeometryWeightedMap", nullptr,               "KNyxGeometryWeightedMap", 2,     16,    4,     13,    &kWeightedMapBody,      kModel},
    {"Model",               nullptr,               "KNyxNode",                3,     11,    2,     11,    &kNodeBody},
    {"GenericNode",         nullptr,               "KNyxGenericNode",         4,     17,    6,     14,    &kPlainBody},
    {"Pose",                "BindPose",            "KNyxPose",                5,     18,    9,     16,    &kPoseBody},
    {"Pose",                "RestPose",            "KNyxPose",                5,     18,    9,     16,    &kPoseBody},
    {"Material",            nullptr,               "KNyxSurfaceMaterial",     6,     1,     10,    3,     &kMaterialBody},
    {"Deformer",            "Skin",                "KNyxSkin",                7,     19,    11,    17,    &kSkinBody},
    {"Deformer",            "Cluster",             "KNyxCluster",             8,     20,    12,    18,    &kClusterBody},
    {"Deformer",            "VertexCacheDeformer", "KNyxVertexCacheDeformer", 9,     21,    13,    19,    &kPlainBody},
    {"Video",               nullptr,               "KNyxVideo",               10,    2,     14,    4,     &kVideoBody},
    {"Texture",             nullptr,               "KNyxTexture",             11,    3,     15,    5,     &kTextureBody},
    {"Cache",               nullptr,               "KNyxCache",               12,    22,    16,    20,    &kCacheBody},
    {"Implementation",      nullptr,               "KNyxImplementation",      13,    4,     17,    6,     &kPlainBody},
    {"BindingTable",        nullptr,               "KNyxBindingTable",        14,    5,     18,    7,     &kBindingTableBody},
    {"BindingOperator",     nullptr,               "KNyxBindingOperator",     15,    6,     19,    8,     &kBindingTableBody},
    {"LayeredTexture",      nullptr,               "KNyxLayeredTexture",      16,    7,     15,    5,     &kLayeredTextureBody},
    {"Collection",          nullptr,               "KNyxCollection",          17,    8,     20,    9,     &kPlainBody},
    {"Thumbnail",           nullptr,               "KNyxThumbnail",           18,    9,     21,    10,    &kThumbnailBody},
    {"Pose",                "CharacterPose",       "KNyxCharacterPose",       19,    23,    22,    21,    &kCharacterPoseBody,    kCharacter},
    {"ControlSetPlug",      "ControlSetPlug",      "KNyxControlSetPlug",      20,    24,    23,    22,    &kControlSetPlugBody,   kCharacter},
    {"Constraint",          "Character",           "KNyxCharacter",           21,    25,    24,    23,    &kCharacterBody,        kCharacter},
    {"Constraint",          nullptr,               "KNyxConstraint",          21,    25,    24,    23,    &kConstraintBody,       kConstraint},
    {"AnimationStack",      nullptr,               "KNyxAnimStack",           22,    12,    26,    25,    &kAnimStackBody},
    {"AnimationLayer",      nullptr,               "KNyxAnimLayer",           23,    13,    27,    26},
    {"AnimationCurveNode",  nullptr,               "KNyxAnimCurveNode",       24,    14,    kLast, kLast},
    {"AnimationCurve",      nullptr,               "KNyxAnimCurveKFCurve",    25,    15,    0,     0,     &kAnimCurveBody,        nullptr,      0,        eVersion7},
    {"AnimationCurve",      nullptr,               "KNyxAnimCurve",           25,    15,    0,     0,     &kAnimCurveBody,        nullptr,      0,        eVersion7}, // of hosts
    {"AnimationCurve",      nullptr,               "KNyxAnimCurveKFCurve",    25,    15,    kLast, kLast}, // takes hold their keys
    {"AnimationCurve",      nullptr,               "KNyxAnimCurve",           25,    15,    kLast, kLast},
    {"GlobalSettings",      nullptr,               "KNyxGlobalSettings",      26,    26,    25,    24,    &kGlobalSettingsBody,   nullptr,      eElsePlain | eNoHead},
    {"ExposureControl",     nullptr,               "KNyxExposureControl",     kLast, kLast, kLast, kLast},
    {"ObjectMetaData",      nullptr,               "KNyxObjectMetaData",      kLast, kLast, kLast, kLast},
    {"Container",           nullptr,               "KNyxContainer",           0,     0,     7,     15,    &kContainerBody,        nullptr,      0,        kBefore7},
    {"Container",           "Container",           "KNyxContainer",           kLast, kLast, 0,     0},
    {"Object",              "ContainerTemplate",   "KNyxContainerTemplate",   kLast, kLast, kLast, kLast},
    {"Object",              "SceneEffect",         "KNyxSceneEffect",         kLast, kLast, kLast, kLast},
    {"Document",            nullptr,               "KNyxDocument",            0,     0,     1,     1,     &kDocumentBody,         nullptr,      0,        kBefore7},

    // What the file has a section of its own for, and what is passed over
    {"Document",            nullptr,               "KNyxDocument",            0,     0,     0,     0},
    {nullptr,               nullptr,               "KNyxDocumentInfo",        0,     0,     0,     0},
    {"SceneInfo",           nullptr,               nullptr,                   0,     0,     0,     0},
    {"Pose",                nullptr,               nullptr,                   0,     0,     0,     0},
    {"ControlSetPlug",      nullptr,               nullptr,                   0,     0,     0,     0},
};
// clang-format on

bool Fits(const char* expected, const char* text)
{
    // A null expectation fits whatever comes, and the text isn't looked at then. Otherwise the
    // text must not be null. Comparing the first characters spares most rows the call of strcmp.
    return !expected || (*expected == *text && std::strcmp(expected, text) == 0);
}

/// Null also for an object that only goes by a class of the kind, without being of it.
const KRecordBody* FindBody(const KNyxObject& object, const KObjectKind* kind)
{
    // If the runtime class equals the class id, the kind is taken at its word. Otherwise the
    // object has to derive from the class that the row names, since the functions of a body cast
    // to that class.
    const bool isOfKind = kind && (object.GetRuntimeClassId() == object.GetClassId() ||
                                   object.Is(object.GetNyxSdkManager()->FindClass(kind->className)));
    return isOfKind ? kind->body : nullptr;
}

/// Its name, what it is, and where it belongs if that is not the written document itself.
void WriteHead(KRecordWriter& out, const KNyxObject& object, const KString& subtype)
{
    // Version 7 has the stored name as a value of its own, between that for the object and the
    // subtype. The older layouts go straight on to the subtype.
    out.Add(&object);
    if (out.Is(eVersion7))
        out.Add(out.GetStoredName(object));
    out.Add(subtype);
    // This and the document are optional pairs of a word and a value at the end of the head, told
    // apart by the word.
    if (const KString* originalName = out.FindOriginalName(object)) {
        out.Add("ReferenceTo");
        out.Add(*originalName);
    }
    if (const KNyxDocument* document = object.GetDocument();
        document != &out.GetDocument() && out.Is(eVersion7)) {
        out.Add("Doc");
        out.Add(document);
    }
}

/// For objects of a host's class whose type and subtype tell something else, such as the attribute of a node.
void WriteClassName(KRecordWriter& out, const KNyxObject& object, const KObjectKind* kind)
{
    const kNyxClassId classId = object.GetRuntimeClassId();
    const KNyxClassOrigin origin = classId.GetClassIdInfo()->mOrigin;
    const bool standsAsSubtype = origin == KNyxClassOrigin::eHost && kind && !kind->type;
    // Three cases need no record: a class of the library, a layout of version 5, and a host's
    // class whose kind has no type, as GetSubtype then tells the class by the subtype.
    if (origin == KNyxClassOrigin::eLibrary || !out.Is(kSince6) || standsAsSubtype)
        return;
    // One that a reader has made up for a type and a subtype goes by these.
    if (origin == KNyxClassOrigin::eReader && *classId.GetNyxFileTypeName(false) &&
        *classId.GetNyxFileSubTypeName())
        return;
    // Goes the way of a reader: the type and subtype as they will stand in the file are looked up
    // again. The class counts as told only if that leads back to it and no row of the table takes
    // the pair first. Otherwise its name is written.
    const char* type = GetRecordName(kind, classId);
    const KString subtype = GetSubtype(object, kind);
    const bool isTold = object.GetNyxSdkManager()->FindClassForReading(type, subtype) == classId &&
                        !(kind && FindObjectKind(type, subtype, out.GetLayout()));
    if (!isTold)
        out.Put(GetClassRecord(kind), classId.GetName());
}

constexpr const char* kOwnBody = "WithOriginal";

/// Whether instances of the kind also inherit what stands in other records.
bool HasMoreThanProperties(const KObjectKind* kind)
{
    // The bodies are compared by address. WriteOriginals and ReadOriginal both ask here, and have
    // to agree, or one would write a full body where the other expects plain properties.
    const KRecordBody* body = kind ? kind->body : nullptr;
    return body == &kMaterialBody || body == &kTextureBody || body == &kVideoBody || body == &kThumbnailBody;
}

/// Whether readers have found the original of the object, whose block is open, and that of an attribute
/// inside.
bool AreOriginalsThere(KRecordReader& in)
{
    KString ofAttribute;
    in.Get("NodeAttributeRefTo", ofAttribute);
    // Looking for the name has moved the position in the block, so it goes back to the start for
    // the body that is read next.
    in.GetFile().FieldReadResetPosition();
    auto isThere = [](const KString& name, const KNyxObject* original) {
        return name.IsEmpty() || (original && !FindMissingOriginal(*original));
    };
    return isThere(in.mHead.originalName, in.mHead.original) &&
           isThere(ofAttribute, in.mReferences ? in.mReferences->Find(in, ofAttribute) : nullptr);
}

} // namespace

// The table is static, so the span stays valid as long as the program runs.
std::span<const KObjectKind> GetObjectKinds() { return kObjectKinds; }

const KObjectKind* FindObjectKind(const char* type, const char* subtype, ELayout layout)
{
    // The first fitting row wins, so special rows must stand ahead of general ones. "Constraint"
    // with "Character" gives KNyxCharacter, and with another subtype falls through to
    // KNyxConstraint. In the same way a "Camera" of version 5 meets kEarlyCameraBody, whose row
    // the newer layouts skip. Rows without a type can't be found by this function.
    for (const KObjectKind& kind : kObjectKinds) {
        if (kind.type && kind.layouts & layout && Fits(kind.type, type) && Fits(kind.subtype, subtype))
            return &kind;
    }
    return nullptr;
}

const KObjectKind* FindObjectKind(const kNyxClassId& classId, ELayout layout)
{
    // The ancestors form the outer loop, so the nearest class in the table wins, wherever its row
    // stands. For a class with several rows it is the first of the layout: KNyxMarker gives the
    // row of "Marker" whatever type the marker has, which is why its subtype has to come from
    // getSubtype.
    for (kNyxClassId ancestor = classId; ancestor.IsValid(); ancestor = ancestor.GetParent()) {
        for (const KObjectKind& kind : kObjectKinds) {
            if (kind.className && kind.layouts & layout && Fits(kind.className, ancestor.GetName()))
                return &kind;
        }
    }
    return nullptr;
}

// Gives the name of the records. A kind without a type, or one with kLast as its pass in the
// scene, such as KNyxExposureControl, goes by the name that the class has registered.
const char* GetRecordName(const KObjectKind* kind, const kNyxClassId& classId)
{
    // A class of a host keeps the name that it has registered, where the kind has no records of its own.
    return kind && kind->type && kind->scenePass != kLast ? kind->type : classId.GetNyxFileTypeName(true);
}

KString GetSubtype(const KNyxObject& object, const KObjectKind* kind)
{
    // Where the subtype tells the class, a host's or an unknown one keeps its own.
    const kNyxClassId runtimeClass = object.GetRuntimeClassId();
    const KRecordBody* body = FindBody(object, kind);
    // The subtype tells the class only if the row has one and the body doesn't work it out from
    // the object. Markers and skeletons do the latter, so there it tells a type within one class.
    const bool tellsClass = kind && kind->subtype && !(body && body->getSubtype);
    if (kind && object.IsRuntimePlug() && *runtimeClass.GetNyxFileSubTypeName() &&
        (tellsClass || runtimeClass.GetClassIdInfo()->mOrigin == KNyxClassOrigin::eReader))
        return runtimeClass.GetNyxFileSubTypeName();
    // Without a kind, or with one that has a type, the body has the first say and the object's own
    // type name the second.
    if (!kind || kind->type)
        return body && body->getSubtype ? KString(body->getSubtype(object)) : object.GetTypeName();
    // A class that a reader has made for an unknown subtype keeps that.
    const kNyxClassId classId = object.GetRuntimeClassId();
    // These rows have no type, so the subtype has to carry the class. A class made at run time
    // gives its registered subtype, and if that is empty, the name of the class stands in.
    const KString subtype = object.IsRuntimePlug() ? classId.GetNyxFileSubTypeName() : "";
    return subtype.IsEmpty() ? KString(classId.GetName()) : subtype;
}

void WriteObject(KRecordWriter& out, KNyxObject& object, const KObjectKind* kind)
{
    const KRecordBody* body = FindBody(object, kind);
    // Has to be decided before anything is opened, as leaving later would leave a begun record
    // behind.
    if (body && body->isWorthRecord && !body->isWorthRecord(object))
        return;
    KNyx& file = out.GetFile();
    const char* recordName = GetRecordName(kind, object.GetRuntimeClassId());
    out.BeginObject(object, recordName);
    file.FieldWriteBegin(recordName);
    // With eNoHead the head is left out only for an object of the written scene itself. One from
    // another document still gets it, as it couldn't be told apart otherwise.
    if (!kind || !(kind->flags & eNoHead) || object.GetDocument() != out.GetScene()) {
        // Before version 7 a model tells by its subtype what attribute it holds.
        const auto* node = out.Is(eVersion7) ? nullptr : KNyxCast<KNyxNode>(&object);
        const KNyxObject* attribute = node ? node->GetNodeAttribute() : nullptr;
        // A node with an optical marker is thus written with "OpticalMarker" as its subtype, from
        // which ReadInsideAttribute makes the attribute again. A node without an attribute uses
        // its own subtype.
        WriteHead(out, object,
                  attribute ? GetSubtype(*attribute, out.FindKind(*attribute)) : GetSubtype(object, kind));
    }
    file.FieldWriteBlockBegin();
    // Takes over the record and the block opened just above and ends both when the function
    // returns, so the names of the attribute still land inside.
    KRecordScope block(file, false, KRecordScope::eRecordWithBlock);
    WriteBody(out, object, kind);
    // Without their class the type of these says nothing of what they are.
    const bool isOfHost = kind && !kind->type;
    if ((!out.Is(eVersion7) || isOfHost) && object.Is(KNyxNodeAttribute::ClassId))
        WriteAttributeNames(out, object);
}

void WriteOriginals(KRecordWriter& out, std::span<const KOutsideOriginal> originals)
{
    if (originals.empty())
        return;
    out.PutHeadline("Originals in other documents");
    auto section = out.OpenBlock("Originals");
    // Holds for the whole section and has to be switched off again at the end, as the writer goes
    // on to be used for other records.
    out.mIsOutside = true;
    for (const auto& [name, original] : originals) {
        KMemoryReserve::Checkpoint();
        const KObjectKind* kind = out.FindKind(*original);
        auto block = out.OpenBlock("Original", name, GetRecordName(kind, original->GetRuntimeClassId()),
                                   GetSubtype(*original, kind));
        // The instance of a texture or a video has full names, and nothing changes in the original.
        const bool isPicture = original->Is(KNyxTexture::ClassId) || original->Is(KNyxVideo::ClassId);
        // The owner holds the instance for one round of the loop. For other objects it is empty,
        // and the original itself is written.
        const KNyxObjectOwner instance(isPicture ? original->Clone(nullptr, KNyxObject::eCloneInstance)
                                                 : nullptr);
        KNyxObject& written = instance ? *instance : *original;
        if (HasMoreThanProperties(kind)) {
            WriteBody(out, written, kind);
            continue;
        }
        // Names the class first and then puts plain properties and flags, which is what
        // ReadOriginal takes when it passes on no kind.
        WriteClassName(out, written, kind);
        WriteProperties(out, written);
        WriteObjectFlags(out, written);
    }
    out.mIsOutside = false;
}

void ReadOriginal(KRecordReader& in, const KObjectKind* kind, KNyxObject& object)
{
    // A null kind makes ReadBody take plain properties and flags, the form in which WriteOriginals
    // puts these objects.
    ReadBody(in, HasMoreThanProperties(kind) ? kind : nullptr, object);
}

bool ReadObjectBody(KRecordReader& in, const KObjectKind* kind, KNyxObject& object)
{
    // The own body counts only if each original that it names is found. If not, its block is
    // closed again at the end of the condition, and the body is read from the surrounding record
    // instead.
    if (auto own = in.OpenBlock(kOwnBody); own && AreOriginalsThere(in)) {
        // Tells KOutsideOwnBody that there is a block to step out of, so it may be set only while
        // that block is open.
        in.mIsInOwnBody = true;
        const bool isWanted = ReadBody(in, kind, object);
        in.mIsInOwnBody = false;
        return isWanted;
    }
    return ReadBody(in, kind, object);
}

// Steps out of the own body for as long as the object lives, so that records of the surrounding
// block can be reached. Clearing the flag makes a second one inside the first do nothing.
KOutsideOwnBody::KOutsideOwnBody(KRecordReader& in) : mIn(in), mHasLeft(std::exchange(in.mIsInOwnBody, false))
{
    if (mHasLeft) {
        in.GetFile().FieldReadBlockEnd();
        in.GetFile().FieldReadEnd();
    }
}

KOutsideOwnBody::~KOutsideOwnBody()
{
    if (mHasLeft) {
        KNyx& file = mIn.GetFile(); // in a damaged one, records without a block may stand ahead
        // Opens the own body again. Each record of that name is tried in turn: one without a block
        // is closed and the next is taken, until a block opens or no record is left.
        for (int i = 0; file.FieldReadBegin(kOwnBody, i) && !file.FieldReadBlockBegin(); ++i)
            file.FieldReadEnd();
    }
    // Gives back the value that the constructor found, which is true exactly if it has left a
    // block.
    mIn.mIsInOwnBody = mHasLeft;
}

kNyxClassId GetLibraryClass(kNyxClassId classId)
{
    // A class of the library is returned as it is. For others the nearest ancestor from the
    // library is found, so the chain has to contain one.
    while (classId.GetClassIdInfo()->mOrigin != KNyxClassOrigin::eLibrary)
        classId = classId.GetParent();
    return classId;
}

bool IsFollowed(const kNyxClassId& classId)
{
    // False for skins, clusters, curve nodes and curves, including classes derived from them, and
    // true for the rest.
    return !classId.Is(KNyxSkin::ClassId) && !classId.Is(KNyxCluster::ClassId) &&
           !classId.Is(KNyxAnimCurveNode::ClassId) && !classId.Is(KNyxAnimCurve::ClassId);
}

const char* GetClassRecord(const KObjectKind* kind)
{
    // FindObjectKind climbs to KNyxNode for a host's class of nodes, so these get "ModelClass" as
    // well.
    return kind && kind->body == &kNodeBody ? "ModelClass" : "ObjectClass";
}

void WriteBody(KRecordWriter& out, KNyxObject& object, const KObjectKind* kind)
{
    // The class goes ahead of whatever the body puts, also where no body is found and plain
    // properties follow.
    WriteClassName(out, object, kind);
    if (const KRecordBody* body = FindBody(object, kind))
        return body->write(out, object);
    WriteProperties(out, object);
    WriteObjectFlags(out, object);
}

bool ReadBody(KRecordReader& in, const KObjectKind* kind, KNyxObject& object)
{
    // The class is checked because the body works on the type of its kind, and the object may have
    // been made as something else. The result tells whether the object is wanted: a body may turn
    // it down, while plain properties are accepted without condition.
    if (kind && kind->body && object.Is(in.GetManager().FindClass(kind->className)))
        return kind->body->read(in, object);
    ReadProperties(in, object);
    ReadObjectFlags(in, object);
    return true;
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_tables.h"

namespace nyxsdk_cm_infra
{

enum EKindFlag : unsigned {
    eElsePlain = 1, // read as an object with its properties and no more where the document is no scene
    eNoHead = 2,    // each scene has one; that of the written scene goes without a head
    eInModel = 4,   // before version 7 it stands in the record of each node whose default attribute it is
};

/// A kind of object in files.
struct KObjectKind
{
    /// Comes after all others.
    static constexpr int kLastPass = 100;

    const char* type;    // the name of its records; null for a kind that is not read
    const char* subtype; // null for any
    const char*
        className; // of the objects, or of what their classes derive from; null for records to pass over

    // Objects are written kind by kind, in this order; those of one number together. 0 stands for never.
    int scenePass;
    int documentPass; // in a document that is no scene
    int scenePass6;   // the same before version 7
    int documentPass6;

    const KRecordBody* body = nullptr;       // null: the properties alone
    bool KContentOptions::*option = nullptr; // switches the kind off when a scene is written
    unsigned flags = 0;                      // EKindFlag
    unsigned layouts = kAllLayouts;          // in which the row holds
};

std::span<const KObjectKind> GetObjectKinds();
/// For reading: the first row that fits. Null for none.
const KObjectKind* FindObjectKind(const char* type, const char* subtype, ELayout layout);
/// For writing: the row of the class or of its nearest ancestor that has one. Null for none.
const KObjectKind* FindObjectKind(const kNyxClassId& classId, ELayout layout);

/// The name of the records of a class of the kind, which may be null.
const char* GetRecordName(const KObjectKind* kind, const kNyxClassId& classId);
/// The second text in the head of its record. The kind may be null.
KString GetSubtype(const KNyxObject& object, const KObjectKind* kind);
/// The record that names a host's class which the subtype doesn't tell. One block may hold a node and its
/// attribute.
const char* GetClassRecord(const KObjectKind* kind);
/// The class itself or the nearest one above it that every program knows.
kNyxClassId GetLibraryClass(kNyxClassId classId);
/// Whether objects of the class have anything that instances follow. Skins and motion have not, and their
/// authors make them anew.
bool IsFollowed(const kNyxClassId& classId);

/// An original in another document, with the name that the references give it.
struct KOutsideOriginal
{
    KString name;
    KNyxObject* object;
};
/// Each original once, as it is now: for readers that don't find its document. Without any, there is no
/// section.
void WriteOriginals(KRecordWriter& out, std::span<const KOutsideOriginal> originals);
/// What the open block of one holds.
void ReadOriginal(KRecordReader& in, const KObjectKind* kind, KNyxObject& object);

/// Writes the object's record. The kind may be null.
void WriteObject(KRecordWriter& out, KNyxObject& object, const KObjectKind* kind);
/// What its block holds.
void WriteBody(KRecordWriter& out, KNyxObject& object, const KObjectKind* kind);
/// False when the object is not wanted.
bool ReadBody(KRecordReader& in, const KObjectKind* kind, KNyxObject& object);
/// The same for an object with a record of its own. Some older files have a block in it that holds what the
/// object has besides its original, for readers that find that.
bool ReadObjectBody(KRecordReader& in, const KObjectKind* kind, KNyxObject& object);
/// Leaves that block for what stands in the record around it alone: points and polygons. At the end it is
/// open again.
class KOutsideOwnBody
{
public:
    explicit KOutsideOwnBody(KRecordReader& in);
    KOutsideOwnBody(const KOutsideOwnBody&) = delete;
    KOutsideOwnBody& operator=(const KOutsideOwnBody&) = delete;
    ~KOutsideOwnBody();

private:
    KRecordReader& mIn;
    bool mHasLeft;
};

// What the records of each kind hold.

// node_attribute_records.cpp
extern const KRecordBody kNullBody, kMarkerBody, kSkeletonBody, kCameraBody, kCameraSwitcherBody, kLightBody;
// early_camera_records.cpp
extern const KRecordBody kEarlyCameraBody;
// geometry_records.cpp
extern const KRecordBody kMeshBody, kPatchBody, kSubdivBody;
// nurbs_records.cpp
extern const KRecordBody kNurbBody, kNurbsSurfaceBody, kNurbsCurveBody, kTrimNurbsSurfaceBody, kBoundaryBody;
// shading_records.cpp
extern const KRecordBody kMaterialBody, kTextureBody, kLayeredTextureBody, kVideoBody, kBindingTableBody;
// scene_info_records.cpp
extern const KRecordBody kThumbnailBody;
// rig_records.cpp
extern const KRecordBody kWeightedMapBody, kSkinBody, kClusterBody, kConstraintBody, kCharacterBody,
    kControlSetPlugBody;
// node_records.cpp
extern const KRecordBody kNodeBody;
// pose_records.cpp
extern const KRecordBody kPoseBody, kCharacterPoseBody;
// plain_records.cpp: a version, the properties and little more
extern const KRecordBody kPlainBody, kGlobalSettingsBody, kAnimStackBody, kAnimCurveBody, kDocumentBody,
    kCacheBody, kContainerBody;

} // namespace nyxsdk_cm_infra

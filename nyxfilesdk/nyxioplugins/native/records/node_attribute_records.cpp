/*
 * Writes and reads the records of nulls, markers, skeletons, cameras, camera switchers and lights.
 * Each class has a table of fields, whose rows pair the name of a record with a writer, a reader
 * or both, and may be confined to some layouts. Where older files are laid out differently, a name
 * has separate rows for writing and reading, mostly with eReadEarly, so that the old values are
 * there before the properties. The bodies at the end wrap these tables for the table of object
 * kinds.
 */
#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>

// Node attributes without geometry. All that they are stands in their properties. The other records are for
// older programs, and what older files tell by them is read ahead of the properties.

namespace nyxsdk_cm_infra
{
namespace
{

// All flags are values of a single record. An empty list still gives the record, without values.
void PutTypeFlags(KRecordWriter& out, const char* name, const KStringList& flags)
{
    out.GetFile().FieldWriteBegin(name);
    for (int i = 0; i < flags.GetCount(); ++i)
        out.Add(flags[i]);
    out.GetFile().FieldWriteEnd();
}

template <class T>
void WriteTypeFlags(KRecordWriter& out, const char* name, T& attribute)
{
    PutTypeFlags(out, name, attribute.GetTypeFlags());
}

// Takes the flags of the node, not of the attribute. If the attribute is written inside a node's
// record, that node counts, otherwise the one from GetNode(). Without either there is no record.
template <class T>
void WriteNodeTypeFlags(KRecordWriter& out, const char* name, T& attribute)
{
    if (const KNyxNode* node = out.mInside.node ? out.mInside.node : attribute.GetNode())
        PutTypeFlags(out, name, node->GetTypeFlags());
}

// Hides only the Write of the helper. Its Read is inherited as it is, so a record is read even if
// the attribute has no node at that time.
template <class Helper>
struct KOnNodeHelper : Helper
{
    template <class T>
    static void Write(KRecordWriter& out, const char* name, T& attribute)
    {
        if (attribute.GetNode())
            Helper::Write(out, name, attribute);
    }
};
/// A record that only attributes of a node have.
template <class Helper>
constexpr KAccessMaker<KOnNodeHelper<Helper>> OnNode(KAccessMaker<Helper>)
{
    return {};
}

// Nulls

// Older files keep in a block "Properties" what are properties today.
constexpr KField<KNyxNull> kOldNullFields[] = {{"Version", Constant<100>()},
                                               {"Size", Property<&KNyxNull::Size>()}};

constexpr KField<KNyxNull> kNullFields[] = {
    {kProperties, Properties()},
    {"TypeFlags", {WriteTypeFlags}},
    {"Properties", {nullptr, Block<kOldNullFields>().read}, eReadEarly},
    {"Properties", {Block<kOldNullFields>().write}, 0, eEarly5},
};

// Markers

constexpr KWord kMarkerTypes[] = {{KNyxMarker::eStandard, "Marker"},
                                  {KNyxMarker::eOptical, "OpticalMarker"},
                                  {KNyxMarker::eEffectorFK, "FKEffector"},
                                  {KNyxMarker::eEffectorIK, "IKEffector"}};

// Limits each component to the range from 0 to 1, so 1.5, 0.5, -0.2 becomes 1, 0.5, 0. It works on
// a copy, and the marker keeps its own colour.
nyxVectorTemplate3<double> GetClampedColor(const KNyxMarker& marker)
{
    auto color = marker.Color.Get();
    for (int i = 0; i < 3; ++i)
        color[i] = std::clamp(color[i], 0.0, 1.0);
    return color;
}

// The colour is limited on the way out only, and taken as it stands on the way in.
constexpr KField<KNyxMarker> kOldMarkerFields[] = {
    {"Version", Constant<100>()},
    {"Look", Property<&KNyxMarker::Look>()},
    {"Size", Property<&KNyxMarker::Size>()},
    {"Color",
     Values<[](KNyxMarker& marker, const auto& color) { marker.Color.Set(color); }, GetClampedColor>()},
    {"IKPivot", ReadOnly(Property<&KNyxMarker::IKPivot>())},
    {"ShowLabel", Property<&KNyxMarker::ShowLabel>()},
};

// The colour goes out twice, in the block and as a channel beside it. The defaults of the reach
// also stand beside the block, where the reading rows of kMarkerFields look for them, and each is
// left out if the reach has keys.
void WriteEarlyMarker(KRecordWriter& out, const char* name, KNyxMarker& marker)
{
    Block<kOldMarkerFields>().write(out, name, marker);
    if (marker.GetType() == KNyxMarker::eEffectorIK) {
        if (!HasKeys(marker, "IK Reach Translation"))
            out.Put("IKReachTranslation", marker.GetDefaultIKReachTranslation());
        if (!HasKeys(marker, "IK Reach Rotation"))
            out.Put("IKReachRotation", marker.GetDefaultIKReachRotation());
    }
    const auto color = GetClampedColor(marker);
    WriteChannel(out, "Color", {&color[0], 3});
}

/// Each component of the colour stands in a channel of its own inside that of the colour.
void ReadColorChannel(KRecordReader& in, KNyxMarker& marker)
{
    // An instance starts from its exact colour, so that without a channel the comparison at the
    // end finds no difference and sets nothing. Any other marker starts from the limited colour: a
    // component of 1.5 becomes 1 even if the file has no channel for it.
    auto color = in.mHead.original ? marker.Color.Get() : GetClampedColor(marker);
    KString name;
    while (auto channel = in.OpenBlock("Channel", name)) {
        if (std::string_view(KNyxObject::StripPrefix(name)) != "Color")
            continue;
        while (auto component = in.OpenBlock("Channel", name)) {
            constexpr std::string_view kComponents = "XYZ";
            // X, Y and Z give 0, 1 and 2. The length is checked because only the first character
            // is looked up, and "Xa" would otherwise count as X. A component that is missing keeps
            // its starting value.
            const size_t index = name.GetLen() == 1 ? kComponents.find(name[0]) : kComponents.npos;
            if (index != kComponents.npos)
                in.Get("Default", color[int(index)]);
        }
        break;
    }
    if (color != marker.Color.Get())
        marker.Color.Set(color);
}

/// The type decides which properties there are, so that what stands for a missing original needs it as well.
template <class Attribute, class Type>
void SetTypeWithOriginal(Attribute& attribute, void (Attribute::*setType)(Type), Type type)
{
    auto* original = KNyxCast<Attribute>(attribute.GetReferenceTo());
    if (original && FindMissingOriginal(*original))
        (original->*setType)(type);
    (attribute.*setType)(type);
}

void ReadOldMarker(KRecordReader& in, const char* name, KNyxMarker& marker)
{
    // The type has to be set before any value, as it decides which properties there are. A block
    // goes before the channels, which are looked at only if there is none.
    SetTypeWithOriginal(marker, &KNyxMarker::SetType,
                        KNyxMarker::EType(FindWord(kMarkerTypes, in.mHead.subtype)));
    if (auto block = in.OpenBlock(name))
        ReadFields(in, kOldMarkerFields, marker);
    else if (in.Is(kSince6)) // before, it is one of the channels of the model
        ReadColorChannel(in, marker);
}

/// New markers are red, so the colour of their class must not be left out.
void WriteMarkerProperties(KRecordWriter& out, const char* name, KNyxMarker& marker)
{
    // The value is set to itself, so the colour stays the same, though the property of the marker
    // is touched while writing. An instance is passed over, so that a colour it inherits doesn't
    // become its own.
    if (!out.GetOriginal(marker) && KNyxProperty::HasDefaultValue(marker.Color))
        marker.Color.Set(marker.Color.Get(), false);
    KPropertiesHelper::Write(out, name, marker);
}

// clang-format off
constexpr KField<KNyxMarker> kMarkerFields[] = {
    {kProperties,          {WriteMarkerProperties, KPropertiesHelper::Read}},
    {"TypeFlags",          {WriteNodeTypeFlags}},
    {"Properties",         {nullptr, ReadOldMarker}, eReadEarly},
    {"Properties",         {WriteEarlyMarker}, 0, eEarly5},
    {"IKReachTranslation", ReadOnly(Values<&KNyxMarker::SetDefaultIKReachTranslation, &KNyxMarker::GetDefaultIKReachTranslation>()), eReadEarly},
    {"IKReachRotation",    ReadOnly(Values<&KNyxMarker::SetDefaultIKReachRotation, &KNyxMarker::GetDefaultIKReachRotation>()), eReadEarly},
};
// clang-format on

/// The type of a marker is told by nothing else, whatever a host's class calls itself.
KString GetMarkerType(const KNyxObject& marker)
{
    // The cast needs a marker: in the table of kinds, this body stands only in rows of KNyxMarker.
    // ReadOldMarker turns the word back into the type.
    return GetWord(kMarkerTypes, static_cast<const KNyxMarker&>(marker).GetType());
}

// Skeletons

constexpr KWord kSkeletonTypes[] = {{KNyxSkeleton::eRoot, "Root"},
                                    {KNyxSkeleton::eLimb, "Limb"},
                                    {KNyxSkeleton::eLimbNode, "LimbNode"},
                                    {KNyxSkeleton::eEffector, "Effector"}};

void SetLimbColor(KNyxSkeleton& joint, const nyxVectorTemplate3<double>& color)
{
    joint.SetLimbNodeColor({color[0], color[1], color[2], 1});
}

constexpr KField<KNyxSkeleton> kOldJointFields[] = {
    {"Size", Property<&KNyxSkeleton::Size>()},
    {"Color", Values<SetLimbColor, [](const KNyxSkeleton& joint) { return joint.Color.Get(); }>()},
};

void WriteEarlyJoint(KRecordWriter& out, const char* name, KNyxSkeleton& joint)
{
    const auto type = joint.GetSkeletonType();
    // Has to come before the block is opened, which stays open until the function returns and
    // would take the length in. The row "LimbLength" of kSkeletonFields expects it beside the
    // block.
    if (type == KNyxSkeleton::eLimb)
        out.Put("LimbLength", joint.GetLimbLength());
    auto block = out.OpenBlock(name);
    out.Put("Version", 100);
    // Roots and effectors get a size without a colour.
    if (type == KNyxSkeleton::eLimb || type == KNyxSkeleton::eLimbNode)
        WriteFields(out, kOldJointFields, joint);
    else
        out.Put("Size", joint.Size.Get());
}

void ReadOldJoint(KRecordReader& in, const char* name, KNyxSkeleton& joint)
{
    const auto type = KNyxSkeleton::ESkeletonType(FindWord(kSkeletonTypes, in.mHead.subtype));
    SetTypeWithOriginal(joint, &KNyxSkeleton::SetSkeletonType, type);
    // Outside eEarly5, an effector takes nothing but its type here.
    if (type == KNyxSkeleton::eEffector && !in.Is(eEarly5))
        return;
    double size = 0;
    // Without a block, a limb node may have a size beside it that has to be multiplied by 100: 0.5
    // becomes 50. Other types take no size then.
    if (auto block = in.OpenBlock(name))
        ReadFields(in, kOldJointFields, joint);
    else if (type == KNyxSkeleton::eLimbNode && in.Get("Size", size))
        joint.Size.Set(100 * size);
}

constexpr KField<KNyxSkeleton> kSkeletonFields[] = {
    {kProperties, Properties()},
    {"TypeFlags", {WriteNodeTypeFlags}},
    {"Properties", {nullptr, ReadOldJoint}, eReadEarly},
    {"Properties", {WriteEarlyJoint}, 0, eEarly5},
    {"LimbLength", ReadOnly(Values<&KNyxSkeleton::SetLimbLength, &KNyxSkeleton::GetLimbLength>()),
     eReadEarly},
};

/// An effector calls itself a root, and would come back as one.
KString GetJointType(const KNyxObject& joint)
{
    return GetWord(kSkeletonTypes, static_cast<const KNyxSkeleton&>(joint).GetSkeletonType());
}

// Cameras

// clang-format off
constexpr KField<KNyxCamera> kCameraFields[] = {
    {kProperties,        Properties()},
    {"TypeFlags",        {WriteNodeTypeFlags}},
    {"GeometryVersion",  OnNode(Constant<124>())},
    {"Position",         OnNode(Property<&KNyxCamera::Position>()),         eReadEarly},
    {"Up",               OnNode(Property<&KNyxCamera::UpVector>()),         eReadEarly},
    {"LookAt",           OnNode(Property<&KNyxCamera::InterestPosition>()), eReadEarly},
    {"ShowInfoOnMoving", OnNode(Property<&KNyxCamera::ShowInfoOnMoving>()), eReadEarly},
    {"ShowAudio",        OnNode(Property<&KNyxCamera::ShowAudio>()),        eReadEarly},
    {"AudioColor",       OnNode(Property<&KNyxCamera::AudioColor>()),       eReadEarly},
    {"CameraOrthoZoom",  OnNode(Property<&KNyxCamera::OrthoZoom>()),        eReadEarly},
};
// clang-format on

void WriteCameraNames(KRecordWriter& out, const char* name, KNyxCameraSwitcher& switcher)
{
    // The names that the switcher has kept are used if it doesn't count the cameras of the scene,
    // or isn't the switcher of that scene's global settings. Otherwise a fresh list replaces them.
    std::vector<KString> names;
    for (unsigned i = 0; i < switcher.GetCameraNameCount(); ++i)
        names.emplace_back(switcher.GetCameraName(i));
    KNyxScene* scene = switcher.CountsSceneCameras() ? out.GetScene() : nullptr;
    if (scene && scene->GetGlobalCameraSettings().GetCameraSwitcher() == &switcher)
        names = ListCameraNames(*scene); // cameras may have come or gone since the read
    out.GetFile().FieldWriteBegin(name);
    for (const KString& camera : names)
        out.Add(camera);
    out.GetFile().FieldWriteEnd();
}

void ReadCameraNames(KRecordReader& in, const char* name, KNyxCameraSwitcher& switcher)
{
    // Clearing comes first, so that the names of the file replace the present ones instead of
    // joining them. It happens even if the record is missing, which leaves the list empty.
    switcher.ClearCameraNames();
    if (auto record = in.Open(name)) {
        while (in.GetFile().FieldReadGetRemain() > 0) {
            const KString camera = KNyxObject::StripPrefix(in.Next<KString>());
            // In version 5 these are the names that the nodes have in the file.
            switcher.AddCameraName(in.Is(kVersion5) ? DecodeStoredName(camera, KNyxNode::ClassId) : camera);
        }
    }
}

// clang-format off
constexpr KField<KNyxCameraSwitcher> kCameraSwitcherFields[] = {
    {kProperties,       Properties()},
    {"AnimationMode",   Values<nullptr, [](const auto&) { return "Global"; }>(), 0, eEarly5},
    {"Version",         Constant<100>(), 0, eEarly5},
    {"Version",         Constant<101>(), 0, kSince6},
    {"Name",            Values<nullptr, [](const auto&) { return "Camera Switcher"; }>(), 0, eEarly5},
    {"Name",            Values<nullptr, [](const auto&) { return "Model::Camera Switcher"; }>(), 0, kSince6},
    {"CameraId",        ValueOr<0, &KNyxCameraSwitcher::SetDefaultCameraIndex, &KNyxCameraSwitcher::GetDefaultCameraIndex>(), eReadEarly},
    {"CameraName",      Constant<100>()},
    {"CameraIndexName", {WriteCameraNames}, 0, kSince6},
    {"CameraIndexName", {nullptr, ReadCameraNames}},
};

// Lights

/// Without these, light of the versions that have them has none.
constexpr KField<KNyxLight> kOldLightFields[] = {
    {"Color",     Property<&KNyxLight::Color>()},
    {"Intensity", ValueOr<0, &KNyxLight::SetDefaultIntensity, &KNyxLight::GetDefaultIntensity>()},
    {"ConeAngle", ValueOr<0, &KNyxLight::SetDefaultConeAngle, &KNyxLight::GetDefaultConeAngle>()},
    {"Fog",       ValueOr<0, &KNyxLight::SetDefaultFog, &KNyxLight::GetDefaultFog>()},
};
// clang-format on

void ReadOldLight(KRecordReader& in, const char* name, KNyxLight& light)
{
    // Without a record the four fields are not read. WriteEarlyLight puts 202, the lowest version
    // that passes; with 201 the light keeps the values that it has.
    int version = 0;
    if (in.Get(name, version) && version > 201)
        ReadFields(in, kOldLightFields, light);
}

// The row "LightTypeVersion" calls this once for the whole group of records. LightType and
// CastLight are put here because their own rows in kLightFields only read.
void WriteEarlyLight(KRecordWriter& out, const char* name, KNyxLight& light)
{
    out.Put("GeometryVersion", 123);
    out.Put(name, 202);
    out.Put("LightType", light.LightType.Get());
    out.Put("CastLight", light.CastLight.Get());
    WriteFields(out, kOldLightFields, light);
}

constexpr KField<KNyxLight> kLightFields[] = {
    {kProperties, Properties()},
    {"TypeFlags", {WriteTypeFlags}},
    {"GeometryVersion", Constant<124>(), 0, kSince6},
    {"LightTypeVersion", {WriteEarlyLight}, 0, eEarly5},
    {"LightTypeVersion", {nullptr, ReadOldLight}, eReadEarly},
    {"LightType", ReadOnly(Property<&KNyxLight::LightType>()), eReadEarly},
    {"CastLight", ReadOnly(Property<&KNyxLight::CastLight>()), eReadEarly},
};

} // namespace

constinit const KRecordBody kNullBody = BodyOf<kNullFields>();
// With getSubtype, the subtype in the head comes from the marker's type and not from the type name
// of the object.
constinit const KRecordBody kMarkerBody = BodyOf<kMarkerFields>({.getSubtype = GetMarkerType});
constinit const KRecordBody kSkeletonBody = BodyOf<kSkeletonFields>({.getSubtype = GetJointType});
constinit const KRecordBody kCameraBody = BodyOf<kCameraFields>();
constinit const KRecordBody kCameraSwitcherBody = BodyOf<kCameraSwitcherFields>();
constinit const KRecordBody kLightBody = BodyOf<kLightFields>();

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>

// Node attributes without geometry. All that they are stands in their properties. The other records are for
// older programs, and what older files tell by them is read ahead of the properties.

namespace nyxsdk_cm_infra
{
namespace
{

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

template <class T>
void WriteNodeTypeFlags(KRecordWriter& out, const char* name, T& attribute)
{
    if (const KNyxNode* node = out.mInside.node ? out.mInside.node : attribute.GetNode())
        PutTypeFlags(out, name, node->GetTypeFlags());
}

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

/// The block in which older files keep what are properties today.
template <const auto& Fields, class T>
void ReadOldProperties(KRecordReader& in, const char* name, T& attribute)
{
    if (auto block = in.OpenBlock(name))
        ReadFields(in, Fields, attribute);
}

// Nulls

constexpr KField<KNyxNull> kOldNullFields[] = {{"Size", Property<&KNyxNull::Size>()}};

constexpr KField<KNyxNull> kNullFields[] = {
    {kProperties, Properties()},
    {"TypeFlags", {WriteTypeFlags}},
    {"Properties", {nullptr, ReadOldProperties<kOldNullFields>}, eReadEarly},
};

// Markers

constexpr KWord kMarkerTypes[] = {{KNyxMarker::eStandard, "Marker"},
                                  {KNyxMarker::eOptical, "OpticalMarker"},
                                  {KNyxMarker::eEffectorFK, "FKEffector"},
                                  {KNyxMarker::eEffectorIK, "IKEffector"}};

constexpr KField<KNyxMarker> kOldMarkerFields[] = {
    {"Look", Property<&KNyxMarker::Look>()},           {"Size", Property<&KNyxMarker::Size>()},
    {"Color", Property<&KNyxMarker::Color>()},         {"IKPivot", Property<&KNyxMarker::IKPivot>()},
    {"ShowLabel", Property<&KNyxMarker::ShowLabel>()},
};

/// Each component of the colour stands in a channel of its own inside that of the colour.
void ReadColorChannel(KRecordReader& in, KNyxMarker& marker)
{
    auto color = marker.Color.Get();
    for (int i = 0; !in.mHead.original && i < 3; ++i)
        color[i] = std::clamp(color[i], 0.0, 1.0);
    KString name;
    while (auto channel = in.OpenBlock("Channel", name)) {
        if (std::string_view(KNyxObject::StripPrefix(name)) != "Color")
            continue;
        while (auto component = in.OpenBlock("Channel", name)) {
            constexpr std::string_view kComponents = "XYZ";
            const size_t index = name.GetLen() == 1 ? kComponents.find(name[0]) : kComponents.npos;
            if (index != kComponents.npos)
                in.Get("Default", color[int(index)]);
        }
        break;
    }
    if (color != marker.Color.Get())
        marker.Color.Set(color);
}

void ReadOldMarker(KRecordReader& in, const char* name, KNyxMarker& marker)
{
    marker.SetType(KNyxMarker::EType(FindWord(kMarkerTypes, in.mHead.subtype)));
    if (auto block = in.OpenBlock(name))
        ReadFields(in, kOldMarkerFields, marker);
    else
        ReadColorChannel(in, marker);
}

/// New markers are red, so the colour of their class must not be left out.
void WriteMarkerProperties(KRecordWriter& out, const char* name, KNyxMarker& marker)
{
    if (!out.GetOriginal(marker) && KNyxProperty::HasDefaultValue(marker.Color))
        marker.Color.Set(marker.Color.Get(), false);
    KPropertiesHelper::Write(out, name, marker);
}

// clang-format off
constexpr KField<KNyxMarker> kMarkerFields[] = {
    {kProperties,          {WriteMarkerProperties, KPropertiesHelper::Read}},
    {"TypeFlags",          {WriteNodeTypeFlags}},
    {"Properties",         {nullptr, ReadOldMarker}, eReadEarly},
    {"IKReachTranslation", ReadOnly(Values<&KNyxMarker::SetDefaultIKReachTranslation, &KNyxMarker::GetDefaultIKReachTranslation>()), eReadEarly},
    {"IKReachRotation",    ReadOnly(Values<&KNyxMarker::SetDefaultIKReachRotation, &KNyxMarker::GetDefaultIKReachRotation>()), eReadEarly},
};
// clang-format on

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

void ReadOldJoint(KRecordReader& in, const char* name, KNyxSkeleton& joint)
{
    const auto type = KNyxSkeleton::ESkeletonType(FindWord(kSkeletonTypes, in.mHead.subtype));
    joint.SetSkeletonType(type);
    if (type == KNyxSkeleton::eEffector)
        return;
    double size = 0;
    if (auto block = in.OpenBlock(name))
        ReadFields(in, kOldJointFields, joint);
    else if (type == KNyxSkeleton::eLimbNode && in.Get("Size", size))
        joint.Size.Set(100 * size);
}

constexpr KField<KNyxSkeleton> kSkeletonFields[] = {
    {kProperties, Properties()},
    {"TypeFlags", {WriteNodeTypeFlags}},
    {"Properties", {nullptr, ReadOldJoint}, eReadEarly},
    {"LimbLength", ReadOnly(Values<&KNyxSkeleton::SetLimbLength, &KNyxSkeleton::GetLimbLength>()),
     eReadEarly},
};

/// An effector calls itself a root, and would come back as one.
constexpr KRecordBody MakeSkeletonBody()
{
    KRecordBody body = BodyOf<kSkeletonFields>();
    body.getSubtype = [](const KNyxObject& joint) -> KString {
        return GetWord(kSkeletonTypes, static_cast<const KNyxSkeleton&>(joint).GetSkeletonType());
    };
    return body;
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
    out.GetFile().FieldWriteBegin(name);
    for (unsigned i = 0; i < switcher.GetCameraNameCount(); ++i)
        out.Add(switcher.GetCameraName(i));
    out.GetFile().FieldWriteEnd();
}

void ReadCameraNames(KRecordReader& in, const char* name, KNyxCameraSwitcher& switcher)
{
    switcher.ClearCameraNames();
    if (auto record = in.Open(name)) {
        while (in.GetFile().FieldReadGetRemain() > 0)
            switcher.AddCameraName(KNyxObject::StripPrefix(in.Next<KString>()));
    }
}

// clang-format off
constexpr KField<KNyxCameraSwitcher> kCameraSwitcherFields[] = {
    {kProperties,       Properties()},
    {"Version",         Constant<101>()},
    {"Name",            Values<nullptr, [](const auto&) { return "Model::Camera Switcher"; }>()},
    {"CameraId",        ValueOr<0, &KNyxCameraSwitcher::SetDefaultCameraIndex, &KNyxCameraSwitcher::GetDefaultCameraIndex>(), eReadEarly},
    {"CameraName",      Constant<100>()},
    {"CameraIndexName", {WriteCameraNames, ReadCameraNames}},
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
    int version = 0;
    if (in.Get(name, version) && version > 201)
        ReadFields(in, kOldLightFields, light);
}

constexpr KField<KNyxLight> kLightFields[] = {
    {kProperties, Properties()},
    {"TypeFlags", {WriteTypeFlags}},
    {"GeometryVersion", Constant<124>()},
    {"LightTypeVersion", {nullptr, ReadOldLight}, eReadEarly},
    {"LightType", ReadOnly(Property<&KNyxLight::LightType>()), eReadEarly},
    {"CastLight", ReadOnly(Property<&KNyxLight::CastLight>()), eReadEarly},
};

} // namespace

constinit const KRecordBody kNullBody = BodyOf<kNullFields>();
constinit const KRecordBody kMarkerBody = BodyOf<kMarkerFields>();
constinit const KRecordBody kSkeletonBody = MakeSkeletonBody();
constinit const KRecordBody kCameraBody = BodyOf<kCameraFields>();
constinit const KRecordBody kCameraSwitcherBody = BodyOf<kCameraSwitcherFields>();
constinit const KRecordBody kLightBody = BodyOf<kLightFields>();

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

struct KOffset
{
    const char* name; // of three records, which end with X, Y and Z
    KNyxVector4 KNyxCharacterLink::*offset;
    KNyxProperty KNyxCharacterLink::KProperties::*property;
    double absent;
};
constexpr KOffset kOffsets[] = {
    {"TOFFSET", &KNyxCharacterLink::mTranslationOffset, &KNyxCharacterLink::KProperties::mTranslationOffset,
     0},
    {"ROFFSET", &KNyxCharacterLink::mRotationOffset, &KNyxCharacterLink::KProperties::mRotationOffset, 0},
    {"SOFFSET", &KNyxCharacterLink::mScalingOffset, &KNyxCharacterLink::KProperties::mScalingOffset, 1},
    {"PARENTROFFSET", &KNyxCharacterLink::mParentRotationOffset,
     &KNyxCharacterLink::KProperties::mParentRotationOffset, 0},
};

void WriteRotationSpace(KRecordWriter& out, const KNyxCharacterLink& link)
{
    auto putVector = [&](const char* name, const KNyxVector4& v) { out.Put(name, v[0], v[1], v[2]); };
    auto block = out.OpenBlock("ROTATIONSPACE");
    putVector("PRE", link.mPreRotation);
    putVector("POST", link.mPostRotation);
    out.Put("AXISLEN", link.mAxisLength);
    out.Put("ORDER", link.mRotationOrder);
    bool x, y, z;
    link.mRotationLimits.GetLimitMinActive(x, y, z);
    out.Put("XMINENABLE", x);
    out.Put("YMINENABLE", y);
    out.Put("ZMINENABLE", z);
    link.mRotationLimits.GetLimitMaxActive(x, y, z);
    out.Put("XMAXENABLE", x);
    out.Put("YMAXENABLE", y);
    out.Put("ZMAXENABLE", z);
    putVector("MIN", link.mRotationLimits.GetLimitMin());
    putVector("MAX", link.mRotationLimits.GetLimitMax());
}

void ReadRotationSpace(KRecordReader& in, KNyxCharacterLink& link)
{
    auto getVector = [&](const char* name, KNyxVector4& v) { in.Get(name, v[0], v[1], v[2]); };
    auto block = in.OpenBlock("ROTATIONSPACE");
    link.mHasRotationSpace = bool(block);
    if (!block)
        return;
    getVector("PRE", link.mPreRotation);
    getVector("POST", link.mPostRotation);
    link.mAxisLength = 0;
    in.Get("AXISLEN", link.mAxisLength);
    link.mRotationOrder = 0;
    in.Get("ORDER", link.mRotationOrder);
    bool x = false, y = false, z = false;
    in.Get("XMINENABLE", x);
    in.Get("YMINENABLE", y);
    in.Get("ZMINENABLE", z);
    link.mRotationLimits.SetLimitMinActive(x, y, z);
    x = y = z = false;
    in.Get("XMAXENABLE", x);
    in.Get("YMAXENABLE", y);
    in.Get("ZMAXENABLE", z);
    link.mRotationLimits.SetLimitMaxActive(x, y, z);
    KNyxVector4 min(0, 0, 0), max(0, 0, 0);
    getVector("MIN", min);
    getVector("MAX", max);
    link.mRotationLimits.SetLimitMin(min);
    link.mRotationLimits.SetLimitMax(max);
}

/// Links to nodes that are not in the file stay out of it.
bool IsWritten(const KRecordWriter& out, const KNyxCharacterLink& link)
{
    return !link.mTemplateName.IsEmpty() || (link.mNode && LiesIn(*link.mNode, out.GetDocument()));
}

void WriteLink(KRecordWriter& out, KNyxCharacterLink& link)
{
    if (!link.mTemplateName.IsEmpty())
        out.Put("NAME", link.mTemplateName);
    for (const KOffset& row : kOffsets) {
        KNyxVector4& offset = link.*row.offset;
        if (const KNyxProperty& property = link.mProperties.*row.property; property.IsValid()) {
            const auto value = property.Get<nyxVectorTemplate3<double>>();
            std::copy_n(&value[0], 3, &offset[0]);
        }
        for (int i = 0; i < 3; ++i)
            out.Put(KString(row.name) + "XYZ"[i], offset[i]);
    }
    if (link.mHasRotationSpace)
        WriteRotationSpace(out, link);
}

void ReadLink(KRecordReader& in, KNyxCharacterLink& link)
{
    KString name;
    if (in.Get("NAME", name) && !name.IsEmpty()) {
        link.mTemplateName = name;
        if (link.mProperties.mTemplateName.IsValid())
            link.mProperties.mTemplateName.Set(name);
    }
    for (const KOffset& row : kOffsets) {
        KNyxVector4& offset = link.*row.offset;
        for (int i = 0; i < 3; ++i) {
            offset[i] = row.absent;
            in.Get(KString(row.name) + "XYZ"[i], offset[i]);
        }
        if (KNyxProperty property = link.mProperties.*row.property; property.IsValid())
            property.Set(nyxVectorTemplate3<double>(offset[0], offset[1], offset[2]));
    }
    ReadRotationSpace(in, link);
}

template <ECharacterNodeId id>
constexpr KFieldAccess<KNyxCharacter> Link()
{
    return {[](KRecordWriter& out, const char* name, KNyxCharacter& character) {
                auto block = out.OpenBlock(name);
                KNyxCharacterLink& link = *character.EditCharacterLink(id);
                if (IsWritten(out, link))
                    WriteLink(out, link);
            },
            [](KRecordReader& in, const char* name, KNyxCharacter& character) {
                if (auto block = in.OpenBlock(name))
                    ReadLink(in, *character.EditCharacterLink(id));
            }};
}

KNyxCharacterLink& GetLink(KNyxCharacter& character, ECharacterGroupId group, int index)
{
    return *character.EditCharacterLink(KNyxCharacter::GetCharacterGroupElementByIndex(group, index));
}

void WriteGroup(KRecordWriter& out, KNyxCharacter& character, ECharacterGroupId group)
{
    for (int i = 0; i < KNyxCharacter::GetCharacterGroupCount(group); ++i) {
        if (KNyxCharacterLink& link = GetLink(character, group, i); IsWritten(out, link)) {
            auto block = out.OpenBlock("LINK", KNyxCharacter::GetCharacterGroupNameByIndex(group, i));
            WriteLink(out, link);
        }
    }
}

/// Links without names stand in the order of the group; those with one may be of an earlier group as well.
void ReadGroup(KRecordReader& in, KNyxCharacter& character, ECharacterGroupId group)
{
    for (int place = 0; auto record = in.Open("LINK"); ++place) {
        ECharacterGroupId foundGroup = group;
        int index = place;
        const KString name = KNyxObject::StripPrefix(in.Next<KString>());
        if (!name.IsEmpty() && !KNyxCharacter::FindCharacterGroupIndexByName(name, true, foundGroup, index))
            continue;
        if (auto block = in.OpenBlock(); block && index < KNyxCharacter::GetCharacterGroupCount(foundGroup))
            ReadLink(in, GetLink(character, foundGroup, index));
    }
}

/// The others, earlier ones, have no block of their own.
template <ECharacterGroupId group, ECharacterGroupId... others>
constexpr KFieldAccess<KNyxCharacter> Group()
{
    return {[](KRecordWriter& out, const char* name, KNyxCharacter& character) {
                auto block = out.OpenBlock(name);
                for (ECharacterGroupId next : {group, others...})
                    WriteGroup(out, character, next);
            },
            [](KRecordReader& in, const char* name, KNyxCharacter& character) {
                if (auto block = in.OpenBlock(name))
                    ReadGroup(in, character, group);
            }};
}

/// A property that is not among the others in files. It is off without its record.
template <auto Member>
constexpr auto Switch()
{
    return ValueOr<false, [](KNyxCharacter& character, bool isOn) { (character.*Member).Set(isOn); },
                   [](const KNyxCharacter& character) { return (character.*Member).Get(); }>();
}

/// The control set that moves the character is connected to it ahead of its own nodes.
void ReadControlSetLater(KRecordReader& in, const char*, KNyxCharacter&)
{
    in.AfterConnections([&in, id = in.mHead.id] {
        auto* character = KNyxCast<KNyxCharacter>(in.FindObject(id));
        auto* plug = character ? KNyxCast<KNyxControlSetPlug>(character->GetInputObject()) : nullptr;
        if (plug)
            character->GetControlSet().FromPlug(plug);
    });
}

// clang-format off
constexpr KField<KNyxCharacter> kCharacterFields[] = {
    {"Type",            Values<nullptr, &KNyxCharacter::GetTypeName>()},
    {"MultiLayer",      Constant<0>()},
    {kProperties,       Properties()},
    {"CHARACTERIZE",    Switch<&KNyxCharacter::Characterize>()},
    {"LOCK_XFORM",      Switch<&KNyxCharacter::LockXForm>()},
    {"LOCK_PICK",       Switch<&KNyxCharacter::LockPick>()},
    {"REFERENCE",       Link<eCharacterReference>()},
    {"LEFT_FLOOR",      Link<eCharacterLeftFloorContact>()},
    {"RIGHT_FLOOR",     Link<eCharacterRightFloorContact>()},
    {"LEFT_HANDFLOOR",  Link<eCharacterLeftHandFloorContact>()},
    {"RIGHT_HANDFLOOR", Link<eCharacterRightHandFloorContact>()},
    {"BASE",            Group<eCharacterGroupBase>()},
    {"AUXILIARY",       Group<eCharacterGroupAuxiliary>()},
    {"SPINE",           Group<eCharacterGroupSpine>()},
    {"NECK",            Group<eCharacterGroupNeck>()},
    {"ROLL",            Group<eCharacterGroupRoll>()},
    {"SPECIAL",         Group<eCharacterGroupSpecial>()},
    {"LEFTHAND",        Group<eCharacterGroupLeftHand>()},
    {"RIGHTHAND",       Group<eCharacterGroupRightHand>()},
    {"LEFTFOOT",        Group<eCharacterGroupLeftFoot>()},
    {"RIGHTFOOT",       Group<eCharacterGroupRightFoot, eCharacterGroupGameModeParent>()},
    {"PROPS",           Group<eCharacterGroupProps>()},
    {"ControlSet",      {nullptr, ReadControlSetLater}},
};
// clang-format on

constexpr KField<KNyxControlSetPlug> kControlSetPlugFields[] = {
    {"Type", Values<nullptr, &KNyxControlSetPlug::GetTypeName>()},
    {"MultiLayer", Constant<0>()},
    {kProperties, Properties()},
};

} // namespace

constinit const KRecordBody kCharacterBody = BodyOf<kCharacterFields>();
constinit const KRecordBody kControlSetPlugBody = BodyOf<kControlSetPlugFields>();

} // namespace nyxsdk_cm_infra

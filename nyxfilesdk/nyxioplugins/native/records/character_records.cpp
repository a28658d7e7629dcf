/*
 * Writes and reads characters, their control sets and the plugs that carry those sets. Tables of
 * fields drive both directions: Link and Group supply the access for single links and groups of
 * links, and overloads of GetLink, WriteLink and ReadLink let the same templates serve characters
 * and control sets. The early layout nests solver settings and the control set in the character's
 * block, and goes through WriteEarlyCharacters and ReadEarlyCharacters. Newer layouts read the
 * control set from a connected plug once the connections exist.
 */
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

// Characters and their control sets. Both consist of links to nodes, in groups whose order the character's
// class knows. Newer versions connect the nodes; the early layout of version 5 names them in the links.

namespace nyxsdk_cm_infra
{
namespace
{

// Ties the name of a record to the two places that hold the same value: the field of the link and
// the property that may stand behind it. Code that changes one must keep the other in step.
struct KOffset
{
    const char* name; // of three records, which end with X, Y and Z
    KNyxVector4 KNyxCharacterLink::*offset;
    KNyxProperty KNyxCharacterLink::KProperties::*property;
    double absent; // the value if the file has no record
};
// The order matters: the offset of the parent must stay last, because IsNewer takes the last row
// and WriteOffsets leaves it out by taking only the first three.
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
    // Only three of the four components are stored.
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

// The presence of the block decides mHasRotationSpace. Without a block, the other values of the
// link stay as they were.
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
    // The flags are used again for the upper limits, so they must be cleared first. Otherwise a
    // missing XMAXENABLE would take over the value of XMINENABLE.
    x = y = z = false;
    in.Get("XMAXENABLE", x);
    in.Get("YMAXENABLE", y);
    in.Get("ZMAXENABLE", z);
    link.mRotationLimits.SetLimitMaxActive(x, y, z);
    KNyxVector4 min(0, 0, 0), max(0, 0, 0);
    getVector("MIN", min);
    // In version 6 a missing MAX means the same as MIN. With MIN 10, 20, 30 and no MAX, the upper
    // limit becomes 10, 20, 30 there, but 0, 0, 0 in other versions.
    if (in.Is(eVersion6))
        max = min;
    getVector("MAX", max);
    link.mRotationLimits.SetLimitMin(min);
    link.mRotationLimits.SetLimitMax(max);
}

// Links of characters and, in the early layout of version 5, of their control sets.

bool IsInFile(const KRecordWriter& out, const KNyxNode* node)
{
    // A null node counts as not in the file, so callers need no test of their own.
    return node && LiesIn(*node, out.GetDocument());
}

/// A link without a template name is written only if the file holds its node.
template <class Link>
bool IsWritten(const KRecordWriter& out, const Link& link)
{
    return !link.mTemplateName.IsEmpty() || IsInFile(out, link.mNode);
}

/// The node that the open block names, or null.
KNyxNode* GetModel(KRecordReader& in)
{
    KString name;
    // Goes from the stored name to an id and from there to the object. The cast gives null if the
    // object is not a node.
    return in.Get("MODEL", name) ? KNyxCast<KNyxNode>(in.FindObject(in.GetNodeId(name))) : nullptr;
}

// Gives the character's own link, so that UpdateOffset and ReadLink change the character itself.
KNyxCharacterLink& GetLink(KNyxCharacter& character, ECharacterNodeId id)
{
    return *character.EditCharacterLink(id);
}

// Gives a copy, unlike the overload for characters. Changes to it reach the set only through
// SetControlSetLink.
KNyxControlSetLink GetLink(const KNyxControlSet& set, ECharacterNodeId id)
{
    KNyxControlSetLink link;
    set.GetControlSetLink(id, &link);
    return link;
}

/// Sets the offset to the value of its property, which is the newer one, and returns it.
const KNyxVector4& UpdateOffset(KNyxCharacterLink& link, const KOffset& row)
{
    KNyxVector4& offset = link.*row.offset;
    // A link without a valid property keeps the value of its field. The copy takes three
    // components and leaves the fourth as it is.
    if (const KNyxProperty& property = link.mProperties.*row.property; property.IsValid()) {
        const auto value = property.Get<nyxVectorTemplate3<double>>();
        std::copy_n(&value[0], 3, &offset[0]);
    }
    return offset;
}

/// Whether the link has values that came after version 5: an offset of the parent or a rotation space.
bool IsNewer(KNyxCharacterLink& link)
{
    // This call also brings the offset of the parent up to date in the link, which is why the link
    // is not const.
    const KNyxVector4& offset = UpdateOffset(link, std::span(kOffsets).back());
    return link.mHasRotationSpace || offset[0] != 0 || offset[1] != 0 || offset[2] != 0;
}

void WriteOffsets(KRecordWriter& out, KNyxCharacterLink& link, bool withParent)
{
    // Each row gives three records, such as TOFFSETX, TOFFSETY and TOFFSETZ. That makes 9 records
    // without the offset of the parent and 12 with it.
    for (const KOffset& row : std::span(kOffsets).first(withParent ? 4 : 3)) {
        const KNyxVector4& offset = UpdateOffset(link, row);
        for (int i = 0; i < 3; ++i)
            out.Put(KString(row.name) + "XYZ"[i], offset[i]);
    }
}

/// A forced link is one that the oldest readers need even if it is not set. They also need its offsets twice.
void WriteLink(KRecordWriter& out, KNyxCharacterLink& link, bool isForced)
{
    // Stands in for a forced link that is not set, so that its records hold the offsets of a new
    // link.
    KNyxCharacterLink none;
    const bool isSet = IsWritten(out, link);
    // Only the early layout names the node here; in newer ones the connections carry it. A link
    // can count as set through its template name alone, so its node may lie outside the file and
    // is then written with its namespace prefix.
    if (isSet && link.mNode && out.Is(eEarly5))
        out.Put("MODEL", IsInFile(out, link.mNode) ? out.GetStoredName(*link.mNode)
                                                   : link.mNode->GetNameWithNameSpacePrefix());
    if (!link.mTemplateName.IsEmpty())
        out.Put("NAME", link.mTemplateName);
    // All readers know the newer records, and poses in newer files must not lose them.
    const bool isWhole = isSet && (!out.Is(eEarly5) || (out.mOuter && IsNewer(link)));
    // A forced link writes its offsets twice, set or not; any other link writes them once if it is
    // set. A forced link that is not set therefore gives 2 times 9 records from the empty link,
    // and an unset link that is not forced gives none.
    for (int count = isForced ? 2 : isSet; count > 0; --count)
        WriteOffsets(out, isSet ? link : none, isWhole);
    if (isWhole && link.mHasRotationSpace)
        WriteRotationSpace(out, link);
}

// Control sets store no offsets, so the flag for forced links has no effect here. The parameter
// stays so that Link and WriteGroup can call both overloads alike.
void WriteLink(KRecordWriter& out, const KNyxControlSetLink& link, bool)
{
    if (IsInFile(out, link.mNode))
        out.Put("MODEL", link.mNode);
    if (!link.mTemplateName.IsEmpty())
        out.Put("NAME", link.mTemplateName);
}

void ReadLink(KRecordReader& in, KNyxCharacter& character, ECharacterNodeId id)
{
    KNyxCharacterLink& link = GetLink(character, id);
    KString name;
    // A missing or empty name keeps the template name that the link already has.
    if (in.Get("NAME", name) && !name.IsEmpty()) {
        link.mTemplateName = name;
        if (link.mProperties.mTemplateName.IsValid())
            link.mProperties.mTemplateName.Set(name);
    }
    for (const KOffset& row : kOffsets) {
        KNyxVector4& offset = link.*row.offset;
        for (int i = 0; i < 3; ++i) {
            // The default goes in first because a missing record leaves the value untouched.
            // Without SOFFSETX the scaling is 1 and not 0.
            offset[i] = row.absent;
            in.Get(KString(row.name) + "XYZ"[i], offset[i]);
        }
        // The property has to follow the field, since UpdateOffset prefers the property and would
        // otherwise bring back the old value at the next write.
        if (KNyxProperty property = link.mProperties.*row.property; property.IsValid())
            property.Set(nyxVectorTemplate3<double>(offset[0], offset[1], offset[2]));
    }
    ReadRotationSpace(in, link);
    if (KNyxNode* node = in.Is(eEarly5) ? GetModel(in) : nullptr) {
        // The node is set in a copy, so that the change of node goes through SetCharacterLink. The
        // copy is made after the name, offsets and rotation space are read and therefore carries
        // them along.
        KNyxCharacterLink linked = link;
        linked.mNode = node;
        character.SetCharacterLink(id, linked);
    }
}

void ReadLink(KRecordReader& in, KNyxControlSet& set, ECharacterNodeId id)
{
    // The link replaces the one in the set only if the block gave it content; otherwise the set
    // keeps what it has.
    if (const KNyxControlSetLink link = {GetModel(in), in.GetFile().FieldReadC("NAME")}; link.IsSet())
        set.SetControlSetLink(id, link);
}

// The id is a template parameter, so the lambdas need no capture and can stand in a constant
// table. In the early layout such a link counts as forced, so an unset one still gets its two sets
// of offsets.
template <ECharacterNodeId id, class T = KNyxCharacter>
constexpr KFieldAccess<T> Link()
{
    return {[](KRecordWriter& out, const char* name, T& owner) {
                auto block = out.OpenBlock(name);
                WriteLink(out, GetLink(owner, id), out.Is(eEarly5));
            },
            [](KRecordReader& in, const char* name, T& owner) {
                if (auto block = in.OpenBlock(name))
                    ReadLink(in, owner, id);
            }};
}

// Walks through the group in the order of the character's class. ReadGroup relies on the same
// order for links without names, and on the name written with each LINK for the others.
template <class T>
void WriteGroup(KRecordWriter& out, T& owner, ECharacterGroupId group)
{
    for (int i = 0; i < KNyxCharacter::GetCharacterGroupCount(group); ++i) {
        // Binds to the character's own link or to the temporary copy from a control set, depending
        // on the overload.
        auto&& link = GetLink(owner, KNyxCharacter::GetCharacterGroupElementByIndex(group, i));
        // In the early layout, members with a group version up to 4000 get a block even if they
        // are not set: 4000 is forced, 4001 is written only if set.
        const bool isForced =
            out.Is(eEarly5) && KNyxCharacter::GetCharacterGroupVersionByIndex(group, i) <= 4000;
        if (isForced || IsWritten(out, link)) {
            auto block = out.OpenBlock("LINK", KNyxCharacter::GetCharacterGroupNameByIndex(group, i));
            WriteLink(out, link, isForced);
        }
    }
}

/// Links without names stand in the order of the group. A link with a name may belong to an earlier group.
template <class T>
void ReadGroup(KRecordReader& in, T& owner, ECharacterGroupId group)
{
    // The place counts skipped records too, so a name that is not found does not shift the unnamed
    // links after it. The third LINK without a name gets index 2.
    for (int place = 0; auto record = in.Open("LINK"); ++place) {
        ECharacterGroupId foundGroup = group;
        int index = place;
        // Prefixes are stripped before the search. A name that is found replaces both the group
        // and the index; an unknown one skips the record.
        const KString name = KNyxObject::StripPrefix(in.Next<KString>());
        if (!name.IsEmpty() && !KNyxCharacter::FindCharacterGroupIndexByName(name, true, foundGroup, index))
            continue;
        // The test of the index drops surplus unnamed links, for example a fourth one in a group
        // of three.
        if (auto block = in.OpenBlock(); block && index < KNyxCharacter::GetCharacterGroupCount(foundGroup))
            ReadLink(in, owner, KNyxCharacter::GetCharacterGroupElementByIndex(foundGroup, index));
    }
}

// Reading needs no counterpart to the additional group that RIGHTFOOT may hold: its links carry
// names, and ReadGroup finds their group by name.
template <ECharacterGroupId group, class T = KNyxCharacter>
constexpr KFieldAccess<T> Group()
{
    return {[](KRecordWriter& out, const char* name, T& owner) {
                auto block = out.OpenBlock(name);
                WriteGroup(out, owner, group);
                // Only the early layout has a block for this earlier group.
                if (group == eCharacterGroupRightFoot && !out.Is(eEarly5))
                    WriteGroup(out, owner, eCharacterGroupGameModeParent);
            },
            [](KRecordReader& in, const char* name, T& owner) {
                if (auto block = in.OpenBlock(name))
                    ReadGroup(in, owner, group);
            }};
}

// Control sets inside their characters

using KControls = KNyxControlSet;

// clang-format off
constexpr KField<KNyxEffector> kEffectorFields[] = {
    {"SHOW",              Member<&KNyxEffector::mShow>()},
    {"TACTIVE",           Member<&KNyxEffector::mTActive>()},
    {"RACTIVE",           Member<&KNyxEffector::mRActive>()},
    {"CANDIDATE_TACTIVE", Member<&KNyxEffector::mCandidateTActive>()},
    {"CANDIDATE_RACTIVE", Member<&KNyxEffector::mCandidateRActive>()},
};
// clang-format on

template <bool isAuxiliary>
void WriteEffectors(KRecordWriter& out, const char* name, KControls& set)
{
    auto section = out.OpenBlock(name);
    for (int i = 0; i < eEffectorCount; ++i) {
        const auto id = EEffectorNodeId(i);
        KNyxEffector effector;
        // The auxiliary call fills in only the node. The other fields then stay at their defaults,
        // which is why they are not written for auxiliary effectors.
        isAuxiliary ? set.GetEffectorAux(id, &effector.mNode, eFirstEffectorSet)
                    : set.GetEffector(id, &effector);
        if (!IsInFile(out, effector.mNode))
            continue;
        auto block = out.OpenBlock("LINK");
        // Effectors without a node in the file are left out, so a position would say nothing. The
        // name is what ReadEffectors uses to find the effector.
        out.Put("NAME", KControls::GetEffectorNodeName(id));
        out.Put("MODEL", effector.mNode);
        if (!isAuxiliary)
            WriteFields(out, kEffectorFields, effector);
    }
}

template <bool isAuxiliary>
void ReadEffectors(KRecordReader& in, const char* name, KControls& set)
{
    auto section = in.OpenBlock(name);
    if (!section)
        return;
    while (auto block = in.OpenBlock("LINK")) {
        const EEffectorNodeId id = KControls::GetEffectorNodeId(in.GetFile().FieldReadC("NAME"));
        KNyxEffector effector;
        // Starts from the effector that the set has now, so that fields without a record keep
        // their present values.
        set.GetEffector(id, &effector);
        effector.mNode = GetModel(in);
        ReadFields(in, kEffectorFields, effector);
        // An effector whose node is not found is not stored, which leaves the set unchanged for
        // it. An auxiliary effector takes over only the node.
        if (effector.mNode)
            isAuxiliary ? set.SetEffectorAux(id, effector.mNode, eFirstEffectorSet)
                        : set.SetEffector(id, effector);
    }
}

// clang-format off
constexpr KField<KControls> kControlSetFields[] = {
    {"TYPE",          Values<&KControls::SetType, &KControls::GetType>()},
    {"LOCK_XFORM",    Values<&KControls::SetLockTransform, &KControls::GetLockTransform>()},
    {"LOCK_PICK",     Values<&KControls::SetLock3DPick, &KControls::GetLock3DPick>()},
    {"REFERENCE",     Link<eCharacterReference, KControls>()},
    {"BASE",          Group<eCharacterGroupBase, KControls>()},
    {"AUXILIARY",     Group<eCharacterGroupAuxiliary, KControls>()},
    {"SPINE",         Group<eCharacterGroupSpine, KControls>()},
    {"NECK",          Group<eCharacterGroupNeck, KControls>()},
    {"ROLL",          Group<eCharacterGroupRoll, KControls>()},
    {"SPECIAL",       Group<eCharacterGroupSpecial, KControls>()},
    {"LEFTHAND",      Group<eCharacterGroupLeftHand, KControls>()},
    {"RIGHTHAND",     Group<eCharacterGroupRightHand, KControls>()},
    {"LEFTFOOT",      Group<eCharacterGroupLeftFoot, KControls>()},
    {"RIGHTFOOT",     Group<eCharacterGroupRightFoot, KControls>()},
    {"EFFECTOR",      {WriteEffectors<false>, ReadEffectors<false>}},
    {"EFFECTOR_AUX1", {WriteEffectors<true>, ReadEffectors<true>}},
};
// clang-format on

void WriteControlSet(KRecordWriter& out, const char* name, KNyxCharacter& character)
{
    Block<kControlSetFields>().write(out, name, character.GetControlSet());
}

void ReadControlSet(KRecordReader& in, const char* name, KNyxCharacter& character)
{
    // Files may hold the block under an older name. If a CONTROLSET is present, it is read instead
    // of the name in the table.
    const bool hasOlderName = in.GetFile().FieldGetInstanceCount("CONTROLSET") > 0;
    Block<kControlSetFields>().read(in, hasOlderName ? "CONTROLSET" : name, character.GetControlSet());
}

// The settings of the solver, under the names that the solver has for them

struct KSolverSetting
{
    /// Finds the properties that the names have been set to.
    void Find(const KNyxCharacter& character)
    {
        value = valueName ? character.FindProperty(valueName) : KNyxProperty();
        mode = modeName ? character.FindProperty(modeName) : KNyxProperty();
        // Without a valid property the type is eUndefined. GetValue then gives 0, and
        // ReadFilterSet sets no value.
        type = value.IsValid() ? value.GetPropertyHandle().GetType() : eUndefined;
    }
    // A property without a limit counts as 0. ReadFilterSet compares with this same substitute.
    double GetMin() const { return value.HasMinLimit() ? value.GetMinLimit() : 0; }
    double GetMax() const { return value.HasMaxLimit() ? value.GetMaxLimit() : 0; }
    double GetValue() const
    {
        switch (type) {
        case eVector:
            return value.Get<nyxVectorTemplate3<double>>()[component];
        case eEnum:
            return value.Get<int>();
        case eNumber:
            return value.Get<double>();
        default:
            return 0;
        }
    }

    const char *valueName = nullptr, *modeName = nullptr;
    kCharacterPropertyUnit unit = {};
    // Matters only for vectors, where a setting stands for one of three components.
    int component = 0;
    KNyxProperty value, mode;
    ENyxType type = eUndefined;
};

void WriteFilterSet(KRecordWriter& out, const char* name, KNyxCharacter& character)
{
    auto section = out.OpenBlock(name);
    for (int i = 0; i < KNyxCharacter::GetPropertyInfoCount(); ++i) {
        KSolverSetting s;
        const char* solverName = nullptr;
        // Fills in the names and the component, so it must come before Find, which looks the names
        // up.
        KNyxCharacter::GetPropertyInfo(s.valueName, s.modeName, s.unit, s.component, solverName, i);
        s.Find(character);
        auto block = out.OpenBlock("PARAM");
        out.Put("NAME", solverName);
        out.Put("MODE", s.mode.Get<int>());
        out.Put("MIN", s.GetMin());
        out.Put("MAX", s.GetMax());
        out.Put("VALUE0", s.GetValue());
    }
}

void ReadFilterSet(KRecordReader& in, const char* name, KNyxCharacter& character)
{
    auto section = in.OpenBlock(name);
    if (!section)
        return;
    KNyx& file = in.GetFile();
    while (auto block = in.OpenBlock("PARAM")) {
        KSolverSetting s;
        // The record holds the solver's name. This turns it back into the names of the character's
        // properties that Find needs.
        KNyxCharacter::GetKNyxCharacterPropertyFromQKBProperty(s.valueName, s.modeName, s.unit, s.component,
                                                               file.FieldReadC("NAME"));
        s.Find(character);
        // Prefers VALUE0 and falls back to VALUE if it is missing.
        const double value = file.FieldReadD("VALUE0", file.FieldReadD("VALUE"));
        if (s.type == eVector) {
            // Several settings can share one vector, so the present value is read and only one
            // component changed. With component 1 and value 5, a vector 1, 2, 3 becomes 1, 5, 3.
            auto vector = s.value.Get<nyxVectorTemplate3<double>>();
            vector[s.component] = value;
            s.value.Set(vector);
        } else if (s.type == eNumber) {
            s.value.Set(value);
        } else if (s.type == eEnum && std::abs(value) <= INT_MAX) {
            // The range is tested first because converting a double that does not fit an int is
            // undefined. A value such as 3e9 is ignored, and the property keeps its own.
            s.value.Set(int(value));
        }
        // Limits are set only if they differ from the present ones. A property without limits,
        // written as MIN 0 and MAX 0, thus does not come back with a range from 0 to 0.
        if (const double min = file.FieldReadD("MIN"), max = file.FieldReadD("MAX");
            min != s.GetMin() || max != s.GetMax())
            s.value.SetLimits(min, max);
        const int mode = file.FieldReadI("MODE");
        // For a switch only 1 means on, so a mode of 2 turns it off. Other types take the number
        // itself.
        if (s.mode.IsValid())
            s.mode.GetPropertyHandle().GetType() == eBool ? s.mode.Set(mode == 1) : s.mode.Set(mode);
    }
}

// Characters

void WriteNameAndInput(KRecordWriter& out, const char* name, KNyxCharacter& character)
{
    // These three are constants and do not show the state of the character. WarnOfLostSettings
    // reports a character that differs from them.
    out.Put("CHARACTERIZE", 1);
    out.Put("LOCK_XFORM", 0);
    out.Put("LOCK_PICK", 0);
    out.Put(name, &character);
    const ECharacterInputType type = character.GetInputType();
    out.Put("INPUTOUTPUTTYPE", type);
    if (type == eCharacterInputActor)
        return;
    // Searches backwards from the last character. The index ends at -1 if the input is not a
    // character or is not in the scene; ReadEarlyCharacters uses it to restore the input.
    int index = type == eCharacterInputCharacter ? out.GetScene()->GetCharacterCount() - 1 : -1;
    while (index >= 0 && out.GetScene()->GetCharacter(index) != character.GetInputObject())
        --index;
    out.Put("ACTORINDEX", -1);
    out.Put("CHARACTERINDEX", index);
}

void WarnOfLostSettings(KRecordWriter& out, KNyxCharacter& character)
{
    // Links are tested only without an outer writer. With one, WriteLink keeps the newer offsets
    // and rotation spaces, so nothing is lost.
    for (int id = 0; !out.mOuter && id < eCharacterNodeCount; ++id) {
        if (KNyxCharacterLink& link = GetLink(character, ECharacterNodeId(id));
            IsWritten(out, link) && IsNewer(link))
            out.WarnOnce(character, "version 5 has no offsets of parents and no rotation spaces");
    }
    const KControls& controls = character.GetControlSet();
    // These are the values that the early layout implies: active, unlocked, characterized and with
    // a weight of 100. Anything else cannot be stored and gives a warning.
    const bool isAsNew = character.Active.Get() && !character.Lock.Get() && character.Weight.Get() == 100 &&
                         character.Characterize.Get() && !character.LockXForm.Get() &&
                         !character.LockPick.Get();
    if (!isAsNew || !controls.GetUseAxis())
        out.WarnOnce(character, "version 5 has no weights, switches and locks of characters, and their "
                                "controls always use axes");
    for (int id = 0; id < eEffectorCount; ++id) {
        // Starts after the first set, because that one is written as EFFECTOR_AUX1.
        for (int set = eFirstEffectorSet + 1; set <= eLastEffectorSet; ++set) {
            KNyxNode* node = nullptr;
            if (controls.GetEffectorAux(EEffectorNodeId(id), &node, EEffectorSetId(set)) && node)
                out.WarnOnce(character, "version 5 has one set of auxiliary effectors");
        }
    }
}

/// A property with a record of its own, outside the block of properties. Without this record it is off.
template <auto Member>
constexpr auto Switch()
{
    return ValueOr<false, [](KNyxCharacter& character, bool isOn) { (character.*Member).Set(isOn); },
                   [](const KNyxCharacter& character) { return (character.*Member).Get(); }>();
}

/// Waits for the connections: a control set is connected to its character before its own nodes are.
void ReadControlSetLater(KRecordReader& in, const char*, KNyxCharacter&)
{
    // The id is copied because the head changes as reading goes on, and the character is looked up
    // again when the callback runs. The reader is captured by reference and must outlive the
    // callback.
    in.AfterConnections([&in, id = in.mHead.id] {
        auto* character = KNyxCast<KNyxCharacter>(in.FindObject(id));
        if (character)
            character->GetControlSet().FromPlug(character->ControlSet.GetSrcObject<KNyxControlSetPlug>());
    });
}

// clang-format off
constexpr KField<KNyxCharacter> kCharacterFields[] = {
    {"Type",            Values<nullptr, &KNyxCharacter::GetTypeName>(), 0, kSince6},
    {"MultiLayer",      Constant<0>(), 0, kSince6},
    {kProperties,       Properties()},
    {"CHARACTERIZE",    Switch<&KNyxCharacter::Characterize>(), 0, kSince6},
    {"LOCK_XFORM",      Switch<&KNyxCharacter::LockXForm>(), 0, kSince6},
    {"LOCK_PICK",       Switch<&KNyxCharacter::LockPick>(), 0, kSince6},
    {"CONSTRAINT",      {WriteNameAndInput}, 0, eEarly5},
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
    {"RIGHTFOOT",       Group<eCharacterGroupRightFoot>()},
    {"PROPS",           Group<eCharacterGroupProps>()},
    {"FILTERSET",       {WriteFilterSet, ReadFilterSet}, 0, eEarly5},
    {"GAMEMODEPARENT",  Group<eCharacterGroupGameModeParent>(), 0, eEarly5},
    {"QZ_CONTROLSET",   {WriteControlSet, ReadControlSet}, 0, eEarly5},
    {"ControlSet",      {nullptr, ReadControlSetLater}, 0, eLater5 | kSince6},
};
// clang-format on

constexpr KField<KNyxControlSetPlug> kControlSetPlugFields[] = {
    {"Type", Values<nullptr, &KNyxControlSetPlug::GetTypeName>()},
    {"MultiLayer", Constant<0>()},
    {kProperties, Properties()},
};

/// Readers know only this type, also for objects of a host's class.
KString GetControlSetPlugType(const KNyxObject&) { return "ControlSetPlug"; }

} // namespace

constinit const KRecordBody kCharacterBody = BodyOf<kCharacterFields>();
// The subtype is fixed, but the Type record in the table still holds the type name of the object
// itself.
constinit const KRecordBody kControlSetPlugBody =
    BodyOf<kControlSetPlugFields>({.getSubtype = GetControlSetPlugType});

void WriteEarlyCharacters(KRecordWriter& out)
{
    // The scene gives null after its last character, which ends the loop.
    for (int i = 0; KNyxCharacter* character = out.GetScene()->GetCharacter(i); ++i) {
        WarnOfLostSettings(out, *character);
        auto block = out.OpenBlock("CHARACTER");
        WriteFields(out, kCharacterFields, *character);
    }
}

// Works in two passes: the first creates the characters and fills them from their blocks, the
// second connects those that are driven by other characters.
void ReadEarlyCharacters(KRecordReader& in)
{
    KNyx& file = in.GetFile();
    KNyxScene& scene = *in.GetScene();
    std::vector<std::pair<KNyxCharacter*, int>> driven; // with the index of the character that drives it
    for (int unnamedCount = 0; auto block = in.OpenBlock("CHARACTER");) {
        KString name = "Character";
        // Only characters without a CONSTRAINT record are counted. The first stays Character, the
        // second becomes Character1 and the third Character2.
        if (!in.Get("CONSTRAINT", name) && unnamedCount++ > 0)
            name += unnamedCount - 1;
        auto* character =
            KNyxCast<KNyxCharacter>(CreateEarlyObject(in, KNyxCharacter::ClassId, name, in.MakeId()));
        if (!character)
            continue;
        // Must come before the plug is made, since it fills the control set that ToPlug copies
        // from.
        ReadFields(in, kCharacterFields, *character);
        KNyxControlSetPlug* plug = nullptr;
        // A control set whose type is still eNode gets no plug, and the character then cannot take
        // it as input.
        if (const KNyxControlSet& set = character->GetControlSet(); set.GetType() != KNyxControlSet::eNode) {
            plug = KNyxControlSetPlug::Create(&scene, in.mHead.name + "_Ctrl");
            set.ToPlug(plug);
            character->ControlSet.SetSrcObject(plug); // also when another character is the input
        }
        const int input = file.FieldReadI("INPUTOUTPUTTYPE", eCharacterNoInput);
        // The driving character may stand later in the file, so the link waits until all are
        // created. Character 0 can be driven by character 1 this way.
        if (input == eCharacterInputCharacter)
            driven.emplace_back(character, file.FieldReadI("CHARACTERINDEX", -1));
        else if (input == eCharacterInputControlSet && plug)
            character->SetInput(eCharacterInputControlSet, plug);
        in.CheckFile("CHARACTER");
    }
    // Clears the id and name of the last record, so that later reading does not take them for its
    // own.
    in.mHead = {};
    for (auto [character, index] : driven) {
        // An index for which the scene has no character leaves the driven one without this input.
        if (KNyxCharacter* input = scene.GetCharacter(index))
            character->SetInput(eCharacterInputCharacter, input);
    }
}

void WriteEarlyConstraints(KRecordWriter& out)
{
    // A scene without characters gets no section at all.
    if (out.GetScene()->GetCharacterCount() == 0)
        return;
    auto section = out.OpenBlock("Constraints");
    out.Put("Version", 4.0);
    auto group = out.OpenBlock("Group", "Constraint Group");
    for (int i = 0; const KNyxCharacter* character = out.GetScene()->GetCharacter(i); ++i) {
        // The entries only list the characters with constant values; their real content is in the
        // blocks of WriteEarlyCharacters.
        auto block = out.OpenBlock("Constraint", character);
        out.Put("Type", "Character");
        out.Put("MultiLayer", 1);
        out.Put("Flags", "Active");
        out.Put("Description", "Character");
    }
}

} // namespace nyxsdk_cm_infra

/*
 * Describes how nodes, poses, animation stacks, curves and global settings are laid out in their
 * records. Tables pair each key with the way it is written and read, and BodyOf turns a table into
 * one of the constants at the end. Functions here take care of values that are no plain
 * properties, such as visibility, shading, target vectors and pose matrices. Curves and character
 * poses also adjust their bodies, to say when an object deserves a record at all.
 */
#include "nyxfilesdk/nyxioplugins/native/scene_records.h"
#include "nyxfilesdk/animation/anim_curve.h"
#include "nyxfilesdk/animation/anim_stack.h"
#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/nyxioplugins/native/document_content.h"
#include "nyxfilesdk/nyxioplugins/native/object_kinds.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/pose.h"

// Nodes, poses, animation and the settings of a scene.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr KField<KNyxObject> kPlainFields[] = {{"Version", Constant<100>()}, {kProperties, Properties()}};
constexpr KField<KNyxObject> kGlobalSettingsFields[] = {{"Version", Constant<1000>()},
                                                        {kProperties, Properties()}};

// Nodes

constexpr int kNodeVersion = 232;

/// Older nodes may inherit scaling in another way.
void ReadNodeVersion(KRecordReader& in, const char* name, KNyxNode& node)
{
    // Starting from 0 makes a node count as old if no version is found. 231 raises the flag, 232
    // doesn't.
    int version = 0;
    in.Get(name, version);
    if (version < kNodeVersion)
        node.mNeedsInheritTypeFix = true;
}

void WriteNodeProperties(KRecordWriter& out, const char*, KNyxNode& node)
{
    // Pivots and limits are kept apart from the properties. Without this step the record would get
    // whatever the properties held before.
    node.UpdatePropertiesFromPivotsAndLimits();
    // "Hidden" switches it off as well, unless the properties say otherwise.
    if (!node.GetVisibility() && node.Show.Get() && !out.GetOriginal(node))
        node.Show.Set(true, false);
    WriteProperties(out, node);
    WriteObjectFlags(out, node);
}

void ReadNodeProperties(KRecordReader& in, const char*, KNyxNode& node)
{
    ReadProperties(in, node);
    ReadObjectFlags(in, node);
    // The reverse of the step in WriteNodeProperties. It has to wait until the properties are
    // read, or the pivots and limits would miss the values from the file.
    node.UpdatePivotsAndLimitsFromProperties();
}

void WriteHidden(KRecordWriter& out, const char* name, KNyxNode& node)
{
    // Visible nodes get no line, so ReadHidden takes a missing key as visible.
    if (!node.GetVisibility())
        out.Put(name, "True");
}

void ReadHidden(KRecordReader& in, const char* name, KNyxNode& node)
{
    KString text;
    in.Get(name, text);
    // Case doesn't matter, and any text but "True", the empty one included, means visible. An
    // instance is touched only if this contradicts the visibility it already has.
    const bool isVisible = !EqualNoCase(text, "True");
    // The properties of an instance leave out what its original has, a visibility of 0.5 for one.
    if (!in.mHead.original)
        node.SetVisibility(isVisible);
    else if (isVisible != node.GetVisibility())
        node.SetDefaultVisibility(isVisible);
}

// The position of a letter plus 1 is its mode: W is 1 and U is 5. Changing the order would change
// the meaning of files.
constexpr std::string_view kShadingLetters = "WFYTU"; // from mode 1 on

void WriteShading(KRecordWriter& out, const char* name, KNyxNode& node)
{
    // Mode 0 wraps around to the largest size_t, fails the test below and is not written. Mode 2
    // gives index 1, the letter F.
    const size_t letter = size_t(node.GetShadingMode()) - 1;
    if (letter < kShadingLetters.size())
        out.Put(name, kShadingLetters[letter]);
}

void ReadShading(KRecordReader& in, const char* name, KNyxNode& node)
{
    char letter = 0;
    in.Get(name, letter);
    // Y is at index 2 and gives mode 3. For an unknown letter find returns npos, the largest
    // size_t, and adding 1 wraps it to 0.
    node.SetShadingMode(KNyxNode::EShadingMode(kShadingLetters.find(letter) + 1)); // 0 for any other
}

constexpr KWord kCullingWords[] = {{KNyxNode::eCullingOff, "CullingOff"},
                                   {KNyxNode::eCullingOnCCW, "CullingOnCCW"},
                                   {KNyxNode::eCullingOnCW, "CullingOnCW"}};

void WriteCulling(KRecordWriter& out, const char* name, KNyxNode& node)
{
    out.Put(name, GetWord(kCullingWords, node.mCullingType));
}

void ReadCulling(KRecordReader& in, const char* name, KNyxNode& node)
{
    KString word;
    in.Get(name, word);
    node.mCullingType = FindWord(kCullingWords, word);
}

// The fourth component doesn't count, since the file holds only three.
bool IsNull(const KNyxVector4& vector) { return vector[0] == 0 && vector[1] == 0 && vector[2] == 0; }

/// No property holds these. Nodes that have neither need no room for them.
template <auto Set, auto Get>
constexpr KFieldAccess<KNyxNode> TargetVector()
{
    return {[](KRecordWriter& out, const char* name, KNyxNode& node) {
                if (const KNyxVector4& vector = (node.*Get)(); !IsNull(vector))
                    out.Put(name, vector[0], vector[1], vector[2]);
            },
            [](KRecordReader& in, const char* name, KNyxNode& node) {
                KNyxVector4 vector(0, 0, 0, 0);
                // A null vector is never written, so a missing key stands for null. It is then set
                // only if the node has another vector to clear; otherwise the node is left without
                // room for one.
                if (in.Get(name, vector[0], vector[1], vector[2]) || !IsNull((node.*Get)()))
                    (node.*Set)(vector);
            }};
}

// clang-format off
constexpr KField<KNyxNode> kNodeFields[] = {
    {"Version",            Constant<kNodeVersion>()},
    {"Version",            {nullptr, ReadNodeVersion}},
    {kProperties,          {WriteNodeProperties, ReadNodeProperties}},
    {"MultiLayer",         ValueOr<true, &KNyxNode::SetMultiLayer, &KNyxNode::GetMultiLayer>()},
    {"MultiTake",          ValueOr<KNyxNode::eMultiTakeOff, &KNyxNode::SetMultiTakeMode, &KNyxNode::GetMultiTakeMode>()},
    {"Hidden",             {WriteHidden, ReadHidden}, eReadEarly},
    {"Shading",            {WriteShading, ReadShading}},
    {"Culling",            {WriteCulling, ReadCulling}},
    {"PostTargetRotation", TargetVector<&KNyxNode::SetPostTargetRotation, &KNyxNode::GetPostTargetRotation>()},
    {"UpTargetRotation",   TargetVector<&KNyxNode::SetTargetUpVector, &KNyxNode::GetTargetUpVector>()},
};
// clang-format on

// Poses

void WritePoseNodes(KRecordWriter& out, const char* name, KNyxPose& pose)
{
    for (int i = 0; i < pose.GetCount(); ++i) {
        auto block = out.OpenBlock(name);
        out.Put("Node", pose.GetNode(i));
        out.PutMatrix("Matrix", pose.GetMatrix(i));
        // WritePoseNodes and ReadPoseNodes must agree on this condition: a bind pose has no
        // "Local" in its blocks.
        if (pose.IsRestPose())
            out.Put("Local", pose.IsLocalMatrix(i));
    }
}

void ReadPoseNodes(KRecordReader& in, const char* name, KNyxPose& pose)
{
    // Has to come before the loop, where the kind of pose decides whether "Local" is read.
    pose.SetIsBindPose(in.mHead.subtype == "BindPose");
    int count = 0;
    in.Get("NbPoseNodes", count);
    // The count is only an upper limit. With a count of 5 and three blocks, three nodes are read;
    // a count of 0 or less reads none.
    for (; count > 0; --count) {
        auto block = in.OpenBlock(name);
        if (!block)
            break;
        KNyxObject* node = nullptr;
        KNyxMatrix matrix;
        bool isLocal = false;
        in.Get("Node", node);
        in.GetMatrix("Matrix", matrix);
        if (pose.IsRestPose())
            in.Get("Local", isLocal);
        pose.Add(KNyxCast<KNyxNode>(node), matrix, isLocal, true);
    }
}

constexpr KField<KNyxPose> kPoseFields[] = {
    {"Type", Values<nullptr, &KNyxPose::GetTypeName>()},
    {"Version", Constant<100>()},
    {kProperties, Properties()},
    {"NbPoseNodes", Values<nullptr, &KNyxPose::GetCount>()},
    {"PoseNode", {WritePoseNodes, ReadPoseNodes}},
};

// Animation

void WriteKeys(KRecordWriter& out, const char*, KNyxAnimCurve& curve) { curve.Store(&out.GetFile()); }
// The curve takes its keys straight from the file, under key names that it knows itself, so the
// name of the field goes unused.
void ReadKeys(KRecordReader& in, const char*, KNyxAnimCurve& curve) { curve.Retrieve(&in.GetFile()); }

constexpr KField<KNyxAnimCurve> kAnimCurveFields[] = {{kProperties, Properties()},
                                                      {"Key", {WriteKeys, ReadKeys}}};

void WriteStackThumbnail(KRecordWriter& out, const char*, KNyxAnimStack& stack)
{
    WriteThumbnail(out, stack.GetTakeThumbnail());
}

void ReadStackThumbnail(KRecordReader& in, const char*, KNyxAnimStack& stack)
{
    stack.SetTakeThumbnail(ReadThumbnail(in));
}

constexpr KField<KNyxAnimStack> kAnimStackFields[] = {
    {kProperties, Properties()}, {"Thumbnail", {WriteStackThumbnail, ReadStackThumbnail}}};

constexpr KRecordBody MakeAnimCurveBody()
{
    KRecordBody body = BodyOf<kAnimCurveFields>();
    // A curve without keys isn't worth a record. The cast relies on this body serving curves
    // alone.
    body.isWorthRecord = [](KNyxObject& curve) {
        return static_cast<KNyxAnimCurve&>(curve).KeyGetCount() > 0;
    };
    return body;
}

/// They hold a scene in the form of version 5, which nothing here writes or reads. Without it they are
/// nothing.
constexpr KRecordBody MakeCharacterPoseBody()
{
    KRecordBody body = BodyOf<kPlainFields>();
    // Besides refusing the record, this tells the user of the loss, so it warns whenever it is
    // asked.
    body.isWorthRecord = [](KNyxObject& pose) {
        WarnOfLoss(pose, "character poses can't be written yet");
        return false;
    };
    // Set after BodyOf, so that it replaces any reader from there. The notice names the pose that
    // is given up.
    body.read = [](KRecordReader& in, KNyxObject& pose) {
        in.AddNotice(KString("The character pose \"") + pose.GetName() + "\" was not read");
        return false;
    };
    return body;
}

} // namespace

// With constinit the bodies are complete before any dynamic initialization, so initializers
// elsewhere can use them in any order. The functions that make bodies must stay constexpr for
// this.
constinit const KRecordBody kPlainBody = BodyOf<kPlainFields>();
constinit const KRecordBody kGlobalSettingsBody = BodyOf<kGlobalSettingsFields>();
constinit const KRecordBody kNodeBody = BodyOf<kNodeFields>();
constinit const KRecordBody kPoseBody = BodyOf<kPoseFields>();
constinit const KRecordBody kCharacterPoseBody = MakeCharacterPoseBody();
constinit const KRecordBody kAnimStackBody = BodyOf<kAnimStackFields>();
constinit const KRecordBody kAnimCurveBody = MakeAnimCurveBody();

} // namespace nyxsdk_cm_infra

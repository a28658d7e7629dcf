/*
 * Writes and reads poses. A pose is a list of nodes with matrices; a character pose holds a whole
 * scene, which goes through a nested writer or reader in a version 5 layout on the same file. The
 * functions serve two routes: the bodies, for poses with records of their own, and the section
 * SceneGenericPersistence, where the type stands in a record inside the block. Nested writers are
 * linked to their outer ones, which keeps scenes that hold each other from being written without
 * end.
 */
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/character_pose.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

void WritePoseNodes(KRecordWriter& out, const char* name, KNyxPose& pose)
{
    for (int i = 0; i < pose.GetCount(); ++i) {
        auto block = out.OpenBlock(name);
        out.Put("Node", pose.GetNode(i));
        out.PutMatrix("Matrix", pose.GetMatrix(i));
        if (pose.IsRestPose())
            out.Put("Local", pose.IsLocalMatrix(i));
    }
}

void ReadPoseNodes(KRecordReader& in, const char* name, KNyxPose& pose)
{
    // Must come first: IsRestPose below depends on it and decides whether Local is read.
    pose.SetIsBindPose(in.mHead.subtype == "BindPose");
    int count = 0;
    // The count is an upper limit: with 5 announced and 3 blocks present, three nodes are added.
    in.Get("NbPoseNodes", count);
    for (; count > 0; --count) {
        auto block = in.OpenBlock(name);
        if (!block)
            break;
        KNyxObject* node = nullptr;
        KNyxMatrix matrix;
        bool isLocal = false;
        if (in.Is(kVersion5))
            node = in.FindObject(in.GetNodeId(in.GetFile().FieldReadC("Node")));
        else
            in.Get("Node", node);
        in.GetMatrix("Matrix", matrix);
        if (pose.IsRestPose())
            in.Get("Local", isLocal);
        pose.Add(KNyxCast<KNyxNode>(node), matrix, isLocal, true);
    }
}

/// Readers know no other types, whatever a host's class calls its own.
KString GetPoseType(const KNyxObject& pose)
{
    return static_cast<const KNyxPose&>(pose).KNyxPose::GetTypeName();
}

void WritePoseType(KRecordWriter& out, const char* name, KNyxPose& pose) { out.Put(name, GetPoseType(pose)); }

// Type has a writer alone; in the section of poses ReadEarlyPose takes it from the file before the
// fields are read. NbPoseNodes is read by ReadPoseNodes.
constexpr KField<KNyxPose> kPoseFields[] = {
    {"Type", {WritePoseType}},
    {"Version", Constant<100>(), 0, kSince6},
    {kProperties, Properties()},
    {"NbPoseNodes", Values<nullptr, &KNyxPose::GetCount>()},
    {"PoseNode", {WritePoseNodes, ReadPoseNodes}},
};

// Character poses: in all files their scenes are of version 5, with nodes and the character alone.

constexpr int kMaximumDepth = 32; // of poses in the scenes of poses

KNyxScene* GetPoseScene(const KNyxObject& pose)
{
    const KNyxNode* root = static_cast<const KNyxCharacterPose&>(pose).GetRootNode();
    return root ? KNyxCast<KNyxScene>(root->GetDocument()) : nullptr;
}

/// Null, with a warning, for one that the file can't hold here.
KNyxScene* FindSceneToWrite(const KRecordWriter& out, const KNyxObject& pose)
{
    KNyxScene* scene = GetPoseScene(pose);
    int depth = 0;
    // The writer passed in counts as 1, so a chain of 32 passes and a 33rd gives null. The search
    // goes outwards through the chain, since scene A may hold a pose with scene B, whose own pose
    // leads back to A.
    for (const KRecordWriter* writer = &out; scene && writer; writer = writer->mOuter) {
        if (writer->GetScene() == scene || ++depth > kMaximumDepth)
            scene = nullptr;
    }
    if (!scene)
        WarnOfLoss(pose, "its scene has no root, holds the pose itself or lies in too many others");
    return scene;
}

/// In a take or in a stack.
bool HasKeys(const KNyxObject* object)
{
    if (const auto* curve = KNyxCast<KNyxAnimCurve>(object))
        return curve->KeyGetCount() > 0;
    const auto* takes = KNyxCast<KNyxTakeNodeContainer>(object);
    // A take container counts as soon as one of its nodes yields an interval; the times themselves
    // are not used.
    for (int i = 0; takes && i < takes->GetTakeNodeCount(); ++i) {
        if (KTime start, stop; takes->GetTakeNode(i)->GetAnimationInterval(start, stop))
            return true;
    }
    return false;
}

/// Readers drop a pose without it.
void WritePoseScene(KRecordWriter& out, KNyxObject& pose)
{
    KNyxScene* scene = FindSceneToWrite(out, pose);
    if (!scene)
        return;
    WarnOfLostProperties(pose);
    if (out.mOptions.animation && std::ranges::any_of(GetConnected<KNyxObject>(*scene), HasKeys))
        WarnOfLoss(pose, "files don't hold the keys in the scene of a pose");
    auto block = out.OpenBlock("PoseScene");
    KRecordWriter inner(out.GetFile(), eEarly5, *scene, out.GetError());
    // FindSceneToWrite follows this link for poses inside the inner scene, so it must be set
    // before WriteVersion5Scene.
    inner.mOuter = &out;
    inner.mOptions = out.mOptions;
    inner.mOptions.KeepMotionAndRigs();
    // Stands after the copy and KeepMotionAndRigs, so that neither has the last word on these two
    // options.
    inner.mOptions.animation = inner.mOptions.embedsMedia = false;
    WarnOfEarlyLosses(inner);
    WriteVersion5Scene(inner);
}

bool ReadPoseScene(KRecordReader& in, KNyxObject& pose)
{
    auto block = in.OpenBlock("PoseScene");
    KNyxScene* scene = GetPoseScene(pose);
    // On false ReadEarlyPose removes the pose that it has just created.
    if (!block || !scene || in.GetDepth() >= kMaximumDepth) {
        in.AddNotice(KString("The character pose \"") + pose.GetName() + "\" was not read");
        return false;
    }
    scene->Clear();
    // Decided within the open PoseScene block: one Definitions record or more means the later
    // layout, none the early one, which is also what WritePoseScene writes.
    KRecordReader inner(in, in.GetFile().FieldGetInstanceCount("Definitions") > 0 ? eLater5 : eEarly5,
                        *scene);
    inner.mOptions.KeepMotionAndRigs();
    inner.mOptions.animation = false;
    ReadVersion5Scene(inner, nullptr);
    if (scene->GetCharacterCount() == 0)
        scene->CreateCharacter("PoseCharacter");
    return true;
}

/// The open block describes it.
void ReadEarlyPose(KRecordReader& in, const KString& name)
{
    // ReadPoseNodes takes the type from the head, so it is filled in here from the record before
    // ReadBody runs.
    in.mHead.subtype = in.GetFile().FieldReadC("Type");
    const KObjectKind* kind = FindObjectKind("Pose", in.mHead.subtype, in.GetLayout());
    if (!kind || !kind->className || (kind->option && !(in.mOptions.*kind->option)))
        return;
    const long long id = in.MakeId();
    KNyxObject* pose = CreateEarlyObject(in, in.GetManager().FindClass(kind->className), name, id);
    if (pose && !ReadBody(in, kind, *pose)) {
        // The reader gives up the id before the object goes, so that no later lookup by it meets a
        // destroyed pose.
        in.RemoveObject(id);
        pose->Destroy();
    }
}

} // namespace

constinit const KRecordBody kPoseBody = BodyOf<kPoseFields>({.getSubtype = GetPoseType});
constinit const KRecordBody kCharacterPoseBody = {WritePoseScene, ReadPoseScene, nullptr, nullptr,
                                                  [](const KNyxObject&) { return KString("CharacterPose"); }};

void WriteGenericPersistence(KRecordWriter& out)
{
    KNyxScene& scene = *out.GetScene();
    const int characterPoseCount = out.mOptions.character ? scene.GetCharacterPoseCount() : 0;
    // With the character option off, character poses count as none; without other poses or scene
    // info the section is then left out.
    if (characterPoseCount == 0 && scene.GetPoseCount() == 0 && !scene.GetSceneInfo())
        return;
    auto section = out.OpenBlock("SceneGenericPersistence");
    for (int i = 0; i < characterPoseCount; ++i) {
        KNyxObject* pose = scene.GetCharacterPose(i);
        auto block = out.OpenBlock("Pose", pose);
        out.Put("Type", "CharacterPose");
        WritePoseScene(out, *pose);
    }
    for (int i = 0; KNyxPose* pose = scene.GetPose(i); ++i) {
        auto block = out.OpenBlock("Pose", pose);
        WriteFields(out, kPoseFields, *pose);
    }
    WriteSceneInfo(out, scene.GetSceneInfo());
}

void ReadGenericPersistence(KRecordReader& in)
{
    auto section = in.OpenBlock("SceneGenericPersistence");
    if (!section)
        return;
    // The block is declared in the condition, so it closes at the end of each round, before the
    // next one is opened.
    for (KString name; auto block = in.OpenBlock("Pose", name);) {
        ReadEarlyPose(in, name);
        in.CheckFile("Pose");
    }
    // ReadEarlyPose leaves the type of the last pose in the head; it must not carry over to what
    // is read next.
    in.mHead = {};
    if (KNyxDocumentInfo* info = ReadSceneInfo(in))
        in.GetScene()->SetSceneInfo(info);
}

} // namespace nyxsdk_cm_infra

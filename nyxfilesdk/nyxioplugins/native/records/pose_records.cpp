#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/pose.h"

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
    pose.SetIsBindPose(in.mHead.subtype == "BindPose");
    int count = 0;
    in.Get("NbPoseNodes", count);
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

/// They hold a scene in the form of version 5, which nothing here writes or reads. Without it they are
/// nothing.
constexpr KRecordBody MakeCharacterPoseBody()
{
    KRecordBody body = {};
    body.isWorthRecord = [](KNyxObject& pose) {
        WarnOfLoss(pose, "character poses can't be written yet");
        return false;
    };
    body.read = [](KRecordReader& in, KNyxObject& pose) {
        in.AddNotice(KString("The character pose \"") + pose.GetName() + "\" was not read");
        return false;
    };
    return body;
}

} // namespace

constinit const KRecordBody kPoseBody = BodyOf<kPoseFields>();
constinit const KRecordBody kCharacterPoseBody = MakeCharacterPoseBody();

} // namespace nyxsdk_cm_infra

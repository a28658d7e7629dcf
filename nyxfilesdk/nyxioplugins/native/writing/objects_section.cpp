#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <algorithm>
#include <climits>
#include <tuple>

namespace nyxsdk_cm_infra
{
namespace
{

/// How objects of a class are written into this file.
struct KTurn
{
    const KObjectKind* kind = nullptr;
    int pass = 0; // 0 for not at all
};

/// Looks each class up once.
class KTurns
{
public:
    explicit KTurns(bool isScene) : mIsScene(isScene) {}

    KTurn Find(const KNyxObject& object)
    {
        const kNyxClassId classId = object.GetRuntimeClassId();
        auto [found, isNew] = mTurns.try_emplace(classId.GetClassIdInfo());
        if (isNew) {
            const KObjectKind* kind = FindObjectKind(classId, eVersion7);
            found->second = {kind, kind ? GetPass(*kind) : KObjectKind::kLastPass};
        }
        return found->second;
    }

private:
    int GetPass(const KObjectKind& kind) const
    {
        if (!mIsScene)
            return kind.documentPass;
        return !kind.option || IsExportOptionOn(kind.option) ? kind.scenePass : 0;
    }

    bool mIsScene;
    std::unordered_map<const KNyxClassIdInfo*, KTurn> mTurns;
};

/// An object's place among the records: the least comes first.
struct KWrittenObject
{
    KNyxObject* object;
    const KObjectKind* kind;
    std::tuple<int, int, ptrdiff_t> order; // its pass, how often it is an instance of an instance, its place
};

int GetInstanceDepth(const KNyxObject& object)
{
    int depth = 0;
    for (const KNyxObject* next = object.GetReferenceTo(); next; next = next->GetReferenceTo())
        ++depth;
    return depth;
}

bool HasRecord(const KNyxObject& object, const KTurn& turn, const KNyxDocument& document)
{
    if (turn.pass == 0 || IsRootNode(object, &document))
        return false;
    // Readers take all global settings in a scene for the one that it uses.
    if (turn.kind && turn.kind->flags & eNoHead) {
        const auto* scene = KNyxCast<KNyxScene>(&document);
        return !scene || &scene->GetGlobalSettings() == &object;
    }
    return turn.pass != KObjectKind::kLastPass || !IsUnsaved(object);
}

std::vector<KWrittenObject> OrderObjects(const KDocumentContent& content, bool isScene)
{
    std::vector<KWrittenObject> objects;
    objects.reserve(content.GetMembers().size());
    KTurns turns(isScene);
    ptrdiff_t place = 0;
    for (const auto [member, document] : content.GetMembers()) {
        const KTurn turn = turns.Find(*member);
        if (IsRootNode(*member, document) &&
            member->GetPropertyHandle().GetPage()->GetNextWithOwnValue(0) != -1)
            WarnOfLoss(*member, "files don't hold the properties of a root node");
        if (!HasRecord(*member, turn, *document))
            continue;
        if (IsPassedOver(turn.kind, *document))
            WarnOfLoss(*member, "it is only read as a member of a scene");
        const bool isInOrder = turn.kind && turn.kind->flags & eInOrder;
        ++place;
        objects.push_back(
            {member, turn.kind, {turn.pass, GetInstanceDepth(*member), isInOrder ? place : -place}});
    }
    auto addLast = [&](KNyxObject* object) {
        if (const KTurn turn = object ? turns.Find(*object) : KTurn(); turn.pass != 0)
            objects.push_back({object, turn.kind, {turn.pass, INT_MAX, ++place}});
    };
    for (const auto& [node, changedCamera] : content.GetProducers()) {
        addLast(node);
        addLast(changedCamera);
    }
    std::ranges::sort(objects, {}, &KWrittenObject::order);
    return objects;
}

} // namespace

void WriteObjects(KRecordWriter& out, const KDocumentContent& content)
{
    out.PutHeadline("Object properties");
    auto section = out.OpenBlock("Objects");
    for (const KWrittenObject& next : OrderObjects(content, out.GetScene())) {
        KMemoryReserve::Checkpoint();
        WriteObject(out, *next.object, next.kind);
    }
}

} // namespace nyxsdk_cm_infra

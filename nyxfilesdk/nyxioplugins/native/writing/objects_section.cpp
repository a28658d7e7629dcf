/*
 * Writes the records of the objects in an order that readers can follow. OrderObjects picks the
 * members that get a record, gives each the pass of its kind, adds the nodes of the producer
 * cameras and sorts by pass. If there are instances, it then moves originals ahead of them.
 * WriteObjects goes through that one list from front to end. Before version 7 it halts at fixed
 * passes to let the plug-ins and the scene information in between. Warnings tell what the chosen
 * version can't hold.
 */
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/fileio/fields/field_array_writer.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <algorithm>
#include <climits>
#include <span>
#include <unordered_map>

namespace nyxsdk_cm_infra
{
namespace
{

// Before version 7: the passes of what is no member, or no kind of its own.
constexpr int kPluginPass = 2; // ahead of the objects of that pass
// Nodes of producer cameras all get this pass before version 7, whatever their kind says.
constexpr int kProducerPass = 5;
// The scene information stands ahead of the objects of this pass. In a plain document that is also
// the plug-in pass, so it follows the plug-ins at once.
constexpr int kInfoPassOfScene = 8, kInfoPassOfDocument = 2;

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
    explicit KTurns(KRecordWriter& out) : mOut(out) {}

    KTurn Find(const KNyxObject& object)
    {
        const kNyxClassId classId = object.GetRuntimeClassId();
        // The first object of a class decides for all others of it, so the kind and the pass may
        // depend on nothing but the class.
        auto [found, isNew] = mTurns.try_emplace(classId.GetClassIdInfo());
        if (isNew) {
            const KObjectKind* kind = mOut.FindKind(object);
            // A class without a kind still gets a record, in the last pass.
            found->second = {kind, kind ? GetPass(*kind) : KObjectKind::kLastPass};
        }
        return found->second;
    }

private:
    int GetPass(const KObjectKind& kind) const
    {
        const bool isVersion7 = mOut.Is(eVersion7);
        // Options are asked only for files with a scene: in a plain document they leave no kind
        // out.
        if (!mOut.GetScene())
            return isVersion7 ? kind.documentPass : kind.documentPass6;
        if (kind.option && !(mOut.mOptions.*kind.option))
            return 0;
        return isVersion7 ? kind.scenePass : kind.scenePass6;
    }

    KRecordWriter& mOut;
    std::unordered_map<const KNyxClassIdInfo*, KTurn> mTurns;
};

struct KWrittenObject
{
    KNyxObject* object;
    const KObjectKind* kind;
    int pass;
};

/// Originals stand ahead of their instances. A model also waits for the original of the attribute inside it.
std::vector<KWrittenObject> PutOriginalsAhead(KRecordWriter& out, std::span<const KWrittenObject> objects)
{
    std::unordered_map<const KNyxObject*, size_t> places;
    for (size_t i = 0; i < objects.size(); ++i)
        places.emplace(objects[i].object, i);
    // A place is taken once and never again, so even originals that lead back to their own
    // instance come to an end.
    std::vector<bool> isTaken(objects.size());
    std::vector<size_t> waiting; // each for the one behind it
    auto take = [&](size_t place) {
        const bool isNew = !isTaken[place];
        if (isNew)
            waiting.push_back(place);
        isTaken[place] = true;
        return isNew;
    };
    auto takeOriginal = [&](const KNyxObject* part, int pass) {
        const KNyxObject* original = part ? part->GetReferenceTo() : nullptr;
        // An attribute that is written inside its node has no place of its own, so the node stands
        // for it.
        const KNyxObject* holder = original ? FindHoldingNode(out, *original) : nullptr;
        const auto found = places.find(holder ? holder : original);
        // Only the same pass matters: an original of an earlier pass is ahead already, and one of
        // a later pass must not leave it.
        return found != places.end() && objects[found->second].pass == pass && take(found->second);
    };
    std::vector<KWrittenObject> ordered;
    ordered.reserve(objects.size());
    for (size_t i = 0; i < objects.size(); ++i) {
        // The last one waiting is written only when it brings in no further original. If A is an
        // instance of B and B of C, the list A, B, C makes A, B and C wait in turn and comes out
        // as C, B, A. The later turns of B and C find them taken. Since the chain waits in a
        // vector, its length is no burden on the call stack.
        for (take(i); !waiting.empty();) {
            const KWrittenObject& next = objects[waiting.back()];
            const auto* node = KNyxCast<KNyxNode>(next.object);
            if (takeOriginal(next.object, next.pass) ||
                takeOriginal(node ? FindInsideAttribute(out, *node) : nullptr, next.pass))
                continue;
            ordered.push_back(next);
            waiting.pop_back();
        }
    }
    return ordered;
}

/// The document is the one that readers make the object in.
bool HasRecord(KRecordWriter& out, const KNyxObject& object, const KTurn& turn, const KNyxDocument& document)
{
    // An attribute with a holding node is written within the record of that node.
    if (turn.pass == 0 || IsRootNode(object, &document) || FindHoldingNode(out, object))
        return false;
    // Readers take all global settings in a scene for the one that it uses.
    if (turn.kind && turn.kind->flags & eNoHead) {
        const auto* scene = KNyxCast<KNyxScene>(&document);
        return !scene || &scene->GetGlobalSettings() == &object;
    }
    // Being unsaved keeps an object out only in the last pass: objects of earlier passes are
    // written all the same.
    return turn.pass != KObjectKind::kLastPass || !IsUnsaved(object);
}

/// How a root node inherits does not count: there is nothing above it.
bool HasOwnValues(const KNyxNode& root)
{
    const KNyxPropertyPage& page = *root.GetPropertyHandle().GetPage();
    const int first = page.GetNextWithOwnValue(0);
    // If InheritType is the first own value, the search goes on behind it. With no other value
    // that gives -1, and the root has nothing to lose.
    return (first == root.InheritType.GetPropertyHandle().GetId() ? page.GetNextWithOwnValue(first)
                                                                  : first) != -1;
}

void WarnOfLostBackground(const KNyxCamera& camera)
{
    if (!KString::ViewOf(camera.GetBackgroundFileName()).empty() &&
        !camera.BackgroundTexture.GetSrcObject<KNyxTexture>())
        WarnOfLoss(camera, "only version 5 has a background picture without a texture");
}

std::vector<KWrittenObject> OrderObjects(KRecordWriter& out, const KDocumentContent& content)
{
    const bool isVersion7 = out.Is(eVersion7);
    std::vector<KWrittenObject> objects;
    objects.reserve(content.GetMembers().size());
    KTurns turns(out);
    bool hasInstances = false; // most documents have none
    for (const auto [member, home] : content.GetMembers()) {
        hasInstances |= member->GetReferenceTo() != nullptr;
        // Before version 7 objects move into the documents inside only after they are read.
        const KNyxDocument* document = isVersion7 ? home : &out.GetDocument();
        const KTurn turn = turns.Find(*member);
        if (const auto* camera = KNyxCast<KNyxCamera>(member); camera && !out.Is(kVersion5))
            WarnOfLostBackground(*camera);
        if (IsRootNode(*member, document) && HasOwnValues(static_cast<const KNyxNode&>(*member)))
            WarnOfLoss(*member, "files don't hold the properties of a root node");
        // The warnings above have to come first, since a root node has no record and would be
        // passed over here without a word.
        if (!HasRecord(out, *member, turn, *document))
            continue;
        if (!isVersion7 && member->GetClassId().Is(KNyxClassKind::eScene))
            WarnOfLoss(*member, "a scene inside another document is read as a plain document");
        objects.push_back({member, turn.kind, turn.pass});
    }
    auto addLast = [&](KNyxObject* object) {
        // A null object, such as a camera that was not changed, gets pass 0 and is dropped.
        if (const KTurn turn = object ? turns.Find(*object) : KTurn(); turn.pass != 0)
            objects.push_back({object, turn.kind, isVersion7 ? turn.pass : kProducerPass});
    };
    for (const auto& [node, changedCamera] : content.GetProducers()) {
        addLast(node);
        addLast(isVersion7 ? changedCamera : nullptr);
    }
    // Must be stable: within a pass the members keep the order of the content, with the producers
    // behind them. Moving the originals ahead keeps the passes in order, which the writing relies
    // on.
    std::ranges::stable_sort(objects, {}, &KWrittenObject::pass);
    return hasInstances ? PutOriginalsAhead(out, objects) : objects;
}

void WarnOfLostControlSet(KNyxCharacter& character)
{
    if (!character.GetControlSet().IsHeldBy(character.ControlSet.GetSrcObject<KNyxControlSetPlug>()))
        WarnOfLoss(character, "files hold a control set only as far as its plug does");
}

/// The field file knows no objects, and the user needs to know which one to divide.
void NameTooLarge(KRecordWriter& out, const KNyxObject& object)
{
    KError& error = out.GetFile().GetError();
    // Has to be asked after each object, while the error is still its own. The new text differs
    // from this one, so later objects can't put their names in its place.
    if (KString::ViewOf(error.GetLastErrorString()) != kTooManyEntriesText)
        return;
    const auto* attribute = KNyxCast<KNyxNodeAttribute>(&object);
    const KNyxNode* node = attribute ? attribute->GetNode() : nullptr;
    const char* name =
        *object.GetName() || !node ? object.GetName() : node->GetName(); // most meshes have none
    error.SetLastErrorString(KString("\"") + name +
                             "\" has an array of more than 2 GiB, which version 7 can't hold. Version 6 can");
}

} // namespace

void WriteObjects(KRecordWriter& out, const KDocumentContent& content,
                  const std::function<void()>& writePlugins)
{
    out.PutHeadline("Object properties");
    auto section = out.OpenBlock("Objects");
    const std::vector<KWrittenObject> objects = OrderObjects(out, content);
    // The new names must be known before the first record is written.
    for (const auto& [object, name] : content.GetNewNames())
        out.Rename(*object, name);
    for (const KWrittenObject& next : objects) {
        if (!next.kind || next.kind->body != &kCharacterBody || out.Is(kVersion5))
            continue;
        if (auto* character = KNyxCast<KNyxCharacter>(next.object))
            WarnOfLostControlSet(*character);
    }
    // The lambda keeps its place between calls, so each goes on where the last one stopped, and
    // the passes must be asked for in rising order. In a scene before version 7, the first call
    // writes what is below pass 2, the second passes 2 to 7, and the last one the rest.
    auto writeAheadOf = [&, next = objects.begin()](int pass) mutable {
        for (; next != objects.end() && next->pass < pass; ++next) {
            KMemoryReserve::Checkpoint();
            if (KEndingGuard::HasEnded(next->object))
                continue; // a plug-in's doing
            WriteObject(out, *next->object, next->kind);
            NameTooLarge(out, *next->object);
        }
    };
    if (!out.Is(eVersion7)) {
        writeAheadOf(kPluginPass);
        if (writePlugins)
            writePlugins();
        writeAheadOf(out.GetScene() ? kInfoPassOfScene : kInfoPassOfDocument);
        WriteSceneInfo(out, out.GetDocument().GetDocumentInfo());
    }
    // No pass reaches this bound, so nothing is left over. In version 7 this one call writes the
    // whole list.
    writeAheadOf(INT_MAX);
}

} // namespace nyxsdk_cm_infra

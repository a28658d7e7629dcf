#include "nyxfilesdk/nyxioplugins/native/reading/section_reader.h"

#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/import_options.h"
#include "nyxfilesdk/nyxioplugins/native/reading/embedding_reader.h"
#include "nyxfilesdk/nyxioplugins/native/reading/object_creation.h"
#include "nyxfilesdk/nyxioplugins/native/reading/property_templates.h"
#include "nyxfilesdk/nyxioplugins/native/reading/references.h"
#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"

#include <algorithm>
#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

// "Documents"

/// The open block describes it.
void ReadDocument(KRecordReader& in, long long id, KNyxDocument& document)
{
    in.AddObject(id, document);
    long long rootId = -1;
    if (in.Get("RootNode", rootId) && rootId != -1) {
        auto* scene = KNyxCast<KNyxScene>(&document);
        if (KNyxNode* root = scene ? scene->GetRootNode() : KNyxNode::Create(&document, "RootNode"))
            in.AddObject(rootId, *root);
    }
    ReadProperties(in, document);
    ReadObjectFlags(in, document);
    if (KNyxDocumentInfo* info = ReadSceneInfo(in))
        document.SetDocumentInfo(info);
}

/// The documents that were made for a file. Those that a failure has left in no other one end with this.
struct KInnerDocuments : std::vector<KNyxWeakPointer<KNyxDocument>>
{
    explicit KInnerDocuments(KNyxDocument& read) : mRead(read), mHome(read.GetDocument()) {}
    ~KInnerDocuments()
    {
        TakeBackHostsObjects();
        for (KNyxDocument* document : *this) {
            if (document && document->IsARootDocument())
                document->Destroy();
        }
    }

    /// Connections draw objects into documents. The one that is read and its root node must not end with
    /// those.
    void TakeBackHostsObjects()
    {
        mRead.SetDocument(mHome);
        const auto* scene = KNyxCast<KNyxScene>(&mRead);
        if (KNyxNode* root = scene ? scene->GetRootNode() : nullptr) {
            root->DisconnectAllDstObject(KNyxNode::ClassId);
            root->SetDocument(&mRead);
        }
    }

    KNyxDocument& mRead;
    const KNyxWeakPointer<KNyxDocument> mHome;
};

/// The first record describes the document that is read; the others, which are made, lie in it.
bool ReadDocuments(KRecordReader& in, KInnerDocuments& innerDocuments)
{
    auto section = in.OpenBlock("Documents");
    if (!section)
        return true;
    if (in.GetFile().FieldReadI("Count") < 1)
        return false;
    KNyxSdkManager& manager = in.GetManager();
    long long id = 0;
    KString name, type;
    for (bool isFirst = true; auto block = in.OpenBlock("Document", id, name, type); isFirst = false) {
        KNyxDocument* document = in.GetDocument();
        if (!isFirst) {
            const kNyxClassId classId = FindOrRegisterClass(manager, type, "");
            document = KNyxCastOrDestroy<KNyxDocument>(manager.CreateClass(classId, name));
            innerDocuments.emplace_back(document);
        }
        if (!document)
            return false;
        document->SetInitialName(name);
        ReadDocument(in, id, *document);
    }
    return true;
}

// "Definitions"

struct KDefinitions
{
    std::vector<KString> types; // in the order of reading; records of other types are passed over
    KPropertyTemplates templates;
};

/// What others refer to while they are read comes first, what refers to many others last.
void OrderTypes(std::vector<KString>& types)
{
    constexpr std::string_view kFirst[] = {"NodeAttribute", "Model", "Material", "Texture", "Video"};
    constexpr std::string_view kLast[] = {"Constraint", "TimelineX", "TimelineXTrack", "Clip", "Folder"};
    auto getTurn = [&](const KString& type) {
        if (auto found = std::ranges::find(kFirst, type.View()); found != std::end(kFirst))
            return int(found - std::begin(kFirst)) - int(std::size(kFirst));
        auto found = std::ranges::find(kLast, type.View());
        return found != std::end(kLast) ? int(found - std::begin(kLast)) + 1 : 0;
    };
    std::ranges::stable_sort(types, {}, getTurn);
}

KDefinitions ReadDefinitions(KRecordReader& in)
{
    KDefinitions definitions;
    std::unordered_set<KString> known;
    if (auto section = in.OpenBlock("Definitions")) {
        while (auto record = in.Open("ObjectType")) {
            const KString type = in.Next<KString>();
            if (!known.insert(type).second)
                continue;
            definitions.types.push_back(type);
            if (auto block = in.OpenBlock()) {
                for (KString className; auto properties = in.OpenBlock("PropertyTemplate", className);)
                    definitions.templates.Read(in, className);
            }
            in.CheckFile("ObjectType");
        }
    }
    OrderTypes(definitions.types);
    return definitions;
}

// "Objects"

/// The id, "Prefix::Name" and the subtype; then perhaps "ReferenceTo" with a name, and "Doc" with an id.
KObjectHead ReadHead(KRecordReader& in, const KReadReferences& references)
{
    KObjectHead head;
    in.Next(head.id);
    head.name = KNyxObject::StripPrefix(in.Next<KString>());
    in.Next(head.subtype);
    KString word = in.Next<KString>();
    if (word == "ReferenceTo")
        head.original = references.Find(in, in.Next<KString>());
    if (!word.IsEmpty() && word != "Doc")
        in.Next(word);
    if (word == "Doc")
        head.document = KNyxCast<KNyxDocument>(in.Next<KNyxObject*>());
    if (!head.document)
        head.document = in.GetDocument();
    return head;
}

/// What a scene has before its objects are read: its settings and its root node, for which older files of
/// scenes in other documents have a record. Null for all other records.
KNyxObject* FindPartOfScene(const KRecordReader& in, const KObjectKind* kind)
{
    const auto* scene = KNyxCast<KNyxScene>(in.mHead.document);
    if (!scene || !kind)
        return nullptr;
    if (kind->flags & eNoHead)
        return &scene->GetGlobalSettings();
    const bool isRoot = scene != in.GetScene() && kind->body == &kNodeBody &&
                        in.FindObject(in.mHead.id) == scene->GetRootNode();
    return isRoot ? scene->GetRootNode() : nullptr;
}

/// Older files have some materials twice, and layered textures as plain ones as well, which give way. False
/// for a record that is passed over.
bool FreeId(KRecordReader& in, const KString& type)
{
    KObjectHead& head = in.mHead;
    if (head.id == 0)
        return type != "NodeAttribute"; // is that of the root node
    KNyxObject* former = in.FindObject(head.id);
    if (type == "LayeredTexture" && KNyxCast<KNyxTexture>(former) && !KNyxCast<KNyxLayeredTexture>(former)) {
        if (head.original == former)
            head.original = nullptr;
        in.RemoveObject(head.id);
        former->Destroy();
    }
    return !former || type != "Material";
}

/// False when the object is not wanted.
bool ReadBody(KRecordReader& in, const KObjectKind* kind, KNyxObject& object)
{
    if (kind && kind->body && object.Is(in.GetManager().FindClass(kind->className)))
        return kind->body->read(in, object);
    ReadProperties(in, object);
    ReadObjectFlags(in, object);
    return true;
}

/// The record's head is read and its block is open.
void ReadObject(KRecordReader& in, const KString& type, const KPropertyTemplates& templates)
{
    const KObjectHead& head = in.mHead;
    const KObjectKind* kind = FindObjectKind(type, head.subtype, in.GetLayout());
    if (IsPassedOver(kind, *head.document) || (kind && !kind->className))
        return;
    if (kind && kind->flags & eElsePlain && !KNyxCast<KNyxScene>(head.document))
        kind = nullptr;
    if (KNyxObject* part = FindPartOfScene(in, kind)) {
        ReadBody(in, kind, *part);
        return;
    }

    KNyxObject* object = FreeId(in, type) ? CreateObject(in, type, kind) : nullptr;
    if (!object)
        return;
    KNyxObjectPtr<KNyxObject> owner(object != head.original ? object : nullptr);
    templates.ApplyTo(*object);
    if (ReadBody(in, kind, *object)) {
        in.AddObject(head.id, *object);
        head.document->ConnectSrcObject(object);
        KMemoryReserve::Checkpoint(); // without memory it may not have joined
        owner.release();
    }
}

void ReadObjects(KRecordReader& in, const KDefinitions& definitions, const KReadReferences& references)
{
    auto section = in.OpenBlock("Objects");
    if (!section)
        return;
    for (const KString& type : definitions.types) {
        while (auto record = in.Open(type)) {
            in.CheckMemory();
            in.mHead = ReadHead(in, references);
            if (auto block = in.OpenBlock())
                ReadObject(in, type, definitions.templates);
            in.CheckFile(type);
        }
    }
    in.mHead = {};
}

// "Connections"

/// O stands for an object, D for a document, P for a property of an object, and E for the document that is
/// read. Invalid for what is not there.
KNyxProperty ReadEnd(KRecordReader& in, char letter)
{
    const KNyxObject* object = letter == 'E' ? in.GetDocument() : in.Next<KNyxObject*>();
    const KNyxProperty root = KNyxProperty::GetRootOf(object);
    return letter == 'P' ? root.FindHierarchical(in.Next<KString>()) : root;
}

/// A record says by two letters what its source and its destination are, and then names them.
void ReadConnections(KRecordReader& in)
{
    constexpr std::string_view kKinds[] = {"OO", "OD", "PO", "OP", "PP", "EP"};
    auto section = in.OpenBlock("Connections");
    if (!section)
        return;
    while (auto record = in.Open("C")) {
        KMemoryReserve::Checkpoint();
        const KString kind = in.Next<KString>();
        if (std::ranges::find(kKinds, kind.View()) == std::end(kKinds))
            continue;
        const KNyxProperty source = ReadEnd(in, kind[0]);
        KNyxProperty destination = ReadEnd(in, kind[1]);
        if (source.IsValid() && destination.IsValid() && !destination.IsConnectedSrc(source))
            destination.ConnectSrc(source);
    }
}

// What only scenes have

void ReadSettings(KRecordReader& in, KNyxScene& scene)
{
    if (auto section = in.OpenBlock("Version5"))
        ReadSceneSettings(in, scene);
}

/// Older files tell in a section of its own which cameras the scene switches between.
void ReadSwitcher(KRecordReader& in, KNyxScene& scene)
{
    KNyxCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    if (!switcher || switcher->GetCameraNameCount() > 0)
        return;
    if (auto section = in.OpenBlock("Switcher"))
        kCameraSwitcherBody.read(in, *switcher);
}

/// The name may be that of a take or of a stack that holds its animation.
void SetCurrentTake(KNyxScene& scene, const KString& name)
{
    const bool isKnown = scene.GetTakeInfo(name) || scene.FindSrcObject(KNyxAnimStack::ClassId, name);
    scene.SetCurrentTake(isKnown ? name : KString());
}

} // namespace

bool ReadSections(KRecordReader& in)
{
    // Before the references: other files that are loaded for them leave their own there.
    const KString currentTake =
        KNyxIOSettings::IOSettingsRef().GetStringProp(GetImportOptionPath("Current_Take_Name"), "");
    KNyxScene* scene = in.GetScene();

    KInnerDocuments innerDocuments(*in.GetDocument());
    if (!ReadDocuments(in, innerDocuments))
        in.ReportDamage("Documents");
    if (in.IsDamaged())
        return false;
    KReadReferences references;
    references.Read(in);
    ReadObjects(in, ReadDefinitions(in), references);
    if (scene && IsImportOptionOn("Global_Settings"))
        ReadSettings(in, *scene);
    ReadConnections(in);
    innerDocuments.TakeBackHostsObjects();
    in.DoWorkAfterConnections();
    ReadEmbeddedFiles(in);

    KMemoryReserve::Checkpoint();
    if (scene) {
        TakeOverProducerCameras(*scene);
        ReadSwitcher(in, *scene);
        CompleteScene(*scene);
        if (IsImportOptionOn("Animation"))
            SetCurrentTake(*scene, currentTake);
    }
    StripDocumentNames(*in.GetDocument());
    if (!in.IsDamaged())
        innerDocuments.clear();
    return !in.IsDamaged();
}

} // namespace nyxsdk_cm_infra

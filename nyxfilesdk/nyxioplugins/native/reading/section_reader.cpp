#include "nyxfilesdk/nyxioplugins/native/reading/section_reader.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/reading/object_creation.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/nyxioplugins/native/writing/external_documents.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <unordered_set>

// The sections of versions 6 and 7, and of the later files of version 5. All objects are made before any is
// connected, since records name others that come behind them. Before version 7 objects go by their names, for
// which KRecordReader gives ids, and attributes stand in the records of their nodes.

namespace nyxsdk_cm_infra
{
namespace
{

// "Documents"

std::set<KString> ListProperties(const KNyxObject& object)
{
    std::set<KString> names;
    for (KNyxProperty property = object.GetFirstProperty(); property.IsValid();
         property = object.GetNextProperty(property))
        names.insert(property.GetHierarchicalName());
    return names;
}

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
    const std::set<KString> formerProperties = ListProperties(document);
    ReadProperties(in, document);
    std::ranges::set_difference(
        ListProperties(document), formerProperties,
        std::back_inserter(KNyxObjectInternal::Of(document).MakeExtras().mPropertiesOfFile));
    ReadObjectFlags(in, document);
    if (KNyxDocumentInfo* info = ReadSceneInfo(in)) {
        // A copy below "Externals" has the name under which this file was written; other documents have their
        // own. A relative name would count from the working folder of the host.
        KNyx& file = in.GetFile();
        const KString fileName = file.GetFullFilePath(file.GetFilename());
        if (IsCopyInFile(*info) && GetIsRelativePath(info->SrcDocumentUrl.Get().ConvertToFileName()))
            info->SrcDocumentUrl.Set(nyxURI(KFullPath(fileName)));
        info->SetWorkingFolder(KFullPath(ExtractDirectoryFromFilePath(fileName)));
        document.SetDocumentInfo(info);
    }
}

// "Objects"

/// Types to which others refer while they are read come first, types that refer to many others last.
void OrderTypes(std::vector<KString>& types)
{
    constexpr std::string_view kFirst[] = {"SceneInfo", "NodeAttribute", "Model",
                                           "Material",  "Texture",       "Video"};
    constexpr std::string_view kLast[] = {"Constraint", "TimelineX", "TimelineXTrack", "Clip", "Folder"};
    auto getTurn = [&](const KString& type) {
        if (auto found = std::ranges::find(kFirst, type.View()); found != std::end(kFirst))
            return int(found - std::begin(kFirst)) - int(std::size(kFirst));
        auto found = std::ranges::find(kLast, type.View());
        return found != std::end(kLast) ? int(found - std::begin(kLast)) + 1 : 0;
    };
    std::ranges::stable_sort(types, {}, getTurn);
}

/// Records may be many and still make no object.
constexpr size_t kMostExpectedObjects = 2'000'000;

/// The id, "Prefix::Name" and the subtype; then perhaps "ReferenceTo" with a name, and "Doc" with an id.
/// Before version 7 there is no id, and the name is left as it is stored.
void ReadHead(KRecordReader& in)
{
    KObjectHead& head = in.mHead; // its texts keep their memory from record to record
    head.original = nullptr;
    head.document = nullptr;
    if (in.Is(eVersion7)) {
        in.Next(head.id);
        head.name = KNyxObject::StripPrefix(in.GetFile().FieldReadC());
    } else {
        in.Next(head.name);
        head.id = in.GetId(head.name);
    }
    in.Next(head.subtype);
    KString word = in.Next<KString>();
    head.originalName = "";
    if (word == "ReferenceTo") {
        in.Next(head.originalName);
        head.original = in.mReferences->Find(in, head.originalName);
    }
    if (!word.IsEmpty() && word != "Doc")
        in.Next(word);
    if (word == "Doc" && in.Is(eVersion7))
        head.document = KNyxCast<KNyxDocument>(in.Next<KNyxObject*>());
    if (!head.document)
        head.document = in.GetDocument();
}

/// The part of a new scene that the record describes: its settings or its root node, for which only older
/// files of scenes inside other documents have a record. Null for all other records.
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

/// Older files have some materials twice, and layered textures also as plain ones, which the layered ones
/// replace. False for a record that is passed over.
bool FreeId(KRecordReader& in, const KString& type)
{
    KObjectHead& head = in.mHead;
    if (!in.Is(eVersion7)) {
        // The first object of a name keeps it.
        const bool isTaken = in.FindObject(head.id);
        if (isTaken)
            head.id = in.MakeId();
        return !isTaken || type != "Material";
    }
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

/// Version 5 passes over all other records.
bool IsInVersion5(const KString& type, const KString& subtype)
{
    auto isOneOf = [](const KString& text, std::initializer_list<std::string_view> texts) {
        return std::ranges::find(texts, text.View()) != texts.end();
    };
    if (type == "Deformer")
        return isOneOf(subtype, {"Skin", "Cluster"});
    if (type == "Constraint")
        return isOneOf(subtype, {"Position From Positions", "Rotation From Rotations", "Scale From Scales",
                                 "Parent-Child", "Single Chain IK", "Aim", "Character"});
    return isOneOf(type, {"Model", "Material", "Texture", "Video", "Pose", "GenericNode", "ControlSetPlug"});
}

/// The kind of an object whose type and subtype name none, by its class. Null for none.
const KObjectKind* FindKindByClass(const KNyxObject& object, const KString& type, ELayout layout)
{
    const KObjectKind* kind = FindObjectKind(object.GetClassId(), layout);
    return kind && kind->type && type == kind->type ? kind : nullptr;
}

/// The record's head is read and its block is open.
void ReadObject(KRecordReader& in, const KString& type)
{
    KObjectHead& head = in.mHead;
    const KObjectKind* const named = FindObjectKind(type, head.subtype, in.GetLayout());
    const KObjectKind* kind = named;
    if ((kind && !kind->className) || (in.Is(kVersion5) && !IsInVersion5(type, head.subtype)))
        return;
    if (!in.Is(eVersion7))
        head.name =
            DecodeStoredName(head.name, kind ? in.GetManager().FindClass(kind->className) : kNyxClassId());
    if (kind && kind->flags & eElsePlain && !KNyxCast<KNyxScene>(head.document))
        kind = nullptr;
    if (KNyxObject* part = FindPartOfScene(in, kind)) {
        ReadBody(in, kind, *part);
        return;
    }

    // Version 5 may tell a texture twice.
    const auto* earlier = in.Is(kVersion5) ? KNyxCast<KNyxTexture>(in.FindObject(head.id)) : nullptr;
    KNyxObject* object = FreeId(in, type) ? CreateObject(in, type, kind) : nullptr;
    if (!object)
        return;
    KNyxObjectPtr<KNyxObject> owner(object != head.original ? object : nullptr);
    in.mTemplates->ApplyTo(*object);
    if (!named)
        kind = FindKindByClass(*object, type, in.GetLayout());
    const auto* texture = earlier ? KNyxCast<KNyxTexture>(object) : nullptr;
    if (ReadObjectBody(in, kind, *object) && !(texture && *texture == *earlier) &&
        !KEndingGuard::HasEnded(object)) {
        in.AddObject(head.id, *object);
        head.document->ConnectSrcObject(object);
        if (object->GetDocument()) // without memory it has not joined
            owner.release();
    }
}

// "Connections"

/// Finds the property of that name. Where only a missing original had it, it is made, so that the source
/// stays connected in the next file: this is how shapes keep their keys.
KNyxProperty FindOrReplace(const KNyxProperty& root, const char* name, const KNyxProperty& source)
{
    const KNyxProperty found = root.FindHierarchical(name);
    KNyxObject* owner = found.IsValid() ? nullptr : root.GetNyxObject();
    if (!owner || !InheritsFromMissing(*owner) || !*name)
        return found;
    while (InheritsFromMissing(*owner))
        owner = owner->GetReferenceTo();
    const bool hasKeys = source.IsValid() && source.GetNyxObject()->Is(KNyxAnimCurveNode::ClassId);
    KNyxProperty::Create(owner, name, hasKeys ? DTDouble : DTReference).ModifyFlag(eFlagAnimatable, hasKeys);
    return root.FindHierarchical(name);
}

/// O stands for an object, D for a document, P for a property of an object, and E for the document that is
/// read. Invalid for what is not there.
KNyxProperty ReadEnd(KRecordReader& in, char letter, const KNyxProperty& source = {})
{
    if (letter == 'E' && !in.Is(eVersion7))
        in.Next<KString>(); // its name
    const KNyxObject* object = letter == 'E' ? in.GetDocument() : in.Next<KNyxObject*>();
    const KNyxProperty root = KNyxProperty::GetRootOf(object);
    return letter == 'P' ? FindOrReplace(root, in.GetFile().FieldReadC(), source) : root;
}

/// Before version 7 a node also stands for the attribute inside it. Invalid when it has none.
KNyxProperty RedirectToAttribute(const KNyxProperty& source, const KNyxProperty& destination)
{
    const auto* node = KNyxCast<KNyxNode>(destination.GetNyxObject());
    if (!node || !source.IsValid())
        return destination;
    const KNyxObject* attribute = node->GetNodeAttribute();
    const bool isMeant = BelongsToAttribute(*source.GetNyxObject(), attribute ? *attribute : *node);
    return isMeant ? KNyxProperty::GetRootOf(node->GetSrcObject<KNyxNodeAttribute>()) : destination;
}

/// The same in a file before version 7.
KNyxProperty ReadOlderDestination(KRecordReader& in, std::string_view kind, const KNyxProperty& source)
{
    const KNyxProperty root = KNyxProperty::GetRootOf(in.Next<KNyxObject*>());
    if (kind[1] != 'P')
        return kind[0] == 'O' ? RedirectToAttribute(source, root) : root;
    const KString name = in.Next<KString>();
    const KNyxProperty property = root.FindHierarchical(name);
    if (property.IsValid() || kind != "OP" || name != "Background Texture")
        return FindOrReplace(root, name, source);
    const KNyxProperty owner = RedirectToAttribute(source, root);
    const KNyxProperty background = owner.FindHierarchical(name);
    return background.IsValid() ? background : owner;
}

/// Moves a member of the document that is read into a document inside it, and of all that is connected to it
/// only parts that no record can name.
void MoveInto(KNyxDocument& read, KNyxObject& object, KNyxDocument& inner)
{
    const auto* document = KNyxCast<KNyxDocument>(&object);
    if (object.GetDocument() != &read || IsRootNode(object, &read) || !LiesIn(inner, read) ||
        (document && (document == &inner || LiesIn(inner, *document))))
        return;
    KNyxPropertyHandle root = object.GetPropertyHandle();
    KNyxPropertyHandle(inner.GetPropertyHandle()).ConnectSrc(root, 0);
    if (!inner.IsConnectedSrcObject(&object))
        return; // there was no memory
    KNyxPropertyHandle(read.GetPropertyHandle()).DisconnectSrc(root);
    // No record can name these.
    if (auto* geometry = KNyxCast<KNyxGeometry>(&object)) {
        for (int i = 0; i < geometry->GetShapeCount(); ++i) {
            if (KNyxShape* shape = geometry->GetShape(i))
                MoveInto(read, *shape, inner);
        }
    }
    const auto* node = KNyxCast<KNyxNode>(&object);
    if (KNyxObject* attribute = node ? node->GetNodeAttribute() : nullptr;
        attribute && !*attribute->GetName())
        MoveInto(read, *attribute, inner);
}

} // namespace

KInnerDocuments::KInnerDocuments(KNyxDocument& read) : mRead(read), mHome(read.GetDocument()) {}

KInnerDocuments::~KInnerDocuments()
{
    TakeBackHostsObjects();
    for (KNyxDocument* document : *this) {
        if (document && document->IsARootDocument())
            document->Destroy();
    }
}

void KInnerDocuments::TakeBackHostsObjects()
{
    mRead.SetDocument(mHome);
    const auto* scene = KNyxCast<KNyxScene>(&mRead);
    if (KNyxNode* root = scene ? scene->GetRootNode() : nullptr) {
        root->DisconnectAllDstObject(KNyxNode::ClassId);
        root->SetDocument(&mRead);
    }
}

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
            kNyxClassId classId = FindNamedClass(in, nullptr, FindOrRegisterClass(manager, type, ""));
            // Older files name the type of a host's class, which may be unknown here.
            if (classId.GetClassIdInfo()->mOrigin == KNyxClassOrigin::eReader &&
                !classId.Is(KNyxDocument::ClassId))
                classId = KNyxDocument::ClassId;
            document = KNyxCastOrDestroy<KNyxDocument>(manager.CreateClass(classId, name));
            innerDocuments.emplace_back(document);
        }
        if (!document)
            return false;
        if (document == in.GetScene() && type == "KNyxLibrary")
            in.AddNotice("The file holds a library, which is no scene");
        document->SetInitialName(name);
        ReadDocument(in, id, *document);
    }
    return true;
}

void ReadDocumentName(KRecordReader& in)
{
    KString name;
    if (auto section = in.OpenBlock("Document"))
        in.Get("Name", name);
    in.GetDocument()->SetInitialName(name);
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
    return definitions;
}

void ReadObjects(KRecordReader& in, const KDefinitions& definitions, KReadReferences& references,
                 const std::function<void()>& readPlugin)
{
    auto section = in.OpenBlock("Objects");
    if (!section)
        return;
    in.mReferences = &references;
    in.mTemplates = &definitions.templates;
    // Merged texts easily lose a type in "Definitions", so the types of the records are added. When a type
    // comes up again, all its records have been read.
    std::vector<KString> types = definitions.types;
    const KNyx& file = in.GetFile();
    size_t count = 0;
    for (int i = 0; i < file.FieldGetCount(); ++i) {
        types.emplace_back(file.FieldGetName(i));
        count += size_t(file.FieldGetInstanceCount(types.back()));
    }
    OrderTypes(types);
    in.ExpectObjects(std::min(count, kMostExpectedObjects));
    for (const KString& type : types) {
        const bool isPlugin = readPlugin && type == "PluginParameters";
        const bool isInfo = !in.Is(eVersion7) && type == "SceneInfo";
        while (auto record = in.Open(type)) {
            KMemoryReserve::Checkpoint();
            ReadHead(in);
            if (auto block = in.OpenBlock()) {
                if (isPlugin)
                    readPlugin();
                else if (!isInfo)
                    ReadObject(in, type);
                else if (KNyxDocumentInfo* info = ReadOpenSceneInfo(in, in.mHead.subtype);
                         info || in.Is(kVersion5))
                    in.GetDocument()->SetDocumentInfo(info);
            }
            in.CheckFile(type);
        }
    }
    in.mHead = {};
    in.mReferences = nullptr;
    in.mTemplates = nullptr;
}

/// Tells which connections of a file are still to be made. An instance has some from its original.
class KMissingConnections
{
public:
    bool Has(const KNyxProperty& source, const KNyxProperty& destination)
    {
        const auto* layered =
            destination.IsRoot() ? KNyxCast<KNyxLayeredTexture>(destination.GetNyxObject()) : nullptr;
        const bool isConnected = destination.IsConnectedSrc(source);
        if (!layered)
            return !isConnected;
        // It may show a texture several times.
        const auto [found, isNew] = mPresent.try_emplace({source.GetNyxObject(), layered}, 0);
        for (int i = 0; isNew && isConnected && i < destination.GetSrcCount(); ++i)
            found->second += destination.GetSrc(i) == source;
        return found->second-- <= 0;
    }

private:
    std::map<std::pair<const KNyxObject*, const KNyxObject*>, int> mPresent;
};

/// A record says by two letters what its source and its destination are, and then names them.
void ReadConnections(KRecordReader& in)
{
    constexpr std::string_view kKinds[] = {"OO", "PO", "OP", "OD", "PP", "EP"};
    const auto kinds = std::span(kKinds).first(in.Is(kVersion5) ? 3 : std::size(kKinds));
    auto section = in.OpenBlock("Connections");
    if (!section)
        return;
    const bool isVersion7 = in.Is(eVersion7);
    std::vector<std::pair<KNyxWeakPointer<KNyxObject>, KNyxWeakPointer<KNyxDocument>>> moves;
    std::vector<std::pair<KNyxCharacter*, KNyxObject*>> inputs;
    KMissingConnections missing;
    while (auto record = in.Open(isVersion7 ? "C" : "Connect")) {
        KMemoryReserve::Checkpoint();
        const std::string_view kind = in.GetFile().FieldReadC();
        if (std::ranges::find(kinds, kind) == kinds.end())
            continue;
        const KNyxProperty source = ReadEnd(in, kind[0]);
        KNyxProperty destination =
            isVersion7 ? ReadEnd(in, kind[1], source) : ReadOlderDestination(in, kind, source);
        if (!source.IsValid() || !destination.IsValid())
            continue;
        auto* inner =
            !isVersion7 && kind == "OD" ? KNyxCast<KNyxDocument>(destination.GetNyxObject()) : nullptr;
        if (inner)
            moves.emplace_back(source.GetNyxObject(), inner);
        else if (missing.Has(source, destination))
            destination.ConnectSrc(source);
        if (auto* character =
                destination.IsRoot() ? nullptr : KNyxCast<KNyxCharacter>(destination.GetNyxObject());
            character && destination == character->SourceObject)
            inputs.emplace_back(character, source.GetNyxObject());
    }
    // Whatever else is connected to a character takes the place of its input.
    for (const auto& [character, input] : inputs)
        character->SourceObject.SetSrcObject(input);
    // Last: what is connected to an object follows it into its document.
    for (const auto& [object, inner] : moves) {
        if (object && inner)
            MoveInto(*in.GetDocument(), *object, *inner);
    }
}

void ReadSettings(KRecordReader& in, KNyxScene& scene)
{
    if (!in.mOptions.globalSettings)
        return;
    if (auto section = in.OpenBlock("Version5"))
        ReadSceneSettings(in, scene);
}

void ReadSwitcher(KRecordReader& in, KNyxScene& scene)
{
    KNyxCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    if (!switcher || switcher->GetCameraNameCount() > 0)
        return;
    if (auto section = in.OpenBlock("Switcher"))
        kCameraSwitcherBody.read(in, *switcher);
}

} // namespace nyxsdk_cm_infra

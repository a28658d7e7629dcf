#include "nyxfilesdk/nyxioplugins/native/document_reader.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/scene_records.h"
#include "nyxfilesdk/scene/camera_switcher.h"
#include "nyxfilesdk/scene/global_settings.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/texture.h"

#include <algorithm>
#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

struct KClassName
{
    const char* name;
    const char* replacement;
};

/// Types of older files whose classes have other names today.
constexpr KClassName kOlderTypes[] = {
    {"KNyxProceduralGeometry", "HLVRProceduralGeometryDefinition"},
    {"ZUVGeometry", "HLVRProceduralGeometryDefinition"},
    {"KNyxEnvironment", "HLVREnvironmentDefinition"},
    {"KNyxSwatchScene", "HLVRSwatchSceneDefinition"},
};

/// Classes that make these objects when a host has registered them.
constexpr KClassName kSubstitutes[] = {
    {"KNyxTexture", "HLVRTextureDefinition"},
    {"KNyxLight", "HLVRLightDefinition"},
};

kNyxClassId FindReplacement(const KNyxSdkManager& manager, std::span<const KClassName> names,
                            const char* name)
{
    for (const KClassName& row : names) {
        if (std::string_view(row.name) == name)
            return manager.FindClass(row.replacement);
    }
    return {};
}

/// Always gives a class: objects of unknown ones keep their properties and connections in one made for them.
kNyxClassId FindOrRegisterClass(KNyxSdkManager& manager, const KString& type, const KString& subtype)
{
    const KString newName = type + "_" + subtype;
    for (const kNyxClassId& classId :
         {FindReplacement(manager, kOlderTypes, type), manager.FindClassForReading(type, subtype),
          manager.FindClass(subtype), manager.FindClass(type), manager.FindClass(newName)}) {
        if (classId.IsValid())
            return classId;
    }
    if (type == "Geometry")
        return manager.RegisterRuntimeNyxClass<KNyxGeometry>(newName, type, subtype);
    if (type == "NodeAttribute")
        return manager.RegisterRuntimeNyxClass<KNyxNodeAttribute>(newName, type, subtype);
    return manager.RegisterRuntimeNyxClass<KNyxTakeNodeContainer>(newName, type, subtype);
}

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

} // namespace

KDocumentReader::KDocumentReader(KNyx& file, KNyxDocument& document, KError& error)
    : mIn(file, *document.GetNyxSdkManager(), &document, error), mDocument(document)
{}

// Documents

bool KDocumentReader::ReadDocuments()
{
    auto section = mIn.OpenBlock("Documents");
    if (!section)
        return true;
    int count = 0;
    if (!mIn.Get("Count", count) || count < 1) {
        mIn.GetError().SetLastErrorID(KNyxReaderErrors::eFileCorrupted);
        return false;
    }
    long long id = 0;
    KString name, className;
    for (bool isFirst = true; auto block = mIn.OpenBlock("Document", id, name, className); isFirst = false) {
        mIn.mHead = {id, name, className, nullptr, nullptr};
        if (!ReadDocument(isFirst))
            return false;
    }
    return true;
}

/// The first one describes the document that is read, the others are made.
bool KDocumentReader::ReadDocument(bool isFirst)
{
    const KObjectHead& head = mIn.mHead;
    KNyxDocument* document = &mDocument;
    if (!isFirst) {
        const kNyxClassId classId = FindOrRegisterClass(mIn.GetManager(), head.subtype, "");
        document = KNyxCastOrDestroy<KNyxDocument>(
            KNyxCast<KNyxObject>(mIn.GetManager().CreateClass(classId, head.name)));
        if (!document)
            return false;
    }
    document->SetInitialName(head.name);
    mIn.AddObject(head.id, *document);

    long long rootId = -1;
    if (mIn.Get("RootNode", rootId) && rootId != -1) {
        auto* scene = KNyxCast<KNyxScene>(document);
        KNyxNode* root = scene ? scene->GetRootNode() : KNyxNode::Create(document, "RootNode");
        if (root)
            mIn.AddObject(rootId, *root);
    }
    ReadProperties(mIn, *document);
    ReadObjectFlags(mIn, *document);
    if (KNyxDocumentInfo* info = ReadSceneInfo(mIn))
        document->SetDocumentInfo(info);
    return true;
}

void KDocumentReader::ReadReferences()
{
    mReferences.Read(mIn);
    if (!mReferences.Resolve(mDocument))
        mIn.GetError().SetLastErrorID(KNyxReaderErrors::eUnidentifiedError);
}

void KDocumentReader::ReadDefinitions()
{
    auto section = mIn.OpenBlock("Definitions");
    if (!section)
        return;
    std::unordered_set<KString> known;
    while (auto record = mIn.Open("ObjectType")) {
        const KString type = mIn.Next<KString>();
        if (!known.insert(type).second)
            continue;
        mTypes.push_back(type);
        if (auto block = mIn.OpenBlock()) {
            KString className;
            while (auto properties = mIn.OpenBlock("PropertyTemplate", className))
                mTemplates.Read(mIn, className);
        }
    }
    OrderTypes(mTypes);
}

// Objects

void KDocumentReader::ReadObjects()
{
    // Older files tell here which cameras the scene switches between.
    KNyxScene* scene = mIn.GetScene();
    KNyxCameraSwitcher* switcher = scene ? scene->GetGlobalCameraSettings().GetCameraSwitcher() : nullptr;
    if (auto block = mIn.OpenBlock("Switcher"); block && switcher)
        kCameraSwitcherBody.read(mIn, *switcher);

    auto section = mIn.OpenBlock("Objects");
    if (!section)
        return;
    for (const KString& type : mTypes) {
        while (auto record = mIn.Open(type)) {
            ReadHead();
            if (auto block = mIn.OpenBlock())
                ReadObject(type);
        }
    }
}

void KDocumentReader::ReadHead()
{
    KObjectHead& head = mIn.mHead;
    head = {};
    mIn.Next(head.id);
    head.name = KNyxObject::StripPrefix(mIn.Next<KString>());
    mIn.Next(head.subtype);
    KString word = mIn.Next<KString>();
    if (word == "ReferenceTo") {
        head.original = mReferences.Find(mIn, mIn.Next<KString>());
        mIn.Next(word);
    }
    if (word == "Doc")
        head.document = KNyxCast<KNyxDocument>(mIn.FindObject(mIn.Next<long long>()));
    if (!head.document)
        head.document = &mDocument;
}

/// The record's block is open.
void KDocumentReader::ReadObject(const KString& type)
{
    const KObjectHead head = mIn.mHead;
    const KObjectKind* kind = FindObjectKind(type, head.subtype);
    if (kind && kind->flags & eSceneOnly && !KNyxCast<KNyxScene>(head.document)) {
        if (!(kind->flags & eElsePlain))
            return;
        kind = nullptr;
    }
    if (kind && !kind->className)
        return;
    if (kind && kind->flags & eNoHead) {
        kind->body->read(mIn, static_cast<KNyxScene*>(head.document)->GetGlobalSettings());
        return;
    }
    if (!MayTakeId(type))
        return;
    KNyxObject* object = CreateObject(FindClass(kind, type));
    if (!object)
        return;

    const bool isOfKind = kind && object->Is(mIn.GetManager().FindClass(kind->className));
    if (isOfKind && kind->body) {
        if (!kind->body->read(mIn, *object)) {
            if (object != head.original)
                object->Destroy();
            return;
        }
    } else {
        ReadProperties(mIn, *object);
        ReadObjectFlags(mIn, *object);
    }
    mIn.AddObject(head.id, *object);
    head.document->ConnectSrcObject(object);
    if (auto* node = KNyxCast<KNyxNode>(object))
        mNodes.push_back(node);
}

/// Older files have some materials twice, and layered textures as plain ones as well.
bool KDocumentReader::MayTakeId(const KString& type)
{
    if (mIn.mHead.id == 0)
        return type != "NodeAttribute"; // is that of the root node
    KNyxObject* former = mIn.FindObject(mIn.mHead.id);
    if (!former)
        return true;
    if (type == "LayeredTexture" && former->GetClassId() == KNyxTexture::ClassId) {
        mIn.RemoveObject(*former);
        former->Destroy();
    }
    return type != "Material";
}

kNyxClassId KDocumentReader::FindClass(const KObjectKind* kind, const KString& type)
{
    KNyxSdkManager& manager = mIn.GetManager();
    const KString& subtype = mIn.mHead.subtype;
    if (kind) {
        if (kind->body && kind->body->findClass)
            return kind->body->findClass(mIn);
        const kNyxClassId base = manager.FindClass(kind->className);
        if (const kNyxClassId substitute = FindReplacement(manager, kSubstitutes, kind->className);
            substitute.Is(base))
            return substitute;
        // A row for any subtype also stands for the classes below its own.
        const kNyxClassId named = kind->subtype ? base : manager.FindClassForReading(type, subtype);
        if (named.Is(base))
            return named;
        if (!base.Is(KNyxClassKind::eConstraint))
            return base;
    }
    return FindOrRegisterClass(manager, type, subtype);
}

/// Makes the object from the one that the record names, or a new one.
KNyxObject* KDocumentReader::CreateObject(const kNyxClassId& classId) const
{
    const KObjectHead& head = mIn.mHead;
    KNyxObject* object = nullptr;
    if (head.original && head.original->IsRuntime(classId)) {
        // What can't be loaded can't be copied either: then the original itself takes the place.
        const bool isLoaded = head.original->ContentIsLoaded() || head.original->ContentLoad();
        object = isLoaded ? head.original->Clone(nullptr, KNyxObject::eCloneInstance) : head.original;
        if (isLoaded && object)
            object->SetInitialName(head.name);
    } else {
        object = KNyxCast<KNyxObject>(mIn.GetManager().CreateClass(classId, head.name));
    }
    if (object)
        mTemplates.ApplyTo(*object);
    return object;
}

void KDocumentReader::ReadSceneSettings()
{
    if (!mIn.GetScene() ||
        !KNyxIOSettings::IOSettingsRef().GetBoolProp("Import|AdvOptGrp|FileFormat|Nyx|Global_Settings", true))
        return;
    if (auto section = mIn.OpenBlock("Version5"))
        nyxsdk_cm_infra::ReadSceneSettings(mIn, *mIn.GetScene());
}

// Connections

void KDocumentReader::ReadConnections()
{
    if (auto section = mIn.OpenBlock("Connections")) {
        while (auto record = mIn.Open("C"))
            Connect();
    }
    mIn.DoWorkAfterConnections();
}

/// A record names what its ends are, O for an object, D for a document, P for a property of an object and E
/// for the read document itself, and then the ends. One that names nothing known is passed over.
void KDocumentReader::Connect()
{
    constexpr std::string_view kKinds[] = {"OO", "OD", "PO", "OP", "PP", "EP"};
    const KString kind = mIn.Next<KString>();
    if (std::ranges::find(kKinds, kind.View()) == std::end(kKinds))
        return;
    auto nextEnd = [&](char end) {
        if (end == 'E')
            return mDocument.GetRootProperty();
        KNyxObject* object = mIn.FindObject(mIn.Next<long long>());
        if (end != 'P')
            return object ? object->GetRootProperty() : KNyxProperty();
        const KString name = mIn.Next<KString>();
        return object ? object->FindPropertyHierarchical(name) : KNyxProperty();
    };
    const KNyxProperty source = nextEnd(kind[0]);
    KNyxProperty destination = nextEnd(kind[1]);
    if (source.IsValid() && destination.IsValid() && !destination.IsConnectedSrc(source))
        destination.ConnectSrc(source);
}

} // namespace nyxsdk_cm_infra

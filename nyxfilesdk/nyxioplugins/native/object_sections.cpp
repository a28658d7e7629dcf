/*
 * Writes the definitions, the object records and the connections of a version 7 file from one
 * shared document content. The definitions count objects by type name and give each class's
 * default properties; the object records are sorted by pass, instance depth and place; the
 * connections list what leads into each member and its properties. Kinds are looked up once per
 * class and decide the pass, the export option and the record name. Producer cameras lie outside
 * the content's members, so each of the three sections adds them by a separate walk.
 */
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/nyxioplugins/native/nyx7_sections.h"
#include "nyxfilesdk/nyxioplugins/native/object_kinds.h"
#include "nyxfilesdk/scene/camera.h"
#include "nyxfilesdk/scene/global_settings.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>
#include <climits>
#include <tuple>

namespace nyxsdk_cm_infra
{
namespace
{

/// Objects with it are counted nowhere and have no connections into them.
constexpr unsigned kUncountedFlag = 1;

/// An object's place among the records: the least comes first.
struct KWrittenObject
{
    KNyxObject* object;
    // Null for a class without a known kind.
    const KObjectKind* kind;
    std::tuple<int, int, ptrdiff_t> order; // its pass, how often it is an instance of an instance, its place
};

/// Finds the kinds of objects, each class once.
class KKinds
{
public:
    struct KFound
    {
        const KObjectKind* kind = nullptr;
        bool isOn = true; // the option of the kind
    };
    // The reference stays valid while other classes are added, as the map doesn't move its
    // elements.
    const KFound& Find(const KNyxObject& object)
    {
        const kNyxClassId classId = object.GetRuntimeClassId();
        auto [found, isNew] = mKinds.try_emplace(classId.GetClassIdInfo());
        if (isNew) {
            const KObjectKind* kind = FindObjectKind(classId);
            // A class without a kind, or a kind without an option, counts as switched on.
            found->second = {kind, !kind || !kind->option || IsExportOptionOn(kind->option)};
        }
        return found->second;
    }

private:
    std::unordered_map<const KNyxClassIdInfo*, KFound> mKinds;
};

// Gives 0 for an object that is no instance, 1 for an instance of it and 2 for an instance of that
// instance. Sorting by this puts originals before their instances within a pass.
int GetInstanceDepth(const KNyxObject& object)
{
    int depth = 0;
    for (const KNyxObject* next = object.GetReferenceTo(); next; next = next->GetReferenceTo())
        ++depth;
    return depth;
}

/// The root nodes of scenes go without saying.
bool IsRootNode(const KNyxObject& object, const KNyxDocument* document)
{
    const auto* scene = KNyxCast<KNyxScene>(document);
    return scene && scene->GetRootNode() == &object;
}

/// The producer cameras belong to no document. Their nodes are written always; they themselves only when they
/// have been changed.
template <class Function>
void ForEachProducerCamera(const KRecordWriter& out, Function function)
{
    // Only a scene has camera settings to ask.
    if (!out.GetScene())
        return;
    const KNyxGlobalCameraSettings& settings = out.GetScene()->GetGlobalCameraSettings();
    for (KNyxCamera* camera : {settings.GetCameraProducerPerspective(), settings.GetCameraProducerTop(),
                               settings.GetCameraProducerBottom(), settings.GetCameraProducerFront(),
                               settings.GetCameraProducerBack(), settings.GetCameraProducerRight(),
                               settings.GetCameraProducerLeft()}) {
        // A camera that is missing or has no node is passed over.
        if (KNyxNode* node = camera ? camera->GetNode() : nullptr)
            function(*camera, *node, settings.IsChanged(*camera));
    }
}

std::vector<KWrittenObject> OrderObjects(const KRecordWriter& out, const KDocumentContent& content)
{
    std::vector<KWrittenObject> objects;
    KKinds kinds;
    ptrdiff_t place = 0;
    auto add = [&](KNyxObject& object, const KNyxDocument* document, int depth) {
        const auto [kind, isOn] = kinds.Find(object);
        // Objects of unknown kind go last. A kind may have different passes for scenes and for
        // other documents, and pass 0 means that it isn't written.
        const int pass = !kind            ? KObjectKind::kLastPass
                         : out.GetScene() ? kind->scenePass
                                          : kind->documentPass;
        const unsigned flags = kind ? kind->flags : 0;
        // Export options count only for scenes. Kinds with eNoHead are written only for the
        // document being exported, not for inner ones. The uncounted flag keeps an object out only
        // in the last pass; in an earlier pass its record is still written.
        const bool isLeftOut = pass == 0 || (out.GetScene() && !isOn) ||
                               (flags & eNoHead && document != &out.GetDocument()) ||
                               (pass == KObjectKind::kLastPass && object.GetObjectFlags() & kUncountedFlag);
        // Left-out objects use up a place too, which does no harm because only the order of the
        // places matters.
        ++place;
        if (!isLeftOut)
            objects.push_back({&object, kind, {pass, depth, flags & eInOrder ? place : -place}});
    };

    for (KNyxObject* member : content.GetMembers()) {
        const KNyxDocument* document = content.FindDocument(member);
        if (!IsRootNode(*member, document))
            add(*member, document, GetInstanceDepth(*member));
    }
    ForEachProducerCamera(out, [&](KNyxCamera& camera, KNyxNode& node, bool isChanged) {
        // The greatest depth puts the producer cameras after all members of the same pass. Having
        // no document, they are also left out if their kind has eNoHead.
        add(node, nullptr, INT_MAX);
        if (isChanged)
            add(camera, nullptr, INT_MAX);
    });
    // Within one pass and depth, objects come out in reverse unless their kind has eInOrder.
    // Members at places 1, 2 and 3 get -1, -2 and -3, so the third is written first; with eInOrder
    // they stay 1, 2, 3.
    std::ranges::sort(objects, {}, &KWrittenObject::order);
    return objects;
}

// Definitions

struct KObjectType
{
    KString name;
    kNyxClassId classId; // of its first object
    int count = 0;
};

// Counts objects by type name. Several classes may share a name, so a class leads to an index in
// the list and the count is kept there.
class KObjectTypes
{
public:
    void Add(const KNyxObject& object)
    {
        const kNyxClassId classId = object.GetRuntimeClassId();
        // The type name is worked out only for the first object of a class; later ones reuse the
        // index.
        auto [found, isNew] = mByClass.try_emplace(classId.GetClassIdInfo());
        if (isNew)
            found->second = Find(classId.GetNyxFileTypeName(true), classId);
        ++mTypes[found->second].count;
        // Readers pass over records of names that are not defined.
        const KObjectKind* kind = mKinds.Find(object).kind;
        // The record may bear another name than the class's type. Three objects of type A that are
        // recorded as B give A a count of 3 and B a count of 3 as well.
        if (kind && kind->type && mTypes[found->second].name != kind->type)
            mOtherNames[kind->type]++;
    }
    // Call it once, after the last Add, because it moves the list out.
    std::vector<KObjectType> Finish()
    {
        for (const auto& [name, count] : mOtherNames) {
            const size_t type = Find(name, {});
            // A name that already has objects of its own keeps their count. A name found only here
            // gets an entry without a class, and so no template.
            if (mTypes[type].count == 0)
                mTypes[type].count = count;
        }
        return std::move(mTypes);
    }

private:
    // Returns an index, since pointers into the list would not survive its growth. The class is
    // stored only when the name is new.
    size_t Find(const KString& name, const kNyxClassId& classId)
    {
        auto [found, isNew] = mByName.try_emplace(name, mTypes.size());
        if (isNew)
            mTypes.push_back({name, classId});
        return found->second;
    }

    std::vector<KObjectType> mTypes;
    std::unordered_map<KString, size_t> mByName;
    std::unordered_map<const KNyxClassIdInfo*, size_t> mByClass;
    std::unordered_map<const char*, int> mOtherNames;
    KKinds mKinds;
};

/// What objects of the class have unless they say otherwise.
void WriteTemplate(KRecordWriter& out, const kNyxClassId& classId)
{
    const KNyxPropertyHandle* root = classId.GetRootClassDefaultPropertyHandle();
    const KNyxProperty defaults = root ? *root : KNyxPropertyHandle();
    KNyxProperty property = defaults.GetFirstDescendent();
    // A class without default properties gets no template block at all.
    if (!property.IsValid())
        return;
    auto block = out.OpenBlock("PropertyTemplate", classId.GetName());
    auto properties = out.OpenBlock(kProperties);
    for (; property.IsValid(); property = defaults.GetNextDescendent(property))
        WriteProperty(out, property);
    out.AddTemplate(classId.GetNyxFileTypeName(true));
}

bool HasTemplate(const kNyxClassId& classId)
{
    // The class is invalid for names that only Finish has added.
    return classId.IsValid() && !classId.Is(KNyxDocument::ClassId) &&
           !classId.Is(KNyxDocumentInfo::ClassId) && !classId.Is(KNyxGlobalSettings::ClassId);
}

// Connections

/// Everything that is connected into the object and its properties.
void WriteConnectionsInto(KRecordWriter& out, const KDocumentContent& content, KNyxObject& object,
                          bool withAttributes)
{
    KNyxDocument* document = content.FindDocument(&object);
    const KNyxProperty& root = object.GetRootProperty();
    const bool isDocument = object.GetClassId().Is(KNyxClassKind::eDocument);
    // A document is connected to the one that holds it. The loop below then runs zero times, so
    // its object sources are not listed here.
    if (isDocument)
        out.Put("C", "OO", &object, document);
    for (int i = 0, count = isDocument ? 0 : root.GetSrcCount(); i < count; ++i) {
        const KNyxProperty source = root.GetSrc(i);
        KNyxObject* owner = source.GetNyxObject();
        // Property sources wait for the last loop. Connections of the object to itself and from
        // another document are dropped, as are attributes of nodes when the "Model" option is off.
        const bool isLeftOut =
            !source.IsRoot() || owner == &object || content.FindDocument(owner) != document ||
            (!withAttributes && owner->Is(KNyxNodeAttribute::ClassId) && object.Is(KNyxNode::ClassId));
        if (!isLeftOut)
            out.Put("C", "OO", owner, &object);
    }

    KNyxPropertyPage& page = *object.GetPropertyHandle().GetPage();
    // Visits only properties that have connections, until -1 ends the walk.
    for (int id = page.GetNextConnected(0); id != -1; id = page.GetNextConnected(id)) {
        const KNyxProperty property(KNyxPropertyHandle(&page, id));
        const KString name = property.GetHierarchicalName();
        const int count = property.GetSrcCount();
        // The sources are walked twice, so that all properties leading into this one come before
        // all objects leading into it.
        for (int i = 0; i < count; ++i) {
            const KNyxProperty source = property.GetSrc(i);
            if (!source.IsRoot() && source.GetNyxObject())
                out.Put("C", "PP", source.GetNyxObject(), source.GetHierarchicalName(), &object, name);
        }
        for (int i = 0; i < count; ++i) {
            const KNyxProperty source = property.GetSrc(i);
            if (!source.IsRoot() || !source.GetNyxObject())
                continue;
            // A connection from the object's own document names only the target.
            if (source.GetNyxObject() == document)
                out.Put("C", "EP", &object, name);
            else
                out.Put("C", "OP", source.GetNyxObject(), &object, name);
        }
    }
    // Properties that lead into the object itself come last, after everything that leads into its
    // properties.
    for (int i = 0, count = root.GetSrcCount(); i < count; ++i) {
        const KNyxProperty source = root.GetSrc(i);
        if (!source.IsRoot() && source.GetNyxObject())
            out.Put("C", "PO", source.GetNyxObject(), source.GetHierarchicalName(), &object);
    }
}

} // namespace

void WriteDefinitions(KRecordWriter& out, const KDocumentContent& content)
{
    KObjectTypes found;
    int total = 0;
    // The total counts objects, so it can be less than the sum of the type counts when records
    // bear a second name.
    auto add = [&](const KNyxObject& object) {
        found.Add(object);
        ++total;
    };
    for (const KNyxObject* member : content.GetMembers()) {
        // Inner documents and root nodes are not counted either.
        const bool isCounted = !(member->GetObjectFlags() & kUncountedFlag) &&
                               !member->GetClassId().Is(KNyxClassKind::eDocument) &&
                               !IsRootNode(*member, content.FindDocument(member));
        if (isCounted)
            add(*member);
    }
    ForEachProducerCamera(out, [&](KNyxCamera& camera, KNyxNode& node, bool isChanged) {
        // The camera and its node are counted together or not at all.
        if (isChanged) {
            add(camera);
            add(node);
        }
    });

    out.PutHeadline("Object definitions");
    auto section = out.OpenBlock("Definitions");
    out.Put("Version", 100);
    // The total stands before the types in the file, which is why all members are counted first.
    out.Put("Count", total);
    for (const KObjectType& type : found.Finish()) {
        auto block = out.OpenBlock("ObjectType", type.name);
        out.Put("Count", type.count);
        if (HasTemplate(type.classId))
            WriteTemplate(out, type.classId);
    }
}

void WriteObjects(KRecordWriter& out, const KDocumentContent& content)
{
    out.PutHeadline("Object properties");
    auto section = out.OpenBlock("Objects");
    for (const KWrittenObject& next : OrderObjects(out, content))
        WriteObject(out, *next.object, next.kind);
}

void WriteConnections(KRecordWriter& out, const KDocumentContent& content)
{
    // Asked once, as the answer is the same for all members.
    const bool withAttributes = IsExportOptionOn("Model");
    out.PutHeadline("Object connections");
    auto section = out.OpenBlock("Connections");
    for (KNyxObject* member : content.GetMembers()) {
        if (!(member->GetObjectFlags() & kUncountedFlag))
            WriteConnectionsInto(out, content, *member, withAttributes);
    }
    ForEachProducerCamera(out, [&](KNyxCamera& camera, KNyxNode& node, bool isChanged) {
        // An unchanged camera has no record that this line could name.
        if (isChanged)
            out.Put("C", "OO", &camera, &node);
    });
}

} // namespace nyxsdk_cm_infra

/*
 * Writes the block that announces how many objects of each type the file has and which default
 * properties their classes have. CountClasses counts the objects by class, GetTypes gathers the
 * classes under their type names, and OrderTypes arranges these for files before version 7.
 * WriteDefinitions then writes the total and one block per type, with the templates of its classes
 * inside. Each written template is also reported to the record writer.
 */
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

struct KClassCount
{
    kNyxClassId classId;
    int count = 0;
};

/// In the order in which they are met.
std::vector<KClassCount> CountClasses(KRecordWriter& out, const KDocumentContent& content)
{
    std::vector<KClassCount> classes;
    std::unordered_map<const KNyxClassIdInfo*, size_t> places;
    auto count = [&](const KNyxObject& object) {
        const kNyxClassId classId = object.GetRuntimeClassId();
        // A new class gets the index that its entry is about to have, so the third one gets 2; a
        // known class keeps its place. Indices stay right when the vector grows, where pointers
        // would not.
        auto [place, isNew] = places.try_emplace(classId.GetClassIdInfo(), classes.size());
        if (isNew)
            classes.push_back({classId});
        ++classes[place->second].count;
    };
    const bool isVersion7 = out.Is(eVersion7);
    // Before version 7 the document info is counted here, ahead of the members, and is therefore
    // excluded among them below.
    const KNyxDocumentInfo* info = isVersion7 ? nullptr : out.GetDocument().GetDocumentInfo();
    if (info)
        count(*info);
    for (const auto [member, document] : content.GetMembers()) {
        // Version 7 leaves out documents and the root node of the member's own document. Earlier
        // versions leave out the info, the root node of the written document and attributes that
        // are held inside a node.
        const bool isElsewhere =
            isVersion7
                ? member->GetClassId().Is(KNyxClassKind::eDocument) || IsRootNode(*member, document)
                : member == info || IsRootNode(*member, &out.GetDocument()) || FindHoldingNode(out, *member);
        if (!IsUnsaved(*member) && !isElsewhere)
            count(*member);
    }
    for (const auto& [node, changedCamera] : content.GetProducers()) {
        // Version 7 counts a producer only if its camera was changed, and then both camera and
        // node; earlier versions count just the node, changed or not. Of 7 producers with 2
        // changed, version 7 counts 4 objects and the others 7.
        if (changedCamera && isVersion7)
            count(*changedCamera);
        if (changedCamera || !isVersion7)
            count(*node);
    }
    return classes;
}

struct KObjectType
{
    std::string_view name;
    kNyxClassId classId; // of its first object; none for a name that no class has as its type
    int count = 0;
    std::vector<kNyxClassId> classes = {}; // that have the name as their type
};

// The names are views, not copies, so the strings behind them must outlive the result.
std::vector<KObjectType> GetTypes(std::span<const KClassCount> classes, ELayout layout)
{
    std::vector<KObjectType> types;
    std::unordered_map<std::string_view, size_t> places;
    // The returned reference holds only until the next call, which may make the vector grow.
    auto find = [&](const char* name, const kNyxClassId& classId) -> KObjectType& {
        auto [place, isNew] = places.try_emplace(name, types.size());
        if (isNew)
            types.push_back({name, classId});
        return types[place->second];
    };
    for (const auto& [classId, count] : classes) {
        KObjectType& type = find(classId.GetNyxFileTypeName(true), classId);
        type.count += count;
        type.classes.push_back(classId);
    }
    // Readers pass over records of names that are not defined. Those of clusters are not named by their type.
    for (const auto& [classId, count] : classes) {
        // If 3 objects of a class are recorded under a name that is no type, that name gets an
        // entry of its own with count 3 and no classes. A name that is already a type keeps its
        // count, so nothing is added twice to it.
        KObjectType& type = find(GetRecordName(FindObjectKind(classId, layout), classId), {});
        if (!type.classId.IsValid())
            type.count += count;
    }
    return types;
}

/// Programs of version 6 read the objects in the order of their types.
void OrderTypes(std::vector<KObjectType>& types)
{
    auto move = [&](std::string_view name, size_t place) {
        if (auto found = std::ranges::find(types, name, &KObjectType::name); found != types.end()) {
            // Copied before the erasure, which invalidates the iterator. The place is capped
            // because the list is now one shorter: of two types, "Video" asks for place 3 and
            // lands at 1, the end.
            const KObjectType type = *found;
            types.erase(found);
            types.insert(types.begin() + ptrdiff_t(std::min(place, types.size())), type);
        }
    };
    for (size_t place = 0; const char* name : {"Model", "Material", "Texture", "Video"})
        move(name, place++);
    // Each name goes behind the one moved before it, so "Folder" ends up last if it is present.
    for (const char* name : {"Constraint", "TimelineX", "TimelineXTrack", "Clip", "Folder"})
        move(name, types.size());
}

bool HasTemplate(const kNyxClassId& classId)
{
    return classId.IsValid() && !classId.Is(KNyxDocumentInfo::ClassId) &&
           !classId.Is(KNyxGlobalSettings::ClassId);
}

/// What objects of the class have unless they say otherwise.
void WriteTemplate(KRecordWriter& out, const kNyxClassId& classId)
{
    // A class without default properties yields an invalid first property and leaves before a
    // block is opened, so no empty template is written or reported.
    const KNyxPropertyHandle* root = classId.GetRootClassDefaultPropertyHandle();
    const KNyxProperty defaults = root ? *root : KNyxPropertyHandle();
    KNyxProperty property = defaults.GetFirstDescendent();
    if (!property.IsValid())
        return;
    auto block = out.OpenBlock("PropertyTemplate", classId.GetName());
    auto properties = out.OpenBlock(GetPropertyBlockName(out));
    for (; property.IsValid(); property = defaults.GetNextDescendent(property))
        WriteProperty(out, property,
                      !out.Is(eVersion7) && classId.Is(KNyxNodeAttribute::ClassId) ? eOfAttribute
                                                                                   : eOfObject);
    out.AddTemplate(classId);
}

/// Attributes inside models have no type of their own.
void WriteAttributeTemplates(KRecordWriter& out, const KDocumentContent& content)
{
    std::unordered_set<const KNyxClassIdInfo*> written;
    for (const KDocumentContent::KMember& member : content.GetMembers()) {
        const kNyxClassId classId = member.object->GetRuntimeClassId();
        // The class is marked as written only when the attribute is held by a node, so a free
        // attribute met earlier does not suppress the template.
        if (FindHoldingNode(out, *member.object) && written.insert(classId.GetClassIdInfo()).second)
            WriteTemplate(out, classId);
    }
}

} // namespace

void WriteDefinitions(KRecordWriter& out, const KDocumentContent& content)
{
    const std::vector<KClassCount> classes = CountClasses(out, content);
    std::vector<KObjectType> types = GetTypes(classes, out.GetLayout());
    const bool isVersion7 = out.Is(eVersion7);
    if (!isVersion7)
        OrderTypes(types);
    // Added after the ordering, so the plugins stand behind all other types.
    const int pluginCount = isVersion7 ? 0 : out.GetDocument().GetNyxSdkManager()->GetPluginCount();
    if (pluginCount > 0)
        types.push_back({"PluginParameters", {}, pluginCount});
    // With 3 plugins and 10 objects the total is 11, while the block of the plugins says 3. The
    // sum runs over classes, not types, because the same objects may stand under two type names.
    int total = pluginCount > 0; // they count as one
    for (const KClassCount& next : classes)
        total += next.count;

    out.PutHeadline("Object definitions");
    auto section = out.OpenBlock("Definitions");
    out.Put("Version", 100);
    out.Put("Count", total);
    for (const KObjectType& type : types) {
        auto block = out.OpenBlock("ObjectType", KString(type.name));
        out.Put("Count", type.count);
        for (const kNyxClassId& classId : type.classes) {
            if (HasTemplate(classId) && (isVersion7 || out.mTarget.hasTemplates))
                WriteTemplate(out, classId);
        }
        if (out.mTarget.hasTemplates && type.name == "Model")
            WriteAttributeTemplates(out, content);
    }
}

} // namespace nyxsdk_cm_infra

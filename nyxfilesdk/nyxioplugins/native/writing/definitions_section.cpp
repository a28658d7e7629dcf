#include "nyxfilesdk/documents/document_info.h"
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
std::vector<KClassCount> CountClasses(const KDocumentContent& content)
{
    std::vector<KClassCount> classes;
    std::unordered_map<const KNyxClassIdInfo*, size_t> places;
    auto count = [&](const KNyxObject& object) {
        const kNyxClassId classId = object.GetRuntimeClassId();
        auto [place, isNew] = places.try_emplace(classId.GetClassIdInfo(), classes.size());
        if (isNew)
            classes.push_back({classId});
        ++classes[place->second].count;
    };
    for (const auto [member, document] : content.GetMembers()) {
        if (!IsUnsaved(*member) && !member->GetClassId().Is(KNyxClassKind::eDocument) &&
            !IsRootNode(*member, document))
            count(*member);
    }
    for (const auto& [node, changedCamera] : content.GetProducers()) {
        if (changedCamera) {
            count(*changedCamera);
            count(*node);
        }
    }
    return classes;
}

struct KObjectType
{
    std::string_view name;
    kNyxClassId classId; // of its first object; none for a name that no class has as its type
    int count = 0;
};

std::vector<KObjectType> GetTypes(std::span<const KClassCount> classes, ELayout layout)
{
    std::vector<KObjectType> types;
    std::unordered_map<std::string_view, size_t> places;
    auto find = [&](const char* name, const kNyxClassId& classId) -> KObjectType& {
        auto [place, isNew] = places.try_emplace(name, types.size());
        if (isNew)
            types.push_back({name, classId});
        return types[place->second];
    };
    for (const auto& [classId, count] : classes)
        find(classId.GetNyxFileTypeName(true), classId).count += count;
    // Readers pass over records of names that are not defined. Those of clusters are not named by their type.
    for (const auto& [classId, count] : classes) {
        KObjectType& type = find(GetRecordName(FindObjectKind(classId, layout), classId), {});
        if (!type.classId.IsValid())
            type.count += count;
    }
    return types;
}

bool HasTemplate(const kNyxClassId& classId)
{
    return classId.IsValid() && !classId.Is(KNyxDocumentInfo::ClassId) &&
           !classId.Is(KNyxGlobalSettings::ClassId);
}

/// What objects of the class have unless they say otherwise.
void WriteTemplate(KRecordWriter& out, const kNyxClassId& classId)
{
    const KNyxPropertyHandle* root = classId.GetRootClassDefaultPropertyHandle();
    const KNyxProperty defaults = root ? *root : KNyxPropertyHandle();
    KNyxProperty property = defaults.GetFirstDescendent();
    if (!property.IsValid())
        return;
    auto block = out.OpenBlock("PropertyTemplate", classId.GetName());
    auto properties = out.OpenBlock(kProperties);
    for (; property.IsValid(); property = defaults.GetNextDescendent(property))
        WriteProperty(out, property);
    out.AddTemplate(classId.GetNyxFileTypeName(true));
}

} // namespace

void WriteDefinitions(KRecordWriter& out, const KDocumentContent& content)
{
    const std::vector<KClassCount> classes = CountClasses(content);
    int total = 0;
    for (const KClassCount& next : classes)
        total += next.count;

    out.PutHeadline("Object definitions");
    auto section = out.OpenBlock("Definitions");
    out.Put("Version", 100);
    out.Put("Count", total);
    for (const KObjectType& type : GetTypes(classes, out.GetLayout())) {
        auto block = out.OpenBlock("ObjectType", KString(type.name));
        out.Put("Count", type.count);
        if (HasTemplate(type.classId))
            WriteTemplate(out, type.classId);
    }
}

} // namespace nyxsdk_cm_infra

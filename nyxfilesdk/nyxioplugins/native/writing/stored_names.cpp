/*
 * Gives the objects of a file before version 7 their unique stored names, and turns stored names
 * back into own names. The KStoredNames constructor sorts the members by class into turns and
 * names one turn after the other against a single set of taken names, so an earlier object keeps a
 * plain name and a later one of the same name gets a mark. TakeMarksOff serves both directions:
 * DecodeStoredName reads with it, and MakeUnique asks it whether a name would survive the reading.
 * A change to it therefore also changes what is written.
 */
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_tables.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "nyxfilesdk/utilities/renaming/format_renaming.h"
#include "nyxfilesdk/utilities/renaming/renaming_marks.h"
#include "nyxfilesdk/utilities/renaming/unique_names.h"

#include <algorithm>
#include <array>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kMark = KNyxRenamingStrategyUtilities::kDuplicateMark;
/// No count begins with 0. This one says that all before it is the name, whatever looks like a mark there.
constexpr std::string_view kLastMark = "_ncl1_0";

/// The classes whose names programs mark in all ways, in the order in which they get their names.
const kNyxClassId* const kMarkedClasses[] = {
    &KNyxNode::ClassId,           &KNyxNodeAttribute::ClassId,   &KNyxPose::ClassId,
    &KNyxGlobalSettings::ClassId, &KNyxSurfaceMaterial::ClassId, &KNyxTexture::ClassId,
    &KNyxVideo::ClassId,          &KNyxDeformer::ClassId,        &KNyxSubDeformer::ClassId,
    &KNyxConstraint::ClassId};
// The turn behind all marked classes. GetTurn returns it for a class that matches none, since the
// search then ends at the end of the table.
constexpr size_t kOtherClasses = std::size(kMarkedClasses);

size_t GetTurn(const kNyxClassId& classId)
{
    auto isMeant = [&](const kNyxClassId* marked) { return classId.Is(*marked); };
    // The first match wins, so for a class that is derived from two entries the order of the table
    // decides.
    return size_t(std::ranges::find_if(kMarkedClasses, isMeant) - kMarkedClasses);
}

KString TakeMarksOff(std::string_view name, bool hasAllMarks)
{
    // Only the last mark counts, and only digits may follow it. This shortcut takes a mark at the
    // very start, which leaves an empty name, or one whose count begins with 0:
    // "lamp_ncl1_2_ncl1_01" gives "lamp_ncl1_2", and the inner mark stays as part of the name.
    // Other names go on to the decoding below.
    const size_t last = name.rfind(kMark);
    if (last != name.npos && (last == 0 || name.substr(last).starts_with(kLastMark)) &&
        std::ranges::all_of(name.substr(last + kMark.size()), IsAsciiDigit))
        return KString(name.substr(0, last));
    KString result(name);
    if (hasAllMarks && name.find_first_of("_(") != name.npos) {
        KName decoded(result);
        KNyxRenamingStrategyNyx6().DecodeString(decoded);
        return decoded.GetCurrentName();
    }
    if (last != name.npos)
        KNyxRenamingStrategyUtilities::DecodeDuplicate(result);
    return result;
}

KString GetName(const KDocumentContent& content, const KNyxObject& object, int attributeNumber)
{
    // An object's own name comes first. A nameless attribute or deformer takes the name of its
    // node, and an attribute without a node a number. That number is the position in the turn and
    // counts named objects too: the third attribute becomes "NodeAttribute 2" even if the first
    // two have names.
    if (const char* name = content.GetName(object); *name || !IsNamedAfterNode(object))
        return name;
    const auto* attribute = KNyxCast<KNyxNodeAttribute>(&object);
    return attribute && !attribute->GetNode() ? KString("NodeAttribute ") + attributeNumber
                                              : GetNameFromNode(object);
}

KString MakeUnique(KUniqueNames& taken, const KString& name, bool hasAllMarks, bool mayBeEmpty)
{
    // A name can be stored as it is only if reading gives back the same text. One that already
    // looks marked would lose its end, so it gets a further mark even when nobody else has it.
    const bool comesBack = TakeMarksOff(name, hasAllMarks) == name && (mayBeEmpty || !name.IsEmpty());
    if (comesBack && !taken.Find(name, KUniqueNames::eExactCase)) {
        taken.Add(name);
        return name;
    }
    // With "_ncl" anywhere in the name the added mark has to be the one with 0, or the reader
    // would go on to decode the name itself.
    const bool looksMarked = name.View().find("_ncl") != std::string_view::npos;
    return taken.AddNumbered(name, (looksMarked ? kLastMark : kMark).data(), KUniqueNames::eExactCase);
}

/// The node of a switcher outside the hierarchy, which the early layout knows by one fixed name alone.
const KNyxNode* FindLooseSwitcher(KNyxDocument& document)
{
    auto* scene = KNyxCast<KNyxScene>(&document);
    const KNyxCameraSwitcher* switcher =
        scene ? scene->GetGlobalCameraSettings().GetCameraSwitcher() : nullptr;
    const KNyxNode* node = switcher ? switcher->GetNode() : nullptr;
    return node && !node->GetParent() ? node : nullptr;
}

} // namespace

KStoredNames::KStoredNames(const KDocumentContent& content, ELayout layout)
{
    KNyxDocument* const written = content.GetDocuments().front();
    std::unordered_map<const KNyxDocument*, KString> paths = {{written, ""}};
    // The path of an inner document extends that of the document around it, as in "a::b::" for b
    // inside a. This needs the outer document earlier in the list, since a path not yet made
    // counts as empty.
    for (const KNyxDocument* inner : content.GetDocuments().subspan(1))
        paths[inner] = paths[content.FindDocument(inner)] + inner->GetName() + "::";

    // One list for each marked class and a last one for all others.
    std::array<std::vector<KDocumentContent::KMember>, kOtherClasses + 1> turns;
    // Readers know the producer cameras by their names.
    for (const KDocumentContent::KProducer& producer : content.GetProducers()) {
        // Ahead of the members, so that a node of the same name gets the mark and not the producer
        // camera.
        turns[0].push_back({producer.node, written});
        // A camera that a written document holds comes with the members below and would be named
        // twice if it were added here too.
        if (KNyxCamera* camera = producer.node->GetCamera(); !content.FindDocument(camera))
            turns[1].push_back({camera, written});
    }
    // Remembers the turn of each class, so that the table is searched once for a class and not for
    // each object.
    std::unordered_map<const KNyxClassIdInfo*, size_t> classTurns;
    for (const KDocumentContent::KMember& member : content.GetMembers()) {
        const kNyxClassId classId = member.object->GetClassId();
        if (IsRootNode(*member.object, written)) {
            mByObject[member.object] = kStoredRootName;
        } else if (!classId.Is(KNyxShape::ClassId) && !classId.Is(KNyxDocumentInfo::ClassId)) {
            // Shapes and document infos don't get here. They have no entry, and Get returns the
            // empty name for them.
            auto [turn, isNew] = classTurns.try_emplace(classId.GetClassIdInfo());
            if (isNew)
                turn->second = GetTurn(classId);
            turns[turn->second].push_back(member);
        }
    }

    KUniqueNames taken;
    // Taken names have no class prefix, so an object of any class that is called "Scene" gets a
    // mark.
    taken.Add(KNyxObject::StripPrefix(kStoredRootName));
    mByObject.reserve(content.GetMembers().size());
    if (const KNyxNode* switcher = layout == eEarly5 ? FindLooseSwitcher(*written) : nullptr) {
        // It leaves its turn, since the loop below would replace the fixed name. As that name is
        // taken before the loop starts, another object called the same gets a mark.
        std::erase_if(turns[0], [&](const auto& member) { return member.object == switcher; });
        taken.Add("Camera Switcher");
        mByObject[switcher] = "Model::Camera Switcher";
    }
    for (size_t turn = 0; turn < turns.size(); ++turn) {
        for (int number = 0; const auto [object, document] : turns[turn]) {
            // The path is part of the name that has to be unique, so "lamp" in the outer document
            // and "props::lamp" need no marks. An empty name is possible only in version 6 and
            // with a class prefix, and only once: the next one finds it taken and is numbered.
            const KString name = MakeUnique(taken, paths[document] + GetName(content, *object, number++),
                                            turn != kOtherClasses,
                                            layout == eVersion6 && !object->GetNameSpacePrefix().IsEmpty());
            mByObject[object] = WithClassPrefix(*object, name);
        }
    }
}

bool IsNamedAfterNode(const KNyxObject& object)
{
    return !*object.GetName() && (object.Is(KNyxNodeAttribute::ClassId) || object.Is(KNyxDeformer::ClassId) ||
                                  object.Is(KNyxSubDeformer::ClassId));
}

KString DecodeStoredName(const char* storedName, const kNyxClassId& classId)
{
    // The class must be the one the object was written with, because it decides whether all kinds
    // of marks are decoded or only those of duplicates.
    return TakeMarksOff(KNyxObject::StripPrefix(storedName), GetTurn(classId) != kOtherClasses);
}

KString WithClassPrefix(const KNyxObject& object, const KString& name)
{
    const KString prefix = object.GetNameSpacePrefix();
    return prefix.IsEmpty() ? WithPrefix(name) : prefix + name;
}

} // namespace nyxsdk_cm_infra

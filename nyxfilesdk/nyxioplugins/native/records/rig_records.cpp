/*
 * Turns weighted maps between control points, skins, clusters and constraints into file records
 * and back. Each kind has a table whose entries pair a name with a writer and a reader, and the
 * bodies at the end wrap these tables for the rest of the plugin. Where the stored form differs
 * from what the object holds, the entry has functions of its own, for instance for matrices
 * relative to the link. A constraint's record is finished only after the connections are made,
 * since some of its values belong to sources that are not known while the record is read.
 */
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/scene/constraints/constraint_parent.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>

// Deformers, maps between control points, and constraints.

namespace nyxsdk_cm_infra
{
namespace
{

// Weighted maps

void WriteMapping(KRecordWriter& out, const char* name, KNyxGeometryWeightedMap& map)
{
    using enum KNyxWeightedMapping::ESet;
    // Without a mapping both counts are written as 0 and the loop has nothing to do. ReadMapping
    // takes such counts to mean that there is nothing to create.
    const KNyxWeightedMapping* mapping = map.GetValues();
    const int sourceCount = mapping ? mapping->GetElementCount(eSource) : 0;
    out.Put("SourceCount", sourceCount);
    out.Put("DestinationCount", mapping ? mapping->GetElementCount(eDestination) : 0);
    for (int source = 0; source < sourceCount; ++source) {
        const int count = mapping->GetRelationCount(eSource, source);
        // Every record starts with its source index, so sources without relations can be left out
        // and the gaps do no harm.
        if (count == 0)
            continue;
        out.GetFile().FieldWriteBegin(name);
        // Source 3 with weight 0.25 to destination 7 and 0.75 to destination 9 becomes 3, 2, 7,
        // 0.25, 9, 0.75.
        out.Add(source);
        out.Add(count);
        for (int i = 0; i < count; ++i) {
            const KNyxWeightedMapping::KElement& relation = mapping->GetRelation(eSource, source, i);
            out.Add(relation.mIndex);
            out.Add(relation.mWeight);
        }
        out.GetFile().FieldWriteEnd();
    }
}

// One relation as the file has it, held back until the size of the whole map has proved plausible.
struct KRelation
{
    int source;
    int destination;
    double weight;
};

// Gathers the relations first and creates the mapping last, so every early return leaves the map
// with the values it had before.
void ReadMapping(KRecordReader& in, const char* name, KNyxGeometryWeightedMap& map)
{
    int sourceCount = 0, destinationCount = 0;
    in.Get("SourceCount", sourceCount);
    in.Get("DestinationCount", destinationCount);
    if (sourceCount < 1 || destinationCount < 1)
        return;
    std::vector<KRelation> relations;
    while (auto record = in.Open(name)) {
        const int source = in.Next<int>();
        // A relation takes two values, so the loop also ends when fewer than two remain. A count
        // that is larger than the record therefore stops with the record.
        for (int count = in.Next<int>(); count > 0 && in.GetFile().FieldReadGetRemain() > 1; --count) {
            const int destination = in.Next<int>();
            const double weight = in.Next<double>();
            // Both indices must lie within the counts that the mapping is created with. The pair
            // has already been consumed here, so dropping it does not shift the ones that follow.
            if (source >= 0 && source < sourceCount && destination >= 0 && destination < destinationCount)
                relations.push_back({source, destination, weight});
        }
    }
    // Most elements have relations: a damaged count must not take the memory.
    const int64_t unrelated = int64_t(sourceCount) + destinationCount - 128 * std::ssize(relations);
    // Each relation vouches for 128 elements: 1000 sources and 600 destinations with 10 relations
    // leave 1600 - 1280 = 320 to account for, and with 13 relations the number falls to -64. The
    // sum and the product are formed in 64 bits because two large counts would overflow an int.
    if (!in.MayFillIn(unrelated * int64_t(sizeof(KArrayTemplate<KNyxWeightedMapping::KElement>))))
        return in.AddNotice(KString("The relations of the map \"") + map.GetName() +
                            "\" are too few for its size");
    // Held by a unique_ptr while the relations are added, so an exception from Add does not leak
    // it.
    auto mapping = std::make_unique<KNyxWeightedMapping>(sourceCount, destinationCount);
    for (const KRelation& relation : relations)
        mapping->Add(relation.source, relation.destination, relation.weight);
    // The map takes over the new mapping and hands back the one it had, which has to be deleted
    // here. That may be null, which delete accepts.
    delete map.SetValues(mapping.release());
}

/// Only those that a host has added make a block.
void WriteMapProperties(KRecordWriter& out, const char*, KNyxGeometryWeightedMap& map)
{
    if (map.GetFirstProperty().IsValid())
        WriteProperties(out, map);
}

constexpr KField<KNyxGeometryWeightedMap> kWeightedMapFields[] = {
    {"Version", Constant<100>()},
    {kProperties, {WriteMapProperties, KPropertiesHelper::Read}},
    {"IndexMapping", {WriteMapping, ReadMapping}},
};

// Skins and clusters

constexpr KField<KNyxSkin> kSkinFields[] = {
    {"Version", Constant<100>()},
    {"MultiLayer", ValueOr<false, &KNyxSkin::SetMultiLayer, &KNyxSkin::GetMultiLayer>(), 0, eLater5},
    {kProperties, Properties()},
    {"Link_DeformAcuracy", Values<&KNyxSkin::SetDeformAccuracy, &KNyxSkin::GetDeformAccuracy>()},
};

// The writer and the reader share this table, so changing a word also changes which existing files
// can be understood.
constexpr KWord kLinkModeWords[] = {{KNyxCluster::eNormalize, "Normalize"},
                                    {KNyxCluster::eAdditive, "Additive"},
                                    {KNyxCluster::eTotal1, "Total1"}};

// Normalize is expressed by the absence of the field, so only the other modes are written.
void WriteLinkMode(KRecordWriter& out, const char* name, KNyxCluster& cluster)
{
    if (cluster.GetLinkMode() != KNyxCluster::eNormalize)
        out.Put(name, GetWord(kLinkModeWords, cluster.GetLinkMode()));
}

// The word is still empty when the field is absent, and it goes through FindWord all the same, so
// the mode is set in every case.
void ReadLinkMode(KRecordReader& in, const char* name, KNyxCluster& cluster)
{
    KString word;
    in.Get(name, word);
    cluster.SetLinkMode(KNyxCluster::ELinkMode(FindWord(kLinkModeWords, word, true)));
}

// A free function with a KString result, which the UserData entry of the table takes as its second
// getter next to the ID.
KString GetUserData(const KNyxCluster& cluster) { return cluster.GetUserData(); }

/// The grid of the surface that the cluster moves, if files are to hold the cluster's points turned over.
const KNyxNurbsGrid* FindTurnedGrid(const KNyxCluster& cluster)
{
    // Null also comes out when the cluster has no skin, when the skin has no geometry or when that
    // is not a NURBS grid, so callers need a single test.
    const KNyxSkin* skin = cluster.GetDstObject<KNyxSkin>();
    const auto* grid = skin ? dynamic_cast<const KNyxNurbsGrid*>(skin->GetGeometry()) : nullptr;
    return grid && grid->GetApplyFlipLinks() ? grid : nullptr;
}

void WritePoints(KRecordWriter& out, const char* name, KNyxCluster& cluster)
{
    const size_t count = size_t(cluster.GetControlPointIndicesCount());
    // This is a copy because the exchange of indices is meant for the file alone and must not
    // alter the cluster.
    std::vector<int> points(cluster.GetControlPointIndices(), cluster.GetControlPointIndices() + count);
    // Each index is replaced in its place, so the weight at the same position still belongs to it
    // and the weights can be written unchanged.
    if (const KNyxNurbsGrid* grid = FindTurnedGrid(cluster)) {
        for (int& point : points)
            point = grid->GetExchangedIndex(point);
    }
    out.PutNumbers(name, points.data(), count);
    out.PutNumbers("Weights", cluster.GetControlPointWeights(), count);
}

void ReadPoints(KRecordReader& in, const char* name, KNyxCluster& cluster)
{
    const std::span<const int> indices = in.GetNumbers<int>(name);
    // Going through zero discards the former entries, so a weight that the file lacks is not one
    // left over from earlier points.
    cluster.SetControlPointIWCount(0);
    cluster.SetControlPointIWCount(int(indices.size()));
    // The count is asked for again because the arrays may not have grown as requested. Copying
    // without this check would write past their end.
    const size_t count = size_t(cluster.GetControlPointIndicesCount());
    if (count != indices.size())
        throw std::bad_alloc();
    if (count == 0)
        return;
    // The indices are copied before the weights are fetched, so their span is not needed beyond
    // the next call to the reader.
    std::ranges::copy(indices, cluster.GetControlPointIndices());
    const std::span<const double> weights = in.GetNumbers<double>("Weights");
    // With 5 indices and 3 weights only the first 3 entries get a stored weight, and with 8
    // weights the last 3 are ignored.
    std::ranges::copy(weights.first(std::min(weights.size(), count)), cluster.GetControlPointWeights());
}

/// Files hold the matrices of the geometry and of the associate model as seen from the link.
void WriteMatrices(KRecordWriter& out, const char* name, KNyxCluster& cluster)
{
    KNyxXMatrix link, matrix;
    cluster.GetTransformLinkMatrix(link);
    // For links and geometry that are only moved along one axis, a link at 10 and a geometry at 3
    // store -10 + 3 = -7. ReadMatrices gets 10 - 7 = 3 back.
    const KNyxXMatrix fromLink = InvertScaled(link);
    // The variable named matrix is mere scratch space that each getter fills and returns, so its
    // value must be used before the next call.
    out.PutMatrix(name, fromLink * cluster.GetTransformMatrix(matrix));
    out.PutMatrix("TransformLink", link);
    if (cluster.GetAssociateModel()) {
        // Only the early form puts the model's name in the head of the block. ReadMatrices picks
        // it up from there.
        auto block =
            out.Is(eEarly5)
                ? out.OpenBlock("AssociateModel",
                                KNyxObject::StripPrefix(out.GetStoredName(*cluster.GetAssociateModel())))
                : out.OpenBlock("AssociateModel");
        out.PutMatrix("Transform", fromLink * cluster.GetTransformAssociateModelMatrix(matrix));
    }
    // Unlike the others, this matrix is stored as it is and not as seen from the link, so the
    // reader must not multiply it by the link.
    if (cluster.IsTransformParentSet())
        out.PutMatrix("TransformParent", cluster.GetTransformParentMatrix(matrix));
}

void ReadMatrices(KRecordReader& in, const char* name, KNyxCluster& cluster)
{
    KNyxXMatrix link, matrix;
    in.GetMatrix(name, matrix);
    in.GetMatrix("TransformLink", link);
    // The link has to be read before this, since it undoes the inverse that the writer applied:
    // link * (inverse link * matrix) is the matrix again.
    cluster.SetTransformMatrix(link * matrix);
    cluster.SetTransformLinkMatrix(link);
    if (auto record = in.Open("AssociateModel")) {
        in.Next(cluster.mAssociateModelName); // only in a skin inside of a geometry
        // The variable still holds the geometry's matrix from above, so it may be used only if
        // GetMatrix has succeeded.
        if (auto block = in.OpenBlock(); block && in.GetMatrix("Transform", matrix))
            cluster.SetTransformAssociateModelMatrix(link * matrix);
    }
    if (in.GetMatrix("TransformParent", matrix))
        cluster.SetTransformParentMatrix(matrix);
}

// An entry can stand for more than its own name: Indexes also covers Weights, and Transform also
// covers TransformLink, AssociateModel and TransformParent.
constexpr KField<KNyxCluster> kClusterFields[] = {
    {"Version", Constant<100>(), 0, kSince6},
    {"MultiLayer", ValueOr<false, &KNyxCluster::SetMultiLayer, &KNyxCluster::GetMultiLayer>(), 0, eLater5},
    {kProperties, Properties()},
    {"Mode", {WriteLinkMode, ReadLinkMode}},
    {"UserData", Values<&KNyxCluster::SetUserData, &KNyxCluster::GetUserDataID, GetUserData>()},
    {"Indexes", {WritePoints, ReadPoints}},
    {"Transform", {WriteMatrices, ReadMatrices}},
};

// Constraints

constexpr int kOlderParentVersion = 101;

// Handles to the two offset properties of one source. Either can be invalid, which ReadOlderOffset
// tests before it sets them.
struct KOffsets
{
    KNyxProperty rotation, translation;
};

/// Version 6 also keeps those of one source of a parent constraint apart: the first that it has any of.
KOffsets FindFirstOffsets(const KNyxConstraint& constraint, const KRecordWriter* out = nullptr)
{
    // When called for writing, a property counts only if the writer has a name for it. The reader
    // passes no writer and accepts the first one with the right ending.
    auto isMeant = [&](const KNyxProperty& property) {
        return KString::ViewOf(property.GetName()).ends_with(".Offset R") &&
               (!out || !out->GetNames(property, "").empty()); // it may stay out of the file
    };
    KNyxProperty rotation = constraint.GetFirstProperty();
    while (rotation.IsValid() && !isMeant(rotation))
        rotation = constraint.GetNextProperty(rotation);
    if (!rotation.IsValid())
        return {};
    // The translation's name differs in its last letter only: "Box.Offset R" loses the R and
    // becomes "Box.Offset T".
    return {rotation,
            constraint.FindProperty(KString(rotation.GetName()).Left(strlen(rotation.GetName()) - 1) + "T")};
}

// Applies to parent constraints with at least one source, and only to files that are not of
// version 7.
void WriteOlderOffset(KRecordWriter& out, const char* name, KNyxConstraint& constraint)
{
    if (out.Is(eVersion7) || constraint.GetConstraintType() != KNyxConstraint::eParent ||
        !constraint.GetConstraintSource(0))
        return;
    using KVector = nyxVectorTemplate3<double>;
    const auto [rotation, translation] = FindFirstOffsets(constraint, &out);
    out.Put("Version", kOlderParentVersion);
    // The third vector only fills the record. ReadOlderOffset takes the first two.
    out.Put(name, rotation.Get<KVector>(), translation.Get<KVector>(), KVector());
}

// The field is trusted only if the version number is exactly the one that WriteOlderOffset puts
// before it.
void ReadOlderOffset(KRecordReader& in, const char* name, KNyxConstraint& constraint)
{
    int version = 0;
    if (constraint.GetConstraintType() != KNyxConstraint::eParent || !in.Get("Version", version) ||
        version != kOlderParentVersion)
        return;
    nyxVectorTemplate3<double> rotationOffset, translationOffset;
    in.Get(name, rotationOffset, translationOffset);
    // The table has the properties before this entry, so those that the file brought can already
    // be found here.
    auto [rotation, translation] = FindFirstOffsets(constraint);
    if (rotation.IsValid())
        rotation.Set(rotationOffset);
    if (translation.IsValid())
        translation.Set(translationOffset);
    if (rotation.IsValid() || translation.IsValid())
        return;
    // It is that of the first source, which gets the properties for it.
    in.AfterConnections([&in, id = in.mHead.id, rotationOffset, translationOffset] {
        // The constraint is looked up by its id, and nothing happens if it is gone, is no parent
        // constraint or has no source. The reader is captured by reference and must live until the
        // callback has run.
        auto* parent = KNyxCast<KNyxConstraintParent>(in.FindObject(id));
        KNyxObject* source = parent ? parent->GetConstraintSource(0) : nullptr;
        if (!source)
            return;
        auto toVector = [](const nyxVectorTemplate3<double>& v) { return KNyxVector4(v[0], v[1], v[2]); };
        // The source is added once more with the weight it already has, so the weight stays the
        // same. This must come before the offsets are set, as it provides their properties.
        parent->AddConstraintSource(source, parent->GetSourceWeight(source));
        parent->SetRotationOffset(source, toVector(rotationOffset));
        parent->SetTranslationOffset(source, toVector(translationOffset));
    });
}

/// A file holds only the current name of a source, so that its values must stand under that one.
void RenameValuesOfSources(KRecordWriter& out, const char*, KNyxConstraint& constraint)
{
    // Constraints of other classes have no values that are named after sources, so they pass
    // through untouched.
    const auto* weighted = dynamic_cast<const KNyxWeightedConstraint*>(&constraint);
    if (!weighted)
        return;
    for (const auto& [property, name] : weighted->FindOutdatedNames())
        out.Rename(property, name);
}

void FindValuesOfSources(KRecordReader& in, const char*, KNyxConstraint&)
{
    // The names can be matched with sources only once these are connected, so the work is put off
    // and the object is found again by its id.
    in.AfterConnections([&in, id = in.mHead.id] {
        if (auto* weighted = dynamic_cast<KNyxWeightedConstraint*>(in.FindObject(id)))
            weighted->KeepNamesOfFile();
    });
}

// The order matters: Sources has no field of its own but registers the new names before the
// properties are written, and Offset relies on the properties being there. Type has no setter and
// is thus written only.
constexpr KField<KNyxConstraint> kConstraintFields[] = {
    {"Sources", {RenameValuesOfSources, FindValuesOfSources}},
    {"Type", Values<nullptr, &KNyxConstraint::GetTypeName>()},
    {"MultiLayer", Constant<0>()},
    {kProperties, Properties()},
    {"Offset", {WriteOlderOffset, ReadOlderOffset}},
};

/// That of the library's constraint that a host's is made from: a program without the class knows it by that.
KString GetConstraintType(const KNyxObject& constraint)
{
    const KString type = GetLibraryClass(constraint.GetClassId()).GetNyxFileSubTypeName();
    // The library class may have no subtype name, and then the object's own type name serves.
    return type.IsEmpty() ? constraint.GetTypeName() : type;
}

// With constraints switched off in the options this returns false without reading any field.
bool ReadConstraint(KRecordReader& in, KNyxObject& object)
{
    return in.mOptions.constraint && BodyOf<kConstraintFields>().read(in, object);
}

} // namespace

// Being constinit, these bodies are complete before any dynamic initialisation, so static objects
// elsewhere can refer to them without regard to order.
constinit const KRecordBody kWeightedMapBody = BodyOf<kWeightedMapFields>();
constinit const KRecordBody kSkinBody = BodyOf<kSkinFields>();
constinit const KRecordBody kClusterBody = BodyOf<kClusterFields>();
// Writing comes straight from the table, while reading goes through the check of the options.
constinit const KRecordBody kConstraintBody = {
    .write = BodyOf<kConstraintFields>().write, .read = ReadConstraint, .getSubtype = GetConstraintType};

} // namespace nyxsdk_cm_infra

/*
 * Writes the shapes of a geometry into its record, and reads them and the skin links back. A shape
 * is stored as differences: a list of point indices, then three numbers for the move of each point
 * and, where there are normals, three for the change of its normal. KShapeBase collects once what
 * all shapes of a geometry are compared with; WriteShape subtracts it, and ReadShape adds the
 * offsets to a copy of it. The points and normals of the geometry must therefore be read before
 * its shapes. Links become clusters of one skin, and their nodes are looked up by name later in
 * files before version 7.
 */
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/records/geometry/geometry_records.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <optional>

// Shapes stand inside of the geometries that can be blended into them: as what they move, and by how much.

namespace nyxsdk_cm_infra
{
namespace
{

/// For each control point of a mesh, the first corner and the first polygon that use it. -1 for none.
struct KFirstUses
{
    // The polygons are started as a copy of the corners, which are all -1 at that time. This needs
    // corners to be declared first.
    explicit KFirstUses(const KNyxMesh& mesh)
        : corners(size_t(mesh.GetControlPointsCount()), -1), polygons(corners)
    {
        for (int i = 0; const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
            for (int corner = polygon.mIndex; corner < polygon.mIndex + polygon.mSize; ++corner) {
                const size_t point = size_t(mesh.GetPolygonVertices()[corner]);
                // A negative vertex turns into a huge number and is skipped like one that is too
                // large. Later uses do not replace the first: with the polygons 0 1 2 and 2 1 3,
                // point 2 keeps corner 2 and polygon 0, and point 3 gets corner 5 and polygon 1.
                if (point < corners.size() && corners[point] == -1) {
                    corners[point] = corner;
                    polygons[point] = i;
                }
            }
            ++i;
        }
    }

    std::vector<int> corners;
    std::vector<int> polygons;
};

/// The normals of control points, whatever the element maps them by.
class KPointNormals
{
public:
    // Keeps a reference to uses, which must outlive this object.
    KPointNormals(const KNyxLayerElementNormal& normals, const KFirstUses& uses)
        : mMapping(normals.GetMappingMode()), mIsIndexed(normals.UsesIndexArray()), mUses(uses),
          mValues(normals.GetDirectArray()), mIndices(normals.GetIndexArray())
    {}

    /// Null when there is none.
    const KNyxVector4* Find(int point) const
    {
        // SIZE_MAX stands for no place. A first use of -1 becomes the same value when it is
        // converted, and so does an index of -1, so the comparisons with the sizes sort out all of
        // them.
        size_t place = GetPlace(size_t(point));
        if (mIsIndexed)
            place = place < mIndices.size() ? size_t(mIndices[place]) : SIZE_MAX;
        return place < mValues.size() ? &mValues[place] : nullptr;
    }

private:
    size_t GetPlace(size_t point) const
    {
        switch (mMapping) {
        case KNyxLayerElement::eByControlPoint:
            return point;
        case KNyxLayerElement::eByPolygonVertex:
            return point < mUses.corners.size() ? size_t(mUses.corners[point]) : SIZE_MAX;
        case KNyxLayerElement::eByPolygon:
            return point < mUses.polygons.size() ? size_t(mUses.polygons[point]) : SIZE_MAX;
        case KNyxLayerElement::eAllSame:
            return 0;
        // Other mappings give no normal for any point.
        default:
            return SIZE_MAX;
        }
    }

    const KNyxLayerElement::EMappingMode mMapping;
    const bool mIsIndexed;
    const KFirstUses& mUses;
    const KNyxLockedArray<const KNyxVector4> mValues;
    const KNyxLockedArray<const int> mIndices;
};

// Null when there is no layer with normals.
const KNyxLayerElementNormal* FindNormals(const KNyxLayerContainer& geometry)
{
    const KNyxLayer* layer = geometry.GetLayer(0, KNyxLayerElement::eNormals);
    return layer ? layer->GetNormals() : nullptr;
}

/// What shapes are told against.
struct KShapeBase
{
    explicit KShapeBase(const KNyxGeometry& base) : geometry(base)
    {
        const auto* mesh = KNyxCast<KNyxMesh>(&base);
        if (const KNyxLayerElementNormal* element = mesh ? FindNormals(*mesh) : nullptr) {
            // The uses come first, because the normals hold a reference to them. The order of the
            // members also makes the normals end first.
            uses.emplace(*mesh);
            normals.emplace(*element, *uses);
        }
    }

    const KNyxGeometry& geometry;
    std::optional<KFirstUses> uses;
    std::optional<KPointNormals> normals; // only of meshes that have any
};

// Writing

bool Differ(const KNyxVector4* a, const KNyxVector4* b)
{
    // Compares exactly, without a tolerance, and leaves out the fourth component. If either vector
    // is missing, they do not count as different.
    return a && b && !((*a)[0] == (*b)[0] && (*a)[1] == (*b)[1] && (*a)[2] == (*b)[2]);
}

/// The points that the shape moves or turns the normal of, as it does beside those that it moves. Those that
/// only the geometry has, or only the shape, stay where they are.
std::vector<int> FindChangedPoints(const KShapeBase& base, const KNyxShape& shape,
                                   const std::optional<KPointNormals>& normals)
{
    std::vector<int> changed;
    // With 10 points in the geometry and 8 in the shape, points 8 and 9 are not looked at.
    const int count = std::min(base.geometry.GetControlPointsCount(), shape.GetControlPointsCount());
    const KNyxVector4* from = base.geometry.GetControlPoints();
    const KNyxVector4* to = shape.GetControlPoints();
    for (int i = 0; i < count; ++i) {
        // A caller may pass normals only if the base has some too, since those of the base are
        // used here without a test.
        if (Differ(&from[i], &to[i]) || (normals && Differ(base.normals->Find(i), normals->Find(i))))
            changed.push_back(i);
    }
    return changed;
}

void WriteShape(KRecordWriter& out, const KShapeBase& base, KNyxShape& shape, const char* name)
{
    WarnOfLostProperties(shape);
    const KLoadedContent content(shape);
    std::optional<KPointNormals> normals;
    // The normals of the shape are looked up by the corners and polygons of the base mesh, so both
    // sides use the same place for a point.
    if (const KNyxLayerElementNormal* element = base.normals ? FindNormals(shape) : nullptr)
        normals.emplace(*element, *base.uses);

    auto block = out.OpenBlock("Shape", WithPrefix(name));
    std::vector<double> offsets;
    // Both ends are moved before they are subtracted, so a shift in the pivot cancels out and just
    // its turn and scale remain. With a shift of 10 along x, a point going from (1, 0, 0) to (1,
    // 2, 0) gives (11, 2, 0) - (11, 0, 0) = (0, 2, 0). If either end is missing, a default vector
    // is taken instead.
    const auto addOffset = [&](auto move, const KNyxVector4* from, const KNyxVector4* to) {
        const KNyxVector4 offset = from && to ? move(*to) - move(*from) : KNyxVector4();
        offsets.insert(offsets.end(), {offset[0], offset[1], offset[2]});
    };

    // A shape that changes nothing is told by its first point.
    std::vector<int> points = FindChangedPoints(base, shape, normals);
    // Remembered before the list is filled up with 0. Without a change the points are not touched
    // below, as there may not be even a first one.
    const bool isChanged = !points.empty();
    if (!isChanged)
        points = {0};
    // The lists run in parallel: the index at i belongs to the three numbers from 3 * i on, in
    // Vertices and in Normals.
    out.PutNumbers("Indexes", points.data(), points.size());
    KNyxXMatrix pivot;
    base.geometry.GetPivot(pivot);
    for (int point : points)
        addOffset([&](auto& point) { return pivot.MultT(point); },
                  isChanged ? &base.geometry.GetControlPoints()[point] : nullptr,
                  isChanged ? &shape.GetControlPoints()[point] : nullptr);
    out.PutNumbers("Vertices", offsets.data(), offsets.size());
    // Meshes in the early layout get their Normals even when the base has none. The offsets are
    // then made without any normals.
    if (!base.normals && !(out.Is(eEarly5) && base.geometry.Is(KNyxMesh::ClassId)))
        return;

    offsets.clear();
    // Normals are directions, so they get the turn that belongs to the pivot and not the pivot
    // itself. Without a turn they are subtracted as they are.
    const std::optional<KVectorTurn> turn = GetPivotTurn(base.geometry);
    for (int point : points)
        addOffset([&](auto& normal) { return turn ? (*turn)(normal) : normal; },
                  normals ? base.normals->Find(point) : nullptr, normals ? normals->Find(point) : nullptr);
    out.PutNumbers("Normals", offsets.data(), offsets.size());
}

// Reading

/// Adds to the vectors with these indices.
void AddOffsets(std::span<KNyxVector4> vectors, std::span<const int> indices, std::span<const double> offsets)
{
    // Stops at the shorter list, and an incomplete triple at the end is dropped. An index outside
    // of the vectors is skipped together with its three numbers: with 6 vectors and the indices 4
    // and 9, the first triple goes to vector 4 and the second is passed over. An index that is
    // given twice adds up.
    for (size_t i = 0; i < std::min(indices.size(), offsets.size() / 3); ++i) {
        if (size_t(indices[i]) < vectors.size()) {
            for (size_t j = 0; j < 3; ++j)
                vectors[size_t(indices[i])][int(j)] += offsets[3 * i + j];
        }
    }
}

/// The block of the shape is open.
void ReadShape(KRecordReader& in, const KShapeBase& base, KNyxShape& shape)
{
    const std::span<const int> list = in.GetNumbers<int>("Indexes");
    // Copied, so that the indices do not hang on the memory of the reader while two more lists are
    // fetched.
    const std::vector<int> indices(list.begin(), list.end());
    const int count = base.geometry.GetControlPointsCount();
    // Without Vertices the shape gets no points here, but it can still get normals.
    if (const std::span<const double> offsets = in.GetNumbers<double>("Vertices"); !offsets.empty()) {
        shape.InitControlPoints(count);
        const std::span points(shape.GetControlPoints(), size_t(shape.GetControlPointsCount()));
        // Starts from the whole base, so points that are not listed stay where the geometry has
        // them.
        std::copy_n(base.geometry.GetControlPoints(), points.size(), points.begin());
        AddOffsets(points, indices, offsets);
    }
    if (!base.normals)
        return;
    // Done only with normals in the base, as offsets alone tell no direction. Points whose normal
    // is not found keep what InitNormals left, and offsets are still added to them.
    shape.InitNormals();
    KNyxLockedArray<KNyxVector4> normals(*shape.GetNormals());
    for (size_t i = 0; i < normals.size(); ++i) {
        if (const KNyxVector4* normal = base.normals->Find(int(i)))
            normals[i] = *normal;
    }
    AddOffsets(normals, indices, in.GetNumbers<double>("Normals"));
}

/// The weight of a shape "jaw|open" has been read as a property below that of the shape "jaw".
void LiftWeights(KNyxGeometry& geometry)
{
    // Destroyed after the loop and not in it, because one weight may lie below another, as with
    // the shapes "jaw|open" and "jaw|open|wide".
    std::vector<KNyxProperty> lifted;
    for (int i = 0; i < geometry.GetShapeCount(); ++i) {
        const char* name = geometry.GetShapeName(i);
        const KNyxProperty weight = geometry.FindPropertyHierarchical(name);
        // Lifts a weight only if no property has the whole name yet, so one that exists is not
        // made twice.
        if (weight.IsValid() && !geometry.FindProperty(name).IsValid()) {
            KNyxProperty::Create(&geometry, name, weight.GetPropertyDataType()).CopyFrom(weight);
            lifted.push_back(weight);
        }
    }
    for (KNyxProperty& weight : lifted)
        weight.Destroy();
}

/// Makes it a member, as everything else that is read. Else the next file would lack it.
void AddToDocument(const KRecordReader& in, KNyxObject& object)
{
    if (in.mHead.document)
        in.mHead.document->ConnectSrcObject(&object);
}

/// Clusters inside of a geometry name their nodes, with or without the prefix.
void ConnectNamedNodes(KRecordReader& in, KNyxCluster& cluster)
{
    // The name with the prefix is tried first, and GetNodeId is asked only if that finds nothing.
    // Something that is found but is no node gives null.
    auto findNode = [&](const KString& name) {
        KNyxObject* node = in.FindObject(in.GetId("Model::" + name)); // "rig::hip" has a name space
        return KNyxCast<KNyxNode>(node ? node : in.FindObject(in.GetNodeId(name)));
    };
    cluster.SetLink(findNode(cluster.mLinkName));
    cluster.SetAssociateModel(findNode(cluster.mAssociateModelName));
}

/// A trimmed surface has those of the surface.
bool HasOwnShapes(const KNyxGeometry& geometry)
{
    return geometry.GetAttributeType() != KNyxNodeAttribute::eTrimNurbsSurface;
}

} // namespace

void WriteShapes(KRecordWriter& out, KNyxGeometry& geometry)
{
    if (!HasOwnShapes(geometry) || geometry.GetShapeCount() == 0)
        return;
    // Made once for all shapes, since it walks through all polygons of a mesh that has normals.
    const KShapeBase base(geometry);
    for (int i = 0; i < geometry.GetShapeCount(); ++i)
        WriteShape(out, base, *geometry.GetShape(i), geometry.GetShapeName(i));
}

void ReadShapes(KRecordReader& in, KNyxGeometry& geometry)
{
    if (!HasOwnShapes(geometry) || !in.mOptions.shape)
        return;
    // Removes what the geometry had before, so that the shapes from the record do not join older
    // ones. The loop ends because a destroyed shape no longer counts.
    while (geometry.GetShapeCount() > 0)
        geometry.GetShape(geometry.GetShapeCount() - 1)->Destroy();
    std::optional<KShapeBase> base;
    while (auto record = in.Open("Shape")) {
        const KString name = in.Next<KString>();
        KNyxShape* shape = KNyxShape::Create(&in.GetManager(), "");
        if (auto block = in.OpenBlock()) {
            // Made with the first block, so a geometry without shapes costs nothing.
            if (!base)
                base.emplace(geometry);
            ReadShape(in, *base, *shape);
        }
        // The document gets a shape only after the geometry has taken it. One that is refused is
        // destroyed and leaves a notice, and reading goes on with the next.
        if (geometry.AddShape(shape, KNyxObject::StripPrefix(name)) == -1) {
            in.AddNotice(KString("The shape \"") + name + "\" has no name of its own and was not read");
            shape->Destroy();
        } else {
            AddToDocument(in, *shape);
        }
    }
    // Needs the names of all shapes, so it comes after the loop.
    LiftWeights(geometry);
}

void ReadLinks(KRecordReader& in, KNyxGeometry& geometry)
{
    // A geometry that was made from another one has its skin already.
    if (!in.mOptions.link || geometry.GetDeformerCount(KNyxDeformer::eSkin) > 0)
        return;
    // Made with the first Link and shared by all that follow. Without any Link the geometry gets
    // no skin.
    KNyxSkin* skin = nullptr;
    while (auto record = in.Open("Link")) {
        if (!skin) {
            skin = KNyxSkin::Create(&in.GetManager(), "");
            AddToDocument(in, *skin);
            geometry.AddDeformer(skin);
        }
        KNyxCluster* cluster = KNyxCluster::Create(&in.GetManager(), "");
        AddToDocument(in, *cluster);
        skin->AddCluster(cluster);
        in.Next(cluster->mLinkName);
        if (auto block = in.OpenBlock())
            kClusterBody.read(in, *cluster);
        // The nodes may be read after this geometry, so their names are resolved at the end. The
        // pointer is weak because the cluster may be gone by then.
        if (!in.Is(eVersion7))
            in.AfterConnections([&in, read = KNyxWeakPointer<KNyxCluster>(cluster)] {
                if (read)
                    ConnectNamedNodes(in, *read);
            });
    }
}

} // namespace nyxsdk_cm_infra

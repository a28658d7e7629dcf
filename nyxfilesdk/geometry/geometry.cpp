/*
 * Manages what a geometry has beyond points and layers: connected deformers, named shapes and a
 * pivot. Shapes stand in the parallel lists mShapes and mShapeNames, with mUsedShapeNames for
 * look-ups, and each shape lists in mGeometries the geometries that hold it; all of these must
 * change together. CopyShapes and EndShapes destroy a shape only when that back list is empty.
 * Channels need a node, so AddShape makes them at once or SetNode makes them later.
 */
#include "nyxfilesdk/geometry/geometry.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/vector_turn.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <set>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxGeometry)

static const char* const kErrors[] = {
    "Parameter out of range.",
    "Parameter is NULL.",
    "Material not found.",
    "Material already added.",
    "Texture not found.",
    "Texture already added.",
    "Shape already added.",
    "Shape name is invalid.",
    "Shape name is already used.",
    "No shape curve found.",
    nullptr,
};

// The texts follow EError from 0 on, since eNoError is -1: eShapeNameInUse is 8, and so is the
// place of its text. The count passed includes the closing null.
KNyxGeometry::KNyxGeometry(KNyxSdkManager& manager, const char* name)
    : KNyxGeometryBase(manager, name), mError(kErrors, std::size(kErrors))
{}

KNyxGeometry::~KNyxGeometry() = default;

// Deformers

int KNyxGeometry::AddDeformer(KNyxDeformer* deformer)
{
    // Taken before connecting, because the new deformer goes to the end: with two present, it gets
    // index 2.
    int index = GetDeformerCount();
    return deformer && ConnectSrcObject(deformer) ? index : -1;
}

KNyxDeformer* KNyxGeometry::RemoveDeformer(int index)
{
    KNyxDeformer* deformer = GetDeformer(index);
    if (deformer)
        DisconnectSrcObject(deformer);
    else
        Fail(eIndexOutOfRange);
    return deformer;
}

int KNyxGeometry::GetDeformerCount() const { return GetSrcObjectCount<KNyxDeformer>(); }
KNyxDeformer* KNyxGeometry::GetDeformer(int index) const { return GetSrcObject<KNyxDeformer>(index); }

int KNyxGeometry::GetDeformerCount(KNyxDeformer::EDeformerType type) const
{
    int count = 0;
    for (int i = 0; const KNyxDeformer* deformer = GetDeformer(i); ++i)
        count += type == KNyxDeformer::eUnidentified || deformer->GetDeformerType() == type;
    return count;
}

KNyxDeformer* KNyxGeometry::GetDeformer(int index, KNyxDeformer::EDeformerType type) const
{
    if (type == KNyxDeformer::eUnidentified)
        return GetDeformer(index);
    for (int i = 0; KNyxDeformer* deformer = GetDeformer(i); ++i) {
        // The index counts down only on deformers of the type, as && stops before it on others.
        // With types A, B, A and index 1 for A, the first A lowers it to 0, B leaves it, and the
        // second A is returned. A negative index matches nothing and ends in the error.
        if (deformer->GetDeformerType() == type && index-- == 0)
            return deformer;
    }
    Fail(eIndexOutOfRange);
    return nullptr;
}

// Shapes

int KNyxGeometry::AddShape(KNyxShape* shape, const char* shapeName)
{
    KString name = shapeName;
    EError error = eNoError;
    // Null must be tested first, because the next tests read the shape. The first test that
    // applies decides the error, and a refused shape has changed nothing.
    if (!shape || KEndingGuard::HasEither(this, shape))
        error = eNullParameter;
    else if (shape->mGeometries.Find(this) >= 0)
        error = eShapeAlreadyAdded;
    else if (name.IsEmpty())
        error = eInvalidShapeName;
    else if (mUsedShapeNames.contains(name.Buffer()))
        error = eShapeNameInUse;
    if (error != eNoError) {
        Fail(error);
        return -1;
    }
    int index = mShapes.Add(shape);
    mShapeNames.Add(name);
    mUsedShapeNames.insert(name.Buffer());
    shape->mGeometries.Add(this);
    // CopyShapes sets this to true after its call of AddShape. A shape that a caller adds keeps
    // false, which lets it outlive the geometry in Destruct.
    shape->mIsPartOfCopy = false;
    // Without a node there is nothing to hold a channel yet; SetNode makes the properties then.
    // With one, the new channel also gets a curve in each take of the node.
    if (KNyxNode* node = GetNode()) {
        CreateShapeChannelProperties(name);
        for (int i = 0; i < node->GetTakeNodeCount(); ++i)
            AddShapeChannel(node->GetTakeNodeName(i), index);
    }
    shape->SetDocument(GetDocument());
    return index;
}

void KNyxGeometry::ClearShape()
{
    // The back lists are updated while mShapes still has its entries. Callers read them afterwards
    // to see which shapes no geometry holds any more.
    for (KNyxShape* shape : mShapes)
        shape->mGeometries.RemoveIt(this);
    mShapes.Clear();
    mShapeNames.Clear();
    mUsedShapeNames.clear();
    ClearTemporaryShapeNames();
}

void KNyxGeometry::ForgetShape(KNyxShape* shape)
{
    shape->mGeometries.RemoveIt(this);
    // The shape must be one of this geometry's, as the index is used without a check.
    int index = mShapes.Find(shape);
    mShapes.RemoveAt(index);
    // Calling extract takes out a single entry, where erase by name would drop all equal ones.
    // RenameShape can leave two shapes with the same name, and the other's entry has to stay.
    mUsedShapeNames.extract(mShapeNames.RemoveAt(index).Buffer());
    // This list can be shorter than the list of shapes. Erasing the entry keeps those behind it in
    // step with the shapes' new indexes.
    if (size_t(index) < mOldShapeNames.size())
        mOldShapeNames.erase(mOldShapeNames.begin() + index);
}

void KNyxGeometry::RenameShape(int index, const KString& name)
{
    // The old name has to leave the look-up set before it is overwritten below. Whether the new
    // name is in use isn't checked here.
    mUsedShapeNames.extract(mShapeNames[index].Buffer());
    mUsedShapeNames.insert(name.Buffer());
    mShapeNames[index] = name;
}

KNyxShape* KNyxGeometry::GetShape(int index)
{
    if (index >= 0 && index < mShapes.GetCount())
        return mShapes[index];
    Fail(eIndexOutOfRange);
    return nullptr;
}

const KNyxShape* KNyxGeometry::GetShape(int index) const
{
    return const_cast<KNyxGeometry*>(this)->GetShape(index);
}

const char* KNyxGeometry::GetShapeName(int index) const
{
    if (index >= 0 && index < mShapeNames.GetCount())
        return mShapeNames[index];
    Fail(eIndexOutOfRange);
    return nullptr;
}

// Pivot

KNyxXMatrix& KNyxGeometry::GetPivot(KNyxXMatrix& pivot) const
{
    return pivot = mPivot ? *mPivot : KNyxXMatrix();
}

void KNyxGeometry::SetPivot(const KNyxXMatrix& pivot)
{
    if (!mPivot)
        mPivot = std::make_unique<KNyxXMatrix>();
    *mPivot = pivot;
}

void KNyxGeometry::CopyPivot(const KNyxGeometry* source)
{
    KNyxXMatrix pivot;
    source->GetPivot(pivot);
    // Without a pivot here, an identity from the source needs no matrix of its own. A pivot
    // already present is overwritten, even by the identity.
    if (mPivot || pivot != KNyxXMatrix())
        SetPivot(pivot);
}

static void Transform(KNyxGeometryBase& geometry, int pointCount, const KNyxXMatrix& matrix)
{
    const KLoadedContent content(geometry);
    KNyxVector4* points = geometry.GetControlPoints();
    // A shape may have fewer points than the geometry or more; the smaller count keeps the loop
    // within both.
    for (int i = 0, count = std::min(pointCount, geometry.GetControlPointsCount()); points && i < count;
         ++i) {
        const KNyxVector4 point = matrix.MultT(points[i]);
        // The fourth component is kept as it was; the matrix changes only the position.
        points[i] = {point[0], point[1], point[2], points[i][3]};
    }

    std::unordered_set<KNyxLayerElement*> done; // one may stand in several layers
    // Normals can't follow the tangents' rule. If x is scaled by 2, tangent (1, 1, 0) becomes (2,
    // 1, 0), but normal (1, -1, 0) has to point along (1, -2, 0) to stay perpendicular.
    const KVectorTurn normals(matrix, KVectorTurn::eNormals), tangents(matrix, KVectorTurn::eTangents);
    auto turn = [&](auto* element, const KVectorTurn& turned) {
        // An element that several layers share would otherwise be turned once for each of them.
        if (!element || !done.insert(element).second)
            return;
        for (KNyxVector4& vector : KNyxLockedArray<KNyxVector4>(element->GetDirectArray()))
            vector = turned(vector);
    };
    for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        turn(layer->GetNormals(), normals);
        turn(layer->GetTangents(), tangents);
        turn(layer->GetBinormals(), tangents);
    }
}

/// Lets the corners of each polygon run the other way round, from the same first one.
static void TurnPolygonsOver(KNyxMesh& mesh)
{
    // A copy, because the mesh's own list is overwritten below while the old order is still being
    // read.
    const std::vector<int> points(mesh.GetPolygonVertices(),
                                  mesh.GetPolygonVertices() + mesh.GetPolygonVertexCount());
    std::vector<int> sources(points.size()), sides(points.size());
    for (const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
        for (int i = 0; i < polygon.mSize; ++i) {
            // For a polygon of 4 corners at 8, the places 8, 9, 10, 11 take from 8, 11, 10, 9, so
            // a b c d becomes a d c b. Side a-b, once at 8, now runs from b to a at 11, which is
            // what sides holds.
            sources[size_t(polygon.mIndex + i)] = polygon.mIndex + (i > 0 ? polygon.mSize - i : 0);
            sides[size_t(polygon.mIndex + i)] = polygon.mIndex + polygon.mSize - 1 - i;
        }
    }
    for (size_t i = 0; i < points.size(); ++i)
        mesh.GetPolygonVertices()[i] = points[size_t(sources[i])];
    KArrayTemplate<int> edges;
    edges.SetCount(mesh.GetMeshEdgeCount());
    for (int i = 0; i < edges.GetCount(); ++i) {
        const int side = mesh.GetMeshEdges()[size_t(i)];
        // An edge names a polygon's side by its place in the corner list. A negative number
        // becomes huge as size_t, so it is kept unchanged like any other outside the list.
        edges[i] = size_t(side) < sides.size() ? sides[size_t(side)] : side;
    }
    mesh.TakeMeshEdges(std::move(edges));

    // The new order is its own reverse, so rearranging a holder twice would undo it. The set takes
    // in each one once.
    std::set<KNyxGeometryBase*> holders{&mesh};
    for (int i = 0; i < mesh.GetShapeCount(); ++i)
        holders.insert(mesh.GetShape(i));
    for (KNyxGeometryBase* holder : holders) {
        const KLoadedContent content(*holder);
        holder->RearrangeElements(KNyxLayerElement::eByPolygonVertex, sources);
    }
}

void KNyxGeometry::ApplyPivot()
{
    // Since the pivot stays set afterwards, a second call would transform everything again.
    if (!mPivot)
        return;
    const KLoadedContent content(*this);
    Transform(*this, GetControlPointsCount(), *mPivot);
    for (int i = 0; i < GetShapeCount(); ++i)
        Transform(*GetShape(i), GetControlPointsCount(), *mPivot);
    if (auto* mesh = KNyxCast<KNyxMesh>(this); mesh && !KgeMatrixIsRightHanded(*mPivot))
        TurnPolygonsOver(*mesh); // it would show its back
}

// Weighted maps

KNyxGeometryWeightedMap* KNyxGeometry::GetSourceGeometryWeightedMap() const
{
    return GetSrcObject<KNyxGeometryWeightedMap>();
}

int KNyxGeometry::GetDestinationGeometryWeightedMapCount() const
{
    return GetDstObjectCount<KNyxGeometryWeightedMap>();
}

KNyxGeometryWeightedMap* KNyxGeometry::GetDestinationGeometryWeightedMap(int index) const
{
    return GetDstObject<KNyxGeometryWeightedMap>(index);
}

// The object

void KNyxGeometry::SetNode(KNyxNode& node)
{
    KNyxGeometryBase::SetNode(node);
    // Serves shapes that were added before there was a node, for which AddShape made no channel.
    for (int i = 0; i < GetShapeCount(); ++i)
        CreateShapeChannelProperties(GetShapeName(i));
}

KNyxGeometry& KNyxGeometry::operator=(const KNyxGeometry& other)
{
    if (this == &other)
        return *this;
    KNyxGeometryBase::operator=(other);
    CopyDeformers(&other);
    // Has to come before the takes are copied, as the curves belong to the channels of these
    // shapes.
    CopyShapes(&other);
    CopyPivot(&other);
    CopyPropertiesFrom(other);
    CopyTakesFrom(other); // with the curves of the shapes' channels
    return *this;
}

void KNyxGeometry::CopyDeformers(const KNyxGeometry* source)
{
    // Copying from itself would destroy the deformers before they could be cloned.
    if (source == this)
        return;
    // Runs from the back so that a removal doesn't shift the indexes still to come.
    for (int i = GetDeformerCount() - 1; i >= 0; --i) {
        KNyxDeformer* deformer = RemoveDeformer(i);
        if (deformer && !deformer->GetDstObject<KNyxGeometry>())
            deformer->Destroy();
    }
    for (int i = 0; const KNyxDeformer* deformer = source->GetDeformer(i); ++i)
        AddDeformer(deformer->TypedClone(nullptr, eCloneCopy));
}

void KNyxGeometry::CopyShapes(const KNyxGeometry* source)
{
    if (source == this)
        return;
    // The copies come first: a trimmed surface shares its list with others.
    std::vector<std::pair<KNyxShape*, KString>> copies;
    for (int i = 0; i < source->GetShapeCount(); ++i) {
        copies.emplace_back(KNyxShape::Create(GetNyxSdkManager(), ""), source->GetShapeName(i));
        *copies.back().first = *source->GetShape(i);
    }
    std::vector<KNyxShape*> former;
    for (int i = 0; i < GetShapeCount(); ++i)
        former.push_back(GetShape(i));
    // Afterwards an empty back list means that no other geometry holds the former shape, so it can
    // be destroyed.
    ClearShape();
    for (KNyxShape* shape : former) {
        if (shape->mGeometries.GetCount() == 0)
            shape->Destroy();
    }
    for (const auto& [shape, name] : copies) {
        AddShape(shape, name);
        // Must follow AddShape, which resets the mark.
        shape->mIsPartOfCopy = true;
    }
}

void KNyxGeometry::EndShapes(EShapes which)
{
    // ClearShape empties the list, so the shapes are remembered first.
    const std::vector<KNyxShape*> shapes(mShapes.begin(), mShapes.end());
    KNyxGeometry::ClearShape();
    for (KNyxShape* shape : shapes) {
        if (shape->mGeometries.GetCount() == 0 && (which == eAllShapes || shape->mIsPartOfCopy))
            shape->Destroy();
    }
}

KNyxObject* KNyxGeometry::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxGeometry::Destruct(bool recursive, bool dependents)
{
    // Shapes that aren't copies live on, but this also takes the geometry off their back lists, so
    // they don't keep a pointer to an object that has ended.
    EndShapes(eCopiedShapes);
    mPivot.reset();
    KNyxGeometryBase::Destruct(recursive, dependents);
}

} // namespace nyxsdk_cm_infra

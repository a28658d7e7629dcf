#pragma once

#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxLayerContainer;
class KNyxLayerElement;
class KNyxLayerElementMaterial;
class KNyxNode;
class KNyxStream;
class KNyxSurfaceMaterial;

// Unless a host gives it others, a material element shows the materials of its geometry's first node, and the
// indices count among these. When materials come and go, the indices change, so that each polygon keeps its
// material. Those of one that has left come behind all present ones, for the next that joins the node. The
// same holds for the other nodes, which have materials of their own.

/// The material element of the first layer that has one. Null for none.
const KNyxLayerElementMaterial* FindMaterials(const KNyxLayerContainer& geometry);

/// What the element's indices stand for at a node with the geometry. There may be nulls among them. Without
/// an element, or where it has nothing to say, these are the materials of the node.
std::vector<KNyxSurfaceMaterial*> GetShownMaterials(const KNyxLayerElementMaterial* element,
                                                    const KNyxNode& node);

/// Whether the indices are places among the materials of the geometry's nodes, of which each may have its
/// own.
bool CountsAmongNodeMaterials(const KNyxLayerElementMaterial& element);

/// Comes before a material leaves the node.
void KeepPlacesOf(KNyxSurfaceMaterial& material, KNyxNode& node);
/// Comes before a material joins the node.
void PrepareMaterialChange(const KNyxNode& node);
/// Comes before the node loses anything because it ends.
void PrepareNodeEnd(const KNyxNode& node);
/// Comes after a material has joined the node.
void GivePlaceTo(KNyxSurfaceMaterial& material, KNyxNode& node);

/// Comes before a node gets the geometry or gives it up. When the last one gives it up, the indices count
/// among its present materials from then on, which is what another node with the same ones shows.
void PrepareNodeChange(KNyxLayerContainer& geometry, KNyxNode& node, bool isJoining);

/// This geometry, and then all whose indices count among materials of the same nodes: a node may have
/// several.
std::vector<KNyxLayerContainer*> FindBoundGeometries(KNyxLayerContainer& first);

/// As long as it lives, materials join and leave nodes without regard to elements. For code that sets these
/// itself afterwards: a node with many materials would else take long to give them up.
class KMaterialsExchange
{
public:
    KMaterialsExchange();
    KMaterialsExchange(const KMaterialsExchange&) = delete;
    KMaterialsExchange& operator=(const KMaterialsExchange&) = delete;
    ~KMaterialsExchange();

private:
    const bool mWasExchanging;
};

/// Lets the node's materials begin with these. None of them leaves it. Returns whether anything had to
/// change.
bool OrderMaterials(KNyxNode& node, const std::vector<KNyxSurfaceMaterial*>& first);

/// As long as it lives, copies of geometries are made for this node alone. They don't note what others show,
/// which would take long where thousands have the geometry.
class KCopyingFor
{
public:
    explicit KCopyingFor(const KNyxNode& node);
    KCopyingFor(const KCopyingFor&) = delete;
    KCopyingFor& operator=(const KCopyingFor&) = delete;
    ~KCopyingFor();

private:
    const KNyxNode* const mFormer;
};

/// After a copy of both arrays: materials that the source only shows, since its node has them, are no more
/// than that in the copy either. A node that gets it shows its own. Nothing happens for other elements.
void CopyShownMaterials(KNyxLayerElement& copy, const KNyxLayerElement& source);

/// The same for a copy whose nodes are clones too, where materials have left the original nodes.
void CopyPlaces(KNyxLayerElement& copy, const KNyxLayerElement& source, const KFindClone& findClone);

/// Comes before the materials of a node are listed for its clone.
void PrepareClone(const KNyxNode& original);

/// The same for the clone of a node that shares geometries with the original.
void CopyPlaces(KNyxNode& clone, const KNyxNode& original, const KFindClone& findClone);

/// From now on the indices count among the present materials of each node.
void ShowPresentMaterials(KNyxLayerElement& element);

/// Stores what the indices mean at each node, which may get and lose materials until the content is read
/// again.
bool WritePlaces(KNyxStream& stream, const KNyxLayerElement& element);
/// Reads nothing for other elements.
bool ReadPlaces(const KNyxStream& stream, KNyxLayerElement& element);

/// A program looks at the materials of the node. They keep their order until it has looked at others.
void NoteAskedNode(const KNyxNode& node, int index);
/// It has got a material and is about to write its index.
void NoteAddedTo(const KNyxNode& node);
/// It has gone on to the contents of this node: no other needs to keep its order.
void NoteEnteredNode(const KNyxNode& node);

/// Comes before anybody looks at the indices or at what they mean: they count among the present materials of
/// each node again, unless nodes have lost different ones.
void CountIndicesAnew(const KNyxLayerElement& element);

/// What a scene does to the materials of a geometry and its nodes, so that a file can hold them, is undone
/// when this ends. It matters where materials have left: others may still take their places.
class KKeptPlaces
{
public:
    explicit KKeptPlaces(KNyxLayerContainer& geometry);
    KKeptPlaces(const KKeptPlaces&) = delete;
    KKeptPlaces& operator=(const KKeptPlaces&) = delete;
    ~KKeptPlaces();

private:
    struct KElement;
    struct KNode;

    KNyxWeakPointer<KNyxLayerContainer> mGeometry;
    std::vector<KElement> mElements;
    std::vector<KNode> mNodes;
    uint64_t mNewestId = 0; // of the objects from before
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/geometry/layers/layer_element.h"
#include "nyxfilesdk/math/matrix.h"

#include <memory>
#include <set>

namespace nyxsdk_cm_infra
{

class KNyxGeometry;
class KNyxNode;

/// A node's mesh or surface as the formats want it that hold nothing but polygons: in its final place, and
/// with each corner's values at hand. All indices lie in their lists, or are -1 where that is said.
struct KBakedMesh
{
    struct KCorner
    {
        int point;
        int normal, uv; // or -1
    };
    /// What polygons look like. Any of it may be null.
    struct KLook
    {
        KNyxSurfaceMaterial* material = nullptr;
        KNyxTexture* textures[2] = {}; // the first two diffuse ones, from the bottom up
    };
    struct KPolygon
    {
        size_t firstCorner;
        int size; // at least 3
        int look;
    };

    /// A mesh with no more polygons comes in one piece.
    static constexpr size_t kPieceSize = 65536;

    /// Puts the next polygons in place of those at hand. False behind the last one; then it begins again.
    bool NextPolygons();
    /// Fills in the normals of the polygons at hand.
    void BakeNormals();

    bool HasPolygonsAtAllPoints() const;
    std::span<const KCorner> GetCorners(const KPolygon& polygon) const
    {
        return {corners.data() + polygon.firstCorner, size_t(polygon.size)};
    }

    std::vector<KNyxVector4> points; // one for each control point
    std::vector<KNyxVector2> uvs;    // the sets that are used, whole and one after the other
    std::vector<KLook> looks;        // in the order of their first polygons
    size_t polygonCount = 0;         // of all pieces

    // The polygons at hand
    std::vector<KCorner> corners;
    std::vector<KPolygon> polygons;
    std::vector<KNyxVector4> normals; // of length 1 or 0; those of the smoothing where a mesh has none

    bool hasNormalsByPoint = false;    // all of them; else one for each corner in the mesh
    bool hasTexturesByPolygon = false; // as they are mapped, even if all polygons have the same
    KNyxLayerElement::EMappingMode uvMapping = KNyxLayerElement::eNoMapping; // of the first set in the list

    class KSource;
    std::shared_ptr<KSource> source; // of the polygons
};

/// Bakes the nodes of a scene for one file, and changes nothing in the scene.
///
/// Textures are those of the geometry's layers if it has any there, else those on the diffuse colour of the
/// materials. The coordinates are the set that a polygon's first texture names, else the first set.
class KMeshBaker
{
public:
    enum EDeformation { eUndeformed, eSkinAlone, eDeformed };
    static constexpr int kAnyCornerCount = INT_MAX;
    struct KSettings
    {
        EDeformation deformation;
        int mostCorners;
        bool prefersFirstMaterial = false;
        bool hasNormals = true;
    };

    /// Polygons with more corners than the most are cut into triangles. The message gets a line for what is
    /// left out.
    KMeshBaker(EDeformation deformation, int mostCorners, KString& message)
        : mSettings{deformation, mostCorners}, mMessage(message)
    {}

    /// Where no material is named, all polygons get the first one of the node, and not the last.
    void PreferFirstMaterial() { mSettings.prefersFirstMaterial = true; }
    /// For a format without a place for them.
    void LeaveOutNormals() { mSettings.hasNormals = false; }
    /// The points pass through shapes, the geometry's pivot, the node's geometric transform, the skin and
    /// then the matrix. False when the node has nothing that gives polygons.
    bool Bake(KNyxNode& node, KNyxXMatrix matrix, KBakedMesh& baked);
    /// Whether it is a mesh, or a surface that can be sampled.
    static bool GivesPolygons(const KNyxGeometry& geometry);
    /// Whether the node has a mesh or surface with any material or diffuse texture.
    static bool HasLook(const KNyxNode& node);

private:
    /// Tells each kind once. Returns false.
    bool LeaveOut(const char* kind);

    KSettings mSettings;
    KString& mMessage;
    std::set<std::string_view> mKindsLeftOut;
};

} // namespace nyxsdk_cm_infra

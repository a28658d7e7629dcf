#pragma once

#include "nyxfilesdk/geometry/layers/layer_element.h"
#include "nyxfilesdk/math/matrix.h"

#include <memory>
#include <set>

namespace nyxsdk_cm_infra
{

class KNyxGeometry;
class KNyxNode;

/// A node's mesh or surface for formats that hold nothing but polygons: in its place in the world, and with
/// the values of each corner at hand. All indices are valid, or -1 where a comment says so.
struct KBakedMesh
{
    struct KCorner
    {
        int point;
        int normal, uv; // or -1
    };
    /// What polygons look like. Any pointer may be null.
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

    /// Replaces the polygons at hand by the next ones. False behind the last piece; then it begins again.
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
    std::vector<KNyxVector4> normals; // of length 1 or 0; computed from the smoothing where a mesh has none

    bool hasNormalsByPoint = false;    // one for each point; else one for each corner in the mesh
    bool hasTexturesByPolygon = false; // by their mapping, even if all polygons have the same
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

    /// Polygons with more than mostCorners corners are cut into triangles. The message tells what is left
    /// out.
    KMeshBaker(EDeformation deformation, int mostCorners, KString& message)
        : mSettings{deformation, mostCorners}, mMessage(message)
    {}

    /// Where the mesh names no material, all polygons get the first one of the node, and not the last.
    void PreferFirstMaterial() { mSettings.prefersFirstMaterial = true; }
    /// For a format that holds no normals.
    void LeaveOutNormals() { mSettings.hasNormals = false; }
    /// The points pass through shapes, the geometry's pivot, the node's geometric transform, the skin and
    /// then the matrix. False when the node has nothing that gives polygons.
    bool Bake(KNyxNode& node, KNyxXMatrix matrix, KBakedMesh& baked);
    /// Whether the geometry is a mesh, or a surface that can be sampled.
    static bool GivesPolygons(const KNyxGeometry& geometry);
    /// Whether the node has a mesh or surface with any material or diffuse texture.
    static bool HasLook(const KNyxNode& node);

private:
    /// Adds each kind to the message once. Returns false.
    bool LeaveOut(const char* kind);

    KSettings mSettings;
    KString& mMessage;
    std::set<std::string_view> mKindsLeftOut;
};

} // namespace nyxsdk_cm_infra

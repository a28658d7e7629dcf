/*
 * Walks the nodes below a root, bakes the geometry of each and writes it as a group of points,
 * texture coordinates, normals and faces. Indices count through the whole file, so the group
 * writer keeps for each kind of line where the current mesh begins, and faces add that to their
 * own places. If any node has a look, a material library is written next to the OBJ file. Both
 * files are finished only at the very end, when nothing has failed.
 */
#include "nyxfilesdk/nyxioplugins/obj/obj_writer.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/common/text_writer.h"
#include "nyxfilesdk/nyxioplugins/obj/material_writer.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_formats.h"
#include "nyxfilesdk/objects/missing_content.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/renaming/unique_names.h"

#include <optional>

namespace nyxsdk_cm_infra
{

namespace
{

/// Writes meshes one after the other. Their indices run on through the file.
class KGroupWriter
{
public:
    /// Without materials, no "usemtl" lines are written.
    KGroupWriter(KTextWriter& out, KObjMaterialWriter* materials) : mOut(out), mMaterials(materials) {}
    void Write(const KString& name, KBakedMesh& mesh);

private:
    using KCorner = KBakedMesh::KCorner;

    /// The lines of one kind in the file, which are numbered from 1.
    template <class T>
    struct KLines
    {
        /// False when the mesh has the lines of the one before. Groups that were read from one file do: each
        /// has all its entries, and uses some.
        bool Begin(const std::vector<T>& values, bool usesAll)
        {
            // On a match first and next stay as they are, so the faces point at the lines already
            // written. Otherwise a mesh of 8 points at the start of the file gets first 1 and next
            // 9, and the mesh after it begins at 9. A mesh that uses all its entries neither looks
            // for a match nor leaves its values for one.
            if (!usesAll && values == shared)
                return false;
            Begin();
            next += int64_t(values.size());
            if (!usesAll)
                shared = values;
            return true;
        }
        // Also used alone when the count isn't known beforehand; the caller then moves next on
        // itself. Clearing the shared values keeps them from being matched with a first that isn't
        // theirs.
        void Begin()
        {
            first = next;
            shared.clear();
        }

        int64_t first = 1, next = 1; // of the mesh that is being written, and behind it
        std::vector<T> shared;
    };

    void WriteUVs(KBakedMesh& mesh);
    void WriteNormals(KBakedMesh& mesh, bool usesAllPoints);
    void WriteFaces(KBakedMesh& mesh);
    // The keyword brings its own blank, as in "vn ". The fourth coordinate is not written.
    void WriteVector(std::string_view keyword, const KNyxVector4& v)
    {
        for (const char character : keyword)
            mOut << character;
        mOut.PutPrecise(v[0]) << ' ';
        mOut.PutPrecise(v[1]) << ' ';
        mOut.PutPrecise(v[2]) << '\n';
    }
    void UseLook(const KBakedMesh::KLook& look);

    /// A face has a kind of value at all its corners, or at none.
    static bool HasAll(std::span<const KCorner> corners, int KCorner::*kind)
    {
        return std::ranges::all_of(corners, [=](const KCorner& corner) { return corner.*kind >= 0; });
    }

    KTextWriter& mOut;
    KObjMaterialWriter* mMaterials;
    KLines<KNyxVector4> mPoints, mNormals;
    KLines<KNyxVector2> mUVs;
    bool mHasUVsByCorner = false;       // within the mesh that is being written
    const KString* mUsedName = nullptr; // within the mesh that is being written
};

/// Whether the corners have every one of the coordinates.
bool UseAllUVs(KBakedMesh& mesh)
{
    // Shifted by one, so that a corner with -1 falls on place 0. With 3 coordinates and corners
    // that use -1, 0 and 2, places 0, 1 and 3 are set; place 2 stays false, and so does the
    // result. A mesh without coordinates gives true.
    std::vector<char> isUsed(mesh.uvs.size() + 1);
    isUsed[0] = true; // for corners without any
    // Runs to the end even when all are found: the later passes call NextPolygons again without a
    // reset.
    while (!mesh.uvs.empty() && mesh.NextPolygons()) {
        for (const KBakedMesh::KCorner& corner : mesh.corners)
            isUsed[size_t(corner.uv + 1)] = true;
    }
    return std::ranges::find(isUsed, false) == isUsed.end();
}

// The faces must come last. They need the first index of each kind, and WriteUVs decides whether
// coordinates are counted by entry or by corner.
void KGroupWriter::Write(const KString& name, KBakedMesh& mesh)
{
    mOut << "g " << name << '\n';
    const bool usesAllPoints = mesh.HasPolygonsAtAllPoints();
    if (mPoints.Begin(mesh.points, usesAllPoints)) {
        for (const KNyxVector4& point : mesh.points)
            WriteVector("v ", point);
    }
    WriteUVs(mesh);
    WriteNormals(mesh, usesAllPoints);
    WriteFaces(mesh);
}

// A texture that swaps u and v has its coordinates written the other way round. If one answer
// holds for the whole mesh, each entry is written once; otherwise each corner gets a line of its
// own, swapped as the look of its polygon asks.
void KGroupWriter::WriteUVs(KBakedMesh& mesh)
{
    std::vector<bool> isSwapped;
    for (const KBakedMesh::KLook& look : mesh.looks)
        isSwapped.push_back(look.textures[0] && look.textures[0]->GetSwapUV());
    auto write = [&](const KNyxVector2& uv, bool swap) {
        mOut << "vt " << uv[swap ? 1 : 0] << ' ' << uv[swap ? 0 : 1] << '\n';
    };
    // Only then can two corners need one entry in two ways.
    mHasUVsByCorner = mesh.hasTexturesByPolygon && std::ranges::count(isSwapped, true) > 0;
    if (!mHasUVsByCorner) {
        const bool swaps = !isSwapped.empty() && isSwapped[0];
        // Swapped lines differ from the values that Begin compares, so such a mesh is passed as
        // using all: it then neither reuses lines nor offers its own.
        if (mUVs.Begin(mesh.uvs, swaps || UseAllUVs(mesh))) {
            for (const KNyxVector2& uv : mesh.uvs)
                write(uv, swaps);
        }
        return;
    }
    mUVs.Begin();
    while (mesh.NextPolygons()) {
        for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
            if (const auto corners = mesh.GetCorners(polygon); HasAll(corners, &KCorner::uv)) {
                for (const KCorner& corner : corners)
                    write(mesh.uvs[size_t(corner.uv)], isSwapped[size_t(polygon.look)]);
                // Two quads with coordinates move this on by 8. WriteFaces counts the same way, so
                // both must go through the polygons in the same order and skip the same ones.
                mUVs.next += polygon.size;
            }
        }
    }
}

// Normals by point are baked once and written like the points, one line for each entry. Others are
// baked anew for each batch from NextPolygons and get a line for each corner, but only where all
// corners of the polygon have one.
void KGroupWriter::WriteNormals(KBakedMesh& mesh, bool usesAllPoints)
{
    if (mesh.hasNormalsByPoint) {
        mesh.BakeNormals();
        if (mNormals.Begin(mesh.normals, usesAllPoints)) {
            for (const KNyxVector4& normal : mesh.normals)
                WriteVector("vn ", normal);
        }
        return;
    }
    mNormals.Begin();
    while (mesh.NextPolygons()) {
        mesh.BakeNormals();
        for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
            if (const auto corners = mesh.GetCorners(polygon); HasAll(corners, &KCorner::normal)) {
                for (const KCorner& corner : corners)
                    WriteVector("vn ", mesh.normals[size_t(corner.normal)]);
                mNormals.next += polygon.size;
            }
        }
    }
}

void KGroupWriter::WriteFaces(KBakedMesh& mesh)
{
    // Each group names its material again, even if the group before it ended with the same one.
    mUsedName = nullptr;
    int look = 0;
    if (!mesh.looks.empty())
        UseLook(mesh.looks[0]);
    int64_t nextUV = mUVs.first, nextNormal = mNormals.first; // where each corner has a line of its own
    while (mesh.NextPolygons()) {
        for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
            // Looks[0] is already in use, so a mesh with one look gets no further lines here.
            if (polygon.look != look)
                UseLook(mesh.looks[size_t(look = polygon.look)]);
            const auto corners = mesh.GetCorners(polygon);
            const bool hasUVs = HasAll(corners, &KCorner::uv), hasNormals = HasAll(corners, &KCorner::normal);
            mOut << 'f';
            for (const KCorner& corner : corners) {
                // Places in the mesh count from 0 and first from 1, so the sum is the index in the
                // file: point 0 of a mesh that begins at 9 is 9.
                mOut.Put(' ', mPoints.first + corner.point);
                // The three forms are "1/2/3" with both, "1/2" without normals and "1//3" without
                // coordinates, where the lone slash keeps the place of the missing index.
                if (hasUVs)
                    mOut.Put('/', mHasUVsByCorner ? nextUV++ : mUVs.first + corner.uv);
                else if (hasNormals)
                    mOut << '/';
                if (hasNormals)
                    mOut.Put('/', mesh.hasNormalsByPoint ? mNormals.first + corner.normal : nextNormal++);
            }
            mOut << '\n';
        }
    }
}

// Compares the address of the name, not its text, so looks that lead to the same name object in a
// row give one "usemtl" line.
void KGroupWriter::UseLook(const KBakedMesh::KLook& look)
{
    if (!mMaterials)
        return;
    const KString& name = mMaterials->Use(look.material, look.textures[0], look.textures[1]);
    if (std::exchange(mUsedName, &name) != &name)
        mOut << "usemtl " << name << '\n';
}

bool HasAnyLook(KNyxNode& root)
{
    for (KNyxNodeWalk walk(root); const KNyxNode* node = walk.Next();) {
        if (KMeshBaker::HasLook(*node))
            return true;
    }
    return false;
}

/// Names the groups. Readers call one without a name "default", and tell no cases apart.
class KGroupNames
{
public:
    explicit KGroupNames(KNyxNode& root) : mRoot(root) {}
    // A node with a name keeps it, even if another has the same. The names of all nodes are
    // gathered only when the first one without a name comes up. That one gets "default" if no node
    // is called so in any case; the next ones find it taken and get a number.
    KString Get(const KNyxNode& node)
    {
        const KString name = MakeObjWord(node.GetName()), unnamed = "default";
        if (!name.IsEmpty())
            return name;
        for (KNyxNodeWalk walk(mRoot); const KNyxNode* other = mHasNames ? nullptr : walk.Next();)
            mNames.Add(MakeObjWord(other->GetName()));
        mHasNames = true;
        if (mNames.Find(unnamed, KUniqueNames::eAnyCase))
            return mNames.AddNumbered(unnamed, "", KUniqueNames::eAnyCase);
        mNames.Add(unnamed);
        return unnamed;
    }

private:
    KNyxNode& mRoot;
    KUniqueNames mNames; // of all nodes, once it is needed
    bool mHasNames = false;
};

} // namespace

KNyxWriter* CreateWriterObj(KNyxSdkManager& manager, KNyxExporter&, int, int pluginId)
{
    return new KNyxWriterObj(manager, pluginId);
}

KString KNyxWriterObj::GetMaterialLibraryName(const char* path) { return GetLibraryName(path); }

bool KNyxWriterObj::WriteNodes(KNyxNode& root)
{
    // Stands before all the work, so that the check near the end covers the whole of it.
    const KMissingContent missingContent;
    KTextWriter& out = *mOut;
    out << "# \n# Corvalent OBJ file\n# Created with Morvane NYX\n# \n";
    std::optional<KObjMaterialWriter> materials;
    // The library is opened before the first group, because its "mtllib" line has to precede the
    // "usemtl" lines.
    if (HasAnyLook(root)) {
        if (!materials.emplace(mFileName, mMessage).GetFile().IsGood()) {
            mMessage += KString("Unable to create material library \"") + materials->GetFileName() + "\".\n";
            return Fail(eFileNotCreated);
        }
        out << "mtllib " << materials->GetFileName() << "\n\n";
    }

    const KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    const bool deforms = settings.GetBoolProp("Export|AdvOptGrp|FileFormat|Obj|Deformation", true);
    const bool triangulates = settings.GetBoolProp("Export|AdvOptGrp|FileFormat|Obj|Triangulate", true);
    KMeshBaker baker(deforms ? KMeshBaker::eDeformed : KMeshBaker::eUndeformed,
                     triangulates ? 3 : KMeshBaker::kAnyCornerCount, mMessage);
    KGroupWriter groups(out, materials ? &*materials : nullptr);
    KGroupNames names(root);
    KBakedMesh mesh;
    // The walk ends early once the output has failed. Nodes without an attribute, or that can't be
    // baked, are passed over and get no group.
    for (KNyxNodeWalk walk(root); KNyxNode* node = out.IsGood() ? walk.Next() : nullptr;) {
        if (!node->GetNodeAttribute() || !baker.Bake(*node, node->GetGlobalFromDefaultTake(), mesh))
            continue;
        groups.Write(names.Get(*node), mesh);
        if (materials)
            materials->NoteLayers(*node->GetGeometry(), mesh);
    }

    if (materials)
        mMessage += materials->DescribeLosses();
    mMessage += DescribeShownNodes(root) + DescribeLostAxes(*root.GetScene());
    // No old file gives way before both new ones are written, nor to one that lacks something.
    KMemoryReserve::Checkpoint();
    if (missingContent.IsAny())
        return Fail(eUnidentifiedError, KMissingContent::kText);
    if (!out.Sync() || (materials && !materials->GetFile().Sync()))
        return Fail(eOutOfDiskSpace);
    const auto finish = [&](KTextWriter& file) {
        return file.Finish() || Fail(eOutOfDiskSpace, file.GetRefusal());
    };
    // The library comes first, and a refusal there stops the OBJ file too, so no finished OBJ file
    // names a library that wasn't finished.
    return (!materials || finish(materials->GetFile())) && finish(out);
}

} // namespace nyxsdk_cm_infra

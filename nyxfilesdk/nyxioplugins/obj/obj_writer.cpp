#include "nyxfilesdk/nyxioplugins/obj/obj_writer.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/obj/material_writer.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_formats.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/shading/texture.h"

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
    void Write(const char* name, const KBakedMesh& mesh);

private:
    using KCorner = KBakedMesh::KCorner;

    // Each returns the count of its lines.
    int64_t WriteUVs(const KBakedMesh& mesh);
    int64_t WriteNormals(const KBakedMesh& mesh);
    void WriteFaces(const KBakedMesh& mesh);
    void WriteVector(const char* keyword, const KNyxVector4& v)
    {
        mOut << keyword << v[0] << ' ' << v[1] << ' ' << v[2] << '\n';
    }
    void UseLook(const KBakedMesh::KLook& look);

    /// A face has a kind of value at all its corners, or at none.
    static bool HasAll(std::span<const KCorner> corners, int KCorner::*kind)
    {
        return std::ranges::all_of(corners, [=](const KCorner& corner) { return corner.*kind >= 0; });
    }

    KTextWriter& mOut;
    KObjMaterialWriter* mMaterials;
    int64_t mFirstPoint = 1, mFirstUV = 1, mFirstNormal = 1; // of the mesh that is being written
    const KString* mUsedName = nullptr;                      // within that mesh
};

void KGroupWriter::Write(const char* name, const KBakedMesh& mesh)
{
    mOut << "g " << MakeObjWord(name) << '\n';
    for (const KNyxVector4& point : mesh.points)
        WriteVector("v ", point);
    const int64_t uvCount = WriteUVs(mesh);
    const int64_t normalCount = WriteNormals(mesh);
    WriteFaces(mesh);
    mFirstPoint += int64_t(mesh.points.size());
    mFirstUV += uvCount;
    mFirstNormal += normalCount;
}

int64_t KGroupWriter::WriteUVs(const KBakedMesh& mesh)
{
    std::vector<bool> isSwapped;
    for (const KBakedMesh::KLook& look : mesh.looks)
        isSwapped.push_back(look.textures[0] && look.textures[0]->GetSwapUV());
    int64_t count = 0;
    auto write = [&](const KNyxVector2& uv, bool swap) {
        mOut << "vt " << uv[swap ? 1 : 0] << ' ' << uv[swap ? 0 : 1] << '\n';
        ++count;
    };
    if (!mesh.hasTexturesByPolygon) {
        for (const KNyxVector2& uv : mesh.uvs)
            write(uv, !isSwapped.empty() && isSwapped[0]);
        return count;
    }
    for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
        if (const auto corners = mesh.GetCorners(polygon); HasAll(corners, &KCorner::uv)) {
            for (const KCorner& corner : corners)
                write(mesh.uvs[size_t(corner.uv)], isSwapped[size_t(polygon.look)]);
        }
    }
    return count;
}

int64_t KGroupWriter::WriteNormals(const KBakedMesh& mesh)
{
    if (mesh.hasNormalsByPoint) {
        for (const KNyxVector4& normal : mesh.normals)
            WriteVector("vn ", normal);
        return int64_t(mesh.normals.size());
    }
    int64_t count = 0;
    for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
        if (const auto corners = mesh.GetCorners(polygon); HasAll(corners, &KCorner::normal)) {
            for (const KCorner& corner : corners)
                WriteVector("vn ", mesh.normals[size_t(corner.normal)]);
            count += polygon.size;
        }
    }
    return count;
}

void KGroupWriter::WriteFaces(const KBakedMesh& mesh)
{
    mUsedName = nullptr;
    int look = 0;
    if (!mesh.looks.empty())
        UseLook(mesh.looks[0]);
    int64_t nextUV = mFirstUV, nextNormal = mFirstNormal; // where each corner has a line of its own
    for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
        if (polygon.look != look)
            UseLook(mesh.looks[size_t(look = polygon.look)]);
        const auto corners = mesh.GetCorners(polygon);
        const bool hasUVs = HasAll(corners, &KCorner::uv), hasNormals = HasAll(corners, &KCorner::normal);
        mOut << 'f';
        for (const KCorner& corner : corners) {
            mOut << ' ' << mFirstPoint + corner.point;
            if (hasUVs || hasNormals)
                mOut << '/';
            if (hasUVs)
                mOut << (mesh.hasTexturesByPolygon ? nextUV++ : mFirstUV + corner.uv);
            if (hasNormals)
                mOut << '/' << (mesh.hasNormalsByPoint ? mFirstNormal + corner.normal : nextNormal++);
        }
        mOut << '\n';
    }
}

void KGroupWriter::UseLook(const KBakedMesh::KLook& look)
{
    if (!mMaterials)
        return;
    const KString& name = mMaterials->Use(look.material, look.textures[0]);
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

} // namespace

KNyxWriter* CreateWriterObj(KNyxSdkManager& manager, KNyxExporter&, int, int pluginId)
{
    return new KNyxWriterObj(manager, pluginId);
}

bool KNyxWriterObj::WriteNodes(KNyxNode& root)
{
    KTextWriter& out = *mOut;
    out << "# \n# Corvalent OBJ file\n# Created with Morvane NYX\n# \n";
    std::optional<KObjMaterialWriter> materials;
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
    KBakedMesh mesh;
    for (KNyxNodeWalk walk(root); KNyxNode* node = out.IsGood() ? walk.Next() : nullptr;) {
        if (node->GetNodeAttribute() && baker.Bake(*node, node->GetGlobalFromDefaultTake(), mesh))
            groups.Write(node->GetName(), mesh);
    }

    // No old file gives way before both new ones are written, nor to one that lacks something.
    KMemoryReserve::Checkpoint();
    return (out.Flush() && (!materials || materials->GetFile().Finish()) && out.Finish()) ||
           Fail(eOutOfDiskSpace);
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/common/corner_entries.h"
#include "nyxfilesdk/nyxioplugins/native/nyx5_writer.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "tests/nyxioplugins/obj/obj_fixture.h"

// What a mesh looks like, picture by picture, after one save and after three.

using testing::HasSubstr;

namespace
{

using Material = KNyxSurfaceMaterial;

/// What a format can't hold of it.
enum ELoss { eNothing = 0, eUpperPictures = 1, eCoordinatesOfTheSecond = 2, eScaling = 4, eEdges = 8 };

class SurfacesBetweenFormats : public ObjTest
{
protected:
    KNyxTexture* MakePicture(const char* name, const char* uvSet = nullptr)
    {
        Put(name + std::string(".png"), name);
        KNyxTexture* texture = KNyxTexture::Create(mScene, name);
        texture->SetFileName((mFolder / name + ".png").c_str());
        if (uvSet)
            texture->UVSet.Set(uvSet);
        return texture;
    }

    /// A sheet of 3 x 3 squares: a table, a wall under two pictures, and a floor whose picture is repeated.
    void MakeScene()
    {
        KNyxMesh* mesh = KNyxMesh::Create(mScene, "house");
        KNyxNode* node = Make("house", mScene->GetRootNode());
        node->SetNodeAttribute(mesh);
        mesh->InitMaterialIndices(Element::eByPolygon);
        mesh->InitControlPoints(16);
        for (int i = 0; i < 16; ++i)
            mesh->SetControlPointAt({double(i % 4), double(i / 4), 0}, i);
        for (int i = 0; i < 9; ++i) {
            const int corner = i / 3 * 4 + i % 3;
            mesh->BeginPolygon(i % 3);
            for (int point : {corner, corner + 1, corner + 5, corner + 4})
                mesh->AddPolygon(point);
        }
        for (int i = 0; const char* name : {"a", "b"}) {
            auto* set = KNyxLayerElementUV::Create(mesh, name);
            set->SetMappingMode(Element::eByControlPoint);
            for (int point = 0; point < 16; ++point)
                set->GetDirectArray().Add({point / 16.0, double(i)});
            while (!mesh->GetLayer(i))
                mesh->CreateLayer();
            mesh->GetLayer(i++)->SetUVs(set);
        }
        mesh->BuildMeshEdgeArray();
        auto* creases = KNyxLayerElementCrease::Create(mesh, "");
        auto* smoothing = KNyxLayerElementSmoothing::Create(mesh, "");
        auto* shown = KNyxLayerElementVisibility::Create(mesh, "");
        mesh->GetLayer(0)->SetEdgeCrease(creases);
        mesh->GetLayer(0)->SetSmoothing(smoothing);
        mesh->GetLayer(0)->SetVisibility(shown);
        for (Element* element : std::initializer_list<Element*>{creases, smoothing, shown})
            element->SetMappingMode(Element::eByEdge);
        for (int edge = 0; edge < mesh->GetMeshEdgeCount(); ++edge) {
            creases->GetDirectArray().Add(edge / 32.0);
            smoothing->GetDirectArray().Add(edge % 2);
            shown->GetDirectArray().Add(edge % 3 == 0);
        }

        for (const char* name : {"table", "wall", "floor"}) {
            auto* material = KNyxSurfacePhong::Create(mScene, name);
            material->GetShininess().Set(50);
            node->AddMaterial(material);
        }
        auto getDiffuse = [&](const char* name) {
            return mScene->GetMaterial(name)->FindProperty(Material::sDiffuse);
        };
        getDiffuse("table").ConnectSrcObject(MakePicture("wood", "a"));
        auto* layers = KNyxLayeredTexture::Create(mScene, "layers");
        layers->ConnectSrcObject(MakePicture("plaster", "b"));
        layers->ConnectSrcObject(MakePicture("dirt", "a"));
        getDiffuse("wall").ConnectSrcObject(layers);
        KNyxTexture* stone = MakePicture("stone"); // has the first set, since it names none
        stone->SetScale(8, 8);
        getDiffuse("floor").ConnectSrcObject(stone);
        mScene->GetMaterial("floor")
            ->FindProperty(Material::sBump)
            .ConnectSrcObject(MakePicture("gaps", "a"));
    }

    /// "plaster 0.25 1 dirt 0.25 0" for each square, by the corner where it begins.
    static std::string Describe(const KNyxScene& scene, int losses)
    {
        std::map<double, std::string> texts;
        KNyxNode& node = *scene.GetRootNode()->FindChild("house", true);
        KNyxMesh& mesh = *node.GetMesh();
        KString message;
        KBakedMesh baked;
        KMeshBaker(KMeshBaker::eUndeformed, KMeshBaker::kAnyCornerCount, message).Bake(node, {}, baked);
        for (int i = 0; i < int(baked.polygons.size()); ++i) {
            int first = mesh.GetPolygonIndex(i);
            auto getPlace = [&](int corner) {
                const KNyxVector4& point = mesh.GetControlPoints()[mesh.GetPolygonVertices()[corner]];
                return std::round(point[0] + 10 * point[1]);
            };
            for (int corner = first; corner < mesh.GetPolygonIndex(i) + mesh.GetPolygonSize(i); ++corner)
                first = getPlace(corner) < getPlace(first) ? corner : first;
            std::ostringstream text;
            const KNyxTexture* bottom = nullptr;
            for (const KNyxTexture* texture : baked.looks[size_t(baked.polygons[size_t(i)].look)].textures) {
                if (!texture || (bottom && losses & eUpperPictures))
                    continue;
                bottom = bottom && losses & eCoordinatesOfTheSecond ? bottom : texture;
                text << ExtractFileName(texture->GetFileName(), false).Buffer();
                const KNyxLayerElementUV* set = FindSet(mesh, *bottom);
                const int entry = set ? KCornerEntries(mesh, *set).Find(i, first) : -1;
                for (int j = 0; j < 2 && entry >= 0; ++j)
                    text << ' ' << std::round(set->GetDirectArray().GetAt(entry)[j] * 1000) / 1000;
                if (texture->GetScaleU() != 1 && !(losses & eScaling))
                    text << " x" << texture->GetScaleU();
                text << ", ";
            }
            texts[getPlace(first)] = text.str();
        }
        std::ostringstream text;
        for (const auto& [place, look] : texts)
            text << place << ": " << look << "\n";
        for (int edge = 0, a, b; edge < mesh.GetMeshEdgeCount() && !(losses & eEdges); ++edge) {
            mesh.GetMeshEdgeVertices(edge, a, b);
            text << a << "-" << b << ": " << mesh.GetEdgeCreaseInfo(edge)
                 << mesh.GetLayer(0, Element::eSmoothing)->GetSmoothing()->GetDirectArray().GetAt(edge)
                 << mesh.GetLayer(0, Element::eVisibility)->GetVisibility()->GetDirectArray().GetAt(edge)
                 << "\n";
        }
        return text.str();
    }
    static const KNyxLayerElementUV* FindSet(const KNyxMesh& mesh, const KNyxTexture& texture)
    {
        for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
            if (layer->GetUVs() && texture.UVSet.Get() == layer->GetUVs()->GetName())
                return layer->GetUVs();
        }
        return mesh.GetLayer(0)->GetUVs();
    }

    std::string mFormat; // of the last file

    void Save(const std::string& format)
    {
        const std::string path = mFolder / "scene.nyx";
        if (format == "5") {
            KNyxWriterNyx writer(*mManager, nullptr, 0);
            EXPECT_TRUE(writer.FileCreate(path.c_str()) && writer.Write(mScene, writer.GetWriteOptions()));
        } else if (format == "6") {
            const KNyxObjectOwner<KNyxExporter> exporter = KNyxExporter::Create(mManager, "");
            EXPECT_TRUE(exporter->Initialize(path.c_str()) && exporter->Export(mScene));
        } else {
            mExtension = (mFormat = format).c_str();
            EXPECT_TRUE(Export("scene." + (format == "7" ? "nyx" : format))) << mError;
        }
    }
};

} // namespace

TEST_F(SurfacesBetweenFormats, KeepTheirPictures)
{
    TurnOff("Export|AdvOptGrp|FileFormat|Obj|Triangulate");
    MakeScene();
    KNyxScene* const scene = mScene;
    const struct
    {
        std::string format;
        int losses;
        std::vector<const char*> messages;
    } cases[] = {
        {"7", eNothing, {}},
        {"6", eNothing, {}},
        {"5", eEdges, {}},
        {"dae", eEdges | eScaling, {}},
        {"vts", eEdges | eCoordinatesOfTheSecond, {"below them (1): \"dirt\"\n", "no place (1): \"gaps\"\n"}},
        {"obj",
         eEdges | eScaling | eUpperPictures,
         {"moved (1): \"stone\"\n", "no place (2): \"dirt\", \"gaps\"\n"}},
    };
    for (const auto& [format, losses, messages] : cases) {
        SCOPED_TRACE(format);
        mScene = scene;
        const std::string before = Describe(*scene, eNothing), expected = Describe(*scene, losses);
        for (int i = 0; i < 3; ++i) {
            Save(format);
            for (const char* message : i == 0 ? messages : std::vector<const char*>())
                EXPECT_THAT(mMessage, HasSubstr(message));
            ASSERT_TRUE(Import("scene." + (format.size() == 1 ? "nyx" : format))) << mError;
            EXPECT_EQ(Describe(*mScene, losses), expected) << i;
        }
        EXPECT_EQ(Describe(*scene, eNothing), before);
    }

    // And the same through the layers, with no file in between.
    mScene = scene;
    auto* spare = KNyxSurfacePhong::Create(scene, "spare"); // that no polygon has, with a picture of others
    spare->GetShininess().Set(50);
    spare->GetDiffuseColor().ConnectSrcObject(scene->GetTexture("wood"));
    Node("house")->AddMaterial(spare);
    EXPECT_TRUE(KNyxMaterialConverter(*mManager).AssignTexturesToLayerElements(*scene));
    const std::string expected = Describe(*scene, eEdges | eScaling);
    for (const char* format : {"obj", "vts", "dxf"}) {
        Save(format);
        EXPECT_THAT(mMessage, HasSubstr("\"gaps\"")) << format;
    }
    Save("dae");
    ASSERT_TRUE(Import("scene.dae"));
    EXPECT_EQ(Describe(*mScene, eEdges | eScaling), expected);
    const KNyxNode* node = Node("house");
    for (int i = 0; const KNyxSurfaceMaterial* material = node->GetMaterial(i); ++i) {
        const auto* phong = KNyxCast<KNyxSurfacePhong>(material);
        EXPECT_TRUE(phong && phong->GetShininess().Get() == 50) << material->GetName();
    }
}

/*
 * Checks the OBJ export by building scenes in memory, or reading them from small files, and
 * comparing the text that is written. AddMesh, MakeTexture and Map build the input, and Lines cuts
 * the output down to the keywords a test is about. Where the text alone proves little, the file
 * goes back through the importer or through tinyobjloader as an independent reader. Some tests
 * also compare descriptions of the scene and counts of objects around an export, since writing
 * must leave the scene as it was. Import puts its result in mScene, so a test that exports one
 * scene repeatedly has to set it back.
 */
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/whole_scene.h"
#include "tests/nyxioplugins/obj/obj_fixture.h"

#define TINYOBJLOADER_IMPLEMENTATION
#include <tiny_obj_loader.h>

#include <regex>

using testing::HasSubstr;

namespace
{

class ObjWriter : public ObjTest
{
protected:
    /// On the corners of a square.
    KNyxMesh* AddMesh(const char* name, const std::vector<int>& polygons)
    {
        // The points run around the unit square: (0, 0), (1, 0), (1, 1), (0, 1). The integer
        // division i / 2 gives y. In the list of polygons the last corner of each is stored as
        // ~index, so {0, 1, 2, ~3} is the whole square.
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        for (int i = 0; i < 4; ++i)
            mesh->SetControlPointAt({double(i == 1 || i == 2), double(i / 2), 0}, i);
        mesh->SetPolygons(polygons);
        Make(name, mScene->GetRootNode())->SetNodeAttribute(mesh);
        return mesh;
    }
    KNyxTexture* MakeTexture(const std::string& file)
    {
        KNyxTexture* texture = KNyxTexture::Create(mScene, "texture");
        // The picture need not exist; tests that want it found put it there themselves.
        texture->SetFileName((mFolder / file).c_str());
        return texture;
    }
    static void Map(Element* element, Element::EMappingMode mapping, const std::vector<int>& indices)
    {
        // Replaces the indices but leaves the direct values alone, so a test can point past their
        // end on purpose.
        element->SetMappingMode(mapping);
        element->SetReferenceMode(Element::eIndexToDirect);
        element->GetIndexArray().Clear();
        for (int index : indices)
            element->GetIndexArray().Add(index);
    }

    /// The lines that begin so, with "|" for their ends and short numbers.
    std::string Lines(const std::string& keywords, const std::string& name = "out.obj") const
    {
        std::istringstream text(Get(name));
        // The blank after the keyword keeps "v" from matching vt and vn. The second pattern
        // shortens numbers: 1.000000 becomes 1, 0.500000 becomes 0.5, and -0.000000 loses its sign
        // as well. Zeros in front of a point stay, so 10.000000 becomes 10.
        const std::regex wanted("(" + keywords + ") .*"), zeros(R"(-(?=0\.0+\b)|\.?0+\b(?!\.))");
        std::string lines;
        for (std::string line; std::getline(text, line);) {
            if (std::regex_match(line, wanted))
                lines += (line.find('.') != line.npos ? std::regex_replace(line, zeros, "") : line) + "|";
        }
        return lines;
    }
};

// Both groups come from one file and index the same lists, so v and vt are written once, before
// the first faces. Mesh c was built apart, but its four points equal those already written, and it
// refers to them instead of adding more. A second round trip must then give the same bytes.
TEST_F(ObjWriter, GroupsOfOneFileGoOnSharingItsLists)
{
    ASSERT_TRUE(Read("v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nvt 0 0\nvt 1 0\nvt 1 1\nvt 0 1\n"
                     "g a\nf 1/1 2/2 3/3\ng b\nf 2/2 3/3 4/4\n"));
    AddMesh("c", {0, 1, ~2});
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(Lines("v|vt|g|f"),
              "g a|v 0 0 0|v 1 0 0|v 1 1 0|v 0 1 0|vt 0 0|vt 1 0|vt 1 1|vt 0 1|f 1/1 2/2 3/3|"
              "g b|f 2/2 3/3 4/4|g c|f 1 2 3|");
    ASSERT_TRUE(Import("out.obj") && Export("again.obj"));
    EXPECT_EQ(Get("again.obj"), Get("out.obj"));
}

TEST_F(ObjWriter, WritesGroupsWhoseIndicesRunOn)
{
    AddMesh("a b", {0, 1, 2, ~3});
    // This has to come before the second "a b" is added, while the name still means one node.
    Node("a b")->SetDefaultT({1, 2, 3});
    // Of the three polygons one has two corners and one names point 9 of a mesh with four points.
    // Both are left out, and the message counts them.
    KNyxMesh* second = AddMesh("a b", {0, 1, ~2, 0, ~1, 0, 1, ~9});
    second->ComputeVertexNormals();
    ASSERT_TRUE(Export("new/out.obj"));
    EXPECT_TRUE(Get("new/out.obj")
                    .starts_with("# \n# Corvalent OBJ file\n# Created with Morvane NYX\n# \ng a_b\nv "
                                 "1.000000 2.000000 3.000000\n"));
    // The square is cut into two triangles. The second mesh starts at point 5 because the first
    // has used four, while its normals start at 1 because the first has none.
    EXPECT_EQ(Lines("g|f|usemtl", "new/out.obj"), "g a_b|f 1 2 3|f 3 4 1|g a_b_ncl1_1|f 5//1 6//2 7//3|");
    EXPECT_THAT(mMessage, HasSubstr("2 polygon(s)"));
    // Get answers "no file" for a file that isn't there: without materials no library is written.
    EXPECT_EQ(Get("new/out.mtl"), "no file");

    TurnOff("Export|AdvOptGrp|FileFormat|Obj|Triangulate");
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_THAT(Lines("f"), testing::StartsWith("f 1 2 3 4|"));
}

// With one normal per polygon, a polygon that is dropped must take its normal with it. A seventh
// of them names the missing point 9, so a writer that counted just the polygons it writes would
// shift the normals behind the first gap.
TEST_F(ObjWriter, PolygonsOfALargeMeshKeepTheirNormals)
{
    constexpr int kCount = 70'000; // more than the writer has at hand at a time
    auto isWhole = [](int polygon) { return polygon % 7 != 0; };
    std::vector<int> corners;
    for (int i = 0; i < kCount; ++i)
        corners.insert(corners.end(), {0, 1, isWhole(i) ? ~2 : ~9});
    KNyxMesh* mesh = AddMesh("a", corners);
    mesh->InitNormals();
    KNyxLayerElementNormal& given = *mesh->GetLayer(0)->GetNormals();
    given.SetMappingMode(Element::eByPolygon);
    given.GetDirectArray().Clear();
    // Neighbors get clearly different directions, so a shift by a single polygon shows up in the
    // comparison.
    for (int i = 0; i < kCount; ++i)
        given.GetDirectArray().Add({std::cos(i), std::sin(i), 0, 0});

    ASSERT_TRUE(Export("out.obj") && Import("out.obj"));
    const KNyxLayerElementNormal& read = *Node("a")->GetMesh()->GetLayer(0)->GetNormals();
    int next = 0, different = 0;
    for (int i = 0; i < kCount; ++i) {
        // Goes over the polygons as they were given but moves next on just for those that were
        // kept. At the end next is 60'000 * 3 = 180'000, the number of normals that must have been
        // read. The tolerance allows for the rounding in the text.
        for (int corner = 0; isWhole(i) && corner < 3; ++corner)
            different += KgeVectorCompare(read.GetDirectArray().GetAt(next++),
                                          given.GetDirectArray().GetAt(i), 1e-5) != 0;
    }
    EXPECT_EQ(read.GetDirectArray().GetCount(), next);
    EXPECT_EQ(different, 0);
}

// Fixes the order of the steps. Point 0 starts at x = 0; half of the shape's way to 2 gives 1, the
// pivot 3, the geometric scaling 12, the bone's quarter turn moves that to y = 12, and the node
// adds z = 5. In another order the numbers would differ: scaling before the pivot, for one, would
// give 4 + 2 = 6.
TEST_F(ObjWriter, PointsPassShapesPivotGeometricTransformSkinAndNode)
{
    KNyxMesh* mesh = AddMesh("a", {0, 1, ~2});
    mesh->InitNormals();
    mesh->SetControlPointNormalAt({1, 1, 0}, 0);
    KNyxShape* shape = KNyxShape::Create(mManager, "");
    shape->SetControlPointAt({2, 0, 0}, 0);
    mesh->AddShape(shape, "shape");
    mesh->SetDefaultShape("shape", 50);
    mesh->SetPivot({{2, 0, 0}, {0, 0, 0}, {1, 1, 1}});
    Node("a")->SetGeometricScaling(KNyxNode::eSourceSet, {4, 3, 1});
    Node("a")->SetDefaultT({0, 0, 5});
    KNyxNode* bone = Make("bone", Node("a"));
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
    cluster->SetLink(bone);
    // The cluster holds point 0 alone. Point 1 does not turn with the bone and ends at 12 0 5.
    cluster->AddControlPointIndex(0, 1);
    KNyxSkin* skin = KNyxSkin::Create(mManager, "");
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);
    bone->SetDefaultR({0, 0, 90});

    ASSERT_TRUE(Export("out.obj"));
    EXPECT_THAT(Lines("v"), testing::StartsWith("v 0 12 5|v 12 0 5|"));
    // Normals go through the inverse of the scaling: (1, 1, 0) becomes (1/4, 1/3, 0), which is
    // (0.6, 0.8, 0) at length 1, and the quarter turn makes it (-0.8, 0.6, 0). A normal of length
    // zero stays zero instead of being divided by its length.
    EXPECT_THAT(Lines("vn"), testing::StartsWith("vn -0.8 0.6 0|vn 0 0 0|"));
    TurnOff("Export|AdvOptGrp|FileFormat|Obj|Deformation");
    ASSERT_TRUE(Export("out.obj"));
    // Without deformation the shape and the bone drop out, but pivot and scaling stay: (0 + 2) * 4
    // = 8.
    EXPECT_THAT(Lines("v"), testing::StartsWith("v 8 0 5|"));
}

TEST_F(ObjWriter, NormalsPassShapes)
{
    // A lid that opens beside a wall, with a hard edge between them
    KNyxMesh* mesh = AddMesh("a", {0, 1, 2, ~3, 1, 0, ~4});
    mesh->SetControlPointAt({0, -1, 0}, 4);
    KNyxShape* shape = KNyxShape::Create(mManager, "");
    // The shape lifts points 2 and 3 from y = 1 to z = 1, which turns the lid by a quarter about
    // the edge it shares with the wall. The wall does not move.
    for (int i = 0; i < 5; ++i)
        shape->SetControlPointAt(i == 2   ? KNyxVector4(1, 0, 1)
                                 : i == 3 ? KNyxVector4(0, 0, 1)
                                          : mesh->GetControlPoints()[i],
                                 i);
    mesh->AddShape(shape, "open");
    mesh->SetDefaultShape("open", 100);
    TurnOff("Export|AdvOptGrp|FileFormat|Obj|Triangulate");
    // The order matters, because the normals stay on the mesh. The first pass has to work them out
    // from the smoothing groups; the second has normals of its own to turn.
    for (const bool hasNormals : {false, true}) {
        if (hasNormals) {
            auto* normals = KNyxLayerElementNormal::Create(mesh, "");
            normals->SetMappingMode(Element::eByPolygonVertex);
            for (int corner = 0; corner < 7; ++corner) // a lid with round corners
                normals->GetDirectArray().Add(corner < 4 ? KNyxVector4(0.6, 0, 0.8) : KNyxVector4(0, 0, 1));
            mesh->GetLayer(0)->SetNormals(normals);
        } else {
            auto* smoothing = KNyxLayerElementSmoothing::Create(mesh, "");
            smoothing->SetMappingMode(Element::eByPolygon);
            // Different groups make the shared edge hard, so points 0 and 1 need one normal for
            // the lid and another for the wall.
            for (int group : {1, 2})
                smoothing->GetDirectArray().Add(group);
            mesh->GetLayer(0)->SetSmoothing(smoothing);
        }
        ASSERT_TRUE(Export("out.obj"));
        // The quarter turn takes z to -y: the flat lid's (0, 0, 1) becomes (0, -1, 0), and the
        // given (0.6, 0, 0.8) becomes (0.6, -0.8, 0). The three corners of the wall keep (0, 0,
        // 1).
        const std::string lid = hasNormals ? "vn 0.6 -0.8 0|" : "vn 0 -1 0|";
        EXPECT_EQ(Lines("vn"), lid + lid + lid + lid + "vn 0 0 1|vn 0 0 1|vn 0 0 1|");
    }
}

// One mirrored axis turns a polygon inside out, so its corners are written backwards, 1 3 2. A
// second mirrored axis, here in the geometric scaling, cancels the first and the order stays 1 2
// 3. What counts is therefore the whole transform, not the scaling of the node alone.
TEST_F(ObjWriter, MirroredPolygonsDoNotShowTheirBacks)
{
    AddMesh("a", {0, 1, ~2});
    Node("a")->SetDefaultS({-1, 1, 1});
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(Lines("v|f"), "v 0 0 0|v -1 0 0|v -1 1 0|v 0 1 0|f 1 3 2|");
    Node("a")->SetGeometricScaling(KNyxNode::eSourceSet, {1, -1, 1});
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(Lines("v|f"), "v 0 0 0|v -1 0 0|v -1 -1 0|v 0 -1 0|f 1 2 3|");
}

TEST_F(ObjWriter, EachPairOfMaterialAndTextureGetsAName)
{
    auto* wood = KNyxSurfaceLambert::Create(mScene, "wood");
    wood->GetDiffuseFactor().Set(0.5);
    wood->GetTransparentColor().Set({1, 1, 1});
    wood->GetTransparencyFactor().Set(0.25);
    // Takes the name that numbering wood would give first, so the second variant of wood has to
    // become wood2.
    auto* other = KNyxSurfacePhong::Create(mScene, "wood1");
    other->GetTransparentColor().Set({1, 1, 1});
    other->GetTransparencyFactor().Set(1e-7); // less than the file can tell
    Put("a/p.png", "first");
    Put("b/p.png", "second");
    // A file that the export did not write, in the place where the second p.png would go. It must
    // survive, and the copy becomes p2.png.
    Put("p1.png", "a stranger's");

    KNyxMesh* mixed = AddMesh("mixed", {0, 1, ~2, 0, 1, ~2, 0, 1, ~2, 0, 1, ~2, 0, 1, ~2, 0, 1, ~2});
    Node("mixed")->AddMaterial(wood);
    Node("mixed")->AddMaterial(other);
    mixed->InitMaterialIndices(Element::eByPolygon);
    Map(mixed->GetLayer(0)->GetMaterials(), Element::eByPolygon, {1, 0, 0, 0, -1, 0});
    for (const char* file : {"a/p.png", "b/p.png", "lost.png"})
        mixed->AT(MakeTexture(file), 0, KNyxMesh::kDiffuse);
    // Together with the materials above, the polygons ask for wood1 bare, wood with a/p.png twice,
    // wood with b/p.png, nothing at all, and wood with the lost picture. That makes five names,
    // and the repeated pair needs no usemtl of its own.
    Map(mixed->GetLayer(0)->GetDiffuseTextures(), Element::eByPolygon, {-1, 0, 0, 1, -1, 2});
    KNyxMesh* same = AddMesh("same", {0, 1, ~2});
    Node("same")->AddMaterial(other);
    Node("same")->AddMaterial(wood);
    same->InitMaterialIndices(Element::eAllSame);
    AddMesh("plain", {});

    // The second pass finds the files of the first. It has to recognize its own copies and use
    // them again, rather than go on to p3.png.
    for (int time = 0; time < 2; ++time) {
        ASSERT_TRUE(Export("Out.OBJ"));
        EXPECT_EQ(Lines("mtllib|g|usemtl", "Out.OBJ"),
                  "mtllib out.mtl|g mixed|usemtl wood1|usemtl wood|usemtl wood2|usemtl default1|usemtl wood3|"
                  "g same|usemtl wood1|g plain|usemtl default1|");
        EXPECT_EQ(Lines("map_Kd", "out.mtl"), "map_Kd p.png|map_Kd p2.png|map_Kd lost.png|");
        EXPECT_EQ(mMessage, "Unable to locate texture file \"" + mFolder / "lost.png" + "\".\n");
    }
    EXPECT_EQ(Get("p.png") + Get("p1.png") + Get("p2.png"), "firsta stranger'ssecond");
    // Colors are written with their factor, 0.8 * 0.5 = 0.4 for wood. Transparency 0.25 becomes d
    // 0.75, while 1e-7 is lost in rounding and gives d 1.
    EXPECT_THAT(Lines(".*", "out.mtl"),
                HasSubstr("newmtl wood1|Ka 0.2 0.2 0.2|Kd 0.8 0.8 0.8|Ks 0.2 0.2 0.2|illum 2|Ns 20|d 1|"
                          "newmtl wood|map_Kd p.png|Ka 0.2 0.2 0.2|Kd 0.4 0.4 0.4|illum 1|Tr 0.75|d 0.75|"));
    EXPECT_THAT(Get("out.mtl"), HasSubstr("\n\nnewmtl default1\nillum 2\n\n"));
}

TEST_F(ObjWriter, MaterialsWithAPictureForTheirTransparencyAreSeen)
{
    auto* unlit = KNyxSurfaceMaterial::Create(mScene, "unlit");
    // By itself a factor of 1 would make the material invisible. As a picture drives the
    // transparency, no single number is right for it and the d line is left out.
    KNyxProperty::Create(unlit, KNyxSurfaceMaterial::sTransparencyFactor, DTDouble).Set(1.0);
    KNyxProperty::Create(unlit, KNyxSurfaceMaterial::sTransparentColor, DTReferenceObject)
        .ConnectSrcObject(MakeTexture("a.png"));
    AddMesh("a", {0, 1, ~2});
    Node("a")->AddMaterial(unlit);
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(Lines("newmtl|d", "out.mtl"), "newmtl unlit|");
}

TEST_F(ObjWriter, GlowIsTold)
{
    KNyxMesh* mesh = AddMesh("a", {0, 1, ~2, 0, 2, ~3});
    for (const char* name : {"screen", "wall"}) {
        auto* material = KNyxSurfacePhong::Create(mScene, name);
        material->GetEmissiveColor().Set({0, 1, 0});
        // Both materials have a glowing color, but for the wall the factor 0 cancels it. The
        // message names just the one whose glow is really lost.
        material->GetEmissiveFactor().Set(*name == 's' ? 0.5 : 0);
        Node("a")->AddMaterial(material);
    }
    mesh->InitMaterialIndices(Element::eByPolygon);
    mesh->GetLayer(0)->GetMaterials()->GetIndexArray().SetAt(1, 1);
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(Lines("newmtl", "out.mtl"), "newmtl screen|newmtl wall|");
    EXPECT_EQ(mMessage, "Not written: the glow of materials (1): \"screen\"\n");
}

TEST_F(ObjWriter, CoordinatesThatVtsDoesNotExchangeAreTold)
{
    KNyxMesh* mesh = AddMesh("a", {0, 1, ~2});
    KNyxLayerElementUV* set = KNyxLayerElementUV::Create(mesh, "");
    set->GetDirectArray().Add({1.0, 3});
    Map(set, Element::eByPolygonVertex, {0, 0, 0});
    mesh->GetLayer(0)->SetUVs(set);
    KNyxTexture* texture = MakeTexture("a.png");
    texture->SetSwapUV(true);
    auto* material = KNyxSurfacePhong::Create(mScene, "m");
    material->GetDiffuseColor().ConnectSrcObject(texture);
    Node("a")->AddMaterial(material);
    // The extension picks the format, here one where the exchanged coordinates are told in a
    // message.
    mExtension = "vts";
    ASSERT_TRUE(Export("out.vts"));
    EXPECT_THAT(mMessage, HasSubstr("Textures that lie on their side"));
}

// Without a texture the first set is written. Once a texture names the second, its value (2, 3) is
// used, and the exchange of u and v turns it into 3 2.
TEST_F(ObjWriter, CoordinatesAreThoseThatTheTextureNames)
{
    KNyxMesh* mesh = AddMesh("a", {0, 1, ~2, 0, 2, ~3});
    for (const char* name : {"first", "second"}) {
        KNyxLayerElementUV* set = KNyxLayerElementUV::Create(mesh, name);
        set->GetDirectArray().Add({*name == 'f' ? 1.0 : 2.0, 3});
        // The set holds one value, but a corner of the second polygon asks for index 1. That
        // polygon is written without coordinates altogether, since a face can't have them on some
        // corners and not on others.
        Map(set, Element::eByPolygonVertex, {0, 0, 0, 0, 1, 0});
        mesh->GetLayer(mesh->CreateLayer())->SetUVs(set);
    }
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(Lines("vt|f"), "vt 1 3|f 1/1 2/1 3/1|f 1 3 4|");

    auto* material = KNyxSurfacePhong::Create(mScene, "m");
    KNyxTexture* texture = MakeTexture("a.png");
    texture->UVSet.Set("second");
    texture->SetSwapUV(true);
    material->GetDiffuseColor().ConnectSrcObject(texture);
    Node("a")->AddMaterial(material);
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(Lines("vt|f"), "vt 3 2|f 1/1 2/1 3/1|f 1 3 4|");
    // With materials by polygon the coordinates are written corner by corner, so the one value
    // appears three times.
    mesh->InitMaterialIndices(Element::eByPolygon);
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(Lines("vt|f"), "vt 3 2|vt 3 2|vt 3 2|f 1/1 2/2 3/3|f 1 3 4|");
}

TEST_F(ObjWriter, SurfacesAreSampledAndWhatIsLeftOutIsTold)
{
    ASSERT_TRUE(Read("v 0 0 0\nv 3 0 0\nv 0 3 0\nv 3 3 0\ncstype rat bspline\ndeg 1 1\n"
                     "surf 0 1 0 1 1 2 3 4\nparm u 0 0 1 1\nparm v 0 0 1 1\nend\n"));
    // Two of each show that a message is given once for all curves or surfaces of a kind.
    for (int i = 0; i < 2; ++i) {
        Make("curve", Node())->SetNodeAttribute(KNyxNurbsCurve::Create(mManager, ""));
        Make("empty", Node())->SetNodeAttribute(KNyxNurbsSurface::Create(mManager, ""));
    }
    ASSERT_TRUE(Export("out.obj"));
    EXPECT_EQ(mMessage, "Not written: curves\nNot written: surfaces that can't be sampled\n");
    EXPECT_THAT(Lines("v"), HasSubstr("v 1 2 0|"));
    ASSERT_TRUE(Import("out.obj"));
    // The flat surface is sampled in three steps each way, which gives 3 * 3 squares or 18
    // triangles. The point (1, 2, 0) lies on that grid.
    ASSERT_EQ(Mesh()->GetPolygonCount(), 18);
    KNyxVector4 normal;
    Mesh()->GetPolygonVertexNormal(0, 0, normal);
    EXPECT_EQ(normal, KNyxVector4(0, 0, 1));
}

TEST_F(ObjWriter, SurfacesFollowTheirBonesIntoEveryFormat)
{
    KNyxNode* bone = Make("bone", mScene->GetRootNode());
    auto* patch = KNyxPatch::Create(mManager, "");
    patch->InitControlPoints(3, KNyxPatch::eLinear, 3, KNyxPatch::eLinear);
    auto* nurbs = KNyxNurbsSurface::Create(mManager, "");
    nurbs->SetOrder(2, 2);
    nurbs->InitControlPoints(3, KNyxNurbsSurface::eOpen, 3, KNyxNurbsSurface::eOpen);
    // Three points of order 2 need 3 + 2 = 5 knots. The numbers are whole, so the copy converts
    // them to double.
    for (double* knots : {nurbs->GetUKnotVector(), nurbs->GetVKnotVector()})
        std::ranges::copy(std::array{0, 0, 1, 2, 2}, knots);
    for (KNyxGeometry* surface : std::initializer_list<KNyxGeometry*>{patch, nurbs}) {
        auto* shape = KNyxShape::Create(mManager, "");
        auto* cluster = KNyxCluster::Create(mManager, "");
        cluster->SetLinkMode(KNyxCluster::eTotal1);
        cluster->SetLink(bone);
        for (int i = 0; i < 9; ++i) {
            surface->GetControlPoints()[i] = {double(i % 3), double(i / 3), 0, 1};
            shape->SetControlPointAt({double(i % 3), double(i / 3), 1, 1}, i);
            cluster->AddControlPointIndex(i, 1);
        }
        // The shape is added but given no weight, so it must not move the surface in the formats
        // that bake it.
        surface->AddShape(shape, "raised");
        auto* skin = KNyxSkin::Create(mManager, "");
        skin->AddCluster(cluster);
        surface->AddDeformer(skin);
        Make(surface == patch ? "patch" : "nurbs", mScene->GetRootNode())->SetNodeAttribute(surface);
    }
    // A surface without points must not make any of the exports fail.
    Make("empty", mScene->GetRootNode())->SetNodeAttribute(KNyxNurbsSurface::Create(mManager, ""));
    bone->SetDefaultT({0, 0, 5});
    KNyxScene* const scene = mScene;
    const KDescription before = Describe(*scene);
    const auto countObjects = [&] { return KNyxGetManagerSrcCount<KNyxCluster>(mManager); };
    for (const char* extension : {"obj", "dxf", "vts", "dae"}) {
        SCOPED_TRACE(extension);
        mExtension = extension;
        // The import at the end of the previous round has replaced mScene.
        mScene = scene;
        const std::string name = std::string("out.") + extension;
        const int count = countObjects();
        ASSERT_TRUE(Export(name)) << mError;
        // The meshes sampled for the export carry clusters of their own. An equal count shows that
        // these are gone again.
        EXPECT_EQ(countObjects(), count);
        EXPECT_EQ(FindSurprises(before, Describe(*scene), {{"the exporter notes the file", "DocumentUrl"}}),
                  "");
        ASSERT_TRUE(Import(name)) << mError;
        const bool isBaked = mExtension != std::string_view("dae");
        for (const char* surface : {"patch", "nurbs"}) {
            KNyxMesh& mesh = *Mesh(surface);
            const KNyxVector4 point =
                Node(surface)->GetGlobalFromDefaultTake().MultT(mesh.GetControlPoints()[0]);
            // Point 0 lies at the origin and the bone at z = 5. Baked formats carry the point to
            // distance 5; dae keeps it at 0 and carries the shape and the skin instead, which
            // makes the 2 below.
            EXPECT_NEAR(point.Length(), isBaked ? 5 : 0, 1e-3);
            EXPECT_EQ(mesh.GetShapeCount() + mesh.GetDeformerCount(KNyxDeformer::eSkin), isBaked ? 0 : 2);
        }
    }
}

TEST_F(ObjWriter, AnotherReaderFindsWhatWentThroughANativeFile)
{
    Put("in/maps/wood.png", "picture");
    Put("in/a.mtl", "newmtl wood\nmap_Kd maps/wood.png\nnewmtl glass\nKd 0 0 1\nd 0.25\n");
    // The first face is concave: only the cut from its second corner to its fourth stays inside.
    Put("in/a.obj",
        "mtllib a.mtl\nv 0 0 0\nv 2 1 0\nv 4 0 0\nv 2 3 0\nvt 0.25 0.5\nvt 1 0\nvn 0 0 1\nvn 0 1 0\n"
        "usemtl wood\nf 1/1/1 2/1/1 3/1/1 4/1/1\nusemtl glass\nf 1/2/2 2/2/1 3/1/2\n");
    ASSERT_TRUE(Import("in/a.obj") && Export("in/a.nyx") && Import("in/a.nyx") && Export("out/b.obj"));
    // From here on the picture can only come from the copy beside out/b.obj.
    std::filesystem::remove_all(mFolder / "in");
    ASSERT_TRUE(Import("out/b.obj") && Export("last/c d.obj"));
    EXPECT_EQ(mMessage, "");
    ASSERT_TRUE(Import("last/c d.obj") && Export("last/e.obj"));
    EXPECT_EQ(Get("last/wood.png"), "picture");

    tinyobj::ObjReader other;
    ASSERT_TRUE(other.ParseFromFile(mFolder / "last/e.obj"));
    const tinyobj::attrib_t& values = other.GetAttrib();
    const tinyobj::mesh_t& mesh = other.GetShapes().at(0).mesh;
    std::multiset<std::string> triangles;
    for (size_t face = 0; face < mesh.material_ids.size(); ++face) {
        // A face without a material has the id -1, which becomes a huge size_t, so at() throws
        // instead of reading outside the list.
        const tinyobj::material_t& material = other.GetMaterials().at(size_t(mesh.material_ids[face]));
        // Corners go into a set and triangles into a multiset, so neither the first corner of a
        // triangle nor the order of the faces matters.
        std::set<std::string> corners;
        for (size_t i = 3 * face; i < 3 * face + 3; ++i) {
            const auto [point, normal, uv] = mesh.indices[i];
            std::ostringstream corner;
            corner << " " << values.vertices.at(3 * size_t(point))
                   << values.vertices.at(3 * size_t(point) + 1) << "/" << values.texcoords.at(2 * size_t(uv))
                   << "/" << values.normals.at(3 * size_t(normal) + 1);
            corners.insert(corner.str());
        }
        std::ostringstream triangle;
        triangle << material.name << " " << material.diffuse_texname << " " << material.dissolve;
        for (const std::string& corner : corners)
            triangle << corner;
        triangles.insert(triangle.str());
    }
    // The two triangles of wood share the corners 21 and 23, the cut that stays inside. Glass has
    // no picture, which leaves two blanks behind its name, and its corners keep the mixed
    // coordinates and normals they were given.
    EXPECT_THAT(triangles, testing::ElementsAre("glass  0.25 00/1/1 21/1/0 40/0.25/1",
                                                "wood wood.png 1 00/0.25/0 21/0.25/0 23/0.25/0",
                                                "wood wood.png 1 21/0.25/0 23/0.25/0 40/0.25/0"));
}

// The two groups share their points and differ in material. Lists copied for each group would make
// the third file larger than the second.
TEST_F(ObjWriter, FilesDoNotGrowWithEachSave)
{
    Put("a.png", "picture");
    Put("a.mtl", "newmtl wood\nmap_Kd a.png\nnewmtl plain\n");
    Put("a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\nvt 1 0\nvt 0 1\n"
                 "g a\nusemtl wood\nf 1/1 2/2 3/3\ng b\nusemtl plain\nf 1/1 2/2 3/3\n");
    ASSERT_TRUE(Import("a.obj") && Export("1.obj") && Import("1.obj") && Export("2.obj"));
    ASSERT_TRUE(Import("2.obj") && Export("3.obj"));
    EXPECT_EQ(Get("3.obj").size(), Get("2.obj").size());
}

TEST_F(ObjWriter, AWriteChangesNothingAndGivesTheSameTwice)
{
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    const KDescription before = Describe(*mScene);
    ASSERT_TRUE(Export("out/a.obj"));
    // Counted after the first export, so that the second one must leave nothing behind.
    const int clusterCount = KNyxGetManagerSrcCount<KNyxCluster>(mManager);
    const std::string first = Get("out/a.obj") + Get("out/a.mtl");
    EXPECT_EQ(FindSurprises(before, Describe(*mScene), {{"each export notes its file", "DocumentUrl"}}), "");
    ASSERT_TRUE(Export("out/a.obj"));
    EXPECT_TRUE(Get("out/a.obj") + Get("out/a.mtl") == first);
    EXPECT_EQ(KNyxGetManagerSrcCount<KNyxCluster>(mManager), clusterCount);
    EXPECT_TRUE(Import("out/a.obj"));
    EXPECT_EQ(mMessage, "");
}

TEST_F(ObjWriter, NamesALibraryThatOthersFind)
{
    AddMesh("a", {0, 1, ~2});
    Node("a")->AddMaterial(KNyxSurfacePhong::Create(mScene, "red paint"));
    // The name that the library would get is taken by a file of someone else, which must not be
    // overwritten. The blank becomes an underscore because mtllib separates names by blanks, and
    // the other reader has to find the file.
    Put("my_scene.mtl", "of another file");
    ASSERT_TRUE(Export("My scene.obj"));
    EXPECT_EQ(Lines("mtllib", "My scene.obj"), "mtllib my_scene.obj.mtl|");
    EXPECT_EQ(Get("my_scene.mtl"), "of another file");
    tinyobj::ObjReader other;
    ASSERT_TRUE(other.ParseFromFile(mFolder / "My scene.obj"));
    EXPECT_EQ(other.GetMaterials().size(), 1u);
}

// The reader joins groups whose names differ only in case. The nameless mesh therefore can't be
// called default beside Default and gets a number, or both would come back as one mesh.
TEST_F(ObjWriter, GivesAGroupWithoutANameOneOfItsOwn)
{
    for (const char* name : {"", "Default"})
        AddMesh(name, {0, 1, ~2});
    ASSERT_TRUE(Export("out.obj") && Import("out.obj"));
    EXPECT_TRUE(Mesh("Default") && Mesh("default1"));
}

TEST_F(ObjWriter, WritesNoFileWithoutItsLibrary)
{
    AddMesh("a", {0, 1, ~2});
    Node("a")->AddMaterial(KNyxSurfacePhong::Create(mScene, "m"));
    // Makes a folder with the name of the library, so the library can't be written. The export
    // must then fail as a whole and leave no OBJ file that refers to a missing library.
    Put("blocked.mtl/file", "");
    EXPECT_FALSE(Export("blocked.obj"));
    EXPECT_EQ(Get("blocked.obj"), "no file");
}

} // namespace

/*
 * Checks the OBJ import from the text of a file to the scene it becomes. The tests built on
 * ObjTest pass small files as strings to Read, then look at the nodes and meshes, at mMessage for
 * what was left out and at mError for a refusal. The fixture holds the scene and the messages
 * between these calls, so a check belongs to the read before it. The last test goes past the file
 * and has KObjContent fill in normals by itself.
 */
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_content.h"
#include "tests/nyxioplugins/obj/obj_fixture.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

class ObjReader : public ObjTest
{};

const std::string kSquare = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\n";

/// "0 1 2, 2 3 0"
std::string PolygonsOf(const KNyxMesh* mesh)
{
    std::string text;
    for (int polygon = 0; polygon < mesh->GetPolygonCount(); ++polygon) {
        // The comma goes before the first corner of a polygon other than the first, so a mesh
        // without polygons gives an empty string.
        for (int i = 0; i < mesh->GetPolygonSize(polygon); ++i)
            text += (i ? " " : polygon ? ", " : "") + std::to_string(mesh->GetPolygonVertex(polygon, i));
    }
    return text;
}

std::vector<int> IndicesOf(const KNyxLayerElement* element)
{
    const KNyxLockedArray<const int> indices(element->GetIndexArray());
    return {indices.begin(), indices.end()};
}

// A negative index counts back from the points read so far: -1 is point 3 after the square, but
// point 4 once "v 5 5 5" has been read. A backslash at the end of a line joins the next line to
// it, except in a comment, or the face below "# c:\folder\" would be lost.
TEST_F(ObjReader, ReadsFaces)
{
    // The case with smoothing groups fixes the order of polygons: sorted by group, and in file
    // order within a group. Off and 0 are the same group and come first, then 1, 2, -5 and -1, the
    // order of these numbers taken as unsigned. An unreadable group does not bring its face back
    // into group 0, so 0 0 0 follows 3 2 1.
    const struct
    {
        const char *lines, *polygons, *message;
    } cases[] = {
        {"f 1 2 3 4\nf -1 -2 -3", "0 1 2 3, 3 2 1", ""},
        {"f -1 -2 -3\nv 5 5 5\nf -1 1 2", "3 2 1, 4 0 1", ""},
        {"  f\t1\t2/x  +3// # 4\r\nf 1 \\\n 2 \\ \r3#c", "0 1 2, 0 1 2", ""},
        {"# c:\\folder\\\nf 1 2 3 # d:\\\nf 2 3 4", "0 1 2, 1 2 3", ""},
        {"s 2\nf 1 2 3\ns -1\nf 2 2 2\ns -5\nf 3 3 3\ns off\nf 4 4 4\ns 1\ns what\nf 1 1 1\ns 0\nf 4 3 2",
         "3 3 3, 3 2 1, 0 0 0, 0 1 2, 2 2 2, 1 1 1", ""},
        {"f 1 2 3\nf 1 2\nf 0 1 2\nf 1 2 99999999999999999999999\nf 7 8 -9", "0 1 2, 0 1",
         "Dropped 3 invalid face(s) and 1 corner(s) without a vertex, the first in line 6\n"},
        {"f 1 2", "", "Dropped 1 invalid face(s) and 0 corner(s) without a vertex, the first in line 5\n"},
        {"V 1 2 3\no a\nl 1 2\nl 2 3\nvp 1\ncurv 0 1 1 2\nparm u 0 1\nend\nf 1 2 3", "0 1 2",
         "Object not supported : V\nObject not supported : l\nObject not supported : curv\n"},
        {"vn -1.#IND00 1.#QNAN nan\nvt 1.#INF\nf 1 2 3", "0 1 2", ""},
        {"v 0 0 0 1 0 0\nv 0 0 0 1 0 0\nf 1 2 3", "0 1 2", "Object not supported : colors of vertices\n"},
    };
    for (const auto& [lines, polygons, message] : cases) {
        ASSERT_TRUE(Read(kSquare + lines)) << lines;
        EXPECT_EQ(PolygonsOf(Mesh()), polygons) << lines;
        EXPECT_EQ(mMessage, message);
    }
    // Points alone, and even an empty file, are read with success; the message is what tells that
    // nothing came of them.
    ASSERT_TRUE(Read(kSquare));
    EXPECT_EQ(mMessage, "Object not supported : points without faces\n");
    ASSERT_TRUE(Read(""));
    EXPECT_EQ(mMessage, "The file has no geometry\n");
}

TEST_F(ObjReader, RefusesDamageAndNamesItsLine)
{
    // The s suffix keeps the zero character inside the last string, which would otherwise end at
    // "f 1 2".
    for (const std::string& line : {"v 1 2"s, "vn 1 2 x"s, "vt"s, "vp x"s, "surf 0 1 0 1 1"s, "f 1 2\0 3"s}) {
        EXPECT_FALSE(Read(kSquare + line + "\nf 1 2 3\n")) << line;
        EXPECT_EQ(mError, "File is corrupted");
        EXPECT_THAT(mMessage, HasSubstr("Line 5"));
        // The faces around the damage are good, yet a refused file leaves nothing in the scene.
        EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 0);
    }
    EXPECT_FALSE(Import("missing.obj"));
}

// In "partly" the third corner names no normal and gets (0, 0, 1), that of the flat triangle. In
// "bare" no corner names one, and the mesh gets no normals at all.
TEST_F(ObjReader, GivesEachCornerItsValues)
{
    ASSERT_TRUE(
        Read("v 0 0 0 0.5\nv 1 0 0 0.5 0.5 0.5\nv 0 1 0\nvt 0.5\nvt 1 2 3\nvn 1 0 0\nvn 0 1 0\nvn 0 0 1\n"
             "g point\nf 1//1 2//2 3//3\ng corner\nf 1/2/3 2/1/3 3/7/-3\ng partly\nf 1/1/1 2/1/2 3/1\ng "
             "bare\nf 1 2 3\n"));
    EXPECT_EQ(Mesh("point")->GetControlPoints()[0][3], 0.5);
    // Six numbers are a position and a color, so the fourth is not taken for a weight, which stays
    // 1.
    EXPECT_EQ(Mesh("point")->GetControlPoints()[1][3], 1);
    EXPECT_EQ(Mesh("point")->GetLayer(0)->GetNormals()->GetMappingMode(), Element::eByControlPoint);
    EXPECT_THAT(IndicesOf(Mesh("point")->GetLayer(0)->GetUVs()), ElementsAre(-1, -1, -1));
    EXPECT_EQ(Mesh("partly")->GetLayer(0)->GetNormals()->GetDirectArray().GetAt(1), KNyxVector4(0, 1, 0));
    EXPECT_EQ(Mesh("partly")->GetLayer(0)->GetNormals()->GetDirectArray().GetAt(2), KNyxVector4(0, 0, 1));
    EXPECT_EQ(Mesh("bare")->GetLayer(0)->GetNormals(), nullptr);

    const KNyxLayer& layer = *Mesh("corner")->GetLayer(0);
    EXPECT_EQ(layer.GetNormals()->GetMappingMode(), Element::eByPolygonVertex);
    EXPECT_EQ(layer.GetNormals()->GetDirectArray().GetAt(1), KNyxVector4(0, 0, 1));
    // Normal -3 counts back from the three that were read, which makes it the first.
    EXPECT_EQ(layer.GetNormals()->GetDirectArray().GetAt(2), KNyxVector4(1, 0, 0));
    // The third corner names coordinate 7 where two exist. That costs it the coordinate, not the
    // face.
    EXPECT_THAT(IndicesOf(layer.GetUVs()), ElementsAre(1, 0, -1));
    EXPECT_EQ(layer.GetUVs()->GetDirectArray().GetAt(0), KNyxVector2(0.5, 0));
    EXPECT_EQ(layer.GetMaterials()->GetMappingMode(), Element::eAllSame);
}

// Names that differ only in case are one group, under the spelling that came first. The order
// ignores case too, or Part would come before b_c d. A group without faces gets no node, and a g
// without a name is called default.
TEST_F(ObjReader, GroupsBecomeNodesInTheOrderOfTheirNames)
{
    const std::string text =
        kSquare + "g Part\nf 1 2 3\ng b c d\nf 1 2 3\ng unused\ng\nf 1 2 3\ng part\nf 2 3 4\n";
    ASSERT_TRUE(Read(text));
    std::vector<std::string> names;
    for (int i = 0; i < Node("in_root")->GetChildCount(); ++i)
        names.push_back(Node("in_root")->GetChild(i)->GetName());
    EXPECT_THAT(names, ElementsAre("b_c d", "default", "Part"));
    EXPECT_EQ(PolygonsOf(Mesh("Part")), "0 1 2, 1 2 3");
    EXPECT_EQ(Mesh()->GetControlPointsCount(), 4);

    TurnOff("Import|AdvOptGrp|FileFormat|Obj|ReferenceNode");
    ASSERT_TRUE(Read(text));
    EXPECT_EQ(Node("Part")->GetParent(), mScene->GetRootNode());
}

// Corners 9, 5 and 7 use points 8, 4 and 6, counted from zero. The mesh keeps these in rising
// order, 4, 6, 8, so its corners become 2 0 1. Coordinates are cut down by themselves in the same
// way: 29 and 19 become 1 and 0.
TEST_F(ObjReader, ManyGroupsGetOnlyThePointsThatTheyUse)
{
    std::string text;
    for (int i = 0; i < 101; ++i)
        text += "v " + std::to_string(i) + " 0 0\nvt " + std::to_string(i) + " 0\nvn " + std::to_string(i) +
                " 0 0\n";
    for (int i = 0; i < 101; ++i)
        text += "g g" + std::to_string(i) + "\nf 9/30/9 5/20/5 " + (i ? "7//7\n" : "1/1/1\n");
    ASSERT_TRUE(Read(text));
    const KNyxMesh* mesh = Mesh("g1");
    EXPECT_EQ(PolygonsOf(mesh), "2 0 1");
    ASSERT_EQ(mesh->GetControlPointsCount(), 3);
    EXPECT_EQ(mesh->GetControlPoints()[1][0], 6);
    EXPECT_EQ(mesh->GetNormals()->GetAt(1)[0], 6);
    EXPECT_THAT(IndicesOf(mesh->GetLayer(0)->GetUVs()), ElementsAre(1, 0, -1));
    EXPECT_EQ(mesh->GetLayer(0)->GetUVs()->GetDirectArray().GetAt(1)[0], 29);
}

TEST_F(ObjReader, FindsMaterialsAndTheirPictures)
{
    Put("sub/maps/a b.png", "picture");
    // The second Red does not replace the first, so its green is not seen. A Ka with two numbers
    // is passed over and leaves the ambient color at 0.2. With d 0.25 followed by Tr 0.5 the
    // transparency is 0.5, not 1 - 0.25 = 0.75.
    Put("sub/my lib.mtl",
        "newmtl Red\nKd 1 0 0\nKa 1 1\nillum 1\nd 0.25\nTr 0.5\nnewmtl red\nd 1\nTr 0\nNs 7\nKs 0 0 1\n"
        "newmtl Material 1\nnewmtl Material 2\nmap_Kd -o 0.5 0 -s 8 -clamp on maps\\a b.png # 2\nKe 0 0 0\n"
        "map_Bump a b.png\nnorm a b.png\nnewmtl Red\nKd 0 1 0");
    // The three numbers belong to -s and "on" to -clamp, so the 1 behind them begins the name of
    // the picture.
    Put("b  2.mtl", "newmtl Blue # the sky\nmap_Kd -s 1 1 1 -clamp on 1 lost\\ one.png\n");
    std::string text =
        "mtllib sub\\my lib.mtl\nmtllib b\\ \\ 2.mtl missing.mtl sub\n" + kSquare + "f 1 2 3\n";
    // A name with the same case wins, which tells Red from red. Failing that, BLUE finds Blue, and
    // "Red and more" finds Red. The first face precedes any usemtl and gets -1, as do those of
    // nowhere.
    for (const char* name : {"Red", "red", "Material 2", "nowhere", "BLUE", "Red and more", "nowhere"})
        text += "usemtl "s + name + "\nf 1 2 3\n";
    ASSERT_TRUE(Read(text));
    EXPECT_EQ(mMessage, "Unable to load material library\nUnable to read material \"nowhere\" in .mtl file\n"
                        "Not found: pictures (1): \"1 lost one.png\"\n"
                        "Not read: map_Bump (1): \"Material 2\"\nNot read: norm (1): \"Material 2\"\n");
    EXPECT_THAT(IndicesOf(Mesh()->GetLayer(0)->GetMaterials()), ElementsAre(-1, 0, 1, 2, -1, 3, 0, -1));
    ASSERT_EQ(Node()->GetMaterialCount(), 4);
    // No face uses Material 1, so four of the five materials in the libraries are made.
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxSurfaceMaterial>(), 4);
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxTexture>(), 2);
    EXPECT_EQ(Node()->GetShadingMode(), KNyxNode::eShadingU);

    const auto* matte = KNyxCast<KNyxSurfaceLambert>(Node()->GetMaterial(0));
    ASSERT_TRUE(matte);
    EXPECT_EQ(KNyxVector4(matte->GetDiffuseColor().Get()), KNyxVector4(1, 0, 0));
    EXPECT_EQ(matte->GetAmbientColor().Get()[0], 0.2);
    EXPECT_EQ(matte->GetTransparencyFactor().Get(), 0.5);
    EXPECT_EQ(TextureOf(matte), nullptr);
    const auto* shiny = KNyxCast<KNyxSurfacePhong>(Node()->GetMaterial(1));
    ASSERT_TRUE(shiny);
    EXPECT_EQ(shiny->GetTransparencyFactor().Get(), 0);
    EXPECT_EQ(shiny->GetShininess().Get(), 7);
    EXPECT_EQ(shiny->GetSpecularColor().Get()[2], 1);
    EXPECT_STREQ(Node()->GetMaterial(2)->GetName(), "Material 2");
    // The picture is sought from the folder of its library.
    EXPECT_EQ(TextureOf(Node()->GetMaterial(2))->GetFileName().View(), mFolder / "sub/maps/a b.png");
    EXPECT_STREQ(TextureOf(Node()->GetMaterial(2))->GetRelativeFileName(), "maps\\a b.png");
    EXPECT_EQ(KNyxVector4(TextureOf(Node()->GetMaterial(2))->Scaling.Get()), KNyxVector4(8, 1, 1));
    EXPECT_EQ(KNyxVector4(TextureOf(Node()->GetMaterial(2))->Translation.Get()), KNyxVector4(0.5, 0, 0));
    EXPECT_STREQ(TextureOf(Node()->GetMaterial(3))->GetFileName(), "1 lost one.png");
}

// There is no house.mtl, so the library that bears the name of the OBJ file steps in, without a
// message.
TEST_F(ObjReader, FindsTheLibraryThatWasRenamedWithTheFile)
{
    Put("In.mtl", "newmtl Red\nKd 1 0 0\n");
    ASSERT_TRUE(Read("mtllib house.mtl\nusemtl Red\n" + kSquare + "f 1 2 3\n"));
    EXPECT_EQ(mMessage, "");
    ASSERT_EQ(Node()->GetMaterialCount(), 1);
    EXPECT_STREQ(Node()->GetMaterial(0)->GetName(), "Red");
}

TEST_F(ObjReader, RationalBSplinesBecomeNurbs)
{
    Put("a.mtl", "newmtl m\nmap_Kd a.png\n");
    const std::string surface = "surf 0 1 0 1 1 2 3 4 5 6 1\nparm u 0 0 0 1 1 1\ntrim 1\nparm v 0 x 2 2\n";
    ASSERT_TRUE(Read("mtllib a.mtl\nusemtl m\ng A\n" + kSquare +
                     "v 4 0 0 0.5\nv 5 0 0\nf 1 2 3\ndeg 2 1\ncstype rat bezier\n" + surface +
                     "end\ncstype bspline\nsurf 0 1 0 1 1 2\nparm u 0 0 0 1 1 1\nparm v 0 0 1 1\nend\n" +
                     surface));
    EXPECT_EQ(mMessage, "Object not supported : surf that is no rational B-spline\n"
                        "Dropped the surface in line 19: it lacks control points or knots\n"
                        "Not found: pictures (1): \"a.png\"\n");
    ASSERT_EQ(mScene->GetRootNode()->GetChildCount(), 2);
    const auto* nurb = KNyxCast<KNyxNurb>(Node("A2")->GetNodeAttribute());
    ASSERT_TRUE(nurb);
    // The directions are exchanged. Along the file's u, degree 2 and six knots give order 3 and 6
    // - 3 = 3 points, found here as V; the four knots of v give 4 - 2 = 2 points along U.
    EXPECT_THAT((std::vector{nurb->GetUCount(), nurb->GetVCount(), nurb->GetUOrder(), nurb->GetVOrder()}),
                ElementsAre(2, 3, 2, 3));
    // These are the file's knots of v, where the unreadable x counts as 0.
    EXPECT_THAT(std::vector(nurb->GetUKnotVector(), nurb->GetUKnotVector() + 4), ElementsAre(0, 0, 2, 2));
    // After the exchange the points run 1, 4, 2, 5, so the fourth is "v 4 0 0 0.5".
    EXPECT_EQ(nurb->GetControlPoints()[3], KNyxVector4(4, 0, 0));
    EXPECT_EQ(nurb->GetControlPoints()[3][3], 0.5);
    // The picture has to turn with the surface, while A3 needs the same material with the picture
    // unturned.
    EXPECT_TRUE(TextureOf(Node("A2")->GetMaterial(0))->GetSwapUV());
    EXPECT_FALSE(TextureOf(Node("A3")->GetMaterial(0))->GetSwapUV());
}

TEST(ObjContent, FillsNormalsFlatOrSmooth)
{
    for (int smoothingGroup : {0, 1}) {
        KObjContent content;
        for (const KNyxVector4& point : {KNyxVector4(0, 0, 0), {1, 0, 0}, {0, 1, 0}, {0, 0, 1}})
            content.points.Add(point);
        // A corner stored as ~index ends its polygon. The triangles 0 1 2 and 0 2 3 face (0, 0, 1)
        // and (1, 0, 0) and meet in the edge from 0 to 2.
        for (int corner : {0, 1, ~2, 0, 2, ~3})
            content.corners.Add(corner);
        EXPECT_FALSE(content.FillNormals({}));
        ASSERT_TRUE(content.FillNormals({{{smoothingGroup, -1, 0, 6, 2}}}));
        EXPECT_EQ(content.normals[content.cornerNormals[1]], KNyxVector4(0, 0, 1));
        // Corner 3 is point 0 in the second triangle. Group 0 leaves it that triangle's normal; in
        // group 1 both are added, and (1, 0, 1) is brought to length 1.
        EXPECT_EQ(content.normals[content.cornerNormals[3]],
                  smoothingGroup ? KNyxVector4(M_SQRT1_2, 0, M_SQRT1_2) : KNyxVector4(1, 0, 0));
    }
}

} // namespace

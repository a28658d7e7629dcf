/*
 * Checks the DXF reader and writer with small drawings spelled out as words, and with scenes that
 * are exported and read back. ReadWords turns words into lines and imports them, Tree prints the
 * resulting nodes in a compact form to compare with, and WrittenWords turns an export back into
 * words. A Python script reads some exports as a second opinion. The tests share a scene, messages
 * and a folder through the fixture, while import options live in global settings and outlast a
 * single read.
 */
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_colors.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_reader.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_writer.h"
#include "nyxfilesdk/nyxioplugins/dxf/welder.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/whole_scene.h"
#include "tests/nyxioplugins/obj/obj_fixture.h"

#include <cmath>
#include <random>

using std::string;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace
{

// Groups 10 to 13, 20 to 23 and 30 to 33 hold x, y and z of the four corners, and those left out
// count as zero. This gives (0, 0, 0), (1, 0, 0) and (0, 1, 0), with no fourth corner. The blank
// at the end lets further groups be appended.
const string kTriangle = "0 3DFACE 11 1 22 1 ";
// The same three corners as vertices of a polyface mesh, which flag 192 (128 + 64) marks as
// positions.
const string kVertices = "0 VERTEX 70 192 0 VERTEX 10 1 70 192 0 VERTEX 20 1 70 192 ";

class Dxf : public ObjTest
{
protected:
    Dxf() { mExtension = "dxf"; }
    // The option is kept in global settings, so it has to be put back or the next test would read
    // with the mode that this one chose.
    ~Dxf() override { Derive(0); }

    static void Derive(int mode)
    {
        KNyxIOSettings::IOSettingsRef().SetEnumProp("Import|AdvOptGrp|Dxf|ObjectDerivation", mode);
    }
    // The pairs must end in a blank or be empty, because the closing words follow directly. No end
    // of file is added.
    static string Section(const string& name, const string& pairs)
    {
        return "0 SECTION 2 " + name + " " + pairs + "0 ENDSEC ";
    }
    /// Each word is a line; "~" stands for a blank.
    bool ReadWords(string words)
    {
        // Blanks have to become line breaks before "~" becomes a blank; in the other order, the
        // blanks meant to stay would break the line too. Two blanks in a row give an empty line,
        // as in an empty layer name.
        std::ranges::replace(words, ' ', '\n');
        std::ranges::replace(words, '~', ' ');
        return Read(words);
    }
    // Joins the words of the export with single blanks, so padding and line breaks do not matter.
    // Tests that read the result as pairs of code and value rely on values that are neither empty
    // nor contain blanks.
    string WrittenWords() const
    {
        std::istringstream text(Get("out.dxf"));
        string words;
        for (string word; text >> word;)
            words += word + " ";
        return words;
    }

    /// A line for each, with layer, color and corners.
    string FacesOfAnotherReader(const char* name) const
    {
        // The path of the script is relative, so the test has to run from the directory that holds
        // the tests folder. A script that fails yields "refused", which matches no expected list
        // of faces.
        const string command = "/usr/bin/python3 tests/nyxioplugins/dxf/check_file.py " + mFolder / name +
                               " >" + mFolder / "faces";
        return std::system(command.c_str()) == 0 ? Get("faces") : "refused";
    }

    /// Each node with its count of points, its polygons with their materials, and its children.
    string Tree(const KNyxNode* parent = nullptr) const
    {
        // A hidden node with three points and one triangle of color 3 gives "off!:3/012c3".
        // Siblings are parted by blanks and children put in brackets. Without a parent the listing
        // starts below the node Nyx_Root, which has to exist then.
        std::ostringstream text;
        for (int i = 0; KNyxNode* node = (parent ? parent : Node("Nyx_Root"))->GetChild(i); ++i) {
            text << (i ? " " : "") << node->GetName() << (node->GetVisibility() ? "" : "!");
            if (KNyxMesh* mesh = node->GetMesh()) {
                text << ":" << mesh->GetControlPointsCount();
                for (int p = 0; p < mesh->GetPolygonCount(); ++p) {
                    text << "/";
                    // The corners are written without a separator, so the text is clear only for
                    // indices below ten.
                    for (int corner = 0; corner < mesh->GetPolygonSize(p); ++corner)
                        text << mesh->GetPolygonVertex(p, corner);
                    if (const auto* materials = mesh->GetLayer(0)->GetMaterials())
                        text << "c" << ColorOf(node->GetMaterial(materials->GetIndexArray().GetAt(p)));
                }
            }
            if (node->GetChildCount() > 0)
                text << "(" << Tree(node) << ")";
        }
        return text.str();
    }
    // Gives 0 for no material. Any other material has to be a Lambert one, since the result of the
    // cast is used unchecked.
    static int ColorOf(KNyxSurfaceMaterial* material)
    {
        return material ? KNyxWriterDxf::GetACIFromColor(
                              KNyxCast<KNyxSurfaceLambert>(material)->GetDiffuseColor().Get())
                        : 0;
    }

    /// A concave pentagon and a quad, on a node with a red and a blue material.
    KNyxMesh* AddMesh(const char* name)
    {
        auto* mesh = KNyxMesh::Create(mManager, "");
        mesh->InitControlPoints(5);
        std::ranges::copy(std::vector<KNyxVector4>{{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {2, 1, 0}, {0, 4, 0}},
                          mesh->GetControlPoints());
        // The complement marks the last corner of a polygon, so these are the pentagon 0 1 2 3 4
        // and the quad 0 1 2 4. Point 3 at (2, 1, 0) makes the pentagon concave.
        mesh->SetPolygons(std::vector{0, 1, 2, 3, ~4, 0, 1, 2, ~4});
        KNyxNode* node = Make(name, mScene->GetRootNode());
        node->SetNodeAttribute(mesh);
        // A color of 2 times the factor 0.5 gives full red and full blue, which are the indices 1
        // and 5 in the records that the tests expect.
        for (const KDxfColor& color : {KDxfColor(2, 0, 0), KDxfColor(0, 0, 2)}) {
            auto* material = KNyxSurfaceLambert::Create(mScene, "");
            material->GetDiffuseColor().Set(color);
            material->GetDiffuseFactor().Set(0.5);
            node->AddMaterial(material);
        }
        return mesh;
    }
};

TEST(DxfColors, IndicesAndColorsAgree)
{
    // These indices have the same color as one of the indices 1 to 7, and the way back gives the
    // smaller one. All others from 1 to 255 must return to themselves.
    const std::map<int, int> named = {{10, 1}, {50, 2}, {90, 3}, {130, 4}, {170, 5}, {210, 6}, {255, 7}};
    for (int index = 1; index < 256; ++index) {
        KDxfColor color(0, 0, 0);
        KNyxReaderDxf::TranslateColor(index, color);
        EXPECT_EQ(KNyxWriterDxf::GetACIFromColor(color), named.contains(index) ? named.at(index) : index);
    }
    // Indices 0 and 256 name no color of their own, so the color passed in must stay as it was,
    // here (9, 9, 9).
    const std::pair<int, KDxfColor> exact[] = {
        {11, {1, 0.5, 0.5}}, {12, {0.65, 0, 0}}, {240, {1, 0, 0.25}}, {0, {9, 9, 9}}, {256, {9, 9, 9}}};
    for (const auto& [index, expected] : exact) {
        KDxfColor color(9, 9, 9);
        KNyxReaderDxf::TranslateColor(index, color);
        EXPECT_TRUE(color == expected) << index;
    }
    // Colors that needn't be in the table exactly have to find the index expected here.
    const std::pair<int, KDxfColor> near[] = {
        {250, {0, 0, 0}}, {251, {0.4, 0.4, 0.4}}, {34, {0.5, 0.25, 0}}, {255, {1, 0.9, 0.95}}};
    for (const auto& [index, color] : near)
        EXPECT_EQ(KNyxWriterDxf::GetACIFromColor(color), index);
}

TEST(DxfWelder, FindsWhatASearchFromTheStartFinds)
{
    std::mt19937 random(1);
    const double places[] = {0, 0.5 / 65536, -1.5 / 65536, 1e12, -1e300, 1.7e308, NAN, INFINITY};
    // Three times out of four one of the first two places is taken, which makes matches frequent;
    // otherwise any of the eight, with huge values, NaN and infinity among them. The offset of up
    // to four steps of 4e-7 puts points just within and just beyond equality. The fixed seed
    // repeats the same points in each run.
    auto value = [&] { return places[random() % (random() % 4 ? 2 : 8)] + (int(random() % 9) - 4) * 4e-7; };
    KGrowingArray<KNyxVector4> points;
    KWelder welder;
    for (int i = 0; i < 3000; ++i) {
        if (i % 5 == 0) {
            // These points bypass the welder, which must find them all the same.
            points.Add({i + 1.0, 0, 0}); // as other entities do
            continue;
        }
        // Aims at one of the points added directly: a random 13 becomes 13 / 5 * 5 = 10, plus 1
        // gives x = 11, which is the point added at i = 10. The small offsets make the match an
        // inexact one.
        const KNyxVector4 point = i % 5 == 1 ? KNyxVector4(int(random() % i) / 5 * 5 + 1 + 4e-7, -4e-7, 0)
                                             : KNyxVector4(value(), value(), value());
        // The plain search has to run before Weld, which may add the point. If nothing equal is
        // found, it gives the old size, the index that a new point gets.
        const auto first = std::ranges::find(points.View(), point) - points.View().begin();
        ASSERT_EQ(welder.Weld(points, point), first);
    }
}

TEST(DxfWelder, IsNotHeldUpByACrowd)
{
    KGrowingArray<KNyxVector4> points;
    // All 300,000 points lie within 3e-7 of each other and so count as equal. Comparing each new
    // point with the whole crowd would take 9e10 steps; the test has no time limit of its own and
    // would show that by hardly ending.
    for (int i = 0; i < 300'000; ++i)
        points.Add({i * 1e-12, 0, 0});
    KWelder welder;
    for (int i = 0; i < 300'000; ++i)
        ASSERT_EQ(welder.Weld(points, {0, i * 1e-12, 0}), 0);
}

TEST_F(Dxf, EntitiesBecomeFaces)
{
    // Corners of a polyface record count from 1, and a negative one hides the edge that starts
    // there, so this is the face 1 2 3.
    const string face = "0 VERTEX 70 128 71 1 72 -2 73 3 ";
    // Faces arrive turned round and points are numbered by first use. In the second case the
    // square gives 0 (0, 1), 1 (1, 1), 2 (1, 0) and 3 (0, 0), so the triangle reads 023. Polyface
    // vertices keep their own order, so 1 2 3 reads 210. A face without a layer group stays on the
    // layer of the entity before it, and layers match regardless of case and outer blanks.
    const string cases[][2] = {
        {"0 3DFACE 10 5 11 1 22 1 ", ":3/012"},
        {"0 3DFACE 11 1 12 1 22 1 23 1 " + kTriangle, ":4/0123/023"},
        {kTriangle + "0 3DFACE 11 0.9999996 22 1.0000004 ", ":3/012/012"},
        {"0 3DFACE 12 1 23 1 0 3DFACE 11 1 22 1 13 0 0 3DFACE 11 1 22 1 23 1 ", ":3/012/012/012"},
        {"0 3DFACE 11 1 23 1 0 3DFACE 11 1 0 LINE 8 a 11 1 0 LINE 0 ARC 0 POLYLINE 0 VERTEX 0 SEQEND ",
         ":0Left out: all entities of type ARC, LINE, POLYLINE but for polyface meshes\n"},
        {"0 3DFACE 8 ~Chair~B 11 1 22 1 0 3DFACE 8 chair~a~ 11 1 22 1 " + kTriangle + "8 CHAIR~b ",
         "chair a:3/012 Chair B:3/012/012"},
        {kTriangle + "8 off " + kTriangle + kTriangle + "62 256 " + kTriangle + "8 next " + kTriangle + "8  ",
         ":3/012 next:3/012c3 off!:3/012c3/012c3/012c3"},
        {"0 POLYLINE 8 next " + face + kVertices + face + "62 0 " + face +
             "62 256 0 SEQEND 0 POLYLINE 62 1 " + kVertices + face + kTriangle,
         "next:6/210c3/210c0/210c3/543c1/210c3"},
        {"0 POLYLINE " + kVertices + face + "74 1 " + face + "72 1 " + face + "73 0 ", ":3/0210"},
        {kTriangle + "8 white ", "white:3/012c7"},
        {"0 POLYLINE 8 a " + kTriangle + "8 b 999 " + string(5000, 'x') + " ", "a:0 b:3/012"},
    };
    // The value EOF in the header must not end the read. The negative color turns its layer off,
    // which shows as "off!" with color 3.
    const string tables =
        Section("HEADER", "1 EOF ") +
        Section("TABLES",
                "0 TABLE 2 LAYER 0 LAYER 2 OFF 62 -3 0 LAYER 2 next 62 3 0 LAYER 2 white 62 7 0 ENDTAB ");
    // The messages are appended to the tree, so a case that lists none also checks that nothing
    // was reported.
    for (const auto& [entities, tree] : cases) {
        ASSERT_TRUE(ReadWords(tables + Section("ENTITIES", entities))) << tree;
        EXPECT_EQ(Tree() + mMessage, tree);
    }

    // One corner is the lowest int, whose positive counterpart does not fit an int, and one points
    // past the three vertices. Both faces are dropped and counted, while the three points of each
    // polyline remain.
    ASSERT_TRUE(ReadWords(Section("ENTITIES", "0 POLYLINE " + kVertices + face + "74 -2147483648 " + face +
                                                  "73 4 0 POLYLINE " + kVertices)));
    EXPECT_EQ(Tree(), ":6");
    EXPECT_THAT(mMessage, HasSubstr("2 face(s)"));
}

TEST_F(Dxf, OptionsChooseTheNodes)
{
    // The blocks follow the entities that insert them, and block b inserts c before c is defined,
    // so names can be resolved only after reading on.
    const string file =
        Section("ENTITIES", kTriangle + "8 b 62 1 0 INSERT 2 b 0 3DFACE 0 INSERT 2 B 0 INSERT 2 empty " +
                                kTriangle + "62 256 0 POLYLINE 0 POLYLINE " + kVertices) +
        Section("BLOCKS", "0 BLOCK 2 b 0 INSERT 2 c 0 INSERT 2 c 0 ENDBLK 0 BLOCK 2 empty 0 ENDBLK "
                          "0 BLOCK 2 c " +
                              kTriangle + "62 2 0 ENDBLK ");
    const string instance = "b(c:3/012c2 c1:3/012c2)";
    // Mode 0 makes a node for each layer, mode 1 one for each entity and mode 2 a single one for
    // all, beside the inserted blocks.
    const string trees[] = {instance + " b1:6/012c1/012c0",
                            "3DFACE:3/012c1 " + instance + " 3DFACE2:3/012 POLYLINE1:3",
                            instance + " ENTITIES:6/012c1/012c0"};
    for (int mode = 0; mode < 3; ++mode) {
        Derive(mode);
        ASSERT_TRUE(ReadWords(file));
        EXPECT_EQ(Tree(), trees[mode]);
    }
    // Two inserts of one block get meshes of their own but share materials: the scene holds two,
    // for the colors 1 and 2.
    EXPECT_NE(Mesh("c"), Mesh("c1"));
    EXPECT_STREQ(Node("c1")->GetMaterial(0)->GetName(), "Material0");
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxSurfaceMaterial>(), 2);

    // Without welding the second triangle gets its own points 3 to 5, and the three loose vertices
    // make nine. Without the reference node there is no Nyx_Root, so the tree has to start at the
    // root of the scene.
    TurnOff("Import|AdvOptGrp|Dxf|WeldVertices");
    TurnOff("Import|AdvOptGrp|Dxf|ReferenceNode");
    ASSERT_TRUE(ReadWords(file));
    EXPECT_EQ(Tree(mScene->GetRootNode()), instance + " ENTITIES:9/012c1/345c0");
}

// The outer block goes on from the point (0, 6, 1): less its base (1, 0, 0) and stretched by (-2,
// 3, 4) it is (2, 18, 4), and the insert at (10, 20, 30) moves it to (12, 38, 34).
TEST_F(Dxf, InsertsLandWhereTheDrawingHasThem)
{
    ASSERT_TRUE(
        ReadWords(Section("BLOCKS", "0 BLOCK 2 outer 10 1 0 INSERT 2 inner 10 1 20 2 50 90 41 2 0 ENDBLK "
                                    "0 BLOCK 2 inner 10 1 30 1 0 3DFACE 11 1 12 3 22 1 32 2 0 ENDBLK ") +
                  Section("ENTITIES", "0 INSERT 2 outer 10 10 20 20 30 30 41 -2 42 3 43 4 ")));
    // From the base (2, 1, 1), stretched (4, 1, 1), turned (-1, 4, 1), in the outer block (0, 6, 1).
    EXPECT_EQ(Node("inner")->GetGlobalFromDefaultTake().MultT(Mesh("inner")->GetControlPoints()[0]),
              KNyxVector4(12, 38, 34));
}

TEST_F(Dxf, InsertsFollowTheirPlaneRowsAndColumns)
{
    const string block = Section("BLOCKS", "0 BLOCK 2 b 10 1 0 3DFACE 11 1 12 2 22 3 32 4 0 ENDBLK ");
    // Control point 0 is the third corner (2, 3, 4), or (1, 3, 4) from the base. In the second
    // case a turn by 90 degrees gives (-3, 1, 4) and the insertion point (2, 7, 11); a plane
    // facing x has y and z as its axes, hence (11, 2, 7). Its normal has length 2 and must be
    // normalized. In the third, columns and rows follow the turned axes; in the last, a negative
    // row count places a single copy.
    const std::pair<string, std::vector<KNyxVector4>> cases[] = {
        {"210 0 220 0 230 -1 10 5 20 6 30 7 41 2 ", {{-7, 9, -11}}},
        {"210 2 220 0 230 0 10 5 20 6 30 7 50 90 ", {{11, 2, 7}}},
        {"10 5 50 90 70 2 71 2 44 10 45 100 ", {{2, 1, 4}, {2, 11, 4}, {-98, 1, 4}, {-98, 11, 4}}},
        {"70 3 71 -1 45 100 ", {{1, 3, 4}}},
    };
    for (const auto& [groups, points] : cases) {
        ASSERT_TRUE(ReadWords(block + Section("ENTITIES", "0 INSERT 2 b " + groups)));
        ASSERT_EQ(Node("Nyx_Root")->GetChildCount(), int(points.size())) << groups;
        for (size_t i = 0; i < points.size(); ++i) {
            KNyxNode* node = Node("Nyx_Root")->GetChild(int(i));
            EXPECT_EQ(node->GetGlobalFromDefaultTake().MultT(node->GetMesh()->GetControlPoints()[0]),
                      points[i])
                << groups << i;
        }
    }
    // The product of both counts does not fit an int, and the read has to fail instead of starting
    // on the copies.
    EXPECT_FALSE(
        ReadWords(block + Section("ENTITIES", "0 INSERT 2 b 70 2147483647 71 2147483647 44 1 45 1 ")));
    EXPECT_EQ(mError, "Out of memory");
}

TEST_F(Dxf, BlocksCannotRunAway)
{
    // Builds a chain in which each block inserts the next one the given number of times and the
    // last block inserts the one numbered last. With -1 that is "b-1", which does not exist and
    // ends the chain.
    auto readChain = [&](int count, int inserts, int last) {
        string blocks;
        for (int i = 0; i < count; ++i) {
            blocks += "0 BLOCK 2 b" + std::to_string(i) + " ";
            for (int j = 0; j < inserts; ++j)
                blocks += "0 INSERT 2 b" + std::to_string(i + 1 < count ? i + 1 : last) + " ";
            blocks += "0 ENDBLK ";
        }
        return ReadWords(Section("BLOCKS", blocks) + Section("ENTITIES", "0 INSERT 2 b0 "));
    };
    // Block b2 inserts b1 again, so the chain is cut where a block would come to lie within
    // itself, and the message names it.
    ASSERT_TRUE(readChain(3, 1, 1));
    EXPECT_EQ(Tree(), "b0(b1(b2))");
    EXPECT_THAT(mMessage, HasSubstr("\"b1\""));
    // Two inserts on each of 50 levels double the nodes each time, to about 1e15 at the bottom,
    // from a file of a few lines.
    EXPECT_FALSE(readChain(50, 2, -1));
    EXPECT_EQ(mError, "Out of memory");
    // A deep chain without doubling is legitimate and must be read in full: 20,000 blocks and the
    // reference node.
    ASSERT_TRUE(readChain(20000, 1, -1));
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(true), 20001);
}

TEST_F(Dxf, InsertsOfWhatLiesElsewhereAreTold)
{
    // Flag 4 marks a block that lies in another file. The missing block is inserted twice but
    // reported once.
    ASSERT_TRUE(ReadWords(Section("BLOCKS", "0 BLOCK 2 site 70 4 1 site.dwg 0 ENDBLK ") +
                          Section("ENTITIES", "0 INSERT 2 site 0 INSERT 2 chair 0 INSERT 2 chair ")));
    EXPECT_EQ(mMessage, "Left out: all entities of type XREF\n"
                        "Left out: inserts of block \"chair\", which the file lacks\n");
}

TEST_F(Dxf, DamagedFilesAreRefused)
{
    // The fifth line holds an x where the number of a group is due.
    EXPECT_FALSE(ReadWords(Section("ENTITIES", "x 3DFACE ")));
    EXPECT_THAT(mMessage, HasSubstr("line 5"));
    // The lengths are given because the strings contain zero bytes, at which a plain literal would
    // end.
    EXPECT_FALSE(Read(string("0\nSECTION\n2\n\0\n0\nEOF", 19)));
    EXPECT_EQ(mError, "File is corrupted");
    EXPECT_FALSE(Read(string("Draftel Binary DXF\r\n\x1a\0\0SECTION\0\2HEADER\0", 39)));
    EXPECT_THAT(mError, HasSubstr("Binary DXF isn't read"));
    EXPECT_TRUE(ReadWords("0 EOF"));
    // The file ends within a block. What was read is kept, so the import succeeds with a message,
    // but the insert of the unfinished block leaves no node.
    EXPECT_TRUE(
        ReadWords(Section("ENTITIES", "0 INSERT 2 b ") + "0 SECTION 2 BLOCKS 0 BLOCK 2 b " + kTriangle));
    EXPECT_EQ(Tree(), "");
    EXPECT_THAT(mMessage, HasSubstr("cut off"));
}

TEST_F(Dxf, MaterialsGiveTheColorsOfRecords)
{
    ASSERT_TRUE(Export("out.dxf"));
    EXPECT_THAT(WrittenWords(), HasSubstr("2 TABLES 0 ENDSEC"));
    TurnOff("Export|AdvOptGrp|Dxf|Triangulate");
    KNyxMesh* mesh = AddMesh("a");
    Node("a")->SetVisibility(false);
    // The colors are those of the layer, the polyline, its five vertices and its four faces, three
    // for the pentagon and one for the quad. A dot is a record without a color. By control point,
    // the -1 and the fifth point, which has no index, give dots.
    const std::tuple<Element::EMappingMode, std::vector<int>, string> cases[] = {
        {Element::eAllSame, {0}, "-1 1 . . . . . 1 1 1 1"},
        {Element::eAllSame, {7}, "-5 5 . . . . . 5 5 5 5"},
        {Element::eByPolygon, {0, 2}, "-5 5 . . . . . 1 1 1 ."},
        {Element::eByControlPoint, {0, 1, -1, 0}, "-5 5 1 5 . 1 . 5 5 5 5"}};
    for (const auto& [mapping, indices, colors] : cases) {
        mesh->InitMaterialIndices(mapping);
        auto& array = mesh->GetLayer(0)->GetMaterials()->GetIndexArray();
        array.Clear();
        for (int index : indices)
            array.Add(index);
        ASSERT_TRUE(Export("out.dxf"));
        // The text has to start at a code, since the loop takes the words in pairs; a start at a
        // value would swap the two throughout.
        std::istringstream words(WrittenWords().substr(WrittenWords().find("0 LAYER")));
        string found;
        for (string code, value; words >> code >> value;) {
            // The layer name opens a new entry with a dot, and a color that follows replaces that
            // dot.
            if (value == "a")
                found += " .";
            else if (code == "62")
                found.replace(found.size() - 1, 1, value);
        }
        EXPECT_EQ(found.substr(1), colors);
    }
    EXPECT_THAT(Get("out.dxf"), HasSubstr(" 70\n   64\n 71\n   5\n 72\n   4\n"));
    // The quad 0 1 2 4 is written from 1 on and turned round, as 5 3 2 1. The reader turns faces
    // as well, so a round trip keeps their direction.
    EXPECT_THAT(WrittenWords(), HasSubstr("70 128 71 5 72 3 73 2 74 1 0 SEQEND 0 ENDSEC 0 EOF"));
}

TEST_F(Dxf, AnotherReaderFindsTheSameTriangles)
{
    // Both names become n_a_b in the file, so the second gets a number. Point (2, 1, 0) moved by
    // (1, 2, 3) is (3, 3, 3), and as z points up in a drawing it is written as (3, -3, 3). The
    // polygon with two corners in the other mesh is no face and must not appear.
    AddMesh("n:a b")->SetPolygons(std::vector{0, 1, ~3});
    Node("n:a b")->LclTranslation.Set({1, 2, 3});
    AddMesh("n_a_b")->SetPolygons(std::vector{0, 1, ~2, 0, ~1});
    Make("curve", Node("n_a_b"))->SetNodeAttribute(KNyxNurbsCurve::Create(mManager, ""));
    TurnOff("Import|AdvOptGrp|Dxf|ReferenceNode");
    ASSERT_TRUE(Export("first.dxf"));
    EXPECT_THAT(mMessage, HasSubstr("Not written: curves"));
    ASSERT_TRUE(Import("first.dxf") && Export("a.nyx") && Import("a.nyx") && Export("second.dxf"));
    for (const char* name : {"first.dxf", "second.dxf"})
        EXPECT_EQ(FacesOfAnotherReader(name), "n_a_b 5 3,-3,3 5,-3,2 1,-3,2\nn_a_b_1 5 4,0,4 4,0,0 0,0,0\n");
}

TEST_F(Dxf, OtherProgramsTakeAllLayers)
{
    // The name has 29 letters, so two more fit into the 31 that are allowed: " east" is cut to
    // "_e". That equals the all-capitals name but for case, and the latter gets "_1" in place of
    // its end. The ten names with "west" all meet in "_w" and have to be told apart too.
    const string wall = "Inner wall of the third floor", cut = "Inner_wall_of_the_third_floor";
    std::vector<string> names = {"Tür", "white", wall + " east", "INNER_WALL_OF_THE_THIRD_FLOOR_E", cut};
    for (int i = 1; i <= 10; ++i)
        names.push_back(wall + " west " + std::to_string(i));
    for (const string& name : names) {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        for (int i = 0; i < 3; ++i)
            mesh->SetControlPointAt({double(i), double(i == 1), 0}, i);
        mesh->SetPolygons(std::vector{0, 1, ~2});
        Make(name.c_str(), mScene->GetRootNode())->SetNodeAttribute(mesh);
    }
    KNyxScene::Create(mManager, "")->AddMember(Node("Tür")); // which is still in the tree of this one
    Node("Tür")->SetVisibility(false);
    auto* white = KNyxSurfaceLambert::Create(mScene, "");
    white->GetDiffuseColor().Set({1, 1, 1});
    white->GetDiffuseFactor().Set(1);
    Node("white")->AddMaterial(white);
    ASSERT_TRUE(Export("out.dxf"));
    EXPECT_THAT(mMessage, HasSubstr("Cut to 31 letters: names of layers (11): \"" + wall + " east\", "));
    EXPECT_THAT(mMessage, Not(HasSubstr("hidden")));

    std::istringstream lines(FacesOfAnotherReader("out.dxf"));
    std::vector<string> layers;
    for (string line; std::getline(lines, line);)
        layers.push_back(line.substr(0, line.find(' ')));
    // Each mesh has one triangle and so gives one line, which makes the count of lines the count
    // of layers. Both counts are taken before the list is cut to the six names that are checked in
    // full.
    EXPECT_EQ(layers.size(), names.size());
    EXPECT_EQ(std::set(layers.begin(), layers.end()).size(), names.size());
    layers.resize(6);
    EXPECT_THAT(layers,
                ElementsAre("T__r", "white", cut + "_e", "INNER_WALL_OF_THE_THIRD_FLOOR_1", cut, cut + "_w"));

    ASSERT_TRUE(Import("out.dxf"));
    const string tree = Tree();
    EXPECT_THAT(tree, HasSubstr("T__r!:3/012 white:3/012c7"));
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxSurfaceMaterial>(), 1);
    // Names that were cut and changed once must pass a second export untouched, so there is no
    // message and the tree stays the same.
    ASSERT_TRUE(Export("out.dxf") && Import("out.dxf"));
    EXPECT_EQ(mMessage, "");
    EXPECT_EQ(Tree(), tree);
}

TEST_F(Dxf, LargeMeshesAreWrittenInPieces)
{
    // Gives 40,000 points, more than the 32,767 that a 16-bit count can hold.
    constexpr int kWidth = 200, kCount = kWidth * kWidth;
    KNyxMesh* mesh = AddMesh("grid");
    mesh->InitControlPoints(kCount + 1); // the last one has no polygon
    std::vector<int> corners;
    for (int i = 0; i < kCount; ++i) {
        mesh->GetControlPoints()[i].Set(i % kWidth, i / kWidth, 0);
        // Points in the first column or row have no neighbour to the left or below, so the quads
        // start at the second of each, 199 times 199 in all.
        if (i % kWidth > 0 && i >= kWidth)
            corners.insert(corners.end(), {i, i - 1, i - 1 - kWidth, ~(i - kWidth)});
    }
    mesh->SetPolygons(corners);
    TurnOff("Export|AdvOptGrp|Dxf|Triangulate");
    TurnOff("Import|AdvOptGrp|Dxf|ReferenceNode");
    ASSERT_TRUE(Export("out.dxf"));
    std::istringstream words(WrittenWords().substr(WrittenWords().find("0 POLYLINE")));
    int pieceCount = 0;
    // Looks at the value of each pair; those that are not numbers read as 0 and pass.
    for (string code, value; words >> code >> value;) {
        pieceCount += value == "POLYLINE";
        ASSERT_LE(std::atoi(value.c_str()), 32767) << code;
    }
    EXPECT_EQ(pieceCount, 3);

    ASSERT_TRUE(Import("out.dxf"));
    const KNyxMesh* read = Mesh("grid");
    ASSERT_EQ(read->GetPolygonCount(), mesh->GetPolygonCount());
    // Corners are compared by position and not by index, since splitting into pieces may number
    // the points differently. The order of the polygons has to be the same.
    for (int i = 0; i < int(corners.size()); ++i)
        ASSERT_EQ(read->GetControlPoints()[read->GetPolygonVertices()[i]],
                  mesh->GetControlPoints()[mesh->GetPolygonVertices()[i]]);
}

TEST_F(Dxf, SavesTurnNoDrawing)
{
    AddMesh("a");
    ASSERT_TRUE(Export("out.dxf") && Import("out.dxf"));
    const auto getCorner = [&] {
        return Node("a")->GetGlobalFromDefaultTake().MultT(Mesh("a")->GetControlPoints()[2]);
    };
    // The first round trip sets the standard, and three more must leave the corner exactly there.
    // A turn of the axes that was applied on one way only would add up from round to round.
    const KNyxVector4 corner = getCorner();
    for (const int round : {1, 2, 3}) {
        ASSERT_TRUE(Export("out.dxf") && Import("out.dxf"));
        EXPECT_EQ(getCorner(), corner) << round;
    }
}

TEST_F(Dxf, DrawingsStandInEachScene)
{
    // The fourth corner (1, 2, 90) becomes control point 0, as faces are turned round on reading.
    const string tower = "0 3DFACE 10 1 20 2 30 3 11 4 21 2 31 3 12 1 22 2 32 90 13 1 23 2 33 90 ";
    // Without a former axis system the read makes a fresh scene. Otherwise the drawing is imported
    // into a scene that already has its axes and a camera, and has to adapt to them.
    const auto read = [&](const KNyxAxisSystem* former) {
        if (!former)
            return ReadWords(Section("ENTITIES", tower) + "0 EOF ");
        mScene = KNyxScene::Create(mManager, "");
        mScene->GetGlobalSettings().SetAxisSystem(*former);
        KNyxNode* eye = Make("eye", mScene->GetRootNode());
        eye->SetNodeAttribute(KNyxCamera::Create(mManager, ""));
        eye->SetDefaultT({5, 6, 7});
        const KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(mManager, "");
        importer->SetFileFormat(mManager->GetIOPluginRegistry()->FindReaderIDByExtension("dxf"));
        return importer->Initialize((mFolder / "in.dxf").c_str()) && importer->Import(mScene);
    };
    string written;
    for (const KNyxAxisSystem* former :
         {(const KNyxAxisSystem*)nullptr, &KNyxAxisSystem::OpenGL, &KNyxAxisSystem::ZarnZUp}) {
        for (const bool isConverted : {false, true}) {
            ASSERT_TRUE(read(former)) << mError;
            const KNyxAxisSystem axes = mScene->GetGlobalSettings().GetAxisSystem();
            EXPECT_EQ(axes, former ? *former : KNyxAxisSystem::ZarnZUp);
            if (former) {
                // What stood in the scene before the import must not be moved by it.
                EXPECT_EQ(Node("eye")->GetGlobalFromDefaultTake().GetT(), KNyxVector4(5, 6, 7));
            }
            if (isConverted)
                KNyxAxisSystem::OpenGL.ConvertScene(mScene);
            const bool isZUp = !isConverted && axes == KNyxAxisSystem::ZarnZUp;
            KNyxNode* node = Node("Nyx_Root")->GetChild(0);
            const KNyxVector4 top =
                node->GetGlobalFromDefaultTake().MultT(node->GetMesh()->GetControlPoints()[0]);
            // Where y points up, the height 90 goes to y and the former y of 2 becomes -2 on z.
            EXPECT_EQ(top, isZUp ? KNyxVector4(1, 2, 90) : KNyxVector4(1, 90, -2));

            ASSERT_TRUE(Export("out.dxf")) << mError;
            EXPECT_EQ(mMessage, former ? "Not written: cameras (1): \"eye\"\n" : "");
            const string entities = WrittenWords().substr(WrittenWords().find("POLYLINE"));
            // The first of the six exports is kept, and the others have to match it, whatever axes
            // their scene has.
            written = written.empty() ? entities : written;
            EXPECT_EQ(entities, written);
        }
    }
    EXPECT_THAT(written, HasSubstr(" 10 1.000000 20 2.000000 30 90.000000 "));
}

TEST_F(Dxf, AWriteChangesNothingAndGivesTheSameTwice)
{
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    const KDescription before = Describe(*mScene);
    ASSERT_TRUE(Export("out.dxf"));
    const string first = Get("out.dxf");
    ASSERT_TRUE(Export("out.dxf"));
    EXPECT_TRUE(Get("out.dxf") == first);
    // The file has to change with this option off, which shows that the scene holds a deformation
    // that the first export applied.
    TurnOff("Export|AdvOptGrp|Dxf|Deformation");
    ASSERT_TRUE(Export("plain.dxf"));
    EXPECT_FALSE(Get("plain.dxf") == first);
    // The noted file name is the one change allowed, and it has to occur: FindSurprises also
    // reports an expected loss that matches nothing.
    EXPECT_EQ(FindSurprises(before, Describe(*mScene), {{"each export notes its file", "DocumentUrl"}}), "");
    EXPECT_TRUE(Import("out.dxf"));
    EXPECT_EQ(mMessage, "");
}

} // namespace

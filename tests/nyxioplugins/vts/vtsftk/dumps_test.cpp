/*
 * Checks the text that the toolkit's dump functions print for chunks, node hierarchies and
 * records. Dumped runs such a function on a stream in memory and returns what it wrote, so whole
 * texts or single lines can be compared. The numbers expected come from WholeScene, apart from a
 * material that is filled in by hand. The dump level and the hierarchy are held by the toolkit and
 * not by a database, so the tests set and release them themselves.
 */
#include "tests/nyxioplugins/vts/vtsftk/toolkit_fixture.h"

using namespace vts_bytes;
using testing::HasSubstr;

namespace
{

template <class Dump, class... Arguments>
string Dumped(Dump dump, Arguments... arguments)
{
    char* text = nullptr;
    size_t size = 0;
    std::FILE* stream = open_memstream(&text, &size);
    // The stream must be closed before text and size are read, as open_memstream sets them only on
    // a flush or close. The buffer then belongs to the caller and has to be freed.
    dump(stream, arguments...);
    std::fclose(stream);
    const string result(text, size);
    std::free(text);
    return result;
}

} // namespace

TEST_F(VtsToolkit, DumpsChunks)
{
    databasevts* db = Load(WholeScene());
    // The length of 78 is 6 for the header, 8 for the id, 16 for NODE_HDR and 48 for the track.
    // PARENT_NAME is not among the bytes of the scene: the loaded tree holds it with length 0, and
    // it gives the name for parent number 1.
    EXPECT_EQ(Dumped(DumpChunkvts, Find(db->topchunk, CAMERA_NODE_TAG), 0),
              "\nChunk CAMERA_NODE_TAG (b003H) \nLength is 78 (4eH) \n"
              "\n|  Chunk NODE_ID (b030H) \n|  Length is 8 (8H) \n|   Node ID: 2 \n"
              "\n|  Chunk NODE_HDR (b010H) \n|  Length is 16 (10H) \n"
              "|  Object name: Cam\n|  Flags 1: 0\n|  Flags 2: 0\n|  Parent 1\n"
              "\n|  |  Chunk PARENT_NAME (80f0H) \n|  |  Length is 0 (0H) \n|  |  Parent name: Cam\n"
              "\n|  Chunk FOV_TRACK_TAG (b023H) \n|  Length is 48 (30H) \n|  2 Keys, 3 Flags.\n"
              "|  Frame 0\n|  Camera Fov of 50.000000\n"
              "|  Frame 12, Tens 0.50, Bias -1.00\n|  Camera Fov of 50.000000\n");
    const string all = Dumped(DumpChunkvts, db->topchunk, 0);
    for (const char* line :
         {"Face 1 vertices 2, 1, 0 and flag 7\n", "Color R: 16,G: 128,B: 255\n", "Percentage of 53%\n",
          "Map flags of TEX_NOWRAP TEX_ALPHA_SOURCE TEX_TINT TEX_RGB_TINT\n",
          "Shadow map size of 256.000000\n", "View width of 500.000000\n", "Camera Name of Cam\n",
          "Assigned to 1 faces\n", "Chunk UNKNOWN_CHUNK (4321H)"})
        EXPECT_THAT(all, HasSubstr(line));
    // At level 1 the dump stops after the number of vertices and leaves the points out.
    SetDumpLevelvts(1);
    EXPECT_THAT(Dumped(DumpChunkvts, Find(db->topchunk, POINT_ARRAY), 0),
                testing::EndsWith("\n3 Vertices\n"));
    SetDumpLevelvts(2);
    // The sum takes in the tag, the length 9 and the data in 16-bit words: bytes 10 and 80 give
    // 0x8010, and the odd last byte FF is added alone.
    EXPECT_EQ(ChunkChecksumvts(Find(db->topchunk, COLOR_24)), 0x11u + 9 + 0x8010 + 0xFF);
    EXPECT_STREQ(ChunkTagNamevts(C_AUTO_WELD), "C_AUTO_WELD ");

    BuildHierarchyvts(db);
    EXPECT_EQ(Dumped(DumpHierarchyTreevts), "Spot\n-Box\n--Cam\n---Cam\n----Omni\n");
    // Node 4 is Omni, at the lower end of the chain, so this closes a ring. The dump from Box must
    // pass each node once and stop before it meets Box again.
    FindHierarchyNodeByNamevts("Spot")->parent = 4;
    EXPECT_EQ(Dumped(DumpNodeBranchvts, FindHierarchyNodeByNamevts("Box.A"), 0),
              "Box\n-Cam\n--Cam\n---Omni\n----Spot\n");
    ReleaseHierarchyvts();
}

TEST_F(VtsToolkit, DumpsRecords)
{
    databasevts* db = Load(WholeScene());
    KOwned<meshvts, ReleaseMeshvts> mesh;
    GetMeshByIndexvts(db, 0, mesh.Address());
    const string text = Dumped(DumpMeshvts, mesh.mRecord),
                 source = Dumped(DumpMeshSourcevts, mesh.mRecord, "ab");
    EXPECT_THAT(text,
                testing::StartsWith(
                    "Meshvts structure contents:\n\nName: Box\nObject Flags: ishidden \n"
                    "Number of vertices: 3\nNumber of texture coords: 1\nMapping info:\nMap Type of 1\n"));
    // Smoothing mask 5 has bits 0 and 2 set, which are the groups listed. Box mapping prints six
    // names, of which five are empty.
    EXPECT_THAT(text,
                testing::EndsWith(
                    "[11] 0.000000\nNumber of faces: 2\nMesh Color: 0\nMaterials assigned to mesh:\nRed\n"
                    "Smooth groups assigned to mesh: 0 2 \nBox mapping assignment:\nRed\n\n\n\n\n\nStand-in "
                    "procedure: wave\n"));
    EXPECT_THAT(
        source,
        HasSubstr(
            "pointvts abverts[3] = {\n   {1.000000, 2.000000, 3.000000}, {0.000000, 0.000000, 0.000000}, \n"
            "   {4.000000, 5.000000, 6.000000}\n};\n\n"));
    // The given name ab replaces Box in the source: it prefixes the arrays and fills the name
    // field letter by letter.
    EXPECT_THAT(source, HasSubstr("   {\"Red\", 1, abfal0},\n\n};\n\nmeshvts ab = {\n   {'a','b'}, /* name "
                                  "*/\n   1, /* ishidden */\n"));

    // Only a few fields are set, so the other lines show the defaults of a new material. The blur
    // value is printed although blur is not in use.
    materialvts material;
    material.refblur = 3.5f;
    material.useacubic = true;
    material.reflmap = {.name = "sky"};
    material.bumpmap = {.name = "dents", .percent = 0.5f, .source = 2};
    EXPECT_THAT(Dumped(DumpMaterialvts, &material),
                testing::AllOf(HasSubstr("Not using blur, but its set to 3.500000\nTransparency: 0.000000\n"),
                               HasSubstr("Shading Style: Phong\nSubtractive Transparency\nCubic Reflection "
                                         "Mapping Parameters: \n\n   Flags: None\n"
                                         "   Map size: 100\n   Nth frame: 1\nReflection map contents:\n   "
                                         "Name: sky\n   Strength: 0.000000\n"
                                         "Bump map contents:\n   Name: dents\n   Strength: 0.500000\n   "
                                         "Tiling: Tile\n   Pyramidal Map Filtering\n"),
                               HasSubstr("   Image source from RGB lumanence tint\n"),
                               testing::EndsWith("b: 1.000000\n   R3 Bump of 0.500000\n")));
}

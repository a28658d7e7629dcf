/*
 * Builds the bytes of VTS files as strings, so that tests can hold the toolkit's reading and
 * writing against data it had no part in. Numbers turns values into raw bytes, Chunk puts a tag
 * and a length before its content, and the other builders nest such chunks into tracks, nodes and
 * scenes. A length is taken from finished content, so chunks are built from the inside out.
 * WholeScene gives one scene whose numbers and names come back in the expected results of the
 * tests.
 */
#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/chunk_tags.h"

#include <string>

/// VTS files made byte by byte, without the toolkit.
namespace vts_bytes
{

using namespace nyxsdk_cm_infra;
using std::string;

// Each value is cast to Number and its bytes are copied in the byte order of the machine. The cast
// lets a caller pass -1 for a 16-bit field, which becomes 0xFFFF. At least one value is needed, as
// the array takes its size from the pack.
template <class Number, class... Values>
string Numbers(Values... values)
{
    const Number numbers[] = {Number(values)...};
    return string(reinterpret_cast<const char*>(numbers), sizeof(numbers));
}

template <class... Values>
string Floats(Values... values)
{
    return Numbers<float>(values...);
}

template <class... Values>
string Words(Values... values)
{
    return Numbers<uint16_t>(values...);
}

inline string Long(uint32_t value) { return Numbers<uint32_t>(value); }
inline string Name(const string& name) { return name + '\0'; }

inline string Chunk(uint32_t tag, const string& content = "")
{
    // The length counts the header too, two bytes of tag and four of length: a NODE_ID with one
    // word has 2 + 6 = 8.
    return Words(tag) + Long(uint32_t(content.size() + 6)) + content;
}

/// Two keys of one value; the second has a tension and a bias.
inline string Track(uint32_t tag, const string& value)
{
    // Flags, two longs and the key count 2 come first. A key is a frame, its own flags, the floats
    // those flags announce, and the value. Flags 5 = 1 + 4 announce tension and bias at frame 12.
    // With a value of 4 bytes the whole chunk has 48.
    return Chunk(tag, Words(3) + Long(7) + Long(8) + Long(2) + Long(0) + Words(0) + value + Long(12) +
                          Words(5) + Floats(0.5, -1) + value);
}

/// An id below 0 leaves the NODE_ID out.
inline string Node(uint32_t tag, int id, const string& name, int parent, const string& rest = "")
{
    // The header ends with two flag words and the parent's number; a parent of -1 is stored as
    // 0xFFFF and means none. An id given as 0xFFFF is not below 0, so it is written.
    return Chunk(tag, (id < 0 ? "" : Chunk(NODE_ID, Words(id))) +
                          Chunk(NODE_HDR, Name(name) + Words(0, 0, parent)) + rest);
}

inline string Scene(const string& objects, const string& nodes = "", const string& rest = "")
{
    // The rest goes into the top chunk, beside MDATA and KFDATA and not inside them.
    return Chunk(M3DMAGIC,
                 Chunk(M3D_VERSION, Long(3)) + Chunk(MDATA, Chunk(MESH_VERSION, Long(3)) + objects) +
                     Chunk(KFDATA, Chunk(KFHDR, Words(5) + Name("scene") + Long(40)) + nodes) + rest);
}

inline string Extended(const string& application, const string& values)
{
    return Chunk(XDATA_ENTRY, Chunk(XDATA_APPNAME, Name(application)) + values);
}

/// With every kind of chunk data.
inline string WholeScene()
{
    const string point = Floats(1, 2, 3), color = Chunk(COLOR_24, "\x10\x80\xFF"),
                 half = Chunk(INT_PERCENTAGE, Words(53));
    // Used twice below, in the mesh and in the node of Box, so a change to one can be told from
    // the other.
    const string extended =
        Chunk(XDATA_SECTION, Extended("One", Chunk(XDATA_STRING, Name("text")) +
                                                 Chunk(XDATA_GROUP, Chunk(XDATA_LONG, Long(4)))) +
                                 Extended("Two", Chunk(0x1234, "foreign") + Chunk(XDATA_SHORT, Words(1))));
    const string material =
        Chunk(MAT_ENTRY, Chunk(MAT_NAME, Name("Red")) + Chunk(MAT_DECAL) + Chunk(MAT_DIFFUSE, color) +
                             Chunk(MAT_SHININESS, half) +
                             Chunk(MAT_TEXMAP, half + Chunk(MAT_MAPNAME, Name("sixteen_long.png")) +
                                                   Chunk(MAT_MAP_TILING, Words(0x2D0))) +
                             Chunk(MAT_SXP_TEXT_DATA, "sxp") +
                             Chunk(MAT_ACUBIC, "\1\2" + Words(9) + Long(64) + Long(2)));
    const string views =
        Chunk(VIEWPORT_LAYOUT,
              Words(0, 0, 1, 0, 0, 0, 0) + Chunk(VIEWPORT_SIZE, Words(1, 2, 3, 4)) +
                  Chunk(VIEWPORT_DATA_3,
                        Words(1, 0, 1, 2, 3, 4, -1) + Floats(1, 2, 3, 4, 5, 6) + "Cam" + string(8, 0))) +
        Chunk(DEFAULT_VIEW,
              Chunk(VIEW_LEFT, Floats(500) + point) + Chunk(VIEW_USER, Floats(4, 5, 6, 7) + point));
    const string air = Chunk(FOG, Floats(1, 2, 3, 4) + Chunk(COLOR_F, point)) +
                       Chunk(LAYER_FOG, point + Long(3)) + Chunk(USE_FOG) + Chunk(BIT_MAP, Name("sky.png")) +
                       Chunk(AMBIENT_LIGHT, color);
    // Two faces, each with three vertices and a flag. The group Red lists one face, number 1.
    // There is one smoothing mask for two faces, and the five zeros are empty names that follow
    // Red in the box mapping.
    const string faces =
        Chunk(FACE_ARRAY, Words(2, 0, 1, 2, 7, 2, 1, 0, 7) + Chunk(MSH_MAT_GROUP, Name("Red") + Words(1, 1)) +
                              Chunk(SMOOTH_GROUP, Long(5)) + Chunk(MSH_BOXMAP, Name("Red") + string(5, 0)));
    const string mesh =
        Chunk(NAMED_OBJECT,
              Name("Box") +
                  Chunk(N_TRI_OBJECT,
                        Chunk(POINT_ARRAY, Words(3) + point + Floats(0, 0, 0, 4, 5, 6)) +
                            Chunk(TEX_VERTS, Words(1) + Floats(0, 1)) + Chunk(POINT_FLAG_ARRAY, Words(1, 9)) +
                            Chunk(MESH_TEXTURE_INFO, Words(1) + string(84, 0)) + faces +
                            Chunk(PROC_NAME, Name("wave")) + Chunk(PROC_DATA, "abc") + extended) +
                  Chunk(OBJ_HIDDEN));
    const string spot = Chunk(
        NAMED_OBJECT,
        Name("Spot") + Chunk(N_DIRECT_LIGHT,
                             point + color + Chunk(DL_EXCLUDE, Name("Box")) +
                                 Chunk(DL_SPOTLIGHT, point + Floats(20, 30) +
                                                         Chunk(DL_LOCAL_SHADOW2, Floats(1, 2) + Words(256)) +
                                                         Chunk(DL_SPOT_PROJECTOR, Name("p.png")))));
    const string omni = Chunk(NAMED_OBJECT, Name("Omni") + Chunk(N_DIRECT_LIGHT, point));
    const string camera = Chunk(NAMED_OBJECT, Name("Cam") + Chunk(N_CAMERA, point + point + Floats(0, 48)));
    const string place = Track(POS_TRACK_TAG, point);
    // The parent numbers form one chain: Spot 3, Box 0, the target 1, the camera 2, Omni 4. Box
    // names a parent that comes later in the file, and Spot has no target node.
    const string nodes =
        Chunk(KFSEG, Long(1) + Long(9)) + Chunk(KFCURTIME, Long(4)) +
        Node(AMBIENT_NODE_TAG, 0xFFFF, "$AMBIENT$", -1, Track(COL_TRACK_TAG, point)) +
        Node(OBJECT_NODE_TAG, 0, "Box", 3,
             Chunk(INSTANCE_NAME, Name("A")) + Chunk(PIVOT, point) + place +
                 Track(ROT_TRACK_TAG, Floats(1, 0, 0, 1)) + Track(MORPH_TRACK_TAG, Name("TenLetters")) +
                 Track(HIDE_TRACK_TAG, "") + extended) +
        Node(TARGET_NODE_TAG, 1, "Cam", 0, place) +
        Node(CAMERA_NODE_TAG, 2, "Cam", 1, Track(FOV_TRACK_TAG, Floats(50))) +
        Node(SPOTLIGHT_NODE_TAG, 3, "Spot", -1, place) + Node(LIGHT_NODE_TAG, 4, "Omni", 2, place);
    return Scene(material + views + air + mesh + spot + omni + camera + Chunk(0x4321, "unknown"), nodes,
                 Chunk(SMAGIC, Chunk(POLY_2D, "shape")) +
                     Chunk(VPDATA, "lead" + Chunk(P_QUEUE_ENTRY, "entry")));
}

} // namespace vts_bytes

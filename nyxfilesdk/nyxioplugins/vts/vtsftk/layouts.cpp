// What is known of each tag: its data, its rank and its name.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/layouts.h"

#include <array>

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

using enum KLayout::EForm;

// A float is four bytes wide, so three of them take 12 bytes of the structure and start at a
// multiple of four.
constexpr KField Floats(uint16_t count) { return {KField::eFloats, 4, count}; }
// The width is in bytes and is the alignment as well: a Signed(2) that follows an odd number of
// bytes is moved up by one.
constexpr KField Signed(uint8_t width, uint16_t count = 1) { return {KField::eSigned, width, count}; }
constexpr KField Unsigned(uint8_t width, uint16_t count = 1) { return {KField::eUnsigned, width, count}; }
// In memory a name takes up one pointer whatever its limit, which counts characters. A limit of
// zero lets the name run as far as the chunk does, which is how kText is made.
constexpr KField Name(uint16_t longest) { return {KField::eName, 1, longest}; }
// The count belongs to one element, not to the array: Array(4, 3) is a vertex of three four-byte
// numbers. How many vertices there are is part of the data itself.
constexpr KField Array(uint8_t width, uint16_t count) { return {KField::eArray, width, count}; }
// Track(0) describes a track whose values take no bytes at all, as in the row of HIDE_TRACK_TAG.
constexpr KField Track(uint16_t floats) { return {KField::eTrack, 4, floats}; }
constexpr KField kFloat = Floats(1), kPoint = Floats(3), kText = Name(0), kBytes = {KField::eBytes, 1, 1};

// clang-format off
constexpr const char* kFloatColor = "Color R: %f,G: %f,B: %f\n";
// Takes integers where the text above takes floats, so the rows that hold Unsigned(1, 3) need this
// one.
constexpr const char* kByteColor = "Color R: %u,G: %u,B: %u\n";

// RowsOf keeps a row's place in this array, and a tag that nothing has set has place 0, so the
// empty row must stay first. The constructor pads the fields to their alignment: for MAT_ACUBIC
// the two single bytes lie at 0, the two-byte number at 2 and the two four-byte numbers at 4, 12
// bytes in all. VIEWPORT_DATA has 14 bytes of numbers, so its floats start at 16 and its name
// pointer at 40. This is worked out at compile time, and a row of more than 18 tags or 6 fields
// does not compile.
constexpr KLayout kLayouts[] = {
    {{}, {}, eVerbatim}, // every tag without a row

    {{M3DMAGIC, CMAGIC, MLIBMAGIC, MDATA, SOLID_BGND, AMBIENT_LIGHT, DEFAULT_VIEW, N_TRI_OBJECT, XDATA_SECTION}, {}, eParent},
    {{KFDATA, AMBIENT_NODE_TAG, OBJECT_NODE_TAG, CAMERA_NODE_TAG, TARGET_NODE_TAG, LIGHT_NODE_TAG,
      L_TARGET_NODE_TAG, SPOTLIGHT_NODE_TAG}, {}, eParent},
    {{MAT_ENTRY, MAT_AMBIENT, MAT_DIFFUSE, MAT_SPECULAR, MAT_SHININESS, MAT_SHIN2PCT, MAT_SHIN3PCT,
      MAT_TRANSPARENCY, MAT_XPFALL, MAT_REFBLUR, MAT_SELF_ILPCT}, {}, eParent},
    {{MAT_TEXMAP, MAT_SPECMAP, MAT_OPACMAP, MAT_REFLMAP, MAT_BUMPMAP, MAT_TEX2MAP, MAT_SHINMAP, MAT_SELFIMAP,
      MAT_TEXMASK, MAT_TEX2MASK, MAT_OPACMASK, MAT_BUMPMASK, MAT_SHINMASK, MAT_SPECMASK, MAT_SELFIMASK,
      MAT_REFLMASK}, {}, eParent},
    {{SMAGIC, LMAGIC, MATMAGIC}, {},               eParent | eTwofold | eVerbatim},
    {{VPDATA},                   {Unsigned(1, 4)}, eParent | eTwofold | eVerbatim},
    {{XDATA_ENTRY},              {kBytes},         eParent | eTwofold},
    {{XDATA_APPNAME},            {kText},          eLeaf, "Application name %s\n"},
    {{XDATA_STRING},             {kText},          eLeaf, "String value of %s\n"},

    {{M3D_VERSION, MESH_VERSION}, {Signed(4)},      eParent, "Version %u\n"},
    {{COLOR_F},                   {Floats(3)},      eParent, kFloatColor},
    {{LIN_COLOR_F},               {Floats(3)},      eLeaf,   kFloatColor},
    {{COLOR_24},                  {Unsigned(1, 3)}, eParent, kByteColor},
    {{LIN_COLOR_24, MAT_MAP_COL1, MAT_MAP_COL2, MAT_MAP_RCOL, MAT_MAP_GCOL, MAT_MAP_BCOL},
                                  {Unsigned(1, 3)}, eLeaf,   kByteColor},
    {{INT_PERCENTAGE},            {Signed(2)},      eParent, "Percentage of %i%%\n"},
    {{FLOAT_PERCENTAGE},          {kFloat},         eParent, "Percentage of %f\n"},

    // Settings
    {{MASTER_SCALE},                    {kFloat},    eParent, "Master Scale %f\n"},
    {{BIT_MAP},                         {Name(12)},  eParent, "Bitmap name %s\n"},
    {{V_GRADIENT},                      {kFloat},    eParent, "Midpoint %f\n"},
    {{LO_SHADOW_BIAS, HI_SHADOW_BIAS},  {kFloat},    eParent, "Bias of %f\n"},
    {{RAY_BIAS},                        {kFloat},    eLeaf,   "Bias of %f\n"},
    {{SHADOW_MAP_SIZE, SHADOW_SAMPLES}, {Signed(2)}, eParent, "Size of %i\n"},
    {{SHADOW_RANGE},                    {Signed(4)}, eLeaf,   "Range of %i\n"},
    {{SHADOW_FILTER},                   {kFloat},    eLeaf,   "Filter of %f\n"},
    {{O_CONSTS},                        {kPoint},    eParent, "Plane at %f, %f, %f\n"},
    {{FOG, DISTANCE_CUE},               {Floats(4)}, eParent,
     "Near plane at %f\nNear density of %f\nFar plane at %f\nFar density of %f\n"},
    {{LAYER_FOG}, {Floats(3), Unsigned(4)}, eParent, "Fog Z range is %f to %f.\nFog density is %f.\nFog type of %x.\n"},

    // Views
    {{VIEW_TOP, VIEW_BOTTOM, VIEW_LEFT, VIEW_RIGHT, VIEW_FRONT, VIEW_BACK}, {kPoint, kFloat}, eParent | eTargetLast,
     "Target at %f, %f, %f\nView width of %f\n"},
    {{VIEW_USER}, {kPoint, Floats(4)}, eParent | eTargetLast,
     "Target at %f, %f, %f\nView width of %f\nHorizontal view angle of %f\nVertical view angle of %f\n"
     "Bank angle of %f\n"},
    {{VIEW_CAMERA},     {Name(10)},       eParent, "Camera name %s\n"},
    {{VIEWPORT_SIZE},   {Unsigned(2, 4)}, eLeaf,   "Work Area X: %i Y: %i W: %i H: %i\n"},
    {{VIEWPORT_LAYOUT}, {Signed(2, 7)},   eParent,
     "Form of %i\nTop of %i\nReady of %i\nWState of %i\nSwap WS of %i\nSwap Port of %i\nSwap Cur of %i\n"},
    {{VIEWPORT_DATA, VIEWPORT_DATA_3}, {Signed(2, 7), Floats(6), {KField::eFixedName, 1, 10}}, eLeaf,
     "Flags of %x\nAxis Lockouts of %x\nWindow Position of %i, %i\nWindow Size of %i, %i\nWindow View of %i\n"
     "Zoom Factor of %f\nWorld center of %f, %f, %f\nHorizontal Angle of %f\nVertical Angle of %f\n"
     "Camera Name of %s\n"},

    // Meshes
    {{NAMED_OBJECT},     {Name(10)},               eParent, "Name: %s\n"},
    {{POINT_ARRAY},      {Array(4, 3)},            eLeaf,   "Vertex %i at %f, %f, %f\n"},
    {{POINT_FLAG_ARRAY}, {Array(2, 1)},            eLeaf,   "Flag %i is %u\n"},
    {{TEX_VERTS},        {Array(4, 2)},            eLeaf,   "Vertex %i with tex vert of %f, %f\n"},
    {{FACE_ARRAY},       {Array(2, 4)},            eParent, "Face %i vertices %i, %i, %i and flag %x\n"},
    {{MSH_MAT_GROUP},    {Name(16), Array(2, 1)},  eLeaf,   "Material Name Of %s\nAssigned to %i faces\n"},
    {{SMOOTH_GROUP},     {{KField::eMasks, 4, 1}}, eLeaf},
    {{MESH_MATRIX},      {Floats(12)},             eParent},
    {{MESH_COLOR},       {Unsigned(1)},            eLeaf,   "Color index of %i\n"},
    {{PROC_NAME},        {Name(12)},               eParent, "Procedure Name of %s\n"},
    {{MESH_TEXTURE_INFO}, {Unsigned(2), Floats(21)}, eLeaf},
    {{MSH_BOXMAP}, {Name(16), Name(16), Name(16), Name(16), Name(16), Name(16)}, eLeaf,
     "Boxmap consists of the following materials:\n%s\n%s\n%s\n%s\n%s\n%s\n"},
    {{PROC_DATA, MAT_SXP_TEXT_DATA, MAT_SXP_TEXT2_DATA, MAT_SXP_OPAC_DATA, MAT_SXP_BUMP_DATA, MAT_SXP_SPEC_DATA,
      MAT_SXP_SHIN_DATA, MAT_SXP_SELFI_DATA, MAT_SXP_TEXT_MASKDATA, MAT_SXP_TEXT2_MASKDATA, MAT_SXP_OPAC_MASKDATA,
      MAT_SXP_BUMP_MASKDATA, MAT_SXP_SPEC_MASKDATA, MAT_SXP_SHIN_MASKDATA, MAT_SXP_SELFI_MASKDATA,
      MAT_SXP_REFL_MASKDATA}, {kBytes}, eLeaf},

    // Lights and cameras
    {{N_DIRECT_LIGHT},                 {kPoint},    eParent, "Light at %f, %f, %f\n"},
    {{DL_SPOT_PROJECTOR},              {Name(12)},  eLeaf,   "Filename of %s.\n"},
    {{DL_EXCLUDE},                     {Name(10)},  eLeaf,   "Exclude %s.\n"},
    {{DL_SPOT_ROLL},                   {kFloat},    eLeaf,   "Roll angle of %f.\n"},
    {{DL_SPOT_ASPECT},                 {kFloat},    eLeaf,   "Spot aspect of %f.\n"},
    {{DL_RAY_BIAS},                    {kFloat},    eLeaf,   "Bias of %f.\n"},
    {{DL_INNER_RANGE, DL_OUTER_RANGE}, {kFloat},    eLeaf,   "Range of %f.\n"},
    {{DL_MULTIPLIER},                  {kFloat},    eLeaf,   "Multiple of %f.\n"},
    {{CAM_RANGES},                     {Floats(2)}, eLeaf,   "Camera near range is %f and far range is %f.\n"},
    {{DL_SPOTLIGHT},     {kPoint, Floats(2)},    eParent, "Target at %f, %f, %f\nHotspot cone of %f, Falloff cone of %f\n"},
    {{DL_LOCAL_SHADOW2}, {Floats(2), Signed(2)}, eParent, "Shadow bias of %f\nShadow filter of %f\nShadow map size of %f\n"},
    {{N_CAMERA},         {kPoint, kPoint, Floats(2)}, eParent,
     "Camera at %f, %f, %f\nTarget at %f, %f, %f\nBank angle of %f and a foc of %f\n"},

    // Materials
    {{MAT_NAME},         {Name(16)},    eParent, "Material name %s\n"},
    {{MAT_MAPNAME},      {Name(16)},    eParent, "Map name %s\n"},
    {{MAT_WIRESIZE},     {kFloat},      eLeaf,   "Wire frame size of %f\n"},
    {{MAT_SHADING},      {Signed(2)},   eLeaf,   "Shading value of %u\n"},
    {{MAT_BUMP_PERCENT}, {Signed(2)},   eLeaf,   "Percentage of %i%%\n"},
    {{MAT_MAP_TILING},   {Unsigned(2)}, eLeaf},
    {{MAT_MAP_TEXBLUR},  {kFloat},      eLeaf,   "Map bluring of %f\n"},
    {{MAT_MAP_USCALE},   {kFloat},      eLeaf,   "Map U scale of %f\n"},
    {{MAT_MAP_VSCALE},   {kFloat},      eLeaf,   "Map V scale of %f\n"},
    {{MAT_MAP_UOFFSET},  {kFloat},      eLeaf,   "Map U offset of %f\n"},
    {{MAT_MAP_VOFFSET},  {kFloat},      eLeaf,   "Map V offset of %f\n"},
    {{MAT_MAP_ANG},      {kFloat},      eLeaf,   "Map rotation angle of %f\n"},
    {{MAT_ACUBIC}, {Signed(1, 2), Signed(2), Unsigned(4, 2)}, eParent,
     "Shade level of %i\nAntialias level of %i\nFlags of %u\nMap size of %u\nFrame skip of %u\n"},

    // The keyframer
    {{KFHDR}, {Signed(2), Name(512), Signed(4)}, eParent, "Revision level of %x\nFilename %s\nAnimation length of %i\n"},
    {{NODE_HDR}, {Name(10), Unsigned(2, 2), Signed(2)}, eParent},
    {{PARENT_NAME},     {kText, Unsigned(sizeof(void*))}, eNeverInFile},
    {{KFSEG},           {Signed(4, 2)},   eParent, "Segment starts at %i and ends at %i\n"},
    {{KFCURTIME},       {Signed(4)},      eParent, "Current frame is %i\n"},
    {{NODE_ID},         {Signed(2)},      eParent, " Node ID: %d \n"},
    {{INSTANCE_NAME},   {Name(10)},       eParent, "Instance name: %s\n"},
    {{PIVOT},           {kPoint},         eParent, "Pivot at %f, %f, %f\n"},
    {{BOUNDBOX},        {kPoint, kPoint}, eParent, "Minimum at %f, %f, %f\nMaximum at %f, %f, %f\n"},
    {{MORPH_SMOOTH},    {kFloat},         eParent, "Morph Smoothing Angle of %f\n"},
    {{POS_TRACK_TAG},   {Track(3)},       eLeaf,   "Object at %f, %f, %f\n"},
    {{ROT_TRACK_TAG},   {Track(4)},       eLeaf,   "Rotation of %f\nAxis of %f, %f, %f\n"},
    {{SCL_TRACK_TAG},   {Track(3)},       eLeaf,   "Scale of %f, %f, %f\n"},
    {{FOV_TRACK_TAG},   {Track(1)},       eLeaf,   "Camera Fov of %f\n"},
    {{ROLL_TRACK_TAG},  {Track(1)},       eLeaf,   "Camera Roll of %f\n"},
    {{COL_TRACK_TAG},   {Track(3)},       eLeaf,   kFloatColor},
    {{HOT_TRACK_TAG},   {Track(1)},       eLeaf,   "Hotspot angle of %f\n"},
    {{FALL_TRACK_TAG},  {Track(1)},       eLeaf,   "Falloff Angle of %f\n"},
    {{HIDE_TRACK_TAG},  {Track(0)},       eLeaf},
    {{MORPH_TRACK_TAG}, {{KField::eNameTrack, 1, sizeof(morphnamevts)}}, eLeaf, "Morph to %s\n"},
};

/// From rank 1 up. A zero fills a row; only in the last one is it the NULL_CHUNK.
constexpr uint16_t kRanks[][5] = {
    {OBJ_HIDDEN}, {N_TRI_OBJECT, N_DIRECT_LIGHT, N_CAMERA}, {AMBIENT_NODE_TAG},
    {OBJECT_NODE_TAG, CAMERA_NODE_TAG, TARGET_NODE_TAG, L_TARGET_NODE_TAG, SPOTLIGHT_NODE_TAG},
    {KFCURTIME}, {KFSEG}, {NAMED_OBJECT}, {DEFAULT_VIEW}, {DISTANCE_CUE}, {LAYER_FOG}, {FOG},
    {USE_BIT_MAP, USE_SOLID_BGND, USE_V_GRADIENT}, {V_GRADIENT}, {BIT_MAP}, {SOLID_BGND}, {AMBIENT_LIGHT},
    {O_CONSTS}, {RAY_BIAS}, {SHADOW_FILTER}, {SHADOW_MAP_SIZE}, {LO_SHADOW_BIAS}, {VIEWPORT_LAYOUT},
    {MASTER_SCALE}, {KFHDR}, {MAT_ENTRY}, {MESH_VERSION}, {LIN_COLOR_24}, {COLOR_24}, {KFDATA}, {MDATA},
    {M3D_VERSION}, {M3DMAGIC}, {LMAGIC}, {SMAGIC}, {NULL_CHUNK},
};
// clang-format on

struct KTagRows
{
    // Both are single bytes, so neither table may grow beyond 255 rows. At two bytes a tag, the
    // table in RowsOf takes 128 KB.
    uint8_t mLayout, mRank;
};

// Gives both facts about a tag with one array access and no search. The first call fills the array
// from kLayouts and kRanks; later calls just read it.
KTagRows RowsOf(uint32_t tag)
{
    // Static storage starts out as zeros, which is the right answer for a tag in neither table:
    // the empty layout and rank 0. With one entry for each 16-bit number, the tag itself can be
    // the index.
    static std::array<KTagRows, 0x10000> rows;
    // The flag is there for its initializer, which runs once, on the first call. The language
    // makes other threads that arrive meanwhile wait for it, so none of them reads a half-filled
    // table.
    [[maybe_unused]] static const bool isFilled = [] {
        // The tags of one row share its place: M3D_VERSION and MESH_VERSION both get 10. If a tag
        // stood in two rows, the later one would win. The counter is a byte, so with 256 rows this
        // loop would not end.
        for (uint8_t i = 0; i < std::size(kLayouts); ++i)
            for (uint16_t each : kLayouts[i].GetTags())
                rows[each].mLayout = i;
        // Ranks are a row's place plus one, which leaves 0 for tags without a rank. NAMED_OBJECT
        // gets 7, MAT_ENTRY gets 25, and N_TRI_OBJECT, N_DIRECT_LIGHT and N_CAMERA share 2. The
        // zeros that fill the short rows set the entry of tag 0 over and over, until the last row
        // leaves it at 35; a row added behind that one would change the rank of NULL_CHUNK.
        for (uint8_t i = 0; i < std::size(kRanks); ++i)
            for (uint16_t each : kRanks[i])
                rows[each].mRank = i + 1;
        return true;
    }();
    // Tags are passed as 32 bits, but the table ends at 0xFFFF. A larger one gets the same zeros
    // as an unlisted tag instead of a read past the end.
    return tag < rows.size() ? rows[tag] : KTagRows{};
}

} // namespace

// The reference is to a row of the constant table and stays valid as long as the program runs. An
// unknown tag is no error: it gets the first row, which has no fields, is no parent and takes the
// chunk's bytes as they are.
const KLayout& vtsftk::LayoutOf(uint32_t tag) { return kLayouts[RowsOf(tag).mLayout]; }

// The result is 0 for a tag without a rank. Since tags can share a rank, it orders groups of tags
// and not single ones. KListIndex::Insert uses it as the key under which it remembers where the
// last entry of a rank went.
int GetChunkOrdervts(uint32_t tag) { return RowsOf(tag).mRank; }

// The text is a literal, so it outlives the call and must not be freed. Each entry of the tag list
// becomes a case of the switch, and two entries with the same number would stop the build.
const char* ChunkTagNamevts(uint32_t tag)
{
    // clang-format off
#define NAME(name, number) case number: return #name;
// The two literals are joined, so the name ends in a space: a tag called X comes out as X and a
// blank. Code that compares names has to reckon with that.
#define PADDED_NAME(name, number) case number: return #name " ";
    // clang-format on
    switch (tag) {
        // The padded macro is the second of the three; what the list hands to the first or the
        // third comes out as the bare name.
        NYXSDK_VTS_TAGS(NAME, PADDED_NAME, NAME)
    }
    // Reached when no case matches. As null is not returned, a caller can print the result without
    // a check.
    return "UNKNOWN_CHUNK";
}

} // namespace nyxsdk_cm_infra

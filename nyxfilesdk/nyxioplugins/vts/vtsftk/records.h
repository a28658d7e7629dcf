#pragma once

#include <cstdint>

// The flat records in which the VTS toolkit hands out and takes in what a database holds. A record owns what
// it points to; all of it comes from the allocation handlers, and the Release… of its kind frees it.
namespace nyxsdk_cm_infra
{

using ushortvts = uint16_t;
using ulongvts = uint32_t;

struct pointvts
{
    float x, y, z;
};

struct fcolorvts
{
    float r, g, b;
};

struct namelistvts
{
    uint32_t count = 0;
    uint32_t capacity = 0;
    char** names = nullptr;
};
using stringlistvts = namelistvts;

// Meshes

struct facevts
{
    uint16_t vert0, vert1, vert2, flag;
};

struct textvertvts
{
    float u, v;
};

/// The faces that use one material.
struct objmatvts
{
    char name[17];
    uint16_t nfaces;
    ushortvts* facelist;
};

/// The mapping icon of a mesh.
struct meshmapvts
{
    uint16_t maptype = 0;
    float tilex = 1, tiley = 1;
    float cenx = 0, ceny = 0, cenz = 0;
    float scale = 1;
    float matrix[12] = {1, 0, 0, 0, 1};
    float pw = 1, ph = 1, ch = 1;
};

/// The bits that choose arrays of a mesh.
inline constexpr uint16_t MESH_VERTEX_ARRAY = 1, MESH_TEXT_ARRAY = 2, MESH_FACE_ARRAY = 4, MESH_MAT_ARRAY = 8,
                          MESH_SMOOTH_ARRAY = 16, MESH_PROC_DATA = 32, MESH_POINT_FLAG_ARRAY = 64,
                          MESH_ALL_ARRAYS = 4095;

struct meshvts
{
    char name[11] = {};
    uint8_t ishidden = 0, isvislofter = 0, ismatte = 0, isnocast = 0, isfast = 0, isnorcvshad = 0,
            isfrozen = 0;
    uint16_t nvertices = 0;
    pointvts* vertexarray = nullptr;
    uint16_t npointflags = 0;
    ushortvts* pointflagarray = nullptr;
    uint16_t ntextverts = 0;
    textvertvts* textarray = nullptr;
    uint8_t usemapinfo = 0;
    meshmapvts map;
    float locmatrix[12] = {}; // three axes, then the origin
    uint16_t nfaces = 0;
    facevts* facearray = nullptr;    // the indices of a file are not checked
    ulongvts* smootharray = nullptr; // nfaces masks, or null
    uint8_t useboxmap = 0;
    char boxmap[6][17] = {};
    uint8_t meshcolor = 0;
    uint16_t nmats = 0;
    objmatvts* matarray = nullptr;
    uint8_t isprocedural = 0;
    int32_t procsize = 0;
    char procname[16] = {};
    void* procdata = nullptr;

    /// The toolkit's own: how long it made each array, since hosts change the counts before they resize.
    struct
    {
        const void* block;
        uint32_t count;
    } allocated[7] = {};
};

// Materials

struct texturemapvts
{
    char name[17] = {}; // empty: the map is not set
    float percent = 0;
    int32_t tiling = 1; // 1 tile, 2 decal, 3 both
    bool ignorealpha = false;
    int32_t filtering = 0; // 0 pyramidal, 1 summed area
    float texblur = 0;
    bool mirrored = false, negative = false;
    float uscale = 1, vscale = 1, uoffset = 0, voffset = 0, ang = 0;
    int32_t source = 0; // 0 RGB, 1 alpha, 2 luminance tint, 3 alpha tint, 4 RGB tint
    fcolorvts col1 = {0, 0, 0}, col2 = {1, 1, 1}, rcol = {1, 0, 0}, gcol = {0, 1, 0}, bcol = {0, 0, 1};
    uint32_t sxpsize = 0;
    void* sxpdata = nullptr;
};

/// Percentages are 1 for 100 %.
struct materialvts
{
    char name[17] = {};
    fcolorvts ambient = {}, diffuse = {}, specular = {};
    float shininess = 0, shin2pct = 0, refblur = 0, transparency = 0;
    float xpfall = 0; // below 0: inwards
    float selfilpct = 0, wiresize = 1;
    int32_t shading = 3; // 0 wire, 1 flat, 2 Gouraud, 3 Phong, 4 metal
    bool userefblur = false, usexpfall = false, twoside = false, selfillum = false, additive = false;
    bool wire = false, wireabs = false, facemap = false, phongsoft = false;
    texturemapvts texmap, texmask, tex2map, tex2mask, opacmap, opacmask, bumpmap, bumpmask;
    texturemapvts specmap, specmask, shinmap, shinmask, selfimap, selfimask;
    texturemapvts reflmap; // only its name and percent are written
    bool useacubic = false, firstframeonly = false, flatmirror = false;
    int32_t mapsize = 100, nthframe = 1;
    texturemapvts reflmask;
};

// Lights and cameras

struct spotlightvts
{
    pointvts target = {1, 1, 1};
    float hotspot = 44, falloff = 45, roll = 0, aspect = 1;
    bool shadowed = false;
    int32_t rayshad = 0;
    bool uselocalshadow = false;
    float shadowbias = 1, shadowfilter = 3;
    uint16_t shadowmapsize = 512;
    float raybias = 1;
    int32_t rectangular = 0;
    bool seecone = false, overshoot = false, useprojector = false;
    char* projector = nullptr;
};

struct lightvts
{
    char name[11] = {};
    pointvts pos = {};
    fcolorvts color = {0.708852f, 0.708852f, 0.708852f};
    float multiplier = 1;
    bool dloff = false, attenuate = false;
    float innerrange = 10, outerrange = 100;
    namelistvts* exclude = nullptr;
    spotlightvts* spot = nullptr; // null for an omni light
};

struct cameravts
{
    char name[11] = {};
    pointvts pos = {}, target = {1, 1, 1};
    float roll = 0, fov = 45;
    bool seecone = false;
    float nearrange = 10, farrange = 1000;
};

// Motions. A track is four members: count, flags, key headers, values.

struct keyheadervts
{
    uint32_t frame;
    uint16_t flags; // bits 0 to 4: which of the five values the key carries
    float tension, continuity, bias, easeto, easefrom;
};

struct kfrotkeyvts
{
    float angle, x, y, z; // radians about an axis
};

using morphnamevts = char[13];

// clang-format off
/// The bits of a node's flags1 and flags2.
inline constexpr uint16_t
    NODE_RENDOB_HIDE = 0x4, NODE_OFF = 0x8, ATKEY1 = 0x10, ATKEY2 = 0x20, ATKEY3 = 0x40, ATKEY4 = 0x80,
    ATKEY5 = 0x100, ATKEYFLAGS = 0x1F0, MARK_NODE = 0x200, DISABLE_NODE = 0x400, HIDE_NODE = 0x800,
    FAST_NODE = 0x1000, PRIMARY_NODE = 0x4000, NODE_CALC_PATH = 0x8000;
inline constexpr uint16_t
    NODE_HAS_PATH = 0x1, NODE_AUTO_SMOOTH = 0x2, NODE_FROZEN = 0x4, NODE_ANI_HIDDEN = 0x8,
    NODE_MOTION_BLUR = 0x10, NODE_BLUR_BRANCH = 0x20, NODE_MORPH_MTL = 0x40, NODE_MORPH_OB = 0x80;

struct kfambientvts
{
    uint16_t flags1{}, flags2{};
    uint32_t ncolkeys{};   uint16_t colflags{};   keyheadervts* colkeys{};   fcolorvts* colors{};
};

/// A parent is a node's name, or "name.instance"; empty for none.
struct kfmeshvts
{
    char name[11]{}, parent[22]{};
    uint16_t flags1{}, flags2{};
    pointvts pivot{};
    char instance[11]{};
    pointvts boundmin{}, boundmax{};
    uint32_t nposkeys{};   uint16_t posflags{};   keyheadervts* poskeys{};   pointvts* positions{};
    uint32_t nrotkeys{};   uint16_t rotflags{};   keyheadervts* rotkeys{};   kfrotkeyvts* rotations{};
    uint32_t nsclkeys{};   uint16_t sclflags{};   keyheadervts* sclkeys{};   pointvts* scales{};
    uint32_t nmorphkeys{}; uint16_t morphflags{}; keyheadervts* morphkeys{}; morphnamevts* morphnames{};
    uint32_t nhidekeys{};  uint16_t hideflags{};  keyheadervts* hidekeys{};
    float morphsmooth = 24;
};

struct kfomnivts
{
    char name[11]{}, parent[22]{};
    uint16_t flags1{}, flags2{};
    uint32_t nposkeys{};   uint16_t posflags{};   keyheadervts* poskeys{};   pointvts* positions{};
    uint32_t ncolkeys{};   uint16_t colflags{};   keyheadervts* colkeys{};   fcolorvts* colors{};
};

struct kfspotvts
{
    char name[11]{}, parent[22]{};
    uint16_t flags1{}, flags2{};
    uint32_t nposkeys{};   uint16_t posflags{};   keyheadervts* poskeys{};   pointvts* positions{};
    uint32_t ncolkeys{};   uint16_t colflags{};   keyheadervts* colkeys{};   fcolorvts* colors{};
    uint32_t nhotkeys{};   uint16_t hotflags{};   keyheadervts* hotkeys{};   float* hotspots{};
    uint32_t nfallkeys{};  uint16_t fallflags{};  keyheadervts* fallkeys{};  float* falloffs{};
    uint32_t nrollkeys{};  uint16_t rollflags{};  keyheadervts* rollkeys{};  float* rolls{};
    char tparent[22]{};
    uint32_t ntposkeys{};  uint16_t tposflags{};  keyheadervts* tposkeys{};  pointvts* tpositions{};
    uint16_t tflags1{}, tflags2{};
};

struct kfcameravts
{
    char name[11]{}, parent[22]{};
    uint16_t flags1{}, flags2{};
    uint32_t nposkeys{};   uint16_t posflags{};   keyheadervts* poskeys{};   pointvts* positions{};
    uint32_t nfovkeys{};   uint16_t fovflags{};   keyheadervts* fovkeys{};   float* fovs{};
    uint32_t nrollkeys{};  uint16_t rollflags{};  keyheadervts* rollkeys{};  float* rolls{};
    char tparent[22]{};
    uint32_t ntposkeys{};  uint16_t tposflags{};  keyheadervts* tposkeys{};  pointvts* tpositions{};
    uint16_t tflags1{}, tflags2{};
};
// clang-format on

// Settings of the whole scene

struct kfanimvts
{
    uint32_t length = 30, curframe = 0;
};

struct kfsegvts
{
    bool use = false;
    uint32_t begin = 0, end = 30;
};

struct kfsetsvts
{
    kfanimvts anim;
    kfsegvts seg;
};

struct meshsetvts
{
    float masterscale = 1, loshadowbias = 1, raybias = 1;
    uint16_t shadowmapsize = 512;
    float shadowfilter = 3;
    fcolorvts ambientlight = {0.39216f, 0.39216f, 0.39216f};
    float oconsts[3] = {};
};

struct atmospherevts
{
    float fognearplane = 0, fogneardensity = 0, fogfarplane = 1000, fogfardensity = 100;
    fcolorvts fogcolor = {};
    uint8_t fogbackground = 1;
    float layerzmin = 0, layerzmax = 100, layerdensity = 50;
    fcolorvts layercolor = {};
    int32_t layertype = 0;
    uint8_t layerbackground = 1;
    float dcuenearplane = 0, dcueneardimming = 0, dcuefarplane = 1000, dcuefardimming = 100;
    uint8_t dcuebackground = 1;
    int32_t activeatmosphere = 0; // 0 none, 1 fog, 2 layered fog, 3 distance cue
};

struct backgroundvts
{
    char* bitmapname = nullptr;
    fcolorvts solidcolor = {};
    float gradmidpoint = 0.5f;
    fcolorvts gradcolor1 = {}, gradcolor2 = {}, gradcolor3 = {};
    int32_t activebackground = 0; // 0 none, 1 solid colour, 2 gradient, 3 bitmap
};

enum viewtypevts : int32_t {
    NO_VIEW,
    TOP_VIEW,
    BOTTOM_VIEW,
    LEFT_VIEW,
    RIGHT_VIEW,
    FRONT_VIEW,
    BACK_VIEW,
    USER_VIEW,
    CAMERA_VIEW,
    CODE18_VIEW
};

struct viewportvts
{
    viewtypevts type = TOP_VIEW;
    uint16_t xpos = 0, ypos = 0, width = 1000, height = 1000;
    pointvts orthocenter = {};
    float orthozoom = 0.7395f;
    pointvts usercenter = {};
    float userzoom = 0.7395f;
    float horang = 20, verang = 30;
    char cameraname[11] = {};
};

/// The contents of an entry of extended data, as they lie in a file. Free both with NyxSdkFree.
struct xdatablobvts
{
    uint32_t length;
    void* bytes;
};

} // namespace nyxsdk_cm_infra

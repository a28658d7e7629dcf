#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/records.h"

// A chunk and what its data points to. The data of a tag that is not named here is its numbers in the order
// of the file (a float, a pointvts, an fcolorvts, a meshmapvts), or its bytes where the toolkit does not know
// it.
namespace nyxsdk_cm_infra
{

/// In place of a slot of the open-file table.
inline constexpr uint8_t NO_FILE_INDEX = 255;

/// Owns its data, its sub-chunks and the siblings behind it.
struct chunkvts
{
    uint32_t tag = 0;
    uint32_t size = 0;     // with header and sub-chunks, as last read or written
    uint32_t position = 0; // of the header, in the file that it was read from
    void* data = nullptr;  // of a chunk in a file: a copy that may be dropped at any time
    chunkvts* sibling = nullptr;
    chunkvts* children = nullptr;
    uint8_t readindex = NO_FILE_INDEX;
    uint8_t writeindex = NO_FILE_INDEX;

    // The toolkit's own.
    bool ispartial = false;  // an XDATA_ENTRY whose sub-chunks are not all that it holds
    uint32_t readserial = 0; // tells its file from a later one in the same slot
    uint32_t readsize = 0;   // the size when it was read: a save changes the other
};
using chunkrecvts = chunkvts;

/// NAMED_OBJECT, MAT_NAME and every other chunk that holds one name.
struct namedatavts
{
    char* name;
};

/// PARENT_NAME, which is never in a file.
struct parentnamevts
{
    char* name;
    const chunkvts* node; // tells namesakes apart; it may be gone, so only GetParentNodevts looks at it
};

/// POINT_ARRAY, POINT_FLAG_ARRAY, FACE_ARRAY, TEX_VERTS, SMOOTH_GROUP.
template <class Element>
struct arraydatavts
{
    uint16_t count;
    Element* elements;
};

/// PROC_DATA, the MAT_SXP_… chunks, XDATA_ENTRY.
using bytesdatavts = xdatablobvts;

struct matgroupdatavts
{
    char* name;
    arraydatavts<ushortvts> faces;
};

struct boxmapdatavts
{
    char* names[6];
};

struct color24vts
{
    uint8_t r, g, b;
};

struct layerfogdatavts
{
    float zmin, zmax, density;
    uint32_t type;
};

/// VIEW_USER; the data of VIEW_TOP to VIEW_BACK ends behind the width.
struct viewdatavts
{
    pointvts target;
    float width, horang, verang, bankang;
};

struct cameradatavts
{
    pointvts pos, target;
    float bank, lens;
};

struct viewportlayoutvts
{
    int16_t form, top, ready, wstate, swapws, swapport, swapcur;
};

struct viewportdatavts
{
    int16_t flags, axislockout, winx, winy, winwidth, winheight, winview;
    float zoom;
    pointvts center;
    float horang, verang;
    char* cameraname;
};

struct acubicdatavts
{
    int8_t shadelevel, antialias;
    int16_t flags;
    uint32_t mapsize, nthframe;
};

struct kfhdrdatavts
{
    int16_t revision;
    char* filename;
    int32_t length;
};

struct nodehdrdatavts
{
    char* name;
    uint16_t flags1, flags2;
    int16_t parentindex;
};

struct trackheadervts
{
    uint16_t flags;
    uint32_t reserved1, reserved2, keycount;
};

struct trackdatavts
{
    trackheadervts header;
    keyheadervts* keys;
    void* values; // null in a hide track
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/nyxioplugins/dxf/welder.h"

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

// What the reader takes from a DXF file, before any object is made. Points are in the axes of the scene.

namespace nyxsdk_cm_infra
{

class KLineReader;
class KString;

struct KDxfLayer;
struct KDxfBlock;

/// The points and faces of one mesh.
struct KDxfShape
{
    struct KFace
    {
        int corners[4];
        int size;
        int color;
        const KDxfLayer* layer; // whose colour holds instead, or null
    };

    KGrowingArray<KNyxVector4> points;
    KGrowingArray<KFace> faces;
    KWelder welder;
};

struct KDxfLayer
{
    std::optional<int> color; // from the table; negative when the layer is off
    // When entities are gathered by layer:
    std::optional<KDxfShape> shape;
    std::string name; // as the first of them spells it
};

struct KDxfInsert
{
    int64_t GetCount() const { return int64_t(columnCount) * rowCount; }

    std::string blockName;
    KNyxVector4 point{0, 0, 0}, degrees{0, 0, 0}, scale{1, 1, 1};
    // An array of copies in rows and columns
    int columnCount = 1, rowCount = 1;
    KNyxVector4 columnStep{0, 0, 0}, rowStep{0, 0, 0};
    KDxfBlock* block = nullptr; // null until the blocks are linked, and when there is none
};

struct KDxfBlock
{
    KNyxVector4 base{0, 0, 0};
    std::optional<KDxfShape> shape;
    std::vector<KDxfInsert> inserts;
    bool givesNode = false; // it has entities, even if these add nothing

    // While the blocks are linked:
    enum EState { eUnseen, eOpen, eLinked } state = eUnseen;
    double bytes = 0; // that an instance needs, with all instances inside it
};

/// An entity that becomes a node of its own.
struct KDxfEntity
{
    bool isFace;
    size_t insertsBefore;
    std::optional<KDxfShape> shape;
};

struct KDxfDrawing
{
    enum EDerivation { eByLayer, eByEntity, eByBlock };

    EDerivation derivation = eByLayer;
    bool welds = true;

    std::map<std::string, KDxfLayer, KNoCaseOrder> layers;
    std::unordered_map<std::string, KDxfBlock> blocks;
    KDxfBlock main; // the inserts of the section of entities and, by block, its shape
    std::deque<KDxfEntity> entities;
};

/// Fills a drawing whose two options are set. False for a damaged file; the message then names the line.
bool ParseDxf(KLineReader& lines, KDxfDrawing& drawing, KString& message);

/// Finds the block of each insert that is used. Inserts inside blocks are struck when they have none or close
/// a ring. Returns about how many bytes the nodes and meshes of the drawing need.
double LinkDxfBlocks(KDxfDrawing& drawing, KString& message);

} // namespace nyxsdk_cm_infra

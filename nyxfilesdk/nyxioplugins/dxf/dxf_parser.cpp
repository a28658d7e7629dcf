/*
 * Parses the pairs of lines of a drawing into a KDxfDrawing. NextGroup is the one place that reads
 * lines; it leaves the current pair in mCode and mValue, and the Read functions descend from
 * sections to blocks, entities and vertices by looking at these two. An entity first gets its
 * place from BeginEntity, then its groups are read, and GetShape picks the mesh that its faces
 * join, which depends on the derivation. Notes on what was left out are gathered on the way and
 * put into the message at the end.
 */
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/base/text/number_text.h"
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_drawing.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_groups.h"

#include <climits>
#include <cmath>
#include <set>

// From the lines of a drawing to plain lists of layers, blocks and entities. Nodes are made of these later,
// once it is known how much the blocks ask for.

namespace nyxsdk_cm_infra
{

namespace
{

using namespace dxf;

// The z of the drawing becomes y and its y becomes -z, a plain turn that keeps handedness.
// Subtracting from 0 gives 0 for a zero y, where a minus sign would give -0.
KNyxVector4 ToScene(const double (&p)[3]) { return {p[0], p[2], 0 - p[1], 1}; }

/// The axes of an entity's own plane, as a drawing derives them from the normal.
KNyxXMatrix GetPlane(const double (&drawn)[3])
{
    constexpr double kNearlyUpright = 1.0 / 64;
    KNyxXMatrix plane;
    KNyxVector4 normal = ToScene(drawn);
    // A normal that is zero, infinite or not a number has no direction, so the default matrix is
    // returned.
    if (!std::isnormal(normal.Length()))
        return plane;
    normal.Normalize();
    // Close to the vertical, a cross product with the vertical axis would be nearly zero. There
    // the y axis of the drawing, (0, 0, -1) in the scene, is used instead. The usual normal, (0,
    // 1, 0) in the scene, then gives x = (1, 0, 0) and z = (0, 0, 1), so the plane changes
    // nothing.
    const bool isUpright = std::fabs(normal[0]) < kNearlyUpright && std::fabs(normal[2]) < kNearlyUpright;
    KNyxVector4 x = (isUpright ? KNyxVector4(0, 0, -1) : KNyxVector4(0, 1, 0)).CrossProduct(normal);
    x.Normalize();
    const KNyxVector4 z = x.CrossProduct(normal);
    for (int i = 0; i < 3; ++i) {
        plane[0][i] = x[i];
        plane[1][i] = normal[i];
        plane[2][i] = z[i];
    }
    return plane;
}

/// Leaves out one of two equal neighbours among four corners. Returns the count of corners that remain; 0
/// when they make no face.
int ReduceCorners(KNyxVector4 (&corners)[4], int count)
{
    // After one removal count is 3, and the remaining passes do nothing. Corners A, B, C, C match
    // at i = 2 and become A, B, C; for A, B, C, A the match at i = 3 drops the last one, which the
    // min provides for.
    for (int i : {2, 3, 0, 1}) {
        if (count == 4 && corners[i] == corners[(i + 1) % 4]) {
            const int repeat = std::min(i + 1, 3);
            std::copy(corners + repeat + 1, corners + count--, corners + repeat);
        }
    }
    // What still repeats is degenerate: A, A, B, B was cut to A, A, B above and yields 0, as does
    // a quad whose opposite corners coincide.
    for (int i = 1; i < count; ++i) {
        if (std::find(corners, corners + i, corners[i]) != corners + i)
            return 0;
    }
    return count;
}

/// A file is a row of records, each a pair of code 0 with its type, followed by its groups. Every Read
/// function begins at such a pair, and ends at the first one that is not its own.
class KParser
{
public:
    KParser(KLineReader& lines, KDxfDrawing& drawing) : mLines(lines), mDrawing(drawing) {}
    bool Parse(KString& message);

private:
    // Once the state leaves eGood it doesn't return. NextGroup, IsAt and IsInSection are false
    // from then on, so every reading loop ends without a check of its own.
    enum EState { eGood, eAtEnd, eDamaged };

    /// What all entities with faces have.
    struct KStyle
    {
        KDxfLayer* layer = nullptr;
        int color = 0;
    };

    /// Goes to the next pair. False when that begins a record, and when there is none.
    bool NextGroup();
    void SkipRecord()
    {
        while (NextGroup()) {
        }
    }
    /// The message names each type once.
    void LeaveOutRecord();
    // Makes sense only after NextGroup has returned false, when mValue holds the type of a record
    // and not the value of a group.
    bool IsAt(std::string_view type) const { return mState == eGood && mValue == type; }
    bool IsInSection() const
    {
        return mState == eGood && !IsAt("ENDSEC") && !IsAt("SECTION") && !IsAt("EOF");
    }
    template <class Number>
    void Take(Number& number) const
    {
        ParseNumber(mValue, number);
    }
    void TakeCoordinate(double (&point)[3]) const
    {
        // Codes 10, 20 and 30 go to elements 0, 1 and 2; other codes are ignored, so callers may
        // pass any group.
        if (mCode == eX || mCode == eY || mCode == eZ)
            Take(point[mCode / eX - 1]);
    }
    void TakeStyle(KStyle& style);

    /// Whether the file held its entities whole, or has none.
    bool ReadSections();
    void ReadTables();
    void ReadBlocks();
    void ReadEntities(KDxfBlock& block);
    void ReadInsert(KDxfBlock& block);
    void Read3DFace(KDxfBlock& block);
    void ReadPolyline(KDxfBlock& block);
    void ReadVertex(KDxfShape& shape, const KStyle& style);

    // The chosen derivation holds for the main block alone. Any other block counts as eByBlock and
    // so gathers its entities in a single shape.
    bool Is(KDxfDrawing::EDerivation derivation, const KDxfBlock& block) const
    {
        return (&block == &mDrawing.main ? mDrawing.derivation : KDxfDrawing::eByBlock) == derivation;
    }
    /// Prepares the place of an entity, which stays empty until GetShape is called.
    void BeginEntity(KDxfBlock& block, bool isFace);
    KDxfShape& GetShape(KDxfBlock& block, const KStyle& style);
    // The layer is stored as a pointer and its colour looked up when meshes are built, so the
    // table of layers may also come after the blocks. The style needs a layer that isn't null.
    KDxfShape::KFace MakeFace(const KStyle& style) const
    {
        const bool isOfLayer = style.color == 0 || style.color == kColorOfLayer;
        return {{}, 0, style.color, isOfLayer && !IsPlain(*style.layer) ? style.layer : nullptr};
    }
    /// Whether the color of the layer says nothing. In our own files the entities hold the colors of
    /// materials, but other programs want one for each layer.
    bool IsPlain(const KDxfLayer& layer) const
    {
        return mIsOwnFile && std::abs(layer.color.value_or(0)) == kPlainColor;
    }

    KLineReader& mLines;
    KDxfDrawing& mDrawing;
    EState mState = eGood;
    int mCode = eType;
    // A view of text that it doesn't own; names needed beyond the current pair are copied into
    // strings.
    std::string_view mValue;
    bool mIsOwnFile = false;

    std::string mLayerName;                   // the last one that an entity named
    // Elements of a std::map stay where they are as others are added, so the pointers to layers
    // here, in styles and in faces remain valid. The entry with the empty name is made at once, so
    // that an entity without a layer has one to point to. Relies on mDrawing being declared, and
    // thus set, earlier.
    KDxfLayer* mLayer = &mDrawing.layers[""]; // of that name
    KDxfLayer* const mNoLayer = mLayer;
    KDxfLayer* mCarriedLayer = mLayer; // for an entity that names none, where that goes by the one before
    int64_t mDroppedFaces = 0, mFirstDroppedLine = 0;
    std::set<std::string> mTypesLeftOut;
};

bool KParser::NextGroup()
{
    std::string_view line;
    if (mState != eGood)
        return false;
    // A code that is empty or no number means damage, while an empty value is allowed. When there
    // is no code line either, the second call to Next fails as well and decides between the end of
    // the file and a read error.
    if (mLines.Next(line) && (line.empty() || !ParseNumber(line, mCode)))
        mState = eDamaged;
    else if (!mLines.Next(line))
        mState = mLines.HasFailed() ? eDamaged : eAtEnd;
    mValue = Trimmed(line);
    // False at code 0, so a loop over NextGroup stops with the type of the following record in
    // mValue, ready for IsAt.
    return mState == eGood && mCode != eType;
}

void KParser::LeaveOutRecord()
{
    constexpr size_t kMostTypes = 50, kLongestType = 30;
    // Has to happen before SkipRecord, which overwrites mValue. SEQEND merely closes a sequence
    // and isn't worth a note; the two limits keep the message short for a file full of unknown
    // names.
    if (!IsAt("SEQEND") && mTypesLeftOut.size() < kMostTypes)
        mTypesLeftOut.emplace(mValue.substr(0, kLongestType));
    SkipRecord();
}

void KParser::TakeStyle(KStyle& style)
{
    if (mCode == eColor)
        Take(style.color);
    if (mCode != eLayer)
        return;
    // Neighbouring entities mostly share a layer, so the map is searched only when the name
    // changes. The map ignores case, so "Wall" and "WALL" find the same layer although they differ
    // here.
    if (mValue != mLayerName)
        mLayer = &mDrawing.layers[mLayerName.assign(mValue)];
    style.layer = mLayer;
}

bool KParser::Parse(KString& message)
{
    // The result and the message are separate: a file that ends too early after complete entities
    // is reported as cut off, yet still counts as whole and is loaded.
    const bool isWhole = ReadSections() && mState != eDamaged;
    if (!mTypesLeftOut.empty()) {
        message += "Left out: all entities of type";
        for (const std::string& type : mTypesLeftOut)
            message += KString(type == *mTypesLeftOut.begin() ? " " : ", ") + type.c_str();
        message += "\n";
    }
    if (mDroppedFaces > 0)
        message += KString("Left out: ") + KNumberText(mDroppedFaces).Buffer() +
                   " face(s) with a corner that is no vertex, the first in the polyline at line " +
                   KNumberText(mFirstDroppedLine).Buffer() + "\n";
    if (!isWhole || mState == eAtEnd)
        message += KString(mState == eDamaged ? "No text of a drawing at line "
                                              : "The drawing is cut off at line ") +
                   KNumberText(mLines.GetLineNumber()).Buffer() + "\n";
    return isWhole;
}

bool KParser::ReadSections()
{
    bool hasEntities = false, hasBlocks = false;
    // Runs over the comments ahead of the first record, the only place where the mark of our own
    // writer is looked for.
    while (NextGroup())
        mIsOwnFile |= mCode == eComment && mValue == kOwnWriter;
    while (mState == eGood && !IsAt("EOF")) {
        // Taken before NextGroup, which replaces the type by the first group of the record. The
        // name of a section is accepted only from that first group.
        const bool isSection = IsAt("SECTION");
        if (!NextGroup())
            continue;
        const std::string name(isSection && mCode == eName ? mValue : "");
        SkipRecord();
        if (name == "TABLES" && !hasEntities) {
            ReadTables();
        } else if (name == "BLOCKS") {
            ReadBlocks();
            hasBlocks = true;
        } else if (name == "ENTITIES" && !hasEntities) {
            ReadEntities(mDrawing.main);
            // A section of entities that stops at another section, at EOF or at the end of the
            // input is incomplete, and the drawing is refused.
            hasEntities = IsAt("ENDSEC") || IsAt("ENDBLK");
            if (!hasEntities)
                return false;
        }
        // Behind the entities only blocks matter.
        if (hasEntities && (hasBlocks || mDrawing.main.inserts.empty()))
            break;
    }
    // A file without entities is accepted if it was readable up to its EOF record.
    return hasEntities || mState == eGood;
}

void KParser::ReadTables()
{
    bool isLayerTable = false;
    std::string name; // an entry that lacks one of these has that of the entry before it
    int color = 0;
    while (IsInSection()) {
        // Both are noted before the loop below moves past the type of the record. A "LAYER" record
        // counts only inside the table of that name.
        const bool isTable = IsAt("TABLE"), isLayer = isLayerTable && IsAt("LAYER");
        isLayerTable &= !isTable && !IsAt("ENDTAB");
        while (NextGroup()) {
            if (isTable && mCode == eName)
                isLayerTable = mValue == "LAYER";
            else if (isLayer && mCode == eName)
                name = mValue;
            else if (isLayer && mCode == eColor)
                Take(color);
        }
        // The first entry for a layer wins. The lower limit keeps INT_MIN out, whose absolute
        // value doesn't fit an int; std::abs is applied to this colour later.
        if (isLayer && !name.empty() && !mDrawing.layers[name].color)
            mDrawing.layers[name].color = std::max(color, -INT_MAX);
    }
}

void KParser::ReadBlocks()
{
    while (IsInSection()) {
        if (!IsAt("BLOCK")) {
            SkipRecord();
            continue;
        }
        std::string name;
        double base[3] = {};
        int flags = 0;
        while (NextGroup()) {
            // Only the first name counts, as a further group with the same code must not rename
            // the block.
            if (mCode == eName && name.empty())
                name = mValue;
            else if (mCode == eFlags)
                Take(flags);
            TakeCoordinate(base);
        }
        if (flags & kOtherDrawing)
            mTypesLeftOut.insert("XREF");
        KDxfBlock block;
        block.base = ToScene(base);
        // Stops at ENDBLK, which the next pass skips, or at the next BLOCK if ENDBLK is absent.
        ReadEntities(block);
        // Of blocks with the same name the first is kept, and one that was broken off by damage
        // isn't stored.
        if (mState == eGood && !name.empty())
            mDrawing.blocks.try_emplace(name, std::move(block));
    }
}

void KParser::ReadEntities(KDxfBlock& block)
{
    // A stray BLOCK among the main entities is left out like any unknown record, but inside a
    // block it ends that block.
    while (IsInSection() && !IsAt("ENDBLK") && !(IsAt("BLOCK") && &block != &mDrawing.main)) {
        KMemoryReserve::Checkpoint();
        if (IsAt("3DFACE"))
            Read3DFace(block);
        else if (IsAt("POLYLINE"))
            ReadPolyline(block);
        else if (IsAt("INSERT"))
            ReadInsert(block);
        else
            LeaveOutRecord();
    }
    block.givesNode = block.shape || !block.inserts.empty();
}

void KParser::ReadInsert(KDxfBlock& block)
{
    KDxfInsert& insert = block.inserts.emplace_back();
    double point[3] = {}, scale[3] = {1, 1, 1}, normal[3] = {0, 0, 1};
    double degrees = 0, columnStep = 0, rowStep = 0;
    while (NextGroup()) {
        if (mCode == eName)
            insert.blockName = mValue;
        else if (mCode >= eScaleX && mCode < eScaleX + 3)
            Take(scale[mCode - eScaleX]);
        else if (mCode == eRotation)
            Take(degrees);
        else if (mCode == eColumnCount)
            Take(insert.columnCount);
        else if (mCode == eRowCount)
            Take(insert.rowCount);
        else if (mCode == eColumnStep)
            Take(columnStep);
        else if (mCode == eRowStep)
            Take(rowStep);
        else if (mCode >= eNormalX && mCode <= eNormalZ && mCode % 10 == 0)
            Take(normal[(mCode - eNormalX) / 10]);
        TakeCoordinate(point);
    }
    // Without a step the copies would lie on top of each other, so the count is then 1 whatever
    // the file says. Counts below 1 are raised to 1 too.
    insert.columnCount = columnStep != 0 ? std::max(insert.columnCount, 1) : 1;
    insert.rowCount = rowStep != 0 ? std::max(insert.rowCount, 1) : 1;
    insert.point = ToScene(point);
    // A rotation about the z axis of the drawing is one about y in the scene. The scales of y and
    // z trade places as the coordinates do, but need no sign.
    insert.degrees = {0, degrees, 0};
    insert.scale = {scale[0], scale[2], scale[1]};

    KNyxXMatrix turn({0, 0, 0}, insert.degrees, {1, 1, 1});
    // The point and rotation are given in the plane of the insert: the rotation applies first,
    // then the plane. With the usual normal this is skipped, and the angle stays exactly as read.
    if (const KNyxXMatrix plane = GetPlane(normal); plane != KNyxXMatrix()) {
        turn = plane * turn;
        insert.point = plane.MultT(insert.point);
        insert.degrees = turn.GetR();
    }
    // Columns run along x and rows along the drawing's y, which is -z here. Steps of 5 and 3
    // without rotation give (5, 0, 0) and (0, 0, -3).
    insert.columnStep = turn.MultT({columnStep, 0, 0});
    insert.rowStep = turn.MultT({0, 0, -rowStep});
}

// Called before the groups are read. By entity, it records how many inserts came earlier, so that
// the builder can keep the order of the file. A block gets its shape here even if the entity turns
// out to add nothing.
void KParser::BeginEntity(KDxfBlock& block, bool isFace)
{
    if (Is(KDxfDrawing::eByEntity, block))
        mDrawing.entities.push_back({isFace, block.inserts.size(), {}});
    else if (Is(KDxfDrawing::eByBlock, block) && !block.shape)
        block.shape.emplace();
}

KDxfShape& KParser::GetShape(KDxfBlock& block, const KStyle& style)
{
    if (Is(KDxfDrawing::eByBlock, block))
        return *block.shape;
    // Belongs to the entity begun last, so BeginEntity must have run for it and for no other
    // since.
    if (Is(KDxfDrawing::eByEntity, block))
        return mDrawing.entities.back().shape.emplace();
    if (!style.layer->shape) {
        style.layer->shape.emplace();
        // The style's layer is either the one named last or the unnamed one. The latter occurs
        // when entities of a block named a layer in the meantime, and must not take over that
        // name.
        style.layer->name = style.layer == mLayer ? mLayerName : "";
    }
    return *style.layer->shape;
}

void KParser::Read3DFace(KDxfBlock& block)
{
    BeginEntity(block, true);
    const bool carriesLayer = !Is(KDxfDrawing::eByBlock, block);
    KStyle style{carriesLayer ? mCarriedLayer : mNoLayer};
    double values[4][3] = {};
    int count = 3;
    while (NextGroup()) {
        // The last digit selects the corner and the tens select the axis: code 21 is the y of the
        // second corner. The fourth corner counts only if one of its coordinates is present.
        if (const int corner = mCode % 10; mCode >= eX && mCode < eZ + 4 && corner < 4) {
            Take(values[corner][mCode / eX - 1]);
            count = std::max(count, corner + 1);
        } else {
            TakeStyle(style);
        }
    }
    if (carriesLayer)
        mCarriedLayer = style.layer;

    KNyxVector4 corners[4];
    std::ranges::transform(values, corners, ToScene);
    count = ReduceCorners(corners, count);
    if (count == 0)
        return;
    KDxfShape& shape = GetShape(block, style);
    KDxfShape::KFace face = MakeFace(style);
    const bool welds = mDrawing.welds && !Is(KDxfDrawing::eByEntity, block);
    // Corners are stored from last to first, as ReadVertex does, so faces of both kinds wind the
    // same way. Without welding, the count of points before the Add is the index of the new point.
    while (count-- > 0) {
        face.corners[face.size++] =
            welds ? shape.welder.Weld(shape.points, corners[count]) : shape.points.GetCount();
        if (!welds)
            shape.points.Add(corners[count]);
    }
    shape.faces.Add(face);
}

void KParser::ReadPolyline(KDxfBlock& block)
{
    BeginEntity(block, false);
    const int64_t line = mLines.GetLineNumber();
    const bool carriesLayer = Is(KDxfDrawing::eByLayer, block);
    KStyle style{carriesLayer ? mCarriedLayer : mNoLayer};
    while (NextGroup())
        TakeStyle(style);
    if (carriesLayer)
        mCarriedLayer = style.layer;
    // By entity, a polyline without vertices keeps an empty shape and so gets no node.
    if (!IsAt("VERTEX") && Is(KDxfDrawing::eByEntity, block))
        return;

    KDxfShape& shape = GetShape(block, style);
    // Several polylines can share a shape, while each numbers its vertices from its own start.
    // With 8 points already there, the third vertex of this one is point 10.
    const int firstPoint = shape.points.GetCount(), firstFace = shape.faces.GetCount();
    const bool hasVertices = IsAt("VERTEX");
    while (IsAt("VERTEX"))
        ReadVertex(shape, style);
    if (hasVertices && shape.points.GetCount() == firstPoint && shape.faces.GetCount() == firstFace)
        mTypesLeftOut.emplace("POLYLINE but for polyface meshes");

    // A face may come before its vertices, so only now is it known which of them there are.
    const int pointCount = shape.points.GetCount() - firstPoint;
    int kept = firstFace;
    // Kept faces move forward over dropped ones; the copy is needed since kept may point at the
    // same slot. Corners are at least 0 by now, so the upper bound is enough, and the unused
    // fourth corner of a triangle is 0 and passes whenever there are any points.
    for (KDxfShape::KFace face : shape.faces.View().subspan(size_t(firstFace))) {
        if (std::ranges::max(face.corners) < pointCount) {
            for (int& corner : face.corners)
                corner += firstPoint;
            shape.faces[kept++] = face;
        } else if (mDroppedFaces++ == 0) {
            mFirstDroppedLine = line;
        }
    }
    shape.faces.Cut(kept);
}

void KParser::ReadVertex(KDxfShape& shape, const KStyle& style)
{
    KDxfShape::KFace face = MakeFace(style);
    double point[3] = {};
    int flags = 0, corners[4] = {};
    while (NextGroup()) {
        if (mCode == eColor) {
            Take(face.color);
            // A colour on the vertex record replaces that of the polyline, and 256 leads back to
            // the layer.
            face.layer = face.color == kColorOfLayer ? style.layer : nullptr;
        } else if (mCode == eFlags) {
            Take(flags);
        } else if (mCode >= eFirstCorner && mCode < eFirstCorner + 4) {
            Take(corners[mCode - eFirstCorner]);
        }
        TakeCoordinate(point);
    }
    // Points are added without welding, because faces refer to them by position and a merged point
    // would shift the numbers after it.
    if (flags == kPointVertex)
        shape.points.Add(ToScene(point));
    const auto [a, b, c, d] = corners;
    if (flags != kFaceVertex || !a || !b || !c || (!d && (a == b || b == c || a == c)))
        return;
    // Corners count from 1; the sign tells whether the edge shows.
    for (int i = d ? 3 : 2; i >= 0; --i)
        face.corners[face.size++] = corners[i] < 0 ? ~corners[i] : corners[i] - 1;
    shape.faces.Add(face);
}

} // namespace

bool ParseDxf(KLineReader& lines, KDxfDrawing& drawing, KString& message)
{
    return KParser(lines, drawing).Parse(message);
}

} // namespace nyxsdk_cm_infra

#pragma once

#include <string_view>

namespace nyxsdk_cm_infra::dxf
{

/// The first line of a pair: what the value on the second one means.
enum EGroupCode : int {
    eType = 0,
    eName = 2,
    eLineType = 6,
    eLayer = 8,
    eX = 10, // each followed by those of further corners
    eY = 20,
    eZ = 30,
    eScaleX = 41, // followed by Y and Z
    eColumnStep = 44,
    eRowStep = 45,
    eRotation = 50,
    eColor = 62,
    eHasVertices = 66,
    eFlags = 70,
    eFirstCorner = 71, // of a face in a polyface mesh, followed by the others
    ePointCount = 71,  // of the mesh itself
    eFaceCount = 72,
    eColumnCount = 70, // of an array of inserts
    eRowCount = 71,
    eNormalX = 210, // of the plane that an entity is drawn in
    eNormalZ = 230,
    eComment = 999,
};

// The flags of a polyface mesh, and of its two kinds of "VERTEX".
constexpr int kPolyface = 64, kFaceVertex = 128, kPointVertex = 192;
/// Stands for the colour of the entity's layer, as no colour does.
constexpr int kColorOfLayer = 256;
/// White on a dark ground, black on a light one. Layers have it for which nobody has chosen another.
constexpr int kPlainColor = 7;
/// The flag of a block that stands for the drawing in another file.
constexpr int kOtherDrawing = 4;
/// The comment that our own files begin with.
constexpr std::string_view kOwnWriter = "Morvane Dxf writer for NYX";

} // namespace nyxsdk_cm_infra::dxf

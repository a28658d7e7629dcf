#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <array>
#include <span>
#include <unordered_set>

// What the reader and the writer of COLLADA files share.

namespace nyxsdk_cm_infra
{

class KNyxNodeAttribute;
class KNyxSdkManager;

/// The "authoring_tool" of the files that this library writes.
inline constexpr const char* kColladaAuthoringTool = "NYX COLLADA exporter";
/// The profile of techniques that hold what the common profile has no place for.
inline constexpr const char* kColladaOwnProfile = "ZARN";
/// In such a technique of an image: the name of the picture that "init_from" does not have, either the path
/// from the folder of the file or the full one.
inline constexpr const char* kColladaRelativePath = "relative_path";
inline constexpr const char* kColladaFullPath = "full_path";
/// In such a technique of a geometry: the symbols of its materials, where polygons don't have them all.
inline constexpr const char* kColladaMaterials = "materials";
/// The property of a texture for transparency whose alpha, and not its colours, cuts out the surface.
inline constexpr const char* kColladaCutsByAlpha = "CutsByAlpha";
/// For the sizes of films. Single precision, as files have always had it.
inline constexpr double kColladaCentimetresPerInch = 2.54f;
/// Intensities and weights of shapes are 1 in a file where they are this in a scene.
inline constexpr double kColladaPercent = 100;
/// The elements, by KNyxLight::ELightType.
inline constexpr std::string_view kColladaLightTypes[] = {"point", "directional", "spot"};

/// Whether the path begins with "C|/", as some write a drive. Other names may have a "|" of their own.
inline bool KColladaHasDriveBar(std::string_view path)
{
    return path.size() > 2 && IsAsciiLetter(path[0]) && path[1] == '|' && (path[2] == '/' || path[2] == '\\');
}

// ---- Reports

/// Each text becomes a line of the message of a reader or writer, and a detail of the manager's user
/// notification, if there is one. It is given in parts: texts and numbers.
class KColladaReport
{
public:
    KColladaReport(KNyxSdkManager& manager, KString& message) : mManager(manager), mMessage(message) {}

    /// Returns false, for the steps that fail with it.
    bool Error(const auto&... parts) const
    {
        AddLine(Join(parts...));
        return Refuse(parts...);
    }
    /// The same without the message, for errors that GetLastErrorString tells.
    bool Refuse(const auto&... parts) const
    {
        Notify(Join("ERROR: ", parts...));
        return false;
    }
    void Warning(const auto&... parts) const
    {
        AddLine(Join(parts...));
        Notify(Join("Warning: ", parts...));
    }
    /// Says nothing when this report has said the same before.
    void WarnOnce(const auto&... parts)
    {
        if (const KString text = Join(parts...); IsFirst(text))
            Warning(text);
    }
    /// True once for each key.
    bool IsFirst(const KString& key) { return mReportedNames.insert(key).second; }

    /// To the message alone, which has each text once.
    void AddLine(const KString& text) const
    {
        if (mLines.insert(text).second)
            mMessage += text.View().ends_with('\n') ? text : text + "\n";
    }

    static KString Join(const auto&... parts)
    {
        KString text;
        ((text += parts), ...);
        return text;
    }

private:
    void Notify(const KString& detail) const;

    KNyxSdkManager& mManager;
    KString& mMessage;
    mutable std::unordered_set<KString> mLines;
    std::unordered_set<KString> mReportedNames;
};

// ---- Effects

/// A child of an effect's shading element.
struct KColladaEffectParameter
{
    enum EModel { ePhong, eLambert, eOtherModel };
    /// What the reader does with it.
    enum EUse { eRead, eSkip, eWarn };

    const char* name;
    const char* property; // of the material; null for none
    const char* factor;   // the property that the colour is multiplied with; null for none
    int channel;          // of its textures, as in kTextureChannels; 0 for a number, which has none
    EUse use[3];          // by model

    constexpr bool IsColor() const { return channel != 0; }
};

/// In the order of the schema.
inline constexpr auto kColladaEffectParameters = [] {
    using enum KColladaEffectParameter::EUse;
    using M = KNyxSurfaceMaterial;
    // clang-format off
    return std::to_array<KColladaEffectParameter>({
        // name                 property                factor              channel phong  lambert other
        {"emission",            M::sEmissive,           M::sEmissiveFactor, 14,     {eRead, eRead, eRead}},
        {"ambient",             M::sAmbient,            M::sAmbientFactor,  16,     {eRead, eRead, eRead}},
        {"diffuse",             M::sDiffuse,            M::sDiffuseFactor,  13,     {eRead, eRead, eRead}},
        {"specular",            M::sSpecular,           M::sSpecularFactor, 19,     {eRead, eSkip, eRead}},
        {"shininess",           M::sShininess,          nullptr,            0,      {eRead, eSkip, eRead}},
        {"reflective",          M::sReflection,         nullptr,            26,     {eRead, eWarn, eRead}},
        {"reflectivity",        M::sReflectionFactor,   nullptr,            0,      {eRead, eWarn, eRead}},
        {"transparent",         M::sTransparentColor,   nullptr,            24,     {eRead, eRead, eRead}},
        {"transparency",        M::sTransparencyFactor, nullptr,            0,      {eRead, eRead, eRead}},
        {"index_of_refraction", nullptr,                nullptr,            0,      {eWarn, eWarn, eWarn}},
    });
    // clang-format on
}();

// ---- Transforms

/// A transform element of a node. The elements of a node are its chain; the first one applies last.
struct KColladaTransform
{
    enum EKind { eTranslate, eRotate, eScale, eMatrix4x4, eLookAt };
    /// The part of a node's transform for which it stands, as its sid tells.
    enum ERole {
        eLocal, // translation, rotation or scaling
        eRotationOffset,
        eRotationPivot,
        ePreRotation,
        ePostRotation,
        eRotationPivotInverse,
        eScalingOffset,
        eScalingPivot,
        eScalingPivotInverse,
    };

    EKind kind = eTranslate;
    ERole role = eLocal;
    std::array<double, 16> values{}; // as they stand in the text

    KNyxXMatrix GetMatrix() const;
};

struct KColladaTransformElement
{
    const char* name;
    int valueCount;
};
/// By kind.
inline constexpr KColladaTransformElement kColladaTransformElements[] = {
    {"translate", 3}, {"rotate", 4}, {"scale", 3}, {"matrix", 16}, {"lookat", 9}};

struct KColladaTransformSid
{
    const char* sid;
    KColladaTransform::EKind kind;
    KColladaTransform::ERole role;
    int axis; // of a rotation, else -1
};

/// In the order of a chain that does what a node with the rotation order XYZ does. A node applies the inverse
/// of its post-rotation, so the three elements for it turn about the negative axes.
inline constexpr auto kColladaTransformSids = [] {
    using enum KColladaTransform::EKind;
    using enum KColladaTransform::ERole;
    // clang-format off
    return std::to_array<KColladaTransformSid>({
        {"translate",              eTranslate, eLocal,                -1},
        {"rotatePivotTranslation", eTranslate, eRotationOffset,       -1},
        {"rotatePivot",            eTranslate, eRotationPivot,        -1},
        {"jointOrientZ",           eRotate,    ePreRotation,          2},
        {"jointOrientY",           eRotate,    ePreRotation,          1},
        {"jointOrientX",           eRotate,    ePreRotation,          0},
        {"rotateZ",                eRotate,    eLocal,                2},
        {"rotateY",                eRotate,    eLocal,                1},
        {"rotateX",                eRotate,    eLocal,                0},
        {"post-rotationX",         eRotate,    ePostRotation,         0},
        {"post-rotationY",         eRotate,    ePostRotation,         1},
        {"post-rotationZ",         eRotate,    ePostRotation,         2},
        {"rotatePivotInverse",     eTranslate, eRotationPivotInverse, -1},
        {"scalePivotTranslation",  eTranslate, eScalingOffset,        -1},
        {"scalePivot",             eTranslate, eScalingPivot,         -1},
        {"scale",                  eScale,     eLocal,                -1},
        {"scalePivotInverse",      eTranslate, eScalingPivotInverse,  -1},
    });
    // clang-format on
}();

/// The local matrix that a chain gives its node.
KNyxXMatrix KColladaMultiply(std::span<const KColladaTransform> chain);
/// Whether no row differs by more than this fraction of its length. Translations count as at least 1 long.
bool KColladaIsSameMatrix(const KNyxXMatrix& a, const KNyxXMatrix& b, double tolerance = 1e-5);

// A text lists a matrix row by row with the translation in the last column: the transpose of the library's.
KNyxXMatrix KColladaToMatrix(std::span<const double, 16> values);
std::array<double, 16> KColladaFromMatrix(const KNyxXMatrix& matrix);

/// Cameras and lights of a file look down -Z, those of a scene along +X and down -Y. This is the rotation, in
/// degrees about one axis, that makes up for it: the node of a scene has the file's matrix times its inverse,
/// as with a post-rotation. Zero for point lights, all other attributes and null.
KNyxVector4 KColladaGetTurn(const KNyxNodeAttribute* attribute);

} // namespace nyxsdk_cm_infra

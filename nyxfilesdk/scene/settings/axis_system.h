#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;
class KNyxScene;

/// How the coordinates of a scene are laid out: which axis points up and which one to the front, and which
/// hand the axes fit.
class NYXSDK_API KNyxAxisSystem
{
public:
    // The negative value stands for the opposite direction: eUpVector(-eZAxis).
    enum eUpVector : int { eXAxis = 1, eYAxis, eZAxis };
    enum eFrontVector : int { eFirstOtherAxis = 1, eSecondOtherAxis }; // of the two that don't point up
    enum eCoorSystem : int { eRightHanded, eLeftHanded };
    enum ePreDefinedAxisSystem : int {
        eZarnZUp,
        eZarnYUp,
        ePelmo,
        eGestalor,
        eOpenGL,
        eDirectX,
        eLightwave,
    };

    // Values outside the enumerations give the system of OpenGL.
    KNyxAxisSystem(eUpVector up, eFrontVector front, eCoorSystem handedness);
    KNyxAxisSystem(ePreDefinedAxisSystem system);

    bool operator==(const KNyxAxisSystem&) const = default;

    /// The sign is 1 or -1.
    eUpVector GetUpVector(int& sign) const;
    eCoorSystem GetCoorSystem() const;

    // Conversions of everything in a scene to this system. It looks the same afterwards. Nothing happens when
    // the scene has the system already, or when one of the two was read from a file and has no sense. From a
    // right-handed system to a left-handed one, or back, the nodes are mirrored afterwards: a camera looks
    // along the first row of its matrix, which is not what GetR alone tells.

    void ConvertScene(KNyxScene* scene) const;
    /// Leaves the nodes as they are and turns the one above them, which KNyxRootNodeUtility has put there.
    void ConvertScene(KNyxScene* scene, KNyxNode* nyxRoot) const;
    /// Converts what is below a node.
    void ConvertChildren(KNyxNode* node, const KNyxAxisSystem& source) const;

    // Right-handed, with z up.
    static const KNyxAxisSystem ZarnZUp;
    static const KNyxAxisSystem Pelmo;
    // Right-handed, with y up.
    static const KNyxAxisSystem ZarnYUp;
    static const KNyxAxisSystem Gestalor;
    static const KNyxAxisSystem OpenGL;
    // Left-handed, with y up.
    static const KNyxAxisSystem DirectX;
    static const KNyxAxisSystem Lightwave;

private:
    friend class KNyxGlobalSettings;
    friend class KNyxSceneConversion;

    struct KSignedAxis
    {
        int mAxis; // 0 to 2
        int mSign; // 1 or -1
        bool operator==(const KSignedAxis&) const = default;
    };

    constexpr KNyxAxisSystem(KSignedAxis up, KSignedAxis front, KSignedAxis coord) : mAxes{up, front, coord}
    {}
    /// False for numbers that name no three different axes.
    bool IsValid() const;

    KSignedAxis mAxes[3]; // up, front and the third one
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/math/geometry.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

class KNyxCamera;

/// Steers a camera with the mouse. A drag is absolute: the camera follows from where it was at ManipBegin
/// and from where the mouse is now, whichever way it came there.
class NYXSDK_API KNyxCameraManipulator : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxCameraManipulator, KNyxObject)

public:
    enum eAction : int {
        eNoAction,
        eOrbit, // around the interest, half a degree a pixel
        eDolly, // towards the interest for a drag up or to the right, as far as the near plane
        ePan,   // sideways, with the interest
    };
    enum eAlignment : int {
        eNoAlignment,
        eAimAtInterest,
        eMoveInterest, // in front of the camera, at the same distance
    };

    /// A camera without a node is not aligned.
    void Initialize(const KNyxCamera& camera, eAlignment alignment);

    // What follows needs a camera that has a node and is in a scene; else it does nothing, and fails.

    // These turn the camera to the mean of the middles of the meshes. Of a node only its own translation
    // counts.
    void FrameAll();
    void FrameSelected();

    /// An orthogonal camera does not orbit.
    bool ManipBegin(eAction action, int x, int y);
    bool ManipNotify(int x, int y);
    void ManipEnd() { mState.action = eNoAction; }
    eAction GetCurrentAction() const { return mState.action; }

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KNyxCameraManipulator& operator=(const KNyxCameraManipulator& other);

private:
    enum class ENodes { eAll, eSelected };

    bool IsInScene() const;
    bool CanDo(eAction action) const;
    void NoteStart();
    void ReturnToStart();
    void Frame(ENodes nodes);
    // By the pixels from the start of the drag; y counts downwards.
    void Orbit(double x, double y);
    void Dolly(double x, double y);
    void Pan(double x, double y);

    struct
    {
        KNyxWeakPointer<KNyxCamera> camera;
        eAction action = eNoAction;
        bool hasMoved = false;
        // At the start of the drag:
        double x = 0, y = 0, roll = 0;
        KgVector eye, rotation, interest, target, sceneUp;
    } mState;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/math/kge.h"

namespace nyxsdk_cm_infra
{

/// Clamps translation, rotation and scaling to ranges in a space of their own. Get carries a value into this
/// space, Set out of it; Constraint clamps a value there and brings it back.
class NYXSDK_API KTRSLimits
{
public:
    enum ERotationMode : int { eSpherical, eEuler };

    void GetT(KgeTVector& out, const KgeTVector& in) const;
    void SetT(KgeTVector& out, const KgeTVector& in) const;
    void ClampT(KgeTVector& out, const KgeTVector& in) const;
    void ConstraintT(KgeTVector& out, const KgeTVector& in) const;

    void GetR(KgeRVector& out, const KgeRMatrix& in) const;
    void SetR(KgeRMatrix& out, const KgeRVector& in) const;
    void ClampR(KgeRVector& out, const KgeRVector& in) const;
    void ConstraintR(KgeRMatrix& out, const KgeRMatrix& in) const;

    void GetS(KgeSVector& out, const KgeSVector& in) const;
    void SetS(KgeSVector& out, const KgeSVector& in) const;
    void ClampS(KgeSVector& out, const KgeSVector& in) const;
    void ConstraintS(KgeSVector& out, const KgeSVector& in) const;

    /// Builds the matrix of values in the limits' space.
    void SetTRS(KgeAMatrix& out, const KgeTVector& t, const KgeRVector& r, const KgeSVector& s) const;

    // What no member reads is for the users of the class.
    bool mActiveT = false, mActiveR = false, mActiveS = false;
    KgeTVector mOffsetT;
    KgeRVector mOffsetR;
    KgeSVector mReferenceS;
    KgeTVector mMinT, mMaxT;
    KgeRVector mMinR, mMaxR;
    KgeSVector mMinS, mMaxS;
    int mRotationMode = eEuler;
    int mSwingLimit = 0; // 1: the limits of y and z act together, as an ellipse
    KgeQuaternion mQuaternion;
    // The pre-rotation applies before the limited rotation, the post-rotation after it. Users keep the
    // inverse.
    KgeRMatrix mPostR, mUnusedR, mInversePreR, mPreR;
};

// Aiming. The quaternions are not of unit length unless noted; KgeQuaternionToMatrix takes them as they are.

/// The shortest turn of direction a onto direction b.
inline void GetQuaternionFromPositionToPosition(KgeQuaternion& q, const KgeTVector& a, const KgeTVector& b)
{
    KgeDirectionsToQuaternion(q, a, b);
}
NYXSDK_API void GetQuaternionFromPositionToPosition(KgeQuaternion& q, const KgeVertex& a, const KgeVertex& b);
/// The same about the point o.
NYXSDK_API void GetQuaternionFromPositionToPosition(KgeQuaternion& q, const KgeTVector& o,
                                                    const KgeTVector& a, const KgeTVector& b);
NYXSDK_API void GetQuaternionFromUnitDirections(KgeQuaternion& q, const KgeVertex& a, const KgeVertex& b);
/// Keeps a rotation from turning by more than an angle in degrees. What it changes becomes of unit length.
NYXSDK_API void ConstraintQuaternion(KgeQuaternion& q, double angle);
/// The part of a rotation about an axis; both must be of unit length.
NYXSDK_API void ProjectQuaternionOnAxis(KgeQuaternion& out, const KgeTVector& axis, const KgeQuaternion& in);
/// The turn by an angle in radians about an axis of unit length.
NYXSDK_API void QuaternionFromAngularDisplacement(KgeQuaternion& q, const KgeTVector& axis, double angle);

/// Bends a chain of points so that its last one moves towards the target. Joints farther than the length from
/// the end turn more than needed, nearer ones less.
NYXSDK_API void IKSolve(KgeTVector* chain, int count, double length, const KgeTVector& target,
                        int iterations);

} // namespace nyxsdk_cm_infra

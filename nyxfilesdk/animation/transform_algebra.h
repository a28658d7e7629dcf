#pragma once

#include "nyxfilesdk/math/rotation_order.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// How a node takes over its parent's scaling: after its own rotation, before it, or without the parent's
/// own.
enum ETransformInheritType : int { eRrSs, eRSrs, eRrs };

/// The bounds of a translation, rotation or scaling, each of which is on or off.
class NYXSDK_API KQZLimit
{
public:
    KQZLimit() = default;
    KQZLimit(const KgeTVector& min, const KgeTVector& max) : mMin(min), mMax(max) {}

    void SetActive(bool on) { SetFlag(0, on); }
    bool GetActive() const { return GetFlag(0); }
    bool GetSomethingEnable() const { return mFlags & 0x7E; }
    void SetXMinEnable(bool on) { SetFlag(1, on); }
    void SetYMinEnable(bool on) { SetFlag(2, on); }
    void SetZMinEnable(bool on) { SetFlag(3, on); }
    void SetXMaxEnable(bool on) { SetFlag(4, on); }
    void SetYMaxEnable(bool on) { SetFlag(5, on); }
    void SetZMaxEnable(bool on) { SetFlag(6, on); }
    bool GetXMinEnable() const { return GetFlag(1); }
    bool GetYMinEnable() const { return GetFlag(2); }
    bool GetZMinEnable() const { return GetFlag(3); }
    bool GetXMaxEnable() const { return GetFlag(4); }
    bool GetYMaxEnable() const { return GetFlag(5); }
    bool GetZMaxEnable() const { return GetFlag(6); }
    // True when the bounds leave a single value.
    bool GetXCenterEnable() const { return IsCentered(0); }
    bool GetYCenterEnable() const { return IsCentered(1); }
    bool GetZCenterEnable() const { return IsCentered(2); }

    void SetMin(double x, double y, double z) { mMin = KgeTVector(x, y, z); }
    void SetMin(const KgeTVector& min) { mMin = min; }
    const KgeTVector& GetMin() const { return mMin; }
    void SetMax(double x, double y, double z) { mMax = KgeTVector(x, y, z); }
    void SetMax(const KgeTVector& max) { mMax = max; }
    const KgeTVector& GetMax() const { return mMax; }
    void SetStiffness(double x, double y, double z) { mStiffness = KgeTVector(x, y, z); }
    void SetStiffness(const KgeTVector& stiffness) { mStiffness = stiffness; }
    const KgeTVector& GetStiffness() const { return mStiffness; }
    bool HasStiffness() const { return mStiffness.x > 0 || mStiffness.y > 0 || mStiffness.z > 0; }

    /// Clamps to the enabled bounds, whether the limit is active or not. The maximum wins over a minimum
    /// above it.
    void Apply(KgeTVector& out, const KgeTVector& in) const;

private:
    bool GetFlag(int bit) const { return mFlags >> bit & 1; }
    void SetFlag(int bit, bool on) { mFlags = (mFlags & ~(1u << bit)) | uint32_t(on) << bit; }
    bool IsCentered(int axis) const
    {
        return GetFlag(1 + axis) && GetFlag(4 + axis) && mMin[axis] >= mMax[axis];
    }

    uint32_t mFlags = 0; // 0: active, 1 to 3: minimum of x, y, z, 4 to 6: maximum
    KgeTVector mMin, mMax, mStiffness;
};

/// Turns animated angles into a rotation: out of the post-rotation's frame, by the angles, then by the
/// pre-rotation.
class NYXSDK_API KQZRotationSpace
{
public:
    bool HasPreRM() const { return mHasPre; }
    bool HasPostRM() const { return mHasPost; }
    void GetPreRM(KgeRMatrix& out) const { out = mPre; }
    void GetPostRM(KgeRMatrix& out) const { out = mPost; }
    void SetPreRM(const KgeRMatrix& m);
    void SetPostRM(const KgeRMatrix& m);
    // Angles of (0, 0, 0) take the rotation away.
    void SetPreRM(const KgeRVector& r);
    void SetPostRM(const KgeRVector& r);
    double GetAxisLen() const { return mAxisLength; }
    void SetAxisLen(double length) { mAxisLength = length; }
    KQZRotationOrder& GetRotationOrder() { return mOrder; }
    const KQZRotationOrder& GetRotationOrder() const { return mOrder; }
    KQZLimit& GetLimit() { return mLimit; }
    const KQZLimit& GetLimit() const { return mLimit; }

    // The axes of the post-rotation about which the first, the second and the third angle turn.
    KgeTVector GetIAxis() const { return GetAxis(0); }
    KgeTVector GetJAxis() const { return GetAxis(1); }
    KgeTVector GetKAxis() const { return GetAxis(2); }

    void DoF2LRM(KgeRMatrix& out, const KgeRVector& dof) const;
    void LRM2DoF(KgeRVector& out, const KgeRMatrix& m) const;

private:
    KgeTVector GetAxis(int turn) const { return mPost + 4 * KgeRotationAxes(mOrder.GetOrder())[turn]; }

    bool mHasPre = false;
    bool mHasPost = false;
    KgeRMatrix mPre, mPost;
    double mAxisLength = 0;
    KQZRotationOrder mOrder;
    KQZLimit mLimit;
};

/// Turns a node's animated translation, rotation and scaling (its degrees of freedom) into local and global
/// matrices and back. In the names L is local, G global, T a translation, RM a rotation matrix, S a scaling,
/// SM a scaling matrix that may hold shear, and X the whole matrix.
///
/// A point goes through, in this order: the scaling about its pivot, the scaling offset, the rotation about
/// its pivot, the rotation offset, the translation.
class NYXSDK_API KQZTransform
{
public:
    uint32_t GetInheritType() const { return mInheritType; }
    void SetInheritType(uint32_t type) { mInheritType = type; }

    // Offsets and pivots of (0, 0, 0) count as none.
    bool HasROffset() const { return IsSet(mROffset); }
    bool HasRPivot() const { return IsSet(mRPivot); }
    bool HasSOffset() const { return IsSet(mSOffset); }
    bool HasSPivot() const { return IsSet(mSPivot); }
    const KgeTVector& GetROffset() const { return mROffset; }
    const KgeTVector& GetRPivot() const { return mRPivot; }
    const KgeTVector& GetSOffset() const { return mSOffset; }
    const KgeTVector& GetSPivot() const { return mSPivot; }
    void SetROffset(const KgeTVector& v) { mROffset = v; }
    void SetRPivot(const KgeTVector& v) { mRPivot = v; }
    void SetSOffset(const KgeTVector& v) { mSOffset = v; }
    void SetSPivot(const KgeTVector& v) { mSPivot = v; }

    bool HasPreRM() const { return mRotationSpace.HasPreRM(); }
    bool HasPostRM() const { return mRotationSpace.HasPostRM(); }
    void GetPreRM(KgeRMatrix& out) const { mRotationSpace.GetPreRM(out); }
    void GetPostRM(KgeRMatrix& out) const { mRotationSpace.GetPostRM(out); }
    void SetPreRM(const KgeRVector& r) { mRotationSpace.SetPreRM(r); }
    void SetPostRM(const KgeRVector& r) { mRotationSpace.SetPostRM(r); }
    double GetAxisLen() const { return mRotationSpace.GetAxisLen(); }
    void SetAxisLen(double length) { mRotationSpace.SetAxisLen(length); }
    bool GetRotationSpaceForLimitOnly() const { return mRotationSpaceForLimitOnly; }
    void SetRotationSpaceForLimitOnly(bool on) { mRotationSpaceForLimitOnly = on; }

    KQZRotationSpace& GetRotationSpace() { return mRotationSpace; }
    const KQZRotationSpace& GetRotationSpace() const { return mRotationSpace; }
    KQZLimit& GetTranslationLimit() { return mTranslationLimit; }
    const KQZLimit& GetTranslationLimit() const { return mTranslationLimit; }
    KQZLimit& GetRotationLimit() { return mRotationSpace.GetLimit(); }
    const KQZLimit& GetRotationLimit() const { return mRotationSpace.GetLimit(); }
    KQZLimit& GetScalingLimit() { return mScalingLimit; }
    const KQZLimit& GetScalingLimit() const { return mScalingLimit; }
    bool IsTranslationActive() const { return mTranslationLimit.GetActive(); }
    bool IsRotationActive() const { return GetRotationLimit().GetActive(); }
    bool IsScalingActive() const { return mScalingLimit.GetActive(); }

    /// What offsets and pivots add to the translation.
    void SumPivots(KgeTVector& out, const KgeRMatrix& r, const KgeSMatrix& s) const;
    void DoF2LT(KgeTVector& out, const KgeTVector& t, const KgeRMatrix& r, const KgeSMatrix& s) const;
    void LT2DoF(KgeTVector& out, const KgeTVector& t, const KgeRMatrix& r, const KgeSMatrix& s) const;
    // The rotation space counts only while the rotation is active, and where it serves limits alone, only
    // when forced.
    void DoF2LRM(KgeRMatrix& out, const KgeRVector& dof, bool force = false) const;
    void LRM2DoF(KgeRVector& out, const KgeRMatrix& m, bool force = false) const;

    // The scaling of a node below a parent whose global scaling matrix and own scaling are given; r is the
    // node's local rotation. Dividing by a parent's scaling of 0 gives 0.
    void LSM2GSM(KgeSMatrix& out, const KgeSMatrix& parent, const KgeSMatrix& local, const KgeRMatrix& r,
                 const KgeSVector& parentScaling) const;
    void GSM2LSM(KgeSMatrix& out, const KgeSMatrix& parent, const KgeSMatrix& global, const KgeRMatrix& r,
                 const KgeSVector& parentScaling) const;
    void LS2GS(KgeSVector& out, const KgeSMatrix& parent, const KgeSVector& local, const KgeRMatrix& r,
               const KgeSVector& parentScaling) const;
    void GS2LS(KgeSVector& out, const KgeSMatrix& parent, const KgeSVector& global, const KgeRMatrix& r,
               const KgeSVector& parentScaling) const;

    void GTRSM2GX(KgeAMatrix& out, const KgeTVector& t, const KgeRMatrix& r, const KgeSMatrix& s) const;
    /// Writes nothing for the types whose scaling may hold shear.
    void GX2GTRSM(KgeTVector& t, KgeRMatrix& r, KgeSMatrix& s, const KgeAMatrix& m) const;
    void GX2GSM(KgeSMatrix& out, const KgeAMatrix& m, const KgeRMatrix& r) const;
    void GX2GXInv(KgeAMatrix& out, const KgeAMatrix& m) const;

    void BlendT(KgeTVector& out, const KgeTVector& a, double weightA, const KgeTVector& b,
                double weightB) const;
    void BlendR(KgeRVector& out, const KgeRVector& a, double weightA, const KgeRVector& b,
                double weightB) const;
    void BlendS(KgeSVector& out, const KgeSVector& a, double weightA, const KgeSVector& b,
                double weightB) const;

private:
    static bool IsSet(const KgeTVector& v) { return v.x != 0 || v.y != 0 || v.z != 0; }
    bool UsesRotationSpace(bool force) const
    {
        return IsRotationActive() && (force || !mRotationSpaceForLimitOnly);
    }

    uint32_t mInheritType = eRrSs;
    KgeTVector mROffset, mRPivot, mSOffset, mSPivot;
    bool mRotationSpaceForLimitOnly = false;
    KQZRotationSpace mRotationSpace;
    KQZLimit mTranslationLimit;
    KQZLimit mScalingLimit{KgeTVector(1, 1, 1), KgeTVector(1, 1, 1)};
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/math/kge.h"

namespace nyxsdk_cm_infra
{

/// A transform that keeps its rotation as a matrix, as XYZ angles and as a quaternion, and converts between
/// them only when one is asked for. Getters write too: reading from two threads needs a lock.
class NYXSDK_API KgeXForm
{
public:
    KgeXForm() = default;
    explicit KgeXForm(const KgeTVector& t) : mM(t) {}
    explicit KgeXForm(const KgeRVector& r) : mR(r), mValid(eAngles) {}
    KgeXForm(const KgeRVector& r, int order) : mM(r, order), mValid(eMatrix) {}
    KgeXForm(const KgeTVector& t, const KgeRVector& r) : mM(t, r), mR(r), mValid(eMatrix | eAngles) {}
    KgeXForm(const KgeTVector& t, const KgeRVector& r, int order) : mM(t, r, order), mValid(eMatrix) {}
    KgeXForm(const KgeTVector& t, const KgeQuaternion& q) : mM(t, q), mQ(q), mValid(eMatrix | eQuaternion) {}
    KgeXForm(const double m[4][4]) : mM(m), mValid(eMatrix) {}
    explicit KgeXForm(const KgeAMatrix& m) : mM(m), mValid(eMatrix) {}
    void Init();

    KgeXForm& operator=(const KgeAMatrix& m) { return CopyM(m); }
    KgeXForm& operator=(const KgeRMatrix& m) { return CopyM(m); }
    KgeXForm& operator=(const KgeTMatrix& m) { return CopyM(m); }
    KgeXForm& operator=(const double m[4][4]) { return CopyM(m[0]); }

    const KgeAMatrix& GetM();
    const KgeRVector& GetR();
    /// Converts to another rotation order.
    KgeRVector& GetR(KgeRVector& out, int order);
    double GetRX() { return GetR().x; }
    double GetRY() { return GetR().y; }
    double GetRZ() { return GetR().z; }
    const KgeQuaternion& GetQ();
    const KgeTVector& GetT() const { return GetRow(3); }
    double GetTX() const { return mM[12]; }
    double GetTY() const { return mM[13]; }
    double GetTZ() const { return mM[14]; }
    // The axes as the matrix holds them; GetM brings it up to date.
    const KgeTVector& GetI() const { return GetRow(0); }
    const KgeTVector& GetJ() const { return GetRow(1); }
    const KgeTVector& GetK() const { return GetRow(2); }

    const KgeAMatrix& SetM(const KgeAMatrix& m);
    const KgeTVector& SetT(const KgeTVector& t);
    double SetTX(double x) { return mM[12] = x; }
    double SetTY(double y) { return mM[13] = y; }
    double SetTZ(double z) { return mM[14] = z; }
    const KgeRVector& SetR(const KgeRVector& r);
    const KgeRVector& SetR(double x, double y, double z) { return SetR(KgeRVector(x, y, z)); }
    const KgeRVector& SetR(const KgeRVector& r, int order);
    // The other two angles stay as they were last set or read, even when they are out of date.
    double SetRX(double x) { return SetR(x, mR.y, mR.z).x; }
    double SetRY(double y) { return SetR(mR.x, y, mR.z).y; }
    double SetRZ(double z) { return SetR(mR.x, mR.y, z).z; }
    const KgeQuaternion& SetQ(const KgeQuaternion& q);

    /// This transform followed by b.
    KgeXForm& operator*=(const KgeXForm& b);
    /// This transform followed by the inverse of b.
    KgeXForm& operator/=(const KgeXForm& b);

private:
    friend NYXSDK_API void KgeXFormMult(KgeXForm& out, KgeXForm& a, KgeXForm& b);
    friend NYXSDK_API void KgeXFormDiv(KgeXForm& out, KgeXForm& a, KgeXForm& b);

    enum { eMatrix = 1, eAngles = 2, eQuaternion = 4, eAll = 7 };

    const KgeTVector& GetRow(int i) const { return reinterpret_cast<const KgeTVector&>(mM[4 * i]); }
    KgeXForm& CopyM(const double* m);

    KgeAMatrix mM; // its translation always holds
    KgeQuaternion mQ;
    KgeRVector mR;
    int mValid = eAll;
};

/// a * b: b applies first.
NYXSDK_API void KgeXFormMult(KgeXForm& out, KgeXForm& a, KgeXForm& b);
/// The inverse of a, times b.
NYXSDK_API void KgeXFormDiv(KgeXForm& out, KgeXForm& a, KgeXForm& b);

// Splitting a matrix into translation, rotation and scaling, and putting it together. The written ones come
// first.

NYXSDK_API void KgeSetTRMS(KgeTVector& t, KgeRMatrix& r, KgeSVector& s, const KgeAMatrix& m);
NYXSDK_API void KgeSetTRMS(KgeAMatrix& m, const KgeTVector& t, const KgeRMatrix& r, const KgeSVector& s);
/// Puts the mirror of a mirrored matrix into the scaling, all three of whose values become negative.
NYXSDK_API void KgeSetRightHandTRMS(KgeTVector& t, KgeRMatrix& r, KgeSVector& s, const KgeAMatrix& m);
inline bool IsLeftHand(const KgeAMatrix& m) { return KgeRMatrixDeterminant(m) < 0; }
NYXSDK_API void KgeSetRM(KgeRMatrix& r, const KgeAMatrix& m);
/// Replaces the rotation; scaling and translation stay.
NYXSDK_API void KgeSetRM(KgeAMatrix& m, const KgeRMatrix& r);

/// The shortest turn of the x axis onto the unit vector v.
inline void KgeSetQuaternion(KgeQuaternion& q, const KgeTVector& v)
{
    q = KgeQuaternion(0, -v.z, v.y, v.x + 1);
}
/// The scaling s as it appears in the frame of r, without its shear.
NYXSDK_API void KgeRotateScaleAprox(KgeSVector& out, const KgeRMatrix& r, const KgeSVector& s);

} // namespace nyxsdk_cm_infra

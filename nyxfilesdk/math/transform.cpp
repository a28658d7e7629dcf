/*
 * Keeps one rotation in three forms, with a bit in mValid for each form that is current. Setting a
 * form leaves only its own bit, and a getter converts from a current form and adds the bit of the
 * one it made. The translation lives in the matrix alone, so it must survive conversions even
 * while the rest of the matrix is stale. The free functions below split a matrix into its parts
 * and join them again.
 */
#include "nyxfilesdk/math/transform.h"

namespace nyxsdk_cm_infra
{

void KgeXForm::Init()
{
    mM.Init();
    mQ.Init();
    mR.Init();
    mValid = eAll;
}

const KgeAMatrix& KgeXForm::GetM()
{
    if (!(mValid & eMatrix)) {
        // After SetQ and then GetR both other forms are current. The quaternion goes first, as the
        // angles were derived from it.
        if (mValid & eQuaternion)
            KgeQuaternionToMatrix(mM, mQ);
        else
            KgeEulerXYZToMatrix(mM, mR.x, mR.y, mR.z);
        mValid |= eMatrix;
    }
    return mM;
}

const KgeRVector& KgeXForm::GetR()
{
    if (!(mValid & eAngles)) {
        if (mValid & eMatrix)
            KgeMatrixToEulerXYZ(mR, mM);
        else
            KgeQuaternionToEulerXYZ(mR, mQ);
        mValid |= eAngles;
    }
    return mR;
}

KgeRVector& KgeXForm::GetR(KgeRVector& out, int order)
{
    if (order == 0)
        out = GetR();
    else
        KgeMatrixToEuler(out, GetM(), order);
    return out;
}

const KgeQuaternion& KgeXForm::GetQ()
{
    if (!(mValid & eQuaternion)) {
        // There is no direct way from the angles, so after SetR this brings the matrix up to date
        // as well.
        KgeMatrixToQuaternion(mQ, GetM());
        mValid |= eQuaternion;
    }
    return mQ;
}

KgeXForm& KgeXForm::CopyM(const double* m)
{
    KgeAMatrixCopy(mM, m);
    // Dropping the other bits is what forces the angles and the quaternion to be derived anew.
    mValid = eMatrix;
    return *this;
}

const KgeAMatrix& KgeXForm::SetM(const KgeAMatrix& m)
{
    CopyM(m);
    return m;
}

const KgeTVector& KgeXForm::SetT(const KgeTVector& t)
{
    // No bit changes, because neither the angles nor the quaternion depends on the translation.
    KgeMatrixSetT(mM, t);
    return t;
}

const KgeRVector& KgeXForm::SetR(const KgeRVector& r)
{
    mValid = eAngles;
    return mR = r;
}

const KgeRVector& KgeXForm::SetR(const KgeRVector& r, int order)
{
    KgeEulerToMatrix(mM, r.x, r.y, r.z, order);
    // Angles of another order never go into mR, which holds XYZ angles only; GetR derives those
    // from the matrix.
    mValid = eMatrix;
    return r;
}

const KgeQuaternion& KgeXForm::SetQ(const KgeQuaternion& q)
{
    mValid = eQuaternion;
    return mQ = q;
}

KgeXForm& KgeXForm::operator*=(const KgeXForm& b)
{
    KgeXForm other(b); // its matrix may have to be brought up to date
    KgeXFormMult(*this, other, *this);
    return *this;
}

KgeXForm& KgeXForm::operator/=(const KgeXForm& b)
{
    KgeXForm other(b); // its matrix may have to be brought up to date
    KgeXFormDiv(*this, other, *this);
    return *this;
}

void KgeXFormMult(KgeXForm& out, KgeXForm& a, KgeXForm& b)
{
    KgeAMatrixMult(out.mM, a.GetM(), b.GetM());
    // Set only after both matrices were read: out may be a or b, whose GetM still needs the old
    // bits.
    out.mValid = KgeXForm::eMatrix;
}

void KgeXFormDiv(KgeXForm& out, KgeXForm& a, KgeXForm& b)
{
    KgeAMatrixDiv(out.mM, a.GetM(), b.GetM());
    out.mValid = KgeXForm::eMatrix;
}

void KgeSetTRMS(KgeTVector& t, KgeRMatrix& r, KgeSVector& s, const KgeAMatrix& m)
{
    // Lengths have no sign, so the mirror of a mirrored matrix stays in r.
    KgeMatrixRowLengths(s, m);
    KgeMatrixDivideRows(r, m, s);
    KgeMatrixGetT(t, m);
}

void KgeSetTRMS(KgeAMatrix& m, const KgeTVector& t, const KgeRMatrix& r, const KgeSVector& s)
{
    KgeMatrixScaleRows(m, r, s);
    KgeMatrixSetT(m, t);
}

void KgeSetRightHandTRMS(KgeTVector& t, KgeRMatrix& r, KgeSVector& s, const KgeAMatrix& m)
{
    KgeAMatrixToScaling(s, m);
    KgeMatrixDivideRows(r, m, s);
    KgeMatrixGetT(t, m);
}

void KgeSetRM(KgeRMatrix& r, const KgeAMatrix& m)
{
    KgeSVector s;
    KgeMatrixRowLengths(s, m);
    KgeMatrixDivideRows(r, m, s);
}

void KgeSetRM(KgeAMatrix& m, const KgeRMatrix& r)
{
    KgeSVector s;
    // The old lengths must be taken before the new rows overwrite them.
    KgeMatrixRowLengths(s, m);
    KgeMatrixScaleRows(m, r, s);
}

void KgeRotateScaleAprox(KgeSVector& out, const KgeRMatrix& r, const KgeSVector& s)
{
    KgeAMatrix m(s);
    KgeAMatrixMult(m, m, r);
    // Now m turns by r, scales, and turns back. For a quarter turn about z, s = (2, 3, 4) comes
    // out as (3, 2, 4).
    KgeAMatrixDiv(m, r, m);
    KgeAMatrixToScaling(out, m);
}

} // namespace nyxsdk_cm_infra

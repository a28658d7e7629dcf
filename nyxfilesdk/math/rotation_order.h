#pragma once

#include "nyxfilesdk/math/kge.h"

namespace nyxsdk_cm_infra
{

/// The rotation orders that users see.
enum ERotationOrder : int { eEulerXYZ, eEulerXZY, eEulerYZX, eEulerYXZ, eEulerZXY, eEulerZYX, eSphericXYZ };

/// The internal code; that of XYZ for a value outside the list.
constexpr int GetRotationOrderCode(ERotationOrder order)
{
    return order >= eEulerXYZ && order <= eSphericXYZ ? 2 * order : 0;
}

/// Converts angles, kept by axis, in any rotation order: the codes of KgeRotationAxes, and 12 for spherical
/// angles.
class NYXSDK_API KQZRotationOrder
{
public:
    static constexpr int kSpheric = 12;

    explicit KQZRotationOrder(int code = 0) : mOrder(code) {}
    int GetOrder() const { return mOrder; }
    void SetOrder(int code) { mOrder = code; }

    /// Writes the 3x3 part.
    void V2M(KgeRMatrix& out, const KgeRVector& in) const;
    void M2V(KgeRVector& out, const KgeRMatrix& in) const;
    /// Gives the form of the same rotation that is closest to a reference. Spherical angles stay as they are.
    bool V2VRef(KgeRVector& out, const KgeRVector& in, const KgeRVector& reference) const;

private:
    int mOrder;
};

/// Picks, among the triples of Euler angles for one rotation, the closest to a reference; the axes are those
/// of the rotation order. Returns whether it is the flipped form.
NYXSDK_API bool ClosestEulerRotation(double* out, const double* in, const double* reference, const int* axes);

} // namespace nyxsdk_cm_infra

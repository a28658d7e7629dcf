#pragma once

#include "nyxfilesdk/math/kge_functions.h"
#include "nyxfilesdk/math/value_templates.h"

#include <functional>

namespace nyxsdk_cm_infra
{

/// What vectors and quaternions share. All arithmetic goes component by component, the fourth included.
template <class Derived, int count>
class KVectorArithmetic : public KVectorValue<double, count>
{
    using Values = KVectorValue<double, count>;

public:
    using Values::Values;

    double GetAt(int i) const { return (*this)[i]; }
    void SetAt(int i, double value) { (*this)[i] = value; }

    Derived& operator+=(double s) { return Apply(std::plus(), s); }
    Derived& operator-=(double s) { return Apply(std::minus(), s); }
    Derived& operator*=(double s) { return Apply(std::multiplies(), s); }
    Derived& operator/=(double s) { return Apply(std::divides(), s); }
    Derived& operator+=(const Derived& other) { return Apply(std::plus(), other); }
    Derived& operator-=(const Derived& other) { return Apply(std::minus(), other); }
    Derived& operator*=(const Derived& other) { return Apply(std::multiplies(), other); }
    Derived& operator/=(const Derived& other) { return Apply(std::divides(), other); }

    Derived operator+(double s) const { return Copy() += s; }
    Derived operator-(double s) const { return Copy() -= s; }
    Derived operator*(double s) const { return Copy() *= s; }
    Derived operator/(double s) const { return Copy() /= s; }
    Derived operator+(const Derived& other) const { return Copy() += other; }
    Derived operator-(const Derived& other) const { return Copy() -= other; }
    Derived operator*(const Derived& other) const { return Copy() *= other; }
    Derived operator/(const Derived& other) const { return Copy() /= other; }
    Derived operator-() const { return Copy() *= -1.0; }

private:
    Derived Copy() const { return static_cast<const Derived&>(*this); }
    template <class Operation>
    Derived& Apply(Operation operation, const Values& other)
    {
        for (int i = 0; i < count; ++i)
            (*this)[i] = operation((*this)[i], other[i]);
        return static_cast<Derived&>(*this);
    }
};

class KNyxVector2 : public KVectorArithmetic<KNyxVector2, 2>
{
public:
    KNyxVector2() = default;
    KNyxVector2(double x, double y) : KVectorArithmetic(x, y) {}
    void Set(double x, double y) { *this = {x, y}; }

    double DotProduct(const KNyxVector2& b) const { return (*this)[0] * b[0] + (*this)[1] * b[1]; }
    double SquareLength() const { return DotProduct(*this); }
    double Length() const { return std::sqrt(SquareLength()); }
    double Distance(const KNyxVector2& b) const { return (b - *this).Length(); }
    void Normalize() { *this /= Length(); }
};

class KNyxQuaternion;

/// A point, direction, triple of angles, scaling or colour. What is geometry reads and compares x, y and z
/// alone.
class NYXSDK_API KNyxVector4 : public KVectorArithmetic<KNyxVector4, 4>
{
public:
    KNyxVector4() = default;
    KNyxVector4(double x, double y, double z, double w = 1) : KVectorArithmetic(x, y, z, w) {}
    KNyxVector4(const double* v) : KNyxVector4(v[0], v[1], v[2], v[3]) {}
    KNyxVector4(const nyxVectorTemplate3<double>& v) : KNyxVector4(v[0], v[1], v[2]) {}
    KNyxVector4(const nyxVectorTemplate4<double>& v) : KNyxVector4(v[0], v[1], v[2], v[3]) {}
    void Set(double x, double y, double z, double w = 1) { *this = {x, y, z, w}; }

    double DotProduct(const KNyxVector4& b) const { return KgeVectorDot(*this, b); }
    KNyxVector4 CrossProduct(const KNyxVector4& b) const
    {
        KNyxVector4 result(0, 0, 0, 1);
        KgeVectorCross(result, *this, b);
        return result;
    }
    double SquareLength() const { return KgeVectorLength2(*this); }
    double Length() const { return KgeVectorLength(*this); }
    double Distance(const KNyxVector4& b) const { return (*this - b).Length(); }
    /// Equal within 1e-6.
    bool operator==(const KNyxVector4& b) const { return KgeVectorCompare(*this, b, 1e-6) == 0; }

    /// A vector of length 0 stays so.
    void Normalize() { KgeVectorNormalize(*this, *this); }
    /// Sets the Euler angles of a rotation.
    void SetXYZ(const KNyxQuaternion& q);
    /// Gives the Euler angles that turn the direction from a to b into that from a to c.
    static bool AxisAlignmentInEulerAngle(const KNyxVector4& a, const KNyxVector4& b, const KNyxVector4& c,
                                          KNyxVector4& angles);
};

/// A rotation when it is not zero; it need not be of unit length.
class NYXSDK_API KNyxQuaternion : public KVectorArithmetic<KNyxQuaternion, 4>
{
public:
    KNyxQuaternion() = default;
    KNyxQuaternion(double x, double y, double z, double w = 1) : KVectorArithmetic(x, y, z, w) {}
    void Set(double x, double y, double z, double w = 1) { *this = {x, y, z, w}; }

    /// The rotation b followed by this one.
    KNyxQuaternion Product(const KNyxQuaternion& b) const
    {
        KNyxQuaternion result;
        KgeQuaternionMult(result, *this, b);
        return result;
    }
    void Normalize() { KgeQuaternionNormalize(*this, *this); }
    void Conjugate() { KgeVectorNegate(*this, *this); }
    /// Equal within 1e-6.
    bool operator==(const KNyxQuaternion& b) const { return KgeCompare(*this, b, 4, 1e-6) == 0; }

    /// Becomes the turn of direction p0 onto direction p1.
    void GetKNyxQuaternionFromPositionToPosition(const KNyxVector4& p0, const KNyxVector4& p1)
    {
        KgeDirectionsToQuaternion(*this, p0, p1);
    }
    /// Takes spherical angles in degrees.
    void ComposeSphericalXYZ(const KNyxVector4& angles);
    /// Returns spherical angles in radians.
    KNyxVector4 DecomposeSphericalXYZ() const;
};

} // namespace nyxsdk_cm_infra

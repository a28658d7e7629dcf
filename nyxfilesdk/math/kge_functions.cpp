/*
 * Converts rotations between 3x3 matrices, quaternions, Euler angles and spherical angles, and
 * multiplies, inverts and factorises matrices. The matrix is the hub of the conversions: going
 * between Euler angles and quaternions builds a 3x3 part in a local array and reads the other form
 * from it. RotationOrder gives both directions of the general Euler conversion the same axes and
 * sign, so that one undoes the other. The affine inverses find the 3x3 part first, and SetInverse
 * derives the translation from it. Nothing is kept between calls. A matrix with scaling must have
 * its row lengths divided out before angles are read.
 */
#include "nyxfilesdk/math/kge_functions.h"

#include <algorithm>
#include <utility>

namespace nyxsdk_cm_infra
{
namespace
{

/// Of 0 it is 0, so that an axis scaled to nothing gives zeros and no infinities.
double Reciprocal(double x) { return x == 0 ? 0 : 1 / x; }

/// The inverse of a 3x3 part whose rows are at right angles.
void InvertRows(double* out, const double* m)
{
    double rows[12];
    // With rows at right angles the inverse is the transpose, each row first divided by its
    // squared length: (0, 2, 0) becomes (0, 0.5, 0), whose dot product with the row is 1.
    for (int i = 0; i < 12; i += 4)
        KgeVectorScale(rows + i, m + i, Reciprocal(KgeVectorLength2(m + i)));
    KgeRMatrixTranspose(out, rows);
}

/// Completes the inverse of an affine matrix, whose 3x3 part is given.
void SetInverse(double* out, const double* rotation, const double* m)
{
    double translation[3];
    // From p' = p * R + t follows p = p' * inverse(R) - t * inverse(R). With a scaling of 2 and a
    // translation of 6 along x, the inverse has 0.5 and -3. The fourth column of out is not
    // written.
    KgeVectorMultMatrix(translation, m + 12, rotation);
    KgeVectorNegate(translation, translation);
    KgeMatrixSetR(out, rotation);
    KgeMatrixSetT(out, translation);
}

/// The place, from k on, of the largest of the sizes, compared in this order: it decides between equal ones,
/// and so the last digits of an inverse.
int ChoosePivot(int k, const double* size)
{
    // Of equal ones the second.
    auto larger = [size](int a, int b) { return size[a] > size[b] ? a : b; };
    // Four equal sizes at k = 0 fail both comparisons and end in larger(3, 1), which gives 1, not
    // 0. Entries of size below k are not filled in and must not be read.
    if (k == 0 && size[0] > size[1])
        return size[0] > size[2] ? larger(0, 3) : larger(3, 2);
    if (k == 0)
        return size[2] > size[1] ? larger(2, 3) : larger(3, 1);
    if (k == 1)
        return size[1] > size[2] ? larger(1, 3) : larger(3, 2);
    return larger(2, 3);
}

// clang-format off
constexpr int kRotationAxes[][3] = {
    {0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}
};
// clang-format on

/// What a rotation-order code says.
struct RotationOrder
{
    // Code 7 takes row 3, YXZ, with sign -1, and turns about y, x and y again. A code outside 0 to
    // 11 becomes plain XYZ.
    explicit RotationOrder(int code)
        : mAxes(KgeRotationAxes(code)), mIsRepeated(code > 0 && code < 12 && code % 2),
          mSign((mAxes[0] + 1) % 3 == mAxes[1] ? 1 : -1)
    {}

    // Must stay declared ahead of mSign, whose initialiser reads it: members are initialised in
    // the order of declaration.
    const int* mAxes;
    bool mIsRepeated; // the third turn is about the first axis again
    int mSign;        // the axes of odd permutations turn the other way
};

} // namespace

void KgeMatrixToQuaternion(double* q, const double* m)
{
    constexpr double kTiny = 1e-10;
    // For unit rows the diagonal sum plus 1 is 4 * w * w, and each difference of mirrored elements
    // is 4 * w times a component. A quarter turn about x gives s = 0.5, w = 0.707 and x = 2 * 0.25
    // / 0.707 = 0.707.
    if (double s = (m[0] + m[5] + m[10] + 1) * 0.25; s > kTiny) {
        double w = std::sqrt(s);
        double f = 0.25 / w;
        KgeQuaternionSet(q, (m[6] - m[9]) * f, (m[8] - m[2]) * f, (m[1] - m[4]) * f, w);
        return;
    }
    // Close to half a turn w says too little: the largest of the others leads to the rest.
    const int i = m[0] >= m[5] && m[0] >= m[10] ? 0 : m[5] >= m[10] ? 1 : 2, j = (i + 1) % 3, k = (i + 2) % 3;
    auto at = [m](int row, int column) { return m[4 * row + column]; };
    const double largest = std::sqrt(1 + at(i, i) - at(j, j) - at(k, k)) / 2;
    const double f = 0.25 / largest, w = (at(j, k) - at(k, j)) * f;
    q[i] = largest;
    q[j] = (at(i, j) + at(j, i)) * f;
    q[k] = (at(i, k) + at(k, i)) * f;
    q[3] = w;
    // q and -q are the same rotation; the sign is chosen so that w is not negative, as in the
    // branch above.
    KgeQuaternionScale(q, q, w < 0 ? -1 : 1);
}

void KgeQuaternionToMatrix(double* m, const double* q)
{
    double x = q[0], y = q[1], z = q[2], w = q[3];
    // Dividing by the squared length here saves normalising q: (0, 0, 2, 0) gives s = 0.5 and m[0]
    // = 1 - 2 * 1 = -1, a half turn about z. For the zero quaternion s is 0, and just the ones of
    // the diagonal remain.
    double s = 2 * Reciprocal(KgeQuaternionNorm2(q));
    double xs = x * s, ys = y * s, zs = z * s;
    KgeVectorSet(m, 1 - (y * ys + z * zs), x * ys + w * zs, x * zs - w * ys);
    KgeVectorSet(m + 4, x * ys - w * zs, 1 - (x * xs + z * zs), y * zs + w * xs);
    KgeVectorSet(m + 8, x * zs + w * ys, y * zs - w * xs, 1 - (x * xs + y * ys));
}

void KgeMatrixDivideRows(double* out, const double* m, const double* lengths)
{
    int zeroRows = 0, zeroRow = 0, lastRow = 0;
    for (int i = 0; i < 3; ++i) {
        // Lengths may be negative: KgeAMatrixToScaling negates all three for a mirrored matrix,
        // and dividing by them makes the rows right-handed.
        KgeVectorScale(out + 4 * i, m + 4 * i, Reciprocal(lengths[i]));
        if (lengths[i] == 0) {
            ++zeroRows;
            zeroRow = i;
        } else {
            lastRow = i;
        }
    }
    if (zeroRows == 0)
        return;

    if (zeroRows == 3) {
        // The scaling by 0 above has already cleared the other elements.
        out[0] = out[5] = out[10] = 1;
        return;
    }
    if (zeroRows == 2) {
        // Any frame on the row that is left will do. This one is the identity for an unturned row, and adds
        // no gimbal lock, where XYZ angles lose precision.
        const double* row = out + 4 * lastRow;
        int next = (lastRow + 1) % 3;
        zeroRow = (lastRow + 2) % 3;
        double axis[3] = {};
        // The helper axis must not be nearly parallel to the row, or the cross product vanishes.
        // If one component of a unit row is 0.9 or more, the others are below 0.44, so the other
        // axis serves.
        axis[std::fabs(row[next]) < 0.9 ? next : zeroRow] = 1;
        KgeVectorCross(out + 4 * zeroRow, row, axis);
        KgeVectorNormalize(out + 4 * zeroRow, out + 4 * zeroRow);
        // Two rows are now set, and the last one is completed below as in the case of a single
        // zero row. For a remaining row (1, 0, 0) the first cross product gives row 2 = (0, 0, 1),
        // the second row 1 = (0, 1, 0).
        zeroRow = next;
    }
    double* row = out + 4 * zeroRow;
    KgeVectorCross(row, out + 4 * ((zeroRow + 1) % 3), out + 4 * ((zeroRow + 2) % 3));
    KgeVectorNormalize(row, row);
}

void KgeTranspose(double* out, const double* m)
{
    if (out != m)
        KgeMatrixCopy(out, m);
    for (int row = 0; row < 4; ++row) {
        // Stopping short of the diagonal swaps each pair once; a full loop would swap everything
        // back.
        for (int column = 0; column < row; ++column)
            std::swap(out[4 * row + column], out[4 * column + row]);
    }
}

void KgeMult(double* out, const double* a, const double* b)
{
    // Collected apart, since out may be a or b. With row vectors the factor applied first stands
    // on the left, so the rows of b are combined with the columns of a.
    double result[16];
    for (int row = 0; row < 16; row += 4) {
        for (int column = 0; column < 4; ++column)
            result[row + column] = b[row] * a[column] + b[row + 1] * a[4 + column] +
                                   b[row + 2] * a[8 + column] + b[row + 3] * a[12 + column];
    }
    KgeMatrixCopy(out, result);
}

double* KgeLUDecompose(double* lu)
{
    // The columns take the part that rows have in the usual elimination. Entry k of the order is the column
    // that serves as pivot k.
    int order[] = {0, 1, 2, 3};
    for (int k = 0; k < 3; ++k) {
        double* row = lu + 4 * k;
        double size[4];
        for (int i = k; i < 4; ++i)
            size[i] = std::fabs(row[order[i]]);
        // The columns stay where they are in memory and just their order changes, so whoever reads
        // the factors must go through the order. A row 0 of (2, 4, 0, 0) takes column 1 as pivot,
        // and column 0 then holds 2 / 4 = 0.5.
        std::swap(order[k], order[ChoosePivot(k, size)]);
        int pivot = order[k];
        // The largest candidate being 0 means that the rest of the row is 0. The array is then
        // left half factorised, without the order behind it.
        if (row[pivot] == 0)
            return nullptr;
        for (int i = k + 1; i < 4; ++i) {
            int column = order[i];
            // The pivots stay undivided in their columns, so the factor that holds these quotients
            // has an implied diagonal of ones.
            row[column] /= row[pivot];
            for (double* below = row + 4; below < lu + 16; below += 4)
                below[column] -= row[column] * below[pivot];
        }
    }
    for (int k = 0; k < 4; ++k)
        lu[16 + k] = order[k];
    // The last pivot has no columns left to eliminate, so the loop has not tested it.
    return lu[12 + order[3]] == 0 ? nullptr : lu;
}

void KgeRMatrixInverse(double* out, const double* m)
{
    double determinant = KgeRMatrixDeterminant(m);
    if (determinant == 0)
        return InvertRows(out, m);
    double columns[3][3];
    // The cross product of two rows is at right angles to both, and its dot product with the third
    // is the determinant. For the diagonal 2, 4, 5 the first column is (20, 0, 0) / 40, which
    // gives 0.5.
    KgeVectorCross(columns[0], m + 4, m + 8);
    KgeVectorCross(columns[1], m + 8, m);
    KgeVectorCross(columns[2], m, m + 4);
    for (int i = 0; i < 3; ++i)
        KgeVectorSet(out + 4 * i, columns[0][i] / determinant, columns[1][i] / determinant,
                     columns[2][i] / determinant);
}

void KgeAMatrixInverse(double* out, const double* m)
{
    double rotation[12];
    InvertRows(rotation, m);
    SetInverse(out, rotation, m);
}

void KgeAMatrixGeneralInverse(double* out, const double* m)
{
    double rotation[12];
    KgeRMatrixInverse(rotation, m);
    SetInverse(out, rotation, m);
}

void KgeAMatrixDiv(double* out, const double* a, const double* b)
{
    // The fourth column stays unset here; KgeAMatrixMult reads just the 3x3 part and the
    // translation.
    double inverse[16];
    KgeAMatrixInverse(inverse, a);
    KgeAMatrixMult(out, inverse, b);
}

const int* KgeRotationAxes(int code) { return kRotationAxes[code >= 0 && code < 12 ? code / 2 : 0]; }

void KgeEulerXYZToMatrix(double* m, double x, double y, double z)
{
    double cx, cy, cz;
    double sx = SinCosDeg(x, cx), sy = SinCosDeg(y, cy), sz = SinCosDeg(z, cz);
    // Turns about x, then y, then z. m[2] depends on y alone, which is where KgeMatrixToEulerXYZ
    // starts.
    KgeVectorSet(m, cz * cy, sz * cy, -sy);
    KgeVectorSet(m + 4, sy * sx * cz - sz * cx, sy * sx * sz + cz * cx, cy * sx);
    KgeVectorSet(m + 8, sy * cx * cz + sz * sx, sy * cx * sz - cz * sx, cy * cx);
}

void KgeEulerToMatrix(double* m, double a0, double a1, double a2, int code)
{
    const RotationOrder order(code);
    const int i = order.mAxes[0], j = order.mAxes[1], k = order.mAxes[2];
    double ci, cj, ch;
    // The formulas below are written for axes in cyclic order; negating the angles adapts them to
    // the others. With code 2 (XZY) and a0 = 90, si is -1 and row 2 gets -1 in column 1: z goes to
    // -y, as a turn of +90 about x requires.
    double si = SinCosDeg(order.mSign * a0, ci), sj = SinCosDeg(order.mSign * a1, cj),
           sh = SinCosDeg(order.mSign * a2, ch);
    double cc = ch * ci, cs = sh * ci, sc = ch * si, ss = sh * si;
    auto set = [m](int row, int column, double value) { m[4 * row + column] = value; };
    if (order.mIsRepeated) {
        set(i, i, cj);
        set(j, i, sj * si);
        set(k, i, sj * ci);
        set(i, j, sj * sh);
        set(j, j, cc - cj * ss);
        set(k, j, -cj * cs - sc);
        set(i, k, -sj * ch);
        set(j, k, cj * sc + cs);
        set(k, k, cj * cc - ss);
    } else {
        set(i, i, cj * ch);
        set(j, i, sj * sc - cs);
        set(k, i, sj * cc + ss);
        set(i, j, cj * sh);
        set(j, j, sj * ss + cc);
        set(k, j, sj * cs - sc);
        set(i, k, -sj);
        set(j, k, cj * si);
        set(k, k, cj * ci);
    }
}

void KgeMatrixToEulerXYZ(double* r, const double* m)
{
    constexpr double kGimbal = 0.999999;
    // m[2] is -sin(y). Within about 0.08 degrees of the pole y snaps to 90 or -90 and z to 0, and
    // x is read from row 1 or 2. These branches also keep the argument of AsinDeg in range when
    // rounding takes m[2] past 1.
    if (m[2] >= kGimbal)
        KgeVectorSet(r, Atan2Deg(-m[9], -m[8]), -90, 0);
    else if (m[2] <= -kGimbal)
        KgeVectorSet(r, Atan2Deg(m[4], m[5]), 90, 0);
    else
        KgeVectorSet(r, Atan2Deg(m[6], m[10]), -AsinDeg(m[2]), Atan2Deg(m[1], m[0]));
}

void KgeMatrixToEuler(double* r, const double* m, int code)
{
    constexpr double kGimbal = 1.6e-9;
    const RotationOrder order(code);
    const int i = order.mAxes[0], j = order.mAxes[1], k = order.mAxes[2];
    auto at = [m](int row, int column) { return m[4 * row + column]; };
    // The value for a gimbal lock, where the first and third turns share an axis: with a2 = 0
    // these two elements are the sine and cosine of a0. It is replaced below when there is no
    // lock.
    double a0 = Atan2Deg(-at(k, j), at(j, j)), a1, a2 = 0;
    if (order.mIsRepeated) {
        double sine = std::hypot(at(j, i), at(k, i));
        // The root is not negative, so the middle angle comes out in 0 to 180 here, and in -90 to
        // 90 in the other branch.
        a1 = Atan2Deg(sine, at(i, i));
        if (sine > kGimbal) {
            a0 = Atan2Deg(at(j, i), at(k, i));
            a2 = Atan2Deg(at(i, j), -at(i, k));
        }
    } else {
        double cosine = std::hypot(at(i, i), at(i, j));
        a1 = Atan2Deg(-at(i, k), cosine);
        if (cosine > kGimbal) {
            a0 = Atan2Deg(at(j, k), at(k, k));
            a2 = Atan2Deg(at(i, j), at(i, i));
        }
    }
    // Undoes the sign that KgeEulerToMatrix puts on the angles.
    KgeVectorSet(r, order.mSign * a0, order.mSign * a1, order.mSign * a2);
}

void KgeAMatrixToEulerXYZ(double* r, const double* m)
{
    double lengths[3], rotation[12];
    // A mirrored matrix has no rotation of its own. The diagonal -1, 1, 1 gets lengths of -1 each
    // and becomes 1, -1, -1, a half turn about x.
    KgeAMatrixToScaling(lengths, m);
    KgeMatrixDivideRows(rotation, m, lengths);
    KgeMatrixToEulerXYZ(r, rotation);
}

void KgeEulerXYZToQuaternion(double* q, double x, double y, double z)
{
    double rotation[12];
    KgeEulerXYZToMatrix(rotation, x, y, z);
    // Taking the way through the matrix gives a w that is not negative, so turns of 0 and 360
    // degrees lead to the same quaternion up to rounding.
    KgeMatrixToQuaternion(q, rotation);
}

void KgeEulerToQuaternion(double* q, double a0, double a1, double a2, int code)
{
    double rotation[12];
    KgeEulerToMatrix(rotation, a0, a1, a2, code);
    KgeMatrixToQuaternion(q, rotation);
}

void KgeQuaternionToEulerXYZ(double* r, const double* q)
{
    double rotation[12];
    KgeQuaternionToMatrix(rotation, q);
    KgeMatrixToEulerXYZ(r, rotation);
}

void KgeQuaternionToEuler(double* r, const double* q, int code)
{
    double rotation[12];
    KgeQuaternionToMatrix(rotation, q);
    KgeMatrixToEuler(r, rotation, code);
}

int KgeEulerCompare(const double* a, const double* b, double tolerance)
{
    auto near = [tolerance](double x, double y) { return std::fabs(x - y) <= tolerance; };
    if (near(a[0], b[0]) && near(a[1], b[1]) && near(a[2], b[2]))
        return 0;

    // The other form of a rotation is (x +- 180, 180 - y, z +- 180).
    auto turn = [](double angle) { return std::fmod(angle, 360); };
    // (10, 20, 30) and (-170, 160, -150) match: x and z differ by 180, and the y angles add up to
    // 180. The sum may also be -180, as for -20 and -160.
    bool isOtherForm = near(std::fabs(turn(a[0]) - turn(b[0])), 180) &&
                       near(std::fabs(turn(a[1]) + turn(b[1])), 180) &&
                       near(std::fabs(turn(a[2]) - turn(b[2])), 180);
    return isOtherForm ? 0 : 1;
}

void KgeSphericalToQuaternion(double* q, const double* r)
{
    double cx, cy, cz;
    double sx = SinCosDeg(r[0] / 2, cx), sy = SinCosDeg(r[1] / 2, cy), sz = SinCosDeg(r[2] / 2, cz);
    // The product of the swing (0, sy, sz, cy * cz) and the twist (sx, 0, 0, cx). Its squared
    // length is 1 + (sy * sz)^2, so it is longer than 1 when y and z both turn: 1.25 for 90 and
    // 90.
    KgeQuaternionSet(q, cy * sx * cz, sy * cx + sz * sx, sz * cx - sy * sx, cy * cx * cz);
}

void KgeMatrixToSpherical(double* r, const double* m)
{
    // The swing carries the x axis onto its image, row 0.
    double swing[] = {0, -m[2], m[1], m[0] + 1};
    // Must come before the normalisation, which divides by the length unchecked. The negated
    // comparison also catches NaN.
    if (!(KgeQuaternionNorm2(swing) > 1e-20))
        return KgeVectorSet(r, 180, 180, 180);
    KgeQuaternionNormalize(swing, swing);

    double twist[12];
    KgeQuaternionToMatrix(twist, swing);
    // Taking the swing off the whole rotation leaves a turn about x, whose sine and cosine stand
    // in row 1.
    KgeRMatrixDiv(twist, twist, m);

    // The sines of the half angles, which the normalisation shortened by the factor 1 / stretch.
    double product = swing[1] * swing[2];
    // With u = sy * sz the product is u / (1 + u * u), and solving for the length gives stretch =
    // sqrt(1 + u * u). For y = z = 90 the product is 0.4, root 0.6 and stretch 1.118, which takes
    // 0.632 back to 0.707, the sine of 45. The clamps absorb rounding at the limits.
    double root = std::sqrt(std::max(0.0, 1 - 4 * product * product));
    double stretch = std::sqrt(2 / (1 + root));
    auto angle = [stretch](double sine) { return 2 * AsinDeg(std::clamp(sine * stretch, -1.0, 1.0)); };
    KgeVectorSet(r, Atan2Deg(twist[6], twist[5]), angle(swing[1]), angle(swing[2]));
}

} // namespace nyxsdk_cm_infra

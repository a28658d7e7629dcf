/*
 * Exercises KgeXForm, which holds a rotation as angles, quaternion and matrix and converts between
 * them when a getter asks. The form set last is the source of the others, so the tests mix setters
 * and getters in different orders and look for outdated values. The rest combines transforms and
 * splits matrices into translation, rotation and scale and back.
 */
#include "nyxfilesdk/math/transform.h"

#include <gmock/gmock.h>

#include <functional>

using namespace nyxsdk_cm_infra;

TEST(XForm, ConvertsFromTheLastFormSet)
{
    const KgeRVector angles(10, 20, 30), others(40, 50, 60);
    const KgeQuaternion q(others);
    const struct
    {
        std::function<void(KgeXForm&)> change;
        KgeRVector expected;
    } cases[] = {
        {[&](KgeXForm& x) { x.SetQ(q), x.SetR(angles); }, angles},
        {[&](KgeXForm& x) { x.SetR(angles), x.SetQ(q); }, others},
        {[&](KgeXForm& x) { x.SetR(angles), x.SetM(KgeAMatrix(others)); }, others},
        {[&](KgeXForm& x) { x.SetR(angles), x.GetQ(), x.SetRX(5); }, {5, 20, 30}},
        {[&](KgeXForm& x) {
             // Angles given in order 2 are expected back as the default-order angles of the same
             // rotation.
             x.SetR({90, 0, 90}, 2);
         },
         {KgeRVector(KgeRMatrix(90, 0, 90, 2))}},
        {[&](KgeXForm& x) { x.SetM(KgeAMatrix(others)), x.SetRX(5); }, {5, 0, 0}}, // stale y and z
    };
    for (const auto& [change, expected] : cases) {
        KgeXForm x(KgeTVector(1, 2, 3));
        change(x);
        // Getters can change which forms are up to date, so each one is tried on its own copy,
        // taken straight after the change.
        KgeXForm sameByMatrix(x), sameByQuaternion(x);
        EXPECT_EQ(x.GetR(), expected);
        EXPECT_EQ(KgeRVector(KgeRMatrix(sameByQuaternion.GetQ())), expected);
        EXPECT_EQ(KgeAMatrixCompare(sameByMatrix.GetM(), KgeAMatrix(x.GetT(), expected), 1e-12), 0);
    }

    KgeXForm turned(KgeRVector(0, 0, 90));
    // GetI reads the stored matrix row without converting: it still shows the unturned x axis
    // until GetM brings the matrix up to date.
    EXPECT_EQ(turned.GetI(), KgeTVector(1, 0, 0));
    turned.GetM();
    EXPECT_EQ(turned.GetI(), KgeTVector(0, 1, 0));
    KgeRVector order(0, 0, 0);
    // Order 10 begins with z, so the 90 degrees about z move into the first angle.
    EXPECT_EQ(turned.GetR(order, 10), KgeRVector(90, 0, 0));
}

TEST(XForm, FollowsAndUndoesOthers)
{
    KgeXForm a(KgeTVector(1, 2, 3), KgeRVector(10, 20, 30)), b(KgeTVector(4, 5, 6));
    b.SetR(40, 50, 60);
    KgeAMatrix expected;
    KgeAMatrixMult(expected, KgeAMatrix(KgeTVector(4, 5, 6), KgeRVector(40, 50, 60)), a.GetM());
    KgeXForm product(a);
    product *= b;
    // Multiplying by b places b after a, which as matrices is B · A; dividing by b takes it off
    // again.
    EXPECT_EQ(KgeAMatrixCompare(product.GetM(), expected, 1e-12), 0);
    product /= b;
    EXPECT_EQ(KgeAMatrixCompare(product.GetM(), a.GetM(), 1e-12), 0);
    // The divisor is the object being changed, so it must not be read after it has been
    // overwritten.
    a /= a;
    EXPECT_EQ(KgeAMatrixCompare(a.GetM(), KgeAMatrix(), 1e-12), 0);
}

TEST(XForm, SplitsMatrices)
{
    const KgeTVector t(1, 2, 3);
    const KgeRMatrix r(10, 20, 30);
    KgeTVector tOut;
    KgeRMatrix rOut;
    KgeSVector sOut;
    KgeAMatrix m, again;
    KgeSetTRMS(m, t, r, KgeSVector(2, 3, 4));
    KgeSetTRMS(tOut, rOut, sOut, m);
    EXPECT_EQ(tOut, t);
    EXPECT_EQ(KgeMatrixCompare(rOut, r, 1e-12), 0);
    EXPECT_EQ(sOut, KgeSVector(2, 3, 4));
    // Only the rotation is replaced; translation and scale have to stay.
    KgeSetRM(m, KgeRMatrix());
    KgeSetTRMS(again, t, KgeRMatrix(), KgeSVector(2, 3, 4));
    EXPECT_EQ(KgeAMatrixCompare(m, again, 1e-12), 0);

    // One negative scale mirrors the matrix. The plain split returns positive scales and leaves
    // the mirror in the rotation, while the right-handed split negates all three scales so that
    // the rotation is a proper one.
    KgeSetTRMS(m, t, r, KgeSVector(2, -3, 4));
    EXPECT_TRUE(IsLeftHand(m));
    KgeSetTRMS(tOut, rOut, sOut, m);
    EXPECT_EQ(sOut, KgeSVector(2, 3, 4));
    EXPECT_FALSE(KgeMatrixIsRightHanded(rOut));
    KgeSetRightHandTRMS(tOut, rOut, sOut, m);
    EXPECT_EQ(sOut, KgeSVector(-2, -3, -4));
    EXPECT_TRUE(KgeMatrixIsRightHanded(rOut));

    KgeQuaternion q;
    // The quaternion turns the x axis onto the given direction; for y that is 90 degrees about z.
    KgeSetQuaternion(q, KgeTVector(0, 1, 0));
    EXPECT_EQ(KgeRVector(q), KgeRVector(0, 0, 90));
    // A quarter turn about z exchanges the x and y scales.
    KgeRotateScaleAprox(sOut, KgeRMatrix(0, 0, 90), KgeSVector(2, 3, 4));
    EXPECT_EQ(sOut, KgeSVector(3, 2, 4));
}

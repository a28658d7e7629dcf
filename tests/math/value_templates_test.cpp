/*
 * Checks that the value templates can be filled, partly assigned, compared and written through a
 * shorter view, with doubles or whole rows as components.
 */
#include "nyxfilesdk/math/value_templates.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace nyxsdk_cm_infra;

using Three = nyxVectorTemplate3<double>;
using Four = nyxVectorTemplate4<double>;
using Matrix = nyxVectorTemplate4<Four>;

TEST(ValueTemplates, AssignsOneThreeOrAllComponents)
{
    Four vector;
    EXPECT_EQ(vector, Four(0.0, 0.0, 0.0, 0.0));
    // A single value fills all components; assigning three leaves the fourth at 9.
    vector = 9;
    vector = Three(1, 2, 3);
    EXPECT_EQ(vector, Four(1, 2, 3, 9));
    EXPECT_EQ(static_cast<double*>(vector)[2], 3);

    Matrix matrix;
    EXPECT_EQ(matrix, Matrix(Four(0.0)));
    matrix = 7;
    matrix = nyxVectorTemplate3<Four>(vector, vector, Four());
    EXPECT_EQ(matrix, Matrix(vector, vector, Four(), Four(7)));
    // The source is a row of the target itself, so it has to keep its value while the rows are
    // being filled.
    matrix = matrix[0];
    EXPECT_EQ(matrix, Matrix(vector));
}

TEST(ValueTemplates, ComparesAsNumbers)
{
    // A bytewise comparison would get both cases wrong: the two zeros differ in their bits, and
    // identical NaNs must still be unequal.
    EXPECT_TRUE(Three(0.0) == Three(-0.0));
    EXPECT_FALSE(Three(NAN) == Three(NAN));
    EXPECT_TRUE(Matrix(Four(NAN)) != Matrix(Four(NAN)));
}

// Optimisers drop writes through a reference whose type they take for another storage.
TEST(ValueTemplates, WritesThroughItsFirstThreeComponents)
{
    Four vector(1, 2, 3, 4);
    Three& three = vector;
    // Taken before the write through three, so both the old and the new contents are checked.
    Four before = vector;
    three = Three(5, 6, 7);
    Four after = vector;
    EXPECT_EQ(before, Four(1, 2, 3, 4));
    EXPECT_EQ(after, Four(5, 6, 7, 4));
}

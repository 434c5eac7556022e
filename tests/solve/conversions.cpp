/*
 * Checks the library's conversion, copy and scaled-add routines on small column-major blocks, with
 * rounding, overflow, padding rows and NaN among the inputs.
 */
#include <gmock/gmock.h>
#include <veldris/refinement.h>

#include <cmath>

using testing::ElementsAre;
using testing::IsNan;

constexpr int none = 0, two = 2, three = 3, negative = -3;

TEST(Conversions, ThereAndBackInPlace) {
    double block[] = {1, 0.1, -1e300, 4, 5, 6}, stage[2];
    convert64_32_veldris_(&two, &three, block, stage, block);
    convert32_64_veldris_(&two, &three, block, stage, block);
    EXPECT_THAT(block, ElementsAre(1, 0.1f, -INFINITY, 4, 5, 6));
}

TEST(Conversions, CopyBlocksBetweenLeadingDimensions) {
    const double a[] = {0.1, -1e300, 9, 3, 4, 9};
    float b[4] = {}, c[6] = {};
    conv84_(&two, &two, a, &three, b, &two);
    EXPECT_THAT(b, ElementsAre(0.1f, -INFINITY, 3, 4));
    conv44_(&two, &two, b, &two, c, &three);
    EXPECT_THAT(c, ElementsAre(0.1f, -INFINITY, 0, 3, 4, 0));
    // Stepping back by three from a + 3 would put 0.1 and -infinity into the second column; 3 and
    // 4 are expected there.
    conv84_(&two, &two, a + 3, &negative, b, &two);
    conv84_(&none, &two, a, &three, b, &two);
    EXPECT_THAT(b, ElementsAre(3, 4, 3, 4));
}

TEST(Conversions, AddInThePrecisionOfTheSum) {
    const float s[] = {1, 2, 9, 3, 4, 9}, half = 0.5, zero = 0;
    const double tiny = 0x1p-40, twice = 2;
    double d[] = {1, 1, 1, 1};
    // A sum formed in float would lose the 2^-40 beside 2.
    add48_(&two, &two, &tiny, s, &three, &twice, d, &two);
    EXPECT_THAT(d, ElementsAre(2 + tiny, 2 + 2 * tiny, 2 + 3 * tiny, 2 + 4 * tiny));
    float e[] = {7, NAN, 7, 7};
    // The zero factor still multiplies the old NaN, so NaN remains.
    add44_(&two, &two, &half, s, &three, &zero, e, &two);
    EXPECT_THAT(e, ElementsAre(0.5, IsNan(), 1.5, 2));
}

/*
 * Feeds PlayHost 150 bytes from each of up to 60 fixed seeds, so a fault comes back under the seed
 * it prints, and stops after three faults.
 */
#include "tests/fuzz/scene_host.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

// More seeds run with "scripts/fuzz.sh scenes".
TEST(SceneHost, NobodyLosesAnythingInRandomSequences)
{
    int faultCount = 0;
    for (unsigned seed = 1; seed <= 60 && faultCount < 3; ++seed) {
        std::mt19937 random(seed);
        std::vector<uint8_t> choices(150);
        for (uint8_t& choice : choices)
            choice = uint8_t(random());
        const std::string fault = PlayHost(choices);
        EXPECT_EQ(fault, "") << "seed " << seed;
        faultCount += !fault.empty();
    }
}

#include "nyxfilesdk/base/containers/id_map.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(IdMap, KeepsEveryIdWhileItGrows)
{
    // Ids that follow each other from 0 on, that differ in their high bits only, and negative ones.
    for (uint64_t step : {uint64_t(1), uint64_t(1) << 50, uint64_t(-16)}) {
        std::vector<int> values(1000);
        KIdMap<int> map;
        for (size_t i = 0; i < values.size(); ++i) {
            ASSERT_EQ(map.Find(i * step), nullptr);
            map[i * step] = &values[i];
        }
        map[7 * step] = nullptr;
        for (size_t i = 0; i < values.size(); ++i)
            ASSERT_EQ(map.Find(i * step), i == 7 ? nullptr : &values[i]) << step;
    }
}

#include "tests/fuzz/host.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

// Each file in findings/ once crashed, hung, leaked or took the memory. Its name or its first lines tell how.
TEST(Fuzzing, WhatItFoundIsMended)
{
    int count = 0;
    for (const auto& file : std::filesystem::directory_iterator("tests/fuzz/findings")) {
        const std::string bytes = (std::ostringstream() << std::ifstream(file.path()).rdbuf()).str();
        for (size_t way = 0; way < kHostWayCount; ++way)
            EXPECT_EQ(ImportAndUse(file.path().extension().string().substr(1), bytes, way), "")
                << file.path() << ", way " << way;
        ++count;
    }
    EXPECT_GT(count, 0);
}

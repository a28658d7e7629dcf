#pragma once

#include <span>
#include <string>

/// Small files with many equal things in them, which cost the square of their number wherever each thing is
/// looked for among all others.
struct KCostlyFile
{
    const char* name;
    const char* extension;
    int count; // with eight times as many, a reader that looks for each among all needs seconds
    std::string (*make)(int count);
};

std::span<const KCostlyFile> GetCostlyFiles();

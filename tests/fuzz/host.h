#pragma once

#include <string>
#include <string_view>

/// How many ways a host has to treat a file: what it reads it into, and in which formats it writes it again.
constexpr size_t kHostWayCount = 12;

/// Reads a file of these bytes, uses what it gets as a program would, writes that and reads it again. The
/// file may be refused. Returns what went wrong besides, or the empty text.
/// The extensions are those of the importer, "nyz" and "tif". Of "obj", what stands before the first form
/// feed is the material library "a.mtl".
std::string ImportAndUse(const std::string& extension, std::string_view bytes, size_t way);

#pragma once

#include <string>
#include <string_view>

/// How many ways a host has to treat a file: what it reads it into, and how it writes it again.
constexpr size_t kHostWayCount = 9;

/// Imports a file of these bytes, uses what it gets as a program would, writes that and reads it again. The
/// file may be refused. Returns what went wrong besides, or the empty text.
std::string ImportAndUse(std::string_view bytes, size_t way);
/// The same for an OBJ file. What stands before the first form feed is the material library "a.mtl".
std::string ImportObjAndUse(std::string_view bytes);
/// The same for a DXF file, whose size chooses what becomes a node.
std::string ImportDxfAndUse(std::string_view bytes);
/// The same for a VTS file, which is written again only when it has few frames.
std::string ImportVtsAndUse(std::string_view bytes);

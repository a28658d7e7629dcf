#pragma once

#include <cstdint>
#include <span>
#include <string>

/// Plays a host with three scenes: makes models, shares, moves, copies, saves, reads, clears and destroys as
/// the bytes tell. Beside the scenes stands a plain list of what each node must show. Returns the first thing
/// that is missing, with the steps that led there, or the empty text.
std::string PlayHost(std::span<const uint8_t> choices);

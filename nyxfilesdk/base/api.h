#pragma once

/// Marks what hosts link against; everything else stays hidden in the library.
#define NYXSDK_API __attribute__((visibility("default")))

#pragma once

// All that a host needs: every public header of the library.

#include "nyxfilesdk/base/allocation.h"

#pragma once

// All that a host needs: every public header of the library.

#include "nyxfilesdk/base/allocation.h"
#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/base/array.h"
#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/mutex.h"
#include "nyxfilesdk/base/number_text.h"
#include "nyxfilesdk/base/text.h"

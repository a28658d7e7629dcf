#pragma once

#include "nyxfilesdk/objects/class_id.h"

#include <map>
#include <string_view>
#include <utility>

namespace nyxsdk_cm_infra
{

/// Classes by their type and subtype in files.
using KNyxFileTypeIndex = std::map<std::pair<std::string_view, std::string_view>, kNyxClassId>;

/// What a manager holds.
struct KNyxSdkManagerImpl
{
    KNyxFileTypeIndex mFileTypes;
};

} // namespace nyxsdk_cm_infra

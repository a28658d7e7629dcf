#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/time/local_time.h"

#include <array>
#include <string>

namespace nyxsdk_cm_infra
{

// What ties the parts of a binary file to each other, and hides its password. Files hold the results, so none
// of the values behind them may ever change.

using KFieldMark = std::array<unsigned char, 16>;

/// Ends the footer of every section.
// clang-format off
constexpr KFieldMark kSectionEndMark = {0xa5, 0xc6, 0xf0, 0xce, 0x8c, 0xe4, 0x37, 0x6b, 0xcd, 0x2f, 0xa4, 0x7e, 0x2b, 0x98, 0x8b, 0x7a};
// clang-format on

/// The identity in a section's header.
KFieldMark CreateFileId(const kLocalTime& creationTime);
/// The check in the same section's footer.
KFieldMark CreateSourceCheck(const kLocalTime& creationTime);
/// Whether both come from this creation time.
bool TestSourceCheck(KFieldMark check, KFieldMark fileId, const kLocalTime& creationTime);

// The results may hold zero bytes.
std::string EncryptPasswordV1(std::string_view password);
std::string DecryptPasswordV1(std::string_view scrambled);

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/documents/document.h"

#include <map>
#include <string>
#include <vector>

namespace nyxsdk_cm_infra
{

/// All that a document or another object holds and refers to, as texts that depend on no address, id or format:
///     "Node arm | property Show | value" is "1"
/// Objects go by class and name; those that share both, by what they are connected into as well.
using KDescription = std::map<std::string, std::string>;
KDescription Describe(KNyxObject& object);

/// "subject: before => after" for each subject that differs; "none" stands for one that is not there. Where
/// nothing differs but the last digits of numbers, "~>" takes the place of "=>".
std::vector<std::string> FindDifferences(const KDescription& before, const KDescription& after);

/// What a format is known not to keep: a regular expression that such differences hold.
struct KKnownLoss
{
    const char* reason;
    const char* pattern;
};

/// The differences that no loss explains, a line each, and the losses that explain none.
std::string FindSurprises(const KDescription& before, const KDescription& after,
                          const std::vector<KKnownLoss>& losses = {});

} // namespace nyxsdk_cm_infra

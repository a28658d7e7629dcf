#pragma once

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

/// Names that other programs and formats refuse, in a form that they accept and that leads back:
///
///     "NYXASC032"      a blank, as any other byte by its three digits
///     "Arm_ncl1_3"     the third repetition of "Arm"
///     "Arm_ncl2_lu6"   "ARM": the second and the third letter in upper case ("ul": in lower case)
///
/// Each function changes the name and tells whether it did.
class NYXSDK_API KNyxRenamingStrategyUtilities
{
public:
    static constexpr const char* kDuplicateMark = "_ncl1_";

    /// Writes the bytes that are neither letters, digits nor allowed by their numbers. With alphaFirst a
    /// digit in front counts among them.
    static bool EncodeNonAlpha(KString& name, bool alphaFirst, const KString& allowed);
    static bool DecodeNonAlpha(KString& name);

    static bool EncodeDuplicate(KString& name, int number);
    /// Without a mark, removes a number in brackets: "Arm(12)".
    static bool DecodeDuplicate(KString& name);

    /// Writes the name as the reference and the letters whose case differs. False when more differs.
    static bool EncodeCaseInsensitive(KString& name, const KString& reference);
    static bool DecodeCaseInsensitive(KString& name);

private:
    friend class KNyxRenamingStrategy;

    /// The length without a number in brackets at the end: 3 for "Arm(12)". The whole length without brackets
    /// there, npos when they hold something else.
    static size_t FindEndWithoutNumber(std::string_view name);
};

/// Replaces text in front of a mark for the case of letters, which then counts the places behind it anew.
NYXSDK_API void ReplaceBeforeCaseMark(std::string& name, size_t begin, size_t length, std::string_view text);

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/utilities/renaming/format_renaming.h"

#include "nyxfilesdk/utilities/renaming/object_renaming.h"
#include "nyxfilesdk/utilities/renaming/renaming_marks.h"

namespace nyxsdk_cm_infra
{

namespace
{

using Marks = KNyxRenamingStrategyUtilities;

/// Lets a coder work on the current name, and passes its answer on.
template <class Coder, class... Arguments>
bool Apply(KName& name, Coder coder, const Arguments&... arguments)
{
    KString text(name.GetCurrentName());
    const bool isChanged = coder(text, arguments...);
    if (isChanged)
        name.SetCurrentName(text);
    return isChanged;
}

/// Objects without a name are numbered too, and must come back without one.
bool DecodeRepetition(KString& name)
{
    const std::string_view text = name, mark = Marks::kDuplicateMark;
    if (text.size() <= mark.size() || !text.starts_with(mark) ||
        !std::ranges::all_of(text.substr(mark.size()), IsAsciiDigit))
        return Marks::DecodeDuplicate(name);
    name.Empty();
    return true;
}

} // namespace

bool KNyxRenamingStrategyCommon::DecodeScene(KNyxScene* scene)
{
    return scene && RenameObjects(*scene, [this](KName& name) { return DecodeString(name); });
}

bool KNyxRenamingStrategyCommon::EncodeScene(KNyxScene* scene)
{
    return scene && RenameObjects(*scene, [this](KName& name) { return EncodeString(name); });
}

bool KNyxRenamingStrategyCommon::DecodeString(KName& name)
{
    const bool wasRepeated = Apply(name, DecodeRepetition);
    return Apply(name, Marks::DecodeCaseInsensitive) || wasRepeated;
}

bool KNyxRenamingStrategyCommon::EncodeString(KName& name)
{
    KString text(name.GetCurrentName());
    const bool isRepeated = mNames.Find(text, KUniqueNames::eExactCase);
    if (isRepeated) {
        text = mNames.AddNumbered(text, Marks::kDuplicateMark, KUniqueNames::eExactCase);
        name.SetCurrentName(text);
    } else {
        mNames.Add(text);
    }
    if (const int end = text.ReverseFind(mNameSpaceSymbol); end >= 0)
        name.SetNameSpace(text.Left(size_t(end)));
    return isRepeated;
}

bool KNyxRenamingStrategyGestalor::DecodeString(KName& name) { return Apply(name, DecodeRepetition); }

bool KNyxRenamingStrategyZarn::DecodeString(KName& name)
{
    Apply(name, Marks::DecodeNonAlpha);
    return Apply(name, DecodeRepetition);
}

bool KNyxRenamingStrategyZarn::EncodeString(KName& name)
{
    Apply(name, Marks::EncodeNonAlpha, /*alphaFirst*/ true, "_:");
    return KNyxRenamingStrategyCommon::EncodeString(name);
}

bool KNyxRenamingStrategyPelmo::DecodeString(KName& name)
{
    Apply(name, Marks::DecodeNonAlpha);
    return true;
}

bool KNyxRenamingStrategyPelmo::EncodeString(KName& name)
{
    Apply(name, Marks::EncodeNonAlpha, /*alphaFirst*/ false, "_.");
    return true;
}

} // namespace nyxsdk_cm_infra

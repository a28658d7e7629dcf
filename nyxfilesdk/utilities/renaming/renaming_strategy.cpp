/*
 * Renames one name at a time, towards the native format or back, as the mode says. Towards it, a
 * name first gets its final spelling, is then looked up among the names seen so far and marked
 * where it clashes. The result is recorded in turn, so it depends on the order of the calls. The
 * way back needs no record: it takes the marks off the name itself and then splits off the
 * namespace.
 */
#include "nyxfilesdk/utilities/renaming/renaming_strategy.h"

#include "nyxfilesdk/base/threads/thread_own.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/utilities/renaming/renaming_marks.h"

#include <span>
#include <string>

namespace nyxsdk_cm_infra
{

using Marks = KNyxRenamingStrategyUtilities;

bool KNyxRenamingStrategy::Rename(KName& name)
{
    return mMode == eToNYX ? RenameToNYX(name) : RenameFromNYX(name);
}

void KNyxRenamingStrategy::SetClashSoverType(EClashType type)
{
    if (type != mClashType)
        mNames.Clear();
    mClashType = type;
}

bool KNyxRenamingStrategy::RenameToNYX(KName& name)
{
    KString newName(name.GetCurrentName());
    ReplaceInSymbol(newName);
    if (mReplaceNonAlphaNum)
        ReplaceNonAlphaNum(newName, "_", true);
    if (mFirstNotNum && IsAsciiDigit(newName[0]))
        newName = KString("_") + newName;

    // Repetitions are looked up in exact case, so "ARM" after "Arm" is none of them.
    const auto comparison =
        mIsCaseSensitive || mClashType == eRepetitions ? KUniqueNames::eExactCase : KUniqueNames::eAnyCase;
    const char* clash = mNames.Find(newName, comparison);
    bool isMarked = false;
    bool isRepeated = clash;
    // "ARM" after "Arm" becomes "Arm_ncl2_lu6". A further "ARM" gets the same mark, is found in
    // the second search and ends as "Arm_ncl2_lu6_ncl1_1".
    if (clash && newName != clash) {
        isMarked = Marks::EncodeCaseInsensitive(newName, clash);
        isRepeated = mNames.Find(newName, comparison);
    }
    // With eCaseDifferences a repetition stays without a number.
    if (isRepeated && mClashType != eCaseDifferences) {
        newName = mNames.AddNumbered(newName, Marks::kDuplicateMark, comparison);
        isMarked = true;
    } else {
        mNames.Add(newName);
    }

    name.SetCurrentName(newName);
    const int end = newName.ReverseFind(GetSeparator());
    if (end >= 0)
        name.SetNameSpace(newName.Left(size_t(end)));
    return isMarked;
}

bool KNyxRenamingStrategy::RenameFromNYX(KName& name)
{
    KString oldName(name.GetCurrentName());
    ReplaceInSymbol(oldName);
    bool isMarked = false;
    // The view reads oldName's own text, so it can't be used once oldName is assigned below.
    const std::string_view text = oldName;
    const size_t mark = text.find(Marks::kDuplicateMark);
    if (mark != text.npos) {
        // Brackets with more than a number in them show that the mark is part of the name.
        const size_t end = Marks::FindEndWithoutNumber(text.substr(0, mark));
        // A name that begins with the mark stays whole, as nothing would be left of it.
        isMarked = end != text.npos && end > 0;
        if (isMarked)
            oldName = oldName.Left(end);
    }
    // The number was put on last, so it has to come off before the case mark is read.
    isMarked |= Marks::DecodeCaseInsensitive(oldName);

    mNameSpace.Empty();
    if (mReplaceNonAlphaNum)
        ReplaceNonAlphaNum(oldName, "_", false);
    if (!mNameSpace.IsEmpty()) {
        oldName = mNameSpace + mOutNameSpaceSymbol + oldName;
        name.SetNameSpace(mNameSpace);
    }
    name.SetCurrentName(oldName);
    return isMarked;
}

void KNyxRenamingStrategy::ReplaceInSymbol(KString& name) const
{
    const std::string_view in = mInNameSpaceSymbol;
    const std::string_view out = mOutNameSpaceSymbol;
    // An empty symbol would be found everywhere and be replaced without end.
    if (in.empty() || in == out)
        return;
    std::string text(name.View());
    // With "::" to become ":", the text ":::" first turns into "::", is searched again from the
    // same place and ends as ":".
    for (size_t found = 0; (found = text.find(in, found)) != text.npos;) {
        text.replace(found, in.size(), out);
        // What was put in may complete the symbol again, but a longer one could do so without end.
        found = out.size() > in.size() ? found + out.size() : found - std::min(found, in.size() - 1);
    }
    name = text;
}

KString& KNyxRenamingStrategy::ReplaceNonAlphaNum(KString& name, const char* replacement, bool wholeName)
{
    const char separator = GetSeparator();
    if (!wholeName) {
        const int end = name.ReverseFind(separator);
        mNameSpace = end >= 0 ? name.Left(size_t(end)) : KString();
        name = name.Mid(size_t(end + 1));
        // This call gets a whole name and thus doesn't split again.
        ReplaceNonAlphaNum(mNameSpace, replacement, true);
    }
    for (char& c : std::span(name.Buffer(), name.GetLen())) {
        if (!IsAsciiLetter(c) && !IsAsciiDigit(c) && c != separator)
            c = *replacement;
    }
    return name;
}

const char* KNyxRenamingStrategy::NoPrefixName(const char* name)
{
    return GetThreadOwn<KString, KNyxRenamingStrategy>() = KNyxObject::StripPrefix(name);
}

} // namespace nyxsdk_cm_infra

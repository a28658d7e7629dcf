/*
 * Turns a renaming mode into a row of settings and runs strategies with them over the objects of a
 * scene, then over its namespaces. Towards the native naming, a name passes one strategy for
 * differences in case and then one for repetitions; from it, a single strategy is enough.
 */
#include "nyxfilesdk/utilities/renaming/scene_renamer.h"

#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/renaming/object_renaming.h"
#include "nyxfilesdk/utilities/renaming/renaming_strategy.h"

namespace nyxsdk_cm_infra
{

namespace
{

struct KConversion
{
    // A row serves up to two modes: 3 runs the row of 1. Where there is only one, its number
    // stands twice.
    int mode, sameMode;
    bool fromNative, caseSensitive, replaceNonAlphaNum, firstNotNum;
    const char *inSymbol, *outSymbol;
    bool renameNameSpaces, removeNameSpaceMarks;
};

// clang-format off
constexpr KConversion kConversions[] = {
    // modes  from    case    replace first   in   out  rename  remove
    { 1,  3,  false,  false,  true,   false,  ":", ":", true,   false},
    { 2,  6,  false,  false,  true,   false,  ":", ":", false,  false},
    { 4,  4,  false,  true,   false,  false,  ":", ":", true,   false},
    { 7,  7,  true,   false,  true,   false,  ":", ":", false,  true},
    {10, 10,  false,  true,   true,   false,  ".", ":", false,  true},
    {11, 11,  true,   false,  true,   false,  ":", ".", true,   false},
    {12, 12,  false,  true,   false,  false,  ":", ":", false,  false},
    {13, 13,  true,   true,   false,  false,  ":", ":", false,  true},
    {16, 16,  false,  true,   true,   false,  ":", ":", false,  false},
    {17, 17,  false,  true,   true,   true,   ":", "_", false,  true},
};
// clang-format on

} // namespace

void KNyxSceneRenamer::RenameFor(ERenamingMode mode)
{
    // No mode stands in two rows, so at most one conversion runs. A mode without a row leaves the
    // scene as it is.
    for (const KConversion& row : kConversions) {
        if (mode == row.mode || mode == row.sameMode)
            ResolveNameClashing(row.fromNative, false, row.caseSensitive, row.replaceNonAlphaNum,
                                row.firstNotNum, row.inSymbol, row.outSymbol, row.renameNameSpaces,
                                row.removeNameSpaceMarks);
    }
}

void KNyxSceneRenamer::ResolveNameClashing(bool fromNative, bool, bool caseSensitive, bool replaceNonAlphaNum,
                                           bool firstNotNum, KString inSymbol, KString outSymbol,
                                           bool renameUnparentNameSpaces, bool removeNameSpaceClashMarks)
{
    if (!mScene)
        return;
    using Strategy = KNyxRenamingStrategy;
    Strategy strategy(fromNative ? Strategy::eFromNYX : Strategy::eToNYX);
    strategy.SetCaseSensibility(caseSensitive);
    strategy.SetInNameSpaceSymbol(inSymbol);
    strategy.SetOutNameSpaceSymbol(outSymbol);
    strategy.SetReplaceNonAlphaNum(replaceNonAlphaNum);
    strategy.SetFirstNotNum(firstNotNum);

    if (fromNative) {
        RenameObjects(*mScene, [&](KName& name) { return strategy.Rename(name); });
    } else {
        // Each name passes two strategies: the marks of the first may make repetitions for the second.
        Strategy cases = strategy, repetitions = strategy;
        // With "Arm", "ARM", "ARM", the first strategy gives "Arm" and twice "Arm_ncl2_lu6"; the
        // second makes the last one "Arm_ncl2_lu6_ncl1_1". The namespace is emptied in between
        // because a strategy sets it only for a name with a separator, and an old one would stay.
        // The result tells only about the second strategy.
        auto rename = [&](KName& name) {
            cases.Rename(name);
            name.SetNameSpace("");
            return repetitions.Rename(name);
        };
        // The strategy copied here never sees a name itself, so each assignment empties the
        // records as well. It also sets the types of clashes: before the first run, both copies
        // still have eAllClashes.
        RenameObjects(*mScene, rename, [&] {
            (cases = strategy).SetClashSoverType(Strategy::eCaseDifferences);
            (repetitions = strategy).SetClashSoverType(Strategy::eRepetitions);
        });
    }

    // The namespaces come after the names, which by now hold the outgoing symbol. The strategy
    // with the same settings handles them.
    KNyxNode* root = mScene->GetRootNode();
    if (root && renameUnparentNameSpaces)
        strategy.RenameUnparentNameSpace(root, true);
    if (root && removeNameSpaceClashMarks)
        strategy.RemoveImportNameSpaceClash(root);
}

} // namespace nyxsdk_cm_infra

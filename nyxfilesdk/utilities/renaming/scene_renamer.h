#pragma once

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

class KNyxScene;

/// Renames the objects of a scene between the native naming and that of another program or format.
class NYXSDK_API KNyxSceneRenamer
{
public:
    /// One conversion each, from 1 to 17. Only those that this library uses itself have names.
    enum ERenamingMode : int {
        eLettersAndDigits = 1,
        eNoRenaming = 5,
        eLettersAndDigitsByCase = 16, // "Arm" and "ARM" are two names
    };

    explicit KNyxSceneRenamer(KNyxScene* scene) : mScene(scene) {}
    virtual ~KNyxSceneRenamer() = default;

    /// The modes 5, 8, 9, 14 and 15 change nothing.
    void RenameFor(ERenamingMode mode);
    /// Runs a KNyxRenamingStrategy with these settings over the scene. Towards the native naming, names
    /// become unique among the nodes, among the materials, and so on. The second argument changes nothing.
    void ResolveNameClashing(bool fromNative, bool, bool caseSensitive, bool replaceNonAlphaNum,
                             bool firstNotNum, KString inSymbol, KString outSymbol,
                             bool renameUnparentNameSpaces, bool removeNameSpaceClashMarks);

private:
    KNyxScene* mScene;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/scene/characters/character_nodes.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// Describes all settings of a character solver, in the solver's own names and units. Unlike the properties
/// of a character, some of them follow others by themselves.
class NYXSDK_API KFilterSetInfo
{
public:
    static constexpr int kCount = 177;

    /// What the mode of a setting means.
    enum EKind : int {
        ePlain,       // nothing
        eSwitched,    // 0 off, else on
        eOffAutoUser, // 0 off, 1 automatic, 2 the user's own value
        eAutoUser,    // 0 automatic, 1 the user's own value
    };

    struct KParam
    {
        const char* mName;
        int mParent; // the setting that this one follows or depends on; -1 for none
        EKind mKind;
        kCharacterPropertyUnit mUnit;
        float mMin, mMax; // of an automatic value
        bool mInvert;     // an automatic value falls while the parent's rises
        bool mFlag;       // of no meaning here
        int mDefaultMode;
        float mDefaultValue;
    };

    /// -1 for an unknown name.
    int ParamIndexByName(const char* name) const;

    KParam mParams[kCount];
};

/// The table that the library uses. Percents go up to 100 in it.
NYXSDK_API KFilterSetInfo* GetFilterSetInfo();

/// A value and a mode for each setting of a character solver. New ones are the defaults.
class NYXSDK_API KFilterSetBase
{
public:
    struct KParam
    {
        int mMode;
        double mValue;
    };

    KFilterSetBase();
    void Copy(const KFilterSetBase* other) { *this = *other; }

    // For a number that no setting has: not automatic, not active, no factor.

    /// Whether the setting follows its parent.
    bool IsParamAuto(int index) const;
    /// Whether the setting and all above it are on. True for -1, which is above the topmost ones.
    bool IsParamActive(int index) const;
    /// Where the value lies between 0 and 1; -1 when it has no such place.
    double GetParamFact(int index) const;
    /// Gives all automatic settings their values.
    void AutomaticParamSetup();

    KParam mParams[KFilterSetInfo::kCount];
};

} // namespace nyxsdk_cm_infra

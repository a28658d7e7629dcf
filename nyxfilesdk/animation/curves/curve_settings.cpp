/*
 * Holds the curve settings and the current time warp set in static variables, reached only through
 * free functions. Changing a setting also raises the edit stamp, while installing a set does not.
 * The two time warp lookups read whatever set was installed last, so it has to be installed before
 * they can find anything. The axis alignment function stands apart and uses none of this state.
 */
#include "nyxfilesdk/animation/curves/curve_settings.h"

#include "nyxfilesdk/base/containers/sorted_pairs.h"
#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/math/vector.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

// Makes one variable with its getter and setter. The setter stores first and then raises the
// stamp, even when the new value equals the old one.
#define CURVE_SETTING(type, name, initial)                                                                   \
    static type g##name = initial;                                                                           \
    type KFCURVE_Get##name() { return g##name; }                                                             \
    void KFCURVE_Set##name(type value)                                                                       \
    {                                                                                                        \
        g##name = value;                                                                                     \
        RaiseEditStamp();                                                                                    \
    }

// clang-format off
CURVE_SETTING(KTime,  PlotPeriod,                                 KTime::kTicksPerSecond / 30)
CURVE_SETTING(int,    RotationFilterToApply,                      2)
CURVE_SETTING(double, RotationFilterUnrollQuality,                0.25)
CURVE_SETTING(bool,   RotationFilterUnrollTestForPath,            false)
CURVE_SETTING(bool,   UseConstantKeyReducer,                      true)
CURVE_SETTING(double, UseConstantKeyReducerTranslationThreshold,  5e-13)
CURVE_SETTING(double, UseConstantKeyReducerRotationThreshold,     0.0005)
CURVE_SETTING(double, UseConstantKeyReducerScalingThreshold,      5e-13)
CURVE_SETTING(double, UseConstantKeyReducerDefaultThreshold,      5e-13)
CURVE_SETTING(bool,   UseConstantKeyReducerOnDevices,             true)
CURVE_SETTING(bool,   ConstantKeyReducerKeepOneKey,               true)
CURVE_SETTING(bool,   PlotOnFrame,                                true)
CURVE_SETTING(bool,   PlotTranslationOnRootOnly,                  false)
CURVE_SETTING(bool,   PreciseTimeDiscontinuities,                 false)
CURVE_SETTING(bool,   TCB4051EvalMode,                            false)
// clang-format on

static KSet* gTimeWarps = nullptr;

// Only the pointer is kept, and the former set is not deleted. Null makes both lookups below fail.
void KFCurve_SetTWSet(KSet* set) { gTimeWarps = set; }

KFCurveNode* KFCurve_FindTWFromNickNumber(int number)
{
    // The set stores nodes as integers, hence the cast. A negative number is widened with its
    // sign: -1 becomes the key 2^64 - 1, which the reverse lookup narrows to -1 again.
    return gTimeWarps ? reinterpret_cast<KFCurveNode*>(gTimeWarps->Get(uint64_t(number))) : nullptr;
}

bool KFCurve_FindNickNumberFromTW(int& number, KFCurveNode* node)
{
    // A null node or set ends the loop before its first pass. If several numbers hold the same
    // node, the lowest index wins.
    for (int i = 0; node && gTimeWarps && i < gTimeWarps->GetCount(); ++i) {
        uint64_t key;
        if (gTimeWarps->GetFromIndex(i, &key) == reinterpret_cast<uint64_t>(node)) {
            number = int(key);
            return true;
        }
    }
    return false;
}

bool AxisAlignmentInEulerAngle(double* origin, double* first, double* second, double* angles)
{
    auto vector = [](const double* v) { return KNyxVector4(v[0], v[1], v[2]); };
    KNyxVector4 result;
    KNyxVector4::AxisAlignmentInEulerAngle(vector(origin), vector(first), vector(second), result);
    // The inputs were copied into vectors, so the output may be the same array as one of them. It
    // needs room for three values; the fourth component is dropped.
    std::copy_n(static_cast<double*>(result), 3, angles);
    return true;
}

// Callers still evaluate the arguments they pass.
void KTrace(const char*, ...) {}

} // namespace nyxsdk_cm_infra

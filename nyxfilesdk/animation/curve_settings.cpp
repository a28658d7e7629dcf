/*
 * Holds the process-wide curve settings, each a variable private to this file that is reached
 * through a getter and a setter made by one macro.
 */
#include "nyxfilesdk/animation/curve_settings.h"

namespace nyxsdk_cm_infra
{

// The name is pasted into three identifiers: PlotPeriod gives gPlotPeriod, KFCURVE_GetPlotPeriod
// and KFCURVE_SetPlotPeriod, so renaming an entry or changing its type changes the functions that
// callers use. A setter stores the value as given, with no range check and no notice to existing
// curves. The initial value holds until the first set; for the plot period it is a thirtieth of a
// second in ticks.
#define CURVE_SETTING(type, name, initial)                                                                   \
    static type g##name = initial;                                                                           \
    type KFCURVE_Get##name() { return g##name; }                                                             \
    void KFCURVE_Set##name(type value) { g##name = value; }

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

} // namespace nyxsdk_cm_infra

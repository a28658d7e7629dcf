#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/base/time/time_value.h"

namespace nyxsdk_cm_infra
{

class KFCurveNode;
class KSet;

// Settings of the whole process: change them from one thread. Those without a comment are for hosts; the
// library does not read them.

/// The time between keys where layers and time warps are baked, as for COLLADA and files of version 7: 1/30
/// s, or what a host with another frame rate sets.
NYXSDK_API KTime KFCURVE_GetPlotPeriod();
NYXSDK_API void KFCURVE_SetPlotPeriod(KTime period);

/// What follows that baking: 1 removes gimbal flips, 2 unrolls rotations, other values do nothing.
NYXSDK_API int KFCURVE_GetRotationFilterToApply();
NYXSDK_API void KFCURVE_SetRotationFilterToApply(int filter);
/// Applies that filter to the node of a rotation.
NYXSDK_API void KFCURVE_ApplyRotationFilter(KFCurveNode* node, KTime start, KTime stop);

// What an unroll filter starts with.
NYXSDK_API double KFCURVE_GetRotationFilterUnrollQuality();
NYXSDK_API void KFCURVE_SetRotationFilterUnrollQuality(double quality);
NYXSDK_API bool KFCURVE_GetRotationFilterUnrollTestForPath();
NYXSDK_API void KFCURVE_SetRotationFilterUnrollTestForPath(bool test);

/// Whether baked curves lose keys that change nothing.
NYXSDK_API bool KFCURVE_GetUseConstantKeyReducer();
NYXSDK_API void KFCURVE_SetUseConstantKeyReducer(bool use);

NYXSDK_API double KFCURVE_GetUseConstantKeyReducerTranslationThreshold();
NYXSDK_API void KFCURVE_SetUseConstantKeyReducerTranslationThreshold(double threshold);
NYXSDK_API double KFCURVE_GetUseConstantKeyReducerRotationThreshold();
NYXSDK_API void KFCURVE_SetUseConstantKeyReducerRotationThreshold(double threshold);
NYXSDK_API double KFCURVE_GetUseConstantKeyReducerScalingThreshold();
NYXSDK_API void KFCURVE_SetUseConstantKeyReducerScalingThreshold(double threshold);
NYXSDK_API double KFCURVE_GetUseConstantKeyReducerDefaultThreshold();
NYXSDK_API void KFCURVE_SetUseConstantKeyReducerDefaultThreshold(double threshold);
NYXSDK_API bool KFCURVE_GetUseConstantKeyReducerOnDevices();
NYXSDK_API void KFCURVE_SetUseConstantKeyReducerOnDevices(bool use);
NYXSDK_API bool KFCURVE_GetConstantKeyReducerKeepOneKey();
NYXSDK_API void KFCURVE_SetConstantKeyReducerKeepOneKey(bool keep);
NYXSDK_API bool KFCURVE_GetPlotOnFrame();
NYXSDK_API void KFCURVE_SetPlotOnFrame(bool onFrame);
NYXSDK_API bool KFCURVE_GetPlotTranslationOnRootOnly();
NYXSDK_API void KFCURVE_SetPlotTranslationOnRootOnly(bool rootOnly);
NYXSDK_API bool KFCURVE_GetPreciseTimeDiscontinuities();
NYXSDK_API void KFCURVE_SetPreciseTimeDiscontinuities(bool precise);

/// Whether the left slope of a TCB key is its right one, as older versions had it.
NYXSDK_API bool KFCURVE_GetTCB4051EvalMode();
NYXSDK_API void KFCURVE_SetTCB4051EvalMode(bool older);

// The time warps of the process by their numbers, as files store them. The set belongs to the code that
// installs it, and is to be taken away before the nodes end.

NYXSDK_API void KFCurve_SetTWSet(KSet* set);
/// Null for a number that the set lacks.
NYXSDK_API KFCurveNode* KFCurve_FindTWFromNickNumber(int number);
/// Leaves the number as it is when the set lacks the node.
NYXSDK_API bool KFCurve_FindNickNumberFromTW(int& number, KFCurveNode* node);

/// Gives the angles that turn the direction from the origin to the first point into that to the second one.
NYXSDK_API bool AxisAlignmentInEulerAngle(double* origin, double* first, double* second, double* angles);

/// Does nothing.
NYXSDK_API void KTrace(const char* message, ...);

} // namespace nyxsdk_cm_infra

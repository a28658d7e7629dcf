#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

class KFCurve;

// Three ways to tell how a curve passes through a cubic key: by the slopes on both sides (Bezier), by
// automatic parameters that count in percent between the slopes toLeft and toRight of the two segments that
// meet there, and by tension, continuity and bias. The results come first. A slope too small to matter is set
// to 0 on its way to a parameter.

NYXSDK_API void KFCURVE_ComputeLeftBezierFromAuto(double& left, double leftAuto, double toLeft,
                                                  double toRight);
NYXSDK_API void KFCURVE_ComputeRightBezierFromAuto(double& right, double rightAuto, double toLeft,
                                                   double toRight);
NYXSDK_API void KFCURVE_ComputeLeftAutoFromBezier(double& leftAuto, double& left, double toLeft,
                                                  double toRight);
NYXSDK_API void KFCURVE_ComputeRightAutoFromBezier(double& rightAuto, double& right, double toLeft,
                                                   double toRight);
NYXSDK_API void KFCURVE_ComputeBezierFromAuto(double& left, double& right, double leftAuto, double rightAuto,
                                              double toLeft, double toRight);
NYXSDK_API void KFCURVE_ComputeAutoFromBezier(double& leftAuto, double& rightAuto, double& left,
                                              double& right, double toLeft, double toRight);

/// The slopes of the segments before and after a key. At an end of the curve, and beside a jump, both are
/// that of its only segment; a key that stands alone has 0.
NYXSDK_API void KFCURVE_ComputeToLeftAndToRight(double& toLeft, double& toRight, const KFCurve* curve,
                                                int keyIndex);

// The same for a key of a curve. A curve without keys gives 0.
NYXSDK_API void KFCURVE_ComputeLeftBezierFromAutoForKey(double& left, double leftAuto, const KFCurve* curve,
                                                        int keyIndex);
NYXSDK_API void KFCURVE_ComputeRightBezierFromAutoForKey(double& right, double rightAuto,
                                                         const KFCurve* curve, int keyIndex);
NYXSDK_API void KFCURVE_ComputeLeftAutoFromBezierForKey(double& leftAuto, double& left, const KFCurve* curve,
                                                        int keyIndex);
NYXSDK_API void KFCURVE_ComputeRightAutoFromBezierForKey(double& rightAuto, double& right,
                                                         const KFCurve* curve, int keyIndex);
NYXSDK_API void KFCURVE_ComputeBezierFromAutoForKey(double& left, double& right, double leftAuto,
                                                    double rightAuto, const KFCurve* curve, int keyIndex);
NYXSDK_API void KFCURVE_ComputeAutoFromBezierForKey(double& leftAuto, double& rightAuto, double& left,
                                                    double& right, const KFCurve* curve, int keyIndex);

/// The tension, unless it is 1, is kept where the slopes allow it.
NYXSDK_API void KFCURVE_ComputeTCBFromBezierForKey(double& tension, double& continuity, double& bias,
                                                   double left, double right, const KFCurve* curve,
                                                   int keyIndex);

} // namespace nyxsdk_cm_infra

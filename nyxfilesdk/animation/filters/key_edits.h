#pragma once

#include "nyxfilesdk/animation/curves/curve.h"

#include <vector>

// Steps that several filters share.

namespace nyxsdk_cm_infra
{

class KFCurveNode;

/// Moves a time up to the next multiple of the period. Times before the end of the first period stay.
KTime SnapToPeriod(KTime time, KTime period);

/// Scales the slopes that the user set on both sides of a key. Other tangents follow the values.
void ScaleUserSlopes(KFCurve& curve, int index, float factor);

/// Where two keys have one time, moves the first of them a tick back.
void SeparateJumps(KFCurve& curve);

/// Deletes all keys but those of these rising indexes, in one pass. They keep their tangents.
void KeepKeys(KFCurve& curve, const std::vector<int>& indexes);

/// The curves of the channels "X", "Y" and "Z". False when one is missing.
bool GetAxisCurves(const KFCurveNode& node, KFCurve** curves);

} // namespace nyxsdk_cm_infra

#pragma once

namespace nyxsdk_cm_infra
{

class KFCurve;
class KFCurveKey;
class KTime;

/// The slope of the straight line from a key to the next one; 0 along a jump.
double GetSegmentSlope(const KFCurve& curve, int keyIndex);
/// The slope that tension, continuity and bias give the right side of a key; with the opposite continuity,
/// that of its left side.
double GetTCBSlope(const KFCurve& curve, int keyIndex, double tension, double continuity, double bias);
/// The slope that a TCB key's numbers give the left side of the key at the index.
float GetLeftTCBSlope(const KFCurve& curve, int keyIndex, const KFCurveKey& key);

/// Gives a key cubic tangents of the user's, with the slopes that it has.
void FixSlopes(KFCurve& curve, int index, unsigned tangentMode);

/// Whether a curve jumps between two keys, since they are as close as files that round times can hold them.
bool IsJump(KTime before, KTime after);

} // namespace nyxsdk_cm_infra

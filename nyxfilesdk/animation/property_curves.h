#pragma once

#include "nyxfilesdk/objects/properties/property.h"

#include <vector>

// Changes of all curves that animate a property: those in the takes of its object and those in the layers of
// animation stacks. Curves and curve nodes that also animate something else are replaced by copies first.

namespace nyxsdk_cm_infra
{

class KFCurve;
class KFCurveNode;

/// Multiplies the values of one component of a vector, 0 to 2, or with -1 of all that the property has.
/// Layers whose values are factors for those below them stay as they are.
void ScaleCurves(const KNyxProperty& property, double factor, int component = -1);

/// Gives each component of a vector the curves of the component that is named for it.
void ExchangeCurves(const KNyxProperty& property, const int (&sources)[3]);

/// Only replaces shared curves and curve nodes by copies.
void UnshareCurves(const KNyxProperty& property);

/// How far a value may lie from another one that it repeats, as a part of it: curves have floats, and texts
/// of other programs six digits.
inline constexpr double kPrecisionOfCurves = 5e-7, kPrecisionOfTexts = 1e-5;

/// The curves of the property's channel in a take that have no keys and another value than the property. A
/// file holds what each clip shows, so these curves get a key while it is written: at the first key of the
/// clip, or at 0.
std::vector<KFCurve*> FindPoses(const KFCurveNode& channel, const KNyxProperty& property, double precision);

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/properties/property.h"

#include <optional>
#include <set>
#include <string>
#include <vector>

// Changes of all curves that animate a property: those in the takes of its object and those in the layers of
// animation stacks. Curves and curve nodes that also animate something else are replaced by copies first.

namespace nyxsdk_cm_infra
{

class KFCurve;
class KFCurveNode;
class KNyxTakeNode;

/// Multiplies the values of one component of a vector, 0 to 2, or with -1 of all that the property has.
/// Layers whose values are factors for those below them stay as they are.
void ScaleCurves(const KNyxProperty& property, double factor, int component = -1);

/// Gives each component of a vector the curves of the component that is named for it.
void ExchangeCurves(const KNyxProperty& property, const int (&sources)[3]);

/// Only makes those copies.
void UnshareCurves(const KNyxProperty& property);

/// How far a value may lie from another one that it repeats, as a part of it: curves have floats, and texts
/// of other programs six digits.
inline constexpr double kPrecisionOfCurves = 5e-7, kPrecisionOfTexts = 1e-5;

/// Whether the take has keys for the property, or another value that was set for it.
bool HasOwnValue(const KNyxTakeNode& take, const KNyxProperty& property, double precision);

/// Whether the property belongs to an instance and has the value of the original, and no keys in the take. A
/// pose there may still be its own.
bool FollowsOriginal(const KNyxProperty& property, const KNyxTakeNode& take);

/// Whether the channel of an instance has no pose of its own: it has what that of the original has, or
/// follows the property.
bool RepeatsValues(const KFCurveNode& channel, const KFCurveNode& original);

/// A property that the takes of its object may animate, with what holds for all of them.
struct KTakeProperty
{
    /// Whether any take but the default one has a value of its own.
    bool Differs() const;
    /// Whether the stack of that name animates the property.
    bool HasStackKeys(const char* takeName) const;

    KNyxProperty mProperty;
    // Both once asked for:
    mutable std::optional<bool> mDiffers = {};
    mutable std::optional<std::set<std::string, std::less<>>> mStacks = {};
};
std::vector<KTakeProperty> ListTakeProperties(const KNyxObject& object);

/// The curves without keys whose values don't follow the property: the last keys left them, or they were set
/// for this take.
std::vector<KFCurve*> FindHeldValues(const KNyxTakeNode& take, const KTakeProperty& animated);
/// Gives these a key: where the object has its first one or, without any, at the start. Else files would lack
/// them.
void KeyHeldValues(const KNyxTakeNode& take, const KTakeProperty& animated, KTime start);

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

class KNyxNode;
class KNyxScene;

/// A unit of length: the centimetres in one unit, and a factor for the scaling of a scene's top-level nodes.
class NYXSDK_API KNyxSystemUnit
{
public:
    /// What a conversion does beside what it always does.
    struct KNyxUnitConversionOptions
    {
        bool mAdjustLightIntensity;  // of animated lights that lose intensity with the distance
        bool mConvertRrsDescendants; // which don't take over the scaling of their parents
    };
    static const KNyxUnitConversionOptions DefaultConversionOptions;

    /// A multiplier other than 1 is stored times the scale factor.
    constexpr KNyxSystemUnit(double scaleFactor, double multiplier)
        : mScaleFactor(scaleFactor), mMultiplier(multiplier == 1.0 ? 1.0 : scaleFactor * multiplier)
    {}

    double GetScaleFactor() const { return mScaleFactor; }
    double GetMultiplier() const { return mMultiplier; }

    /// "mm" or "millimeter"; "custom unit" for a unit that is not predefined.
    KString GetScaleFactorAsString(bool abbreviated) const;
    /// "Millimeters"; "Custom unit" for a unit that is not predefined.
    KString GetScaleFactorAsString_Plurial() const;

    /// The factor that turns a length in this unit into one in the target unit.
    double GetConversionFactorTo(const KNyxSystemUnit& target) const;
    /// The factor that turns a length in the source unit into one in this unit.
    double GetConversionFactorFrom(const KNyxSystemUnit& source) const
    {
        return source.GetConversionFactorTo(*this);
    }

    // Conversions of everything in a scene to this unit. It keeps its real size. Nothing happens when the
    // scene has the unit already, or when one of the two can't be a unit.

    void ConvertScene(KNyxScene* scene,
                      const KNyxUnitConversionOptions& options = DefaultConversionOptions) const;
    /// Leaves the nodes as they are and scales the one above them, which KNyxRootNodeUtility has put there.
    void ConvertScene(KNyxScene* scene, KNyxNode* nyxRoot,
                      const KNyxUnitConversionOptions& options = DefaultConversionOptions) const;
    /// Converts what is below a node.
    void ConvertChildren(KNyxNode* node, const KNyxSystemUnit& source,
                         const KNyxUnitConversionOptions& options = DefaultConversionOptions) const;

    /// Within 1e-6 in both numbers.
    friend bool operator==(const KNyxSystemUnit& a, const KNyxSystemUnit& b)
    {
        return std::abs(a.mScaleFactor - b.mScaleFactor) <= 1e-6 &&
               std::abs(a.mMultiplier - b.mMultiplier) <= 1e-6;
    }

    static const KNyxSystemUnit mm;
    static const KNyxSystemUnit cm;
    static const KNyxSystemUnit dm;
    static const KNyxSystemUnit m;
    static const KNyxSystemUnit km;
    static const KNyxSystemUnit Inch;
    static const KNyxSystemUnit Foot;
    static const KNyxSystemUnit Mile;
    static const KNyxSystemUnit Yard;
    /// The nine units in the order mm, cm, dm, m, km, Inch, Foot, Yard, Mile.
    static const KNyxSystemUnit* const sPredefinedUnits;

private:
    friend class nyxDistance;
    /// The unit that any spelling of its name or abbreviation stands for; centimetres for an unknown name.
    static const KNyxSystemUnit& FromName(std::string_view name);

    double mScaleFactor;
    double mMultiplier;
};

inline constexpr KNyxSystemUnit::KNyxUnitConversionOptions KNyxSystemUnit::DefaultConversionOptions{true,
                                                                                                    true};
inline constexpr KNyxSystemUnit KNyxSystemUnit::mm(0.1, 1.0);
inline constexpr KNyxSystemUnit KNyxSystemUnit::cm(1.0, 1.0);
inline constexpr KNyxSystemUnit KNyxSystemUnit::dm(10.0, 1.0);
inline constexpr KNyxSystemUnit KNyxSystemUnit::m(100.0, 1.0);
inline constexpr KNyxSystemUnit KNyxSystemUnit::km(100000.0, 1.0);
inline constexpr KNyxSystemUnit KNyxSystemUnit::Inch(2.54, 1.0);
inline constexpr KNyxSystemUnit KNyxSystemUnit::Foot(30.48, 1.0);
inline constexpr KNyxSystemUnit KNyxSystemUnit::Mile(160934.721869444, 1.0);
inline constexpr KNyxSystemUnit KNyxSystemUnit::Yard(91.44, 1.0);

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/time/time_value.h"

// Plotting turns the layers of a curve node into plain keys.

namespace nyxsdk_cm_infra
{

class KFCurve;
class KFCurveNode;

/// A smart plot keeps keys only where the layers have theirs, and refines these by the samples.
class NYXSDK_API KSmartPlotOptions
{
public:
    bool mUseSmartPlot = false;
    bool mBreakTangents = true;
    double mBreakTangentThreshold = 1;
    KTime mKeyTimeOffset = KTime::kTicksPerSecond / 120; // of the further samples around each key
    bool mIncreaseFidelity = true;
    double mFidelityThreshold = 0.25;
    bool mFidelityBreakTangents = true;
    int mFidelitySubdivisions = 2;
    bool mSpareFlag = true; // for hosts
    bool mKeepAllSamples = false;
};

/// For hosts that merge layers; the library does not read it.
class NYXSDK_API KMergeLayerOptions
{
public:
    KTime mStart = KTIME_MINUS_INFINITY;
    KTime mStop = KTIME_PLUS_INFINITY;
    KTime mPlotPeriod = KTime::kTicksPerSecond / 30;
    KSmartPlotOptions mSmartPlotOptions;
};

/// What follows the sampling. Of each pair, the second goes before the first.
enum KFCurvePlotFlags : unsigned int {
    ePlotRemovesLayers = 2, // those of the list; the base loses its keys
    ePlotResetsLayers = 4,  // over the span; without a list, all but the one that gets the result
    ePlotReplacesCurves = 16,
    ePlotReplacesSpan = 8,
};

/// Samples the total of the node's layers, or of those whose ids are listed in rising order. With a source,
/// the samples are what the layer of the id has to hold for the total to be the source's value. The last
/// sample lies after the stop. The result goes to the destination or else, as the flags say, to the layer of
/// the id; other layers and the time warp stay unless the flags remove them.
///
/// An infinite end is that of the node's keys. Nothing changes for a reversed span, a period of 0 or less, or
/// more samples than there is room for.
NYXSDK_API void KFCurve_PlotInLayers(KFCurveNode* node, KArrayTemplate<int>* layerIds, int layerId,
                                     unsigned int flags, KTime start, KTime stop, KTime period,
                                     KFCurveNode* destination = nullptr, KFCurveNode* source = nullptr,
                                     bool useTimeWarp = true, KSmartPlotOptions* options = nullptr);

/// For a source with constant keys alone: adds such keys with the total of its layers to the destination.
NYXSDK_API void KFCURVE_ConstantCurveMerge(KFCurveNode* destination, KFCurveNode* source, KTime start,
                                           KTime stop);
/// Whether there are keys, and each has one of the interpolations of the mask.
NYXSDK_API bool KFCURVE_IsAllSameInterpolation(KFCurveNode* node, unsigned int interpolation,
                                               bool includeLayers);

// These bring the curves of the target closer to those of a reference of the same build.

/// Gives a key the slopes that the reference has within the offset, where its own differ by more than the
/// threshold.
NYXSDK_API void KFCURVE_BreakTangents(KFCurveNode* target, KFCurveNode* reference, KTime offset,
                                      double threshold);
/// Divides the way from key to key, again and again, and adds keys where the values differ by more than the
/// threshold. With syncSiblings the other channels get keys there too; a node with a curve of its own takes
/// them from the lists.
NYXSDK_API void KFCURVE_IncreaseFidelity(KFCurveNode* target, KFCurveNode* reference, double threshold,
                                         int subdivisions, bool breakTangents, KTime offset,
                                         double breakThreshold, bool syncSiblings = false,
                                         KArrayTemplate<KFCurve*>* siblingTargets = nullptr,
                                         KArrayTemplate<KFCurve*>* siblingReferences = nullptr);

} // namespace nyxsdk_cm_infra

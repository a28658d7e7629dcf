#pragma once

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <vector>

namespace nyxsdk_cm_infra
{

/// The data type of a part of the local transform: "T", "R" or "S". Null for any other text.
KDataType* GetTransformType(std::string_view letter);

/// Whether a channel has neither a curve nor channels below it.
inline bool IsEmptyChannel(const KFCurveNode& node) { return !node.FCurveGet() && node.GetCount() == 0; }

/// Lets the values of a layer act on those of the layers before it.
void CombineLayerValues(int layerType, int rotationOrder, double* values, const double* layer, int count);

/// Room for the values of a node, and for a quaternion at least. It starts with values that change nothing.
class KChannelValues
{
public:
    explicit KChannelValues(const KFCurveNode& node)
    {
        if (int count = node.GetValueCount(); count > int(std::size(mFew)))
            mMany.resize(size_t(count));
        node.GetZeroValues(*this);
    }
    operator double*() { return mMany.empty() ? mFew : mMany.data(); }
    size_t GetSize() const { return std::max(std::size(mFew), mMany.size()); }

private:
    double mFew[16] = {};
    std::vector<double> mMany;
};

/// Calls the function for the chosen curves of a tree, with those of all layers if asked to.
template <class Function>
void ForEachCurve(const KFCurveNode& node, const bool* channels, bool withLayers, const Function& function)
{
    for (const KFCurveNode* layer = &node; layer; layer = withLayers ? layer->LayerGet() : nullptr) {
        if (KFCurve* curve = layer->FCurveGet(); curve && (!channels || channels[0]))
            function(*curve);
        for (int i = 0; i < layer->GetCount(); ++i)
            ForEachCurve(*layer->Get(i), channels ? channels + i : nullptr, withLayers, function);
    }
}

/// Calls the function for each curve of a tree with its place among the values. Returns the position behind
/// them.
template <class Value, class Function>
Value* ForEachValue(const KFCurveNode& node, Value* values, const Function& function)
{
    if (KFCurve* curve = node.FCurveGet())
        function(*curve, *values++);
    for (int i = 0; i < node.GetCount(); ++i) {
        // A channel that is empty keeps a place.
        values = std::max(values + 1, ForEachValue(*node.Get(i), values, function));
    }
    return values;
}

} // namespace nyxsdk_cm_infra

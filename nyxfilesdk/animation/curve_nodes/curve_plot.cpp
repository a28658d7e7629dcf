/*
 * Reduces channel trees with layers, quaternions and time warps to single curves, by evaluating
 * the whole mixture at chosen times and writing the totals into a clone without keys. For
 * plotting, KPlot samples the node while its layers are still intact; only afterwards are layers
 * reset or removed and the result put in its place. For baking, KBaking first settles the span and
 * the starting angles, then evaluates at rising times, because the angles of each sample continue
 * those of the one before. Curves and values meet by their place in the tree, so an empty channel
 * must keep its place in both lists.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_plot.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/animation/curves/sample_times.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <new>
#include <optional>

// What turns layers and time warps into plain keys: plotting puts a key at every step of a period, baking
// keeps the keys that there are and adds those that the mixture needs. Both work on copies of the channel's
// tree, and see all layers as lists of values at one time.

namespace nyxsdk_cm_infra
{
namespace
{

using KNode = std::unique_ptr<KFCurveNode>;
using KLayers = std::vector<KFCurveNode*>;

// ---- Trees and their curves

/// The same tree without keys and layers.
KNode CloneBuild(const KFCurveNode& node) { return KNode(node.CloneTemplate(false, false, true, -1)); }

/// The curves of one layer, each at the place of its value; null for an empty channel.
std::vector<KFCurve*> GetCurvesByPlace(const KFCurveNode& node)
{
    // The entries start as null, and ForEachValue passes over the place of an empty channel
    // without writing. Of three channels with an empty second one, the result is first, null,
    // third. The writes have no bounds check, so the value count must include such places.
    std::vector<KFCurve*> curves(size_t(node.GetValueCount()));
    ForEachValue(node, curves.data(), [](KFCurve& curve, KFCurve*& place) { place = &curve; });
    return curves;
}

// Gathers the curves of the layers too and leaves no gaps, so an index in this list says nothing
// about the place of a value. GetCurvesByPlace is the one to use for that.
std::vector<KFCurve*> GetAllCurves(const KFCurveNode& node)
{
    std::vector<KFCurve*> curves;
    ForEachCurve(node, nullptr, true, [&](KFCurve& curve) { curves.push_back(&curve); });
    return curves;
}

/// Calls the function with the channels that two trees have at the same places.
template <class Function>
void ForEachPair(KFCurveNode& a, KFCurveNode& b, const Function& function)
{
    // A parent comes before its channels, and channels that only one of the trees has are passed
    // over. The order of the arguments matters to functions such as MoveCurve, which takes from
    // the first and gives to the second.
    function(a, b);
    for (int i = 0; i < std::min(a.GetCount(), b.GetCount()); ++i)
        ForEachPair(*a.Get(i), *b.Get(i), function);
}

// Acts only while both channels have a curve. It therefore has to run before MoveCurve, which
// takes the curve away from one of them and replaces that of the other.
void KeepLook(KFCurveNode& channel, const KFCurveNode& former)
{
    if (channel.FCurveGet() && former.FCurveGet()) {
        channel.SetColor(former.GetColor());
        channel.FCurveGet()->SetWasData(former.FCurveGet()->GetWasData());
    }
}

// Detaches the curve from its channel before the other channel takes it, so that the two never
// share one. Where the first has no curve, the second keeps its own.
void MoveCurve(KFCurveNode& from, KFCurveNode& to)
{
    if (from.FCurveGet())
        to.FCurveReplace(from.FCurveSet(nullptr));
}

// Picks, among the angles that give the same rotation, those close to the previous ones: after
// 179, an angle of -179 can go on as 181. The reference is passed as a copy because the result is
// written to the same variable. The outcome becomes the reference for the next call.
void ContinueAngles(double* angles, KgeRVector& previous, int order)
{
    KQZRotationOrder(order).V2VRef(previous, KgeRVector(angles), KgeRVector(previous));
    std::copy_n(&previous.x, 3, angles);
}

// ---- The values of layers

/// All of the chain, or those of the list. An id that is lower than the one before it finds none.
KLayers FindLayers(KFCurveNode& node, const KArrayTemplate<int>* ids)
{
    // Ids and layers both rise, so one pass over each is enough. With ids 0, 2, 5 and layers 0, 1,
    // 2, 3, the result is layers 0 and 2; id 5 matches nothing. A repeated id gives its layer
    // once. An empty list gives no layers, whereas a null one gives them all.
    KLayers layers;
    int next = 0;
    for (KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) {
        while (ids && next < ids->GetCount() && (*ids)[next] < layer->GetLayerID())
            ++next;
        if (!ids || (next < ids->GetCount() && (*ids)[next] == layer->GetLayerID()))
            layers.push_back(layer);
    }
    return layers;
}

/// Without time warps; a quaternion as its four channels.
KChannelValues EvaluateLayers(const KFCurveNode& node, const KLayers& layers, KTime time)
{
    // The first layer of the list is taken as it is, even if it is not the base, and the later
    // ones act on it by the type and rotation order of the node. An empty list leaves the values
    // that change nothing.
    KChannelValues total(node);
    const int count = node.GetValueCount();
    for (KFCurveNode* layer : layers) {
        KChannelValues values(node);
        layer->EvaluateSpecificLayer(values, time, layer->GetLayerID());
        if (layer == layers.front())
            total = values;
        else
            CombineLayerValues(node.GetUsedLayerType(), node.GetRotationOrder(), total, values, count);
    }
    return total;
}

/// Copies of the layers, as a chain of their own.
KNode CloneChain(const KLayers& layers)
{
    // Runs from the last layer to the first, so that each copy can take the finished rest of the
    // chain as its next layer. Releasing the pointer hands that rest over to the copy. An empty
    // list gives null, which SolveLayer takes as a layer that stands alone.
    KNode chain;
    for (auto layer = layers.rbegin(); layer != layers.rend(); ++layer) {
        KNode copy((*layer)->Clone(false));
        copy->ObjectLayerSet(copy.get());
        copy->LayerSet(chain.release(), false);
        chain = std::move(copy);
    }
    return chain;
}

/// The values that the layer with this id needs, so that all layers of the chain together show the source.
KChannelValues SolveLayer(const KFCurveNode& node, KFCurveNode* chain, int id, KFCurveNode& source,
                          KTime time)
{
    // The source is evaluated into a buffer of its own size, since it may have more values than
    // the node. If it has fewer, the others stay at values that change nothing.
    KChannelValues shown(source), wanted(node), result(node);
    source.EvaluateSpecificLayer(shown, time, source.GetLayerID());
    std::copy_n(&shown[0], std::min(source.GetValueCount(), node.GetValueCount()), &wanted[0]);
    if (!chain)
        return wanted;
    chain->ComputeCandidateForLayer(result, wanted, time, id);
    // That has turned a quaternion to the side of the base, which may change from sample to sample.
    if (node.GetUsedLayerType() == KFCurveNode::eLayerQuaternion) {
        // A quaternion and its negative are the same rotation, but the curves see four separate
        // numbers. With a wanted w of 1 and a base w of -1, the dot product is -1, and all four
        // results are negated. This keeps them on the side of the source, so that neighbouring
        // samples do not jump.
        KChannelValues base(node);
        chain->Evaluate(base, time);
        if (KgeQuaternionDot(wanted, base) < 0)
            std::transform(&result[0], &result[4], &result[0], std::negate());
    }
    return result;
}

// ---- Steps

/// Gives the destination constant keys with the values that the function has at the key times of the curves.
template <class Evaluate>
void AddSteps(KFCurveNode& destination, const std::vector<KFCurve*>& curves, KTime start, KTime stop,
              Evaluate evaluate)
{
    // Each destination curve gets a key at every one of the times, even where only another channel
    // or layer has one, because the total is known only from all of them together.
    const std::vector<KFCurve*> targets = GetCurvesByPlace(destination);
    auto addKeys = [&](KTime time, unsigned mode) {
        KChannelValues values = evaluate(time);
        for (size_t i = 0; i < std::min(targets.size(), values.GetSize()); ++i) {
            KFCurveKey key;
            key.Set(time, float(values[i]), eInterpolationConstant, mode);
            key.SetConstantMode(mode);
            if (targets[i])
                targets[i]->KeyAdd(time, key);
        }
    };

    const std::vector<KTime> times = GetKeyTimes(curves, start, stop);
    for (size_t i = 0; i < times.size(); ++i) {
        // Counts the curves that have a key exactly here and whose key is in the next mode; a
        // curve without a key here counts as not being in it. If all are, the new keys can take
        // over the mode.
        const auto nextModes = size_t(std::ranges::count_if(curves, [&](const KFCurve* curve) {
            const KFCurvePosition position = curve->Locate(times[i]);
            return position.mExact && curve->KeyGetConstantMode(position.mKey) == eConstantNext;
        }));
        addKeys(times[i], nextModes == curves.size() ? eConstantNext : 0u);
        // Curves in that mode step right after their keys.
        const KTime after = AddTimes(times[i], KTime::kTicksPerSecond / 120);
        // When only some curves step after their keys, one key cannot hold both values, so a
        // second set follows 1/120 second later. It is left out if the next key time comes by
        // then, since the keys there take the values anyway.
        if (nextModes > 0 && nextModes < curves.size() && (i + 1 == times.size() || after < times[i + 1]))
            addKeys(after, 0);
    }
}

// ---- Plotting

/// The times of a plot: those a period apart, the key times, and those an offset before and after these.
class KPlotTimes
{
public:
    // The keys must be in rising order and, as Sample arranges, begin with the start, because the
    // first time after a key is counted from there. The last two initializers read members set
    // before them, so the order of declaration matters. Without keys only the regular times
    // remain.
    KPlotTimes(const KSampleTimes& regular, std::vector<KTime> keys, KTime offset)
        : mRegular(regular), mKeys(std::move(keys)), mOffset(offset), mTime(regular[0]),
          mAfterKey(mKeys.empty() ? KTime(KTIME_PLUS_INFINITY) : AddTimes(mTime, offset))
    {}

    KTime Get() const { return mTime; }
    bool IsAtKey() const { return mTime == GetKey(); }

    /// False after the last regular time.
    bool Advance()
    {
        // With regular times 0, 6, 12, keys at 0 and 10 and an offset of 2, the times are 0, 2, 6,
        // 8, 10, 12. The key index moves on only here, so IsAtKey holds until the next call.
        mKey += mKey < mKeys.size() && mTime >= mKeys[mKey];
        const KTime key = GetKey();
        const bool hasKey = mKey < mKeys.size();
        const KTime beforeKey = hasKey ? AddTimes(key, KTime() - mOffset) : key;
        if (mTime >= mAfterKey)
            mAfterKey = AddTimes(key, mOffset);
        // A regular time is used up only once it has been reached; times in between leave the
        // index alone. After a result of false the index is past the end, so there must be no
        // further call.
        if (mTime >= mRegular[mNext] && ++mNext == mRegular.GetCount())
            return false;

        const KTime regular = mRegular[mNext];
        auto isNext = [&](KTime time) { return mTime < time && time < regular; };
        mTime = isNext(beforeKey) ? beforeKey : isNext(key) ? key : isNext(mAfterKey) ? mAfterKey : regular;
        return true;
    }

private:
    // Infinity stands in when the keys are used up. No sample reaches it, so IsAtKey is false and
    // the comparisons in Advance need no case of their own.
    KTime GetKey() const { return mKey < mKeys.size() ? mKeys[mKey] : KTime(KTIME_PLUS_INFINITY); }

    // Held by reference, so the regular times must outlive this object.
    const KSampleTimes& mRegular;
    std::vector<KTime> mKeys;
    KTime mOffset;
    KTime mTime;
    KTime mAfterKey;
    size_t mKey = 0; // the first that is not before the time
    int mNext = 0;   // likewise of the regular times
};

// The arguments of one plot, filled in by the order of the members. The methods are const but
// still change the node, which is held by reference.
struct KPlot
{
    KFCurveNode& mNode;
    // Null stands for all layers, which is not the same as an empty list.
    const KArrayTemplate<int>* mIds;
    int mLayerId;
    KTime mStart;
    KTime mStop;
    // When set, the samples are solved for the layer of the id instead of being the total of the
    // layers.
    KFCurveNode* mSource;
    bool mUseTimeWarp;
    const KSmartPlotOptions& mOptions;

    // Sample appends to the curves of a smart plot without checking for null, and relies on the
    // curves made here.
    KNode MakeResult() const
    {
        KNode result = CloneBuild(mNode);
        result->CreateFCurve();
        return result;
    }

    /// Null when there is no room for the samples.
    KNode Sample(KTime period) const;
    void Refine(KFCurveNode& keys, KFCurveNode& samples) const;
    void ClearLayers(unsigned flags) const;
    void Place(KFCurveNode& result, unsigned flags) const;
};

// Reads the node without changing it, so the caller can give up on null with everything as it was.
// Two trees are filled in one pass: the samples at all times, and for a smart plot the sparse keys
// that Refine then compares with them.
KNode KPlot::Sample(KTime period) const
{
    KNode samples = MakeResult();
    const bool isSmart = mOptions.mUseSmartPlot;
    // Constant keys describe steps exactly, so keys at the existing key times are enough and no
    // samples are taken. This holds only for the plain total of all layers: a list, a source or an
    // active time warp needs the general way.
    if (isSmart && !mIds && !mSource && !(mUseTimeWarp && mNode.TimeWarpGet()) &&
        KFCURVE_IsAllSameInterpolation(&mNode, eInterpolationConstant, true)) {
        KFCURVE_ConstantCurveMerge(samples.get(), &mNode, mStart, mStop);
        return samples;
    }
    // The extra tick makes a sample that falls right on the stop be followed by one more, so that
    // there is a sample behind the span.
    const KSampleTimes regular(mStart, AddTimes(mStop, 1), period, KSampleTimes::eAfterStop);
    // Room is made for all curves before the first sample, so that a lack of it shows while
    // nothing has been changed yet.
    if (!std::ranges::all_of(GetAllCurves(*samples), [&](KFCurve* curve) { return regular.Reserve(*curve); }))
        return nullptr;

    // A smart plot begins and ends with a key in every channel. The angles of a rotation count together.
    KNode keys = MakeResult();
    const std::vector<KFCurve*> keyCurves = GetCurvesByPlace(*keys);
    std::vector<std::vector<KFCurve*>> layerCurves;
    std::vector<KTime> keyTimes;
    if (isSmart) {
        for (const KFCurveNode* layer : FindLayers(mNode, nullptr))
            layerCurves.push_back(GetCurvesByPlace(*layer));
        // Collecting begins one tick late, so the start can be put in front without appearing
        // twice. The stop goes in at its sorted place unless it is there already: for a span of 0
        // to 20, keys at 5 and 25 become 0, 5, 20, 25.
        keyTimes = GetKeyTimes(GetAllCurves(mNode), mStart + 1);
        keyTimes.insert(keyTimes.begin(), mStart);
        if (const auto place = std::ranges::lower_bound(keyTimes, mStop);
            place == keyTimes.end() || *place != mStop)
            keyTimes.insert(place, mStop);
    }
    const bool isRotation = mNode.GetUsedLayerType() == KFCurveNode::eLayerEuler ||
                            mNode.GetUsedLayerType() == KFCurveNode::eLayerQuaternion;
    // If only the second channel of a translation has a key at some time inside the span, the
    // other two get none there. In a rotation all three do, since changing one angle without the
    // others would give another rotation.
    auto hasKey = [&](size_t place, KTime time) {
        return isRotation || time == mStart || time == mStop ||
               std::ranges::any_of(layerCurves, [&](const std::vector<KFCurve*>& curves) {
                   return place < curves.size() && curves[place] && curves[place]->Locate(time).mExact;
               });
    };

    const KLayers layers = FindLayers(mNode, mIds);
    // The solver takes in every layer of the chain it is given. With a list it gets a chain of
    // copies, so that the layers outside the list do not count.
    const KNode listed = mSource && mIds ? CloneChain(layers) : nullptr;
    std::optional<KgeRVector> angles; // the first ones stay as they are, since limits may act on them
    KPlotTimes times(regular, std::move(keyTimes), std::max(mOptions.mKeyTimeOffset, KTime()));
    do {
        const KTime time = times.Get();
        // The values are read at the warped time, but their keys are put at the unwarped one, so
        // the warp becomes part of the curve's shape.
        const KTime warped = mUseTimeWarp ? mNode.WarpTime(time, false) : time;
        KChannelValues values =
            mSource ? SolveLayer(mNode, mIds ? listed.get() : &mNode, mLayerId, *mSource, warped)
                    : EvaluateLayers(mNode, layers, warped);
        if (mNode.GetUsedLayerType() == KFCurveNode::eLayerEuler) {
            angles = angles.value_or(KgeRVector(values));
            ContinueAngles(values, *angles, mNode.GetRotationOrder());
        }
        samples->KeyAppend(time, values);
        // The bound is the number of curves and not of values, as the buffer has room for at least
        // 16 values whatever the node holds.
        for (size_t i = 0; times.IsAtKey() && i < keyCurves.size(); ++i) {
            if (hasKey(i, time))
                keyCurves[i]->KeyAppendFast(time, float(values[i]));
        }
    } while (times.Get() <= mStop && times.Advance());

    if (!isSmart || mOptions.mKeepAllSamples)
        return samples;
    Refine(*keys, *samples);
    return keys;
}

// Tangents are broken first, so that the search for missing keys compares curves that already have
// their sharper slopes. A node that uses quaternions has keys added to its channels together.
void KPlot::Refine(KFCurveNode& keys, KFCurveNode& samples) const
{
    if (mOptions.mBreakTangents)
        KFCURVE_BreakTangents(&keys, &samples, mOptions.mKeyTimeOffset, mOptions.mBreakTangentThreshold);
    if (mOptions.mIncreaseFidelity)
        KFCURVE_IncreaseFidelity(&keys, &samples, mOptions.mFidelityThreshold, mOptions.mFidelitySubdivisions,
                                 mOptions.mFidelityBreakTangents, mOptions.mKeyTimeOffset,
                                 mOptions.mBreakTangentThreshold, mNode.GetUseQuaternion());
}

// Runs after the sampling, which still needs the old values. Resetting excludes removing: if both
// flags are set, the layers are reset and stay.
void KPlot::ClearLayers(unsigned flags) const
{
    const bool isPlaced = flags & (ePlotReplacesSpan | ePlotReplacesCurves);
    for (KFCurveNode* layer : FindLayers(mNode, mIds)) {
        const bool getsResult = isPlaced && layer->GetLayerID() == mLayerId;
        if (flags & ePlotResetsLayers) {
            if (getsResult && !mIds)
                continue;
            // A curve without keys that holds a neutral value takes the place of the span, so keys
            // outside it survive. ForEachValue pairs each curve with the neutral value of its own
            // place.
            KChannelValues neutral(mNode);
            ForEachValue(*layer, &neutral[0], [&](KFCurve& curve, double value) {
                KFCurve constant;
                constant.SetValue(float(value));
                curve.Replace(&constant, mStart, mStop);
            });
        } else if (flags & ePlotRemovesLayers && mIds && !getsResult) {
            // The base is the node that the caller holds, so it cannot be taken out of the chain;
            // it loses its keys instead.
            if (layer == &mNode) {
                ForEachCurve(mNode, nullptr, false, [](KFCurve& curve) { curve.KeyClear(); });
            } else {
                // The rest is detached before the layer is replaced, so that it does not go away
                // together with it. Taking layer 1 out of 0, 1, 2 frees 2 from 1 and then hangs it
                // below 0.
                KFCurveNode* rest = layer->LayerGet();
                layer->LayerSet(nullptr, false);
                mNode.GetPreviousLayer(layer->GetLayerID())->LayerSet(rest, true);
            }
        }
    }
}

void KPlot::Place(KFCurveNode& result, unsigned flags) const
{
    if (!(flags & (ePlotReplacesSpan | ePlotReplacesCurves)))
        return;
    // A layer is made only below one that is there.
    if (FindLayers(mNode, nullptr).back()->GetLayerID() > mLayerId)
        mNode.CreateLayerAt(mLayerId);
    // An id above the highest layer finds nothing here, and the result is then dropped.
    KFCurveNode* layer = mNode.LayerGet(mLayerId);
    // Replacing the span wins if both flags are set and leaves the keys outside it. The other way
    // exchanges whole curves, so those keys go as well.
    if (layer && flags & ePlotReplacesSpan) {
        layer->Replace(&result, mStart, mStop);
    } else if (layer) {
        ForEachPair(result, *layer, KeepLook);
        ForEachPair(result, *layer, MoveCurve);
    }
}

// ---- Baking

bool HasTimeWarp(const KFCurveNode& node)
{
    // A time warp without values counts as none.
    return node.TimeWarpGet() && node.TimeWarpGet()->GetValueCount() > 0;
}

/// The node above the channel whose time warp counts for it; null for none.
KFCurveNode* FindWarpedAncestor(const KFCurveNode& channel)
{
    // A warp of the channel's own hides those above it, and otherwise the nearest one counts. Null
    // therefore also means that the channel has its own.
    KFCurveNode* node = HasTimeWarp(channel) ? nullptr : channel.GetParent();
    while (node && !HasTimeWarp(*node))
        node = node->GetParent();
    return node;
}

// Any key counts as a change, even one with a neutral value. Without keys, the constant value of
// the curve decides.
bool ChangesValues(const KFCurveNode& layer)
{
    KChannelValues neutral(layer);
    bool changes = false;
    ForEachValue(layer, &neutral[0], [&](const KFCurve& curve, double value) {
        changes |= curve.KeyGetCount() > 0 || curve.GetValue() != value;
    });
    return changes;
}

// Starts behind the base, whose values are the channel itself. Layers that change nothing do not
// count, so they alone never call for baking.
bool HasActiveLayers(const KFCurveNode& node)
{
    for (const KFCurveNode* layer = node.LayerGet(); layer; layer = layer->LayerGet()) {
        if (ChangesValues(*layer))
            return true;
    }
    return false;
}

// One such channel anywhere below is enough. A quaternion always counts, because its curves are
// not angles.
bool IsMoreThanCurves(const KFCurveNode& node)
{
    for (int i = 0; i < node.GetCount(); ++i) {
        if (IsMoreThanCurves(*node.Get(i)))
            return true;
    }
    return HasTimeWarp(node) || node.GetUsedLayerType() == KFCurveNode::eLayerQuaternion ||
           HasActiveLayers(node);
}

// Must come after the last evaluation, since it drops the layers and warps that make up the
// values. A quaternion gets the curves of an Euler rotation, so that trees treated this way have
// the same build again.
void MakePlain(KFCurveNode& node)
{
    if (node.LayerGet())
        node.LayerSet(nullptr, true);
    node.TimeWarpSet(nullptr);
    if (node.GetUsedLayerType() == KFCurveNode::eLayerQuaternion) {
        node.SetLayerType(KFCurveNode::eLayerEuler, nullptr);
        node.CreateFCurve();
    }
    for (int i = 0; i < node.GetCount(); ++i)
        MakePlain(*node.Get(i));
}

// Serves one bake: Bake moves the result out, so a second call would find null. The channel and
// the angle rules are held by reference and must outlive the object.
class KBaking
{
public:
    KBaking(KFCurveNode& channel, const KAngleRules& angles)
        : mChannel(channel), mAncestor(FindWarpedAncestor(channel)), mAngles(angles),
          mResult(CloneBuild(channel))
    {
        // The looks are copied while both trees still have the same build; after MakePlain a
        // quaternion would no longer match channel by channel.
        ForEachPair(*mResult, channel, KeepLook);
        MakePlain(*mResult);
        if (mAncestor)
            AddTimeWarp(*mAncestor, channel);
        else
            AddKeys(channel);
        if (mFirst > mLast) // no keys, or a time that stands still
            mFirst = mLast = channel.KeyGetCount(true) > 0 ? channel.GetFirstKeyTime(nullptr, true) : KTime();
        // Needs the final first time, as the angles found there are what the first evaluation
        // continues from.
        FindRotations(channel, 0, mAncestor ? mAncestor->WarpTime(mFirst, false) : mFirst);
    }

    KNode Bake()
    {
        // Gives every channel a value even if it gets no key. It is evaluated at the first time,
        // so the times of the keys that follow still do not fall.
        mResult->SetValue(Evaluate(mFirst));
        if (mChannel.KeyGetCount(true) == 0)
            return std::move(mResult);
        const bool isStepped = KFCURVE_IsAllSameInterpolation(&mChannel, eInterpolationConstant, true);
        // Under a time warp the keys of the curves lie on another time scale, so their times
        // cannot be used here. Such steps are sampled, with constant keys.
        if (isStepped && !mIsWarped)
            AddSteps(*mResult, mCurves, mFirst, mLast, [this](KTime time) { return Evaluate(time); });
        else
            AddSamples(isStepped);
        if (!mIsWarped)
            ForEachPair(*mResult, mChannel,
                        [this](KFCurveNode& baked, KFCurveNode& base) { KeepEnds(baked, base); });
        return std::move(mResult);
    }

private:
    // The place is that of the first of three angles among the values of the result, and the
    // angles are those of the latest evaluation.
    struct KRotation
    {
        int mPlace;
        KgeRVector mPrevious;
    };

    // Curves under a warp are not added to the curves with keys, since their key times do not
    // apply; the warp itself gives the span. A warp above a channel without keys has no effect and
    // is ignored.
    void AddTimeWarp(const KFCurveNode& holder, const KFCurveNode& warped)
    {
        if (warped.KeyGetCount(true) == 0)
            return;
        mIsWarped = true;
        holder.TimeWarpGet()->GetAnimationInterval(mFirst, mLast);
    }

    void AddKeys(const KFCurveNode& node)
    {
        for (const KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) {
            // The key count takes in the layers that follow, so the walk through this node can end
            // here.
            if (HasTimeWarp(*layer))
                return AddTimeWarp(*layer, *layer);
            if (KFCurve* curve = layer->FCurveGet(); curve && curve->KeyGetCount() > 0) {
                mCurves.push_back(curve);
                mFirst = std::min(mFirst, curve->KeyGetTime(0));
                mLast = std::max(mLast, curve->KeyGetTime(curve->KeyGetCount() - 1));
            }
            for (int i = 0; i < layer->GetCount(); ++i)
                AddKeys(*layer->Get(i));
        }
    }

    /// Those whose angles come from a matrix, and so jump by whole turns.
    void FindRotations(KFCurveNode& node, int place, KTime time)
    {
        // Each warp on the way down acts on the time that the one above has given.
        time = node.WarpTime(time, false);
        const int type = node.GetUsedLayerType();
        KChannelValues first(node);
        if (type == KFCurveNode::eLayerQuaternion) {
            KgeQuaternion rotation;
            node.Evaluate(rotation, time);
            KgeQuaternionToEulerXYZ(first, rotation);
            // An Euler rotation without layers and quaternion interpolation is left out. Its keys
            // may turn several times on purpose, and continuing the angles could lose those turns.
            mRotations.push_back({place, KgeRVector(first)});
        } else if (type == KFCurveNode::eLayerEuler && node.FCurveCreated() &&
                   (node.LayerGet() || node.GetUseQuaternion())) {
            node.Evaluate(first, time);
            mRotations.push_back({place, KgeRVector(first)});
        }
        // Counts as ForEachValue does: a curve of the node itself comes first, and an empty
        // channel takes one place. In a group of T, R and S with three values each, R begins at 3
        // and S at 6.
        place += node.FCurveGet() != nullptr;
        for (int i = 0; i < node.GetCount(); place += std::max(node.Get(i++)->GetShownCount(), 1))
            FindRotations(*node.Get(i), place, time);
    }

    /// For times that rise.
    KChannelValues Evaluate(KTime time)
    {
        // Each call moves the previous angles of the rotations on, so the outcome depends on the
        // calls before it.
        KChannelValues values(mChannel);
        mChannel.GeneralEvaluate(values, mAncestor ? mAncestor->WarpTime(time, false) : time);
        for (KRotation& rotation : mRotations)
            Continue(values + rotation.mPlace, rotation.mPrevious);
        return values;
    }

    // Limits act first, then the angles continue the previous ones. If the limits would change the
    // continued angles, the limited ones are kept. With a limit of -180 to 180 and a previous
    // angle of 179, -179 may continue as 181; the limit would cut that to 180, so -179 stays. The
    // reference has to be set back too, as ContinueAngles has already moved it.
    void Continue(double* angles, KgeRVector& previous) const
    {
        KgeRVector shown(angles);
        if (mAngles.mLimit)
            mAngles.mLimit(shown);
        std::copy_n(&shown.x, 3, angles);
        ContinueAngles(angles, previous, mAngles.mOrder);
        // Limits may let the rotation through by other angles alone.
        KgeRVector limited(angles);
        if (mAngles.mLimit)
            mAngles.mLimit(limited);
        if (KgeVectorCompare(limited, angles, 1e-6) != 0) {
            previous = shown;
            std::copy_n(&shown.x, 3, angles);
        }
    }

    void AddSamples(bool isStepped)
    {
        // Without a usable plot period the default of 1/30 second serves, and the period may then
        // be widened to suit the span.
        KTime period = KFCURVE_GetPlotPeriod();
        period = KSampleTimes::Widen(mFirst, mLast, period > 0 ? period : KMergeLayerOptions().mPlotPeriod);
        // Keys that all but share a time would have tangents of noise.
        const KTime margin = period / 1000;
        const KSampleTimes regular(mFirst, mLast, period, KSampleTimes::eAtStop, margin);
        std::vector<KTime> keyTimes = GetKeyTimes(mCurves);
        // Comes before the iterator is taken, because it may change the list of key times.
        const std::vector<KTime> holds = AddStepTimes(keyTimes, mCurves, margin);
        std::vector<KTime> times;
        auto key = keyTimes.begin();
        for (int i = 0; i < regular.GetCount(); ++i) {
            // Existing keys win over regular times within the margin. With a period of 3000 and a
            // margin of 3, a key at 3002 goes in and the regular time 3000 is dropped, while a key
            // at 2990 leaves room for both.
            for (; key != keyTimes.end() && *key <= AddTimes(regular[i], margin); ++key)
                times.push_back(*key);
            if (times.empty() || AddTimes(times.back(), margin) < regular[i])
                times.push_back(regular[i]);
        }

        const std::vector<KFCurve*> curves = GetAllCurves(*mResult);
        if (!std::ranges::all_of(curves,
                                 [&](KFCurve* curve) { return curve->InitBuffers(int(times.size())); }))
            throw std::bad_alloc();
        for (KTime time : times)
            mResult->KeyAppend(time, Evaluate(time));
        // For the first key, i - 1 wraps to the largest number, which the bounds check turns into
        // false.
        auto isHeld = [&](size_t i) {
            return i < times.size() && std::ranges::binary_search(holds, times[i]);
        };
        // If only the third of five keys is held, it becomes constant, its two neighbours linear,
        // and the outer ones stay as they were appended. One index fits all curves, since each has
        // received every time.
        for (size_t i = 0; i < times.size(); ++i) {
            // Automatic tangents would swing towards a step.
            const unsigned interpolation = isStepped || isHeld(i)           ? eInterpolationConstant
                                           : isHeld(i + 1) || isHeld(i - 1) ? eInterpolationLinear
                                                                            : eInterpolationCubic;
            for (KFCurve* curve : curves) {
                if (interpolation != eInterpolationCubic)
                    curve->KeySet(int(i), times[i], curve->KeyGetValue(int(i)), interpolation, 0);
            }
        }
    }

    /// A curve that spans all keys goes on beyond them as it did.
    void KeepEnds(KFCurveNode& baked, const KFCurveNode& base) const
    {
        // Baked keys cover the whole span. For a curve with a shorter span of its own, a
        // repetition would have another length than before, so its extrapolation is not carried
        // over.
        const KFCurve* curve = base.FCurveGet();
        if (!curve || base.GetFirstKeyTime() != mFirst || base.GetLastKeyTime() != mLast)
            return;
        baked.SetPreExtrapolation(curve->GetPreExtrapolation(), false);
        baked.SetPreExtrapolationCount(curve->GetPreExtrapolationCount(), false);
        baked.SetPostExtrapolation(curve->GetPostExtrapolation(), false);
        baked.SetPostExtrapolationCount(curve->GetPostExtrapolationCount(), false);
    }

    KFCurveNode& mChannel;
    KFCurveNode* mAncestor;
    const KAngleRules& mAngles;
    KNode mResult;
    std::vector<KFCurve*> mCurves; // with keys, and under no time warp
    bool mIsWarped = false;
    // The span starts out reversed, so that any key narrows it correctly and an untouched one can
    // be recognized.
    KTime mFirst = KTIME_PLUS_INFINITY;
    KTime mLast = KTIME_MINUS_INFINITY;
    std::vector<KRotation> mRotations;
};

/// Whether the channel holds the channels of several properties, which are baked one by one.
bool IsGroup(const KFCurveNode& channel)
{
    // Active layers act on the values of the channel as a whole, so it is then baked in one piece.
    const bool isRoot =
        !channel.GetParent() && !channel.FCurveGet() && channel.GetLayerType() == KFCurveNode::eLayerUntyped;
    return (isRoot || IsTransformGroup(channel)) && !HasActiveLayers(channel);
}

} // namespace

void KFCurve_PlotInLayers(KFCurveNode* node, KArrayTemplate<int>* layerIds, int layerId, unsigned int flags,
                          KTime start, KTime stop, KTime period, KFCurveNode* destination,
                          KFCurveNode* source, bool useTimeWarp, KSmartPlotOptions* options)
{
    if (!node || IsEmptyChannel(*node) || period <= 0)
        return;
    KTime first, last;
    node->GetTimeSpan(first, last);
    start = start <= KTIME_MINUS_INFINITY ? first : start;
    stop = stop == KTIME_PLUS_INFINITY ? last : stop;
    // The second test catches a node without a finite span, where both ends may be infinite and so
    // not reversed.
    if (start > stop || start == KTIME_PLUS_INFINITY)
        return;

    // A copy that lives until the end of the function, because the plot only refers to it.
    const KSmartPlotOptions settings = options ? *options : KSmartPlotOptions();
    const KPlot plot{*node, layerIds, layerId, start, stop, source, useTimeWarp, settings};
    const KNode result = plot.Sample(period);
    if (!result)
        return;
    // The flags act on the layers even if the result goes to a destination; only the placing is
    // left out then.
    plot.ClearLayers(flags);
    if (destination)
        ForEachPair(*result, *destination, MoveCurve);
    else
        plot.Place(*result, flags);
}

void KFCURVE_ConstantCurveMerge(KFCurveNode* destination, KFCurveNode* source, KTime start, KTime stop)
{
    if (!destination || !source)
        return;
    // A source that is its own destination would count its layers twice from the first key on.
    const KNode copy(destination == source ? source->Copy() : nullptr);
    KFCurveNode& node = copy ? *copy : *source;
    const KLayers layers = FindLayers(node, nullptr);
    // Nothing is cleared in the destination first, and time warps play no part in the values.
    AddSteps(*destination, GetAllCurves(node), start, stop,
             [&](KTime time) { return EvaluateLayers(node, layers, time); });
}

bool KFCURVE_IsAllSameInterpolation(KFCurveNode* node, unsigned int interpolation, bool includeLayers)
{
    if (!node)
        return false;
    // Having no keys counts as false. A mask of several interpolations accepts a mixture of them.
    bool isSame = node->KeyGetCount(includeLayers) > 0;
    ForEachCurve(*node, nullptr, includeLayers, [&](const KFCurve& curve) {
        for (int i = 0; isSame && i < curve.KeyGetCount(); ++i)
            isSame = curve.KeyGetInterpolation(i) & interpolation;
    });
    return isSame;
}

bool NeedsBaking(const KFCurveNode& channel)
{
    return FindWarpedAncestor(channel) || IsMoreThanCurves(channel);
}

KTime WarpFromAbove(const KFCurveNode& channel, KTime time)
{
    KFCurveNode* above = FindWarpedAncestor(channel);
    return above ? above->WarpTime(time, false) : time;
}

std::unique_ptr<KFCurveNode> BakeChannel(KFCurveNode& channel, const KAngleRules& angles)
{
    return KBaking(channel, angles).Bake();
}

void BakeInPlace(KFCurveNode& tree, const KAngleRules& angles,
                 const std::function<void(KFCurveNode&)>& whenBaked)
{
    const bool isGroup = IsGroup(tree);
    // The channels are baked before MakePlain reaches the group, since a time warp of the group
    // still counts for them and would be gone afterwards.
    for (int i = 0; isGroup && i < tree.GetCount(); ++i)
        BakeInPlace(*tree.Get(i), angles, whenBaked);
    const KNode baked = !isGroup && NeedsBaking(tree) ? BakeChannel(tree, angles) : nullptr;
    // Comes after the baking, which reads the layers, and before the move, which needs the angle
    // channels of a former quaternion to be there. It runs even if nothing was baked, to drop
    // layers without effect.
    MakePlain(tree);
    if (!baked)
        return;
    ForEachPair(*baked, tree, MoveCurve);
    if (whenBaked)
        whenBaked(tree);
}

} // namespace nyxsdk_cm_infra

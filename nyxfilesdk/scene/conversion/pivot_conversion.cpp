/*
 * Rewrites a node's translation and rotation, whose meaning changes when offsets, pivots, pre- and
 * post-rotations are read from its other pivot set. KPivots reads one set; ConvertWhole or
 * ConvertSimply compares two of them and describes the result as a KChange, a function on the nine
 * transform values with flags for what it depends on. KConversion applies that to takes, first
 * layers and, if asked, the properties. A constant shift moves the translation's keys in place,
 * while other changes sample the curves anew. Properties are read when a KConversion is made and
 * written at the end of Run.
 */
#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/filters/key_reducers.h"
#include "nyxfilesdk/animation/filters/transform_sampling.h"
#include "nyxfilesdk/animation/property_curves.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node_walk.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/conversion/own_geometry.h"
#include "nyxfilesdk/scene/conversion/set_alone.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"

#include <optional>

// Converts the values, curves and points of nodes from one pivot set to the other; all looks as before.

namespace nyxsdk_cm_infra
{

using namespace KNyxNode_internal;

namespace
{

// The nine values of a transform are numbered through: curve i belongs to part i / 3 and axis i %
// 3, so curve 4 is the second axis of the rotation. kProperties has to keep the same order.
enum EPart { eT, eR, eS };
constexpr KVectorProperty KNyxNode::*kProperties[] = {&KNyxNode::LclTranslation, &KNyxNode::LclRotation,
                                                      &KNyxNode::LclScaling};
constexpr double kTolerance = 1e-6;

const char* GetAxisName(int curve) { return GetComponentNames(eVector)[size_t(curve % 3)]; }

bool Differ(const double* a, const double* b) { return KgeVectorCompare(a, b, kTolerance) != 0; }

/// Not above 0 for a rate that is none.
KTime GetPeriod(double frameRate)
{
    // A rate of 25 gives a period of 0.04 seconds. Zero, negative rates and NaN fail the
    // comparison and give 0, which callers take as a sign to do nothing.
    KTime period;
    period.SetSecondDouble(frameRate > 0 ? 1 / frameRate : 0);
    return period;
}

// Without keys there is nothing to repeat or continue, so the extrapolation of an empty curve
// doesn't count.
bool GoesOn(const KFCurve* curve)
{
    return curve->KeyGetCount() > 0 && (curve->GetPreExtrapolation() != eExtrapolationConstant ||
                                        curve->GetPostExtrapolation() != eExtrapolationConstant);
}

/// Whether a curve keeps its value.
bool IsStill(const KFCurve& curve)
{
    // Equal keys are not enough: two keys of 5 with a slope between them swing away from 5 and
    // back. Values are compared exactly, and a curve without keys counts as still.
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        if (curve.KeyGetValue(i) != curve.KeyGetValue(0) || curve.KeyGetLeftDerivative(i) != 0 ||
            curve.KeyGetRightDerivative(i) != 0)
            return false;
    }
    return true;
}

void Warn(const KNyxNode& node, const char* reason)
{
    node.EmitMessage(KNyxLogMsg::CreateWarningLogMsg("\"" + node.GetNameWithNameSpacePrefix() +
                                                     "\" moves differently with its new pivots: " + reason));
}

/// One of a node's pivot sets as conversions see it: one that is not in use gives its order alone.
struct KPivots
{
    KPivots(const KNyxNode& node, KNyxNode::EPivotSet set)
        : mTransform(KNyxNodeData::WithPivots(KNyxNodeData::GetTransform(node).mTransform, node, set)),
          mUsesQuaternion(node.GetUseQuaternionForInterpolation(set))
    {
        // The matrices of a set that is not in use keep their defaults, which the comparisons
        // below take as no rotation.
        if (KNyxNodeData::Of(node).mPivotStates[set] == KNyxNode::ePivotsUsed) {
            mGeometric = KgeAMatrix(KgeTVector(node.GetGeometricTranslation(set)),
                                    KgeRVector(node.GetGeometricRotation(set)),
                                    KgeSVector(node.GetGeometricScaling(set)));
            mPre = KgeRMatrix(KgeRVector(node.GetPreRotation(set)));
            mPost = KgeRMatrix(KgeRVector(node.GetPostRotation(set)));
            return;
        }
        // An unused set may still hold numbers, so they are cleared here. Its rotation order,
        // limits and quaternion setting are left as read.
        mTransform.SetROffset({});
        mTransform.SetRPivot({});
        mTransform.SetSOffset({});
        mTransform.SetSPivot({});
        mTransform.SetPreRM({});
        mTransform.SetPostRM({});
    }

    /// Limits hold in the rotation space also where the angles don't.
    bool UsesSpace(bool forLimits) const
    {
        return mTransform.IsRotationActive() && (forLimits || !mTransform.GetRotationSpaceForLimitOnly());
    }
    int GetOrder(bool forLimits = false) const
    {
        return UsesSpace(forLimits) ? mTransform.GetRotationSpace().GetRotationOrder().GetOrder() : 0;
    }
    // Tells whether the same three angles give the same rotation in both sets. A rotation space
    // that is switched off counts as order 0 without pre- and post-rotation, so it equals an
    // active space with just these settings.
    bool ReadsAnglesAs(const KPivots& other, bool forLimits = false) const
    {
        auto isEqual = [&](KgeRMatrix KPivots::*rotation) {
            return KgeAMatrixCompare(UsesSpace(forLimits) ? this->*rotation : KgeRMatrix(),
                                     other.UsesSpace(forLimits) ? other.*rotation : KgeRMatrix(),
                                     kTolerance) == 0;
        };
        return GetOrder(forLimits) == other.GetOrder(forLimits) && isEqual(&KPivots::mPre) &&
               isEqual(&KPivots::mPost);
    }

    KQZTransform mTransform;
    KgeAMatrix mGeometric;
    KgeRMatrix mPre, mPost;
    bool mUsesQuaternion;
};

KNyxNode::EPivotSet GetOther(KNyxNode::EPivotSet set)
{
    return set == KNyxNode::eSourceSet ? KNyxNode::eDestinationSet : KNyxNode::eSourceSet;
}

/// What becomes of a node's translation and rotation. The scaling stays.
struct KChange
{
    // Takes and returns the nine values together, since a new translation can depend on the
    // rotation and scaling of the same moment.
    std::function<KTransformValues(KTransformValues)> mConvert;
    bool mSwings = false; // what the translation gains depends on rotation and scaling
    bool mClamps = false; // the translation takes in its limits
    bool mTurns = false;  // the angles change
    int mOldOrder = 0, mNewOrder = 0;
    std::function<void(KgeRVector&)> mLimit = {}; // of the angles before
    bool mUsedQuaternion = false, mUsesQuaternion = false;
    // If false, the properties keep their values, and whatever differs from them has to be written
    // to curves.
    bool mSetsProperties = false;
    KTime mPeriod;
    bool mReducesKeys = false;
};

/// The nine curves of a take or a layer. Those that are missing have stand-ins, with the properties' values.
struct KCurves : KTransformSampler
{
    explicit KCurves(const KTransformValues& properties) : mDefaults(properties)
    {
        for (int i = 0; i < 9; ++i) {
            mStandIns[i].SetValue(float(mDefaults[i]));
            mCurves[i] = &mStandIns[i];
        }
    }
    bool IsStandIn(int curve) const { return mCurves[curve] == &mStandIns[curve]; }
    bool HasKeys(EPart part) const
    {
        return std::any_of(&mCurves[3 * part], &mCurves[3 * part] + 3,
                           [](const KFCurve* curve) { return curve->KeyGetCount() > 0; });
    }

    // Starts with the properties' values, may take over values of single curves in ConvertTake,
    // and holds the converted values after Convert.
    KTransformValues mDefaults;
    std::optional<int> mQuaternionOrder; // set where the rotation takes the shortest way
    KFCurve mStandIns[9];
};

/// Carries a change out on all takes of a node, on the first layers of its stacks, and on its properties.
class KConversion
{
public:
    // The old values are read once, here. Without mSetsProperties mNew equals mOld, so IsNeeded
    // compares converted curves with properties that stay as they are.
    KConversion(KNyxNode& node, const KChange& change) : mNode(node), mChange(change)
    {
        for (int i = 0; i < 9; ++i)
            mOld[i] = GetProperty(i).Get()[i % 3];
        mNew = change.mSetsProperties ? change.mConvert(mOld) : mOld;
    }

    void Run()
    {
        // Takes and layers come before the properties, because FindPoses is handed the properties
        // and has to meet their old values.
        for (int i = 0; i < mNode.GetTakeNodeCount(); ++i)
            ConvertTake(*mNode.GetTakeNode(i));
        for (KNyxAnimLayer* layer : FindFirstLayers())
            ConvertLayer(*layer);
        if (!mChange.mSetsProperties)
            return;
        using KVector = nyxVectorTemplate3<double>;
        SetAlone(mNode.LclTranslation, KVector(mNew.mT.x, mNew.mT.y, mNew.mT.z));
        // Without a turn mConvert may still have limited the angles to work out the translation.
        // Those limited angles must not reach the property.
        if (mChange.mTurns)
            SetAlone(mNode.LclRotation, KVector(mNew.mR.x, mNew.mR.y, mNew.mR.z));
    }

private:
    KVectorProperty& GetProperty(int curve) const { return mNode.*kProperties[curve / 3]; }
    // mClamps need not be asked for, as it is set only together with mSwings.
    bool MaySample() const { return mChange.mSwings || mChange.mTurns; }

    /// Whether a stand-in now says more than the property will.
    bool IsNeeded(KCurves& curves, int curve)
    {
        return curves.IsStandIn(curve) && (curves.mStandIns[curve].KeyGetCount() > 0 ||
                                           float(curves.mDefaults[curve]) != float(mNew[curve]));
    }

    KFCurveNode* FindChannel(const KNyxTakeNode& take, EPart part) const
    {
        return FindTransformChannel(take.FindChannel(mNode.*kProperties[part]),
                                    std::array{"T", "R", "S"}[part]);
    }

    void ConvertTake(KNyxTakeNode& take)
    {
        // Baking comes before the curve pointers are collected below, so that they refer to the
        // curves it leaves behind. A change that can't lead to sampling needs none.
        for (EPart part : {eT, eR, eS}) {
            if (const KFCurveNode* channel = FindChannel(take, part);
                channel && MaySample() && NeedsBaking(*channel))
                BakeInPlace(*take.GetKFCurveNode(), {mChange.mOldOrder, mChange.mLimit});
        }
        KCurves curves(mOld);
        for (int i = 0; i < 9; ++i) {
            const KFCurveNode* channel = FindChannel(take, EPart(i / 3));
            const KFCurveNode* axis = channel ? channel->FindRecursive(GetAxisName(i)) : nullptr;
            if (!axis || !axis->FCurveGet())
                continue;
            curves.mCurves[i] = axis->FCurveGet();
            // For a curve that FindPoses lists, its own value replaces the property's as the
            // default that gets converted.
            const std::vector<KFCurve*> poses = FindPoses(*channel, GetProperty(i), kPrecisionOfCurves);
            if (std::ranges::find(poses, axis->FCurveGet()) != poses.end())
                curves.mDefaults[i] = axis->FCurveGet()->GetValue();
        }
        // A take's channel tells itself whether it interpolates as quaternions and in which order;
        // for layers the pivot set tells that.
        if (const KFCurveNode* rotation = FindChannel(take, eR); rotation && rotation->GetUseQuaternion())
            curves.mQuaternionOrder = rotation->GetRotationOrder();
        Convert(curves);

        // A new channel comes with all its curves.
        for (int first = 0; first < 6; first += 3) {
            const bool isNeeded =
                IsNeeded(curves, first) || IsNeeded(curves, first + 1) || IsNeeded(curves, first + 2);
            if (isNeeded && !FindChannel(take, EPart(first / 3)))
                GetProperty(first).CreateKFCurveNode(take.GetName());
            KFCurveNode* channel = FindChannel(take, EPart(first / 3));
            for (int i = first; channel && i < first + 3; ++i) {
                KFCurve* curve = channel->FindOrCreate(GetAxisName(i), false)->FCurveGet();
                if (!curve)
                    channel->FindOrCreate(GetAxisName(i), false)->FCurveReplace(curve = new KFCurve);
                if (curves.IsStandIn(i))
                    curve->CopyFrom(curves.mStandIns[i]);
            }
        }
        // Runs after Convert, which still needs the old order and quaternion setting to evaluate
        // the rotation.
        if (KFCurveNode* rotation = FindChannel(take, eR);
            rotation && mChange.mTurns && mChange.mSetsProperties) {
            rotation->SetRotationOrder(mChange.mNewOrder);
            rotation->SetUseQuaternion(mChange.mUsesQuaternion);
        }
    }

    /// The layers with keys of the transform that no other layer lies below.
    std::vector<KNyxAnimLayer*> FindFirstLayers() const
    {
        // A layer is found through the curve nodes of the three properties and entered once, even
        // if several of them lead to it. Curve nodes without keys are passed over, and a layer
        // without a stack counts as a first one.
        std::vector<KNyxAnimLayer*> layers;
        bool hasKeysAbove = false;
        for (auto property : kProperties) {
            for (int i = 0; auto* node = (mNode.*property).GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
                auto* layer = node->GetDstObject<KNyxAnimLayer>();
                if (!layer || !HasKeys(*node))
                    continue;
                const auto* stack = layer->GetDstObject<KNyxAnimStack>();
                if (stack && stack->GetSrcObject<KNyxAnimLayer>() != layer)
                    hasKeysAbove = true;
                else if (std::ranges::find(layers, layer) == layers.end())
                    layers.push_back(layer);
            }
        }
        if (hasKeysAbove && MaySample())
            Warn(mNode, "only the first layer of a stack is converted");
        return layers;
    }

    void ConvertLayer(KNyxAnimLayer& layer)
    {
        // Comes before the curve pointers are fetched, since Convert changes keys in place. The
        // scaling is left out because its curves are only read.
        UnshareCurves(mNode.LclTranslation);
        if (mChange.mTurns)
            UnshareCurves(mNode.LclRotation);
        KCurves curves(mOld);
        for (int i = 0; i < 9; ++i) {
            KNyxAnimCurve* curve = GetProperty(i).GetCurve<KNyxAnimCurve>(&layer, GetAxisName(i));
            auto* known = KNyxCast<KNyxAnimCurveKFCurve>(curve);
            if (curve && !known)
                return Warn(mNode, "a curve of another class is not converted");
            if (known && known->KeyGetCount() > 0)
                curves.mCurves[i] = &known->GetKFCurve();
        }
        if (mChange.mUsedQuaternion)
            curves.mQuaternionOrder = mChange.mOldOrder;
        Convert(curves);

        for (int i = 0; i < 6; ++i) {
            auto* curve = IsNeeded(curves, i)
                              ? GetProperty(i).GetCurve<KNyxAnimCurveKFCurve>(&layer, GetAxisName(i), true)
                              : nullptr;
            if (!curve)
                continue;
            KFCurve& keys = curves.mStandIns[i];
            if (keys.KeyGetCount() == 0) // a layer's curve counts only with keys
                keys.KeyAppendFast(0, keys.GetValue());
            curve->CopyFrom(keys);
        }
    }

    void Convert(KCurves& curves)
    {
        // The translation needs sampling if its gain varies with keyed rotation or scaling, or if
        // its own keys have to be cut to limits. With keys on the translation alone and no limits,
        // the gain is the same at each key even if the pivots differ.
        const bool samplesT = (mChange.mSwings && (curves.HasKeys(eR) || curves.HasKeys(eS))) ||
                              (mChange.mClamps && curves.HasKeys(eT));
        curves.mIsChosen = {samplesT, mChange.mTurns && curves.HasKeys(eR), false};
        if ((samplesT || curves.mIsChosen[eR]) && !Sample(curves))
            return Warn(mNode, "there is no memory for its new keys");

        KTransformValues defaults = mChange.mConvert(curves.mDefaults);
        // One shift serves for the unsampled keys, since the change adds the same amount to each.
        // If the default goes from 10 to 12, keys of 10 and 20 become 12 and 22.
        for (int i = 0; i < 3 && !samplesT; ++i) {
            const float shift = float(defaults[i] - curves.mDefaults[i]);
            for (int key = 0; shift != 0 && key < curves.mCurves[i]->KeyGetCount(); ++key)
                curves.mCurves[i]->KeyIncValue(key, shift);
        }
        curves.mDefaults = defaults;
        // The curves' own values follow their keys. The angles are left alone without a turn, when
        // mConvert may have done no more than limit them.
        for (int i = 0; i < (mChange.mTurns ? 6 : 3); ++i)
            curves.mCurves[i]->SetValue(float(defaults[i]));
    }

    bool Sample(KCurves& curves) const
    {
        // Quaternion interpolation needs the three angles together, so evaluating each curve by
        // itself would give other poses between keys. The temporary channel works on copies and
        // stays as it was while new keys are written.
        KFCurveNode rotation("R", "", nullptr, KFCurveNode::eLayerEuler, 0);
        if (curves.mQuaternionOrder) {
            for (int i = 3; i < 6; ++i)
                rotation.FindOrCreate(GetAxisName(i), true)->FCurveGet()->CopyFrom(*curves.mCurves[i]);
            rotation.SetRotationOrder(*curves.mQuaternionOrder);
            rotation.SetUseQuaternion(true);
        }
        // Evaluates the nine curves at one time and converts them as a whole; values of parts that
        // are not chosen serve as input alone.
        auto getValues = [&](KTime time) {
            KTransformValues values;
            for (int i = 0; i < 9; ++i)
                values[i] = curves.mCurves[i]->Evaluate(time);
            if (curves.mQuaternionOrder) {
                KChannelValues angles(rotation);
                rotation.GeneralEvaluate(angles, time);
                values.mR = KgeRVector(angles);
            }
            return mChange.mConvert(values);
        };

        // Has to run while the curves have their old keys, since it tells by these which curves
        // stand still and how far they reach.
        ShareExtrapolation(curves);
        KTime first, last;
        curves.GetKeySpan(first, last);
        const KTime period = KSampleTimes::Widen(first, last, mChange.mPeriod);
        // Samples lie on multiples of the period, beginning at or before the first key. With a
        // period of 10, a first key at 25 gives 20. At -25 the division rounds towards zero and
        // gives -20, too late, so one period is taken off to reach -30.
        KTime start = first / period * period;
        if (start > first)
            start = AddTimes(start, KTime() - period);
        // With keys from 25 to 65, a start at 20 would stretch a cycle of 40 to 45.
        if (std::ranges::any_of(curves.mCurves, GoesOn)) // what repeats takes as long as before
            start = first;
        // The sampled angles come out of mConvert in the new order, so the sampler has to read
        // them in that order.
        curves.mOrder.SetOrder(mChange.mNewOrder);
        // The old key times and the times of steps are gathered before Sample gives the curves new
        // keys, so that they can be handed to it along with the regular grid.
        std::vector<KTime> keyTimes = GetKeyTimes(curves.mCurves);
        AddStepTimes(keyTimes, curves.mCurves, 1);
        if (!curves.Sample(KSampleTimes(start, last, period, KSampleTimes::eAtStop), getValues, keyTimes))
            return false;
        if (mChange.mReducesKeys)
            ReduceKeys(curves);
        return true;
    }

    /// Curves that get their first keys go on beyond them as the curves do that they follow. So do those that
    /// were still between the keys of these.
    static void ShareExtrapolation(KCurves& curves)
    {
        // If rotation or scaling has keys, the model is sought among these six curves. Otherwise
        // the translation's own keys are the reason for sampling, and the search begins with them.
        const auto first = curves.mCurves.begin() + (curves.HasKeys(eR) || curves.HasKeys(eS) ? 3 : 0);
        auto chosen =
            std::find_if(first, curves.mCurves.end(), [](const KFCurve* curve) { return !IsStill(*curve); });
        if (chosen == curves.mCurves.end())
            chosen = std::find_if(first, curves.mCurves.end(),
                                  [](const KFCurve* curve) { return curve->KeyGetCount() > 0; });
        // A curve with keys is always found: Sample runs only if the rotation, the scaling or the
        // translation has some, and the range searched includes these.
        const KFCurve& model = **chosen;
        const int last = model.KeyGetCount() - 1;
        for (int i = 0; i < 6; ++i) {
            KFCurve& curve = *curves.mCurves[i];
            const int count = curve.KeyGetCount();
            // A still curve with keys from 10 to 20 takes over from a model with keys from 0 to
            // 50. If it has a key at 60, or moves by itself, it keeps its own extrapolation.
            const bool isWithin =
                count == 0 || (IsStill(curve) && curve.KeyGetTime(0) >= model.KeyGetTime(0) &&
                               curve.KeyGetTime(count - 1) <= model.KeyGetTime(last));
            if (!curves.mIsChosen[i / 3] || !isWithin)
                continue;
            curve.SetPreExtrapolation(model.GetPreExtrapolation());
            curve.SetPreExtrapolationCount(model.GetPreExtrapolationCount());
            curve.SetPostExtrapolation(model.GetPostExtrapolation());
            curve.SetPostExtrapolationCount(model.GetPostExtrapolationCount());
        }
    }

    void ReduceKeys(KCurves& curves) const
    {
        KFCurveFilterConstantKeyReducer reducer;
        reducer.SetKeepOneKey(true); // without keys a pose would be lost to the property's value
        // Rotation curves read as quaternions are left out, since they are interpolated together
        // and a key dropped on one axis would concern the other two.
        for (int i = 0; i < (mChange.mUsesQuaternion ? 3 : 6); ++i) {
            KFCurve& curve = *curves.mCurves[i];
            reducer.SetValueTolerance(i < 3 ? reducer.GetTranslationThreshold()
                                            : reducer.GetRotationThreshold());
            // A curve that repeats takes its cycle from its first and last key, so these must stay
            // even if their values are redundant.
            reducer.SetKeepFirstAndLastKeys(curve.GetPreExtrapolation() != eExtrapolationConstant ||
                                            curve.GetPostExtrapolation() != eExtrapolationConstant);
            // Parts that were not sampled keep the keys they had.
            if (curves.mIsChosen[i / 3])
                reducer.Apply(curve);
        }
    }

    KNyxNode& mNode;
    // Held by reference, so the change has to outlive the conversion.
    const KChange& mChange;
    KTransformValues mOld, mNew; // of the properties
};

// ---- The whole conversion

} // namespace

// Returns the geometry itself if no second node uses it, otherwise a copy that replaces it on this
// node, or null if copying fails. Other nodes keep the original and so don't see changes made for
// this one.
KNyxGeometry* GetOwnGeometry(KNyxNode& node, KNyxGeometry& geometry)
{
    if (!geometry.GetDstObject<KNyxNode>(1))
        return &geometry;
    auto* copy = geometry.TypedClone(geometry.GetDocument(), KNyxObject::eCloneCopy);
    if (!copy)
        return nullptr;
    // Stacks animate the shapes of both.
    for (KNyxProperty property = geometry.GetFirstProperty(); property.IsValid();
         property = geometry.GetNextProperty(property)) {
        // Connects the copy to the same curve nodes, unless cloning has already put the same one
        // at this index.
        for (int i = 0; auto* curves = property.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
            KNyxProperty same = copy->FindProperty(property.GetName());
            if (same.IsValid() && same.GetSrcObject<KNyxAnimCurveNode>(i) != curves)
                same.ConnectSrcObject(curves);
        }
    }
    // All attributes are connected anew, which keeps their order.
    const int defaultIndex = node.GetDefaultNodeAttributeIndex();
    for (KNyxNodeAttribute* attribute : GetConnected<KNyxNodeAttribute>(node)) {
        node.RemoveNodeAttribute(attribute);
        node.AddNodeAttribute(attribute == &geometry ? copy : attribute);
    }
    node.SetDefaultNodeAttributeIndex(defaultIndex);
    return copy;
}

namespace
{

/// The pivot stays where the points can't be had.
void BakePivot(KNyxGeometry& geometry)
{
    // The points of a trimmed surface are those of its surface, which its copies share.
    KNyxGeometry* holder = &geometry;
    if (auto* trimmed = KNyxCast<KNyxTrimNurbsSurface>(&geometry); trimmed && trimmed->GetNurbsSurface()) {
        KNyxNurbsSurface* surface = trimmed->GetNurbsSurface();
        // A second geometry or any node that uses the surface would see its points move, so the
        // trimmed surface gets a copy of its own first.
        if (surface->GetDstObject<KNyxGeometry>(1) || surface->GetDstObject<KNyxNode>())
            surface = surface->TypedClone(geometry.GetDocument(), KNyxObject::eCloneCopy);
        if (!surface)
            return;
        if (surface != trimmed->GetNurbsSurface())
            trimmed->SetNurbsSurface(surface);
        holder = surface;
    }
    const KLoadedContent content(*holder);
    if (!holder->ContentIsLoaded())
        return;
    // Once the points have taken in the pivot, it must be reset, or it would count twice.
    geometry.ApplyPivot();
    geometry.SetPivot(KNyxXMatrix());
}

void ConvertGeometries(KNyxNode& node, const KPivots& from, const KPivots& to)
{
    // The new pivot is the inverse of the new geometric transform, times the old transform, times
    // the old pivot. The new transform then cancels out and the points stay. If the geometric
    // translation goes from 5 to 2, the pivot gains 3.
    const bool moves = KgeAMatrixCompare(from.mGeometric, to.mGeometric, 1e-12) != 0;
    KgeAMatrix change;
    if (moves) {
        KgeAMatrixGeneralInverse(change, to.mGeometric);
        KgeAMatrixMult(change, change, from.mGeometric);
    }
    for (KNyxGeometry* geometry : GetConnected<KNyxGeometry>(node)) {
        KNyxXMatrix pivot;
        KgeAMatrixMult(pivot, change, geometry->GetPivot(pivot));
        // Even with equal geometric transforms, a pivot that does something is baked into the
        // points. That looks the same for each node that shares the geometry, so no copy is made
        // then.
        if (!moves && KgeAMatrixCompare(pivot, KgeAMatrix(), 1e-12) == 0)
            continue;
        if (KNyxGeometry* own = moves ? GetOwnGeometry(node, *geometry) : geometry) {
            own->SetPivot(pivot);
            BakePivot(*own);
        }
    }
}

void SwitchOff(KNyxLimits& limits)
{
    limits.SetLimitMinActive(false, false, false);
    limits.SetLimitMaxActive(false, false, false);
}

/// Bounds that went into the new values end; other bounds of the translation move with it.
void ConvertLimits(KNyxNode& node, bool bakesT, bool bakesR, const KgeTVector& shift)
{
    KNyxLimits& translation = node.GetLimits().mTranslationLimits;
    if (bakesT) {
        SwitchOff(translation);
    } else if (translation.GetLimitSomethingActive()) {
        // With a shift of 3, bounds of 0 and 10 become 3 and 13, so the same stretch of movement
        // stays allowed.
        translation.SetLimitMin(translation.GetLimitMin() + KNyxVector4(shift.x, shift.y, shift.z, 0));
        translation.SetLimitMax(translation.GetLimitMax() + KNyxVector4(shift.x, shift.y, shift.z, 0));
    }
    if (bakesR)
        SwitchOff(node.GetLimits().mRotationLimits);
    if (bakesT || bakesR)
        Warn(node, "its limits are not converted");
    node.UpdatePropertiesFromPivotsAndLimits();
}

void ConvertWhole(KNyxNode& node, KNyxNode::EPivotSet target, KTime period, bool reduceKeys)
{
    node.UpdatePropertiesFromPivotsAndLimits();
    const KPivots from(node, GetOther(target)), to(node, target);
    // Done before the early return below, since geometric transforms and geometry pivots can ask
    // for work where the node's own values stay.
    ConvertGeometries(node, from, to);

    const KQZTransform &a = from.mTransform, &b = to.mTransform;
    const bool limitsT = a.GetTranslationLimit().GetSomethingEnable();
    const bool limitsR = a.GetRotationLimit().GetSomethingEnable();
    // The angles change if the two sets read them differently, if just one of them interpolates as
    // quaternions, or if active limits are measured in spaces that differ.
    const bool turns = !from.ReadsAnglesAs(to) || from.mUsesQuaternion != to.mUsesQuaternion ||
                       (limitsR && !from.ReadsAnglesAs(to, true));
    // Moving a pivot changes the translation by an amount that varies with the rotation. A
    // rotation pivot going from x = 1 to 0 adds nothing at 0 degrees, but 2 at 180 degrees about
    // z, as x = 1 then turns to -1. The rotation offset is missing here because its difference is
    // a constant shift.
    const bool swings = Differ(a.GetRPivot(), b.GetRPivot()) || Differ(a.GetSPivot(), b.GetSPivot()) ||
                        Differ(a.GetSOffset(), b.GetSOffset());
    if (!turns && !swings && KgeVectorCompare(a.GetROffset(), b.GetROffset(), 1e-12) == 0)
        return;
    auto limit = [&a](KgeRVector& r) {
        KNyxVector4 angles(r.x, r.y, r.z);
        LimitRotation(angles, a, a.GetRotationSpaceForLimitOnly());
        r = KgeRVector(angles);
    };
    auto convert = [&](KTransformValues values) {
        // What the node shows lies within its limits.
        if (limitsR)
            limit(values.mR);
        // Without swings the translation is shifted by a constant and ConvertLimits moves its
        // bounds along, so cutting the values here would be needless.
        if (swings)
            a.GetTranslationLimit().Apply(values.mT, KgeTVector(values.mT));
        KgeTVector s, translation;
        // The limited scaling goes into the matrix alone; values.mS is returned as it came.
        a.GetScalingLimit().Apply(s, KgeTVector(values.mS.x, values.mS.y, values.mS.z));
        const KgeSMatrix scaling(s.x, s.y, s.z);
        KgeRMatrix rotation;
        // The old set turns the values into a local rotation and translation, and the new set
        // solves these for its own values. Both steps use the same rotation and scaling matrices,
        // so the difference comes from the pivots alone.
        a.DoF2LRM(rotation, values.mR);
        a.DoF2LT(translation, values.mT, rotation, scaling);
        b.LT2DoF(values.mT, translation, rotation, scaling);
        if (turns)
            b.LRM2DoF(values.mR, rotation);
        return values;
    };
    const KChange change{.mConvert = convert,
                         .mSwings = swings,
                         .mClamps = swings && limitsT,
                         .mTurns = turns,
                         .mOldOrder = from.GetOrder(),
                         .mNewOrder = to.GetOrder(),
                         .mLimit = limitsR ? limit : std::function<void(KgeRVector&)>(),
                         .mUsedQuaternion = from.mUsesQuaternion,
                         .mUsesQuaternion = to.mUsesQuaternion,
                         .mSetsProperties = true,
                         .mPeriod = period,
                         .mReducesKeys = reduceKeys};
    KConversion(node, change).Run();
    // A translation of zero comes out of convert as the bare shift. ConvertLimits uses it only if
    // nothing swings, when it holds for any rotation and scaling.
    if (limitsT || limitsR)
        ConvertLimits(node, change.mClamps, turns && limitsR, convert({}).mT);
}

// ---- The simple conversion

/// Each row of the rotation times the vector.
KgeTVector MultiplyRows(const KgeRMatrix& rotation, const KgeTVector& vector)
{
    // A row takes up four doubles, hence the steps of 4 and 8.
    return {KgeVectorDot(rotation, vector), KgeVectorDot(rotation + 4, vector),
            KgeVectorDot(rotation + 8, vector)};
}

void MoveGeometryPivot(KNyxNode& node, const KgeRMatrix& postRotation, KgeTVector shift)
{
    KNyxGeometry* geometry = node.GetGeometry();
    if (!geometry || KgeVectorLength2(shift) == 0)
        return;
    geometry = GetOwnGeometry(node, *geometry);
    if (!geometry)
        return;
    // The pivot acts before the node's scaling, so the shift is divided by it, with the sign
    // turned to make up for the node's move. A shift of 6 at a scaling of 2 gives -3. Where the
    // scaling is 0 the shift is just negated, which avoids a division by zero.
    const auto scaling = node.LclScaling.Get();
    for (int i = 0; i < 3; ++i)
        shift[i] /= scaling[i] != 0 ? -scaling[i] : -1;
    KNyxXMatrix pivot;
    geometry->GetPivot(pivot);
    KgeVectorAdd(pivot[3], pivot[3], MultiplyRows(postRotation, shift));
    geometry->SetPivot(pivot);
}

void ConvertSimply(KNyxNode& node, KNyxNode::EPivotSet target, KTime period, bool reduceKeys)
{
    const KPivots from(node, GetOther(target)), to(node, target);
    KgeTVector shift;
    KgeVectorSub(shift, from.mTransform.GetRPivot(), to.mTransform.GetRPivot());
    // Takes the difference of the rotation pivots alone, so it has to come before offsets and the
    // parent are added. It gets a copy of shift, which goes on unchanged here.
    MoveGeometryPivot(node, from.mPost, shift);
    KgeVectorAdd(shift, shift, from.mTransform.GetROffset());
    KgeVectorSub(shift, shift, to.mTransform.GetROffset());
    // The parent's translation gains by its own change of pivot, and the child has to give that
    // back. If the parent's pivot goes from 5 to 0 without post-rotation, the child's shift gets
    // -5.
    if (const KNyxNode* parent = node.GetParent()) {
        const KPivots parentFrom(*parent, GetOther(target)), parentTo(*parent, target);
        KgeVectorSub(shift, shift, MultiplyRows(parentFrom.mPost, parentFrom.mTransform.GetRPivot()));
        KgeVectorAdd(shift, shift, MultiplyRows(parentTo.mPost, parentTo.mTransform.GetRPivot()));
    }

    // These two factors go to the left and right of each rotation. If pre- and post-rotations
    // agree, both are the identity, and the angles are spared the way through a matrix, which
    // could return other angles for the same rotation.
    KgeRMatrix before, after;
    KgeRMatrixDiv(before, to.mPre, from.mPre);
    KgeRMatrixTranspose(after, to.mPost);
    KgeRMatrixMult(after, from.mPost, after);
    const bool turns = KgeAMatrixCompare(before, KgeRMatrix(), kTolerance) != 0 ||
                       KgeAMatrixCompare(after, KgeRMatrix(), kTolerance) != 0;
    // Stands before the early return, so the curve nodes are asked for even if nothing is to be
    // converted.
    for (auto property : kProperties)
        (node.*property).GetKFCurveNode(true);
    if (!turns && KgeVectorLength2(shift) == 0)
        return;
    // The shift is the same at any time, so mSwings stays false and translation keys are moved,
    // not sampled. Only a turn leads to sampling, and then of the rotation alone.
    auto convert = [&](KTransformValues values) {
        KgeVectorAdd(values.mT, values.mT, shift);
        if (turns) {
            KgeRMatrix rotation(values.mR);
            KgeRMatrixMult(rotation, before, rotation);
            KgeRMatrixMult(rotation, rotation, after);
            values.mR = KgeRVector(rotation);
        }
        return values;
    };
    // mSetsProperties stays false: the properties keep their values, and takes or layers whose
    // results differ from these get curves.
    const KChange change{.mConvert = convert,
                         .mTurns = turns,
                         .mUsedQuaternion = from.mUsesQuaternion,
                         .mUsesQuaternion = from.mUsesQuaternion,
                         .mPeriod = period,
                         .mReducesKeys = reduceKeys};
    KConversion(node, change).Run();
}

// Both converters have the same signature, so one walk serves for either. A rate that gives no
// period ends it before any node is touched.
void ConvertNodes(KNyxNode& top, KNyxNode::EPivotSet target, double frameRate, bool reduceKeys,
                  decltype(ConvertWhole) convert)
{
    const KTime period = GetPeriod(frameRate);
    if (period <= 0)
        return;
    for (KNyxNodeWalk walk(top); KNyxNode* node = walk.Next();) {
        convert(*node, target, period, reduceKeys);
    }
}

} // namespace

// This walks from the node just as the recursive one does. The difference lies in the converter:
// ConvertSimply shifts by constants, ignores limits and writes to curves, not properties.
void KNyxNode::ConvertPivotAnimation(EPivotSet target, double frameRate, bool reduceKeys)
{
    ConvertNodes(*this, target, frameRate, reduceKeys, ConvertSimply);
}

void KNyxNode::ConvertPivotAnimationRecursive(EPivotSet target, double frameRate, bool reduceKeys)
{
    ConvertNodes(*this, target, frameRate, reduceKeys, ConvertWhole);
}

void KNyxNode::ResetPivotSetAndConvertAnimation(double frameRate, bool reduceKeys, bool keepCenters)
{
    // Checked before anything is reset. Otherwise the pivots would be cleared while the conversion
    // that makes up for them did nothing.
    if (GetPeriod(frameRate) <= 0)
        return;
    const KEndingGuard guard;
    if (!keepCenters)
        SetRotationPivotAsCenterRecursive({0, 0, 0, 0});
    ResetPivotSet(eDestinationSet);
    // KPivots takes nothing but the order from a set that is not in use, so the source pivots have
    // to be in use for their effect to reach the values. They are reset after the conversion, once
    // that has happened.
    for (KNyxNodeWalk walk(*this); KNyxNode* node = walk.Next();)
        node->SetPivotState(eSourceSet, ePivotsUsed);
    ConvertPivotAnimationRecursive(eDestinationSet, frameRate, reduceKeys);
    ResetPivotSet(eSourceSet);
    for (KNyxNodeWalk walk(*this); KNyxNode* node = walk.Next();)
        node->UpdatePropertiesFromPivotsAndLimits();
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/base/text/text.h"

#include <memory>
#include <vector>

namespace nyxsdk_cm_infra
{

class KChannelValues;
class KDataType;
class KFCurveNode;
class KgeRMatrix;
struct KgeQuaternion;

/// The changes of a curve node since its callbacks last ran, merged into one record.
class NYXSDK_API KFCurveNodeEvent : public KEventBase
{
public:
    KFCurveNodeEvent() { Clear(); }
    void Clear() { mType = 0, mCount = 0, mData = nullptr; }
    void Add(int type) { mType |= type, ++mCount; }
    int GetEventCount() const { return mCount; }
    void SetData(void* data) { mData = data; }
    void* GetData() const { return mData; }

private:
    int mCount;
    void* mData;
};

/// The event lives until all callbacks have run.
using KFCurveNodeCallback = KCurveCallbacks<KFCurveNode, KFCurveNodeEvent>::Function;

/// The candidates of a node, of its layers and of all that is below them, to be put back later.
class NYXSDK_API KFCurveNodeCandidateState
{
public:
    void SetCandidateTotalTime(KTime time) { mTotalTime = time; }
    /// The time of the curve's own candidate.
    void SetCandidateSpecificTime(KTime time) { mCurveTime = time; }
    /// Does nothing.
    void Dump(int) const {}

private:
    friend class KFCurveNode;

    int mLayerId = 0;
    int mSpecificMethod = 0;
    int mTotalMethod = 0;
    double mTotalValue[4] = {};
    KTime mTotalTime;
    KTime mCurveTime;
    double mCurveCandidate = 0;
    double mCurveValue = 0;
    std::vector<KFCurveNodeCandidateState> mChildren;
    std::vector<KFCurveNodeCandidateState> mLayers; // those after a base node, in their order
};

/// A channel in a tree of animated channels. A node has a name, holds a curve or groups other nodes, and may
/// be the base of a chain of layers: nodes of the same build whose values are combined with its own.
///
/// Arrays of values follow the tree: a node's own curve first, then its children in order. Functions that
/// take such an array return the position behind the values they used. Arrays of channels choose curves:
/// place 0 stands for the node's own curve and place i for child i, whose own children go on from there. Null
/// chooses all.
class NYXSDK_API KFCurveNode : public KSmallBlock
{
public:
    /// How the layers of a node are combined, and so the value that a new layer starts with.
    enum ELayerType : int {
        eLayerUntyped = 0, // added, as the next one
        eLayerAdditive = 1,
        eLayerEuler = 2, // three angles; rotations follow each other
        eLayerMultiplicative = 3,
        eLayerQuaternion = 4, // four channels; evaluation shows them as three angles
    };

    /// What changed, as a set of bits.
    enum EChange : int {
        eVisibilityChanged = 1,
        eDestroyed = 2,
        eCurveChanged = 4, // another curve, not its keys
        eTimeWarpChanged = 8,
        eLayersChanged = 16, // also the settings of a rotation
    };

    enum ECandidateMethod : int {
        eCandidateNone = 1,
        eCandidateSet = 2,
        eCandidateDistributed = 3, // the total candidate went to a layer
    };

    /// What a node shares with its instances and its layers.
    struct NameInfo
    {
        KString mName;
        KString mTimeWarpName;
        KDataType* mDataType = nullptr;
    };

    KFCurveNode(const char* name, const char* timeWarpName, KDataType* dataType, int layerType, int layerId);
    /// An instance of the template: it has the same names.
    explicit KFCurveNode(KFCurveNode* templateNode);
    KFCurveNode(const KFCurveNode&) = delete; // Clone and CopyFrom copy
    KFCurveNode& operator=(const KFCurveNode&) = delete;
    /// Takes the node out of its parent and deletes its curve, its layers and, unless it is of the container
    /// type, its children.
    virtual ~KFCurveNode();
    void Destroy(int = 0) { delete this; }

    // ---- The tree

    /// Deletes all that the destructor does and keeps the node.
    virtual void Clear();
    /// Takes the child over, out of its old parent if it has one. Returns its index, -1 when the child would
    /// end up below itself.
    virtual int Add(KFCurveNode* child);
    virtual void Remove(int index);
    virtual void Delete(int index);
    void Delete(KFCurveNode* child);
    virtual int GetCount() const { return mChildren.GetCount(); }
    /// Null when the index is out of range.
    virtual KFCurveNode* Get(int index) const;
    virtual bool IsChild(KFCurveNode* node, bool recursive = false) const;
    /// The first child of the data type.
    virtual KFCurveNode* Find(KDataType* dataType) const;
    // These return an index, -1 for none. Names are compared without regard to case.
    virtual int Find(KFCurveNode* child) const;
    virtual int Find(const char* name) const;
    virtual void SetParent(KFCurveNode* parent) { mParent = parent; }
    virtual KFCurveNode* GetParent() const { return mParent; }
    /// Like Add, but puts the child before the first one with a name that is not lower, and leaves it without
    /// a parent.
    virtual int SortedAdd(KFCurveNode* child);

    // These search all that is below the node, depth first.
    /// The names of a path stand between "/". "T", "R" and "S" also find the channels of the local transform
    /// by their data types.
    KFCurveNode* FindRecursive(const char* path) const;
    KFCurveNode* FindRecursive(KDataType* dataType) const;
    /// The child of that name, a new one if need be.
    KFCurveNode* FindOrCreate(const char* name, bool createCurve);
    /// Finds the curves of X, Y and Z of the local transform. False when one of the nine is missing.
    bool GetTransformCurves(KFCurve* translation[3], KFCurve* rotation[3], KFCurve* scaling[3]) const;

    // ---- Names, data type and settings

    const char* GetName() const { return mNames->mName; }
    /// In files the "UserName".
    const char* GetTimeWarpName() const { return mNames->mTimeWarpName; }
    void SetTimeWarpName(const char* name) { mNames->mTimeWarpName = name; }
    void SetNameInfo(std::shared_ptr<NameInfo> names);
    KDataType* GetDataType() const { return mNames->mDataType; }
    /// Empty without a data type.
    const char* GetTypeName() const;

    /// For Euler angles; the same for the layers that follow.
    void SetRotationOrder(int order);
    int GetRotationOrder() const { return mRotationOrder; }
    /// Whether a rotation takes the shortest way from key to key.
    void SetUseQuaternion(bool use);
    bool GetUseQuaternion() const { return mUseQuaternion; }

    int GetIOType() const { return mFlags & eIOType; }
    void SetIOType(int type) { SetFlag(eIOType, type & eIOType); }
    /// A node of the container type does not own its children.
    int GetContainerType() const { return mFlags & eContainerType; }
    void SetContainerType(int type) { SetFlag(eContainerType, type & eContainerType); }
    int GetTakeType() const { return mFlags & eTakeType; }
    void SetTakeType(int type) { SetFlag(eTakeType, type & eTakeType); }
    bool IsExpended() const { return mFlags & eExpended; }
    void SetExpended(bool expended) { SetFlag(eExpended, expended); }
    bool GetVisibility() const { return mFlags & eVisible; }
    /// The index chooses one child instead of this node.
    void SetVisibility(bool visible, bool recursive = false, bool withLayers = false, int childIndex = -1);
    /// Visible and with a curve.
    bool IsEditable() const { return GetVisibility() && mCurve; }

    // Locks count, for the node and for all that is below it and in its layers.
    void UserLockAdd() { AddUserLocks(1); }
    void UserLockRemove() { AddUserLocks(-1); }
    bool IsUserLocked() const { return mUserLocks != 0; }

    // ---- The curve

    KFCurve* FCurveGet() const { return mCurve.get(); }
    /// Takes the curve over. Returns the one before, which then is the caller's, unless it was destroyed.
    KFCurve* FCurveSet(KFCurve* curve, bool destroyOld = false);
    void FCurveReplace(KFCurve* curve) { FCurveSet(curve, true); }
    /// Makes the missing curves at the ends of the tree.
    void CreateFCurve();
    /// Whether none is missing there.
    bool FCurveCreated() const;

    // These fail without a curve, and for a locked node if they are to respect that.
    bool SetPreExtrapolation(unsigned mode, bool respectLock);
    bool SetPreExtrapolationCount(unsigned count, bool respectLock);
    bool SetPostExtrapolation(unsigned mode, bool respectLock);
    bool SetPostExtrapolationCount(unsigned count, bool respectLock);
    /// Red, green and blue; null without a curve.
    float* GetColor() const { return mCurve ? mCurve->GetColor() : nullptr; }
    void SetColor(const float* rgb);

    // ---- Clones, templates and data nodes

    KFCurveNode* Clone(bool asInstance) const { return CloneTemplate(asInstance, true, false, -1); }
    /// Clones the node and what is below it, without the layers. With createCurves, curves that are not
    /// copied are made anew. The layer id -1 stands for the node's own.
    KFCurveNode* CloneTemplate(bool asInstance, bool copyCurves, bool createCurves, int layerId) const;
    /// Makes this tree take its names from the other one, as far as the two are alike.
    void TemplateSet(KFCurveNode* templateNode);
    KFCurveNode* TemplateGet() const { return mTemplate; }
    /// Lets the node stand for another one; null or itself ends that.
    void DataNodeSet(KFCurveNode* node, bool recursive = true);
    /// The node that this one stands for in the end.
    KFCurveNode* DataNodeGet();

    // ---- Time warp: a node whose value, in seconds, is the time at which this one is evaluated

    KFCurveNode* TimeWarpGet() const { return mTimeWarp; }
    /// Nodes share a time warp; the last one that lets go of it deletes it.
    void TimeWarpSet(KFCurveNode* node);
    /// The time at which the node is evaluated.
    KTime WarpTime(KTime time, bool candidate);
    int IncReferenceCount() { return ++mReferenceCount; }
    int DecReferenceCount() { return --mReferenceCount; }
    int GetReferenceCount() const { return mReferenceCount; }

    // ---- Layers. Their ids rise along the chain, which begins with the base node and its id 0.

    /// A node without layers takes every layer id for 0.
    void SetMultiLayer(bool on);
    bool IsMultiLayer() const { return mFlags & eMultiLayer; }
    int GetCorrectLayerID(int id) const { return IsMultiLayer() ? id : 0; }
    int GetLayerID() const { return mLayerId; }
    void SetLayerID(int id) { mLayerId = id, RaiseEditStamp(); }
    int GetLayerType() const { return mLayerType; }
    /// The layer type; that of a rotation only for a node that has just the channels of one.
    int GetUsedLayerType() const;
    /// Also adds or deletes the fourth channel of a quaternion.
    void SetLayerType(int type, KFCurveNode* objectLayer);
    /// The values that change nothing in a layer.
    void GetZeroValues(double* values) const;

    /// The next one in the chain.
    KFCurveNode* LayerGet() const { return mLayer; }
    void LayerSet(KFCurveNode* node, bool destroyOld);
    /// The base node of the chain.
    KFCurveNode* ObjectLayerGet() const { return mObjectLayer; }
    void ObjectLayerSet(KFCurveNode* node) { mObjectLayer = node; }
    // From this node on; null for none.
    KFCurveNode* LayerGet(int id);
    KFCurveNode* GetLayerNode(int id);
    KFCurveNode* GetCorrectLayer(int id, bool create);
    /// The node behind which the layer stands or would stand. Null for 0.
    KFCurveNode* GetPreviousLayer(int id);
    void CreateLayerAt(int id);
    /// Returns the layer, which then is the caller's, unless it was destroyed.
    KFCurveNode* RemoveLayer(int id, bool destroy);
    KFCurveNode* InsertOrCopyLayer(int id, KFCurveNode* source);

    // ---- Evaluation

    /// How many values the functions below write at most, also for a layer. A child without curve and
    /// children keeps one place.
    int GetValueCount() const;
    /// The count of values that GeneralEvaluate writes.
    int GetShownCount() const;
    /// The bare curves: no time warp, no layers, no shortest way.
    double* Evaluate(double* values, KTime time, int* last = nullptr) const;
    /// What the node shows. Candidates count, and are stored, only when asked for.
    double* GeneralEvaluate(double* values, KTime time, int* last = nullptr, bool candidate = false);
    double* CandidateEvaluate(double* values, KTime time, int* last = nullptr)
    {
        return GeneralEvaluate(values, time, last, true);
    }
    /// One layer alone; a quaternion as its four channels.
    double* EvaluateSpecificLayer(double* values, KTime time, int layerId, int* last = nullptr)
    {
        return EvaluateLayer(values, time, layerId, last, false);
    }
    double* CandidateEvaluateSpecificLayer(double* values, KTime time, int layerId, int* last = nullptr)
    {
        return EvaluateLayer(values, time, layerId, last, true);
    }

    // These combine the caller's values with all layers but the given one, or with all before or after it.
    void EvaluateCurvesExceptLayerRecursiveAdd(double* values, KTime time, int layerId, int* last = nullptr);
    void EvaluateCurvesExceptLayerRecursiveMult(double* values, KTime time, int layerId, int* last = nullptr);
    void EvaluateCurvesBeforeLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                    int* last = nullptr);
    void EvaluateCurvesAfterLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                   int* last = nullptr);
    void EvaluateCurvesBeforeLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                                int* last = nullptr);
    void EvaluateCurvesAfterLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                               int* last = nullptr);

    /// The Bezier points of a rotation from the key before the time to the one after it; on a key, both are
    /// that one. Outside the keys nothing is written.
    void GetQuaternionInterpolationBezierPoints(KTime time, KgeQuaternion& q0, KgeQuaternion& q1,
                                                KgeQuaternion& q2, KgeQuaternion& q3);

    // ---- Candidates: values proposed for a time, not yet keys. The total one is what the node is to show
    // with all its layers.

    // Like strchr, those that take values return the place behind them in an array that may be const.

    /// Proposes what a base node is to show.
    double* CandidateSet(KTime time, const double* values, int layerId = 0, int childIndex = 0);
    /// Proposes the values of one layer.
    double* CandidateSetSpecificLayer(KTime time, const double* values, int layerId);
    double* CandidateGet(double* values, int = 0) const;
    double* CandidateGetWithTime(double* values, KTime& time) const;
    /// Null, with the values that change nothing, when there is no such layer.
    double* CandidateGetSpecificLayer(double* values, KTime& time, int layerId);
    /// What the layer has to hold so that the node shows the total.
    void ComputeCandidateForLayer(double* result, const double* total, KTime time, int layerId,
                                  int* last = nullptr);
    /// Turns the candidate into keys on a layer; see KFCurve::CandidateKey. With neutralKey the keys change
    /// nothing. Clears all candidates.
    bool CandidateKey(int* last = nullptr, int layerId = 0, const bool* channels = nullptr,
                      bool neutralKey = false, int interpolation = eInterpolationCubic,
                      int tangentMode = eTangentUser, int continuity = eContinuitySmooth,
                      bool tangentOverride = true, KTime time = KTIME_PLUS_INFINITY, double tolerance = 0);
    bool CandidateKeySpecificLayer(int* last, int layerId, const bool* channels, int interpolation,
                                   int tangentMode, int continuity, bool tangentOverride, KTime time,
                                   double tolerance);
    bool CandidateClear(int layerId = 0, bool withLayers = false);
    void CandidateClearSubLayers();

    bool IsCandidate() const { return mCandidateTotalMethod == eCandidateSet; }
    /// Whether values that were proposed for the time have not yet become keys.
    bool HasProposalAt(KTime time);
    int GetCandidateSpecificMethod() const { return mCandidateSpecificMethod; }
    void SetCandidateSpecificMethod(int method) { mCandidateSpecificMethod = method, RaiseEditStamp(); }
    int GetCandidateTotalMethod() const { return mCandidateTotalMethod; }
    void SetCandidateTotalMethod(int method) { mCandidateTotalMethod = method, RaiseEditStamp(); }
    KTime GetCandidateTotalTime() const { return mCandidateTotalTime; }
    void SetCandidateTotalTime(KTime time) { mCandidateTotalTime = time, RaiseEditStamp(); }
    double* GetCandidateTotalValue() { return mCandidateTotalValue; }
    void SetCandidateTotalValue(const double* values);
    int GetCandidateTotalValueSize() const { return 4; }
    void CandidateGetTotalCandidate(double* values, KTime& time) const;

    void GetCandidateState(KFCurveNodeCandidateState& state) const;
    /// With removeLayers, layers that the state does not know are deleted.
    void SetCandidateState(const KFCurveNodeCandidateState& state, bool removeLayers);

    // ---- Keys

    /// The counts of curves and keys, and of the keys of the curves that have the fewest and the most.
    void KeyGetCount(int& curves, int& keys, int& fewest, int& most) const;
    int KeyGetCount(bool withLayers = false) const;
    /// All layers together.
    int KeyGetCountOnChild(int index) const;
    // The curve given, if any, counts as well.
    void GetCurveWithFirstKey(KFCurve*& curve, const bool* channels = nullptr, bool withLayers = false) const;
    void GetCurveWithLastKey(KFCurve*& curve, const bool* channels = nullptr, bool withLayers = false) const;
    /// Minus infinity without keys.
    KTime GetFirstKeyTime(const bool* channels = nullptr, bool withLayers = false) const;
    /// Infinity without keys.
    KTime GetLastKeyTime(const bool* channels = nullptr, bool withLayers = false) const;
    // The given time when there is no such key.
    KTime GetPrevKeyTime(KTime time, const bool* channels = nullptr) const;
    /// The layers are this node's own, not those of the channels below.
    KTime GetNextKeyTime(KTime time, const bool* channels = nullptr, bool withLayers = false) const;

    /// Widens the interval to hold all keys, those of the layers too. False, with nothing changed, without
    /// keys.
    bool GetAnimationInterval(KTime& start, KTime& stop) const;
    bool GetAnimationIntervalRecursive(KTime& start, KTime& stop) const
    {
        return GetAnimationInterval(start, stop);
    }
    /// The interval of all keys; from infinity to minus infinity without keys.
    void GetTimeSpan(KTime& start, KTime& stop) const;

    /// Whether all (2), some (1) or none (0) of the curves have a key there with a value within the limits.
    /// The tolerance is a part of the way to the next key.
    int IsKey(KTime& time, int* last = nullptr, const bool* channels = nullptr, double tolerance = 0,
              double lowest = -1e300, double highest = 1e300) const;
    /// Guesses whether a curve was sampled, with a period that is not longer.
    bool LookLikeSampledData(KTime period) const;

    // Both give every curve a key with automatic tangents. A continuous rotation takes the angles that are
    // nearest to those before.
    double* KeyAdd(KTime time, const double* values);
    double* KeyAppend(KTime time, const double* values, bool continuousRotation = false);
    bool DeleteKey(KTime& time, const bool* channels = nullptr, double tolerance = 0);
    void Delete(KTime start, KTime stop);
    // The values that the curves have without keys.
    double* GetValue(double* values) const;
    double* SetValue(const double* values);

    // ---- Copies and replacement. With transfer, the source gives its curves away. Channels below go by
    // their places, not by their names: an empty take gets none, and one with another order gets them mixed
    // up.

    void CopyFrom(KFCurveNode* source, bool transfer = false);
    void SingleLayerCopyFrom(KFCurveNode* source, bool transfer);
    void LayerCopyFromRecursive(KFCurveNode* source, bool transfer);
    KFCurveNode* Copy(KTime start = KTIME_MINUS_INFINITY, KTime stop = KTIME_PLUS_INFINITY) const;
    KFCurveNode* SingleLayerCopy(KTime start, KTime stop) const;

    /// Puts the source's keys of the span in place of this tree's; see KFCurve::Replace. Rotations go on
    /// without a jump.
    void Replace(KFCurveNode* source, KTime start = KTIME_MINUS_INFINITY, KTime stop = KTIME_PLUS_INFINITY,
                 bool exactSpan = false, bool keysAtBounds = true, KTime offset = 0);
    void ReplaceForQuaternion(KFCurveNode* source, KTime start, KTime stop, double scaleStart,
                              double scaleStop, bool exactSpan = false, bool keysAtBounds = true,
                              KTime offset = 0);
    /// What to add to the angles so that they follow the reference; true when the second one turns around.
    bool GetContinuousOffset(double offset[3], const double values[3], const double reference[3]) const;
    void GetContinuousRotation(double result[3], const double values[3], KTime time) const;

    // ---- Changes. Callbacks run from the last registered to the first.

    void CallbackRegister(KFCurveNodeCallback callback, void* data);
    void CallbackUnregister(KFCurveNodeCallback callback, void* data);
    /// While switched off, changes are gathered; then they are reported as one, from the first registered
    /// callback to the last.
    bool CallbackEnable(bool enable);
    bool CallbackIsEnable() const;
    void CallbackClear();
    void CallbackAddEvent(int type);
    // The sums of the curves' own ids.
    int GetUpdateId() const;
    int GetValuesUpdateId() const;
    /// Counts the node's own events while it has callbacks.
    int GetNodeUpdateId() const { return mNodeUpdateId; }

    // ---- Records in the field file

    /// Writes the node with all that is below it. Short names are "T", "R" and "S" for the local transform.
    bool NyxStore(KNyx* file, bool onlyDefaults = false, bool shortNames = false, bool skipUserName = false,
                  const char* recordName = "Channel", bool withColor = false, bool olderKeyVersion = false);
    /// Reads the next channel into this node. Without create, channels that the tree lacks are skipped.
    bool NyxRetrieve(KNyx* file, bool onlyDefaults = false, bool create = false, bool withColor = false);
    // For callers that have opened the record themselves, and for those that read the children themselves.
    bool NyxInternalRetrieve(KNyx* file, bool onlyDefaults = false, bool create = false,
                             bool withColor = false);
    bool NyxTimeWarpNameRetrieve(KNyx* file);
    bool NyxLayerAndTimeWarpRetrieve(KNyx* file, bool onlyDefaults = false, bool = false, bool = false);

protected:
    void FromTotalCandidateToSpecificCandidate(int layerId);

private:
    enum EFlag : unsigned {
        eIOType = 0x01,
        eVisible = 0x02,
        eContainerType = 0x08,
        eTakeType = 0x10,
        eExpended = 0x20,
        eMultiLayer = 0x40,
    };
    struct KCallbacks;

    void SetFlag(unsigned flag, bool on) { mFlags = on ? mFlags | flag : mFlags & ~flag; }
    void AddUserLocks(int count);
    KFCurve* GetUnlockedCurve(bool respectLock) const;
    bool PrepareChild(KFCurveNode* child);
    KFCurveNode* FindStep(std::string_view name) const;
    void DropTimeWarp();
    void RunCallbacks(bool lastFirst);

    KFCurveNode* FindPlaceForLayer(int id);
    KFCurveNode* InsertLayer(int id);
    KFCurveNode* UnlinkLayer();
    void DeleteLayer();

    /// Whether the node shows its four channels as three angles.
    bool IsQuaternion() const { return mLayerId == 0 && GetUsedLayerType() == eLayerQuaternion; }
    int GetTotalCount() const;
    bool HasRotationCurves() const;
    double* EvaluateChildren(double* values, KTime time, int* last, bool candidate);
    double* RotationNodeEvaluate(double* values, KTime time, int* last, bool candidate);
    void CombineWithLayers(double* values, KTime time, bool candidate);
    double* EvaluateLayer(double* values, KTime time, int layerId, int* last, bool candidate);
    template <class Test, class Function>
    void ForLayers(KTime time, int* last, Test test, Function function);
    template <class Test>
    void MultiplyAngles(KgeRMatrix& rotation, KTime time, int* last, Test test);
    template <class Test>
    void MultiplyQuaternions(KgeQuaternion& rotation, KTime time, int* last, Test test);

    void CopyCandidates(const KFCurveNode& other);
    bool IsProposed() const { return IsCandidate() && mCandidateSpecificMethod != eCandidateNone; }
    void SetValuesWithoutKeys(KTime time, const double* values, int layerId);
    double* SetLayerCandidate(KTime time, const double* values, int layerId);
    KChannelValues GetTotalCandidate() const;
    double* GatherTotalCandidate(double* values) const;
    void GetOwnCandidateState(KFCurveNodeCandidateState& state) const;
    void SetOwnCandidateState(const KFCurveNodeCandidateState& state);

    void ReplaceAngles(KFCurveNode* source, KTime start, KTime stop, bool exactSpan, bool keysAtBounds,
                       KTime offset);

    struct KReading;
    static KFCurveNode* ReadChannel(KReading reading, KFCurveNode* parent);
    KFCurveNode* ReadLayer(KReading reading);
    void ReadBlock(const KReading& reading);
    void ReadLayerSettings(KNyx& file);
    void ReadLayersAndTimeWarp(const KReading& reading);
    KFCurveNode* FindStored(std::string_view name) const;
    friend KFCurveNode* KFCurveNodeCreate(KNyx* file, KFCurveNode* parent, bool onlyDefaults, bool create,
                                          bool withColor);
    friend KFCurveNode* KFCurveNodeLayerCreate(KNyx* file, KFCurveNode* node, bool onlyDefaults);

    std::shared_ptr<NameInfo> mNames;
    KArrayTemplate<KFCurveNode*> mChildren;
    std::unique_ptr<KFCurve> mCurve;
    KFCurveNode* mParent = nullptr;
    KFCurveNode* mLayer = nullptr; // owned
    KFCurveNode* mObjectLayer = this;
    KFCurveNode* mTimeWarp = nullptr; // counted
    KFCurveNode* mTemplate = nullptr;
    KFCurveNode* mDataNode = nullptr;
    std::unique_ptr<KCallbacks> mCallbacks; // made for the first one

    unsigned mFlags = eExpended | eMultiLayer;
    bool mIsWarping = false; // it is being asked for a time
    bool mUseQuaternion = false;
    int mRotationOrder = 0;
    int mLayerType = eLayerUntyped;
    int mLayerId = 0;
    int mReferenceCount = 0;
    int mUserLocks = 0;
    int mNodeUpdateId = 0;

    int mCandidateSpecificMethod = eCandidateNone;
    int mCandidateTotalMethod = eCandidateNone;
    double mCandidateTotalValue[4] = {};
    KTime mCandidateTotalTime = KTIME_PLUS_INFINITY;
};

// Each returns a node that is the caller's.

/// The data type goes by its name; an unknown one gives none.
NYXSDK_API KFCurveNode* KFCurveNodeCreate(const char* name, const char* timeWarpName,
                                          const char* dataTypeName, int layerType, int layerId);
NYXSDK_API KFCurveNode* KFCurveNodeCreate(const char* name, KDataType* dataType, int layerType, int layerId);
/// An instance of the template.
NYXSDK_API KFCurveNode* KFCurveNodeCreate(KFCurveNode* templateNode);
/// Also makes a child for each member of a data type that has several. No node gets a curve.
NYXSDK_API KFCurveNode* FCurveNodeCreateFromDataType(KDataType* dataType, const char* name);

/// Reads the next channel; null when there is none. With a parent, the node is its child: the one that has
/// the name or, with create, a new one.
NYXSDK_API KFCurveNode* KFCurveNodeCreate(KNyx* file, KFCurveNode* parent, bool onlyDefaults, bool create,
                                          bool withColor);
NYXSDK_API KFCurveNode* KFCurveNodeCreate(KNyx* file, bool onlyDefaults, bool withColor);
/// Reads the next layer of the node.
NYXSDK_API KFCurveNode* KFCurveNodeLayerCreate(KNyx* file, KFCurveNode* node, bool onlyDefaults);

} // namespace nyxsdk_cm_infra

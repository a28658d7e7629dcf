#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/animation/transform_algebra.h"
#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/scene/nodes/node_cache.h"

namespace nyxsdk_cm_infra
{

class KNyxCamera;
class KNyxCameraSwitcher;
class KNyxCharacter;
class KNyxGeometry;
class KNyxLight;
class KNyxLodGroup;
class KNyxMarker;
class KNyxMesh;
class KNyxNodeAttribute;
class KNyxNodeLimits;
class KNyxNull;
class KNyxNurb;
class KNyxNurbsCurve;
class KNyxNurbsSurface;
class KNyxOpticalReference;
class KNyxPatch;
class KNyxSkeleton;
class KNyxSubdiv;
class KNyxSurfaceMaterial;
class KNyxTrimNurbsSurface;

namespace KNyxNode_internal
{
struct KNyxNodeData;
}

/// An element of the scene's hierarchy: it stands somewhere, below a parent, and carries what is to be seen
/// there. Parent, children, attributes, materials and targets are connections.
///
/// A node's place in space comes from its translation, rotation and scaling, which takes may animate, and
/// from its pivot sets. With the library's * a child's global matrix is `parent * local`. Every answer is
/// that of the moment: results are kept, but no longer than until the next edit.
class NYXSDK_API KNyxNode : public KNyxTakeNodeContainer, private KNyxPropertyPageListener
{
    NYX_OBJECT_CLASS(KNyxNode, KNyxTakeNodeContainer)

public:
    enum EPivotSet {
        eSourceSet,      // what the properties describe and what places the node
        eDestinationSet, // what its animation may be converted to
    };
    /// Whether conversions take account of a pivot set.
    enum EPivotState : unsigned { ePivotsUsed, ePivotsUnused };

    /// Known by their letters in files.
    enum EShadingMode : int { eShadingNone, eShadingW, eShadingF, eShadingY, eShadingT, eShadingU };
    enum EMultiTakeMode : int { eMultiTakeOff, eMultiTakeOn };
    enum ECullingType : int { eCullingOff, eCullingOnCCW, eCullingOnCW };

    enum EError {
        eNoError = -1,
        eTakeNodeError,
        eNodeNameClash,
        eMaterialNameClash,
        eTextureNameClash,
        eVideoNameClash,
        eTargetNotAChild,
        eCyclicGraph,
        eIndexOutOfRange,
        eAttributeNotConnected,
    };

    // ---- Properties. Those of pivots and limits take effect with UpdatePivotsAndLimitsFromProperties.

    KVectorProperty LclTranslation;
    KVectorProperty LclRotation; // degrees
    KVectorProperty LclScaling;
    KNumberProperty Visibility;
    KBoolProperty Show;

    KVectorProperty RotationOffset, RotationPivot, ScalingOffset, ScalingPivot;
    KVectorProperty PreRotation, PostRotation;
    KNyxTypedProperty<ERotationOrder> RotationOrder;
    KBoolProperty RotationSpaceForLimitOnly;
    KBoolProperty QuaternionInterpolate;
    KVectorProperty GeometricTranslation, GeometricRotation, GeometricScaling; // of the attribute alone
    KNyxTypedProperty<ETransformInheritType> InheritType;

    KBoolProperty TranslationActive;
    KVectorProperty TranslationMin, TranslationMax;
    KBoolProperty TranslationMinX, TranslationMinY, TranslationMinZ;
    KBoolProperty TranslationMaxX, TranslationMaxY, TranslationMaxZ;
    /// Without it the rotation order, the pre-rotation and the post-rotation count for nothing.
    KBoolProperty RotationActive;
    KVectorProperty RotationMin, RotationMax;
    KBoolProperty RotationMinX, RotationMinY, RotationMinZ;
    KBoolProperty RotationMaxX, RotationMaxY, RotationMaxZ;
    KBoolProperty ScalingActive;
    KVectorProperty ScalingMin, ScalingMax;
    KBoolProperty ScalingMinX, ScalingMinY, ScalingMinZ;
    KBoolProperty ScalingMaxX, ScalingMaxY, ScalingMaxZ;

    // For programs that solve joints
    KNumberProperty AxisLen;
    KNumberProperty RotationStiffnessX, RotationStiffnessY, RotationStiffnessZ;
    KNumberProperty MinDampRangeX, MinDampRangeY, MinDampRangeZ;
    KNumberProperty MaxDampRangeX, MaxDampRangeY, MaxDampRangeZ;
    KNumberProperty MinDampStrengthX, MinDampStrengthY, MinDampStrengthZ;
    KNumberProperty MaxDampStrengthX, MaxDampStrengthY, MaxDampStrengthZ;
    KNumberProperty PreferedAngleX, PreferedAngleY, PreferedAngleZ;

    KNyxProperty LookAtProperty, UpVectorProperty; // the targets are their sources
    KBoolProperty NegativePercentShapeSupport;
    KNyxTypedProperty<int> DefaultAttributeIndex;

    int mCullingType = eCullingOff;
    /// Set by readers of old files, whose inherit types KNyxScene::FixInheritType has to look at.
    bool mNeedsInheritTypeFix = false;

    // ---- Hierarchy. A node is never connected below itself: AddChild and plain connections refuse it.
    // Destroy(true) ends a node with all below it. Destroy() leaves its children in the scene, and in native
    // files, without a parent.

    KNyxNode* GetParent() const;
    /// Moves the child here from where it was, behind the other children. The child is not turned or scaled
    /// for the axes and the unit of its new scene: ConvertScene does that before.
    bool AddChild(KNyxNode* child);
    KNyxNode* RemoveChild(KNyxNode* child);
    /// With recursive, all nodes below this one.
    int GetChildCount(bool recursive = false) const;
    /// Null when the index is out of range.
    KNyxNode* GetChild(int index) const;
    /// The first one of that name, each node before its children. Case counts. Goes through all nodes: who
    /// looks for many makes a map first.
    KNyxNode* FindChild(const char* name, bool recursive = true, bool initialName = false) const;

    // Names of children that a reader has yet to find.
    void AddChildName(const char* name);
    /// Null when the index is out of range.
    const char* GetChildName(unsigned int index) const;
    unsigned int GetChildNameCount() const;

    // ---- Attributes: what the node stands for. One of them is the default.

    /// The default attribute; null without one.
    KNyxNodeAttribute* GetNodeAttribute() const
    {
        return GetNodeAttributeByIndex(GetDefaultNodeAttributeIndex());
    }
    /// Leaves the node with this attribute alone, or with none, and returns the default one of before. The
    /// others are destroyed, unless another node uses them. One that the node has already only becomes the
    /// default.
    KNyxNodeAttribute* SetNodeAttribute(KNyxNodeAttribute* attribute);
    int GetNodeAttributeCount() const;
    /// Null when the index is out of range.
    KNyxNodeAttribute* GetNodeAttributeByIndex(int index) const;
    /// -1 when the node does not have it.
    int GetNodeAttributeIndex(const KNyxNodeAttribute* attribute) const;
    int GetDefaultNodeAttributeIndex() const { return DefaultAttributeIndex.Get(); }
    bool SetDefaultNodeAttributeIndex(int index);
    bool AddNodeAttribute(KNyxNodeAttribute* attribute);
    // These return the attribute, which lives on; null when there was none.
    KNyxNodeAttribute* RemoveNodeAttribute(KNyxNodeAttribute* attribute);
    KNyxNodeAttribute* RemoveNodeAttributeByIndex(int index);

    // The default attribute, when it is of that kind.
    KNyxNull* GetNull() const;
    KNyxMarker* GetMarker() const;
    KNyxSkeleton* GetSkeleton() const;
    KNyxCamera* GetCamera() const;
    KNyxCameraSwitcher* GetCameraSwitcher() const;
    KNyxLight* GetLight() const;
    KNyxOpticalReference* GetOpticalReference() const;
    KNyxLodGroup* GetLodGroup() const;
    KNyxGeometry* GetGeometry() const;
    // The default attribute or else the first one of that kind.
    KNyxMesh* GetMesh() const;
    KNyxNurb* GetNurb() const;
    KNyxPatch* GetPatch() const;
    KNyxNurbsCurve* GetNurbsCurve() const;
    KNyxTrimNurbsSurface* GetTrimNurbsSurface() const;
    KNyxNurbsSurface* GetNurbsSurface() const;
    KNyxSubdiv* GetSubdiv() const;

    // ---- Materials

    // Polygons keep their materials when others come or go, so leave the indices alone. Those whose material
    // has left get the next one that comes, unless their index is set to -1. For a wholly new list, call
    // RemoveAllMaterials, add the new ones, and then write the indices.

    /// The material's index; -1 when the node had it before. One that no node of its own document uses moves
    /// into the document of this node.
    int AddMaterial(KNyxSurfaceMaterial* material);
    bool RemoveMaterial(KNyxSurfaceMaterial* material);
    int GetMaterialCount() const;
    /// Null when the index is out of range.
    KNyxSurfaceMaterial* GetMaterial(int index) const;
    /// -1 when none has the name.
    int GetMaterialIndex(const char* name) const;
    void RemoveAllMaterials(); // begins a new list: the indices of polygons stay as they are

    // ---- Targets: the node's x axis points at the first one, its y axis is turned towards the second one.
    // Null takes the target away.

    void SetTarget(KNyxNode* target);
    KNyxNode* GetTarget() const;
    /// A rotation in degrees that comes before that to the target.
    void SetPostTargetRotation(const KNyxVector4& rotation);
    const KNyxVector4& GetPostTargetRotation() const;
    void SetTargetUp(KNyxNode* target);
    KNyxNode* GetTargetUp() const;
    /// Kept for files; no evaluation uses it.
    void SetTargetUpVector(const KNyxVector4& vector);
    const KNyxVector4& GetTargetUpVector() const;

    // ---- Display

    /// Sets "Visibility" and "Show".
    void SetVisibility(bool visible);
    bool GetVisibility() const { return Visibility.Get() != 0; }
    void SetShadingMode(EShadingMode mode) { mShadingMode = mode; }
    EShadingMode GetShadingMode() const { return mShadingMode; }
    void SetMultiLayer(bool on) { mMultiLayer = on; }
    bool GetMultiLayer() const { return mMultiLayer; }
    void SetMultiTakeMode(EMultiTakeMode mode) { mMultiTakeMode = mode; }
    EMultiTakeMode GetMultiTakeMode() const { return mMultiTakeMode; }

    // ---- The properties of the local transform, by other names

    void SetDefaultT(const KNyxVector4& t) { SetVector(LclTranslation, t); }
    KNyxVector4& GetDefaultT(KNyxVector4& t) const { return GetVector(LclTranslation, t); }
    void SetDefaultR(const KNyxVector4& r) { SetVector(LclRotation, r); }
    KNyxVector4& GetDefaultR(KNyxVector4& r) const { return GetVector(LclRotation, r); }
    void SetDefaultS(const KNyxVector4& s) { SetVector(LclScaling, s); }
    KNyxVector4& GetDefaultS(KNyxVector4& s) const { return GetVector(LclScaling, s); }
    void SetDefaultVisibility(double visibility);
    double GetDefaultVisibility() const { return Visibility.IsValid() ? Visibility.Get() : 1; }
    void SetTransformationInheritType(ETransformInheritType type);
    void GetTransformationInheritType(ETransformInheritType& type) const { type = InheritType.Get(); }

    // ---- Joints. Each triple is kept in three properties.

    void SetRotationStiffness(const KNyxVector4& stiffness);
    KNyxVector4 GetRotationStiffness() const;
    void SetMinDampRange(const KNyxVector4& range);
    KNyxVector4 GetMinDampRange() const;
    void SetMaxDampRange(const KNyxVector4& range);
    KNyxVector4 GetMaxDampRange() const;
    void SetMinDampStrength(const KNyxVector4& strength);
    KNyxVector4 GetMinDampStrength() const;
    void SetMaxDampStrength(const KNyxVector4& strength);
    KNyxVector4 GetMaxDampStrength() const;
    void SetPreferedAngle(const KNyxVector4& angle);
    KNyxVector4 GetPreferedAngle() const;

    // ---- Limits and pivot sets. They are stored beside the properties of the same names.

    KNyxNodeLimits& GetLimits() const;
    /// Sets the property as well.
    void SetRotationActive(bool active);
    bool GetRotationActive() const { return RotationActive.Get(); }

    // clang-format off
    void SetRotationOffset(EPivotSet set, const KNyxVector4& v)       { SetPivot(set, eRotationOffset, v); }
    void SetRotationPivot(EPivotSet set, const KNyxVector4& v)        { SetPivot(set, eRotationPivot, v); }
    void SetPreRotation(EPivotSet set, const KNyxVector4& v)          { SetPivot(set, ePreRotation, v); }
    void SetPostRotation(EPivotSet set, const KNyxVector4& v)         { SetPivot(set, ePostRotation, v); }
    void SetScalingOffset(EPivotSet set, const KNyxVector4& v)        { SetPivot(set, eScalingOffset, v); }
    void SetScalingPivot(EPivotSet set, const KNyxVector4& v)         { SetPivot(set, eScalingPivot, v); }
    void SetGeometricTranslation(EPivotSet set, const KNyxVector4& v) { SetPivot(set, eGeometricTranslation, v); }
    void SetGeometricRotation(EPivotSet set, const KNyxVector4& v)    { SetPivot(set, eGeometricRotation, v); }
    void SetGeometricScaling(EPivotSet set, const KNyxVector4& v)     { SetPivot(set, eGeometricScaling, v); }
    const KNyxVector4& GetRotationOffset(EPivotSet set) const { return GetPivot(set, eRotationOffset); }
    const KNyxVector4& GetRotationPivot(EPivotSet set) const  { return GetPivot(set, eRotationPivot); }
    const KNyxVector4& GetPreRotation(EPivotSet set) const    { return GetPivot(set, ePreRotation); }
    const KNyxVector4& GetPostRotation(EPivotSet set) const   { return GetPivot(set, ePostRotation); }
    const KNyxVector4& GetScalingOffset(EPivotSet set) const  { return GetPivot(set, eScalingOffset); }
    const KNyxVector4& GetScalingPivot(EPivotSet set) const   { return GetPivot(set, eScalingPivot); }
    KNyxVector4 GetGeometricTranslation(EPivotSet set) const  { return GetPivot(set, eGeometricTranslation); }
    KNyxVector4 GetGeometricRotation(EPivotSet set) const     { return GetPivot(set, eGeometricRotation); }
    KNyxVector4 GetGeometricScaling(EPivotSet set) const      { return GetPivot(set, eGeometricScaling); }
    // clang-format on
    void SetRotationOrder(EPivotSet set, ERotationOrder order);
    void GetRotationOrder(EPivotSet set, ERotationOrder& order) const;
    /// With it the rotation order, the pre-rotation and the post-rotation serve limits and turn nothing.
    void SetUseRotationSpaceForLimitOnly(EPivotSet set, bool on);
    bool GetUseRotationSpaceForLimitOnly(EPivotSet set) const;
    void SetUseQuaternionForInterpolation(EPivotSet set, bool on);
    bool GetUseQuaternionForInterpolation(EPivotSet set) const;
    /// A set once used stays so.
    void SetPivotState(EPivotSet set, EPivotState state);
    void GetPivotState(EPivotSet set, EPivotState& state) const;

    /// Also resets the sets of all nodes below.
    void ResetPivotSet(EPivotSet set);
    void SetRotationActiveProperty(bool active) { RotationActive.Set(active); }
    /// Carries the properties over into the source set and the limits. Readers call it for each node. What
    /// the setters above have changed may end with it, unless UpdatePropertiesFromPivotsAndLimits came
    /// before. Instances do the same, but for those whose pivots were set by the setters.
    void UpdatePivotsAndLimitsFromProperties();
    void UpdatePropertiesFromPivotsAndLimits();
    /// Moves the rotation pivots of all nodes below into the nodes' centres. Each node begins with the offset
    /// that its parent hands on.
    void SetRotationPivotAsCenterRecursive(const KNyxVector4& offset);

    // Conversions from the other set to the target, for this node and all below it: of all takes, and of the
    // first layer of each stack. Curves are sampled where they must be; a rate not above 0 changes nothing.
    /// Shifts and turns the curves and moves the geometry's pivot. The properties stay.
    void ConvertPivotAnimation(EPivotSet target, double frameRate, bool reduceKeys = true);
    /// Changes curves, properties and points, so that the target shows what the other set did. A geometry
    /// that other nodes use too is copied if need be.
    void ConvertPivotAnimationRecursive(EPivotSet target, double frameRate, bool reduceKeys = true);
    /// Leaves the same motion without any pivots. Unless the centres are kept, the rotation pivots become the
    /// centres of their nodes.
    void ResetPivotSetAndConvertAnimation(double frameRate = 30, bool reduceKeys = false,
                                          bool keepCenters = true);

    // ---- Where the node is, by its takes: the default take has the values of the properties, the current
    // one those of its curves at a time. The results belong to the node; each is valid until the next call on
    // it. Stacks are not evaluated: a scene from a file of version 7 has no takes and stands still here,
    // until KNyxDocument::CreateTake makes takes of its stacks.

    KNyxVector4& GetLocalTFromDefaultTake(bool applyLimits = false);
    KNyxVector4& GetLocalRFromDefaultTake(bool applyLimits = false);
    KNyxVector4& GetLocalSFromDefaultTake(bool applyLimits = false);
    KNyxVector4& GetLocalTFromCurrentTake(KTime time, bool applyLimits = false);
    KNyxVector4& GetLocalRFromCurrentTake(KTime time, bool applyLimits = false);
    KNyxVector4& GetLocalSFromCurrentTake(KTime time, bool applyLimits = false);
    /// Limits always apply. With applyTarget the node is turned to its own target; those above it never are.
    KNyxXMatrix& GetGlobalFromDefaultTake(EPivotSet set = eSourceSet, bool applyTarget = false)
    {
        bool isKept = set == eSourceSet && !applyTarget && mGlobalStamp == GetEditStamp();
        return isKept ? mCache->mGlobal.mX : EvaluateGlobalFromDefaultTake(set, applyTarget);
    }
    KNyxXMatrix& GetGlobalFromCurrentTake(KTime time, EPivotSet set = eSourceSet, bool applyTarget = false);

    using KNyxTakeNodeContainer::SetCurrentTakeNode;
    /// Null changes nothing.
    bool SetCurrentTakeNode(const char* name) override;

    // ---- Where the node is to be: a local and a global state that callers fill, compute from each other and
    // write back. A computation does nothing where its id has been before, so a pass over a hierarchy takes
    // an id not used yet. 0xFFFFFFFF stands for none.

    void SetLocalStateFromDefaultTake(bool recursive, bool applyLimits = false);
    void SetLocalStateFromCurrentTake(KTime time, bool recursive, bool applyLimits = false);
    void SetDefaultTakeFromLocalState(bool recursive);
    /// Sets the properties, and keys in the scene's current take where it has curves.
    void SetCurrentTakeFromLocalState(KTime time, bool recursive);
    void ComputeGlobalState(unsigned int id, bool recursive, EPivotSet set = eSourceSet,
                            bool applyTarget = false);
    void ComputeLocalState(unsigned int id, bool recursive);
    void SetGlobalState(const KNyxXMatrix& global);
    KNyxXMatrix& GetGlobalState();
    void SetLocalState(const KNyxVector4& t, const KNyxVector4& r, const KNyxVector4& s);
    void GetLocalState(KNyxVector4& t, KNyxVector4& r, KNyxVector4& s) const;
    void SetGlobalStateId(unsigned int id, bool recursive);
    unsigned int GetGlobalStateId() const;
    void SetLocalStateId(unsigned int id, bool recursive);
    unsigned int GetLocalStateId() const;
    /// The local matrix with the parts asked for.
    KNyxXMatrix GetLXFromLocalState(bool translation, bool rotation, bool scaling, bool scalingOffset) const;

    /// Loads a set into the transform that places the node, where the source set is otherwise.
    void PivotSetToQZTransform(EPivotSet set = eSourceSet);

    // ---- Characters that the node plays a part in

    int GetCharacterLinkCount() const;
    bool GetCharacterLink(int index, KNyxCharacter** character, int* type, int* id, int* subId) const;
    /// -1 when there is no such link.
    int FindCharacterLink(KNyxCharacter* character, int type, int id, int subId) const;

    // ---- The object. A clone has no attributes, materials or children; one by KCloneNyxObject has them all.

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    int GetUpdateId(eNyxUpdateIdType type = eUpdateIdObject) const override;
    bool ConnecNotify(const KNyxConnectEvent& event) override;
    /// Takes in the default attribute and all nodes below.
    bool GetAnimationInterval(KTime& start, KTime& stop) override;
    /// Those of the default attribute, or "Null".
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxNode(KNyxSdkManager& manager, const char* name);
    ~KNyxNode() override;
    /// Copies attributes too.
    KNyxNode& operator=(const KNyxNode& other);
    void Construct(const KNyxObject* from) override;
    bool ConstructProperties(bool forceSet) override;
    void Destruct(bool recursive, bool dependents) override;
    /// Gives both pivot sets their defaults back.
    void Reset();
    /// Whoever changes it calls RaiseEditStamp.
    KQZTransform* GetQZTransform();
    bool GetAnimationIntervalRecursive(KTime& start, KTime& stop);
    // Each evaluates the local translation, rotation and scaling.
    void ComputeTRSLocalFromDefaultTake(bool applyLimits);
    void ComputeTRSLocalFromCurrentTake(KTime time, bool applyLimits);

    int AddCharacterLink(KNyxCharacter* character, int type, int id, int subId);
    int RemoveCharacterLink(KNyxCharacter* character, int type, int id, int subId);

private:
    friend class KNyxCharacter;
    friend class KNyxControlSet;
    friend struct KNyxNode_internal::KNodeCache;
    friend struct KNyxNode_internal::KNyxNodeData;

    enum EPivot {
        eRotationOffset,
        eRotationPivot,
        ePreRotation,
        ePostRotation,
        eScalingOffset,
        eScalingPivot,
        eGeometricTranslation,
        eGeometricRotation,
        eGeometricScaling,
    };

    void ValueChanged(int id) override;
    void LinksChanged(int id) override;
    void SetPivot(EPivotSet set, EPivot pivot, const KNyxVector4& value);
    const KNyxVector4& GetPivot(EPivotSet set, EPivot pivot) const;
    static void SetVector(KVectorProperty& property, const KNyxVector4& value);
    static KNyxVector4& GetVector(const KVectorProperty& property, KNyxVector4& value);
    KNyxXMatrix& EvaluateGlobalFromDefaultTake(EPivotSet set, bool applyTarget);
    void DeepCopy(const KNyxNode& source, bool copyAttributes);

    // Evaluations read these four: they stand together.
    std::unique_ptr<KNyxNode_internal::KNyxNodeData> mData; // null while all in it is as at first
    std::unique_ptr<KNyxNode_internal::KNodeCache> mCache;  // null until the first evaluation
    uint64_t mGlobalStamp = 0; // of the last edit that the global transform in the cache knows
    KNyxNode* mParent = nullptr;
    EShadingMode mShadingMode = eShadingNone;
    EMultiTakeMode mMultiTakeMode = eMultiTakeOn;
    bool mMultiLayer = false;
    bool mHasReadLimits = false; // has taken them over from the properties
    mutable KError mError;
};

} // namespace nyxsdk_cm_infra

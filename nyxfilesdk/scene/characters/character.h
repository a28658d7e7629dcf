#pragma once

#include "nyxfilesdk/scene/characters/character_nodes.h"
#include "nyxfilesdk/scene/characters/control_set.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"

namespace nyxsdk_cm_infra
{

/// The node that plays a part of a character, or its name in a template, and how node and part differ.
class NYXSDK_API KNyxCharacterLink
{
public:
    KNyxCharacterLink() { mRotationLimits.SetLimitedProperty(KNyxLimits::eRotation); }

    void Reset();
    bool IsSet() const { return mNode || !mTemplateName.IsEmpty(); }

    KNyxNode* mNode = nullptr;
    KString mTemplateName;
    KNyxVector4 mTranslationOffset{0, 0, 0};
    KNyxVector4 mRotationOffset{0, 0, 0}; // degrees
    KNyxVector4 mScalingOffset{1, 1, 1};
    KNyxVector4 mParentRotationOffset{0, 0, 0};

    // What follows counts only with a rotation space.
    bool mHasRotationSpace = false;
    KNyxLimits mRotationLimits;
    KNyxVector4 mPreRotation{0, 0, 0};
    KNyxVector4 mPostRotation{0, 0, 0};
    int mRotationOrder = 0; // an ERotationOrder
    double mAxisLength = 1;

    /// The character's properties for the link. They stay with the character when links are copied into it.
    struct KProperties
    {
        KNyxProperty mLink; // the node is its source

        // A host may have made some of these. Readers and writers keep them equal to the fields above.
        KNyxProperty mTranslationOffset, mRotationOffset, mScalingOffset, mParentRotationOffset;
        KNyxProperty mTemplateName;
    };
    KProperties mProperties;
};

enum ECharacterInputType : int {
    eCharacterInputActor, // stands in old files; no object is of this kind
    eCharacterInputCharacter,
    eCharacterInputControlSet,
    eCharacterNoInput = 4,
};

/// A body of nodes that a solver moves as a whole: which node plays which part, what the motion comes from
/// and the solver's settings. The solver is the host's.
///
/// A node can also be given its part by connecting it into the property of that part, "HipsLink" for the
/// hips. Nodes leave the character when they are destroyed.
class NYXSDK_API KNyxCharacter : public KNyxConstraint
{
    NYX_OBJECT_CLASS(KNyxCharacter, KNyxConstraint)

public:
    // ---- The parts

    /// False for an unknown id. With updateConnections the node is connected into the part's property, in
    /// place of the former one.
    bool SetCharacterLink(ECharacterNodeId id, const KNyxCharacterLink& link, bool updateConnections = true);
    /// False for an unknown id and for a part that neither a node nor a name is set for.
    bool GetCharacterLink(ECharacterNodeId id, KNyxCharacterLink* link = nullptr) const;
    /// For readers, which get a link's values before its node: the link itself. All but the node may be
    /// changed there. Null for an unknown id.
    KNyxCharacterLink* EditCharacterLink(ECharacterNodeId id);

    KNyxControlSet& GetControlSet() const { return *mControlSet; }

    // ---- The input: another character or a KNyxControlSetPlug. An object that is connected into the
    // character itself becomes its input, too, and only then a control set's nodes are taken over.

    /// Nothing happens when the object is not of the type.
    void SetInput(ECharacterInputType type, KNyxObject* object);
    ECharacterInputType GetInputType() const;
    /// Null for none.
    KNyxObject* GetInputObject() const { return SourceObject.GetSrcObject(); }

    /// Takes the names, all nodes and the control set away. The settings and the input stay.
    void Reset();

    // ---- Names, numbers and groups of the parts. Where there is nothing to find, the first four return 0,
    // -1, null and 0, and the others false, with what they were to fill unchanged.

    static int GetCharacterGroupCount(ECharacterGroupId group);
    static ECharacterNodeId GetCharacterGroupElementByIndex(ECharacterGroupId group, int index);
    static const char* GetCharacterGroupNameByIndex(ECharacterGroupId group, int index);
    /// The version of files from which on they may contain the part.
    static int GetCharacterGroupVersionByIndex(ECharacterGroupId group, int index);
    /// With forceGroup only the groups up to the given one are searched, which is not always where the name
    /// is found.
    static bool FindCharacterGroupIndexByName(const char* name, bool forceGroup, ECharacterGroupId& group,
                                              int& index);
    static bool GetCharacterGroupIndexByElement(ECharacterNodeId id, ECharacterGroupId& group, int& index);
    static bool GetCharacterGroupVersionByElement(ECharacterNodeId id, int& version);
    static bool GetCharacterNodeNameFromNodeId(ECharacterNodeId id, const char*& name);
    static bool GetCharacterNodeIdFromNodeName(const char* name, ECharacterNodeId& id);

    // ---- What the solver calls its settings. Each has a property for its value, or one that switches it, or
    // both. A missing property is null. A setting may be one component of a vector. Where there is nothing to
    // find, nothing is changed.

    static int GetPropertyInfoCount();
    static void GetPropertyInfo(const char*& valueProperty, const char*& modeProperty,
                                kCharacterPropertyUnit& unit, int& component, const char*& solverName,
                                int index);
    /// Finds the first setting with that property for its value.
    static void GetQKBPropertyFromKNyxCharacterProperty(const char*& solverName, kCharacterPropertyUnit& unit,
                                                        const char* valueProperty);
    static void GetKNyxCharacterPropertyFromQKBProperty(const char*& valueProperty, const char*& modeProperty,
                                                        kCharacterPropertyUnit& unit, int& component,
                                                        const char* solverName);

    // The same four for hosts that keep names in a char*. They must not write to them.
    static bool GetCharacterNodeNameFromNodeId(ECharacterNodeId id, char*& name)
    {
        return GetCharacterNodeNameFromNodeId(id, const_cast<const char*&>(name));
    }
    static void GetPropertyInfo(char*& valueProperty, char*& modeProperty, kCharacterPropertyUnit& unit,
                                int& component, char*& solverName, int index)
    {
        GetPropertyInfo(const_cast<const char*&>(valueProperty), const_cast<const char*&>(modeProperty), unit,
                        component, const_cast<const char*&>(solverName), index);
    }
    static void GetQKBPropertyFromKNyxCharacterProperty(char*& solverName, kCharacterPropertyUnit& unit,
                                                        const char* valueProperty)
    {
        GetQKBPropertyFromKNyxCharacterProperty(const_cast<const char*&>(solverName), unit, valueProperty);
    }
    static void GetKNyxCharacterPropertyFromQKBProperty(char*& valueProperty, char*& modeProperty,
                                                        kCharacterPropertyUnit& unit, int& component,
                                                        const char* solverName)
    {
        GetKNyxCharacterPropertyFromQKBProperty(const_cast<const char*&>(valueProperty),
                                                const_cast<const char*&>(modeProperty), unit, component,
                                                solverName);
    }

    // ---- The object

    EConstraintType GetConstraintType() const override { return eCharacter; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    bool ConnecNotify(const KNyxConnectEvent& event) override;
    KStringList GetTypeFlags() const override { return {"Character"}; }

    // ---- Properties: the solver's settings

    // Other objects: each is a source of its property
    KNyxProperty SourceObject, DestinationObject, Actor, Character, ControlSet;

    // The character as a whole
    KBoolProperty Active, Lock, ForceActorSpace, ApplyLimits, MirrorMode, LeftKneeKillPitch,
        RightKneeKillPitch, LeftElbowKillPitch, RightElbowKillPitch, WriteReference, SyncMode, FingerSolving,
        Characterize, LockXForm, LockPick;
    KIntegerProperty PullIterationCount, Posture, RollExtractionMode, HipsTranslationMode, ContactBehaviour;
    KNumberProperty Weight, ShoulderCorrection;

    // Proportions that differ from those of the input
    KIntegerProperty ScaleCompensationMode, HipsHeightCompensationMode, AnkleHeightCompensationMode,
        AnkleProximityCompensationMode;
    KNumberProperty ScaleCompensation, HipsHeightCompensation, AnkleHeightCompensation,
        AnkleProximityCompensation, MassCenterCompensation, ChestReduction, CollarReduction, NeckReduction,
        HeadReduction;
    KVectorProperty HipsTOffset, ChestTOffset;

    // Parts that reach for those of an actor
    KNumberProperty ReachActorLeftAnkle, ReachActorRightAnkle, ReachActorLeftKnee, ReachActorRightKnee,
        ReachActorChest, ReachActorHead, ReachActorLeftWrist, ReachActorRightWrist, ReachActorLeftElbow,
        ReachActorRightElbow, ReachActorLeftFingerBase, ReachActorRightFingerBase, ReachActorLeftToesBase,
        ReachActorRightToesBase, ReachActorLeftFingerBaseRotation, ReachActorRightFingerBaseRotation,
        ReachActorLeftToesBaseRotation, ReachActorRightToesBaseRotation, ReachActorLeftAnkleRotation,
        ReachActorRightAnkleRotation, ReachActorHeadRotation, ReachActorLeftWristRotation,
        ReachActorRightWristRotation, ReachActorChestRotation, ReachActorLowerChestRotation;

    // Roll of the limbs
    KBoolProperty LeftUpLegRollMode, LeftLegRollMode, RightUpLegRollMode, RightLegRollMode, LeftArmRollMode,
        LeftForeArmRollMode, RightArmRollMode, RightForeArmRollMode;
    KNumberProperty LeftUpLegRoll, LeftLegRoll, RightUpLegRoll, RightLegRoll, LeftArmRoll, LeftForeArmRoll,
        RightArmRoll, RightForeArmRoll;

    // Contact of feet and hands with the floor
    KBoolProperty FootFloorContact, FootAutomaticToes, HandFloorContact, HandAutomaticFingers,
        FootFingerContact, HandFingerContact;
    KIntegerProperty FootFloorPivot, HandFloorPivot, FootContactType, FootFingerContactMode, HandContactType,
        HandFingerContactMode;
    KNumberProperty FootBottomToAnkle, FootBackToAnkle, FootMiddleToAnkle, FootFrontToMiddle, FootInToAnkle,
        FootOutToAnkle, FootContactSize, FootContactStiffness, FootFingerContactRollStiffness,
        HandBottomToWrist, HandBackToWrist, HandMiddleToWrist, HandFrontToMiddle, HandInToWrist,
        HandOutToWrist, HandContactSize, HandContactStiffness, HandFingerContactRollStiffness,
        LeftHandThumbTip, LeftHandIndexTip, LeftHandMiddleTip, LeftHandRingTip, LeftHandPinkyTip,
        LeftHandExtraFingerTip, RightHandThumbTip, RightHandIndexTip, RightHandMiddleTip, RightHandRingTip,
        RightHandPinkyTip, RightHandExtraFingerTip, LeftFootThumbTip, LeftFootIndexTip, LeftFootMiddleTip,
        LeftFootRingTip, LeftFootPinkyTip, LeftFootExtraFingerTip, RightFootThumbTip, RightFootIndexTip,
        RightFootMiddleTip, RightFootRingTip, RightFootPinkyTip, RightFootExtraFingerTip;

    // Pull of the effectors, and what resists it
    KNumberProperty CtrlPullLeftToeBase, CtrlPullLeftFoot, CtrlPullLeftKnee, CtrlPullRightToeBase,
        CtrlPullRightFoot, CtrlPullRightKnee, CtrlPullLeftFingerBase, CtrlPullLeftHand, CtrlPullLeftElbow,
        CtrlPullRightFingerBase, CtrlPullRightHand, CtrlPullRightElbow, CtrlChestPullLeftHand,
        CtrlChestPullRightHand, CtrlPullHead, CtrlResistHipsPosition, CtrlEnforceGravity,
        CtrlResistHipsOrientation, CtrlResistChestPosition, CtrlResistChestOrientation, CtrlResistLeftCollar,
        CtrlResistRightCollar, CtrlResistLeftKnee, CtrlResistMaximumExtensionLeftKnee,
        CtrlResistCompressionFactorLeftKnee, CtrlResistRightKnee, CtrlResistMaximumExtensionRightKnee,
        CtrlResistCompressionFactorRightKnee, CtrlResistLeftElbow, CtrlResistMaximumExtensionLeftElbow,
        CtrlResistCompressionFactorLeftElbow, CtrlResistRightElbow, CtrlResistMaximumExtensionRightElbow,
        CtrlResistCompressionFactorRightElbow, CtrlSpineStiffness, CtrlNeckStiffness;

    // Damping and stabilization
    KIntegerProperty OrientationDampingMode, DisplacementDampingMode, DisplacementMemoryMode,
        HipsDisplacementDampingMode, AnkleDisplacementDampingMode, WristDisplacementDampingMode,
        AnkleStabilizationTimeMode, AnkleStabilizationPerimeterMode, AnkleStabilizationAngularPerimeterMode,
        AnkleStabilizationFloorProximityMode, AnkleStabilizationDampingMode,
        AnkleStabilizationRecoveryTimeMode;
    KNumberProperty Damping, OrientationDamping, DisplacementDamping, DisplacementMemory,
        HipsDisplacementDamping, AnkleDisplacementDamping, WristDisplacementDamping, Stabilization,
        AnkleStabilizationTime, AnkleStabilizationPerimeter, AnkleStabilizationAngularPerimeter,
        AnkleStabilizationFloorProximity, AnkleStabilizationDamping, AnkleStabilizationRecoveryTime;

protected:
    KNyxCharacter(KNyxSdkManager& manager, const char* name);
    ~KNyxCharacter() override;
    KNyxCharacter& operator=(const KNyxCharacter& other);
    void Construct(const KNyxObject* from) override;
    void Destruct(bool recursive, bool dependents) override;

private:
    friend class KNyxCharacterPose;
    friend class KNyxControlSet;
    friend class KNyxNode;

    void MakeProperties();
    /// Copies all but the names and the takes.
    void CopyContent(const KNyxCharacter& other, const KGetNode& getNode);

    /// What a slot holds. The slot must exist.
    KNyxNode*& GetSlot(ECharacterSlot slot, int id, int subId);
    /// Also lets both nodes know.
    void SetSlot(ECharacterSlot slot, int id, int subId, KNyxNode* node);

    KNyxCharacterLink mLinks[eCharacterNodeCount];
    std::unique_ptr<KNyxControlSet> mControlSet;
};

} // namespace nyxsdk_cm_infra

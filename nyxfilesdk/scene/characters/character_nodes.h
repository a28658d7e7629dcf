#pragma once

namespace nyxsdk_cm_infra
{

// What characters and control sets are made of, by the numbers and the names that files know. The names are
// the words below: eCharacterHips is "Hips", and eHipsEffector is "HipsEffector".

// clang-format off
#define NYX_CHARACTER_NODES(X) \
    X(Hips) \
    X(LeftUpLeg) X(LeftLeg) X(LeftFoot) X(LeftToeBase) \
    X(RightUpLeg) X(RightLeg) X(RightFoot) X(RightToeBase) \
    X(Spine) X(Spine1) \
    X(LeftShoulder) X(LeftArm) X(LeftForeArm) X(LeftHand) \
    X(RightShoulder) X(RightArm) X(RightForeArm) X(RightHand) \
    X(Neck) X(Head) \
    X(LeftUpLegRoll) X(LeftLegRoll) \
    X(RightUpLegRoll) X(RightLegRoll) \
    X(LeftArmRoll) X(LeftForeArmRoll) \
    X(RightArmRoll) X(RightForeArmRoll) \
    X(Spine2) X(Spine3) X(Spine4) X(Spine5) X(Spine6) X(Spine7) X(Spine8) X(Spine9) \
    X(LeftHandThumb1) X(LeftHandThumb2) X(LeftHandThumb3) \
    X(LeftHandIndex1) X(LeftHandIndex2) X(LeftHandIndex3) \
    X(LeftHandMiddle1) X(LeftHandMiddle2) X(LeftHandMiddle3) \
    X(LeftHandRing1) X(LeftHandRing2) X(LeftHandRing3) \
    X(LeftHandPinky1) X(LeftHandPinky2) X(LeftHandPinky3) \
    X(RightHandThumb1) X(RightHandThumb2) X(RightHandThumb3) \
    X(RightHandIndex1) X(RightHandIndex2) X(RightHandIndex3) \
    X(RightHandMiddle1) X(RightHandMiddle2) X(RightHandMiddle3) \
    X(RightHandRing1) X(RightHandRing2) X(RightHandRing3) \
    X(RightHandPinky1) X(RightHandPinky2) X(RightHandPinky3) \
    X(Reference) \
    X(LeftFloorContact) X(RightFloorContact) \
    X(HipsTranslation) \
    X(Props0) X(Props1) X(Props2) X(Props3) X(Props4) \
    X(GameModeParentLeftHipRoll) X(GameModeParentLeftKnee) X(GameModeParentLeftKneeRoll) \
    X(GameModeParentRightHipRoll) X(GameModeParentRightKnee) X(GameModeParentRightKneeRoll) \
    X(GameModeParentLeftShoulderRoll) X(GameModeParentLeftElbow) X(GameModeParentLeftElbowRoll) \
    X(GameModeParentRightShoulderRoll) X(GameModeParentRightElbow) X(GameModeParentRightElbowRoll) \
    X(LeftHandFloorContact) X(RightHandFloorContact) \
    X(LeftFingerBase) X(RightFingerBase) \
    X(Neck1) X(Neck2) X(Neck3) X(Neck4) X(Neck5) X(Neck6) X(Neck7) X(Neck8) X(Neck9) \
    X(LeftInHandThumb) X(LeftHandThumb4) \
    X(LeftInHandIndex) X(LeftHandIndex4) \
    X(LeftInHandMiddle) X(LeftHandMiddle4) \
    X(LeftInHandRing) X(LeftHandRing4) \
    X(LeftInHandPinky) X(LeftHandPinky4) \
    X(LeftInHandExtraFinger) X(LeftHandExtraFinger1) \
    X(LeftHandExtraFinger2) X(LeftHandExtraFinger3) X(LeftHandExtraFinger4) \
    X(RightInHandThumb) X(RightHandThumb4) \
    X(RightInHandIndex) X(RightHandIndex4) \
    X(RightInHandMiddle) X(RightHandMiddle4) \
    X(RightInHandRing) X(RightHandRing4) \
    X(RightInHandPinky) X(RightHandPinky4) \
    X(RightInHandExtraFinger) X(RightHandExtraFinger1) \
    X(RightHandExtraFinger2) X(RightHandExtraFinger3) X(RightHandExtraFinger4) \
    X(LeftInFootThumb) X(LeftFootThumb1) X(LeftFootThumb2) X(LeftFootThumb3) X(LeftFootThumb4) \
    X(LeftInFootIndex) X(LeftFootIndex1) X(LeftFootIndex2) X(LeftFootIndex3) X(LeftFootIndex4) \
    X(LeftInFootMiddle) X(LeftFootMiddle1) X(LeftFootMiddle2) X(LeftFootMiddle3) X(LeftFootMiddle4) \
    X(LeftInFootRing) X(LeftFootRing1) X(LeftFootRing2) X(LeftFootRing3) X(LeftFootRing4) \
    X(LeftInFootPinky) X(LeftFootPinky1) X(LeftFootPinky2) X(LeftFootPinky3) X(LeftFootPinky4) \
    X(LeftInFootExtraFinger) X(LeftFootExtraFinger1) \
    X(LeftFootExtraFinger2) X(LeftFootExtraFinger3) X(LeftFootExtraFinger4) \
    X(RightInFootThumb) X(RightFootThumb1) X(RightFootThumb2) X(RightFootThumb3) X(RightFootThumb4) \
    X(RightInFootIndex) X(RightFootIndex1) X(RightFootIndex2) X(RightFootIndex3) X(RightFootIndex4) \
    X(RightInFootMiddle) X(RightFootMiddle1) X(RightFootMiddle2) X(RightFootMiddle3) X(RightFootMiddle4) \
    X(RightInFootRing) X(RightFootRing1) X(RightFootRing2) X(RightFootRing3) X(RightFootRing4) \
    X(RightInFootPinky) X(RightFootPinky1) X(RightFootPinky2) X(RightFootPinky3) X(RightFootPinky4) \
    X(RightInFootExtraFinger) X(RightFootExtraFinger1) \
    X(RightFootExtraFinger2) X(RightFootExtraFinger3) X(RightFootExtraFinger4)

#define NYX_EFFECTORS(X) \
    X(HipsEffector) \
    X(LeftAnkleEffector) X(RightAnkleEffector) \
    X(LeftWristEffector) X(RightWristEffector) \
    X(LeftKneeEffector) X(RightKneeEffector) \
    X(LeftElbowEffector) X(RightElbowEffector) \
    X(ChestOriginEffector) X(ChestEndEffector) \
    X(LeftFootEffector) X(RightFootEffector) \
    X(LeftShoulderEffector) X(RightShoulderEffector) \
    X(HeadEffector) \
    X(LeftHipEffector) X(RightHipEffector) \
    X(LeftHandEffector) X(RightHandEffector) \
    X(LeftHandThumbEffector) X(LeftHandIndexEffector) X(LeftHandMiddleEffector) \
    X(LeftHandRingEffector) X(LeftHandPinkyEffector) X(LeftHandExtraFingerEffector) \
    X(RightHandThumbEffector) X(RightHandIndexEffector) X(RightHandMiddleEffector) \
    X(RightHandRingEffector) X(RightHandPinkyEffector) X(RightHandExtraFingerEffector) \
    X(LeftFootThumbEffector) X(LeftFootIndexEffector) X(LeftFootMiddleEffector) \
    X(LeftFootRingEffector) X(LeftFootPinkyEffector) X(LeftFootExtraFingerEffector) \
    X(RightFootThumbEffector) X(RightFootIndexEffector) X(RightFootMiddleEffector) \
    X(RightFootRingEffector) X(RightFootPinkyEffector) X(RightFootExtraFingerEffector)
// clang-format on

#define NYX_ENUMERATOR(Name) eCharacter##Name,
/// The parts of a character that a node can play.
enum ECharacterNodeId : int { NYX_CHARACTER_NODES(NYX_ENUMERATOR) eCharacterNodeCount };
#undef NYX_ENUMERATOR

#define NYX_ENUMERATOR(Name) e##Name,
/// What pulls at a character.
enum EEffectorNodeId : int { NYX_EFFECTORS(NYX_ENUMERATOR) eEffectorCount };
#undef NYX_ENUMERATOR

/// The places that an effector has for further nodes: 1 to 14.
enum EEffectorSetId : int { eFirstEffectorSet = 1, eLastEffectorSet = 14 };

/// In files the parts of a character stand in these groups. eCharacterReference is in none.
enum ECharacterGroupId : int {
    eCharacterGroupBase,
    eCharacterGroupAuxiliary,
    eCharacterGroupSpine,
    eCharacterGroupRoll,
    eCharacterGroupSpecial,
    eCharacterGroupLeftHand,
    eCharacterGroupRightHand,
    eCharacterGroupProps,
    eCharacterGroupGameModeParent,
    eCharacterGroupNeck,
    eCharacterGroupLeftFoot,
    eCharacterGroupRightFoot,
    eCharacterGroupFloorContact,
    eCharacterGroupCount,
};

/// The slots of a character that hold a node. KNyxNode::GetCharacterLink tells a node's slots by this type,
/// an id and a sub-id.
enum ECharacterSlot : int {
    eCharacterLinkSlot,  // the id is an ECharacterNodeId
    eControlSetLinkSlot, // the same
    eEffectorSlot,       // the id is an EEffectorNodeId
    eEffectorAuxSlot,    // the same, and the sub-id is the EEffectorSetId minus 1
};

/// What the value of a solver setting is measured in.
enum kCharacterPropertyUnit : int {
    eCharacterUnitNone, // the setting is only on or off
    eCharacterUnitPercent,
    eCharacterUnitTime,
    eCharacterUnitLength,
    eCharacterUnitAngle,
    eCharacterUnitEnumeration,
    eCharacterUnitNumber,
};

} // namespace nyxsdk_cm_infra

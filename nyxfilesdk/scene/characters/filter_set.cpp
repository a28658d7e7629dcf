/*
 * Holds the table of a character's filter parameters and the rules that turn modes and values into
 * what applies. A row's position is the parameter's index, shared by the table, the mParams of a
 * KFilterSetBase and the parent column, where -1 means no parent. A new set takes its modes and
 * values from the table. IsParamAuto then tells whether a value is derived, GetParamFact fetches
 * the parent's share for it, and AutomaticParamSetup writes the result, which has to be repeated
 * after a parent or a mode changes. IsParamActive climbs the same parents to see whether a
 * parameter is switched off.
 */
#include "nyxfilesdk/scene/characters/filter_set.h"

#include "nyxfilesdk/base/text/text.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

namespace
{

using enum KFilterSetInfo::EKind;

// clang-format off
constinit KFilterSetInfo theInfo = {{
    // name, parent, kind, unit, minimum, maximum, falls with the parent, flag, default mode, default value
    {"PullIterationCount",                    -1, ePlain,        eCharacterUnitNumber,          0,    30, false, false, 0, 10},
    {"Posture",                               -1, ePlain,        eCharacterUnitEnumeration,     0,     2, false, true,  0, 0},
    {"ForceActorSpace",                       -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 0, 0},
    {"ScaleCompensation",                     -1, eOffAutoUser,  eCharacterUnitNumber,          1,  1000, false, false, 1, 100},
    {"HipsHeightCompensation",                -1, eOffAutoUser,  eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"AnkleHeightCompensation",               -1, eOffAutoUser,  eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"AnkleProximityCompensation",            -1, eOffAutoUser,  eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"MassCenterCompensation",                -1, eSwitched,     eCharacterUnitNumber,          0,   120, false, false, 1, 80},
    {"ApplyLimits",                           -1, eSwitched,     eCharacterUnitNone,            0,   100, false, false, 0, 0},
    {"ChestReduction",                        -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CollarReduction",                       -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"NeckReduction",                         -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"HeadReduction",                         -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftAnkle",                   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"ReachActorRightAnkle",                  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"ReachActorLeftKnee",                    -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorRightKnee",                   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorChest",                       -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorHead",                        -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftWrist",                   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorRightWrist",                  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftElbow",                   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorRightElbow",                  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftFingerBase",              -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorRightFingerBase",             -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftToesBase",                -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorRightToesBase",               -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftFingerBaseRotation",      -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorRightFingerBaseRotation",     -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftToesBaseRotation",        -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorRightToesBaseRotation",       -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftAnkleRotationRotation",   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"ReachActorRightAnkleRotation",          -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"ReachActorHeadRotation",                -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLeftWristRotation",           -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorRightWristRotation",          -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorChestRotation",               -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ReachActorLowerChestRotation",          -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"HipsTOffsetX",                          -1, ePlain,        eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"HipsTOffsetY",                          -1, ePlain,        eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"HipsTOffsetZ",                          -1, ePlain,        eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"ChestTOffsetX",                         -1, ePlain,        eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"ChestTOffsetY",                         -1, ePlain,        eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"ChestTOffsetZ",                         -1, ePlain,        eCharacterUnitLength,      -1000,  1000, false, false, 1, 0},
    {"FloorContact",                          -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 0, 0},
    {"FootBottomToAnkle",                     44, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 7.5f},
    {"FootBackToAnkle",                       44, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 4.5f},
    {"FootMiddleToAnkle",                     44, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 13},
    {"FootFrontToMiddle",                     44, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 7},
    {"FootInToAnkle",                         44, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 5},
    {"FootOutToAnkle",                        44, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 5},
    {"ContactSize",                           44, ePlain,        eCharacterUnitNumber,         10,  1000, false, true,  1, 100},
    {"AutomaticToes",                         -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 0, 0},
    {"FloorPivot",                            -1, ePlain,        eCharacterUnitEnumeration,     0,     3, false, false, 0, 0},
    {"ParamFootContactStiffness",             -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"HandFloorContact",                      -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 0, 0},
    {"HandBottomToWrist",                     55, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 7.5f},
    {"HandBackToWrist",                       55, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 4.5f},
    {"HandMiddleToWrist",                     55, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 13},
    {"HandFrontToMiddle",                     55, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 7},
    {"HandInToWrist",                         55, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 5},
    {"HandOutToWrist",                        55, ePlain,        eCharacterUnitLength,          0, 10000, false, true,  1, 5},
    {"HandContactSize",                       55, ePlain,        eCharacterUnitNumber,         10,  1000, false, true,  1, 100},
    {"AutomaticFingers",                      -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 0, 0},
    {"HandFloorPivot",                        -1, ePlain,        eCharacterUnitEnumeration,     0,     3, false, false, 0, 0},
    {"ParamHandContactStiffness",             -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"RollExtractionMode",                    -1, ePlain,        eCharacterUnitEnumeration,     0,     2, false, false, 0, 0},
    {"LeftUpLegRoll",                         -1, eSwitched,     eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"LeftLegRoll",                           -1, eSwitched,     eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"RightUpLegRoll",                        -1, eSwitched,     eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"RightLegRoll",                          -1, eSwitched,     eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"LeftArmRoll",                           -1, eSwitched,     eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"LeftForeArmRoll",                       -1, eSwitched,     eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"RightArmRoll",                          -1, eSwitched,     eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"RightForeArmRoll",                      -1, eSwitched,     eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"Damping",                               -1, ePlain,        eCharacterUnitNumber,          0,   100, false, false, 0, 0},
    {"Orientation",                           75, eOffAutoUser,  eCharacterUnitTime,            0, 0.25f, false, false, 1, 0},
    {"Displacement",                          75, eOffAutoUser,  eCharacterUnitNumber,          0,   100, false, false, 1, 0},
    {"DisplacementMemory",                    77, eAutoUser,     eCharacterUnitTime,            0, 0.25f, false, false, 0, 0},
    {"HipsDisplacementDamping",               77, eAutoUser,     eCharacterUnitNumber,          0,   100, false, false, 0, 0},
    {"AnkleDisplacementDamping",              77, eAutoUser,     eCharacterUnitNumber,          0,   100, false, false, 0, 0},
    {"WristDisplacementDamping",              77, eAutoUser,     eCharacterUnitNumber,          0,   100, false, false, 0, 0},
    {"Stabilization",                         -1, ePlain,        eCharacterUnitNumber,          0,   100, false, false, 0, 0},
    {"AnkleStabilizationTime",                82, eAutoUser,     eCharacterUnitTime,            0,     1, true,  false, 0, 0},
    {"AnkleStabilizationPerimeter",           82, eAutoUser,     eCharacterUnitLength,          0,    15, false, false, 0, 0},
    {"AnkleStabilizationAngularPerimeter",    82, eOffAutoUser,  eCharacterUnitAngle,           0,    60, false, false, 1, 0},
    {"AnkleStabilizationFloorProximity",      82, eOffAutoUser,  eCharacterUnitLength,          0,    10, false, false, 1, 0},
    {"AnkleStabilizationDamping",             82, eOffAutoUser,  eCharacterUnitTime,            0,    10, false, false, 0, 0},
    {"AnkleStabilizationRecoveryTime",        82, eOffAutoUser,  eCharacterUnitTime,            0,     1, false, false, 1, 0},
    {"CtrlPullLeftToeBase",                   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlPullLeftFoot",                      -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"CtrlPullLeftKnee",                      -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlPullRightToeBase",                  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlPullRightFoot",                     -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"CtrlPullRightKnee",                     -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlPullLeftFingerBase",                -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlPullLeftHand",                      -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"CtrlPullLeftElbow",                     -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlPullRightFingerBase",               -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlPullRightHand",                     -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"CtrlPullRightElbow",                    -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlChestPullLeftHand",                 -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"CtrlChestPullRightHand",                -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 100},
    {"CtrlPullHead",                          -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlResistHipsPosition",                -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlEnforceGravity",                    -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 60},
    {"CtrlResistHipsOrientation",             -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlResistChestPosition",               -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlResistChestOrientation",            -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"CtrlResistLeftCollar",                  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistRightCollar",                 -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistLeftKnee",                    -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistMaximumExtensionLeftKnee",    -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistCompressionFactorLeftKnee",   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistRightKnee",                   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistMaximumExtensionRightKnee",   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistCompressionFactorRightKnee",  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistLeftElbow",                   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistMaximumExtensionLeftElbow",   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistCompressionFactorLeftElbow",  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistRightElbow",                  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistMaximumExtensionRightElbow",  -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"CtrlResistCompressionFactorRightElbow", -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 50},
    {"ParamCtrlSpineStiffness",               -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ParamCtrlNeckStiffness",                -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"Mirror",                                -1, eSwitched,     eCharacterUnitNone,            0,   100, false, false, 0, 0},
    {"GameMode",                              -1, eSwitched,     eCharacterUnitNone,            0,   100, false, false, 0, 0},
    {"ShoulderCorrection",                    -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"LeftKneeKillPitch",                     -1, eSwitched,     eCharacterUnitNone,            0,   100, false, false, 0, 0},
    {"RightKneeKillPitch",                    -1, eSwitched,     eCharacterUnitNone,            0,   100, false, false, 0, 0},
    {"LeftElbowKillPitch",                    -1, eSwitched,     eCharacterUnitNone,            0,   100, false, false, 0, 0},
    {"RightElbowKillPitch",                   -1, eSwitched,     eCharacterUnitNone,            0,   100, false, false, 0, 0},
    {"HipsTranslationMode",                   -1, ePlain,        eCharacterUnitEnumeration,     0,     2, false, true,  0, 0},
    {"LeftShoulderFrontAngle",                -1, ePlain,        eCharacterUnitAngle,           0,   180, false, true,  0, 150},
    {"LeftShoulderBackAngle",                 -1, ePlain,        eCharacterUnitAngle,           0,   180, false, true,  0, 150},
    {"LeftShoulderUpAngle",                   -1, ePlain,        eCharacterUnitAngle,           0,   180, false, true,  0, 150},
    {"LeftShoulderDownAngle",                 -1, ePlain,        eCharacterUnitAngle,           0,   180, false, true,  0, 150},
    {"RightShoulderFrontAngle",               -1, ePlain,        eCharacterUnitAngle,           0,   180, false, true,  0, 150},
    {"RightShoulderBackAngle",                -1, ePlain,        eCharacterUnitAngle,           0,   180, false, true,  0, 150},
    {"RightShoulderUpAngle",                  -1, ePlain,        eCharacterUnitAngle,           0,   180, false, true,  0, 150},
    {"RightShoulderDownAngle",                -1, ePlain,        eCharacterUnitAngle,           0,   180, false, true,  0, 150},
    {"LeftHandThumbTip",                      -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftHandIndexTip",                      -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftHandMiddleTip",                     -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftHandRingTip",                       -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftHandPinkyTip",                      -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftHandExtraFingerTip",                -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightHandThumbTip",                     -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightHandIndexTip",                     -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightHandMiddleTip",                    -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightHandRingTip",                      -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightHandPinkyTip",                     -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightHandExtraFingerTip",               -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftFootThumbTip",                      -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftFootIndexTip",                      -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftFootMiddleTip",                     -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftFootRingTip",                       -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftFootPinkyTip",                      -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"LeftFootExtraFingerTip",                -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightFootThumbTip",                     -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightFootIndexTip",                     -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightFootMiddleTip",                    -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightFootRingTip",                      -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightFootPinkyTip",                     -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"RightFootExtraFingerTip",               -1, ePlain,        eCharacterUnitLength,          0,  1000, false, true,  0, 0.5f},
    {"FingerSolving",                         -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 1, 0},
    {"HandContactType",                       -1, ePlain,        eCharacterUnitEnumeration,     0,     4, false, true,  0, 0},
    {"HandFingerContact",                     -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 0, 0},
    {"HandFingerContactMode",                 -1, ePlain,        eCharacterUnitEnumeration,     0,     3, false, false, 0, 1},
    {"ParamHandFingerContactRollStiffness",   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"FootContactType",                       -1, ePlain,        eCharacterUnitEnumeration,     0,     4, false, true,  0, 0},
    {"FootFingerContact",                     -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 0, 0},
    {"FootFingerContactMode",                 -1, ePlain,        eCharacterUnitEnumeration,     0,     3, false, false, 0, 1},
    {"ParamFootFingerContactRollStiffness",   -1, ePlain,        eCharacterUnitPercent,         0,   100, false, false, 0, 0},
    {"ContactBehaviour",                      -1, ePlain,        eCharacterUnitEnumeration,     0,     3, false, true,  0, 0},
    {"WriteReference",                        -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 0, 0},
    {"SyncMode",                              -1, eSwitched,     eCharacterUnitNone,            0,     0, false, false, 1, 0},
}};
// clang-format on

bool IsParam(int index) { return index >= 0 && index < KFilterSetInfo::kCount; }

} // namespace

// Hands out, writable, the one table that the functions below read at each call. A changed kind,
// parent, unit or range therefore shows in existing sets too, while a changed default mode reaches
// only sets made afterwards. The table has static storage, so the pointer is never null and the
// caller must not free it. It is constinit, so a set built during static initialization already
// finds it filled.
KFilterSetInfo* GetFilterSetInfo() { return &theInfo; }

// Goes through the rows from the top and gives the position of the first one with this name, or -1
// when there is none. The whole name has to match: "Displacement" gives 77 and
// "DisplacementMemory" 78. The mParams searched here are the rows of the table, not the modes and
// values that a KFilterSetBase keeps under the same member name.
int KFilterSetInfo::ParamIndexByName(const char* name) const
{
    // ViewOf makes this a comparison of characters. Two bare char pointers would be compared by
    // address, and equal names stored in different places would not match.
    auto hasName = [name](const KParam& param) { return KString::ViewOf(name) == param.mName; };
    auto found = std::find_if(std::begin(mParams), std::end(mParams), hasName);
    // The distance from the first row is the index, so FloorContact, 44 rows after the start,
    // gives 44. Rows can't be moved without changing what an index means.
    return found != std::end(mParams) ? int(found - mParams) : -1;
}

// Gives each parameter the default mode and value of its row, so MassCenterCompensation, row 7,
// begins with mode 1 and value 80. Automatic parameters get the bare default as well, not a
// derived value. AnkleStabilizationTime, row 83, holds 0 here; the first AutomaticParamSetup turns
// that into 1, because its parent Stabilization stands at 0 and the row falls as the parent rises.
KFilterSetBase::KFilterSetBase()
{
    // The defaults are copied without a check against the row's range, so a new row has to bring a
    // default that lies between its minimum and maximum.
    for (int i = 0; i < KFilterSetInfo::kCount; ++i)
        mParams[i] = {theInfo.mParams[i].mDefaultMode, theInfo.mParams[i].mDefaultValue};
}

// Tells whether AutomaticParamSetup may overwrite the value. The meaning of a mode depends on the
// kind: for eOffAutoUser 0 is off and 1 is automatic, while eAutoUser has no off and uses 0 for
// automatic. Plain and switched parameters are never automatic, whatever their mode. HipsTOffsetX
// is plain and has mode 1 by default, yet keeps its own value.
bool KFilterSetBase::IsParamAuto(int index) const
{
    // Has to come before the two arrays are read. An index of -1, which stands for no parent and
    // for an unknown name, ends here as not automatic.
    if (!IsParam(index))
        return false;
    // The kind comes from the shared table but the mode from this set, so the same parameter can
    // be automatic in one set and not in another.
    KFilterSetInfo::EKind kind = theInfo.mParams[index].mKind;
    // With the defaults, Displacement in row 77 is eOffAutoUser with mode 1 and so automatic.
    // AnkleStabilizationDamping in row 87 has the same kind but mode 0, so it is off.
    // DisplacementMemory in row 78 also has mode 0, but as eAutoUser that makes it automatic.
    return (kind == eOffAutoUser && mParams[index].mMode == 1) ||
           (kind == eAutoUser && mParams[index].mMode == 0);
}

// Climbs from the parameter through its parents until one of them settles the answer.
// WristDisplacementDamping, row 81, can't be off by itself, so the walk moves to Displacement, row
// 77. With mode 0 there the answer is false. With mode 1 the walk goes on to Damping, row 75,
// which is plain and gives true.
bool KFilterSetBase::IsParamActive(int index) const
{
    // Ends only because the parents form no circle: in the table each parent stands above its
    // children, as 75 does for 77 and 77 for 81. Parent numbers are positions, so a row inserted
    // at the top would mean raising 44, 55, 75, 77 and 82 in that column by one.
    for (; IsParam(index); index = theInfo.mParams[index].mParent) {
        KFilterSetInfo::EKind kind = theInfo.mParams[index].mKind;
        // A plain parameter has no off state, so neither its mode nor its parent is looked at.
        // FootBottomToAnkle, row 45, counts as active even while its parent FloorContact has mode
        // 0; a caller that cares about the switch has to ask for row 44 as well. The value plays
        // no part either: Damping at 0 is still active.
        if (kind == ePlain)
            return true;
        // Mode 0 means off for switched and eOffAutoUser rows. It means automatic for eAutoUser,
        // hence the exception: without it DisplacementMemory would be inactive in its default
        // state.
        if (kind != eAutoUser && mParams[index].mMode == 0)
            return false;
    }
    // After a top row that is switched on, such as FloorContact with mode 1, the loop leaves -1
    // here, and nothing on the way was off. An index past the last row never enters the loop and
    // gives false.
    return index == -1;
}

// Gives the share a parameter stands for, where a value of 100 is 1, or -1 when it has none. An
// automatic parameter passes on the share of its parent, so the call climbs to the first one that
// is not automatic. With the default modes and Damping at 30, WristDisplacementDamping asks
// Displacement, which asks Damping, and all three give 0.3. Being off makes no difference here:
// LeftArmRoll with mode 0 and value 60 still gives 0.6. IsParamActive answers that question.
double KFilterSetBase::GetParamFact(int index) const
{
    // Also the end of the climb: an automatic parameter without a parent, such as
    // ScaleCompensation by default, asks for -1 and gets "no share" back. The number is free for
    // this because no percent or number row has a minimum below 0.
    if (!IsParam(index))
        return -1;
    const KFilterSetInfo::KParam& info = theInfo.mParams[index];
    if (IsParamAuto(index)) {
        // The parameter's own stored value is not read on this path, so it may be out of date
        // without harm to the result.
        double fact = GetParamFact(info.mParent);
        // For a row that shrinks while its parent grows. AnkleStabilizationTime is the only one
        // marked so: Stabilization at 40 gives 0.4, and this makes it 0.6. An inverted row needs a
        // parent that has a share, since -1 would become 2 here and pass for a real one.
        // Stabilization is a plain number and therefore has one.
        return info.mInvert ? 1 - fact : fact;
    }
    // Only percents and numbers are counted in hundredths. Lengths, angles, times and enumerations
    // have no such scale, so an automatic child below one of them would fall back on its default.
    // The parents that automatic rows have in the table, 75, 77 and 82, are all numbers from 0 to
    // 100.
    bool hasFact = info.mUnit == eCharacterUnitPercent || info.mUnit == eCharacterUnitNumber;
    // Divides by 100 and not by the row's range, so the share is not limited to 1.
    // ScaleCompensation set by the user to 250 gives 2.5, and PullIterationCount at 10, with a
    // maximum of 30, gives 0.1.
    return hasFact ? mParams[index].mValue / 100 : -1;
}

// Derives the values of the automatic parameters again and leaves the others alone. Neither the
// order of the rows nor a second run changes the result, because GetParamFact takes its numbers
// only from parameters that are not automatic, and this loop doesn't write those. A change here
// that makes it read automatic values would bring in a dependence on order.
void KFilterSetBase::AutomaticParamSetup()
{
    for (int i = 0; i < KFilterSetInfo::kCount; ++i) {
        const KFilterSetInfo::KParam& info = theInfo.mParams[i];
        // A row without a unit has no amount to derive. The other test protects what the user has
        // set: Orientation in mode 2 keeps its value however Damping moves. An eOffAutoUser
        // parameter that is off keeps its value too.
        if (info.mUnit == eCharacterUnitNone || !IsParamAuto(i))
            continue;
        double fact = GetParamFact(i);
        // Spreads the share over the row's own range, so that one parent can drive children with
        // different units. Damping at 50 gives 0.5, so an automatic Orientation becomes 0 + 0.25 *
        // 0.5 = 0.125 and an automatic Displacement 50. Zero is a real share and gives the
        // minimum; only a negative one selects the default, as for an automatic ScaleCompensation,
        // which goes back to 100 whatever was stored. Nothing is clamped: the result stays within
        // the range as long as the parent's value stays between 0 and 100.
        mParams[i].mValue = fact >= 0 ? info.mMin + (info.mMax - info.mMin) * fact : info.mDefaultValue;
    }
}

} // namespace nyxsdk_cm_infra

/*
 * Gives a character its properties and tells how solver settings map to them. MakeProperties makes
 * a link property for each part id and then the rows of kProperties, which are named after the
 * members themselves. kSolverSettings is a second table that refers to those properties by name
 * only: next to a solver's name stand the property that switches the setting, the one that holds
 * its value, the component and the unit. Three lookups read this table, by row number or by a
 * search through FindSetting, and leave their outputs as they were when nothing fits.
 */
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/slot_property.h"

#include <algorithm>

// The properties of characters, and what solvers call them.

namespace nyxsdk_cm_infra
{

namespace
{

// The compiler joins the two literals, so Hips becomes "HipsLink" and no string has to be put
// together at run time. The suffix also keeps these names apart from those in kProperties, where
// LeftUpLegRoll is a property of its own beside "LeftUpLegRollLink".
#define NYX_NAME(Name) #Name "Link",
// Indexed by ECharacterNodeId, as this list and the enum both come from NYX_CHARACTER_NODES. It
// has eCharacterNodeCount entries, with "ReferenceLink" among them although that part is in no
// group. A part added to the macro gets its link name without a change here, and a part renamed
// there gets a renamed property too.
constexpr const char* kLinkNames[] = {NYX_CHARACTER_NODES(NYX_NAME)};
#undef NYX_NAME

// The default of an enum row is the place of a word in its list, counted from 0, so the 1 of
// ScaleCompensationMode means Auto. Another order of the words would change the meaning of the
// defaults in all rows that share this list.
constexpr const char* kOffAutoUser = "Off|Auto|User";
// For modes that cannot be switched off. Auto is 0 here but 1 in kOffAutoUser, so a row that
// changes from one list to the other needs another default to keep its meaning.
constexpr const char* kAutoUser = "Auto|User";
// Shared by FootFloorPivot and HandFloorPivot, so both offer the same words, and a word changed
// for the one changes for the other. Both rows start at 0, which is Auto.
constexpr const char* kPivots = "Auto|Ankle|Toes";
// Three choices and not four, since only the bar separates them and "Sticky & Spread" is one
// choice. FootFingerContactMode and HandFingerContactMode both start at 1, which is Spread.
constexpr const char* kFingerModes = "Sticky|Spread|Sticky & Spread";

// clang-format off
#define P(Name, ...) {PropertyMember<&KNyxCharacter::Name>, #Name, __VA_ARGS__}
// P takes one name and makes both the pointer to the member and the text of the property from it,
// so the two cannot drift apart. Renaming a member therefore renames its property, and
// kSolverSettings, which spells the names out, has to follow by hand. After the name come the
// type, the default, the flags and the words of an enum. These go by position, which is why enum
// rows write eFlagNone before their words although they set no flag. Rows such as SourceObject and
// HipsTOffset end after the type and state no default.
constexpr KNyxPropertyRow kProperties[] = {
    P(SourceObject,                           &DTReferenceObject),
    P(DestinationObject,                      &DTReferenceObject),
    P(Actor,                                  &DTReferenceObject),
    P(Character,                              &DTReferenceObject),
    P(ControlSet,                             &DTReferenceObject),
    P(Active,                                 &DTBool,    true),
    P(Lock,                                   &DTBool,    false),
    P(Weight,                                 &DTDouble,  100),
    P(PullIterationCount,                     &DTInteger, 10),
    P(Posture,                                &DTEnum,    0,     eFlagNone, "Biped|Quadruped"),
    P(ForceActorSpace,                        &DTBool,    false),
    P(ScaleCompensation,                      &DTDouble,  100),
    P(ScaleCompensationMode,                  &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(HipsHeightCompensation,                 &DTDouble,  0),
    P(HipsHeightCompensationMode,             &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(AnkleHeightCompensation,                &DTDouble,  0),
    P(AnkleHeightCompensationMode,            &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(AnkleProximityCompensation,             &DTDouble,  0),
    P(AnkleProximityCompensationMode,         &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(MassCenterCompensation,                 &DTDouble,  80),
    P(ApplyLimits,                            &DTBool,    false),
    P(ChestReduction,                         &DTDouble,  0),
    P(CollarReduction,                        &DTDouble,  0),
    P(NeckReduction,                          &DTDouble,  0),
    P(HeadReduction,                          &DTDouble,  0),
    P(ReachActorLeftAnkle,                    &DTDouble,  1),
    P(ReachActorRightAnkle,                   &DTDouble,  1),
    P(ReachActorLeftKnee,                     &DTDouble,  0),
    P(ReachActorRightKnee,                    &DTDouble,  0),
    P(ReachActorChest,                        &DTDouble,  0),
    P(ReachActorHead,                         &DTDouble,  0),
    P(ReachActorLeftWrist,                    &DTDouble,  0),
    P(ReachActorRightWrist,                   &DTDouble,  0),
    P(ReachActorLeftElbow,                    &DTDouble,  0),
    P(ReachActorRightElbow,                   &DTDouble,  0),
    P(ReachActorLeftFingerBase,               &DTDouble,  0),
    P(ReachActorRightFingerBase,              &DTDouble,  0),
    P(ReachActorLeftToesBase,                 &DTDouble,  0),
    P(ReachActorRightToesBase,                &DTDouble,  0),
    P(ReachActorLeftFingerBaseRotation,       &DTDouble,  0),
    P(ReachActorRightFingerBaseRotation,      &DTDouble,  0),
    P(ReachActorLeftToesBaseRotation,         &DTDouble,  0),
    P(ReachActorRightToesBaseRotation,        &DTDouble,  0),
    P(ReachActorLeftAnkleRotation,            &DTDouble,  1),
    P(ReachActorRightAnkleRotation,           &DTDouble,  1),
    P(ReachActorHeadRotation,                 &DTDouble,  0),
    P(ReachActorLeftWristRotation,            &DTDouble,  0),
    P(ReachActorRightWristRotation,           &DTDouble,  0),
    P(ReachActorChestRotation,                &DTDouble,  0),
    P(ReachActorLowerChestRotation,           &DTDouble,  0),
    P(HipsTOffset,                            &DTDouble3),
    P(ChestTOffset,                           &DTDouble3),
    P(LeftUpLegRoll,                          &DTDouble,  0.6),
    P(LeftUpLegRollMode,                      &DTBool,    false),
    P(LeftLegRoll,                            &DTDouble,  0.6),
    P(LeftLegRollMode,                        &DTBool,    false),
    P(RightUpLegRoll,                         &DTDouble,  0.6),
    P(RightUpLegRollMode,                     &DTBool,    false),
    P(RightLegRoll,                           &DTDouble,  0.6),
    P(RightLegRollMode,                       &DTBool,    false),
    P(LeftArmRoll,                            &DTDouble,  0.6),
    P(LeftArmRollMode,                        &DTBool,    false),
    P(LeftForeArmRoll,                        &DTDouble,  0.6),
    P(LeftForeArmRollMode,                    &DTBool,    false),
    P(RightArmRoll,                           &DTDouble,  0.6),
    P(RightArmRollMode,                       &DTBool,    false),
    P(RightForeArmRoll,                       &DTDouble,  0.6),
    P(RightForeArmRollMode,                   &DTBool,    false),
    P(RollExtractionMode,                     &DTEnum,    0,     eFlagNone, "Relative|Absolute"),
    P(FootFloorContact,                       &DTBool,    false),
    P(FootAutomaticToes,                      &DTBool,    false),
    P(FootFloorPivot,                         &DTEnum,    0,     eFlagNone, kPivots),
    P(FootBottomToAnkle,                      &DTDouble,  0),
    P(FootBackToAnkle,                        &DTDouble,  4.5),
    P(FootMiddleToAnkle,                      &DTDouble,  13),
    P(FootFrontToMiddle,                      &DTDouble,  7),
    P(FootInToAnkle,                          &DTDouble,  5),
    P(FootOutToAnkle,                         &DTDouble,  5),
    P(FootContactSize,                        &DTDouble,  100),
    P(FootContactStiffness,                   &DTDouble,  0),
    P(FootFingerContactRollStiffness,         &DTDouble,  0),
    P(HandFloorContact,                       &DTBool,    false),
    P(HandAutomaticFingers,                   &DTBool,    false),
    P(HandFloorPivot,                         &DTEnum,    0,     eFlagNone, kPivots),
    P(HandBottomToWrist,                      &DTDouble,  0),
    P(HandBackToWrist,                        &DTDouble,  4.5),
    P(HandMiddleToWrist,                      &DTDouble,  13),
    P(HandFrontToMiddle,                      &DTDouble,  7),
    P(HandInToWrist,                          &DTDouble,  5),
    P(HandOutToWrist,                         &DTDouble,  5),
    P(HandContactSize,                        &DTDouble,  100),
    P(HandContactStiffness,                   &DTDouble,  0),
    P(HandFingerContactRollStiffness,         &DTDouble,  0),
    P(CtrlPullLeftToeBase,                    &DTDouble,  0),
    P(CtrlPullLeftFoot,                       &DTDouble,  1),
    P(CtrlPullLeftKnee,                       &DTDouble,  0),
    P(CtrlPullRightToeBase,                   &DTDouble,  0),
    P(CtrlPullRightFoot,                      &DTDouble,  1),
    P(CtrlPullRightKnee,                      &DTDouble,  0),
    P(CtrlPullLeftFingerBase,                 &DTDouble,  0),
    P(CtrlPullLeftHand,                       &DTDouble,  1),
    P(CtrlPullLeftElbow,                      &DTDouble,  0),
    P(CtrlPullRightFingerBase,                &DTDouble,  0),
    P(CtrlPullRightHand,                      &DTDouble,  1),
    P(CtrlPullRightElbow,                     &DTDouble,  0),
    P(CtrlChestPullLeftHand,                  &DTDouble,  1),
    P(CtrlChestPullRightHand,                 &DTDouble,  1),
    P(CtrlPullHead,                           &DTDouble,  0),
    P(CtrlResistHipsPosition,                 &DTDouble,  0),
    P(CtrlEnforceGravity,                     &DTDouble,  0.6),
    P(CtrlResistHipsOrientation,              &DTDouble,  0),
    P(CtrlResistChestPosition,                &DTDouble,  0),
    P(CtrlResistChestOrientation,             &DTDouble,  0),
    P(CtrlResistLeftCollar,                   &DTDouble,  0.5),
    P(CtrlResistRightCollar,                  &DTDouble,  0.5),
    P(CtrlResistLeftKnee,                     &DTDouble,  0.5),
    P(CtrlResistMaximumExtensionLeftKnee,     &DTDouble,  0.5),
    P(CtrlResistCompressionFactorLeftKnee,    &DTDouble,  0.5),
    P(CtrlResistRightKnee,                    &DTDouble,  0.5),
    P(CtrlResistMaximumExtensionRightKnee,    &DTDouble,  0.5),
    P(CtrlResistCompressionFactorRightKnee,   &DTDouble,  0.5),
    P(CtrlResistLeftElbow,                    &DTDouble,  0.5),
    P(CtrlResistMaximumExtensionLeftElbow,    &DTDouble,  0.5),
    P(CtrlResistCompressionFactorLeftElbow,   &DTDouble,  0.5),
    P(CtrlResistRightElbow,                   &DTDouble,  0.5),
    P(CtrlResistMaximumExtensionRightElbow,   &DTDouble,  0.5),
    P(CtrlResistCompressionFactorRightElbow,  &DTDouble,  0.5),
    P(CtrlSpineStiffness,                     &DTDouble,  0),
    P(CtrlNeckStiffness,                      &DTDouble,  0),
    P(MirrorMode,                             &DTBool,    false),
    P(ShoulderCorrection,                     &DTDouble,  0),
    P(LeftKneeKillPitch,                      &DTBool,    false),
    P(RightKneeKillPitch,                     &DTBool,    false),
    P(LeftElbowKillPitch,                     &DTBool,    false),
    P(RightElbowKillPitch,                    &DTBool,    false),
    P(HipsTranslationMode,                    &DTEnum,    0,     eFlagNone, "World Rigid|Body Rigid"),
    P(WriteReference,                         &DTBool,    false),
    P(SyncMode,                               &DTBool,    false, eFlagUIHidden),
    P(Damping,                                &DTDouble,  0),
    P(OrientationDamping,                     &DTDouble,  0),
    P(OrientationDampingMode,                 &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(DisplacementDamping,                    &DTDouble,  0),
    P(DisplacementDampingMode,                &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(DisplacementMemory,                     &DTDouble,  0),
    P(DisplacementMemoryMode,                 &DTEnum,    0,     eFlagNone, kAutoUser),
    P(HipsDisplacementDamping,                &DTDouble,  0),
    P(HipsDisplacementDampingMode,            &DTEnum,    0,     eFlagNone, kAutoUser),
    P(AnkleDisplacementDamping,               &DTDouble,  0),
    P(AnkleDisplacementDampingMode,           &DTEnum,    0,     eFlagNone, kAutoUser),
    P(WristDisplacementDamping,               &DTDouble,  0),
    P(WristDisplacementDampingMode,           &DTEnum,    0,     eFlagNone, kAutoUser),
    P(Stabilization,                          &DTDouble,  0),
    P(AnkleStabilizationTime,                 &DTDouble,  0),
    P(AnkleStabilizationTimeMode,             &DTEnum,    0,     eFlagNone, kAutoUser),
    P(AnkleStabilizationPerimeter,            &DTDouble,  0),
    P(AnkleStabilizationPerimeterMode,        &DTEnum,    0,     eFlagNone, kAutoUser),
    P(AnkleStabilizationAngularPerimeter,     &DTDouble,  0),
    P(AnkleStabilizationAngularPerimeterMode, &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(AnkleStabilizationFloorProximity,       &DTDouble,  0),
    P(AnkleStabilizationFloorProximityMode,   &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(AnkleStabilizationDamping,              &DTDouble,  0),
    P(AnkleStabilizationDampingMode,          &DTEnum,    0,     eFlagNone, kOffAutoUser),
    P(AnkleStabilizationRecoveryTime,         &DTDouble,  0),
    P(AnkleStabilizationRecoveryTimeMode,     &DTEnum,    1,     eFlagNone, kOffAutoUser),
    P(LeftHandThumbTip,                       &DTDouble,  0.5),
    P(LeftHandIndexTip,                       &DTDouble,  0.5),
    P(LeftHandMiddleTip,                      &DTDouble,  0.5),
    P(LeftHandRingTip,                        &DTDouble,  0.5),
    P(LeftHandPinkyTip,                       &DTDouble,  0.5),
    P(LeftHandExtraFingerTip,                 &DTDouble,  0.5),
    P(RightHandThumbTip,                      &DTDouble,  0.5),
    P(RightHandIndexTip,                      &DTDouble,  0.5),
    P(RightHandMiddleTip,                     &DTDouble,  0.5),
    P(RightHandRingTip,                       &DTDouble,  0.5),
    P(RightHandPinkyTip,                      &DTDouble,  0.5),
    P(RightHandExtraFingerTip,                &DTDouble,  0.5),
    P(LeftFootThumbTip,                       &DTDouble,  0.5),
    P(LeftFootIndexTip,                       &DTDouble,  0.5),
    P(LeftFootMiddleTip,                      &DTDouble,  0.5),
    P(LeftFootRingTip,                        &DTDouble,  0.5),
    P(LeftFootPinkyTip,                       &DTDouble,  0.5),
    P(LeftFootExtraFingerTip,                 &DTDouble,  0.5),
    P(RightFootThumbTip,                      &DTDouble,  0.5),
    P(RightFootIndexTip,                      &DTDouble,  0.5),
    P(RightFootMiddleTip,                     &DTDouble,  0.5),
    P(RightFootRingTip,                       &DTDouble,  0.5),
    P(RightFootPinkyTip,                      &DTDouble,  0.5),
    P(RightFootExtraFingerTip,                &DTDouble,  0.5),
    P(FingerSolving,                          &DTBool,    true),
    P(FootFingerContact,                      &DTBool,    false),
    P(FootContactType,                        &DTEnum,    0,     eFlagNone, "Normal|Ankle|ToeBase|Hoof"),
    P(FootFingerContactMode,                  &DTEnum,    1,     eFlagNone, kFingerModes),
    P(HandFingerContact,                      &DTBool,    false),
    P(HandContactType,                        &DTEnum,    0,     eFlagNone, "Normal|Wrist|FingerBase|Hoof"),
    P(HandFingerContactMode,                  &DTEnum,    1,     eFlagNone, kFingerModes),
    P(ContactBehaviour,                       &DTEnum,    0,     eFlagNone, "Never Sync|Sync On Key|Always Sync"),
    P(Characterize,                           &DTBool,    true,  eFlagNotSaved),
    P(LockXForm,                              &DTBool,    false, eFlagNotSaved),
    P(LockPick,                               &DTBool,    false, eFlagNotSaved),
};
#undef P

// One row says where a character keeps one setting of the solver. The properties are named by text
// and not by member, so the compiler does not notice a misspelt or outdated name. The fields are
// filled by position, and three of them are plain strings in a row, so swapping two columns would
// also compile.
struct SolverSetting
{
    // What the solver calls the setting, which can differ from the property:
    // "ParamFootContactStiffness" has its value in FootContactStiffness, "FloorPivot" in
    // FootFloorPivot, and "Mirror" is switched by MirrorMode. Code must therefore translate
    // through this table and not pass a property's name on as it is.
    const char* solverName;
    // Null when nothing switches the setting. The type of the property varies: LeftArmRollMode is
    // a bool, ScaleCompensationMode is an enum that begins with Off, and DisplacementMemoryMode is
    // an enum that begins with Auto. A 0 read from it thus does not mean off in every case, and
    // whoever reads the property has to go by its own type and words.
    const char* modeProperty;
    // Null when the setting is nothing but a switch, as with ForceActorSpace. The type varies here
    // as well: PullIterationCount is an integer, Posture an enum, Damping a double and HipsTOffset
    // a triple of doubles. More than one row can name the same property, so this column is not a
    // unique key.
    const char* valueProperty;
    // Picks one number out of a property that holds several. HipsTOffset serves three solver
    // settings, with 0 for "HipsTOffsetX", 1 for "HipsTOffsetY" and 2 for "HipsTOffsetZ", and
    // ChestTOffset does the same. It is 0 for a property with a single number, and also in rows
    // without a value property, where it has no use.
    int component;
    // Tells how to read the number in the value property. The settings in percent have defaults
    // from 0 to 1 in kProperties, such as 0.6 for LeftArmRoll, so 1 and not 100 stands for the
    // whole there. ScaleCompensation starts at 100 but is marked as a plain number, so a default
    // of 100 does not make a setting a percentage.
    kCharacterPropertyUnit unit;
};

// Marks an absent property in the table below. It has to remain a null pointer: FindSetting tests
// for null before it compares, and GetPropertyInfo hands the pointer on, so that null is how a
// caller learns that a setting has no switch or no value.
constexpr const char* none = nullptr;

// The position of a row is the index that GetPropertyInfo takes, so a row put in the middle shifts
// the index of all rows after it. The order also decides searches by value property, where the
// first match wins. Three shapes occur: a value alone, as "Damping"; a switch alone, as
// "ApplyLimits"; and both, as "ScaleCompensation" with its mode. Each row names at least one
// property. Not every property of kProperties has a row: Active, Weight and LockPick, for example,
// have none, and a search for them finds nothing.
constexpr SolverSetting kSolverSettings[] = {
    // solver's name, property that switches it, property that holds its value, component of the value, unit
    {"PullIterationCount",                    none,                                     "PullIterationCount",                    0, eCharacterUnitNumber},
    {"Posture",                               none,                                     "Posture",                               0, eCharacterUnitEnumeration},
    {"ForceActorSpace",                       "ForceActorSpace",                        none,                                    0, eCharacterUnitNone},
    {"ScaleCompensation",                     "ScaleCompensationMode",                  "ScaleCompensation",                     0, eCharacterUnitNumber},
    {"HipsHeightCompensation",                "HipsHeightCompensationMode",             "HipsHeightCompensation",                0, eCharacterUnitLength},
    {"AnkleHeightCompensation",               "AnkleHeightCompensationMode",            "AnkleHeightCompensation",               0, eCharacterUnitLength},
    {"AnkleProximityCompensation",            "AnkleProximityCompensationMode",         "AnkleProximityCompensation",            0, eCharacterUnitLength},
    {"MassCenterCompensation",                none,                                     "MassCenterCompensation",                0, eCharacterUnitNumber},
    {"ApplyLimits",                           "ApplyLimits",                            none,                                    0, eCharacterUnitNone},
    {"ChestReduction",                        none,                                     "ChestReduction",                        0, eCharacterUnitPercent},
    {"CollarReduction",                       none,                                     "CollarReduction",                       0, eCharacterUnitPercent},
    {"NeckReduction",                         none,                                     "NeckReduction",                         0, eCharacterUnitPercent},
    {"HeadReduction",                         none,                                     "HeadReduction",                         0, eCharacterUnitPercent},
    {"ParamFootContactStiffness",             none,                                     "FootContactStiffness",                  0, eCharacterUnitPercent},
    {"ParamHandContactStiffness",             none,                                     "HandContactStiffness",                  0, eCharacterUnitPercent},
    {"ParamFootFingerContactRollStiffness",   none,                                     "FootFingerContactRollStiffness",        0, eCharacterUnitPercent},
    {"ParamHandFingerContactRollStiffness",   none,                                     "HandFingerContactRollStiffness",        0, eCharacterUnitPercent},
    {"ReachActorLeftAnkle",                   none,                                     "ReachActorLeftAnkle",                   0, eCharacterUnitPercent},
    {"ReachActorRightAnkle",                  none,                                     "ReachActorRightAnkle",                  0, eCharacterUnitPercent},
    {"ReachActorLeftKnee",                    none,                                     "ReachActorLeftKnee",                    0, eCharacterUnitPercent},
    {"ReachActorRightKnee",                   none,                                     "ReachActorRightKnee",                   0, eCharacterUnitPercent},
    {"ReachActorChest",                       none,                                     "ReachActorChest",                       0, eCharacterUnitPercent},
    {"ReachActorHead",                        none,                                     "ReachActorHead",                        0, eCharacterUnitPercent},
    {"ReachActorLeftWrist",                   none,                                     "ReachActorLeftWrist",                   0, eCharacterUnitPercent},
    {"ReachActorRightWrist",                  none,                                     "ReachActorRightWrist",                  0, eCharacterUnitPercent},
    {"ReachActorLeftElbow",                   none,                                     "ReachActorLeftElbow",                   0, eCharacterUnitPercent},
    {"ReachActorRightElbow",                  none,                                     "ReachActorRightElbow",                  0, eCharacterUnitPercent},
    {"ReachActorRightFingerBase",             none,                                     "ReachActorRightFingerBase",             0, eCharacterUnitPercent},
    {"ReachActorLeftFingerBase",              none,                                     "ReachActorLeftFingerBase",              0, eCharacterUnitPercent},
    {"ReachActorRightToesBase",               none,                                     "ReachActorRightToesBase",               0, eCharacterUnitPercent},
    {"ReachActorLeftToesBase",                none,                                     "ReachActorLeftToesBase",                0, eCharacterUnitPercent},
    {"ReachActorRightFingerBaseRotation",     none,                                     "ReachActorRightFingerBaseRotation",     0, eCharacterUnitPercent},
    {"ReachActorLeftFingerBaseRotation",      none,                                     "ReachActorLeftFingerBaseRotation",      0, eCharacterUnitPercent},
    {"ReachActorRightToesBaseRotation",       none,                                     "ReachActorRightToesBaseRotation",       0, eCharacterUnitPercent},
    {"ReachActorLeftToesBaseRotation",        none,                                     "ReachActorLeftToesBaseRotation",        0, eCharacterUnitPercent},
    {"ReachActorLeftAnkleRotationRotation",   none,                                     "ReachActorLeftAnkleRotation",           0, eCharacterUnitPercent},
    {"ReachActorRightAnkleRotation",          none,                                     "ReachActorRightAnkleRotation",          0, eCharacterUnitPercent},
    {"ReachActorHeadRotation",                none,                                     "ReachActorHeadRotation",                0, eCharacterUnitPercent},
    {"ReachActorLeftWristRotation",           none,                                     "ReachActorLeftWristRotation",           0, eCharacterUnitPercent},
    {"ReachActorRightWristRotation",          none,                                     "ReachActorRightWristRotation",          0, eCharacterUnitPercent},
    {"ReachActorChestRotation",               none,                                     "ReachActorChestRotation",               0, eCharacterUnitPercent},
    {"ReachActorLowerChestRotation",          none,                                     "ReachActorLowerChestRotation",          0, eCharacterUnitPercent},
    {"HipsTOffsetX",                          none,                                     "HipsTOffset",                           0, eCharacterUnitLength},
    {"HipsTOffsetY",                          none,                                     "HipsTOffset",                           1, eCharacterUnitLength},
    {"HipsTOffsetZ",                          none,                                     "HipsTOffset",                           2, eCharacterUnitLength},
    {"ChestTOffsetX",                         none,                                     "ChestTOffset",                          0, eCharacterUnitLength},
    {"ChestTOffsetY",                         none,                                     "ChestTOffset",                          1, eCharacterUnitLength},
    {"ChestTOffsetZ",                         none,                                     "ChestTOffset",                          2, eCharacterUnitLength},
    {"LeftUpLegRoll",                         "LeftUpLegRollMode",                      "LeftUpLegRoll",                         0, eCharacterUnitPercent},
    {"LeftLegRoll",                           "LeftLegRollMode",                        "LeftLegRoll",                           0, eCharacterUnitPercent},
    {"RightUpLegRoll",                        "RightUpLegRollMode",                     "RightUpLegRoll",                        0, eCharacterUnitPercent},
    {"RightLegRoll",                          "RightLegRollMode",                       "RightLegRoll",                          0, eCharacterUnitPercent},
    {"LeftArmRoll",                           "LeftArmRollMode",                        "LeftArmRoll",                           0, eCharacterUnitPercent},
    {"LeftForeArmRoll",                       "LeftForeArmRollMode",                    "LeftForeArmRoll",                       0, eCharacterUnitPercent},
    {"RightArmRoll",                          "RightArmRollMode",                       "RightArmRoll",                          0, eCharacterUnitPercent},
    {"RightForeArmRoll",                      "RightForeArmRollMode",                   "RightForeArmRoll",                      0, eCharacterUnitPercent},
    {"FloorContact",                          "FootFloorContact",                       none,                                    0, eCharacterUnitNone},
    {"AutomaticToes",                         "FootAutomaticToes",                      none,                                    0, eCharacterUnitNone},
    {"RollExtractionMode",                    none,                                     "RollExtractionMode",                    0, eCharacterUnitEnumeration},
    {"FloorPivot",                            none,                                     "FootFloorPivot",                        0, eCharacterUnitEnumeration},
    {"FootBottomToAnkle",                     none,                                     "FootBottomToAnkle",                     0, eCharacterUnitLength},
    {"FootBackToAnkle",                       none,                                     "FootBackToAnkle",                       0, eCharacterUnitLength},
    {"FootMiddleToAnkle",                     none,                                     "FootMiddleToAnkle",                     0, eCharacterUnitLength},
    {"FootFrontToMiddle",                     none,                                     "FootFrontToMiddle",                     0, eCharacterUnitLength},
    {"FootInToAnkle",                         none,                                     "FootInToAnkle",                         0, eCharacterUnitLength},
    {"FootOutToAnkle",                        none,                                     "FootOutToAnkle",                        0, eCharacterUnitLength},
    {"ContactSize",                           none,                                     "FootContactSize",                       0, eCharacterUnitNumber},
    {"HandFloorContact",                      "HandFloorContact",                       none,                                    0, eCharacterUnitNone},
    {"AutomaticFingers",                      "HandAutomaticFingers",                   none,                                    0, eCharacterUnitNone},
    {"HandFloorPivot",                        none,                                     "HandFloorPivot",                        0, eCharacterUnitEnumeration},
    {"HandBottomToWrist",                     none,                                     "HandBottomToWrist",                     0, eCharacterUnitLength},
    {"HandBackToWrist",                       none,                                     "HandBackToWrist",                       0, eCharacterUnitLength},
    {"HandMiddleToWrist",                     none,                                     "HandMiddleToWrist",                     0, eCharacterUnitLength},
    {"HandFrontToMiddle",                     none,                                     "HandFrontToMiddle",                     0, eCharacterUnitLength},
    {"HandInToWrist",                         none,                                     "HandInToWrist",                         0, eCharacterUnitLength},
    {"HandOutToWrist",                        none,                                     "HandOutToWrist",                        0, eCharacterUnitLength},
    {"HandContactSize",                       none,                                     "HandContactSize",                       0, eCharacterUnitLength},
    {"LeftHandThumbTip",                      none,                                     "LeftHandThumbTip",                      0, eCharacterUnitLength},
    {"LeftHandIndexTip",                      none,                                     "LeftHandIndexTip",                      0, eCharacterUnitLength},
    {"LeftHandMiddleTip",                     none,                                     "LeftHandMiddleTip",                     0, eCharacterUnitLength},
    {"LeftHandRingTip",                       none,                                     "LeftHandRingTip",                       0, eCharacterUnitLength},
    {"LeftHandPinkyTip",                      none,                                     "LeftHandPinkyTip",                      0, eCharacterUnitLength},
    {"LeftHandExtraFingerTip",                none,                                     "LeftHandExtraFingerTip",                0, eCharacterUnitLength},
    {"RightHandThumbTip",                     none,                                     "RightHandThumbTip",                     0, eCharacterUnitLength},
    {"RightHandIndexTip",                     none,                                     "RightHandIndexTip",                     0, eCharacterUnitLength},
    {"RightHandMiddleTip",                    none,                                     "RightHandMiddleTip",                    0, eCharacterUnitLength},
    {"RightHandRingTip",                      none,                                     "RightHandRingTip",                      0, eCharacterUnitLength},
    {"RightHandPinkyTip",                     none,                                     "RightHandPinkyTip",                     0, eCharacterUnitLength},
    {"RightHandExtraFingerTip",               none,                                     "RightHandExtraFingerTip",               0, eCharacterUnitLength},
    {"LeftFootThumbTip",                      none,                                     "LeftFootThumbTip",                      0, eCharacterUnitLength},
    {"LeftFootIndexTip",                      none,                                     "LeftFootIndexTip",                      0, eCharacterUnitLength},
    {"LeftFootMiddleTip",                     none,                                     "LeftFootMiddleTip",                     0, eCharacterUnitLength},
    {"LeftFootRingTip",                       none,                                     "LeftFootRingTip",                       0, eCharacterUnitLength},
    {"LeftFootPinkyTip",                      none,                                     "LeftFootPinkyTip",                      0, eCharacterUnitLength},
    {"LeftFootExtraFingerTip",                none,                                     "LeftFootExtraFingerTip",                0, eCharacterUnitLength},
    {"RightFootThumbTip",                     none,                                     "RightFootThumbTip",                     0, eCharacterUnitLength},
    {"RightFootIndexTip",                     none,                                     "RightFootIndexTip",                     0, eCharacterUnitLength},
    {"RightFootMiddleTip",                    none,                                     "RightFootMiddleTip",                    0, eCharacterUnitLength},
    {"RightFootRingTip",                      none,                                     "RightFootRingTip",                      0, eCharacterUnitLength},
    {"RightFootPinkyTip",                     none,                                     "RightFootPinkyTip",                     0, eCharacterUnitLength},
    {"RightFootExtraFingerTip",               none,                                     "RightFootExtraFingerTip",               0, eCharacterUnitLength},
    {"FingerSolving",                         "FingerSolving",                          none,                                    0, eCharacterUnitNone},
    {"FootFingerContact",                     "FootFingerContact",                      none,                                    0, eCharacterUnitNone},
    {"FootContactType",                       none,                                     "FootContactType",                       0, eCharacterUnitEnumeration},
    {"FootFingerContactMode",                 none,                                     "FootFingerContactMode",                 0, eCharacterUnitEnumeration},
    {"HandFingerContact",                     "HandFingerContact",                      none,                                    0, eCharacterUnitNone},
    {"HandContactType",                       none,                                     "HandContactType",                       0, eCharacterUnitEnumeration},
    {"HandFingerContactMode",                 none,                                     "HandFingerContactMode",                 0, eCharacterUnitEnumeration},
    {"CtrlPullLeftToeBase",                   none,                                     "CtrlPullLeftToeBase",                   0, eCharacterUnitPercent},
    {"CtrlPullLeftFoot",                      none,                                     "CtrlPullLeftFoot",                      0, eCharacterUnitPercent},
    {"CtrlPullLeftKnee",                      none,                                     "CtrlPullLeftKnee",                      0, eCharacterUnitPercent},
    {"CtrlPullRightToeBase",                  none,                                     "CtrlPullRightToeBase",                  0, eCharacterUnitPercent},
    {"CtrlPullRightFoot",                     none,                                     "CtrlPullRightFoot",                     0, eCharacterUnitPercent},
    {"CtrlPullRightKnee",                     none,                                     "CtrlPullRightKnee",                     0, eCharacterUnitPercent},
    {"CtrlPullLeftFingerBase",                none,                                     "CtrlPullLeftFingerBase",                0, eCharacterUnitPercent},
    {"CtrlPullLeftHand",                      none,                                     "CtrlPullLeftHand",                      0, eCharacterUnitPercent},
    {"CtrlPullLeftElbow",                     none,                                     "CtrlPullLeftElbow",                     0, eCharacterUnitPercent},
    {"CtrlPullRightFingerBase",               none,                                     "CtrlPullRightFingerBase",               0, eCharacterUnitPercent},
    {"CtrlPullRightHand",                     none,                                     "CtrlPullRightHand",                     0, eCharacterUnitPercent},
    {"CtrlPullRightElbow",                    none,                                     "CtrlPullRightElbow",                    0, eCharacterUnitPercent},
    {"CtrlChestPullLeftHand",                 none,                                     "CtrlChestPullLeftHand",                 0, eCharacterUnitPercent},
    {"CtrlChestPullRightHand",                none,                                     "CtrlChestPullRightHand",                0, eCharacterUnitPercent},
    {"CtrlPullHead",                          none,                                     "CtrlPullHead",                          0, eCharacterUnitPercent},
    {"CtrlResistHipsPosition",                none,                                     "CtrlResistHipsPosition",                0, eCharacterUnitPercent},
    {"CtrlEnforceGravity",                    none,                                     "CtrlEnforceGravity",                    0, eCharacterUnitPercent},
    {"CtrlResistHipsOrientation",             none,                                     "CtrlResistHipsOrientation",             0, eCharacterUnitPercent},
    {"CtrlResistChestPosition",               none,                                     "CtrlResistChestPosition",               0, eCharacterUnitPercent},
    {"CtrlResistChestOrientation",            none,                                     "CtrlResistChestOrientation",            0, eCharacterUnitPercent},
    {"CtrlResistLeftCollar",                  none,                                     "CtrlResistLeftCollar",                  0, eCharacterUnitPercent},
    {"CtrlResistRightCollar",                 none,                                     "CtrlResistRightCollar",                 0, eCharacterUnitPercent},
    {"CtrlResistLeftKnee",                    none,                                     "CtrlResistLeftKnee",                    0, eCharacterUnitPercent},
    {"CtrlResistMaximumExtensionLeftKnee",    none,                                     "CtrlResistMaximumExtensionLeftKnee",    0, eCharacterUnitPercent},
    {"CtrlResistCompressionFactorLeftKnee",   none,                                     "CtrlResistCompressionFactorLeftKnee",   0, eCharacterUnitPercent},
    {"CtrlResistRightKnee",                   none,                                     "CtrlResistRightKnee",                   0, eCharacterUnitPercent},
    {"CtrlResistMaximumExtensionRightKnee",   none,                                     "CtrlResistMaximumExtensionRightKnee",   0, eCharacterUnitPercent},
    {"CtrlResistCompressionFactorRightKnee",  none,                                     "CtrlResistCompressionFactorRightKnee",  0, eCharacterUnitPercent},
    {"CtrlResistLeftElbow",                   none,                                     "CtrlResistLeftElbow",                   0, eCharacterUnitPercent},
    {"CtrlResistMaximumExtensionLeftElbow",   none,                                     "CtrlResistMaximumExtensionLeftElbow",   0, eCharacterUnitPercent},
    {"CtrlResistCompressionFactorLeftElbow",  none,                                     "CtrlResistCompressionFactorLeftElbow",  0, eCharacterUnitPercent},
    {"CtrlResistRightElbow",                  none,                                     "CtrlResistRightElbow",                  0, eCharacterUnitPercent},
    {"CtrlResistMaximumExtensionRightElbow",  none,                                     "CtrlResistMaximumExtensionRightElbow",  0, eCharacterUnitPercent},
    {"CtrlResistCompressionFactorRightElbow", none,                                     "CtrlResistCompressionFactorRightElbow", 0, eCharacterUnitPercent},
    {"ParamCtrlSpineStiffness",               none,                                     "CtrlSpineStiffness",                    0, eCharacterUnitPercent},
    {"ParamCtrlNeckStiffness",                none,                                     "CtrlNeckStiffness",                     0, eCharacterUnitPercent},
    {"Mirror",                                "MirrorMode",                             none,                                    0, eCharacterUnitNone},
    {"ShoulderCorrection",                    none,                                     "ShoulderCorrection",                    0, eCharacterUnitPercent},
    {"LeftKneeKillPitch",                     "LeftKneeKillPitch",                      none,                                    0, eCharacterUnitNone},
    {"RightKneeKillPitch",                    "RightKneeKillPitch",                     none,                                    0, eCharacterUnitNone},
    {"LeftElbowKillPitch",                    "LeftElbowKillPitch",                     none,                                    0, eCharacterUnitNone},
    {"RightElbowKillPitch",                   "RightElbowKillPitch",                    none,                                    0, eCharacterUnitNone},
    {"HipsTranslationMode",                   none,                                     "HipsTranslationMode",                   0, eCharacterUnitEnumeration},
    {"WriteReference",                        "WriteReference",                         none,                                    0, eCharacterUnitNone},
    {"SyncMode",                              "SyncMode",                               none,                                    0, eCharacterUnitNone},
    {"Damping",                               none,                                     "Damping",                               0, eCharacterUnitNumber},
    {"Orientation",                           "OrientationDampingMode",                 "OrientationDamping",                    0, eCharacterUnitTime},
    {"Displacement",                          "DisplacementDampingMode",                "DisplacementDamping",                   0, eCharacterUnitNumber},
    {"DisplacementMemory",                    "DisplacementMemoryMode",                 "DisplacementMemory",                    0, eCharacterUnitTime},
    {"HipsDisplacementDamping",               "HipsDisplacementDampingMode",            "HipsDisplacementDamping",               0, eCharacterUnitNumber},
    {"AnkleDisplacementDamping",              "AnkleDisplacementDampingMode",           "AnkleDisplacementDamping",              0, eCharacterUnitNumber},
    {"WristDisplacementDamping",              "WristDisplacementDampingMode",           "WristDisplacementDamping",              0, eCharacterUnitNumber},
    {"Stabilization",                         none,                                     "Stabilization",                         0, eCharacterUnitNumber},
    {"AnkleStabilizationTime",                "AnkleStabilizationTimeMode",             "AnkleStabilizationTime",                0, eCharacterUnitTime},
    {"AnkleStabilizationPerimeter",           "AnkleStabilizationPerimeterMode",        "AnkleStabilizationPerimeter",           0, eCharacterUnitLength},
    {"AnkleStabilizationAngularPerimeter",    "AnkleStabilizationAngularPerimeterMode", "AnkleStabilizationAngularPerimeter",    0, eCharacterUnitAngle},
    {"AnkleStabilizationFloorProximity",      "AnkleStabilizationFloorProximityMode",   "AnkleStabilizationFloorProximity",      0, eCharacterUnitLength},
    {"AnkleStabilizationDamping",             "AnkleStabilizationDampingMode",          "AnkleStabilizationDamping",             0, eCharacterUnitTime},
    {"AnkleStabilizationRecoveryTime",        "AnkleStabilizationRecoveryTimeMode",     "AnkleStabilizationRecoveryTime",        0, eCharacterUnitTime},
    {"ContactBehaviour",                      none,                                     "ContactBehaviour",                      0, eCharacterUnitNone},
};
// clang-format on

/// Null when none has the name there.
const SolverSetting* FindSetting(const char* SolverSetting::*member, const char* name)
{
    // The pointer to a member selects the column to search, so one function serves both
    // directions: solverName for the way from the solver to the character, and valueProperty for
    // the way back. The captures are references to the parameters, which is enough because the
    // lambda is used up before the function returns.
    auto hasName = [&](const SolverSetting& setting) {
        // The test for null has to come first, since a row without the property in question has
        // nothing to compare. With valueProperty as the column, the row of "ForceActorSpace" is
        // passed over here, so that name is not found as a value property even though a property
        // of that name exists and switches the setting.
        return setting.*member && KString::ViewOf(name) == setting.*member;
    };
    // Goes through the rows from the top and stops at the first match. For the value property
    // "HipsTOffset" that is the row of "HipsTOffsetX", and the rows for Y and Z are not reached.
    auto found = std::find_if(std::begin(kSolverSettings), std::end(kSolverSettings), hasName);
    // Iterators of a plain array are pointers, so the match can be returned as it is, and
    // GetKNyxCharacterPropertyFromQKBProperty can subtract the start of the table from it to get
    // the row number. The row belongs to a constant table that lives as long as the program, so a
    // caller may keep the pointer and has nothing to release.
    return found != std::end(kSolverSettings) ? found : nullptr;
}

} // namespace

// Works for a fresh character and for one that already has properties, and tells them apart by
// whether a first property exists. That question is asked before anything is made here, because
// the answer has to describe the character as it came in. If it were asked again after the loop,
// the properties made in the meantime could make a fresh character look like an inherited one.
// Both steps below have to go by the same answer.
void KNyxCharacter::MakeProperties()
{
    // Each character has descriptions of its own, since files give each its own limits. One that is made from
    // another character inherits them.
    bool isNew = !GetFirstProperty().IsValid();
    // Runs over all part ids and not over the groups, so eCharacterReference gets its link
    // property too. The id does three jobs at once: it picks the slot in mLinks, it picks the name
    // in kLinkNames, and it is handed to MakeSlotProperty. For id 0 this gives the property
    // "HipsLink", kept in mLinks[0].
    for (int id = 0; id < eCharacterNodeCount; ++id)
        mLinks[id].mProperties.mLink = MakeSlotProperty(*this, kLinkNames[id], id, isNew);
    // The last argument is the opposite of the one in the loop: MakeSlotProperty is told that the
    // character is new, and this call is told that it is not. For a fresh character the loop
    // passes true and this passes false. Whoever changes one of the calls must keep the two senses
    // apart, or the links and the other properties would be treated differently.
    ConstructFromTable(*this, kProperties, false, !isNew);
}

// The number of rows in kSolverSettings, which is not the number of properties: some properties
// have no row, and HipsTOffset and ChestTOffset have three each. Valid indexes for GetPropertyInfo
// run from 0 to one less than this, and a row added to the table is counted without a change here.
int KNyxCharacter::GetPropertyInfoCount() { return int(std::size(kSolverSettings)); }

// Copies one row of kSolverSettings into the outputs, with the index as the last parameter. Index
// 3 gives "ScaleCompensation" as the value property, "ScaleCompensationMode" as the mode property,
// eCharacterUnitNumber, component 0 and "ScaleCompensation" as the solver's name. Index 2 gives a
// null value property, as "ForceActorSpace" is only a switch. A caller that walks through all
// settings has to check both property names for null before using them to look up a property.
void KNyxCharacter::GetPropertyInfo(const char*& valueProperty, const char*& modeProperty,
                                    kCharacterPropertyUnit& unit, int& component, const char*& solverName,
                                    int index)
{
    // An index outside the table is passed over without a report, and the outputs keep what they
    // held. A caller that cannot be sure of its index should set them beforehand, for instance to
    // null, to be able to tell. In a loop that reuses its variables, the values of the previous
    // row would otherwise still be there.
    if (index < 0 || index >= GetPropertyInfoCount())
        return;
    // A reference is enough, as the table is constant and nothing here is changed. The check above
    // has to come before this line, because the array itself does not look at the index.
    const SolverSetting& setting = kSolverSettings[index];
    // Null for a setting that is only a switch. The text belongs to the table, so the caller gets
    // a pointer that stays valid and must not free it.
    valueProperty = setting.valueProperty;
    // Null for a setting that is not switched, such as "PullIterationCount" at index 0. For a
    // setting that is only a switch, this is the one property that holds its state.
    modeProperty = setting.modeProperty;
    unit = setting.unit;
    // Needed along with the value property, since that name alone does not say which number is
    // meant: the indexes 42, 43 and 44 all give "HipsTOffset" and differ in the component, which
    // is 0, 1 and 2.
    component = setting.component;
    // Written last and through a reference, so a variable that the caller used for the name before
    // is replaced by the table's own text. GetKNyxCharacterPropertyFromQKBProperty passes its own
    // parameter here.
    solverName = setting.solverName;
}

// Goes from a value property of the character to the solver's name and the unit. The component is
// not among the outputs, so a property with several numbers is answered by its first row only:
// "HipsTOffset" gives "HipsTOffsetX" and eCharacterUnitLength. Going from "HipsTOffsetY" to its
// property and back therefore does not lead to the same name. Code that needs all three has to
// walk through the rows with GetPropertyInfo.
void KNyxCharacter::GetQKBPropertyFromKNyxCharacterProperty(const char*& solverName,
                                                            kCharacterPropertyUnit& unit,
                                                            const char* valueProperty)
{
    // Only the column of value properties is searched. "ScaleCompensation" is found, but
    // "ScaleCompensationMode" is not, and neither is "FootFloorContact", which stands in the table
    // as a switch alone. In these cases, as for a property without a row, both outputs stay as
    // they were.
    if (const SolverSetting* setting = FindSetting(&SolverSetting::valueProperty, valueProperty)) {
        // Can differ from the name that was asked for: "CtrlSpineStiffness" gives
        // "ParamCtrlSpineStiffness", and "OrientationDamping" gives "Orientation".
        solverName = setting->solverName;
        unit = setting->unit;
    }
}

// The way from a solver's name to the properties of the character, which unlike the other
// direction also gives the mode property and the component. "HipsTOffsetY" leads to the value
// property "HipsTOffset", no mode property, eCharacterUnitLength and component 1. "Mirror" leads
// to the mode property "MirrorMode" and a null value property, so a null there does not mean that
// the name is unknown. For an unknown name nothing is written at all, and only outputs set
// beforehand can show the difference.
void KNyxCharacter::GetKNyxCharacterPropertyFromQKBProperty(const char*& valueProperty,
                                                            const char*& modeProperty,
                                                            kCharacterPropertyUnit& unit, int& component,
                                                            const char* solverName)
{
    // The distance from the start of the table is the row number, 43 for "HipsTOffsetY", and as
    // the row was found in the table it always passes the range check in GetPropertyInfo. That
    // method also writes a solver's name. Here it goes into this method's own copy of the
    // parameter, which is not used afterwards, so the caller's pointer does not change.
    if (const SolverSetting* setting = FindSetting(&SolverSetting::solverName, solverName))
        GetPropertyInfo(valueProperty, modeProperty, unit, component, solverName,
                        int(setting - kSolverSettings));
}

} // namespace nyxsdk_cm_infra

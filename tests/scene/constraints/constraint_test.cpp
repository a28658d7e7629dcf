/*
 * Checks the constraint classes of a scene: their names and properties, the objects they connect
 * to, the weights and offsets they hold per source, and how they are cloned. The weight of a
 * source lives in a property of the constraint that is named after the source when it is added.
 * Several tests therefore rename nodes afterwards and check that the weight is still found through
 * the node itself. Others pass null or nodes that were never added, and show which calls ignore
 * these and which values come back for them.
 */
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/scene/constraints/constraint_channel.h"
#include "nyxfilesdk/scene/constraints/constraint_ik.h"
#include "nyxfilesdk/scene/constraints/constraint_parent.h"
#include "tests/scene/scene_fixture.h"

namespace
{

using ConstraintTest = SceneTest;

// Joins the names with "|" in the order in which the object lists its properties. A comparison
// with the result thus fails for a changed order as well as for a missing or an extra property. An
// object without properties gives an empty string.
std::string GetPropertyNames(const KNyxObject& object)
{
    std::string names;
    for (KNyxProperty property = object.GetFirstProperty(); property.IsValid();
         property = object.GetNextProperty(property))
        names += std::string(names.empty() ? "" : "|") + property.GetName();
    return names;
}

TEST_F(ConstraintTest, ClassesMatchFiles)
{
    // The three simple constraints share this beginning and differ in the name of their offset
    // property. It ends with a separator because more names always follow.
    const std::string channel = "Active|Lock|Constrained Object|Source|AffectX|AffectY|AffectZ|";
    const struct
    {
        const char* className;
        const char* subType;
        int type;
        std::string properties;
    } cases[] = {
        {"KNyxConstraint", "Constraint", 0, ""},
        {"KNyxConstraintPosition", "Position From Positions", 1, channel + "Translation|Weight"},
        {"KNyxConstraintRotation", "Rotation From Rotations", 2, channel + "Rotation|Weight"},
        {"KNyxConstraintScale", "Scale From Scales", 3, channel + "Scaling|Weight"},
        {"KNyxConstraintParent", "Parent-Child", 4,
         "Active|Lock|Constrained object (Child)|Source (Parent)|AffectTranslationX|AffectTranslationY|"
         "AffectTranslationZ|AffectRotationX|AffectRotationY|AffectRotationZ|AffectScalingX|AffectScalingY|"
         "AffectScalingZ|Weight"},
        {"KNyxConstraintSingleChainIK", "Single Chain IK", 5,
         "Active|Lock|First Joint|End Joint|Effector|Pole Vector Object|SolverType|PoleVectorType|"
         "EvaluateTSAnim|PoleVector|Twist|Weight"},
        {"KNyxConstraintAim", "Aim", 6,
         "Constrained Object|Aim At Object|World Up Object|WorldUpType|Active|Lock|Weight|RotationOffset|"
         "WorldUpVector|UpVector|AimVector|AffectX|AffectY|AffectZ"},
        {"KnyxConstraintCustom", "Custom", 8, ""},
    };
    for (const auto& expected : cases) {
        // Names the class in the message of a failure, as the same checks run for each row.
        SCOPED_TRACE(expected.className);
        // Creates the object from the name of its class, the way in which a class that is known
        // only by its name has to be made.
        auto* constraint = KNyxCast<KNyxConstraint>(
            mManager->CreateClass(mManager->FindClass(expected.className), "constraint"));
        ASSERT_TRUE(constraint);
        EXPECT_STREQ(constraint->GetTypeName(), expected.subType);
        EXPECT_EQ(constraint->GetConstraintType(), expected.type);
        EXPECT_EQ(GetPropertyNames(*constraint), expected.properties);
        EXPECT_EQ(constraint->GetTypeFlags().GetCount(), 1);
        // The classes with an empty list have none of these three properties to look up.
        if (!expected.properties.empty()) {
            EXPECT_TRUE(constraint->FindProperty("Active").Get<bool>());
            EXPECT_FALSE(constraint->FindProperty("Lock").Get<bool>());
            EXPECT_EQ(constraint->FindProperty("Weight").Get<double>(), 100);
        }
        // A constraint can't be cloned as an instance: the result is null. The copies further down
        // use eCloneCopy.
        EXPECT_FALSE(constraint->Clone(nullptr, KNyxObject::eCloneInstance));
    }
}

TEST_F(ConstraintTest, SourcesKeepTheirWeights)
{
    auto* constraint = KNyxConstraintPosition::Create(mManager, "constraint");
    KNyxNode *arm = Make("Arm"), *leg = Make("Leg");
    // A null source is ignored. The count below is 2, for arm and leg.
    constraint->AddConstraintSource(nullptr, 50);
    constraint->AddConstraintSource(arm, 50);
    constraint->AddConstraintSource(leg, 70);
    EXPECT_EQ(constraint->FindProperty("Arm.Weight").Get<double>(), 50);
    EXPECT_TRUE(constraint->FindProperty("Arm.Weight").GetFlag(eFlagAnimatable));
    EXPECT_FALSE(constraint->FindProperty("Arm.Weight").GetFlag(eFlagUserDefined));

    // A reader renames nodes whose names occur twice.
    arm->SetName("Arm_1");
    // The property is still called "Arm.Weight" at this point, so a search by the current name
    // would miss it.
    EXPECT_EQ(constraint->GetSourceWeight(arm), 50);
    // Adding a source again changes its weight and nothing else: no second connection, and no
    // property under the new name.
    constraint->AddConstraintSource(arm, 30);
    EXPECT_EQ(constraint->GetSourceWeight(arm), 30);
    EXPECT_FALSE(constraint->FindProperty("Arm_1.Weight").IsValid());
    EXPECT_EQ(constraint->GetConstraintSourceCount(), 2);

    // Another one that takes the former name has a weight of its own.
    KNyxNode* other = Make("Hand");
    // Renamed before it is added, so its property is "Foot.Weight" and not "Hand.Weight".
    other->SetName("Foot");
    constraint->AddConstraintSource(other, 10);
    EXPECT_EQ(constraint->FindProperty("Foot.Weight").Get<double>(), 10);

    // The second removal of the same node succeeds too; only null is refused. Afterwards leg moves
    // up to index 0.
    EXPECT_TRUE(constraint->RemoveConstraintSource(arm));
    EXPECT_TRUE(constraint->RemoveConstraintSource(arm));
    EXPECT_FALSE(constraint->RemoveConstraintSource(nullptr));
    EXPECT_EQ(constraint->GetConstraintSource(0), leg);
    EXPECT_EQ(constraint->GetConstraintSource(2), nullptr);
    // The weight outlives the connection: arm is no longer a source but still reports 30. A node
    // that was never added, and null, report the default of 100.
    EXPECT_EQ(constraint->GetSourceWeight(arm), 30);
    EXPECT_EQ(constraint->GetSourceWeight(nullptr), 100);
    EXPECT_EQ(constraint->GetSourceWeight(Make("stranger")), 100);
}

TEST_F(ConstraintTest, VectorsLoseTheirFourthComponent)
{
    auto* scale = KNyxConstraintScale::Create(mManager, "scale");
    EXPECT_EQ(scale->GetOffset().Length(), 0) << "not (1, 1, 1)";
    scale->SetOffset({1, 2, 3, 7});
    EXPECT_EQ(scale->GetOffset(), KNyxVector4(1, 2, 3));
    // Checked by itself because the comparison above doesn't see it: here the fourth component is
    // 0 and for the aim constraint below it is 1, and both equal KNyxVector4(1, 2, 3).
    EXPECT_EQ(scale->GetOffset()[3], 0);

    auto* aim = KNyxConstraintAim::Create(mManager, "aim");
    EXPECT_EQ(aim->GetAimVector(), KNyxVector4(1, 0, 0));
    EXPECT_EQ(aim->GetUpVector(), KNyxVector4(0, 1, 0));
    aim->SetWorldUpVector({1, 2, 3, 7});
    EXPECT_EQ(aim->GetWorldUpVector(), KNyxVector4(1, 2, 3));
    EXPECT_EQ(aim->GetWorldUpVector()[3], 1);
    aim->SetWorldUpType(KNyxConstraintAim::EAimConstraintWoldUpType(3));
    EXPECT_EQ(aim->GetWorldUpType(), 3);
}

TEST_F(ConstraintTest, SourcesThatTakeOverNamesKeepTheirOwnWeights)
{
    auto* constraint = KNyxConstraintPosition::Create(mManager, "constraint");
    KNyxNode *first = Make("Arm"), *second = Make("Arm_new");
    constraint->AddConstraintSource(first, 30);
    constraint->AddConstraintSource(second, 70);
    // The order matters: "Arm" has to be free before the second node takes it. Now the current
    // name of the second node is that of the first one's property. Going by names alone, it would
    // get 30 instead of its own 70.
    first->SetName("Arm_old");
    second->SetName("Arm");
    EXPECT_EQ(constraint->GetSourceWeight(first), 30);
    EXPECT_EQ(constraint->GetSourceWeight(second), 70);
    // Both nodes now differ from the names that their weights were stored under.
    EXPECT_EQ(constraint->FindOutdatedNames().size(), 2u);
}

TEST_F(ConstraintTest, ParentsHaveOffsets)
{
    auto* constraint = KNyxConstraintParent::Create(mManager, "constraint");
    KNyxNode *parent = Make("Parent"), *stranger = Make("Stranger");
    constraint->AddConstraintSource(parent, 60);
    // Renamed between adding the source and setting its offsets, so the offsets too have to be
    // found without the current name.
    parent->SetName("Renamed");
    constraint->SetTranslationOffset(parent, {1, 2, 3, 9});
    constraint->SetRotationOffset(parent, {10, 0, 0, 9});
    // A node that isn't a source gets no offset, and reads back as zero below. Null is ignored.
    constraint->SetRotationOffset(stranger, {10, 0, 0});
    constraint->SetRotationOffset(nullptr, {10, 0, 0});
    constraint->SetOffset({4, 5, 6});
    EXPECT_EQ(constraint->GetTranslationOffset(parent), KNyxVector4(1, 2, 3));
    EXPECT_EQ(constraint->GetRotationOffset(parent), KNyxVector4(10, 0, 0));
    EXPECT_EQ(constraint->GetRotationOffset(parent)[3], 1);
    EXPECT_EQ(constraint->GetRotationOffset(stranger), KNyxVector4(0, 0, 0));

    // Adding the source again starts it afresh: the weight goes from 60 to 40 and the translation
    // offset returns to zero.
    constraint->AddConstraintSource(parent, 40);
    EXPECT_EQ(constraint->GetTranslationOffset(parent), KNyxVector4(0, 0, 0));
    EXPECT_EQ(constraint->GetSourceWeight(parent), 40);
}

TEST_F(ConstraintTest, NullKeepsSomeObjectsAndClearsOthers)
{
    KNyxNode *a = Make("a"), *b = Make("b");
    auto* aim = KNyxConstraintAim::Create(mManager, "aim");
    auto* chain = KNyxConstraintSingleChainIK::Create(mManager, "chain");
    // Null comes last, so that there is an object to clear or to keep. The chain follows each
    // step: in the last one it has no effector, and neither a nor b counts as one.
    for (KNyxNode* node : {a, b, (KNyxNode*)nullptr}) {
        aim->SetConstrainedObject(node);
        aim->SetWorldUpObject(node);
        chain->SetFirstJointObject(node);
        chain->SetEffectorObject(node);
        EXPECT_EQ(chain->GetFirstJointObject(), node);
        EXPECT_EQ(chain->GetEffectorObject(), node);
        EXPECT_EQ(KNyxConstraintUtils::IsNodeSingleChainIKEffector(a), node == a);
        EXPECT_EQ(KNyxConstraintUtils::IsNodeSingleChainIKEffector(b), node == b);
    }
    // The aim constraint ignored the null and still has b. The counts of 1 show that b replaced a
    // instead of joining it.
    EXPECT_EQ(aim->GetConstrainedObject(), b);
    EXPECT_EQ(aim->ConstrainedObject.GetDstObjectCount(), 1);
    EXPECT_EQ(aim->GetWorldUpObject(), b);
    EXPECT_EQ(aim->WorldUpObject.GetSrcObjectCount(), 1);

    chain->AddPoleVectorObject(a, 25);
    // The same object again only changes its weight, from 25 to 35, and null adds nothing.
    chain->AddPoleVectorObject(a, 35);
    chain->AddPoleVectorObject(nullptr, 45);
    EXPECT_EQ(chain->GetConstraintPoleVectorCount(), 1);
    EXPECT_EQ(chain->GetPoleVectorObjectWeight(a), 35);
    EXPECT_EQ(chain->GetPoleVectorObjectWeight(b), 100);
    // Pole vector objects are counted apart from the sources.
    EXPECT_EQ(chain->GetConstraintSourceCount(), 0);
}

TEST_F(ConstraintTest, ClonesDriveTheSameObjectInTheSameWay)
{
    KNyxNode *parent = Make("parent"), *child = Make("child"), *container = Make("container");
    auto* constraint = KNyxConstraintParent::Create(mManager, "constraint");
    constraint->SetConstrainedObject(child);
    constraint->AddConstraintSource(parent, 30);
    constraint->SetTranslationOffset(parent, {1, 2, 3});
    constraint->SetWeight(80);

    // The copy is put into the container, but its connections lead to the same child and parent as
    // those of the original.
    KNyxConstraintParent* clone = constraint->TypedClone(container, KNyxObject::eCloneCopy);
    ASSERT_TRUE(clone);
    EXPECT_TRUE(container->IsConnectedSrcObject(clone));
    EXPECT_STREQ(clone->GetName(), "constraint");
    EXPECT_EQ(clone->GetConstrainedObject(), child);
    EXPECT_EQ(clone->GetConstraintSource(0), parent);
    EXPECT_EQ(clone->GetSourceWeight(parent), 30);
    EXPECT_EQ(clone->GetTranslationOffset(parent), KNyxVector4(1, 2, 3));
    // The values are the copy's own: the original keeps its 80.
    clone->SetWeight(10);
    EXPECT_EQ(constraint->Weight.Get(), 80);
}

/// A copy begins with the sources of its original. Cloned together, they are not to drive it as well.
TEST_F(ConstraintTest, ClonedRigsHaveTheirOwnSources)
{
    using Manager = KNyxCloneManager;
    KNyxNode* source = Make("source");
    auto* constraint = KNyxConstraintPosition::Create(mManager, "constraint");
    constraint->AddConstraintSource(source, 30);
    for (int policy : {Manager::sConnectToOriginal, Manager::sConnectToClone}) {
        // A new set for each policy, because cloning writes the clones into its elements.
        Manager::CloneSet set;
        Manager::CloneSetElement element(policy, 0, KNyxObject::eCloneCopy);
        // The source is cloned together with the constraint, so that the second policy has a clone
        // to connect to.
        set.Insert(source, element);
        set.Insert(constraint, element);
        ASSERT_TRUE(Manager().Clone(set, nullptr));
        const auto* clone = KNyxCast<KNyxConstraint>(set.Find(constraint)->GetValue().mObjectClone);
        // The count would be 2 if the cloned source were added to the one that the copy began
        // with. Which one remains depends on the policy: the original source for
        // sConnectToOriginal, its clone for sConnectToClone.
        EXPECT_EQ(clone->GetConstraintSourceCount(), 1);
        EXPECT_EQ(clone->GetConstraintSource(0),
                  policy == Manager::sConnectToOriginal ? source : set.Find(source)->GetValue().mObjectClone);
    }
}

} // namespace

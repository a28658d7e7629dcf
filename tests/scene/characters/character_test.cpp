/*
 * Checks characters, which assign nodes to body parts, and their control sets and plugs. An
 * assignment lives in three places: the link in the character, the connection on a link property
 * such as "HipsLink", and the list of slots that the node keeps. Most tests change one of them and
 * look at the others, since files store the connection while solving needs the link. Destroying,
 * resetting, cloning and connecting all have to keep them in step. Control set plugs carry a
 * control set as connections and lose part of it on the way.
 */
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/scene/scene_fixture.h"

namespace
{

// Fill and ExpectFilled belong together: the first sets values that the second looks for, on the
// same character or on a clone of it. A value added to one needs its check in the other.
class CharacterTest : public SceneTest
{
protected:
    using Slot = std::tuple<int, int, int>;

    /// The slots of the character that the node knows of.
    static std::vector<Slot> GetSlots(const KNyxNode* node, const KNyxCharacter* wanted)
    {
        std::vector<Slot> slots;
        KNyxCharacter* character = nullptr;
        int type, id, subId;
        // The node numbers its links across all characters, so the loop runs until an index fails
        // and skips the links of others. That way one node can be checked for a character and its
        // clone separately.
        for (int i = 0; node->GetCharacterLink(i, &character, &type, &id, &subId); ++i) {
            if (character == wanted)
                slots.emplace_back(type, id, subId);
        }
        return slots;
    }

    // Everything but node and template name keeps its default, so setting such a link also
    // replaces offsets and limits that were there before.
    static KNyxCharacterLink LinkTo(KNyxNode* node, const char* templateName = "")
    {
        KNyxCharacterLink link;
        link.mNode = node;
        link.mTemplateName = templateName;
        return link;
    }

    // Null comes back both for a missing link and for one without a node. Tests that need the
    // difference call GetCharacterLink themselves.
    static KNyxNode* GetNode(const KNyxCharacter* character, ECharacterNodeId id)
    {
        KNyxCharacterLink link;
        return character->GetCharacterLink(id, &link) ? link.mNode : nullptr;
    }

    /// Fills one slot of each kind with a node of its own, and everything that has no place in a property.
    std::vector<KNyxNode*> Fill(KNyxCharacter* character)
    {
        // The order matters: ExpectFilled expects the hips at 0, the control at 1, the effector at
        // 2 and the auxiliary node at 3.
        std::vector<KNyxNode*> nodes = {Make("hips"), Make("control"), Make("effector"), Make("aux")};
        KNyxCharacterLink link = LinkTo(nodes[0], "template");
        link.mRotationOffset = {1, 2, 3};
        link.mHasRotationSpace = true;
        link.mRotationLimits.SetLimitMax({4, 5, 6});
        character->SetCharacterLink(eCharacterHips, link);

        // This is a reference to the character's own control set, so the calls below take effect
        // at once and nothing has to be set back.
        KNyxControlSet& controls = character->GetControlSet();
        controls.SetType(KNyxControlSet::eFkIk);
        controls.SetUseAxis(false);
        controls.SetLock3DPick(true);
        controls.SetControlSetLink(eCharacterHead, {nodes[1], "head"});
        // Flags that alternate between true and false show when two neighbours are mixed up in
        // storing or copying.
        controls.SetEffector(eHeadEffector, {nodes[2], false, true, false, true, false});
        // 14 is the highest set that is accepted; 0 and 15 are refused in a test below.
        controls.SetEffectorAux(eHeadEffector, nodes[3], EEffectorSetId(14));
        return nodes;
    }

    // It only reads, so it can run several times and on several characters that share the nodes.
    void ExpectFilled(KNyxCharacter* character, const std::vector<KNyxNode*>& nodes)
    {
        KNyxCharacterLink link;
        EXPECT_TRUE(character->GetCharacterLink(eCharacterHips, &link));
        EXPECT_EQ(link.mNode, nodes[0]);
        EXPECT_STREQ(link.mTemplateName, "template");
        EXPECT_EQ(link.mRotationOffset, KNyxVector4(1, 2, 3));
        EXPECT_TRUE(link.mHasRotationSpace);
        EXPECT_EQ(link.mRotationLimits.GetLimitMax(), KNyxVector4(4, 5, 6));

        const KNyxControlSet& controls = character->GetControlSet();
        EXPECT_EQ(controls.GetType(), KNyxControlSet::eFkIk);
        EXPECT_FALSE(controls.GetUseAxis());
        EXPECT_TRUE(controls.GetLock3DPick());
        KNyxControlSetLink control;
        EXPECT_TRUE(controls.GetControlSetLink(eCharacterHead, &control));
        EXPECT_EQ(control.mNode, nodes[1]);
        EXPECT_STREQ(control.mTemplateName, "head");
        KNyxEffector effector;
        EXPECT_TRUE(controls.GetEffector(eHeadEffector, &effector));
        EXPECT_EQ(effector.mNode, nodes[2]);
        EXPECT_TRUE(!effector.mShow && effector.mTActive && effector.mCandidateTActive);
        KNyxNode* aux = nullptr;
        EXPECT_TRUE(controls.GetEffectorAux(eHeadEffector, &aux, EEffectorSetId(14)));
        EXPECT_EQ(aux, nodes[3]);
        // Exactly one slot per node: none would mean that the node was not told, two that an
        // assignment was recorded twice.
        for (size_t i = 0; i < nodes.size(); ++i)
            EXPECT_EQ(GetSlots(nodes[i], character).size(), 1) << i;
    }

    KNyxCharacter* mCharacter = KNyxCharacter::Create(mManager, "character");
};

// Ids, names, groups and versions are fixed numbers that stored data depends on. The test goes
// through the lookups in both directions, so one shifted table row shows up.
TEST_F(CharacterTest, NumbersAndNamesMatchFiles)
{
    const char* name = nullptr;
    ECharacterNodeId id{};
    ECharacterGroupId group{};
    int index = -1, version = 0, count = 0;
    for (int i = 0; i < eCharacterGroupCount; ++i)
        count += KNyxCharacter::GetCharacterGroupCount(ECharacterGroupId(i));
    // Ids run from 0 to 190, which makes 191 parts. One of them, id 67, belongs to no group, and
    // so the groups add up to 190.
    EXPECT_EQ(count, 190);
    // The columns are id, name, group, index in the group, and version. Ids don't follow the
    // groups: 91 is in group 1, 92 in group 9 and 89 in group 12.
    const std::tuple<int, const char*, int, int, int> cases[] = {
        {3, "LeftFoot", 0, 3, 4000},
        {29, "Spine2", 2, 1, 4000},
        {91, "RightFingerBase", 1, 6, 4500},
        {92, "Neck1", 9, 0, 4500},
        {115, "LeftHandExtraFinger4", 5, 29, 4500},
        {89, "RightHandFloorContact", 12, 3, 4000},
        {190, "RightFootExtraFinger4", 11, 29, 4500},
    };
    for (auto [expectedId, expectedName, expectedGroup, expectedIndex, expectedVersion] : cases) {
        SCOPED_TRACE(expectedName);
        // The result of one lookup is the input of the next: the name gives the id, the id gives
        // group and index, and these lead back to id and name.
        EXPECT_TRUE(KNyxCharacter::GetCharacterNodeIdFromNodeName(expectedName, id));
        EXPECT_EQ(id, expectedId);
        EXPECT_TRUE(KNyxCharacter::GetCharacterNodeNameFromNodeId(id, name));
        EXPECT_STREQ(name, expectedName);
        EXPECT_TRUE(KNyxCharacter::GetCharacterGroupIndexByElement(id, group, index));
        EXPECT_EQ(group, expectedGroup);
        EXPECT_EQ(index, expectedIndex);
        EXPECT_EQ(KNyxCharacter::GetCharacterGroupElementByIndex(group, index), id);
        EXPECT_STREQ(KNyxCharacter::GetCharacterGroupNameByIndex(group, index), expectedName);
        EXPECT_EQ(KNyxCharacter::GetCharacterGroupVersionByIndex(group, index), expectedVersion);
    }

    // One part is in no group.
    char* reference = nullptr; // as some hosts have it
    EXPECT_TRUE(KNyxCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(67), reference));
    EXPECT_STREQ(reference, "Reference");
    // The version is known by element although there is no group to look it up in.
    EXPECT_TRUE(KNyxCharacter::GetCharacterGroupVersionByElement(ECharacterNodeId(67), version));
    EXPECT_EQ(version, 4000);
    EXPECT_FALSE(KNyxCharacter::GetCharacterGroupIndexByElement(ECharacterNodeId(67), group, index));
    EXPECT_FALSE(KNyxCharacter::FindCharacterGroupIndexByName("Reference", false, group, index));

    // The group is read as well as written when the flag is true. From this group "Neck1" is not
    // found, while "Hips" is found and changes the group to the base.
    group = eCharacterGroupGameModeParent;
    EXPECT_FALSE(KNyxCharacter::FindCharacterGroupIndexByName("Neck1", true, group, index));
    EXPECT_TRUE(KNyxCharacter::FindCharacterGroupIndexByName("Hips", true, group, index));
    EXPECT_EQ(group, eCharacterGroupBase);
    EXPECT_FALSE(KNyxCharacter::FindCharacterGroupIndexByName(nullptr, false, group, index));
    // Names have to match in case, as with "headeffector" further down, which gives -1 where
    // "HeadEffector" gives 15.
    EXPECT_FALSE(KNyxCharacter::GetCharacterNodeIdFromNodeName("neck", id));

    // Numbers below and above the tables are caught, and each function has its own sign for it: a
    // count of 0, an element of -1, a null name or false.
    for (int bad : {-1, 1000}) {
        EXPECT_EQ(KNyxCharacter::GetCharacterGroupCount(ECharacterGroupId(bad)), 0);
        EXPECT_EQ(KNyxCharacter::GetCharacterGroupElementByIndex(eCharacterGroupBase, bad), -1);
        EXPECT_EQ(KNyxCharacter::GetCharacterGroupNameByIndex(ECharacterGroupId(bad), 0), nullptr);
        EXPECT_FALSE(KNyxCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(bad), name));
        EXPECT_EQ(KNyxControlSet::GetEffectorNodeName(EEffectorNodeId(bad)), nullptr);
    }
    EXPECT_EQ(KNyxControlSet::GetEffectorNodeId("HeadEffector"), 15);
    EXPECT_STREQ(KNyxControlSet::GetEffectorNodeName(EEffectorNodeId(43)), "RightFootExtraFingerEffector");
    EXPECT_EQ(KNyxControlSet::GetEffectorNodeId("headeffector"), -1);
}

TEST_F(CharacterTest, HasTheSettingsOfTheSolver)
{
    int count = 0;
    for (KNyxProperty property = mCharacter->GetFirstProperty(); property.IsValid();
         property = mCharacter->GetNextProperty(property))
        ++count;
    // The first number is one link property for each of the 191 parts, the second all the other
    // settings. A new setting raises the 199.
    EXPECT_EQ(count, 191 + 199);
    // The tag of a link property is 1000 plus the id of the part, here 1000 + 67.
    EXPECT_EQ(mCharacter->FindProperty("ReferenceLink").GetUserTag(), 1067);
    EXPECT_EQ(mCharacter->Weight.Get(), 100);
    EXPECT_EQ(mCharacter->PullIterationCount.Get(), 10);
    // The stored number is turned into its name, so the test holds the meaning of the default even
    // if the entries are reordered.
    EXPECT_STREQ(mCharacter->ScaleCompensationMode.GetEnumValue(mCharacter->ScaleCompensationMode.Get()),
                 "Auto");
    EXPECT_EQ(mCharacter->FindProperty("CtrlEnforceGravity").Get<double>(), 0.6);
    EXPECT_TRUE(mCharacter->FingerSolving.Get());
    EXPECT_TRUE(mCharacter->Characterize.GetFlag(eFlagNotSaved));
    EXPECT_TRUE(mCharacter->SyncMode.GetFlag(eFlagUIHidden));

    // Every name that the solver's table gives is a property.
    const char *value = nullptr, *mode = nullptr, *solver = nullptr;
    kCharacterPropertyUnit unit{};
    int component = -1;
    for (int i = 0; i < KNyxCharacter::GetPropertyInfoCount(); ++i) {
        KNyxCharacter::GetPropertyInfo(value, mode, unit, component, solver, i);
        // An entry may name a value, a mode or both, and the missing one is null. Code that walks
        // the table has to check before it uses either.
        EXPECT_TRUE(value || mode) << solver;
        for (const char* name : {value, mode})
            EXPECT_TRUE(!name || mCharacter->FindProperty(name).IsValid()) << solver;
        // No value means no unit. Entry 167 is the exception: it has a value and still no unit.
        EXPECT_EQ(unit == eCharacterUnitNone, !value || i == 167) << solver;
    }
    EXPECT_STREQ(solver, "ContactBehaviour");
    // An index outside the table leaves all outputs alone, so the solver name is still the one of
    // the last entry.
    KNyxCharacter::GetPropertyInfo(value, mode, unit, component, solver, 168);
    KNyxCharacter::GetPropertyInfo(value, mode, unit, component, solver, -1);
    EXPECT_STREQ(solver, "ContactBehaviour");

    // The solver has one entry per axis where the character has one vector. The final Y is split
    // off and comes back as component 1.
    KNyxCharacter::GetKNyxCharacterPropertyFromQKBProperty(value, mode, unit, component, "HipsTOffsetY");
    EXPECT_STREQ(value, "HipsTOffset");
    EXPECT_EQ(mode, nullptr);
    EXPECT_EQ(component, 1);
    EXPECT_EQ(unit, eCharacterUnitLength);
    KNyxCharacter::GetQKBPropertyFromKNyxCharacterProperty(solver, unit, "ReachActorLeftAnkleRotation");
    EXPECT_STREQ(solver, "ReachActorLeftAnkleRotationRotation");
    // "MirrorMode" has no counterpart for the solver. The output is not cleared, which is why the
    // earlier name is expected again; callers have to set it to null first to notice.
    KNyxCharacter::GetQKBPropertyFromKNyxCharacterProperty(solver, unit, "MirrorMode");
    EXPECT_STREQ(solver, "ReachActorLeftAnkleRotationRotation");
}

// Limits are part of how a property is described, not of its value. They must not be shared by
// characters, or a limit set on one would cut the values of another.
TEST_F(CharacterTest, DescribesTheSettingsOfEachCharacterApart)
{
    auto* other = KNyxCharacter::Create(mManager, "other");
    other->Weight.SetLimits(1, 2);
    EXPECT_FALSE(mCharacter->Weight.HasMaxLimit());

    // One that is made from another takes over what is set there.
    other->Weight.Set(50);
    // The new character refers to the other one and reads what was changed there, 50, while
    // untouched settings still give the default of 10.
    auto* instance = KNyxCharacter::CreateForClone(mManager, "instance", other);
    EXPECT_EQ(instance->Weight.Get(), 50);
    EXPECT_EQ(instance->PullIterationCount.Get(), 10);
    EXPECT_EQ(instance->GetReferenceTo(), other);
}

TEST_F(CharacterTest, NodesAndCharactersKnowEachOther)
{
    KNyxNode *a = Make("a"), *b = Make("b");
    mCharacter->SetCharacterLink(eCharacterLeftFoot, LinkTo(a));
    // Setting the same link again must not add a second slot to the node or a second connection to
    // the property.
    mCharacter->SetCharacterLink(eCharacterLeftFoot, LinkTo(a));
    // A slot is type, id and sub-id: type 0 is a character link and 3 is the left foot.
    EXPECT_EQ(GetSlots(a, mCharacter), std::vector<Slot>({{0, 3, 0}}));
    EXPECT_EQ(mCharacter->FindProperty("LeftFootLink").GetSrcObject(), a);
    // The new node pushes out the old one everywhere. If a kept its slot, destroying a later would
    // touch a part that is no longer its own.
    mCharacter->SetCharacterLink(eCharacterLeftFoot, LinkTo(b));
    EXPECT_TRUE(GetSlots(a, mCharacter).empty());
    EXPECT_EQ(mCharacter->FindProperty("LeftFootLink").GetSrcObjectCount(), 1);

    // A link that was read from another character is still stored in this one.
    auto* other = KNyxCharacter::Create(mManager, "other");
    KNyxCharacterLink link;
    mCharacter->GetCharacterLink(eCharacterLeftFoot, &link);
    // The link was filled by mCharacter, and only its node is changed. Storing it in the other
    // character must alter the other's property and leave the first with b.
    link.mNode = a;
    other->SetCharacterLink(eCharacterLeftFoot, link);
    EXPECT_EQ(other->FindProperty("LeftFootLink").GetSrcObject(), a);
    EXPECT_EQ(GetNode(mCharacter, eCharacterLeftFoot), b);
    EXPECT_EQ(mCharacter->FindProperty("LeftFootLink").GetSrcObject(), b);

    // 191 is one past the last id. It is too large for effectors and effector sets as well, so the
    // same two numbers serve all the setters.
    for (int bad : {-1, 191}) {
        EXPECT_FALSE(mCharacter->SetCharacterLink(ECharacterNodeId(bad), link));
        EXPECT_FALSE(mCharacter->GetCharacterLink(ECharacterNodeId(bad), &link));
        EXPECT_FALSE(mCharacter->GetControlSet().SetControlSetLink(ECharacterNodeId(bad), {a, ""}));
        EXPECT_FALSE(mCharacter->GetControlSet().SetEffector(EEffectorNodeId(bad), {a}));
        EXPECT_FALSE(mCharacter->GetControlSet().SetEffectorAux(EEffectorNodeId(0), a, EEffectorSetId(bad)));
    }
    // Sets 0 and 15 lie just outside the range for auxiliary effectors, which goes up to 14.
    EXPECT_FALSE(mCharacter->GetControlSet().SetEffectorAux(EEffectorNodeId(0), a, EEffectorSetId(0)));
    EXPECT_FALSE(mCharacter->GetControlSet().SetEffectorAux(EEffectorNodeId(0), a, EEffectorSetId(15)));
    // Without an output pointer GetCharacterLink just tells whether there is a link. A template
    // name is enough for one, even when the node is null.
    EXPECT_FALSE(mCharacter->GetCharacterLink(eCharacterHead));
    mCharacter->SetCharacterLink(eCharacterHead, LinkTo(nullptr, "head"));
    EXPECT_TRUE(mCharacter->GetCharacterLink(eCharacterHead));
}

// Connecting a node to a link property assigns the part, as loading a file does. It matters which
// side makes the connection: the property tells the character, the node does not.
TEST_F(CharacterTest, ConnectionsSetParts)
{
    KNyxNode *a = Make("a"), *b = Make("b");
    KNyxProperty foot = mCharacter->FindProperty("LeftFootLink");
    // Files bring a link's values before its node.
    mCharacter->EditCharacterLink(eCharacterLeftFoot)->mScalingOffset = {2, 2, 2};
    foot.ConnectSrcObject(a);
    KNyxCharacterLink link;
    // The connection has to fill in the node and leave the scaling offset that was there before
    // it.
    EXPECT_TRUE(mCharacter->GetCharacterLink(eCharacterLeftFoot, &link));
    EXPECT_EQ(link.mNode, a);
    EXPECT_EQ(link.mScalingOffset, KNyxVector4(2, 2, 2));

    b->ConnectDstProperty(foot); // as clones of a are
    EXPECT_EQ(GetNode(mCharacter, eCharacterLeftFoot), a) << "b did not ask the character";
    EXPECT_EQ(foot.GetSrcObjectCount(), 1) << "b would have the part in files";
    foot.DisconnectSrcObject(a);
    // Disconnecting through the property clears both ends, the link in the character and the slot
    // in the node.
    EXPECT_FALSE(mCharacter->GetCharacterLink(eCharacterLeftFoot));
    EXPECT_TRUE(GetSlots(a, mCharacter).empty());

    // SourceObject also belongs to the character but is no link property, so connecting a node
    // there must not give it a part.
    mCharacter->SourceObject.ConnectSrcObject(a);
    EXPECT_EQ(a->GetCharacterLinkCount(), 0);

    foot.ConnectSrcObject(a);
    // This time the place is free before b connects from its own side, so the connection stays.
    // Above, while a still had the part, the same call left just the one connection.
    a->DisconnectDstProperty(foot);
    b->ConnectDstProperty(foot);
    EXPECT_EQ(foot.GetSrcObject(), b) << "files have the node that took the part over";
}

// A destroyed node has to be taken out of all four kinds of slot, or the character would keep a
// pointer to freed memory.
TEST_F(CharacterTest, NodesLeaveWhenTheyAreDestroyed)
{
    std::vector<KNyxNode*> nodes = Fill(mCharacter);
    ExpectFilled(mCharacter, nodes);
    // All four nodes go in one pass, and the character stays to be asked. The pointers in the
    // vector are invalid after this and are not used again.
    for (KNyxNode* node : nodes)
        node->Destroy();
    KNyxNode* aux = nullptr;
    KNyxControlSetLink control;
    const KNyxControlSet& controls = mCharacter->GetControlSet();
    EXPECT_EQ(GetNode(mCharacter, eCharacterHips), nullptr);
    // A link that still has a template name counts as present, so the true answer here says
    // nothing about the node; it has to be checked for null by itself.
    EXPECT_TRUE(controls.GetControlSetLink(eCharacterHead, &control)) << "its name is left";
    EXPECT_EQ(control.mNode, nullptr);
    EXPECT_FALSE(controls.GetEffector(eHeadEffector));
    EXPECT_FALSE(controls.GetEffectorAux(eHeadEffector, &aux, EEffectorSetId(14)));
}

// Reset takes away links and name but leaves the input and the properties with settings.
// Afterwards the character must be usable again without being made anew.
TEST_F(CharacterTest, ResetKeepsSettingsAndWorksOn)
{
    std::vector<KNyxNode*> nodes = Fill(mCharacter);
    auto* input = KNyxCharacter::Create(mManager, "input");
    mCharacter->SetInput(eCharacterInputCharacter, input);
    mCharacter->Weight.Set(50);
    mCharacter->Reset();
    EXPECT_STREQ(mCharacter->GetName(), "");
    // The nodes live on, so they have to be told as well. A count above 0 would mean a node that
    // still believes it has a part.
    for (KNyxNode* node : nodes)
        EXPECT_EQ(node->GetCharacterLinkCount(), 0);
    EXPECT_EQ(mCharacter->FindProperty("HipsLink").GetSrcObjectCount(), 0)
        << "it would come back from a file";
    EXPECT_FALSE(mCharacter->GetControlSet().GetControlSetLink(eCharacterHead));
    EXPECT_FALSE(mCharacter->GetControlSet().GetUseAxis()) << "Reset leaves it";
    EXPECT_EQ(mCharacter->GetInputObject(), input);
    EXPECT_EQ(mCharacter->Weight.Get(), 50);

    // A node that had another slot before takes over the hips. This fails if Reset cut the tie
    // between the link and its property.
    mCharacter->SetCharacterLink(eCharacterHips, LinkTo(nodes[1]));
    EXPECT_EQ(mCharacter->FindProperty("HipsLink").GetSrcObject(), nodes[1]);
}

// A copy has to take along links, control set, input, limits and added properties. What it refers
// to is shared with the source and not cloned.
TEST_F(CharacterTest, CopiesHaveEverything)
{
    std::vector<KNyxNode*> nodes = Fill(mCharacter);
    auto* input = KNyxCharacter::Create(mManager, "input");
    mCharacter->SetInput(eCharacterInputCharacter, input);
    mCharacter->CtrlEnforceGravity.Set(0.9);
    mCharacter->Weight.SetLimits(1, 200);
    // The character class doesn't know this property, so the clone has to create it and not just
    // copy values into existing ones.
    KNyxProperty::Create(mCharacter, "Mood", DTString).Set(KString("good"));
    // Characters can be copied but not instanced, and a request for an instance gives null.
    EXPECT_FALSE(mCharacter->Clone(nullptr, KNyxObject::eCloneInstance));

    // In another scene: the nodes stay where they are.
    auto *scene = KNyxScene::Create(mManager, "scene"), *otherScene = KNyxScene::Create(mManager, "other");
    scene->AddNode(nodes[0]);
    // A scene as container also registers the clone there, which makes it character 0 of the other
    // scene.
    KNyxCharacter* clone = mCharacter->TypedClone(otherScene, KNyxObject::eCloneCopy);
    ASSERT_TRUE(clone);
    EXPECT_EQ(otherScene->GetCharacter(0), clone);
    EXPECT_EQ(nodes[0]->GetScene(), scene);

    ExpectFilled(clone, nodes);
    // The source is checked again after the clone, as giving the same nodes to a second character
    // could have taken them from the first.
    ExpectFilled(mCharacter, nodes);
    EXPECT_EQ(clone->FindProperty("HipsLink").GetSrcObject(), nodes[0]);
    EXPECT_EQ(clone->GetInputObject(), input);
    EXPECT_EQ(clone->GetInputType(), eCharacterInputCharacter);
    EXPECT_EQ(clone->CtrlEnforceGravity.Get(), 0.9);
    EXPECT_EQ(clone->Weight.GetMaxLimit(), 200);
    // The list of choices has to come along with the property, or the stored number could not be
    // shown by name.
    EXPECT_EQ(clone->Posture.GetEnumCount(), 2);
    EXPECT_STREQ(clone->FindProperty("Mood").Get<KString>(), "good");

    // A control set alone can be assigned, too.
    clone->GetControlSet() = input->GetControlSet();
    // The control set of the input is empty, so assigning it has to remove what the clone had. The
    // node must be told too, or it would keep a slot that no longer exists.
    EXPECT_FALSE(clone->GetControlSet().GetEffector(eHeadEffector));
    EXPECT_TRUE(GetSlots(nodes[2], clone).empty());
}

// An input can be set by SetInput or by a connection to the character. Both record the object, but
// only the connection loads the links of a control set plug.
TEST_F(CharacterTest, TakesItsInputFromWhatIsConnected)
{
    EXPECT_EQ(mCharacter->GetInputType(), eCharacterNoInput);
    auto* plug = KNyxControlSetPlug::Create(mManager, "plug");
    auto* other = KNyxCharacter::Create(mManager, "other");
    KNyxNode* hips = Make("hips");
    // The plug gets its node before it is connected to the character, since the links are read at
    // the moment of connecting.
    plug->FindProperty("Hips").ConnectSrcObject(hips);

    mCharacter->SetInput(eCharacterInputControlSet, plug);
    EXPECT_EQ(mCharacter->GetInputType(), eCharacterInputControlSet);
    EXPECT_FALSE(mCharacter->GetControlSet().GetControlSetLink(eCharacterHips))
        << "only a connection loads it";
    // A plug is no character, null is no object and a character is no actor. None of the three
    // calls may push out the plug as input object.
    mCharacter->SetInput(eCharacterInputCharacter, plug);
    mCharacter->SetInput(eCharacterInputCharacter, nullptr);
    mCharacter->SetInput(eCharacterInputActor, other);
    EXPECT_EQ(mCharacter->GetInputObject(), plug);

    mCharacter->ConnectSrcObject(other);
    // A new connection replaces the old input instead of adding to it, so the count stays 1 and
    // GetInputObject has one clear answer.
    EXPECT_EQ(mCharacter->GetInputObject(), other);
    EXPECT_EQ(mCharacter->SourceObject.GetSrcObjectCount(), 1);
    EXPECT_FALSE(mCharacter->ConnectSrcObject(other)) << "once is enough";
    mCharacter->ConnectSrcObject(plug);
    EXPECT_EQ(mCharacter->GetInputType(), eCharacterInputControlSet);
    // The link that SetInput did not bring is there now, read from the node connected to "Hips" on
    // the plug.
    EXPECT_TRUE(mCharacter->GetControlSet().GetControlSetLink(eCharacterHips));
}

// ToPlug writes a control set as connections and FromPlug reads it back, here through a clone of
// the plug. What a connection can't hold is lost: template names, the show flag and the number of
// an auxiliary set.
TEST_F(CharacterTest, ControlSetsPassThroughObjects)
{
    KNyxNode *main = Make("main"), *aux = Make("aux"), *head = Make("head");
    KNyxControlSet& controls = mCharacter->GetControlSet();
    controls.SetType(KNyxControlSet::eIkOnly);
    controls.SetUseAxis(false);
    controls.SetControlSetLink(eCharacterHead, {head, "name"});
    controls.SetEffector(eHipsEffector, {main, false});
    controls.SetEffectorAux(eHipsEffector, aux, EEffectorSetId(3));

    auto* plug = KNyxControlSetPlug::Create(mManager, "plug");
    controls.ToPlug(plug);
    // The main effector and its auxiliary node share one property. Their order is all that tells
    // them apart, so it has to survive the cloning of the plug.
    EXPECT_EQ(plug->FindProperty("HipsEffector").GetSrcObjectCount(), 2);
    EXPECT_EQ(plug->FindProperty("Head").GetSrcObject(), head);
    KNyxControlSetPlug* clone = plug->TypedClone(nullptr, KNyxObject::eCloneCopy);
    ASSERT_TRUE(clone);
    EXPECT_FALSE(plug->Clone(nullptr, KNyxObject::eCloneInstance));

    auto* other = KNyxCharacter::Create(mManager, "other");
    other->GetControlSet().FromPlug(clone);
    KNyxControlSetLink link;
    KNyxEffector effector;
    KNyxNode* found = nullptr;
    EXPECT_EQ(other->GetControlSet().GetType(), KNyxControlSet::eIkOnly);
    EXPECT_FALSE(other->GetControlSet().GetUseAxis());
    EXPECT_TRUE(other->GetControlSet().GetControlSetLink(eCharacterHead, &link));
    EXPECT_STREQ(link.mTemplateName, "");
    EXPECT_TRUE(other->GetControlSet().GetEffector(eHipsEffector, &effector));
    // The effector was hidden before, but the plug doesn't carry that, so it comes back with the
    // default and is shown.
    EXPECT_TRUE(effector.mNode == main && effector.mShow);
    // The node went in as set 3 and arrives in the first set, because auxiliary nodes are numbered
    // by their position in the connections.
    EXPECT_TRUE(other->GetControlSet().GetEffectorAux(eHipsEffector, &found, eFirstEffectorSet));
    EXPECT_EQ(found, aux);
    // Type 3 is an auxiliary effector, the id 0 is the hips effector and the sub-id 0 is the first
    // set. A single slot shows that the node was recorded once.
    EXPECT_EQ(GetSlots(aux, other), std::vector<Slot>({{3, 0, 0}}));
}

} // namespace

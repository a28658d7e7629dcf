/*
 * Checks how managers look up, list, create and drop classes by name, by id and by their type in
 * files. Each test makes its own managers and ends them through ManagerPtr, because static ids
 * such as KNyxObject::ClassId hold only while a manager lives. Classes registered at run time are
 * looked at from two managers, to tell what belongs to one of them and what an object carries by
 * itself.
 */
#include "nyxfilesdk/manager/sdk_manager.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

// A manager is ended by its Destroy method, so the pointer needs this in place of the default
// delete.
struct ManagerDestroyer
{
    void operator()(KNyxSdkManager* manager) const { manager->Destroy(); }
};
using ManagerPtr = std::unique_ptr<KNyxSdkManager, ManagerDestroyer>;

} // namespace

TEST(ClassTable, FindsBuiltInClasses)
{
    ManagerPtr manager(KNyxSdkManager::Create());
    kNyxClassId node = manager->FindClass("KNyxNode");
    EXPECT_STREQ(node.GetParent().GetName(), "KNyxTakeNodeContainer");
    EXPECT_STREQ(node.GetNyxFileTypeName(false), "Model");
    EXPECT_EQ(manager->FindClass("KNyxObject"), KNyxObject::ClassId);
    // Names are matched with regard to case, and null gives an invalid id.
    EXPECT_FALSE(manager->FindClass("knyxnode").IsValid() || manager->FindClass(nullptr).IsValid());

    const std::pair<const char*, const char*> prefixes[] = {
        {"KNyxMesh", "Geometry::"}, {"KNyxCluster", "SubDeformer::"}, {"KNyxGenericNode", ""}};
    for (auto [name, prefix] : prefixes)
        EXPECT_STREQ(manager->FindClass(name).GetObjectTypePrefix(), prefix) << name;

    // A null or empty subtype leads to the general class of the type. An unknown subtype or an
    // empty type gives an invalid id with an empty name; a class name in place of a subtype does
    // not help.
    const std::tuple<const char*, const char*, const char*> fileTypes[] = {
        {"Constraint", "Aim", "KNyxConstraintAim"},
        {"Constraint", nullptr, "KNyxConstraint"},
        {"Pose", "", "KNyxPose"},
        {"Model", "Mesh", ""},
        {"", "KNyxUIWidgetAngle", ""}};
    for (auto [type, subType, name] : fileTypes)
        EXPECT_STREQ(manager->FindNyxFileClass(type, subType).GetName(), name) << type;

    EXPECT_TRUE(manager->FindClass("KNyxScene").Is(KNyxClassKind::eDocument));
    EXPECT_TRUE(manager->FindClass("KNyxMesh").Is(KNyxClassKind::eNodeAttribute));
    EXPECT_FALSE(manager->FindClass("KNyxMesh").Is(KNyxClassKind::eNode));
}

TEST(ClassTable, WalksClassesByName)
{
    ManagerPtr manager(KNyxSdkManager::Create());
    std::vector<std::string> names;
    // A default id starts the walk, each id leads to the next, and an invalid one ends it.
    for (kNyxClassId id; (id = manager->GetNextNyxClass(id)).IsValid();)
        names.push_back(id.GetName());
    // A fixed number, so a change in the set of built-in classes has to be made here as well.
    EXPECT_EQ(names.size(), 169u);
    EXPECT_EQ(manager->GetNyxClassCount(), 169);
    EXPECT_TRUE(std::is_sorted(names.begin(), names.end()));
    EXPECT_EQ(names.front(), "KNyxAnimCurve");
    // Last because the comparison goes by character codes, in which the small "n" of "Kny" follows
    // the capital "N" of the other names.
    EXPECT_EQ(names.back(), "KnyxConstraintCustom");
}

TEST(ClassTable, MakesEachClassAsItself)
{
    ManagerPtr manager(KNyxSdkManager::Create());
    const kNyxClassId widget = manager->FindClass("KNyxUIWidgetDefinition");
    std::string others;
    for (kNyxClassId id; (id = manager->GetNextNyxClass(id)).IsValid();) {
        KNyxPlug* plug = manager->CreateClass(id, "");
        ASSERT_TRUE(plug) << id.GetName();
        EXPECT_EQ(plug->GetRuntimeClassId(), id);
        // Direct children of the widget class report that class as their compiled one and differ
        // only in their runtime id. Any other class that does not report itself is gathered for
        // the comparison below.
        if (plug->GetClassId() != (id.GetParent() == widget ? widget : id)) // its kinds are names alone
            others += std::string(" ") + id.GetName();
        plug->Destroy();
    }
    // The abstract ones.
    EXPECT_EQ(others, " KNyxAnimCurve KNyxBindingTableBase KNyxImageProcess KNyxImageWidgetPreviewGenerator"
                      " KNyxPreviewGenerator KNyxThumbnailGenerator");
}

TEST(ClassTable, ServesAllManagersUntilTheLastEnds)
{
    ManagerPtr first(KNyxSdkManager::Create());
    ManagerPtr second(KNyxSdkManager::Create());
    // The second manager does not find this type among its own file classes, but the lookup for
    // reading does.
    EXPECT_FALSE(second->FindNyxFileClass("Pose", nullptr).IsValid());
    EXPECT_STREQ(second->FindClassForReading("Pose", nullptr).GetName(), "KNyxPose");
    first.reset();
    EXPECT_TRUE(KNyxObject::ClassId.IsValid());
    second.reset();
    // The static ids outlast the first manager, end with the last one, and become valid again with
    // the next.
    EXPECT_FALSE(KNyxObject::ClassId.IsValid());
    first.reset(KNyxSdkManager::Create());
    EXPECT_TRUE(KNyxObject::ClassId.IsValid());
}

TEST(ClassTable, TakesAndDropsClassesAtRunTime)
{
    ManagerPtr manager(KNyxSdkManager::Create());
    ManagerPtr other(KNyxSdkManager::Create());
    kNyxClassId prop = manager->RegisterRuntimeNyxClass<KNyxObject>("Prop", "StageProp", "Wood");
    EXPECT_EQ(manager->FindNyxFileClass("StageProp", "Wood"), prop);
    EXPECT_EQ(manager->FindClassForReading("StageProp", "Wood"), prop);
    // The file type is known only to the manager that registered it, although the other one can
    // create objects from the id, as it does below.
    EXPECT_FALSE(other->FindNyxFileClass("StageProp", "Wood").IsValid());

    // A name that is taken stays with its class.
    EXPECT_NE(manager->RegisterRuntimeNyxClass<KNyxObject>("Prop", "StageProp", "Wood"), prop);
    EXPECT_EQ(manager->FindClass("Prop"), prop);
    EXPECT_EQ(manager->FindNyxFileClass("StageProp", "Wood"), prop);

    KNyxPlug* chair = manager->CreateClass(prop, "chair");
    ASSERT_TRUE(chair);
    EXPECT_TRUE(chair->IsRuntime(prop) && chair->IsRuntimePlug());
    // The compiled class is KNyxObject; only the runtime class is the new one.
    EXPECT_FALSE(chair->Is(prop));
    // Has the same compiled class as the chair but not its runtime class, so it must survive the
    // removal.
    KNyxObject* plain = KNyxObject::Create(manager.get(), "plain");
    KNyxPlug* table = other->CreateClass(prop, "table");
    ASSERT_TRUE(table);

    const int classCount = manager->GetNyxClassCount();
    manager->UnregisterRuntimeNyxClass("Prop");
    // Dropping a name that is already gone changes nothing, so the count falls by one and not by
    // two.
    manager->UnregisterRuntimeNyxClass("Prop");
    EXPECT_EQ(manager->GetNyxClassCount(), classCount - 1);
    EXPECT_FALSE(manager->FindClass("Prop").IsValid());
    EXPECT_FALSE(manager->FindNyxFileClass("StageProp", "Wood").IsValid());
    EXPECT_STREQ(plain->GetName(), "plain");
    // The other manager's object still knows what it is.
    EXPECT_STREQ(table->GetRuntimeClassId().GetName(), "Prop");
}

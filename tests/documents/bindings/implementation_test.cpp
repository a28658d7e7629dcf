/*
 * Checks the implementation object as a container of tables, operators and constants, the filter
 * that compares its texts, and the way objects hold implementations. Tables and operators are made
 * through the implementation and found again by their targets. A filter is either matched against
 * one implementation or handed to an object's count and index calls, which then see only what
 * fits. An object's default must be one of its added implementations and is lost with it.
 */
#include "nyxfilesdk/documents/bindings/implementation.h"

#include "nyxfilesdk/documents/bindings/binding_operator.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

using Implementation = ManagerTest;

// Cuts the name at its last space, so "Base Table 7" gives "Base Table". New tables get a number
// behind their target name to keep names distinct, and the tests should not depend on its value.
// The name passed in needs a space before that number.
KString WithoutNumber(const KNyxObject& object)
{
    const KString name = object.GetName();
    return name.Left(size_t(name.ReverseFind(' ')));
}

} // namespace

TEST_F(Implementation, FindsItsTablesAndOperatorsByTheirTargets)
{
    KNyxImplementation* implementation = KNyxImplementation::Create(mManager, "shader");
    EXPECT_EQ(implementation->Language.Get() + implementation->RenderAPI.Get(), "MentalRaySLMentalRay");
    EXPECT_TRUE(implementation->GetConstants().IsValid());
    EXPECT_EQ(implementation->GetRootTable(), nullptr);

    KNyxDocument* document = KNyxDocument::Create(mManager, "scene");
    // The implementation joins the document before anything is added to it, because new operators
    // are expected to land in the same document.
    document->AddMember(implementation);
    KNyxBindingTable* base = implementation->AddNewTable("Base Table", "shader");
    // Shares its target name with the first table and has no target type, which sets up the
    // lookups with duplicates and null below.
    KNyxBindingTable* other = implementation->AddNewTable("Base Table", nullptr);
    KNyxBindingTable* unnamed = implementation->AddNewTable(nullptr, "shader");
    KNyxBindingOperator* add = implementation->AddNewBindingOperator("Sum", "AddOp");
    EXPECT_EQ(WithoutNumber(*base), "Base Table");
    EXPECT_STRNE(base->GetName(), other->GetName());
    EXPECT_EQ(add->GetDocument(), document) << "or no file would hold it";

    EXPECT_EQ(implementation->GetTableCount(), 3);
    EXPECT_EQ(implementation->GetTable(1), other);
    EXPECT_EQ(implementation->GetTable(3), nullptr);
    // Two tables have this target name, and the first one added is returned.
    EXPECT_EQ(implementation->GetTableByTargetName("Base Table"), base);
    // A null name finds the table made with a null name, just as an empty type finds the table
    // made with a null type.
    EXPECT_EQ(implementation->GetTableByTargetName(nullptr), unnamed);
    EXPECT_EQ(implementation->GetTableByTargetType(""), other);
    // The root table is looked up by this name on request. It was null before, while the name was
    // not set.
    implementation->RootBindingName.Set("Base Table");
    EXPECT_EQ(implementation->GetRootTable(), base);
    EXPECT_EQ(implementation->GetBindingOperatorCount(), 1);
    EXPECT_EQ(implementation->GetOperatorByTargetName("Sum"), add);
    // Tables and operators are searched apart, so a table's target name finds no operator.
    EXPECT_EQ(implementation->GetOperatorByTargetName("Base Table"), nullptr);
}

TEST_F(Implementation, CopiesTakeTheConstantsAlong)
{
    KNyxImplementation* implementation = KNyxImplementation::Create(mManager, "shader");
    implementation->RenderAPI.Set("DirectX");
    // Constants are properties below the one GetConstants returns. Clones of both types must offer
    // them under the same name with the same value.
    KNyxProperty::Create(implementation->GetConstants(), "Gloss", DTFloat).Set(0.5f);
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        const KNyxImplementation* clone = implementation->TypedClone(nullptr, type);
        EXPECT_EQ(clone->RenderAPI.Get(), "DirectX");
        EXPECT_EQ(clone->GetConstants().Find("Gloss").Get<float>(), 0.5f);
    }
}

TEST_F(Implementation, FiltersCompareWholeTexts)
{
    KNyxImplementation* implementation = KNyxImplementation::Create(mManager, "shader");
    implementation->RenderAPI.Set("DirectX");
    implementation->Language.Set("HLSL");
    implementation->LanguageVersion.Set("3.0");
    // The arguments are the API, its version, the language and its version. Each defaults to "*",
    // which fits any text, so a filter without arguments fits every implementation.
    EXPECT_TRUE(KNyxImplementationFilter().Match(implementation));
    EXPECT_TRUE(KNyxImplementationFilter("DirectX", "*", "HLSL", "3.0").Match(implementation));
    EXPECT_FALSE(KNyxImplementationFilter("directx").Match(implementation));
    // The API version was never set to "9", so this one field is enough to refuse the match even
    // though the other three accept anything.
    EXPECT_FALSE(KNyxImplementationFilter("*", "9").Match(implementation));
    // An empty text is no wildcard: it is compared like any other and differs from "HLSL".
    EXPECT_FALSE(KNyxImplementationFilter("*", "*", "").Match(implementation));
    // Null and objects of other classes never match, not even with a filter that accepts all
    // texts.
    EXPECT_FALSE(KNyxImplementationFilter().Match(nullptr) || KNyxImplementationFilter().Match(Make("a")));
}

TEST_F(Implementation, KnowsWhatCanBeShaded)
{
    KNyxCollection* all = KNyxCollection::Create(mManager, "all");
    const std::pair<KNyxObject*, bool> objects[] = {{KNyxLight::Create(mManager, "light"), true},
                                                    {KNyxSurfacePhong::Create(mManager, "phong"), true},
                                                    {KNyxEnvironment::Create(mManager, "sky"), false},
                                                    {Make("other"), false}};
    for (const auto& [object, isShadingObject] : objects) {
        all->AddMember(object);
        EXPECT_EQ(KNyxImplementationFilter::IsShadingObject(object), isShadingObject) << object->GetName();
    }
    EXPECT_FALSE(KNyxImplementationFilter::IsShadingObject(nullptr));
    // Criteria and IsShadingObject differ on purpose here: the criteria pick the light, the
    // material and the environment, while the function says no to the environment.
    EXPECT_EQ(all->GetMemberCount(KNyxImplementationFilter::Criteria()), 3) << "environments too";
}

TEST_F(Implementation, ObjectsAreConnectedIntoTheirImplementations)
{
    KNyxObject* material = Make("material");
    KNyxImplementation* first = KNyxImplementation::Create(mManager, "first");
    KNyxImplementation* second = KNyxImplementation::Create(mManager, "second");
    second->RenderAPI.Set("DirectX");
    // Only an implementation that is already connected can become the default, so the order is to
    // add first and then set.
    EXPECT_FALSE(material->SetDefaultImplementation(first)) << "it was not added";
    EXPECT_TRUE(material->AddImplementation(first) && material->AddImplementation(second));
    EXPECT_FALSE(material->AddImplementation(nullptr) || material->SetDefaultImplementation(nullptr));

    const KNyxImplementationFilter directX("DirectX");
    EXPECT_EQ(material->GetImplementationCount(), 2);
    EXPECT_EQ(material->GetImplementation(0), first);
    EXPECT_EQ(material->GetImplementationCount(&directX), 1);
    // With a filter the index counts fitting implementations only. The second implementation has
    // index 1 among all, but 0 here, and index 1 is past the end.
    EXPECT_EQ(material->GetImplementation(0, &directX), second);
    EXPECT_EQ(material->GetImplementation(1, &directX), nullptr);

    EXPECT_TRUE(material->SetDefaultImplementation(first));
    EXPECT_EQ(material->GetDefaultImplementation(), first);
    // Removing, disconnecting and destroying an implementation are three separate ways to lose it,
    // and after each the object must not report a default that is gone.
    EXPECT_TRUE(material->RemoveImplementation(first));
    EXPECT_FALSE(material->HasDefaultImplementation());
    EXPECT_TRUE(material->SetDefaultImplementation(second));
    EXPECT_TRUE(material->DisconnectDstObject(second));
    EXPECT_FALSE(material->HasDefaultImplementation());
    // Connected again so that Destroy meets an implementation the object still holds.
    material->AddImplementation(second);
    second->Destroy();
    EXPECT_FALSE(material->HasDefaultImplementation());
}

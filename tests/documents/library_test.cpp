#include "nyxfilesdk/documents/library.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_manager.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace nyxsdk_cm_infra;

namespace
{

class Library : public ManagerTest
{
protected:
    KNyxLibrary* MakeLibrary(const char* name) { return KNyxLibrary::Create(mManager, name); }

    KNyxLibrary* mLibrary = MakeLibrary("library");
};

} // namespace

TEST_F(Library, KeepsItsMarksInItsInformation)
{
    EXPECT_FALSE(mLibrary->IsSystemLibrary());
    mLibrary->SystemLibrary(true);
    EXPECT_TRUE(mLibrary->IsSystemLibrary());
    KNyxLibrary* copy = mLibrary->TypedClone(mLibrary, KNyxObject::eCloneCopy);
    KNyxLibrary* instance = mLibrary->TypedClone(nullptr, KNyxObject::eCloneInstance);
    EXPECT_FALSE(copy->IsSystemLibrary() || instance->IsSystemLibrary());
    EXPECT_STREQ(copy->GetName(), "");
    EXPECT_EQ(copy->GetParentLibrary(), mLibrary);

    EXPECT_EQ(mLibrary->LocalizationBaseNamePrefix(), "assetlibrary_base");
    mLibrary->GetDocumentInfo()->SrcDocumentUrl.Set("/assets/chairs.v2.nyx");
    EXPECT_EQ(mLibrary->LocalizationBaseNamePrefix(), "chairs");
    mLibrary->LocalizationBaseNamePrefix("stools");
    EXPECT_EQ(mLibrary->LocalizationBaseNamePrefix(), "stools");
    mLibrary->Clear();
    mLibrary->SystemLibrary(true);
    EXPECT_FALSE(mLibrary->IsSystemLibrary());
    EXPECT_EQ(mLibrary->LocalizationBaseNamePrefix(), "");
}

TEST_F(Library, ListsMembersByTheirImplementations)
{
    KNyxLibrary* inner = MakeLibrary("inner");
    KNyxObject* light = KNyxLight::Create(mManager, "light");
    KNyxObject* texture = KNyxTexture::Create(mManager, "texture");
    EXPECT_TRUE(mLibrary->AddSubLibrary(inner) && mLibrary->AddShadingObject(light) &&
                mLibrary->AddShadingObject(texture));
    EXPECT_FALSE(mLibrary->AddSubLibrary(nullptr) || mLibrary->AddSubLibrary(mLibrary) ||
                 mLibrary->AddShadingObject(Make("other")));
    KNyxImplementation* implementation = KNyxImplementation::Create(mManager, "shader");
    implementation->RenderAPI.Set("DirectX");
    texture->AddImplementation(implementation);

    const KNyxImplementationFilter any, directX("DirectX"), other("OpenGL");
    EXPECT_EQ(mLibrary->GetSubLibraryCount(), 1);
    EXPECT_EQ(mLibrary->GetSubLibrary(0), inner);
    EXPECT_EQ(mLibrary->GetSubLibrary(0, any), inner);
    EXPECT_EQ(mLibrary->GetSubLibrary(1), nullptr);
    EXPECT_EQ(mLibrary->GetSubLibraryCount(directX), 0);
    EXPECT_EQ(mLibrary->GetShadingObjectCount(), 2);
    EXPECT_EQ(mLibrary->GetShadingObject(1, any), texture);
    EXPECT_EQ(mLibrary->GetShadingObjectCount(directX), 1);
    EXPECT_EQ(mLibrary->GetShadingObject(0, directX), texture);
    EXPECT_EQ(mLibrary->GetShadingObject(1, directX), nullptr);
    EXPECT_EQ(mLibrary->GetShadingObjectCount(other), 0);
    light->ConnectSrcObject(implementation);
    EXPECT_EQ(mLibrary->GetShadingObject(0, directX), light);
    light->Destroy();
    EXPECT_EQ(mLibrary->GetShadingObject(0, directX), texture);
    mLibrary->RemoveShadingObject(texture);
    EXPECT_EQ(mLibrary->GetShadingObject(0, directX), nullptr);
}

TEST_F(Library, TakesAssetsOverFromAnother)
{
    KNyxLibrary* source = MakeLibrary("source");
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(source, "material");
    KNyxObject* texture = KNyxTexture::Create(mManager, "texture");
    material->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(texture);
    KNyxCollection::Create(source, "collection");
    KNyxLibrary* inner = KNyxLibrary::Create(source, "inner");
    KNyxTexture::Create(inner, "inner texture");

    EXPECT_TRUE(mLibrary->ImportAssets(source));
    EXPECT_EQ(SourceNames(*mLibrary), "material texture inner");
    EXPECT_EQ(SourceNames(*source), "collection");
    EXPECT_EQ(SourceNames(*inner), "inner texture");
    EXPECT_TRUE(mLibrary->ImportAssets(source)) << "nothing is left";

    EXPECT_FALSE(mLibrary->ImportAssets(mLibrary) || mLibrary->ImportAssets(nullptr));
    EXPECT_EQ(mLibrary->GetMemberCount(), 3);

    // The outer library can't join the inner one.
    EXPECT_FALSE(inner->ImportAssets(mLibrary));
    EXPECT_EQ(SourceNames(*mLibrary), "inner");
    EXPECT_EQ(SourceNames(*inner), "inner texture material texture");
}

TEST_F(Library, ClonesAssetsWithWhatTheyNeed)
{
    // It makes no difference that the first manager has gone.
    std::exchange(mManager, KNyxSdkManager::Create())->Destroy();
    mLibrary = MakeLibrary("library");

    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mLibrary, "material");
    KNyxObject* texture = KNyxTexture::Create(mLibrary, "texture");
    material->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(texture);
    for (const char* description : {"KNyxUIDefinition", "KNyxImplementation", "KNyxBindingTable"})
        mManager->CreateClass(material, mManager->FindClass(description), description);
    KNyxDocument* document = KNyxDocument::Create(mManager, "document");
    const KNyxObject* clone = mLibrary->CloneAsset(material, document);
    ASSERT_NE(clone, nullptr);
    EXPECT_EQ(document->GetMemberCount(), 2);
    const KNyxObject* clonedTexture = clone->FindProperty(KNyxSurfaceMaterial::sDiffuse).GetSrcObject();
    EXPECT_NE(clonedTexture, texture);
    EXPECT_EQ(clonedTexture->GetReferenceTo(), texture);
}

TEST_F(Library, TranslatesByFilesNearItsOwn)
{
    KTemporaryFolder folder;
    for (const auto& [locale, text] : {std::pair("eng", "Chair"), std::pair("deu", "Stuhl")}) {
        const std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create(locale));
        table->AddLocalizedMessage("chair", "Chair", text);
        ASSERT_TRUE(SaveXLIFF(table.get(), (folder / ("assets-" + std::string(locale) + ".xlf")).c_str()));
    }
    KNyxLibrary* first = MakeLibrary("first");
    KNyxLibrary* second = MakeLibrary("second");
    for (KNyxLibrary* library : {first, second})
        library->GetDocumentInfo()->SrcDocumentUrl.Set((folder / "assets.nyx").c_str());
    EXPECT_STREQ(first->Localize("chair"), "Chair");
    EXPECT_TRUE(mManager->SetLocale("deu"));
    EXPECT_STREQ(first->Localize("chair"), "Stuhl");
    EXPECT_STREQ(second->Localize("chair"), "Stuhl") << "it looks for its files only now";
    EXPECT_STREQ(second->Localize("table", "Table"), "Table");

    // One that was asked while it had no information, and so no files.
    KNyxLibrary* late = MakeLibrary("late");
    late->Clear();
    late->Localize("chair");
    late->SetDocumentInfo(first->GetDocumentInfo());
    EXPECT_EQ(late->GetLocalizationManager().GetKnownLocaleCount(), 2);

    for (KNyxLibrary* library : {first, second, late})
        library->Destroy();
    EXPECT_FALSE(mManager->SetLocale("eng")) << "their translations went with them";
}

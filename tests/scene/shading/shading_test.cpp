/*
 * Checks materials, textures, layered textures and swatch scenes by the values they start with,
 * the values they accept and what makes two of them equal. Equality goes by content: names are
 * ignored for materials and loosely compared for textures, while layers depend on order and blend
 * mode. Clones often serve as the second object, equal at first and then changed in one point.
 */
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

using ShadingTest = ManagerTest;

TEST_F(ShadingTest, MaterialsNameTheirModel)
{
    // The second round creates the same classes again, since the model name must not depend on
    // being the first object of a class.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(KNyxSurfaceMaterial::Create(mManager, "any")->GetShadingModel().Get(), "Unknown");
        EXPECT_EQ(KNyxSurfaceLambert::Create(mManager, "matte")->GetShadingModel().Get(), "Lambert");
        EXPECT_EQ(KNyxSurfacePhong::Create(mManager, "shiny")->GetShadingModel().Get(), "Phong");
    }
    KNyxSurfacePhong* phong = KNyxSurfacePhong::Create(mManager, "shiny");
    EXPECT_TRUE(phong->Is(KNyxSurfaceMaterial::ClassId) && !phong->Is(KNyxSurfaceLambert::ClassId));
    EXPECT_EQ(phong->GetShininess().Get(), 20);
    EXPECT_EQ(phong->GetDiffuseColor().Get()[0], 0.8);

    phong->GetShadingModel().Set("Blinn");
    EXPECT_EQ(phong->TypedClone()->GetShadingModel().Get(), "Blinn");
    EXPECT_EQ(phong->Clone(nullptr, KNyxObject::ECloneType(0)), nullptr);
    for (const KTextureChannel& channel : kTextureChannels)
        EXPECT_TRUE(phong->FindProperty(channel.materialProperty).IsValid()) << channel.materialProperty;
}

TEST_F(ShadingTest, MaterialsCompareByTheirProperties)
{
    KNyxSurfaceLambert* lambert = KNyxSurfaceLambert::Create(mManager, "matte");
    // A property added by hand is nested on purpose: the comparison has to go down into compounds
    // to see Grain change from 3 to 4.
    KNyxProperty compound = KNyxProperty::Create(lambert, "Host", DTCompound);
    KNyxProperty::Create(compound, "Grain", DTDouble).Set(3.0);
    lambert->GetBump().Set({1, 2, 3});
    KNyxSurfaceLambert* copy = lambert->TypedClone(nullptr, KNyxObject::eCloneCopy);
    copy->SetName("another");
    EXPECT_TRUE(*copy == *lambert);
    copy->FindPropertyHierarchical("Host|Grain").Set(4.0);
    EXPECT_FALSE(*copy == *lambert);

    // Held as base references, the two are compared through the base class, in both orders, and
    // the difference in class has to make them unequal.
    KNyxSurfaceMaterial& phong = *KNyxSurfacePhong::Create(mManager, "shiny");
    KNyxSurfaceMaterial& matte = *KNyxSurfaceLambert::Create(mManager, "matte");
    EXPECT_FALSE(phong == matte || matte == phong);
}

TEST_F(ShadingTest, TexturesTranslateTheirSettingsToItems)
{
    KNyxTexture* texture = KNyxTexture::Create(mManager, "wood");
    EXPECT_EQ(texture->GetMappingType(), KNyxTexture::eUV);
    EXPECT_EQ(texture->GetMaterialUse(), KNyxTexture::eIgnoreMaterial);
    // The normal matters to planar mapping alone; under UV mapping the item stays at 0.
    texture->SetPlanarMappingNormal(KNyxTexture::ePlanarNormalZ);
    EXPECT_EQ(texture->CurrentMappingType.Get(), 0);

    // The item for planar mapping is the axis of the normal, so the table has "Z" from the call
    // above, and "X" follows once the normal is changed below. Type 8 has no item and shows
    // "None", but is still handed back as 8.
    const std::pair<int, const char*> mappings[] = {{0, "None"},        {1, "Z"},           {2, "Spherical"},
                                                    {3, "Cylindrical"}, {4, "Box"},         {5, "Face"},
                                                    {6, "UV"},          {7, "Environment"}, {8, "None"}};
    for (auto [type, item] : mappings) {
        texture->SetMappingType(KNyxTexture::EMappingType(type));
        EXPECT_STREQ(texture->CurrentMappingType.GetEnumValue(texture->CurrentMappingType.Get()), item);
        EXPECT_EQ(texture->GetMappingType(), type);
    }
    texture->SetMappingType(KNyxTexture::ePlanar);
    texture->SetPlanarMappingNormal(KNyxTexture::ePlanarNormalX);
    EXPECT_STREQ(texture->CurrentMappingType.GetEnumValue(texture->CurrentMappingType.Get()), "X");

    const char* uses[] = {"Color",      "Shadow Map",          "Light Map", "Spherical Reflection Map",
                          "Sphere Map", "Bump Map (NormalMap)"};
    for (int use = 0; use < 6; ++use) {
        texture->SetTextureUse(KNyxTexture::ETextureUse(use));
        EXPECT_STREQ(texture->TextureTypeUse.GetEnumValue(texture->TextureTypeUse.Get()), uses[use]);
        EXPECT_EQ(texture->GetTextureUse(), use);
    }
}

TEST_F(ShadingTest, TexturesCompareByWhatTheyShow)
{
    KNyxTexture* texture = KNyxTexture::Create(mManager, "Wood01");
    EXPECT_TRUE(texture->SetFileName("wood.tif"));
    // Refused names leave the old one in place, which the clones and the end of the test rely on.
    EXPECT_FALSE(texture->SetFileName("") || texture->SetFileName(nullptr));
    texture->SetCropping(1, 2, 3, 4);
    texture->SetUVScaling({2, 3});
    texture->SetScale(2, 3);
    for (auto type : {KNyxObject::eCloneCopy, KNyxObject::eCloneInstance}) {
        KNyxTexture* clone = texture->TypedClone(nullptr, type);
        EXPECT_EQ(clone->GetFileName(), "wood.tif");
        EXPECT_EQ(clone->GetCroppingBottom(), 4);
        EXPECT_EQ(clone->Scaling.Get()[1], 3);
        // Digits and spaces at the end of a name are dropped before comparing, so "Wood01" and
        // "Wood 2 " both count as "Wood", and "Woods" differs. The wrap mode isn't compared, but
        // the cropping is: 5 against 4 is enough.
        clone->SetName("Wood 2 ");
        clone->SetWrapMode(KNyxTexture::eClamp, KNyxTexture::eClamp);
        EXPECT_TRUE(*clone == *texture);
        clone->SetName("Woods");
        EXPECT_FALSE(*clone == *texture);
        clone->SetName("Wood");
        clone->SetCropping(1, 2, 3, 5);
        EXPECT_FALSE(*clone == *texture);
    }
    texture->GetUVScaling()[0] = 5;
    texture->Reset();
    EXPECT_EQ(texture->GetUVScaling()[0], 1);
    EXPECT_EQ(texture->GetFileName(), "wood.tif");
}

TEST_F(ShadingTest, LayersOfTexturesKeepTheirBlendModes)
{
    using Texture = KNyxTexture;
    Texture* textures[3];
    KNyxLayeredTexture* layers = KNyxLayeredTexture::Create(mManager, "layers");
    for (Texture*& texture : textures)
        texture = Texture::Create(mManager, "texture");
    // Blend modes are indexed by texture, so this other object takes no index and 3 is past the
    // end. A texture connected from its own side counts too.
    layers->ConnectSrcObject(Make("no texture"));
    layers->ConnectSrcObject(textures[0]);
    textures[1]->ConnectDstObject(layers);
    layers->ConnectSrcObject(textures[2]);

    EXPECT_FALSE(layers->SetTextureBlendMode(3, Texture::eAdditive));
    EXPECT_FALSE(layers->SetTextureBlendMode(-1, Texture::eAdditive));
    EXPECT_FALSE(layers->SetTextureBlendMode(0, Texture::EBlendMode(-1)));
    EXPECT_TRUE(layers->SetTextureBlendMode(1, Texture::eModulate));
    // The modes move up with their textures: eModulate was set at 1 and is found at 0, followed by
    // the untouched eTranslucent.
    textures[0]->Destroy();
    Texture::EBlendMode mode;
    EXPECT_TRUE(layers->GetTextureBlendMode(0, mode) && mode == Texture::eModulate);
    EXPECT_TRUE(layers->GetTextureBlendMode(1, mode) && mode == Texture::eTranslucent);
    EXPECT_FALSE(layers->GetTextureBlendMode(2, mode));

    KNyxLayeredTexture* same = KNyxLayeredTexture::Create(mManager, "same");
    KNyxLayeredTexture* reversed = KNyxLayeredTexture::Create(mManager, "reversed");
    for (int i : {1, 2}) {
        same->ConnectSrcObject(textures[i]);
        reversed->ConnectSrcObject(textures[3 - i]);
    }
    EXPECT_FALSE(*same == *layers);
    same->SetTextureBlendMode(0, Texture::eModulate);
    reversed->SetTextureBlendMode(0, Texture::eModulate);
    EXPECT_TRUE(*same == *layers);
    EXPECT_FALSE(*reversed == *layers);
    EXPECT_EQ(layers->Clone(nullptr, KNyxObject::eCloneCopy), nullptr);
}

TEST_F(ShadingTest, SwatchScenesTellWhatTheyRender)
{
    KNyxSwatchScene* scene = KNyxSwatchScene::Create(mManager, "swatch");
    KNyxEnvironment* metal = KNyxEnvironment::Create(mManager, "Metal");
    EXPECT_EQ(scene->CanRenderAsset(metal), 0);
    KNyxProperty::Create(metal, "InternalType", DTString).Set(KString("Material"));
    EXPECT_EQ(scene->CanRenderAsset(metal), 0);
    // Until AssetType agrees with the asset's InternalType the answer is 0; from here on it's 1 or
    // 2.
    scene->AssetType.Set("Material");
    KNyxEnvironment* meta = metal->TypedClone(nullptr, KNyxObject::eCloneCopy);
    meta->SetName("Meta");
    // A clone of a clone made without a type still leads back to metal, so its own name "Meta"
    // isn't used, whereas the copy above stands for itself.
    KNyxEnvironment* instance = metal->TypedClone()->TypedClone();
    instance->SetName("Meta");

    // 1 means the asset is named, or that no names are given; 2 means its type fits but its name
    // isn't listed. Names are separated by a colon and compared whole: "Meta" doesn't fit "Metal".
    const struct
    {
        const char* names;
        int metal, meta;
    } cases[] = {{"", 1, 1}, {"Wood:Metal", 1, 2}, {"Wood", 2, 2}, {"Meta", 2, 1}};
    for (const auto& c : cases) {
        scene->AssetRender.Set(c.names);
        EXPECT_EQ(scene->CanRenderAsset(metal), c.metal) << c.names;
        EXPECT_EQ(scene->CanRenderAsset(meta), c.meta) << c.names;
        EXPECT_EQ(scene->CanRenderAsset(instance), c.metal) << "goes by what it was made from";
    }

    EXPECT_FALSE(metal->ProvidesLighting());
    KNyxProperty::Create(metal, "ProvidesLighting", DTBool).Set(true);
    EXPECT_TRUE(metal->ProvidesLighting());
}

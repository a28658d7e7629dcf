/*
 * Checks the option tree that managers fill for readers and writers: paths, default values, enum
 * items, flags and limits. The first test reads the defaults through the shared settings, then
 * changes options, fills them again and watches which go back. The second lets three managers
 * overlap and follows the one settings object as its owners end. The shared settings last as long
 * as a manager does, so both tests destroy the managers they created; a changed value would
 * otherwise reach the next test.
 */
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(IOOptions, HaveTheirDefaults)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    // A row without items keeps the count 0 and the empty item, which states that the option is no
    // enum.
    const struct
    {
        const char *path, *value;
        int itemCount = 0;
        const char* item = "";
    } cases[] = {
        {"Import|IncludeGrp|Animation|Deformation|Skins", "true"},
        {"Import|IncludeGrp|Animation|Take", "-1"},
        {"Import|IncludeGrp|Animation|CurveFilter|kImportMasterFrameRateStr", "6", 12,
         "Detected destination frame rate = Film (24 fps)"},
        {"Import|AdvOptGrp|UnitsGrp|UnitsSelector", "0", 9, "Millimeters"},
        {"Import|AdvOptGrp|UnitsGrp|MasterUnitStr", "0", 9,
         "Detected destination world unit = Unit\n1 centimeter = 1 unit"},
        {"Import|NYXExtentionsSDK|NYXExtentionsSDKWarning", "Add your custom properties here."},
        {"Import|AdvOptGrp|FileFormat|Nyx|Link", "true"},
        {"Import|AdvOptGrp|FileFormat|Pelmo_vts|AmbientLight", "true"},
        {"Import|AdvOptGrp|Dxf|ObjectDerivation", "0", 3, "By layer"},
        {"Export|IncludeGrp|BindPose", "true"},
        {"Export|IncludeGrp|EmbedTexture|Convert_2Tiff", "false"},
        {"Export|IncludeGrp|Animation|BakeComplexAnimation|BakeFrameEnd", "200"},
        {"Export|IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed|CurveFilterCstKeyRedTPrec",
         "0.000090"},
        {"Export|AdvOptGrp|UnitsGrp|UnitsSelector", "0"},
        {"Export|AdvOptGrp|Nyx|kExportFileVersion", "0", 7, "NYX201000"},
        {"Export|AdvOptGrp|Nyx|Compress_Minsize", "1024"},
        {"Export|AdvOptGrp|Nyx|EMBEDDED", "false"},
        {"Export|AdvOptGrp|Collada|FrameRate", "30.000000"},
        {"Export|AdvOptGrp|FileFormat|Pelmo_vts|TexuvbyPoly", "true"},
        {"Export|AdvOptGrp|FileFormat|Obj|Deformation", "true"},
    };
    for (const auto& row : cases) {
        EXPECT_STREQ(settings.GetStringProp(row.path, "missing"), row.value) << row.path;
        KNyxProperty property = settings.GetProperty(row.path);
        EXPECT_EQ(property.GetEnumCount(), row.itemCount) << row.path;
        // The first character of the value serves as the index: "6" gives 6, the item for 24 fps.
        // In rows without items it points at nothing, as 't' - '0' = 68 or '-' - '0' = -3, and has
        // to yield an empty text.
        EXPECT_EQ(KString(property.GetEnumValue(row.value[0] - '0')), row.item) << row.path;
    }
    // The two sides don't mirror each other: BindPose is found under Export, and the Nyx group of
    // the import side lies below FileFormat.
    for (const char* path :
         {"Export|AdvOptGrp|Nyx|Link", "Import|IncludeGrp|BindPose", "Import|AdvOptGrp|Nyx"})
        EXPECT_FALSE(settings.GetProperty(path).IsValid()) << path;

    KNyxProperty dxf = settings.GetProperty("Import|AdvOptGrp|Dxf");
    EXPECT_TRUE(dxf.GetFlag(eFlagUIHidden) && !dxf.GetChild().GetFlag(eFlagUIHidden));
    EXPECT_TRUE(settings.GetProperty("Import|AdvOptGrp|UI|ShowUIWarning").GetFlag(eFlagNotSaved));
    EXPECT_FALSE(settings.GetProperty("Import|AdvOptGrp|UI|kPluginVersionsURL").GetFlag(eFlagNotSaved));
    KNyxProperty precision =
        settings.GetProperty("Export|IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed|"
                             "CurveFilterCstKeyRedTPrec");
    EXPECT_TRUE(precision.HasMinLimit() && precision.GetMaxLimit() == 1);

    // Adding them again sets all but the native ones back.
    settings.SetBoolProp("Import|AdvOptGrp|FileFormat|Nyx|Model", false);
    settings.SetBoolProp("Import|AdvOptGrp|FileFormat|Obj|ReferenceNode", false);
    manager->FillIOSettingsForReadersRegistered(settings);
    // The fallback is the opposite of what is expected, here and in the checks of Model and
    // ReferenceNode below, so a missing option can't pass for a right value.
    EXPECT_FALSE(settings.GetBoolProp("Import|AdvOptGrp|FileFormat|Nyx|Model", true));
    EXPECT_TRUE(settings.GetBoolProp("Import|AdvOptGrp|FileFormat|Obj|ReferenceNode", false));

    {
        // Holds the options at false until the block ends, then brings back the former value. The
        // second path names no option, as checked above, and is passed over.
        ScopedIOSettings off({"Export|AdvOptGrp|Nyx|Model", "Export|AdvOptGrp|Nyx|Link"}, false);
        EXPECT_FALSE(settings.GetBoolProp("Export|AdvOptGrp|Nyx|Model", true));
    }
    EXPECT_TRUE(settings.GetBoolProp("Export|AdvOptGrp|Nyx|Model", false));

    manager->Fill_Motion_Base_WriterIOSettings(settings);
    EXPECT_EQ(settings.GetDoubleProp("Export|AdvOptGrp|FileFormat|Motion_Base|SOPT_MOTION_FRAME_RATE", 0),
              30);

    KNyxIOSettings* own = KNyxIOSettings::Create(manager, "Own");
    manager->FillCommonIOSettings(*own, false);
    EXPECT_TRUE(own->GetProperty("Export|AdvOptGrp|FileFormat").IsValid());
    EXPECT_FALSE(own->GetProperty("Import").IsValid());
    manager->Destroy();
}

TEST(IOOptions, OutliveTheManagerThatMadeThem)
{
    KNyxSdkManager* first = KNyxSdkManager::Create();
    KNyxSdkManager* second = KNyxSdkManager::Create();
    KNyxIOSettings* settings = &KNyxIOSettings::IOSettingsRef();
    const char* path = "Export|AdvOptGrp|Nyx|Compress_Level";
    settings->SetIntProp(path, 9);
    first->Destroy();
    KNyxSdkManager* third = KNyxSdkManager::Create();
    EXPECT_EQ(&KNyxIOSettings::IOSettingsRef(), settings);
    // With first gone, the settings belong to second, the oldest manager left, and not to third,
    // which was made last.
    EXPECT_EQ(settings->GetNyxSdkManager(), second);
    EXPECT_EQ(settings->GetIntProp(path, 0), 9);
    second->Destroy();
    EXPECT_EQ(settings->GetNyxSdkManager(), third);
    third->Destroy();
    EXPECT_FALSE(KNyxIOSettings::IsIOSettingsAllocated());

    third = KNyxSdkManager::Create();
    // The last manager took the settings with it, so the new ones start from the default 1, not
    // from the 9 set above.
    EXPECT_EQ(KNyxIOSettings::IOSettingsRef().GetIntProp(path, 0), 1);
    third->Destroy();
}

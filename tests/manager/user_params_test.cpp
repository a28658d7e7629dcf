/*
 * Checks the numbered parameters of an import or export, which are kept as texts and read back as
 * flags, numbers or modes. TestParams supplies the detected unit and frame rate from two fields,
 * so the tests can choose what was detected. The tests cover the formatting of values, the resets,
 * the descriptions of detected units and rates, and the way through a configuration file.
 */
#include "nyxfilesdk/fileio/config_file.h"
#include "nyxfilesdk/manager/user_params.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <memory>

using namespace nyxsdk_cm_infra;

namespace
{

// The using declarations make members of the base class callable from the tests.
class TestParams : public KNyxUserParams
{
public:
    int GetDetectedUnit(bool) override { return mUnit; }
    double GetDetectedUnitScale(int) override { return 1.0; }
    int GetDetectedFrameRate(bool) override { return mRate; }
    using KNyxUserParams::AddUserParams;
    using KNyxUserParams::ComputeMasterFrameRate;
    using KNyxUserParams::ComputeMasterScale;
    using KNyxUserParams::ResetExport;
    using KNyxUserParams::ResetImport;

    int mUnit = 1;
    int mRate = 6;
};

} // namespace

TEST(UserParams, KeepsTextsByNumber)
{
    TestParams params;
    EXPECT_EQ(params.GetNbParameters(), 59);
    EXPECT_TRUE(params.GetBoolParam(4));
    EXPECT_EQ(params.GetResamplingRate(false), 30);
    EXPECT_STREQ(params.GetStringParam(18) + params.GetStringParam(33), "NYX200611kMerge");

    // Six decimals are the rule, but 6.213e-6 would shrink to "0.000006" and gets a longer text.
    // 1e-5 fits as "0.000010". Either way the same number must come back.
    const std::pair<double, const char*> numbers[] = {
        {2.5, "2.500000"}, {0, "0.000000"}, {6.213e-6, "0.00000621300"}, {1e-5, "0.000010"}};
    for (const auto& [value, text] : numbers) {
        params.SetMasterScale(value, false);
        EXPECT_STREQ(params.GetStringParam(6), text);
        EXPECT_EQ(params.GetMasterScale(false), value);
    }
    // The spelling matters: "True" does not count as true.
    params.SetStringParam(8, "True");
    EXPECT_FALSE(params.GetBoolParam(8));

    // Both entries claim number 70, and there is no 71. Setting 71 therefore has no effect and it
    // reads as empty, which leaves "true" for the joined texts.
    KNyxUserParamEntry own("mine", 2, "text", 70), again("again", 2, "other", 70);
    KArrayTemplate<KNyxUserParamEntry*> entries;
    entries.Add(&own);
    entries.Add(&again);
    params.AddUserParams(entries);
    params.SetBoolParam(70, true);
    params.SetBoolParam(71, true);
    EXPECT_STREQ(params.GetStringParam(70) + params.GetStringParam(71), "true");
    // The parameters work on their own copy, so the caller's entry keeps its text.
    EXPECT_STREQ(own.GetValue(), "text");

    for (unsigned number : {0, 6, 34})
        params.SetStringParam(number, "7");
    params.ResetExport();
    // The joined text is "7", "1.0" and "7": resetting the export changes 6 but neither 0 nor 34.
    // Number 34 follows with the import.
    EXPECT_STREQ(params.GetStringParam(0) + params.GetStringParam(6) + params.GetStringParam(34), "71.07");
    params.ResetImport();
    EXPECT_STREQ(params.GetStringParam(34), "1.0");
    params.Reset();
    // The added entry is gone again.
    EXPECT_EQ(params.GetNbParameters(), 59);
    EXPECT_EQ(params.LoadModeToString(params.StringToLoadMode("kCreate")), "kCreate");
    // Unknown texts, here one with the wrong case, fall back to kMerge.
    EXPECT_EQ(params.StringToLoadMode("kcreate"), TestParams::kMerge);
    EXPECT_EQ(params.QuaternionModeModeToString(TestParams::EQuaternionMode(3)), "");
}

TEST(UserParams, DescribesWhatWasDetected)
{
    const struct
    {
        int unit;
        bool import;
        double scale;
        const char* text;
    } cases[] = {
        {1, false, 2.54, "Detected source world unit = Inches\n1 inch = 2.54 centimeters"},
        {8, true, 1e-5, "Detected destination world unit = Kilometer\n1 centimeter = 0.0000001 kilometer"},
        {9, true, 1, "Detected destination world unit = Unit\n1 centimeter = 1 unit"},
    };
    for (const auto& [unit, import, scale, text] : cases) {
        TestParams params;
        params.mUnit = unit;
        params.SetMasterScale(3, import);
        // With true as second argument the scale that was set stays at 3. With false the detected
        // unit replaces it, so inches give 2.54.
        params.ComputeMasterScale(import, true);
        EXPECT_EQ(params.GetMasterScale(import), 3);
        params.ComputeMasterScale(import, false);
        EXPECT_EQ(params.GetMasterScale(import), scale);
        EXPECT_STREQ(params.GetMasterUnitStr(import), text);
    }

    TestParams params;
    // Both calls detect the same rate from mRate, and the flag changes just the wording.
    params.ComputeMasterFrameRate(false);
    EXPECT_STREQ(params.GetMasterFrameRateStr(), "Detected destination world frame rate = Film (24 fps)");
    params.ComputeMasterFrameRate(true);
    EXPECT_STREQ(params.GetMasterFrameRateStr(), "Detected destination frame rate = Film (24 fps)");
}

TEST(UserParams, ComesBackFromAFile)
{
    KTemporaryFolder folder;
    KConfigFile file("params.txt", (folder / "").c_str());
    TestParams saved;
    saved.ComputeMasterScale(false, false);
    saved.SetBoolParam(11, false);
    saved.SetBoolParam(17, true); // not for files
    saved.Save(file, "Params");
    const auto size = std::filesystem::file_size(folder / "params.txt");
    // Saving again must replace the stored values, not append them, so the size stays the same.
    saved.Save(file, "Params");
    EXPECT_EQ(std::filesystem::file_size(folder / "params.txt"), size);

    TestParams loaded;
    // Number 3 is not stored either. It differs from the saved one here, and loading must leave it
    // as it is.
    loaded.SetBoolParam(3, true);
    loaded.Load(file, "Params");
    for (int number = 0; number < 59; ++number) {
        // Every other number must agree after loading, including number 11, which was changed
        // before saving.
        const bool isStored = number != 3 && number != 17;
        EXPECT_EQ(loaded.GetStringParam(number) == saved.GetStringParam(number), isStored) << number;
    }
    EXPECT_TRUE(loaded.GetBoolParam(3));
    EXPECT_FALSE(loaded.GetBoolParam(17));
}

/*
 * Checks a filter set's table of parameters: what a new set starts with, what automatic setup
 * derives from the settings above a parameter, and which parameters count as active. The tests
 * turn a name into an index through the shared info object and use that index both in mParams and
 * in the queries.
 */
#include "nyxfilesdk/scene/characters/filter_set.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

int Find(const char* name) { return GetFilterSetInfo()->ParamIndexByName(name); }

TEST(FilterSet, BeginsWithTheDefaults)
{
    KFilterSetBase set;
    const std::tuple<const char*, int, int, double> cases[] = {
        {"PullIterationCount", 0, 0, 10},
        {"ScaleCompensation", 3, 1, 100},
        {"CtrlEnforceGravity", 105, 0, 60},
        {"AnkleStabilizationDamping", 87, 0, 0},
        {"SyncMode", 176, 1, 0},
    };
    for (auto [name, index, mode, value] : cases) {
        EXPECT_EQ(Find(name), index);
        EXPECT_EQ(set.mParams[index].mMode, mode) << name;
        EXPECT_EQ(set.mParams[index].mValue, value) << name;
    }
}

TEST(FilterSet, SettingsFollowTheirParents)
{
    KFilterSetBase set;
    auto value = [&](const char* name) -> double& { return set.mParams[Find(name)].mValue; };
    value("ScaleCompensation") = 7;
    value("Stabilization") = 40;
    value("Damping") = 50;
    value("HipsTOffsetX") = 3;
    // Computes from what the set holds now, so the edits have to come first. The 7 is replaced by
    // 100, but the 3 survives.
    set.AutomaticParamSetup();
    EXPECT_EQ(value("ScaleCompensation"), 100) << "has no parent";
    EXPECT_DOUBLE_EQ(value("AnkleStabilizationTime"), 0.6) << "falls while the parent rises";
    EXPECT_DOUBLE_EQ(value("AnkleStabilizationPerimeter"), 6);
    EXPECT_DOUBLE_EQ(value("WristDisplacementDamping"), 50) << "follows a setting that follows another";
    EXPECT_EQ(value("HipsTOffsetX"), 3) << "is the user's own";

    int hips = Find("HipsDisplacementDamping");
    EXPECT_TRUE(set.IsParamActive(hips));
    set.mParams[Find("Displacement")].mMode = 0;
    EXPECT_FALSE(set.IsParamActive(hips));
    EXPECT_TRUE(set.IsParamActive(Find("Stabilization")));
    // -1 counts as active, unlike 177 in the next test.
    EXPECT_TRUE(set.IsParamActive(-1));

    KFilterSetBase copy;
    copy.Copy(&set);
    EXPECT_EQ(copy.mParams[hips].mValue, 50);
}

TEST(FilterSet, HasNothingForUnknownNumbers)
{
    const KFilterSetBase set;
    // A name that isn't in the table, the number right after SyncMode's 176, and a negative one
    // other than -1.
    for (int index : {Find("unknown"), 177, -2}) {
        EXPECT_FALSE(set.IsParamAuto(index));
        EXPECT_EQ(set.GetParamFact(index), -1);
    }
    EXPECT_FALSE(set.IsParamActive(177));
}

} // namespace

/*
 * Builds axis systems from an up axis, a front axis and a hand, and checks how the global settings
 * store them as plain properties and pass them on to clones. Axes out of range fall back to
 * Gestalor.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/scene/settings/global_settings.h"

using GlobalSettings = SceneTest;
using Axes = KNyxAxisSystem;

TEST(AxisSystem, IsBuiltFromUpFrontAndHand)
{
    // An up axis of 4 and a front axis of INT_MIN are out of range and end in Gestalor. INT_MIN
    // has no positive counterpart in int, so it must not be negated on the way.
    const struct
    {
        int up, front;
        Axes::eCoorSystem hand;
        const Axes& system;
    } cases[] = {
        {3, -2, Axes::eRightHanded, Axes::ZarnZUp},      {2, 2, Axes::eRightHanded, Axes::ZarnYUp},
        {2, 2, Axes::eLeftHanded, Axes::DirectX},        {4, 1, Axes::eRightHanded, Axes::Gestalor},
        {1, INT_MIN, Axes::eLeftHanded, Axes::Gestalor},
    };
    for (const auto& [up, front, hand, system] : cases)
        EXPECT_EQ(Axes(Axes::eUpVector(up), Axes::eFrontVector(front), hand), system) << up << " " << front;

    for (int up : {-3, -2, -1, 1, 2, 3}) {
        for (int front : {-2, -1, 1, 2}) {
            for (auto hand : {Axes::eRightHanded, Axes::eLeftHanded}) {
                Axes system{Axes::eUpVector(up), Axes::eFrontVector(front), hand};
                int sign = 0;
                EXPECT_EQ(system.GetUpVector(sign) * sign, up);
                EXPECT_EQ(system.GetCoorSystem(), hand);
            }
        }
    }
    EXPECT_EQ(Axes(Axes::eLightwave), Axes::DirectX);
    EXPECT_EQ(Axes(Axes::ePreDefinedAxisSystem(-1)), Axes::Gestalor);
}

TEST_F(GlobalSettings, KeepAxesAndUnitAsProperties)
{
    KNyxGlobalSettings* settings = KNyxGlobalSettings::Create(mManager, "settings");
    EXPECT_EQ(settings->GetAxisSystem(), Axes::Gestalor);
    EXPECT_EQ(settings->GetSystemUnit(), KNyxSystemUnit::cm);
    EXPECT_EQ(settings->GetOriginalUpAxis(), -1);

    // The properties count axes from 0 and keep the sign apart: up 3 and front -2, as in the table
    // for ZarnZUp, are stored as 2, 1 and -1. The original up axis follows the same count, with -1
    // while none is set.
    settings->FindProperty("UpAxis").Set(2);
    settings->FindProperty("FrontAxis").Set(1);
    settings->FindProperty("FrontAxisSign").Set(-1);
    EXPECT_EQ(settings->GetAxisSystem(), Axes::ZarnZUp);
    settings->SetOriginalUpAxis(Axes::ZarnZUp);
    EXPECT_EQ(settings->GetOriginalUpAxis(), 2);
    settings->SetSystemUnit({2.54, 2});
    EXPECT_EQ(settings->GetSystemUnit(), KNyxSystemUnit::Inch);

    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxGlobalSettings* clone = settings->TypedClone(nullptr, type);
        EXPECT_EQ(clone->GetAxisSystem(), Axes::ZarnZUp);
        EXPECT_EQ(clone->GetSystemUnit(), KNyxSystemUnit::Inch);
    }
}

/*
 * Checks how a camera manipulator turns mouse drags into positions of the camera node, its
 * interest and its target. Place puts the eye somewhere and aligns the camera, Drag plays one
 * gesture from ManipBegin to ManipEnd, and Holds compares a property with a vector. The tests read
 * the results from the scene objects, as the manipulator writes to these directly. Further tests
 * cover the framing of meshes and the cameras that cannot be steered.
 */
#include "nyxfilesdk/utilities/previews/camera_manipulator.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/axis_system.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

using Manipulator = KNyxCameraManipulator;
using Vector = nyxVectorTemplate3<double>;

testing::AssertionResult Holds(const KVectorProperty& property, const Vector& expected)
{
    // The value is read once and shown on failure, so that a failed case tells where the camera
    // really went.
    const Vector value = property.Get();
    if (KNyxVector4(value) == KNyxVector4(expected))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << value[0] << " " << value[1] << " " << value[2];
}

class CameraManipulator : public ManagerTest
{
protected:
    CameraManipulator()
    {
        mNode->SetNodeAttribute(mCamera);
        mNode->SetTarget(mTarget);
        // This is the least distance a dolly may leave: a drag of 1000 pixels from 100 stops at
        // 10.
        mCamera->NearPlane.Set(10);
        Place({0, 0, 100});
    }

    // The target starts away from the interest so that a test can see when it is moved there.
    // Initialize comes last, since it aims the camera by the values set before it. The turntable
    // and the up axis are not reset.
    void Place(const Vector& eye)
    {
        mNode->LclTranslation.Set(eye);
        mTarget->LclTranslation.Set({1, 2, 3});
        mCamera->InterestPosition.Set({0, 0, 0});
        mCamera->Roll.Set(0);
        mManipulator->Initialize(*mCamera, Manipulator::eAimAtInterest);
    }

    void Drag(Manipulator::eAction action, int x, int y, int detours = 0)
    {
        EXPECT_TRUE(mManipulator->ManipBegin(action, 10, 20));
        // The detours wander far from the start, yet the result may depend on nothing but the last
        // position.
        for (int i = 0; i < detours; ++i)
            mManipulator->ManipNotify(17 * i, 500 - 13 * i);
        EXPECT_TRUE(mManipulator->ManipNotify(10 + x, 20 + y));
        mManipulator->ManipEnd();
    }

    // Members are created in the order of their declaration, so the scene must stay ahead of the
    // objects made in it.
    KNyxScene* mScene = KNyxScene::Create(mManager, "");
    KNyxNode* mNode = KNyxNode::Create(mScene, "");
    KNyxNode* mTarget = KNyxNode::Create(mScene, "");
    KNyxCamera* mCamera = KNyxCamera::Create(mScene, "");
    Manipulator* mManipulator = Manipulator::Create(mManager, "");
};

} // namespace

TEST_F(CameraManipulator, DragsToTheSamePlaceByAnyWay)
{
    const double high = 50 * std::sqrt(3.0);
    // Orbiting turns half a degree per pixel. A drag of 180, 240 means 90 degrees around and 120
    // up, so the eye passes over the top: 100 * cos 120 = -50 flips the side to x = 50, 100 * sin
    // 120 is high, and the roll becomes 180. Panning at distance 100 moves a quarter unit per
    // pixel, 40 pixels being 10 units.
    const struct
    {
        Manipulator::eAction action;
        Vector eye;
        int x, y;
        Vector newEye;
        double roll;
    } cases[] = {
        {Manipulator::eOrbit, {0, 0, 100}, 180, 0, {-100, 0, 0}, 0},
        {Manipulator::eOrbit, {0, 0, 100}, 720, 0, {0, 0, 100}, 0},
        {Manipulator::eOrbit, {0, 0, 100}, 0, 120, {0, high, 50}, 0},
        {Manipulator::eOrbit, {0, 0, 100}, 180, 240, {50, high, 0}, 180},
        {Manipulator::eOrbit, {0, high, 50}, 360, 0, {0, high, -50}, 0},
        {Manipulator::eOrbit, {0, 0, 100}, 0, 0, {0, 0, 100}, 0},
        {Manipulator::eOrbit, {0, 100, 0}, 0, -60, {-50, high, 0}, 0}, // from straight above
        {Manipulator::eOrbit, {0, 100, 0}, 0, 60, {50, high, 0}, 180},
        {Manipulator::ePan, {0, 100, 0}, 40, 80, {20, 100, -10}, 0},
        {Manipulator::eDolly, {0, 0, 100}, 60, -40, {0, 0, 75}, 0},
        {Manipulator::eDolly, {0, 0, 100}, 1000, 0, {0, 0, 10}, 0},
        {Manipulator::eDolly, {0, 0, 0}, 1, 0, {10, 0, 0}, 0},
        {Manipulator::ePan, {0, 0, 100}, 40, 80, {-10, 20, 100}, 0},
        {Manipulator::ePan, {0, 0, 100}, 0, 0, {0, 0, 100}, 0},
    };
    for (const auto& drag : cases) {
        SCOPED_TRACE(&drag - cases);
        std::vector<Vector> results[2];
        for (int detours : {0, 49}) {
            Place(drag.eye);
            Drag(drag.action, drag.x, drag.y, detours);
            EXPECT_TRUE(Holds(mNode->LclTranslation, drag.newEye));
            EXPECT_EQ(mCamera->Roll.Get(), drag.roll);
            results[detours > 0] = {mNode->LclRotation.Get(), mCamera->InterestPosition.Get(),
                                    mTarget->LclTranslation.Get()};
        }
        // Rotation, interest and target are compared between the direct drag and the one with
        // detours, as the table gives no values for them.
        EXPECT_TRUE(results[0] == results[1]);
    }
}

TEST_F(CameraManipulator, HeedsRollTurnTableAndTheUpAxis)
{
    mCamera->Roll.Set(90);
    Drag(Manipulator::ePan, 40, 0);
    // With a roll of 90 degrees, a sideways drag of 40 pixels moves the interest 10 units along y
    // instead of x. The target joins it.
    EXPECT_TRUE(Holds(mCamera->InterestPosition, {0, 10, 0}));
    EXPECT_TRUE(Holds(mTarget->LclTranslation, {0, 10, 0}));

    Place({0, 0, 100});
    mCamera->TurnTable.Set(90);
    // 720 pixels are a full turn, so the move from z to x comes from the turntable alone.
    Drag(Manipulator::eOrbit, 720, 0);
    EXPECT_TRUE(Holds(mNode->LclTranslation, {100, 0, 0}));

    mCamera->TurnTable.Set(0);
    mScene->GetGlobalSettings().SetAxisSystem(KNyxAxisSystem::eZarnZUp);
    // The drag goes on from {100, 0, 0}, without Place. The quarter turn now runs around z and
    // ends at -y.
    Drag(Manipulator::eOrbit, 180, 0);
    EXPECT_TRUE(Holds(mNode->LclTranslation, {0, -100, 0}));
    EXPECT_TRUE(Holds(mNode->LclRotation, {90, 0, 90}));
}

TEST_F(CameraManipulator, FramesMeshes)
{
    // Without a mesh there is nothing to frame, and the target stays.
    mManipulator->FrameAll();
    EXPECT_TRUE(Holds(mTarget->LclTranslation, {1, 2, 3}));

    KNyxMesh* mesh = KNyxMesh::Create(mScene, "");
    mesh->InitControlPoints(2);
    mesh->GetControlPoints()[0] = {-1, 1, 99};
    mesh->GetControlPoints()[1] = {3, -1, 101};
    // Both nodes share the mesh, whose x runs from -1 to 3. They cover 3 to 7 and 13 to 17, so the
    // middle of all is 10 and that of the selected node is 5.
    for (double x : {4, 14}) {
        KNyxNode* node = KNyxNode::Create(mScene, "");
        node->SetNodeAttribute(mesh);
        node->LclTranslation.Set({x, 0, 0});
        node->SetSelected(x == 4);
    }
    mManipulator->FrameAll();
    EXPECT_TRUE(Holds(mCamera->InterestPosition, {10, 0, 100}));
    // The middle of the points has the same z as the eye, 100, so the camera looks along x, which
    // is its direction without rotation.
    EXPECT_TRUE(Holds(mNode->LclRotation, {0, 0, 0}));
    mManipulator->FrameSelected();
    EXPECT_TRUE(Holds(mTarget->LclTranslation, {5, 0, 100}));
}

TEST_F(CameraManipulator, RefusesWhatItCannotSteer)
{
    mCamera->CameraProjectionType.Set(KNyxCamera::eOrthogonal);
    EXPECT_TRUE(mManipulator->ManipBegin(Manipulator::ePan, 0, 0));
    EXPECT_FALSE(mManipulator->ManipBegin(Manipulator::eOrbit, 0, 0));
    Manipulator* copy = mManipulator->TypedClone(nullptr, KNyxObject::eCloneCopy);
    // The refused orbit has left the pan in progress, and the copy carries on with it without a
    // ManipBegin of its own.
    EXPECT_EQ(copy->GetCurrentAction(), Manipulator::ePan);
    EXPECT_TRUE(copy->ManipNotify(1, 1));
    mNode->DisconnectSrcObject(mCamera);
    // A drag ends in a refusal once the camera has lost its node, and so does a new one after the
    // camera is destroyed.
    EXPECT_FALSE(copy->ManipNotify(2, 2));
    copy->Initialize(*mCamera, Manipulator::eAimAtInterest);
    mCamera->Destroy();
    EXPECT_FALSE(copy->ManipBegin(Manipulator::ePan, 0, 0));

    // Outside a scene a camera is aligned by its own values, but not dragged.
    KNyxNode* node = KNyxNode::Create(mManager, "");
    KNyxCamera* camera = KNyxCamera::Create(mManager, "");
    node->SetNodeAttribute(camera);
    node->LclTranslation.Set({5, 0, 0});
    node->LclRotation.Set({0, 0, 90});
    camera->InterestPosition.Set({5, 0, 7});
    copy->Initialize(*camera, Manipulator::eMoveInterest);
    // The interest keeps its distance of 7 but moves onto the line of sight, which the rotation by
    // 90 degrees turns from x to y.
    EXPECT_TRUE(Holds(camera->InterestPosition, {5, 7, 0}));
    EXPECT_FALSE(copy->ManipBegin(Manipulator::ePan, 0, 0));
}

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_common.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_writer.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "tests/nyxioplugins/obj/obj_fixture.h"

using testing::HasSubstr;
using vts::GetFrameTime;

namespace
{

/// What a scene loses or gains when it is saved and read again.
class VtsSaves : public ObjTest
{
protected:
    VtsSaves()
    {
        mExtension = "vts";
        mScene->SetCurrentTake("walk");
    }

    KNyxNode* Add(const char* name, KNyxNode* parent = nullptr, KNyxNodeAttribute* attribute = nullptr)
    {
        KNyxNode* node = Make(name, parent ? parent : mScene->GetRootNode());
        node->SetNodeAttribute(attribute);
        return node;
    }
    KNyxMesh* MakeTriangle()
    {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        for (const int i : {0, 1, 2})
            mesh->SetControlPointAt({i == 1 ? 2.0 : 0, i == 2 ? 2.0 : 0, 0}, i);
        mesh->SetPolygons(std::vector{0, 1, ~2});
        return mesh;
    }
    static void Animate(KNyxProperty& property, const char* channel, float first, float last)
    {
        property.GetKFCurveNode(true);
        KFCurve* curve = property.GetKFCurve(channel);
        curve->InitBuffers(2);
        curve->KeySetTCB(0, 0, first);
        curve->KeySetTCB(1, GetFrameTime(10), last);
    }
    bool SaveAndRead() { return Export("out.vts") && Import("out.vts"); }

    KNyxXMatrix GetGlobal(const char* name, int frame = 0)
    {
        return Node(name)->GetGlobalFromCurrentTake(GetFrameTime(frame), KNyxNode::eSourceSet, true);
    }
    static std::vector<double> Three(const KNyxVector4& v) { return {v[0], v[1], v[2]}; }
    static auto IsNear(const std::vector<double>& values, double tolerance = 1e-3)
    {
        return testing::Pointwise(testing::DoubleNear(tolerance), values);
    }
};

constexpr int kRockSide = 106; // points

/// A hilly field of flat faces without smoothing groups, but for a smooth strip.
void PutRocks(databasevts* db)
{
    vts::KRecord<meshvts> rocks;
    InitMeshvts(rocks.Out(), kRockSide * kRockSide, 2 * (kRockSide - 1) * (kRockSide - 1), UINT16_MAX);
    std::strcpy(rocks->name, "rocks");
    for (int i = 0; i < kRockSide * kRockSide; ++i) {
        const float x = float(i % kRockSide), y = float(i / kRockSide);
        rocks->vertexarray[i] = {x, y, float(i * i % 101) / 20};
        rocks->textarray[i] = {x / kRockSide, y / kRockSide};
    }
    facevts* face = rocks->facearray;
    for (int y = 0; y + 1 < kRockSide; ++y) {
        for (int x = 0; x + 1 < kRockSide; ++x) {
            const uint16_t a = uint16_t(y * kRockSide + x), b = uint16_t(a + 1), c = uint16_t(a + kRockSide),
                           d = uint16_t(c + 1);
            *face++ = {a, b, d, 7};
            *face++ = {a, d, c, 7};
        }
    }
    std::fill_n(rocks->smootharray, 2 * (kRockSide - 1), 1u);
    PutMeshvts(db, rocks);
}

void PutDoor(databasevts* db)
{
    materialvts paint;
    std::strcpy(paint.name, "paint");
    paint.diffuse = {1, 0, 0};
    paint.selfilpct = 0.8f;
    paint.shininess = 0.25f;
    paint.shin2pct = 0.5f;
    std::strcpy(paint.texmap.name, "a.png");
    paint.texmap.uscale = 2;
    paint.texmap.ang = 30;
    paint.texmap.uoffset = 0.1f;
    paint.texmap.voffset = 0.2f;
    PutMaterialvts(db, &paint);

    vts::KRecord<meshvts> mesh;
    InitMeshvts(mesh.Out(), 3, 1, UINT16_MAX);
    std::strcpy(mesh->name, "door");
    mesh->vertexarray[1] = {1, 0, 0};
    mesh->vertexarray[2] = {0, 1, 0};
    mesh->facearray[0] = {0, 1, 2, 7};
    mesh->nmats = 1;
    InitMeshArraysvts(mesh, MESH_MAT_ARRAY);
    InitMeshMatGroupvts(mesh, 0, 1);
    mesh->matarray[0].nfaces = 1;
    std::strcpy(mesh->matarray[0].name, "paint");
    PutMeshvts(db, mesh);

    vts::KRecord<kfmeshvts> motion;
    InitObjectMotionvts(motion.Out(), 11, 1, 1);
    std::strcpy(motion->name, "door");
    for (uint32_t i = 0; i <= 10; ++i) {
        motion->poskeys[i].frame = i;
        motion->positions[i] = {0.08f * float(i), 0, 0};
    }
    motion->scales[0] = {1, 1, 1};
    PutObjectMotionvts(db, motion);

    lightvts lamp;
    std::strcpy(lamp.name, "lamp");
    lamp.color = {1, 0.5f, 0.25f};
    PutOmnilightvts(db, &lamp);
}

/// The normals of all corners.
std::vector<KNyxVector4> ListNormals(const KNyxMesh& mesh)
{
    std::vector<KNyxVector4> normals;
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        for (const int corner : {0, 1, 2})
            mesh.GetPolygonVertexNormal(polygon, corner, normals.emplace_back());
    }
    return normals;
}

double GetLargestDifference(const std::vector<KNyxVector4>& a, const std::vector<KNyxVector4>& b)
{
    double largest = a.size() == b.size() ? 0 : 1e9;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        largest = std::max(largest, KNyxVector4(a[i] - b[i]).Length());
    return largest;
}

} // namespace

TEST_F(VtsSaves, LeaveAFileOfAnotherProgramAsItWas)
{
    ClearErrorsvts();
    vts::KRecord<databasevts> db;
    InitDatabasevts(db.Out());
    CreateNewDatabasevts(db);
    PutRocks(db);
    PutDoor(db);
    filevts* file = OpenOwnFilevts((mFolder / "in.vts").c_str(), "wb");
    WriteDatabasevts(file, db);
    CloseFilevts(file);
    Put("a.png", "picture");
    ASSERT_TRUE(Import("in.vts")) << mError;

    const auto listValues = [&] {
        const KNyxSurfacePhong& paint = *KNyxCast<KNyxSurfacePhong>(Node("door")->GetMaterial(0));
        const KNyxTexture& texture = *TextureOf(&paint);
        std::vector<double> values = {texture.GetTranslationU(),
                                      texture.GetTranslationV(),
                                      texture.GetScaleU(),
                                      texture.GetScaleV(),
                                      texture.GetRotationW(),
                                      paint.GetShininess().Get(),
                                      paint.GetSpecularFactor().Get(),
                                      paint.GetEmissiveFactor().Get()};
        for (const KNyxVector4& v :
             {KNyxVector4(paint.GetDiffuseColor().Get()), KNyxVector4(paint.GetEmissiveColor().Get()),
              KNyxVector4(Node("lamp")->GetLight()->Color.Get()), GetGlobal("door", 5).GetT(),
              GetGlobal("door", 10).GetT()})
            values.insert(values.end(), {v[0], v[1], v[2]});
        return values;
    };
    const std::vector<double> values = listValues();
    const std::vector<KNyxVector4> normals = ListNormals(*Mesh("rocks"));
    const int pointCount = Mesh("rocks")->GetControlPointsCount();
    EXPECT_GT(pointCount, UINT16_MAX);
    EXPECT_NEAR(values[5], 32, 1e-3);
    EXPECT_NEAR(values.end()[-3], 0.8 * 2.54, 1e-3);
    for (const int round : {1, 2, 3}) {
        ASSERT_TRUE(SaveAndRead()) << mError;
        EXPECT_THAT(listValues(), IsNear(values, 0.01)) << round;
        EXPECT_EQ(Mesh("rocks")->GetControlPointsCount(), pointCount);
        EXPECT_LT(GetLargestDifference(ListNormals(*Mesh("rocks")), normals), 1e-3);
    }

    Mesh("rocks")->GetLayer(0)->GetNormals()->Destroy(); // each face still has its own points
    ASSERT_TRUE(SaveAndRead()) << mError;
    EXPECT_LT(GetLargestDifference(ListNormals(*Mesh("rocks")), normals), 1e-3);
}

TEST_F(VtsSaves, KeepTheHorizonOfCameras)
{
    const struct
    {
        KNyxVector4 parent, own;
        double roll = 0;
    } cases[] = {{{0, 0, 0}, {0, 0, 0}},  {{0, 0, 0}, {-30, 20, 0}},    {{40, 20, 10}, {10, 20, 30}, 15},
                 {{0, 90, 0}, {0, 0, 0}}, {{0, 0, 0}, {20, 0, -90}, 5}, {{0, 0, 0}, {0, 35, 90}}};
    for (int i = 0; const auto& [parent, own, roll] : cases) {
        mScene = KNyxScene::Create(mManager, "");
        Add("arm")->SetDefaultR(parent);
        auto* camera = KNyxCamera::Create(mManager, "");
        camera->Roll.Set(roll);
        camera->SetFarPlane(700);
        camera->SetNearPlane(0.5);
        Add("eye", Node("arm"), camera)->SetDefaultR(own);
        const auto getUp = [&] {
            const KNyxXMatrix global = GetGlobal("eye");
            double cosine;
            const double sine = SinCosDeg(Node("eye")->GetCamera()->Roll.Get(), cosine);
            return Three(global.GetRow(1) * cosine - global.GetRow(2) * sine);
        };
        const std::vector<double> up = getUp();
        for (const int round : {1, 2, 3}) {
            ASSERT_TRUE(SaveAndRead()) << mError;
            KNyxVector4 found(getUp()[0], getUp()[1], getUp()[2]);
            found.Normalize();
            EXPECT_THAT(Three(found), IsNear(up)) << "case " << i << ", round " << round;
            EXPECT_NEAR(Node("eye")->GetCamera()->GetNearPlane(), 0.5, 1e-4);
            EXPECT_NEAR(Node("eye")->GetCamera()->GetFarPlane(), 700, 1e-2);
        }
        ++i;
    }
}

TEST_F(VtsSaves, TurnNoMirroredCameraOver)
{
    Add("lake")->SetDefaultS({1, -1, 1});
    Add("eye", Node("lake"), KNyxCamera::Create(mManager, ""))->SetDefaultR({30, 0, 0});
    for (const int round : {1, 2, 3}) {
        ASSERT_TRUE(SaveAndRead()) << mError;
        EXPECT_NEAR(std::abs(Node("eye")->GetCamera()->Roll.Get()), 150, 1e-3) << round;
    }
}

TEST_F(VtsSaves, LookWhereTheNodesAboveTurnThem)
{
    auto* lamp = KNyxLight::Create(mManager, "");
    lamp->SetLightType(KNyxLight::eSpot);
    Add("car");
    Add("lamp", Node("car"), lamp)->SetDefaultR({0, 0, 45});
    Add("eye", Node("car"), KNyxCamera::Create(mManager, ""))->SetDefaultR({10, 20, 30});
    Animate(Node("car")->LclScaling, "X", 1, 1.5);
    Animate(Node("car")->LclRotation, "X", 0, 60);
    const auto look = [&] {
        std::vector<double> values;
        for (const int frame : {0, 5, 10}) {
            KNyxVector4 down = GetGlobal("lamp", frame).GetRow(1), ahead = GetGlobal("eye", frame).GetRow(0);
            down.Normalize();
            ahead.Normalize();
            values.insert(values.end(), {down[0], down[1], down[2], ahead[0], ahead[1], ahead[2]});
        }
        return values;
    };
    const std::vector<double> before = look();
    ASSERT_TRUE(SaveAndRead()) << mError;
    EXPECT_THAT(look(), IsNear(before));
    const KFCurve* roll = Node("eye")->GetCamera()->Roll.GetKFCurve(nullptr);
    EXPECT_GT(std::abs(roll->Evaluate(GetFrameTime(10)) - roll->Evaluate(0)), 40) << "tilts with the car";
}

/// Else programs that take the order of the nodes for their hierarchy hang what follows below the target.
TEST_F(VtsSaves, NameTheirTargetsLast)
{
    Add("eye", nullptr, KNyxCamera::Create(mManager, ""));
    Add("door", nullptr, MakeTriangle());
    ASSERT_TRUE(Export("out.vts")) << mError;
    const std::string bytes = Get("out.vts");
    EXPECT_GT(bytes.rfind("eye"), bytes.rfind("door"));
}

TEST_F(VtsSaves, KeepSizesAndTellWhatMoves)
{
    Add("a")->SetDefaultS({2, 2, 2});
    Add("b", Node("a"))->SetDefaultS({0.5, 0.5, 0.5});
    Add("c", Node("b"), MakeTriangle())->SetTransformationInheritType(eRrs);
    Add("none", nullptr, MakeTriangle())->SetDefaultS({0, 0, 0});
    Add("grows", nullptr, MakeTriangle());
    for (const char* axis : {"X", "Y", "Z"})
        Animate(Node("grows")->LclScaling, axis, 0, 1);
    Add("wide")->SetDefaultS({1, 3, 1});
    Add("turned", Node("wide"))->SetDefaultR({0, 0, 45});
    Add("eye", Node("turned"), KNyxCamera::Create(mManager, ""))->SetDefaultT({10, 0, 0});
    Add("wheel", Node("wide"), MakeTriangle());
    Animate(Node("wheel")->LclRotation, "Z", 0, 90);
    Animate(Add("ball")->LclScaling, "Y", 1, 2);
    Add("eyelid", Node("ball"), MakeTriangle())->SetDefaultR({0, 0, 45});
    Add("stone", Node("wide"), MakeTriangle())->SetDefaultR({0, 90, 0});
    const auto getCorner = [&](const char* name) {
        return Three(GetGlobal(name).MultT(Mesh(name)->GetControlPoints()[1]));
    };
    const std::vector<double> corner = getCorner("c"), eye = Three(GetGlobal("eye").GetT());
    ASSERT_TRUE(Export("out.vts")) << mError;
    EXPECT_THAT(mMessage,
                HasSubstr("Skewed as they move, by a scaling above them (2): \"wheel\", \"eyelid\""));
    ASSERT_TRUE(Import("out.vts")) << mError;
    EXPECT_THAT(getCorner("c"), IsNear(corner));
    EXPECT_THAT(Three(GetGlobal("eye").GetT()), IsNear(eye));
    EXPECT_THAT(getCorner("none"), IsNear({0, 0, 0}));
    EXPECT_THAT(getCorner("grows"), IsNear({0, 0, 0}));
    ASSERT_TRUE(Export("out.vts")) << mError;
    EXPECT_THAT(mMessage, Not(HasSubstr("Skewed"))) << "now as the file has them";
}

TEST_F(VtsSaves, KeepTheMotionOfMirroredThings)
{
    Add("half")->SetDefaultS({-2, 2, 2});
    Add("wall", Node("half"), MakeTriangle())->SetDefaultR({0, 35, 10});
    Add("door", Node("wall"), MakeTriangle())->SetDefaultS({1, -1, 1});
    Add("knob", Node("door"), MakeTriangle())->SetDefaultT({1, 1, 0});
    for (const char* name : {"door", "knob"})
        Animate(Node(name)->LclRotation, "Z", 0, 90);
    const auto getCorners = [&] {
        std::vector<double> result;
        for (const int frame : {0, 5, 10}) {
            for (const char* name : {"wall", "door", "knob"})
                std::ranges::copy(Three(GetGlobal(name, frame).MultT({2, 1, 3})), std::back_inserter(result));
        }
        return result;
    };
    const std::vector<double> corners = getCorners();
    ASSERT_TRUE(Export("out.vts")) << mError;
    EXPECT_EQ(mMessage, "");
    ASSERT_TRUE(Import("out.vts")) << mError;
    EXPECT_THAT(getCorners(), IsNear(corners));
    EXPECT_EQ(Node("knob")->InheritType.Get(), eRrSs) << "as what is added to it, which thus moves along";
}

/// Simple programs know no nodes.
TEST_F(VtsSaves, PutObjectsIntoTheWorldOfTheFile)
{
    Add(vts::kReferenceNodeName)->SetDefaultS({2.54, 2.54, 2.54}); // as read from a file in inches
    Add("model", Node(vts::kReferenceNodeName))->SetDefaultS({0.001, 0.001, 0.001});
    Node("model")->SetDefaultT({3, 0, 0});
    Add("door", Node("model"), MakeTriangle())->SetDefaultT({1000, 0, 0});
    Add("eye", Node("model"), KNyxCamera::Create(mManager, ""))->SetDefaultT({2000, 0, 0});
    ASSERT_TRUE(Export("out.vts")) << mError;
    vts::KRecord<databasevts> db;
    InitDatabasevts(db.Out());
    filevts* file = OpenOwnFilevts((mFolder / "out.vts").c_str(), "rb");
    LoadDatabasevts(file, db);
    vts::KRecord<meshvts> door;
    GetMeshByNamevts(db, "door", door.Out());
    EXPECT_NEAR(door->vertexarray[0].x, 4, 1e-5);
    EXPECT_NEAR(door->vertexarray[1].x, 4.002, 1e-5);
    vts::KRecord<cameravts> eye;
    GetCameraByNamevts(db, "eye", eye.Out());
    EXPECT_NEAR(eye->pos.x, 5, 1e-5);
    EXPECT_NEAR(eye->target.x, 5.01, 1e-5);
    eye.Reset();
    door.Reset();
    db.Reset();
    CloseFilevts(file);
}

TEST_F(VtsSaves, LeaveMeshesInTheirPlacesEachTime)
{
    KNyxMesh* mesh = MakeTriangle(); // far from the pivot of its node
    for (const int i : {0, 1, 2})
        mesh->SetControlPointAt(mesh->GetControlPoints()[i] * 500 - KNyxVector4(77'000, 0, 0), i);
    Add("site")->SetDefaultT({80'000.3, 0, 0});
    Add("street", Node("site"), mesh)->SetDefaultT({1234.567, 0, 0});
    std::vector<double> corner;
    for (int round = 1; round <= 10; ++round) {
        ASSERT_TRUE(SaveAndRead()) << mError;
        const auto now = Three(GetGlobal("street").MultT(Mesh("street")->GetControlPoints()[1]));
        EXPECT_THAT(now, IsNear(corner.empty() ? corner = now : corner)) << round;
    }
}

TEST_F(VtsSaves, KeepTheShapeOfMeshesFarOut)
{
    const KNyxVector4 survey(500'000, 35, -5'500'000);
    Add("house", nullptr, MakeTriangle())->SetDefaultT(survey);
    KNyxMesh* mesh = MakeTriangle();
    for (const int i : {0, 1, 2})
        mesh->SetControlPointAt(mesh->GetControlPoints()[i] * 0.1 + survey, i);
    Add("window", nullptr, mesh)->SetDefaultR({0, 30, 0});
    KNyxMesh* large = MakeTriangle();
    for (const int i : {0, 1, 2})
        large->GetControlPoints()[i] *= 1000.2;
    Add("site")->SetDefaultT(survey);
    Add("street", Node("site"), large);
    for (const int round : {1, 2}) {
        ASSERT_TRUE(Export("out.vts")) << mError;
        EXPECT_THAT(mMessage, HasSubstr("rounded (1): \"house\"")) << round;
        ASSERT_TRUE(Import("out.vts")) << mError;
        for (const auto& [name, size] : {std::pair("house", 2.0), {"window", 0.2}, {"street", 2000.4}}) {
            const KNyxVector4* points = Mesh(name)->GetControlPoints();
            EXPECT_THAT(Three(points[1] - points[0]), IsNear({size, 0, 0}, 1e-4)) << name << round;
            EXPECT_THAT(Three(points[2] - points[0]), IsNear({0, size, 0}, 1e-4)) << name << round;
        }
        EXPECT_THAT(Three(Mesh("window")->GetControlPoints()[0]), IsNear(Three(survey), 0.5)) << round;
    }
}

TEST_F(VtsSaves, BendNoCurveAndCutNoFace)
{
    KNyxMesh* mesh = MakeTriangle();
    mesh->SetControlPointAt({2, 2, 0}, 3);
    mesh->SetPolygons(std::vector{0, 1, 3, ~2});
    Add("door", nullptr, mesh);
    Animate(Node("door")->LclTranslation, "X", 0, 20);
    Node("door")->LclTranslation.GetKFCurve("X")->KeySet(0, 0, 0, eInterpolationCubic, eTangentUser);
    const auto listPlaces = [&] {
        std::vector<double> places;
        for (int frame = 0; frame <= 10; ++frame)
            places.push_back(GetGlobal("door", frame).GetT()[0]);
        return places;
    };
    const std::vector<double> places = listPlaces();
    for (int round = 1; round <= 10; ++round) {
        ASSERT_TRUE(SaveAndRead()) << mError;
        EXPECT_THAT(listPlaces(), IsNear(places, 0.02)) << round; // a thousandth of the way
        EXPECT_EQ(Mesh("door")->GetControlPointsCount(), 4) << round;
    }
}

/*
 * Sends scenes through the writers and readers of seven formats and checks that they still show
 * the same. A test builds a scene, Formats::Carry writes it and reads it into a new one, and both
 * are then sampled at chosen times and compared as numbers in world space, so that a format may
 * arrange nodes, pivots or polygons in its own way. Describe samples a composed scene as unordered
 * facts, while KRig::Look samples random rigs as matrices and points by name. Content masks leave
 * out what a format cannot hold. Further tests pose, strip or edit rigs by the same means.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curve_nodes/curve_plot.h"
#include "nyxfilesdk/animation/filters/key_reducers.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/nyxioplugins/native/nyx5_writer.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/axis_system.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/temporary_folder.h"

#include <gmock/gmock.h>

#include <fstream>
#include <functional>
#include <map>
#include <random>

using namespace nyxsdk_cm_infra;

namespace
{

/// What a file can hold beside the places of triangles.
enum EContent { eLooks = 1, eCamerasAndLights = 2, eMotion = 4, eDeformers = 8, eAll = 15 };

// One row tells Carry how to write and read a format, and the comparison what to leave out. The
// three native versions share an extension and with it the reader.
struct KFormat
{
    const char* name;
    const char* extension;
    const char* writer; // version 5 has none in the registry
    // Bits of EContent. The pair test clears those of both formats from what it compares.
    int lacks;
};

// clang-format off
constexpr KFormat kFormats[] = {
    {"Version7", "nyx", "NYX 7.0 binary (*.nyx)",    0},
    {"Version6", "nyx", "NYX binary (*.nyx)",        0},
    {"Version5", "nyx", nullptr,                     0},
    {"Collada",  "dae", "Collada DAE (*.dae)",       0},
    {"Vts",      "vts", "Vantor Studio VTS (*.vts)", eDeformers},
    {"Obj",      "obj", "Ostra OBJ (*.obj)",         eDeformers | eMotion | eCamerasAndLights},
    {"Dxf",      "dxf", "Draftel DXF (*.dxf)",       eDeformers | eMotion | eCamerasAndLights | eLooks},
};
// clang-format on

void PrintTo(const KFormat& format, std::ostream* out) { *out << format.name; }

// AddKeys puts its keys at the first and the last of these times, so the middle one, 0.2 s, checks
// a value between keys.
const KTime kTimes[] = {0, KTime::kTicksPerSecond / 5, KTime::kTicksPerSecond / 2}; // at whole frames
constexpr auto kSet = KNyxNode::eSourceSet;

// ---- The scene. At time 0 it rests, and nothing is deformed.

KNyxNode* AddNode(KNyxNode* parent, const char* name, KNyxNodeAttribute* attribute, const KNyxVector4& t,
                  const KNyxVector4& r)
{
    // The scene is taken from the parent, so the parent must belong to one already. A null
    // attribute makes a plain group node.
    KNyxNode* node = KNyxNode::Create(parent->GetScene(), name);
    node->SetNodeAttribute(attribute);
    node->SetDefaultT(t);
    node->SetDefaultR(r);
    parent->AddChild(node);
    return node;
}

void AddKeys(KFCurve* curve, float first, float last)
{
    // The motion is linear from 0 to 0.5 s: the arm's turn from 10 to 70 degrees stands at 10 +
    // 0.4 * 60 = 34 at 0.2 s.
    curve->InitBuffers(2);
    curve->KeySet(0, kTimes[0], first, eInterpolationLinear);
    curve->KeySet(1, kTimes[2], last, eInterpolationLinear);
}

void Animate(KNyxTypedProperty<nyxVectorTemplate3<double>>& property, int axis, float last)
{
    // The first key repeats the value the property has now, so the default has to be set before
    // this call. That keeps the scene at rest at time 0, in the pose the skin is bound to.
    property.GetKFCurveNode(true);
    AddKeys(property.GetKFCurve(std::array{"X", "Y", "Z"}[size_t(axis)]), float(property.Get()[axis]), last);
}

/// A square with a picture, and on it a triangle without one.
KNyxNode* AddHouse(KNyxNode* parent, const char* name, const std::string& picture)
{
    KNyxScene* scene = parent->GetScene();
    KNyxMesh* mesh = KNyxMesh::Create(scene, "");
    KNyxNode* node = AddNode(parent, name, mesh, {1, 2, 3}, {15, 25, 35});
    // The first material, with red 0.2, is the wall and the second, with 0.8, the roof; only the
    // wall gets the texture further down.
    for (const double red : {0.2, 0.8}) {
        KNyxSurfacePhong* material =
            KNyxSurfacePhong::Create(scene, name + KString(red < 0.5 ? "Wall" : "Roof"));
        material->GetDiffuseColor().Set({red, 0.4, 0.6});
        node->AddMaterial(material);
    }
    // The picture is no image but a text file that holds the node's name. AddTriangles reads that
    // line back, so a picture is known by its content even when a format copies or renames the
    // file.
    std::ofstream(picture) << name;
    KNyxTexture* texture = KNyxTexture::Create(scene, name + KString("Bricks"));
    texture->SetFileName(picture.c_str());
    node->GetMaterial(0)->FindProperty("DiffuseColor").ConnectSrcObject(texture);

    // Points 0 to 3 are the square; point 4 is the tip of the roof and lies out of its plane.
    const KNyxVector4 points[] = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}, {2, 7, 1}};
    mesh->InitControlPoints(5);
    mesh->InitTextureUV(0);
    mesh->InitTextureUVIndices(KNyxLayerElement::eByPolygonVertex);
    mesh->InitMaterialIndices(KNyxLayerElement::eByPolygon);
    // Every point gets one UV of the same index, an eighth of its x and y: the tip at (2, 7) gets
    // (0.25, 0.875). A corner can therefore pass one number for both point and UV below.
    for (int i = 0; i < 5; ++i) {
        mesh->SetControlPointAt(points[i], i);
        mesh->AddTextureUV({points[i][0] / 8, points[i][1] / 8});
    }
    // The counter runs along with the polygons: the square gets material 0 and the triangle 3, 2,
    // 4 gets material 1.
    for (int material = 0; const std::vector<int>& corners : {std::vector{0, 1, 2, 3}, {3, 2, 4}}) {
        mesh->BeginPolygon(material++);
        for (const int corner : corners)
            mesh->AddPolygon(corner, corner);
        mesh->EndPolygon();
    }
    return node;
}

void AddSkinAndShape(KNyxNode* node, std::initializer_list<KNyxNode*> bones)
{
    KNyxScene* scene = node->GetScene();
    KNyxMesh* mesh = node->GetMesh();
    KNyxSkin* skin = KNyxSkin::Create(scene, "skin");
    for (KNyxNode* bone : bones) {
        KNyxCluster* cluster = KNyxCluster::Create(scene, bone->GetName());
        cluster->SetLink(bone);
        // Mesh and bone are bound where they stand by default, so their transforms must be
        // complete before this function is called. As long as the bones stay there, the skin
        // leaves the points in place.
        cluster->SetTransformMatrix(node->GetGlobalFromDefaultTake());
        cluster->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
        // The cluster is added after this loop, so the count is 0 for the first bone alone. It
        // gets weights from 1 down to 0 and the second the rest: point 1 has 0.75 and 0.25. The
        // weights add up to one for exactly two bones.
        for (int i = 0; i < 5; ++i)
            cluster->AddControlPointIndex(i, skin->GetClusterCount() == 0 ? 1 - i / 4.0 : i / 4.0);
        skin->AddCluster(cluster);
    }
    mesh->AddDeformer(skin);

    KNyxShape* shape = KNyxShape::Create(scene, "tall");
    shape->InitControlPoints(5);
    // The shape holds whole positions and not offsets. Only the tip differs, by 3 in y, so at the
    // last key, 80 percent, it has risen by 2.4.
    std::copy_n(mesh->GetControlPoints(), 5, shape->GetControlPoints());
    shape->GetControlPoints()[4][1] += 3;
    AddKeys(mesh->GetShapeChannel(mesh->AddShape(shape, "tall"), true), 0, 80);
}

void FillScene(KNyxScene* scene, const KTemporaryFolder& folder)
{
    // The take is made current before any curve is created, and the samples later evaluate the
    // current take.
    scene->SetCurrentTake("walk");
    KNyxNode* root = scene->GetRootNode();
    KNyxNode* arm = AddNode(root, "arm", nullptr, {5, 0, -2}, {0, 10, 0});
    arm->SetDefaultS({2, 2, 2});
    arm->SetRotationActive(true);
    arm->SetPreRotation(kSet, {10, 20, 30});
    arm->SetRotationPivot(kSet, {1, 2, 3});
    arm->SetScalingPivot(kSet, {3, 0, 1});
    Animate(arm->LclRotation, 1, 70);

    // The space in the picture's name has to survive as well, since the file is opened by the name
    // the copy gives.
    KNyxNode* house = AddHouse(arm, "house", folder / "red bricks.png");
    house->SetDefaultS({1, 2, 3});
    // This shifts the mesh of the house but not its children, so a format without such an offset
    // has to move the points themselves.
    house->SetGeometricTranslation(kSet, {0, 1, -1});
    Animate(house->LclTranslation, 2, 9);

    // Its turn lies across the scaling of the house.
    AddHouse(house, "sign", folder / "letters.png");

    KNyxNode* shed = AddHouse(arm, "shed", folder / "planks.png"); // with one material that no element names
    shed->DisconnectSrcObject(shed->GetMaterial(1));
    shed->GetMesh()->GetLayer(0)->GetMaterials()->Destroy();

    KNyxNode* hip = AddNode(root, "hip", KNyxSkeleton::Create(scene, ""), {0, 1, 0}, {0, 0, 20});
    KNyxNode* knee = AddNode(hip, "knee", KNyxSkeleton::Create(scene, ""), {0, 4, 0}, {5, 0, 0});
    Animate(knee->LclRotation, 0, 50);
    // The order of the bones sets the weights: the foot of the tent follows the hip in part only
    // as the second weight grows with the index of the point.
    AddSkinAndShape(AddHouse(root, "tent", folder / "cloth.png"), {hip, knee});

    KNyxLight* light = KNyxLight::Create(scene, "");
    light->SetLightType(KNyxLight::eSpot);
    light->Color.Set({1, 0.6, 0.2});
    light->Intensity.Set(80);
    light->ConeAngle.Set(30);
    Animate(AddNode(arm, "lamp", light, {0, 9, 0}, {40, 0, 5})->LclTranslation, 0, 4);

    // One camera serves three nodes: one that turns, one that looks at a target and one below the
    // uneven scaling of the house.
    KNyxCamera* camera = KNyxCamera::Create(scene, "");
    camera->SetApertureMode(KNyxCamera::eHorizontal);
    camera->FieldOfView.Set(50);
    Animate(AddNode(root, "eye", camera, {-30, 5, 2}, {0, 15, -10})->LclRotation, 1, -20);
    // The house moves, so the direction of this camera changes over time although its own node
    // stands still.
    AddNode(root, "spy", camera, {9, 9, 9}, {0, 0, 0})->SetTarget(house);
    AddNode(house, "inside", camera, {0, 5, 1}, {10, 20, 30});
}

// ---- What it shows, told without regard to how a format arranges it

struct KFact
{
    // Two facts match when their texts are equal and their numbers, in order and equally many,
    // differ by less than 0.01.
    std::string text;
    std::vector<double> numbers;

    KFact& operator<<(const KNyxVector4& v)
    {
        // The fourth component of a vector is left out.
        numbers.insert(numbers.end(), {v[0], v[1], v[2]});
        return *this;
    }
    bool operator==(const KFact& other) const
    {
        return text == other.text && std::ranges::equal(numbers, other.numbers, [](double a, double b) {
                   return std::abs(a - b) < 0.01;
               });
    }
};

void PrintTo(const KFact& fact, std::ostream* out)
{
    *out << fact.text << testing::PrintToString(fact.numbers);
}

std::vector<KNyxVector4> GetWorldPoints(KNyxNode& node, KTime time, int content)
{
    KNyxMesh& mesh = *node.GetMesh();
    KNyxXMatrix pivot;
    // This transform applies to the points of the mesh alone and comes before that of the node.
    const KNyxXMatrix geometric =
        KNyxXMatrix(node.GetGeometricTranslation(kSet), node.GetGeometricRotation(kSet),
                    node.GetGeometricScaling(kSet)) *
        mesh.GetPivot(pivot);
    // Without deformers, shapes and bones are taken at time 0 while the node itself still moves.
    // In the scene of FillScene nothing is deformed at that time.
    const KTime deformed = content & eDeformers ? time : kTimes[0];
    std::vector<KNyxVector4> local, world;
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i) {
        KNyxVector4 point = mesh.GetControlPoints()[i];
        for (int j = 0; j < mesh.GetShapeCount(); ++j) {
            KFCurve* weight = mesh.GetShapeChannel(j);
            // Shape weights are percentages, and the default stands in where the channel has no
            // curve. At 40, a point goes 0.4 of the way to its place in the shape.
            point += (mesh.GetShape(j)->GetControlPoints()[i] - mesh.GetControlPoints()[i]) *
                     ((weight ? weight->Evaluate(deformed) : mesh.GetDefaultShape(j)) / 100);
        }
        // The local points are kept, because a skin starts from them and not from the world
        // points.
        local.push_back(geometric.MultT(point));
        world.push_back(node.GetGlobalFromCurrentTake(time).MultT(local.back()));
    }
    if (auto* skin = mesh.GetSrcObject<KNyxSkin>()) {
        // A skin replaces the node's own transform: each point becomes the sum of what its
        // clusters make of it. The weights are used as they are, so they must add up to one, and a
        // point in no cluster would end at the origin.
        world.assign(world.size(), {0, 0, 0});
        for (int i = 0; i < skin->GetClusterCount(); ++i) {
            KNyxCluster& cluster = *skin->GetCluster(i);
            KNyxXMatrix meshThen, linkThen;
            cluster.GetTransformMatrix(meshThen);
            cluster.GetTransformLinkMatrix(linkThen);
            // Read from the right: from the mesh to the world as it was at binding, from there
            // into the bone's space at binding, and out again with the bone where it is now.
            const KNyxXMatrix move =
                cluster.GetLink()->GetGlobalFromCurrentTake(deformed) * InvertScaled(linkThen) * meshThen;
            for (int j = 0; j < cluster.GetControlPointIndicesCount(); ++j) {
                const size_t point = size_t(cluster.GetControlPointIndices()[j]);
                world[point] += move.MultT(local[point]) * cluster.GetControlPointWeights()[j];
            }
        }
    }
    return world;
}

void AddTriangles(KNyxNode& node, KTime time, int content, std::vector<KFact>& facts)
{
    KString message;
    KBakedMesh mesh;
    KMeshBaker(KMeshBaker::eUndeformed, 3, message).Bake(node, {}, mesh);
    mesh.NextPolygons();
    // The baker gives polygons, corners and looks, while the places come from GetWorldPoints. Both
    // are joined by corner.point, which indexes the control points.
    const std::vector<KNyxVector4> points = GetWorldPoints(node, time, content);
    for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
        std::vector corners(mesh.GetCorners(polygon).begin(), mesh.GetCorners(polygon).end());
        // A format may start a triangle at another corner, so the one with the smallest x goes
        // first: x values 4, 2, 0 become 0, 4, 2. Rotating keeps the winding, and a triangle
        // turned inside out still differs.
        std::ranges::rotate(corners, std::ranges::min_element(corners, {}, [&](const auto& corner) {
                                return points[size_t(corner.point)][0];
                            }));
        KFact& fact = facts.emplace_back("triangle");
        for (const KBakedMesh::KCorner& corner : corners)
            fact << points[size_t(corner.point)];
        const KBakedMesh::KLook& look = mesh.looks[size_t(polygon.look)];
        // A picture takes the place of the colour: with one, its first line and the UVs are told,
        // and only a triangle without one tells the diffuse colour.
        if (content & eLooks && look.textures[0]) {
            std::string picture;
            std::getline(std::ifstream(look.textures[0]->GetFileName().Buffer()), picture);
            fact.text += " with a picture of " + picture;
            for (const KBakedMesh::KCorner& corner : corners) {
                const KNyxVector2 uv = mesh.uvs.at(size_t(corner.uv));
                fact << KNyxVector4(uv[0], uv[1], 0);
            }
        } else if (content & eLooks && look.material) {
            fact << FindValue<KNyxSurfaceMaterial::KColorValue>(*look.material, "DiffuseColor").value();
        }
    }
}

/// Its place and direction.
KFact Aim(const char* kind, KNyxNode& node, KTime time, const KNyxVector4& axis)
{
    // The direction goes to the target if there is one, else along the given axis of the node. It
    // is normalised, so a scaling above does not count. A roll about the direction is not told.
    const KNyxXMatrix global = node.GetGlobalFromCurrentTake(time);
    KNyxVector4 direction =
        (node.GetTarget() ? node.GetTarget()->GetGlobalFromCurrentTake(time).GetT() : global.MultT(axis)) -
        global.GetT();
    direction.Normalize();
    return KFact{kind, {}} << global.GetT() << direction;
}

std::vector<KFact> Describe(KNyxScene& scene, KTime time, int content)
{
    // Stands to the end of the function, around every evaluation of the current take.
    const KStacksAsTakes takes(scene);
    std::vector<KFact> facts;
    for (KNyxNodeWalk walk(*scene.GetRootNode()); KNyxNode* node = walk.Next();) {
        if (node->GetMesh())
            AddTriangles(*node, time, content, facts);
        if (KNyxCamera* camera = node->GetCamera(); camera && content & eCamerasAndLights) {
            facts.push_back(Aim("camera", *node, time, {1, 0, 0}));
            facts.back().numbers.push_back(camera->FieldOfView.Get());
        }
        if (KNyxLight* light = node->GetLight(); light && content & eCamerasAndLights) {
            facts.push_back(Aim("light", *node, time, {0, -1, 0}) << light->Color.Get());
            // The type, intensity and cone angle travel as one vector only because facts take
            // their numbers that way.
            facts.back() << KNyxVector4(light->GetLightType(), light->Intensity.Get(),
                                        light->ConeAngle.Get());
        }
        for (const char* name : {"arm", "house", "hip", "knee"}) {
            // Only the places of these nodes are compared, and only where both formats hold
            // motion. The end of the name decides, so a prefixed node still counts.
            if (content & eMotion && KString::ViewOf(node->GetName()).ends_with(name)) // dummies get a prefix
                facts.push_back(KFact{name, {}} << node->GetGlobalFromCurrentTake(time).GetT());
        }
    }
    return facts;
}

// ---- Its way

struct KEvents : knyxevents::KNyxListener
{
    template <class Event>
    void Count(const Event*)
    {
        // Each event type Carry binds gets its own instance of this template, but all add to one
        // count.
        ++count;
    }
    int count = 0;
};

class Formats : public testing::Test
{
protected:
    // The manager is a member with an initialiser, so it exists before the settings are touched
    // here.
    Formats()
    {
        // It would thin out the keys.
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Import|AdvOptGrp|FileFormat|Pelmo_vts|Filter", false);
    }
    ~Formats() override { mManager->Destroy(); }

    /// Writes it into the folder and reads it again.
    KNyxScene* Carry(KNyxScene* scene, const KFormat& format, const KTemporaryFolder& folder)
    {
        // The caller chooses the folder. A scene carried twice needs two of them, or the second
        // file could overwrite the first and its pictures. The copy can be the source of the next
        // call.
        KEvents events;
        events.Bind(*scene, &KEvents::Count<KNyxEventPreExport>);
        events.Bind(*scene, &KEvents::Count<KNyxEventPostExport>);
        const std::string path = folder / "scene." + format.extension;
        const KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
        if (format.writer) {
            KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
            exporter->SetFileFormat(registry.FindWriterIDByDescription(format.writer));
            EXPECT_TRUE(exporter->Initialize(path.c_str()) && exporter->Export(scene))
                << exporter->GetLastErrorString();
        } else {
            // Without a description there is no exporter to ask for, so the writer is driven by
            // hand; its version is set before the file is created.
            KNyxWriterNyx writer(*mManager, nullptr, 0);
            writer.SetFileExportVersion("NYX53_QZ55"); // bakes the pivots
            EXPECT_TRUE(writer.FileCreate(path.c_str()) && writer.Write(scene, writer.GetWriteOptions()))
                << writer.GetLastErrorString();
        }
        KNyxScene* copy = KNyxScene::Create(mManager, "");
        // The copy is watched before the import begins, or its first event would be missed.
        events.Bind(*copy, &KEvents::Count<KNyxEventPreImport>);
        events.Bind(*copy, &KEvents::Count<KNyxEventPostImport>);
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        importer->SetFileFormat(registry.FindReaderIDByExtension(format.extension));
        EXPECT_TRUE(importer->Initialize(path.c_str()) && importer->Import(copy))
            << importer->GetLastErrorString();
        // One event before and one after the export, and the same for the import.
        EXPECT_EQ(events.count, 4);
        KNyxAxisSystem::OpenGL.ConvertScene(copy); // drawings have z up
        return copy;
    }

    KNyxSdkManager* mManager = KNyxSdkManager::Create();
};

TEST_F(Formats, KeepRigsBelowAnyScaling)
{
    for (const double scaling : {0.01, 100.0}) {
        // Two nested nodes scale by this factor, and the size undoes both: for 0.01 the points
        // grow 10000 times, so the tent has its usual size in the world while its local numbers
        // are huge, and for 100 they are tiny.
        const double size = 1 / (scaling * scaling);
        const KTemporaryFolder folder;
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxNode* parent = scene->GetRootNode();
        for (const char* name : {"yard", "house"}) {
            parent = AddNode(parent, name, nullptr, {0, 0, 0}, {0, 0, 90});
            parent->SetDefaultS({scaling, scaling, scaling});
        }
        KNyxNode* tent = AddHouse(parent, "tent", folder / "cloth.png");
        tent->SetDefaultT(KNyxVector4(1, 2, 3) * size);
        // The points are resized before the skin and the shape are made, since the shape copies
        // them.
        for (int i = 0; i < 5; ++i)
            tent->GetMesh()->SetControlPointAt(tent->GetMesh()->GetControlPoints()[i] * size, i);
        KNyxNode* hip = AddNode(parent, "hip", KNyxSkeleton::Create(scene, ""), {0, size, 0}, {0, 0, 20});
        KNyxNode* knee = AddNode(hip, "knee", KNyxSkeleton::Create(scene, ""), {0, 4 * size, 0}, {5, 0, 0});
        AddSkinAndShape(tent, {hip, knee});
        // Turned after the binding, from 5 to 50 degrees, so the skin is bent even at time 0.
        // Formats without deformers therefore have to store the bent points.
        knee->SetDefaultR({50, 0, 0});
        for (const KFormat& format : kFormats) {
            // With content 0 only the triangles are compared, without looks, as the order of
            // polygons may differ.
            EXPECT_THAT(Describe(*Carry(scene, format, folder), 0, 0),
                        testing::UnorderedElementsAreArray(Describe(*scene, 0, 0)))
                << format.name << " at " << scaling;
        }
    }
}

class BetweenFormats : public Formats, public testing::WithParamInterface<std::tuple<KFormat, KFormat>>
{};

TEST_P(BetweenFormats, AllThatBothHoldArrives)
{
    const auto& [from, to] = GetParam();
    const KTemporaryFolder folders[3];
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    FillScene(scene, folders[0]);
    // The names are C strings, so one side has to be a string_view to compare text and not
    // addresses. The sign leaves the scene before it is carried, hence both descriptions lack it.
    if (from.name == std::string_view("Vts") && to.name == std::string_view("Version5"))
        scene->GetRootNode()->FindChild("sign", true)->Destroy(); // that version has no inherit types
    KNyxScene* copy = Carry(Carry(scene, from, folders[1]), to, folders[2]);

    // Only what both formats hold is compared. From Vts to Obj, 8 and 14 are taken from 15, which
    // leaves 1, the looks.
    const int content = eAll & ~from.lacks & ~to.lacks;
    // A format without motion shows the rest pose, so only time 0 can match.
    for (const KTime time : std::span(kTimes).first(content & eMotion ? 3 : 1)) {
        ASSERT_THAT(Describe(*copy, time, content),
                    testing::UnorderedElementsAreArray(Describe(*scene, time, content)))
            << "at " << time.GetSecondDouble() << " s";
    }
}

// All ordered pairs run, 49 of them, including each format with itself.
INSTANTIATE_TEST_SUITE_P(, BetweenFormats,
                         testing::Combine(testing::ValuesIn(kFormats), testing::ValuesIn(kFormats)),
                         [](const auto& info) {
                             // Gives names such as ColladaToObj. GoogleTest wants them unique and
                             // made of letters, digits or underscores, which binds the names in
                             // kFormats.
                             return std::string(std::get<0>(info.param).name) + "To" +
                                    std::get<1>(info.param).name;
                         });

// ---- Random rigs

/// What only some formats hold, or only at frames.
enum EMotionPart { eLimits = 1, eInheritTypes = 2, eFractions = 4, eSkins = 8 };

/// Joints with all that places and moves them, and a mesh that is bound to them.
class KRig
{
public:
    // The same seed and arguments give the same rig. Every draw moves the generator on, so a new
    // draw in the middle changes all that is built after it.
    KRig(KNyxScene& scene, unsigned seed, int without, ETransformInheritType inheritType)
        : mRandom(seed), mWithout(without), mInheritType(inheritType)
    {
        scene.SetCurrentTake("walk");
        std::vector<KNyxNode*> joints;
        for (const char* name : kNames) {
            KNyxNode* joint = KNyxNode::Create(&scene, name);
            // The parent is one of the joints made so far or, for the highest number, the root:
            // with three joints, 0 to 2 name a joint and 3 the root. The first joint gets the
            // root, and no cycle can arise.
            const size_t parent = mRandom() % (joints.size() + 1);
            (parent < joints.size() ? joints[parent] : scene.GetRootNode())->AddChild(joint);
            joints.push_back(joint);
            Place(*joint);
            Move(*joint);
        }
        // The mesh comes last, because binding reads the default transforms of all joints and so
        // needs their final parents and poses.
        Bind(scene, joints);
    }

    /// The matrices of the joints, and the points of the mesh, at 50 times.
    static std::map<std::string, std::vector<double>> Look(KNyxScene& scene, int without)
    {
        const KStacksAsTakes takes(scene);
        std::map<std::string, std::vector<double>> looks;
        for (KNyxNodeWalk walk(*scene.GetRootNode()); KNyxNode* node = walk.Next();) {
            const auto name = std::ranges::find_if(
                kNames, [&](const char* n) { return KString::ViewOf(node->GetName()).ends_with(n); });
            for (int i = 0; i < 50; ++i) {
                // Samples lie on whole frames, or a third of a frame later when the format keeps
                // motion between frames. At 30 frames a second the 50 samples reach just over 1.6
                // s.
                const KTime time = KTime(kFrame) * i + (without & eFractions ? 0 : kFrame / 3);
                const double* matrix = node->GetGlobalFromCurrentTake(time);
                // A joint adds the 16 numbers of its matrix under its plain name, whatever a
                // format puts before that. Any other node with a mesh adds its deformed points.
                if (name != std::end(kNames))
                    looks[*name].insert(looks[*name].end(), matrix, matrix + 16);
                else if (node->GetMesh() && !(without & eSkins))
                    for (const KNyxVector4& point : GetWorldPoints(*node, time, eAll))
                        looks["points"].insert(looks["points"].end(), &point[0], &point[0] + 3);
            }
        }
        return looks;
    }

private:
    static constexpr const char* kNames[] = {"hip", "spine", "neck", "arm", "hand"};
    static constexpr int64_t kFrame = KTime::kTicksPerSecond / 30;

    // The generator gives 32 bits, and dividing by 2 to the 32nd yields 0 up to but not including
    // 1. In(-5, 5) with a draw of 0x80000000 is 0.
    double In(double low, double high) { return low + (high - low) * (mRandom() / 0x1p32); }
    // Inside braces the three draws run from left to right, so x, y and z get the same numbers on
    // each run.
    KNyxVector4 Vector(double size) { return {In(-size, size), In(-size, size), In(-size, size)}; }
    bool Chance() { return mRandom() % 2; }

    void Place(KNyxNode& node)
    {
        node.SetDefaultT(Vector(5));
        node.SetDefaultR(Vector(200));
        // Each factor lies between 0.5 and 1.5, so no scaling is zero and the matrices used for
        // binding can be inverted.
        node.SetDefaultS(KNyxVector4(1, 1, 1) + Vector(0.5));
        // True in three of four cases.
        node.SetRotationActive(mRandom() % 4);
        node.SetRotationOrder(kSet, ERotationOrder(mRandom() % 6));
        node.SetPreRotation(kSet, Vector(90));
        node.SetPostRotation(kSet, Vector(90));
        node.SetRotationPivot(kSet, Vector(3));
        node.SetRotationOffset(kSet, Vector(3));
        node.SetScalingPivot(kSet, Vector(3));
        node.SetScalingOffset(kSet, Vector(3));
        node.SetUseQuaternionForInterpolation(kSet, Chance());
        // A fixed type takes no draw from the generator, and neither do limits that are left out
        // below. Rigs of one seed therefore differ when these bits differ.
        node.SetTransformationInheritType(mWithout & eInheritTypes ? mInheritType
                                                                   : ETransformInheritType(mRandom() % 3));
        // Half of the nodes get limits: a lower one for the rotation and an upper one for the
        // translation, each switched on per axis.
        if (!(mWithout & eLimits) && Chance()) {
            KNyxNodeLimits& limits = node.GetLimits();
            limits.mRotationLimits.SetLimitMin(Vector(90));
            limits.mRotationLimits.SetLimitMinActive(Chance(), Chance(), Chance());
            limits.mTranslationLimits.SetLimitMax(Vector(5));
            limits.mTranslationLimits.SetLimitMaxActive(Chance(), Chance(), Chance());
        }
    }

    void Move(KNyxNode& joint)
    {
        // Translations vary by up to 5 units and rotations by up to 200 degrees, which passes half
        // a turn.
        for (auto [property, size] : {std::pair{&joint.LclTranslation, 5.0}, {&joint.LclRotation, 200.0}}) {
            KFCurveNode* channel = property->GetKFCurveNode(true);
            AddKeys(*channel, size);
            // One channel in four gets a second layer with a quarter of the range.
            if (mRandom() % 4 == 0)
                AddKeys(*channel->GetCorrectLayer(1, true), size / 4);
        }
        KFCurveNode* scaling = joint.LclScaling.GetKFCurveNode(true);
        AddKeys(*scaling, 0.5);
        if (mRandom() % 4 == 0) { // the whole joint moves at another speed
            KFCurveNode* warp = KFCurveNodeCreate("Warp", nullptr, KFCurveNode::eLayerUntyped, 0);
            warp->CreateFCurve();
            warp->FCurveGet()->KeySet(0, 0, 0, eInterpolationLinear, 0);
            warp->FCurveGet()->KeySet(1, KTime(kFrame) * 60, 1, eInterpolationLinear, 0);
            // The warp is set on the parent of the scaling channel, so that it reaches translation
            // and rotation as well.
            scaling->GetParent()->TimeWarpSet(warp);
        }
    }

    /// The keys of a channel stand together or apart.
    void AddKeys(KFCurveNode& channel, double size)
    {
        const KTime first = KTime(kFrame) * (mRandom() % 20);
        const bool isTogether = Chance();
        constexpr std::pair<unsigned, unsigned> kKinds[] = {{eInterpolationConstant, 0},
                                                            {eInterpolationLinear, 0},
                                                            {eInterpolationCubic, eTangentAuto},
                                                            {eInterpolationCubic, eTangentUser}};
        const auto [interpolation, mode] = kKinds[mRandom() % 4];
        for (int axis = 0; axis < 3; ++axis) {
            KFCurve& curve = *channel.Get(axis)->FCurveGet();
            // Together, all axes have four keys at the same frames: 0, 11, 22 and 33 after the
            // first. Apart, axis 1 has them at 1, 10, 19 and 28, no two axes share a frame, and an
            // axis ends at the first draw that fails, so it may have no key at all.
            for (int i = 0; i < 4 && (isTogether || Chance()); ++i)
                curve.KeySet(i, first + KTime(kFrame) * (isTogether ? 11 * i : 9 * i + axis),
                             float(curve.GetValue() + In(-size, size)), interpolation, mode,
                             float(In(-size, size)), float(In(-size, size)));
        }
    }

    void Bind(KNyxScene& scene, const std::vector<KNyxNode*>& joints)
    {
        KNyxNode* node = KNyxNode::Create(&scene, "skin");
        scene.GetRootNode()->AddChild(node);
        Place(*node);
        node->SetGeometricRotation(kSet, {30, 40, 50}); // with the node's scaling, a shear
        KNyxMesh* mesh = KNyxMesh::Create(&scene, "");
        for (int i = 0; i < 4; ++i)
            mesh->SetControlPointAt(Vector(5), i);
        // The complement marks the last corner of a polygon, so this is one polygon with the four
        // corners 0 to 3.
        mesh->SetPolygons(std::vector{0, 1, 2, ~3});
        node->SetNodeAttribute(mesh);
        KNyxSkin* skin = KNyxSkin::Create(&scene, "");
        for (KNyxNode* joint : joints) {
            KNyxCluster* cluster = KNyxCluster::Create(&scene, joint->GetName());
            cluster->SetLinkMode(KNyxCluster::eNormalize);
            cluster->SetLink(joint);
            cluster->SetTransformMatrix(node->GetGlobalFromDefaultTake());
            cluster->SetTransformLinkMatrix(joint->GetGlobalFromDefaultTake());
            for (int i = 0; i < 4; ++i)
                cluster->AddControlPointIndex(i, 1.0 / double(joints.size()));
            skin->AddCluster(cluster);
        }
        mesh->AddDeformer(skin);
    }

    std::mt19937 mRandom;
    // Bits of EMotionPart that the rig must do without.
    int mWithout;
    // Used only when eInheritTypes is among those bits; otherwise each node draws its own.
    ETransformInheritType mInheritType;
};

class RandomRigs : public Formats
{
protected:
    KNyxScene* Make(unsigned seed, int without, ETransformInheritType inheritType)
    {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        // The builder is needed only while it runs; what it made stays in the scene.
        KRig(*scene, seed, without, inheritType);
        return scene;
    }
};

TEST_F(RandomRigs, MoveAlikeInFiles)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Import|AdvOptGrp|FileFormat|Pelmo_vts|Filter", false);
    // clang-format off
    const struct
    {
        const KFormat& format;
        // Shapes the rig and the samples alike. Version5 has 4 + 1 + 2 = 7: whole frames, no
        // limits and one inherit type, but still the points of the skin.
        int without;
        ETransformInheritType inheritType = eRrSs;
        bool mergesLayers = false;
    } rows[] = {
        {kFormats[0], eFractions}, // layers become samples
        {kFormats[1], 0},
        {kFormats[1], eFractions, eRrSs, true},
        {kFormats[2], eFractions | eLimits | eInheritTypes}, // it tells that inactive limits get lost
        {kFormats[3], eFractions | eInheritTypes, eRSrs},
        {kFormats[4], eFractions | eInheritTypes | eSkins, eRSrs},
    };
    // clang-format on
    for (unsigned seed = 0; seed < 8; ++seed) {
        for (const auto& [format, without, inheritType, mergesLayers] : rows) {
            // The settings outlive the row, so each row sets its own value.
            settings.SetBoolProp("Import|AdvOptGrp|FileFormat|Nyx|Merge_Layer_and_Timewarp", mergesLayers);
            KNyxScene* scene = Make(seed, without, inheritType);
            const auto before = KRig::Look(*scene, without);
            const KTemporaryFolder folder;
            const auto after = KRig::Look(*Carry(scene, format, folder), without);
            for (const auto& [part, numbers] : before) {
                // A part that is gone from the copy counts as an empty list, which fails by its
                // length instead of reading past the end of the map.
                const auto read = after.find(part);
                EXPECT_THAT(read == after.end() ? std::vector<double>() : read->second,
                            testing::Pointwise(testing::DoubleNear(0.02), numbers))
                    << "seed " << seed << ", " << format.name << ", " << part;
            }
        }
    }
}

TEST_F(RandomRigs, HoldAPoseWhoseKeysAreGone)
{
    // Three ways to a curve without keys that still holds 8: reducing equal keys, deleting them
    // all, and copying a curve that had only a value.
    const std::function<void(KFCurve&)> removals[] = {
        [](KFCurve& curve) { KFCurveFilterConstantKeyReducer().Apply(curve); },
        [](KFCurve& curve) { curve.Delete(0, curve.KeyGetCount() - 1); },
        [](KFCurve& curve) {
            KFCurve still;
            still.SetValue(8);
            curve.CopyFrom(still);
        }};
    for (int i = 0; i < 15; ++i) {
        // Fifteen turns are five formats with three removals each; the two formats after these
        // hold no motion.
        const KFormat& format = kFormats[i / 3];
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        scene->SetCurrentTake("walk");
        // The default is 2 and the curve says 8, so a copy that falls back to the default shows at
        // once.
        KNyxNode* node = AddNode(scene->GetRootNode(), "held", nullptr, {0, 2, 0}, {0, 0, 0});
        KFCurve* curve = node->LclTranslation.GetKFCurveNode(true)->Get(1)->FCurveGet();
        AddKeys(curve, 8, 8);
        removals[i % 3](*curve);
        EXPECT_EQ(curve->KeyGetCount(), 0);

        const KTemporaryFolder folders[2];
        // The second trip starts from what the reader made, so the held value must be in a form
        // that the writer finds again.
        KNyxScene* copy = Carry(Carry(scene, format, folders[0]), format, folders[1]);
        const KStacksAsTakes takes(*copy);
        // The last node of the walk is taken, whatever the format has called it or put above it.
        for (KNyxNodeWalk walk(*copy->GetRootNode()); KNyxNode* next = walk.Next();)
            node = next;
        EXPECT_NEAR(node->GetGlobalFromCurrentTake(0).GetT()[1], 8, 1e-4) << format.name;
    }
}

TEST_F(RandomRigs, KeepTheirPointsInEdits)
{
    auto forEachChannel = [](KNyxScene& scene, auto edit) {
        for (KNyxNodeWalk walk(*scene.GetRootNode()); KNyxNode* node = walk.Next();) {
            for (auto* property : {&node->LclTranslation, &node->LclRotation, &node->LclScaling}) {
                // A property without a curve node is passed over; none is created for the edit.
                if (KFCurveNode* channel = property->GetKFCurveNode())
                    edit(*channel);
            }
        }
    };
    const struct
    {
        const char* name;
        std::function<void(KNyxScene& scene)> edit;
        int without = 0;
    } edits[] = {
        {"pivots reset",
         [](KNyxScene& scene) { scene.GetRootNode()->ResetPivotSetAndConvertAnimation(30, false, true); }},
        {"pivots centred",
         [](KNyxScene& scene) { scene.GetRootNode()->ResetPivotSetAndConvertAnimation(30, false, false); },
         eInheritTypes},
        {"unit",
         [](KNyxScene& scene) {
             // There and back again: the points are compared as plain numbers, so only the pair of
             // conversions may leave them as they were.
             KNyxSystemUnit::m.ConvertScene(&scene);
             KNyxSystemUnit::cm.ConvertScene(&scene);
         }},
        {"axes",
         [](KNyxScene& scene) {
             KNyxAxisSystem::DirectX.ConvertScene(&scene);
             KNyxAxisSystem::OpenGL.ConvertScene(&scene);
         }},
        {"keys reduced",
         [&](KNyxScene& scene) {
             KFCurveFilterConstantKeyReducer reducer;
             reducer.SetRotationThreshold(1e-5);
             reducer.SetScalingThreshold(1e-5);
             forEachChannel(scene, [&](KFCurveNode& channel) { reducer.Apply(channel, true); });
         }},
        {"plotted",
         [&](KNyxScene& scene) {
             const KTime frame = KTime::kTicksPerSecond / 30;
             forEachChannel(scene, [&](KFCurveNode& channel) {
                 // The plot reaches frame 60, past the last sample at frame 49, in steps of half a
                 // frame, so that each sample falls on a plotted key.
                 KFCurve_PlotInLayers(&channel, nullptr, 0, ePlotReplacesCurves | ePlotResetsLayers, 0,
                                      frame * 60, frame / 2); // what the time warps ask for
             });
         },
         eLimits},
    };
    for (unsigned seed = 0; seed < 8; ++seed) {
        for (const auto& [name, edit, without] : edits) {
            KNyxScene* scene = Make(seed, without, eRSrs);
            // The edit works in place, so the points are copied out first. Only the points are
            // compared, as pivots and axes may change the matrices of the joints, and only on
            // whole frames, whatever the rig does without.
            const std::vector<double> points = KRig::Look(*scene, eFractions)["points"];
            edit(*scene);
            EXPECT_THAT(KRig::Look(*scene, eFractions)["points"],
                        testing::Pointwise(testing::DoubleNear(5e-3), points))
                << "seed " << seed << ", " << name;
        }
    }
}

} // namespace

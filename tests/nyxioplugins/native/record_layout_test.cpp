/*
 * Writes one object at a time as a binary record and compares the names, order and value types
 * found in it with a string. Expect drives this: it writes through the object's kind, then lets
 * Describe walk the reopened block while Find looks up each name in the bytes that WithFile has
 * left in mBytes. mLayout chooses both the file version and the kind, so a test of version 6 sets
 * it before its first Expect. The values themselves are not compared.
 */
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/meshes/subdiv.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/constraints/constraint_parent.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "tests/nyxioplugins/native/record_fixture.h"

#include <map>

/// What other programs rely on and a way there and back cannot show: the names of the records, their order
/// and the types of their values.
class RecordLayout : public RecordTest
{
protected:
    /// "Step:II Points:d Layer:I{Version:I}", with the first record of each name and without properties.
    std::string Describe(KNyx& file, size_t begin) const
    {
        // The key is where a record's name stands in the bytes, so the text follows the order in
        // the file, whatever order the fields are listed in. Names that repeat get the same key
        // and appear once.
        std::map<size_t, std::string> records; // by their places in the file
        for (int i = 0; i < file.FieldGetCount(); ++i) {
            const std::string name = file.FieldGetName(i);
            // Skipped names must not reach FieldReadBegin, since continue also passes by the
            // FieldReadEnd that would close them.
            if (name.starts_with("Properties") || name == "ObjectFlags" || !file.FieldReadBegin(name.c_str()))
                continue;
            const size_t place = Find(name, begin);
            std::string& text = records[place] = name + ":";
            // FieldReadC is called just to move on to the next value; its result is dropped. Each
            // value adds one letter, so three doubles in a row give DDD, while a whole array of
            // them gives a single d.
            for (; file.FieldReadGetRemain() > 0; file.FieldReadC())
                text += file.FieldReadGetType();
            if (file.FieldReadBlockBegin()) {
                // The search for the inner names starts at this record, so the Version inside
                // Layer is not mistaken for one in an earlier block.
                text += "{" + Describe(file, place) + "}";
                file.FieldReadBlockEnd();
            }
            file.FieldReadEnd();
        }
        std::string text;
        for (const auto& [place, record] : records)
            text += (text.empty() ? "" : " ") + record;
        return text;
    }

    // In the binary form a name follows a byte with its length. Searching for both keeps Type,
    // sought with a 4 before it, from matching the end of PatchType, where an h comes before it.
    // The text form has no such byte, so Expect has to write the binary one.
    size_t Find(const std::string& name, size_t begin) const
    {
        return std::string_view(mBytes.data(), mBytes.size()).find(char(name.size()) + name, begin);
    }

    // The block called Object gives Find a place to start from and keeps the file's header out of
    // the description. The kind is used without a check, so the object's class needs one in the
    // current layout.
    void Expect(KNyxObject* object, const std::string& layout)
    {
        auto write = [&](KRecordWriter& out) {
            auto block = out.OpenBlock("Object");
            FindObjectKind(object->GetRuntimeClassId(), mLayout)->body->write(out, *object);
        };
        WithFile(true, write, [&](KRecordReader& in) {
            auto block = in.OpenBlock("Object");
            EXPECT_EQ(Describe(in.GetFile(), Find("Object", 0)), layout);
        });
    }

    // Puts the attribute on a node of the scene, which can decide what is written: the camera
    // below that has no node gets an empty record.
    template <class T>
    T* MakeOnNode()
    {
        T* attribute = T::Create(mScene, "");
        KNyxNode::Create(mScene, "")->SetNodeAttribute(attribute);
        return attribute;
    }
};

TEST_F(RecordLayout, OfNodesAndTheirAttributes)
{
    KNyxNode* node = KNyxNode::Create(mScene, "");
    node->SetVisibility(false);
    Expect(node, "Version:I MultiLayer:I MultiTake:I Hidden:S Shading:C Culling:S");
    Expect(MakeOnNode<KNyxCamera>(), "TypeFlags:S GeometryVersion:I Position:DDD Up:DDD LookAt:DDD "
                                     "ShowInfoOnMoving:I ShowAudio:I AudioColor:DDD CameraOrthoZoom:D");
    Expect(KNyxCamera::Create(mScene, ""), "");
    Expect(MakeOnNode<KNyxCameraSwitcher>(), "Version:I Name:S CameraId:I CameraName:I CameraIndexName:");
    Expect(MakeOnNode<KNyxLight>(), "TypeFlags:S GeometryVersion:I");
    KNyxPose* pose = KNyxPose::Create(mScene, "");
    pose->SetIsBindPose(false);
    pose->Add(node, KNyxMatrix());
    // A node is referred to by a number (L) here and by a string (S) in version 6.
    Expect(pose, "Type:S Version:I NbPoseNodes:I PoseNode:{Node:L Matrix:d Local:I}");
}

TEST_F(RecordLayout, OfGeometries)
{
    KNyxMesh* mesh = MakeOnNode<KNyxMesh>();
    mesh->InitControlPoints(3);
    mesh->InitNormals();
    // ~2 is -3: the complement marks the last corner of a polygon, so this is one triangle.
    const int corners[] = {0, 1, ~2};
    mesh->SetPolygons(corners);
    mesh->BuildMeshEdgeArray();
    auto* textures = KNyxLayerElementTexture::Create(mesh, "");
    textures->GetIndexArray().Add(-1);
    mesh->GetLayer(0)->SetTextures(KNyxLayerElement::eDiffuseTextures, textures);
    mesh->AddShape(KNyxShape::Create(mManager, ""), "shape");
    // Both layer elements begin with these records. LayerElement inside Layer shows up once
    // however many there are, because they share a name.
    const std::string element = ":I{Version:I Name:S MappingInformationType:S ReferenceInformationType:S ";
    Expect(mesh, "Vertices:d PolygonVertexIndex:i Edges:i GeometryVersion:I LayerElementNormal" + element +
                     "Normals:d} LayerElementTexture" + element + "BlendMode:S TextureAlpha:D TextureId:i} " +
                     "Layer:I{Version:I LayerElement:{Type:S TypedIndex:I}} "
                     "Shape:S{Indexes:i Vertices:d Normals:d}");

    KNyxNurb* nurb = KNyxNurb::Create(mScene, "");
    nurb->InitControlPoints(2, KNyxNurb::eOpen, 2, KNyxNurb::eOpen);
    Expect(nurb, "NurbVersion:I SurfaceDisplay:III NurbOrder:II Dimensions:II Step:II Form:SS Points:d "
                 "MultiplicityU:i MultiplicityV:i KnotVectorU:d KnotVectorV:d GeometryVersion:I");
    KNyxNurbsSurface* surface = KNyxNurbsSurface::Create(mScene, "");
    surface->InitControlPoints(2, KNyxNurb::eOpen, 2, KNyxNurb::eOpen);
    Expect(surface,
           "Type:S NurbsSurfaceVersion:I SurfaceDisplay:III NurbsSurfaceOrder:II Dimensions:II Step:II "
           "Form:SS Points:d KnotVectorU:d KnotVectorV:d GeometryVersion:I FlipNormals:I");
    KNyxPatch* patch = KNyxPatch::Create(mScene, "");
    patch->InitControlPoints(2, KNyxPatch::eLinear, 2, KNyxPatch::eLinear);
    Expect(patch, "PatchVersion:I SurfaceDisplay:III PatchType:SS Dimensions:II Step:II Closed:II UCapped:II "
                  "VCapped:II Points:d GeometryVersion:I");
    KNyxNurbsCurve* curve = KNyxNurbsCurve::Create(mScene, "");
    curve->InitControlPoints(2, KNyxNurbsCurve::eOpen);
    Expect(curve,
           "GeometryVersion:I Type:S NurbsCurveVersion:I Order:I Dimension:I Form:S Rational:I Points:d "
           "KnotVector:d");
}

TEST_F(RecordLayout, OfRigs)
{
    // The spelling Link_DeformAcuracy is the name in the file; correcting it here alone makes the
    // test fail.
    Expect(KNyxSkin::Create(mScene, ""), "Version:I Link_DeformAcuracy:D");
    KNyxCluster* cluster = KNyxCluster::Create(mScene, "");
    cluster->AddControlPointIndex(0, 1);
    cluster->SetAssociateModel(KNyxNode::Create(mScene, ""));
    // A default matrix still counts as set: TransformParent is expected here, while the untouched
    // cluster in OfVersion6 has neither it nor AssociateModel.
    cluster->SetTransformParentMatrix({});
    Expect(cluster, "Version:I Mode:S UserData:SS Indexes:i Weights:d Transform:d TransformLink:d "
                    "AssociateModel:{Transform:d} TransformParent:d");
    KNyxGeometryWeightedMap* map = KNyxGeometryWeightedMap::Create(mScene, "");
    auto* mapping = new KNyxWeightedMapping(1, 1);
    // Becomes IIID in IndexMapping: source 0, one relation, then destination 0 and its weight 1.
    mapping->Add(0, 0, 1);
    map->SetValues(mapping);
    Expect(map, "Version:I SourceCount:I DestinationCount:I IndexMapping:IIID");

    KNyxCharacter* character = KNyxCharacter::Create(mScene, "");
    // A template name is enough for a LINK in the BASE group, even without a node, and the flag
    // set next adds ROTATIONSPACE to it. Groups without links are still written, as empty blocks.
    character->EditCharacterLink(eCharacterHips)->mTemplateName = "hips";
    character->EditCharacterLink(eCharacterHips)->mHasRotationSpace = true;
    Expect(character,
           "Type:S MultiLayer:I CHARACTERIZE:I LOCK_XFORM:I LOCK_PICK:I REFERENCE:{} LEFT_FLOOR:{} "
           "RIGHT_FLOOR:{} "
           "LEFT_HANDFLOOR:{} RIGHT_HANDFLOOR:{} BASE:{LINK:S{NAME:S TOFFSETX:D TOFFSETY:D TOFFSETZ:D "
           "ROFFSETX:D "
           "ROFFSETY:D ROFFSETZ:D SOFFSETX:D SOFFSETY:D SOFFSETZ:D PARENTROFFSETX:D PARENTROFFSETY:D "
           "PARENTROFFSETZ:D ROTATIONSPACE:{PRE:DDD POST:DDD AXISLEN:D ORDER:I XMINENABLE:I YMINENABLE:I "
           "ZMINENABLE:I XMAXENABLE:I YMAXENABLE:I ZMAXENABLE:I MIN:DDD MAX:DDD}}} AUXILIARY:{} SPINE:{} "
           "NECK:{} "
           "ROLL:{} SPECIAL:{} LEFTHAND:{} RIGHTHAND:{} LEFTFOOT:{} RIGHTFOOT:{} PROPS:{}");
}

TEST_F(RecordLayout, OfShading)
{
    Expect(KNyxSurfacePhong::Create(mScene, ""), "Version:I ShadingModel:S MultiLayer:I");
    Expect(KNyxTexture::Create(mScene, ""),
           "Type:S Version:I TextureName:S Media:S FileName:S RelativeFilename:S ModelUVTranslation:DD "
           "ModelUVScaling:DD Texture_Alpha_Source:S Cropping:IIII");
    // With no textures there are no blend modes to list, but the record is still written, without
    // values.
    Expect(KNyxLayeredTexture::Create(mScene, ""), "LayeredTexture:I BlendModes:");
    Expect(KNyxVideo::Create(mScene, ""), "Type:S UseMipMap:I Filename:S RelativeFilename:S");
    KNyxBindingTable* table = KNyxBindingTable::Create(mScene, "");
    table->AddNewEntry();
    Expect(table, "Version:I Entry:SSSS");
}

TEST_F(RecordLayout, OfVersion6)
{
    mLayout = eVersion6;
    const std::string model = "Version:I MultiLayer:I MultiTake:I Shading:C Culling:S";
    Expect(KNyxNode::Create(mScene, ""), model + " TypeFlags:S");
    // In this layout the light and the mesh are written into the record of their node, so the node
    // is what gets described. The curve's node has nothing beyond the common part, not even
    // TypeFlags.
    Expect(MakeOnNode<KNyxLight>()->GetNode(), model + " TypeFlags:S GeometryVersion:I NodeAttributeName:S");
    Expect(MakeOnNode<KNyxNurbsCurve>()->GetNode(), model);
    KNyxMesh* mesh = MakeOnNode<KNyxMesh>();
    // One control point gives three separate doubles (DDD) in this layout, where version 7 has one
    // array (d). The matrices below differ in the same way.
    mesh->InitControlPoints(1);
    mesh->SetMeshSmoothness(KNyxMesh::MeshSmoothness(2));
    Expect(mesh->GetNode(),
           model +
               " Smoothness:I PreviewDivisionLevels:I Vertices:DDD GeometryVersion:I NodeAttributeName:S");
    Expect(KNyxSubdiv::Create(mScene, ""), "GeometryVersion:I LevelCount:I CurrentLevel:I Smoothness:I");

    const std::string matrix(16, 'D');
    Expect(KNyxCluster::Create(mScene, ""),
           "Version:I Mode:S UserData:SS Indexes: Weights: Transform:" + matrix + " TransformLink:" + matrix);
    KNyxPose* pose = KNyxPose::Create(mScene, "");
    pose->SetIsBindPose(true);
    pose->Add(mesh->GetNode(), KNyxMatrix());
    Expect(pose, "Type:S Version:I NbPoseNodes:I PoseNode:{Node:S Matrix:" + matrix + "}");
    KNyxConstraintParent* parent = KNyxConstraintParent::Create(mScene, "");
    Expect(parent, "Type:S MultiLayer:I");
    // The offsets come with the sources: without one the record stops after MultiLayer, with one
    // it has nine doubles.
    parent->AddConstraintSource(mesh->GetNode(), 100);
    Expect(parent, "Type:S MultiLayer:I Version:I Offset:DDDDDDDDD");
}

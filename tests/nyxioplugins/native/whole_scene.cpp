/*
 * Builds a scene with many kinds of objects, properties and connections, whose values are picked
 * so that a lost or swapped one can be told. Each entry of kParts is a function that adds one
 * group to the scene it is given, and MakeWholeScene runs them in the order of the table on one
 * new scene. The parts share that scene and the folder for media files, but none looks up what
 * another has made, so GetSceneParts can hand them out singly. Small helpers create nodes, meshes
 * and curves, and Vary shifts the properties that a part does not set by hand.
 */
#include "tests/nyxioplugins/native/whole_scene.h"

#include "nyxfilesdk/nyxsdk.h"

#include <fstream>

namespace nyxsdk_cm_infra
{
namespace
{

using Element = KNyxLayerElement;
using KVector3 = nyxVectorTemplate3<double>;

/// Gives each plain property another value than it has, but for those that are named.
template <class T>
T* Vary(T* object, std::initializer_list<std::string_view> kept = {})
{
    // Counts the properties that are neither skipped nor kept, also those whose type the switch
    // leaves alone. The values depend on it, so neighbours of one type differ: the first vector
    // may be (1/256, 0.25, 255/256), the next (2/256, 0.25, 254/256).
    int number = 0;
    for (KNyxProperty property = object->GetFirstProperty(); property.IsValid();
         property = object->GetNextProperty(property)) {
        if (property.GetFlag(eFlagNotSaved) || std::ranges::count(kept, std::string_view(property.GetName())))
            continue;
        // A multiple of 1/256 is exact in binary, as float and as double.
        const double step = ++number / 256.0;
        switch (property.GetPropertyDataType().GetType()) {
        case eBool:
            property.Set(!property.Get<bool>());
            break;
        case eInteger:
            property.Set(property.Get<int>() + 1);
            break;
        case eEnum:
            // Wraps around at the last item: with three items, 2 becomes 0. The lower bound of 2
            // avoids a division by zero for an enumeration without items, and lets a single 0
            // still turn into 1.
            property.Set((property.Get<int>() + 1) % std::max(property.GetEnumCount(), 2));
            break;
        case eFloat:
        case eNumber:
            property.Set(property.Get<double>() + step);
            break;
        case eVector:
            property.Set(KVector3(step, 0.25, 1 - step));
            break;
        case eKString:
            property.Set(KString("text ") + number);
            break;
        case eTime:
            property.Set(KTime(1000 * number));
            break;
        default:
            break;
        }
    }
    // Handing the object back lets callers vary it in the middle of an expression. Setters called
    // on the result run later, so their values win over those from here.
    return object;
}

/// Below the root node.
KNyxNode* AddNode(KNyxScene& scene, const KString& name, KNyxNodeAttribute* attribute = nullptr)
{
    KNyxNode* node = KNyxNode::Create(&scene, name);
    scene.GetRootNode()->AddChild(node);
    // Without an attribute the node stays a bare one, as the bones and the constrained nodes below
    // are.
    if (attribute)
        node->SetNodeAttribute(attribute);
    return node;
}

/// On a node of its own.
template <class T>
T* AddAttribute(KNyxScene& scene, const KString& name)
{
    // The attribute and its node get the same name. The attribute is what comes back; its node is
    // had through GetNode().
    T* attribute = T::Create(&scene, name);
    AddNode(scene, name, attribute);
    return attribute;
}

// Puts the points on a parabola, so that no two are alike: point 2 is at (2, -1, 0.5). The loop
// runs over the points that exist, so InitControlPoints must have been called before.
void SetPoints(KNyxGeometryBase& geometry, double weight)
{
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
        geometry.GetControlPoints()[i].Set(i, -0.25 * i * i, 0.5, weight);
}

/// A triangle and a quadrangle over five points.
KNyxMesh* AddMesh(KNyxScene& scene, const char* name)
{
    auto* mesh = AddAttribute<KNyxMesh>(scene, name);
    mesh->InitControlPoints(5);
    SetPoints(*mesh, 0);
    // The complement marks the last corner of a polygon, so this reads as 0, 1, 2 and 2, 1, 3, 4.
    // These are seven corners and, as side 1-2 is shared, six edges; the lists in AddLayers are as
    // long as these counts.
    const int corners[] = {0, 1, ~2, 2, 1, 3, ~4};
    mesh->SetPolygons(corners);
    return mesh;
}

// The seed goes into the first translation and, tenfold, into the first rotation, so that matrices
// can be told apart: 2 gives a translation of (2, 2, 3) and a rotation of (20, 20, 30).
KNyxXMatrix MakeMatrix(double seed)
{
    KNyxXMatrix matrix;
    matrix.SetTRS({seed, 2, 3}, {10 * seed, 20, 30}, {1, 2, 4});
    return matrix;
}

// Makes a picture of 3 by 2 pixels with four bytes each, which is 24 bytes.
KNyxThumbnail* MakeThumbnail(KNyxSdkManager* manager, const char* name)
{
    KNyxThumbnail* thumbnail = KNyxThumbnail::Create(manager, name);
    thumbnail->SetDataFormat(KNyxThumbnail::eRGBA);
    thumbnail->CustomWidth.Set(3);
    thumbnail->CustomHeight.Set(2);
    thumbnail->SetSize(KNyxThumbnail::eCustomSize);
    // The pointer carries no length, so format and size are set before it. The literal must hold
    // at least 24 bytes; the zero in its middle shows whether the image is treated as text, and
    // 0xff whether bytes keep their upper bit.
    thumbnail->SetThumbnailImage(reinterpret_cast<const unsigned char*>("all of 24 bytes\0of \xffimage"));
    return thumbnail;
}

// Writes a small file whose content depends on its name, and returns its path. The folder must
// exist already, since a stream creates none.
KString MakeFile(const std::string& folder, const char* name)
{
    const std::string path = folder + "/" + name;
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // anybody gets the path.
    std::ofstream(path) << "the bytes of " << name;
    return path.c_str();
}

// The parts

template <class T>
KNyxValueList<T> MakeList(std::initializer_list<T> items)
{
    KNyxValueList<T> list;
    for (const T& item : items)
        list.Add(item);
    return list;
}

// Covers the property types with values at the edges of what they hold, then the ways in which
// objects and properties can be connected. All of it hangs on one generic node, apart from the
// sources of the connections.
void AddProperties(KNyxScene& scene, const std::string&)
{
    using KVector4 = nyxVectorTemplate4<double>;
    KNyxObject* object = KNyxGenericNode::Create(&scene, "values");
    object->SetObjectFlags(object->GetObjectFlags() | 0x40);
    // Sets the value before the caller adds limits or further flags, and returns the property for
    // that.
    auto add = [&](const char* name, const KNyxDataType& type, const auto& value) {
        KNyxProperty property = KNyxProperty::Create(object, name, type);
        property.ModifyFlag(eFlagUserDefined, true);
        property.Set(value);
        return property;
    };
    // Many of these do not survive a detour through a wrong type: 200 does not fit a signed byte,
    // 60000 a signed short, 4000000000 a signed 32-bit integer, and -(2^60) - 1 has more digits
    // than a double keeps.
    for (KNyxProperty number :
         {add("byte", DTByte, (signed char)(-5)), add("ubyte", DTUByte, (unsigned char)(200)),
          add("short", DTShort, short(-3000)), add("ushort", DTUShort, (unsigned short)(60000)),
          add("uint", DTUInteger, 4000000000u), add("long", DTLongLong, -(1LL << 60) - 1),
          add("ulong", DTULongLong, ~0ULL), add("half", DTHalfFloat, nyxHalfFloat(0.5f)),
          add("int", DTInteger, -7), add("double", DTDouble, 0.1)}) {
        number.ModifyFlag(eFlagAnimatable, true);
        // Some of the values, such as -5 and 60000, lie outside these limits on purpose of the
        // data: limits and value are two separate things to carry.
        number.SetLimits(2, 100);
    }
    add("bool", DTBool, true).ModifyFlag(eFlagBit13, true);
    add("float", DTFloat, 0.1f).ModifyFlag(eFlagBit14, true);
    add("third", DTDouble, 1 / 3.0);
    // Too small for a float, where it would become zero.
    add("tiny", DTDouble, -1e-300);
    // NAN is unequal even to itself, so a plain comparison of the values cannot confirm this one.
    add("endless", DTDouble3, KVector3(HUGE_VAL, -HUGE_VAL, NAN));
    add("escapes", DTString, KString(" & \\ \t\r "));
    add("vector2", DTDouble2, nyxVectorTemplate2<double>(1, 2));
    add("vector", DTTranslation, KVector3(1, 2, 3));
    add("vector4", DTDouble4, KVector4(1, 2, 3, 4));
    add("matrix", DTDouble44,
        nyxVectorTemplate4<KVector4>(KVector4(1), KVector4(2), KVector4(3, 4, 5, 6), KVector4(7)));
    // Holds the signs that a text format needs for itself, namely colons, quotes, a comma, braces
    // and a line break, and a letter of two bytes in UTF-8.
    add("text", DTString, KString("a::b \"c\", {d};\n\xc3\xa4"));
    add("time", DTTime, KTime(-123456789012345));
    // The length is given, because the first byte is a zero and would end a string.
    add("blob", DTBlob, nyxBlob("\0\1\xff", 3));
    add("distance", DTDistance, nyxDistance(2.5, "mm"));
    add("date", DTDateTime, nyxDateTime(31, 12, 2009, 23, 59, 59, 999));
    add("uri", DTBaseURI, nyxURI("2nd.tif|3rd.tif"));
    add("texts", DTStringList, MakeList<KString>({"one", ""}));
    add("colors", DTColor3List, MakeList<KVector3>({{1, 0, 0.5}, {0, 1, 0}}));
    add("colors4", DTColor4List, MakeList<KVector4>({{1, 0, 0.5, 0.25}}));
    add("scalars", DTScalarList, MakeList({0.5, -2.0}));
    add("integers", DTIntegerList, MakeList({7, -1})).AddEnumValue("low");
    KNyxProperty choice = add("choice", DTEnum, 0);
    for (const char* item : {"red", "green", "blue"})
        choice.AddEnumValue(item);
    // Chosen after the items have been added, as 2 has no item to stand for before that.
    choice.Set(2);
    // A property below another property. It does not go through add, so unlike the others it is
    // not marked as user defined here.
    KNyxProperty inner =
        KNyxProperty::Create(KNyxProperty::Create(object, "group", DTCompound), "inner", DTInteger);
    inner.Set(4);

    // Every kind of connection
    KNyxProperty link = KNyxProperty::Create(object, "link", DTReference);
    KNyxObject* other = KNyxObjectMetaData::Create(&scene, "note");
    KNyxProperty weight = KNyxProperty::Create(other, "weight", DTDouble);
    // The link gets two objects as sources. After it come a property as the source of a property,
    // a property as the source of an object, and the scene itself as the source of a property.
    link.ConnectSrcObject(other);
    link.ConnectSrcObject(KNyxGenericNode::Create(&scene, "second source"));
    inner.ConnectSrcProperty(weight);
    other->ConnectSrcProperty(choice);
    weight.ConnectSrcObject(&scene);
}

void AddNodes(KNyxScene& scene, const std::string&)
{
    // The arm has no attribute, so the index of its default attribute is left as it is.
    KNyxNode* arm = Vary(AddNode(scene, "arm"), {"DefaultAttributeIndex"});
    // Vary has changed the properties alone; this takes the pivots and limits from them, so that
    // both tell the same.
    arm->UpdatePivotsAndLimitsFromProperties();
    arm->SetShadingMode(KNyxNode::eShadingT);
    arm->SetMultiLayer(true);
    arm->mCullingType = KNyxNode::eCullingOnCW;
    for (const char* name : {"thumb", "ns:index", "a \"quoted\" name"})
        arm->AddChild(KNyxNode::Create(&scene, name));
    arm->GetChild(0)->SetVisibility(false);
    // The two siblings refer to each other's level of the tree and to their parent, by links that
    // are not those of the hierarchy.
    arm->GetChild(1)->SetTarget(arm->GetChild(0));
    arm->GetChild(1)->SetTargetUp(arm);
    // Belongs to the scene but is added to no parent, so a walk from the root node does not meet
    // it.
    KNyxNode::Create(&scene, "in no hierarchy");
    AddNode(scene, "two::colons");
    AddNode(scene, "");

    for (bool isBindPose : {true, false}) {
        KNyxPose* pose = KNyxPose::Create(&scene, isBindPose ? "bound" : "at rest");
        pose->SetIsBindPose(isBindPose);
        // The child is entered before its parent, and the last argument is true just in the pose
        // that is no bind pose, so the two poses differ in more than name and kind.
        pose->Add(arm->GetChild(1), MakeMatrix(1), !isBindPose);
        pose->Add(arm, MakeMatrix(2));
    }
}

// Adds the attributes that are not geometry, along with the textures and videos that a camera and
// a light refer to. The media files are written to the folder, and each video gets both a full and
// a relative name.
void AddAttributes(KNyxScene& scene, const std::string& folder)
{
    KNyxNode* twice = Vary(AddAttribute<KNyxNull>(scene, "null"))->GetNode();
    // A second attribute on the same node; the next line does the reverse and puts one attribute
    // on two nodes.
    twice->AddNodeAttribute(Vary(KNyxOpticalReference::Create(&scene, "optical")));
    AddNode(scene, "shares its null", twice->GetNodeAttribute());
    KNyxTexture* sky = KNyxTexture::Create(&scene, "sky");
    // Has the same name as the texture, so the name alone does not tell the two objects apart.
    KNyxVideo* clouds = KNyxVideo::Create(&scene, "sky");
    clouds->SetFileName(MakeFile(folder, "sky.png"));
    clouds->SetRelativeFileName("sky.png");
    sky->ConnectSrcObject(clouds);
    Vary(AddAttribute<KNyxCamera>(scene, "camera"))->BackgroundTexture.ConnectSrcObject(sky);
    KNyxLight* light = Vary(AddAttribute<KNyxLight>(scene, "light"));
    KNyxVideo* gobo = KNyxVideo::Create(&scene, "gobo");
    light->GetNode()->ConnectSrcObject(gobo);
    gobo->SetFileName(MakeFile(folder, "gobo.png")); // the light's, too
    gobo->SetRelativeFileName("gobo.png");
    for (auto type :
         {KNyxMarker::eStandard, KNyxMarker::eOptical, KNyxMarker::eEffectorFK, KNyxMarker::eEffectorIK}) {
        auto* marker = AddAttribute<KNyxMarker>(scene, KString("marker ") + int(type));
        // The type is set before Vary, which then starts from the marker as it is with that type.
        // The joints below go the same way.
        marker->SetType(type);
        Vary(marker);
    }
    for (auto type :
         {KNyxSkeleton::eRoot, KNyxSkeleton::eLimb, KNyxSkeleton::eLimbNode, KNyxSkeleton::eEffector}) {
        auto* joint = AddAttribute<KNyxSkeleton>(scene, KString("joint ") + int(type));
        joint->SetSkeletonType(type);
        Vary(joint);
    }
    auto* levels = Vary(AddAttribute<KNyxLodGroup>(scene, "levels"));
    // One threshold parts the distances into two ranges, and the two display levels match them.
    levels->AddThreshold(nyxDistance(12, "m"));
    levels->AddDisplayLevel(KNyxLodGroup::eDisplayAlways);
    levels->AddDisplayLevel(KNyxLodGroup::eDisplayNever);
}

/// Gives an element modes, values and indices.
template <class T, class Value = int>
T* Fill(T* element, Element::EMappingMode mapping, std::initializer_list<Value> values,
        std::initializer_list<int> indices = {})
{
    element->SetMappingMode(mapping);
    element->SetReferenceMode(!indices.size() ? Element::eDirect
                              : values.size() ? Element::eIndexToDirect
                                              : Element::eIndex);
    for (const Value& value : values)
        element->GetDirectArray().Add(value);
    for (int index : indices)
        element->GetIndexArray().Add(index);
    return element;
}

// Builds a table with four columns of different types and two rows. The second row gets values,
// and the indices 1 and 0 give that row to the triangle and the first row to the quadrangle.
void AddUserData(KNyxMesh& mesh, KNyxLayer& layer)
{
    KArrayTemplate<KNyxDataType> types;
    KArrayTemplate<const char*> names;
    for (const KNyxDataType* type : {&DTBool, &DTInteger, &DTFloat, &DTDouble}) {
        types.Add(*type);
        names.Add(type->GetName());
    }
    auto* data = KNyxLayerElementUserData::Create(&mesh, "data", 12, types, names);
    data->ResizeAllDirectArrays(2);
    auto set = [&]<class T>(int column, T value) {
        // The array comes as an untyped pointer, so T must be the very type of the column. That is
        // why the calls below pass 0.1f for the float and 0.2 for the double.
        static_cast<KNyxLayerElementArrayTemplate<T>*>(data->GetDirectArrayVoid(column))->SetAt(1, value);
    };
    set(0, true);
    set(1, -3);
    set(2, 0.1f);
    set(3, 0.2);
    data->SetMappingMode(Element::eByPolygon);
    data->SetReferenceMode(Element::eIndexToDirect);
    data->GetIndexArray().Add(1);
    data->GetIndexArray().Add(0);
    layer.SetUserData(data);
}

// Gives one mesh a layer with elements of many kinds and mappings, and a second layer with the
// texture channels. The length of each list follows from its mapping: seven corners, two polygons,
// five points, six edges, or one value for the whole mesh.
void AddLayers(KNyxScene& scene, const std::string&)
{
    using enum Element::EMappingMode;
    KNyxMesh* mesh = Vary(AddMesh(scene, "layered"));
    // The creases by edge further down need the edges, of which there are six.
    mesh->BuildMeshEdgeArray();
    // Both have length 1, as 0.6 and 0.8 squared add up to 1.
    const KNyxVector4 up(0, 1, 0, 0), ahead(0.6, 0, 0.8, 0);
    KNyxLayer& layer = *mesh->GetLayer(0);
    layer.SetNormals(Fill(KNyxLayerElementNormal::Create(mesh, "up::and::away"), eByPolygonVertex,
                          {up, ahead}, {0, 1, 0, 1, 0, 0, 1}));
    layer.SetBinormals(Fill(KNyxLayerElementBinormal::Create(mesh, "across"), eByPolygon, {ahead, up}));
    layer.SetTangents(Fill(KNyxLayerElementTangent::Create(mesh, "along"), eByPolygon, {ahead}, {0, 0}));
    layer.SetPolygonGroups(
        Fill(KNyxLayerElementPolygonGroup::Create(mesh, "groups"), eByPolygon, {}, {3, 7}));
    KNyxMesh* grouped = AddMesh(scene, "grouped");
    // On the first mesh these are the same groups that its layer element names; the second mesh
    // gets them by these calls alone.
    for (KNyxMesh* other : {mesh, grouped}) {
        other->SetPolygonGroup(0, 3);
        other->SetPolygonGroup(1, 7);
    }
    KNyxSurfacePhong* mirror = KNyxSurfacePhong::Create(&scene, "mirror");
    mirror->GetReflectionColor().Set({1, 1, 1});
    mirror->GetReflectionFactor().Set(0.25);
    grouped->GetNode()->AddMaterial(mirror);
    layer.SetVertexColors(Fill(KNyxLayerElementVertexColor::Create(mesh, "colors"), eByControlPoint,
                               {KNyxColor(1, 0, 0.5, 0.25), KNyxColor(0, 1, 0, 1)}, {0, 1, 1, 0, 1}));
    layer.SetUVs(Fill(KNyxLayerElementUV::Create(mesh, "map"), eByPolygonVertex,
                      {KNyxVector2(0.5, 1), KNyxVector2(0, 0.1)}, {0, 0, 1, 0, 1, 1, 0}));
    layer.SetSmoothing(Fill(KNyxLayerElementSmoothing::Create(mesh, "smooth"), eByPolygon, {1, 4}));
    layer.SetVisibility(Fill(KNyxLayerElementVisibility::Create(mesh, "seen"), eByPolygon, {false, true}));
    layer.SetEdgeCrease(
        Fill(KNyxLayerElementCrease::Create(mesh, "edges"), eByEdge, {0.5, 1.0, 0.0, 0.1, 0.2, 0.3}));
    layer.SetVertexCrease(
        Fill(KNyxLayerElementCrease::Create(mesh, "points"), eByControlPoint, {0.1, 0.0, 1.0, 0.0, 0.5}));
    AddUserData(*mesh, layer);

    KNyxNode* node = mesh->GetNode();
    node->AddMaterial(KNyxSurfaceLambert::Create(&scene, "front"));
    node->AddMaterial(KNyxSurfaceLambert::Create(&scene, "back"));
    // The value type is spelled out since the list of values is empty and the default of int would
    // not fit an array of materials. The indices give the triangle the material "back" and the
    // quadrangle "front", by the order in which the node got them.
    layer.SetMaterials(Fill<KNyxLayerElementMaterial, KNyxSurfaceMaterial*>(
        KNyxLayerElementMaterial::Create(mesh, "paint"), eByPolygon, {}, {1, 0}));
    layer.GetMaterials()->SetReferenceMode(Element::eIndexToDirect); // its values are those of the node

    // The second layer has every texture channel.
    KNyxLayer& second = *mesh->GetLayer(mesh->CreateLayer());
    second.SetNormals(Fill(KNyxLayerElementNormal::Create(mesh, "flat"), eAllSame, {up}));
    KNyxTexture* texture = KNyxTexture::Create(&scene, "decal");
    node->ConnectSrcObject(texture);
    // Goes through the channels by number. The number becomes the name, the first coordinate and
    // the alpha in 32nds, so that a channel that ends up in the place of another shows. The
    // texture is the same one throughout.
    for (int type = Element::eFirstTextureChannel; type < Element::eElementTypeCount; ++type) {
        const auto channel = Element::ELayerElementType(type);
        second.SetUVs(Fill(KNyxLayerElementUV::Create(mesh, KString(type)), eAllSame, {KNyxVector2(type, 1)}),
                      channel);
        auto* textures = Fill(KNyxLayerElementTexture::Create(mesh, KString(type)), eAllSame, {texture}, {0});
        textures->SetAlpha(type / 32.0);
        textures->SetBlendMode(KNyxLayerElementTexture::eModulate);
        second.SetTextures(channel, textures);
    }
}

// Puts shapes, a skin and a vertex cache on one mesh, and ties a second mesh to the first through
// a weighted map.
void AddDeformers(KNyxScene& scene, const std::string&)
{
    KNyxMesh* mesh = AddMesh(scene, "face");
    mesh->InitNormals();
    for (int i = 0; i < 5; ++i)
        mesh->GetNormals()->SetAt(i, {0, 1, 0, 0});
    // Each shape repeats the five points of the mesh and moves one of them from 0.5 to 2 in depth.
    // That point's normal also turns from Y to X. The weights follow from the point: 10 for the
    // smile and 40 for the frown.
    for (int point : {1, 4}) {
        const char* name = point == 1 ? "smile" : "frown";
        KNyxShape* shape = KNyxShape::Create(scene.GetNyxSdkManager(), name);
        shape->InitControlPoints(5);
        SetPoints(*shape, 0);
        shape->GetControlPoints()[point][2] = 2;
        shape->InitNormals();
        for (int i = 0; i < 5; ++i)
            shape->GetNormals()->SetAt(i, {double(i == point), double(i != point), 0, 0});
        mesh->AddShape(shape, name);
        mesh->SetDefaultShape(name, 10.0 * point);
    }

    KNyxSkin* skin = KNyxSkin::Create(&scene, "skin");
    skin->SetDeformAccuracy(75);
    mesh->AddDeformer(skin);
    for (auto mode : {KNyxCluster::eTotal1, KNyxCluster::eNormalize, KNyxCluster::eAdditive}) {
        KNyxCluster* cluster = KNyxCluster::Create(&scene, KString("cluster ") + int(mode));
        skin->AddCluster(cluster);
        cluster->SetLink(AddNode(scene, KString("bone ") + int(mode)));
        cluster->SetLinkMode(mode);
        cluster->AddControlPointIndex(3, 0.25);
        // The number of the mode serves as a point index too, so the second point depends on the
        // mode, next to point 3, which the clusters share.
        cluster->AddControlPointIndex(mode, 0.1);
        cluster->SetUserData("id", "data");
        cluster->SetTransformMatrix(MakeMatrix(1));
        cluster->SetTransformLinkMatrix(MakeMatrix(2));
    }
    // Index 2 is the cluster added last, the additive one. Just this one gets an associate model,
    // with matrices from seeds that the others do not use.
    skin->GetCluster(2)->SetAssociateModel(mesh->GetNode());
    skin->GetCluster(2)->SetTransformAssociateModelMatrix(MakeMatrix(3));
    skin->GetCluster(2)->SetTransformParentMatrix(MakeMatrix(4));

    auto* player = Vary(KNyxVertexCacheDeformer::Create(&scene, "player"));
    player->SetCache(Vary(KNyxCache::Create(&scene, "cache")));
    mesh->AddDeformer(player);

    auto* map = KNyxGeometryWeightedMap::Create(&scene, "map");
    // The mapping goes from five points to five, as both meshes have. Point 1 is split into 0.25
    // and 0.75, which add up to 1, and point 3 goes whole to point 4. It is handed to the map and
    // not deleted here.
    map->SetValues(new KNyxWeightedMapping(5, 5));
    map->GetValues()->Add(1, 0, 0.25);
    map->GetValues()->Add(1, 4, 0.75);
    map->GetValues()->Add(3, 4, 1);
    map->ConnectSrcObject(mesh);
    AddMesh(scene, "made of the face")->ConnectSrcObject(map);
}

// Serves two surface classes that share these methods but have their own enumerations, hence
// T::eClosed. Order and points come before the loops, because the number of knots follows from
// them. The knots rise by 1 in one direction and by 0.5 in the other, so swapped directions are
// noticed.
template <class T>
T* InitSurface(T* surface)
{
    surface->SetOrder(2, 3);
    surface->SetStep(5, 6);
    surface->InitControlPoints(2, T::eClosed, 3, T::ePeriodic);
    SetPoints(*surface, 1.5);
    for (int i = 0; i < surface->GetUKnotCount(); ++i)
        surface->GetUKnotVector()[i] = i;
    for (int i = 0; i < surface->GetVKnotCount(); ++i)
        surface->GetVKnotVector()[i] = 0.5 * i;
    return surface;
}

// Makes a flat curve of three points with knots 0.25 apart. As for the surfaces, order and type
// must be settled before the knots are filled.
KNyxNurbsCurve* InitCurve(KNyxNurbsCurve* curve, KNyxNurbsCurve::EType type)
{
    curve->SetOrder(2);
    curve->SetDimension(KNyxNurbsCurve::e2D);
    curve->InitControlPoints(3, type);
    SetPoints(*curve, 2);
    for (int i = 0; i < curve->GetKnotCount(); ++i)
        curve->GetKnotVector()[i] = 0.25 * i;
    return curve;
}

void AddSurfaces(KNyxScene& scene, const std::string&)
{
    KNyxNurb* nurb = InitSurface(AddAttribute<KNyxNurb>(scene, "nurb"));
    // Changes the first entry for the direction with two points and the third for the one with
    // three, so both indices are in range.
    nurb->GetUMultiplicityVector()[0] = 2;
    nurb->GetVMultiplicityVector()[2] = 3;
    nurb->SetSurfaceMode(KNyxGeometry::ESurfaceMode(1));
    InitCurve(AddAttribute<KNyxNurbsCurve>(scene, "curve"), KNyxNurbsCurve::ePeriodic);
    AddAttribute<KNyxSubdiv>(scene, "subdivided");

    auto* patch = AddAttribute<KNyxPatch>(scene, "patch");
    // Four by two points, with another type, step, closing and capping for each direction.
    patch->InitControlPoints(4, KNyxPatch::eBezier, 2, KNyxPatch::eCardinal);
    SetPoints(*patch, 1);
    patch->SetStep(2, 3);
    patch->SetClosed(false, true);
    patch->SetUCapped(true, false);
    patch->SetVCapped(false, true);

    // Gets no node of its own; it is reached through the trimmed surface below.
    KNyxNurbsSurface* surface = InitSurface(KNyxNurbsSurface::Create(&scene, "surface"));
    surface->SetFlipNormals(true);
    surface->AddCurveOnSurface(
        InitCurve(AddAttribute<KNyxNurbsCurve>(scene, "on surface"), KNyxNurbsCurve::eOpen)->GetNode());
    auto* trimmed = AddAttribute<KNyxTrimNurbsSurface>(scene, "trimmed");
    trimmed->SetNurbsSurface(surface);
    trimmed->SetFlipNormals(true);
    for (int i = 0; i < 3; ++i) { // a region with a hole, and another one
        KNyxBoundary* boundary = KNyxBoundary::Create(&scene, KString("boundary ") + i);
        boundary->OuterBoundary.Set(i != 1);
        boundary->AddCurve(
            InitCurve(KNyxNurbsCurve::Create(&scene, KString("rim ") + i), KNyxNurbsCurve::EType(i)));
        // Boundaries 0 and 2 are outer ones and open a region each. Boundary 1 is added without a
        // new region and so falls into that of boundary 0, as its hole. The index also picks the
        // curve type, so the three rims differ.
        if (i != 1)
            trimmed->BeginTrimRegion();
        trimmed->AddBoundary(boundary);
    }
}

void AddShading(KNyxScene& scene, const std::string& folder)
{
    KNyxNode* node = AddNode(scene, "painted");
    // The shading model is kept as the class has set it; the custom material below is the one that
    // gets a name of its own.
    auto* phong = Vary(KNyxSurfacePhong::Create(&scene, "shiny"), {"ShadingModel"});
    auto* lambert = Vary(KNyxSurfaceLambert::Create(&scene, "dull"), {"ShadingModel"});
    auto* custom = KNyxSurfaceMaterial::Create(&scene, "custom");
    custom->GetShadingModel().Set("toon");
    node->AddMaterial(phong);
    node->AddMaterial(custom);
    node->AddMaterial(lambert);

    KNyxVideo* video = Vary(KNyxVideo::Create(&scene, "film"));
    // Comes after Vary, which would otherwise put its own text in place of a file name held in a
    // property.
    video->SetFileName(MakeFile(folder, "wood.png"));
    video->SetRelativeFileName("wood.png");
    video->ImageTextureSetMipMap(true);
    KNyxTexture* wood = Vary(KNyxTexture::Create(&scene, "wood"));
    wood->ConnectSrcObject(video);
    wood->SetUVTranslation({0.25, 0.5});
    wood->SetUVScaling({2, 3});
    wood->SetAlphaSource(KNyxTexture::eBlack);
    wood->SetCropping(1, 2, 3, 4);
    // The same texture is used three times: by the colours of two materials and by the layered
    // texture, so it has to stay one object.
    phong->GetDiffuseColor().ConnectSrcObject(wood);
    lambert->GetDiffuseColor().ConnectSrcObject(wood);
    auto* layers = KNyxLayeredTexture::Create(&scene, "layers");
    layers->ConnectSrcObject(wood);
    layers->ConnectSrcObject(KNyxTexture::Create(&scene, "dirt"));
    // The modes go by the place of the texture, so both must be connected first: 0 is the wood and
    // 1 the dirt.
    layers->SetTextureBlendMode(0, KNyxTexture::eTranslucent);
    layers->SetTextureBlendMode(1, KNyxTexture::eModulate);
    lambert->GetBump().ConnectSrcObject(layers);

    auto* implementation = Vary(KNyxImplementation::Create(&scene, "shader"));
    KNyxProperty::Create(implementation->GetConstants(), "gain", DTDouble).Set(1.5);
    custom->AddImplementation(implementation);
    custom->SetDefaultImplementation(implementation);
    KNyxProperty::Create(custom, "ramp", DTXRefUri).Set(MakeFile(folder, "ramp.txt"));
    // The type of the list is spelled out because a table and an operator are different classes
    // and share just the base.
    for (KNyxBindingTableBase* table :
         std::initializer_list<KNyxBindingTableBase*>{Vary(implementation->AddNewTable("root", "shader")),
                                                      implementation->AddNewBindingOperator("sum", "add")}) {
        for (const char* source : {"DiffuseColor", "Bump"}) {
            KNyxBindingTableEntry& entry = table->AddNewEntry();
            // Both views work on the same entry: one sets the property on one side of the binding,
            // the other the semantic on the other side.
            KNyxPropertyEntryView(&entry, true, true).SetProperty(source);
            KNyxSemanticEntryView(&entry, false, true).SetSemantic("TEXCOORD1");
        }
    }
}

void AddConstraints(KNyxScene& scene, const std::string&)
{
    KNyxNode* cup = AddNode(scene, "cup");
    KNyxNode* left = AddNode(scene, "left");
    KNyxNode* right = AddNode(scene, "right");
    // Adds the right source before the left, with weights of 60 and 40, so that order and weight
    // can both be checked. It returns the constraint with its own type, which lets the calls below
    // go on with setters that one class alone has.
    auto tie = [&]<class T>(T* constraint) {
        Vary(constraint)->SetConstrainedObject(cup);
        constraint->AddConstraintSource(right, 60);
        constraint->AddConstraintSource(left, 40);
        return constraint;
    };
    tie(KNyxConstraintPosition::Create(&scene, "position"));
    tie(KNyxConstraintRotation::Create(&scene, "rotation"));
    tie(KNyxConstraintScale::Create(&scene, "scale"));
    tie(KNyxConstraintAim::Create(&scene, "aim"))->SetWorldUpObject(left);
    tie(KNyxConstraintParent::Create(&scene, "parent"))->SetTranslationOffset(left, {1, 2, 3});
    // Does not go through tie, since its objects have roles instead of weighted sources: both
    // ends, the effector and a pole vector.
    auto* chain = Vary(KNyxConstraintSingleChainIK::Create(&scene, "chain"));
    chain->SetFirstJointObject(left);
    chain->SetEndJointObject(right);
    chain->SetEffectorObject(cup);
    chain->AddPoleVectorObject(cup, 30);
    KNyxProperty::Create(KNyxConstraintCustom::Create(&scene, "own"), "stiffness", DTDouble).Set(0.5);
}

void AddCharacter(KNyxScene& scene, const std::string&)
{
    KNyxCharacter* character = scene.GetCharacter(scene.CreateCharacter("hero"));
    character->LockXForm.Set(true);
    character->LockPick.Set(true);
    KNyxCharacterLink link;
    link.mNode = AddNode(scene, "ground");
    link.mTranslationOffset = {1, 2, 3};
    link.mScalingOffset = {2, 2, 3};
    character->SetCharacterLink(eCharacterReference, link);
    // The link is used again without being reset, so the hips also carry the translation and
    // scaling offsets of the ground.
    link.mNode = AddNode(scene, "pelvis");
    link.mTemplateName = "hips";
    link.mRotationOffset = {4, 5, 6};
    link.mParentRotationOffset = {7, 8, 9};
    link.mHasRotationSpace = true;
    link.mPreRotation = {10, 0, 0};
    link.mPostRotation = {0, 20, 0};
    link.mRotationOrder = 2;
    link.mAxisLength = 5;
    // The active minimum and maximum limits complement each other, X and Z against Y, while all
    // six values are set; an inactive limit has a value to keep as well.
    link.mRotationLimits.SetLimitMinActive(true, false, true);
    link.mRotationLimits.SetLimitMaxActive(false, true, false);
    link.mRotationLimits.SetLimitMin({-10, -20, -30});
    link.mRotationLimits.SetLimitMax({10, 20, 30});
    character->SetCharacterLink(eCharacterHips, link);

    KNyxControlSet& controls = character->GetControlSet();
    controls.SetType(KNyxControlSet::eFkIk);
    controls.SetUseAxis(false);
    controls.SetControlSetLink(eCharacterHips, {AddNode(scene, "handle"), ""});
    controls.SetEffector(EEffectorNodeId(1), {AddNode(scene, "effector")});
    KNyxControlSetPlug* plug = scene.GetControlSetPlug(scene.CreateControlSetPlug("controls"));
    // Called once type, links and effector are in place, so that the plug is made from the
    // finished control set.
    controls.ToPlug(plug);
    character->SetInput(eCharacterInputControlSet, plug);

    // It follows the other one, and has a control set of its own.
    KNyxCharacter* twin = scene.GetCharacter(scene.CreateCharacter("twin"));
    twin->GetControlSet().SetType(KNyxControlSet::eIkOnly);
    twin->GetControlSet().SetControlSetLink(eCharacterHips, {AddNode(scene, "other handle"), ""});
    plug = scene.GetControlSetPlug(scene.CreateControlSetPlug("other controls"));
    twin->GetControlSet().ToPlug(plug);
    twin->SetInput(eCharacterInputControlSet, plug);
    // This second input stands beside the control set plug, so the twin has two inputs of
    // different kinds.
    twin->SetInput(eCharacterInputCharacter, character);
}

void AddCharacterPose(KNyxScene& scene, const std::string&)
{
    const KNyxCharacterPose& pose = *scene.GetCharacterPose(scene.CreateCharacterPose("crouch"));
    // The value lands on another axis each time: 7 gives a translation of (7, 2, 3), a rotation of
    // (10, 7, 30) and a scaling of (1, 2, 7). The node is created in the document of its parent,
    // which for a pose need not be the scene.
    auto add = [](KNyxNode* parent, const char* name, double value) {
        KNyxNode* node = KNyxNode::Create(parent->GetDocument(), name);
        node->SetNodeAttribute(KNyxSkeleton::Create(parent->GetDocument(), ""));
        node->LclTranslation.Set({value, 2, 3});
        node->LclRotation.Set({10, value, 30});
        node->LclScaling.Set({1, 2, value});
        parent->AddChild(node);
        return node;
    };
    KNyxCharacterLink link;
    link.mNode = add(pose.GetRootNode(), "hips", 0.1);
    link.mRotationOffset = {4, 5, 6};
    pose.GetCharacter()->SetCharacterLink(eCharacterHips, link);
    KNyxNode* hips = link.mNode;
    hips->SetRotationActive(true);
    hips->SetPreRotation(KNyxNode::eSourceSet, {0, 90, 0});
    hips->SetRotationOrder(KNyxNode::eSourceSet, eEulerZYX);
    hips->SetRotationPivot(KNyxNode::eSourceSet, {1, 2, 3});
    hips->SetTransformationInheritType(eRrs);
    // The other way round than in AddNodes: here the setters came first, and the properties are
    // brought in line with them.
    hips->UpdatePropertiesFromPivotsAndLimits();
    // From here on the link holds the thigh, which is also the parent of the effector below. The
    // rotation offset of the hips stays in the link and goes along.
    link.mNode = add(hips, "thigh", 7);
    link.mParentRotationOffset = {7, 8, 9};
    link.mHasRotationSpace = true;
    link.mPreRotation = {0, 0, 45};
    pose.GetCharacter()->SetCharacterLink(ECharacterNodeId(1), link);
    KNyxControlSet& controls = pose.GetCharacter()->GetControlSet();
    controls.SetType(KNyxControlSet::eFkIk);
    controls.SetControlSetLink(eCharacterHips, {add(pose.GetRootNode(), "handle", 8), ""});
    controls.SetEffector(EEffectorNodeId(1), {add(link.mNode, "effector", 9), false, true});
}

/// One key of each kind.
void SetKeys(KFCurve& curve)
{
    curve.KeySet(0, KTime(-1'000'000), 1, eInterpolationConstant, eConstantNext);
    curve.KeySet(1, KTime(0), 0.1f, eInterpolationLinear);
    curve.KeySet(2, KTime(1'000'000), 3, eInterpolationCubic, eTangentUserBreak, 1.5f, -2, eWeightedMask,
                 0.25f, 0.5f);
    curve.KeySetTCB(3, KTime(2'000'000), -4, 0.1f, 0.2f, 0.3f);
    curve.KeySet(4, KTime(3'000'000), 5, eInterpolationCubic, eTangentAuto | eTangentClamp);
    curve.KeySet(5, KTime(KTime::kTicksPerSecond), 1e-20f);
}

// Animates one node on two layers of a stack, where the rotation has a curve on each layer but for
// different axes.
void AddStacks(KNyxScene& scene, const std::string&)
{
    KNyxNode* node = AddNode(scene, "walker");
    KNyxAnimStack* stack = Vary(KNyxAnimStack::Create(&scene, "walk"));
    stack->SetTakeThumbnail(MakeThumbnail(scene.GetNyxSdkManager(), ""));
    KFCurve keys;
    SetKeys(keys);
    KNyxAnimLayer* base = KNyxAnimLayer::Create(stack, "base");
    node->LclRotation.GetCurve<KNyxAnimCurveKFCurve>(base, "Z", true)->CopyFrom(keys);
    // The curves get fewer keys from one to the next, six, five and four, so each starts with
    // another kind of key: constant, linear and cubic.
    keys.KeyRemove(0);
    node->Visibility.GetCurve<KNyxAnimCurveKFCurve>(base, nullptr, true)->CopyFrom(keys);
    keys.KeyRemove(0);
    KNyxAnimLayer* limp = Vary(KNyxAnimLayer::Create(stack, "limp"));
    node->LclRotation.GetCurve<KNyxAnimCurveKFCurve>(limp, "X", true)->CopyFrom(keys);
}

void AddTakes(KNyxScene& scene, const std::string&)
{
    KNyxNode* node = AddNode(scene, "jumper");
    scene.CreateTake("jump");
    KNyxTakeInfo take;
    take.mName = "jump";
    take.mDescription = "up and down";
    take.mLocalTimeSpan = {3, 5};
    // Wider than the local span on both sides, so the two cannot be mixed up unnoticed.
    take.mReferenceTimeSpan = {2, 7};
    scene.SetTakeInfo(take);
    scene.SetCurrentTake("jump");
    node->CreateTakeNode("jump");
    // Creates the curve node for this take; the next line uses its Y curve without a check.
    node->LclTranslation.GetKFCurveNode(true, "jump");
    SetKeys(*node->LclTranslation.GetKFCurve("Y", "jump"));
}

// Nests documents in a library inside the scene and places clones of their objects in the scene
// itself. Changes made to a clone after cloning set it apart from its original.
void AddDocuments(KNyxScene& scene, const std::string&)
{
    KNyxLibrary* library = KNyxLibrary::Create(&scene, "library");
    library->SetDocumentInfo(KNyxDocumentInfo::Create(scene.GetNyxSdkManager(), ""));
    library->GetDocumentInfo()->mTitle = "Paints";
    KNyxDocument* shelf = KNyxDocument::Create(library, "shelf");
    KNyxSurfacePhong* red = KNyxSurfacePhong::Create(shelf, "red");
    red->GetShininess().Set(7.0);
    red->GetDiffuseColor().ConnectSrcObject(KNyxTexture::Create(shelf, "grain"));
    KNyxSurfacePhong* instance = red->TypedClone(&scene);
    instance->SetName("red wall");
    instance->GetReflectionFactor().Set(0.5);
    // A clone of a clone, made after the reflection factor was changed, so there are two steps
    // back to the red of the shelf.
    instance->TypedClone(&scene)->SetName("red door");

    KNyxScene* room = KNyxScene::Create(library, "room");
    KNyxMesh* chair = AddMesh(*room, "chair");
    chair->GetNode()->LclScaling.Set({2, 2, 2});
    // Clones whatever object it is given into the scene, not into the document of the original,
    // and returns the clone so that it can be altered.
    auto place = [&](auto* original) {
        auto* clone = original->TypedClone(&scene);
        clone->SetName(KString("placed ") + original->GetName());
        return clone;
    };
    // Just the mesh is cloned, not its node, so the scaling of the chair stays in the room.
    AddNode(scene, "seat", place(chair));
    AddNode(scene, "eye", place(Vary(AddAttribute<KNyxCamera>(*room, "lens"))))->GetCamera()->Roll.Set(0.0);
    place(Vary(KNyxTexture::Create(shelf, "cloth")))->SetCropping(1, 2, 3, 4);
    place(Vary(KNyxVideo::Create(shelf, "clip")));

    KNyxCollection* set = KNyxCollection::Create(&scene, "set");
    set->AddMember(AddNode(scene, "chosen"));
    set->AddMember(instance);
    scene.AddMember(MakeThumbnail(scene.GetNyxSdkManager(), "picture"));
    Vary(KNyxContainer::Create(&scene, "container"));
    KNyxProperty::Create(KNyxExposureControl::Create(&scene, "exposure"), "stops", DTDouble).Set(2.0);
    KNyxContainerTemplate::Create(&scene, "template");
    KNyxSceneEffect::Create(&scene, "effect");
    AddAttribute<KNyxProceduralGeometry>(scene, "procedural");
}

/// An instance of what lies in another document.
void AddExternals(KNyxScene& scene, const std::string&)
{
    // Created from the manager and not below the scene, so the scene holds the clone but not the
    // document of its original.
    KNyxDocument* shop = KNyxDocument::Create(scene.GetNyxSdkManager(), "shop");
    KNyxSurfaceLambert* blue = KNyxSurfaceLambert::Create(shop, "blue");
    blue->GetDiffuseColor().Set({0, 0, 1});
    blue->TypedClone(&scene)->SetName("blue wall");
}

void AddSettings(KNyxScene& scene, const std::string&)
{
    // Vary goes first, and the texts set by hand come after it.
    KNyxDocumentInfo& info = *Vary(scene.GetSceneInfo());
    info.mTitle = "House";
    info.mSubject = "all";
    info.mAuthor = "nobody";
    info.mKeywords = "a, b";
    info.mRevision = "2";
    info.mComment = "two\nlines";
    info.OriginalDateTimeGmt.Set(nyxDateTime(1, 2, 2003, 4, 5, 6, 7));
    info.SetSceneThumbnail(MakeThumbnail(scene.GetNyxSdkManager(), ""));
    KNyxProperty::Create(&scene, "budget", DTInteger).Set(9);
    Vary(&scene.GetGlobalSettings());

    KNyxGlobalLightSettings& light = scene.GetGlobalLightSettings();
    light.SetAmbientColor({0.1, 0.2, 0.3, 0.4});
    light.SetFogEnable(true);
    light.SetFogColor({0.5, 0.6, 0.7, 1});
    light.SetFogMode(KNyxGlobalLightSettings::EFogMode(1));
    light.SetFogDensity(0.5);
    light.SetFogEnd(5000);
    light.SetFogStart(2000);
    light.AddShadowPlane({false, {1, 2, 3, 0}, {0, 0, 1, 0}});
    light.SetShadowEnable(true);
    light.SetShadowIntensity(50);

    KNyxGlobalTimeSettings& times = scene.GetGlobalTimeSettings();
    times.SetTimeMode(KTime::eFrames24);
    times.SetSnapOnFrame(true);
    times.SetTimelineDefautTimeSpan({10, 20});
    times.AddTimeMarker({"in", 3, false});
    times.AddTimeMarker({"out", 7, true});
    // Counts from zero, so this is the marker "out".
    times.SetCurrentTimeMarker(1);

    KNyxGlobalCameraSettings& cameras = scene.GetGlobalCameraSettings();
    // The lines below use the producer cameras through unchecked pointers, so they are created
    // first.
    cameras.CreateProducerCameras();
    cameras.GetCameraProducerTop()->FieldOfView.Set(10.0);
    cameras.GetCameraSwitcher()->SetDefaultCameraIndex(2);
    cameras.SetDefaultCamera("Producer Left");
    cameras.SetDefaultViewingMode(KNyxGlobalCameraSettings::EViewingMode(1));
}

// The order is that in which MakeWholeScene runs the parts. A new part needs an entry here, or
// neither it nor GetSceneParts will know of it.
constexpr KScenePart kParts[] = {
    {"properties", AddProperties}, {"nodes", AddNodes},
    {"attributes", AddAttributes}, {"layers", AddLayers},
    {"deformers", AddDeformers},   {"surfaces", AddSurfaces},
    {"shading", AddShading},       {"constraints", AddConstraints},
    {"character", AddCharacter},   {"stacks", AddStacks},
    {"takes", AddTakes},           {"documents", AddDocuments},
    {"externals", AddExternals},   {"settings", AddSettings},
    {"pose", AddCharacterPose},
};

} // namespace

// The view stays valid for the whole run, as the table is a constant with static storage.
std::span<const KScenePart> GetSceneParts() { return kParts; }

// The folder must exist, because some parts write media files to it. The scene belongs to the
// manager that created it and is not destroyed here.
KNyxScene* MakeWholeScene(KNyxSdkManager& manager, const std::string& folder)
{
    KNyxScene* scene = KNyxScene::Create(&manager, "whole");
    for (const KScenePart& part : kParts)
        part.add(*scene, folder);
    return scene;
}

} // namespace nyxsdk_cm_infra

/*
 * Builds small scenes of coloured triangles, changes the materials, indices and meshes of their
 * nodes, and compares the result with a string of one letter per polygon. ReadScene or MakeChairs
 * makes the scene, a case changes it, and Carry may take it through a file or a clone. Draw and
 * DrawAll look up a polygon's index in the node's list, while GetColors bakes the mesh and reads
 * diffuse colours. Nodes with a common mesh share one index array but have a material list each,
 * so a change at one can disturb another. Reads with discarded results are looks, which must not
 * alter the outcome.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/io/peripheral.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/nyxioplugins/native/nyx5_writer.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/clone_object.h"
#include "tests/scene/scene_fixture.h"
#include "tests/temporary_folder.h"

#include <ctime>
#include <sstream>

// Whatever a host does to the materials of a node, each polygon has the one that it should have: in files and
// in copies, and no matter whether anybody has looked at the layers in between.

namespace
{

using Material = KNyxSurfaceMaterial;

constexpr const char* kVersion7 = "NYX 7.0 binary (*.nyx)";
constexpr const char* kOldest = "version 5"; // which has no format in the registry
constexpr const char* kCopy = "a copy";      // of the graph, without a file
// Two entries are no descriptions from the registry: kOldest and kCopy choose a path of their own
// in Carry. Tests that can't use one of these paths, or need another format, list their formats
// themselves.
constexpr const char* kFormats[] = {
    kVersion7,           kOldest, "NYX binary (*.nyx)", "Collada DAE (*.dae)", "Vantor Studio VTS (*.vts)",
    "Ostra OBJ (*.obj)", kCopy};

// Each link of the chain is dereferenced without a test, so the node needs a mesh whose layer 0
// has a material element. For nodes with a common mesh this is the same array, so writing through
// one node repaints the others too.
auto& GetIndices(KNyxNode& node) { return node.GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray(); }

// Overwrites entries from the first one on and doesn't resize the array, which must already hold
// at least as many entries as are given. The three triangles of MakeMesh need three.
void SetIndices(KNyxNode& node, const std::vector<int>& indices)
{
    // The locked array is a temporary that lasts until the end of this statement, so all entries
    // are written within one lock. That differs from calling SetAt for each, and the cases below
    // try both ways.
    std::ranges::copy(indices, KNyxLockedArray<int>(GetIndices(node)).begin());
}

/// Paints the polygons by indices, such as "012".
void Paint(KNyxNode& node, std::string_view digits)
{
    // One character stands for one polygon, so indices from 0 to 9 can be written. "012" becomes
    // {0, 1, 2}; there is no way to write -1 here, for which SetIndices is called directly.
    std::vector<int> indices;
    for (char digit : digits)
        indices.push_back(digit - '0');
    SetIndices(node, indices);
}

// Makes the scenes, takes them through files and copies, and reads the colours back. Materials are
// named by one letter that also encodes their colour, so a result can be checked by name in Draw
// and by colour in GetColors.
class PolygonMaterials : public SceneTest
{
protected:
    /// Its letter tells its colour: a bit each for red, green and blue.
    Material* MakeMaterial(KNyxScene* scene, char letter)
    {
        // The position in kLetters holds the bits: 'y' is at 3, binary 011, thus red and green. A
        // letter that isn't there, such as the 'u' of MakeChairs, gives npos with all bits set and
        // so makes white, which GetLetter reads back as '-', like no material.
        const size_t bits = kLetters.find(letter);
        KNyxSurfacePhong* material = KNyxSurfacePhong::Create(scene, std::string(1, letter).c_str());
        material->GetDiffuseColor().Set({double(bits & 1), double(bits >> 1 & 1), double(bits >> 2 & 1)});
        return material;
    }

    // The order of the letters is the order in the node's list, so on an empty node "rgb" puts red
    // at index 0, green at 1 and blue at 2. Each call makes new materials, even for letters that
    // the scene already has.
    void AddMaterials(KNyxNode& node, std::string_view letters)
    {
        for (char letter : letters)
            node.AddMaterial(MakeMaterial(node.GetScene(), letter));
    }

    /// Three triangles with these indices.
    static KNyxMesh* MakeMesh(KNyxScene* scene, const std::vector<int>& indices)
    {
        // The nine points lie at x = 0 to 8, and triangle i uses the points 3i to 3i + 2. Its
        // leftmost point is thus at 0, 3 or 6, and by this place GetColors recognises a triangle
        // even if a format has changed the order of polygons.
        KNyxMesh* mesh = KNyxMesh::Create(scene, "");
        mesh->InitControlPoints(9);
        mesh->InitMaterialIndices(KNyxLayerElement::eByPolygon);
        for (int i = 0; i < 9; ++i)
            mesh->SetControlPointAt({double(i), double(i % 2), 0}, i);
        // Reads exactly three entries of indices, so a shorter vector is not allowed. The index
        // goes to BeginPolygon, which is why the material element has to be initialised by polygon
        // beforehand.
        for (int i = 0; i < 3; ++i) {
            mesh->BeginPolygon(indices[size_t(i)]);
            for (int corner = 0; corner < 3; ++corner)
                mesh->AddPolygon(3 * i + corner);
        }
        return mesh;
    }

    /// A mesh in red, green and blue, as it comes out of a file. Another node may share it, in colours of its
    /// own.
    KNyxScene* ReadScene(bool isShared)
    {
        // The nodes are named after their colours and get the mesh before their materials. With
        // sharing, both refer to the one mesh with indices {0, 1, 2}: the first shows "rgb" and
        // the second "cmy" for the same three numbers.
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxMesh* mesh = MakeMesh(scene, {0, 1, 2});
        for (const char* colors : {"rgb", "cmy"}) {
            // The first pass always runs; the second one, for "cmy", is left out unless the mesh
            // is to be shared.
            if (*colors == 'c' && !isShared)
                break;
            KNyxNode* node = Make(colors, scene->GetRootNode());
            node->SetNodeAttribute(mesh);
            AddMaterials(*node, colors);
        }
        // What the caller gets is the scene that was read, not the one built here, so the tests
        // start from the state after an import. Pointers to the nodes, mesh and materials made
        // above don't lead into it.
        return Carry(scene, kVersion7);
    }

    /// Chairs with one mesh. They have a black frame and blue bolts in common, maybe a material that no
    /// polygon has, and a seat of their own each.
    KNyxScene* MakeChairs(std::string_view seats, bool haveUnused = true)
    {
        // With the unused material the list of a chair is frame, unused, seat, bolts, and the
        // indices are {0, 2, 3}. Without it they are {0, 1, 2}, which counts on the null pointer
        // taking no place in the list. Either way a chair with a red seat shows "krb".
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxMesh* mesh = MakeMesh(scene, {0, 1 + haveUnused, 2 + haveUnused});
        Material *frame = MakeMaterial(scene, 'k'), *bolts = MakeMaterial(scene, 'b');
        Material* unused = haveUnused ? MakeMaterial(scene, 'u') : nullptr;
        // Frame, unused and bolts are the same objects at all chairs, while MakeMaterial runs anew
        // for each seat. Exchanging the frame therefore concerns every chair, and exchanging a
        // seat concerns one, although all of them share the index array.
        for (char seat : seats) {
            KNyxNode* chair = Make("chair", scene->GetRootNode());
            for (Material* material : {frame, unused, MakeMaterial(scene, seat), bolts})
                chair->AddMaterial(material);
            chair->SetNodeAttribute(mesh);
        }
        return scene;
    }

    /// Takes steps such as "-r +y": see FollowThoseOfTheirNode.
    void ChangeMaterials(KNyxNode& node, const std::string& steps, bool hasLooks)
    {
        // Remembers the materials by letter before the first step, so that "+r" after "-r" brings
        // the same object back and doesn't make another red one. A letter that "!" has destroyed
        // must not be named again, because its pointer stays in this map.
        std::map<char, Material*> known;
        for (int i = 0; i < node.GetMaterialCount(); ++i)
            known[*node.GetMaterial(i)->GetName()] = node.GetMaterial(i);
        std::istringstream words(steps);
        for (std::string word; words >> word;) {
            // A letter that isn't known yet gets a null entry, which "+" fills, so a later "-y"
            // finds the yellow one made here. For "0" and "#312" the entry is made as well, under
            // a digit, but these steps don't use it.
            Material*& material = known[word.back()];
            if (word[0] == '-') {
                node.RemoveMaterial(material);
            } else if (word[0] == '!') {
                material->Destroy();
            } else if (word[0] == '+') {
                // A known material is added again as it is; a new one is made just for a letter
                // without an entry. As material is a reference into the map, the assignment also
                // records the new one.
                material = material ? material : MakeMaterial(node.GetScene(), word[1]);
                node.AddMaterial(material);
            } else if (word[0] == '0') {
                node.RemoveAllMaterials();
            } else if (word[0] == '#') {
                Paint(node, word.substr(1));
            } else {
                // The index is looked up when the step is taken, since earlier steps may have
                // moved the material in the list. The material must be at the node already, as in
                // "+y =y".
                const int index = node.GetMaterialIndex(word.substr(1).c_str());
                SetIndices(node, {index, index, index});
            }
            // The count itself is of no interest. Reading the array after each step gives the
            // library the occasion to bring the indices up to date in between, and the colours
            // have to be the same with and without that.
            if (hasLooks)
                GetIndices(node).GetCount();
        }
    }

    /// Writes the scene and reads it again.
    KNyxScene* Carry(KNyxScene* scene, const char* format)
    {
        // This compares addresses, not text, as does the test for kOldest below. Both work as long
        // as callers pass the constants themselves.
        if (format == kCopy) {
            KNyxScene* copy = KNyxScene::Create(mManager, "");
            // The whole root node is cloned and hung below the root of the new scene, so the nodes
            // are one level deeper than in a scene from a file. A test that takes a node from such
            // a copy has to go down twice, as in GetChild(0)->GetChild(0).
            copy->GetRootNode()->AddChild(KNyxCast<KNyxNode>(
                KCloneNyxObject(scene->GetRootNode(), copy, KNyxCloneManager::sConnectToClone, 0,
                                KNyxObject::eCloneCopy, {}, 9)));
            return copy;
        }
        const KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
        // The oldest version isn't registered, so it borrows the writer of version 7 here, but
        // merely to learn the extension and, from that, the reader. The writing itself goes
        // through a writer object made by hand.
        const int writer = registry.FindWriterIDByDescription(format == kOldest ? kVersion7 : format);
        // The path depends on nothing but the extension, so a later call with the same extension
        // overwrites the file of an earlier one. That does no harm because each call reads its
        // file before it returns.
        const std::string path = mFolder / "scene." + registry.GetWriterFormatExtension(writer);
        if (format == kOldest) {
            KNyxWriterNyx old(*mManager, nullptr, 0);
            const KNyxObjectPtr<KNyxStreamOptions> options(old.GetWriteOptions());
            EXPECT_TRUE(old.FileCreate(path.c_str()) && old.Write(scene, options.get()));
        } else {
            // A failed export or import is reported but doesn't stop the test. The function still
            // returns a scene, so a comparison of colours that comes afterwards may fail as a
            // consequence of the first error.
            KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
            exporter->SetFileFormat(writer);
            EXPECT_TRUE(exporter->Initialize(path.c_str()) && exporter->Export(scene))
                << exporter->GetLastErrorString();
        }
        KNyxScene* copy = KNyxScene::Create(mManager, "");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        importer->SetFileFormat(registry.FindReaderIDByExtension(registry.GetWriterFormatExtension(writer)));
        EXPECT_TRUE(importer->Initialize(path.c_str()) && importer->Import(copy))
            << importer->GetLastErrorString();
        return copy;
    }

    /// The colours from left to right, of each node after the other.
    static std::string GetColors(KNyxScene& scene)
    {
        // Works through the nodes in the order of the walk and adds one word for each. Nodes
        // without a mesh, and those whose mesh can't be baked, add nothing at all, not even a gap,
        // so "kgb -yb" can be the result for any scene where two nodes are drawn.
        std::string colors;
        for (KNyxNodeWalk walk(*scene.GetRootNode()); KNyxNode* node = walk.Next();) {
            KString message;
            KBakedMesh mesh;
            if (!node->GetMesh() || !KMeshBaker(KMeshBaker::eUndeformed, 3, message).Bake(*node, {}, mesh))
                continue;
            mesh.NextPolygons();
            // Sorted by the smallest x of a polygon's corners, so the letters come from left to
            // right whatever the order of polygons is. For the mesh of MakeMesh the keys are 0, 3
            // and 6; polygons that began at the same x would overwrite each other.
            std::map<double, char> byPlace;
            for (const KBakedMesh::KPolygon& polygon : mesh.polygons) {
                double place = INFINITY;
                for (const KBakedMesh::KCorner& corner : mesh.GetCorners(polygon))
                    place = std::min(place, mesh.points[size_t(corner.point)][0]);
                // The material comes from the baked look and is judged by its diffuse colour, not
                // by its name. It can thus tell a wrong material even if that has the expected
                // name.
                byPlace[place] = GetLetter(mesh.looks[size_t(polygon.look)].material);
            }
            colors += colors.empty() ? "" : " ";
            for (const auto& [place, letter] : byPlace)
                colors += letter;
        }
        return colors;
    }

    /// What formats give to polygons without a material is grey.
    static char GetLetter(const Material* material)
    {
        // Without a material or without a diffuse value there is no colour, and all three bits are
        // set, which is '-'. With one, each channel above 0.5 sets its bit: (0, 1, 1) gives 6 and
        // so 'c'. A light grey sets all three and also ends as '-'.
        const auto color =
            material ? FindValue<Material::KColorValue>(*material, Material::sDiffuse) : std::nullopt;
        size_t bits = color ? 0 : 7;
        for (int i = 0; color && i < 3; ++i)
            bits |= size_t((*color)[i] > 0.5) << i;
        return kLetters[bits];
    }

    // The position of a letter is its colour in bits, with 1 for red, 2 for green and 4 for blue,
    // so 'm' at 5 is red and blue. MakeMaterial and GetLetter both rely on this order and have to
    // change together with it.
    static constexpr std::string_view kLetters = "krgybmc-";
    const KTemporaryFolder mFolder;
};

// Copies the pointers in the order of the node's list, so a test can remove all materials and
// still put them back. Some tests call it and drop the result: asking a node for its materials is
// then the step under test.
std::vector<Material*> List(const KNyxNode& node)
{
    std::vector<Material*> materials;
    for (int i = 0; i < node.GetMaterialCount(); ++i)
        materials.push_back(node.GetMaterial(i));
    return materials;
}

// Takes all materials off and adds them again in the order of the first letters of their names, by
// std::less from 'b' to 'r'. The indices are left as they are, so callers that want the old
// colours write matching indices afterwards.
template <class Order>
void SortMaterials(KNyxNode& node, Order order)
{
    std::vector<Material*> materials = List(node);
    std::ranges::sort(materials, order, [](const Material* material) { return *material->GetName(); });
    node.RemoveAllMaterials();
    for (Material* material : materials)
        node.AddMaterial(material);
}

/// What a program draws that goes by the indices, for each mesh of the node.
std::string Draw(const KNyxNode& node)
{
    // Runs over the attributes from the first one on and stops at the first that isn't a mesh, or
    // at the end. Meshes are set apart by "+", so a node with two of them may give "rgb+bgr".
    std::string letters;
    for (int i = 0; const auto* mesh = KNyxCast<KNyxMesh>(node.GetNodeAttributeByIndex(i)); ++i) {
        letters += i > 0 ? "+" : "";
        const auto& indices = mesh->GetLayer(0)->GetMaterials()->GetIndexArray();
        for (int polygon = 0; polygon < indices.GetCount(); ++polygon) {
            // The index is handed to the node as it stands, also when it is -1 or beyond the list,
            // and a null result is drawn as "-". This is what a host does that knows nothing of
            // materials that have left.
            const Material* material = node.GetMaterial(indices.GetAt(polygon));
            letters += material ? material->GetName() : "-";
        }
    }
    return letters;
}

std::vector<KNyxNode*> GetChairs(const KNyxScene& scene)
{
    // Goes over the direct children of the root until there is none. Tests that destroy a chair
    // call this again, since the pointers from before are then no longer valid.
    std::vector<KNyxNode*> chairs;
    for (int i = 0; KNyxNode* chair = scene.GetRootNode()->GetChild(i); ++i)
        chairs.push_back(chair);
    return chairs;
}

/// Where the program has listed the materials of all nodes first, it draws by these lists.
std::string DrawAll(const std::vector<KNyxNode*>& nodes, bool areListedFirst = false)
{
    // With areListedFirst, the lists of all nodes are complete before any index is read, so an
    // order that changes at the first look at the indices would give wrong letters. Without it,
    // list and index are read together by Draw. The listed way covers the first mesh of a node,
    // Draw covers each.
    std::string letters;
    std::vector<std::vector<Material*>> lists;
    for (const KNyxNode* node : nodes)
        lists.push_back(areListedFirst ? List(*node) : std::vector<Material*>());
    for (size_t i = 0; i < nodes.size(); ++i) {
        letters += i > 0 ? " " : "";
        if (!areListedFirst)
            letters += Draw(*nodes[i]);
        for (int j = 0; areListedFirst && j < GetIndices(*nodes[i]).GetCount(); ++j) {
            // An index of -1 becomes the largest size_t, so the one comparison with the size of
            // the list catches negative indices as well as those past the end.
            const auto index = size_t(GetIndices(*nodes[i]).GetAt(j));
            letters += index < lists[i].size() ? lists[i][index]->GetName() : "-";
        }
    }
    return letters;
}

/// Null where none of the nodes has it.
Material* Find(const std::vector<KNyxNode*>& nodes, char letter)
{
    // The first node that has a material of this name decides, so where several nodes have
    // different objects of one name, the order of the vector matters.
    for (const KNyxNode* node : nodes) {
        if (const int index = node->GetMaterialIndex(std::string(1, letter).c_str()); index >= 0)
            return node->GetMaterial(index);
    }
    return nullptr;
}

// The orders in which a host may exchange a material: add the new one and then remove the former,
// the other way round, destroy the former for all nodes at once, or work with plain connections
// instead of the material methods. eWayCount serves as the end of loops, and in one test as a
// further way.
enum EWay { eNewFirst, eNewLast, eDestroyed, ePlain, eWayCount };

/// Puts a material in the place of another at all nodes that have it.
void Replace(std::vector<KNyxNode*> nodes, Material& former, Material& other, EWay way, bool hasLooks)
{
    // The nodes are picked before anything changes, because once the former material is destroyed
    // its connections can no longer tell who had it. The vector is a copy, so the caller's list
    // stays whole. At least one node must have the former material, since look reads nodes[0].
    std::erase_if(nodes, [&](const KNyxNode* node) { return !node->IsConnectedSrcObject(&former); });
    const auto look = [&] {
        if (hasLooks)
            GetIndices(*nodes[0]).GetCount();
    };
    // Destroying happens once, ahead of the loop, and takes the material from all nodes together.
    // In the loop these nodes then just get the new one.
    if (way == eDestroyed) {
        former.Destroy();
        look();
    }
    // Each node is finished before the next one begins, so for a while some nodes with the common
    // mesh have the new material and others still the former. The looks fall into exactly these
    // states.
    for (KNyxNode* node : nodes) {
        if (way == eNewFirst)
            node->AddMaterial(&other);
        else if (way == ePlain)
            node->DisconnectSrcObject(&former);
        else if (way == eNewLast)
            node->RemoveMaterial(&former);
        look();
        if (way == eNewFirst)
            node->RemoveMaterial(&former);
        else if (way == ePlain)
            node->ConnectSrcObject(&other);
        else
            node->AddMaterial(&other);
        look();
    }
}

} // namespace

/// Reads the indices of its meshes at each notice, before and after the library hears of it.
class Viewer : public KNyxNode
{
    NYX_OBJECT_CLASS(Viewer, KNyxNode)

public:
    bool ConnecNotify(const KNyxConnectEvent& event) override
    {
        Look();
        const bool isAgreed = KNyxNode::ConnecNotify(event);
        Look();
        return isAgreed;
    }

private:
    void Look() const
    {
        // Goes over all connected meshes, not just the first. Layer 0 may be missing, but where it
        // exists it needs a material element.
        for (int i = 0; const auto* mesh = GetSrcObject<KNyxMesh>(i); ++i) {
            if (const KNyxLayer* layer = mesh->GetLayer(0)) // it may be ending
                layer->GetMaterials()->GetIndexArray().GetCount();
        }
    }
};
NYX_REGISTER_CLASS(Viewer)

TEST_F(PolygonMaterials, FollowThoseOfTheirNode)
{
    // A step is "-r" to remove red, "!r" to destroy it, "+y" to add yellow, also one that has left, "0" to
    // remove all, "#" to paint polygons by indices, and "=y" to paint all in yellow.
    const struct
    {
        // Examples of the rules: "-r" leaves a hole and gives "-gb". "-g -r +y +c" gives "ycb", so
        // yellow, added first, goes to red's polygon although green left first. "+y -b -r +c"
        // gives "cgy": yellow was there when blue left and takes its place, and cyan gets red's.
        // In "+y #312 -g" yellow is painted already, so it doesn't step in for green, and "y-b"
        // remains.
        const char *indices, *steps, *colors;
    } cases[] = {
        {"012", "-r", "-gb"},
        {"012", "!r", "-gb"},
        {"012", "-r +r", "rgb"},
        {"012", "-r -g +g +r", "rgb"},
        {"012", "-r +y", "ygb"},
        {"012", "!r +y", "ygb"},
        {"012", "+y -r", "ygb"},
        {"012", "-g -r +y +c", "ycb"},
        {"012", "+y +c -r -g", "ycb"},
        {"012", "-r +y -g +c -b +m", "ycm"},
        {"012", "+y -r +c -g +m -b", "ycm"},
        {"012", "+y -b -r +c", "cgy"},
        {"012", "+y -r +c -g +m -y", "mcb"},
        {"112", "+y -r +c -g +m -y", "ccb"},
        {"012", "0 +y +c +m", "ycm"},
        {"112", "-g +y", "yyb"},
        {"112", "+y -g", "yyb"},
        {"002", "!r +y", "yyb"},
        {"012", "+y =y -r -g -b", "yyy"},
        {"012", "+y #312 -g", "y-b"},
        {"012", "0 +b +g +r #210", "rgb"},
        {"022", "0 +r +b #011", "rbb"},
    };
    // Makes the class known to the manager, as Viewer::Create below needs it. Its parent is the
    // node class, so viewers take part in the scene as ordinary nodes.
    mManager->RegisterNyxClass<Viewer>("Viewer", KNyxNode::ClassId);
    enum ENode { eOriginal, eDuplicate, eViewer, eNodeCount };
    for (const auto& [indices, steps, colors] : cases) {
        for (bool hasLooks : {false, true}) {
            for (int kind = eOriginal; kind < eNodeCount; ++kind) {
                SCOPED_TRACE(testing::Message() << indices << ' ' << steps << ", " << hasLooks << kind);
                KNyxScene* scene = ReadScene(false);
                KNyxNode* node = scene->GetRootNode()->GetChild(0);
                // Painting comes before the node is duplicated or replaced by a viewer, so all
                // three kinds start from the same indices.
                Paint(*node, indices);
                if (kind == eDuplicate) {
                    scene = Carry(scene, kCopy);
                    node = scene->GetRootNode()->GetChild(0)->GetChild(0);
                } else if (kind == eViewer) {
                    // The viewer gets the materials first and then the mesh, which is taken off
                    // the old node before that ends. From here on one node has the mesh again, but
                    // a node that didn't come from the file.
                    KNyxNode* viewer = Viewer::Create(mManager, "viewer");
                    scene->GetRootNode()->AddChild(viewer);
                    for (Material* material : List(*node))
                        viewer->AddMaterial(material);
                    viewer->SetNodeAttribute(node->RemoveNodeAttribute(node->GetMesh()));
                    node->Destroy();
                    node = viewer;
                }
                ChangeMaterials(*node, steps, hasLooks);
                EXPECT_EQ(Draw(*node), colors);
                // Saving is tried for the original alone. Draw is repeated afterwards because
                // writing a file must leave the indices and the list of the live scene in step.
                if (kind == eOriginal) {
                    for (const char* format : kFormats)
                        EXPECT_EQ(GetColors(*Carry(scene, format)), colors) << format;
                    EXPECT_EQ(Draw(*node), colors);
                }
            }
        }
    }
}

TEST_F(PolygonMaterials, OfNodesWithOneMeshAreExchanged)
{
    const struct
    {
        // The chairs begin as "krb kgb kyb". In the second case red, green and yellow become cyan,
        // magenta and a new red, one seat per chair. In the third the common frame changes at all
        // chairs at once.
        const char* former; // at the chairs that have it
        const char* others; // one for each of these letters
        const char* colors;
    } cases[] = {{"r", "c", "kcb kgb kyb"}, {"rgy", "cmr", "kcb kmb krb"}, {"k", "m", "mrb mgb myb"}};
    for (const auto& [former, others, colors] : cases) {
        for (int way = 0; way < eWayCount; ++way) {
            for (int kind = 0; kind < 8; ++kind) {
                // The three bits stand for looks during the exchange, a listing of all nodes
                // before it, and drawing by lists that were made before the indices are read. All
                // eight mixtures have to give the same colours.
                const bool hasLooks = kind & 1, areListedBefore = kind & 2, areListedAnew = kind & 4;
                SCOPED_TRACE(testing::Message() << former << ", " << way << ", " << kind);
                KNyxScene* scene = MakeChairs("rgy");
                const std::vector<KNyxNode*> chairs = GetChairs(*scene);
                // All former materials are looked up before the first exchange, so the new red of
                // the second case can't be taken for the one to replace.
                std::vector<Material*> replaced;
                for (const char* letter = former; *letter; ++letter)
                    replaced.push_back(Find(chairs, *letter));
                for (const KNyxNode* chair : chairs) {
                    if (areListedBefore)
                        List(*chair);
                }
                for (size_t i = 0; i < replaced.size(); ++i)
                    Replace(chairs, *replaced[i], *MakeMaterial(scene, others[i]), EWay(way), hasLooks);
                EXPECT_EQ(DrawAll(chairs, areListedAnew), colors);
                if (kind == 0) {
                    for (const char* format : kFormats)
                        EXPECT_EQ(GetColors(*Carry(scene, format)), colors) << format;
                    EXPECT_EQ(DrawAll(chairs), colors);
                }
            }
        }
    }
}

TEST_F(PolygonMaterials, OfNodesWithOneMeshStayWhenOthersLeave)
{
    using Chairs = std::vector<KNyxNode*>;
    const struct
    {
        // The chairs have the list frame, unused, seat, bolts and the common indices {0, 2, 3}
        // when a change begins. Each change leaves some polygons at other chairs that must not be
        // touched.
        const char* name;
        std::function<void(const Chairs&)> change;
        const char* colors;
    } cases[] = {
        {"an unused one leaves all, by its place",
         [](const Chairs& chairs) {
             // Place 1 must still be the unused one at the second and third chair after the first
             // has lost its own. Had the lists of the others been rearranged too early, a seat
             // would go instead.
             for (KNyxNode* chair : chairs)
                 chair->RemoveMaterial(chair->GetMaterial(1));
         },
         "krb kgb kyb"},
        {"one clay for all",
         [&](const Chairs& chairs) {
             // Each chair gets the clay, paints the common indices with its place there, and drops
             // its former four. While the first chair is already in clay, the others still have
             // longer lists, yet the index that the last one writes must mean clay at all three.
             Material* clay = MakeMaterial(chairs[0]->GetScene(), 'c');
             for (KNyxNode* chair : chairs) {
                 const std::vector<Material*> former = List(*chair);
                 const int index = chair->AddMaterial(clay);
                 for (int i = 0; i < 3; ++i)
                     GetIndices(*chair).SetAt(i, index);
                 for (Material* material : former)
                     chair->RemoveMaterial(material);
             }
         },
         "ccc ccc ccc"},
        {"one seat is taken off",
         [](const Chairs& chairs) { chairs[1]->RemoveMaterial(chairs[1]->GetMaterial(2)); }, "krb k-b kyb"},
        {"a frame is taken off, and another chair ends",
         [](const Chairs& chairs) {
             // The yellow chair loses its frame and shows "-yb", while the green one keeps "kgb".
             // The red chair ends altogether and so drops out of the expected string.
             chairs[2]->RemoveMaterial(chairs[2]->GetMaterial(0));
             chairs[0]->Destroy();
         },
         "kgb -yb"},
        {"each gets a sorted list without the unused one, and all indices count anew",
         [](const Chairs& chairs) {
             for (KNyxNode* chair : chairs) {
                 // The new list is bolts, seat, frame, that is the former places 3, 2 and 0.
                 const std::vector<Material*> former = List(*chair);
                 chair->RemoveAllMaterials();
                 for (int i : {3, 2, 0})
                     chair->AddMaterial(former[size_t(i)]);
             }
             // Maps old places to new ones: the frame goes from 0 to 2, the seat from 2 to 1 and
             // the bolts from 3 to 0, so {0, 2, 3} becomes {2, 1, 0}. The -1 belongs to the unused
             // one, which no polygon has. This works only if the array still holds the old numbers
             // after the lists have been made anew.
             const int newPlaces[] = {2, -1, 1, 0};
             for (int& index : KNyxLockedArray<int>(GetIndices(*chairs[0])))
                 index = newPlaces[index]; // they are those from before
         },
         "krb kgb kyb"},
    };
    for (const auto& [name, change, colors] : cases) {
        SCOPED_TRACE(name);
        KNyxScene* scene = MakeChairs("rgy");
        change(GetChairs(*scene));
        // The chairs are fetched again instead of being kept from before, as one of the changes
        // destroys a chair.
        EXPECT_EQ(DrawAll(GetChairs(*scene)), colors);
        for (const char* format : kFormats)
            EXPECT_EQ(GetColors(*Carry(scene, format)), colors) << format;
        EXPECT_EQ(DrawAll(GetChairs(*scene)), colors);
    }
}

TEST_F(PolygonMaterials, AreBackAfterAnUndo)
{
    using Chairs = std::vector<KNyxNode*>;
    // Looks the material up once and removes it from each chair, whether or not that chair has it.
    // A seat, for instance, is found at one chair only.
    const auto takeOff = [](const Chairs& chairs, char letter) {
        Material* material = Find(chairs, letter);
        for (KNyxNode* chair : chairs)
            chair->RemoveMaterial(material);
    };
    // Materials are exchanged or taken off here but not destroyed. The lists saved below hold
    // plain pointers, and an undo needs the objects to be alive.
    const std::pair<const char*, std::function<void(const Chairs&)>> changes[] = {
        {"a seat is exchanged",
         [&](auto& chairs) {
             Replace(chairs, *Find(chairs, 'r'), *MakeMaterial(chairs[0]->GetScene(), 'c'), eNewLast, false);
         }},
        {"the frame is exchanged",
         [&](auto& chairs) {
             Replace(chairs, *Find(chairs, 'k'), *MakeMaterial(chairs[0]->GetScene(), 'c'), eNewFirst, false);
         }},
        {"the frame is taken off", [&](auto& chairs) { takeOff(chairs, 'k'); }},
        {"an unused one is taken off", [&](auto& chairs) { takeOff(chairs, 'u'); }},
        {"a seat is taken off", [&](auto& chairs) { takeOff(chairs, 'r'); }},
        {"a chair is painted anew",
         [&](auto& chairs) {
             chairs[0]->RemoveAllMaterials();
             AddMaterials(*chairs[0], "cm");
         }},
        {"a chair is stripped", [](auto& chairs) { chairs[0]->RemoveAllMaterials(); }},
    };
    // The way in which an undo brings the indices back: by writing them, or by a mesh copied
    // before the change, which is set before or after the materials. The copy is common to all
    // chairs, or each gets one of its own.
    enum EUndo { eIndices, eMeshFirst, eMeshLast, eOwnMeshFirst, eOwnMeshLast, eUndoCount };
    for (const auto& [name, change] : changes) {
        for (const char* seats : {"r", "rgy"}) {
            for (int way = 0; way < eUndoCount; ++way) {
                SCOPED_TRACE(testing::Message() << name << ", " << seats << ", " << way);
                KNyxScene* scene = MakeChairs(seats);
                const Chairs chairs = GetChairs(*scene);
                const std::string colors = DrawAll(chairs);
                // Lists, indices and a copy of the mesh are all taken before the change, so that
                // they fit together. Any of the ways restores the lists and one of the other two.
                std::vector<std::vector<Material*>> lists;
                for (const KNyxNode* chair : chairs)
                    lists.push_back(List(*chair));
                KArrayTemplate<int> indices;
                GetIndices(*chairs[0]).CopyTo(indices);
                KNyxMesh* copy = chairs[0]->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy);

                change(chairs);
                // A look at the changed state, so the undo can't count on finding everything as
                // the change left it.
                DrawAll(chairs);
                for (size_t i = 0; i < chairs.size(); ++i) {
                    // Each chair's copy is cloned from that of the chair before, which already
                    // belongs to a restored chair. In the two ways with a common copy, this line
                    // is skipped and one mesh serves all.
                    if (way == eOwnMeshFirst || way == eOwnMeshLast)
                        copy = copy->TypedClone(scene, KNyxObject::eCloneCopy);
                    if (way == eMeshFirst || way == eOwnMeshFirst)
                        chairs[i]->SetNodeAttribute(copy);
                    chairs[i]->RemoveAllMaterials();
                    for (Material* material : lists[i])
                        chairs[i]->AddMaterial(material);
                    if (way == eMeshLast || way == eOwnMeshLast)
                        chairs[i]->SetNodeAttribute(copy);
                }
                // Written once all lists are back, and through the first chair only, since the
                // chairs still share the mesh. Written earlier, the numbers would refer to lists
                // that are yet to change.
                if (way == eIndices)
                    SetIndices(*chairs[0], {indices.begin(), indices.end()});
                EXPECT_EQ(DrawAll(chairs), colors);
                EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), colors);
            }
        }
    }
}

TEST_F(PolygonMaterials, StayWhenTwoFilesAreMerged)
{
    for (int way = 0; way <= eWayCount; ++way) { // the last one by new lists
        for (int kind = 0; kind < 8; ++kind) {
            const bool hasLooks = kind & 1, isCloned = kind & 2, haveUnused = kind & 4;
            // With these settings the unused material leaves while its successor can't be told
            // from a spare one, so no result is prescribed. With eNewFirst the new one is there
            // before the former leaves, and the case can be checked.
            if (haveUnused && hasLooks && way != eNewFirst)
                continue; // nobody can tell that the new one isn't for the next that leaves
            SCOPED_TRACE(testing::Message() << way << ", " << kind);
            KNyxScene* scene = MakeChairs("rgy");
            // The second set of chairs has been through a file, so its frame, bolts and seats are
            // other objects than those of the first scene, though they have the same names.
            KNyxScene* other = Carry(MakeChairs("gyc", haveUnused), kVersion7);
            std::vector<KNyxNode*> chairs = GetChairs(*scene), added;
            if (isCloned) {
                KNyxNode* root = KNyxCast<KNyxNode>(
                    KCloneNyxObject(other->GetRootNode(), scene, KNyxCloneManager::sConnectToClone, 0,
                                    KNyxObject::eCloneCopy, {}, KNyxCloneManager::sMaximumCloneDepth));
                // The children are collected before any of them moves. Adding a chair to another
                // root takes it away from this one, and counting up at the same time would skip
                // some.
                for (int i = 0; i < 3; ++i)
                    added.push_back(root->GetChild(i));
            } else {
                added = GetChairs(*other);
            }
            for (KNyxNode* chair : added)
                scene->GetRootNode()->AddChild(chair);
            // From here on the added chairs have to get along without the scene that they came
            // from, also where they were moved and not cloned.
            other->Destroy();

            const auto findOwn = [&](const Material& material) {
                // Looks for a material of the same name at the chairs that were there first. For
                // 'c' there is none, and the material itself comes back, which the loop below
                // takes as a sign to leave it alone.
                Material* own = Find(chairs, *material.GetName());
                return own ? own : const_cast<Material*>(&material);
            };
            for (const char letter : std::string_view("bcygku")) { // not as the nodes have them
                if (Material* material = Find(added, letter);
                    material && way < eWayCount && findOwn(*material) != material)
                    Replace(added, *material, *findOwn(*material), EWay(way), hasLooks);
            }
            for (KNyxNode* chair : way == eWayCount ? added : std::vector<KNyxNode*>()) {
                // The further way: instead of exchanging one after the other, each added chair
                // loses its list and gets one made of the scene's own materials in the same order.
                const std::vector<Material*> former = List(*chair);
                chair->RemoveAllMaterials();
                for (const Material* material : former)
                    chair->AddMaterial(findOwn(*material));
                if (hasLooks)
                    Draw(*chair);
            }
            // Equal colours aren't enough here: the frames must be one and the same object in both
            // groups, or the exchange hasn't happened.
            EXPECT_EQ(Find(added, 'k'), Find(chairs, 'k'));
            EXPECT_EQ(DrawAll(chairs) + ' ' + DrawAll(added), "krb kgb kyb kgb kyb kcb");
            EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "krb kgb kyb kgb kyb kcb");
        }
    }
}

TEST_F(PolygonMaterials, OfThousandsOfNodesFollowQuickly)
{
    using Nodes = std::vector<KNyxNode*>;
    // Reads the indices once through the first node. All nodes begin with a common mesh, so this
    // lets any work that was put off until the next look take place within the measured time.
    const auto look = [](const Nodes& nodes) { GetIndices(*nodes[0]).GetCount(); };
    const std::pair<const char*, std::function<void(const Nodes&)>> changes[] = {
        {"add one to each",
         [&](auto& nodes) {
             Material* material = MakeMaterial(nodes[0]->GetScene(), 'c');
             for (KNyxNode* node : nodes)
                 node->AddMaterial(material);
         }},
        {"remove one from each",
         [](auto& nodes) {
             for (KNyxNode* node : nodes)
                 node->RemoveMaterial(node->GetMaterial(0));
         }},
        {"exchange one at each, with looks",
         [&](auto& nodes) {
             Material *frame = Find(nodes, 'k'), *material = MakeMaterial(nodes[0]->GetScene(), 'c');
             for (KNyxNode* node : nodes) {
                 node->RemoveMaterial(frame);
                 look(nodes);
                 node->AddMaterial(material);
                 look(nodes);
             }
         }},
        {"remove one at all, then add one",
         [&](auto& nodes) {
             Material* material = MakeMaterial(nodes[0]->GetScene(), 'c');
             for (KNyxNode* node : nodes)
                 node->RemoveMaterial(node->GetMaterial(0));
             for (KNyxNode* node : nodes)
                 node->AddMaterial(material);
         }},
        {"give each its own mesh",
         [](auto& nodes) {
             for (KNyxNode* node : nodes)
                 node->SetNodeAttribute(
                     node->GetMesh()->TypedClone(node->GetScene(), KNyxObject::eCloneCopy));
         }},
    };
    // Eight times the nodes may take up to 24 times as long, which leaves room for noise around
    // the factor 8 of linear work. Quadratic work would come to about 64 and fail.
    constexpr int kMore = 8, kPatience = 3; // eight times as many would take 64 times as long
    for (const auto& [name, change] : changes) {
        const auto measure = [&](int count) {
            // Each chair gets a seat of its own, so count nodes share a mesh, a frame, an unused
            // material and bolts, but differ in one place. Building and destroying the scene lie
            // outside the two clock readings.
            KNyxScene* scene = MakeChairs(std::string(size_t(count), 'r'));
            const Nodes nodes = GetChairs(*scene);
            const std::clock_t begin = std::clock();
            change(nodes);
            look(nodes);
            const std::clock_t end = std::clock();
            scene->Destroy();
            return double(end - begin);
        };
        bool isInStep = false;
        // One round within the limit is enough. Both numbers are measured anew in each try, so a
        // disturbance during the short run or the long one doesn't decide the test.
        for (int i = 0; i < 3 && !isInStep; ++i) { // a busy machine may hold one up
            const double few = measure(1000), many = measure(1000 * kMore);
            isInStep = many < kMore * kPatience * few;
        }
        EXPECT_TRUE(isInStep) << name;
    }
}

TEST_F(PolygonMaterials, StayWhenOthersComeAndGo)
{
    using Change = std::function<void(KNyxScene&, KNyxNode&)>;
    const struct
    {
        // Each change begins with the list red, green, blue and the indices {0, 1, 2}, so the
        // colours are "rgb". The string tells what the polygons show afterwards, both in the live
        // scene and in what Carry returns.
        const char* name;
        Change change;
        const char* colors;
    } cases[] = {
        {"exchanges red and green, the new ones first, with a save in between",
         [&](auto& scene, auto& node) {
             // Yellow goes to red's polygon and cyan to green's, although green leaves first. Both
             // places are filled by the time of the save, so magenta comes as a spare and no
             // polygon shows it.
             AddMaterials(node, "yc");
             node.RemoveMaterial(node.GetMaterial(1));
             node.RemoveMaterial(node.GetMaterial(0));
             Carry(&scene, kVersion7)->Destroy();
             node.AddMaterial(MakeMaterial(&scene, 'm'));
         },
         "ycb"},
        {"removes an unused one, and exchanges the others one after the other, each time the new one first",
         [&](auto& scene, auto& node) {
             // Red has no polygon, and its leaving must not use up a place. Then yellow takes
             // green's two polygons, and cyan takes blue's: "yyc".
             SetIndices(node, {1, 1, 2});
             node.RemoveMaterial(node.GetMaterial(0));
             for (char letter : {'y', 'c'}) {
                 node.AddMaterial(MakeMaterial(&scene, letter));
                 node.RemoveMaterial(node.GetMaterial(0));
             }
         },
         "yyc"},
        {"exchanges all twice, of which one was unused",
         [&](auto&, auto& node) {
             // Red is unused but keeps its place in the count: with the list yellow, cyan, magenta
             // the indices {1, 1, 2} mean "ccm", and with black, magenta, yellow they mean "mmy".
             SetIndices(node, {1, 1, 2});
             for (const char* letters : {"ycm", "kmy"}) {
                 node.RemoveAllMaterials();
                 AddMaterials(node, letters);
             }
         },
         "mmy"},
        {"exchanges red, and gives blue's polygon the index of green's",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             // Reads the index of one polygon and writes it to another. Both calls must speak of
             // the same numbering, even though red's exchange came right before.
             GetIndices(node).SetAt(2, GetIndices(node).GetAt(1));
         },
         "ygg"},
        {"exchanges red, paints green's polygon blue, and takes that back",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             // The number read here has to stay good across the write in the next line. If the
             // indices were renumbered in between, writing it back would give a different
             // material.
             const int former = GetIndices(node).GetAt(1);
             GetIndices(node).SetAt(1, node.GetMaterialIndex("y"));
             GetIndices(node).SetAt(1, former);
         },
         "ygb"},
        {"exchanges red, and makes a polygon with green's index in place of blue's",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             KNyxMesh& mesh = *node.GetMesh();
             // The new polygon uses the same three points, so it appears in the same place on the
             // right. Its index comes from the polygon before it, and green must result.
             mesh.RemovePolygon(2);
             mesh.BeginPolygon(GetIndices(node).GetAt(1));
             for (int corner : {6, 7, 8})
                 mesh.AddPolygon(corner);
         },
         "ygg"},
        {"exchanges red, and paints all with one index after it has read theirs, twice",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             for (const char* letter : {"y", "b"}) {
                 const int painted = node.GetMaterialIndex(letter);
                 // Reads all three first, as a host does that compares before it paints. In the
                 // first round yellow is painted everywhere, and green and blue lose their
                 // polygons but stay in the list, so blue can still be found and painted in the
                 // second.
                 for (int i = 0; i < 3; ++i)
                     GetIndices(node).GetAt(i);
                 for (int i = 0; i < 3; ++i)
                     GetIndices(node).SetAt(i, painted);
             }
         },
         "bbb"},
        {"removes red, reads the last of too many indices, and makes all anew",
         [](auto&, auto& node) {
             // Six entries more than there are polygons. The one at 8 is read after red has left,
             // and then the array is emptied and filled by hand. The new numbers count in the list
             // as it is now, green and blue, so {1, 1, 0} is "bbg".
             GetIndices(node).SetCount(9);
             node.RemoveMaterial(node.GetMaterial(0));
             GetIndices(node).GetAt(8);
             GetIndices(node).Clear();
             for (int index : {1, 1, 0})
                 GetIndices(node).Add(index);
         },
         "bbg"},
        {"exchanges red and green, which is unused, both at once",
         [&](auto& scene, auto& node) {
             SetIndices(node, {0, 0, 2});
             // Removing the first one twice takes red and then green. Yellow, which comes first,
             // gets red's two polygons, and cyan gets green's place, which no polygon uses.
             for (int i : {0, 0})
                 node.RemoveMaterial(node.GetMaterial(i));
             for (char letter : {'y', 'c'})
                 node.AddMaterial(MakeMaterial(&scene, letter));
         },
         "yyb"},
        {"exchanges green and blue while red, which has left, waits",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             // This look comes between red's leaving and the other exchanges. After it, yellow
             // goes to green, which has just left, and cyan to blue, while red's polygon stays
             // empty: "-yc".
             GetColors(scene);
             for (char letter : {'y', 'c'}) {
                 node.RemoveMaterial(node.GetMaterial(0));
                 node.AddMaterial(MakeMaterial(&scene, letter));
             }
         },
         "-yc"},
        {"adds one for later, saves, and removes red",
         [&](auto& scene, auto& node) {
             // Yellow is a spare when the scene is saved, and still steps in when red leaves
             // later. The save must not settle it as one that no polygon is meant to have.
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             Carry(&scene, kVersion7)->Destroy();
             node.RemoveMaterial(node.GetMaterial(0));
         },
         "ygb"},
        {"exchanges blue",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(2));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
         },
         "rgy"},
        {"removes red and writes the indices",
         [](auto&, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             // The indices are written for the list of green and blue, with -1 for the polygon
             // without a material. They are taken as they stand, and nothing may be shifted once
             // more.
             SetIndices(node, {-1, 0, 1});
         },
         "-gb"},
        {"gives red's polygon blue instead",
         [](auto&, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             GetIndices(node).SetAt(0, node.GetMaterialIndex("b"));
         },
         "bgb"},
        {"gives red's polygon green instead, whose index is that of red",
         [](auto&, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             // Once red has left, green is at 0, the very number that red's polygon had. Writing
             // it must still count as painting, so the polygon turns green and isn't taken for one
             // whose material has left.
             GetIndices(node).SetAt(0, node.GetMaterialIndex("g"));
         },
         "ggb"},
        {"exchanges green, and red's polygon gets the new one as well",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(1));
             GetIndices(node).SetAt(0, node.AddMaterial(MakeMaterial(&scene, 'y')));
         },
         "yyb"},
        {"exchanges red, writes an index and exchanges green",
         [&](auto& scene, auto& node) {
             node.GetMaterial(0)->Destroy();
             // The polygon gets its index by hand, and so yellow is in use when green is destroyed
             // next. Magenta then takes green's polygon and leaves yellow alone.
             GetIndices(node).SetAt(0, node.AddMaterial(MakeMaterial(&scene, 'y')));
             node.GetMaterial(0)->Destroy();
             node.AddMaterial(MakeMaterial(&scene, 'm'));
         },
         "ymb"},
        {"removes red and counts the others anew, from what they were before",
         [](auto&, auto& node) {
             // Copied before red leaves, so former is {0, 1, 2}. One is subtracted from each, but
             // not below 0, which gives {0, 0, 1}, and in the list green, blue this is "ggb".
             KArrayTemplate<int> former;
             GetIndices(node).CopyTo(former);
             node.RemoveMaterial(node.GetMaterial(0));
             for (int i = 0; i < 3; ++i)
                 GetIndices(node).SetAt(i, std::max(0, former[i] - 1));
         },
         "ggb"},
        {"exchanges all, new ones first, and writes the same indices",
         [&](auto&, auto& node) {
             AddMaterials(node, "ycm");
             for (int i = 0; i < 3; ++i)
                 node.RemoveMaterial(node.GetMaterial(0));
             // The lock is for writing alone, and the values are the same that the array had at
             // the start. They have to count as new all the same: they refer to the list yellow,
             // cyan, magenta.
             const KNyxLockedArray<int> indices(GetIndices(node), KNyxLayerElementArray::eWriteLock);
             std::ranges::copy(std::array{0, 1, 2}, indices.begin());
         },
         "ycm"},
        {"exchanges red and gives one polygon another index, in a block",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             // One entry of the block is written and the other two aren't. Those must keep their
             // colours when the lock ends, so the polygons in the middle and on the right remain
             // green and blue.
             KNyxLockedArray<int>(GetIndices(node))[0] = node.GetMaterialIndex("b");
         },
         "bgb"},
        {"exchanges red and gives two polygons other indices, each in a block of its own",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             // Each statement takes and releases a lock of its own. What the first has written
             // must survive the second, which again changes just one entry.
             KNyxLockedArray<int>(GetIndices(node))[0] = node.GetMaterialIndex("b");
             KNyxLockedArray<int>(GetIndices(node))[1] = node.GetMaterialIndex("y");
         },
         "byb"},
        {"removes red, the index of its polygon, and adds one",
         [](auto&, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             // Only the entry goes, not the polygon, so the other entries move up by one: green's
             // index now belongs to the first polygon and blue's to the second. The added one
             // completes the three, "gbg".
             GetIndices(node).RemoveAt(0);
             GetIndices(node).Add(node.GetMaterialIndex("g"));
         },
         "gbg"},
        {"removes red and a polygon",
         [](auto&, auto& node) {
             node.RemoveMaterial(node.GetMaterial(0));
             // Takes the polygon in the middle away together with its index. The hole that red has
             // left stays at the first polygon, and blue's remains the second of two.
             node.GetMesh()->RemovePolygon(1);
         },
         "-b"},
        {"exchanges red, with a save in between",
         [&](auto& scene, auto& node) {
             node.GetMaterial(0)->Destroy();
             // The hole has to survive the save in the live scene: yellow, which is added
             // afterwards, still finds red's polygon. The copy that was read is thrown away at
             // once.
             Carry(&scene, kVersion7)->Destroy();
             node.AddMaterial(MakeMaterial(&scene, 'y'));
         },
         "ygb"},
        {"exchanges blue, with a save in between, and then red",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(2));
             Carry(&scene, kVersion7)->Destroy();
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'm'));
         },
         "mgy"},
        {"makes materials for the indices after a save",
         [&](auto& scene, auto& node) {
             node.RemoveAllMaterials();
             // The node has no materials when the indices are written, so they refer to a list
             // that is yet to come. The polygons with 0, 2 and 1 then show yellow, magenta and
             // cyan.
             SetIndices(node, {0, 2, 1});
             Carry(&scene, kVersion7)->Destroy();
             AddMaterials(node, "ycm");
         },
         "ymc"},
        {"the same while the mesh is stored away",
         [&](auto& scene, auto& node) {
             node.RemoveAllMaterials();
             SetIndices(node, {0, 2, 1});
             TempFilePeripheral file;
             scene.SetPeripheral(&file);
             // Makes sure that something was really put away, as the rest of the case would
             // otherwise prove nothing.
             EXPECT_GT(scene.UnloadContent(), 0);
             Carry(&scene, kVersion7)->Destroy();
             // Saving must not have brought the content back by itself, so that the materials are
             // added after an explicit load.
             EXPECT_FALSE(node.GetMesh()->ContentIsLoaded());
             // The content has to be loaded while the peripheral is still set, and the peripheral
             // has to be taken off before file goes out of scope at the end of the lambda.
             scene.LoadContent();
             scene.SetPeripheral(nullptr);
             AddMaterials(node, "ycm");
         },
         "ymc"},
        {"destroys red while the mesh is stored away",
         [](auto& scene, auto& node) {
             TempFilePeripheral file;
             scene.SetPeripheral(&file);
             EXPECT_GT(scene.UnloadContent(), 0);
             // The indices aren't in memory at this moment. The hole must be there nevertheless
             // when the content is loaded again.
             node.GetMaterial(0)->Destroy();
             scene.LoadContent();
             scene.SetPeripheral(nullptr);
         },
         "-gb"},
        {"removes an unused one and exchanges green later",
         [&](auto& scene, auto& node) {
             SetIndices(node, {1, 1, 2});
             node.RemoveMaterial(node.GetMaterial(0));
             // After red, unused, has left, the list is green and blue. The save comes before
             // green's exchange, and removing place 0 must then take green and not another one.
             Carry(&scene, kVersion7)->Destroy();
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
         },
         "yyb"},
        {"exchanges all, of which one was unused",
         [&](auto&, auto& node) {
             SetIndices(node, {1, 1, 2});
             // The list is emptied from the front one by one. The places still count as before, so
             // yellow stands for the unused red, cyan for green and magenta for blue: "ccm".
             for (int i = 0; i < 3; ++i)
                 node.RemoveMaterial(node.GetMaterial(0));
             AddMaterials(node, "ycm");
         },
         "ccm"},
        {"exchanges all, of which one was unused, and then one of the new",
         [&](auto& scene, auto& node) {
             SetIndices(node, {1, 1, 2});
             node.RemoveAllMaterials();
             AddMaterials(node, "ycm");
             // After the exchange the list is yellow, cyan, magenta, and place 1 is cyan with its
             // two polygons. Black takes these over.
             node.RemoveMaterial(node.GetMaterial(1));
             node.AddMaterial(MakeMaterial(&scene, 'k'));
         },
         "kkm"},
        {"exchanges green, and later all in their order",
         [&](auto& scene, auto& node) {
             node.RemoveMaterial(node.GetMaterial(1));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             // At this point the list is red, blue, yellow, as yellow was added at the end. The
             // next three take the places in that order: magenta for red, cyan for blue and black
             // for yellow, which is the polygon in the middle, so the result is "mkc".
             node.RemoveAllMaterials();
             AddMaterials(node, "mck");
         },
         "mkc"},
        {"removes the used ones, with an unused one behind them, and adds others",
         [&](auto& scene, auto& node) {
             SetIndices(node, {0, 1, 1});
             // Red and green have polygons and leave, while the unused blue stays. It must not
             // step in for them: yellow takes red's polygon and magenta the two of green.
             node.RemoveMaterial(node.GetMaterial(0));
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
             node.AddMaterial(MakeMaterial(&scene, 'm'));
         },
         "ymm"},
        {"removes unused ones and exchanges the last",
         [&](auto& scene, auto& node) {
             SetIndices(node, {1, 1, 1});
             // Blue goes first, then red and then green, which alone has polygons. The single new
             // material has to go to green's place and not to that of the others.
             node.RemoveMaterial(node.GetMaterial(2));
             node.RemoveMaterial(node.GetMaterial(0));
             node.RemoveMaterial(node.GetMaterial(0));
             node.AddMaterial(MakeMaterial(&scene, 'y'));
         },
         "yyy"},
        {"destroys one that was given to the element, and only reads the others",
         [&](auto& scene, auto& node) {
             auto& given = node.GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray();
             Material* yellow = MakeMaterial(&scene, 'y');
             // Puts yellow in red's place in the element itself, not in the node's list. When it
             // is destroyed its polygon is left with none.
             given.SetAt(0, yellow);
             yellow->Destroy();
             // The destroyed one has left the array and the others have moved up, so green is now
             // first.
             EXPECT_STREQ(given[0]->GetName(), "g");
         },
         "-gb"},
        {"removes red, exchanges the others' places in the element, and adds one",
         [&](auto& scene, auto& node) {
             // Afterwards the element holds green and blue, and the swap below exchanges the
             // materials of their polygons. Yellow then fills red's polygon, so "ybg" results. The
             // braces end the lock before the material is added.
             node.RemoveMaterial(node.GetMaterial(0));
             {
                 const KNyxLockedArray<Material*> given(
                     node.GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray());
                 std::swap(given[0], given[1]);
             }
             node.AddMaterial(MakeMaterial(&scene, 'y'));
         },
         "ybg"},
        {"gives the element another one than green, which is stored away",
         [&](auto& scene, auto& node) {
             // The change is made in the element only. It has to be remembered when the content is
             // put away and loaded again, or green would return.
             node.GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray().SetAt(1,
                                                                                 MakeMaterial(&scene, 'y'));
             TempFilePeripheral file;
             scene.SetPeripheral(&file);
             EXPECT_GT(scene.UnloadContent(), 0);
             scene.LoadContent();
             scene.SetPeripheral(nullptr);
         },
         "ryb"},
        {"takes the index of blue's polygon away", [](auto&, auto& node) { GetIndices(node).RemoveAt(2); },
         "rg-"},
        {"takes the index of blue's polygon away, and then red's polygon",
         [](auto&, auto& node) {
             // The last polygon remains but has no index any more. Once the first polygon goes
             // too, green is left in front and the one without an index behind it.
             GetIndices(node).RemoveAt(2);
             node.GetMesh()->RemovePolygon(0);
         },
         "g-"},
        {"gives the element another one than red, and exchanges all, of which some are unused",
         [&](auto& scene, auto& node) {
             // Black stands in for red in the element while red is still at the node. The four new
             // ones are given in the order named beside them, so black's polygon gets yellow and
             // blue's two get magenta.
             SetIndices(node, {0, 2, 2});
             node.GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray().SetAt(0,
                                                                                 MakeMaterial(&scene, 'k'));
             node.RemoveAllMaterials();
             AddMaterials(node, "ycmr"); // for black, green, blue and red
         },
         "ymm"},
        {"gives the element another one than red, and exchanges two, each time the new one first",
         [&](auto& scene, auto& node) {
             Material* yellow = MakeMaterial(&scene, 'y');
             node.GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray().SetAt(0, yellow);
             // The pairs are made before the loop starts, so blue is looked up while the list is
             // still as at the beginning. Cyan then follows yellow, and magenta follows blue.
             for (auto [former, letter] : {std::pair(yellow, 'c'), std::pair(node.GetMaterial(2), 'm')}) {
                 node.AddMaterial(MakeMaterial(&scene, letter));
                 node.RemoveMaterial(former);
             }
         },
         "cgm"},
        {"gives the element another one than red, removes red, and exchanges green after a save, the new one "
         "first",
         [&](auto& scene, auto& node) {
             Material* red = node.GetMaterial(0);
             node.GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray().SetAt(0,
                                                                                 MakeMaterial(&scene, 'y'));
             // No polygon shows red any longer, as yellow has its place in the element, so nothing
             // becomes empty here. Cyan, added after the save, must go to green, which leaves
             // next, and not to red.
             node.RemoveMaterial(red);
             Carry(&scene, kVersion7)->Destroy();
             node.AddMaterial(MakeMaterial(&scene, 'c'));
             node.RemoveMaterial(node.GetMaterial(node.GetMaterialIndex("g")));
         },
         "ycb"},
        {"puts red last, and exchanges all",
         [&](auto&, auto& node) {
             Material* red = node.GetMaterial(0);
             // Red returns to its own polygon but now stands last in the list: green, blue, red.
             // Cyan, magenta and yellow take these places in turn, which is "ycm" from left to
             // right.
             node.RemoveMaterial(red);
             node.AddMaterial(red);
             node.RemoveAllMaterials();
             AddMaterials(node, "cmy"); // for green, blue and red
         },
         "ycm"},
    };
    for (const auto& [name, change, colors] : cases) {
        for (bool hasLooked : {false, true}) {
            for (const char* format : kFormats) {
                SCOPED_TRACE(testing::Message() << name << (hasLooked ? " after a look, " : ", ") << format);
                KNyxScene* scene = ReadScene(false);
                KNyxNode* node = scene->GetRootNode()->GetChild(0);
                if (hasLooked) {
                    // A look at the element's own materials before the change. It also checks that
                    // there are exactly three of them.
                    EXPECT_EQ(node->GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray().GetCount(), 3);
                }
                change(*scene, *node);
                KNyxScene* copy = Carry(scene, format);
                // The copy is examined before the live scene, and both must show the same: neither
                // the saving nor the cloning may have changed where the materials belong.
                EXPECT_EQ(GetColors(*copy), colors);
                EXPECT_EQ(GetColors(*scene), colors);
                scene->Destroy();
                copy->Destroy();
            }
        }
    }
}

TEST_F(PolygonMaterials, GivenToAMeshBeforeItsNodesReachFiles)
{
    using E = KNyxLayerElement;
    const struct
    {
        E::EMappingMode mapping;
        E::EReferenceMode reference;
        const char *materials, *colors;
    } cases[] = {{E::eByPolygon, E::eDirect, "cmy", "cmy cmy"},
                 {E::eByPolygon, E::eIndexToDirect, "cmy", "cmy cmy"},
                 {E::eAllSame, E::eDirect, "c", "ccc ccc"}};
    for (const auto& [mapping, reference, letters, colors] : cases) {
        for (const char* format : {kVersion7, kOldest, "NYX binary (*.nyx)", "Collada DAE (*.dae)",
                                   "Vantor Studio VTS (*.vts)", "Ostra OBJ (*.obj)", "Draftel DXF (*.dxf)"}) {
            SCOPED_TRACE(testing::Message() << mapping << reference << ", " << format);
            KNyxScene* scene = ReadScene(false);
            KNyxNode* former = scene->GetRootNode()->GetChild(0);
            KNyxMesh* mesh = former->GetMesh();
            // The mesh is taken off its node before that is destroyed, so it remains without a
            // node and without the node's materials.
            former->RemoveNodeAttribute(mesh);
            former->Destroy();
            auto* materials = KNyxLayerElementMaterial::Create(mesh, "");
            materials->SetMappingMode(mapping);
            materials->SetReferenceMode(reference);
            // Adding to the direct array gives the place of the material, which goes into the
            // index array, so the indices are 0, 1, 2. This is done for eDirect as well, where the
            // place of the polygon itself tells the material.
            for (char letter : std::string_view(letters))
                materials->GetIndexArray().Add(materials->GetDirectArray().Add(MakeMaterial(scene, letter)));
            mesh->GetLayer(0)->SetMaterials(materials);
            // The nodes get the mesh but no materials of their own. In a file, each must therefore
            // show those that were given to the mesh; a single cyan with eAllSame covers all three
            // polygons.
            for (const char* name : {"first", "second"})
                Make(name, scene->GetRootNode())->SetNodeAttribute(mesh);
            EXPECT_EQ(GetColors(*Carry(scene, format)), colors);
        }
    }
}

TEST_F(PolygonMaterials, GivenToAMeshAreThoseOfTheNodeThatHasThemToo)
{
    KNyxScene* scene = ReadScene(false);
    KNyxNode *former = scene->GetRootNode()->GetChild(0), *node = Make("node", scene->GetRootNode());
    KNyxLayerElementMaterial* element = former->GetMesh()->GetLayer(0)->GetMaterials();
    const auto mesh = former->RemoveNodeAttribute(former->GetMesh());
    std::vector<Material*> materials;
    for (char letter : {'c', 'm', 'y'})
        materials.push_back(MakeMaterial(scene, letter));
    // The element gets the same three objects that the node gets below. As they agree, the
    // polygons keep them, and black, added as a fourth, is painted on the first one only: "kmy".
    for (int i = 0; i < 3; ++i)
        element->GetDirectArray().SetAt(i, materials[size_t(i)]);
    node->SetNodeAttribute(mesh);
    for (Material* material : materials)
        node->AddMaterial(material);
    element->GetIndexArray().SetAt(0, node->AddMaterial(MakeMaterial(scene, 'k')));
    EXPECT_EQ(Draw(*node), "kmy");
    EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "kmy");
}

TEST_F(PolygonMaterials, AreNoneOnceTheOneForAllHasLeft)
{
    for (const char* format : {"Vantor Studio VTS (*.vts)", "Ostra OBJ (*.obj)"}) {
        KNyxScene* scene = ReadScene(false);
        KNyxNode* node = scene->GetRootNode()->GetChild(0);
        // One index holds for the whole mesh now, and it means red. When red leaves, no polygon
        // has a material, and green must not move up into its place.
        node->GetMesh()->GetLayer(0)->GetMaterials()->SetMappingMode(KNyxLayerElement::eAllSame);
        GetIndices(*node).SetCount(1);
        node->RemoveMaterial(node->GetMaterial(0));
        // The scene goes through a file of version 7 first, so the second format has to learn from
        // that file that there is none.
        EXPECT_EQ(GetColors(*Carry(Carry(scene, kVersion7), format)), "---") << format;
    }
}

TEST_F(PolygonMaterials, InAFurtherLayerReachFiles)
{
    for (const char* format :
         {kVersion7, kOldest, "Vantor Studio VTS (*.vts)", "Ostra OBJ (*.obj)", "Draftel DXF (*.dxf)"}) {
        KNyxScene* scene = ReadScene(false);
        KNyxMesh* mesh = scene->GetRootNode()->GetChild(0)->GetMesh();
        // The new layer gets the element before layer 0 gives it up, so that it is always held by
        // a layer. GetIndices wouldn't work on this mesh afterwards, since it goes through layer
        // 0.
        mesh->GetLayer(mesh->CreateLayer())->SetMaterials(mesh->GetLayer(0)->GetMaterials());
        mesh->GetLayer(0)->SetMaterials(nullptr);
        EXPECT_EQ(GetColors(*Carry(scene, format)), "rgb") << format;
    }
}

TEST_F(PolygonMaterials, OfSurfacesComeFirstInTheOldestFiles)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    KNyxNode* node = Make("node", scene->GetRootNode());
    AddMaterials(*node, "rgb");
    KNyxPatch* patch = KNyxPatch::Create(scene, "");
    patch->InitControlPoints(4, KNyxPatch::eBSpline, 4, KNyxPatch::eBSpline);
    node->SetNodeAttribute(patch);
    auto* materials = KNyxLayerElementMaterial::Create(patch, "");
    materials->SetMappingMode(KNyxLayerElement::eAllSame);
    materials->SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    // The surface has the material at place 1, green. In the oldest format it is expected at the
    // front of the node's list, although red was added first.
    materials->GetIndexArray().Add(1);
    patch->GetLayer(patch->CreateLayer())->SetMaterials(materials);
    EXPECT_STREQ(Carry(scene, kOldest)->GetRootNode()->GetChild(0)->GetMaterial(0)->GetName(), "g");
}

TEST_F(PolygonMaterials, OfOneNameAreNotExchanged)
{
    for (bool hasLooked : {false, true}) {
        KNyxScene* scene = ReadScene(false);
        KNyxNode *former = scene->GetRootNode()->GetChild(0), *node = Make("node", scene->GetRootNode());
        node->SetNodeAttribute(former->RemoveNodeAttribute(former->GetMesh()));
        AddMaterials(*node, "rgb");
        // The second material is green in colour but now has the name of the first. Draw writes
        // names and GetColors judges colours, so the same state reads as "-rb" in one and "-gb" in
        // the other.
        node->GetMaterial(1)->SetName("r");
        if (hasLooked) {
            EXPECT_EQ(Draw(*node), "rrb");
        }
        // Red leaves, and another one of the same name is still there. It has its own polygon and
        // must not be taken for red coming back.
        node->RemoveMaterial(node->GetMaterial(0));
        EXPECT_EQ(Draw(*node), "-rb");
        EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "-gb");
        EXPECT_EQ(Draw(*node), "-rb");
    }
}

TEST_F(PolygonMaterials, StayWhenTheMeshCameBeforeSomeOfThem)
{
    KNyxScene* scene = ReadScene(false);
    KNyxNode* former = scene->GetRootNode()->GetChild(0);
    KNyxNode* node = Make("node", scene->GetRootNode());
    node->AddMaterial(MakeMaterial(scene, 'r'));
    // The mesh arrives when the node has only red, so the indices 1 and 2 point beyond the list at
    // first. Green and blue fill these places, and red's leaving then empties its own polygon
    // alone.
    node->SetNodeAttribute(former->RemoveNodeAttribute(former->GetMesh()));
    node->AddMaterial(MakeMaterial(scene, 'g'));
    node->AddMaterial(MakeMaterial(scene, 'b'));
    node->RemoveMaterial(node->GetMaterial(0));
    EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "-gb");
}

TEST_F(PolygonMaterials, StayOnANodeJustMade)
{
    const auto exchangeFirst = [&](KNyxNode& node, char letter) { // the new one first
        // The first in the list is the one that leaves, so repeated calls exchange the materials
        // in turn, as long as new ones are added at the end.
        node.AddMaterial(MakeMaterial(node.GetScene(), letter));
        node.RemoveMaterial(node.GetMaterial(0));
    };
    const struct
    {
        const char* name;
        std::vector<int> indices;
        const char* materials;
        std::function<void(KNyxNode&)> change;
        const char* colors;
    } cases[] = {
        {"has one for later, removes red, and adds another",
         {0, 0, 1},
         "rgb",
         [&](auto& node) {
             // Blue has no polygon with {0, 0, 1} and was there before red left, so it takes red's
             // two polygons. Yellow comes too late and stays a spare: "bbg".
             node.RemoveMaterial(node.GetMaterial(0));
             AddMaterials(node, "y");
         },
         "bbg"},
        {"is drawn with an unused one, and exchanges red",
         {0, 0, 1},
         "rgb",
         [&](auto& node) {
             // The same steps as in the case before, except for this look. Once the node has been
             // drawn with blue unused, blue counts as unused, and yellow takes red's polygons.
             Draw(node);
             node.RemoveMaterial(node.GetMaterial(0));
             AddMaterials(node, "y");
         },
         "yyg"},
        {"exchanges both, writes the indices, and adds one",
         {0, 0, 1},
         "rg",
         [&](auto& node) {
             exchangeFirst(node, 'y');
             exchangeFirst(node, 'c');
             // The list is yellow, cyan by now, and the numbers are meant for it. The magenta that
             // follows must not make them count from an earlier state.
             SetIndices(node, {0, 1, 1});
             AddMaterials(node, "m");
         },
         "ycc"},
        {"exchanges all twice, the new ones first",
         {0, 1, 2},
         "rgb",
         [&](auto& node) {
             for (const char* colors : {"cmy", "kbr"}) {
                 AddMaterials(node, colors);
                 for (int i = 0; i < 3; ++i)
                     node.RemoveMaterial(node.GetMaterial(0));
             }
         },
         "kbr"},
        {"removes green, paints a polygon red, and exchanges the others",
         {1, 1, 1},
         "rgy",
         [&](auto& node) {
             // Green has all the polygons, and yellow, a spare, takes them over. One is then
             // painted red, so the colours are yellow, red, yellow; cyan goes to red and magenta
             // to yellow, which gives "mcm".
             node.RemoveMaterial(node.GetMaterial(1));
             GetIndices(node).SetAt(1, node.GetMaterialIndex("r"));
             AddMaterials(node, "cm");
             for (int i = 0; i < 2; ++i)
                 node.RemoveMaterial(node.GetMaterial(0));
         },
         "mcm"},
    };
    for (const auto& [name, indices, materials, change, colors] : cases) {
        SCOPED_TRACE(name);
        KNyxScene* scene = ReadScene(false);
        KNyxNode* former = scene->GetRootNode()->GetChild(0);
        SetIndices(*former, indices);
        KNyxNode* node = Make("node", scene->GetRootNode());
        node->SetNodeAttribute(former->RemoveNodeAttribute(former->GetMesh()));
        AddMaterials(*node, materials);
        change(*node);
        EXPECT_EQ(GetColors(*scene), colors);
    }
}

TEST_F(PolygonMaterials, OfOtherNodesWithTheMeshStay)
{
    using Change = std::function<void(KNyxNode&, KNyxNode&)>;
    const struct
    {
        Change change;
        // Afterwards each node gets a black one of its own. Where a node has a hole, black fills
        // it, and where it has none, nothing changes; so the second string shows whether the holes
        // were kept for each node separately.
        const char *colors, *afterMore; // once each node has got a black one
    } cases[] = {
        {[](auto& first, auto&) { first.GetMaterial(0)->Destroy(); }, "-gb cmy", "kgb cmy"},
        {[](auto&, auto& second) { second.GetMaterial(0)->Destroy(); }, "rgb -my", "rgb kmy"},
        {[](auto& first, auto& second) {
             // Both nodes now have the same three objects, so destroying green leaves a hole in
             // both.
             second.RemoveAllMaterials();
             for (int i = 0; i < 3; ++i)
                 second.AddMaterial(first.GetMaterial(i));
             first.GetMaterial(1)->Destroy();
         },
         "r-b r-b", "rkb rkb"},
        {[&](auto& first, auto&) {
             first.AddMaterial(MakeMaterial(first.GetScene(), 'k')); // instead of red
             first.GetMaterial(0)->Destroy();
         },
         "kgb cmy", "kgb cmy"},
        {[](auto& first, auto&) {
             // With red gone the first node has green at 0 and blue at 1. All polygons are painted
             // blue, and then blue is destroyed. The second node shows yellow, its third one,
             // which nothing has taken away.
             first.GetMaterial(0)->Destroy();
             for (int i = 0; i < 3; ++i)
                 GetIndices(first).SetAt(i, 1);
             first.GetMaterial(1)->Destroy();
         },
         "--- yyy", "kkk yyy"},
        {[](auto& first, auto&) {
             first.GetMaterial(0)->Destroy();
             GetIndices(first).SetAt(0, 0); // like the second polygon
         },
         "ggb mmy", "ggb mmy"},
        {[](auto& first, auto& second) {
             // Magenta is gone at the second node, and the first paints its left polygon green. At
             // the second node that polygon now belongs to magenta's place too, so it shows two
             // holes and yellow.
             second.GetMaterial(1)->Destroy();
             GetIndices(first).GetCount(); // the first one may get another order
             GetIndices(first).SetAt(0, first.GetMaterialIndex("g"));
         },
         "ggb --y", "ggb kky"},
        {[&](auto& first, auto& second) {
             second.RemoveMaterial(second.GetMaterial(0));
             second.AddMaterial(MakeMaterial(second.GetScene(), 'r'));
             KNyxLockedArray<int>(GetIndices(first))[0] = first.GetMaterialIndex("b");
         },
         "bgb ymy", "bgb ymy"},
        {[&](auto& first, auto& second) {
             // Both lose their first one. The right polygon is then painted with place 0, which is
             // green at the first node and magenta at the second, and blue fills the hole of the
             // second node only.
             first.GetMaterial(0)->Destroy();
             second.GetMaterial(0)->Destroy();
             GetIndices(first).SetAt(2, 0);
             second.AddMaterial(MakeMaterial(second.GetScene(), 'b'));
         },
         "-gg bmm", "kgg bmm"},
        {[&](auto&, auto& second) {
             TempFilePeripheral file;
             second.GetScene()->SetPeripheral(&file);
             EXPECT_GT(second.GetScene()->UnloadContent(), 0);
             // Exchanges magenta while the mesh is stored away. The look after loading comes
             // before cyan is removed, so the exchange must be settled by then and cyan must leave
             // a hole of its own.
             second.RemoveMaterial(second.GetMaterial(1));
             second.AddMaterial(MakeMaterial(second.GetScene(), 'b'));
             second.GetScene()->LoadContent();
             second.GetScene()->SetPeripheral(nullptr);
             GetIndices(second).GetCount();
             second.RemoveMaterial(second.GetMaterial(0));
         },
         "rgb -by", "rgb kby"},
        {[&](auto& first, auto& second) {
             SetIndices(first, {1, 1, 2});
             // The place that no polygon has leaves both nodes, and afterwards place 0 is green at
             // one and magenta at the other. Only the second exchanges it.
             for (KNyxNode* node : {&first, &second})
                 node->RemoveMaterial(node->GetMaterial(0)); // that no polygon has
             second.RemoveMaterial(second.GetMaterial(0));
             second.AddMaterial(MakeMaterial(second.GetScene(), 'r'));
         },
         "ggb rry", "ggb rry"},
        {[](auto& first, auto& second) {
             second.GetMaterial(0)->Destroy();
             // The mesh leaves the first node and returns at once. In the meantime the second node
             // alone has it, and its hole must neither be filled nor passed on.
             first.SetNodeAttribute(first.RemoveNodeAttribute(first.GetMesh()));
         },
         "rgb -my", "rgb kmy"},
        {[](auto& first, auto&) { first.RemoveAllMaterials(); }, "--- cmy", "k-- cmy"},
        {[](auto&, auto& second) { second.RemoveAllMaterials(); }, "rgb rgb", "rgb k--"},
    };
    for (const auto& [change, colors, afterMore] : cases) {
        for (const char* format : {kVersion7, "NYX binary (*.nyx)", "Collada DAE (*.dae)", kCopy}) {
            SCOPED_TRACE(testing::Message() << colors << ", " << format);
            KNyxScene* scene = ReadScene(true);
            KNyxNode* nodes[] = {scene->GetRootNode()->GetChild(0), scene->GetRootNode()->GetChild(1)};
            change(*nodes[0], *nodes[1]);
            EXPECT_EQ(GetColors(*scene), colors);
            // Goes through the format twice, so that the file written from an imported scene is
            // tested as well as the first one.
            EXPECT_EQ(GetColors(*Carry(Carry(scene, format), format)), colors);
            for (KNyxNode* node : nodes)
                node->AddMaterial(MakeMaterial(scene, 'k'));
            EXPECT_EQ(GetColors(*scene), afterMore);
            EXPECT_EQ(GetColors(*Carry(scene, format)), afterMore);
        }
    }
}

TEST_F(PolygonMaterials, AreThoseAtTheIndicesOfTheNodes)
{
    const auto remove = [](KNyxNode& node, const char* name) {
        node.RemoveMaterial(node.GetMaterial(node.GetMaterialIndex(name)));
    };
    const auto list = [](const KNyxNode& node) {
        std::vector<Material*> materials;
        for (int i = 0; i < node.GetMaterialCount(); ++i)
            materials.push_back(node.GetMaterial(i));
        return materials;
    };
    const struct
    {
        const char* name;
        std::function<void(KNyxNode&, KNyxNode&)> change;
        const char* colors;
    } cases[] = {
        {"removes an unused one of the first node, and lists all",
         [&](auto& first, auto& second) {
             // Red is unused at the first node, but the second has cyan in that place. After its
             // removal the lists differ in length, and listing both must not mix them up.
             SetIndices(first, {1, 2, 2});
             remove(first, "r");
             list(first);
             list(second);
         },
         "gbb myy"},
        {"removes the unused ones by their places",
         [](auto& first, auto& second) {
             SetIndices(first, {0, 2, 2});
             for (KNyxNode* node : {&first, &second}) {
                 // Goes from the last place to the first and asks for each, though only place 1 is
                 // removed. A node has to answer by its places throughout, also after the other
                 // node has changed.
                 for (int i = 2; i >= 0; --i) {
                     if (Material* material = node->GetMaterial(i); i == 1)
                         node->RemoveMaterial(material);
                 }
             }
         },
         "rbb cyy"},
        {"paints all with a new one, node after node",
         [&](auto& first, auto& second) {
             Material* black = MakeMaterial(first.GetScene(), 'k');
             for (KNyxNode* node : {&first, &second}) {
                 // The index that this node reports is written into the array of both. When the
                 // second node has its turn, the array already means black at the first one, and
                 // must still do so after the second has written its own.
                 const int index = node->AddMaterial(black);
                 for (int i = 0; i < 3; ++i)
                     GetIndices(*node).SetAt(i, index);
                 for (int i = 0; i < 3; ++i)
                     node->RemoveMaterial(node->GetMaterial(0));
             }
         },
         "kkk kkk"},
        {"exchanges one of each node, the new one first, and finds the others by their names",
         [&](auto& first, auto& second) {
             AddMaterials(first, "k");
             remove(first, "g");
             AddMaterials(second, "k");
             remove(second, "y");
         },
         "rkb cmk"},
        {"removes an unused one of the first node, and sorts those of the second",
         [&](auto& first, auto& second) {
             SetIndices(first, {2, 2, 2});
             remove(first, "r");
             Draw(first);
             // Takes the same objects off and puts them back in the same order. The first node has
             // lost its unused red before, so the indices may have been renumbered for it, and
             // yellow must still be found.
             const std::vector<Material*> materials = list(second);
             second.RemoveAllMaterials();
             for (Material* material : materials)
                 second.AddMaterial(material);
         },
         "bbb yyy"},
        {"exchanges red, and gives the second node all that the first one has",
         [&](auto& first, auto& second) {
             AddMaterials(first, "k");
             remove(first, "r");
             // After the exchange the first node's list has black in it, and the second takes over
             // this list. Both must then show the same "kgb".
             const std::vector<Material*> materials = list(first);
             second.RemoveAllMaterials();
             for (Material* material : materials)
                 second.AddMaterial(material);
         },
         "kgb kgb"},
        {"removes one after the other, with looks in between, and puts them back",
         [&](auto& first, auto&) {
             SetIndices(first, {0, 1, 1});
             const std::vector<Material*> materials = list(first);
             // Red, blue and green leave in this order and return as green, red, blue, with a
             // drawing after each step. Each one has to find its own polygons again, while the
             // second node keeps "cmm".
             for (int i : {0, 2, 1}) {
                 first.RemoveMaterial(materials[size_t(i)]);
                 Draw(first);
             }
             for (int i : {1, 0, 2}) {
                 first.AddMaterial(materials[size_t(i)]);
                 Draw(first);
             }
         },
         "rgg cmm"},
        {"shows the first node in black for a while",
         [&](auto& first, auto&) {
             SetIndices(first, {1, 1, 1});
             const std::vector<Material*> materials = list(first);
             // Black stands in for all three and is drawn as such. When the former ones return
             // they must count as before, so the polygons are green again and not red, the first
             // in the list.
             first.RemoveAllMaterials();
             AddMaterials(first, "k");
             Draw(first);
             first.RemoveAllMaterials();
             for (Material* material : materials)
                 first.AddMaterial(material);
         },
         "ggg mmm"},
        {"makes all anew under their names, and destroys the former ones in another order",
         [&](auto& first, auto&) {
             const std::vector<Material*> materials = list(first);
             // The new ones are there, with the names of the former, before these are destroyed in
             // the order blue, red, green. Going by the order of leaving would give red to blue's
             // polygon, so the names decide.
             AddMaterials(first, "rgb");
             for (int i : {2, 0, 1})
                 materials[size_t(i)]->Destroy();
         },
         "rgb cmy"},
    };
    for (const auto& [name, change, colors] : cases) {
        SCOPED_TRACE(name);
        KNyxScene* scene = ReadScene(true);
        KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
        change(*first, *second);
        EXPECT_EQ(Draw(*first) + ' ' + Draw(*second), colors);
        EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), colors);
    }
}

TEST_F(PolygonMaterials, OfOtherNodesStayWithTwoLayers)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode* first = scene->GetRootNode()->GetChild(0);
    KNyxMesh* mesh = first->GetMesh();
    auto* materials = KNyxLayerElementMaterial::Create(mesh, "");
    materials->SetMappingMode(KNyxLayerElement::eByPolygon);
    materials->SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    // A second material layer with the indices reversed, {2, 1, 0}. The file must still carry the
    // hole of the first node and the colours of the second by the first layer.
    for (int index : {2, 1, 0})
        materials->GetIndexArray().Add(index);
    mesh->GetLayer(mesh->CreateLayer())->SetMaterials(materials);
    first->GetMaterial(0)->Destroy();
    EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "-gb cmy");
}

TEST_F(PolygonMaterials, OfNodesThatShareTwoMeshesStay)
{
    const auto remove = [](KNyxNode& node, const char* name) {
        node.RemoveMaterial(node.GetMaterial(node.GetMaterialIndex(name)));
    };
    const struct
    {
        const char* name;
        std::function<void(KNyxNode&, KNyxNode&)> change;
        const char* colors;
    } cases[] = {
        {"exchanges red",
         [&](auto& first, auto&) {
             remove(first, "r");
             AddMaterials(first, "k");
         },
         "kgb+bgk cmy+ymc"},
        {"exchanges one in each, the new one first",
         [&](auto& first, auto& second) {
             AddMaterials(first, "k");
             remove(first, "g");
             AddMaterials(second, "k");
             remove(second, "y");
         },
         "rkb+bkr cmk+kmc"},
        {"gives the second node others, and exchanges one of these",
         [&](auto&, auto& second) {
             second.RemoveAllMaterials();
             AddMaterials(second, "ymc");
             remove(second, "m");
             AddMaterials(second, "k");
         },
         "rgb+bgr ykc+cky"},
        {"removes green, which the first mesh no longer has",
         [&](auto& first, auto&) {
             // Green loses its polygon in the first mesh but still has one in the second. Its
             // removal must leave "rrb" as it is and empty the middle polygon of the other mesh,
             // "b-r".
             SetIndices(first, {0, 0, 2});
             remove(first, "g");
         },
         "rrb+b-r ccy+ymc"},
    };
    for (const auto& [name, change, colors] : cases) {
        SCOPED_TRACE(name);
        KNyxScene* scene = ReadScene(true);
        KNyxNode* nodes[] = {scene->GetRootNode()->GetChild(0), scene->GetRootNode()->GetChild(1)};
        // The second mesh is a copy that both nodes share as well. Its indices are written after
        // it has been added and run the other way, so the nodes begin as "rgb+bgr" and "cmy+ymc".
        KNyxMesh* more = nodes[0]->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy);
        for (KNyxNode* node : nodes)
            node->AddNodeAttribute(more);
        std::ranges::copy(std::array{2, 1, 0},
                          KNyxLockedArray<int>(more->GetLayer(0)->GetMaterials()->GetIndexArray()).begin());
        change(*nodes[0], *nodes[1]);
        const auto drawAll = [](KNyxScene& drawn) {
            return Draw(*drawn.GetRootNode()->GetChild(0)) + ' ' + Draw(*drawn.GetRootNode()->GetChild(1));
        };
        EXPECT_EQ(drawAll(*scene), colors);
        for (const char* format : {kVersion7, "NYX binary (*.nyx)"})
            EXPECT_EQ(drawAll(*Carry(Carry(scene, format), format)), colors) << format;
        EXPECT_EQ(drawAll(*scene), colors);
    }
}

TEST_F(PolygonMaterials, StayWhereAnotherNodeWithTheMeshesNeverHadAny)
{
    KNyxScene* scene = ReadScene(false);
    KNyxNode *car = scene->GetRootNode()->GetChild(0), *plain = Make("plain", scene->GetRootNode());
    SetIndices(*car, {0, 0, 2});
    car->AddNodeAttribute(car->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy));
    // The other node has both meshes but no material at all. Removing the unused green from the
    // car must not be held up or spoiled by it.
    for (int i = 0; i < 2; ++i)
        plain->AddNodeAttribute(car->GetSrcObject<KNyxMesh>(i));
    car->RemoveMaterial(car->GetMaterial(1));
    EXPECT_EQ(Draw(*car), "rrb+rrb");
    const KNyxScene* copy = Carry(scene, kVersion7);
    for (int i = 0; i < 2; ++i) // in a file it gets those of the first one
        EXPECT_EQ(Draw(*copy->GetRootNode()->GetChild(i)), "rrb+rrb");
}

TEST_F(PolygonMaterials, OfNodesWithOneCommonMeshStayInTheSceneThatIsSaved)
{
    for (bool areInOneScene : {false, true}) {
        KNyxScene *scene = ReadScene(true), *other = KNyxScene::Create(mManager, "");
        KNyxNode *car = scene->GetRootNode()->GetChild(0), *spare = scene->GetRootNode()->GetChild(1);
        SetIndices(*car, {2, 2, 2});
        // Of the two meshes, only the first is shared with the spare node, while the body belongs
        // to the car. The shared one is blue or yellow all over, and the body has the indices {0,
        // 1, 0}.
        KNyxMesh* body = car->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy);
        car->AddNodeAttribute(body);
        std::ranges::copy(std::array{0, 1, 0},
                          KNyxLockedArray<int>(body->GetLayer(0)->GetMaterials()->GetIndexArray()).begin());
        if (!areInOneScene)
            other->GetRootNode()->AddChild(car);
        EXPECT_EQ(Draw(*car) + ' ' + Draw(*spare), "bbb+rgr yyy");
        // Removes magenta and cyan from the back, so place 0 is still cyan at the second step.
        // Yellow alone remains, at another place than blue has at the car, though both nodes share
        // the index.
        for (int i : {1, 0})
            spare->RemoveMaterial(spare->GetMaterial(i));
        // Both scenes are saved twice, so the first save of either has to leave the live nodes fit
        // for the next. The spare is child 1 as long as the car is in its scene, and child 0 once
        // that has moved.
        for (int i = 0; i < 2; ++i) {
            KNyxScene* copy = Carry(spare->GetScene(), kVersion7);
            EXPECT_EQ(Draw(*copy->GetRootNode()->GetChild(areInOneScene)), "yyy");
            EXPECT_EQ(Draw(*Carry(car->GetScene(), kVersion7)->GetRootNode()->GetChild(0)), "bbb+rgr");
        }
        EXPECT_EQ(Draw(*car) + ' ' + Draw(*spare), "bbb+rgr yyy");
    }
}

TEST_F(PolygonMaterials, StayWhenTheSecondMeshOfTheirNodeIsGivenOthers)
{
    for (bool isShared : {false, true}) {
        KNyxScene* scene = ReadScene(isShared);
        KNyxMesh* more =
            scene->GetRootNode()->GetChild(0)->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy);
        for (int i = 0; i <= isShared; ++i)
            scene->GetRootNode()->GetChild(i)->AddNodeAttribute(more);
        // Gives yellow, black and cyan to the element of the second mesh, not to a node. The first
        // mesh has to stay with the colours of its nodes.
        for (int i = 0; i < 3; ++i)
            more->GetLayer(0)->GetMaterials()->GetDirectArray().SetAt(i, MakeMaterial(scene, "ykc"[i]));
        if (!isShared) { // else no order fits both nodes
            EXPECT_EQ(Draw(*scene->GetRootNode()->GetChild(0)), "rgb+ykc");
        }
        KNyxScene* copy = Carry(scene, kVersion7);
        for (int i = 0; i <= isShared; ++i)
            EXPECT_EQ(Draw(*copy->GetRootNode()->GetChild(i)), i == 0 ? "rgb+ykc" : "cmy+ykc");
    }
}

TEST_F(PolygonMaterials, OfClonesAreThoseOfTheOriginal)
{
    // The clone is made while red's polygon is empty. With either policy it has to show the same
    // hole, live and after saving, and not fill it with green.
    for (int policy : {KNyxCloneManager::sConnectToClone, KNyxCloneManager::sConnectToOriginal}) {
        KNyxScene* scene = ReadScene(true);
        KNyxNode* node = scene->GetRootNode()->GetChild(0);
        node->RemoveMaterial(node->GetMaterial(0));
        scene->GetRootNode()->AddChild(
            KNyxCast<KNyxNode>(KCloneNyxObject(node, scene, policy, 0, KNyxObject::eCloneCopy, {}, 9)));
        EXPECT_EQ(GetColors(*scene), "-gb cmy -gb") << policy;
        EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "-gb cmy -gb") << policy;
    }
}

TEST_F(PolygonMaterials, OfClonesAreNoneThatNoPolygonHad)
{
    for (int policy : {KNyxCloneManager::sConnectToClone, KNyxCloneManager::sConnectToOriginal}) {
        KNyxScene* scene = ReadScene(false);
        KNyxNode* node = scene->GetRootNode()->GetChild(0);
        SetIndices(*node, {0, 0, 1}); // blue is unused
        std::vector<Material*> materials;
        for (int i = 0; i < 3; ++i)
            materials.push_back(node->GetMaterial(i));
        // Takes them off and adds them again in the same order, which leaves the colours as they
        // were.
        node->RemoveAllMaterials(); // so that they come after the mesh, also in the clone
        for (Material* material : materials)
            node->AddMaterial(material);
        EXPECT_EQ(GetColors(*scene), "rrg");
        auto* clone =
            KNyxCast<KNyxNode>(KCloneNyxObject(node, scene, policy, 0, KNyxObject::eCloneCopy, {}, 9));
        scene->GetRootNode()->AddChild(clone);
        // Red leaves the clone, and blue is unused there. Blue came over with the clone as a known
        // spare, so it must not step in; yellow takes the two polygons and the original stays
        // "rrg".
        clone->RemoveMaterial(clone->GetMaterial(0));
        clone->AddMaterial(MakeMaterial(scene, 'y'));
        EXPECT_EQ(GetColors(*scene), "rrg yyg") << policy;
    }
}

TEST_F(PolygonMaterials, OfNodesThatGetTheirOwnMeshStay)
{
    for (int loser : {0, 1}) {
        KNyxScene* scene = ReadScene(true);
        scene->GetRootNode()->GetChild(loser)->GetMaterial(0)->Destroy();
        // The second node gets its own mesh first, then the first node. Both checks in between
        // must show the same colours, although after one step a node has left the common mesh and
        // the other hasn't.
        for (int i : {1, 0}) {
            KNyxNode* node = scene->GetRootNode()->GetChild(i);
            node->SetNodeAttribute(node->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy));
            EXPECT_EQ(GetColors(*scene), loser == 0 ? "-gb cmy" : "rgb -my") << i;
            EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), loser == 0 ? "-gb cmy" : "rgb -my") << i;
        }
        // Black must find the hole in the copied mesh, which is therefore carried along with the
        // copy.
        scene->GetRootNode()->GetChild(loser)->AddMaterial(MakeMaterial(scene, 'k'));
        EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), loser == 0 ? "kgb cmy" : "rgb kmy");
    }
}

TEST_F(PolygonMaterials, OfNewNodesAreTheirOwnOrElseThoseOfTheCopiedMesh)
{
    enum EMesh { eSame, eCopy, eCopyOfShared };
    const struct
    {
        const char* materials; // those of the source where it is empty
        EMesh mesh;
        const char* colors;
    } cases[] = {{"ycm", eSame, "kgb myc"},
                 {"ycm", eCopy, "kgb myc"},
                 {"", eCopy, "kgb kgb"},
                 {"", eCopyOfShared, "rgb kmy kmy"},
                 {nullptr, eCopy, "kgb kgb"}};
    for (const auto& [materials, way, colors] : cases) {
        for (bool hasMeshFirst : {false, true}) {
            SCOPED_TRACE(testing::Message() << colors << ", " << hasMeshFirst);
            KNyxScene* scene = ReadScene(way == eCopyOfShared);
            KNyxNode* source = scene->GetRootNode()->GetChild(way == eCopyOfShared);
            // After this the source lists green, blue, black, and black has the left polygon. For
            // a new node "ycm" means yellow for green, cyan for blue and magenta for black, hence
            // "myc" from left to right.
            source->RemoveMaterial(source->GetMaterial(0));
            source->AddMaterial(MakeMaterial(scene, 'k'));
            KNyxNode* node = Make("node", scene->GetRootNode());
            KNyxMesh* mesh = source->GetMesh();
            if (way != eSame)
                mesh = mesh->TypedClone(scene, KNyxObject::eCloneCopy);
            if (hasMeshFirst)
                node->SetNodeAttribute(mesh);
            if (materials)
                AddMaterials(*node, materials);
            for (int i = 0; materials && !*materials && i < 3; ++i)
                node->AddMaterial(source->GetMaterial(i));
            if (!hasMeshFirst)
                node->SetNodeAttribute(mesh);
            for (const char* format : {kVersion7, "NYX binary (*.nyx)", "Collada DAE (*.dae)"}) {
                EXPECT_EQ(GetColors(*Carry(scene, format)), colors) << format;
                EXPECT_EQ(GetColors(*scene), colors) << format;
                // A null in the table means that the node gets no materials at all. It shows those
                // of the mesh, but neither drawing nor saving may put any into its list.
                EXPECT_EQ(node->GetMaterialCount(), materials ? 3 : 0) << format;
            }
        }
    }
}

TEST_F(PolygonMaterials, OfNewNodesAreThoseOfTheNodeThatHasThem)
{
    for (int exchanging : {0, 1}) {
        for (int model : {0, 1}) {
            for (bool hasMeshFirst : {false, true}) {
                SCOPED_TRACE(testing::Message() << exchanging << model << hasMeshFirst);
                KNyxScene* scene = ReadScene(true);
                KNyxNode* nodes[] = {scene->GetRootNode()->GetChild(0), scene->GetRootNode()->GetChild(1)};
                // One of the two nodes exchanges its first material, so their lists are now in
                // different orders for the same index array. The new node copies either list and
                // must show the colours of the node it copied from, whichever that is.
                nodes[exchanging]->RemoveMaterial(nodes[exchanging]->GetMaterial(0));
                nodes[exchanging]->AddMaterial(MakeMaterial(scene, 'k'));
                KNyxNode* node = Make("node", scene->GetRootNode());
                if (hasMeshFirst)
                    node->SetNodeAttribute(nodes[0]->GetMesh());
                for (int i = 0; i < 3; ++i)
                    node->AddMaterial(nodes[model]->GetMaterial(i));
                if (!hasMeshFirst)
                    node->SetNodeAttribute(nodes[0]->GetMesh());
                const std::string colors[] = {exchanging == 0 ? "kgb" : "rgb",
                                              exchanging == 0 ? "cmy" : "kmy"};
                const std::string expected = colors[0] + ' ' + colors[1] + ' ' + colors[model];
                EXPECT_EQ(GetColors(*scene), expected);
                EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), expected);
            }
        }
    }
}

TEST_F(PolygonMaterials, OfANewNodeAreThoseOfTheOneWhosePlaceItTakes)
{
    for (bool haveCommon : {false, true}) {
        for (bool hasMeshFirst : {false, true}) {
            SCOPED_TRACE(testing::Message() << haveCommon << hasMeshFirst);
            KNyxScene* scene = ReadScene(true);
            KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
            // All polygons have place 1, which is green at the first node and magenta at the
            // second. The new node takes over the mesh and the list of the first one, which is
            // destroyed afterwards.
            SetIndices(*first, {1, 1, 1});
            if (haveCommon)
                second->AddMaterial(first->GetMaterial(2));
            // Shortens the second node's list, so the common index may have to be counted
            // differently for each node while the new one is being set up.
            second->RemoveMaterial(second->GetMaterial(0)); // which no polygon has
            KNyxNode* node = Make("node", scene->GetRootNode());
            KNyxNodeAttribute* mesh = first->RemoveNodeAttribute(first->GetMesh());
            if (hasMeshFirst)
                node->SetNodeAttribute(mesh);
            for (int i = 0; i < 3; ++i)
                node->AddMaterial(first->GetMaterial(i));
            if (!hasMeshFirst)
                node->SetNodeAttribute(mesh);
            first->Destroy();
            EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "mmm ggg");
            EXPECT_EQ(Draw(*second) + ' ' + Draw(*node), "mmm ggg");
        }
    }
}

TEST_F(PolygonMaterials, OfADuplicateAreThoseOfTheNodeThatHasTheirOrderNow)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
    Material *red = first->GetMaterial(0), *green = first->GetMaterial(1);
    for (KNyxNode* node : {first, second}) {
        node->RemoveAllMaterials();
        // The first node has red, green and the second green, red, so at first the same index
        // means opposite colours at them.
        node->AddMaterial(node == first ? red : green);
        node->AddMaterial(node == first ? green : red);
    }
    SetIndices(*first, {0, 1, 0});
    first->RemoveAllMaterials(); // to sort them
    for (Material* material : {green, red})
        first->AddMaterial(material);
    // The first node's list is green, red by now, the same as the second's, and {1, 0, 1} gives
    // "rgr" at both. The new node copies the second and must follow this order, not the one that
    // the first had before.
    SetIndices(*first, {1, 0, 1});
    EXPECT_EQ(GetColors(*scene), "rgr rgr");
    KNyxNode* node = Make("node", scene->GetRootNode());
    node->SetNodeAttribute(second->GetMesh());
    for (Material* material : {second->GetMaterial(0), second->GetMaterial(1)})
        node->AddMaterial(material);
    EXPECT_EQ(GetColors(*scene), "rgr rgr rgr");
}

TEST_F(PolygonMaterials, OfADuplicateWithItsOwnMeshStayAfterAnotherNodeWasSorted)
{
    KNyxScene* scene = ReadScene(false);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = Make("second", scene->GetRootNode());
    for (Material* material : List(*first))
        second->AddMaterial(material);
    second->SetNodeAttribute(first->GetMesh());
    // Both lists become blue, green, red, and {2, 1, 0} written afterwards restores "rgb". The
    // copy has its own mesh and the sorted list, and must not be read by the order before the
    // sorting.
    for (KNyxNode* node : {first, second})
        SortMaterials(*node, std::less());
    SetIndices(*first, {2, 1, 0});
    KNyxNode* copy = Make("copy", scene->GetRootNode());
    for (Material* material : List(*second))
        copy->AddMaterial(material);
    copy->SetNodeAttribute(second->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy));
    EXPECT_EQ(GetColors(*scene), "rgb rgb rgb");
}

TEST_F(PolygonMaterials, OfAVariantAreExchangedAlsoWhereItsModelWasSorted)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode* model = scene->GetRootNode()->GetChild(0);
    model->RemoveMaterial(model->GetMaterial(2));
    SetIndices(*model, {0, 1, 1});
    EXPECT_EQ(GetColors(*scene), "rgg cmm");
    // The model's list changes from red, green to green, red, and the indices are rewritten to {1,
    // 0, 0} to suit. The second node, with cyan and magenta in the first places, therefore shows
    // "mcc".
    SortMaterials(*model, std::less());
    SetIndices(*model, {1, 0, 0});
    KNyxNode* variant = Make("variant", scene->GetRootNode());
    const std::vector<Material*> materials = List(*model);
    variant->SetNodeAttribute(model->GetMesh());
    // Red and green in the reverse of the model's order. That is meant as an exchange, so the same
    // indices give "grr" at the variant.
    for (Material* material : {materials[1], materials[0]})
        variant->AddMaterial(material);
    EXPECT_EQ(GetColors(*scene), "rgg mcc grr");
}

TEST_F(PolygonMaterials, AreRightWhenTheSceneIsDrawnOnceAfterAPanelHasListedSome)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
    SetIndices(*first, {2, 2, 2});
    // Magenta and cyan have no polygon and leave from the back, so yellow ends up at 0 while blue
    // is still at 2 in the other list. One index has to serve both.
    for (int unused : {1, 0})
        second->RemoveMaterial(second->GetMaterial(unused));
    List(*first);
    // The array is fetched once, after one node was listed but not the other. The index read from
    // it must then be right for both nodes without a further call on the mesh.
    const auto& indices = GetIndices(*first);
    std::string colors;
    for (const KNyxNode* node : {first, second}) {
        const Material* material = node->GetMaterial(indices.GetAt(0));
        colors += material ? material->GetName() : "-";
    }
    EXPECT_EQ(colors, "by");
}

TEST_F(PolygonMaterials, AreRightWhenAProgramThatKeepsItsMeshesDrawsAfterAPanelHasListedSome)
{
    KNyxScene* scene = ReadScene(false);
    KNyxNode* nodes[3] = {scene->GetRootNode()->GetChild(0)};
    SetIndices(*nodes[0], {2, 1, 2});
    // The first entry is the node that was read; the two others are made here with its materials
    // and mesh. All three therefore have one list and one index array.
    for (KNyxNode*& node : std::span(nodes).subspan(1)) {
        node = Make("node", scene->GetRootNode());
        for (Material* material : List(*nodes[0]))
            node->AddMaterial(material);
        node->SetNodeAttribute(nodes[0]->GetMesh());
    }
    // The reference is fetched before the unused red leaves the second node, and it is used for
    // all reading below. The mesh isn't asked for its element again, so the array itself must give
    // the right numbers.
    const auto& indices = GetIndices(*nodes[0]);
    nodes[1]->RemoveMaterial(nodes[1]->GetMaterial(0));
    List(*nodes[2]);
    std::string colors;
    for (const KNyxNode* node : nodes) {
        for (int i = 0; i < indices.GetCount(); ++i) {
            const Material* material = node->GetMaterial(indices.GetAt(i));
            colors += material ? material->GetName() : "-";
        }
    }
    EXPECT_EQ(colors, "bgbbgbbgb");
}

TEST_F(PolygonMaterials, OfTheLastNodeStayWhenItGetsTheListOfAnother)
{
    const struct
    {
        const char* name;
        std::function<void(KNyxNode&, KNyxNode&)> change;
        const char* colors;
    } cases[] = {
        {"sorted, once the other has ended",
         [](auto& first, auto& last) {
             // Just the last node remains. Sorted downwards its list is red, green, blue, so 1 is
             // green.
             first.Destroy();
             SortMaterials(last, std::greater());
             SetIndices(last, {1, 1, 1});
         },
         "ggg"},
        {"with yellow for green in both",
         [&](auto& first, auto& last) {
             Material* yellow = MakeMaterial(first.GetScene(), 'y');
             for (KNyxNode* node : {&first, &last}) {
                 // Green is unused at the first node but has all polygons at the last. Yellow thus
                 // comes as a spare at one and as the successor at the other, and each must keep
                 // its part even though it is one object.
                 node->RemoveMaterial(node->GetMaterial(node->GetMaterialIndex("g")));
                 node->AddMaterial(yellow);
                 node->GetMesh()->GetLayer(0)->GetMaterials()->GetDirectArray().GetCount();
             }
         },
         "bbb yyy"},
        {"with yellow for blue in both, once it has got a copy of the mesh",
         [&](auto& first, auto& last) {
             last.SetNodeAttribute(last.GetMesh()->TypedClone(first.GetScene(), KNyxObject::eCloneCopy));
             Material* yellow = MakeMaterial(first.GetScene(), 'y');
             for (KNyxNode* node : {&first, &last}) {
                 node->RemoveMaterial(node->GetMaterial(node->GetMaterialIndex("b")));
                 node->AddMaterial(yellow);
             }
         },
         "yyy ggg"},
        {"yellow alone, as the other, once it has got a copy of the mesh",
         [&](auto& first, auto& last) {
             last.SetNodeAttribute(last.GetMesh()->TypedClone(first.GetScene(), KNyxObject::eCloneCopy));
             Material* yellow = MakeMaterial(first.GetScene(), 'y');
             for (const char* unused : {"r", "g", "b"}) {
                 for (KNyxNode* node : {&first, &last}) {
                     // Leaves each node with the one that its polygons have, blue at the first and
                     // green at the last. Yellow then follows both.
                     if (*unused != (node == &first ? 'b' : 'g'))
                         node->RemoveMaterial(node->GetMaterial(node->GetMaterialIndex(unused)));
                 }
             }
             for (KNyxNode* node : {&first, &last}) {
                 node->RemoveMaterial(node->GetMaterial(0));
                 node->AddMaterial(yellow);
             }
         },
         "yyy yyy"}};
    for (const auto& [name, change, colors] : cases) {
        SCOPED_TRACE(name);
        KNyxScene* scene = ReadScene(true);
        KNyxNode *first = scene->GetRootNode()->GetChild(0), *last = scene->GetRootNode()->GetChild(1);
        last->RemoveAllMaterials();
        // The last node has the first node's materials in the order red, blue, green. Index 2 is
        // blue at the first and green at the last, and the scene is carried through a file in this
        // state.
        for (int i : {0, 2, 1})
            last->AddMaterial(first->GetMaterial(i));
        SetIndices(*first, {2, 2, 2});
        scene = Carry(scene, kVersion7);
        change(*scene->GetRootNode()->GetChild(0), *scene->GetRootNode()->GetChild(1));
        EXPECT_EQ(GetColors(*scene), colors);
    }
}

TEST_F(PolygonMaterials, OfANodeThatComesBackWithAllOthersAreThoseAtTheIndices)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
    SetIndices(*first, {1, 2, 1});
    // The second node goes away with a copy, so the common mesh belongs to the first alone and may
    // be renumbered when the unused red leaves.
    second->SetNodeAttribute(first->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy));
    first->RemoveMaterial(first->GetMaterial(0)); // which no polygon has
    // The polygon in the middle has blue, which has moved from 2 to 1 with red gone. The array is
    // {0, 1, 0} then, and it is by these numbers that the second node's black and cyan give "kck"
    // on its return.
    EXPECT_EQ(GetIndices(*first).GetAt(1), 1);
    second->RemoveAllMaterials();
    AddMaterials(*second, "kc");
    second->SetNodeAttribute(first->GetMesh());
    EXPECT_EQ(GetColors(*scene), "gbg kck");
}

TEST_F(PolygonMaterials, OfADuplicateAreThoseListedAlsoIfItIsAskedForEach)
{
    for (bool hasMeshFirst : {false, true}) {
        KNyxScene* scene = ReadScene(true);
        KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
        SetIndices(*first, {0, 0, 0});
        second->RemoveAllMaterials();
        // The same three in reverse, so index 0 is red at the first node and blue at the second.
        for (int i : {2, 1, 0})
            second->AddMaterial(first->GetMaterial(i));
        EXPECT_EQ(GetColors(*scene), "rrr bbb");
        for (KNyxNode* node : {first, second}) { // by name
            const std::vector<Material*> materials = List(*node);
            node->RemoveAllMaterials();
            // Both nodes are sorted to blue, green, red. With the 2 written below, both turn red,
            // and a copy of the second node's list must do so too, although that list once meant
            // blue.
            for (const char* name : {"b", "g", "r"})
                node->AddMaterial(*std::ranges::find(materials, std::string_view(name), &Material::GetName));
        }
        SetIndices(*first, {2, 2, 2});
        KNyxNode* copy = Make("copy", scene->GetRootNode());
        const std::vector<Material*> materials = List(*second);
        if (hasMeshFirst)
            copy->SetNodeAttribute(first->GetMesh());
        for (Material* material : materials) {
            // Asks for each name before adding it, which is a look at a half-filled list. The copy
            // must end up the same as if it had been filled in one go.
            if (copy->GetMaterialIndex(material->GetName()) < 0)
                copy->AddMaterial(material);
        }
        if (!hasMeshFirst)
            copy->SetNodeAttribute(first->GetMesh());
        EXPECT_EQ(GetColors(*scene), "rrr rrr rrr") << hasMeshFirst;
    }
}

TEST_F(PolygonMaterials, AreThoseAtTheIndicesThatAnUndoWritesToNewNodes)
{
    KNyxScene* scene = ReadScene(true);
    KNyxMesh* mesh = scene->GetRootNode()->GetChild(0)->GetMesh();
    std::vector<Material*> materials[2];
    SetIndices(*scene->GetRootNode()->GetChild(0), {1, 1, 1});
    for (int i = 0; i < 2; ++i) {
        KNyxNode& node = *scene->GetRootNode()->GetChild(i);
        node.RemoveMaterial(node.GetMaterial(2));
        // What is left at each node after the third has gone: red and green, or cyan and magenta.
        // Index 1 means green at one and magenta at the other.
        materials[i] = {node.GetMaterial(0), node.GetMaterial(1)};
    }
    EXPECT_EQ(GetColors(*scene), "ggg mmm");
    scene->GetRootNode()->GetChild(1)->RemoveMaterial(materials[1][0]); // which no polygon has
    for (const std::vector<Material*>& former : materials) {
        // In each round the front child is the node to be replaced, since new nodes are appended
        // and the old one is destroyed at the end. After two rounds the new nodes stand in the
        // former order.
        KNyxNode *old = scene->GetRootNode()->GetChild(0), *node = Make("node", scene->GetRootNode());
        node->SetNodeAttribute(mesh);
        for (Material* material : former)
            node->AddMaterial(material);
        old->Destroy();
    }
    // The undo writes 1 everywhere, a number that refers to the two restored lists. It must hold
    // for both, although the second node had lost cyan and its green or magenta may have had other
    // numbers in between.
    for (int i = 0; i < 3; ++i)
        GetIndices(*scene->GetRootNode()->GetChild(0)).SetAt(i, 1);
    EXPECT_EQ(GetColors(*scene), "ggg mmm");
}

TEST_F(PolygonMaterials, StayWhenLayersAreFilledRightAfterAChange)
{
    for (bool isShared : {false, true}) {
        KNyxScene* scene = ReadScene(isShared);
        KNyxNode* node = scene->GetRootNode()->GetChild(0);
        SetIndices(*node, {2, 1, 2});
        node->RemoveMaterial(node->GetMaterial(0));
        // Fills the elements of the whole scene straight after the removal, with no look in
        // between. Red had no polygon, so no colour may change at either node.
        scene->BuildMaterialLayersDirectArray();
        EXPECT_EQ(GetColors(*scene), isShared ? "bgb ymy" : "bgb");
    }
}

TEST_F(PolygonMaterials, OfANewNodeAreItsOwnWhereItLacksThoseOfTheFormer)
{
    KNyxScene* scene = ReadScene(true);
    for (int i : {0, 1}) { // as for the parts of a mesh that is split by its materials
        KNyxNode *former = scene->GetRootNode()->GetChild(i), *part = Make("part", scene->GetRootNode());
        // Has to be done before the mesh is taken away, because the indices are reached through
        // the node. The polygons all have the first material, which the part doesn't get.
        SetIndices(*former, {0, 0, 0});
        part->SetNodeAttribute(former->RemoveNodeAttribute(former->GetMesh()));
        // The part has a single material, the former node's second. As it lacks the one that the
        // polygons had, they show the one it has and don't stay empty.
        part->AddMaterial(former->GetMaterial(1));
        former->RemoveAllMaterials();
    }
    EXPECT_EQ(GetColors(*scene), "ggg mmm");
    EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "ggg mmm");
}

TEST_F(PolygonMaterials, OfNewNodesStayWhenThoseOfTheFirstOneChange)
{
    const struct
    {
        std::function<void(KNyxNode&, KNyxNode&)> change;
        const char* colors;
    } cases[] = {{[&](auto& first, auto&) {
                      first.RemoveMaterial(first.GetMaterial(0)); // green
                      first.AddMaterial(MakeMaterial(first.GetScene(), 'y'));
                  },
                  "kyb kcb"},
                 {[&](auto& first, auto& second) {
                      Material* yellow = MakeMaterial(first.GetScene(), 'y');
                      first.AddMaterial(yellow);
                      second.AddMaterial(yellow);
                      // Blue leaves both nodes at once. Yellow has been added to both before and
                      // takes its place in each, without touching green at one or cyan at the
                      // other.
                      first.GetMaterial(1)->Destroy(); // blue, which both have
                  },
                  "kgy kcy"},
                 {[](auto& first, auto&) { first.Destroy(); }, "kcb"}};
    for (const auto& [change, colors] : cases) {
        for (bool hasMeshFirst : {false, true}) {
            SCOPED_TRACE(testing::Message() << colors << ", " << hasMeshFirst);
            KNyxScene* scene = ReadScene(false);
            KNyxNode *first = scene->GetRootNode()->GetChild(0), *node = Make("node", scene->GetRootNode());
            first->RemoveMaterial(first->GetMaterial(0));
            first->AddMaterial(MakeMaterial(scene, 'k'));
            if (hasMeshFirst)
                node->SetNodeAttribute(first->GetMesh());
            // The first node lists green, blue, black. The new one has cyan in green's place and
            // shares blue and black, so the scene begins as "kgb kcb".
            AddMaterials(*node, "c"); // for green
            node->AddMaterial(first->GetMaterial(1));
            node->AddMaterial(first->GetMaterial(2));
            if (!hasMeshFirst)
                node->SetNodeAttribute(first->GetMesh());
            change(*first, *node);
            EXPECT_EQ(GetColors(*scene), colors);
        }
    }
}

TEST_F(PolygonMaterials, OfNewNodesCountThoseThatNoPolygonHas)
{
    KNyxScene* scene = ReadScene(false);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *node = Make("node", scene->GetRootNode());
    SetIndices(*first, {0, 0, 2}); // green is unused
    first->RemoveMaterial(first->GetMaterial(0));
    first->AddMaterial(MakeMaterial(scene, 'k'));
    node->SetNodeAttribute(first->GetMesh());
    // The first node's list is green, blue, black with black on two polygons and blue on one.
    // Green has none but still takes a place in the count, so yellow stands for black and magenta
    // for blue: "yym".
    AddMaterials(*node, "cmy"); // for green, blue and black
    EXPECT_EQ(GetColors(*scene), "kkb yym");
}

TEST_F(PolygonMaterials, OfACopyTakeThePlacesOfTheNodeThatHasThemAll)
{
    for (int way = 0; way < 4; ++way) {
        // The lowest bit chooses the node whose materials are copied, and the other whether green
        // is exchanged afterwards.
        const int model = way % 2;
        const bool isExchanging = way > 1; // green, the new one first
        KNyxScene* scene = ReadScene(true);
        KNyxNode* nodes[] = {scene->GetRootNode()->GetChild(0), scene->GetRootNode()->GetChild(1)};
        nodes[1]->RemoveAllMaterials();
        // The second node has the same objects in the order green, blue, red, so it shows "gbr".
        // After red has given way to black at the first node, its list is green, blue, black.
        for (int i : {1, 2, 0})
            nodes[1]->AddMaterial(nodes[0]->GetMaterial(i));
        nodes[0]->RemoveMaterial(nodes[0]->GetMaterial(0));
        nodes[0]->AddMaterial(MakeMaterial(scene, 'k'));
        EXPECT_EQ(GetColors(*scene), "kgb gbr");
        KNyxNode* node = Make("node", scene->GetRootNode());
        node->SetNodeAttribute(nodes[0]->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy));
        for (int i = 0; i < 3; ++i)
            node->AddMaterial(nodes[model]->GetMaterial(i));
        if (isExchanging) {
            // Yellow is there before green leaves. Green has the middle polygon by the first model
            // and the left one by the second, so yellow appears in "kyb" or "ybr".
            node->AddMaterial(MakeMaterial(scene, 'y'));
            node->RemoveMaterial(node->GetMaterial(node->GetMaterialIndex("g")));
        }
        const char* const colors[] = {"kgb gbr kgb", "kgb gbr gbr", "kgb gbr kyb", "kgb gbr ybr"};
        EXPECT_EQ(GetColors(*scene), colors[way]);
    }
}

TEST_F(PolygonMaterials, OfANodeThatGetsItsFirstOnesAfterASaveAreTheseAlone)
{
    KNyxScene* scene = ReadScene(false);
    KNyxNode* node = Make("node", scene->GetRootNode());
    node->SetNodeAttribute(scene->GetRootNode()->GetChild(0)->GetMesh());
    // The node has no materials while both files are written. Had saving left it some, cyan,
    // magenta and yellow would come after them and miss the polygons.
    for (const char* format : {kVersion7, "NYX binary (*.nyx)"})
        Carry(scene, format);
    AddMaterials(*node, "cmy");
    EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "rgb cmy");
}

TEST_F(PolygonMaterials, AreBackWhenTheMeshIsRestoredFromACopy)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
    second->RemoveMaterial(second->GetMaterial(0));
    second->AddMaterial(MakeMaterial(scene, 'k'));
    // The copy is made when the second node has already exchanged cyan for black. Painting and
    // assigning the copy back must bring "rgb" to the first node and "kmy" to the second, by the
    // lists they have now.
    KNyxMesh* copy = first->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy);
    SetIndices(*first, {1, 1, 1});
    *first->GetMesh() = *copy;
    copy->Destroy();
    EXPECT_EQ(GetColors(*scene), "rgb kmy");
}

TEST_F(PolygonMaterials, OfNewNodesAreThoseOfTheOthersAfterTheMeshIsRestored)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
    const auto addThoseOf = [](const KNyxNode& source, KNyxNode& node) {
        for (int i = 0; i < 3; ++i)
            node.AddMaterial(source.GetMaterial(i));
    };
    second->RemoveAllMaterials();
    addThoseOf(*first, *second);
    Material *green = first->GetMaterial(1), *black = MakeMaterial(scene, 'k');
    // Both nodes have the same three objects and exchange green for black one after the other. The
    // mesh is then overwritten by its own copy, and a third node with the same list has to agree
    // with them.
    for (KNyxNode* node : {first, second}) {
        node->RemoveMaterial(green);
        node->AddMaterial(black);
    }
    KNyxMesh* copy = first->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy);
    *first->GetMesh() = *copy;
    copy->Destroy();
    KNyxNode* node = Make("node", scene->GetRootNode());
    addThoseOf(*second, *node);
    node->SetNodeAttribute(first->GetMesh());
    EXPECT_EQ(GetColors(*scene), "rkb rkb rkb");
}

TEST_F(PolygonMaterials, GivenToACopyOfTheMeshMayEnd)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
    KNyxMesh* mesh = first->GetMesh();
    // Black is in the element of the mesh only, and the copy made next takes it over. When green
    // is destroyed, the middle polygon becomes empty in the original and in the copy, and yellow,
    // added last, doesn't fill it.
    mesh->GetLayer(0)->GetMaterials()->GetDirectArray().SetAt(0, MakeMaterial(scene, 'k'));
    second->SetNodeAttribute(mesh->TypedClone(scene, KNyxObject::eCloneCopy));
    second->RemoveMaterial(second->GetMaterial(0));
    first->GetMaterial(first->GetMaterialIndex("g"))->Destroy();
    second->AddMaterial(MakeMaterial(scene, 'y'));
    EXPECT_EQ(GetColors(*scene), "k-b k-b");
}

TEST_F(PolygonMaterials, PaintedOnACopyAreThoseOfNodesThatGetItLater)
{
    KNyxScene* scene = ReadScene(true);
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
    KNyxMesh* copy = first->GetMesh()->TypedClone(scene, KNyxObject::eCloneCopy);
    second->SetNodeAttribute(copy);
    for (KNyxNode* node : {first, second}) {
        node->RemoveAllMaterials();
        // Each node has one material and paints its own mesh with the index it was told. The first
        // then gives up its mesh for the second's, where the same number must mean black for it
        // and yellow for the other.
        const int index = node->AddMaterial(MakeMaterial(scene, node == first ? 'k' : 'y'));
        for (int i = 0; i < 3; ++i)
            node->GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray().SetAt(i, index);
    }
    first->SetNodeAttribute(copy);
    EXPECT_EQ(Draw(*first) + ' ' + Draw(*second), "kkk yyy");
    EXPECT_EQ(GetColors(*scene), "kkk yyy");
}

TEST_F(PolygonMaterials, OfNodesInTwoScenesStay)
{
    KNyxScene* scene = ReadScene(true);
    KNyxScene* other = KNyxScene::Create(mManager, "");
    KNyxNode *first = scene->GetRootNode()->GetChild(0), *second = scene->GetRootNode()->GetChild(1);
    // The nodes are in different scenes from here on but keep the common mesh, and the second even
    // gets green from the first scene. Each scene is saved on its own and must show its node's
    // colours.
    other->GetRootNode()->AddChild(second);
    second->RemoveMaterial(second->GetMaterial(1));
    second->AddMaterial(first->GetMaterial(1));
    first->RemoveMaterial(first->GetMaterial(0));
    first->AddMaterial(MakeMaterial(scene, 'k'));
    // Saving one scene may not disturb the node in the other, so both are written twice in turn.
    // The exchange of blue that follows concerns the first scene alone.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "kgb");
        EXPECT_EQ(GetColors(*Carry(other, kVersion7)), "cgy");
    }
    first->AddMaterial(MakeMaterial(scene, 'm')); // instead of blue
    first->RemoveMaterial(first->GetMaterial(first->GetMaterialIndex("b")));
    EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), "kgm");
    EXPECT_EQ(GetColors(*Carry(other, kVersion7)), "cgy");
}

TEST_F(PolygonMaterials, OfNodesThatGetTheMeshLaterAreThoseThatTheyShow)
{
    // What happens to the first node, before another one gets its mesh and its materials
    const struct
    {
        const char* name;
        std::function<void(KNyxNode&)> change;
        const char* colors;
    } cases[] = {
        {"removes red, which no polygon has",
         [](auto& node) {
             SetIndices(node, {1, 2, 2});
             node.RemoveMaterial(node.GetMaterial(0));
         },
         "gbb"},
        {"removes red", [](auto& node) { node.RemoveMaterial(node.GetMaterial(0)); }, "-gb"},
        {"exchanges red",
         [&](auto& node) {
             node.GetMaterial(0)->Destroy();
             node.AddMaterial(MakeMaterial(node.GetScene(), 'y'));
         },
         "ygb"},
    };
    // Hides the enumeration of the same name above within this test. The former node keeps the
    // mesh beside the new one, keeps it until it is destroyed, or gives it up beforehand.
    enum EWay { eShared, eSharedAndGivenUp, eMoved, eWayCount };
    for (const auto& [name, change, colors] : cases) {
        for (bool hasMeshFirst : {false, true}) {
            for (int way = eShared; way < eWayCount; ++way) {
                SCOPED_TRACE(testing::Message() << name << ", " << hasMeshFirst << ", " << way);
                KNyxScene* scene = ReadScene(false);
                KNyxNode* former = scene->GetRootNode()->GetChild(0);
                KNyxMesh* mesh = former->GetMesh();
                // The change is finished before the new node exists, and the list is read only
                // afterwards. The new node thus gets what is left, such as green and blue, and has
                // to show the former node's hole as well.
                change(*former);
                KNyxNode* node = Make("node", scene->GetRootNode());
                std::vector<Material*> materials;
                for (int i = 0; i < former->GetMaterialCount(); ++i)
                    materials.push_back(former->GetMaterial(i));
                if (way == eMoved)
                    former->RemoveNodeAttribute(mesh);
                if (hasMeshFirst)
                    node->SetNodeAttribute(mesh);
                for (Material* material : materials)
                    node->AddMaterial(material);
                if (!hasMeshFirst)
                    node->SetNodeAttribute(mesh);
                if (way == eSharedAndGivenUp)
                    former->Destroy();
                // Two words are expected only where the former node still has the mesh. In the
                // other ways it is destroyed or has no mesh, and GetColors passes over it.
                const std::string expected = way == eShared ? std::string(colors) + ' ' + colors : colors;
                EXPECT_EQ(GetColors(*scene), expected);
                EXPECT_EQ(GetColors(*Carry(scene, kVersion7)), expected);
            }
        }
    }
}

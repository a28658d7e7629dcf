/*
 * Plays steps chosen by bytes in three scenes of one manager and keeps a plain list of what the
 * nodes should show. A step changes the objects and the list side by side; then Check describes
 * each listed node twice, once from the objects and once from the list, and compares the two
 * texts. Both descriptions must therefore put the same words in the same order. The first
 * difference is stored as the fault and ends the play, which then returns the log of steps with
 * it. Since the bytes alone make the choices, the same bytes play the same steps.
 */
#include "tests/fuzz/scene_host.h"

#include "nyxfilesdk/nyxsdk.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "tests/temporary_folder.h"

#include <fstream>
#include <map>
#include <set>
#include <sstream>

using namespace nyxsdk_cm_infra;

namespace
{

// The number of slots in mScenes; a scene is known to the list by its index there.
constexpr int kSceneCount = 3;
// MakeModel and CopyNode do nothing once there are so many nodes. A choice takes a single byte, so
// the limit must stay at 256 or below for all nodes to be within reach.
constexpr int kMostNodes = 40;

// Rounds, so that 6.9999 still reads as 7.
std::string TextOf(double number) { return std::to_string(int(std::lround(number))); }

// What a node shows, by the objects

/// The value of the only key, in a stack or in a take.
std::string TellMotion(KNyxProperty property, const char* channel)
{
    // Animate uses one of these two names for a property, and the first that has a key is told.
    for (const char* name : {"walk", "run"}) {
        const KFCurve* curve = property.GetKFCurve(channel, name);
        // A curve node counts if its layer belongs to a stack of this name, and its curve then
        // goes before that of the take.
        for (int i = 0; auto* node = property.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
            const auto* layer = node->GetDstObject<KNyxAnimLayer>();
            const auto* stack = layer ? layer->GetDstObject<KNyxAnimStack>() : nullptr;
            auto* own = KNyxCast<KNyxAnimCurveKFCurve>(node->GetCurve(channel));
            if (own && own->KeyGetCount() > 0 && stack && std::string_view(stack->GetName()) == name)
                curve = &own->GetKFCurve();
        }
        if (curve && curve->KeyGetCount() > 0)
            return std::string(" ") + name + " " + TextOf(curve->KeyGetValue(0));
    }
    return "";
}

// Tells the first word in the file and not its path, because a picture that was embedded may come
// back in another place.
std::string TellFile(const KString& path)
{
    std::string content;
    std::ifstream(path.Buffer()) >> content;
    return " " + (content.empty() ? "no file" : content);
}

// The first coordinate of a mesh and of its shapes holds the number that MakeModel put there, so
// mesh 7 gives " mesh 7 smile7". Attributes other than meshes and lights give nothing.
std::string TellAttribute(KNyxNodeAttribute* attribute)
{
    if (auto* mesh = KNyxCast<KNyxMesh>(attribute)) {
        std::string text = " mesh " + TextOf(mesh->GetControlPoints()[0][0]);
        for (int i = 0; i < mesh->GetShapeCount(); ++i)
            text += std::string(" ") + mesh->GetShapeName(i) +
                    TextOf(mesh->GetShape(i)->GetControlPoints()[0][0]);
        const auto* skin = mesh->GetSrcObject<KNyxSkin>();
        const auto* cluster = skin ? skin->GetCluster(0) : nullptr;
        const KNyxNode* bone = cluster ? cluster->GetLink() : nullptr;
        return text + (bone ? std::string(" bone ") + bone->GetName() : "");
    }
    if (auto* light = KNyxCast<KNyxLight>(attribute))
        return " light" + TellMotion(light->Intensity, nullptr) + TellFile(light->GetFileName());
    return "";
}

// The order of attribute, motion, materials and target is that of KList::Tell and must change in
// both together.
std::string Tell(KNyxNode& node)
{
    std::string text = TellAttribute(node.GetNodeAttribute()) + TellMotion(node.LclTranslation, "X");
    for (int i = 0; const KNyxSurfaceMaterial* material = node.GetMaterial(i); ++i) {
        text += std::string(" ") + material->GetName();
        if (const auto* texture =
                material->FindProperty(KNyxSurfaceMaterial::sDiffuse).GetSrcObject<KNyxTexture>())
            text += std::string(" ") + texture->GetName() + TellFile(texture->GetFileName());
    }
    if (const KNyxNode* target = node.GetTarget())
        text += std::string(" looks at ") + target->GetName();
    return text;
}

/// The names of those that a pose, a set, a container or a constraint tells of, in the order of the alphabet.
std::set<std::string> TellNodes(const KNyxObject& rig)
{
    std::set<std::string> names;
    auto add = [&](const KNyxObject* node) {
        if (node)
            names.insert(node->GetName());
    };
    if (const auto* pose = KNyxCast<KNyxPose>(&rig)) {
        for (int i = 0; i < pose->GetCount(); ++i)
            add(pose->GetNode(i));
    } else if (const auto* constraint = KNyxCast<KNyxConstraint>(&rig)) {
        add(constraint->GetConstrainedObject());
        add(constraint->GetConstraintSource(0));
    }
    // Nodes connected directly are added for poses and constraints too. One found both ways counts
    // once, as the names form a set.
    for (int i = 0; const auto* node = rig.GetSrcObject<KNyxNode>(i); ++i)
        add(node);
    return names;
}

// The same, by a plain list

struct KShown
{
    // An index into KHost::mScenes.
    int scene = 0;
    std::string parent = "RootNode";
    int attribute = 0; // a key of KList::attributes
    std::string motion;
    // Numbers of materials in the order that the node has them; ShareMaterial and CopyNode rely on
    // equal positions. Material 5 is named "m5" and is a key of KList::textures.
    std::vector<int> materials;
    std::string target;
};

// Nodes that share an attribute hold the same key to it. The bone is a name that may outlive its
// node, and KList::Tell leaves it out then.
struct KAttribute
{
    std::string text;
    std::string bone;
};

/// A pose, a set, a container or a constraint.
struct KRig
{
    std::set<std::string> nodes;
    bool isConstraint;
};

// What the scenes should hold. Node names are unique over all scenes and aren't used again, so a
// name left over from a deleted node can't come to mean another one.
struct KList
{
    std::map<std::string, KShown> nodes;
    std::map<int, KAttribute> attributes;
    std::map<int, int> textures; // by material
    std::map<std::string, KRig> rigs;

    /// The scene is that of a file, which has no nodes of others; -1 for none.
    std::string Tell(const KShown& node, int scene) const
    {
        // Bones and targets count only while their node is in the list and, for a file, in the
        // scene that was saved.
        auto has = [&](const std::string& name) {
            const auto found = nodes.find(name);
            return found != nodes.end() && (scene < 0 || found->second.scene == scene);
        };
        std::string text;
        if (const auto attribute = attributes.find(node.attribute); attribute != attributes.end()) {
            text = attribute->second.text;
            if (has(attribute->second.bone))
                text += " bone " + attribute->second.bone;
        }
        text += node.motion;
        for (int material : node.materials) {
            // Every material must have a texture in the list, or at() throws. The texture number
            // gives both its name and its picture, so n5 may read " mesh 5 smile5 walk 5 m5 t5
            // picture5".
            const std::string texture = std::to_string(textures.at(material));
            text += " m" + std::to_string(material) + " t" + texture + " picture" + texture;
        }
        return has(node.target) ? text + " looks at " + node.target : text;
    }

    /// Rigs live on without the nodes for which the test holds, but a constraint needs both of its own.
    template <class Test>
    void DropFromRigs(Test test)
    {
        for (auto entry = rigs.begin(); entry != rigs.end();) {
            auto& [nodes, isConstraint] = entry->second;
            // When n2 goes, a pose of n1 and n2 keeps n1, while a constraint of the two is erased.
            const bool hasLost = std::erase_if(nodes, test) > 0;
            entry = nodes.empty() || (hasLost && isConstraint) ? rigs.erase(entry) : std::next(entry);
        }
    }

    // Attributes and textures stay, because nodes in other scenes may share them. Rigs are trimmed
    // in the next CheckRigs.
    void Drop(int scene)
    {
        std::erase_if(nodes, [&](const auto& entry) { return entry.second.scene == scene; });
    }
};

// Owns the manager and the folder. Destroying the manager takes the scenes along, and the folder
// goes after it, since members end after the body of the destructor.
class KHost
{
public:
    explicit KHost(std::span<const uint8_t> choices) : mChoices(choices)
    {
        for (KNyxScene*& scene : mScenes)
            scene = KNyxScene::Create(mManager, "scene");
    }
    ~KHost() { mManager->Destroy(); }

    std::string Play()
    {
        // Checks after each step, so a fault belongs to the last step in the log.
        while (!mChoices.empty() && mFault.empty()) {
            Step();
            Check();
        }
        return mFault.empty() ? "" : mSteps.str() + mFault;
    }

private:
    // Choices

    int Choose(int count)
    {
        // Once the bytes run out every choice is 0, which lets the last step finish.
        if (mChoices.empty())
            return 0;
        // A byte of 20 among 14 choices gives 6, for example.
        const int choice = mChoices.front() % count;
        mChoices = mChoices.subspan(1);
        return choice;
    }

    // Chooses from the list, in the order of its names, and then finds the object in its scene.
    // The check after the step before has shown that it is there. Null stands for an empty list,
    // so of two choices in a row both are null or neither is, and callers test just one.
    KNyxNode* ChooseNode()
    {
        if (mList.nodes.empty())
            return nullptr;
        const auto entry = std::next(mList.nodes.begin(), Choose(int(mList.nodes.size())));
        return mScenes[entry->second.scene]->FindNodeByName(entry->first.c_str());
    }

    // Throws for a node that isn't in the list, such as a root node.
    KShown& Shown(const KNyxNode& node) { return mList.nodes.at(node.GetName()); }

    template <class... T>
    void Say(const T&... words)
    {
        ((mSteps << words << ' '), ...) << '\n';
    }

    void Step()
    {
        // Steps with several cases come up more often: three in 14 make a model, two move a node
        // and two make a rig.
        switch (Choose(14)) {
        case 0:
        case 1:
        case 2:
            return MakeModel(Choose(kSceneCount));
        case 3:
            return ShareAttribute();
        case 4:
            return ShareMaterial();
        case 5:
            return ShareTexture();
        case 6:
        case 7:
            return MoveNode();
        case 8:
            return CopyNode();
        case 9:
            return TakeOutOfFile(Choose(kSceneCount));
        case 10:
            return End(Choose(kSceneCount));
        case 11:
        case 12:
            return MakeRig();
        default:
            return LookAt();
        }
    }

    // Steps

    std::string MakePicture(int number)
    {
        // The content of the file repeats the name without its ending: picture7.png holds
        // "picture7", which is what TellFile reads.
        const std::string path = mFolder / ("picture" + std::to_string(number) + ".png");
        std::ofstream(path) << "picture" << number;
        return path;
    }

    // Puts a single key at time 0 into the stack "walk" for an odd value or "run" for an even one,
    // and returns the words that TellMotion should find: 7 gives " walk 7".
    std::string Animate(int scene, KNyxProperty property, const char* channel, int value)
    {
        const char* name = value % 2 ? "walk" : "run";
        auto* stack = KNyxCast<KNyxAnimStack>(mScenes[scene]->FindSrcObject(KNyxAnimStack::ClassId, name));
        // All animations of that name in a scene share one stack, which is made with its layer the
        // first time.
        if (!stack)
            KNyxAnimLayer::Create(stack = KNyxAnimStack::Create(mScenes[scene], name), "base");
        auto* curve =
            property.GetCurve<KNyxAnimCurveKFCurve>(stack->GetSrcObject<KNyxAnimLayer>(), channel, true);
        curve->KeySetValue(curve->KeyInsert(0), float(value));
        return std::string(" ") + name + " " + std::to_string(value);
    }

    void MakeModel(int scene)
    {
        if (int(mList.nodes.size()) >= kMostNodes)
            return;
        KNyxScene* owner = mScenes[scene];
        // Chosen before the new node exists, so a mesh never starts with its own node as bone.
        KNyxNode* bone = ChooseNode();
        const int number = ++mNumber;
        const std::string id = std::to_string(number);
        KNyxNode* node = KNyxNode::Create(owner, ("n" + id).c_str());
        owner->GetRootNode()->AddChild(node);
        KShown shown;
        shown.scene = scene;
        shown.attribute = number;
        KAttribute& attribute = mList.attributes[number];
        if (Choose(3) > 0) {
            KNyxMesh* mesh = KNyxMesh::Create(owner, "");
            node->SetNodeAttribute(mesh);
            mesh->InitControlPoints(3);
            // The complement of the last index, here -3, ends the polygon, so this is one
            // triangle.
            mesh->SetPolygons(std::vector{0, 1, ~2});
            mesh->GetControlPoints()[0][0] = number;
            KNyxShape* shape = KNyxShape::Create(owner, "");
            shape->InitControlPoints(3);
            shape->GetControlPoints()[0][0] = number;
            mesh->AddShape(shape, "smile");
            attribute.text = " mesh " + id + " smile" + id;
            // A bone is taken from the same scene only. Later moves may still part the two.
            if (bone && Shown(*bone).scene == scene) {
                mesh->AddDeformer(KNyxSkin::Create(owner, ("skin" + id).c_str()));
                KNyxCluster* cluster = KNyxCluster::Create(owner, ("cluster" + id).c_str());
                mesh->GetSrcObject<KNyxSkin>()->AddCluster(cluster);
                cluster->SetLink(bone);
                cluster->AddControlPointIndex(0, 1);
                attribute.bone = bone->GetName();
            }
        } else {
            KNyxLight* light = KNyxLight::Create(owner, "");
            node->SetNodeAttribute(light);
            light->SetFileName(MakePicture(number).c_str());
            attribute.text = " light" + Animate(scene, light->Intensity, nullptr, number) + " picture" + id;
        }
        if (Choose(2))
            shown.motion = Animate(scene, node->LclTranslation, "X", number);
        if (Choose(2)) {
            auto* material = KNyxSurfacePhong::Create(owner, ("m" + id).c_str());
            KNyxTexture* texture = KNyxTexture::Create(owner, ("t" + id).c_str());
            texture->SetFileName(MakePicture(number).c_str());
            material->FindProperty(KNyxSurfaceMaterial::sDiffuse).ConnectSrcObject(texture);
            node->AddMaterial(material);
            shown.materials = {number};
            // The texture starts with the number of its material; ShareTexture and CopyNode let
            // them differ.
            mList.textures[number] = number;
        }
        mList.nodes.emplace("n" + id, shown);
        Say("make n" + id, "in", scene, mList.Tell(shown, -1));
    }

    // The two nodes may lie in different scenes, so an attribute can outlive the scene it was made
    // in. The former attribute of the second node stays in the list unused.
    void ShareAttribute()
    {
        KNyxNode *from = ChooseNode(), *to = ChooseNode();
        if (!from || from == to)
            return;
        Say("share attribute of", from->GetName(), "with", to->GetName());
        to->SetNodeAttribute(from->GetNodeAttribute());
        Shown(*to).attribute = Shown(*from).attribute;
    }

    void ShareMaterial()
    {
        KNyxNode *from = ChooseNode(), *to = ChooseNode();
        KNyxSurfaceMaterial* material = from ? from->GetMaterial(0) : nullptr;
        // Adding a material that the node already has would put the list and the object out of
        // step.
        if (!material || to->GetMaterialIndex(material->GetName()) >= 0)
            return;
        Say("share material of", from->GetName(), "with", to->GetName());
        to->AddMaterial(material);
        Shown(*to).materials.push_back(Shown(*from).materials[0]);
    }

    void ShareTexture()
    {
        KNyxNode *from = ChooseNode(), *to = ChooseNode();
        if (!from || !from->GetMaterial(0) || !to->GetMaterial(0))
            return;
        Say("share texture of", from->GetName(), "with", to->GetName());
        auto getSlot = [](KNyxNode& node) {
            return node.GetMaterial(0)->FindProperty(KNyxSurfaceMaterial::sDiffuse);
        };
        // Replaces the texture of the material itself, so all nodes that share the material show
        // the new one. The list does the same, since its textures hang on materials and not on
        // nodes.
        getSlot(*to).SetSrcObject(getSlot(*from).GetSrcObject<KNyxTexture>());
        mList.textures[Shown(*to).materials[0]] = mList.textures[Shown(*from).materials[0]];
    }

    // Only the moved node gets another parent, but all below it change scene with it.
    void Adopt(KNyxNode& node, int scene, const std::string& parent)
    {
        Shown(node).parent = parent;
        for (KNyxNodeWalk walk(node); const KNyxNode* below = walk.Next();)
            Shown(*below).scene = scene;
    }

    void MoveNode()
    {
        KNyxNode *node = ChooseNode(), *parent = ChooseNode();
        const int scene = Choose(kSceneCount);
        if (!node)
            return;
        // A node can't go below itself or below one of its own descendants. If n1 is above n2,
        // moving n1 below n2 sends it to the root of the chosen scene instead.
        for (const KNyxNode* above = parent; above; above = above->GetParent()) {
            if (above == node)
                parent = nullptr;
        }
        if (!parent)
            parent = mScenes[scene]->GetRootNode();
        // The chosen scene matters for a root only. Any other parent brings its own scene, and a
        // root isn't in the list, so Shown must not be asked for it.
        const bool isRoot = parent == mScenes[scene]->GetRootNode();
        Say("move", node->GetName(), "below", parent->GetName(), "of", isRoot ? scene : Shown(*parent).scene);
        parent->AddChild(node);
        Adopt(*node, isRoot ? scene : Shown(*parent).scene, parent->GetName());
    }

    /// With all that it shows. Its bones and its target stay those of the original.
    void CopyNode()
    {
        KNyxNode* node = ChooseNode();
        const int scene = Choose(kSceneCount);
        if (!node || int(mList.nodes.size()) >= kMostNodes)
            return;
        const std::string name = "n" + std::to_string(++mNumber);
        Say("copy", node->GetName(), "as", name, "into", scene);
        const KNyxCloneManager cloner;
        const KNyxCloneManager::CloneSetElement element(KNyxCloneManager::sConnectToClone, 0,
                                                        KNyxObject::eCloneCopy);
        KNyxCloneManager::CloneSet set;
        // The criterion leaves nodes out, so bones, targets and children aren't copied. For the
        // same reason the node itself is inserted by hand below.
        cloner.AddDependents(set, node, element, !KNyxCriteria(KNyxNode::ClassId), 255);
        set.Insert(node, element);
        cloner.Clone(set, mScenes[scene]);
        auto* copy = static_cast<KNyxNode*>(set[node].mObjectClone);
        copy->SetName(name.c_str());
        // A constraint on the node is copied with its name. Without another name FindRig could
        // take the copy for the rig.
        for (int i = 0; i < copy->GetRootProperty().GetSrcCount(); ++i) {
            if (auto* constraint = KNyxCast<KNyxConstraint>(copy->GetRootProperty().GetSrc(i).GetNyxObject()))
                constraint->SetName("copied along");
        }
        mScenes[scene]->GetRootNode()->AddChild(copy);

        KShown shown = Shown(*node);
        shown.scene = scene;
        shown.parent = "RootNode";
        // ShareAttribute can give a mesh to its own bone. The copy of that node then has its copy
        // as bone, so the list needs a separate attribute. In other cases the description is the
        // same and the old key serves for both.
        if (KAttribute own = mList.attributes.at(shown.attribute); own.bone == node->GetName()) {
            own.bone = name; // which is copied as well
            mList.attributes[shown.attribute = mNumber] = own;
        }
        for (int i = 0; KNyxSurfaceMaterial* material = copy->GetMaterial(i); ++i) {
            // The copy has materials of its own, which need numbers of their own, or a later
            // change of texture would show on both in the list. Texture names and pictures stay
            // the same.
            const int texture = mList.textures.at(shown.materials[size_t(i)]);
            material->SetName(("m" + std::to_string(++mNumber)).c_str());
            mList.textures[shown.materials[size_t(i)] = mNumber] = texture;
        }
        mList.nodes.emplace(name, shown);
    }

    // Does nothing for nodes of two scenes. If a later move parts them, the target is still
    // expected in memory but not in a file.
    void LookAt()
    {
        KNyxNode *node = ChooseNode(), *target = ChooseNode();
        if (!node || node == target || Shown(*node).scene != Shown(*target).scene)
            return;
        Say("let", node->GetName(), "look at", target->GetName());
        node->SetTarget(target);
        Shown(*node).target = target->GetName();
    }

    void MakeRig()
    {
        KNyxNode *first = ChooseNode(), *second = ChooseNode();
        // Kind 0 is an aim constraint, 1 a pose, 2 a container and 3 a collection. Only the first
        // needs both of its nodes to live on.
        const int kind = Choose(4);
        if (!first || first == second || Shown(*first).scene != Shown(*second).scene)
            return;
        KNyxScene* scene = mScenes[Shown(*first).scene];
        const std::string name = "rig" + std::to_string(++mNumber);
        if (kind == 0) {
            auto* aim = KNyxConstraintAim::Create(scene, name.c_str());
            aim->SetConstrainedObject(first);
            aim->AddConstraintSource(second, 50);
        } else if (kind == 1) {
            auto* pose = KNyxPose::Create(scene, name.c_str());
            for (KNyxNode* node : {first, second})
                pose->Add(node, KNyxMatrix(), false, true);
        } else {
            KNyxObject* group = kind == 2
                                    ? static_cast<KNyxObject*>(KNyxContainer::Create(scene, name.c_str()))
                                    : KNyxCollection::Create(scene, name.c_str());
            for (KNyxNode* node : {first, second})
                group->ConnectSrcObject(node);
        }
        mList.rigs[name] = {{first->GetName(), second->GetName()}, kind == 0};
        Say("make", name, "of kind", kind, "with", first->GetName(), "and", second->GetName());
    }

    // Finds by name alone and gives null when the scene has none, so rig names must be unique.
    static KNyxObject* FindRig(const KNyxScene& scene, const std::string& name)
    {
        return scene.FindSrcObject(KNyxObject::ClassId, name.c_str());
    }

    /// Whoever tells of nodes lies where one of them is.
    void CheckRigs()
    {
        // Comes first because the lookups below would add an empty entry for a node that is gone.
        // It also leaves no rig without nodes.
        mList.DropFromRigs([&](const std::string& node) { return !mList.nodes.contains(node); });
        for (const auto& [name, expected] : mList.rigs) {
            const KNyxObject* rig = nullptr;
            // Moves may have spread the nodes over several scenes, so each one's scene is searched
            // until the rig turns up.
            for (const std::string& node : expected.nodes)
                rig = rig ? rig : FindRig(*mScenes[mList.nodes[node].scene], name);
            if (mFault.empty() && (!rig || TellNodes(*rig) != expected.nodes))
                mFault = name + (rig ? " tells of other nodes\n" : " is lost\n");
        }
    }

    void End(int scene)
    {
        // Clearing keeps the scene object, while destroying puts a new one into the same slot.
        // Nodes elsewhere must go on showing any attribute, material or texture that they shared
        // with this scene.
        const bool isCleared = Choose(2);
        Say(isCleared ? "clear" : "destroy", scene);
        if (isCleared) {
            mScenes[scene]->Clear();
        } else {
            mScenes[scene]->Destroy();
            mScenes[scene] = KNyxScene::Create(mManager, "scene");
        }
        mList.Drop(scene);
    }

    /// Saves a scene, reads it, and may go on with that.
    void TakeOutOfFile(int scene)
    {
        constexpr const char* kFormats[] = {"NYX 7.0 binary (*.nyx)", "NYX 7.0 ascii (*.nyx)",
                                            "NYX binary (*.nyx)"};
        const char* format = kFormats[Choose(int(std::size(kFormats)))];
        const bool isEmbedded = Choose(2);
        const std::string path = mFolder / ("scene" + std::to_string(++mNumber) + ".nyx");
        Say("save", scene, "as", format, isEmbedded ? "embedded" : "", "and read it");

        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", isEmbedded);
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(mManager->GetIOPluginRegistry()->FindWriterIDByDescription(format));
        exporter->Initialize(path.c_str());
        if (!exporter->Export(mScenes[scene]))
            mFault = std::string("not written: ") + exporter->GetLastErrorString();
        exporter->Destroy();
        // Saving must leave all scenes as they were. A fault from the export is kept, because the
        // checks don't write over an earlier one.
        Check();
        if (!mFault.empty())
            return;

        KNyxScene* copy = KNyxScene::Create(mManager, "scene");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        if (!importer->Initialize(path.c_str()) || !importer->Import(copy))
            mFault = std::string("not read: ") + importer->GetLastErrorString();
        importer->Destroy();
        for (const auto& [name, shown] : mList.nodes) {
            // Tells of the scene alone, so a bone or target in another scene isn't expected in the
            // file.
            if (shown.scene == scene)
                Compare("file: ", copy->FindNodeByName(name.c_str()), name, shown, mList.Tell(shown, scene));
        }
        // Also sets the fault and gives the rigs in the copy new names, so it is needed even if
        // the copy is thrown away afterwards.
        const std::map<std::string, KRig> rigs = TakeRigs(scene, *copy);
        if (!mFault.empty() || Choose(2) == 0)
            return copy->Destroy();
        Say("go on with what was read");
        // Must come before the insert: nodes that were read have the names of the old ones, so the
        // test would strip them from the new rigs as well.
        mList.DropFromRigs([&](const std::string& node) { return mList.nodes[node].scene == scene; });
        mList.rigs.insert(rigs.begin(), rigs.end());
        mScenes[scene]->Destroy();
        mScenes[scene] = copy;
        Separate(scene);
    }

    /// Those of a scene as its file has them, without the nodes of others and under new names.
    std::map<std::string, KRig> TakeRigs(int scene, const KNyxScene& copy)
    {
        std::map<std::string, KRig> rigs;
        for (const auto& [name, rig] : mList.rigs) {
            // Rigs that lie in another scene aren't in this file.
            if (!mFault.empty() || !FindRig(*mScenes[scene], name))
                continue;
            KRig own = rig;
            std::erase_if(own.nodes,
                          [&](const std::string& node) { return mList.nodes[node].scene != scene; });
            KNyxObject* found = FindRig(copy, name);
            if (!found || TellNodes(*found) != own.nodes) {
                mFault = "file: " + name + (found ? " tells of other nodes\n" : " is lost\n");
                continue;
            }
            // The old name may live on in the list for a rig that still has nodes in other scenes,
            // and two rigs can't share a key.
            const std::string newName = "rig" + std::to_string(++mNumber);
            found->SetName(newName.c_str());
            // A constraint of n1 and n2 is kept only if both were in the saved scene.
            if (!rig.isConstraint || own.nodes == rig.nodes)
                rigs[newName] = own;
        }
        return rigs;
    }

    /// What a scene out of a file shows is its own, and nobody else knows its nodes.
    void Separate(int scene)
    {
        auto liesHere = [&](const std::string& name) {
            const auto found = mList.nodes.find(name);
            return found != mList.nodes.end() && found->second.scene == scene;
        };
        std::map<int, int> materials;
        std::map<int, KAttribute> attributes;
        for (auto& [name, shown] : mList.nodes) {
            // The link lasts if both nodes are in this scene or both are not. For n1 here and n2
            // elsewhere the sides are false and true, so the target is cleared; it works the same
            // the other way round.
            if (liesHere(shown.target) != (shown.scene == scene))
                shown.target = "";
            if (shown.scene != scene)
                continue;
            KAttribute attribute = mList.attributes[shown.attribute];
            if (!liesHere(attribute.bone))
                attribute.bone = "";
            attributes[shown.attribute = ++mNumber] = attribute;
            const KNyxNode* node = mScenes[scene]->FindNodeByName(name.c_str());
            for (size_t i = 0; i < shown.materials.size(); ++i) {
                // Maps old numbers to new ones, so a material shared by two nodes of the file
                // stays shared. A new entry is 0, which no material has, as numbers start at 1.
                int& material = materials[shown.materials[i]];
                if (material == 0) {
                    material = ++mNumber;
                    mList.textures[material] = mList.textures[shown.materials[i]];
                    node->GetMaterial(int(i))->SetName(("m" + std::to_string(material)).c_str());
                }
                shown.materials[i] = material;
            }
        }
        // The attributes left here belong to nodes of other scenes, and their bones in this scene
        // went with the old scene. The new ones are merged afterwards, or this loop would take
        // their bones away too.
        for (auto& [number, attribute] : mList.attributes) {
            if (liesHere(attribute.bone))
                attribute.bone = "";
        }
        mList.attributes.merge(attributes);
    }

    // What must hold

    void Compare(const char* where, KNyxNode* node, const std::string& name, const KShown& shown,
                 const std::string& expected)
    {
        // The first fault is kept, as later ones may just follow from it.
        if (!mFault.empty())
            return;
        // An expected text is empty or starts with a space, so "none" never matches, and the
        // branch that uses the node isn't reached with null.
        const std::string text = !node ? "none" : Tell(*node);
        if (text != expected)
            mFault = where + name + " shows" + text + " and not" + expected + "\n";
        else if (!node->GetParent() || shown.parent != node->GetParent()->GetName())
            mFault = where + name + " has lost its parent " + shown.parent + "\n";
    }

    void Check()
    {
        for (int scene = 0; scene < kSceneCount; ++scene) {
            int count = 0;
            for (const auto& [name, shown] : mList.nodes) {
                if (shown.scene != scene)
                    continue;
                ++count;
                Compare("", mScenes[scene]->FindNodeByName(name.c_str()), name, shown, mList.Tell(shown, -1));
            }
            // The count of the scene includes its root. This finds nodes that the list doesn't
            // know, which the loop above can't.
            if (mFault.empty() && mScenes[scene]->GetNodeCount() != count + 1)
                mFault = "scene " + std::to_string(scene) + " has " +
                         std::to_string(mScenes[scene]->GetNodeCount() - 1) + " nodes and not " +
                         std::to_string(count) + "\n";
        }
        CheckRigs();
    }

    std::span<const uint8_t> mChoices;
    KTemporaryFolder mFolder;
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScenes[kSceneCount];
    KList mList;
    // Numbers nodes, materials, rigs and files alike and only goes up, so no name comes back.
    int mNumber = 0;
    std::ostringstream mSteps;
    // Empty as long as all is well; Play stops at the first step that sets it.
    std::string mFault;
};

} // namespace

// An empty text means that all checks held.
std::string PlayHost(std::span<const uint8_t> choices) { return KHost(choices).Play(); }

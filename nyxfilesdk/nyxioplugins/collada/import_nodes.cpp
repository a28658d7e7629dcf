#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/collada/import.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"

#include <algorithm>

// Visual scenes, their nodes, and what these instance.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr const char* kNoBoundingBoxes = "Bounding boxes are not supported";
constexpr int kCopyLimit = 1'000'000; // of nodes that are there for instances of others

bool IsNode(std::string_view name) { return name == "node" || name == "instance_node"; }

bool IsInstance(std::string_view name)
{
    return KColladaIsOneOf(
        name, {"instance_geometry", "instance_controller", "instance_camera", "instance_light", "instance"});
}

/// The id of the geometry that is all that a node holds; else empty.
std::string_view GetOnlyGeometry(KColladaElement node)
{
    KXmlChildren children(node);
    KColladaElement first = *children;
    if (!first || KColladaGetName(first) != "instance_geometry" || *KXmlChildren(first))
        return {};
    ++children;
    return *children ? std::string_view() : KColladaGetUrl(first);
}

void ReadLookAt(KColladaElement lookAt, KNyxCamera& camera)
{
    KColladaValues values(lookAt);
    KNyxVector4 eye, interest, up;
    for (KNyxVector4* vector : {&eye, &interest, &up})
        std::generate_n(&(*vector)[0], 3, [&] { return values.NextNumber(); });
    up.Normalize();
    camera.Position.Set({eye[0], eye[1], eye[2]});
    camera.InterestPosition.Set({interest[0], interest[1], interest[2]});
    camera.UpVector.Set({up[0], up[1], up[2]});
    constexpr int kCameraInterest = 0;
    camera.FocusSource.Set(kCameraInterest);
    camera.FocusDistance.Set(eye.Distance(interest));
}

} // namespace

bool KColladaImport::ImportScene(Element scene)
{
    KNyxNode* const root = mScene.GetRootNode();
    if (!root)
        return false;
    std::vector<Element> shown;
    for (Element child : KXmlChildren(scene)) {
        const Text name = KColladaGetName(child);
        if (name == "instance_visual_scene") {
            shown.push_back(mDocument.Find("visual_scene", KColladaGetUrl(child)));
            if (!shown.back())
                return mReport.Error("Scene not found: ", KColladaGetAttribute(child, "url"));
        } else if (name == "instance_physics_scene") {
            mReport.Warning("structure ", name, " is not supported.");
        } else if (name != "extra") {
            return mReport.Error("structure ", name, " unknown");
        }
    }

    // Those that are not shown are read for what they have to report.
    auto read = [this](Element visualScene, bool joinsScene) {
        if (!joinsScene)
            mReport.Warning("Visual scene ", KColladaGetAttribute(visualScene, "id"),
                            " is not in <scene> and will not be imported.");
        mTrees.emplace_back().joinsScene = joinsScene;
        return ImportVisualScene(visualScene, mTrees.back());
    };
    const std::unordered_set<Element> isShown(shown.begin(), shown.end());
    if (!std::ranges::all_of(shown, [&](Element element) { return read(element, true); }) ||
        !std::ranges::all_of(mEntries["visual_scene"], [&](Element element) {
            return isShown.contains(element) || read(element, false);
        }))
        return false;
    // Only now is it known which instance is the last of its kind, and where the joints are.
    for (KTree& tree : mTrees) {
        for (const KInstance& instance : tree.instances) {
            if (!ImportNodeAttribute(instance, tree))
                return false;
        }
    }
    for (const KTree& tree : mTrees) {
        for (const KInstance& instance : tree.instances) {
            if (!instance.skin)
                continue;
            KNyxGeometry& mesh = *instance.node->GetGeometry();
            mesh.ApplyPivot();
            mesh.SetPivot(KNyxXMatrix());
        }
    }

    for (const KTree& tree : mTrees) {
        if (!tree.joinsScene)
            break;
        root->SetTransformationInheritType(eRSrs);
        for (KNyxNode* node : tree.topNodes)
            root->AddChild(node);
        for (KNyxPose* pose : tree.poses)
            mScene.AddPose(pose);
    }
    return true;
}

/// One of the views that modelling programs have in every scene. In files of this library all cameras are
/// somebody's own.
bool KColladaImport::IsDefaultCamera(Element node) const
{
    if (mIsOwnFile || !KColladaIsOneOf(KColladaGetAttribute(node, "id"),
                                       {"persp", "top", "bottom", "left", "right", "side", "front", "back"}))
        return false;
    int count = 0;
    for (Element child : KXmlChildren(node))
        count += IsNode(KColladaGetName(child)) || IsInstance(KColladaGetName(child));
    return count == 1 && KColladaFindChildElement(node, "instance_camera");
}

bool KColladaImport::ImportVisualScene(Element visualScene, KTree& tree)
{
    for (Element child : KXmlChildren(visualScene)) {
        const Text name = KColladaGetName(child);
        if (name == "extra")
            mReport.Warning("Extra node is not supported in node visual_scene");
        else if (name == "boundingbox")
            mReport.WarnOnce(kNoBoundingBoxes);
        else if (!KColladaIsOneOf(name, {"node", "instance_node", "asset", "evaluate_scene"}))
            return mReport.Error("structure ", name, " unknown");
    }

    if (!ListNodes(visualScene, tree))
        return false;
    for (size_t i = 0; i < tree.nodes.size(); ++i) {
        if (!ImportNode(i, tree))
            return false;
    }
    return true;
}

/// Puts nodes in the place of their instances. Makes none yet: where components hold others several times, a
/// short file may ask for more than there is room for.
bool KColladaImport::ListNodes(Element visualScene, KTree& tree)
{
    // The children that are left of each node on the way down, with its place in the list.
    std::vector<std::pair<KXmlChildren, size_t>> path{{KXmlChildren(visualScene), kTop}};
    std::unordered_set<Element> above;
    while (!path.empty()) {
        auto& [children, parent] = path.back();
        Element child = *children;
        if (!child) {
            if (parent != kTop) {
                tree.nodes[parent].end = tree.nodes.size();
                above.erase(tree.nodes[parent].element);
            }
            path.pop_back();
            continue;
        }
        ++children;
        if (!IsNode(KColladaGetName(child)))
            continue;
        // Older files of this library have a node for each shape. It would be a second mesh at the origin.
        if (parent == kTop ? mOwnShapeIds.contains(KString(GetOnlyGeometry(child)))
                           : child == tree.nodes[parent].carrier)
            continue;

        // A url that leads into another file finds nothing.
        const Text url = KColladaGetName(child) == "instance_node" ? KColladaGetAttribute(child, "url") : "";
        Element original = url.starts_with('#') ? mDocument.Find("node", url.substr(1)) : nullptr;
        const bool isCopy = original || (parent != kTop && tree.nodes[parent].isCopy);
        child = original ? original : child;
        mCopyCount += isCopy;
        if (mCopyCount > kCopyLimit)
            return mReport.Error("instance_node makes more than ", kCopyLimit, " nodes");
        if (IsDefaultCamera(child)) {
            mReport.Warning("Camera ", KColladaGetAttribute(child, "id"), " will not be imported.");
            continue;
        }
        if (!above.insert(child).second) {
            mReport.WarnOnce("Node ", KColladaGetAttribute(child, "id"),
                             " holds itself. This instance will not be imported.");
            continue;
        }
        KMemoryReserve::Checkpoint();
        tree.nodes.push_back({{}, child, parent, isCopy, FindCarrier(child)});
        path.emplace_back(KXmlChildren(child), tree.nodes.size() - 1);
    }
    return true;
}

/// Lists what the node shows, and warns of what is not read.
bool KColladaImport::ListInstances(Element element, KTree& tree)
{
    if (KColladaGetName(element) == "instance_node")
        mReport.WarnOnce("Node not found: ", KColladaGetAttribute(element, "url"));
    bool hasResolved = false;
    Element lookAt = KColladaFindChildElement(element, "lookat");
    for (Element child : KXmlChildren(element)) {
        const Text name = KColladaGetName(child);
        if (IsNode(name) ||
            KColladaIsOneOf(name, {"translate", "rotate", "scale", "matrix", "lookat", "asset"}))
            continue;
        if (IsInstance(name)) {
            KInstance instance{child, lookAt};
            if (!ResolveInstance(instance))
                return false;
            // Beside an instance that is there, one that is not does not end the read.
            if (!instance.attribute) {
                mReport.Error("Library not found: ", KColladaGetAttribute(child, "url"));
                if (!hasResolved)
                    return false;
            } else if (instance.attribute->object) {
                ++instance.attribute->waitingInstances;
                tree.instances.push_back(instance);
            }
            hasResolved = true;
        } else if (name == "perspective") {
            mReport.Warning("<perspective> is not supported.");
        } else if (name == "skew" || name == "boundingbox") {
            mReport.WarnOnce(name == "skew" ? kColladaNoSkew : kNoBoundingBoxes);
        } else if (name == "extra") {
            if (!KColladaFindTechnique(child, kColladaOwnProfile))
                mReport.WarnOnce("Extra node is not supported in node");
        } else {
            return mReport.Error("structure ", name, " unknown\n");
        }
    }
    return true;
}

/// Finds the child into which our writer puts what a node shows, where the node has a geometric transform, or
/// a turn that is not for the nodes below it.
KColladaImport::Element KColladaImport::FindCarrier(Element node)
{
    const KString id = KString(KColladaGetAttribute(node, "id")) + "-Pivot";
    for (Element child : KXmlChildren(mIsOwnFile ? node : nullptr, "node")) {
        if (KColladaGetAttribute(child, "id") == id.View() && !KColladaFindChildElement(child, "node") &&
            !KColladaHasShear(KColladaMultiply(KColladaChain(child).transforms)))
            return child;
    }
    return nullptr;
}

void KColladaImport::SetGeometricTransform(const KNode& node, const KNyxNodeAttribute* attribute)
{
    const KNyxXMatrix turn({0, 0, 0}, KColladaGetTurn(attribute), {1, 1, 1});
    const KNyxXMatrix matrix = KColladaMultiply(KColladaChain(node.carrier).transforms) * turn.Inverse();
    if (KColladaIsSameMatrix(matrix, {}, 1e-6))
        return;
    const KColladaPlacement placement(matrix);
    node.node->SetGeometricTranslation(KNyxNode::eSourceSet, placement.translation);
    node.node->SetGeometricRotation(KNyxNode::eSourceSet, placement.rotation);
    node.node->SetGeometricScaling(KNyxNode::eSourceSet, placement.scaling);
    node.node->UpdatePropertiesFromPivotsAndLimits();
}

/// Without the nodes below it.
bool KColladaImport::ImportNode(size_t place, KTree& tree)
{
    KNode& node = tree.nodes[place];
    Element element = node.element, carrier = node.carrier;
    const size_t firstInstance = tree.instances.size();
    if (!ListInstances(element, tree) || (carrier && !ListInstances(carrier, tree)))
        return false;

    const KNode* parent = node.parent == kTop ? nullptr : &tree.nodes[node.parent];
    const KString name = GetName(element);
    node.node = MakeNode(name.IsEmpty() ? KColladaGetAttribute(element, "name") : name.View(),
                         parent ? parent->node : nullptr, tree);
    if (parent)
        node.parentScaling = parent->scaling;
    if (KColladaValues visibility(KColladaFindChildElement(
            KColladaFindTechnique(KColladaFindChildElement(element, "extra"), kColladaOwnProfile),
            "visibility"));
        !visibility.AtEnd())
        node.node->Visibility.Set(visibility.NextNumber());
    // A node holds its first instance, unless the turn of that would turn others too. The rest get nodes.
    const std::span instances = std::span(tree.instances).subspan(firstInstance);
    const bool hasChildren = node.end > place + 1;
    bool holdsInstance = false;
    for (KInstance& instance : instances) {
        instance.place = place;
        const KNyxVector4 turn = carrier ? KNyxVector4() : KColladaGetTurn(instance.attribute->object);
        const bool turnsOthers = turn.SquareLength() != 0 && (hasChildren || instances.size() > 1);
        if (&instance == instances.data() && !turnsOthers) {
            instance.node = node.node;
            node.turn = turn;
            holdsInstance = true;
        } else {
            instance.node = MakeNode(KColladaGetUrl(instance.element), node.node, tree);
            KColladaPlacement placement;
            placement.Turn(turn);
            placement.ApplyTo(*instance.node);
        }
    }
    if (!holdsInstance)
        AddDefaultAttribute(*node.node, KColladaGetAttribute(element, "type"));

    KColladaPlacement placement = ImportNodeTransforms(node);
    node.scaling = placement.GetWholeScaling(node.parentScaling);
    placement.Turn(node.turn);
    placement.ApplyTo(*node.node);
    if (carrier)
        SetGeometricTransform(node, instances.empty() ? nullptr : instances[0].attribute->object);
    return true;
}

KColladaPlacement KColladaImport::ImportNodeTransforms(KNode& node)
{
    const KColladaChain chain(node.element);
    const KNyxXMatrix product = KColladaMultiply(chain.transforms);
    const KColladaPlacement bySids(chain.transforms);
    return KColladaIsSameMatrix(product, bySids.GetMatrix()) ? bySids : PlaceByMatrix(product, node);
}

/// Where plain inheritance would lose a shear, the node takes over the scaling above it along its own axes.
KColladaPlacement KColladaImport::PlaceByMatrix(const KNyxXMatrix& matrix, KColladaSurroundings& node)
{
    if (!node.HasUnevenScaling() || !KColladaHasShear(matrix) ||
        KColladaHasShear(node.TakeOutScaling(matrix)))
        return {matrix, mReport};
    node.scaling = node.parentScaling * (KgeRMatrixDeterminant(matrix) < 0 ? -1 : 1);
    return {matrix, node, mReport};
}

/// Leaves the instance without an attribute when its url leads nowhere.
bool KColladaImport::ResolveInstance(KInstance& instance)
{
    // The kind that the element names comes first.
    const Text id = KColladaGetUrl(instance.element);
    const Text name = KColladaGetName(instance.element);
    for (Text kind : {name.substr(name.find('_') + 1), Text("geometry"), Text("camera"), Text("light"),
                      Text("controller")}) {
        instance.attribute = Find(mNodeAttributes, kind, id);
        instance.controller = Find(mControllers, kind, id);
        if (instance.attribute || instance.controller)
            break;
    }

    // A controller may have another one between itself and its geometry.
    KController* controller = instance.controller;
    for (bool isFirst = true; controller; isFirst = false) {
        if (!instance.skin && !controller->joints.empty())
            instance.skin = controller;
        if (!instance.morph && !controller->targetIds.empty())
            instance.morph = controller;
        Element owner = controller->sourceOwner;
        const Text source = KColladaGetReference(owner, "source");
        instance.attribute = Find(mNodeAttributes, "geometry", source);
        controller = isFirst && !instance.attribute ? Find(mControllers, "controller", source) : nullptr;
        if (!instance.attribute && !controller)
            return mReport.Error("Library not found for controller target: ",
                                 KColladaGetAttribute(owner, "source"));
    }
    return true;
}

KNyxNode* KColladaImport::MakeNode(Text name, KNyxNode* parent, KTree& tree)
{
    auto* node = Make<KNyxNode>(name);
    node->SetTransformationInheritType(eRSrs);
    if (parent)
        parent->AddChild(node);
    else
        tree.topNodes.push_back(node);
    return node;
}

void KColladaImport::AddDefaultAttribute(KNyxNode& node, Text type)
{
    if (type == "JOINT") {
        auto* skeleton = Make<KNyxSkeleton>();
        skeleton->SetSkeletonType(KNyxSkeleton::eLimbNode);
        node.SetNodeAttribute(skeleton);
    } else {
        node.SetNodeAttribute(Make<KNyxNull>());
    }
}

bool KColladaImport::ImportNodeAttribute(const KInstance& instance, KTree& tree)
{
    KAttribute& entry = *instance.attribute;
    KNyxNodeAttribute* attribute = entry.object;
    if (--entry.waitingInstances > 0)
        attribute = Keep(attribute->TypedClone(nullptr, KNyxObject::eCloneCopy));
    instance.node->SetNodeAttribute(attribute);
    if (tree.joinsScene) {
        entry.instancesInScene.push_back(attribute);
        if (instance.controller)
            instance.controller->isInScene = true;
    }

    auto* camera = KNyxCast<KNyxCamera>(attribute);
    if (camera && instance.lookAt)
        ReadLookAt(instance.lookAt, *camera);
    auto* mesh = KNyxCast<KNyxMesh>(attribute);
    if (mesh)
        instance.node->SetShadingMode(KNyxNode::eShadingU);
    if (instance.morph)
        ImportMorphShapes(instance, *mesh, tree);
    return (!instance.skin || BindSkin(instance, *mesh, tree)) && BindMaterials(instance, mesh);
}

} // namespace nyxsdk_cm_infra

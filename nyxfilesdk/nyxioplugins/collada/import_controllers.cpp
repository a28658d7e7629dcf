/*
 * Reads skin and morph controllers into KController records, and applies such a record to the mesh
 * of an instance. ImportController fills mControllers: a skin takes its weights first and its
 * joints and bind matrices second, since the second step merges the two lists of joints. BindSkin
 * then makes one cluster per joint and a bind pose, and has FindJoint look up the node that each
 * joint means. ImportMorphShapes builds shapes from target geometries that must already be in
 * mNodeAttributes. The searches rely on the tree's nodes standing in depth-first order, where a
 * node and its descendants fill the range from its place to its end.
 */
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/collada/import.h"
#include "nyxfilesdk/scene/poses/pose.h"

#include <algorithm>

// Skins and morphs, and what they make of the meshes of their instances.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr const char* kNothingFound = "Unable to find weight or bind matrices for controller";

/// Null, with an error, when there is none.
KColladaElement NeedChild(KColladaElement parent, const char* name, const KColladaReport& report)
{
    KColladaElement child = KColladaFindChildElement(parent, name);
    if (!child)
        report.Error("<", name, "> node not found in controller\n");
    return child;
}

/// False, with all as it was, unless the weights name each joint once, and only those that there are.
template <class Joints>
bool TakeWeightsByName(Joints& joints, Joints& weights)
{
    // Two joints of one name leave fewer places than joints. The match would be ambiguous then, so
    // the caller falls back to the order of the lists.
    std::unordered_map<std::string_view, size_t> places;
    for (size_t i = 0; i < joints.size(); ++i)
        places.try_emplace(joints[i].name, i);
    if (places.size() < joints.size())
        return false;
    std::vector<size_t> found;
    for (const auto& weight : weights) {
        const auto place = places.find(weight.name);
        if (place == places.end())
            return false;
        found.push_back(place->second);
        // Erased so that a second weight entry with the same name finds nothing and is refused.
        places.erase(place);
    }
    // Moving starts after every name has been matched, which is what leaves both lists untouched
    // on failure. With joints A, B, C and weights for C, A the places are 2 and 0; B keeps its
    // empty list of points.
    for (size_t i = 0; i < found.size(); ++i)
        joints[found[i]] = std::move(weights[i]);
    return true;
}

/// Whether the normals of both meshes stand for the same places.
bool HasNormalsAlike(const KNyxMesh& a, const KNyxMesh& b)
{
    const KNyxLayerElementNormal* first = a.GetLayer(0)->GetNormals();
    const KNyxLayerElementNormal* second = b.GetLayer(0)->GetNormals();
    // Different mapping modes would give the two lists of normals different meanings.
    if (!first || !second || first->GetMappingMode() != second->GetMappingMode())
        return false;
    auto corners = [](const KNyxMesh& mesh) {
        return std::span(mesh.GetPolygonVertices(), size_t(mesh.GetPolygonVertexCount()));
    };
    // Normals per control point need no look at the polygons, since the caller has checked that
    // both meshes have equally many points. For other modes the polygons must name the same points
    // in the same order.
    return first->GetMappingMode() == KNyxLayerElement::eByControlPoint ||
           std::ranges::equal(corners(a), corners(b));
}

/// The part of a rising list that lies between two numbers.
std::span<const size_t> GetRange(const std::vector<size_t>& places, size_t begin, size_t end)
{
    // The end is exclusive: from 2, 5, 9 the range 3 to 9 gives just 5. The result points into the
    // vector, so it holds only while that stays unchanged.
    const auto first = std::ranges::lower_bound(places, begin);
    return {first, std::lower_bound(first, places.end(), end)};
}

/// What a matrix does to lengths, behind its rotation.
KNyxXMatrix GetStretch(const KNyxXMatrix& matrix)
{
    KNyxXMatrix rotation = matrix;
    // The translation is cleared, so that the inverse and the product below deal with the three
    // axes alone.
    KgeMatrixSetT(rotation, KNyxVector4());
    const KNyxXMatrix linear = rotation;
    constexpr int kSteps = 50; // each halves a scaling, until it is near 1
    for (int i = 0; i < kSteps; ++i) {
        // Averaging a matrix with its inverse transpose keeps the rotation and pulls each scaling
        // s to (s + 1/s) / 2: 4 becomes 2.125, then about 1.298, then about 1.034. What is left in
        // the end is the pure rotation.
        const KNyxXMatrix other = InvertScaled(rotation).Transpose();
        for (int row = 0; row < 3; ++row) {
            for (int axis = 0; axis < 3; ++axis)
                rotation[row][axis] = (rotation[row][axis] + other[row][axis]) / 2;
        }
    }
    // The matrix is stretch times rotation, so multiplying by the transposed rotation, which is
    // its inverse, leaves the stretch.
    return linear * rotation.Transpose();
}

} // namespace

// What the <vertex_weights> of a skin give, held until ImportSkinJoints merges it into the
// controller. The source tells that method whether both elements take their names from the same
// list.
struct KColladaImport::KSkinWeights
{
    Element source = nullptr; // of the names
    std::vector<KJoint> joints;
};

bool KColladaImport::ImportController(Element element)
{
    KController& controller = mControllers[element];
    controller.id = KColladaGetAttribute(element, "id");
    for (Element child : KXmlChildren(element)) {
        const Text name = KColladaGetName(child);
        if (name != "skin" && name != "morph") {
            mReport.Warning("unknown structure in controller: <", name, ">");
            continue;
        }
        // A list that is already filled shows that an earlier child of the same kind was read. A
        // skin and a morph use different lists, so one does not block the other.
        if (name == "skin" ? !controller.joints.empty() : !controller.targetIds.empty())
            return mReport.Error("more than one ", name, " defined for library ", controller.id);
        controller.sourceOwner = child;
        KSkinWeights weights;
        if (name == "skin"
                ? !ImportSkinWeights(child, weights) || !ImportSkinJoints(child, weights, controller)
                : !ImportMorphTargets(child, controller))
            return false;
    }
    return !KColladaGetAttribute(controller.sourceOwner, "source").empty() ||
           mReport.Error("Controller is missing a source");
}

bool KColladaImport::ImportSkinWeights(Element skin, KSkinWeights& skinWeights)
{
    Element element = NeedChild(skin, "vertex_weights", mReport);
    if (!element)
        return false;
    KColladaSource names, weightSource;
    Element weightInput = nullptr;
    // SIZE_MAX stands for an input that was not found.
    size_t inputCount = 0, jointOffset = SIZE_MAX, weightOffset = SIZE_MAX;
    for (Element input : KXmlChildren(element, "input")) {
        const Text semantic = KColladaGetAttribute(input, "semantic");
        if (semantic == "JOINT") {
            KColladaSource numbers; // are no fault of the source, but name no joints
            skinWeights.source = mDocument.FindSource(skin, input);
            // Names are tried first. A source of numbers is accepted too, but leaves the list of
            // joints empty, so every influence below is skipped.
            if (!names.Open(mDocument, skinWeights.source, KColladaSource::eNames) &&
                !OpenSource(skin, input, KColladaSource::eNumbers, numbers))
                return false;
            jointOffset = size_t(KColladaGetInt(input, "offset"));
        } else if (semantic == "WEIGHT") {
            if (!OpenSource(skin, input, KColladaSource::eNumbers, weightSource))
                return false;
            weightOffset = size_t(KColladaGetInt(input, "offset"));
            weightInput = input;
        } else {
            return mReport.Error(semantic, " not supported in <input>");
        }
        ++inputCount;
    }
    // Catches a missing input and an offset out of range with one test; a negative offset becomes
    // huge as size_t and fails as well. The offsets index influence, which has inputCount entries.
    if (jointOffset >= inputCount || weightOffset >= inputCount)
        return mReport.Error("Controller: could not find JOINT or WEIGHT");

    std::vector<KJoint>& joints = skinWeights.joints;
    for (const Text name : names.ReadNames())
        joints.push_back({name});
    const std::vector<double> weights = weightSource.Read();
    KColladaValues counts(KColladaFindChildElement(element, "vcount"));
    KColladaValues indices(KColladaFindChildElement(element, "v"));
    std::vector<size_t> influence(inputCount);
    // Each number in <vcount> says how many influences a point has, and each influence takes
    // inputCount numbers from <v>. With JOINT at 0 and WEIGHT at 1, counts "2 1" and indices "0 0
    // 1 1 0 2" give point 0 joints 0 and 1 with weights 0 and 1, and point 1 joint 0 with weight
    // 2.
    for (int point = 0; !counts.AtEnd(); ++point) {
        for (int left = counts.NextInt(); left > 0; --left) {
            for (size_t& index : influence) {
                if (indices.AtEnd())
                    return FailSource(weightInput);
                index = size_t(indices.NextInt());
            }
            // COLLADA uses -1 for the bind shape itself; as size_t it is huge and is skipped here
            // like any other joint that isn't in the list. Its numbers have been read by now, so
            // the next influence starts at the right place.
            if (influence[jointOffset] >= joints.size())
                continue;
            if (influence[weightOffset] >= weights.size())
                return FailSource(weightInput);
            KJoint& joint = joints[influence[jointOffset]];
            // Points are visited in rising order, so each joint's list rises too. BindSkin relies
            // on that when it checks just the last one.
            joint.points.push_back(point);
            joint.weights.push_back(weights[influence[weightOffset]]);
        }
    }
    return true;
}

bool KColladaImport::ImportSkinJoints(Element skin, KSkinWeights& weights, KController& controller)
{
    // Without numbers in this element the controller keeps the matrix it has.
    if (KColladaValues values(KColladaFindChildElement(skin, "bind_shape_matrix")); !values.AtEnd()) {
        std::array<double, 16> numbers;
        std::ranges::generate(numbers, [&] { return values.NextNumber(); });
        controller.bindShapeMatrix = KColladaToMatrix(numbers);
    }

    Element element = NeedChild(skin, "joints", mReport);
    if (!element)
        return false;
    KColladaSource names, matrices;
    Element source = nullptr;
    for (Element input : KXmlChildren(element, "input")) {
        const Text semantic = KColladaGetAttribute(input, "semantic");
        if (semantic != "JOINT" && semantic != "INV_BIND_MATRIX")
            return mReport.Error(semantic, " not supported in <input>");
        source = semantic == "JOINT" ? mDocument.FindSource(skin, input) : source;
        if (semantic == "JOINT" ? !OpenSource(skin, input, KColladaSource::eNames, names)
                                : !OpenSource(skin, input, KColladaSource::eMatrices, matrices))
            return false;
    }
    const int count = matrices.GetCount();
    // Reported without returning: with no joints in the weights either, the counts below agree at
    // 0 and the skin is kept without joints.
    if (count == 0 && names.GetCount() == 0) // the mesh stays as it is
        mReport.Error(kNothingFound);
    std::vector<KJoint>& joints = controller.joints;
    for (const Text name : names.ReadNames())
        joints.push_back({name});
    // With one common source the order is the same, and the weights' list can be taken whole.
    // Otherwise the weights are matched by name, and where that fails by position.
    if (source == weights.source || !TakeWeightsByName(joints, weights.joints))
        joints.swap(weights.joints);
    // After a swap the list has the length of the weights' names, so it is checked apart from the
    // names read here. With 3 names, 3 matrices and 2 joints in the weights, the "links" row
    // fails. The loop below needs all three to be equal.
    for (auto [what, found] : {std::pair("joints ", names.GetCount()), {"links ", int(joints.size())}}) {
        if (found != count)
            return mReport.Error("in controller, number of ", what, found,
                                 " is different than number of bind pose matrices ", count);
    }

    const std::vector<double> numbers = matrices.Read(16);
    for (size_t i = 0; Text name : names.ReadNames()) {
        // After a match by position the entries still carry the weights' names; the names of
        // <joints> replace them.
        joints[i].name = name;
        // The file holds inverse bind matrices, and the controller keeps where each joint stood at
        // the binding. Matrix i starts at number 16 * i.
        joints[i].bindMatrix = InvertScaled(KColladaToMatrix(std::span(numbers).subspan(16 * i).first<16>()));
        ++i;
    }
    return true;
}

bool KColladaImport::ImportMorphTargets(Element morph, KController& controller)
{
    const Text method = KColladaGetAttribute(morph, "method");
    // A morph without a method counts as NORMALIZED, where targets are whole positions. Any other
    // method than that is read as relative.
    const bool isRelative = !method.empty() && method != "NORMALIZED";
    if (isRelative && method != "RELATIVE")
        mReport.Warning("Morph ", controller.id, " has method ", method,
                        ", which is not supported. Morph will be read as RELATIVE.");

    Element element = NeedChild(morph, "targets", mReport);
    if (!element)
        return false;
    KColladaSource targets, weights;
    for (Element input : KXmlChildren(element, "input")) {
        const Text semantic = KColladaGetAttribute(input, "semantic");
        if (semantic != "MORPH_TARGET" && semantic != "MORPH_WEIGHT")
            return mReport.Error(semantic, " not supported in <input>");
        if (semantic == "MORPH_TARGET" ? !OpenSource(morph, input, KColladaSource::eNames, targets)
                                       : !OpenSource(morph, input, KColladaSource::eNumbers, weights))
            return false;
        if (semantic == "MORPH_WEIGHT")
            controller.weightSourceId = KColladaGetReference(input, "source");
    }
    // Unlike a skin without joints, a morph that lacks targets or weights is refused.
    if (targets.GetCount() == 0 || weights.GetCount() == 0)
        return mReport.Error(kNothingFound);
    if (targets.GetCount() != weights.GetCount())
        return mReport.Error("in controller, number of targets ", targets.GetCount(),
                             " is different than number of weights ", weights.GetCount());

    // Older files of this library call positions relative, and give weights in percent.
    const bool isOld = isRelative && mIsOwnFile;
    // Tells ImportMorphShapes to add the target's points to those of the mesh instead of taking
    // them as positions.
    controller.hasOffsets = isRelative && !isOld;
    controller.targetIds = targets.ReadNames();
    if (mIsOwnFile) {
        for (const Text id : controller.targetIds)
            mOwnShapeIds.emplace(id);
    }
    controller.percents = weights.Read();
    // A weight of 0.5 becomes 50 percent, while an old file's 50 stays as it is.
    for (double& percent : controller.percents)
        percent *= isOld ? 1 : kColladaPercent;
    // Makes the weights' id known even if no shape is ever filed under it. An entry that is
    // already there, from a controller with the same weights, is kept.
    mMorphTargets.try_emplace(controller.weightSourceId);
    return true;
}

bool KColladaImport::BindSkin(const KInstance& instance, KNyxMesh& mesh, KTree& tree)
{
    const KController& controller = *instance.skin;
    auto* skin = Make<KNyxSkin>();
    mesh.AddDeformer(skin);
    auto* pose = Make<KNyxPose>(controller.id);
    pose->SetIsBindPose(true);
    tree.poses.push_back(pose);

    // Clusters hold no shear. That of joints comes from a node above them all, as a rule, and is left out on
    // both sides of the binding.
    KNyxXMatrix above;
    auto hasShear = [&](const KJoint& joint) { return KColladaHasShear(above * joint.bindMatrix); };
    if (std::ranges::any_of(controller.joints, hasShear)) {
        // The first joint stands for all: if the shear comes from a node above them, undoing its
        // stretch clears every joint. The lambda reads this matrix by reference, so the next test
        // sees the new value; if one joint still has shear, the attempt is given up.
        above = InvertScaled(GetStretch(controller.joints[0].bindMatrix));
        if (std::ranges::any_of(controller.joints, hasShear)) {
            above.SetIdentity();
            mReport.WarnOnce(kColladaNoSkew);
        }
    }
    // The pivot takes the part of the mesh's own matrix that clusters can't hold. It goes into the points at
    // the end of the read: until then they have to be as in the file.
    KNyxXMatrix shape = above * controller.bindShapeMatrix;
    // A matrix with numbers that are not finite does not compare equal to itself, and is not split
    // up below.
    const bool isFlat = Flattens(shape), isFinite = KColladaIsSameMatrix(shape, shape);
    if (isFinite && (isFlat || KColladaHasShear(shape))) {
        const KNyxXMatrix whole = shape;
        // The matrix is split so that shape times pivot gives the whole again. A flat one goes
        // entirely into the pivot, with identity left for the clusters; a sheared one leaves its
        // translation, rotation and scaling here.
        shape = isFlat ? KNyxXMatrix() : KNyxXMatrix(whole.GetT(), whole.GetR(), whole.GetS());
        mesh.SetPivot(InvertScaled(shape) * whole);
    }

    const std::vector<size_t> skeletons = FindSkeletons(instance, tree);
    for (const KJoint& joint : controller.joints) {
        // The points rise, so the last is the largest and checking it covers the rest.
        if (!joint.points.empty() && joint.points.back() >= mesh.GetControlPointsCount())
            return FailSource(controller.sourceOwner);
        KNyxNode* link = FindJoint(joint, instance, skeletons, tree);
        if (!link)
            return false;

        auto* cluster = Make<KNyxCluster>();
        cluster->SetLinkMode(KNyxCluster::eNormalize);
        cluster->SetLink(link);
        cluster->SetTransformMatrix(shape);
        // The same factor stands before the mesh's matrix and the joint's. In the inverse of this
        // one times the other it cancels out, so the mesh deforms as the file has it; changing one
        // side alone would move the points.
        cluster->SetTransformLinkMatrix(above * joint.bindMatrix);
        cluster->SetControlPointIWCount(int(joint.points.size()));
        // Setting the count is what makes room for both lists, so a count that differs means there
        // was no memory and the copies below would write past the end.
        if (size_t(cluster->GetControlPointIndicesCount()) != joint.points.size())
            throw std::bad_alloc();
        std::ranges::copy(joint.points, cluster->GetControlPointIndices());
        std::ranges::copy(joint.weights, cluster->GetControlPointWeights());
        skin->AddCluster(cluster);

        // The pose takes the joint's matrix without the factor above, which has a meaning only
        // between the two matrices of a cluster.
        pose->Add(link, KColladaPlacement(joint.bindMatrix).GetMatrix(), false, true);
    }
    pose->Add(instance.node, controller.bindShapeMatrix, false, true);
    return true;
}

std::span<const size_t> KColladaImport::KTree::FindNearest(const std::vector<size_t>& places,
                                                           const KInstance& instance) const
{
    // Climbs from the instance to its ancestors until one has a match beneath it, so that copies
    // of a node pair up with the mesh copied along with them. With places 4 and 20, an instance at
    // 22 and a parent spanning 18 to 25, the answer is 20. A single place needs no search, and is
    // returned wherever it is.
    for (size_t around = instance.place; places.size() > 1 && around != kTop; around = nodes[around].parent) {
        if (const std::span inside = GetRange(places, around, nodes[around].end); !inside.empty())
            return inside;
    }
    return places;
}

/// Their places in the list of nodes.
std::vector<size_t> KColladaImport::FindSkeletons(const KInstance& instance, KTree& tree)
{
    // Filled once per tree, on the first skin. Going through the nodes in order keeps each list of
    // places rising, as GetRange needs.
    if (tree.nodesById.empty()) {
        for (size_t i = 0; i < tree.nodes.size(); ++i) {
            tree.nodesById[KColladaGetAttribute(tree.nodes[i].element, "id")].push_back(i);
            tree.nodesBySid[KColladaGetAttribute(tree.nodes[i].element, "sid")].push_back(i);
        }
    }
    std::vector<size_t> skeletons;
    for (Element skeleton : KXmlChildren(instance.element, "skeleton")) {
        // Takes what follows the '#'. Without one, find gives npos, which plus 1 is 0, so the
        // whole word is the id.
        const Text url = KColladaValues(skeleton).NextWord();
        const std::span found = tree.FindNearest(tree.nodesById[url.substr(url.find('#') + 1)], instance);
        if (!found.empty())
            skeletons.push_back(found[0]);
    }
    return skeletons;
}

/// Makes a joint that is found nowhere. Null, with an error, when two joints may be meant.
KNyxNode* KColladaImport::FindJoint(const KJoint& joint, const KInstance& instance,
                                    const std::vector<size_t>& skeletons, KTree& tree)
{
    // BindSkin has called FindSkeletons by now, which fills both maps. The search goes from the
    // most exact to the loosest: a sid beneath the instance's skeletons, an id, a sid anywhere in
    // the tree, a node of the scene by name, and at last a new node.
    const std::vector<size_t>& withSid = tree.nodesBySid[joint.name];
    for (const size_t skeleton : skeletons) {
        if (const std::span inside = GetRange(withSid, skeleton, tree.nodes[skeleton].end); !inside.empty())
            return tree.nodes[inside[0]].node;
    }

    const std::span withId = tree.FindNearest(tree.nodesById[joint.name], instance);
    Element found = nullptr; // several copies are one
    for (const size_t place : withId) {
        const KNode& node = tree.nodes[place];
        // Nodes without a skeleton attribute don't make the id ambiguous, and neither do further
        // copies of the same element.
        if (node.element == found || !node.node->GetSkeleton())
            continue;
        if (found) {
            mReport.Error("link has two joints");
            return nullptr;
        }
        found = node.element;
    }
    if (!withId.empty() || !withSid.empty())
        return tree.nodes[(withId.empty() ? tree.FindNearest(withSid, instance) : withId)[0]].node;

    if (mFormerNodes.empty()) {
        // Of several nodes with one name, the first in the scene is kept.
        for (int i = 0; KNyxNode* node = mScene.GetNode(i); ++i)
            mFormerNodes.try_emplace(node->GetName(), node);
    }
    if (const auto former = mFormerNodes.find(joint.name); former != mFormerNodes.end())
        return former->second;

    mReport.Warning("joint ", joint.name, " not found in pose ", instance.skin->id);
    // A reference to the tree's own slot, so that another skin of this tree that misses the same
    // joint gets the same node instead of a second one.
    KNyxNode*& made = tree.madeJoints[joint.name];
    if (!made) {
        made = MakeNode(joint.name, nullptr, tree);
        KColladaPlacement(joint.bindMatrix).ApplyTo(*made);
        AddDefaultAttribute(*made, "JOINT");
    }
    return made;
}

void KColladaImport::ImportMorphShapes(const KInstance& instance, KNyxMesh& mesh, const KTree& tree)
{
    const KController& controller = *instance.morph;
    const int count = mesh.GetControlPointsCount();
    // One index per target, in the controller's order. A target that is left out keeps a negative
    // index, so those after it still line up with their weights.
    KMorphed morphed{&mesh, std::vector<int>(controller.targetIds.size(), -1)};
    for (size_t i = 0; i < controller.targetIds.size(); ++i) {
        const Text id = controller.targetIds[i];
        auto leaveOut = [&](const char* reason) {
            mReport.Error("could not add shape ", id, " to mesh ", instance.node->GetName(),
                          ";\nError code is ", reason);
        };
        const KAttribute* entry = Find(mNodeAttributes, "geometry", id);
        const auto* target = entry ? static_cast<const KNyxMesh*>(entry->object) : nullptr;
        // A shape needs one position for each point of the mesh. A target that doesn't fit is
        // reported and skipped, and the others are still read.
        if (!target || target->GetControlPointsCount() != count) {
            leaveOut(target ? "Another number of control points" : "Geometry not found");
            continue;
        }

        auto* shape = Make<KNyxShape>();
        morphed.shapes[i] = mesh.AddShape(shape, GetName(mDocument.Find("geometry", id), "Mesh"));
        if (morphed.shapes[i] < 0) {
            leaveOut(mesh.GetLastErrorString());
            continue;
        }
        mesh.SetDefaultShape(morphed.shapes[i], controller.percents[i]);

        KArrayTemplate<KNyxVector4> points;
        if (!points.Prepare(count))
            throw std::bad_alloc();
        const KNyxVector4* given = target->GetControlPoints();
        // A mesh point (1, 0, 0) with an offset of (0, 2, 0) gives the shape (1, 2, 0). The mesh's
        // points must still be as in the file here, which is why BindSkin leaves its pivot out of
        // them.
        if (controller.hasOffsets)
            std::transform(given, given + count, mesh.GetControlPoints(), points.begin(), std::plus());
        else
            std::copy_n(given, count, points.begin());
        shape->TakeControlPoints(std::move(points));
        // Normals that were computed from offsets mean nothing.
        if (HasNormalsAlike(*target, mesh) && (entry->hasGivenNormals || !controller.hasOffsets))
            shape->InitNormals(target);
    }
    // Several meshes may be filed under one weight source, each with its own list of shapes.
    if (tree.joinsScene)
        mMorphTargets[controller.weightSourceId].push_back(std::move(morphed));
}

} // namespace nyxsdk_cm_infra

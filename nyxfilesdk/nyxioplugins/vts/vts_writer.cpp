#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/math/scaled_inverse.h"
#include "nyxfilesdk/nyxioplugins/common/deformation.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"
#include "nyxfilesdk/nyxioplugins/vts/export.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/lists.h"
#include "nyxfilesdk/objects/missing_content.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/renaming/renaming_strategy.h"
#include "nyxfilesdk/utilities/renaming/scene_renamer.h"

#include <ranges>
#include <set>
#include <unordered_set>

// The order of a write: plan all nodes, check that they fit, put objects and motion into the toolkit's
// database, and write that as one file.
//
// VTS has no root and no nodes without objects. A scene that was read from it has dummies ("$$$DUMMY.arm")
// and targets ("eye.Target") instead, and would gain more with each save. So the plan finds them by these
// names. COLLADA makes "___DUMMY_arm" of the former.

namespace nyxsdk_cm_infra
{

using namespace vts;

namespace
{

using Attribute = KNyxNodeAttribute;

constexpr std::string_view kDummyPrefix = "$$$DUMMY.", kCleanDummyPrefix = "___DUMMY_";
constexpr double kInchesPerCentimetre = 1 / kCentimetresPerInch;
constexpr int64_t kMostNodes = 65535, kMostBytes = UINT32_MAX;
constexpr uint32_t kLengthOfStillScene = 100;

KExport::KOptions ReadOptions()
{
    const auto isOn = [](const char* name) {
        return KNyxIOSettings::IOSettingsRef().GetBoolProp(
            KString("Export|AdvOptGrp|FileFormat|Pelmo_vts|") + name, true);
    };
    return {isOn("Texture"),   isOn("Material"),   isOn("Animation"),    isOn("Mesh"),
            isOn("Light"),     isOn("Camera"),     isOn("AmbientLight"), isOn("ReferenceNode"),
            isOn("Rescaling"), isOn("TexuvbyPoly")};
}

// ---- The plan

/// The interval of the node and its attribute, without those below it. It holds time 0.
KTimeSpan GetOwnInterval(KNyxNode& node)
{
    KTime start, stop;
    for (const KNyxTakeNodeContainer* object :
         {static_cast<KNyxTakeNodeContainer*>(&node),
          static_cast<KNyxTakeNodeContainer*>(node.GetNodeAttribute())}) {
        if (const KNyxTakeNode* take = object ? FindShownTake(*object) : nullptr)
            take->GetAnimationInterval(start, stop);
    }
    return {start, stop};
}

/// With one that holds the end, where that lies between two frames.
int64_t CountFrames(KTime stop)
{
    return AddTimes(stop, GetFrameTime(1) - 1).GetFrame(true, KTime::eFrames30) + 1;
}

/// Such a node, as the reader makes it, becomes the file's master scale.
bool IsReferenceNode(const KExport& state, KNyxNode& node)
{
    KNyxNode* root = state.scene->GetRootNode();
    if (KString::ViewOf(node.GetName()) != kReferenceNodeName || node.GetParent() != root ||
        root->GetChildCount() != 1)
        return false;
    const auto isStill = [](KNyxNode& n) {
        const Attribute* attribute = n.GetNodeAttribute();
        return (!attribute || attribute->GetAttributeType() == Attribute::eNull) &&
               GetOwnInterval(n) == KTimeSpan(0, 0);
    };
    const double scale = node.LclScaling.Get()[0];
    return scale > 0 && isStill(node) && isStill(*root) && GetLocalMatrix(state, *root) == KNyxXMatrix() &&
           GetLocalMatrix(state, node) == KNyxXMatrix({0, 0, 0}, {0, 0, 0}, {scale, scale, scale});
}

/// False for a node whose name has no such prefix.
bool RemoveDummyPrefix(std::string_view& name)
{
    static_assert(kDummyPrefix.size() == kCleanDummyPrefix.size());
    const bool hasPrefix = name.starts_with(kDummyPrefix) || name.starts_with(kCleanDummyPrefix);
    name.remove_prefix(hasPrefix ? kDummyPrefix.size() : 0);
    return hasPrefix;
}

/// What the file makes of the scene's own root and of the targets of lights and cameras comes back as nodes
/// of their own. These are not written again, or each save would add to them.
std::unordered_set<const KNyxNode*> ListKnownNodes(const KExport& state, KNyxNode& root)
{
    std::unordered_set<const KNyxNode*> known;
    for (KNyxNodeWalk walk(root); const KNyxNode* node = walk.Next();) {
        const KNyxNode* target = node->GetTarget();
        const KNyxLight* light = node->GetLight();
        const bool isWritten = light ? state.options.light && light->GetLightType() == KNyxLight::eSpot
                                     : state.options.camera && node->GetCamera();
        const auto isPlain = [](const KNyxNode& n) {
            return n.GetChildCount() == 0 && !n.GetGeometry() && !n.GetLight() && !n.GetCamera();
        };
        if (isWritten && target && isPlain(*target) &&
            KString(node->GetName()) + kTargetSuffix == target->GetName())
            known.insert(target);
    }

    KNyxNode* first = root.GetChild(0);
    const KNyxNode& top = first && IsReferenceNode(state, *first) ? *first : root;
    for (int i = 0; const KNyxNode* child = top.GetChild(i); ++i) {
        std::string_view name = KString::ViewOf(child->GetName());
        if (RemoveDummyPrefix(name) && name == KString::ViewOf(root.GetName()) &&
            GetOwnInterval(root) == KTimeSpan(0, 0) && GetLocalMatrix(state, root) == KNyxXMatrix())
            known.insert(&root);
    }
    return known;
}

void ChooseKind(KExport& state, KNyxNode& node, KNodePlan& plan)
{
    const KExport::KOptions& options = state.options;
    const auto choose = [&](bool isOn, KNodePlan::EKind kind) {
        plan.kind = isOn ? kind : KNodePlan::eNothing;
        plan.hasDummy = node.GetChildCount() > 0 &&
                        (!isOn || (kind != KNodePlan::eMesh && IsTurnedOrScaled(state, node)));
    };
    const KNyxGeometry* geometry = node.GetGeometry();
    if (geometry && KMeshBaker::GivesPolygons(*geometry)) {
        choose(options.mesh, KNodePlan::eMesh);
    } else if (const KNyxLight* light = node.GetLight()) {
        const bool isSpot = light->GetLightType() == KNyxLight::eSpot;
        const bool hasPlace = isSpot || light->GetLightType() == KNyxLight::ePoint;
        choose(options.light && hasPlace, isSpot ? KNodePlan::eSpotlight : KNodePlan::eOmnilight);
        if (options.light && !hasPlace)
            state.directionalLights.Add(node.GetName());
    } else if (node.GetCamera()) {
        choose(options.camera, KNodePlan::eCamera);
    } else {
        plan.hasDummy = node.GetParent() || options.referenceNode;
        if (geometry)
            state.dummyGeometries.Add(node.GetName());
    }
}

/// The file can't say that a node inherits scaling in another way. The points of its mesh make up for it, and
/// the places of the nodes below.
void FindSkew(KExport& state, KPlace& place, KNyxNode& node)
{
    if (!state.GetPlaceAbove(node).isScaled || Flattens(place.matrix))
        return;
    const KNyxXMatrix skew = InvertScaled(place.matrix) * GetGlobalMatrix(state, node);
    if (!KgeAMatrixCompare(skew, KNyxXMatrix(), 1e-6))
        return;
    place.skew = skew;
    const bool isSeen = node.GetGeometry() || node.GetChildCount() > 0; // else its place alone counts
    if (isSeen && place.turnCount > 1 && node.InheritType.Get() != node.GetParent()->InheritType.Get())
        state.skewedNodes.Add(node.GetName(), &node); // whichever of them turns
}

/// Returns the nodes in the order of the walk.
std::vector<KNyxNode*> PlanNodes(KExport& state, KNyxNode& root)
{
    std::vector<KNyxNode*> nodes;
    const std::unordered_set<const KNyxNode*> known = ListKnownNodes(state, root);
    bool hasKeys = false;
    for (KNyxNodeWalk walk(root); KNyxNode* node = walk.Next();) {
        nodes.push_back(node);
        KNodePlan& plan = state.plans[node];
        const KTimeSpan interval = GetOwnInterval(*node);
        plan.frameCount = CountFrames(interval.GetStop());
        plan.place = GetPlace(state, *node);
        hasKeys |= interval != KTimeSpan(0, 0);
        if (state.options.animation && interval.GetStart() < KTime(0))
            state.earlyKeys.Add(node->GetName());
        if (IsReferenceNode(state, *node)) {
            state.scaleFactor = node->LclScaling.Get()[0] * kInchesPerCentimetre;
            plan.reference = state.plans[&root].reference;
            continue;
        }
        const bool isKnown = known.contains(node);
        if (!isKnown)
            ChooseKind(state, *node, plan);
        // The file has a point that these look at, and a horizon: both change with the nodes above.
        if ((plan.kind == KNodePlan::eSpotlight || plan.kind == KNodePlan::eCamera) && !node->GetTarget())
            plan.frameCount = std::max(plan.frameCount, state.GetPlaceAbove(*node).turnCount);
        const bool isWritten = plan.kind != KNodePlan::eNothing || plan.hasDummy;
        if (isWritten || isKnown)
            FindSkew(state, plan.place, *node);
        if (!isWritten)
            continue;
        plan.name = state.TakeName(node->GetName(), "Node", KRenamingStrategyVTS::kNodeLimit);
        plan.reference = plan.hasDummy ? KString(kDummyPrefix) + plan.name : plan.name;
        if (node->InheritType.Get() == eRrs)
            state.inheritTypes.Add(node->GetName());
    }
    // A node has keys as long as any below it.
    for (const KNyxNode* node : nodes | std::views::reverse) {
        if (const auto parent = state.plans.find(node->GetParent()); parent != state.plans.end())
            parent->second.frameCount = std::max(parent->second.frameCount, state.plans[node].frameCount);
    }
    state.length = hasKeys ? uint32_t(state.plans[&root].frameCount - 1) : kLengthOfStillScene;
    return nodes;
}

void CheckSize(KExport& state, const std::vector<KNyxNode*>& nodes)
{
    constexpr int64_t kScalar = 22, kTriple = 30, kTurn = 34; // the bytes of a key
    constexpr int64_t kBytesPerFrame[] = {0, 2 * kTriple + kTurn, 2 * kTriple, 2 * kTriple + 2 * kScalar,
                                          kTriple + 2 * kScalar}; // by kind
    int64_t nodeCount = 0, byteCount = 0;
    for (KNyxNode* node : nodes) {
        const KNodePlan& plan = state.plans[node];
        const int64_t frames = state.options.animation ? plan.frameCount : 1;
        nodeCount += (plan.kind != KNodePlan::eNothing) + plan.hasDummy;
        byteCount += frames * (kBytesPerFrame[plan.kind] + plan.hasDummy * kBytesPerFrame[KNodePlan::eMesh]);
        if (plan.kind == KNodePlan::eSpotlight || plan.kind == KNodePlan::eCamera) {
            ++nodeCount;
            KNyxNode* target = state.options.animation ? node->GetTarget() : nullptr;
            byteCount += kTriple * (target ? state.GetPlan(*target).frameCount : frames);
        }
        if (nodeCount > kMostNodes)
            return state.Refuse("The scene has more than 65,535 nodes");
        if (byteCount > kMostBytes)
            return state.Refuse("The keys would make the file larger than 4 GiB");
    }
}

void NoteOtherTakes(KExport& state, const std::vector<KNyxNode*>& nodes)
{
    std::set<KString> names;
    const auto add = [&](const KNyxTakeNodeContainer* object) {
        std::set<KString> own;
        ListTakesWithKeys(object, eAnyKeys, own);
        if (const KNyxTakeNode* shown = object ? FindShownTake(*object) : nullptr)
            own.erase(shown->GetName());
        names.merge(own);
    };
    for (const KNyxNode* node : nodes) {
        add(node);
        add(node->GetNodeAttribute());
    }
    names.erase(state.scene->GetCurrentTakeName());
    for (const KString& name : names)
        state.otherTakes.Add(name);
}

/// Whether the file has a place for the property's keys.
bool HasTrack(const KNyxProperty& property)
{
    const auto isOneOf = [&](auto&... properties) { return ((property == properties) || ...); };
    const KNyxObject* object = property.GetNyxObject();
    if (const auto* node = KNyxCast<KNyxNode>(object))
        return isOneOf(node->LclTranslation, node->LclRotation, node->LclScaling);
    if (const auto* light = KNyxCast<KNyxLight>(object))
        return isOneOf(light->Color, light->ConeAngle);
    const auto* camera = KNyxCast<KNyxCamera>(object);
    return camera && isOneOf(camera->FieldOfView, camera->FieldOfViewX, camera->FocalLength, camera->Roll);
}

/// The notice for shapes stands for their keys as well.
bool IsOfShape(const KNyxProperty& property)
{
    const auto* geometry = KNyxCast<KNyxGeometry>(property.GetNyxObject());
    for (int i = 0; geometry && i < geometry->GetShapeCount(); ++i) {
        if (property.GetName() == KString(geometry->GetShapeName(i)))
            return true;
    }
    return false;
}

bool GoesOn(const KFCurveNode& channel)
{
    bool goesOn = false;
    ForEachCurve(channel, nullptr, true, [&](const KFCurve& curve) {
        goesOn |= curve.KeyGetCount() > 0 && (curve.GetPreExtrapolation() != eExtrapolationConstant ||
                                              curve.GetPostExtrapolation() != eExtrapolationConstant);
    });
    return goesOn;
}

void NoteLostKeys(KExport& state)
{
    state.scene->ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        const auto* object = KNyxCast<KNyxTakeNodeContainer>(&member);
        const KNyxTakeNode* take = object ? FindShownTake(*object) : nullptr;
        if (KTime start, stop; !take || !take->GetAnimationInterval(start, stop))
            return;
        const auto* attribute = KNyxCast<KNyxNodeAttribute>(&member);
        const KNyxNode* node = attribute ? attribute->GetNode() : nullptr;
        for (KNyxProperty property = member.GetFirstProperty(); property.IsValid();
             property = member.GetNextProperty(property)) {
            const KFCurveNode* channel = take->FindChannel(property);
            if (!channel || channel->KeyGetCount(true) == 0 || IsOfShape(property))
                continue;
            const KString name(property.GetName());
            if (!HasTrack(property))
                state.lostKeys.try_emplace(name, "Not written: keys of " + name)
                    .first->second.Add(node ? node->GetName() : member.GetName(), &member);
            else if (GoesOn(*channel))
                state.extrapolations.Add(node ? node->GetName() : member.GetName(), &member);
        }
    });
}

// ---- Records

void SetLight(lightvts& record, const KNyxLight& light, const KNyxVector4& t, const char* name)
{
    CopyName(record.name, KString::ViewOf(name));
    record.pos = ToFile(t);
    record.color = ToColor(light.Color.Get());
    record.multiplier = float(light.Intensity.Get() / 100);
    record.dloff = !light.CastLight.Get();
}

/// From the node's parent to where the records of objects stand: in the world of the file, since some readers
/// know no nodes. Far out it is the parent, as 32 bits have no room there for the corners of large meshes.
KNyxXMatrix GetMatrixAbove(const KExport& state, const KNyxNode& node)
{
    constexpr double kFar = 1e6;
    const double unit = kInchesPerCentimetre / state.scaleFactor; // without the reference node
    const KNyxXMatrix matrix =
        KNyxXMatrix({0, 0, 0}, {0, 0, 0}, {unit, unit, unit}) * state.GetPlaceAbove(node).matrix;
    return matrix.GetT().Length() < kFar ? matrix : KNyxXMatrix();
}

/// The record of an object takes the values of its first keys.
void PutObject(KNyxWriterVTS& writer, KExport& state, KNyxNode& node, const KNodePlan& plan)
{
    databasevts* const db = state.database;
    const auto toWorld = [&](const KNyxNode* from, const pointvts& place) {
        return ToFile(GetMatrixAbove(state, from ? *from : node).MultT(ToScene(place)));
    };
    if (plan.kind == KNodePlan::eMesh) {
        const KNyxXMatrix matrix = GetMatrixAbove(state, node) * GetLocalMatrix(state, node);
        if (const KRecord<meshvts> mesh = ConvertMesh(state, node, matrix, plan.name))
            PutMeshvts(db, mesh);
        if (const KRecord motion{writer.ConvMeshNodeNYtoVTS(&node)})
            PutObjectMotionvts(db, motion);
    } else if (plan.kind == KNodePlan::eOmnilight) {
        const KRecord motion(writer.ConvOmnilightNodeNYtoVTS(&node));
        const KRecord light(writer.ConvOmnilightNYtoVTS(node.GetLight(), {}, plan.name));
        if (!motion || !light)
            return;
        light->pos = toWorld(&node, motion->positions[0]);
        light->color = motion->colors[0];
        PutOmnilightvts(db, light);
        PutOmnilightMotionvts(db, motion);
    } else if (plan.kind == KNodePlan::eSpotlight) {
        const KRecord motion(writer.ConvSpotlightNodeNYtoVTS(&node));
        const KRecord light(writer.ConvSpotlightNYtoVTS(node.GetLight(), {}, {}, plan.name));
        if (!motion || !light)
            return;
        light->pos = toWorld(&node, motion->positions[0]);
        light->color = motion->colors[0];
        light->spot->target = toWorld(node.GetTarget(), motion->tpositions[0]);
        light->spot->hotspot = motion->hotspots[0];
        light->spot->falloff = motion->falloffs[0];
        PutSpotlightvts(db, light);
        PutSpotlightMotionvts(db, motion);
    } else if (plan.kind == KNodePlan::eCamera) {
        const KRecord motion(writer.ConvCameraNodeNYtoVTS(&node));
        const KRecord camera(writer.ConvCameraNYtoVTS(node.GetCamera(), {}, plan.name));
        if (!motion || !camera)
            return;
        camera->pos = toWorld(&node, motion->positions[0]);
        camera->target = toWorld(node.GetTarget(), motion->tpositions[0]);
        camera->fov = motion->fovs[0];
        camera->roll = motion->rolls[0];
        PutCameravts(db, camera);
        PutCameraMotionvts(db, motion);
    }
}

void PutDummy(KNyxWriterVTS& writer, KExport& state, KNyxNode& node, const KNodePlan& plan)
{
    if (const KRecord motion{writer.ConvMeshNodeNYtoVTS(&node)}) {
        CopyName(motion->name, kDummyName);
        CopyName(motion->instance, plan.name.View());
        motion->boundmin = {-0.5f, -0.5f, -0.5f};
        motion->boundmax = {0.5f, 0.5f, 0.5f};
        PutObjectMotionvts(state.database, motion);
    }
}

void PutSettings(KExport& state)
{
    const KNyxColor ambient = state.scene->GetGlobalLightSettings().GetAmbientColor();
    const auto clamp = [&](double value) {
        return state.options.ambientLight ? float(std::clamp(value, 0.0, 1.0)) : 0;
    };
    const meshsetvts settings = {
        .masterscale = float(state.GetMasterScale()),
        .raybias = kRayBias,
        .shadowmapsize = kShadowMapSize,
        .ambientlight = {clamp(ambient.mRed), clamp(ambient.mGreen), clamp(ambient.mBlue)}};
    PutMeshSetvts(state.database, &settings);
    if (state.background)
        PutBackgroundvts(state.database, &*state.background);
    const kfsetsvts keyframer = {{state.length, 0}, {}};
    PutKfSetsvts(state.database, &keyframer);
    if (kfhdrdatavts* header = vtsftk::EditKeyframerHeader(state.database)) {
        vtsftk::Free(header->filename);
        header->filename = vtsftk::DuplicateText(kFileMark);
    }
}

/// Some readers take the order of the nodes for their hierarchy, and hang those behind a target below it.
void PutTargetsLast(KExport& state)
{
    chunkvts* keyframer = vtsftk::FindSection(state.database, KFDATA);
    if (!keyframer)
        return;
    std::vector<chunkvts*> chunks;
    for (chunkvts* chunk = keyframer->children; chunk; chunk = chunk->sibling)
        chunks.push_back(chunk);
    std::ranges::stable_partition(chunks,
                                  [](const chunkvts* chunk) { return !vtsftk::IsTarget(chunk->tag); });
    chunkvts** next = &keyframer->children;
    for (chunkvts* chunk : chunks)
        next = &(*next = chunk)->sibling;
    *next = nullptr;
}

} // namespace

KString KExport::TakeName(const char* name, const char* ifEmpty, int limit)
{
    std::string_view given = KString::ViewOf(name);
    RemoveDummyPrefix(given);
    KNyxRenamingStrategy characters(KNyxRenamingStrategy::eToNYX); // has seen no name, so it marks no clash
    characters.SetInNameSpaceSymbol(":");
    characters.SetOutNameSpaceSymbol(":");
    characters.SetReplaceNonAlphaNum(true);
    characters.SetFirstNotNum(false);
    KString result = GetRenamed(characters, given.empty() ? ifEmpty : given.data());
    if (result.View().ends_with("::")) // a namespace alone would leave nothing for children to name
        result += ifEmpty;
    names.RenameWithLimit(&result, limit);
    if (result.View() != given)
        changedNames.Add(name);
    return result;
}

KNodePlan KExport::GetPlan(KNyxNode& node) const
{
    if (const auto plan = plans.find(&node); plan != plans.end())
        return plan->second;
    KTime start, stop;
    node.GetAnimationInterval(start, stop);
    return {KNodePlan::eNothing, false, node.GetName(), {}, std::min<int64_t>(CountFrames(stop), INT_MAX)};
}

KPlace KExport::GetPlaceAbove(const KNyxNode& node) const
{
    const auto parent = plans.find(node.GetParent());
    return parent == plans.end() ? KPlace() : parent->second.place;
}

KString KExport::GetParentReference(const KNyxNode& node) const
{
    const KNyxNode* parent = node.GetParent();
    if (const auto plan = plans.find(parent); plan != plans.end())
        return plan->second.reference;
    if (!parent || scene)
        return {};
    const KNyxGeometry* geometry = parent->GetGeometry();
    const bool isObject =
        parent->GetLight() || parent->GetCamera() || (geometry && KMeshBaker::GivesPolygons(*geometry));
    return KString(isObject ? "" : kDummyPrefix) +
           KString(parent->GetName()).View().substr(0, KRenamingStrategyVTS::kNodeLimit);
}

KNyxWriterVTS::KNyxWriterVTS(KNyxSdkManager& manager, int pluginId)
    : KNyxWriter(manager, pluginId), mExport(std::make_unique<KExport>("", mMessage))
{}

KNyxWriterVTS::~KNyxWriterVTS() { KNyxWriterVTS::FileClose(); }

bool KNyxWriterVTS::FileCreate(char* name)
{
    FileClose();
    ClearErrorsvts();
    if (!name)
        return Fail(eFileNotCreated);
    const KString path = PrepareNewFile(name);
    mExport = std::make_unique<KExport>(ExtractDirectoryFromFilePath(path), mMessage);
    mExport->pictures.Reserve(ExtractFileName(path, true));
    mFile = OpenOwnFilevts(path, "wb");
    return mFile || Fail(eFileNotCreated);
}

bool KNyxWriterVTS::FileClose()
{
    mExport->database.Reset();
    mExport->scene = nullptr;
    mExport->plans.clear();
    mExport->pivots.clear();
    mExport->unevenNodes.clear();
    mExport->plainMaterials.clear();
    if (mFile)
        mFile->hasfailed = true; // only CleanupWrite lets it replace the old file
    CloseFilevts(std::exchange(mFile, nullptr));
    return true;
}

bool KNyxWriterVTS::Write(KNyxDocument* document, KNyxStreamOptions*)
{
    KNyxScene* scene = GetSceneToWrite(*this, document);
    if (!scene)
        return false;
    mError.ClearLastError();
    const KAtEnd close{[this] { FileClose(); }};
    const KMissingContent missingContent;
    EmitDocumentEvent(*scene, KNyxEventPreExport(scene));
    ClearErrorsvts(); // also those of files that listeners have read
    if (!WriteScene(*scene))
        return false;
    const KExport& s = *mExport;
    for (const KNotice* notice :
         {&s.changedNames, &s.inheritTypes, &s.skewedNodes, &s.roundedPlaces, &s.lostPolygons,
          &s.directionalLights, &s.dummyGeometries, &s.deformers, &s.lostTextures, &s.joinedTextures,
          &s.turnedTextures, &s.earlyKeys, &s.extrapolations, &s.otherTakes, &s.incompleteStacks})
        mMessage += notice->GetLine();
    for (const auto& [property, notice] : s.lostKeys)
        mMessage += notice.GetLine();
    mMessage += DescribeLostLayers(*scene) + DescribeShownNodes(*scene->GetRootNode()) +
                DescribeLostAttributes(*scene) + DescribeLostAxes(*scene) + DescribeLostUnit(*scene);
    // No old file gives way to one that lacks something.
    KMemoryReserve::Checkpoint();
    if (missingContent.IsAny())
        return Fail(eUnidentifiedError, KMissingContent::kText);
    if (!CleanupWrite())
        return false;
    EmitDocumentEvent(*scene, KNyxEventPostExport(scene));
    return true;
}

bool KNyxWriterVTS::WriteScene(KNyxScene& scene)
{
    KExport& state = *mExport;
    state.scene = &scene;
    const KTemporaryMembers belongings(scene); // whose motion may lie in another scene
    const KStacksAsTakes takes(scene, KStacksAsTakes::eBakeTakes);
    if (!InitWrite())
        return false;
    for (const KNyxAnimStack* stack : takes.GetIncompleteStacks())
        state.incompleteStacks.Add(stack->GetName());
    ExportNyxNode(scene.GetRootNode());
    PutSettings(state);
    PutTargetsLast(state);
    return Check();
}

bool KNyxWriterVTS::InitWrite()
{
    KExport& state = *mExport;
    if (!state.scene || !state.scene->GetRootNode())
        return Fail(eInvalidDocumentHandle);
    state.options = ReadOptions();
    state.scaleFactor = kInchesPerCentimetre;
    InitDatabasevts(state.database.Out());
    CreateNewDatabasevts(state.database);
    const std::vector<KNyxNode*> nodes = PlanNodes(state, *state.scene->GetRootNode());
    CheckSize(state, nodes);
    if (state.options.animation) {
        NoteOtherTakes(state, nodes);
        NoteLostKeys(state);
    }
    return Check();
}

void KNyxWriterVTS::ExportNyxNode(KNyxNode* first)
{
    KExport& state = *mExport;
    if (!first || !state.database)
        return;
    for (KNyxNodeWalk walk(*first); KNyxNode* node = state.IsGood() ? walk.Next() : nullptr;) {
        const KNodePlan plan = state.GetPlan(*node);
        if (const auto above = state.unevenNodes.find(node->GetParent()); above != state.unevenNodes.end())
            state.unevenNodes.emplace(node, above->second);
        PutObject(*this, state, *node, plan);
        if (plan.hasDummy)
            PutDummy(*this, state, *node, plan);
    }
}

bool KNyxWriterVTS::CleanupWrite()
{
    WriteDatabasevts(mFile, mExport->database);
    if (!errorpendingvts)
        CloseFilevts(std::exchange(mFile, nullptr));
    FileClose();
    return Check();
}

bool KNyxWriterVTS::PreprocessScene(KNyxScene& scene)
{
    KNyxSceneRenamer(&scene).RenameFor(KNyxSceneRenamer::eLettersAndDigits);
    KNyxMaterialConverter(mManager).AssignTexturesToLayerElements(scene);
    return true;
}

bool KNyxWriterVTS::Check()
{
    if (!mExport->refusal.IsEmpty())
        return Fail(eUnidentifiedError, mExport->refusal);
    if (!errorpendingvts)
        return true;
    const auto [code, text] = errorlistvts[0];
    return code == ERR_WRITING_FILE   ? Fail(eOutOfDiskSpace)
           : code == ERR_CLOSING_FILE ? Fail(eOutOfDiskSpace, platform::KReplacementFile::kRefusal)
                                      : Fail(eUnidentifiedError, text);
}

lightvts* KNyxWriterVTS::ConvOmnilightNYtoVTS(KNyxLight* light, KNyxVector4 t, const char* name)
{
    KRecord<lightvts> record;
    InitLightvts(record.Out());
    if (!light || !record)
        return nullptr;
    SetLight(*record, *light, t, name);
    return record.Take();
}

lightvts* KNyxWriterVTS::ConvSpotlightNYtoVTS(KNyxLight* light, KNyxVector4 t, KNyxVector4, const char* name)
{
    KRecord<lightvts> record;
    InitSpotlightvts(record.Out());
    if (!light || !record || !record->spot)
        return nullptr;
    SetLight(*record, *light, t, name);
    record->spot->hotspot = float(light->ConeAngle.Get());
    if (const KString picture = ExtractFileName(light->FileName.Get(), true); !picture.IsEmpty())
        mExport->lostTextures.Add(picture);
    return record.Take();
}

cameravts* KNyxWriterVTS::ConvCameraNYtoVTS(KNyxCamera* camera, KNyxVector4 t, const char* name)
{
    KRecord<cameravts> record;
    InitCameravts(record.Out());
    if (!camera || !record)
        return nullptr;
    CopyName(record->name, KString::ViewOf(name));
    record->pos = ToFile(t);
    // Readers multiply the planes by the scale of the file, and the far one by ten.
    const double factor = kCentimetresPerInch * mExport->GetMasterScale();
    record->nearrange = float(camera->GetNearPlane() / factor);
    record->farrange = float(camera->GetFarPlane() / factor / 10);
    mExport->background = backgroundvts{.solidcolor = ToColor(camera->BackgroundColor.Get())};
    return record.Take();
}

void KNyxWriterVTS::ConvTNYtoVTS(double* out, KNyxVector4 t) { KgeVectorSet(out, t[0], -t[2], t[1]); }
void KNyxWriterVTS::ConvSNYtoVTS(double* out, KNyxVector4 s) { KgeVectorSet(out, s[0], s[2], s[1]); }

void KNyxWriterVTS::ConvRNYtoVTS(double* out, KNyxVector4 r)
{
    double q[4];
    KgeEulerXYZToQuaternion(q, r[0], r[1], r[2]);
    KgeVectorSet(q, q[0], -q[2], q[1]);
    KgeQuaternionToEulerXYZ(out, q);
}

void KNyxWriterVTS::ComputeShapeDeformation(KNyxNode*, KNyxMesh* mesh, KNyxVector4* points)
{
    nyxsdk_cm_infra::ComputeShapeDeformation(*mesh, points);
}

void KNyxWriterVTS::ComputeLinkDeformation(KNyxXMatrix& global, KNyxMesh* mesh, KNyxVector4* points)
{
    const KSkinDeformation skin(global, *mesh);
    for (int i = 0; i < mesh->GetControlPointsCount(); ++i)
        points[i] = skin.Move(i, points[i]);
}

void KNyxWriterVTS::MatrixScale(KNyxXMatrix& m, double factor) { nyxsdk_cm_infra::MatrixScale(m, factor); }
void KNyxWriterVTS::MatrixAddToDiagonal(KNyxXMatrix& m, double d)
{
    nyxsdk_cm_infra::MatrixAddToDiagonal(m, d);
}
void KNyxWriterVTS::MatrixAdd(KNyxXMatrix& a, KNyxXMatrix& b) { nyxsdk_cm_infra::MatrixAdd(a, b); }

KNyxXMatrix KNyxWriterVTS::GetLocalPosition(KNyxNode* node)
{
    return {node->LclTranslation.Get(), node->LclRotation.Get(), node->LclScaling.Get()};
}

KNyxXMatrix KNyxWriterVTS::GetGlobalPosition(KNyxNode* node)
{
    KNyxXMatrix global = GetLocalPosition(node);
    while ((node = node->GetParent()))
        global = GetLocalPosition(node) * global;
    return global;
}

} // namespace nyxsdk_cm_infra

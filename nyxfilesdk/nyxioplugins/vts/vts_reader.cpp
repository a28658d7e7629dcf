#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/common/take_of_file.h"
#include "nyxfilesdk/nyxioplugins/vts/import.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/chunks.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <algorithm>
#include <unordered_set>

// The order of a read: materials, then the objects with their nodes, then the hierarchy and the motion. An
// object's record has its values, a node's its keys; a light or camera that moves others has a second node
// for that.

namespace nyxsdk_cm_infra
{

using namespace vts;

namespace
{

constexpr int kFramesOfStillScene = 150;

KImport::KOptions ReadOptions()
{
    const auto isOn = [](const char* name) {
        return KNyxIOSettings::IOSettingsRef().GetBoolProp(
            KString("Import|AdvOptGrp|FileFormat|Pelmo_vts|") + name, true);
    };
    return {isOn("Texture"),     isOn("Material"),      isOn("Animation"), isOn("Mesh"),
            isOn("Light"),       isOn("Camera"),        isOn("Filter"),    isOn("AmbientLight"),
            isOn("Smoothgroup"), isOn("ReferenceNode"), isOn("Rescaling")};
}

void ReadSettings(KImport& import)
{
    KRecord<meshsetvts> settings;
    KRecord<backgroundvts> background;
    InitMeshSetvts(settings.Out());
    GetMeshSetvts(import.database, settings.Out());
    GetBackgroundvts(import.database, background.Out());
    import.scaleFactor = import.options.rescaling ? kCentimetresPerInch : 1;
    if (settings && settings->masterscale > 0)
        import.scaleFactor *= settings->masterscale;
    if (settings && import.options.ambientLight)
        import.ambientColor = settings->ambientlight;
    const vtsftk::KData<kfhdrdatavts> header{vtsftk::Find(import.database->topchunk, KFHDR)};
    import.isOwnOldFile = settings && settings->shadowmapsize == kShadowMapSize &&
                          settings->raybias == kRayBias && header && vtsftk::TextOf(header->filename).empty();
    if (background)
        import.backgroundColor = background->solidcolor;
}

/// Without a chunk it has no keys.
KImport::KNode& AddNode(KImport& import, uint32_t kind, chunkvts* chunk)
{
    const bool hasTarget = chunk && (kind == SPOTLIGHT_NODE_TAG || kind == CAMERA_NODE_TAG);
    chunkvts* target = hasTarget ? GetTargetNodevts(import.database, chunk) : nullptr;
    KImport::KNode& node = import.nodes.emplace_back(KImport::KNode{kind, chunk, target});
    const auto fill = [&]<class Record>(KRecord<Record>& record, auto read, auto... targets) {
        chunk ? read(chunk, targets..., record.Out()) : void(vtsftk::InitRecord(record.Out()));
        if (record)
            node.name = import.GetName(record->name);
    };
    if (kind == OBJECT_NODE_TAG)
        fill(node.mesh, ReadObjectMotionvts);
    else if (kind == LIGHT_NODE_TAG)
        fill(node.omni, ReadOmnilightMotionvts);
    else if (kind == SPOTLIGHT_NODE_TAG)
        fill(node.spot, ReadSpotlightMotionvts, target);
    else
        fill(node.camera, ReadCameraMotionvts, target);
    return node;
}

void ReadNodes(KImport& import, uint32_t kind)
{
    const uint32_t count = GetNodeCountByTagvts(import.database, kind);
    for (uint32_t i = 0; i < count && !errorpendingvts; ++i)
        AddNode(import, kind, FindNodeByIndexvts(import.database, i, kind));
}

void SetBackground(KNyxGlobalCameraSettings& s, const fcolorvts& color)
{
    for (KNyxCamera* camera :
         {s.GetCameraProducerBack(), s.GetCameraProducerBottom(), s.GetCameraProducerFront(),
          s.GetCameraProducerLeft(), s.GetCameraProducerPerspective(), s.GetCameraProducerRight(),
          s.GetCameraProducerTop()}) {
        if (camera)
            camera->BackgroundColor.Set(ToTriple(ToScene(color)));
    }
}

void SetTimes(const KImport& import, KTakeOfFile& take)
{
    KTime start = KTIME_PLUS_INFINITY, stop = KTIME_MINUS_INFINITY;
    std::optional<KTimeSpan> motion;
    // What stands still has one key. In a scene of its own that counts, too.
    if (import.top->GetAnimationInterval(start, stop) && (start < stop || !take.HadContent()))
        motion.emplace(start, stop);
    take.SetTimes(motion, KTimeSpan(0, GetFrameTime(kFramesOfStillScene)));
}

/// A light or camera that can't hand its transform on to its children has a dummy beside it that does. In a
/// scene one node is both.
void JoinDummies(KImport& import)
{
    std::unordered_map<KString, KImport::KNode*> dummies;
    std::unordered_set<const chunkvts*> parents;
    const auto getParent = [&](chunkvts* chunk) {
        return chunk ? GetParentNodevts(import.database, chunk) : nullptr;
    };
    for (KImport::KNode& entry : import.nodes) {
        parents.insert({getParent(entry.chunk), getParent(entry.targetChunk)});
        if (entry.mesh && entry.name == kDummyName)
            dummies.emplace(import.GetName(entry.mesh->instance), &entry);
    }
    const auto getPlaces = [](const auto& motion) { return std::span(motion->positions, motion->nposkeys); };
    const auto isSamePlace = [](const pointvts& a, const pointvts& b) {
        return a.x == b.x && a.y == b.y && a.z == b.z;
    };
    for (KImport::KNode& entry : import.nodes) {
        const auto dummy = dummies.find(entry.name);
        if (entry.mesh || !entry.chunk || !entry.object || dummy == dummies.end())
            continue;
        const auto places = entry.omni   ? getPlaces(entry.omni)
                            : entry.spot ? getPlaces(entry.spot)
                                         : getPlaces(entry.camera);
        if (!places.empty() && !parents.contains(entry.chunk) &&
            getParent(entry.chunk) == getParent(dummy->second->chunk) &&
            std::ranges::equal(places, getPlaces(dummy->second->mesh), isSamePlace)) {
            entry.dummy = dummy->second;
            dummies.erase(dummy);
        }
    }
}

/// The first node's pivot goes into the points; a further node makes up for the difference.
void FitMesh(KImport& import, const KImport::KNode& entry, KNyxMesh& mesh)
{
    const KNyxVector4 pivot = ToScene(entry.mesh->pivot) * import.GetLengthFactor();
    if (!entry.object->pivot) {
        entry.object->pivot = pivot;
        if (KgeVectorLength2(pivot) != 0) {
            for (KNyxVector4& point :
                 std::span(mesh.GetControlPoints(), size_t(mesh.GetControlPointsCount())))
                KgeVectorSub(point, point, pivot);
        }
    } else if (const KNyxVector4 offset = *entry.object->pivot - pivot; KgeVectorLength2(offset) != 0) {
        entry.node->GeometricTranslation.Set(ToTriple(offset));
        entry.node->SetGeometricTranslation(KNyxNode::eSourceSet, offset);
    }
    for (KNyxSurfaceMaterial* material : import.materialsOfMeshes[&mesh])
        entry.node->AddMaterial(material);
    if (mesh.GTC(0, KNyxMesh::kDiffuse) > 0)
        entry.node->SetShadingMode(KNyxNode::eShadingT);
}

bool ImportHierarchy(KImport& import, uint32_t kind)
{
    const auto place = [&](KNyxNode* node, chunkvts* chunk) {
        const auto parent =
            import.nodesOfChunks.find(chunk ? GetParentNodevts(import.database, chunk) : nullptr);
        if (parent == import.nodesOfChunks.end() || !parent->second->AddChild(node)) // refuses a circle
            import.top->AddChild(node);
    };
    for (const KImport::KNode& entry : import.nodes) {
        if (entry.kind != kind)
            continue;
        if (!entry.dummy)
            place(entry.node, entry.chunk);
        if (!entry.target)
            continue;
        place(entry.target, entry.targetChunk);
        entry.node->SetTarget(entry.target);
        if (kind == SPOTLIGHT_NODE_TAG)
            entry.node->SetPostTargetRotation({0, 0, 90, 1});
    }
    return true;
}

/// Whether the matrix mirrors the mesh and the keys of its node do not. Then its points are mirrored along x.
bool IsMirroredInItself(const meshvts& mesh, const kfmeshvts& motion)
{
    const auto getAxis = [m = mesh.locmatrix](int i) { return KNyxVector4(m[i], m[i + 1], m[i + 2]); };
    const pointvts scaling = motion.nsclkeys > 0 ? motion.scales[0] : pointvts{1, 1, 1};
    return getAxis(0).CrossProduct(getAxis(3)).DotProduct(getAxis(6)) < 0 &&
           !(scaling.x * scaling.y * scaling.z < 0);
}

/// Files know plain matrices alone. So things below a mirrored node turn the other way in a scene, and those
/// below an uneven scaling inherit it in another way.
void FitToPlainMatrices(KImport& import)
{
    struct KScaling // of a node and all above it
    {
        bool isUneven = false;          // ever
        pointvts mirroring = {1, 1, 1}; // 1 or -1 for each axis
    };
    const auto multiply = [](const pointvts& a, const pointvts& b) {
        return pointvts{a.x * b.x, a.y * b.y, a.z * b.z};
    };
    std::unordered_map<const KNyxNode*, kfmeshvts*> motions;
    for (const KImport::KNode& entry : import.nodes) {
        if (entry.mesh)
            motions.emplace(entry.node, entry.mesh.Get());
    }
    std::unordered_map<const KNyxNode*, KScaling> scalings;
    for (KNyxNodeWalk walk(*import.top); KNyxNode* node = walk.Next();) {
        KScaling& scaling = scalings[node];
        if (const auto above = scalings.find(node->GetParent()); above != scalings.end())
            scaling = above->second;
        if (scaling.isUneven && (!node->GetTarget() || node->GetChildCount() > 0)) // else it would not quite
            node->SetTransformationInheritType(eRSrs);                             // look at its target
        const auto found = motions.find(node);
        if (found == motions.end())
            continue;
        const kfmeshvts& motion = *found->second;
        const auto [x, y, z] = scaling.mirroring;
        for (kfrotkeyvts& step : std::span(motion.rotations, scaling.isUneven ? 0 : motion.nrotkeys)) {
            step.x *= y * z;
            step.y *= z * x;
            step.z *= x * y;
        }
        const std::span scales(motion.scales, motion.nsclkeys);
        if (scales.empty())
            continue;
        const pointvts signs = {std::copysign(1.0f, scales[0].x), std::copysign(1.0f, scales[0].y),
                                std::copysign(1.0f, scales[0].z)};
        scaling.mirroring = multiply(scaling.mirroring, signs);
        scaling.isUneven |=
            std::ranges::any_of(scales, [&](const pointvts& s) { return IsUneven(multiply(s, signs)); });
    }
}

/// Makes the attributes of the file's objects, and finds the nodes that have them.
class KObjectImport
{
public:
    KObjectImport(KNyxReaderVTS& reader, KNyxSdkManager& manager, KImport& import)
        : mReader(reader), mManager(manager), mImport(import)
    {
        for (KImport::KNode& node : import.nodes)
            mNamesakes[{node.kind, node.name}].nodes.push_back(&node);
    }

    void ImportMeshes()
    {
        ForEach(GetMeshCountvts, GetMeshByIndexvts, [&](KRecord<meshvts>& record) {
            KNyxMesh* mesh = mImport.options.mesh ? KNyxMesh::Create(&mManager, "") : nullptr;
            Add(OBJECT_NODE_TAG, record->name, mesh);
            if (mesh && record->ishidden)
                mImport.hiddenMeshes.Add(mImport.GetName(record->name));
            if (!mNode->chunk) // nothing would bring the points back; a singular matrix is the identity
                std::ranges::fill(record->locmatrix, 0.0f);
            else if (IsMirroredInItself(*record, *mNode->mesh))
                std::ranges::transform(std::span(record->locmatrix, 3), record->locmatrix, std::negate());
            mReader.ConvertMeshVTStoNY(record, mesh);
        });
    }

    void ImportLights()
    {
        const auto add = [&](KRecord<lightvts>& record) {
            KNyxLight* light = KNyxLight::Create(&mManager, "");
            if (record->spot)
                mReader.ConvertSpotlightVTStoNY(record, light);
            else
                mReader.ConvertOmnilightVTStoNY(record, light);
            KImport::KObject& object =
                Add(record->spot ? SPOTLIGHT_NODE_TAG : LIGHT_NODE_TAG, record->name, light);
            *object.light.Out() = record.Take();
        };
        ForEach(GetOmnilightCountvts, GetOmnilightByIndexvts, add);
        ForEach(GetSpotlightCountvts, GetSpotlightByIndexvts, add);
    }

    void ImportCameras()
    {
        ForEach(GetCameraCountvts, GetCameraByIndexvts, [&](KRecord<cameravts>& record) {
            KNyxCamera* camera = KNyxCamera::Create(&mManager, "");
            mReader.ConvertCameraVTStoNY(record, camera);
            KImport::KObject& object = Add(CAMERA_NODE_TAG, record->name, camera);
            *object.camera.Out() = record.Take();
        });
    }

private:
    struct KNamesakes
    {
        std::vector<KImport::KNode*> nodes = {};
        size_t objectCount = 0;
    };

    template <class Record, class Use>
    void ForEach(auto getCount, void (*get)(databasevts*, uint32_t, Record**), Use use)
    {
        for (uint32_t i = 0, count = getCount(mImport.database); i < count && !errorpendingvts; ++i) {
            KRecord<Record> record;
            get(mImport.database, i, record.Out());
            if (record && !errorpendingvts)
                use(record);
        }
    }

    /// An object goes to all nodes of its name. A further one of that name gets the next of them, or else a
    /// default node.
    KImport::KObject& Add(uint32_t kind, const char* nameInRecord, KNyxNodeAttribute* attribute)
    {
        const KString name = mImport.GetName(nameInRecord);
        KImport::KObject& object = mImport.objects.emplace_back(KImport::KObject{kind, name, attribute});
        if (kind == SPOTLIGHT_NODE_TAG || kind == CAMERA_NODE_TAG)
            object.targetMarker = KNyxMarker::Create(&mManager, "");
        auto& [nodes, objectCount] = mNamesakes[{kind, name}];
        const size_t place = objectCount++;
        if (place >= nodes.size())
            nodes.emplace_back(&AddNode(mImport, kind, nullptr))->name = name;
        mNode = nodes[place];
        for (KImport::KNode* node : std::span(nodes).subspan(place, place == 0 ? nodes.size() : 1))
            node->object = &object;
        return object;
    }

    KNyxReaderVTS& mReader;
    KNyxSdkManager& mManager;
    KImport& mImport;
    std::map<KImport::KKey, KNamesakes> mNamesakes;
    const KImport::KNode* mNode = nullptr; // the first of the object added last
};

} // namespace

KNyxReaderVTS::KNyxReaderVTS(KNyxSdkManager& manager, int pluginId)
    : KNyxReader(manager, pluginId), mImport(std::make_unique<KImport>())
{}

KNyxReaderVTS::~KNyxReaderVTS() { KNyxReaderVTS::FileClose(); }

bool KNyxReaderVTS::FileOpen(char* name)
{
    FileClose();
    ClearErrorsvts();
    mFile = OpenOwnFilevts(name, "rb");
    if (!mFile)
        return Fail(eFileNotOpened);

    uint32_t tag = 0, length = 0;
    SetCurrentFilevts(mFile);
    ReadHeadervts(&tag, &length);
    SetFilePositionvts(0);
    if (errorpendingvts || (tag != M3DMAGIC && tag != CMAGIC && tag != MLIBMAGIC)) {
        FileClose();
        return Fail(eFileCorrupted);
    }
    return true;
}

bool KNyxReaderVTS::FileClose()
{
    mImport->database.Reset();
    CloseFilevts(std::exchange(mFile, nullptr));
    return true;
}

bool KNyxReaderVTS::Read(KNyxDocument* document, KNyxStreamOptions*)
{
    KNyxScene* scene = GetSceneToRead(*this, document);
    if (!scene)
        return false;
    if (!mFile)
        return Fail(eFileNotOpened);
    mError.ClearLastError();
    ClearMessage();
    mImport = std::make_unique<KImport>();
    mFile->longnames = &mImport->longNames;

    const KAtEnd cleanUp{[this] { CleanupRead(); }};
    EmitDocumentEvent(*scene, KNyxEventPreImport(scene));
    ClearErrorsvts(); // also those of files that listeners have read
    const bool isRead = ReadScene(*scene);
    const KImport& import = *mImport;
    for (const KNotice* notice :
         {&import.missingPictures, &import.damagedMeshes, &import.hiddenMeshes, &import.otherMaps,
          &import.morphTracks, &import.hideTracks, &import.wideTurns})
        mMessage += notice->GetLine();
    if (errorpendingvts)
        return Fail(eFileCorrupted,
                    KString(mError.GetErrorString(eFileCorrupted)) + ": " + errorlistvts[0].text);
    if (!import.damagedMeshes.IsEmpty())
        return Fail(eFileCorrupted);
    if (!isRead)
        return Fail(eUnidentifiedError);
    EmitDocumentEvent(*scene, KNyxEventPostImport(scene));
    return true;
}

bool KNyxReaderVTS::ReadScene(KNyxScene& scene)
{
    const uint64_t firstId = KNyxObjectInternal::GetNextUniqueId();
    KImport& import = *mImport;
    import.options = ReadOptions();
    import.folder = ExtractDirectoryFromFilePath(KFullPath(mFile->filename));
    InitDatabasevts(import.database.Out());
    LoadDatabasevts(mFile, import.database);
    if (errorpendingvts)
        return false;
    ReadSettings(import);
    ReadNodes(import, OBJECT_NODE_TAG);
    if (import.options.light) {
        ReadNodes(import, LIGHT_NODE_TAG);
        ReadNodes(import, SPOTLIGHT_NODE_TAG);
    }
    if (import.options.camera)
        ReadNodes(import, CAMERA_NODE_TAG);
    if (errorpendingvts || !ImportScene(scene))
        return false;
    ConnectMapsOfUnusedMaterials(import);
    // A material whose place a copy with textures takes is in no scene any more.
    const KAtEnd destroyReplaced{[&] {
        for (const KImport::KMaterial& entry : std::exchange(import.materialsOfFile, {})) {
            if (entry.material->GetDstObjectCount() == 0)
                entry.material->Destroy();
        }
    }};
    ConnectNewTexturesToMaterials(scene, firstId);
    return true;
}

bool KNyxReaderVTS::ImportScene(KNyxScene& scene)
{
    KImport& import = *mImport;
    import.top = scene.GetRootNode();
    if (!import.top)
        return false;
    import.scene = &scene;
    KTakeOfFile take(scene);
    if (!take.HadContent()) {
        const auto [r, g, b] = import.ambientColor;
        scene.GetGlobalLightSettings().SetAmbientColor(KNyxColor(r, g, b, 1));
        SetBackground(scene.GetGlobalCameraSettings(), import.backgroundColor);
    }
    if ((import.options.material && !ImportMaterials()) || !ImportAllObjects() ||
        !CreateVTSNodeToKModelLookup())
        return false;

    if (import.options.referenceNode) {
        auto* const node = KNyxNode::Create(&mManager, kReferenceNodeName);
        import.top->AddChild(node);
        node->LclScaling.Set({import.scaleFactor, import.scaleFactor, import.scaleFactor});
        import.top = node;
    }
    if (!ImportMeshHierarchy(scene) || !ImportOmnilightHierarchy(scene) || !ImportSpotlightHierarchy(scene) ||
        !ImportCameraHierarchy(scene))
        return false;
    if (!import.isOwnOldFile)
        FitToPlainMatrices(import);
    if (!ImportMeshAnim() || !ImportOmnilightAnim() || !ImportSpotlightAnim() || !ImportCameraAnim())
        return false;
    SetTimes(import, take);
    return true;
}

bool KNyxReaderVTS::ImportAllObjects()
{
    if (!mImport->database)
        return true;
    KObjectImport objects(*this, mManager, *mImport);
    objects.ImportMeshes();
    if (mImport->options.light)
        objects.ImportLights();
    if (mImport->options.camera)
        objects.ImportCameras();
    return !errorpendingvts;
}

bool KNyxReaderVTS::ConvertOmnilightVTStoNY(lightvts*, KNyxLight* light)
{
    if (light)
        light->LightType.Set(KNyxLight::ePoint);
    return true;
}

bool KNyxReaderVTS::ConvertSpotlightVTStoNY(lightvts* record, KNyxLight* light)
{
    if (!record || !light)
        return true;
    light->LightType.Set(KNyxLight::eSpot);
    if (record->spot && record->spot->useprojector)
        light->FileName.Set(mImport->GetName(vtsftk::TextOf(record->spot->projector).data()));
    return true;
}

bool KNyxReaderVTS::ConvertCameraVTStoNY(cameravts* record, KNyxCamera* camera)
{
    if (!record || !camera)
        return true;
    camera->SetNearPlane(record->nearrange * mImport->scaleFactor);
    camera->SetFarPlane(record->farrange * mImport->scaleFactor * 10);
    if (const double focalLength = 2400.0 / record->fov; std::isfinite(focalLength))
        camera->FocalLength.Set(focalLength);
    camera->ApertureMode.Set(KNyxCamera::eHorizontal);
    camera->BackgroundColor.Set(ToTriple(ToScene(mImport->backgroundColor)));
    return true;
}

bool KNyxReaderVTS::CreateVTSNodeToKModelLookup()
{
    KImport& import = *mImport;
    const auto create = [&](const KString& name, chunkvts* chunk, KNyxNodeAttribute* attribute) {
        KNyxNode* node = KNyxNode::Create(&mManager, name);
        if (attribute)
            node->SetNodeAttribute(attribute);
        if (chunk)
            import.nodesOfChunks.emplace(chunk, node);
        return node;
    };
    JoinDummies(import);
    for (KImport::KNode& entry : import.nodes) {
        KMemoryReserve::Checkpoint();
        const KImport::KObject* object = entry.object;
        const bool isInstance = entry.mesh && entry.mesh->instance[0];
        if (entry.dummy) {
            entry.node = entry.dummy->node;
            entry.node->SetName(entry.name);
            entry.node->SetNodeAttribute(object->attribute);
        } else {
            entry.node =
                create(isInstance ? entry.name + "." + import.GetName(entry.mesh->instance) : entry.name,
                       entry.chunk, object ? object->attribute : nullptr);
        }
        if (entry.spot || entry.camera)
            entry.target = create(entry.name + kTargetSuffix, entry.targetChunk,
                                  object ? object->targetMarker : nullptr);
        if (KNyxMesh* mesh = entry.node->GetMesh())
            FitMesh(import, entry, *mesh);
    }
    return true;
}

bool KNyxReaderVTS::ImportMeshHierarchy(KNyxScene&) { return ImportHierarchy(*mImport, OBJECT_NODE_TAG); }

bool KNyxReaderVTS::ImportOmnilightHierarchy(KNyxScene&) { return ImportHierarchy(*mImport, LIGHT_NODE_TAG); }

bool KNyxReaderVTS::ImportSpotlightHierarchy(KNyxScene&)
{
    return ImportHierarchy(*mImport, SPOTLIGHT_NODE_TAG);
}

bool KNyxReaderVTS::ImportCameraHierarchy(KNyxScene&) { return ImportHierarchy(*mImport, CAMERA_NODE_TAG); }

bool KNyxReaderVTS::UniteWithParent(KNyxNode* node, const KString& parentName)
{
    const KNyxNode* const kind = nullptr;
    for (int i = 0; i < mManager.GetSrcObjectCount(kind); ++i) {
        if (KNyxNode* parent = mManager.GetSrcObject(kind, i); parentName == parent->GetName())
            return parent->AddChild(node);
    }
    return false;
}

bool KNyxReaderVTS::CleanupRead()
{
    // What a failed read has not brought into the scene
    KImport& import = *mImport;
    const auto discard = [](KNyxObject* object) {
        if (object && !object->GetScene())
            object->Destroy();
    };
    for (const KImport::KObject& object : import.objects) {
        discard(object.attribute);
        discard(object.targetMarker);
    }
    for (const KImport::KNode& entry : import.nodes) {
        discard(entry.dummy ? nullptr : entry.node);
        discard(entry.target);
    }
    import.nodes.clear();
    import.objects.clear();
    import.materialsOfFile.clear();
    import.materials.clear();
    import.materialsOfMeshes.clear();
    import.nodesOfChunks.clear();
    import.scene = nullptr;
    import.top = nullptr;
    FileClose();
    return !errorpendingvts;
}

} // namespace nyxsdk_cm_infra

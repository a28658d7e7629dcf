/*
 * Writes a scene as a COLLADA document in two phases: a plan, then the output. Planning picks the
 * take, flattens the node tree into mNodes, checks what each node carries and gives out ids. The
 * libraries are then written from that list, so an element can refer to an id whose own element
 * comes later in the file. Planning must succeed before the first element is opened. Warnings go
 * to mReport and let the export go on, while a failed plan ends it.
 */
#include "nyxfilesdk/nyxioplugins/collada/export.h"

#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <chrono>

// The order of a write, the plan, and what the file says of itself.

namespace nyxsdk_cm_infra
{
namespace
{

// Used when the option is missing and when its value gives no usable period.
constexpr double kUsualFrameRate = 30;

// The time is UTC, cut to whole seconds. A year of four digits makes twenty characters, well
// within the buffer.
KString FormatTimeNow()
{
    using namespace std::chrono;
    const auto now = floor<seconds>(system_clock::now());
    const year_month_day date(floor<days>(now));
    // What is left after taking off the whole days is the time of day.
    const hh_mm_ss time(now - floor<days>(now));
    char text[80];
    std::snprintf(text, sizeof text, "%d-%02u-%02uT%02d:%02d:%02dZ", int(date.year()), unsigned(date.month()),
                  unsigned(date.day()), int(time.hours().count()), int(time.minutes().count()),
                  int(time.seconds().count()));
    return text;
}

} // namespace

KColladaExport::KColladaExport(KNyxScene& scene, KTextWriter& file, KString& message)
    : mScene(scene), mFile(file), mOut(file), mReport(*scene.GetNyxSdkManager(), message), mBelongings(scene),
      mTakes(scene, KStacksAsTakes::eBakeTakes)
{
    // XML ids that differ only in case are different ids.
    mIds.SetCaseSensibility(true);
    mIds.SetFirstNotNum(true);
    mIds.SetOutNameSpaceSymbol("_");
}

// False when planning or a later step has set mFailure. The state of the file is not part of the
// result.
bool KColladaExport::Run()
{
    ReadOptions();
    if (!Plan())
        return false;

    // Closes one element after the content, so each content function must close all that it opens
    // itself.
    auto library = [this](const char* name, auto content) {
        mOut.OpenIfUsed(name);
        content();
        mOut.Close();
    };
    mOut.Open("COLLADA").Set("xmlns", "http://www.collada.org/2005/11/COLLADASchema").Set("version", "1.4.0");
    ExportAsset();
    library("library_images", [this] { ExportImages(); });
    library("library_materials", [this] { ExportMaterials(); });
    library("library_effects", [this] {
        for (const KMaterial& material : mMaterials)
            ExportEffect(material);
    });
    // Morph targets get a pass of their own, behind the geometries of all nodes.
    library("library_geometries", [this] {
        ForEachNode(&KColladaExport::ExportGeometry);
        ForEachNode(&KColladaExport::ExportMorphTargets);
    });
    library("library_controllers", [this] {
        ForEachNode([this](auto, const KNode& node) {
            ExportSkin(node);
            ExportMorph(node);
        });
    });
    library("library_animations", [this] { ForEachNode(&KColladaExport::ExportNodeAnimation); });
    library("library_lights", [this] {
        ForEachNode(&KColladaExport::ExportLight);
        ExportSceneAmbient();
    });
    library("library_cameras", [this] { ForEachNode(&KColladaExport::ExportCamera); });

    // The root is always in the list, so only a second entry means that there is something to
    // show. "scene" is written either way.
    const bool hasNodes = mNodes.size() > 1;
    if (hasNodes)
        library("library_visual_scenes", [this] { ExportVisualScene(); });
    mOut.Open("scene");
    if (hasNodes)
        mOut.Open("instance_visual_scene").Set("url", '#', mNodes[0].id).Close();
    // Closes "scene" and the outermost element.
    mOut.Close(2);
    if (mFailure.IsEmpty() && mFile.IsGood())
        WarnOfLosses();
    return mFailure.IsEmpty();
}

void KColladaExport::ReadOptions()
{
    const KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    mTriangulate = settings.GetBoolProp("Export|AdvOptGrp|Collada|Triangulate", true);
    mSingleMatrix = settings.GetBoolProp("Export|AdvOptGrp|Collada|SingleMatrix", true);
    const double rate = settings.GetDoubleProp("Export|AdvOptGrp|Collada|FrameRate", kUsualFrameRate);
    // Ticks of KTime between two samples. A rate of 50 gives a fiftieth of kTicksPerSecond.
    auto period = [](double frameRate) { return 1 / frameRate * double(KTime::kTicksPerSecond); };
    // Zero, negative and NaN rates fail the first test. A rate so high that its period is below
    // one tick would be cut to 0, so it also falls back. A tiny rate gives a huge period, and the
    // limit of 2^63 keeps the conversion to an integer defined.
    mSamplingPeriod =
        uint64_t(std::min(period(rate > 0 && period(rate) >= 1 ? rate : kUsualFrameRate), 0x1p63));
}

/// A new scene with the objects of other scenes names no take. Then it is the take that these objects showed.
static KString ChooseTake(const KNyxScene& scene)
{
    KString name = scene.GetCurrentTakeName();
    // Not entered when the scene names a take itself. Otherwise the first container whose current
    // take has an animation interval decides, and the name stays empty if there is none.
    for (int i = 0; name.IsEmpty(); ++i) {
        const auto* object = scene.GetSrcObject<KNyxTakeNodeContainer>(i);
        if (!object)
            break;
        const KNyxTakeNode* take = object->GetTakeNode(object->GetCurrentTakeNodeIndex());
        if (KTime start, stop; take && take->GetAnimationInterval(start, stop))
            name = take->GetName();
    }
    return name;
}

bool KColladaExport::Plan()
{
    // ListNodes dereferences the root, and later steps rely on mNodes[0] being there.
    if (!mScene.GetRootNode())
        return Fail("Could not export scene node.");
    // Single objects may have been set to other takes.
    mScene.SetCurrentTake(ChooseTake(mScene));
    ListNodes();
    // The root's own attribute is not planned.
    for (KNode& node : std::span(mNodes).subspan(1)) {
        if (!PlanAttribute(node))
            return false;
    }
    // The increment makes i the place behind the node, so a greater end means that it has
    // descendants. It stands in the left operand to run for each node.
    for (size_t i = 0; KNode & node : mNodes)
        node.carriesOthers = node.end > ++i || node.isLink;
    // Shape names and skins are read from the geometry that PlanAttribute has prepared, so ids
    // come after it.
    GiveOutIds();
    return PlanMotion();
}

// Lists parents before their children. A node's subtree is the range from its own place up to its
// end, which is exclusive.
void KColladaExport::ListNodes()
{
    std::vector<size_t> path;
    for (KNyxNodeWalk walk(*mScene.GetRootNode()); KNyxNode* node = walk.Next();) {
        const size_t place = mNodes.size();
        // Keeps only the places of the ancestors. With root 0, A 1 and B 2 below A, the path is
        // {0, 1, 2}; a node C at depth 1 cuts it to {0}, so its parent is the root. The root gets
        // itself as parent.
        path.resize(size_t(walk.GetDepth()));
        mNodes.push_back(
            {node, path.empty() ? 0 : path.back(), TakeId(node->GetNameWithoutNameSpacePrefix()), place + 1});
        mNodePlaces.emplace(node, place);
        path.push_back(place);
    }
    // Going backwards, each end is final before it is passed to the parent. In the example the
    // ends begin as 1, 2, 3, 4 and become 4, 3, 3, 4.
    for (auto node = mNodes.rbegin(); node != mNodes.rend(); ++node)
        mNodes[node->parent].end = std::max(mNodes[node->parent].end, node->end);
}

// False only when PlanGeometry fails. Content that the format can't hold costs a warning, and the
// node stays in the plan.
bool KColladaExport::PlanAttribute(KNode& node)
{
    using Attribute = KNyxNodeAttribute;
    const char* name = node.node->GetName();
    const Attribute* attribute = node.node->GetNodeAttribute();
    if (node.node->GetTarget())
        mReport.Warning("Targets not supported by COLLADA. Node ", name, " will lose its target.");
    // Without a default attribute, even a single one is lost.
    if (node.node->GetNodeAttributeCount() > (attribute ? 1 : 0))
        mReport.Warning("Node ", name, " will lose all attributes but its default one.");
    if (!attribute)
        return true;

    auto leaveOut = [&](const char* reason) {
        mReport.Warning(reason, "Node ", name, " will lose its geometric information.",
                        " The node transforms will be saved.");
        return true;
    };
    switch (attribute->GetAttributeType()) {
    case Attribute::eNull:
        return leaveOut("Null not supported by COLLADA. ");
    case Attribute::eMarker:
        return leaveOut("Marker not supported by COLLADA. ");
    case Attribute::eCameraSwitcher:
        return leaveOut("Camera switcher not supported by COLLADA. ");
    case Attribute::eNurb:
    case Attribute::eNurbsSurface:
    case Attribute::ePatch:
        mReport.Warning("Nurbs and Patches not supported by COLLADA. Node ", name, " will be triangulated.");
        [[fallthrough]];
    case Attribute::eMesh:
        return PlanGeometry(node);
    case Attribute::eSkeleton:
    case Attribute::eCamera:
    case Attribute::eLight:
        return true;
    default:
        return leaveOut("Unknown geometry. ");
    }
}

/// The nodes have their ids by now. All other ids add a hyphen and more to an id that TakeId gave.
void KColladaExport::GiveOutIds()
{
    NameMaterials();
    // Names are added in the order of the shapes, so a name's index is that of its shape.
    ForEachNode([this](auto, KNode& node) {
        for (int i = 0; node.geometry && i < node.geometry->mesh->GetShapeCount(); ++i)
            node.geometry->targetNames.push_back(TakeId(node.geometry->mesh->GetShapeName(i)));
    });
    // A node may itself be called "armController", so the id made for the skin of "arm" has to go
    // through TakeId too.
    ForEachNode([this](auto, KNode& node) {
        if (node.IsSkinned())
            node.geometry->skinId = TakeId(node.id + "Controller");
    });
}

// A null or empty name becomes "_", so that there is something to make an id from.
KString KColladaExport::TakeId(const char* name) { return GetRenamed(mIds, name && *name ? name : "_"); }

// The schema fixes the order of the elements within "asset" and "contributor": keep it when adding
// one.
void KColladaExport::ExportAsset()
{
    const KNyxDocumentInfo* info = mScene.GetSceneInfo();
    auto describe = [&](const char* name, KString KNyxDocumentInfo::*text) {
        if (info)
            mOut.Open(name).Text(info->*text).Close();
    };
    // Taken once, so that both times in the file agree.
    const KString now = FormatTimeNow();
    mOut.Open("asset").Open("contributor");
    describe("author", &KNyxDocumentInfo::mAuthor);
    mOut.Open("authoring_tool").Text(kColladaAuthoringTool).Close();
    describe("comments", &KNyxDocumentInfo::mComment);
    mOut.Close();
    mOut.Open("created").Text(now).Close();
    describe("keywords", &KNyxDocumentInfo::mKeywords);
    mOut.Open("modified").Text(now).Close();
    describe("revision", &KNyxDocumentInfo::mRevision);
    describe("subject", &KNyxDocumentInfo::mSubject);
    describe("title", &KNyxDocumentInfo::mTitle);

    const KNyxGlobalSettings& settings = mScene.GetGlobalSettings();
    // The scale factor counts centimetres: 2.54 becomes 0.0254 metres. One that is not finite is
    // written as a centimetre.
    const double metres = settings.GetSystemUnit().GetScaleFactor() / 100;
    mOut.Open("unit").Set("meter", std::isfinite(metres) ? metres : 0.01).Close();
    const KNyxAxisSystem axes = settings.GetAxisSystem();
    int sign = 1;
    const KNyxAxisSystem::eUpVector up = axes.GetUpVector(sign);
    // COLLADA can name only the positive axes, so the sign is lost and the axis is written without
    // it.
    if (sign < 0)
        mReport.Warning("Invalid direction for up-axis: exporter should convert scene.");
    if (axes.GetCoorSystem() == KNyxAxisSystem::eLeftHanded)
        mReport.Warning("Axis system is Left Handed: exporter should convert scene.");
    mOut.Open("up_axis")
        .Text(up == KNyxAxisSystem::eXAxis   ? "X_UP"
              : up == KNyxAxisSystem::eZAxis ? "Z_UP"
                                             : "Y_UP")
        .Close(2);
}

} // namespace nyxsdk_cm_infra

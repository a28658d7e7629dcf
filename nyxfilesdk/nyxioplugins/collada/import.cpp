#include "nyxfilesdk/nyxioplugins/collada/import.h"

#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <algorithm>

// The frame of a file: its version, its asset and its libraries.

namespace nyxsdk_cm_infra
{
namespace
{

struct KLibrary
{
    std::string_view name;
    const char* type;  // in the deprecated form; null for none
    const char* entry; // null for a library that is not supported
};

// clang-format off
constexpr KLibrary kLibraries[] = {
    {"library_geometries",        "GEOMETRY",   "geometry"},
    {"library_controllers",       "CONTROLLER", "controller"},
    {"library_animations",        "ANIMATION",  "animation"},
    {"library_materials",         "MATERIAL",   "material"},
    {"library_effects",           nullptr,      "effect"},
    {"library_images",            "IMAGE",      "image"},
    {"library_cameras",           "CAMERA",     "camera"},
    {"library_lights",            "LIGHT",      "light"},
    {"library_visual_scenes",     nullptr,      "visual_scene"},
    {"library_nodes",             nullptr,      "node"},
    {"library_physics_materials", nullptr,      nullptr},
    {"library_physics_models",    nullptr,      nullptr},
    {"library_physics_scenes",    "PHYSICS",    nullptr},
    {"library_force_fields",      nullptr,      nullptr},
    {"library_animation_clips",   nullptr,      nullptr},
};

constexpr std::pair<std::string_view, KString KNyxDocumentInfo::*> kAssetTexts[] = {
    {"title",    &KNyxDocumentInfo::mTitle},
    {"subject",  &KNyxDocumentInfo::mSubject},
    {"keywords", &KNyxDocumentInfo::mKeywords},
    {"revision", &KNyxDocumentInfo::mRevision},
};
// clang-format on

KNyxAxisSystem ReadUpAxis(const KString& text, const KColladaReport& report)
{
    using Axes = KNyxAxisSystem;
    if (text == "Z_UP")
        return {Axes::eZAxis, Axes::eFrontVector(-Axes::eSecondOtherAxis), Axes::eRightHanded};
    if (text != "X_UP" && text != "Y_UP")
        report.Warning("Unrecognized up_axis value: ", text);
    return {text == "X_UP" ? Axes::eXAxis : Axes::eYAxis, Axes::eSecondOtherAxis, Axes::eRightHanded};
}

double ReadMetres(std::string_view text, const KColladaReport& report)
{
    if (double metres = 0; ParseNumber(text, metres) && metres >= 0.0001f && std::isfinite(metres * 100))
        return metres;
    report.Warning("Meter conversion factor is too small or invalid: ", text, ". Using 1 instead.");
    return 1;
}

} // namespace

KColladaImport::KColladaImport(KNyxScene& scene, const char* fileName, KString& message)
    : mScene(scene), mTake(scene), mManager(*scene.GetNyxSdkManager()), mFileName(fileName),
      mReport(mManager, message)
{}

KColladaImport::~KColladaImport()
{
    for (; !mMade.empty(); mMade.pop_back()) {
        if (KNyxObject* object = mMade.back(); object && !object->GetDocument())
            object->Destroy();
    }
}

bool KColladaImport::Read()
try {
    const KNyxAxisSystem formerAxes = mScene.GetGlobalSettings().GetAxisSystem();
    const KNyxSystemUnit formerUnit = mScene.GetGlobalSettings().GetSystemUnit();
    const bool isRead = mDocument.Parse(mFileName) && ImportMainStructure();
    if (isRead) {
        SetTimes();
    } else if (mTake.HadContent()) {
        formerUnit.ConvertScene(&mScene);
        formerAxes.ConvertScene(&mScene);
    }
    return isRead;
} catch (const std::bad_alloc&) {
    // Some nodes came into the scene with others that use them, ahead of their parents.
    for (const KNyxWeakPointer<KNyxObject>& object : mMade) {
        if (auto* node = KNyxCast<KNyxNode>(object); node && !node->GetParent())
            node->Destroy();
    }
    throw;
}

void KColladaImport::SetTimes()
{
    mTake.SetTimes(mAnimationTimeSpan, KTimeSpan());
    KNyxGlobalTimeSettings& times = mScene.GetGlobalTimeSettings();
    KTimeSpan timeline;
    if (mTake.HadContent())
        times.GetTimelineDefautTimeSpan(timeline);
    else
        times.SetTimeMode(KTime::eDefaultMode);
    Lengthen(timeline, mAnimationTimeSpan.value_or(KTimeSpan()));
    times.SetTimelineDefautTimeSpan(timeline);
}

bool KColladaImport::ImportMainStructure()
{
    Element root = mDocument.GetRoot();
    if (KColladaGetName(root) != "COLLADA" || !CheckColladaVersion(KColladaGetAttribute(root, "version")))
        return false;
    if (!mTake.HadContent())
        mScene.GetGlobalLightSettings().SetAmbientColor({0, 0, 0, 1});

    Element asset = *KXmlChildren(root);
    if (!asset)
        return true;
    if (KColladaGetName(asset) != "asset")
        return mReport.Error("<asset> node not found, at node: <", KColladaGetName(asset), ">");
    ImportAsset(asset);

    mDocument.MakeIndex(mReport);
    Element scene = nullptr;
    if (!FindLibraries(scene) || !ImportLibraries() || !ImportScene(scene) || !ImportAnimations())
        return false;
    if (!mTake.HadContent() || !mScene.GetSceneInfo())
        mScene.SetSceneInfo(mInfo.Release());
    return true;
}

bool KColladaImport::CheckColladaVersion(Text version)
{
    const size_t point = version.find('.');
    if (point == version.npos)
        return mReport.Error("Bad syntax for version number (", version, ")");
    auto read = [&](size_t begin, size_t end) {
        return KColladaValues(KString(version.substr(begin, end - begin)).Buffer()).NextInt();
    };
    const std::pair number(read(0, point), read(point, version.find('.', point + 1)));
    if (number < std::pair(1, 4))
        mReport.Warning("Old Collada format (", version,
                        "). This format is weakly supported and could cause read errors. There is strong "
                        "support for Collada format 1.4.*.");
    else if (number > std::pair(1, 4))
        mReport.Warning("Collada format ", version,
                        " newer than supported format 1.4.*. Might be weakly supported.");
    return true;
}

/// The scene takes over the axes and the unit of the file. What it held before keeps its place and its size.
void KColladaImport::ImportAsset(Element asset)
{
    auto convertFormerContent = [this](const auto& target) {
        if (mTake.HadContent())
            target.ConvertScene(&mScene);
    };
    mInfo.Reset(KNyxDocumentInfo::Create(&mManager, ""));
    KNyxAxisSystem axes =
        mTake.HadContent() ? ReadUpAxis("Y_UP", mReport) : mScene.GetGlobalSettings().GetAxisSystem();
    double metres = 1;
    for (Element child : KXmlChildren(asset)) {
        const Text name = KColladaGetName(child);
        if (name == "up_axis")
            axes = ReadUpAxis(XmlHelper::getText(child), mReport);
        else if (name == "unit")
            metres = ReadMetres(KColladaGetAttribute(child, "meter"), mReport);
        for (auto [textName, text] : kAssetTexts) {
            if (name == textName)
                (*mInfo).*text = XmlHelper::getText(child);
        }
    }
    convertFormerContent(axes);
    mScene.GetGlobalSettings().SetAxisSystem(axes);
    const KNyxSystemUnit unit(metres * 100, 1.0);
    convertFormerContent(unit);
    mScene.GetGlobalSettings().SetSystemUnit(unit);

    for (Element contributor : KXmlChildren(asset, "contributor")) {
        for (Element child : KXmlChildren(contributor)) {
            const Text name = KColladaGetName(child);
            if (name == "author")
                mInfo->mAuthor = XmlHelper::getText(child);
            else if (name == "comments")
                mInfo->mComment = XmlHelper::getText(child);
            else if (name == "authoring_tool")
                mIsOwnFile = Trimmed(XmlHelper::getText(child)) == kColladaAuthoringTool;
        }
    }
}

bool KColladaImport::FindLibraries(Element& scene)
{
    Element root = mDocument.GetRoot();
    const bool hasMaterials = KColladaFindChildElement(root, "library_materials");
    const bool hasEffects = KColladaFindChildElement(root, "library_effects");
    KXmlChildren children(root);
    ++children; // the asset
    for (Element child : children) {
        const Text name = KColladaGetName(child);
        if (scene && name != "extra")
            return mReport.Error("extra structure at the end of the main structure: <", name, ">");
        if (name == "scene")
            scene = child;
        else if (name == "library_materials" && !hasEffects && *KXmlChildren(child))
            return false;
        else if (name == "library_effects" && !hasMaterials)
            mReport.Warning("library_effects exists but there is no library_materials using it.",
                            " This library will not be read.");
        else if (name == "library_images" && !hasEffects)
            mReport.Warning("library_images exists but there is no library_effects using it.",
                            " This library will not be read.");
        else if ((name != "library_images" || hasMaterials) && !AddLibrary(child))
            return false;
    }
    return true;
}

bool KColladaImport::AddLibrary(Element library)
{
    const Text name = KColladaGetName(library);
    const Text type = KColladaGetAttribute(library, "type");
    const bool isDeprecated = name == "library";
    if (isDeprecated)
        mReport.WarnOnce("structure library is deprecated in Collada 1.4.");

    const KLibrary* row = std::ranges::find_if(kLibraries, [&](const KLibrary& known) {
        return isDeprecated ? known.type && known.type == type : known.name == name;
    });
    if (row == std::end(kLibraries)) {
        if (isDeprecated)
            return mReport.Error("Unrecognized library element: ", type);
        mReport.Warning("unknown structure in the main structure: <", name, ">");
    } else if (!row->entry) {
        mReport.WarnOnce("library type not supported: ", isDeprecated ? type : name);
    } else {
        std::vector<Element>& entries = mEntries[row->entry];
        for (Element entry : KXmlChildren(library, row->entry))
            entries.push_back(entry);
    }
    return true;
}

bool KColladaImport::ImportLibraries()
{
    // Each kind behind those that it refers to.
    // clang-format off
    static constexpr std::pair<Text, bool (KColladaImport::*)(Element)> kSteps[] = {
        {"image",      &KColladaImport::ImportImage},
        {"effect",     &KColladaImport::ImportEffect},
        {"material",   &KColladaImport::ImportMaterial},
        {"geometry",   &KColladaImport::ImportGeometry},
        {"controller", &KColladaImport::ImportController},
        {"camera",     &KColladaImport::ImportCamera},
        {"light",      &KColladaImport::ImportLight},
    };
    // clang-format on
    for (auto [name, step] : kSteps) {
        for (Element entry : mEntries[name]) {
            if (!(this->*step)(entry))
                return false;
        }
    }
    return true;
}

bool KColladaImport::OpenSource(Element owner, Element input, KColladaSource::EKind kind,
                                KColladaSource& source)
{
    return source.Open(mDocument, mDocument.FindSource(owner, input), kind) || FailSource(input);
}

} // namespace nyxsdk_cm_infra

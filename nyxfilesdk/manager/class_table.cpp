/*
 * Keeps runtime classes findable by name and by the type and subtype that stand for them in files.
 * ClassInit fills the indexes from constant tables and copies the resulting file index; later
 * registrations add to what it built, and ClassRelease takes it down. The name index, the copy and
 * the set of records are shared by all managers, while the working index of file types is reached
 * through one manager. Two helpers decide who keeps a key that several classes claim.
 */
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/bindings/binding_operator.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/manager/sdk_manager_impl.h"
#include "nyxfilesdk/messages/log_message.h"

#include <set>

namespace nyxsdk_cm_infra
{
namespace
{

// One class of the table. Without a type in files, a class gets no entry in the index of file
// types.
struct ClassRow
{
    const char* name;
    const char* parent;
    const char* fileTypeName = nullptr;
    const char* objectTypePrefix = nullptr;
    // Tells apart classes that share a type: KNyxConstraintAim and KNyxConstraintScale are both
    // "Constraint" in files, with "Aim" and "Scale From Scales" as subtypes.
    const char* fileSubTypeName = nullptr;
};

constexpr const char* none = nullptr;

/// Every class with code of its own. Parents come before their children; of two classes with the same names
/// in files the first is found by them.
// clang-format off
constexpr ClassRow kClasses[] = {
    // name                                 parent                    type in files             prefix of names, subtype in files
    {"KNyxObject",                          none,                     "Object"},
    {"KNyxThumbnail",                       "KNyxObject",             "Thumbnail",              "Thumbnail::"},
    {"KNyxDocumentInfo",                    "KNyxObject",             "SceneInfo"},
    {"KNyxImageConverter",                  "KNyxObject"},
    {"KNyxGeometryWeightedMap",             "KNyxObject",             "GeometryWeightedMap",    "GeometryWeightedMap::"},
    {"KNyxPose",                            "KNyxObject",             "Pose",                   "Pose::"},
    {"KNyxControlSetPlug",                  "KNyxObject",             "ControlSetPlug",         "ControlSetPlug::"},
    {"KNyxCharacterPose",                   "KNyxObject",             "Pose",                   "Pose::"},
    {"KNyxExposureControl",                 "KNyxObject",             "ExposureControl",        "ExposureControl::"},
    {"KNyxIOSettings",                      "KNyxObject"},
    {"KNyxCache",                           "KNyxObject",             "Cache",                  "Cache::"},
    {"KNyxGlobalSettings",                  "KNyxObject",             "GlobalSettings"},
    {"KNyxIO",                              "KNyxObject"},
    {"KNyxTakeNodeContainer",               "KNyxObject"},
    {"KNyxShadingObject",                   "KNyxTakeNodeContainer"},
    {"KNyxShadingNode",                     "KNyxShadingObject"},
    {"KNyxStreamOptions",                   "KNyxObject"},
    {"KNyxKFCurveFilters",                  "KNyxObject"},
    {"KNyxEnvironment",                     "KNyxObject",             "KNyxEnvironment",        "KNyxEnvironment::"},
    {"KNyxSwatchScene",                     "KNyxObject",             "KNyxSwatchScene"},
    {"KNyxObjectMetaData",                  "KNyxObject",             "ObjectMetaData",         "ObjectMetaData::"},
    {"KNyxSceneEffect",                     "KNyxObject"},
    {"KNyxKFCurveFilterConstantKeyReducer", "KNyxKFCurveFilters"},
    {"KNyxKFCurveFilterMatrixConverter",    "KNyxKFCurveFilters"},
    {"KNyxKFCurveFilterResample",           "KNyxKFCurveFilters"},
    {"KNyxKFCurveFilterUnroll",             "KNyxKFCurveFilters"},
    {"KNyxKFCurveFilterTSS",                "KNyxKFCurveFilters"},
    {"KNyxStreamOptionsNyxReader",          "KNyxStreamOptions"},
    {"KNyxStreamOptionsNyxWriter",          "KNyxStreamOptions"},
    {"KNyxStreamOptionsMotionReader",       "KNyxStreamOptions"},
    {"KNyxStreamOptionsMotionWriter",       "KNyxStreamOptions"},
    {"KNyxStreamOptionsvtsReader",          "KNyxStreamOptions"},
    {"KNyxStreamOptionsvtsWriter",          "KNyxStreamOptions"},
    {"KNyxStreamOptionsDxfReader",          "KNyxStreamOptions"},
    {"KNyxStreamOptionsDxfWriter",          "KNyxStreamOptions"},
    {"KNyxStreamOptionsObjReader",          "KNyxStreamOptions"},
    {"KNyxStreamOptionsObjWriter",          "KNyxStreamOptions"},
    {"KNyxStreamOptionsColladaReader",      "KNyxStreamOptions"},
    {"KNyxStreamOptionsColladaWriter",      "KNyxStreamOptions"},
    {"KNyxStreamOptionsQELDataReader",      "KNyxStreamOptions"},
    {"KNyxStreamOptionsQELDataWriter",      "KNyxStreamOptions"},
    {"KNyxCollection",                      "KNyxObject",             "Collection",             "Collection::"},
    {"KNyxDocument",                        "KNyxCollection",         "Document",               "Document::"},
    {"KNyxScene",                           "KNyxDocument",           "Scene",                  "Scene::"},
    {"KNyxLibrary",                         "KNyxDocument"},
    {"KNyxContainer",                       "KNyxObject",             "Container",              "Container::"},
    {"KNyxContainerTemplate",               "KNyxObject"},
    {"KNyxAnimStack",                       "KNyxCollection",         "AnimationStack",         "AnimStack::"},
    {"KNyxAnimLayer",                       "KNyxCollection",         "AnimationLayer",         "AnimLayer::"},
    {"KNyxAnimCurveNode",                   "KNyxObject",             "AnimationCurveNode",     "AnimCurveNode::"},
    {"KNyxAnimCurve",                       "KNyxObject",             none,                     "AnimCurve::"},
    {"KNyxAnimCurveKFCurve",                "KNyxAnimCurve",          "AnimationCurve"},
    {"KNyxImporter",                        "KNyxIO"},
    {"KNyxExporter",                        "KNyxIO"},
    {"KNyxNode",                            "KNyxTakeNodeContainer",  "Model",                  "Model::"},
    {"KNyxGenericNode",                     "KNyxTakeNodeContainer",  "GenericNode"},
    {"KNyxDeformer",                        "KNyxTakeNodeContainer",  "Deformer",               "Deformer::"},
    {"KNyxSubDeformer",                     "KNyxTakeNodeContainer",  "SubDeformer",            "SubDeformer::"},
    {"KNyxConstraint",                      "KNyxTakeNodeContainer",  "Constraint",             "Constraint::"},
    {"KNyxTexture",                         "KNyxShadingNode",        "Texture",                "Texture::"},
    {"KNyxVideo",                           "KNyxTakeNodeContainer",  "Video",                  "Video::"},
    {"KNyxSurfaceMaterial",                 "KNyxShadingObject",      "Material",               "Material::"},
    {"KNyxNodeAttribute",                   "KNyxTakeNodeContainer",  "NodeAttribute",          "NodeAttribute::"},
    {"KNyxSkin",                            "KNyxDeformer"},
    {"KNyxVertexCacheDeformer",             "KNyxDeformer"},
    {"KNyxCluster",                         "KNyxSubDeformer"},
    {"KNyxConstraintAim",                   "KNyxConstraint",         "Constraint",             none, "Aim"},
    {"KNyxConstraintParent",                "KNyxConstraint",         "Constraint",             none, "Parent-Child"},
    {"KNyxConstraintPosition",              "KNyxConstraint",         "Constraint",             none, "Position From Positions"},
    {"KNyxConstraintRotation",              "KNyxConstraint",         "Constraint",             none, "Rotation From Rotations"},
    {"KNyxConstraintScale",                 "KNyxConstraint",         "Constraint",             none, "Scale From Scales"},
    {"KNyxCharacter",                       "KNyxConstraint",         "Constraint",             none, "Character"},
    {"KNyxConstraintSingleChainIK",         "KNyxConstraint",         "Constraint",             none, "Single Chain IK"},
    {"KnyxConstraintCustom",                "KNyxConstraint",         "Constraint",             none, "Custom"},
    {"KNyxLodGroup",                        "KNyxNodeAttribute"},
    {"KNyxNull",                            "KNyxNodeAttribute"},
    {"KNyxMarker",                          "KNyxNodeAttribute"},
    {"KNyxCamera",                          "KNyxNodeAttribute"},
    {"KNyxCameraSwitcher",                  "KNyxNodeAttribute"},
    {"KNyxLight",                           "KNyxNodeAttribute"},
    {"KNyxSkeleton",                        "KNyxNodeAttribute"},
    {"KNyxOpticalReference",                "KNyxNodeAttribute"},
    {"KNyxLayerContainer",                  "KNyxNodeAttribute"},
    {"KNyxGeometryBase",                    "KNyxLayerContainer",     "Geometry",               "Geometry::"},
    {"KNyxShape",                           "KNyxGeometryBase"},
    {"KNyxGeometry",                        "KNyxGeometryBase"},
    {"KNyxMesh",                            "KNyxGeometry"},
    {"KNyxPatch",                           "KNyxGeometry"},
    {"KNyxNurb",                            "KNyxGeometry"},
    {"KNyxNurbsSurface",                    "KNyxGeometry"},
    {"KNyxNurbsCurve",                      "KNyxGeometry"},
    {"KNyxTrimNurbsSurface",                "KNyxGeometry"},
    {"KNyxBoundary",                        "KNyxGeometry"},
    {"KNyxProceduralGeometry",              "KNyxGeometry"},
    {"KNyxSubdiv",                          "KNyxGeometry"},
    {"KNyxPreviewGenerator",                "KNyxObject",             "KNyxPreviewGenerator",   "KNyxPreviewGenerator::"},
    {"KNyxThumbnailGenerator",              "KNyxPreviewGenerator"},
    {"KNyxObjectThumbnailGenerator",        "KNyxThumbnailGenerator"},
    {"KNyxUIObject",                        "KNyxObject",             "KNyxUIObject",           "KNyxUIObject::"},
    {"KNyxUIDefinition",                    "KNyxUIObject",           "KNyxUIDefinition",       "KNyxUIDefinition::"},
    {"KNyxUIWidgetDefinition",              "KNyxUIObject",           "KNyxUIWidgetDefinition", "KNyxUIWidgetDefinition::"},
    {"KNyxUIImporter",                      "KNyxImporter"},
    {"KNyxImageWidgetPreviewGenerator",     "KNyxThumbnailGenerator", none,                     "KNyxImageWidgetPreviewGenerator::"},
    {"KNyxImplementation",                  "KNyxObject",             "Implementation",         "Implementation::"},
    {"KNyxBindingTableBase",                "KNyxObject"},
    {"KNyxBindingTable",                    "KNyxBindingTableBase",   "BindingTable",           "BindingTable::"},
    {"KNyxBindingOperator",                 "KNyxBindingTableBase",   "BindingOperator",        "BindingOperator::"},
    {"KNyxLayeredTexture",                  "KNyxTexture",            "LayeredTexture",         "LayeredTexture::"},
    {"KNyxSurfaceLambert",                  "KNyxSurfaceMaterial"},
    {"KNyxSurfacePhong",                    "KNyxSurfaceMaterial"},
    {"KNyxCameraManipulator",               "KNyxObject"},
    {"KNyxProcessor",                       "KNyxObject"},
    {"KNyxProcessorXRefCopy",               "KNyxProcessor"},
    {"KNyxProcessorXRefCopyUserLibrary",    "KNyxProcessorXRefCopy"},
    {"KNyxProcessorShaderDependency",       "KNyxProcessor"},
    {"KNyxImage",                           "KNyxObject",             "KNyxImage"},
    {"KNyxRawImage",                        "KNyxImage",              "KNyxRaweImage"},
    {"KNyxTiledImage",                      "KNyxImage",              "KNyxTiledImage"},
    {"KNyxImageProcess",                    "KNyxObject",             "KNyxImageProcess"},
};

/// Descriptions of widgets: objects of KNyxUIWidgetDefinition with a class name of their own, which begins with
/// "KNyxUIWidget".
constexpr const char* kWidgets[] = {
    "Angle", "Boolean", "ChooseList", "Color", "MappableColor", "Date", "FileReference", "Float",
    "FloatMenu", "FloatMenuChoice", "MappableFloat", "StackPanel", "ImageFileReference", "Integer",
    "IllustratedInteger", "Name", "Percent", "SampleSize", "Size", "String", "Time", "Choice",
    "ChoiceDetail", "Dependency", "Vector2", "Vector3", "Vector4", "Reference", "Button", "Label",
    "TextureLabel", "ParamLock", "MappableColorByObject", "MappableProcedureColor", "BoolColorByObject",
    "MappableImageFade", "GradientControl", "AssetName", "AssetDescription", "AssetKeywords", "AssetType",
    "AssetSource", "AssetVersion", "AssetTexturePaths", "Presets", "Statistics", "Units", "Warning",
    "FrameRate", "CustomControl",
};

/// The classes of each KNyxClassKind.
constexpr const char* kKinds[int(KNyxClassKind::eNone)] = {
    "KNyxObject", "KNyxImageConverter", "KNyxNode", "KNyxTexture", "KNyxCluster", "KNyxDocument", "KNyxScene",
    "KNyxSurfaceMaterial", "KNyxNodeAttribute", "KNyxGeometry", "KNyxGeometryWeightedMap", "KNyxConstraint",
    "KNyxDeformer", "KNyxSkin", "KNyxLibrary",
};
// clang-format on

std::map<std::string_view, kNyxClassId> gClasses; // by name
// Copied from the manager's index at the end of ClassInit, so classes registered later are not in
// it. FindClassForReading looks here first.
KNyxFileTypeIndex gBuiltInFileTypes;
/// Also those of unregistered classes: children, objects and other managers may still refer to them.
std::set<KNyxClassIdInfo*> gRecords;

/// The code of a class. One class is registered in another case than it is written.
const KNyxClassRegistration* FindRegistration(const char* className)
{
    const KNyxClassRegistration* registration = KNyxClassRegistration::GetFirst();
    // Returns the first match in the linked list, or null at its end. ClassInit then registers the
    // class without a create function.
    while (registration && !EqualNoCase(registration->GetClassName(), className))
        registration = registration->GetNext();
    return registration;
}

kNyxClassId Find(const auto& index, const typename std::decay_t<decltype(index)>::key_type& key)
{
    auto found = index.find(key);
    return found != index.end() ? found->second : kNyxClassId();
}

/// Leaves another class that stands under the key.
void Remove(auto& index, const typename std::decay_t<decltype(index)>::key_type& key,
            const kNyxClassId& classId)
{
    // A class that Enter turned away shares its key with the one that stayed. KNyxCharacterPose
    // has the same file key as KNyxPose, which is registered first, so removing KNyxCharacterPose
    // must not take KNyxPose out of the index.
    if (Find(index, key) == classId)
        index.erase(key);
}

/// The first class under a key stays, unless a reader has made it up.
void Enter(auto& index, const typename std::decay_t<decltype(index)>::key_type& key, kNyxClassId classId)
{
    // emplace does nothing when the key exists, so a class made up by a reader has to be erased
    // first to give way. That drops the index entry, not the record in gRecords. KNyxPose, for
    // example, keeps the file type "Pose" when KNyxCharacterPose comes, whereas a class of origin
    // eReader under that key would be replaced.
    if (kNyxClassId known = Find(index, key);
        known.IsValid() && known.GetClassIdInfo()->mOrigin == KNyxClassOrigin::eReader)
        index.erase(key);
    index.emplace(key, classId);
}

// Entering, finding and removing build their key here alike. The views do not own their text, so a
// key that stays in an index needs strings that live as long as its entry.
std::pair<std::string_view, std::string_view> GetFileKey(const char* fileTypeName,
                                                         const char* fileSubTypeName)
{
    return {KString::ViewOf(fileTypeName), KString::ViewOf(fileSubTypeName)};
}

} // namespace

// Later steps build on earlier ones: widgets need their parent from the table rows, and both the
// marking of records and the copy of the file index have to come after the registrations they
// cover.
bool KNyxSdkManager::ClassInit()
{
    for (const ClassRow& row : kClasses) {
        const KNyxClassRegistration* registration = FindRegistration(row.name);
        // The parent is looked up by name, so its row must already have been handled: KNyxScene
        // finds KNyxDocument, which found KNyxCollection, which found KNyxObject. A parent further
        // down the table would give an invalid id here.
        kNyxClassId classId = Internal_RegisterNyxClass(
            row.name, FindClass(row.parent), registration ? registration->GetCreateFunction() : nullptr,
            row.fileTypeName, row.fileSubTypeName);
        classId.SetObjectTypePrefix(row.objectTypePrefix);
        // The position in kKinds is the number of the bit, so the order there matters: KNyxNode at
        // position 2 sets 1 << 2 = 4. Names are compared exactly, so KNyxMesh sets no bit in this
        // loop, though its parent KNyxGeometry does.
        for (size_t kind = 0; kind < std::size(kKinds); ++kind) {
            if (std::string_view(row.name) == kKinds[kind])
                classId.GetClassIdInfo()->mKinds |= 1u << kind;
        }
        if (registration)
            registration->GetClassId() = classId;
    }
    const kNyxClassId widget = FindClass("KNyxUIWidgetDefinition");
    // "Float" becomes "KNyxUIWidgetFloat". These classes are registered with no create function
    // and no file type, so they stay out of the index of file types; the full class name is passed
    // as their subtype.
    for (const char* name : kWidgets) {
        KString className = KString("KNyxUIWidget") + name;
        Internal_RegisterNyxClass(className, widget, nullptr, nullptr, className);
    }
    // Marks whatever has been recorded so far, table rows and widgets alike. Enter replaces only
    // classes of origin eReader, so from here on a later class with the same name or file key does
    // not displace these.
    for (KNyxClassIdInfo* record : gRecords)
        record->mOrigin = KNyxClassOrigin::eLibrary;
    gBuiltInFileTypes = mMember->mFileTypes;
    KNyxBindingOperator::RegisterFunctions();
    KNyxLogMsg::RegisterMessagePrefixes();
    return true;
}

// Clears what all managers share, not just this one's part, so an id that still refers to one of
// the records must not be used afterwards.
bool KNyxSdkManager::ClassRelease()
{
    const KNyxClassRegistration* registration = KNyxClassRegistration::GetFirst();
    // Resets the ids kept by the registrations before the records behind them are deleted, so that
    // none is left pointing at freed memory.
    for (; registration; registration = registration->GetNext())
        registration->GetClassId() = kNyxClassId();
    gClasses.clear();
    gBuiltInFileTypes.clear();
    // The set owns the records and holds each pointer once, so a class registered twice is deleted
    // once. Classes already unregistered are still in it and are freed here too.
    for (KNyxClassIdInfo* record : gRecords)
        delete record;
    gRecords.clear();
    KNyxBindingOperator::UnregisterFunctions();
    KNyxLogMsg::UnregisterMessagePrefixes();
    return true;
}

kNyxClassId KNyxSdkManager::FindClass(const char* className) const
{
    return Find(gClasses, KString::ViewOf(className));
}

kNyxClassId KNyxSdkManager::FindNyxFileClass(const char* fileTypeName, const char* fileSubTypeName) const
{
    return Find(mMember->mFileTypes, GetFileKey(fileTypeName, fileSubTypeName));
}

kNyxClassId KNyxSdkManager::FindClassForReading(const char* fileTypeName, const char* fileSubTypeName) const
{
    // The library's class wins over whatever this manager has under the same pair. The manager's
    // own index is asked only when no built-in class matches.
    kNyxClassId builtIn = Find(gBuiltInFileTypes, GetFileKey(fileTypeName, fileSubTypeName));
    return builtIn.IsValid() ? builtIn : FindNyxFileClass(fileTypeName, fileSubTypeName);
}

int KNyxSdkManager::GetNyxClassCount() const { return int(gClasses.size()); }

kNyxClassId KNyxSdkManager::GetNextNyxClass(const kNyxClassId& classId) const
{
    // An invalid id starts at the first name, and an invalid id comes back after the last, so a
    // loop can begin and end with one. The order is that of the names, not of the table: among the
    // library's classes, KNyxAnimCurveKFCurve follows KNyxAnimCurve. A class whose name has left
    // the index ends the loop, so fetch the next one before unregistering the current.
    auto next = gClasses.begin();
    if (classId.IsValid()) {
        next = gClasses.find(classId.GetName());
        if (next != gClasses.end())
            ++next;
    }
    return next != gClasses.end() ? next->second : kNyxClassId();
}

// The new id is returned even when another class already holds the name; FindClass then still
// gives that other class.
kNyxClassId KNyxSdkManager::Internal_RegisterNyxClass(const char* className, const kNyxClassId& parent,
                                                      KNyxCreateFunction create, const char* fileTypeName,
                                                      const char* fileSubTypeName)
{
    kNyxClassId classId(className, parent, create, fileTypeName, fileSubTypeName);
    Internal_RegisterNyxClass(classId);
    if (fileTypeName)
        Enter(mMember->mFileTypes,
              GetFileKey(classId.GetNyxFileTypeName(false), classId.GetNyxFileSubTypeName()), classId);
    return classId;
}

bool KNyxSdkManager::Internal_RegisterNyxClass(const kNyxClassId& classId)
{
    if (!classId.IsValid())
        return false;
    // Recorded even when the name turns out to be taken, so that ClassRelease can delete the
    // record in either case.
    gRecords.insert(kNyxClassId(classId).GetClassIdInfo());
    // The key is the name that the class hands back, because the index keeps only a view of it.
    // The widget loop in ClassInit, for one, passes a KString that is gone after each round.
    Enter(gClasses, classId.GetName(), classId);
    return true;
}

kNyxClassId KNyxSdkManager::Internal_OverrideNyxClass(const kNyxClassId& classId, KNyxCreateFunction create)
{
    kNyxClassId(classId).Override(create);
    return classId;
}

void KNyxSdkManager::UnregisterRuntimeNyxClass(const char* className)
{
    Internal_UnregisterNyxClass(FindClass(className));
}

// Destroys this manager's objects of the class before the class leaves the indexes. The name index
// is shared, so other managers no longer find the class by name either, while its record stays in
// gRecords for ids that still refer to it.
void KNyxSdkManager::Internal_UnregisterNyxClass(const kNyxClassId& classId)
{
    if (!classId.IsValid())
        return;

    // An object may take others with it, from anywhere in the list.
    bool isComplete = false;
    // Repeats until a full pass destroys nothing, because one pass can skip objects. Take A, B, C,
    // D, where C and D match and destroying C also takes A: the list is then B, D while i is still
    // 2, so the pass ends without seeing D. The next pass starts at 0 and finds it. When only the
    // object itself goes, the one after it moves into its place, which is why i does not advance.
    while (!isComplete) {
        isComplete = true;
        for (int i = 0; KNyxObject* object = GetObject(KNyxClassKind::eObject, i);) {
            if (object->Is(classId) || object->IsRuntime(classId)) {
                object->Destroy();
                isComplete = false;
            } else {
                ++i;
            }
        }
    }
    // A key is built even for a class registered without a file type. Remove compares the class
    // found under it, so an entry that belongs to another class stays.
    const auto fileKey = GetFileKey(classId.GetNyxFileTypeName(false), classId.GetNyxFileSubTypeName());
    Remove(gClasses, classId.GetName(), classId);
    Remove(mMember->mFileTypes, fileKey, classId);
    // Without this, FindClassForReading would go on finding a class of the library after it was
    // unregistered.
    Remove(gBuiltInFileTypes, fileKey, classId);
}

} // namespace nyxsdk_cm_infra

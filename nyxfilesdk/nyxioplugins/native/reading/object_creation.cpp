#include "nyxfilesdk/nyxioplugins/native/reading/object_creation.h"

#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"

namespace nyxsdk_cm_infra
{
namespace
{

struct KClassName
{
    const char* name;
    const char* replacement;
};

/// Types of older files whose classes have other names today.
constexpr KClassName kOlderTypes[] = {
    {"KNyxProceduralGeometry", "HLVRProceduralGeometryDefinition"},
    {"ZUVGeometry", "HLVRProceduralGeometryDefinition"},
    {"KNyxEnvironment", "HLVREnvironmentDefinition"},
    {"KNyxSwatchScene", "HLVRSwatchSceneDefinition"},
    {"KNyxSceneEffect", "HLVRSceneEffectDefinition"},
};

/// Classes that make these objects when a host has registered them.
constexpr KClassName kSubstitutes[] = {
    {"KNyxTexture", "HLVRTextureDefinition"},
    {"KNyxLight", "HLVRLightDefinition"},
};

kNyxClassId FindReplacement(const KNyxSdkManager& manager, std::span<const KClassName> names,
                            const char* name)
{
    for (const KClassName& row : names) {
        if (std::string_view(row.name) == name)
            return manager.FindClass(row.replacement);
    }
    return {};
}

kNyxClassId FindClassOfKind(KRecordReader& in, const KString& type, const KObjectKind& kind)
{
    if (kind.body && kind.body->findClass)
        return kind.body->findClass(in);
    KNyxSdkManager& manager = in.GetManager();
    const kNyxClassId base = manager.FindClass(kind.className);
    if (kind.subtype)
        return base;
    // A row for any subtype also stands for the classes below its own.
    if (const kNyxClassId named = manager.FindClassForReading(type, in.mHead.subtype); named.Is(base))
        return named;
    // There are no constraints as such.
    return base.Is(KNyxClassKind::eConstraint) ? FindOrRegisterClass(manager, type, in.mHead.subtype) : base;
}

KNyxObject* CreateInstance(KNyxObject& original, const KString& name)
{
    if (!original.ContentIsLoaded() && !original.ContentLoad())
        return &original;
    KNyxObject* instance = original.Clone(nullptr, KNyxObject::eCloneInstance);
    // Classes without a way of their own have nothing but their properties.
    if (!instance)
        instance = KNyxCast<KNyxObject>(
            original.GetNyxSdkManager()->CreateClassFrom(original.GetRuntimeClassId(), name, &original));
    if (instance)
        instance->SetInitialName(name);
    return instance;
}

} // namespace

kNyxClassId FindOrRegisterClass(KNyxSdkManager& manager, const KString& type, const KString& subtype)
{
    for (const kNyxClassId& classId :
         {FindReplacement(manager, kOlderTypes, type), manager.FindClassForReading(type, subtype),
          manager.FindClass(subtype), manager.FindClass(type)}) {
        if (classId.IsValid())
            return classId;
    }
    const KString name = type + "_" + subtype;
    if (const kNyxClassId ofOtherManager = manager.FindClass(name); ofOtherManager.IsValid())
        return ofOtherManager;
    if (type == "Geometry")
        return manager.RegisterRuntimeNyxClass<KNyxGeometry>(name, type, subtype);
    if (type == "NodeAttribute")
        return manager.RegisterRuntimeNyxClass<KNyxNodeAttribute>(name, type, subtype);
    return manager.RegisterRuntimeNyxClass<KNyxTakeNodeContainer>(name, type, subtype);
}

KNyxObject* CreateObject(KRecordReader& in, const KString& type, const KObjectKind* kind)
{
    KNyxSdkManager& manager = in.GetManager();
    const KObjectHead& head = in.mHead;
    kNyxClassId classId =
        kind ? FindClassOfKind(in, type, *kind) : FindOrRegisterClass(manager, type, head.subtype);
    if (head.original && (!kind || head.original->IsRuntime(classId)))
        return CreateInstance(*head.original, head.name);
    if (const kNyxClassId substitute = FindReplacement(manager, kSubstitutes, classId.GetName());
        kind && substitute.Is(classId))
        classId = substitute;
    return KNyxCast<KNyxObject>(manager.CreateClass(classId, head.name));
}

} // namespace nyxsdk_cm_infra

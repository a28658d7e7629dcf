/*
 * Hands out shared previews of a generator's target and counts their use through the preview
 * manager. GetPreview looks for a fitting preview, generates and registers one only if there is
 * none, and takes a reference; ReleasePreview gives that back, and the last release destroys the
 * preview. The manager keeps a Clone of the generator and matches later ones against it with
 * Compare, so what decides how a preview looks has to be a property. The factory at the end gives
 * new generators their target and swatch scene.
 */
#include "nyxfilesdk/utilities/previews/preview_generator.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/shading/shading_object.h"

namespace nyxsdk_cm_infra
{

namespace
{

bool AreEqual(const KNyxProperty& a, const KNyxProperty& b)
{
    if (a.GetHierarchicalName() != b.GetHierarchicalName() ||
        a.GetPropertyDataType() != b.GetPropertyDataType())
        return false;
    // A compound has no value of its own; its children follow.
    const ENyxType type = a.GetPropertyHandle().GetType();
    // For these two types the values are not compared; name and type are enough.
    return type == eReference || type == eUndefined || a.CompareValue(b);
}

} // namespace

NYX_REGISTER_ABSTRACT_CLASS(KNyxPreviewGenerator)

const KNyxObject* KNyxPreviewGenerator::GetPreview(AbortCallback* abortCallback)
{
    if (!mTarget)
        return nullptr;
    KNyxPreviewManager& previews = GetNyxSdkManager()->GetPreviewManager();
    int id = previews.FindPreview(this, mTarget, mSwatchScene);
    if (id == KNyxPreviewManager::kInvalidPreviewIndex) {
        KNyxObject* preview = GeneratePreview(abortCallback);
        id = previews.RegisterPreview(mTarget, this, mSwatchScene, preview);
        if (preview && id == KNyxPreviewManager::kInvalidPreviewIndex)
            DestroyPreview(preview); // the target has ended meanwhile
    }
    // A new entry starts with a count of 0, so this reference is what keeps it. If nothing was
    // generated, the id is not in the table: this does nothing, and the result is null.
    previews.RefPreview(id);
    return previews.GetPreview(id);
}

bool KNyxPreviewGenerator::ReleasePreview(const KNyxObject* preview)
{
    KNyxPreviewManager& previews = GetNyxSdkManager()->GetPreviewManager();
    const int id = previews.GetPreviewId(preview);
    // An unknown preview has a count of 0 as well, so this covers both cases.
    if (previews.GetRefCount(id) < 1)
        return false;
    // A preview that was destroyed elsewhere skips the hook and counts as a success, but its entry
    // must still lose the reference below.
    const bool result = !previews.GetPreview(id) || SpecificReleasePreview(preview);
    // The host may have released others, which moves the ids.
    previews.UnrefPreview(previews.GetPreviewId(preview), this);
    return result;
}

bool KNyxPreviewGenerator::SpecificDestroyPreview(KNyxObject* preview)
{
    preview->Destroy();
    return true;
}

bool KNyxPreviewGenerator::Compare(KNyxObject* other, eNyxCompare)
{
    if (!other)
        return false;
    // Walks both lists in step and stops at the end of the shorter one. The order counts: the same
    // properties in another order are not equal.
    for (KNyxProperty own = GetFirstProperty(), others = other->GetFirstProperty();
         own.IsValid() && others.IsValid();
         own = GetNextProperty(own), others = other->GetNextProperty(others)) {
        if (!AreEqual(own, others))
            return false;
    }
    return true;
}

KNyxObject* KNyxPreviewGenerator::Clone(KNyxObject* container, ECloneType type) const
{
    if (type != eCloneCopy)
        return nullptr;
    // Created by class id, so that the copy has the derived class and its properties.
    auto* clone = static_cast<KNyxPreviewGenerator*>(
        KNyxClassPattern::Create(GetClassId(), GetNyxSdkManager(), GetName()));
    if (!clone)
        return nullptr;
    clone->CopyPropertiesFrom(*this);
    if (container)
        container->ConnectSrcObject(clone);
    return clone;
}

void KNyxPreviewGenerator::SetSwatchScene(const KNyxSwatchScene* swatchScene)
{
    mSwatchScene = const_cast<KNyxSwatchScene*>(swatchScene);
}

const KNyxSwatchScene* KNyxPreviewGenerator::GetOptionalSwatchScene() const { return mSwatchScene; }

KNyxPreviewGenerator* KNyxPreviewGeneratorFactory::CreatePreviewGenerator(const KNyxObject* object,
                                                                          KNyxPreviewDescriptor descriptor,
                                                                          const KNyxSwatchScene* swatchScene)
{
    if (!CanGeneratePreviewFor(object, descriptor))
        return nullptr;
    // The target is set only after this call, so an implementation must use the object it is
    // passed, not GetTarget.
    KNyxPreviewGenerator* generator = CreateSpecificPreviewGenerator(object, descriptor);
    if (generator) {
        generator->SetTarget(object);
        generator->SetSwatchScene(swatchScene);
    }
    return generator;
}

} // namespace nyxsdk_cm_infra

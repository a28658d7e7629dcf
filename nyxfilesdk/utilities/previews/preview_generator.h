#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/utilities/previews/preview_manager.h"

namespace nyxsdk_cm_infra
{

/// Makes the preview of one object, its target. Equal generators share the preview until the target changes.
class NYXSDK_API KNyxPreviewGenerator : public KNyxObject
{
    NYX_ABSTRACT_OBJECT_CLASS(KNyxPreviewGenerator, KNyxObject)

public:
    /// Base of what a host hands through to its own GeneratePreview.
    class AbortCallback
    {
    public:
        virtual ~AbortCallback() = default;
    };

    /// Each result goes back through ReleasePreview, of any generator. Null without a target.
    const KNyxObject* GetPreview(AbortCallback* abortCallback = nullptr);
    /// False for what is no preview in use.
    bool ReleasePreview(const KNyxObject* preview);

    /// Whether both would make the same preview: as far as both have properties, these are equal. References
    /// don't count.
    bool Compare(KNyxObject* other, eNyxCompare mode) override;
    /// A copy has the properties, but no target. Null for an instance, and for a generator that has no class
    /// of its own: its previews are not shared.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    friend class KNyxPreviewGeneratorFactory;

    // Both are null once the object is destroyed.
    void SetTarget(const KNyxObject* target) { mTarget = const_cast<KNyxObject*>(target); }
    const KNyxObject* GetTarget() const { return mTarget; }
    void SetSwatchScene(const KNyxSwatchScene* swatchScene);
    const KNyxSwatchScene* GetOptionalSwatchScene() const;

    virtual KNyxObject* GeneratePreview(AbortCallback* abortCallback) = 0;
    /// Called for each release of a preview that still exists, and gives its result.
    virtual bool SpecificReleasePreview(const KNyxObject*) { return true; }
    /// Called after the last release.
    virtual bool SpecificDestroyPreview(KNyxObject* preview);

private:
    friend class KNyxPreviewManager;

    bool DestroyPreview(KNyxObject* preview) { return SpecificDestroyPreview(preview); }

    KNyxWeakPointer<KNyxObject> mTarget;
    KNyxWeakPointer<KNyxSwatchScene> mSwatchScene;
};

/// Makes generators for the objects and the kinds of preview that it knows. It must outlive its registration
/// with the preview manager.
class NYXSDK_API KNyxPreviewGeneratorFactory
{
public:
    virtual ~KNyxPreviewGeneratorFactory() = default;

    virtual bool CanGeneratePreviewFor(const KNyxObject* object, KNyxPreviewDescriptor descriptor) = 0;
    /// A generator that has the object as its target, for the caller to destroy. Null when there is none.
    KNyxPreviewGenerator* CreatePreviewGenerator(const KNyxObject* object, KNyxPreviewDescriptor descriptor,
                                                 const KNyxSwatchScene* swatchScene = nullptr);

protected:
    virtual KNyxPreviewGenerator* CreateSpecificPreviewGenerator(const KNyxObject* object,
                                                                 KNyxPreviewDescriptor descriptor) = 0;
};

} // namespace nyxsdk_cm_infra

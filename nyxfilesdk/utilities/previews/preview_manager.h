#pragma once

#include "nyxfilesdk/objects/class_id.h"

#include <memory>
#include <optional>
#include <string>

namespace nyxsdk_cm_infra
{

class KNyxObject;
class KNyxPreviewGenerator;
class KNyxPreviewGeneratorFactory;
class KNyxSwatchScene;

/// Names a kind of preview: what it shows, and the class of the object that shows it. Null texts stay null.
class NYXSDK_API KNyxPreviewDescriptor
{
public:
    KNyxPreviewDescriptor(const char* semantic, const char* outputClassType);

    const char* GetPreviewSemantic() const { return mSemantic ? mSemantic->c_str() : nullptr; }
    const char* GetOutputClassType() const { return mOutputClassType ? mOutputClassType->c_str() : nullptr; }
    /// One with a null text equals none, not even itself.
    bool operator==(const KNyxPreviewDescriptor& other) const;

private:
    std::optional<std::string> mSemantic, mOutputClassType;
};

/// Knows the factories of previews for each class, and the previews in use, which equal requests share. The
/// factories belong to the host.
class NYXSDK_API KNyxPreviewManager
{
public:
    static constexpr int kInvalidPreviewIndex = -1;
    // In place of the index of a factory.
    static constexpr int kHighestPreviewIndex = -2; // the last one, which is asked first
    static constexpr int kLowestPreviewIndex = -3;

    explicit KNyxPreviewManager(KNyxSdkManager& manager);
    ~KNyxPreviewManager();

    /// False for null, and for an index that is neither in the class's list nor just behind it.
    bool RegisterPreviewGeneratorFactory(KNyxPreviewGeneratorFactory* factory, kNyxClassId classId,
                                         int index);
    /// Removes the first entry of the factory.
    bool UnregisterPreviewGeneratorFactory(KNyxPreviewGeneratorFactory* factory, kNyxClassId classId);

    // With recursive, the factories of the ancestors stand before those of the class.
    int GetPreviewGeneratorFactoryCount(kNyxClassId classId, bool recursive) const;
    /// The highest and the lowest are those of the nearest class that has any.
    KNyxPreviewGeneratorFactory* GetPreviewGeneratorFactory(kNyxClassId classId, int index,
                                                            bool recursive) const;
    /// A new generator, for the caller to destroy, from the last factory that accepts; null when none does.
    KNyxPreviewGenerator* GetPreviewGenerator(KNyxObject* object, KNyxPreviewDescriptor descriptor,
                                              bool recursive);

protected:
    friend class KNyxPreviewGenerator;

    // The id of a preview is its place in the table: it drops when an earlier one goes.

    /// A preview that an equal generator has made since the target last changed.
    int FindPreview(const KNyxPreviewGenerator* generator, const KNyxObject* target,
                    const KNyxSwatchScene* swatchScene) const;
    /// The new entry has no reference yet.
    int RegisterPreview(const KNyxObject* target, const KNyxPreviewGenerator* generator,
                        const KNyxSwatchScene* swatchScene, KNyxObject* preview);
    void RefPreview(int id);
    /// Returns the references that are left, or -1. With the last one the generator destroys the preview.
    int UnrefPreview(int id, KNyxPreviewGenerator* generator);
    int GetRefCount(int id) const;
    /// Null also when someone else has destroyed it.
    const KNyxObject* GetPreview(int id) const;
    /// Only the address counts: a preview that was destroyed is found until it is released.
    int GetPreviewId(const KNyxObject* preview) const;

private:
    struct KTables;
    std::unique_ptr<KTables> mTables;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/utilities/previews/preview_generator.h"

namespace nyxsdk_cm_infra
{

/// Base of the generators of small pictures.
class NYXSDK_API KNyxThumbnailGenerator : public KNyxPreviewGenerator
{
    NYX_ABSTRACT_OBJECT_CLASS(KNyxThumbnailGenerator, KNyxPreviewGenerator)
};

/// Makes a blank KNyxRawImage of 100 by 100 pixels.
class NYXSDK_API KNyxObjectThumbnailGenerator : public KNyxThumbnailGenerator
{
    NYX_OBJECT_CLASS(KNyxObjectThumbnailGenerator, KNyxThumbnailGenerator)

public:
    /// All generators of this class are equal.
    bool Compare(KNyxObject* other, eNyxCompare) override { return other && other->Is(ClassId); }

protected:
    KNyxObject* GeneratePreview(AbortCallback* abortCallback) override;
};

/// Base of a host's generators for the image widgets of its dialogs.
class NYXSDK_API KNyxImageWidgetPreviewGenerator : public KNyxThumbnailGenerator
{
    NYX_ABSTRACT_OBJECT_CLASS(KNyxImageWidgetPreviewGenerator, KNyxThumbnailGenerator)

public:
    static const KNyxPreviewDescriptor kImageWidgetPreview;

    KStringProperty TargetProperty; // names the property whose picture is shown

protected:
    KNyxImageWidgetPreviewGenerator& operator=(const KNyxImageWidgetPreviewGenerator& other);
    bool ConstructProperties(bool forceSet) override;
};

/// Serves kThumbnailPreview for objects that have a property "thumbnail".
class NYXSDK_API KNyxThumbnailGeneratorFactory : public KNyxPreviewGeneratorFactory
{
public:
    static const KNyxPreviewDescriptor kThumbnailPreview;

    bool CanGeneratePreviewFor(const KNyxObject* object, KNyxPreviewDescriptor descriptor) override;

protected:
    KNyxPreviewGenerator* CreateSpecificPreviewGenerator(const KNyxObject* object,
                                                         KNyxPreviewDescriptor descriptor) override;
};

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/utilities/previews/thumbnail_generator.h"

#include "nyxfilesdk/utilities/images/image.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_ABSTRACT_CLASS(KNyxThumbnailGenerator)
NYX_REGISTER_CLASS(KNyxObjectThumbnailGenerator)
NYX_REGISTER_ABSTRACT_CLASS(KNyxImageWidgetPreviewGenerator)

const KNyxPreviewDescriptor KNyxImageWidgetPreviewGenerator::kImageWidgetPreview("ImageWidgetPreview",
                                                                                 "KNyxImage");
const KNyxPreviewDescriptor KNyxThumbnailGeneratorFactory::kThumbnailPreview("ThumbnailPreview", "KNyxImage");

KNyxObject* KNyxObjectThumbnailGenerator::GeneratePreview(AbortCallback*)
{
    constexpr int kSize = 100;
    constexpr KNyxImagePixelFormat kFormat(KNyxImagePixelFormat::e8Bit, KNyxImagePixelFormat::eRGBA);
    if (!GetTarget())
        return nullptr;
    KNyxObjectPtr<KNyxRawImage> image(
        KNyxRawImage::Create(GetTarget()->GetNyxSdkManager(), "ThumbnailPreview"));
    return image && image->Init(kFormat, kSize, kSize) ? image.release() : nullptr;
}

KNyxImageWidgetPreviewGenerator&
KNyxImageWidgetPreviewGenerator::operator=(const KNyxImageWidgetPreviewGenerator& other)
{
    KNyxThumbnailGenerator::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

bool KNyxImageWidgetPreviewGenerator::ConstructProperties(bool forceSet)
{
    TargetProperty.Create(this, "TargetProperty", DTString, "", forceSet);
    return false;
}

bool KNyxThumbnailGeneratorFactory::CanGeneratePreviewFor(const KNyxObject* object,
                                                          KNyxPreviewDescriptor descriptor)
{
    return descriptor == kThumbnailPreview && object && object->FindProperty("thumbnail").IsValid();
}

KNyxPreviewGenerator* KNyxThumbnailGeneratorFactory::CreateSpecificPreviewGenerator(const KNyxObject* object,
                                                                                    KNyxPreviewDescriptor)
{
    return object ? KNyxObjectThumbnailGenerator::Create(object->GetNyxSdkManager(), "") : nullptr;
}

} // namespace nyxsdk_cm_infra

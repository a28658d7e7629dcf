/*
 * Stores the scene's document info and the thumbnails of scenes and objects. Scene info is a block
 * that holds a type, an optional thumbnail, the nested metadata, then properties and flags, and it
 * is read back in that order. Thumbnails go through one field table, in which format and size
 * stand before the image because the size decides how many bytes the image has. Reading returns
 * new objects that belong to the caller, or null if the block is absent or unusable.
 */
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/utilities/images/thumbnail.h"

#include <algorithm>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

void WriteImage(KRecordWriter& out, const char* name, KNyxThumbnail& thumbnail)
{
    const unsigned char* image = thumbnail.GetThumbnailImage();
    out.PutNumbers(name, image, thumbnail.GetSizeInBytes());
}

/// A picture that is stored in another way than byte by byte is dropped, and so is one of which nearly all is
/// missing: a damaged size must not take the memory.
void ReadImage(KRecordReader& in, const char* name, KNyxThumbnail& thumbnail)
{
    // Up to this many bytes may be absent and are filled with zeros: a size of 65536 with 60000
    // bytes stored lacks 5536, which is accepted.
    constexpr int64_t kMaximumMissing = 1'000'000;
    int encoding = 0;
    in.Get("ImageEncoding", encoding);
    std::span<const unsigned char> stored = in.GetNumbers<unsigned char>(name);
    const auto* original = KNyxCast<KNyxThumbnail>(thumbnail.GetReferenceTo());
    // A thumbnail that refers to an original of the same size is written without its image if that
    // is the same. No stored bytes then means that nothing is missing.
    const bool isOfOriginal =
        stored.empty() && original && original->GetSizeInBytes() == thumbnail.GetSizeInBytes();
    const int64_t missing = isOfOriginal ? 0 : int64_t(thumbnail.GetSizeInBytes()) - std::ssize(stored);
    if (encoding != 0 || missing > kMaximumMissing || !in.MayFillIn(missing))
        thumbnail.SetSize(KNyxThumbnail::eNotSet);
    // Image and size are asked for only now, since the line above may have reset the size. Surplus
    // stored bytes are cut off, as the buffer holds no more than the size says.
    if (unsigned char* image = thumbnail.GetThumbnailImage(); image && !stored.empty()) {
        const size_t size = thumbnail.GetSizeInBytes();
        stored = stored.first(std::min(stored.size(), size));
        std::fill(std::ranges::copy(stored, image).out, image + size, 0);
    }
}

bool IsSameImage(KNyxThumbnail& a, KNyxThumbnail& b)
{
    const size_t size = a.GetSizeInBytes();
    // Sizes are compared first so that memcmp stays within both images. Empty ones skip it because
    // it must not be given null pointers, even for a length of 0.
    return size == b.GetSizeInBytes() &&
           (size == 0 || std::memcmp(a.GetThumbnailImage(), b.GetThumbnailImage(), size) == 0);
}

// clang-format off
constexpr KField<KNyxThumbnail> kThumbnailFields[] = {
    {"Version",       Constant<100>()},
    {"Format",        Values<&KNyxThumbnail::SetDataFormat, &KNyxThumbnail::GetDataFormat>(), eUnlessSame},
    {"Size",          Values<&KNyxThumbnail::SetSize, &KNyxThumbnail::GetSize>(),             eUnlessSame},
    {"ImageEncoding", Constant<0>()},
    {"ImageData",     {WriteImage, ReadImage, IsSameImage},                                   eUnlessSame},
    {kProperties,     Properties(),                                                           eReadEarly}, // the size of custom ones
};

constexpr KField<KNyxDocumentInfo> kMetaDataFields[] = {
    {"Version",  Constant<100>()},
    {"Title",    Member<&KNyxDocumentInfo::mTitle>()},
    {"Subject",  Member<&KNyxDocumentInfo::mSubject>()},
    {"Author",   Member<&KNyxDocumentInfo::mAuthor>()},
    {"Keywords", Member<&KNyxDocumentInfo::mKeywords>()},
    {"Revision", Member<&KNyxDocumentInfo::mRevision>()},
    {"Comment",  Member<&KNyxDocumentInfo::mComment>()},
};
// clang-format on

bool HasPicture(KNyxObject& thumbnail)
{
    // A thumbnail without a size of its own still counts if it inherits from an original that is
    // missing, as that link would otherwise be lost from the file.
    return static_cast<KNyxThumbnail&>(thumbnail).GetSize() != KNyxThumbnail::eNotSet ||
           InheritsFromMissing(thumbnail);
}

} // namespace

constinit const KRecordBody kThumbnailBody = BodyOf<kThumbnailFields>({.isWorthRecord = HasPicture});

void WriteThumbnail(KRecordWriter& out, KNyxThumbnail* thumbnail)
{
    if (!thumbnail || !kThumbnailBody.isWorthRecord(*thumbnail))
        return;
    // This only warns, and the thumbnail is written all the same.
    if (out.Is(kVersion5) && thumbnail->GetSize() == KNyxThumbnail::eCustomSize)
        out.WarnOnce(*thumbnail, "version 5 has no thumbnails of other sizes than 64 and 128");
    auto block = out.OpenBlock("Thumbnail");
    kThumbnailBody.write(out, *thumbnail);
}

KNyxThumbnail* ReadThumbnail(KRecordReader& in)
{
    auto block = in.OpenBlock("Thumbnail");
    // The smart pointer destroys a thumbnail that turns out to have no picture. Only a usable one
    // is released to the caller.
    KNyxObjectPtr<KNyxThumbnail> thumbnail(block ? KNyxThumbnail::Create(&in.GetManager(), "") : nullptr);
    if (thumbnail)
        ReadFields(in, kThumbnailFields, *thumbnail);
    return thumbnail && thumbnail->GetThumbnailImage() ? thumbnail.release() : nullptr;
}

void WriteSceneInfo(KRecordWriter& out, KNyxDocumentInfo* info)
{
    if (!info)
        return;
    auto block = out.Is(kVersion5) ? out.OpenBlock("SceneInfo", "SceneInfo::GlobalInfo")
                                   : out.OpenBlock("SceneInfo", "SceneInfo::GlobalInfo", "UserData");
    // ReadOpenSceneInfo insists on this word, so a record with another one is not read back.
    out.Put("Type", "UserData");
    out.Put("Version", 100);
    WriteThumbnail(out, info->GetSceneThumbnail());
    {
        // The inner scope closes the nested block before the properties follow, which belong to
        // the outer one.
        auto metaData = out.OpenBlock("MetaData");
        WriteFields(out, kMetaDataFields, *info);
    }
    WriteProperties(out, *info);
    WriteObjectFlags(out, *info);
}

KNyxDocumentInfo* ReadSceneInfo(KRecordReader& in)
{
    auto block = in.OpenBlock("SceneInfo");
    KString type;
    // A block without a type counts as no scene info at all.
    return block && in.Get("Type", type) ? ReadOpenSceneInfo(in, type) : nullptr;
}

// Kept apart from ReadSceneInfo for callers that have already opened the block and read its type.
// Any type other than UserData, compared without regard to case, gives null before an object is
// created.
KNyxDocumentInfo* ReadOpenSceneInfo(KRecordReader& in, const KString& type)
{
    KNyxDocumentInfo* info =
        EqualNoCase(type, "UserData") ? KNyxDocumentInfo::Create(&in.GetManager(), "") : nullptr;
    if (!info)
        return nullptr;
    // The result can be null, when the record has no thumbnail or one without a picture.
    info->SetSceneThumbnail(ReadThumbnail(in));
    if (auto metaData = in.OpenBlock("MetaData"))
        ReadFields(in, kMetaDataFields, *info);
    ReadProperties(in, *info);
    ReadObjectFlags(in, *info);
    return info;
}

} // namespace nyxsdk_cm_infra

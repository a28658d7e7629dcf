#include "nyxfilesdk/nyxioplugins/native/reading/embedding_reader.h"

#include "nyxfilesdk/assets/asset_context.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>
#include <deque>
#include <map>

namespace nyxsdk_cm_infra
{
namespace
{

/// Where the media of the file belong, whether there are any or not. Empty when there can be none.
KString GetMediaFolder(KNyx& file)
{
    return KNyxImpl::Of(file).GetExtractionDirectory(file.GetMediaDirectory(true));
}

bool IsTiff(const KString& name) { return TestFileExtension(name, "tif") || TestFileExtension(name, "tiff"); }

bool ExtractContent(KRecordReader& in, KMediaFile& file)
{
    if (!in.NextBytes([&](std::span<const char> bytes) { return file.Write({bytes.data(), bytes.size()}); }))
        return false;
    if (file.Finish())
        return true;
    in.GetError().SetLastErrorID(KNyxReaderErrors::eFileNotCreated);
    return false;
}

struct KEmbeddedFile
{
    KString name; // as seen from the media folder
    KString path; // empty when it is not there
};

/// A property that names files, with "|" between them.
struct KConsumer
{
    KNyxProperty property;
    std::map<int, const KEmbeddedFile*> files; // by their places there
};

/// A video names its file by the full path, which textures and lights take over from it. All other properties
/// name files relative to the media folder, so that the whole project can move.
void PointToFiles(KConsumer& consumer)
{
    auto* video = KNyxCast<KNyxVideo>(consumer.property.GetNyxObject());
    const bool isVideo = video && consumer.property == video->Path;
    const KString text = consumer.property.Get<KString>();
    std::vector<KString> urls = isVideo ? std::vector{text} : KNyxXRefManager::SplitUrls(text);
    std::vector<KString> cleaned = KNyxXRefManager::GetUrls(consumer.property);
    cleaned.resize(urls.size()); // a damaged file may lack the name
    bool isChanged = false;
    for (const auto& [index, file] : consumer.files) {
        const KString& name = isVideo && !file->path.IsEmpty() ? file->path : file->name;
        if (size_t(index) < urls.size() && cleaned[size_t(index)] != name) {
            urls[size_t(index)] = name;
            isChanged = true;
        }
    }
    if (isChanged && isVideo && video->GetOriginalFilename().IsEmpty())
        video->SetOriginalFilename(text);
    if (isChanged)
        consumer.property.Set(KNyxXRefManager::JoinUrls(urls));
}

/// An instance shows what its original in another file has, which may be another picture by now.
bool ShowsFileOfLibrary(const KRecordReader& in, const KNyxProperty& user, int index)
{
    const KNyxObject* holder = KNyxXRefManager::GetHolder(user);
    KString path;
    return holder != user.GetNyxObject() && !LiesIn(*holder, *in.GetDocument()) &&
           in.GetManager().GetXRefManager().GetResolvedUrl(user, index, path);
}

/// The files of the section. Each property that uses them changes once, at the end: it may use very many.
class KEmbeddedFiles
{
public:
    /// The open block tells of it.
    void ReadFile(KRecordReader& in, const KString& folder)
    {
        KEmbeddedFile& file = mFiles.emplace_back();
        KString original;
        in.Get("Filename", file.name);
        in.Get("Original", original);
        if (auto content = in.Open("Content")) {
            KMediaFile media(folder, file.name, KNyxImpl::Of(in.GetFile()).GetOldFile(file.name));
            const bool isThere = ExtractContent(in, media);
            in.CheckFile("Content");
            if (!isThere)
                in.AddNotice(KString("The embedded file \"") + file.name + "\" was not extracted");
            if (media.GetName().IsEmpty()) // it leads out of the folder: its users stay as they are
                return;
            file.path = KCleanPath(media.GetPath());
            const KString ownFolder =
                ChangeFileExtension(in.GetFile().GetFullFilePath(in.GetFile().GetFilename()), ".qmd");
            NoteMediumInFile(*in.GetDocument(), in.GetFile(),
                             original.IsEmpty() ? file.path : MakeFullPath(ownFolder, original), file.path);
            if (!isThere) // beside the scene another file may have the name
                file.name = file.path;
            else if (file.path != GetPathInFolder(folder, file.name))
                file.name = media.GetName();
        }
        if (const KString path = GetPathInFolder(folder, file.name); file.path.IsEmpty() && FileExist(path))
            file.path = path;
        ForEachConsumer(in, [&](const KNyxProperty& user, int index) {
            if (ShowsFileOfLibrary(in, user, index))
                return;
            auto [place, isNew] = mPlaces.try_emplace({user.GetNyxObject(), user.GetPropertyHandle().GetId()},
                                                      mConsumers.size());
            if (isNew)
                mConsumers.push_back({user, {}});
            mConsumers[place->second].files[index] = &file;
        });
    }

    void ChangeConsumers(KRecordReader& in)
    {
        // Originals come first: their instances have the file then, without a value of their own.
        std::ranges::stable_partition(mConsumers, [](const KConsumer& consumer) {
            return KNyxXRefManager::GetHolder(consumer.property) == consumer.property.GetNyxObject();
        });
        std::ranges::for_each(mConsumers, PointToFiles);
        for (const auto& [property, files] : mConsumers) {
            if (const auto* video = KNyxCast<KNyxVideo>(property.GetNyxObject());
                video && property == video->Path)
                CorrectTextures(*video, files.begin()->second->path, in.GetFile());
        }
    }

private:
    /// Calls the function with each property that uses the file, and the place of the file there.
    template <class Use>
    static void ForEachConsumer(KRecordReader& in, Use use)
    {
        auto consumers = in.OpenBlock("Consumers");
        KNyxObject* object = nullptr;
        KString name;
        for (int index = 0; consumers && in.Get("Consumer", object, name, index);) {
            KNyxProperty user = KNyxProperty::GetRootOf(object).FindHierarchical(name);
            // What an instance has from a missing original, it goes on inheriting.
            const KNyxObject* holder = user.IsValid() ? KNyxXRefManager::GetHolder(user) : nullptr;
            if (holder && FindMissingOriginal(*holder))
                user = KNyxPropertyHandle(holder->GetPropertyHandle().GetPage(),
                                          user.GetPropertyHandle().GetId());
            if (user.IsValid())
                use(user, index);
        }
    }

    /// Textures still name the file in the record of their video: the original, or another picture of that
    /// name. But a TIFF that a converter has made, and none here has turned back, stays: this host can show
    /// it. The video keeps the original for the next save.
    static void CorrectTextures(const KNyxVideo& video, const KString& path, KNyx& sceneFile)
    {
        const auto* first = video.GetDstObject<KNyxTexture>();
        if (path.IsEmpty() || !first ||
            (!video.GetOriginalFormat() && IsTiff(first->GetFileName()) && !IsTiff(path)))
            return;
        for (int i = 0; auto* texture = video.GetDstObject<KNyxTexture>(i); ++i) {
            // It shows the last one that was connected.
            if (texture->GetSrcObject<KNyxVideo>(texture->GetSrcObjectCount<KNyxVideo>() - 1) != &video)
                continue;
            texture->FollowVideo(path);
            texture->SetRelativeFileName(sceneFile.GetRelativeFilePath(path));
        }
    }

    std::deque<KEmbeddedFile> mFiles;
    std::vector<KConsumer> mConsumers;
    std::map<std::pair<const KNyxObject*, int>, size_t> mPlaces; // of the consumers, by their properties
};

} // namespace

void ReadEmbeddedFiles(KRecordReader& in)
{
    auto section = in.OpenBlock("Embedding");
    if (!section || in.GetFile().FieldGetInstanceCount("File") == 0)
        return;
    const KString folder = GetMediaFolder(in.GetFile());
    if (folder.IsEmpty()) {
        const char* text = "Unable to create .qmd folder to extract embedded files.";
        in.GetError().SetLastError(KNyxReaderErrors::eFieldFileError, text);
        in.AddNotice(text);
        return;
    }
    KEmbeddedFiles files;
    while (auto block = in.OpenBlock("File"))
        files.ReadFile(in, folder);
    files.ChangeConsumers(in);
    SetEmbeddedUrl(in, folder);
}

void ReadEmbeddedAssets(KRecordReader& in)
{
    if (KNyxSdkManager::GetHLVRAssetLibraryManager() &&
        !KNyx7AssetContext(in.GetManager())
             .ImportAssetReferences(*in.GetDocument(), GetMediaFolder(in.GetFile())))
        in.AddNotice("Not all assets could be loaded from the embedded library");
}

void SetEmbeddedUrl(KRecordReader& in, const KString& folder)
{
    KNyxDocument& document = *in.GetDocument();
    if (!document.GetDocumentInfo())
        document.SetDocumentInfo(KNyxDocumentInfo::Create(&in.GetManager(), ""));
    // Inner documents may still name the media folder of a file in which they were before.
    for (const KNyxDocument* next : ListDocuments(document)) {
        if (KNyxDocumentInfo* info = next->GetDocumentInfo())
            info->DocumentEmbeddedUrl.Set(nyxURI(folder));
    }
}

void HandOverMediaFolder(KRecordReader& in)
{
    // A file must not say itself where its media lie: later files would look for theirs there, too.
    if (KNyxProperty told = in.GetDocument()->FindProperty("nyx_qmd"); told.IsValid())
        told.Destroy();
    const KString& privateFolder = KNyxImpl::Of(in.GetFile()).mPrivateDirectory;
    KString folder = in.GetFile().GetMediaDirectory(true);
    if (folder == kGetTempPath() || !privateFolder.IsEmpty())
        folder = privateFolder;
    if (folder.IsEmpty() || !KDirectoryExist(folder))
        return;
    if (KDir().IsEmpty(folder))
        KDirectoryRemove(folder, false);
    else
        KNyxProperty::Create(in.GetDocument(), "nyx_qmd", DTString).Set(folder);
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/utilities/images/document_videos.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

namespace nyxsdk_cm_infra
{

namespace
{

void EnsureVideo(KNyxObject& user, const KString& name, const KString& fileName,
                 const KString& relativeFileName)
{
    if (user.GetSrcObject<KNyxVideo>())
        return;
    KNyxVideo* video = KNyxVideo::Create(user.GetNyxSdkManager(), name);
    if (!video)
        return;
    // The names come first: a texture takes them over as soon as the video is connected.
    video->SetFileName(fileName);
    video->SetRelativeFileName(relativeFileName);
    user.ConnectSrcObject(video);
}

bool ServesOnly(const KNyxVideo& video, const KNyxObject& user)
{
    for (int i = 0; const KNyxObject* other = video.GetDstObject(i); ++i) {
        if (other != &user && !KNyxCast<KNyxCollection>(other))
            return false;
    }
    return !video.IsAReferenceTo();
}

/// Others go on with the video. What an instance has told of its film, such as speed and length, stays.
void LeaveVideo(KNyxObject& user, KNyxVideo& video, const KString& fileName, const KString& relativeFileName)
{
    user.DisconnectSrcObject(&video);
    if (!video.IsAReferenceTo())
        return;
    KNyxVideo* copy = video.TypedClone(user.GetDocument(), KNyxObject::eCloneCopy);
    if (!copy)
        return;
    copy->Path.Set(nyxURI(fileName), false);
    copy->SetRelativeFileName(relativeFileName);
    user.ConnectSrcObject(copy);
}

/// In a file the name of the last video wins. So a new name goes to all of them, or the texture leaves them.
void HandOnNewName(KNyxTexture& texture)
{
    if (!texture.HasOwnFileName() || !texture.GetSrcObject<KNyxVideo>())
        return;
    const KString fileName = texture.GetFileName();
    for (int i = texture.GetSrcObjectCount<KNyxVideo>() - 1; i >= 0; --i) {
        KNyxVideo* video = texture.GetSrcObject<KNyxVideo>(i);
        if (fileName == video->GetFileName() && KNyxXRefManager::GetHolder(video->Path) == video)
            continue;
        if (texture.GetRelativeFileName() == video->GetRelativeFileName()) // it leads to the former picture
            texture.SetRelativeFileName(fileName);
        if (ServesOnly(*video, texture)) {
            video->Path.Set(nyxURI(fileName), false); // the names may differ in case alone
            video->SetRelativeFileName(texture.GetRelativeFileName());
        } else {
            LeaveVideo(texture, *video, fileName, texture.GetRelativeFileName());
            const auto* other = texture.GetSrcObject<KNyxVideo>();
            texture.SetMediaName(other ? other->GetName() : "");
        }
    }
    if (texture.GetSrcObject<KNyxVideo>())
        texture.FollowVideo(fileName);
}

/// The document's file, where its info tells; else the one that it was read from.
KString GetDocumentFile(const KNyxDocumentInfo* info)
{
    if (!info)
        return {};
    const KString file = info->DocumentUrl.Get().ConvertToFileName();
    return file.IsEmpty() ? info->SrcDocumentUrl.Get().ConvertToFileName() : file;
}

/// The user is the light itself, or its node. Its video takes the gobo that the light names now, and keeps
/// its name, by which other files know it. An instance without a gobo of its own has the video of its
/// original.
void ConnectLightVideo(KNyxObject& user, const KNyxLight& light, const KNyxDocument& document)
{
    const KString fileName = light.FileName.Get();
    if (fileName.IsEmpty() || KNyxXRefManager::GetHolder(light.FileName) != &light)
        return;
    KString relativeFileName;
    if (const KString file = GetDocumentFile(document.GetDocumentInfo());
        !file.IsEmpty() && !GetIsRelativePath(fileName))
        relativeFileName = GetRelativeFilePath(file, fileName);
    const KString name = ExtractFileName(fileName, true);
    if (auto* video = user.GetSrcObject<KNyxVideo>()) {
        const KString former = video->GetFileName();
        const bool isRight = former == fileName && KNyxXRefManager::GetHolder(video->Path) == video;
        if (!isRight && !ServesOnly(*video, user)) {
            LeaveVideo(user, *video, fileName, relativeFileName);
        } else if (!isRight) {
            video->Path.Set(nyxURI(fileName), false); // the names may differ in case alone
            video->SetRelativeFileName(relativeFileName);
        }
    }
    EnsureVideo(user, name, fileName, relativeFileName);
}

} // namespace

void KNyxDocument::ConnectVideos()
{
    ForEachMember<KNyxTexture>(ConnectTextureVideo);
    ForEachMember<KNyxNode>([&](KNyxNode& node) {
        if (const KNyxLight* light = node.GetLight())
            ConnectLightVideo(node, *light, *this);
    });
    ForEachMember<KNyxLight>([&](KNyxLight& light) {
        if (!light.GetNode())
            ConnectLightVideo(light, light, *this);
    });
}

void ConnectTextureVideo(KNyxTexture& texture)
{
    KNyxTexture* original = &texture;
    while (original && !original->HasOwnPicture())
        original = KNyxCast<KNyxTexture>(original->GetReferenceTo());
    if (original != &texture) {
        if (!original || FindMissingOriginal(*original))
            return;                     // its video is that of the file
        ConnectTextureVideo(*original); // the video of the instance follows
        const auto* shown = original->GetSrcObject<KNyxVideo>();
        const bool hasVideo =
            texture.GetSrcObject<KNyxVideo>() || texture.GetDocument() != original->GetDocument();
        for (int i = texture.GetSrcObjectCount<KNyxVideo>() - 1; i >= 0; --i) {
            KNyxVideo* video = texture.GetSrcObject<KNyxVideo>(i);
            if (!shown || video->GetURI() != shown->GetURI())
                texture.DisconnectSrcObject(video);
        }
        if (shown && hasVideo && !texture.GetSrcObject<KNyxVideo>())
            texture.ConnectSrcObject(shown->Clone(texture.GetDocument(), KNyxObject::eCloneInstance));
        return;
    }
    HandOnNewName(texture);
    const KString fileName = texture.GetFileName();
    const KString relativeFileName = texture.GetRelativeFileName();
    KString name = texture.GetMediaName();
    if (fileName.IsEmpty() && relativeFileName.IsEmpty() && name.IsEmpty())
        return;
    if (name.IsEmpty())
        name = texture.GetNameWithoutNameSpacePrefix();
    EnsureVideo(texture, name, fileName, relativeFileName);
}

void ConnectAllVideos(KNyxDocument& document)
{
    for (KNyxDocument* next : ListDocuments(document))
        next->ConnectVideos();
}

std::vector<KNyxLight*> FindLights(const KNyxVideo& video)
{
    std::vector<KNyxLight*> lights;
    for (int i = 0; KNyxObject* user = video.GetDstObject(i); ++i) {
        const auto* node = KNyxCast<KNyxNode>(user);
        if (KNyxLight* light = node ? node->GetLight() : KNyxCast<KNyxLight>(user))
            lights.push_back(light);
    }
    return lights;
}

void GiveVideosFullPaths(std::span<KNyxObject* const> objects)
{
    for (KNyxObject* object : objects) {
        auto* video = KNyxCast<KNyxVideo>(object);
        KString path;
        if (!video || KNyxXRefManager::GetHolder(video->Path) != video ||
            !video->GetNyxSdkManager()->GetXRefManager().GetResolvedUrl(video->Path, 0, path))
            continue;
        video->Path.Set(nyxURI(path));
        for (int i = 0; auto* texture = video->GetDstObject<KNyxTexture>(i); ++i) {
            if (!texture->HasOwnFileName())
                texture->FollowVideo(path);
        }
        for (KNyxLight* light : FindLights(*video))
            light->FileName.Set(path);
    }
}

} // namespace nyxsdk_cm_infra

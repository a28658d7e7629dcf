#include "nyxfilesdk/utilities/images/document_videos.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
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

bool ServesOnly(const KNyxVideo& video, const KNyxTexture& texture)
{
    for (int i = 0; const KNyxObject* user = video.GetDstObject(i); ++i) {
        if (user != &texture && !KNyxCast<KNyxCollection>(user))
            return false;
    }
    return !video.IsAReferenceTo() && video.GetReferencedByCount() == 0;
}

/// In a file the name of the video wins. So a new name goes to the video, or the texture leaves that.
void HandOnNewName(KNyxTexture& texture)
{
    KNyxVideo* video = texture.GetSrcObject<KNyxVideo>();
    if (!video || !texture.HasOwnFileName() || texture.IsAReferenceTo())
        return;
    const KString fileName = texture.GetFileName();
    texture.FollowVideo(fileName);
    if (fileName == video->GetFileName())
        return;
    if (texture.GetRelativeFileName() == video->GetRelativeFileName()) // it leads to the former picture
        texture.SetRelativeFileName(fileName);
    if (ServesOnly(*video, texture)) {
        video->Path.Set(nyxURI(fileName), false); // the names may differ in case alone
        video->SetRelativeFileName(texture.GetRelativeFileName());
    } else {
        texture.DisconnectSrcObject(video);
        texture.SetMediaName("");
    }
}

void ConnectTextureVideo(KNyxTexture& texture)
{
    HandOnNewName(texture);
    const KString fileName = texture.GetFileName();
    const KString relativeFileName = texture.GetRelativeFileName();
    KString name = texture.GetMediaName();
    if (texture.IsAReferenceTo() || (fileName.IsEmpty() && relativeFileName.IsEmpty() && name.IsEmpty()))
        return;
    if (name.IsEmpty())
        name = texture.GetNameWithoutNameSpacePrefix();
    EnsureVideo(texture, name, fileName, relativeFileName);
}

/// The document's file, where its info tells; else the one that it was read from.
KString GetDocumentFile(const KNyxDocumentInfo* info)
{
    if (!info)
        return {};
    const KString file = info->DocumentUrl.Get().ConvertToFileName();
    return file.IsEmpty() ? info->SrcDocumentUrl.Get().ConvertToFileName() : file;
}

void ConnectLightVideo(KNyxNode& node, const KString& documentFile)
{
    const KNyxLight* light = node.GetLight();
    if (!light || node.IsAReferenceTo() || light->IsAReferenceTo())
        return;
    const KString fileName = light->FileName.Get();
    if (fileName.IsEmpty())
        return;
    KString relativeFileName;
    if (!documentFile.IsEmpty() && !GetIsRelativePath(fileName))
        relativeFileName = GetRelativeFilePath(documentFile, fileName);
    // The video of a former gobo goes by the name of its picture, and takes the new one.
    const KString name = ExtractFileName(fileName, true);
    if (KNyxVideo* video = node.GetSrcObject<KNyxVideo>(); video && FileExist(fileName)) {
        const KString former = video->GetFileName();
        const bool isCopy = GetIsRelativePath(former) && name == video->GetName(); // in the media folder
        if (!isCopy && ExtractFileName(former, true) == video->GetName()) {
            video->SetName(name);
            video->SetFileName(fileName);
        }
    }
    EnsureVideo(node, name, fileName, relativeFileName);
}

} // namespace

void KNyxDocument::ConnectVideos()
{
    ForEachMember<KNyxTexture>(ConnectTextureVideo);
    const KString documentFile = GetDocumentFile(mDocumentInfo);
    ForEachMember<KNyxNode>([&](KNyxNode& node) { ConnectLightVideo(node, documentFile); });
}

void ConnectAllVideos(KNyxDocument& document)
{
    for (KNyxDocument* next : ListDocuments(document))
        next->ConnectVideos();
}

} // namespace nyxsdk_cm_infra

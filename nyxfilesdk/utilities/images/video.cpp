/*
 * Holds a video clip's properties and passes its file names on to the textures and lights that use
 * it. The path is a property, while the relative and original names and two flags are plain fields
 * that need copying of their own. Names travel at three moments: when they are set, when another
 * video is assigned, and when a texture or light is connected. Since an instance may inherit its
 * path from a video in another document, the last two send the name through GetNameForUsers.
 */
#include "nyxfilesdk/utilities/images/video.h"

#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/document_videos.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxVideo)

// clang-format off
static constexpr KNyxPropertyRow kProperties[] = {
    // member, name, type, default, flags, items
    {PropertyMember<&KNyxVideo::FrameRate>,     "FrameRate",     &DTDouble},
    {PropertyMember<&KNyxVideo::LastFrame>,     "LastFrame",     &DTInteger},
    {PropertyMember<&KNyxVideo::Width>,         "Width",         &DTInteger},
    {PropertyMember<&KNyxVideo::Height>,        "Height",        &DTInteger},
    {PropertyMember<&KNyxVideo::Path>,          "Path",          &DTXRefUri},
    {PropertyMember<&KNyxVideo::StartFrame>,    "StartFrame",    &DTInteger},
    {PropertyMember<&KNyxVideo::StopFrame>,     "StopFrame",     &DTInteger},
    {PropertyMember<&KNyxVideo::PlaySpeed>,     "PlaySpeed",     &DTDouble},
    {PropertyMember<&KNyxVideo::Offset>,        "Offset",        &DTTime},
    {PropertyMember<&KNyxVideo::InterlaceMode>, "InterlaceMode", &DTEnum, {}, eFlagNone, "None|Fields|HalfEven|HalfOdd|FullEven|FullOdd|FullEvenOdd"},
    {PropertyMember<&KNyxVideo::FreeRunning>,   "FreeRunning",   &DTBool},
    {PropertyMember<&KNyxVideo::Loop>,          "Loop",          &DTBool},
    {PropertyMember<&KNyxVideo::AccessMode>,    "AccessMode",    &DTEnum, {}, eFlagNone, "Disk|Memory|DiskAsync"},
};
// clang-format on

static constexpr const char* kErrors[] = {"Error"};
KError KNyxVideo::smError(kErrors, std::size(kErrors));

KNyxVideo::KNyxVideo(KNyxSdkManager& manager, const char* name)
    : KNyxTakeNodeContainer(manager, name, &smError)
{}

bool KNyxVideo::ConstructProperties(bool forceSet)
{
    KNyxTakeNodeContainer::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

void KNyxVideo::Construct(const KNyxObject* from)
{
    KNyxTakeNodeContainer::Construct(from);
    if (const auto* video = KNyxCast<KNyxVideo>(from))
        CopyFields(*video);
}

// Cuts textures without a picture of their own from the instances of this video, before the base
// class takes the object down.
void KNyxVideo::Destruct(bool recursive, bool dependents)
{
    // An instance keeps the path from now on, which would pass for a picture of its own.
    for (int i = 0; i < GetReferencedByCount(); ++i) {
        auto* instance = KNyxCast<KNyxVideo>(GetReferencedBy(i));
        // Counts down because disconnecting a texture shortens the list: with three, removing
        // index 2 leaves 0 and 1 in place. Starting at -1 skips a referencing object that isn't a
        // video.
        for (int j = instance ? instance->GetDstObjectCount<KNyxTexture>() - 1 : -1; j >= 0; --j) {
            if (auto* texture = instance->GetDstObject<KNyxTexture>(j); !texture->HasOwnPicture())
                texture->DisconnectSrcObject(instance);
        }
    }
    KNyxTakeNodeContainer::Destruct(recursive, dependents);
}

void KNyxVideo::Init()
{
    mUseMipMap = false;
    mIsOriginalFormat = true;
    mOriginalFileName = {};
}

void KNyxVideo::Reset()
{
    // The base class resets first; Init then restores the fields that the property table doesn't
    // cover.
    KNyxTakeNodeContainer::Reset();
    Init();
}

KStringList KNyxVideo::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("Clip");
    return flags;
}

// Serves Construct and assignment. It tells no texture about the relative name; assignment does
// that itself afterwards.
void KNyxVideo::CopyFields(const KNyxVideo& other)
{
    mUseMipMap = other.mUseMipMap;
    mIsOriginalFormat = other.mIsOriginalFormat;
    mOriginalFileName = other.mOriginalFileName;
    mRelativeFileName = other.mRelativeFileName;
}

KNyxObject* KNyxVideo::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

// ---- Files

bool KNyxVideo::SetFileName(const char* name)
{
    const nyxURI uri(name);
    if (KString::ViewOf(name).empty())
        return false;
    // Compares the converted file names and not the given text, so another spelling of the current
    // name changes nothing and still counts as success.
    if (uri.ConvertToFileName() == GetFileName())
        return true;
    Path.Set(uri, false); // the names may differ in case alone
    if (auto* texture = GetDstObject<KNyxTexture>())
        texture->FollowVideo(name);
    for (KNyxLight* light : FindLights(*this)) {
        // A light without a file name stays without one; only a name already there is replaced.
        if (!light->FileName.Get().IsEmpty())
            light->FileName.Set(name);
    }
    return true;
}

// Works like SetFileName, but the name lives in a plain field and lights are not told. An empty
// name is refused and leaves the old one.
bool KNyxVideo::SetRelativeFileName(const char* name)
{
    const nyxURI uri(name);
    if (KString::ViewOf(name).empty())
        return false;
    if (uri.ConvertToFileName() == GetRelativeFileName())
        return true;
    mRelativeFileName = uri;
    if (auto* texture = GetDstObject<KNyxTexture>())
        texture->SetRelativeFileName(GetRelativeFileName());
    return true;
}

/// The name for textures and lights that take it over. A relative path that an instance inherits becomes a
/// full one, since it counts from the original's document.
static KString GetNameForUsers(const KNyxVideo& video)
{
    // The home is the document that the path counts from. If it is the video's own, the name goes
    // out unchanged; otherwise it is resolved against that home, so that it leads to the same file
    // from here.
    const KNyxDocument* home = KNyxXRefManager::GetHome(video.Path);
    return home == video.GetDocument()
               ? video.GetFileName()
               : video.GetNyxSdkManager()->GetXRefManager().GetFullUrl(video.GetFileName(), home);
}

KNyxVideo& KNyxVideo::operator=(const KNyxVideo& other)
{
    if (this == &other)
        return *this;
    // Both names are kept before anything is copied, since afterwards nothing would show whether
    // they changed. With equal names the texture is left alone.
    const KString formerName = GetFileName(), formerRelativeName = GetRelativeFileName();
    KNyxTakeNodeContainer::operator=(other);
    CopyFields(other); // before the names are made to lead to the same files from here
    CopyPropertiesFrom(other);
    // As when the names are set
    auto* texture = GetDstObject<KNyxTexture>();
    // Assignment may leave this video with an inherited path, so the texture gets the resolved
    // name and not the plain one.
    if (texture && GetFileName() != formerName)
        texture->FollowVideo(GetNameForUsers(*this));
    if (texture && GetRelativeFileName() != formerRelativeName)
        texture->SetRelativeFileName(GetRelativeFileName());
    return *this;
}

// Hands the names over when this video becomes the source of a texture or light. Only links
// between the root properties of both objects count, and the destination is asked whether the link
// really exists.
bool KNyxVideo::ConnecNotify(const KNyxConnectEvent& event)
{
    const KNyxProperty& user = event.GetDst();
    // The event also comes when the connection failed.
    if (event.GetType() == eConnected && event.GetDirection() == eConnectEventSrc &&
        event.GetSrc() == GetRootProperty() && user.IsRoot() && user.IsConnectedSrc(event.GetSrc())) {
        if (auto* texture = KNyxCast<KNyxTexture>(user.GetNyxObject())) {
            // A texture whose picture isn't its own keeps its file names, but it still takes the
            // video's name as its media name below.
            if (texture->HasOwnPicture()) {
                texture->FollowVideo(GetNameForUsers(*this));
                texture->SetRelativeFileName(GetRelativeFileName());
            }
            texture->SetMediaName(GetName());
        } else if (auto* light = KNyxCast<KNyxLight>(user.GetNyxObject())) {
            // Unlike in SetFileName, a light that had no file name gets one here.
            light->FileName.Set(GetNameForUsers(*this));
        }
    }
    // The base class sees every event, whether or not it was acted on above, and its answer is the
    // result.
    return KNyxTakeNodeContainer::ConnecNotify(event);
}

} // namespace nyxsdk_cm_infra

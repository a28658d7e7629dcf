#include "nyxfilesdk/nyxioplugins/native/records/take_channels.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/takes/nested_channels.h"
#include "nyxfilesdk/geometry/geometry.h"

namespace nyxsdk_cm_infra
{
namespace
{

bool IsAnimatable(const KNyxProperty& property)
{
    return property.IsValid() && property.GetFlag(eFlagAnimatable);
}

/// The places of a geometry's shapes by the names of their channels: "Smile (Shape)" or else, by the number,
/// "Shape 02 (Shape)". The last one of a name counts.
std::unordered_map<KString, int> NameShapeChannels(const KNyxGeometry& geometry)
{
    std::unordered_map<KString, int> places;
    for (int i = geometry.GetShapeCount() - 1; i >= 0; --i)
        places.try_emplace(KNyxGeometry::CreateShapeChannelName(KString(geometry.GetShapeName(i))), i);
    for (int i = geometry.GetShapeCount() - 1; i >= 0; --i)
        places.try_emplace(KNyxGeometry::CreateShapeChannelName(i), i);
    return places;
}

} // namespace

const char* FindLocalTransform(std::string_view channelName)
{
    const auto found = std::ranges::find(kLocalTransform, channelName, PropertyNameToChannelName);
    return found != std::end(kLocalTransform) ? *found : nullptr;
}

bool IsInHundredths(ELayout layout, const KNyxObject& owner, const KString& channelName)
{
    return layout == eEarly5 && channelName == "Shininess" && owner.Is(KNyxSurfaceMaterial::ClassId);
}

KNyxTakeNodeContainer* GetDefaultAttribute(const KNyxObject& object)
{
    const auto* node = KNyxCast<KNyxNode>(&object);
    return node ? node->GetNodeAttribute() : nullptr;
}

KNyxProperty KOwnProperties::Find(const char* name)
{
    const KNyxProperty property = mObject.FindPropertyHierarchical(name);
    if (IsAnimatable(property))
        return property;
    if (mByName.empty()) {
        for (KNyxProperty next = mObject.GetFirstProperty(); next.IsValid();
             next = mObject.GetNextProperty(next)) {
            KNyxProperty& known = mByName[next.GetName()];
            if (!known.IsValid() || (!IsAnimatable(known) && IsAnimatable(next)))
                known = next;
        }
    }
    const auto found = mByName.find(name);
    return found == mByName.end() ? property : found->second;
}

KChannelProperties::KChannelProperties(const KNyxObject& object)
    : mAttribute(GetDefaultAttribute(object)), mOwn{object}, mOfAttribute{mAttribute ? *mAttribute : object}
{}

KNyxProperty KChannelProperties::Find(const KString& name)
{
    const KNyxObject& object = mOwn.mObject;
    KNyxProperty property = object.FindProperty(name);
    auto prefer = [&property](const KNyxProperty& other) {
        if (!property.IsValid() || IsAnimatable(other))
            property = other;
    };
    if (!IsAnimatable(property) && mAttribute)
        prefer(mAttribute->FindProperty(name));
    if (!IsAnimatable(property))
        prefer(mOwn.Find(name));
    if (!IsAnimatable(property) && mAttribute)
        prefer(mOfAttribute.Find(name));
    if (property.IsValid())
        return property;
    if (const char* local = FindLocalTransform(name.View()))
        return object.FindProperty(local);
    if (const auto* texture = KNyxCast<KNyxTexture>(&object); texture && name == "Alpha")
        return texture->TextureAlpha;

    // Older files have a remark behind the name: "Smile (Shape)".
    const std::string_view bare = name.View().substr(0, name.View().find('('));
    if (bare.size() == name.View().size())
        return property;
    if (property = FindShapeWeight(name); property.IsValid())
        return property;
    return Find(KString(bare.substr(0, bare.find_last_not_of(' ') + 1)));
}

KNyxProperty KChannelProperties::FindOwn(const KString& name)
{
    const KNyxProperty owner = FindChannelOwner(mOwn.mObject, name);
    const KNyxProperty own = owner.IsValid() ? owner : mOwn.Find(name);
    return IsAnimatable(own) ? own : Find(name);
}

KNyxProperty KChannelProperties::FindShapeWeight(const KString& channelName)
{
    const KNyxObject& object = mOwn.mObject;
    const auto* geometry = KNyxCast<KNyxGeometry>(object.Is(KNyxNode::ClassId) ? mAttribute : &object);
    if (!geometry)
        return {};
    if (mShapes.empty())
        mShapes = NameShapeChannels(*geometry);
    const auto found = mShapes.find(channelName);
    return found == mShapes.end() ? KNyxProperty()
                                  : geometry->FindProperty(geometry->GetShapeName(found->second));
}

} // namespace nyxsdk_cm_infra

/*
 * Finds the property that an animation channel belongs to, given the object and the channel's name
 * in the file. KChannelProperties tries the object and its default attribute, direct properties
 * before nested ones, and then special names and the weights of shapes. The maps for nested
 * properties and shapes are built at the first need and kept, so properties and shapes that are
 * added or renamed later go unnoticed.
 */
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

/// The indices of a geometry's shapes. The channel of a shape is called "Smile (Shape)" or, if no other is,
/// "Shape 02 (Shape)". Of several shapes with one name the last counts.
std::unordered_map<KString, int> MapShapeChannels(const KNyxGeometry& geometry)
{
    // try_emplace keeps the first entry for a key, so going backwards lets the last shape win: of
    // shapes 0 and 1, both named "Smile", the map has 1.
    std::unordered_map<KString, int> indices;
    for (int i = geometry.GetShapeCount() - 1; i >= 0; --i)
        indices.try_emplace(KNyxGeometry::CreateShapeChannelName(KString(geometry.GetShapeName(i))), i);
    // Numbered names come second, so they can't displace a shape that really has such a name.
    for (int i = geometry.GetShapeCount() - 1; i >= 0; --i)
        indices.try_emplace(KNyxGeometry::CreateShapeChannelName(i), i);
    return indices;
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

KNyxProperty KNestedProperties::Find(const char* name)
{
    const KNyxProperty property = mObject.FindPropertyHierarchical(name);
    if (IsAnimatable(property))
        return property;
    if (mByName.empty()) {
        for (KNyxProperty next = mObject.GetFirstProperty(); next.IsValid();
             next = mObject.GetNextProperty(next)) {
            // A new entry starts invalid and takes the first property of that name. A later one
            // replaces it just if it is animatable and the known one isn't.
            KNyxProperty& known = mByName[next.GetName()];
            if (!known.IsValid() || (!IsAnimatable(known) && IsAnimatable(next)))
                known = next;
        }
    }
    const auto found = mByName.find(name);
    return found == mByName.end() ? property : found->second;
}

// Without an attribute, mOfAttribute refers to the object merely because it needs a reference.
// Searches test mAttribute before using it.
KChannelProperties::KChannelProperties(const KNyxObject& object)
    : mAttribute(GetDefaultAttribute(object)), mOfObject{object}, mOfAttribute{mAttribute ? *mAttribute
                                                                                          : object}
{}

KNyxProperty KChannelProperties::FindByNameInFile(const KString& name)
{
    const KNyxObject& object = mOfObject.mObject;
    KNyxProperty property; // the first animatable one of that name or, if there is none, the first of all
    auto endsSearch = [&property](const KNyxProperty& next) {
        if (!property.IsValid() || IsAnimatable(next))
            property = next;
        return IsAnimatable(property);
    };
    // The order of these terms is the order of preference. The last one accepts a property that
    // isn't animatable, once no better one has turned up.
    if (endsSearch(object.FindProperty(name)) || (mAttribute && endsSearch(mAttribute->FindProperty(name))) ||
        endsSearch(mOfObject.Find(name)) || (mAttribute && endsSearch(mOfAttribute.Find(name))) ||
        property.IsValid())
        return property;
    if (const char* local = FindLocalTransform(name.View()))
        return object.FindProperty(local);
    if (const auto* texture = KNyxCast<KNyxTexture>(&object); texture && name == "Alpha")
        return texture->TextureAlpha;

    // Older files have a remark behind the name: "Smile (Shape)".
    const std::string_view bare = name.View().substr(0, name.View().find('('));
    if (bare.size() == name.View().size())
        return property;
    // The map of shapes has full names, so this comes before the remark is cut off.
    if (property = FindShapeWeight(name); property.IsValid())
        return property;
    // "Smile (Shape)" is searched for again as "Smile". The shorter name has no bracket, so this
    // happens once at most.
    return FindByNameInFile(KString(bare.substr(0, bare.find_last_not_of(' ') + 1)));
}

KNyxProperty KChannelProperties::FindByNameInTake(const KString& name)
{
    const KNyxProperty owner = FindChannelOwner(mOfObject.mObject, name);
    const KNyxProperty property = owner.IsValid() ? owner : mOfObject.Find(name);
    return IsAnimatable(property) ? property : FindByNameInFile(name);
}

KNyxProperty KChannelProperties::FindShapeWeight(const KString& channelName)
{
    const KNyxObject& object = mOfObject.mObject;
    const auto* geometry = KNyxCast<KNyxGeometry>(object.Is(KNyxNode::ClassId) ? mAttribute : &object);
    if (!geometry)
        return {};
    // For a node the shapes are those of its attribute.
    if (mShapes.empty())
        mShapes = MapShapeChannels(*geometry);
    const auto found = mShapes.find(channelName);
    return found == mShapes.end() ? KNyxProperty()
                                  : geometry->FindProperty(geometry->GetShapeName(found->second));
}

} // namespace nyxsdk_cm_infra

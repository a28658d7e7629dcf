#pragma once

#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/nyxioplugins/native/records/layout.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <unordered_map>

// What the writer and the reader of takes share: how a channel, which has only a name in a file, finds the
// property that it animates.

namespace nyxsdk_cm_infra
{

constexpr std::string_view kDefaultTake = "Default";
/// The objects of a take stand in groups.
struct KGroup
{
    const char* record; // null: that of each object's kind
    const kNyxClassId* classId;
    const char* title;
    unsigned layouts = kAllLayouts; // that write it
};

// clang-format off
constexpr KGroup kGroups[] = {
    {"Model",       &KNyxNode::ClassId,              "Models animation"},
    {"GenericNode", &KNyxGenericNode::ClassId,       "Generic nodes animation", eVersion6},
    {"Texture",     &KNyxTexture::ClassId,           "Textures animation"},
    {"Material",    &KNyxSurfaceMaterial::ClassId,   "Materials animation"},
    {"Constraint",  &KNyxConstraint::ClassId,        "Constraints animation", eVersion6},
    {nullptr,       &KNyxTakeNodeContainer::ClassId, nullptr, eVersion6},
};
// clang-format on

constexpr const char* kLocalTransform[] = {"Lcl Translation", "Lcl Rotation", "Lcl Scaling"};

/// Channels name their time warps by the numbers of this set while it lives.
struct KTimeWarpNumbers
{
    explicit KTimeWarpNumbers(KSet* set) { KFCurve_SetTWSet(set); }
    ~KTimeWarpNumbers() { KFCurve_SetTWSet(nullptr); }
};

/// The property that "T", "R" and "S" stand for in the channel "Transform"; null for any other. A shape or a
/// property of the user may also be called so, outside of it.
const char* FindLocalTransform(std::string_view channelName);

/// Whether files have the values of the channel times 100, as the early layout has shininess.
bool IsInHundredths(ELayout layout, const KNyxObject& owner, const KString& channelName);

KNyxTakeNodeContainer* GetDefaultAttribute(const KNyxObject& object);

/// The properties of an object by their own names, at any depth.
struct KOwnProperties
{
    /// Channels also go by the names of properties that lie in others, or by the whole way to them. One that
    /// can't be animated, such as a group of that name, counts only when there is no other.
    KNyxProperty Find(const char* name);

    const KNyxObject& mObject;
    std::unordered_map<std::string_view, KNyxProperty> mByName = {}; // made for the first that needs it
};

/// Finds the properties of an object, and of a node's attribute, by the names of their channels.
class KChannelProperties
{
public:
    explicit KChannelProperties(const KNyxObject& object);

    /// The one that readers take a channel of that name for.
    KNyxProperty Find(const KString& name);
    /// The one that has the channel of that name in the object's own takes.
    KNyxProperty FindOwn(const KString& name);

private:
    KNyxProperty FindShapeWeight(const KString& channelName);

    const KNyxObject* mAttribute;
    KOwnProperties mOwn, mOfAttribute;
    std::unordered_map<KString, int> mShapes;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/nyxioplugins/native/records/layout.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <unordered_map>

// What take_writer.cpp and take_reader.cpp share: the groups of objects in a take, and the search for the
// property that a channel animates. The file has only the channel's name for it.

namespace nyxsdk_cm_infra
{

constexpr std::string_view kDefaultTake = "Default";
constexpr const char* kLocalTransform[] = {"Lcl Translation", "Lcl Rotation", "Lcl Scaling"};

/// The objects of a take stand in groups. An object belongs to the first group whose class it has.
struct KTakeGroup
{
    const char* record; // null: each object has the record name of its kind
    const kNyxClassId* classId;
    const char* title;
    unsigned layouts = kAllLayouts; // that have the group
};
// clang-format off
constexpr KTakeGroup kTakeGroups[] = {
    {"Model",       &KNyxNode::ClassId,              "Models animation"},
    {"GenericNode", &KNyxGenericNode::ClassId,       "Generic nodes animation", eVersion6},
    {"Texture",     &KNyxTexture::ClassId,           "Textures animation"},
    {"Material",    &KNyxSurfaceMaterial::ClassId,   "Materials animation"},
    {"Constraint",  &KNyxConstraint::ClassId,        "Constraints animation", eVersion6},
    {nullptr,       &KNyxTakeNodeContainer::ClassId, nullptr, eVersion6},
};
// clang-format on

/// While it lives, channels in files refer to their time warps by the numbers of the set.
struct KTimeWarpScope
{
    explicit KTimeWarpScope(KSet* numbers) { KFCurve_SetTWSet(numbers); }
    ~KTimeWarpScope() { KFCurve_SetTWSet(nullptr); }
};

/// "Lcl Translation" for "T", and so on for "R" and "S"; null for any other name. They have this meaning only
/// inside the channel "Transform": elsewhere, a shape or a user's property may be called "T".
const char* FindLocalTransform(std::string_view channelName);
/// Whether files hold 100 times the values of the channel, as the early layout does for shininess.
bool IsInHundredths(ELayout layout, const KNyxObject& owner, const KString& channelName);
/// Null for a node without attributes and for any other object.
KNyxTakeNodeContainer* GetDefaultAttribute(const KNyxObject& object);

/// Finds the properties of an object by their names, also those inside other properties.
struct KNestedProperties
{
    /// By the property's own name or its whole path, "right|bend". A property that can't be animated, such as
    /// a group, is found only when no other has the name.
    KNyxProperty Find(const char* name);

    const KNyxObject& mObject;
    std::unordered_map<std::string_view, KNyxProperty> mByName = {}; // filled when first needed
};

/// Finds the properties of an object, and of a node's attribute, by the names of their channels.
class KChannelProperties
{
public:
    explicit KChannelProperties(const KNyxObject& object);

    /// The property that readers animate with a channel of that name.
    KNyxProperty FindByNameInFile(const KString& name);
    /// The property that has the channel of that name in the takes of the scene.
    KNyxProperty FindByNameInTake(const KString& name);

private:
    KNyxProperty FindShapeWeight(const KString& channelName);

    const KNyxObject* mAttribute;
    KNestedProperties mOfObject, mOfAttribute;
    std::unordered_map<KString, int> mShapes; // indices, by the names of their channels
};

} // namespace nyxsdk_cm_infra

/*
 * Writes and reads the nodes of the early layout, each with its attribute, channels and list of
 * children in one record. WriteEarlyModels walks the tree below the root and writes these parts
 * into the node's open block. ReadEarlyModels creates the nodes first and gathers their lists of
 * children in a KHierarchy, which joins the tree only when all nodes are known, because a list may
 * name a node that comes later. Values travel as channels: GetComponents turns a property into
 * plain numbers for both directions, and the type suffix on the names of user properties is taken
 * off and put back by a pair of helpers. The reader's mHead and mInside tell which object is being
 * read, so they are set and restored around each attribute.
 */
#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/reading/object_creation.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/nyxioplugins/native/records/take_channels.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/conversion/textures_in_layers.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>
#include <array>
#include <cmath>

// Nodes in the early layout of version 5. The record of a node also holds its attribute, the names of its
// children and, as channels without keys, the values of its properties:
//
//     Model: "Model::arm" { Type: "Limb" ... Channel: "Transform" {...} Children: "Model::hand" }
//
// kNodeBody (node_records.cpp) has the order of the other records.

namespace nyxsdk_cm_infra
{
namespace
{

using KVector = nyxVectorTemplate3<double>;
using enum KNyxNodeAttribute::EAttributeType;

// Properties of the user. Readers add the type to the name: "Mass (Number)".

KString GetTypeSuffix(const char* typeName) { return KString(" (") + typeName + ")"; }

// Takes off one suffix at most: "Mass (Number)" gives "Mass". The property's own type name is
// tried after the fixed ones, so that a host's own types are covered as well.
KString RemovePropertyTypeSuffix(const KNyxProperty& property)
{
    const KString name = property.GetName();
    for (const char* typeName :
         {"Bool", "Number", "Color", "Integer", "Vector", property.GetPropertyDataType().GetName()}) {
        if (const KString suffix = GetTypeSuffix(typeName); name.View().ends_with(suffix.View()))
            return name.Left(name.GetLen() - suffix.GetLen());
    }
    return name;
}

// The counterpart of RemovePropertyTypeSuffix: "Mass" of the type "Number" becomes "Mass
// (Number)". A vector keeps its bare name, in whatever case the type is spelled.
KString GetUserPropertyName(const KString& name, const char* typeName)
{
    return EqualNoCase(typeName, "Vector") ? name : name + GetTypeSuffix(typeName);
}

// Holds only the description of the property. Its value goes into a channel, which WriteChannels
// writes.
void WriteUserProperty(KRecordWriter& out, const KNyxProperty& property)
{
    auto block = out.OpenBlock("UserProperty");
    out.Put("Name", RemovePropertyTypeSuffix(property));
    // Readers can't find a host's own type that has no registered name.
    const KNyxDataType type = property.GetPropertyDataType();
    out.Put("Type",
            (FindNyxDataType(type.GetName()).Valid() ? type : GetNyxDataType(type.GetType())).GetName());
    out.Put("Label", property.GetLabel());
    // An infinite limit is left out, and ReadUserProperties takes a missing field as infinite, so
    // "no limit" survives the round trip.
    if (property.HasMinLimit() && property.GetMinLimit() > -HUGE_VAL)
        out.Put("Min", property.GetMinLimit());
    if (property.HasMaxLimit() && property.GetMaxLimit() < HUGE_VAL)
        out.Put("Max", property.GetMaxLimit());
}

void ReadUserValue(KRecordReader& in, KNyxProperty& property, const KNyxDataType& type)
{
    KVector vector;
    // Colours are cut to the range from 0 to 1 and get 1 as the fourth part: (1.5, 0.5, -1)
    // becomes (1, 0.5, 0, 1). Without a "Value" field the property is left as it was created.
    if (type == DTColor3 || type == DTColor4) {
        auto clamp = [&](int i) { return std::clamp(vector[i], 0.0, 1.0); };
        if (in.Get("Value", vector))
            property.Set(nyxVectorTemplate4<double>(clamp(0), clamp(1), clamp(2), 1));
    } else if (const ENyxType valueType = type.GetType(); valueType == eVector || valueType == eVector4) {
        if (in.Get("Value", vector))
            property.Set(vector);
    } else if (valueType == eBool) {
        property.Set(in.GetFile().FieldReadB("Value"));
    } else if (valueType == eInteger) {
        property.Set(in.GetFile().FieldReadI("Value"));
    } else if (valueType == eFloat || valueType == eNumber) {
        property.Set(in.GetFile().FieldReadD("Value"));
    }
}

void ReadUserProperties(KRecordReader& in, KNyxNode& node)
{
    while (auto block = in.OpenBlock("UserProperty")) {
        // This name stays if the record has none.
        KString name = "UserProp", typeName, label;
        in.Get("Name", name);
        in.Get("Type", typeName);
        in.Get("Label", label);
        const KNyxDataType& type = in.FindDataType(typeName);
        KNyxProperty property = KNyxProperty::Create(&node, GetUserPropertyName(name, typeName), type, label);
        if (!property.IsValid())
            continue;
        // This flag makes GetEarlyChannelName treat the name as one with a type suffix when the
        // node is written again.
        property.ModifyFlag(eFlagUserDefined, true);
        property.ModifyFlag(eFlagAnimatable, true);
        ReadUserValue(in, property, type);
        property.SetMinLimit(in.GetFile().FieldReadD("Min", -HUGE_VAL));
        property.SetMaxLimit(in.GetFile().FieldReadD("Max", HUGE_VAL));
    }
}

// What is animated: files list the properties twice, by old names and by their own.

struct KAnimatedRow
{
    KNyxNodeAttribute::EAttributeType attribute; // of the node; eUnidentified for any node
    // WriteAnimatedProperties looks for keys under this name and lists it in "Animated"; the old
    // name goes into "AnimatedProperty".
    const char* property;
    const char* oldName;
};
// clang-format off
constexpr KAnimatedRow kAnimatedRows[] = {
    {eUnidentified,   "Visibility",           "mVisibilityProperty"},
    {eLight,          "Color",                "mLightColor"},
    {eLight,          "Intensity",            "mIntensity"},
    {eLight,          "Cone angle",           "mConeAngle"},
    {eLight,          "Fog",                  "mFog"},
    {eCameraSwitcher, "Camera Index",         "mCameraIndexProperty"},
    {eCamera,         "Roll",                 "mRollProperty"},
    {eCamera,         "FieldOfView",          "mApertureProperty"},
    {eCamera,         "FieldOfViewX",         "mFieldOfViewXProperty"},
    {eCamera,         "FieldOfViewY",         "mFieldOfViewYProperty"},
    {eCamera,         "OpticalCenterX",       "mOpticalCenterXProperty"},
    {eCamera,         "OpticalCenterY",       "mOpticalCenterYProperty"},
    {eCamera,         "TurnTable",            "mTurnTableProperty"},
    {eCamera,         "BackgroundColor",      "mBackColorProperty"},
    {eMarker,         "Occlusion",            "Occlusion"},
    {eMarker,         "IK Reach Translation", "IK Reach Translation"},
    {eMarker,         "IK Reach Rotation",    "IK Reach Rotation"},
};
// clang-format on

// Channels

/// The numbers of the property's value, in the room. Empty for a value that no curves can hold: a text.
std::span<double> GetComponents(const KNyxProperty& property, std::array<double, 16>& room)
{
    const ENyxType type = property.GetPropertyHandle().GetType();
    // The count is 0 for a type without named components, be it a single number or a text. A
    // single number is then read as eNumber and gives a span of one; texts and times give an empty
    // span.
    const size_t count = GetComponentNames(type).size();
    const bool isNumber = type != eKString && type != eTime;
    const bool isGiven =
        count ? property.Get(room.data(), type) : isNumber && property.Get(room.data(), eNumber);
    // The span points into the caller's room and must not outlive it.
    return std::span(room).first(isGiven ? std::max<size_t>(count, 1) : 0);
}

void WritePropertyChannel(KRecordWriter& out, const char* name, const KNyxProperty& property)
{
    std::array<double, 16> room;
    if (const std::span<double> components = GetComponents(property, room); !components.empty())
        WriteChannel(out, name, components);
}

/// Writes the values of the properties, not of the default take, which has few channels.
void WriteChannels(KRecordWriter& out, const KNyxNode& node)
{
    {
        // The inner scope closes the "Transform" block, so that the channels that follow stand
        // beside it and not in it.
        auto transform = out.OpenBlock("Channel", "Transform");
        for (const KNyxProperty& property : {node.LclTranslation, node.LclRotation, node.LclScaling})
            WritePropertyChannel(out, PropertyNameToChannelName(property.GetName()), property);
    }
    // Names that the node itself has used. A property of the attribute with the same name is
    // skipped below, so the node's value wins.
    std::vector<KString> names;
    ForEachProperty(node, eNyxPropertyFlags(eFlagAnimatable | eFlagUserDefined),
                    [&](const KNyxProperty& property) {
                        // The transform is already in its own block above, so it is passed over
                        // here.
                        const KSpecialChannel* special = FindSpecialChannel(property.GetName());
                        if (special && special->mIsTransform)
                            return;
                        names.push_back(GetEarlyChannelName(property));
                        WritePropertyChannel(out, names.back(), property);
                    });
    const KNyxNodeAttribute* attribute = FindInsideAttribute(out, node);
    // WriteEarlyAttribute uses the same test to write a null instead of the geometry. The two must
    // agree, or a record would hold channels for an attribute that it does not describe.
    if (!attribute || (node.GetGeometry() && !out.mOptions.model))
        return;
    ForEachProperty(*attribute, eFlagAnimatable, [&](const KNyxProperty& property) {
        const bool isWritten = node.GetMarker() && property == attribute->Color; // by WriteEarlyMarker
        if (!isWritten && std::ranges::find(names, KString(property.GetName())) == names.end())
            WritePropertyChannel(out, property.GetName(), property);
    });
}

/// Sets the property to the value in the open block of its channel.
void ReadPropertyChannel(KRecordReader& in, KNyxProperty property)
{
    std::array<double, 16> room;
    // Starts from the numbers that the property has now, so a component missing in the file keeps
    // its value: with only X and Z given, Y stays.
    const std::span<double> components = GetComponents(property, room);
    const ENyxType type = property.GetPropertyHandle().GetType();
    const std::span<const char* const> names = GetComponentNames(type);
    if (names.empty()) {
        if (!components.empty() && in.Get("Default", room[0]))
            property.Set(room[0]);
        return;
    }
    for (KString name; auto block = in.OpenBlock("Channel", name);) {
        const auto found = std::ranges::find(names, name.View());
        // An unknown name gives the index past the last name, which is never below the number of
        // components, so its block is skipped.
        if (const size_t index = size_t(found - names.begin()); index < components.size())
            in.Get("Default", components[index]);
    }
    if (!components.empty())
        property.Set(room.data(), type);
}

/// Reads the open record. A channel without a property goes into the default take. A hidden node stays so.
void ReadChannel(KRecordReader& in, KNyxNode& node, const KString& name)
{
    const KNyxProperty property = KChannelProperties(node).FindByNameInFile(name);
    if (!property.IsValid()) {
        KNyxTakeNode* take = node.GetDefaultTakeNode(); // null for a node that a host has ended
        // The whole channel is read into the curve node, which is made if the take doesn't have it
        // yet.
        if (KFCurveNode* channel = take ? take->GetKFCurveNode()->FindOrCreate(name, false) : nullptr)
            channel->NyxInternalRetrieve(&in.GetFile(), true, true);
    } else if (auto block = in.OpenBlock(); block && (property != node.Visibility || node.GetVisibility())) {
        ReadPropertyChannel(in, property);
    }
}

// The hierarchy

void WriteChildren(KRecordWriter& out, const KNyxNode& node)
{
    if (node.GetChildCount() == 0)
        return;
    out.GetFile().FieldWriteBegin("Children");
    for (int i = 0; const KNyxNode* child = node.GetChild(i); ++i)
        out.Add(child);
    out.GetFile().FieldWriteEnd();
}

/// Connects the nodes by their lists of children. A child in several lists gets the last parent, by name.
class KHierarchy
{
public:
    /// Reads the list of children from the open block, if there is one.
    void Add(KRecordReader& in, KNyxNode& node, bool hasBlock)
    {
        // This reference is good only until the next model is added, since the vector may move.
        // That is why pointers between models are first taken in Connect, when the vector no
        // longer grows.
        KModel& model = mModels.emplace_back(&node);
        auto record = in.Open(hasBlock ? "Children" : "");
        while (record) {
            const KString name = in.Next<KString>();
            // An empty name ends the list.
            if (!*KNyxObject::StripPrefix(name))
                break;
            // Ids are kept instead of nodes, since "arm" may list "hand" before the record of
            // "hand" has been read.
            model.childIds.push_back(in.GetNodeId(name));
        }
    }

    void Connect(const KRecordReader& in, KNyxNode& root)
    {
        // Sorting has to come first, as the next step takes pointers to the elements. It also
        // decides which parent is the last one; models of the same name keep the order of the
        // file.
        std::ranges::stable_sort(mModels, {},
                                 [](const KModel& model) { return KString::ViewOf(model.node->GetName()); });
        FindParents(in);
        BreakCycles();
        // From the root down, since AddChild looks for cycles below the child, which has no children yet.
        std::vector<const KModel*> connected;
        auto connect = [&](KNyxNode& parent, const KModel& child) {
            parent.AddChild(child.node);
            connected.push_back(&child);
        };
        // Models without a parent, among them those freed by BreakCycles, go directly below the
        // root.
        for (const KModel& model : mModels) {
            if (!model.parent)
                connect(root, model);
        }
        // The list grows while it is walked, so it is indexed anew at each step. Each parent is
        // thus in the tree before its children are added to it.
        for (size_t i = 0; i < connected.size(); ++i) {
            const KModel* parent = connected[i];
            for (const auto& [child, place] : parent->children) {
                // A child may stand in several lists, or twice in one. Only the entry with both
                // the final parent and the final place counts, so it is connected exactly once.
                if (child->parent == parent && child->place == place)
                    connect(*parent->node, *child);
            }
        }
    }

private:
    struct KModel
    {
        explicit KModel(KNyxNode* node) : node(node) {}

        KNyxNode* node;
        std::vector<long long> childIds;
        std::vector<std::pair<KModel*, size_t>> children; // their places are numbered through all lists
        KModel* parent = nullptr;
        size_t place = 0; // in the list of this parent
        // The start of the climb that first came to this model, or null if none has. Only
        // BreakCycles uses it.
        const KModel* reachedFrom = nullptr;
    };

    void FindParents(const KRecordReader& in)
    {
        std::unordered_map<const KNyxObject*, KModel*> byNode;
        for (KModel& model : mModels)
            byNode[model.node] = &model;
        size_t place = 0;
        for (KModel& model : mModels) {
            for (long long id : model.childIds) {
                // Ids that belong to no model read here are dropped.
                if (const auto child = byNode.find(in.FindObject(id)); child != byNode.end()) {
                    child->second->parent = &model;
                    // Places count from 1 through all lists, so of two entries the one with the
                    // greater place was listed later, even if they are in different lists.
                    model.children.emplace_back(child->second, child->second->place = ++place);
                }
            }
        }
    }

    /// In a cycle of parents and children, the child that was listed last goes below the root.
    void BreakCycles()
    {
        for (KModel& start : mModels) {
            KModel* model = &start;
            // Climbs to the parents until there is none or a model has been reached before. No
            // model is marked twice, so long chains aren't climbed again from each of their
            // members.
            for (; model && !model->reachedFrom; model = model->parent)
                model->reachedFrom = &start;
            // A mark from an earlier start means that this way up has been dealt with. Only a mark
            // from this same start shows a new cycle, and the model is then a part of it.
            if (!model || model->reachedFrom != &start)
                continue;
            KModel* last = model;
            // If a lists b at place 1 and b lists a at place 2, then a has the greatest place. It
            // loses its parent and goes below the root, with b still below it. A model that lists
            // itself ends the loop at once and is cut loose the same way.
            for (KModel* other = model->parent; other != model; other = other->parent)
                last = other->place > last->place ? other : last;
            last->parent = nullptr;
        }
    }

    std::vector<KModel> mModels;
};

} // namespace

// Tells whether a user property has no numbers, as with a text. WritePropertyChannel writes no
// channel for such a property, so its value would not get into the file.
bool LosesUserValue(const KNyxNode* node)
{
    bool isLost = false;
    ForEachProperty(*node, eFlagUserDefined, [&](const KNyxProperty& property) {
        std::array<double, 16> room;
        isLost |= GetComponents(property, room).empty();
    });
    return isLost;
}

void WriteEarlyModels(KRecordWriter& out)
{
    KNyxNode* root = out.GetScene()->GetRootNode();
    if (!root)
        return;
    KNyxNodeWalk walk(*root);
    // The first step is taken ahead of the loop and passes over the root, which has no record of
    // its own.
    for (walk.Next(); KNyxNode* node = walk.Next();) {
        auto block = out.OpenBlock("Model", node);
        kNodeBody.write(out, *node);
        WriteChannels(out, *node);
        WriteChildren(out, *node);
    }
}

void ReadEarlyModels(KRecordReader& in)
{
    KHierarchy hierarchy;
    while (auto record = in.Open("Model")) {
        KMemoryReserve::Checkpoint();
        const KString name = in.Next<KString>();
        // Other records mean the first model of this name, even when the root has the name too.
        const long long id = in.GetNodeId(name);
        const KNyxObject* former = in.FindObject(id);
        // With two models named "arm", the first gets the id of the name and the second a fresh
        // one, so lists of children that name "arm" mean the first. An id held by the root counts
        // as free.
        const bool isTaken = former && former != in.GetScene()->GetRootNode();
        if (auto* node = KNyxCast<KNyxNode>(
                CreateEarlyObject(in, KNyxNode::ClassId, name, isTaken ? in.MakeId() : id))) {
            auto block = in.OpenBlock();
            if (block)
                kNodeBody.read(in, *node);
            // Called while the block is still open, since the list of children stands inside it. A
            // model without a block is added too, or it would never get a parent.
            hierarchy.Add(in, *node, bool(block));
        }
        in.CheckFile("Model");
    }
    in.mHead = {};
    // Only now do all ids lead to their nodes. A file without models connects nothing.
    hierarchy.Connect(in, *in.GetScene()->GetRootNode());
}

KNyxObject* CreateEarlyObject(KRecordReader& in, const kNyxClassId& classId, const KString& storedName,
                              long long id)
{
    // The head stays set after the return, because the body of the object is read next and
    // ReadEarlyAttribute takes the document from it. The subtype is carried over from the former
    // head.
    in.mHead = {id, DecodeStoredName(storedName, classId), in.mHead.subtype, nullptr, in.GetDocument()};
    KNyxObjectPtr<KNyxObject> object(
        KNyxCast<KNyxObject>(in.GetManager().CreateClass(classId, in.mHead.name)));
    in.GetDocument()->ConnectSrcObject(object.get());
    if (!object || !object->GetDocument())
        return nullptr; // there was no memory
    // From here on other records can find the object by this id.
    in.AddObject(id, *object);
    return object.release();
}

void WriteAnimatedProperties(KRecordWriter& out, const char*, KNyxNode& node)
{
    // The transform is listed whether it has keys or not; the rows of the table below need keys.
    std::vector<std::array<KString, 2>> names = {{"mTranslationProperty", "Lcl Translation"},
                                                 {"mRotationProperty", "Lcl Rotation"},
                                                 {"mScalingProperty", "Lcl Scaling"}};
    const KNyxNodeAttribute* attribute = node.GetNodeAttribute();
    for (const KAnimatedRow& row : kAnimatedRows) {
        const bool isForAll = row.attribute == eUnidentified;
        const bool isForNode = isForAll || (attribute && attribute->GetAttributeType() == row.attribute);
        // Keys may lie on the node or on its attribute. The attribute is looked at only for rows
        // that belong to its type, so it is never dereferenced when the node has none.
        if (isForNode && (HasKeys(node, row.property) || (!isForAll && HasKeys(*attribute, row.property))))
            names.push_back({row.oldName, row.property});
    }
    std::vector<KNyxProperty> ofUser;
    ForEachProperty(node, eFlagUserDefined, [&](const KNyxProperty& property) {
        ofUser.push_back(property);
        // A user property has no old name, so both columns get the same one. It is listed even
        // without keys.
        names.emplace_back().fill(RemovePropertyTypeSuffix(property));
    });
    // Column 0 holds the old names and column 1 the properties' own, so the two lists run in the
    // same order.
    for (size_t column = 0; const char* list : {"AnimatedProperty", "Animated"}) {
        out.GetFile().FieldWriteBegin(list);
        for (const std::array<KString, 2>& entry : names)
            out.Add(entry[column]);
        out.GetFile().FieldWriteEnd();
        ++column;
    }
    for (const KNyxProperty& property : ofUser)
        WriteUserProperty(out, property);
}

// Starts at the take node 1, so keys in the first one don't count. The channel is looked for at
// any depth, and one without keys doesn't count either.
bool HasKeys(const KNyxTakeNodeContainer& object, const char* channelName)
{
    for (int i = 1; i < object.GetTakeNodeCount(); ++i) {
        const KFCurveNode* root = object.GetTakeNode(i)->FindKFCurveNode();
        const KFCurveNode* channel = root ? root->FindRecursive(channelName) : nullptr;
        if (channel && channel->KeyGetCount() > 0)
            return true;
    }
    return false;
}

void WriteEarlyAttribute(KRecordWriter& out, const char* name, KNyxNode& node)
{
    KNyxNodeAttribute* attribute = FindInsideAttribute(out, node);
    // The record needs an attribute even if the node has none to write, so a null of the default
    // size is put in its place.
    if (!attribute || (node.GetGeometry() && !out.mOptions.model)) {
        out.Put(name, "Null");
        out.Put("TypeFlags", "Null");
        auto block = out.OpenBlock("Properties");
        out.Put("Version", 100);
        out.Put("Size", KNyxNull::sDefaultSize);
        return;
    }
    const KObjectKind* kind = out.FindKind(*attribute);
    // A mesh has no "Type", and the camera switcher needs none in its own section.
    const auto type = attribute->GetAttributeType();
    if (type != eMesh && (type != eCameraSwitcher || node.GetParent()))
        out.Put(name, GetSubtype(*attribute, kind));
    if (type == eOpticalReference)
        out.Put("TypeFlags", "Marker");
    // Lives until the end of the method, and so spans the writing of the geometry's body below.
    std::optional<KTexturesInLayers> textures;
    if (node.GetGeometry() && out.mOptions.texture)
        textures.emplace(node);
    // Set only while the body is written, to tell the body's writers which node the attribute sits
    // in.
    out.mInside = {&node, attribute};
    WriteBody(out, *attribute, kind);
    out.mInside = {};
}

void ReadEarlyAttribute(KRecordReader& in, const char* name, KNyxNode& node)
{
    KObjectHead head = {in.MakeId(), "", "Mesh", nullptr, in.mHead.document};
    // A mesh is known by the absence of the field: the subtype then stays at the "Mesh" set above.
    // A field that says "Mesh" outright is not accepted.
    const bool isMesh = !in.Get(name, head.subtype);
    const KObjectKind* kind = FindInsideKind(head.subtype, in.GetLayout());
    if (!kind || (!isMesh && head.subtype == "Mesh"))
        return;
    // The reader's head is that of the attribute from here to the second swap, while the local one
    // keeps the node's. Both swaps are needed, or what follows would be read on behalf of the
    // wrong object.
    std::swap(in.mHead, head);
    KNyxObjectPtr<KNyxObject> owner(CreateObject(in, kind->type, kind));
    if (auto* attribute = KNyxCast<KNyxNodeAttribute>(owner.get())) {
        node.SetNodeAttribute(attribute);
        in.mHead.document->ConnectSrcObject(attribute);
        // Once the attribute has joined the document, it no longer belongs to the local pointer.
        if (attribute->GetDocument()) // without memory it has not joined
            owner.release();
        in.AddObject(in.mHead.id, *attribute);
        in.mHead.name = head.name; // for notices
        in.mInside = {&node, attribute};
        ReadBody(in, kind, *attribute);
        in.mInside = {};
    }
    std::swap(in.mHead, head);
    // The user properties belong to the node, so they are read after its head is back in place.
    if (in.Is(eEarly5))
        ReadUserProperties(in, node);
}

// One number goes straight into "Default". Several get an inner channel each, which this method
// writes by calling itself with a single number.
void WriteChannel(KRecordWriter& out, const char* name, std::span<const double> components)
{
    auto channel = out.OpenBlock("Channel", name);
    if (components.size() == 1)
        return out.Put("Default", components[0]);
    // Three components use the first three names of the four-part vector, so one set of names
    // serves the shorter vectors too; only 16 numbers are a matrix.
    const std::span<const char* const> names =
        GetComponentNames(components.size() == 16 ? eMatrix : eVector4);
    for (size_t i = 0; i < components.size(); ++i)
        WriteChannel(out, names[i], components.subspan(i, 1));
}

KString GetEarlyChannelName(const KNyxProperty& property)
{
    if (!property.GetFlag(eFlagUserDefined))
        return property.GetName();
    // The suffix is taken off before it is added, so it appears once: with a type named "Number",
    // both "Mass" and "Mass (Number)" give "Mass (Number)".
    return GetUserPropertyName(RemovePropertyTypeSuffix(property), property.GetPropertyDataType().GetName());
}

void ReadChannels(KRecordReader& in, const char* name, KNyxNode& node)
{
    while (auto record = in.Open(name)) {
        const KString channelName = in.Next<KString>();
        if (channelName != "Transform") {
            ReadChannel(in, node, channelName);
        } else if (auto block = in.OpenBlock()) {
            // The parts of the transform are channels inside a channel, under the same record
            // name. A part that has no local property by its name is read under the name in the
            // file.
            while (auto inner = in.Open(name)) {
                const KString partName = in.Next<KString>();
                const char* local = FindLocalTransform(partName.View());
                ReadChannel(in, node, local ? KString(local) : partName);
            }
        }
    }
    // Done after the loop, when all the channels of the geometry have been read.
    if (KNyxGeometry* geometry = in.Is(eEarly5) ? node.GetGeometry() : nullptr)
        geometry->CleanShapeChannels("Default");
}

} // namespace nyxsdk_cm_infra

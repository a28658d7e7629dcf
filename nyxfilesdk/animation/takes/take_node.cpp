#include "nyxfilesdk/animation/takes/take_node.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curve_nodes/data_type.h"
#include "nyxfilesdk/animation/curves/sample_times.h"
#include "nyxfilesdk/animation/takes/nested_channels.h"
#include "nyxfilesdk/base/containers/name_places.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/geometry/geometry.h"

#include <atomic>
#include <cstring>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kErrors[] = {"Curve not found"};

constinit std::atomic<uint64_t> gRenameStamp = 0;

/// A node of the container type does not own its children: of these, the take owns those of the same type.
void DeleteContainers(KFCurveNode& node)
{
    for (int i = node.GetContainerType() ? node.GetCount() - 1 : -1; i >= 0; --i) {
        KFCurveNode* child = node.Get(i);
        if (child->GetContainerType()) {
            DeleteContainers(*child);
            node.Delete(i);
        }
    }
}

/// Gives a tree, with its layers, the time warps of the one that it is a copy of.
void ShareTimeWarps(KFCurveNode* copy, const KFCurveNode* source)
{
    for (; copy && source; copy = copy->LayerGet(), source = source->LayerGet()) {
        copy->TimeWarpSet(source->TimeWarpGet());
        for (int i = 0; i < copy->GetCount(); ++i)
            ShareTimeWarps(copy->Get(i), source->Get(i));
    }
}

} // namespace

KNyxTakeNode::KNyxTakeNode(const char* name) : mName(name), mError(kErrors, int(std::size(kErrors))) {}

KNyxTakeNode::KNyxTakeNode(const KNyxTakeNode& other) : KNyxTakeNode(other.GetName())
{
    if (other.mRoot) {
        // A clone alone would lose the layers.
        mRoot.reset(other.mRoot->CloneTemplate(false, false, false, -1));
        mRoot->CopyFrom(other.mRoot.get());
        mRoot->CandidateClear(0, true);
        ShareTimeWarps(mRoot.get(), other.mRoot.get());
    }
}

void KNyxTakeNode::SetName(const char* name)
{
    mName = name;
    ++gRenameStamp;
}

uint64_t KNyxTakeNode::GetRenameStamp() { return gRenameStamp; }

KNyxTakeNode::~KNyxTakeNode()
{
    if (mRoot)
        DeleteContainers(*mRoot);
}

KFCurveNode* KNyxTakeNode::GetKFCurveNode()
{
    if (!mRoot)
        mRoot.reset(KFCurveNodeCreate("Defaults", nullptr, KFCurveNode::eLayerUntyped, 0));
    return mRoot.get();
}

bool KNyxTakeNode::GetAnimationInterval(KTime& start, KTime& stop) const
{
    return mRoot && mRoot->GetAnimationInterval(start, stop);
}

bool KNyxTakeNode::IsChannelAnimated(const char* node, const char* channel, const char* subChannel) const
{
    const KFCurve* curve = GetKFCurve(node, channel, subChannel);
    return curve && curve->KeyGetCount() > 0;
}

bool KNyxTakeNode::IsChannelAnimated(const char* node, const char* channel, KDataType* dataType) const
{
    const KFCurve* curve = GetKFCurve(node, channel, dataType);
    return curve && curve->KeyGetCount() > 0;
}

KNyxProperty FindChannelOwner(const KNyxObject& object, const char* name)
{
    KNyxProperty property = object.FindProperty(name);
    if (property.IsValid() && property.GetFlag(eFlagAnimated))
        return property;
    property = object.GetFirstProperty();
    while (property.IsValid() && KString::ViewOf(property.GetName()) != name)
        property = object.GetNextProperty(property);
    return property;
}

KString GetNewChannelName(const KNyxProperty& property)
{
    const KNyxObject* object = IsNested(property) ? property.GetNyxObject() : nullptr;
    const bool hasOwnName = !object || FindChannelOwner(*object, property.GetName()) == property;
    return hasOwnName ? KString(property.GetName()) : property.GetHierarchicalName();
}

KFCurveNode* KNyxTakeNode::FindChannel(const KNyxProperty& property) const
{
    if (!mRoot || !property.IsValid())
        return nullptr;
    const KNyxObject* object = property.GetNyxObject();
    if (IsNested(property)) {
        KFCurveNode* channel = FindChannel(property.GetHierarchicalName(), object);
        return channel ? channel : FindChannel(GetNewChannelName(property), object);
    }
    KFCurveNode* channel = FindChannel(property.GetName(), object);
    const bool isOfGroup = channel && object && !property.GetFlag(eFlagAnimated) &&
                           IsNested(FindChannelOwner(*object, property.GetName()));
    return isOfGroup ? nullptr : channel;
}

KFCurveNode* KNyxTakeNode::FindChannel(const char* propertyName, const KNyxObject* owner) const
{
    if (!mRoot)
        return nullptr;
    const std::string_view name = PropertyNameToChannelName(propertyName);
    KDataType* transformType = name != propertyName ? GetTransformType(name) : nullptr;
    for (int i = 0; KFCurveNode* channel = mRoot->Get(i); ++i) {
        if (transformType && channel->GetDataType() == transformType)
            return channel;
        if (!EqualNoCase(channel->GetName(), name) || IsTransformGroup(*channel))
            continue;
        // Case doesn't count for channels, but does for properties: "t" and "Size" may be those of others.
        if (std::strcmp(channel->GetName(), propertyName) == 0 || !owner ||
            !(owner->FindPropertyHierarchical(channel->GetName()).IsValid() ||
              FindChannelOwner(*owner, channel->GetName()).IsValid()))
            return channel;
    }
    // Further down, a single letter is a component of another property, and "/" would separate two names.
    bool mayLieDeeper = transformType || (name.size() > 1 && name.find('/') == name.npos);
    for (int i = 0; mayLieDeeper && i < mRoot->GetCount(); ++i) {
        if (KFCurveNode* channel = mRoot->Get(i)->FindRecursive(name.data()))
            return channel;
    }
    return nullptr;
}

KFCurveNode* KNyxTakeNode::GetPropertyAnimation(const KNyxProperty* property) const
{
    KFCurveNode* channel = property ? FindChannel(*property) : nullptr;
    if (!channel)
        mError.SetLastErrorID(eCurveNotFound);
    return channel;
}

KFCurve* KNyxTakeNode::GetPropertyAnimation(KNyxProperty* property, unsigned int component) const
{
    KFCurveNode* channel = property ? property->GetKFCurveNode() : nullptr;
    // A channel without children is its own and only component.
    if (channel && (channel->GetCount() > 0 || component > 0))
        channel = component < unsigned(channel->GetCount()) ? channel->Get(int(component)) : nullptr;
    return GetCurve(channel);
}

KFCurve* KNyxTakeNode::GetShapeChannel(KNyxGeometry* geometry, int shapeIndex) const
{
    KFCurve* curve = geometry ? geometry->GetShapeChannel(shapeIndex, false, mName) : nullptr;
    if (!curve)
        mError.SetLastErrorID(eCurveNotFound);
    return curve;
}

KFCurveNode* KNyxTakeNode::Follow(std::initializer_list<const char*> names) const
{
    KFCurveNode* channel = mRoot.get();
    for (const char* name : names) {
        if (channel && name)
            channel = channel->FindRecursive(name);
    }
    return channel;
}

KFCurve* KNyxTakeNode::GetCurve(const KFCurveNode* channel) const
{
    KFCurve* curve = channel ? channel->FCurveGet() : nullptr;
    if (!curve)
        mError.SetLastErrorID(eCurveNotFound);
    return curve;
}

KFCurve* KNyxTakeNode::GetKFCurve(const char* node, const char* channel, const char* subChannel) const
{
    return GetCurve(Follow({node, channel, subChannel}));
}

KFCurve* KNyxTakeNode::GetKFCurve(const char* node, const char* channel, KDataType* dataType) const
{
    KFCurveNode* found = Follow({node, channel});
    return GetCurve(found && dataType ? found->FindRecursive(dataType) : found);
}

KFCurve* KNyxTakeNode::GetKFCurveOfType(const char* dataTypeName) const
{
    return GetKFCurve(nullptr, nullptr, KDataTypeGet(dataTypeName));
}

KFCurve* KNyxTakeNode::GetKFCurve(const KNyxObject* object, const char* suffix, const char* component) const
{
    if (!object)
        return GetCurve(nullptr);
    KString name = object->GetInitialName();
    name.FindAndReplace(object->GetNameSpacePrefix(), "");
    KFCurveNode* channel = FindChannel(name + suffix, nullptr);
    return GetCurve(channel && component ? channel->FindRecursive(component) : channel);
}

bool KNyxTakeNode::AddRotationToTranslation(const KNyxVector4& rotation)
{
    KFCurve* const curves[] = {GetTranslationX(), GetTranslationY(), GetTranslationZ()};
    if (!curves[0] || !curves[1] || !curves[2])
        return false;

    KNyxXMatrix matrix;
    matrix.SetR(rotation);
    std::vector<KTime> times = GetKeyTimes(curves);
    KFCurve rotated[3];
    for (int i = 0; i < 3; ++i) {
        rotated[i].CopyFrom(*curves[i], false);
        rotated[i].ResizeKeyBuffer(int(times.size()));
    }

    KNyxVector4 position =
        matrix.MultT({curves[0]->GetValue(), curves[1]->GetValue(), curves[2]->GetValue()});
    for (KTime time : times) {
        position =
            matrix.MultT({curves[0]->Evaluate(time), curves[1]->Evaluate(time), curves[2]->Evaluate(time)});
        for (int i = 0; i < 3; ++i)
            rotated[i].KeyAppendFast(time, float(position[i]));
    }
    for (int i = 0; i < 3; ++i) {
        rotated[i].SetValue(float(position[i]));
        curves[i]->CopyFrom(rotated[i]);
    }
    return true;
}

} // namespace nyxsdk_cm_infra

/*
 * Maps property names to the names their channels carry in a take, and value types to the names of
 * their component channels. One constant table holds the exceptions; a property that is not in it
 * passes through under its own name. Results point into static data or are the caller's own
 * string, so the caller frees nothing.
 */
#include "nyxfilesdk/animation/channel_names.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/base/text/ascii.h"

namespace nyxsdk_cm_infra
{

// clang-format off
static constexpr KSpecialChannel kSpecialChannels[] = {
    // property              channel                 layers are combined as          below "Transform"
    {"Lcl Translation",      "T",                    KFCurveNode::eLayerAdditive,       true},
    {"Lcl Rotation",         "R",                    KFCurveNode::eLayerEuler,          true},
    {"Lcl Scaling",          "S",                    KFCurveNode::eLayerMultiplicative, true},
    {"Visibility",           "Visibility",           KFCurveNode::eLayerAdditive,       false},
    {"IK Reach Translation", "IK Reach Translation", KFCurveNode::eLayerAdditive,       false},
    {"IK Reach Rotation",    "IK Reach Rotation",    KFCurveNode::eLayerAdditive,       false},
};
// clang-format on

const KSpecialChannel* FindSpecialChannel(const char* propertyName)
{
    // The match is exact, so "lcl translation" finds nothing, unlike the caseless test in
    // IsTransformGroup.
    const std::string_view name = KString::ViewOf(propertyName);
    for (const KSpecialChannel& channel : kSpecialChannels) {
        if (name == channel.mProperty)
            return &channel;
    }
    return nullptr;
}

const char* PropertyNameToChannelName(const char* propertyName)
{
    const KSpecialChannel* channel = FindSpecialChannel(propertyName);
    // For an ordinary property this is the caller's own pointer, valid only as long as the
    // argument is.
    return channel ? channel->mName : propertyName;
}

bool IsTransformGroup(const KFCurveNode& channel)
{
    // A group without children counts too, so that one still to be filled is recognized; with
    // children it needs one of the three somewhere below.
    return EqualNoCase(channel.GetName(), "Transform") && !channel.FCurveGet() &&
           (channel.GetCount() == 0 || channel.FindRecursive("T") || channel.FindRecursive("R") ||
            channel.FindRecursive("S"));
}

std::span<const char* const> GetComponentNames(ENyxType type)
{
    static constexpr const char* kVector[] = {"X", "Y", "Z", "W"};
    static constexpr const char* kMatrix[] = {"0", "1", "2", "3", "4", "5", "6", "7",
                                              "8", "9", "A", "B", "C", "D", "E", "F"};
    switch (type) {
    case eVector:
        // W is left out here; eVector4 takes the whole array.
        return {kVector, 3};
    case eVector4:
        return kVector;
    case eMatrix:
        return kMatrix;
    default:
        return {};
    }
}

} // namespace nyxsdk_cm_infra

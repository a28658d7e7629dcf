/*
 * Writes a node with its curve, channels and layers as nested field blocks and reads such blocks
 * back into a new or existing tree. ReadChannel finds or makes a child and calls ReadBlock, which
 * reads the curve, the layer settings, further channels and finally the layers and time warp. That
 * order matters, because later steps use the id, type and channel count set by earlier ones.
 * KReading carries the file, the options and the depth through this recursion.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curve_nodes/data_type.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/fileio/fields/field_file.h"

#include <cstring>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr int kMaxDepth = 200; // of channels and layers in each other; a file cannot be written with more

bool IsNamed(const KFCurveNode& node, std::string_view name) { return node.GetName() == name; }

} // namespace

// ---- Writing

bool KFCurveNode::NyxStore(KNyx* file, bool onlyDefaults, bool shortNames, bool skipUserName,
                           const char* recordName, bool withColor, bool olderKeyVersion)
{
    const char* name = GetName();
    for (const char* letter : {"T", "R", "S"}) {
        // The test for a data type keeps a node without one from matching a missing transform
        // type.
        if (shortNames && GetDataType() && GetDataType() == GetTransformType(letter))
            name = letter;
    }
    file->FieldWriteBegin(recordName);
    file->FieldWriteC(name);
    file->FieldWriteBlockBegin();
    // The field is left out when both names agree; reading sets both to the channel name first and
    // then lets a stored UserName replace the second.
    if (!skipUserName && std::strcmp(GetTimeWarpName(), GetName()) != 0)
        file->FieldWriteC("UserName", GetTimeWarpName());
    if (int number; KFCurve_FindNickNumberFromTW(number, mTimeWarp))
        file->FieldWriteI("TimeWarpID", number);
    if (mCurve)
        mCurve->NyxStore(file, onlyDefaults, withColor, olderKeyVersion);
    for (KFCurveNode* child : mChildren)
        child->NyxStore(file, onlyDefaults, shortNames, skipUserName, "Channel", withColor, olderKeyVersion);
    if (mLayerId != 0)
        file->FieldWriteI("LayerID", mLayerId);
    if (mLayerType != eLayerUntyped)
        file->FieldWriteI("LayerType", mLayerType);
    // Each layer writes its successor inside its own block, so a chain of three layers is nested
    // three deep. Colors are left out for layers, and ReadLayer does not ask for them either.
    if (mLayer && !onlyDefaults)
        mLayer->NyxStore(file, false, shortNames, skipUserName, "LayerChannel", false, olderKeyVersion);
    file->FieldWriteBlockEnd();
    file->FieldWriteEnd();
    return true;
}

// ---- Reading

struct KFCurveNode::KReading
{
    KNyx& mFile;
    bool mOnlyDefaults;
    bool mCreate; // channels that the tree lacks
    bool mWithColor;
    // ReadChannel and ReadLayer raise this in their own copy of the struct, so siblings start from
    // the same depth.
    int mDepth = 0;
};

KFCurveNode* KFCurveNodeCreate(KNyx* file, KFCurveNode* parent, bool onlyDefaults, bool create,
                               bool withColor)
{
    // Without a parent there is nothing to search, so with create off the channels are passed over
    // and the result is null.
    return KFCurveNode::ReadChannel({*file, onlyDefaults, create, withColor}, parent);
}

KFCurveNode* KFCurveNodeCreate(KNyx* file, bool onlyDefaults, bool withColor)
{
    return KFCurveNodeCreate(file, nullptr, onlyDefaults, true, withColor);
}

KFCurveNode* KFCurveNodeLayerCreate(KNyx* file, KFCurveNode* node, bool onlyDefaults)
{
    return node->ReadLayer({*file, onlyDefaults, true, false});
}

bool KFCurveNode::NyxRetrieve(KNyx* file, bool onlyDefaults, bool create, bool withColor)
{
    if (!file->FieldReadBegin("Channel"))
        return false;
    // Both names are set before ReadBlock, which may then replace the time warp name from
    // UserName.
    mNames->mName = mNames->mTimeWarpName = file->FieldReadC();
    ReadBlock({*file, onlyDefaults, create, withColor});
    file->FieldReadEnd();
    return true;
}

bool KFCurveNode::NyxInternalRetrieve(KNyx* file, bool onlyDefaults, bool create, bool withColor)
{
    // The caller must already have opened the field; only the block inside it is read here.
    ReadBlock({*file, onlyDefaults, create, withColor});
    return true;
}

bool KFCurveNode::NyxTimeWarpNameRetrieve(KNyx* file)
{
    const char* name = file->FieldReadC("UserName", "");
    if (*name)
        SetTimeWarpName(name);
    return true;
}

bool KFCurveNode::NyxLayerAndTimeWarpRetrieve(KNyx* file, bool onlyDefaults, bool, bool)
{
    ReadLayerSettings(*file);
    ReadLayersAndTimeWarp({*file, onlyDefaults, true, false});
    return true;
}

/// Reads the next channel into a child of the parent, or into a new node without one.
KFCurveNode* KFCurveNode::ReadChannel(KReading reading, KFCurveNode* parent)
{
    KNyx& file = reading.mFile;
    ++reading.mDepth;
    // One call returns one node. Channels that are neither found nor created are closed unread,
    // and the loop tries the next.
    while (file.FieldReadBegin("Channel")) {
        KString name = file.FieldReadC();
        KFCurveNode* node = parent ? parent->FindStored(name) : nullptr;
        // A node with a curve of its own gets no more channels.
        if (!node && reading.mCreate && !(parent && parent->mCurve)) {
            // The new node joins its parent before its block is read, because the time warp step
            // in there looks at mParent.
            node = new KFCurveNode(name, name, nullptr, eLayerUntyped, 0);
            if (parent)
                parent->Add(node);
        }
        if (node)
            node->ReadBlock(reading);
        file.FieldReadEnd();
        if (!node)
            continue;

        // Layers share the names of their base node's channels.
        KFCurveNode* base = parent && node->mLayerId > 0 ? parent->mObjectLayer : nullptr;
        // This waits until after ReadBlock, since the layer id that decides it comes from the
        // block.
        if (KFCurveNode* channel = base ? base->Get(base->Find(name)) : nullptr; channel && channel != node) {
            node->mObjectLayer = channel;
            node->SetNameInfo(channel->mNames);
        }
        return node;
    }
    return nullptr;
}

/// The child that a stored name means.
KFCurveNode* KFCurveNode::FindStored(std::string_view name) const
{
    KDataType* type = GetTransformType(name);
    KFCurveNode* child = type ? Find(type) : nullptr;
    if (!child)
        child = Get(Find(KString(name)));
    // Some names end with a remark in parentheses, behind up to two blanks.
    if (size_t end = name.find('('); !child && end != std::string_view::npos) {
        // "X  (old)" has its parenthesis at index 3; two blanks are dropped, end becomes 1 and "X"
        // is looked up.
        for (int blanks = 0; blanks < 2 && end > 0 && name[end - 1] == ' '; ++blanks)
            --end;
        child = Get(Find(KString(name.substr(0, end))));
    }
    return child;
}

void KFCurveNode::ReadBlock(const KReading& reading)
{
    KNyx& file = reading.mFile;
    // A block nested too deeply is not entered; the node stays as it was and the caller closes the
    // field.
    if (reading.mDepth <= kMaxDepth && file.FieldReadBlockBegin()) {
        NyxTimeWarpNameRetrieve(&file);
        // An existing curve is read in place. A newly read one is taken only by a node without
        // channels, and is otherwise deleted with its unique_ptr.
        if (mCurve)
            KFCurveCreate(&file, mCurve.get(), reading.mOnlyDefaults, reading.mWithColor);
        else if (std::unique_ptr<KFCurve> curve(
                     KFCurveCreate(&file, reading.mOnlyDefaults, reading.mWithColor));
                 curve && GetCount() == 0)
            FCurveReplace(curve.release());
        // Coming before the channels, this lets SetLayerType give an existing tree its fourth
        // channel, which the stored one can then fill.
        ReadLayerSettings(file);
        while (ReadChannel(reading, this))
            ;
        ReadLayersAndTimeWarp(reading);
        file.FieldReadBlockEnd();
    }
}

void KFCurveNode::ReadLayerSettings(KNyx& file)
{
    mLayerId = file.FieldReadI("LayerID");
    SetLayerType(file.FieldReadI("LayerType"), nullptr);
}

/// Reads a layer that stands behind this node.
KFCurveNode* KFCurveNode::ReadLayer(KReading reading)
{
    KNyx& file = reading.mFile;
    if (!file.FieldReadBegin("LayerChannel"))
        return nullptr;
    auto* layer = new KFCurveNode(this);
    layer->mObjectLayer = mObjectLayer;
    // The layer's channels are created whatever the caller chose for the base node.
    reading.mCreate = true;
    reading.mWithColor = false;
    ++reading.mDepth;
    layer->ReadBlock(reading);
    file.FieldReadEnd();
    if (layer->mLayerId <= mLayerId) { // cannot be told from the base node or another layer
        delete layer;
        return nullptr;
    }
    // The layer has already read its own successors in ReadBlock, so a whole chain is linked here,
    // and the layers this node had before are deleted.
    LayerSet(layer, true);
    return layer;
}

void KFCurveNode::ReadLayersAndTimeWarp(const KReading& reading)
{
    KNyx& file = reading.mFile;
    // One call is enough, as further layers are nested in the first.
    ReadLayer(reading);
    int warpNumber = file.FieldReadI("TimeWarpID");
    if (KFCurveNode* warp = warpNumber != 0 ? KFCurve_FindTWFromNickNumber(warpNumber) : nullptr) {
        // On the base layer a time warp found at one axis goes to the parent, and so covers the
        // whole vector.
        bool isAxis = IsNamed(*this, "X") || IsNamed(*this, "Y") || IsNamed(*this, "Z");
        (isAxis && mParent && mLayerId == 0 ? mParent : this)->TimeWarpSet(warp);
    }

    // Older files lack layer types, or have wrong ones.
    struct
    {
        const char *letter, *word;
        KDataType* dataType;
        int layerType;
    } const kinds[] = {
        {"R", nullptr, KDataTypeLclRotation::DataType, GetCount() == 3 ? eLayerEuler : eLayerUntyped},
        {"T", "Translation", KDataTypeLclTranslation::DataType, eLayerAdditive},
        {"S", "Scaling", KDataTypeLclScaling::DataType, eLayerMultiplicative}};
    for (const auto& kind : kinds) {
        bool isKind = GetDataType() == kind.dataType || IsNamed(*this, kind.letter) ||
                      (kind.word && std::strstr(GetName(), kind.word));
        // A rotation without exactly three channels loses only a stored Euler type. With four
        // channels and the quaternion type it keeps that type.
        bool keepsType = kind.layerType == eLayerUntyped && mLayerType != eLayerEuler;
        if (isKind && !keepsType)
            mLayerType = kind.layerType;
    }
    if (file.ProjectGetCurrentSectionVersion() != 4000)
        return;
    // This takes back a type set by the loop above, so it must run after it. A node of the
    // translation data type named "Lcl Translation" first becomes additive; its name is not "T"
    // but contains one, so it ends untyped.
    for (const auto& kind : kinds) {
        if (GetDataType() == kind.dataType && !IsNamed(*this, kind.letter) &&
            std::strstr(GetName(), kind.letter))
            mLayerType = eLayerUntyped;
    }
}

} // namespace nyxsdk_cm_infra

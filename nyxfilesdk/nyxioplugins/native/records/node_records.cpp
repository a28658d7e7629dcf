/*
 * Writes and reads the record of a node in each layout, by a table whose rows are picked by
 * layout. Pivots and limits are kept apart from the properties, so the properties are brought up
 * to date from them before writing, and they from the properties after reading. Before version 7
 * the properties of the attribute stand among those of the node, which is why the functions for
 * properties also deal with the attribute.
 */
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>
#include <cmath>

namespace nyxsdk_cm_infra
{
namespace
{

// Both numbers meet in ReadNodeVersion: a node written with 232 comes back unmarked, while one
// written for version 5 with 194 is marked for the fix.
constexpr int kNodeVersion = 232;
constexpr int kEarlyNodeVersion = 194;

/// Older nodes may inherit scaling in another way.
void ReadNodeVersion(KRecordReader& in, const char* name, KNyxNode& node)
{
    // A missing record leaves 0, so such a node is marked too.
    int version = 0;
    in.Get(name, version);
    if (version < kNodeVersion)
        node.mNeedsInheritTypeFix = true;
}

void WriteNodeProperties(KRecordWriter& out, const char*, KNyxNode& node)
{
    node.UpdatePropertiesFromPivotsAndLimits();
    // "Hidden" switches it off as well, unless the properties say otherwise.
    if (!node.GetVisibility() && node.Show.Get() && !out.GetOriginal(node))
        node.Show.Set(true, false);
    WriteProperties(out, node, FindInsideAttribute(out, node));
    WriteObjectFlags(out, node);
}

void ReadOwnProperties(KRecordReader& in, const char*, KNyxNode& node)
{
    // In version 7 the block holds the node's properties alone. Before it, the attribute has to be
    // made from the subtype first, so that one block can fill both.
    if (in.Is(eVersion7))
        ReadProperties(in, node);
    else
        ReadInsideAttribute(in, node);
    ReadObjectFlags(in, node);
    node.UpdatePivotsAndLimitsFromProperties();
}

void WriteAttribute(KRecordWriter& out, const char*, KNyxNode& node) { WriteInsideAttribute(out, node); }

void WriteHidden(KRecordWriter& out, const char* name, KNyxNode& node)
{
    if (!node.GetVisibility())
        out.Put(name, "True");
}

// WriteHidden leaves the record out for a visible node. The text then stays empty, which isn't
// "True", and the node becomes visible. The row reads early, so the properties have the last word.
void ReadHidden(KRecordReader& in, const char* name, KNyxNode& node)
{
    KString text;
    in.Get(name, text);
    // An instance has that of its original, unless its properties tell another one.
    if (!in.mHead.original)
        node.SetVisibility(!EqualNoCase(text, "True"));
}

constexpr std::string_view kShadingLetters = "WFYTU"; // from mode 1 on

void WriteShading(KRecordWriter& out, const char* name, KNyxNode& node)
{
    // Mode 0 wraps round to the largest size_t and so gets no record. Mode 3 becomes 2, the letter
    // Y.
    const size_t letter = size_t(node.GetShadingMode()) - 1;
    if (letter < kShadingLetters.size())
        out.Put(name, kShadingLetters[letter]);
}

void ReadShading(KRecordReader& in, const char* name, KNyxNode& node)
{
    char letter = 0;
    in.Get(name, letter);
    // Y is found at 2 and gives mode 3 again. What isn't found gives npos, and adding 1 wraps it
    // round to 0.
    node.SetShadingMode(KNyxNode::EShadingMode(kShadingLetters.find(letter) + 1)); // 0 for any other
}

constexpr KWord kCullingWords[] = {{KNyxNode::eCullingOff, "CullingOff"},
                                   {KNyxNode::eCullingOnCCW, "CullingOnCCW"},
                                   {KNyxNode::eCullingOnCW, "CullingOnCW"}};

void WriteCulling(KRecordWriter& out, const char* name, KNyxNode& node)
{
    out.Put(name, GetWord(kCullingWords, node.mCullingType));
}

void ReadCulling(KRecordReader& in, const char* name, KNyxNode& node)
{
    KString word;
    in.Get(name, word);
    node.mCullingType = FindWord(kCullingWords, word);
}

// The fourth component doesn't count, since the records hold only three.
bool IsNull(const KNyxVector4& vector) { return vector[0] == 0 && vector[1] == 0 && vector[2] == 0; }

/// No property holds these. Nodes that have neither need no room for them.
template <auto Set, auto Get>
constexpr KFieldAccess<KNyxNode> TargetVector()
{
    return {[](KRecordWriter& out, const char* name, KNyxNode& node) {
                if (const KNyxVector4& vector = (node.*Get)(); !IsNull(vector))
                    out.Put(name, vector[0], vector[1], vector[2]);
            },
            [](KRecordReader& in, const char* name, KNyxNode& node) {
                KNyxVector4 vector(0, 0, 0, 0);
                // The writer leaves out a null vector, so a missing record means zero. That has to
                // be set only if the node already has another vector.
                if (in.Get(name, vector[0], vector[1], vector[2]) || !IsNull((node.*Get)()))
                    (node.*Set)(vector);
            }};
}

// Version 5

/// Only with a target, and unless it is about nothing.
template <auto Get>
void WriteEarlyTargetVector(KRecordWriter& out, const char* name, KNyxNode& node)
{
    // A vector whose largest component is 0.0000005 is left out, one with 0.00001 is written.
    // Reading asks for no target, as it shares the reader of TargetVector.
    const KNyxVector4& vector = (node.*Get)();
    if (node.GetTarget() && std::max({std::abs(vector[0]), std::abs(vector[1]), std::abs(vector[2])}) > 1e-6)
        out.Put(name, vector[0], vector[1], vector[2]);
}

template <auto Set, auto Get>
constexpr KFieldAccess<KNyxNode> EarlyTargetVector()
{
    return {WriteEarlyTargetVector<Get>, TargetVector<Set, Get>().read};
}

template <auto Set, auto Get>
constexpr KFieldAccess<KNyxNode> Target()
{
    return {[](KRecordWriter& out, const char* name, KNyxNode& node) {
                if (const KNyxNode* target = (node.*Get)())
                    out.Put(name, target);
            },
            [](KRecordReader& in, const char* name, KNyxNode& node) {
                // The id is found at once, but the target itself is looked up after the
                // connections, when nodes that stand later in the file are there too. The reader
                // and the node are captured by reference and must live until then.
                if (KString target; in.Get(name, target))
                    in.AfterConnections([&in, &node, id = in.GetNodeId(target)] {
                        (node.*Set)(KNyxCast<KNyxNode>(in.FindObject(id)));
                    });
            }};
}

void WriteBareProperties(KRecordWriter& out, const char*, KNyxNode& node)
{
    if (!HasPropertyBlock(out, node))
        return;
    node.UpdatePropertiesFromPivotsAndLimits();
    WriteProperties(out, node, FindInsideAttribute(out, node));
}

/// The attribute has taken its own block of that name. Early models have one when they lie in a host's file.
void ReadBareProperties(KRecordReader& in, const char*, KNyxNode& node)
{
    // The values in the file may bring an index of their own, so the present one is kept and put
    // back.
    const int index = node.GetDefaultNodeAttributeIndex();
    if (!ReadBareValues(in, node, node.GetNodeAttribute()))
        return;
    node.DefaultAttributeIndex.Set(index);
    // In eEarly5 the block takes back the mark that ReadNodeVersion has set; in eLater5 the mark
    // stays as it is.
    node.mNeedsInheritTypeFix &= !in.Is(eEarly5); // old programs wrote no such block
    node.UpdatePivotsAndLimitsFromProperties();
}

// clang-format off
constexpr KField<KNyxNode> kNodeFields[] = {
    {"Version",            Constant<kNodeVersion>(), 0, kSince6},
    {"Version",            Constant<kEarlyNodeVersion>(), 0, kVersion5},
    {"Version",            {nullptr, ReadNodeVersion}},
    {kProperties,          {WriteNodeProperties, ReadOwnProperties}, 0, kSince6},
    {"Type",               {nullptr, ReadEarlyAttribute}, 0, kVersion5},
    {"MultiLayer",         ValueOr<true, &KNyxNode::SetMultiLayer, &KNyxNode::GetMultiLayer>()},
    {"MultiTake",          ValueOr<KNyxNode::eMultiTakeOff, &KNyxNode::SetMultiTakeMode, &KNyxNode::GetMultiTakeMode>()},
    {"Hidden",             {WriteHidden, ReadHidden}, eReadEarly},
    {"Shading",            {WriteShading, ReadShading}},
    {"Culling",            {WriteCulling, ReadCulling}},
    {"PostTargetRotation", TargetVector<&KNyxNode::SetPostTargetRotation, &KNyxNode::GetPostTargetRotation>(), 0, kSince6},
    {"UpTargetRotation",   TargetVector<&KNyxNode::SetTargetUpVector, &KNyxNode::GetTargetUpVector>(), 0, kSince6},
    {"NodeAttributeName",  {WriteAttribute}, 0, eVersion6}, // is read with the properties
    {"Limits",             {WriteLimits, ReadLimits}, 0, eEarly5},
    {"LookAtModel",        Target<&KNyxNode::SetTarget, &KNyxNode::GetTarget>(), 0, eEarly5},
    {"PostTargetRotation", EarlyTargetVector<&KNyxNode::SetPostTargetRotation, &KNyxNode::GetPostTargetRotation>(), 0, kVersion5},
    {"UpTargetRotation",   EarlyTargetVector<&KNyxNode::SetTargetUpVector, &KNyxNode::GetTargetUpVector>(), 0, kVersion5},
    {"UpVectorModel",      Target<&KNyxNode::SetTargetUp, &KNyxNode::GetTargetUp>(), 0, eEarly5},
    {"Animated",           {WriteAnimatedProperties}, 0, eEarly5},
    {"Type",               {WriteEarlyAttribute}, 0, eEarly5},
    {"Properties",         {WriteBareProperties, ReadBareProperties}, 0, kVersion5},
    {"Channel",            {nullptr, ReadChannels}, 0, kVersion5}, // the switcher is written without
};
// clang-format on

} // namespace

// GetClassRecord recognises nodes by the address of this body.
constinit const KRecordBody kNodeBody = BodyOf<kNodeFields>();

// Goes past the table and puts a fixed choice of records in a fixed order. Version, Hidden and
// Shading are constants, whatever the node has; the others take their values from the node.
void WriteProducerNode(KRecordWriter& out, KNyxNode& node)
{
    out.Put("Version", kEarlyNodeVersion);
    out.Put("MultiLayer", node.GetMultiLayer());
    out.Put("MultiTake", node.GetMultiTakeMode());
    out.Put("Hidden", "True");
    out.Put("Shading", 'W');
    WriteCulling(out, "Culling", node);
    WriteLimits(out, "Limits", node);
    WriteBareProperties(out, nullptr, node);
    WriteAnimatedProperties(out, nullptr, node);
}

} // namespace nyxsdk_cm_infra

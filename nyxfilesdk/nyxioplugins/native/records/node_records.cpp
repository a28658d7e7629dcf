#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{
namespace
{

constexpr int kNodeVersion = 232;

/// Older nodes may inherit scaling in another way.
void ReadNodeVersion(KRecordReader& in, const char* name, KNyxNode& node)
{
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

void ReadHidden(KRecordReader& in, const char* name, KNyxNode& node)
{
    KString text;
    in.Get(name, text);
    const bool isVisible = !EqualNoCase(text, "True");
    // The properties of an instance leave out what its original has, a visibility of 0.5 for one.
    if (!in.mHead.original)
        node.SetVisibility(isVisible);
    else if (isVisible != node.GetVisibility())
        node.SetDefaultVisibility(isVisible);
}

constexpr std::string_view kShadingLetters = "WFYTU"; // from mode 1 on

void WriteShading(KRecordWriter& out, const char* name, KNyxNode& node)
{
    const size_t letter = size_t(node.GetShadingMode()) - 1;
    if (letter < kShadingLetters.size())
        out.Put(name, kShadingLetters[letter]);
}

void ReadShading(KRecordReader& in, const char* name, KNyxNode& node)
{
    char letter = 0;
    in.Get(name, letter);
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
                if (in.Get(name, vector[0], vector[1], vector[2]) || !IsNull((node.*Get)()))
                    (node.*Set)(vector);
            }};
}

// clang-format off
constexpr KField<KNyxNode> kNodeFields[] = {
    {"Version",            Constant<kNodeVersion>()},
    {"Version",            {nullptr, ReadNodeVersion}},
    {kProperties,          {WriteNodeProperties, ReadOwnProperties}},
    {"MultiLayer",         ValueOr<true, &KNyxNode::SetMultiLayer, &KNyxNode::GetMultiLayer>()},
    {"MultiTake",          ValueOr<KNyxNode::eMultiTakeOff, &KNyxNode::SetMultiTakeMode, &KNyxNode::GetMultiTakeMode>()},
    {"Hidden",             {WriteHidden, ReadHidden}, eReadEarly},
    {"Shading",            {WriteShading, ReadShading}},
    {"Culling",            {WriteCulling, ReadCulling}},
    {"PostTargetRotation", TargetVector<&KNyxNode::SetPostTargetRotation, &KNyxNode::GetPostTargetRotation>()},
    {"UpTargetRotation",   TargetVector<&KNyxNode::SetTargetUpVector, &KNyxNode::GetTargetUpVector>()},
    {"NodeAttributeName",  {WriteAttribute}, 0, kBefore7}, // is read with the properties
};
// clang-format on

} // namespace

constinit const KRecordBody kNodeBody = BodyOf<kNodeFields>();

} // namespace nyxsdk_cm_infra

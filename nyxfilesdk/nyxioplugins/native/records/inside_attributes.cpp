/*
 * Handles node attributes that are stored inside the record of their node, as in files before
 * version 7. For writing, FindInsideAttribute decides whether an attribute goes there, and
 * WriteInsideAttribute puts its body and names into the open record. For reading,
 * ReadInsideAttribute takes an attribute that is known by its name, or has ReadNewAttribute make
 * one under a head of its own. During the body of an attribute, mInside tells which node and
 * attribute belong together, and it is cleared afterwards.
 */
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"

#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/nyxioplugins/native/reading/object_creation.h"
#include "nyxfilesdk/nyxioplugins/native/reading/property_templates.h"
#include "nyxfilesdk/nyxioplugins/native/reading/references.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// What is kept when the settings ask for no models.
bool IsAlwaysWritten(const KNyxNodeAttribute& attribute)
{
    using enum KNyxNodeAttribute::EAttributeType;
    const auto type = attribute.GetAttributeType();
    return type == eNull || type == eMarker || type == eSkeleton || type == eCamera || type == eLight ||
           type == eLodGroup;
}

/// The programs that made producer cameras kept where they stand in the records alone.
void CorrectProducerCamera(KRecordReader& in, KNyxCamera& camera)
{
    // Starts from the value of the property, so a field that is missing from the record gives that
    // value back and counts as no difference.
    auto getAgain = [&](const char* name, const KVectorProperty& property) {
        auto value = property.Get();
        if (in.GetFile().FieldReadBegin(name, 0)) {
            in.Next(value);
            in.GetFile().FieldReadEnd();
        }
        return value;
    };
    const auto position = getAgain("Position", camera.Position), given = camera.Position.Get();
    // Tolerates small differences: 10 against 10.0000005 is the same, 10 against 10.1 is not. Up
    // and LookAt are taken from the record only when the position differs.
    auto differs = [&](int i) { return std::abs(position[i] - given[i]) > 1e-6; };
    if (differs(0) || differs(1) || differs(2)) {
        camera.Position.Set(position);
        camera.UpVector.Set(getAgain("Up", camera.UpVector));
        camera.InterestPosition.Set(getAgain("LookAt", camera.InterestPosition));
    }
}

/// The head is that of the attribute. Null when its class makes none.
KNyxNodeAttribute* ReadNewAttribute(KRecordReader& in, KNyxNode& node, const KObjectKind& kind)
{
    KNyxObject* object = CreateObject(in, kind.type, &kind);
    // CreateObject may hand back the original itself. That one is not owned, so it is neither
    // destroyed nor read here. A new object is destroyed on any return before the release below.
    KNyxObjectPtr<KNyxObject> owner(object != in.mHead.original ? object : nullptr);
    auto* attribute = KNyxCast<KNyxNodeAttribute>(object);
    if (!attribute || !owner)
        return attribute;
    // Comes before the body, so that values in the record replace those of the template.
    if (in.mTemplates)
        in.mTemplates->ApplyTo(*attribute);
    in.mInside = {&node, attribute};
    ReadBody(in, &kind, *attribute);
    in.mInside = {};
    if (auto* camera = KNyxCast<KNyxCamera>(attribute);
        camera && KNyxGlobalCameraSettings::IsProducerName(node.GetName()))
        CorrectProducerCamera(in, *camera);
    in.AddObject(in.mHead.id, *attribute);
    if (in.mHead.document)
        in.mHead.document->ConnectSrcObject(attribute);
    if (in.mHead.document && !attribute->GetDocument())
        return nullptr; // there was no memory
    owner.release();
    return attribute;
}

} // namespace

// Tries NodeAttribute before Geometry and passes over kinds that are not marked with eInModel.
// Null when neither has one.
const KObjectKind* FindInsideKind(const char* subtype, ELayout layout)
{
    for (const char* type : {"NodeAttribute", "Geometry"}) {
        if (const KObjectKind* kind = FindObjectKind(type, subtype, layout); kind && kind->flags & eInModel)
            return kind;
    }
    return nullptr;
}

KNyxNodeAttribute* FindInsideAttribute(KRecordWriter& out, const KNyxNode& node)
{
    KNyxNodeAttribute* attribute = out.Is(eVersion7) ? nullptr : node.GetNodeAttribute();
    const KObjectKind* kind = attribute ? out.FindKind(*attribute) : nullptr;
    // The last condition makes the same search as the reading side, so an attribute goes inside
    // only if its subtype would be found again.
    const bool isInside = kind && kind->flags & eInModel && !IsRootNode(node, &out.GetDocument()) &&
                          FindInsideKind(GetSubtype(*attribute, kind), out.GetLayout());
    return isInside ? attribute : nullptr;
}

KNyxNode* FindHoldingNode(KRecordWriter& out, const KNyxObject& object)
{
    if (out.Is(eVersion7) || !object.Is(KNyxNodeAttribute::ClassId))
        return nullptr;
    for (int i = 0; auto* node = object.GetDstObject<KNyxNode>(i); ++i) {
        // An attribute can be shared by several nodes. The first one that lies in the document and
        // would hold it is the answer.
        if (FindInsideAttribute(out, *node) == &object && LiesIn(*node, out.GetDocument()))
            return node;
    }
    return nullptr;
}

bool BelongsToAttribute(const KNyxObject& source, const KNyxObject& attribute)
{
    return source.Is(KNyxDeformer::ClassId) || source.Is(KNyxGeometryWeightedMap::ClassId) ||
           (source.Is(KNyxTexture::ClassId) &&
            (attribute.Is(KNyxLight::ClassId) || attribute.Is(KNyxCamera::ClassId)));
}

void WriteInsideAttribute(KRecordWriter& out, KNyxNode& node)
{
    KNyxNodeAttribute* attribute = FindInsideAttribute(out, node);
    // Two cases end as "Null": a node without any attribute, and an inside attribute that the
    // settings leave out. An attribute that does not belong inside writes nothing at all.
    if (!node.GetNodeAttribute() || (attribute && !IsAlwaysWritten(*attribute) && !out.mOptions.model))
        return out.Put("TypeFlags", "Null");
    if (!attribute)
        return;
    out.BeginObject(*attribute, "Model");
    out.mInside = {&node, attribute};
    WriteBody(out, *attribute, out.FindKind(*attribute));
    out.mInside = {};
    WriteAttributeNames(out, *attribute);
}

void WriteAttributeNames(KRecordWriter& out, const KNyxObject& attribute)
{
    out.Put("NodeAttributeName", &attribute);
    if (const KString* originalName = out.FindOriginalName(attribute))
        out.Put("NodeAttributeRefTo", *originalName);
}

void ReadInsideAttribute(KRecordReader& in, KNyxNode& node)
{
    KString name, originalName;
    in.Get("NodeAttributeName", name);
    in.Get("NodeAttributeRefTo", originalName);
    // Nodes can share an attribute by naming the same one. If it has been read already, it is only
    // attached to this node.
    const long long id = in.GetId(name);
    KNyxObject* const known = in.FindObject(id);
    auto* attribute = KNyxCast<KNyxNodeAttribute>(known);

    KString subtype = in.mHead.subtype;
    // Without a subtype, the name "Camera Switcher" decides for that kind, and everything else is
    // taken for a mesh.
    if (subtype.IsEmpty())
        subtype = in.mHead.name == "Camera Switcher" ? "CameraSwitcher" : "Mesh";
    if (const KObjectKind* kind = attribute ? nullptr : FindInsideKind(subtype, in.GetLayout())) {
        // If the id belongs to an object that is no attribute, a new one is made, so that the two
        // do not collide.
        KObjectHead head = {known ? in.MakeId() : id,
                            DecodeStoredName(name, KNyxNodeAttribute::ClassId),
                            subtype,
                            in.mReferences ? in.mReferences->Find(in, originalName) : nullptr,
                            in.mHead.document,
                            originalName};
        // The functions below read from mHead, so the attribute takes the place of the node there
        // for a while. The second swap must follow, as the properties of the node are read next.
        std::swap(in.mHead, head);
        attribute = ReadNewAttribute(in, node, *kind);
        std::swap(in.mHead, head);
    }
    ReadNodeProperties(in, node, attribute); // unless a new attribute has read them
    // Without an attribute, the node keeps the one that it has.
    if (attribute)
        node.SetNodeAttribute(attribute);
}

} // namespace nyxsdk_cm_infra

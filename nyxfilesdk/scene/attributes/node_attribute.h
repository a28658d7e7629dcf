#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;

/// Base of the objects that make a node a camera, a light, a skeleton joint, a mesh and so on. An attribute
/// belongs to the nodes that it is connected into; several may share it.
class NYXSDK_API KNyxNodeAttribute : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(KNyxNodeAttribute, KNyxTakeNodeContainer)

public:
    enum EAttributeType {
        eUnidentified,
        eNull,
        eMarker,
        eSkeleton,
        eMesh,
        eNurb,
        ePatch,
        eCamera,
        eCameraSwitcher,
        eLight,
        eOpticalReference,
        eOpticalMarker, // no class has it: an optical marker is a marker
        eNurbsCurve,
        eTrimNurbsSurface,
        eBoundary,
        eNurbsSurface,
        eShape,
        eLodGroup,
        eSubdiv,
    };

    /// The colour that programs show the attribute in.
    KNyxTypedProperty<nyxVectorTemplate3<double>> Color;
    static constexpr const char* sColor = "Color";
    static constexpr nyxVectorTemplate3<double> sDefaultColor{0.8, 0.8, 0.8};

    /// Alpha is not kept.
    void SetColor(const KNyxColor& color);
    KNyxColor GetColor() const;

    /// The node that has the attribute; of several, the node that was connected last. Null for none.
    KNyxNode* GetNode() const { return mNode; }

    virtual EAttributeType GetAttributeType() const { return eUnidentified; }
    // Called as nodes come and go.
    virtual void SetNode(KNyxNode& node) { mNode = &node; }
    virtual void UnsetNode() { mNode = nullptr; }

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    bool ConnecNotify(const KNyxConnectEvent& event) override;
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

protected:
    KNyxNodeAttribute& operator=(const KNyxNodeAttribute& other);
    bool ConstructProperties(bool forceSet) override;

private:
    KNyxNode* mNode = nullptr;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/scene/attributes/node_attribute.h"

namespace nyxsdk_cm_infra
{

/// Makes a node a joint of a skeleton. It remembers which settings were ever made, so that files leave out
/// the others.
class NYXSDK_API KNyxSkeleton : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxSkeleton, KNyxNodeAttribute)

public:
    enum ESkeletonType : int {
        eRoot,
        eLimb,     // a segment with a length
        eLimbNode, // a joint with a size
        eEffector,
    };

    KNumberProperty Size;
    static constexpr const char* sSize = "Size";
    static constexpr double sDefaultSize = 100;
    KNumberProperty LimbLength;
    static constexpr const char* sLimbLength = "LimbLength";
    static constexpr double sDefaultLimbLength = 1;

    /// Makes the joint a root with all defaults and no setting made.
    void Reset();

    void SetSkeletonType(ESkeletonType type);
    ESkeletonType GetSkeletonType() const { return mSettings.type; }
    bool GetSkeletonTypeIsSet() const { return mSettings.isTypeSet; }
    ESkeletonType GetSkeletonTypeDefaultValue() const { return eRoot; }

    /// False, with nothing changed, unless the joint is a limb.
    bool SetLimbLength(double length);
    double GetLimbLength() const { return LimbLength.Get(); }
    bool GetLimbLengthIsSet() const { return mSettings.isLengthSet; }
    double GetLimbLengthDefaultValue() const { return sDefaultLimbLength; }

    /// Returns true.
    bool SetLimbNodeSize(double size);
    double GetLimbNodeSize() const { return Size.Get(); }
    bool GetLimbNodeSizeIsSet() const { return mSettings.isSizeSet; }
    double GetLimbNodeSizeDefaultValue() const { return sDefaultSize; }

    /// False, with nothing changed, unless the joint is a limb or a limb node. The others' colour is not
    /// saved.
    bool SetLimbNodeColor(const KNyxColor& color);
    KNyxColor GetLimbNodeColor() const { return GetColor(); }
    bool GetLimbNodeColorIsSet() const { return mSettings.isColorSet; }
    KNyxColor GetLimbNodeColorDefaultValue() const;

    KNyxSkeleton& operator=(const KNyxSkeleton& other);
    /// Clones have no name.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    EAttributeType GetAttributeType() const override { return eSkeleton; }
    /// An effector calls itself a root.
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

protected:
    void Construct(const KNyxObject* from) override;
    bool ConstructProperties(bool forceSet) override;

private:
    struct KSettings
    {
        ESkeletonType type = eRoot;
        bool isTypeSet = false;
        bool isLengthSet = false;
        bool isSizeSet = false;
        bool isColorSet = false;
    };

    bool HasColor() const { return GetSkeletonType() == eLimb || GetSkeletonType() == eLimbNode; }

    KSettings mSettings;
};

} // namespace nyxsdk_cm_infra

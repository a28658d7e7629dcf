#pragma once

#include "nyxfilesdk/math/vector.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"

namespace nyxsdk_cm_infra
{

/// Makes a node a marker: of a place, of an optical capture or of what moves a character.
class NYXSDK_API KNyxMarker : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxMarker, KNyxNodeAttribute)

public:
    enum EType : int { eStandard, eOptical, eEffectorFK, eEffectorIK };
    enum ELook : int { eCube, eHardCross, eLightCross, eSphere };

    KNyxTypedProperty<ELook> Look;
    static constexpr const char* sLook = "Look";
    static constexpr ELook sDefaultLook = eCube;
    KNumberProperty Size;
    static constexpr const char* sSize = "Size";
    static constexpr double sDefaultSize = 100;
    KBoolProperty ShowLabel;
    static constexpr const char* sShowLabel = "ShowLabel";
    static constexpr bool sDefaultShowLabel = false;
    KVectorProperty IKPivot;
    static constexpr const char* sIKPivot = "IKPivot";
    static constexpr nyxVectorTemplate3<double> sDefaultIKPivot{};

    /// Gives all but the type's own properties their defaults back. The marker becomes a standard one that is
    /// red.
    void Reset();

    /// Replaces the properties that only markers of the old type have by those of the new one.
    void SetType(EType type);
    EType GetType() const { return mType; }

    void SetLook(ELook look) { Look.Set(look); }
    ELook GetLook() const { return Look.Get(); }
    void SetSize(double size) { Size.Set(size); }
    double GetSize() const { return Size.Get(); }
    void SetShowLabel(bool on) { ShowLabel.Set(on); }
    bool GetShowLabel() const { return ShowLabel.Get(); }
    void SetIKPivot(const KNyxVector4& pivot);
    KNyxVector4 GetIKPivot() const { return IKPivot.Get(); }
    void SetDefaultColor(const KNyxColor& color) { SetColor(color); }
    /// Returns the given colour.
    KNyxColor& GetDefaultColor(KNyxColor& color) const { return color = GetColor(); }

    // ---- Properties of some types. The others give 0 and take nothing.

    void SetDefaultOcclusion(double occlusion);
    double GetDefaultOcclusion() const;
    void SetDefaultIKReachTranslation(double reach);
    double GetDefaultIKReachTranslation() const;
    void SetDefaultIKReachRotation(double reach);
    double GetDefaultIKReachRotation() const;

    // Null when there is no such property. The next of these calls changes what the pointer leads to.
    KNyxProperty* GetOcclusion();
    KNyxProperty* GetIKReachTranslation();
    KNyxProperty* GetIKReachRotation();

    KNyxMarker& operator=(const KNyxMarker& other);
    /// Copies have no name.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    EAttributeType GetAttributeType() const override { return eMarker; }
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override { return {"Marker"}; }

protected:
    void Construct(const KNyxObject* from) override;
    bool ConstructProperties(bool forceSet) override;

private:
    /// Invalid unless markers of this type have the property.
    KNyxProperty FindOwnProperty(const char* name) const;
    KNyxProperty* Find(const char* name);

    EType mType = eStandard;
    KNyxProperty mFound;
};

} // namespace nyxsdk_cm_infra

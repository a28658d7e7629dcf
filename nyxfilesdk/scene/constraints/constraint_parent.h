#pragma once

#include "nyxfilesdk/scene/constraints/constraint.h"

namespace nyxsdk_cm_infra
{

/// Moves an object with its sources, as if it were their child. It keeps an offset from each of them.
class NYXSDK_API KNyxConstraintParent : public KNyxSourceConstraint
{
    NYX_OBJECT_CLASS(KNyxConstraintParent, KNyxSourceConstraint)

public:
    KBoolProperty AffectTranslationX, AffectTranslationY, AffectTranslationZ;
    KBoolProperty AffectRotationX, AffectRotationY, AffectRotationZ;
    KBoolProperty AffectScalingX, AffectScalingY, AffectScalingZ;

    void SetAffectTranslationX(bool affect) { AffectTranslationX.Set(affect); }
    bool GetAffectTranslationX() const { return AffectTranslationX.Get(); }
    void SetAffectTranslationY(bool affect) { AffectTranslationY.Set(affect); }
    bool GetAffectTranslationY() const { return AffectTranslationY.Get(); }
    void SetAffectTranslationZ(bool affect) { AffectTranslationZ.Set(affect); }
    bool GetAffectTranslationZ() const { return AffectTranslationZ.Get(); }
    void SetAffectRotationX(bool affect) { AffectRotationX.Set(affect); }
    bool GetAffectRotationX() const { return AffectRotationX.Get(); }
    void SetAffectRotationY(bool affect) { AffectRotationY.Set(affect); }
    bool GetAffectRotationY() const { return AffectRotationY.Get(); }
    void SetAffectRotationZ(bool affect) { AffectRotationZ.Set(affect); }
    bool GetAffectRotationZ() const { return AffectRotationZ.Get(); }

    /// Also sets both offsets from the source back to 0.
    void AddConstraintSource(KNyxObject* source, double weight);

    // Nothing is set for an object that was never a source; its offsets are 0. The fourth component is not
    // kept; the getters return 1.
    void SetTranslationOffset(KNyxObject* source, KNyxVector4 offset);
    KNyxVector4 GetTranslationOffset(KNyxObject* source) const;
    virtual void SetRotationOffset(KNyxObject* source, KNyxVector4 offset);
    KNyxVector4 GetRotationOffset(KNyxObject* source) const;

    EConstraintType GetConstraintType() const override { return eParent; }

protected:
    bool ConstructProperties(bool forceSet) override;

private:
    void SetVectorOf(KNyxObject* source, const char* suffix, const KNyxVector4& value);
    KNyxVector4 GetVectorOf(const KNyxObject* source, const char* suffix) const;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/scene/constraints/constraint.h"

namespace nyxsdk_cm_infra
{

/// Base of the constraints that drive one part of an object's transform. The manager knows no such class.
class NYXSDK_API KNyxChannelConstraint : public KNyxSourceConstraint
{
public:
    KBoolProperty AffectX, AffectY, AffectZ;
    KVectorProperty Offset;

    void SetAffectX(bool affect) { AffectX.Set(affect); }
    bool GetAffectX() const { return AffectX.Get(); }
    void SetAffectY(bool affect) { AffectY.Set(affect); }
    bool GetAffectY() const { return AffectY.Get(); }
    void SetAffectZ(bool affect) { AffectZ.Set(affect); }
    bool GetAffectZ() const { return AffectZ.Get(); }

    void SetOffset(KNyxVector4 offset) override { Offset.Set({offset[0], offset[1], offset[2]}); }
    /// The fourth component is 0.
    KNyxVector4 GetOffset() const;

protected:
    using KNyxSourceConstraint::KNyxSourceConstraint;

private:
    static void ClassId(); // hidden: no object can tell that it is one, so casts and searches don't compile
};

/// Puts an object where its sources are.
class NYXSDK_API KNyxConstraintPosition : public KNyxChannelConstraint
{
    NYX_OBJECT_CLASS(KNyxConstraintPosition, KNyxChannelConstraint)

public:
    /// True for any object. Its weight is kept for the case that it comes back.
    bool RemoveConstraintSource(KNyxObject* source);

    EConstraintType GetConstraintType() const override { return ePosition; }

protected:
    bool ConstructProperties(bool forceSet) override;
};

/// Turns an object as its sources are turned.
class NYXSDK_API KNyxConstraintRotation : public KNyxChannelConstraint
{
    NYX_OBJECT_CLASS(KNyxConstraintRotation, KNyxChannelConstraint)

public:
    EConstraintType GetConstraintType() const override { return eRotation; }

protected:
    bool ConstructProperties(bool forceSet) override;
};

/// Scales an object as its sources are scaled. A new one has the offset (0, 0, 0) as well.
class NYXSDK_API KNyxConstraintScale : public KNyxChannelConstraint
{
    NYX_OBJECT_CLASS(KNyxConstraintScale, KNyxChannelConstraint)

public:
    EConstraintType GetConstraintType() const override { return eScale; }

protected:
    bool ConstructProperties(bool forceSet) override;
};

/// Turns an object towards its sources.
class NYXSDK_API KNyxConstraintAim : public KNyxChannelConstraint
{
    NYX_OBJECT_CLASS(KNyxConstraintAim, KNyxChannelConstraint)

public:
    /// How the direction is found that counts as up. The values are those of the host.
    enum EAimConstraintWoldUpType : int {};

    KNyxProperty WorldUpObject; // the object is its source
    KNyxTypedProperty<EAimConstraintWoldUpType> WorldUpType;
    KVectorProperty WorldUpVector;
    KVectorProperty UpVector, AimVector; // of the constrained object

    /// Null changes nothing.
    void SetWorldUpObject(KNyxObject* object);
    KNyxObject* GetWorldUpObject() const { return WorldUpObject.GetSrcObject(); }
    void SetWorldUpType(EAimConstraintWoldUpType type) { WorldUpType.Set(type); }
    EAimConstraintWoldUpType GetWorldUpType() const { return WorldUpType.Get(); }

    // The fourth component is not kept; the getters return 1.
    void SetWorldUpVector(KNyxVector4 v) { WorldUpVector.Set({v[0], v[1], v[2]}); }
    KNyxVector4 GetWorldUpVector() const { return WorldUpVector.Get(); }
    void SetUpVector(KNyxVector4 v) { UpVector.Set({v[0], v[1], v[2]}); }
    KNyxVector4 GetUpVector() const { return UpVector.Get(); }
    void SetAimVector(KNyxVector4 v) { AimVector.Set({v[0], v[1], v[2]}); }
    KNyxVector4 GetAimVector() const { return AimVector.Get(); }

    EConstraintType GetConstraintType() const override { return eAim; }

protected:
    bool ConstructProperties(bool forceSet) override;
};

} // namespace nyxsdk_cm_infra

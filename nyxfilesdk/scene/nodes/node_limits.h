#pragma once

#include "nyxfilesdk/animation/transform_algebra.h"
#include "nyxfilesdk/math/vector.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxNode;

/// The limits of a translation, a rotation or a scaling: a view of those that a transform holds.
class NYXSDK_API KNyxLimits
{
public:
    enum ELimitedProperty : int { eTranslation, eRotation, eScaling };

    /// For null the limits get a transform of their own.
    explicit KNyxLimits(KQZTransform* transform = nullptr) : mTransform(transform) {}
    /// The copy has a transform of its own.
    KNyxLimits(const KNyxLimits& other);
    virtual ~KNyxLimits() = default;
    /// Copies the other's whole transform.
    KNyxLimits& operator=(const KNyxLimits& other);

    // A value outside the enumeration has no limits: nothing is set, and all that is read is off or zero.
    void SetLimitedProperty(ELimitedProperty property) { mLimitedProperty = property; }
    ELimitedProperty GetLimitedProperty() const { return mLimitedProperty; }

    // Which of the bounds count. They do so whether the limits are active or not.
    void SetLimitMinActive(bool x, bool y, bool z);
    void GetLimitMinActive(bool& x, bool& y, bool& z) const;
    void SetLimitMaxActive(bool x, bool y, bool z);
    void GetLimitMaxActive(bool& x, bool& y, bool& z) const;
    bool GetLimitSomethingActive() const;

    void SetLimitMin(const KNyxVector4& min);
    KNyxVector4 GetLimitMin() const;
    void SetLimitMax(const KNyxVector4& max);
    KNyxVector4 GetLimitMax() const;

private:
    friend class KNyxNodeLimits;

    const KQZTransform* GetTransform() const { return mTransform ? mTransform : mOwnTransform.get(); }
    const KQZLimit* Find() const;
    template <class Change>
    void Edit(Change change);

    KQZTransform* mTransform;                    // of a node; null for limits with one of their own
    std::unique_ptr<KQZTransform> mOwnTransform; // made by the first change
    ELimitedProperty mLimitedProperty = eTranslation;
};

/// All limits of a node.
class NYXSDK_API KNyxNodeLimits
{
public:
    /// Begins with all limits and all bounds switched off.
    KNyxNodeLimits(KNyxNode* node, KQZTransform* transform);
    KNyxNodeLimits(const KNyxNodeLimits&) = delete;
    /// Copies the other node's whole transform.
    KNyxNodeLimits& operator=(const KNyxNodeLimits& other);

    KNyxNode* GetLimitedNode() const { return mLimitedNode; }

    void SetTranslationLimitActive(bool active) { SetActive(mTranslationLimits, active); }
    bool GetTranslationLimitActive() const { return GetActive(mTranslationLimits); }
    /// Also switches the node's rotation order, pre-rotation and post-rotation.
    void SetRotationLimitActive(bool active) { SetActive(mRotationLimits, active); }
    bool GetRotationLimitActive() const { return GetActive(mRotationLimits); }
    void SetScalingLimitActive(bool active) { SetActive(mScalingLimits, active); }
    bool GetScalingLimitActive() const { return GetActive(mScalingLimits); }

    KNyxLimits mTranslationLimits;
    KNyxLimits mRotationLimits;
    KNyxLimits mScalingLimits;

private:
    static void SetActive(KNyxLimits& limits, bool active);
    static bool GetActive(const KNyxLimits& limits);

    KNyxNode* mLimitedNode;
};

} // namespace nyxsdk_cm_infra

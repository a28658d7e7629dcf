/*
 * Gives access to the limits inside a KQZTransform. A KNyxLimits is a view that picks one of three
 * limits by its property: reads go through Find and changes through Edit, which raises the edit
 * stamp. The transform is either a node's, shared by the three views in KNyxNodeLimits, or one
 * that the view makes for itself.
 */
#include "nyxfilesdk/scene/nodes/node_limits.h"

#include "nyxfilesdk/base/edit_stamp.h"

namespace nyxsdk_cm_infra
{

KNyxLimits::KNyxLimits(const KNyxLimits& other)
    : mTransform(nullptr), mLimitedProperty(other.mLimitedProperty)
{
    *this = other;
}

KNyxLimits& KNyxLimits::operator=(const KNyxLimits& other)
{
    // The whole transform is copied, with the limits of the other two properties, but this view
    // goes on showing its own property. A source that has no transform yet resets the target to
    // defaults.
    const KQZTransform* transform = other.GetTransform();
    if (mTransform) {
        *mTransform = transform ? *transform : KQZTransform();
        RaiseEditStamp();
    } else if (transform != mOwnTransform.get()) {
        mOwnTransform = transform ? std::make_unique<KQZTransform>(*transform) : nullptr;
    }
    return *this;
}

const KQZLimit* KNyxLimits::Find() const
{
    // Reads before the first change are answered from one constant default transform, so they need
    // not make one.
    static const KQZTransform unchanged;
    const KQZTransform& transform = GetTransform() ? *GetTransform() : unchanged;
    switch (mLimitedProperty) {
    case eTranslation:
        return &transform.GetTranslationLimit();
    case eRotation:
        return &transform.GetRotationLimit();
    case eScaling:
        return &transform.GetScalingLimit();
    }
    return nullptr;
}

template <class Change>
void KNyxLimits::Edit(Change change)
{
    // The transform must exist before Find is called. Otherwise Find would give the shared
    // constant, and the cast below would let the change write into it.
    if (!GetTransform())
        mOwnTransform = std::make_unique<KQZTransform>();
    // A property outside the enumeration finds no limit, so nothing changes and the stamp stays.
    if (const KQZLimit* limit = Find()) {
        change(const_cast<KQZLimit&>(*limit));
        RaiseEditStamp();
    }
}

void KNyxLimits::SetLimitMinActive(bool x, bool y, bool z)
{
    Edit([=](KQZLimit& limit) {
        limit.SetXMinEnable(x);
        limit.SetYMinEnable(y);
        limit.SetZMinEnable(z);
    });
}

void KNyxLimits::GetLimitMinActive(bool& x, bool& y, bool& z) const
{
    if (const KQZLimit* limit = Find()) {
        x = limit->GetXMinEnable();
        y = limit->GetYMinEnable();
        z = limit->GetZMinEnable();
    }
}

void KNyxLimits::SetLimitMaxActive(bool x, bool y, bool z)
{
    Edit([=](KQZLimit& limit) {
        limit.SetXMaxEnable(x);
        limit.SetYMaxEnable(y);
        limit.SetZMaxEnable(z);
    });
}

void KNyxLimits::GetLimitMaxActive(bool& x, bool& y, bool& z) const
{
    if (const KQZLimit* limit = Find()) {
        x = limit->GetXMaxEnable();
        y = limit->GetYMaxEnable();
        z = limit->GetZMaxEnable();
    }
}

bool KNyxLimits::GetLimitSomethingActive() const
{
    const KQZLimit* limit = Find();
    return limit && limit->GetSomethingEnable();
}

void KNyxLimits::SetLimitMin(const KNyxVector4& min)
{
    // Only the first three components are stored; GetLimitMin gives 0 as the fourth.
    Edit([&](KQZLimit& limit) { limit.SetMin(min[0], min[1], min[2]); });
}

KNyxVector4 KNyxLimits::GetLimitMin() const
{
    const KQZLimit* limit = Find();
    return limit ? KNyxVector4(limit->GetMin().x, limit->GetMin().y, limit->GetMin().z, 0) : KNyxVector4();
}

void KNyxLimits::SetLimitMax(const KNyxVector4& max)
{
    Edit([&](KQZLimit& limit) { limit.SetMax(max[0], max[1], max[2]); });
}

KNyxVector4 KNyxLimits::GetLimitMax() const
{
    const KQZLimit* limit = Find();
    return limit ? KNyxVector4(limit->GetMax().x, limit->GetMax().y, limit->GetMax().z, 0) : KNyxVector4();
}

KNyxNodeLimits::KNyxNodeLimits(KNyxNode* node, KQZTransform* transform)
    : mTranslationLimits(transform), mRotationLimits(transform), mScalingLimits(transform), mLimitedNode(node)
{
    // The properties must be set before the loop. All views start with translation, so the loop
    // would otherwise switch off the translation limits three times and leave the others alone.
    mRotationLimits.SetLimitedProperty(KNyxLimits::eRotation);
    mScalingLimits.SetLimitedProperty(KNyxLimits::eScaling);
    for (KNyxLimits* limits : {&mTranslationLimits, &mRotationLimits, &mScalingLimits}) {
        SetActive(*limits, false);
        limits->SetLimitMinActive(false, false, false);
        limits->SetLimitMaxActive(false, false, false);
    }
}

KNyxNodeLimits& KNyxNodeLimits::operator=(const KNyxNodeLimits& other)
{
    // Views that share one transform copy the same one three times, with the same outcome. Views
    // with transforms of their own need all three steps. The limited node does not change.
    mTranslationLimits = other.mTranslationLimits;
    mRotationLimits = other.mRotationLimits;
    mScalingLimits = other.mScalingLimits;
    return *this;
}

void KNyxNodeLimits::SetActive(KNyxLimits& limits, bool active)
{
    // This switch is separate from the bounds: those keep their values and their own switches.
    limits.Edit([=](KQZLimit& limit) { limit.SetActive(active); });
}

bool KNyxNodeLimits::GetActive(const KNyxLimits& limits)
{
    const KQZLimit* limit = limits.Find();
    return limit && limit->GetActive();
}

} // namespace nyxsdk_cm_infra

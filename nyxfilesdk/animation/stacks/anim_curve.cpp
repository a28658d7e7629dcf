/*
 * Registers the curve classes and implements cloning, the time interval and key access through the
 * general key type for KNyxAnimCurveKFCurve, which wraps a KFCurve. Keys arrive as
 * KNyxAnimCurveKey and are cast to the one kind that this curve stores, so a key of another kind
 * is refused and leaves the curve as it is.
 */
#include "nyxfilesdk/animation/stacks/anim_curve.h"

#include "nyxfilesdk/fileio/fields/field_file.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_ABSTRACT_CLASS(KNyxAnimCurve)
NYX_REGISTER_CLASS(KNyxAnimCurveKFCurve)

KNyxAnimCurve& KNyxAnimCurve::operator=(const KNyxAnimCurve& other)
{
    KNyxObject::operator=(other);
    return *this;
}

KNyxAnimCurveKFCurve& KNyxAnimCurveKFCurve::operator=(const KNyxAnimCurveKFCurve& other)
{
    KNyxAnimCurve::operator=(other);
    return *this;
}

KNyxObject* KNyxAnimCurveKFCurve::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxAnimCurveKFCurve* clone = CloneObject(*this, container, type);
    if (!clone)
        return nullptr;
    if (type == eCloneCopy)
        clone->CopyPropertiesFrom(*this);
    // Keys and extrapolation are copied for every clone type, while the properties are copied for
    // eCloneCopy alone.
    clone->mCurve.CopyFrom(mCurve);
    clone->SetPreExtrapolation(GetPreExtrapolation());
    clone->SetPreExtrapolationCount(GetPreExtrapolationCount());
    clone->SetPostExtrapolation(GetPostExtrapolation());
    clone->SetPostExtrapolationCount(GetPostExtrapolationCount());
    return clone;
}

bool KNyxAnimCurve::GetTimeInterval(KTime& start, KTime& stop) const
{
    start = stop = 0;
    return false;
}

bool KNyxAnimCurveKFCurve::GetTimeInterval(KTime& start, KTime& stop) const
{
    int count = KeyGetCount();
    // Here start and stop stay untouched, unlike in the base class, which sets both to 0.
    if (count < 2)
        return false;
    start = KeyGetTime(0);
    stop = KeyGetTime(count - 1);
    return true;
}

int KNyxAnimCurveKFCurve::KeyAdd(KTime time, const KNyxAnimCurveKey& key, int* last)
{
    auto* ownKey = dynamic_cast<const KNyxAnimCurveKFCurveKey*>(&key);
    // The type of the cast key selects the overload for KNyxAnimCurveKFCurveKey, so this is no
    // recursion.
    return ownKey ? KeyAdd(time, *ownKey, last) : -1;
}

bool KNyxAnimCurveKFCurve::KeySet(int index, const KNyxAnimCurveKey& key)
{
    auto* ownKey = dynamic_cast<const KNyxAnimCurveKFCurveKey*>(&key);
    return ownKey && mCurve.KeySet(index, ownKey->GetKey());
}

bool KNyxAnimCurveKFCurve::Retrieve(KNyx* file)
{
    return file->FieldReadBegin("Default") && mCurve.NyxInternalRetrieve(file);
}

} // namespace nyxsdk_cm_infra

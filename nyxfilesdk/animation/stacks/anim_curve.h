#pragma once

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// A key as it is handed to and from a curve object.
class NYXSDK_API KNyxAnimCurveKey
{
public:
    virtual ~KNyxAnimCurveKey() = default;
    virtual KTime GetTime() const { return mTime; }
    virtual void SetTime(const KTime& time) { mTime = time; }

private:
    KTime mTime;
};

/// A key with its whole record. A new one is cubic with automatic tangents.
class NYXSDK_API KNyxAnimCurveKFCurveKey : public KNyxAnimCurveKey
{
public:
    KNyxAnimCurveKFCurveKey() { mKey.Set(0, 0); }
    explicit KNyxAnimCurveKFCurveKey(const KFCurveKey& key) { SetKey(key); }

    const KFCurveKey& GetKey() const { return mKey; }
    void SetKey(const KFCurveKey& key)
    {
        mKey = key;
        SetTime(key.GetTime());
    }
    void SetTime(const KTime& time) override
    {
        KNyxAnimCurveKey::SetTime(time);
        mKey.SetTime(time);
    }

private:
    KFCurveKey mKey;
};

/// A curve as an object of the scene, connected into the curve node that it belongs to.
class NYXSDK_API KNyxAnimCurve : public KNyxObject
{
    NYX_ABSTRACT_OBJECT_CLASS(KNyxAnimCurve, KNyxObject)

public:
    enum EExtrapolationType { eConstant = 1, eRepetition, eMirrorRepetition, eKeepSlope };

    // Keys; see KFCurve.
    virtual void KeyClear() = 0;
    virtual int KeyGetCount() const = 0;
    /// -1 for a key of another kind than the curve's.
    virtual int KeyAdd(KTime time, const KNyxAnimCurveKey& key, int* last = nullptr) = 0;
    virtual bool KeySet(int index, const KNyxAnimCurveKey& key) = 0;
    virtual KTime KeyGetTime(int /*index*/) const { return KTIME_PLUS_INFINITY; }
    /// Does not reorder the keys.
    virtual void KeySetTime(int /*index*/, const KTime& /*time*/) {}

    using KNyxObject::Evaluate;
    virtual float Evaluate(const KTime& time, int* last = nullptr) const = 0;
    virtual float EvaluateIndex(double index) const = 0;
    /// The times of the first and the last key. A curve with fewer than two keys has no interval.
    virtual bool GetTimeInterval(KTime& start, KTime& stop) const;

    // Records in the field file
    virtual bool Store(KNyx* file) = 0;
    virtual bool Retrieve(KNyx* file) = 0;

    // How the curve goes on before and after its keys. For hosts: neither evaluated nor stored.
    void SetPreExtrapolation(EExtrapolationType type) { mPre.mType = type; }
    EExtrapolationType GetPreExtrapolation() const { return mPre.mType; }
    void SetPreExtrapolationCount(unsigned int count) { mPre.mCount = count; }
    unsigned int GetPreExtrapolationCount() const { return mPre.mCount; }
    void SetPostExtrapolation(EExtrapolationType type) { mPost.mType = type; }
    EExtrapolationType GetPostExtrapolation() const { return mPost.mType; }
    void SetPostExtrapolationCount(unsigned int count) { mPost.mCount = count; }
    unsigned int GetPostExtrapolationCount() const { return mPost.mCount; }

protected:
    /// Copies the names alone.
    KNyxAnimCurve& operator=(const KNyxAnimCurve& other);

private:
    struct KExtrapolation
    {
        EExtrapolationType mType = eConstant;
        unsigned int mCount = 0;
    };

    KExtrapolation mPre;
    KExtrapolation mPost;
};

/// The curve object that files hold: a function curve. Members that are not explained here do what those of
/// KFCurve do.
class NYXSDK_API KNyxAnimCurveKFCurve : public KNyxAnimCurve
{
    NYX_OBJECT_CLASS(KNyxAnimCurveKFCurve, KNyxAnimCurve)

public:
    void KeyClear() override { mCurve.KeyClear(); }
    int KeyGetCount() const override { return mCurve.KeyGetCount(); }
    int KeyAdd(KTime time, const KNyxAnimCurveKey& key, int* last = nullptr) override;
    bool KeySet(int index, const KNyxAnimCurveKey& key) override;
    KTime KeyGetTime(int index) const override { return mCurve.KeyGetTime(index); }
    void KeySetTime(int index, const KTime& time) override { mCurve.KeySetTime(index, time); }
    using KNyxObject::Evaluate;
    float Evaluate(const KTime& time, int* last = nullptr) const override
    {
        return mCurve.Evaluate(time, last);
    }
    float EvaluateIndex(double index) const override { return mCurve.EvaluateIndex(index); }
    bool GetTimeInterval(KTime& start, KTime& stop) const override;
    bool Store(KNyx* file) override { return mCurve.NyxStore(file); }
    bool Retrieve(KNyx* file) override;

    /// Instances and copies both get keys of their own.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

    KFCurve& GetKFCurve() { return mCurve; }
    /// Takes over keys and value.
    void CopyFrom(const KFCurve& curve) { mCurve.CopyFrom(curve); }
    int KeyAdd(KTime time, const KNyxAnimCurveKFCurveKey& key, int* last = nullptr)
    {
        return mCurve.KeyAdd(time, key.GetKey(), last);
    }
    int KeyInsert(KTime time, int* last = nullptr) { return mCurve.KeyInsert(time, last); }
    KNyxAnimCurveKFCurveKey KeyGet(int index) const { return KNyxAnimCurveKFCurveKey(mCurve.KeyGet(index)); }
    void KeySet(int index, KTime time, float value, unsigned interpolation = eInterpolationCubic)
    {
        mCurve.KeySet(index, time, value, interpolation);
    }
    void KeySet(int index, KTime time, float value, unsigned interpolation, unsigned tangentMode,
                float data0 = 0, float data1 = 0, unsigned weightMode = 0,
                float weight0 = KFCurveKey::kDefaultWeight, float weight1 = KFCurveKey::kDefaultWeight,
                float velocity0 = 0, float velocity1 = 0)
    {
        mCurve.KeySet(index, time, value, interpolation, tangentMode, data0, data1, weightMode, weight0,
                      weight1, velocity0, velocity1);
    }
    void KeySetTCB(int index, KTime time, float value, float tension = 0, float continuity = 0,
                   float bias = 0)
    {
        mCurve.KeySetTCB(index, time, value, tension, continuity, bias);
    }

    float KeyGetValue(int index) const { return mCurve.KeyGetValue(index); }
    void KeySetValue(int index, float value) { mCurve.KeySetValue(index, value); }
    void KeyIncValue(int index, float value) { mCurve.KeyIncValue(index, value); }
    void KeyMultValue(int index, float factor) { mCurve.KeyMultValue(index, factor); }
    unsigned KeyGetInterpolation(int index) const { return mCurve.KeyGetInterpolation(index); }
    void KeySetInterpolation(int index, unsigned mode) { mCurve.KeySetInterpolation(index, mode); }
    unsigned KeyGetConstantMode(int index) const { return mCurve.KeyGetConstantMode(index); }
    void KeySetConstantMode(int index, unsigned mode) { mCurve.KeySetConstantMode(index, mode); }

    unsigned KeyGetTangeantMode(int index, bool includeOverrides = false) const
    {
        return mCurve.KeyGetTangeantMode(index, includeOverrides);
    }
    void KeySetTangeantMode(int index, unsigned mode) { mCurve.KeySetTangeantMode(index, mode); }
    void KeyMultTangeant(int index, float factor) { mCurve.KeyMultTangeant(index, factor); }
    bool KeyGetBreak(int index) const { return mCurve.KeyGetBreak(index); }
    void KeySetBreak(int index, bool broken) { mCurve.KeySetBreak(index, broken); }
    void KeySetLeftDerivative(int index, float slope) { mCurve.KeySetLeftDerivative(index, slope); }
    void KeySetRightDerivative(int index, float slope) { mCurve.KeySetRightDerivative(index, slope); }
    bool KeyIsLeftTangeantWeighted(int index) const { return mCurve.KeyIsLeftTangeantWeighted(index); }
    void KeySetLeftTangeantWeight(int index, float weight, bool adjustTangent = false)
    {
        mCurve.KeySetLeftTangeantWeight(index, weight, adjustTangent);
    }
    void KeySetRightTangeantWeight(int index, float weight, bool adjustTangent = false)
    {
        mCurve.KeySetRightTangeantWeight(index, weight, adjustTangent);
    }
    float EvaluateLeftDerivative(KTime time, int* last = nullptr) const
    {
        return mCurve.EvaluateLeftDerivative(time, last);
    }
    float EvaluateRightDerivative(KTime time, int* last = nullptr) const
    {
        return mCurve.EvaluateRightDerivative(time, last);
    }

protected:
    /// Copies the names alone.
    KNyxAnimCurveKFCurve& operator=(const KNyxAnimCurveKFCurve& other);

private:
    KFCurve mCurve;
};

} // namespace nyxsdk_cm_infra

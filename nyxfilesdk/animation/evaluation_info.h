#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/base/time/time_value.h"

namespace nyxsdk_cm_infra
{

class KNyxSdkManager;

/// A time to evaluate at, with an id that tells one evaluation from the next.
class NYXSDK_API KNyxEvaluationInfo
{
public:
    static KNyxEvaluationInfo* Create(KNyxSdkManager*) { return new KNyxEvaluationInfo; }
    void Destroy() { delete this; }

    KTime GetTime() const { return mTime; }
    void SetTime(KTime time) { mTime = time; }
    int GetEvaluationId() const { return mEvaluationId; }
    void UpdateEvaluationId() { ++mEvaluationId; }

protected:
    KNyxEvaluationInfo() = default;
    ~KNyxEvaluationInfo() = default;

private:
    KTime mTime;
    int mEvaluationId = 0;
};

} // namespace nyxsdk_cm_infra

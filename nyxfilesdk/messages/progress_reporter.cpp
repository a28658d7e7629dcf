#include "nyxfilesdk/messages/progress_reporter.h"

#include <cmath>

namespace nyxsdk_cm_infra
{
namespace
{

/// A granularity that is no step changes nothing.
double RoundDown(double completeness, double granularity)
{
    return granularity > 0 ? std::floor(completeness / granularity) * granularity : completeness;
}

} // namespace

void KNyxProgressReporter::SetProgressCallback(Callback callback, void* userData)
{
    mCallback = callback;
    mUserData = userData;
}

void KNyxProgressReporter::PushOperation(const Operation& operation, double granularity,
                                         double initialCompleteness)
{
    mOperations.push_back({operation, RoundDown(initialCompleteness, granularity), granularity});
    CallProgressCallback(eBegin);
}

void KNyxProgressReporter::SetOperationCompleteness(double completeness)
{
    KOperation& current = mOperations.back();
    const double rounded = RoundDown(completeness, current.mGranularity);
    if (rounded != current.mCompleteness) {
        current.mCompleteness = rounded;
        CallProgressCallback(eUpdate);
    }
}

bool KNyxProgressReporter::PopCurrentOperation()
{
    if (mOperations.size() == 1)
        return false;
    CallProgressCallback(eEnd);
    mOperations.pop_back();
    return true;
}

void KNyxProgressReporter::GetCurrentStatus(Operation& operation, double& completeness) const
{
    operation = mOperations.back().mOperation;
    completeness = mOperations.back().mCompleteness;
}

void KNyxProgressReporter::CallProgressCallback(const Message& message) const
{
    if (mCallback)
        mCallback(message, mOperations.back().mOperation, mOperations.back().mCompleteness, mUserData);
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/api.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Tells a function how far a long task of the host has come. Imports and exports don't use it, and report no
/// progress. Operations lie within each other; each rounds its completeness down to a multiple of its
/// granularity, and only changes of the rounded value are reported.
class NYXSDK_API KNyxProgressReporter
{
public:
    enum Message : int { eBegin, eUpdate, eEnd };
    /// A number of the caller's choice.
    using Operation = int;
    using Callback = void (*)(const Message& message, const Operation& operation, double completeness,
                              void* userData);

    /// Begins with operation 0, whose granularity is 1. The text means nothing.
    explicit KNyxProgressReporter(const char* = nullptr) : mOperations{{0, 0, 1}} {}
    KNyxProgressReporter(const KNyxProgressReporter&) = delete;
    KNyxProgressReporter& operator=(const KNyxProgressReporter&) = delete;

    /// Null turns the reports off.
    void SetProgressCallback(Callback callback, void* userData);

    void PushOperation(const Operation& operation, double granularity, double initialCompleteness);
    void SetOperationCompleteness(double completeness);
    /// False when only the first operation is left.
    bool PopCurrentOperation();
    void GetCurrentStatus(Operation& operation, double& completeness) const;

protected:
    void CallProgressCallback(const Message& message) const;

private:
    struct KOperation
    {
        Operation mOperation;
        double mCompleteness;
        double mGranularity;
    };

    std::vector<KOperation> mOperations; // the last one is at work
    Callback mCallback = nullptr;
    void* mUserData = nullptr;
};

} // namespace nyxsdk_cm_infra

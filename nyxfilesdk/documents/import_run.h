#pragma once

namespace nyxsdk_cm_infra
{

/// Lives while a document is read.
class KImportRun
{
public:
    KImportRun() { ++gDepth; }
    ~KImportRun() { --gDepth; }
    KImportRun(const KImportRun&) = delete;
    KImportRun& operator=(const KImportRun&) = delete;

    static bool IsActive() { return gDepth > 0; }

private:
    static inline int gDepth = 0;
};

} // namespace nyxsdk_cm_infra

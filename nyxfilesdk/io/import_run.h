#pragma once

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// Lives while a document is read. What its file refers to is read meanwhile, and belongs to the same run.
class KImportRun
{
public:
    KImportRun() { gNumber += gDepth++ == 0; }
    ~KImportRun() { --gDepth; }
    KImportRun(const KImportRun&) = delete;
    KImportRun& operator=(const KImportRun&) = delete;

    /// Tells the runs of a thread apart. 0 between them.
    static uint64_t GetNumber() { return gDepth > 0 ? gNumber : 0; }

private:
    static inline thread_local int gDepth = 0;
    static inline thread_local uint64_t gNumber = 0;
};

} // namespace nyxsdk_cm_infra

/*
 * Answers requests to store or restore content with two flags, both true at first, so a test can
 * choose success or failure beforehand.
 */
#pragma once

#include "nyxfilesdk/objects/peripheral.h"

/// Keeps no content, only the answers to give.
struct TestPeripheral : nyxsdk_cm_infra::KNyxPeripheral
{
    using Object = nyxsdk_cm_infra::KNyxObject;
    void Reset() override {}
    bool StoreContent(Object*) override { return mStores; }
    bool RestoreContent(Object*) override { return mRestores; }
    bool CanStore(Object*) override { return mStores; }
    bool CanRestore(Object*) override { return mRestores; }

    bool mStores = true;
    bool mRestores = true;
};

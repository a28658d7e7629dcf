#pragma once

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object_meta_data.h"

#include <gtest/gtest.h>

/// The living objects of all classes.
inline int CountObjects(const nyxsdk_cm_infra::KNyxSdkManager& manager)
{
    int count = 0;
    for (auto classId = manager.GetNextNyxClass({}); classId.IsValid();
         classId = manager.GetNextNyxClass(classId))
        count += classId.GetInstanceRef();
    return count;
}

/// Gives each test a manager, and objects of the plainest class.
class ManagerTest : public testing::Test
{
protected:
    ~ManagerTest() override { mManager->Destroy(); }

    nyxsdk_cm_infra::KNyxObject* Make(const char* name)
    {
        return nyxsdk_cm_infra::KNyxObjectMetaData::Create(mManager, name);
    }

    nyxsdk_cm_infra::KNyxSdkManager* mManager = nyxsdk_cm_infra::KNyxSdkManager::Create();
};

/// The names of the objects that are connected into the object or property: "a b c".
template <class Destination>
nyxsdk_cm_infra::KString SourceNames(const Destination& destination)
{
    nyxsdk_cm_infra::KString names;
    for (int i = 0; const nyxsdk_cm_infra::KNyxObject* source = destination.GetSrcObject(i); ++i)
        names += (i ? " " : "") + nyxsdk_cm_infra::KString(source->GetName());
    return names;
}

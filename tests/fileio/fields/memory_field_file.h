/*
 * Writes a field file into memory through a callback and opens the same bytes for reading. The
 * buffer must outlive the open project, so the destructor closes first and frees afterwards.
 */
#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/fields/field_file.h"

#include <gtest/gtest.h>

/// A field file that was written into memory and is open for reading.
class KMemoryFieldFile : public nyxsdk_cm_infra::KNyx
{
public:
    template <class Write>
    KMemoryFieldFile(bool isBinary, Write write)
    {
        nyxsdk_cm_infra::KNyx writer;
        writer.ProjectCreate(nullptr, 0, nullptr, isBinary, false);
        write(writer);
        EXPECT_TRUE(writer.ProjectClose(&mBuffer, &mSize));
        EXPECT_TRUE(ProjectOpen(mBuffer, mSize, nullptr));
    }
    ~KMemoryFieldFile()
    {
        ProjectClose();
        nyxsdk_cm_infra::NyxSdkFree(mBuffer);
    }

private:
    void* mBuffer = nullptr;
    unsigned long mSize = 0;
};

#pragma once

#include "nyxfilesdk/base/text/small_text.h"
#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

/// The last failure of the object that owns the record: an id from the owner's table and a text. -1 is none.
class NYXSDK_API KError
{
public:
    KError() = default;
    /// The table belongs to the caller and must outlive the record; its entries may be null.
    KError(const char* const* table, int count) : mLastErrorID(-1), mCount(count), mTable(table) {}

    int GetErrorCount() const { return mCount; }
    /// The table's text; null for an id outside it.
    char* GetErrorString(int id) const
    {
        return id >= 0 && id < mCount ? const_cast<char*>(mTable[id]) : nullptr;
    }

    void SetLastErrorID(int id) { SetLastError(id, GetErrorString(id)); }
    void SetLastErrorString(const char* text) { mLastErrorString.Set(text); }
    void SetLastError(int id, const char* text)
    {
        mLastErrorID = id;
        mLastErrorString.Set(text);
    }
    int GetLastErrorID() const { return mLastErrorID; }
    const char* GetLastErrorString() const { return mLastErrorString.Get(); }
    void ClearLastError() { SetLastError(-1, nullptr); }

private:
    int mLastErrorID = 0;
    int mCount = 0;
    KSmallText mLastErrorString;
    const char* const* mTable = nullptr;
};

/// Writes the system's text for the calling thread's last error to standard error.
NYXSDK_API void ShowLastError(const char* name);

} // namespace nyxsdk_cm_infra

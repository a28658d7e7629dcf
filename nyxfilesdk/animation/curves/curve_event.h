#pragma once

#include "nyxfilesdk/base/api.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

/// What changed, as a set of bits. eEventKey goes with each kind of key change.
enum KFCurveEventType : int {
    eEventKey = 0x0010,
    eEventSelection = 0x0100, // the selection or the visibility of tangents; sent alone
    eEventDestroy = 0x0200,
    eEventKeyAdd = 0x0800,
    eEventKeyRemove = 0x1000,
    eEventEditValue = 0x2000,
    eEventEditTime = 0x4000,
    eEventEditOther = 0x8000, // interpolation, tangents or the curve's own settings
};

class NYXSDK_API KEventBase
{
public:
    int GetType() const { return mType; }
    void SetBreakEvent() { mBreak = true; }
    bool GetBreakEvent() const { return mBreak; }

protected:
    int mType = eEventDestroy;
    bool mBreak = false;
};

/// The changes of a curve since its callbacks last ran, merged into one record. The key indexes are -1 when
/// no key was concerned.
class NYXSDK_API KFCurveEvent : public KEventBase
{
public:
    int GetKeyIndexStart() const { return mFirst; }
    int GetKeyIndexStop() const { return mLast; }
    int GetEventCount() const { return mCount; }

    void Clear() { mType = 0, mFirst = mLast = -1, mCount = 0; }
    void Add(int type, int keyIndex) { Add(type, keyIndex, keyIndex, 1); }
    /// Adds the changes of several keys at once.
    void Add(int type, int first, int last, int count)
    {
        mType |= type;
        mCount += count;
        mFirst = mFirst == -1 ? first : std::min(mFirst, first);
        mLast = std::max(mLast, last);
    }

private:
    int mFirst = -1;
    int mLast = -1;
    int mCount = 0;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/fileio/fields/field_file.h"

namespace nyxsdk_cm_infra
{

/// Ends a record, its block or both when it goes out of scope. Of a reader it is false when there was none.
class KRecordScope
{
public:
    enum EPart { eNothing, eRecord, eBlock, eRecordWithBlock };

    KRecordScope(KNyx& file, bool isReading, EPart part) : mFile(file), mIsReading(isReading), mPart(part) {}
    KRecordScope(const KRecordScope&) = delete;
    KRecordScope& operator=(const KRecordScope&) = delete;
    ~KRecordScope();

    explicit operator bool() const { return mPart != eNothing; }

private:
    KNyx& mFile;
    bool mIsReading;
    EPart mPart;
};

inline KRecordScope::~KRecordScope()
{
    const bool hasBlock = mPart & eBlock;
    const bool hasRecord = mPart & eRecord;
    if (hasBlock)
        mIsReading ? mFile.FieldReadBlockEnd() : mFile.FieldWriteBlockEnd();
    if (hasRecord)
        mIsReading ? mFile.FieldReadEnd() : mFile.FieldWriteEnd();
}

} // namespace nyxsdk_cm_infra

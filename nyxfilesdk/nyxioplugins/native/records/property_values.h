#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

namespace nyxsdk_cm_infra
{

// What every object has, whatever its kind: its properties in one block, each in a record with its type, its
// flags and its value, and the flags of the object.

const char* GetPropertyBlockName(const KRecordWriter& out);
/// Leaves out what the object shares with the one that it was made from or with its class.
void WriteProperties(KRecordWriter& out, KNyxObject& object);
/// One record of such a block; none for a property that is not saved.
void WriteProperty(KRecordWriter& out, KNyxProperty property);
void WriteObjectFlags(KRecordWriter& out, const KNyxObject& object);

/// Properties that the object does not have are created.
void ReadProperties(KRecordReader& in, KNyxObject& object);
void ReadObjectFlags(KRecordReader& in, KNyxObject& object);

} // namespace nyxsdk_cm_infra

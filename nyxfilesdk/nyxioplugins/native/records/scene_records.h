#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

namespace nyxsdk_cm_infra
{

class KNyxDocumentInfo;
class KNyxThumbnail;

// Records that stand beside those of objects. What is null, or a thumbnail without a picture, is not written.

void WriteSceneInfo(KRecordWriter& out, KNyxDocumentInfo* info);
/// The caller owns it. Null when there is none.
KNyxDocumentInfo* ReadSceneInfo(KRecordReader& in);
/// The same from the open block of such a record.
KNyxDocumentInfo* ReadOpenSceneInfo(KRecordReader& in, const KString& type);

void WriteThumbnail(KRecordWriter& out, KNyxThumbnail* thumbnail);
/// Null without a picture.
KNyxThumbnail* ReadThumbnail(KRecordReader& in);

// Light, time line and default camera of the scene, in the block that is open.

void WriteSceneSettings(KRecordWriter& out, KNyxScene& scene);
/// What the block lacks gets its default.
void ReadSceneSettings(KRecordReader& in, KNyxScene& scene);

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

// The section "Takes", in which files before version 7 hold all keys.

namespace nyxsdk_cm_infra
{

class KNyxStreamOptionsNyxReader;

/// A scene must be under a KStackTakes until its summary is written: it gains the information and the spans
/// that its takes lack.
void WriteTakes(KRecordWriter& out);

/// Gives a scene the takes that the options have selected, once its objects are connected. It makes none of
/// them current, but turns the name of the current one into that which the take is imported under. False,
/// with an error, when the file of a take can't be opened; the other takes are read all the same.
bool ReadTakes(KRecordReader& in, const KNyxStreamOptionsNyxReader& options, KString& currentTake);

/// The property that a "Channel" of the object stands for: its own, else one of its default attribute. Not
/// valid for none.
KNyxProperty FindChannelProperty(const KNyxObject& object, const KString& channelName);

} // namespace nyxsdk_cm_infra

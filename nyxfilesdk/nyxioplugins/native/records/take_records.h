#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

#include <set>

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

/// The files of takes that have one of their own. They lie beside that of the scene, whatever it calls them.
class KTakeFiles
{
public:
    /// False when there is none, or when it was opened for another take before.
    bool Open(KRecordReader& in, const KString& name, KNyx& file);
    bool WasOpenedBefore() const { return mWasOpenedBefore; }

private:
    std::set<std::pair<uint64_t, uint64_t>> mOpened; // devices and indices
    bool mWasOpenedBefore = false;
};

} // namespace nyxsdk_cm_infra

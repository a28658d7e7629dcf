#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

#include <set>

// The section "Takes", in which files before version 7 hold all keys. import_options.cpp reads take infos.

namespace nyxsdk_cm_infra
{

class KNyxStreamOptionsNyxReader;

/// Also gives the document the take infos that it lacks. The end of a KStacksAsTakes takes them away again.
void WriteTakes(KRecordWriter& out);

/// Reads the takes that the options select, once the objects of the scene are connected. It makes no take
/// current, but changes the current take's name to the name that this take is imported under. False, with an
/// error, when the file of a take can't be opened; the other takes are read all the same.
bool ReadTakes(KRecordReader& in, const KNyxStreamOptionsNyxReader& options, KString& currentTake);

/// Opens the files of takes that have a file of their own. It must lie in the folder of the scene's file,
/// whatever folder the scene names.
class KTakeFiles
{
public:
    /// False when there is no such file, or when it was opened for another take before.
    bool Open(KRecordReader& in, const KString& name, KNyx& file);
    bool WasOpenedBefore() const { return mWasOpenedBefore; }

private:
    std::set<std::pair<uint64_t, uint64_t>> mOpened; // devices and indices
    bool mWasOpenedBefore = false;
};

} // namespace nyxsdk_cm_infra

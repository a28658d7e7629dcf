#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

#include <set>

// The section "Takes", in which files before version 7 hold all keys.

namespace nyxsdk_cm_infra
{

class KNyxStreamOptionsNyxReader;

/// Gives takes the info that they lack: a KStacksAsTakes must hold the scene until its summary is written.
void WriteTakes(KRecordWriter& out);

/// Gives a scene, whose objects are connected, the takes that the options select. The name of the current
/// take in the file becomes the name that this take is imported under; no take is made current. False, with
/// an error, when the file of a take can't be opened; the other takes are read all the same.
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

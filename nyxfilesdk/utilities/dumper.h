#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstdio>
#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxObject;
class KNyxProperty;

/// How far an outline goes, and what its lines show.
struct KNyxDumperOptions
{
    int mIndentWidth = 2;
    int mMaxItems = 1000000;      // objects and properties that are written in full
    int mReservedLimit = 1000000; // has no effect
    // Below one object or property:
    int mMaxChildren = 1000000;
    int mMaxConnections = 1000000;
    int mMaxImplementations = 1000000;
    int mBindingEntries = 1000000; // above 0, all entries of binding tables are written
    bool mFollowReferences = true;
    bool mShowNumbers = true;
    bool mShowDocument = true;
};

/// Writes an object or a property, with all that hangs under it, as an outline for people to read. An object
/// that is met again is only named.
class NYXSDK_API KNyxDumper
{
public:
    KNyxDumper() : KNyxDumper(stdout) {}
    /// The mode is one of fopen. Copies share the file, and the last one closes it.
    KNyxDumper(const char* path, const char* mode);
    /// The stream stays the caller's.
    KNyxDumper(std::FILE* stream);

    /// Null when the file could not be opened; then nothing is written.
    std::FILE* GetFile() const { return mFile.get(); }

    // Each item begins with a line end, and none follows the last.
    void Dump(const KNyxObject* object, const KNyxDumperOptions& options = {});
    void Dump(const KNyxProperty& property, const KNyxDumperOptions& options = {});

private:
    std::shared_ptr<std::FILE> mFile;
};

} // namespace nyxsdk_cm_infra

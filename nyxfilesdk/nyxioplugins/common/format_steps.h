#pragma once

#include "nyxfilesdk/base/text/name.h"

// Steps that the readers and writers of scenes have in common.

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxReader;
class KNyxScene;
class KNyxWriter;

/// The document as a scene. Null, with the reader's error set, if it is null or no scene.
KNyxScene* GetSceneToRead(KNyxReader& reader, KNyxDocument* document);
/// The same for a writer, which must also have its file open.
KNyxScene* GetSceneToWrite(KNyxWriter& writer, KNyxDocument* document);

/// Makes the folders that a new file lacks, and returns its full path.
KString PrepareNewFile(const char* name);

/// Calls the function at the end of its scope.
template <class Function>
struct KAtEnd
{
    ~KAtEnd() { function(); }
    Function function;
};

/// The name that a renaming strategy makes of the wanted one. The strategy remembers it as taken.
template <class Strategy>
KString GetRenamed(Strategy& strategy, const char* wanted)
{
    KName name(wanted);
    strategy.Rename(name);
    return name.GetCurrentName();
}

} // namespace nyxsdk_cm_infra

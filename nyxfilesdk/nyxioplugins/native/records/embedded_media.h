#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <optional>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyx;
class KNyxDocument;
class KNyxObject;
class KNyxSdkManager;
class KRecordReader;
class KRecordWriter;

/// A picture as scene files hold it: as it is, or turned into TIFF by an image converter of the host.
struct KPackedMedia
{
    /// The pictures of one scene file, by what they are called in it.
    using KSources = std::unordered_map<KString, KString>;

    /// Gets a name that no other picture has: "wood.png" and "wood.jpg" are not both "wood.tif".
    KPackedMedia(KNyxSdkManager& manager, const KString& fileName, KSources& sources);
    KPackedMedia(const KPackedMedia&) = delete;
    KPackedMedia& operator=(const KPackedMedia&) = delete;
    /// Removes what was made.
    ~KPackedMedia();

    KString mName;        // what the picture is called now
    KString mContentFile; // what holds its bytes; empty when they could not be written
    bool mIsOriginalFormat = true;
    KString mOriginalName;

private:
    void Convert(const KNyxSdkManager& manager);

    bool mIsTemporary = false;
};

/// Turns the TIFF that was just extracted under the stored name back into a picture of its former format, if
/// a converter of the host can, and else into a proper TIFF file. Returns its path, which no other picture of
/// the scene file has and which the stored name leads to from now on.
KString UnpackMedia(KNyx& file, KNyxSdkManager& manager, const KString& storedName, const KString& path,
                    const KString& originalName);

/// The full path of a file that the object names; the name itself when that leads nowhere.
KString FindMedia(const KNyxObject& user, const KString& name);
/// Where a file is that a record names, by its full name and the way there. The first that leads to a file
/// counts: the way, the full name, the same place in the media folder, the longest end of the name. So the
/// copy of a project shows its own pictures. A scene that is to show its former ones in another project is
/// opened and saved there, not copied by hand. The end is a mere name without a folder only if the record's
/// file lies elsewhere than it was saved. The name itself when there is none.
KString FindMovedFile(KRecordReader& in, const KString& name, const KString& way);
/// The way from the written file to the one that the object names. Where that is missing, the relative name
/// may be all that is known of its place.
KString GetWay(KRecordWriter& out, const KNyxObject& user, const KString& name, const KString& relativeName);

// The records of a video that tell its file.

/// 0 when there is none.
uint64_t GetMediaSize(const KString& path);
/// Whether it lies in a folder that makes room in the file.
bool GoesAlong(const KRecordWriter& out, const KString& path);
/// Whether the file is to hold the medium. One that is too large leaves an error.
bool IsToBeEmbedded(const KRecordWriter& out, const KString& path);
/// The error for a medium that stays behind, though the file is to hold all of them.
void TellLeftBehind(const KRecordWriter& out, const KString& path, const char* reason);
/// For one that a file named that was read (MayGoAlong).
void TellForeign(const KRecordWriter& out, const KString& path);
/// Nothing, unless the file is to hold the user's picture there. One that must stay behind leaves an error.
std::optional<KPackedMedia> PackMedia(KRecordWriter& out, const KNyxObject& user, const KString& path);
/// The names count for a picture that is not packed. One that can't be embedded leaves an error.
/// Returns whether the file holds it now.
bool WriteMediaFile(KRecordWriter& out, const std::optional<KPackedMedia>& media, KString name,
                    KString relativeName);
/// Extracts what the open record holds, and gives the names of the new file. False without content. A medium
/// that finds no room gets a name that leads to no file.
bool ExtractMedia(KRecordReader& in, KString& name, KString& relativeName, bool* isCreated = nullptr);
/// The same for the next record "Content", with what unpacks it.
bool ReadMediaContent(KRecordReader& in, KString& name, KString& relativeName, bool isOriginalFormat,
                      const KString& originalName);

// Somebody may tidy up while a scene is open, and remove the originals of embedded pictures or their unpacked
// copies. So a document notes which native files hold its media, the newest last, until it ends.

/// Wherever a file gives or takes a medium: what it was called when it was stored, and where it lies now.
void NoteMediumInFile(KNyxDocument& document, KNyx& file, const KString& name, const KString& place);
/// Before a write of the file, and after it. What was noted in between is all that the file holds then.
void BeginMediaOfFile(KNyxDocument& document, KNyx& file);
void EndMediaOfFile(KNyxDocument& document, bool isWritten);
/// For a copy that is written in place of the document: what is noted for one of them, both know.
void ShareMediaNotes(KNyxDocument& document, KNyxDocument& copy);
/// Before a save: media that the document names and that are gone are unpacked again from the newest file
/// that holds them. Returns an error text if that fails and the save would replace that very file.
KString BringBackMedia(KNyxDocument& document, const KString& newFile);

} // namespace nyxsdk_cm_infra

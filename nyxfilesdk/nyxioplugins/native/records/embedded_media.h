#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <map>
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
/// Whether the relative name leads to that file, from where the user's document is or was. Hosts may have it
/// from a file of another machine or of a former medium, as they have the full name.
bool IsRelativeNameOf(const KNyxObject& user, const KString& relativeName, const KString& path);
/// How far the folder that both have in common lies above the file that tells the name.
size_t CountStepsUp(const KString& relativeName);
/// A project that was copied has the same medium twice. The file names the nearer one, which is that of its
/// own project, since the other may go, or has gone while the scene was open. The path itself where there is
/// none.
KString FindNearestCopy(KRecordWriter& out, const KNyxObject& user, const KString& relativeName,
                        const KString& path);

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
/// Extracts what the open record holds, and gives the names of the new file. False without content, or
/// without room for it: then the user is left with its name.
bool ExtractMedia(KRecordReader& in, KNyxObject& user, KString& name, KString& relativeName,
                  bool* isCreated = nullptr);
/// The same for the next record "Content", with what unpacks it.
bool ReadMediaContent(KRecordReader& in, KNyxObject& user, KString& name, KString& relativeName,
                      bool isOriginalFormat, const KString& originalName);

/// A scene file that may be the only one to hold a medium for good, as it was when it was read or written.
struct KMediaHolder
{
    int64_t mSize = 0;
    int64_t mModified = 0;
    bool mHasOtherPlace = false; // a file that has its name now is another one
    KString mPrivateFolder;      // has copies that may go with the session; empty without any
    KString mCopy;               // on the disk, where somebody may clean up; empty for none
    KString mStoredName;         // what the file calls it; empty when it can't be taken out again
    uint64_t mTurn = 0;          // grows with each read and write: the last has the medium as it was last
};
/// Embedded media of objects that were read or written, by their names and the files that hold them.
struct KMediaInFiles : std::map<std::pair<KString, KString>, KMediaHolder>
{};
/// The object uses one of these, which the file that is read holds.
void LeaveMediaInFile(KRecordReader& in, KNyxObject& user, const KString& name);
/// The same for a medium that was unpacked there: somebody may remove it before the next save.
void NoteUnpackedMedia(KRecordReader& in, KNyxObject& user, const KString& name, const KString& path,
                       const KString& storedName = "");
/// What the document was told of a medium, the user knows from now on, wherever it goes.
void HandOverMedia(KNyxDocument& document, KNyxObject& user, const KString& name);
/// For a user that has got another name for a medium.
void RenameMedia(KNyxObject& user, const KString& formerName, const KString& name);
/// What the source was told of its media, its copy knows, too.
void HandOverMedia(const KNyxObject& source, KNyxObject& copy);
/// Those that the document still uses and that are still missing. Private copies are enough for a file that
/// embeds them.
KMediaInFiles FindMediaInFiles(const KNyxDocument& document, bool isEmbedding);
/// The file was moved or removed, and the document is about to be saved in its place.
void NoteNewFile(const KNyxDocument& document, const KString& fileName);
/// The document was saved there: the file holds what was written, and nothing else any more.
void NoteSavedMedia(const KRecordWriter& out, const KString& fileName);

} // namespace nyxsdk_cm_infra

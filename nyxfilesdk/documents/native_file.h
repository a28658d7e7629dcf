#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <cstdint>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// The full name of the file by which others refer to the document. An export to another format gives the
/// document a new place, but not this name. Empty for none.
KString GetNativeFile(const KNyxDocument& document);
/// For exporters, once the document has the place of a file of another format.
void KeepNativeFile(KNyxDocument& document, const KString& fileName);

/// Called when the document was read or saved: its file holds what lies in it by now. The number tells when
/// that was.
void NoteFile(KNyxDocument& document);
uint64_t GetFileStamp(const KNyxDocument& document);
void SetFileStamp(KNyxDocument& document, uint64_t stamp);
/// A library inside another one may have a file of its own as well, which somebody may change alone. So files
/// name the editions that a library has come from, the last one at the end.
const std::vector<KString>& GetEditions(const KNyxDocument& document);
void SetEditions(KNyxDocument& document, std::vector<KString> editions);
/// Before a save: what has changed since the last one is a new edition.
void NoteEdition(KNyxDocument& document);
/// The record with them.
inline constexpr const char* kEditions = "Editions";
/// Whether the library was read from the file of another one, and this file, which is or was its own, holds
/// what that has never seen.
bool IsOlderThanFile(const KNyxDocument& document, const KString& fileName);

/// For a save to a file that others don't refer to: at its end the document knows of its former file again.
class KKeptFileNotes
{
public:
    explicit KKeptFileNotes(KNyxDocument& document);
    ~KKeptFileNotes();

private:
    struct KNotes
    {
        KNyxWeakPointer<KNyxDocument> document;
        uint64_t fileStamp;
        std::vector<size_t> names;
    };
    std::vector<KNotes> mNotes;
};
/// False for what has joined its document, or got another name, since that was read or saved.
bool IsInFile(const KNyxObject& object);
/// Tells a new object from later ones of its name: this may be discarded, though a file that was saved before
/// has a link to it. Empty for nearly all.
KString GetIdentity(const KNyxObject& object);
void SetIdentity(const KNyxObject& object, const KString& identity);
/// Whether a link to something of that name leads to the object.
bool IsMeant(const KNyxObject& object, const KString& identity);
/// Unlike any other.
KString MakeIdentity();
/// What an attribute, a deformer or a cluster without a name is called before version 7. Empty without a
/// node.
KString GetNameFromNode(const KNyxObject& object);
/// With the prefix of its class, and for one without a name that from its node.
KString GetNameInFile(const KNyxObject& object);
/// How many had the object's name when its document was read or saved. They may be gone since.
size_t CountNameInFile(const KNyxObject& object);
/// For objects that leave their document or their name there, or have got one. What comes back while the file
/// still has it, as an undo does, was there all the time.
void NoteLeaving(KNyxObject& object);
void NoteJoining(KNyxObject& object);
/// The lower one joined the document, or got its name there, first. Links lead to the first of the things
/// with one name.
uint64_t GetPlaceStamp(const KNyxObject& object);

/// The same for all paths and links that lead to one file.
KString GetFileIdentity(const KString& fileName);

} // namespace nyxsdk_cm_infra

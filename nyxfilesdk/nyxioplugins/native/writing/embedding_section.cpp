/*
 * Puts the media that a document uses into its file, each with a name, its original path, its
 * bytes and its users. FindEmbeddedFiles has to come first: it fills the list of media and, where
 * they would pass the limits of a binary file, settles in the record writer whether a folder takes
 * some of them and whether each is held only once. WriteEmbeddedFiles then writes that list.
 * Without the option to embed media, neither gathers or writes any.
 */
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/utilities/embedded_files.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "nyxfilesdk/utilities/renaming/unique_names.h"

#include <algorithm>
#include <climits>

namespace nyxsdk_cm_infra
{
namespace
{

// 512 KiB, or 524288 bytes: the most that WriteContent holds in memory at a time, however large
// the medium is.
constexpr int kPieceSize = 512 << 10;

/// Where the file is to lie in the media folder: where its URL has it, but never above the folder.
KString GetMediaName(const KString& url, const KString& folder, const KString& path)
{
    if (const KString name = GetNameInMediaFolder(path); !GetIsRelativePath(url) && !name.IsEmpty())
        return name;
    KString name = GetIsRelativePath(url) ? url : GetRelativePath(folder, path);
    name.ReplaceAll('\\', '/');
    // A name that is still absolute, as for a medium on another drive, has no place below the
    // folder, and only the file name is kept.
    if (!GetIsRelativePath(name))
        return ExtractFileName(url, true);
    std::string_view rest = name.View();
    KTokenWalker steps(name, "/");
    for (std::string_view step; steps.Next(step);) {
        // All up to the last ".." goes: "../../maps/wood.png" leaves "/maps/wood.png", and
        // "maps/../wood.png" leaves "/wood.png".
        if (step == "..")
            rest = name.View().substr(size_t(step.data() + step.size() - name.Buffer()));
    }
    // Drops the slash that the walk leaves in front. For a name that ends in ".." nothing is left,
    // and the bound keeps substr from throwing on npos.
    return KString(rest.substr(std::min(rest.find_first_not_of('/'), rest.size())));
}

/// A medium that is cut off while it is read leaves an error, and the file is written on.
bool WriteContent(KRecordWriter& out, const KString& path)
{
    KFile file;
    if (!IsToBeEmbedded(out, path) || !file.Open(path, "rb"))
        return false;
    file.Seek(eSeekEnd, 0);
    // AddBytes takes the size as an int, and a position below 0, from a failed call, counts as an
    // empty medium.
    const long size = std::clamp(file.GetPosition(), 0L, long(INT_MAX));
    file.SetPosition(0);
    std::vector<char> piece;
    long missing = size;
    out.GetFile().FieldWriteBegin("Content");
    out.AddBytes(int(size), [&](int maximum) {
        // The size has been promised already, so each piece starts as zeros and counts in full
        // even when the read falls short. With a large enough maximum, 1200000 bytes come as two
        // pieces of 524288 and one of 151424. The span stays good only until the next call fills
        // the piece anew.
        piece.assign(size_t(std::min<long>({missing, maximum, kPieceSize})), 0);
        if (file.Read(piece.data(), piece.size()) < piece.size())
            out.GetError().SetLastErrorID(KNyxWriterErrors::eEmbeddedOutOfSpace);
        missing -= long(piece.size());
        return std::span<const char>(piece);
    });
    out.GetFile().FieldWriteEnd();
    return true;
}

/// Version 7 holds the medium of a video twice, since some programs look into the records of videos alone.
bool HasRoomFor(const KNyxEmbeddedFilesAccumulator& files, const KRecordWriter& out)
{
    const KNyxImpl& state = KNyxImpl::Of(out.GetFile());
    uint64_t total = 0;
    for (const auto& file : files.mFiles) {
        const uint64_t size = GetMediaSize(file.GetKey());
        bool isOfVideo = false;
        for (const auto& user : file.GetValue().mUsers)
            isOfVideo |= user.GetKey()->Is(KNyxVideo::ClassId);
        // The factor is the number of copies. A medium of 100 MiB that a video uses counts as 200
        // MiB in version 7 and 100 MiB before. Without a video it counts as 100 MiB in version 7
        // and not at all before.
        if (size <= state.mMostBytesOfArray && !GoesAlong(out, file.GetKey()))
            total += size * (unsigned(isOfVideo) + unsigned(out.Is(eVersion7)));
    }
    return total <= state.mMostBytes;
}

} // namespace

void FindEmbeddedFiles(KRecordWriter& out, KNyxEmbeddedFilesAccumulator& files)
{
    // The folder is taken from the writer at first and given back only when a binary file lacks
    // room, so that every early return leaves it empty.
    const KString folderAlong = std::exchange(out.mFolderAlong, "");
    if (!out.mOptions.embedsMedia)
        return;
    const KNyxDocument& document = out.GetDocument();
    for (int i = 0; const auto* container = document.GetSrcObject<KNyxContainer>(i); ++i) {
        if (const KString path = container->TemplatePath.Get(); out.Is(eVersion7) && FileExist(path))
            TellLeftBehind(out, path, "can't be embedded, since version 7 holds no templates,");
    }
    files.ProcessCollection(&out.GetDocument());
    if (!out.GetFile().IsBinary() || HasRoomFor(files, out))
        return;
    out.mFolderAlong = folderAlong;
    // Asked once more with the folder in place, since media that go along no longer count. Only if
    // the rest is still too much does version 7 give up the second copies.
    out.mHoldsMediaOnce = out.Is(eVersion7) && !HasRoomFor(files, out);
    if (out.mHoldsMediaOnce)
        out.GetDocument().EmitMessage(KNyxLogMsg::CreateWarningLogMsg(
            "The file holds each medium once, since two copies would pass 4 GiB: programs that look into the "
            "records of videos alone won't find any"));
}

void WriteEmbeddedFiles(KRecordWriter& out, const KNyxEmbeddedFilesAccumulator& files)
{
    if (!out.mOptions.embedsMedia || files.mFiles.Empty())
        return;

    const KString ownName = out.GetFile().GetFullFilePath(out.GetFile().GetFilename());
    const KString folder = ChangeFileExtension(ownName, ".qmd") + "/";
    KUniqueNames names;
    KUniqueMediaNames uniqueNames;
    out.PutHeadline("Embedded Files");
    auto section = out.OpenBlock("Embedding");
    for (const auto& file : files.mFiles) {
        const KString& path = file.GetKey();
        auto block = out.OpenBlock("File");
        // Names that differ only in case count as the same, so "Wood.png" and "wood.png" can't
        // fall on one file where the file system ignores case. Each name has to be added before
        // the next is made.
        const KString name =
            uniqueNames.Make(GetMediaName(file.GetValue().mUrl, folder, path), [&](const KString& tried) {
                return bool(names.Find(tried, KUniqueNames::eAnyCase));
            });
        names.Add(name);
        out.Put("Filename", name);
        out.Put("Original", GetRelativeFilePath(folder, path));
        if (WriteContent(out, path))
            NoteMediumInFile(out.GetDocument(), out.GetFile(), path, path);
        // The users are listed even when the content was not written.
        auto consumers = out.OpenBlock("Consumers");
        for (const auto& user : file.GetValue().mUsers) {
            for (const auto& property : user.GetValue()) {
                const auto& [propertyName, index] = property.GetValue();
                out.Put("Consumer", user.GetKey(), propertyName, index);
            }
        }
    }
}

} // namespace nyxsdk_cm_infra

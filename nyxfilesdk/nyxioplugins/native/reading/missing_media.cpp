/*
 * Brings back media that a document refers to and that now exist inside other scene files. For a
 * medium, the holder with the highest turn that is unchanged on the disk is chosen; Unpack then
 * opens that file and writes the wanted contents into its media folder. A medium goes by three
 * names on the way: the one the document uses, the one stored in the holder file, and the path
 * finally written. The maps link them in that order, and at the end the document's objects are
 * renamed.
 */
#include "nyxfilesdk/nyxioplugins/native/reading/missing_media.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

/// What the media of a file were called there, with the paths that they had on the disk.
using KStoredMedia = std::map<KString, KString>;

// Finish is reached only after the content was found and written, so true means that the medium is
// complete. Version 7 hands the bytes over through a callback, older layouts as one raw field with
// its size.
bool WriteMedium(KRecordReader& in, KMediaFile& medium, KFilesInUse& inUse)
{
    auto content = in.Open("Content");
    if (!content)
        return false;
    if (in.Is(eVersion7))
        return in.NextBytes([&](std::span<const char> bytes) {
            return medium.Write({bytes.data(), bytes.size()});
        }) && medium.Finish(inUse);
    int size = 0;
    const auto* bytes = static_cast<const char*>(in.GetFile().FieldReadR(&size));
    return bytes && medium.Write({bytes, size_t(size)}) && medium.Finish(inUse);
}

/// Where a medium lay in the folder, or else what it is called in the file.
KString GetName(const KString& folder, const KString& storedName, const KString& formerPath)
{
    const KString name = GetNameInMediaFolder(formerPath);
    // The name holds only if joining it to this folder gives the former path again; a medium that
    // lay elsewhere goes by its stored name.
    if (GetPathInFolder(folder, name) == formerPath)
        return name;
    return GetIsRelativePath(storedName) ? storedName : ExtractFileName(storedName, true);
}

/// Returns the new paths. What a converter of the host has turned into TIFF takes a whole read.
KStoredMedia Unpack(KNyxDocument& document, const KString& fileName, const KStoredMedia& media,
                    const std::function<bool(const KString& path)>& isOfOthers)
{
    KStoredMedia paths;
    KNyx file;
    file.Nyx7Support(true);
    if (!file.ProjectOpen(fileName, nullptr))
        return paths;
    KNyxSdkManager& manager = *document.GetNyxSdkManager();
    file.ProjectSetXRefManager(&manager.GetXRefManager());
    const KString folder = KNyxImpl::Of(file).GetExtractionDirectory(file.GetMediaDirectory(true));
    const int version = file.GetFileVersionNumber();
    // For example 7400 gives eVersion7, 6100 gives eVersion6 and 5800 gives eEarly5.
    const ELayout layout = version >= 7000 ? eVersion7 : version >= 6000 ? eVersion6 : eEarly5;
    KError error;
    KRecordReader in(file, layout, manager, &document, error);
    auto section = in.OpenBlock(layout == eVersion7   ? "Embedding"
                                : layout == eVersion6 ? "Objects"
                                                      : "Media");
    // The early layout has its entries one level deeper, so the outer block must stay open for the
    // whole loop.
    auto list = layout == eEarly5 ? in.OpenBlock("Video") : KRecordScope(file, true, KRecordScope::eNothing);
    while (auto block = in.OpenBlock(layout == eVersion7 ? "File" : "Video")) {
        KString name;
        bool isOriginalFormat = true;
        in.Get("Filename", name);
        in.Get("OriginalFormat", isOriginalFormat);
        const auto found = media.find(name);
        // Since paths is filled only after success, a second block with the same name gets its
        // chance when the first could not be written.
        if (found == media.end() || paths.contains(name) || !isOriginalFormat)
            continue;
        const KString& formerPath = found->second;
        // isOfOthers also reports the medium's own former path, which would keep it from returning
        // to its old place, so that path counts as taken only when a file is there.
        KFilesInUse inUse(
            [&](const KString& path) { return FileExist(path) || (path != formerPath && isOfOthers(path)); });
        KMediaFile medium(folder, GetName(folder, name, formerPath));
        if (!WriteMedium(in, medium, inUse))
            continue;
        paths[name] = KCleanPath(medium.GetPath());
        NoteUnpackedMedia(in, document, paths[name], paths[name], name);
    }
    return paths;
}

} // namespace

KMediaInFiles UnpackMissingMedia(KNyxDocument& document, bool isEmbedding)
{
    const KMediaInFiles missing = FindMediaInFiles(document, isEmbedding);
    // Only where the last file is gone or was replaced, one before it is good enough.
    struct KSource
    {
        KString file;
        KString storedName;
        uint64_t turn = 0;
        uint64_t lastTurn = 0; // also of files that have been replaced since
    };
    std::map<KString, KSource> sources; // by the names of the media
    std::map<KString, KStoredMedia> files;
    std::set<KString> formerPaths;
    for (const auto& [key, holder] : missing) {
        platform::KFileStatus status;
        formerPaths.insert(holder.mCopy);
        KSource& source = sources[key.first];
        // Counted before the check of the file, so that a replaced holder is remembered. With
        // turns 3 and 5, where the file of 5 has changed, turn ends as 3 and lastTurn as 5, which
        // leads to the warning below.
        source.lastTurn = std::max(source.lastTurn, holder.mTurn);
        if (holder.mTurn > source.turn && platform::GetStatus(key.second, status) &&
            status.mSize == holder.mSize && status.mModified == holder.mModified)
            source = {key.second, holder.mStoredName, holder.mTurn, source.lastTurn};
    }
    for (const auto& [name, source] : sources) {
        // Grouping by file lets a file with several media be opened once.
        if (!source.storedName.IsEmpty())
            files[source.file].emplace(source.storedName, missing.at({name, source.file}).mCopy);
    }
    if (files.empty())
        return missing;

    // New files must not come before those that relative names lead to.
    const KKeptFilesOfMembers relativeNames(document, KKeptFiles::eDocumentMoves);
    KFilesOfOthers others(document);
    // Afterwards the inner maps lead from stored names to new paths instead of former ones, and
    // media that failed are absent.
    for (auto& [file, media] : files)
        media = Unpack(document, file, media, [&](const KString& path) {
            return formerPaths.contains(path) || others.Contains(path);
        });
    std::map<KString, KString> names;
    for (const auto& [name, source] : sources) {
        const auto file = files.find(source.file);
        if (file == files.end() || !file->second.contains(source.storedName))
            continue;
        names.emplace(name, file->second.at(source.storedName));
        if (source.turn < source.lastTurn)
            WarnOfLoss(document, "\"" + name + "\" is as \"" + source.file +
                                     "\" has it, since a later file was replaced");
    }
    document.ForEachHeld<KNyxDocument>([&](KNyxObject& object) {
        for (const KString& path : KKeptFiles::Rename(object, names))
            HandOverMedia(document, object, path);
    });
    relativeNames.Correct();
    return FindMediaInFiles(document, isEmbedding);
}

} // namespace nyxsdk_cm_infra

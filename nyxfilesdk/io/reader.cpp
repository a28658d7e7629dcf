/*
 * Holds what readers of all formats share, above all opening a stream with a reader that wants a
 * file name. If the stream's own file can be opened by name, that is done; otherwise the stream is
 * copied to a temporary file and the reader opens the copy. The copy must last as long as the
 * reader may use it, so it goes only at the next opening of a stream, after a failure or with the
 * reader. The remaining methods are defaults for formats to override, the search for duplicate
 * names and access to per-file facts.
 */
#include "nyxfilesdk/io/reader.h"

#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/duplicate_name_finder.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <unordered_set>

namespace nyxsdk_cm_infra
{

namespace
{

/// False when the disk is full or the stream breaks off.
bool CopyStream(KFile& from, const char* name)
{
    KFile to;
    if (!to.Open(name, "wb"))
        return false;
    std::vector<char> block(1 << 18);
    // An error left from earlier use would otherwise make a good copy count as failed at the end.
    from.ClearError();
    // The whole stream is copied, wherever the caller had left its position; it is not put back
    // afterwards.
    from.Seek(eSeekBegin, 0);
    while (size_t size = from.Read(block.data(), block.size())) {
        if (to.Write(block.data(), size) < size)
            return false;
    }
    // Read gives 0 both at the end and on an error, so the error state tells them apart. The flush
    // brings out write errors that buffering has held back, such as a full disk.
    return from.GetError() == 0 && to.Flush();
}

} // namespace

KNyxReader::KNyxReader(KNyxSdkManager& manager, int pluginId) : mManager(manager), mPluginId(pluginId) {}
// Derived destructors have run by now and closed the file, so the copy is no longer in use.
KNyxReader::~KNyxReader() { RemoveStagedFile(); }

void KNyxReader::GetVersion(int& major, int& minor, int& revision) { major = minor = revision = 0; }
bool KNyxReader::FileOpen(char* name, EFileOpenSpecialFlags) { return FileOpen(name); }

bool KNyxReader::FileOpen(KFile* stream)
{
    RemoveStagedFile();
    if (!stream)
        return false;
    // Readers may want the extension of their format. The native ones would add it, and open another file.
    const KNyxIOPluginRegistry& registry = *mManager.GetIOPluginRegistry();
    const KString extension = registry.GetReaderFormatExtension(mPluginId);
    const KString& name = stream->GetFullFileName();
    // If the extension is "abc", a native reader gets "scene.tmp" as a copy ending in ".abc",
    // while any other reader opens "scene.tmp" itself.
    if (FileExist(name) && (!registry.ReaderIsNYX(mPluginId) || TestFileExtension(name, extension))) {
        // The reader opens the file a second time by name and would miss data still held in the
        // stream's buffer.
        stream->Flush();
        return FileOpen(name);
    }
    mStagedFile = platform::MakeTemporaryFile(platform::GetTemporaryFolder(), "knyxreader",
                                              extension.IsEmpty() ? extension : KString(".") + extension);
    // The name is kept before copying starts, so a half-written copy is removed below as well.
    if (!mStagedFile.IsEmpty() && CopyStream(*stream, mStagedFile) && FileOpen(mStagedFile))
        return true;
    RemoveStagedFile();
    return false;
}

void KNyxReader::RemoveStagedFile()
{
    if (!mStagedFile.IsEmpty())
        KFile::Remove(mStagedFile);
    mStagedFile.Empty();
}

void KNyxReader::PluginReadParameters(KNyxObject&) {}
bool KNyxReader::GetAxisInfo(KNyxAxisSystem*, KNyxSystemUnit*) { return false; }
bool KNyxReader::GetStatistics(KNyxStatistics*) { return false; }

bool KNyxReader::CheckDuplicateNodeNames(KNyxNode* root, KString& report)
{
    if (!root)
        return true;
    KNyxNodeFinderDuplicateName finder(nullptr);
    finder.Apply(*root);
    const KArrayTemplate<KNyxNode*>& duplicates = finder.GetDuplicateNodeArray();
    // These are views, not copies: the names must stay unchanged until the loop ends.
    std::unordered_set<std::string_view> reported;
    for (int i = 0; i < duplicates.GetCount(); ++i) {
        const char* name = duplicates[i]->GetName();
        // Duplicates named A, A and B add one line for A and one for B.
        if (reported.insert(name).second)
            (report += "\n    ") += name;
    }
    return reported.empty();
}

bool KNyxReader::IsGenuine() const { return mManager.GetIOPluginRegistry()->ReaderIsGenuine(mPluginId); }

void KNyxReader::SetDefaultRenderResolution(const char* cameraName, const char* resolutionMode, double width,
                                            double height)
{
    if (!mDefaultRenderResolution.mIsOK)
        mDefaultRenderResolution = {true, cameraName, resolutionMode, width, height};
}

bool KNyxReader::GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& width,
                                            double& height) const
{
    return mDefaultRenderResolution.Get(cameraName, resolutionMode, width, height);
}

} // namespace nyxsdk_cm_infra

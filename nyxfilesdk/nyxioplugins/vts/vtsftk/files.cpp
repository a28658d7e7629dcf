// The table of open files.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/streams.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// Slot numbers must fit the uint8_t in which a file keeps its index.
constexpr uint8_t kSlotCount = 252;
constexpr uint32_t kBufferSize = 8192;
constexpr uint32_t kLongestFileName = 512;
constexpr uint32_t kLongestMode = 30;

// A null entry is a free slot. A file keeps its slot until it is closed, as chunks refer to their
// file by it.
filevts* gFiles[kSlotCount];
filevts* gCurrentFile;
// Serials start at 1, so that 0 can mean a file that has not been numbered yet.
uint32_t gLastSerial;

/// 0 for a mode that says neither.
uint32_t StateOfMode(const char* mode)
{
    const std::string_view letters(mode, StringLengthvts(mode, kLongestMode));
    // The first r or w decides and other letters are ignored: "rb" reads, "wb" writes and "ab"
    // gives 0.
    const size_t first = letters.find_first_of("rw");
    return first == letters.npos ? 0 : letters[first] == 'r' ? FILE_STATE_READ : FILE_STATE_WRITE;
}

bool OpenStream(filevts& file)
{
    WhileMemoryLasts([&] {
        if (file.state != FILE_STATE_WRITE) {
            // To open a pipe would wait for its other end.
            if (platform::KFileStatus status; platform::GetStatus(file.filename, status) && status.mIsFile)
                file.stream = platform::OpenStream(file.filename, "rb");
            return;
        }
        // New content goes into a separate file first, so the old one stays whole until
        // CloseStream puts the new one in its place.
        file.replacement = new platform::KReplacementFile(file.filename);
        file.stream = platform::OpenStream(file.replacement->GetName(), "wb");
    });
    if (!file.stream)
        return Fail(ERR_OPENING_FILE);
    // SwapToTempFilevts opens the same record a second time, and the buffer from the first time is
    // then used again.
    if (!file.buffer)
        file.buffer = static_cast<char*>(NyxSdkMalloc(kBufferSize));
    // Doing without the buffer is not an error, the stream then keeps its default one.
    file.buffersize = file.buffer ? kBufferSize : 0;
    // setvbuf has to come before any other operation on the stream, and the buffer must outlive
    // the stream, so CloseFilevts frees it only after closing.
    if (file.buffer)
        std::setvbuf(file.stream, file.buffer, _IOFBF, kBufferSize);
    return true;
}

/// 0 on failure.
uint32_t BeginOpening(const char* name, const char* mode)
{
    if (!AreGiven(name, mode))
        return 0;
    const uint32_t state = StateOfMode(mode);
    // The condition is the whole "or" expression: an unusable mode or an error already pending
    // raises ERR_INIT_FAILED and gives 0.
    return (state && !errorpendingvts) || Fail(ERR_INIT_FAILED) ? state : 0;
}

filevts* OpenAnew(const char* name, uint32_t state)
{
    filevts* file = nullptr;
    if (errorpendingvts || !InitRecord(&file))
        return nullptr;
    file->state = state;
    file->filename = DuplicateText(name);
    AddFileToListvts(file);
    if (!errorpendingvts && OpenStream(*file))
        return file;
    // Closing also undoes a half-made file: it copes with a missing stream, and with a file that
    // got no slot because the table was full.
    CloseFilevts(file);
    return nullptr;
}

/// New content takes the old file's place here.
bool CloseStream(filevts& file)
{
    // Taking the replacement over here means it is disposed of on every way out.
    const std::unique_ptr<platform::KReplacementFile> replacement(file.replacement);
    if (!file.stream)
        return true;
    // Files being read and writes that have failed are only closed, and the old file stays. A
    // failure already noted is not reported a second time.
    if (!replacement || file.hasfailed)
        return std::fclose(file.stream) == 0 || file.hasfailed;
    // Flush, error flag and size must all be asked for while the stream is still open.
    const bool isWhole = std::fflush(file.stream) == 0 && !std::ferror(file.stream);
    const bool isEmpty = GetFileSize(&file) == 0;
    // The stream is closed first in any case, and the replacement takes over only if everything
    // was written. An empty result counts as success but leaves the old file alone.
    if (std::fclose(file.stream) == 0 && isWhole && (isEmpty || replacement->Finish()))
        return true;
    if (!*replacement->GetRefusal()) // the disk is full
        PushErrorvts(ERR_WRITING_FILE);
    return false;
}

void MoveToTemporaryName(filevts& file)
{
    const std::string_view name = file.filename;
    const size_t separator = name.find_last_of("\\/:");
    // The folder keeps its separator: "maps/a.vts" gives "maps/", and "a.vts" gives an empty
    // folder. The temporary file thus lies beside the original, and the rename stays within one
    // folder.
    const std::string folder(name.substr(0, separator == name.npos ? 0 : separator + 1));
    const KString temporary = platform::MakeTemporaryFile(folder.c_str(), "vts");
    KMemoryPtr<char> newName(DuplicateText(temporary.Buffer()));
    if (!newName || !platform::Rename(file.filename, newName.get(), true)) {
        // The temporary file already exists at this point, so it has to be removed when the rename
        // does not take its place.
        platform::RemoveFile(temporary.Buffer());
        return PushErrorvts(ERR_OPENING_FILE);
    }
    Free(file.filename);
    file.filename = newName.release();
    // From now on CloseFilevts deletes the file from the disk.
    file.istemp = true;
}

} // namespace

void InitFilevts(filevts** file)
{
    if (AreGiven(file)) {
        *file = nullptr;
        InitRecord(file);
    }
}

filevts* OpenFilevts(const char* name, const char* mode)
{
    const uint32_t state = BeginOpening(name, mode);
    if (!state)
        return nullptr;
    filevts* open = FindFileByNamevts(name);
    // The same record is shared by whoever opens the name in the same state. No count of users is
    // kept, so the first CloseFilevts ends it for all of them.
    if (open && open->state == state)
        return open;
    if (open && open->state == FILE_STATE_WRITE) {
        // The name may be that file's own, which ends with it.
        const KMemoryPtr<char> kept(DuplicateText(name));
        // The file is being written and is now to be read. Closing it first puts the new content
        // under its name, where the read will find it.
        CloseFilevts(open);
        return OpenAnew(kept.get(), state);
    }
    filevts* file = OpenAnew(name, state);
    // A file being read and a new one being written can share a name. Hiding the older one makes
    // FindFileByNamevts find the new one.
    if (file && open)
        open->isunnamed = true; // its stream keeps the old content
    return file;
}

filevts* OpenOwnFilevts(const char* name, const char* mode)
{
    const uint32_t state = BeginOpening(name, mode);
    filevts* file = state ? OpenAnew(name, state) : nullptr;
    // The file is hidden from FindFileByNamevts, so nobody else shares it, and CloseAllFilesvts
    // passes it over, so the caller must close it.
    if (file)
        file->isunnamed = file->isowned = true;
    return file;
}

void CloseFilevts(filevts* file)
{
    if (!file)
        return;
    // The stream is closed before the temporary file is removed and before its buffer is freed.
    const bool isClosed = CloseStream(*file);
    if (file->istemp)
        WhileMemoryLasts([&] { platform::RemoveFile(file->filename); });
    // The table and the current file must let go of the record before it is freed.
    RemoveFileFromListvts(file);
    if (gCurrentFile == file)
        gCurrentFile = nullptr;
    Free(file->filename);
    Free(file->buffer);
    Free(file);
    // The error comes last, so the record is gone even when closing failed and must not be used
    // again.
    if (!isClosed)
        Fail(ERR_CLOSING_FILE);
}

void CloseAllFilesvts()
{
    for (filevts* file : gFiles) {
        if (file && !file->isowned)
            CloseFilevts(file);
    }
}

void SwapToTempFilevts(filevts* file)
{
    if (!AreGiven(file) || !AreGiven(file->stream, file->filename))
        return;
    if (file->state != FILE_STATE_READ)
        return PushErrorvts(ERR_INVALID_ARG);
    // The stream is about to be closed and opened again, so the reading position is carried over
    // by hand.
    const long position = std::ftell(file->stream);
    // The pointer is cleared together with the close, so a failure leaves no closed stream in the
    // record.
    if (std::fclose(std::exchange(file->stream, nullptr)) != 0)
        return PushErrorvts(ERR_CLOSING_FILE);
    // If the move fails, the record keeps its old name and the original file is opened again
    // below.
    WhileMemoryLasts([&] { MoveToTemporaryName(*file); });
    if (OpenStream(*file))
        std::fseek(file->stream, position, SEEK_SET);
}

// The files are only forgotten, not closed, so CloseAllFilesvts has to come first if any are still
// open.
void InitFileListvts() { std::ranges::fill(gFiles, nullptr); }
void ReleaseFileListvts() { InitFileListvts(); }

void AddFileToListvts(filevts* file)
{
    if (!AreGiven(file))
        return;
    const auto slot = std::ranges::find(gFiles, nullptr);
    if (slot == std::end(gFiles))
        return PushErrorvts(ERR_TOO_MANY_FILES);
    *slot = file;
    file->index = uint8_t(slot - gFiles);
    // The serial is given once. A file taken out and added again may get another slot but keeps
    // its serial.
    if (file->serial == 0)
        file->serial = ++gLastSerial;
}

void RemoveFileFromListvts(filevts* file)
{
    // The slot is cleared only if it really holds this file, as a file that never got a slot could
    // otherwise push out another.
    if (file && GetFileByIndexvts(file->index) == file)
        gFiles[std::exchange(file->index, NO_FILE_INDEX)] = nullptr;
}

filevts* GetFileByIndexvts(uint8_t slot) { return slot < kSlotCount ? gFiles[slot] : nullptr; }
bool IsValidFileIndexvts(uint8_t slot) { return GetFileByIndexvts(slot) != nullptr; }

filevts* FindFileByNamevts(const char* name)
{
    // Names are compared letter by letter, so another spelling of the same path counts as another
    // file.
    for (filevts* file : gFiles)
        if (name && file && !file->isunnamed && file->filename && TextOf(file->filename) == name)
            return file;
    return nullptr;
}

void SetCurrentFileByIndexvts(uint8_t slot)
{
    // An empty or invalid slot leaves the current file as it was.
    if (filevts* file = GetFileByIndexvts(slot))
        gCurrentFile = file;
}

void SetCurrentFilevts(filevts* file) { gCurrentFile = file; }
filevts* GetCurrentFilevts() { return gCurrentFile; }
uint8_t GetCurrentFileIndexvts() { return gCurrentFile ? gCurrentFile->index : NO_FILE_INDEX; }
const char* GetCurrentFileNamevts() { return gCurrentFile ? gCurrentFile->filename : nullptr; }
std::FILE* GetCurrentStreamvts() { return gCurrentFile ? gCurrentFile->stream : nullptr; }

void SetCurrentFileNamevts(const char* name)
{
    // A length of 0 for a name that is not empty means that it is over the limit, and it is
    // ignored.
    if (!AreGiven(gCurrentFile, name) || (StringLengthvts(name, kLongestFileName) == 0 && *name))
        return;
    // The copy is made first, so the old name survives if memory runs out.
    if (char* copy = DuplicateText(name)) {
        Free(gCurrentFile->filename);
        gCurrentFile->filename = copy;
    }
}

void SetCurrentStreamvts(std::FILE* stream)
{
    // The stream that was there before is not closed.
    if (AreGiven(gCurrentFile, stream))
        gCurrentFile->stream = stream;
}

uint32_t GetFilePositionvts()
{
    std::FILE* stream = GetCurrentStreamvts();
    return stream || Fail(ERR_READING_FILE) ? uint32_t(std::ftell(stream)) : 0;
}

void SetFilePositionvts(uint32_t position)
{
    std::FILE* stream = GetCurrentStreamvts();
    if (stream && std::fseek(stream, position, SEEK_SET) == 0)
        return;
    const bool isWritten = gCurrentFile && gCurrentFile->state == FILE_STATE_WRITE;
    // After a failed seek the output can no longer be relied on, so CloseStream will not put it in
    // place of the old file.
    if (isWritten)
        gCurrentFile->hasfailed = true;
    Fail(isWritten ? ERR_WRITING_FILE : ERR_READING_FILE);
}

} // namespace nyxsdk_cm_infra

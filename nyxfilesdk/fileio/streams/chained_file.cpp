#include "nyxfilesdk/fileio/streams/chained_file.h"

#include "nyxfilesdk/fileio/streams/memory_file.h"
#include "nyxfilesdk/fileio/streams/printed_text.h"

namespace nyxsdk_cm_infra
{

KChainedFile::KChainedFile(long offset, KChainedFile* below, EMode mode, bool ownsBelow)
    : mOffset(offset), mMode(mode), mBelow(below), mOwnsBelow(ownsBelow)
{}

KChainedFile::~KChainedFile()
{
    if (mOwnsBelow)
        delete mBelow;
}

/// Asks the stream below or the file; a layer without either answers as a closed file.
template <class Result, class Call>
Result KChainedFile::Pass(Result none, Call call) const
{
    return mBelow ? call(*mBelow) : mFile ? call(*mFile) : none;
}

bool KChainedFile::Open(void* buffer, size_t size, bool isGrowing)
{
    bool isOpen = false;
    if (mBelow) {
        isOpen = mBelow->Open(buffer, size, isGrowing);
    } else {
        auto file = std::make_unique<KMemoryFile>();
        isOpen = file->Open(buffer, size, isGrowing);
        mOwnFile = std::move(file);
        mFile = mOwnFile.get();
    }
    mMode = isOpen ? eRead : eNone;
    return isOpen;
}

bool KChainedFile::Open(KFile* file)
{
    if (mBelow) {
        bool isOpen = mBelow->Open(file);
        mMode = mBelow->mMode;
        return isOpen;
    }
    mOwnFile = nullptr;
    mFile = file;
    mMode = !file ? eNone : file->GetFileMode() == eFileRead ? eRead : eWrite;
    return file != nullptr;
}

bool KChainedFile::Open(const char* name, const char* mode)
{
    return OpenByName(KString::ViewOf(mode).find('r') != std::string_view::npos ? eRead : eWrite, name, mode);
}

bool KChainedFile::Open(const char* name, kFileMode mode, bool isText)
{
    return OpenByName(mode == eFileRead ? eRead : eWrite, name, mode, isText);
}

template <class... Mode>
bool KChainedFile::OpenByName(EMode layerMode, const char* name, Mode... mode)
{
    if (!mBelow) {
        mOwnFile = std::make_unique<KFile>();
        mFile = mOwnFile.get();
    }
    bool isOpen = Pass(false, [&](auto& next) { return next.Open(name, mode...); });
    mMode = isOpen ? layerMode : eNone;
    return isOpen;
}

void KChainedFile::Close()
{
    Pass(0, [](auto& next) { return next.Close(), 0; });
    mMode = eNone;
}

bool KChainedFile::IsOpened() const
{
    return Pass(false, [](auto& next) { return next.IsOpened(); });
}

bool KChainedFile::Flush()
{
    return Pass(true, [](auto& next) { return next.Flush(); });
}

size_t KChainedFile::Read(void* buffer, size_t count)
{
    return Pass(size_t(0), [&](auto& next) { return next.Read(buffer, count); });
}

size_t KChainedFile::Write(const void* buffer, size_t count)
{
    return Pass(size_t(0), [&](auto& next) { return next.Write(buffer, count); });
}

char* KChainedFile::ReadString(char* buffer, int size)
{
    return Pass((char*)nullptr, [&](auto& next) { return next.ReadString(buffer, size); });
}

void KChainedFile::Format(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    KPrintedText text(format, arguments);
    va_end(arguments);
    KChainedFile::Write(text.Buffer(), text.GetLen());
}

void KChainedFile::Seek(kSeekPos origin, long offset)
{
    Pass(0, [&](auto& next) { return next.Seek(origin, offset), 0; });
}

long KChainedFile::GetPosition() const
{
    return Pass(0L, [](auto& next) { return next.GetPosition(); });
}

void KChainedFile::SetPosition(long position)
{
    Pass(0, [&](auto& next) { return next.SetPosition(position), 0; });
}

bool KChainedFile::EndOfFile() const
{
    return Pass(false, [](auto& next) { return next.EndOfFile(); });
}

int KChainedFile::Truncate(size_t size)
{
    return Pass(-1, [&](auto& next) { return next.Truncate(size); });
}

int KChainedFile::GetError() const
{
    return Pass(0, [](auto& next) { return next.GetError(); });
}

void KChainedFile::ClearError()
{
    Pass(0, [](auto& next) { return next.ClearError(), 0; });
}

const KString& KChainedFile::GetFullFileName() const
{
    static const auto& none = *new KString;
    return mBelow ? mBelow->GetFullFileName() : mFile ? mFile->GetFullFileName() : none;
}

void* KChainedFile::GetMemoryFileInfo(unsigned long& size) const
{
    size = 0;
    return Pass((void*)nullptr, [&](auto& next) { return next.GetMemoryFileInfo(size); });
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/fileio/streams/encrypted_file.h"

#include "nyxfilesdk/fileio/streams/printed_text.h"
#include "nyxfilesdk/fileio/streams/twofish.h"
#include "nyxfilesdk/fileio/streams/window.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

/// The deciphered blocks in memory. Positions count from the layer's offset.
struct KEncryptedFile::KBlocks : KStreamWindow
{
    using KCipher = KTwofish<false>;
    static constexpr size_t kBlockSize = KCipher::kBlockSize;
    using KStreamWindow::mBlocksEnd;

    KBlocks(const void* key, KEncryptedFile& file)
        : KStreamWindow(kBlockSize), mCipher(static_cast<const unsigned char*>(key)), mFile(file)
    {}

    /// Begins anew with the stream below as it is.
    void Restart()
    {
        Drop();
        long position = mFile.KChainedFile::GetPosition();
        mFile.KChainedFile::Seek(eSeekEnd, 0);
        long size = std::max(mFile.KChainedFile::GetPosition() - mFile.mOffset, 0L);
        mFile.KChainedFile::SetPosition(position);
        mBlocksEnd = size - size % long(kBlockSize);
    }

    bool MoveTo(int64_t position)
    {
        mFile.KChainedFile::SetPosition(mFile.mOffset + position);
        return mFile.KChainedFile::GetPosition() == mFile.mOffset + position;
    }

    size_t Load(void* buffer, size_t count, int64_t position) override
    {
        // A writer asks for each new block; the stream below need not be.
        if (position >= mBlocksEnd || !MoveTo(position))
            return 0;
        count = mFile.KChainedFile::Read(buffer, std::min(count, size_t(mBlocksEnd - position)));
        count -= count % kBlockSize;
        mCipher.Decrypt(static_cast<char*>(buffer), count);
        return count;
    }

    size_t Store(const void* buffer, size_t count, int64_t position) override
    {
        if (!MoveTo(position))
            return 0;
        char piece[1024 * kBlockSize];
        size_t stored = 0;
        while (stored < count) {
            size_t size = std::min(count - stored, sizeof(piece));
            std::copy_n(static_cast<const char*>(buffer) + stored, size, piece);
            mCipher.Encrypt(piece, size);
            size_t written = mFile.KChainedFile::Write(piece, size);
            stored += written;
            if (written < size)
                break;
        }
        mBlocksEnd = std::max(mBlocksEnd, position + int64_t(stored - stored % kBlockSize));
        return stored;
    }

    KCipher mCipher;
    KEncryptedFile& mFile;
};

KEncryptedFile::KEncryptedFile(const void* key, long offset, KChainedFile* below, EMode mode, bool ownsBelow)
    : KChainedFile(offset, below, mode, ownsBelow), mBlocks(std::make_unique<KBlocks>(key, *this)),
      mPosition(offset)
{
    if (mode == eNone || !IsOpened())
        return;
    mPosition = KChainedFile::GetPosition();
    mBlocks->Restart();
}

KEncryptedFile::~KEncryptedFile() = default;

bool KEncryptedFile::Open(const char* name, const char* mode)
{
    std::string_view letters = KString::ViewOf(mode);
    bool isReading = letters.find('r') != std::string_view::npos;
    return Open(name, isReading ? eFileRead : eFileReadWrite, letters.find('t') != std::string_view::npos);
}

bool KEncryptedFile::Open(const char* name, kFileMode mode, bool isText)
{
    // Blocks that are written in part are read first.
    bool isOpen = KChainedFile::Open(name, mode == eFileRead ? eFileRead : eFileReadWrite, isText);
    mPosition = mOffset;
    mBlocks->Restart();
    return isOpen;
}

void KEncryptedFile::Close()
{
    if (mMode == eWrite)
        mBlocks->Flush();
    mBlocks->Drop();
    KChainedFile::Close();
}

bool KEncryptedFile::Flush() { return mBlocks->Flush() && KChainedFile::Flush(); }

size_t KEncryptedFile::Read(void* buffer, size_t count)
{
    if (!buffer || mPosition < mOffset)
        return 0;
    count = mBlocks->Read(buffer, count, mPosition - mOffset);
    mPosition += long(count);
    return count;
}

size_t KEncryptedFile::Write(const void* buffer, size_t count)
{
    if (!buffer || mPosition < mOffset)
        return 0;
    count = mBlocks->Write(buffer, count, mPosition - mOffset);
    mPosition += long(count);
    return count;
}

char* KEncryptedFile::ReadString(char* buffer, int size)
{
    if (!buffer || size < 1)
        return nullptr;
    char* end = buffer;
    bool isWhole = size == 1;
    while (!isWhole && KEncryptedFile::Read(end, 1))
        isWhole = *end++ == '\n' || end == buffer + size - 1;
    *end = 0;
    return isWhole ? buffer : nullptr;
}

void KEncryptedFile::Format(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    KPrintedText text(format, arguments);
    va_end(arguments);
    Write(text.Buffer(), text.GetLen() + 1);
}

void KEncryptedFile::Seek(kSeekPos origin, long offset)
{
    if (origin == eSeekEnd) {
        mBlocks->Flush();
        KChainedFile::Seek(eSeekEnd, 0);
        offset += KChainedFile::GetPosition();
    } else if (origin == eSeekCurrent) {
        offset += mPosition;
    }
    SetPosition(offset);
}

long KEncryptedFile::GetPosition() const { return IsOpened() ? mPosition : 0; }

void KEncryptedFile::SetPosition(long position)
{
    if (!IsOpened() || position < 0)
        return;
    ClearError();
    mPosition = position;
}

bool KEncryptedFile::EndOfFile() const
{
    return mPosition - mOffset >= std::max(mBlocks->mBlocksEnd, mBlocks->GetChangedEnd());
}

int KEncryptedFile::Truncate(size_t size)
{
    int result = mBlocks->Flush() ? KChainedFile::Truncate(size) : -1;
    mBlocks->Restart();
    return result;
}

} // namespace nyxsdk_cm_infra

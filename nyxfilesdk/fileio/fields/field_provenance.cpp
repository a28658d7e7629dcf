#include "nyxfilesdk/fileio/fields/field_provenance.h"

#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/streams/crc_file.h"
#include "nyxfilesdk/fileio/streams/encrypted_file.h"

#include <cstdio>
#include <random>

namespace nyxsdk_cm_infra
{
namespace
{

// clang-format off
constexpr KFieldMark kIdentity = {0xb1, 0x0c, 0x4b, 0x4a, 0x25, 0x06, 0xc7, 0xda, 0x50, 0x66, 0x4c, 0x4f, 0x43, 0x25, 0xa5, 0x8d};
constexpr KFieldMark kCheckKey = {0xb6, 0xf0, 0x65, 0xa9, 0x34, 0xca, 0xfa, 0xf3, 0x69, 0xe9, 0x21, 0xc5, 0x52, 0x24, 0x96, 0xdf};
// clang-format on
constexpr unsigned char kMarkSeed = 0x5c;

constexpr std::string_view kPasswordKey = "Nyx7w";
constexpr unsigned char kPasswordSeed = 0xb5 ^ 'N'; // the first character is mixed with 0xb5 alone

constexpr size_t kKeyBlockSize = 160;
constexpr size_t kKeyOffset = 38;

/// Mixes each byte with the key and with the mixed byte before it.
template <class Bytes, class Key>
void Mix(Bytes& bytes, const Key& key, unsigned char previous)
{
    for (size_t i = 0; i < bytes.size(); ++i)
        previous = bytes[i] = bytes[i] ^ key[i % key.size()] ^ previous;
}

template <class Bytes, class Key>
void Unmix(Bytes& bytes, const Key& key, unsigned char previous)
{
    for (size_t i = 0; i < bytes.size(); ++i) {
        unsigned char mixed = bytes[i];
        bytes[i] = mixed ^ key[i % key.size()] ^ previous;
        previous = mixed;
    }
}

/// 16 digits, down to the hundredth of a second.
std::string GetMangledCreationTime(const kLocalTime& time)
{
    char digits[80];
    std::snprintf(digits, sizeof digits, "%04u%02u%02u%02u%02u%02u%02u", time.mYear, time.mMonth, time.mDay,
                  time.mHour, time.mMinute, time.mSecond, time.mMilliSecond / 10);
    return std::string(digits, sizeof(KFieldMark)); // a damaged time has more
}

} // namespace

KFieldMark CreateFileId(const kLocalTime& creationTime)
{
    KFieldMark mark = kIdentity;
    Mix(mark, GetMangledCreationTime(creationTime), kMarkSeed);
    return mark;
}

KFieldMark CreateSourceCheck(const kLocalTime& creationTime)
{
    KFieldMark mark = CreateFileId(creationTime);
    Mix(mark, kCheckKey, kMarkSeed);
    Mix(mark, GetMangledCreationTime(creationTime), kMarkSeed);
    return mark;
}

bool TestSourceCheck(KFieldMark check, KFieldMark fileId, const kLocalTime& creationTime)
{
    // Files of other systems may have another identity: it only has to be the same in both.
    Unmix(check, GetMangledCreationTime(creationTime), kMarkSeed);
    Unmix(check, kCheckKey, kMarkSeed);
    return check == fileId;
}

std::string EncryptPasswordV1(std::string_view password)
{
    std::string text(password);
    Mix(text, kPasswordKey, kPasswordSeed);
    return text;
}

std::string DecryptPasswordV1(std::string_view scrambled)
{
    std::string text(scrambled);
    Unmix(text, kPasswordKey, kPasswordSeed);
    return text;
}

bool KNyx::CheckPassword(const char* password)
{
    if (mImpl->mIsPasswordProtected)
        mImpl->mIsPasswordProtected = DecryptPasswordV1(mImpl->mPassword) != KString::ViewOf(password);
    return !mImpl->mIsPasswordProtected;
}

bool KNyx::WritePassword(const char* password)
{
    if (mImpl->HasError() || mImpl->mIsPasswordProtected || !mImpl->mIsBinary || !password ||
        !mImpl->mIsWritingSection || mImpl->mRecords.IsInBlock())
        return false;
    mImpl->mPassword = EncryptPasswordV1(password);
    mImpl->mRecords.Begin("NodeId");
    mImpl->mRecords.WriteStoredText(mImpl->mPassword);
    mImpl->mRecords.End();
    mImpl->mIsPasswordProtected = true;
    return true;
}

bool KNyx::CheckCRC()
{
    if (mImpl->mOpenMode == KNyxImpl::eCreated || !mImpl->IsOpened() || !mImpl->mIsBinary ||
        !mImpl->mIsEncrypted)
        return true;
    // The checksum covers the bytes as they are stored.
    KChainedFile* stream = mImpl->mStreamBelowCipher ? mImpl->mStreamBelowCipher : mImpl->mStream.get();
    bool isIntact = KCrcFile(0, stream, KChainedFile::eRead, false).CheckCrc();
    if (!isIntact)
        mImpl->SetError(eCrcCheckFailed);
    return isIntact;
}

/// Enciphers all that follows. The key stands before it, among bytes without a meaning.
bool KNyxImpl::BeginEncipheredPart(bool isWriting)
{
    unsigned char block[kKeyBlockSize];
    if (isWriting) {
        std::random_device random;
        for (unsigned char& byte : block)
            byte = (unsigned char)random();
    }
    size_t count = isWriting ? mStream->Write(block, sizeof block) : mStream->Read(block, sizeof block);
    if (count < sizeof block) {
        SetError(isWriting ? KNyx::eNoSpaceLeft : KNyx::eFileCorrupted);
        return false;
    }
    long position = mStream->GetPosition();
    mStreamBelowCipher = mStream.get();
    mStream = std::make_unique<KEncryptedFile>(block + kKeyOffset, position, mStream.release(),
                                               isWriting ? KChainedFile::eWrite : KChainedFile::eRead, true);
    return true;
}

} // namespace nyxsdk_cm_infra

/*
 * Reads and writes what stands before the content of a field file. Reading tries the binary head,
 * then the text line, and then lets the extended header replace the version found so far; after
 * that the version is judged, an enciphered part is begun and the sections are sought. Writing
 * takes five steps, which ProjectWriteHeader chains in the order they need. The two directions
 * meet in mIsBinary, mIsSwapped, mIsEncrypted and mFileVersion, and several constants below serve
 * both, so a change to one of those alters reading and writing together.
 */
#include "nyxfilesdk/fileio/fields/field_header.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_value.h"
#include "nyxfilesdk/io/writer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

// A binary file begins with this text, its zero, a mark, the byte order and the version.
constexpr char kBinaryTitle[] = "Morvane NYX Binary  ";
constexpr char kBinaryMark = 0x1A;
// The array's size counts its closing zero: the title takes 20 + 1 bytes, the mark stands at 21,
// the byte order at 22, the version at 23, and the whole head has 27 bytes.
constexpr size_t kMarkOffset = sizeof kBinaryTitle;
constexpr size_t kOrderOffset = kMarkOffset + 1;
constexpr size_t kVersionOffset = kOrderOffset + 1;
constexpr size_t kBinaryHeaderSize = kVersionOffset + sizeof(uint32_t);
constexpr int kOldBinaryVersion = 3000; // stands for all before 6000

constexpr const char* kExtendedHeader = "NYXHeaderExtension";
// ReadExtendedHeader compares this number with 1001, 1002 and 1003 before it reads the parts that
// came with them. New fields need a higher number and a test of their own there.
constexpr int kExtendedHeaderVersion = 1003;
// Written as the stamp's "Version" and also the least that the reader accepts, so raising it makes
// existing stamps count as absent.
constexpr int kTimeStampVersion = 1000;
constexpr const char* kCreator = "NYX SDK/NYX Plugins version \"0.0.Bastil\"";

// clang-format off
constexpr std::pair<const char*, unsigned int kLocalTime::*> kTimeFields[] = {
    {"Year",        &kLocalTime::mYear},
    {"Month",       &kLocalTime::mMonth},
    {"Day",         &kLocalTime::mDay},
    {"Hour",        &kLocalTime::mHour},
    {"Minute",      &kLocalTime::mMinute},
    {"Second",      &kLocalTime::mSecond},
    {"Millisecond", &kLocalTime::mMilliSecond},
};

// An early product numbered its files by its own version.
constexpr std::pair<std::string_view, int> kOldProductVersions[] = {
    {"1.5", 1000}, {"2.7", 2001}, {"3.0", 3000}, {"4.0", 4000}, {"4.1", 4001}, {"4.5", 4050},
};
// clang-format on
constexpr std::string_view kOldProduct = "Tavisor";

KString GetVersionText(int version)
{
    int major, minor, revision;
    KNyx::ProjectConvertVersionNumber(version, major, minor, revision);
    return KString(major) + "." + minor + "." + revision;
}

} // namespace

void KNyx::ProjectConvertVersionNumber(int version, int& major, int& minor, int& revision)
{
    // The last two digits are the revision and the hundreds the minor number: 4050 gives 4, 0 and
    // 50, and 7100 gives 7, 1 and 0.
    major = version / 1000;
    minor = version % 1000 / 100;
    revision = version % 100;
}

bool KNyxImpl::ReadHeader(EHeader header, const KOpening& opening)
{
    KNyxFileHeaderInfo* const info = opening.info;
    // The caller may use the same info for several files. These two flags are cleared, while the
    // other members are not, so they tell whether the resolution and the time stamp come from this
    // file.
    if (info) {
        info->mCreationTimeStampPresent = false;
        info->mDefaultRenderResolution.mIsOK = false;
    }
    // A failed binary test puts the stream back, so the text test starts at the same byte.
    mIsBinary = ReadBinaryHeader();
    if (!mIsBinary && !ReadTextHeader()) {
        if (header == eNeedsHeader) {
            SetError(KNyx::eFileCorrupted, KString("File is corrupted ") + mFullFileName);
            return false;
        }
        mFileVersion = 1000;
    }
    // Judged by the version of the first head. ReadExtendedHeader may replace mFileVersion
    // afterwards, but this stays.
    mIsEmbedded = mFileVersion >= 2000;

    // The list of the extended header moves the stream as it reads. The position passes that
    // header in a binary file, and stays where it was in a text file or when there is no such
    // header.
    long position = mStream->GetPosition();
    if (!ReadExtendedHeader(position, info))
        return false;
    mStream->SetPosition(position);
    // Whole major versions are accepted or refused: 7500 / 1000 gives 7, which needs mNyx7Support.
    const int major = mFileVersion / 1000;
    if (major > 7 || (major == 7 && !mNyx7Support)) {
        SetError(KNyx::eVersionNotSupportedYet, KString("NYX file version ") + GetVersionText(mFileVersion) +
                                                    " is not supported in this product");
        mSections = {{0, mFileVersion}}; // callers ask for the version
        return false;
    }
    // The CRC is checked for enciphered files when the caller asks for it, and before the
    // enciphered part is begun. If either step fails, no sections are sought.
    if (mIsEncrypted && ((opening.checkCrc && !mFile.CheckCRC()) || !BeginEncipheredPart(false)))
        return false;
    FindSections();
    return !opening.openMainSection || mFile.ProjectOpenMainSection();
}

/// Leaves the stream behind the header, or where it stood when there is none.
bool KNyxImpl::ReadBinaryHeader()
{
    const long position = mStream->GetPosition();
    char header[kBinaryHeaderSize] = {};
    // A file with fewer bytes than the head is not an error here, since it may be a short text.
    // The title is compared with its zero but without regard to case.
    if (mStream->Read(header, sizeof header) < sizeof header ||
        !EqualNoCase({header, sizeof kBinaryTitle}, {kBinaryTitle, sizeof kBinaryTitle})) {
        mStream->SetPosition(position);
        return false;
    }
    mIsSwapped = header[kOrderOffset] != 0;
    // The number is stored in the byte order of the file, so that byte has to be looked at first.
    mFileVersion = LoadNumber<int>(header + kVersionOffset, mIsSwapped);
    return true;
}

/// Reads "; NYX 7.0.0 project file", with any product's name and a revision or none. The line stays in the
/// stream, as a comment, but not the mark of UTF-8 before it.
bool KNyxImpl::ReadTextHeader()
{
    const long position = mStream->GetPosition();
    char text[64] = {};
    mStream->ReadString(text, sizeof text);
    const size_t markSize = std::string_view(text).starts_with(kUtf8Mark) ? kUtf8Mark.size() : 0;
    mStream->SetPosition(position + long(markSize));

    const char* const line = text + markSize;
    KTokenWalker words(line + 1, " \t\r\n");
    std::string_view product, version, project, file;
    if (line[0] != ';' || !words.Next(product) || !words.Next(version) || !words.Next(project) ||
        !words.Next(file) || !EqualNoCase(project, "project") || !EqualNoCase(file, "file"))
        return false;

    // A missing revision stays 0, so "7.1" and "7.1.0" give the same version.
    int numbers[3] = {};
    size_t count = 0;
    for (std::string_view rest = version; count < 3 && !rest.empty(); ++count) {
        size_t length = IsAsciiDigit(rest[0]) ? ParseNumber(rest, numbers[count]) : 0;
        rest.remove_prefix(length);
        if (length == 0 || (!rest.empty() && (rest[0] != '.' || count == 2)))
            return false;
        // Drops the dot: the condition counts as 1 while something is left, and as 0 at the end,
        // where there is nothing to remove.
        rest.remove_prefix(!rest.empty());
    }
    if (count < 2)
        return false;
    // The limit keeps the product with 1000 within an int. The remainders keep the minor number to
    // one digit and the revision to two, so neither runs into the next place: "7.4.2" gives 7402.
    const int major = std::min(numbers[0], 1'000'000);
    mFileVersion = major * 1000 + numbers[1] % 10 * 100 + numbers[2] % 100;
    if (product == kOldProduct) {
        // The sum above makes 2700 of "2.7", and the table turns it into 2001. A version that is
        // not listed keeps the sum.
        for (auto [text, number] : kOldProductVersions) {
            if (version == text)
                mFileVersion = number;
        }
    }
    return true;
}

bool KNyxImpl::ReadExtendedHeader(long& position, KNyxFileHeaderInfo* info)
{
    KNyxFieldList header(*mStream, position, GetStreamEnd(), mIsBinary, mIsSwapped);
    // A file without this block is not corrupt: the version of the first head then stands.
    if (!header.SetPositionToFirstBlock(kExtendedHeader, position))
        return true;
    if (!header.Parse()) {
        SetError(KNyx::eFileCorrupted);
        return false;
    }
    // The reading calls on mFile below work on mBlock. It points to a local list, so it must be
    // cleared again before this method returns.
    mBlock = &header;
    bool isKnown = true;
    const int version = mFile.FieldReadI("NYXHeaderVersion");
    mFileVersion = mFile.FieldReadI("NYXVersion");
    if (mIsBinary) {
        const int encryption = mFile.FieldReadI("EncryptionType");
        mIsEncrypted = encryption == 1;
        isKnown = encryption == 0 || encryption == 1;
        if (!isKnown)
            SetError(KNyx::eVersionNotSupportedYet, "Encryption type is not supported");
    }

    // A missing block is passed over without an error, and its members of info stay as they were.
    auto readBlock = [&](const char* name, auto readFields) {
        if (mFile.FieldReadBegin(name) && mFile.FieldReadBlockBegin()) {
            readFields();
            mFile.FieldReadBlockEnd();
        }
    };
    if (info && version >= 1001) {
        readBlock("CurrentCameraResolution", [&] {
            KDefaultRenderResolution& resolution = info->mDefaultRenderResolution;
            resolution.mCameraName = mFile.FieldReadC("CameraName");
            resolution.mResolutionMode = mFile.FieldReadC("CameraResolutionMode");
            resolution.mResolutionW = mFile.FieldReadD("CameraResolutionW");
            resolution.mResolutionH = mFile.FieldReadD("CameraResolutionH");
            resolution.mIsOK = true;
        });
    }
    if (info && version >= 1002) {
        readBlock("CreationTimeStamp", [&] {
            info->mCreationTimeStampPresent = mFile.FieldReadI("Version") >= kTimeStampVersion;
            if (info->mCreationTimeStampPresent) {
                for (auto [name, part] : kTimeFields)
                    info->mCreationTimeStamp.*part = mFile.FieldReadUI(name);
            }
        });
        info->mCreator = mFile.FieldReadC("Creator");
    }
    if (info && version >= 1003) {
        readBlock("OtherFlags", [&] {
            info->mPLE = mFile.FieldReadI("FlagPLE") == 1;
            info->mIOPlugin = mFile.FieldReadI("FlagIOPlugin") == 1;
        });
    }
    // An unknown encryption type does not stop the reading above, so info is filled even then, but
    // the derived reader is not called and opening fails. That reader needs mBlock, which is why
    // it runs before the list is let go.
    bool isRead = isKnown && (!info || info->ReadExtendedHeaderInformation(&mFile));
    mBlock = nullptr;
    return isRead;
}

bool KNyx::ProjectWriteHeader(KNyxFileHeaderInfo* info)
{
    // The chain stops at the first step that fails, so no later part is written behind an
    // incomplete one.
    return ProjectWrite_BeginFileHeader() && ProjectWrite_BeginExtendedHeader() &&
           ProjectWrite_WriteExtendedHeader(info) && ProjectWrite_EndExtendedHeader() &&
           ProjectWrite_EndFileHeader();
}

bool KNyx::ProjectWrite_BeginFileHeader()
{
    if (!mImpl->IsOpened()) {
        mImpl->SetError(eFileNotCreated, KString("Unable to create file ") + mImpl->mFullFileName);
        return false;
    }
    mImpl->mIsWritingSection = true;
    if (!mImpl->mIsBinary) {
        const KString version = GetVersionText(mImpl->mFileVersion);
        WriteComments(KString(" NYX ") + version + " project file");
        WriteComments(" Copyright (C) Morvane");
        WriteComments(" All rights reserved.");
        WriteComments(" ----------------------------------------------------");
        WriteComments("");
        return true;
    }
    char header[kBinaryHeaderSize] = {};
    std::memcpy(header, kBinaryTitle, sizeof kBinaryTitle);
    header[kMarkOffset] = kBinaryMark;
    header[kOrderOffset] = mImpl->mIsSwapped;
    // Version 5800 is written here as 3000 and in "NYXVersion" as 5800, from where
    // ReadExtendedHeader takes it back. Version 7100 is the same in both places.
    const int version = mImpl->mFileVersion < 6000 ? kOldBinaryVersion : mImpl->mFileVersion;
    StoreNumber(header + kVersionOffset, version, mImpl->mIsSwapped);
    if (mImpl->mStream->Write(header, sizeof header) < sizeof header)
        mImpl->SetError(eNoSpaceLeft);
    return true;
}

bool KNyx::ProjectWrite_BeginExtendedHeader()
{
    // The block stays open until ProjectWrite_EndExtendedHeader. Fields written in between land
    // where ReadExtendedHeaderInformation can read them.
    FieldWriteBegin(kExtendedHeader);
    FieldWriteBlockBegin();
    return true;
}

bool KNyx::ProjectWrite_WriteExtendedHeader(const KNyxFileHeaderInfo* info)
{
    FieldWriteI("NYXHeaderVersion", kExtendedHeaderVersion);
    FieldWriteI("NYXVersion", mImpl->mFileVersion);
    if (mImpl->mIsBinary)
        FieldWriteI("EncryptionType", mImpl->mIsEncrypted);

    auto writeBlock = [&](const char* name, auto writeFields) {
        FieldWriteBegin(name);
        FieldWriteBlockBegin();
        writeFields();
        FieldWriteBlockEnd();
        FieldWriteEnd();
    };
    const KDefaultRenderResolution* resolution = info ? &info->mDefaultRenderResolution : nullptr;
    if (resolution && resolution->mIsOK && !resolution->mResolutionMode.IsEmpty()) {
        writeBlock("CurrentCameraResolution", [&] {
            FieldWriteC("CameraName", resolution->mCameraName);
            FieldWriteC("CameraResolutionMode", resolution->mResolutionMode);
            FieldWriteD("CameraResolutionW", resolution->mResolutionW);
            FieldWriteD("CameraResolutionH", resolution->mResolutionH);
        });
    }
    // The time comes from the state of the file, not from info, whose stamp is for reading.
    writeBlock("CreationTimeStamp", [&] {
        FieldWriteI("Version", kTimeStampVersion);
        for (auto [name, part] : kTimeFields)
            FieldWriteI(name, int(mImpl->mCreationTime.*part));
    });
    FieldWriteC("Creator", kCreator);
    writeBlock("OtherFlags", [&] {
        FieldWriteI("FlagPLE", 0);
        if (mImpl->mWriter && !mImpl->mWriter->IsGenuine())
            FieldWriteI("FlagIOPlugin", 1);
    });
    return true;
}

bool KNyx::ProjectWrite_EndExtendedHeader()
{
    FieldWriteBlockEnd();
    FieldWriteEnd();
    return true;
}

bool KNyx::ProjectWrite_EndFileHeader()
{
    if (!mImpl->IsOpened())
        return false;
    // The list is closed before the enciphered part begins. SetPositionToFirstBlock looks for that
    // closing record right behind the extended header and passes it.
    if (mImpl->mIsEncrypted) {
        mImpl->mRecords.EndList();
        if (!mImpl->BeginEncipheredPart(true))
            return false;
    }
    return mImpl->BeginSection();
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_provenance.h"
#include "nyxfilesdk/fileio/fields/field_value.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

// A footer: the source check, zeros up to the next multiple of 16, at least one, and this trailer.
constexpr long kAlignment = 16;
constexpr long kMarkOffset = 128;
constexpr long kTrailerSize = kMarkOffset + sizeof(KFieldMark);

constexpr long kMostPadding = 64 << 10; // the largest blocks of disks and tapes

constexpr const char* kCreator = "NYX SDK/NYX Plugins build ";
constexpr int kDefaultExtensionVersion = 4000;

KString GetCreationTimeText(const kLocalTime& time)
{
    char text[96];
    std::snprintf(text, sizeof text, "%04u-%02u-%02u %02u:%02u:%02u:%03u", time.mYear, time.mMonth, time.mDay,
                  time.mHour, time.mMinute, time.mSecond, time.mMilliSecond);
    return text;
}

kLocalTime ParseCreationTime(std::string_view text)
{
    kLocalTime time;
    for (unsigned int* part : {&time.mYear, &time.mMonth, &time.mDay, &time.mHour, &time.mMinute,
                               &time.mSecond, &time.mMilliSecond}) {
        text.remove_prefix(ParseNumber(text, *part));
        text.remove_prefix(std::min<size_t>(text.size(), 1));
    }
    return time;
}

/// Where a section begins, 0 for the main one, and its version.
struct KTrailer
{
    long mSectionStart;
    int mVersion;
};

/// Looks for the trailer of the section that ends there.
bool FindTrailer(KChainedFile& stream, long end, bool isSwapped, KTrailer& trailer)
{
    const long position = end / kAlignment * kAlignment - kTrailerSize;
    char bytes[kTrailerSize];
    if (position < 0)
        return false;
    stream.SetPosition(position);
    if (stream.Read(bytes, sizeof bytes) < sizeof bytes ||
        std::memcmp(bytes + kMarkOffset, kSectionEndMark.data(), sizeof kSectionEndMark) != 0)
        return false;
    const long distance = LoadNumber<uint32_t>(bytes, isSwapped);
    trailer = {distance ? position - distance : 0, LoadNumber<int>(bytes + 4, isSwapped)};
    return true;
}

/// The end of the sections without the padding that a file got on its way, up to a whole block of a disk.
/// Zeros, but what a cipher makes of them are other bytes: the same ones every 16.
long FindEndBeforePadding(KChainedFile& stream, long begin, long end)
{
    begin = std::max(begin, end - kMostPadding - kAlignment);
    std::string bytes(size_t(std::max(end - begin, 0L)), '\0');
    stream.SetPosition(begin);
    bytes.resize(stream.Read(bytes.data(), bytes.size()));
    const std::string last = bytes.substr(bytes.size() - std::min(bytes.size(), size_t(kAlignment)));
    while (!bytes.empty() && bytes.ends_with(last))
        bytes.resize(bytes.size() - last.size());
    return begin + long(bytes.size());
}

/// Whether another section follows a footer that begins there, although no trailer leads to it: the file has
/// lost its end.
bool IsCutOffAfter(KChainedFile& stream, long footer, long end)
{
    const long position = footer + long(sizeof(KFieldMark));
    const long next = position + kAlignment - position % kAlignment + kTrailerSize;
    std::string bytes(size_t(std::clamp(end - next, 0L, 64L)), '\0');
    stream.SetPosition(next);
    bytes.resize(stream.Read(bytes.data(), bytes.size()));
    return bytes.find("FileId") != std::string::npos;
}

/// A trailer and the zeros before it, to be written at the position.
std::string MakeTrailer(long position, KTrailer trailer, bool isSwapped)
{
    const long gap = kAlignment - position % kAlignment;
    std::string bytes(size_t(gap + kTrailerSize), '\0');
    if (trailer.mSectionStart)
        StoreNumber(&bytes[size_t(gap)], uint32_t(position + gap - trailer.mSectionStart), isSwapped);
    StoreNumber(&bytes[size_t(gap + 4)], trailer.mVersion, isSwapped);
    std::memcpy(&bytes[size_t(gap + kMarkOffset)], kSectionEndMark.data(), sizeof kSectionEndMark);
    return bytes;
}

} // namespace

void KNyxImpl::FindSections()
{
    const long mainStart = mStream->GetPosition();
    mSections = {{mainStart, mFileVersion}};
    if (!mIsBinary)
        return;
    long end = GetSectionsEnd();
    for (KTrailer trailer; FindTrailer(*mStream, end, mIsSwapped, trailer); end = trailer.mSectionStart) {
        if (trailer.mSectionStart == 0 && trailer.mVersion != 0)
            mSections[0].mVersion = trailer.mVersion;
        if (trailer.mSectionStart <= mainStart || trailer.mSectionStart >= end)
            break;
        mSections.push_back(
            {trailer.mSectionStart, trailer.mVersion ? trailer.mVersion : kDefaultExtensionVersion});
    }
    std::reverse(mSections.begin() + 1, mSections.end());
    mStream->SetPosition(mainStart);
}

long KNyxImpl::GetSectionsEnd()
{
    const long end = GetStreamEnd();
    KTrailer trailer;
    if (FindTrailer(*mStream, end, mIsSwapped, trailer))
        return end;
    const long endBeforePadding = FindEndBeforePadding(*mStream, mSections[0].mStart, end);
    return FindTrailer(*mStream, endBeforePadding, mIsSwapped, trailer) ? endBeforePadding : end;
}

bool KNyx::ProjectOpenSection(int index)
{
    if (mImpl->mCurrentSection >= 0)
        return false;
    if (index < 0 || index >= int(mImpl->mSections.size())) {
        mImpl->SetError(eSectionMissing);
        return false;
    }
    mImpl->mCurrentSection = index;
    std::unique_ptr<KNyxFieldList>& list = index == 0 ? mImpl->mMainList : mImpl->mExtensionList;
    if (!list) {
        const size_t next = size_t(index) + 1;
        const long end =
            next < mImpl->mSections.size() ? mImpl->mSections[next].mStart : mImpl->GetStreamEnd();
        list = std::make_unique<KNyxFieldList>(*mImpl->mStream, mImpl->mSections[size_t(index)].mStart, end,
                                               mImpl->mIsBinary, mImpl->mIsSwapped);
        if (!mImpl->ReadSection(*list, end)) {
            list.reset();
            mImpl->ClearSection();
            mImpl->SetError(eFileCorrupted);
            return false;
        }
    }
    mImpl->mBlock = list.get();

    // The password stands among the records; older files have another name for it.
    mImpl->mIsPasswordProtected = mImpl->mIsBinary && (FieldReadBegin("NodeId") || FieldReadBegin("Param2a"));
    if (mImpl->mIsPasswordProtected) {
        int size = 0;
        const void* text = FieldReadR(&size);
        mImpl->mPassword.assign(static_cast<const char*>(text), size_t(size));
    }
    list->ResetPosition();
    return true;
}

bool KNyxImpl::ReadSection(KNyxFieldList& list, long sectionEnd)
{
    if (!list.Parse())
        return false;
    if (!mIsBinary)
        return true;

    mBlock = &list;
    KFieldMark fileId = {};
    char* fileIdBytes = reinterpret_cast<char*>(fileId.data());
    const bool hasFileId = mFile.FieldReadBegin("FileId");
    const bool hasSource = !hasFileId && mFile.FieldReadBegin("Source"); // older
    if (hasFileId) {
        int size = 0;
        const void* bytes = mFile.FieldReadR(&size);
        std::string_view(static_cast<const char*>(bytes), size_t(size)).copy(fileIdBytes, sizeof fileId);
    } else if (hasSource) {
        KString::ViewOf(mFile.FieldReadC()).copy(fileIdBytes, sizeof fileId);
    }
    const bool hasTime = mFile.FieldReadBegin("CreationTime");
    if (hasTime)
        mCreationTime = ParseCreationTime(mFile.FieldReadC());

    const long end = list.GetEnd();
    if (hasTime && (hasFileId || hasSource)) {
        KFieldMark check;
        mStream->SetPosition(end);
        return mStream->Read(check.data(), sizeof check) == sizeof check &&
               TestSourceCheck(check, fileId, mCreationTime) && !IsCutOffAfter(*mStream, end, sectionEnd);
    }
    if (hasTime || hasFileId || hasSource)
        return false;
    // The oldest files have neither. Then nothing follows the records but a trailer, or what fills the last
    // block of a cipher.
    const long rest = sectionEnd - end;
    return rest < (mIsEncrypted ? kAlignment : 1) || rest == kAlignment - end % kAlignment + kTrailerSize;
}

bool KNyxImpl::BeginSection()
{
    mSections.push_back({mStream->GetPosition(), mFileVersion});
    mCurrentSection = int(mSections.size()) - 1;
    mIsWritingSection = true;
    WriteSectionHeader();
    return !HasError();
}

void KNyxImpl::WriteSectionHeader()
{
    const KFieldMark fileId = CreateFileId(mCreationTime);
    if (mIsBinary)
        mFile.FieldWriteR("FileId", fileId.data(), sizeof fileId);
    mFile.FieldWriteC("CreationTime", GetCreationTimeText(mCreationTime));
    mFile.FieldWriteC("Creator", kCreator);
}

void KNyxImpl::WriteFooter()
{
    const KFieldMark check = CreateSourceCheck(mCreationTime);
    const KSection& section = mSections[size_t(mCurrentSection)];
    std::string footer(check.begin(), check.end());
    footer += MakeTrailer(mStream->GetPosition() + long(sizeof check),
                          {mCurrentSection == 0 ? 0 : section.mStart, section.mVersion}, mIsSwapped);
    if (mStream->Write(footer.data(), footer.size()) < footer.size())
        SetError(KNyx::eNoSpaceLeft);
}

void KNyx::ProjectCloseSection()
{
    if (mImpl->mIsWritingSection) {
        mImpl->mRecords.EndList();
        if (mImpl->IsOpened()) {
            if (mImpl->mIsBinary && mImpl->mCurrentSection >= 0)
                mImpl->WriteFooter();
            if (!mImpl->mStream->Flush())
                mImpl->SetError(eNoSpaceLeft);
            if (GetLastErrorID() == eNoSpaceLeft && mImpl->mOpenMode == KNyxImpl::eReadWrite &&
                mImpl->mCurrentSection > 0) {
                // Sections are found from the end of the file: those before this one would be lost.
                mImpl->mStream->ClearError();
                mImpl->mStream->Truncate(size_t(mImpl->mSections.back().mStart));
                mImpl->mSections.pop_back();
            }
        }
    } else if (mImpl->mCurrentSection == 0) {
        mImpl->AddSectionHeader();
    }
    mImpl->ClearSection();
}

/// Gives a file from before section headers its header and footer, if it is open for changes. An import
/// leaves it as it is: others may be reading it at this moment.
void KNyxImpl::AddSectionHeader()
{
    unsigned long size;
    const long end = mMainList->GetEnd();
    if (mReader || !mIsBinary || mOpenMode != eReadWrite || mIsEncrypted || HasError() ||
        mStream->GetMemoryFileInfo(size) || GetStreamEnd() != end || mMainList->FindField("FileId") ||
        mMainList->FindField("Source") || mMainList->FindField("CreationTime"))
        return;
    // The new records begin where the last, empty one stood.
    const long lastRecord = end - long(KFieldRecordHeader::kSize);
    mStream->SetPosition(lastRecord);
    mIsWritingSection = true;
    WriteSectionHeader();
    mRecords.EndList();
    WriteFooter();
    if (mStream->Flush() && !HasError())
        return;
    // No space: the file must stay readable.
    mStream->ClearError();
    mStream->Truncate(size_t(end)); // first, so that nothing waits for space any more
    mStream->SetPosition(lastRecord);
    mStream->Write(KFieldRecordHeader::kLast, KFieldRecordHeader::kSize);
    mStream->Flush();
}

void KNyxImpl::ClearSection()
{
    mBlock = nullptr;
    mExtensionList.reset();
    if (mMainList)
        mMainList->ResetPosition();
    mCurrentSection = -1;
    mIsWritingSection = false;
    mIsPasswordProtected = false;
    mPassword.clear();
    mRecords.Reset();
}

bool KNyx::ProjectCreateExtensionSection(bool overwriteLast)
{
    KNyxImpl& file = *mImpl;
    const bool isCreated = file.mOpenMode == KNyxImpl::eCreated;
    // With an error nothing could be written, and the section to overwrite would be lost.
    if (!file.IsOpened() || file.HasError() || file.mCurrentSection >= 0 || !file.mIsBinary ||
        (!isCreated && (file.mOpenMode != KNyxImpl::eReadWrite || file.mIsEncrypted)))
        return false;
    long end = isCreated ? file.GetStreamEnd() : file.GetSectionsEnd();
    KTrailer trailer;
    if (!isCreated && !FindTrailer(*file.mStream, end, file.mIsSwapped, trailer)) {
        // An old file: without a trailer the sections could not be told apart.
        const std::string bytes = MakeTrailer(end, {0, file.mFileVersion}, file.mIsSwapped);
        file.mStream->SetPosition(end);
        if (file.mStream->Write(bytes.data(), bytes.size()) < bytes.size() || !file.mStream->Flush()) {
            file.mStream->ClearError();
            file.mStream->Truncate(size_t(end));
            return false;
        }
        end += long(bytes.size());
    } else if (!isCreated && overwriteLast && file.mSections.size() > 1) {
        end = file.mSections.back().mStart;
        if (file.mStream->Truncate(size_t(end)) != 0)
            return false;
        file.mSections.pop_back();
    }
    file.mStream->SetPosition(end);
    if (file.BeginSection())
        return true;
    file.mSections.pop_back();
    file.ClearSection();
    return false;
}

bool KNyx::ProjectRemoveLastExtensionSection()
{
    KNyxImpl& file = *mImpl;
    if (!file.IsOpened() || file.mCurrentSection >= 0 || !file.mIsBinary || file.mIsEncrypted ||
        file.mOpenMode != KNyxImpl::eReadWrite || file.mSections.size() < 2)
        return false;
    if (file.mStream->Truncate(size_t(file.mSections.back().mStart)) != 0) {
        file.mStream->ClearError();
        return false;
    }
    file.mSections.pop_back();
    return true;
}

int KNyx::ProjectGetExtensionSectionCount() const { return std::max(0, int(mImpl->mSections.size()) - 1); }
int KNyx::ProjectGetCurrentSection() const { return mImpl->mCurrentSection; }
int KNyx::ProjectGetCurrentSectionMode() const { return mImpl->mIsWritingSection; }
int KNyx::ProjectGetCurrentSectionVersion() const { return mImpl->GetSectionVersion(); }

int KNyx::ProjectGetSectionVersion(int index) const
{
    return index >= 0 && index < int(mImpl->mSections.size()) ? mImpl->mSections[size_t(index)].mVersion : 0;
}

} // namespace nyxsdk_cm_infra

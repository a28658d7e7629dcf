/*
 * Moves typed values in and out of the nested records of a field file, and keeps what must last
 * from one record to the next. On the way out objects become ids, and the tables of originals,
 * templates and renamed properties must be filled before the objects that depend on them. On the
 * way in ids are resolved through the map that AddObject fills, and damage is noted while the read
 * goes on.
 */
#include "nyxfilesdk/nyxioplugins/native/record_io.h"

#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/base/memory_reserve.h"
#include "nyxfilesdk/base/time_value.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

KRecordScope::~KRecordScope()
{
    const bool hasBlock = mPart & eBlock;
    const bool hasRecord = mPart & eRecord;
    // The block lies inside the record, so it has to end first. eRecordWithBlock is 3, the bits of
    // eRecord (1) and eBlock (2) together, and passes both tests.
    if (hasBlock)
        mIsReading ? mFile.FieldReadBlockEnd() : mFile.FieldWriteBlockEnd();
    if (hasRecord)
        mIsReading ? mFile.FieldReadEnd() : mFile.FieldWriteEnd();
}

// Writing

KRecordWriter::KRecordWriter(KNyx& file, KNyxDocument& document, KError& error)
    : mFile(file), mDocument(document), mScene(KNyxCast<KNyxScene>(&document)),
      mRootNode(mScene ? mScene->GetRootNode() : nullptr), mError(error)
{}

void KRecordWriter::Add(KTime value) { mFile.FieldWriteT(value); }

void KRecordWriter::PutHeadline(const char* text)
{
    mFile.WriteComments("");
    mFile.WriteComments(KString(" ") + text);
    mFile.WriteComments(KString('-', 66));
    mFile.WriteComments("");
}

void KRecordWriter::AddBytes(int size, const KByteSource& source)
{
    Add(size);
    mFile.FieldWriteBlockBegin();
    // With a size of 0 the block is still written, but stays empty. The size has to match what the
    // source gives: NextBytes fails on fewer bytes and ignores a surplus.
    if (size > 0) {
        mFile.FieldWriteBegin("BinaryData");
        const int maximum = mFile.GetFieldRMaxChunkSize();
        for (std::span<const char> bytes = source(maximum); !bytes.empty(); bytes = source(maximum))
            mFile.FieldWriteR(bytes.data(), int(bytes.size()));
        mFile.FieldWriteEnd();
    }
    mFile.FieldWriteBlockEnd();
}

/// The address, which no two living objects share.
long long KRecordWriter::GetId(const KNyxObject* object) const
{
    return object == mRootNode ? 0 : (long long)(reinterpret_cast<intptr_t>(object));
}

const KString* KRecordWriter::FindOriginalName(const KNyxObject* original) const
{
    auto found = mOriginalNames.find(original);
    return found != mOriginalNames.end() ? &found->second : nullptr;
}

KNyxObject* KRecordWriter::GetOriginal(const KNyxObject& object) const
{
    KNyxObject* original = object.GetReferenceTo();
    // A reader makes the object by cloning, which gives no other class than the original's.
    return FindOriginalName(original) && original->IsRuntime(object.GetRuntimeClassId()) ? original : nullptr;
}

// The answer for a class is fixed at the first question. AddTemplate has to come before it, since
// a type added later isn't seen.
bool KRecordWriter::HasTemplate(const KNyxObject& object)
{
    const kNyxClassId classId = object.GetRuntimeClassId();
    auto [found, isNew] = mClassTemplates.try_emplace(classId.GetClassIdInfo());
    if (isNew)
        found->second = mTemplates.contains(classId.GetNyxFileTypeName(true));
    return found->second;
}

void KRecordWriter::Rename(const KNyxProperty& property, const KString& name)
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    mPropertyNames[{handle.GetPage(), handle.GetId()}] = name;
}

KString KRecordWriter::GetName(const KNyxProperty& property) const
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    const auto found = mPropertyNames.find({handle.GetPage(), handle.GetId()});
    return found != mPropertyNames.end() ? found->second : property.GetHierarchicalName();
}

// Reading

KRecordReader::KRecordReader(KNyx& file, KNyxSdkManager& manager, KNyxDocument* document, KError& error)
    : mFile(file), mManager(manager), mDocument(document), mScene(KNyxCast<KNyxScene>(document)),
      mError(error)
{}

KRecordScope KRecordReader::Open(const char* name)
{
    return {mFile, true, mFile.FieldReadBegin(name) ? KRecordScope::eRecord : KRecordScope::eNothing};
}

KRecordScope KRecordReader::OpenBlock()
{
    return {mFile, true, mFile.FieldReadBlockBegin() ? KRecordScope::eBlock : KRecordScope::eNothing};
}

void KRecordReader::Next(KTime& value) { value = mFile.FieldReadT(); }

bool KRecordReader::IsArrayNext() const
{
    // Lower-case type codes stand for arrays: 'd' differs from its upper case and is one, while
    // 'D' is not.
    const char code = mFile.FieldReadGetType();
    return code != ToAsciiUpper(code);
}

bool KRecordReader::GetMatrix(const char* name, KNyxMatrixRows& matrix)
{
    auto record = Open(name);
    if (!record)
        return false;
    std::span<const double> elements = NextNumbers<double>(name);
    elements = elements.first(std::min<size_t>(elements.size(), 16));
    double* rows = matrix;
    // The fill begins where the copy ended: after 12 elements it sets the last 4 to 0.
    std::fill(std::ranges::copy(elements, rows).out, rows + 16, 0.0);
    return true;
}

bool KRecordReader::NextBytes(const KByteSink& sink)
{
    auto fail = [&](KNyxReaderErrors::EError error) {
        mError.SetLastError(error, "Error decoding binary data chunk.");
        return false;
    };
    // Counts down to 0. A size of 0 succeeds even without a block, and a negative one skips the
    // loop and fails at the end.
    int missing = Next<int>();
    auto block = OpenBlock();
    while (block && missing > 0) {
        auto record = Open("BinaryData");
        if (!record)
            break;
        while (missing > 0 && mFile.FieldReadGetRemain() > 0) {
            int size = 0;
            const char* bytes = static_cast<const char*>(mFile.FieldReadR(&size));
            // With 10 bytes missing, a chunk of 16 gives the sink only 10.
            size = std::min(size, missing);
            if (!bytes)
                return fail(KNyxReaderErrors::eFileCorrupted);
            if (!sink({bytes, size_t(size)}))
                return fail(KNyxReaderErrors::eFileNotCreated);
            missing -= size;
        }
    }
    return missing == 0 || fail(KNyxReaderErrors::eFileCorrupted);
}

// A refusal costs nothing: of 32 MiB, a request for 20 leaves 12, then 16 are refused and 12 still
// pass. A negative size counts as 0, or else it would raise the allowance.
bool KRecordReader::MayFillIn(int64_t size)
{
    if (size > mFillInAllowance)
        return false;
    mFillInAllowance -= std::max<int64_t>(size, 0);
    return true;
}

void KRecordReader::CheckMemory()
{
    constexpr std::chrono::milliseconds kInterval(20); // too short to fill much, and long beside the question
    if (const auto now = std::chrono::steady_clock::now(); now - mLastMemoryCheck > kInterval) {
        mLastMemoryCheck = now;
        const uint64_t free = platform::GetAvailableMemory();
        // The mark can only rise. If at most 16 GiB were seen free, the reserve is spent below 1
        // GiB. The first measurement sets the mark, so it never spends the reserve.
        mMostFreeMemory = std::max(mMostFreeMemory, free);
        if (free < mMostFreeMemory / 16)
            KMemoryReserve::Spend();
    }
    KMemoryReserve::Checkpoint();
}

KNyxObject* KRecordReader::FindObject(long long id) const
{
    // In a scene 0 never reaches the map, so an object added under that id is not found.
    if (id == 0 && mScene)
        return mScene->GetRootNode();
    return mObjects.Find(id);
}

void KRecordReader::DoWorkAfterConnections()
{
    // The list is emptied before the work runs, so work that adds more doesn't disturb the loop.
    // What it adds waits for the next call.
    for (const std::function<void()>& work : std::exchange(mWorkAfterConnections, {}))
        work();
}

void KRecordReader::AddNotice(const KString& text) { (mNotices += text) += '\n'; }

void KRecordReader::ReportDamage(const char* record)
{
    mIsDamaged = true;
    const KString owner = mHead.name.IsEmpty() ? KString() : KString(" of \"") + mHead.name + "\"";
    AddNotice(KString("The record ") + record + owner + " is damaged");
}

void KRecordReader::CheckFile(const char* record)
{
    const KNyx::EError error = mFile.GetLastErrorID();
    if (error == KNyx::eFileCorrupted || error == KNyx::eReadError) {
        ReportDamage(record);
        // Without this the next check would blame a later record for the same damage. Other errors
        // stay in place.
        mFile.GetError().ClearLastError();
    }
}

} // namespace nyxsdk_cm_infra

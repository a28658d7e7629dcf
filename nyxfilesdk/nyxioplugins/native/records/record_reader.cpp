/*
 * Walks the records of a field file and turns what they hold into values, matrices, bytes, ids and
 * objects. Callers enter a record or its block through a scope, take its values in order with
 * Next, and leave when the scope ends. Names become numeric ids that lead to objects, so a
 * connection can name an object before it is read. Readers of nested scenes keep ids and objects
 * of their own, but notices, damage, the fill-in allowance and the named files belong to the
 * outermost reader.
 */
#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

KRecordReader::KRecordReader(KNyx& file, ELayout layout, KNyxSdkManager& manager, KNyxDocument* document,
                             KError& error)
    : mFile(file), mLayout(layout), mManager(manager), mDocument(document),
      mScene(KNyxCast<KNyxScene>(document)), mError(error)
{}

KRecordReader::KRecordReader(KRecordReader& outer, ELayout layout, KNyxScene& scene)
    : KRecordReader(outer.mFile, layout, outer.mManager, &scene, outer.mError)
{
    mOptions = outer.mOptions;
    // Taken from the outer reader instead of its address, so at any depth one step leads to the
    // reader that holds the shared state.
    mOutermost = outer.mOutermost;
    mDepth = outer.mDepth + 1;
}

KRecordScope KRecordReader::Open(const char* name)
{
    const bool isThere = *name && mFile.FieldReadBegin(name);
    return {mFile, true, isThere ? KRecordScope::eRecord : KRecordScope::eNothing};
}

KRecordScope KRecordReader::OpenBlock()
{
    return {mFile, true, mFile.FieldReadBlockBegin() ? KRecordScope::eBlock : KRecordScope::eNothing};
}

void KRecordReader::Next(KTime& value) { value = mFile.FieldReadT(); }

bool KRecordReader::IsArrayNext() const
{
    const char code = mFile.FieldReadGetType();
    // Arrays have a lower-case type code, single values an upper-case one: 'd' differs from 'D',
    // while 'D' equals itself.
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
    // With 12 stored numbers the last four elements become 0; numbers past the 16th were cut off
    // above.
    std::fill(std::ranges::copy(elements, rows).out, rows + 16, 0.0);
    return true;
}

bool KRecordReader::NextBytes(const KByteSink& sink)
{
    auto fail = [&](KNyxReaderErrors::EError error) {
        mError.SetLastError(error, "Error decoding binary data chunk.");
        return false;
    };
    // The total size stands in front, and the bytes follow in pieces. A negative size skips the
    // loop and fails at the end; 0 succeeds even without a block.
    int missing = Next<int>();
    auto block = OpenBlock();
    while (block && missing > 0) {
        auto record = Open("BinaryData");
        if (!record)
            break;
        while (missing > 0 && mFile.FieldReadGetRemain() > 0) {
            int size = 0;
            const char* bytes = static_cast<const char*>(mFile.FieldReadR(&size));
            // Cuts a piece that is longer than the rest: of 10 announced bytes in pieces of 6 and
            // 6, the sink gets 6 and 4.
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

bool KRecordReader::MayFillIn(int64_t size)
{
    if (size > mOutermost->mFillInAllowance)
        return false;
    // A refusal costs nothing, so a smaller request may still pass. The maximum keeps a negative
    // size from enlarging the allowance.
    mOutermost->mFillInAllowance -= std::max<int64_t>(size, 0);
    return true;
}

const KNyxDataType& KRecordReader::FindDataType(std::string_view name)
{
    if (mLastDataType.second && mLastDataType.first == name)
        return *mLastDataType.second;
    if (const auto found = mDataTypes.find(name); found != mDataTypes.end()) {
        // The view points into the map's key, which stays in place when the map grows. Erasing
        // entries would leave it dangling.
        mLastDataType = *found;
        return *found->second;
    }
    const KNyxDataType* type = &FindStoredDataType(KString(name));
    if (type->Valid())
        mDataTypes.emplace(name, type);
    return *type;
}

long long KRecordReader::GetId(std::string_view storedName)
{
    if (storedName == kStoredRootName)
        return 0;
    // Each unnamed object gets an id of its own, or they would replace one another in the map of
    // objects.
    if (storedName.empty())
        return MakeId();
    long long& id = mIds[storedName];
    // 0 marks a name that is new here, since made ids start at 1.
    if (id == 0)
        id = MakeId();
    return id;
}

KNyxObject* KRecordReader::FindObject(long long id) const
{
    if (id == 0 && mScene && !(Is(eEarly5) && mObjects.contains(0))) // there a model may have its name
        return mScene->GetRootNode();
    const auto found = mObjects.find(id);
    return found == mObjects.end() || KEndingGuard::HasEnded(found->second) ? nullptr : found->second;
}

KString KRecordReader::FindFile(const KString& name)
{
    return mOutermost->mNamedFiles.FindAsNamed(KFullPath(mFile.GetFullFilePath("")), name);
}

KString KRecordReader::FindMovedFile(const KString& name)
{
    return mOutermost->mNamedFiles.Find(KFullPath(mFile.GetFullFilePath("")), name);
}

void KRecordReader::DoWorkAfterConnections()
{
    // The list is emptied before the work runs, so work that adds more doesn't disturb this loop;
    // the addition waits for the next call.
    for (const std::function<void()>& work : std::exchange(mWorkAfterConnections, {}))
        work();
}

void KRecordReader::AddNotice(const KString& text) { (mOutermost->mNotices += text) += '\n'; }

void KRecordReader::ReportDamage(const char* record)
{
    mOutermost->mIsDamaged = true;
    const KString owner = mHead.name.IsEmpty() ? KString() : KString(" of \"") + mHead.name + "\"";
    AddNotice(KString("The record ") + record + owner + " is damaged");
}

void KRecordReader::CheckFile(const char* record)
{
    const KNyx::EError error = mFile.GetLastErrorID();
    if (error == KNyx::eFileCorrupted || error == KNyx::eReadError) {
        ReportDamage(record);
        // Otherwise the next check would blame its own record for the same error. Other errors
        // stay set.
        mFile.GetError().ClearLastError();
    }
}

} // namespace nyxsdk_cm_infra

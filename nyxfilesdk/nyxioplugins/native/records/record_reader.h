#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/fileio/fields/field_array_reader.h"
#include "nyxfilesdk/fileio/fields/field_value.h"
#include "nyxfilesdk/fileio/fields/passed_records.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/nyxioplugins/native/import_options.h"
#include "nyxfilesdk/nyxioplugins/native/records/layout.h"
#include "nyxfilesdk/nyxioplugins/native/records/name_ids.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_scope.h"
#include "nyxfilesdk/objects/object.h"

#include <climits>
#include <concepts>
#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

class KPropertyTemplates;
class KReadReferences;

/// What stands before the block of an object's record.
struct KObjectHead
{
    long long id = 0;
    KString name; // without the prefix of the class
    KString subtype;
    KNyxObject* original = nullptr; // what the object is to be made from
    KNyxDocument* document = nullptr;
    KString originalName = {}; // what the references call it
};

/// Reads records. They are found by name, and each is read once: asking again for a name gives the next one.
/// It borrows a field file, works in the block that is open there, and leaves it as it found it.
class KRecordReader
{
public:
    /// The document may be null as long as only the header is read.
    KRecordReader(KNyx& file, ELayout layout, KNyxSdkManager& manager, KNyxDocument* document, KError& error);
    /// For a scene inside the open block. It shares allowance, notices and damage with the outer reader.
    KRecordReader(KRecordReader& outer, ELayout layout, KNyxScene& scene);
    /// How many scenes lie around this one.
    int GetDepth() const { return mDepth; }

    KNyx& GetFile() const { return mFile; }
    ELayout GetLayout() const { return mLayout; }
    /// Whether the layout is one of these.
    bool Is(unsigned layouts) const { return mLayout & layouts; }
    KNyxSdkManager& GetManager() const { return mManager; }
    KNyxDocument* GetDocument() const { return mDocument; }
    /// The same, unless it is no scene.
    KNyxScene* GetScene() const { return mScene; }
    KError& GetError() const { return mError; }

    /// The values of the next record of that name; those that it lacks are 0 or empty. False, with the
    /// arguments as they were, when there is no such record.
    template <class... Values>
    bool Get(const char* name, Values&... values)
    {
        if (!mFile.FieldReadBegin(name))
            return false;
        (Next(values), ...);
        mFile.FieldReadEnd();
        return true;
    }
    /// Enters the next record of that name. Next gives its values. Nothing goes by an empty name: records
    /// without one are damage.
    [[nodiscard]] KRecordScope Open(const char* name);
    /// Enters the block of the open record.
    [[nodiscard]] KRecordScope OpenBlock();
    /// Reads values and enters the block of the next record of that name that has one. In a condition it goes
    /// through all of them: while (auto block = in.OpenBlock("TimeMarker", markerName))
    template <class... Values>
    [[nodiscard]] KRecordScope OpenBlock(const char* name, Values&... values)
    {
        while (mFile.FieldReadBegin(name)) {
            (Next(values), ...);
            if (mFile.FieldReadBlockBegin())
                return {mFile, true, KRecordScope::eRecordWithBlock};
            CheckFile(name);
            mFile.FieldReadEnd();
        }
        return {mFile, true, KRecordScope::eNothing};
    }
    /// The array or the list of numbers of the next record of that name; empty without one. Valid until the
    /// next call.
    template <class Number>
    std::span<const Number> GetNumbers(const char* name)
    {
        auto record = Open(name);
        return record ? NextNumbers<Number>(name) : std::span<const Number>();
    }
    /// The same without a copy: replaces the elements of one of the library's arrays. Each takes so many
    /// numbers, and its other components become 0.
    template <class Number, class Array>
    void GetNumbers(const char* name, Array& array, int size = 1);
    /// Missing elements are 0. False, with the matrix as it was, when there is no such record.
    bool GetMatrix(const char* name, KNyxMatrixRows& matrix);

    // The next value of the open record.

    // clang-format off
    void Next(bool& value)               { value = mFile.FieldReadI() != 0; }
    void Next(char& value)               { value = mFile.FieldReadCH(); }
    void Next(signed char& value)        { value = mFile.FieldReadByte(); }
    void Next(unsigned char& value)      { value = mFile.FieldReadUByte(); }
    void Next(short& value)              { value = mFile.FieldReadShort(); }
    void Next(unsigned short& value)     { value = mFile.FieldReadUShort(); }
    void Next(int& value)                { value = mFile.FieldReadI(); }
    void Next(unsigned int& value)       { value = mFile.FieldReadUI(); }
    void Next(long long& value)          { value = mFile.FieldReadLL(); }
    void Next(unsigned long long& value) { value = mFile.FieldReadULL(); }
    void Next(float& value)              { value = mFile.FieldReadF(); }
    void Next(double& value)             { value = mFile.FieldReadD(); }
    void Next(KTime& value);
    void Next(KString& value)            { value = mFile.FieldReadC(); }
    // clang-format on
    template <class Enum>
    requires std::is_enum_v<Enum>
    void Next(Enum& value) { value = Enum(mFile.FieldReadI()); }
    template <int count>
    void Next(KVectorValue<double, count>& value)
    {
        mFile.FieldReadDn(value, count);
    }
    void Next(KNyxColor& value)
    {
        double components[4];
        mFile.FieldReadDn(components, 4);
        value = KNyxColor(components[0], components[1], components[2], components[3]);
    }
    /// Before version 7 files have a name in its place.
    long long NextId() { return Is(eVersion7) ? mFile.FieldReadLL() : GetId(mFile.FieldReadC()); }
    /// Null for an object that the file does not have.
    void Next(KNyxObject*& object) { object = FindObject(NextId()); }
    template <class Value>
    Value Next()
    {
        Value value{};
        Next(value);
        return value;
    }
    /// Takes the next bytes; false refuses them.
    using KByteSink = std::function<bool(std::span<const char> bytes)>;
    /// Reads what AddBytes wrote, never more than the size that stands in front. False, with an error, when
    /// bytes are missing or refused.
    bool NextBytes(const KByteSink& sink);

    /// Whether so many bytes may be spent on values that the file announces and does not hold. All its
    /// records share one allowance: many small ones must not take the memory either.
    bool MayFillIn(int64_t size);

    /// The head of the object that is being read.
    KObjectHead mHead;
    KImportOptions mOptions;
    /// While the records of an attribute are read inside those of a node.
    KInsideAttribute mInside;
    /// While an object is read from the block that it has for the time when its original is there.
    bool mIsInOwnBody = false;
    /// Of the properties of classes, by their pages.
    std::unordered_map<const KNyxPropertyPage*, KPassedRecords> mPassedRecords;
    // What objects are made from. Null in a file without.
    KReadReferences* mReferences = nullptr;
    const KPropertyTemplates* mTemplates = nullptr;

    /// The data type of that name, else the one that the format calls so. Invalid for neither.
    const KNyxDataType& FindDataType(std::string_view name);

    // Objects by their ids. Of a scene, 0 is the root node.

    /// The id that stands for a stored name, "Model::Arm", also ahead of its object.
    long long GetId(std::string_view storedName);
    /// That of a node, with or without its prefix.
    long long GetNodeId(const char* name)
    {
        return GetId(KString("Model::") + KNyxObject::StripPrefix(name));
    }
    /// One that no name leads to.
    long long MakeId() { return ++mLastId; }
    void ExpectObjects(size_t count) { mObjects.reserve(count); }
    void AddObject(long long id, KNyxObject& object) { mObjects[id] = &object; }
    void RemoveObject(long long id) { mObjects.erase(id); }
    KNyxObject* FindObject(long long id) const;

    /// The file that the name leads to as seen from this one, or another whose name differs in case alone.
    /// Empty when there is none.
    KString FindFile(const KString& name);
    /// The same for a file that may have moved with this one (KNamedFiles::Find). The name when there is
    /// none.
    KString FindMovedFile(const KString& name);

    /// Has the work done when all objects are connected.
    void AfterConnections(std::function<void()> work) { mWorkAfterConnections.push_back(std::move(work)); }
    void DoWorkAfterConnections();

    // What the user should know of the read: a line for each thing that is missing.

    void AddNotice(const KString& text);
    const KString& GetNotices() const { return mOutermost->mNotices; }
    /// The read goes on, and fails in the end.
    void ReportDamage(const char* record);
    /// Blames this record for the damage that the field file has met since the last check.
    void CheckFile(const char* record);
    bool IsDamaged() const { return mOutermost->mIsDamaged; }

private:
    template <class Number>
    std::span<const Number> NextNumbers(const char* name, const KArrayRoom<Number>& room = {});
    template <class Number>
    std::optional<std::span<Number>> NextList(const KArrayRoom<Number>& room);
    /// Whether the next value is an array of any type.
    bool IsArrayNext() const;

    struct KNameHash : std::hash<std::string_view>
    {
        using is_transparent = void;
    };

    KNyx& mFile;
    ELayout mLayout;
    KNyxSdkManager& mManager;
    KNyxDocument* mDocument;
    KNyxScene* mScene;
    KError& mError;
    KRecordReader* mOutermost = this;
    int mDepth = 0;
    std::unordered_map<long long, KNyxObject*> mObjects;
    KNameIds mIds; // by stored names
    long long mLastId = 0;
    std::unordered_map<std::string, const KNyxDataType*, KNameHash, std::equal_to<>> mDataTypes;
    std::pair<std::string_view, const KNyxDataType*> mLastDataType = {}; // many records have that of the last
    std::vector<std::function<void()>> mWorkAfterConnections;
    std::vector<std::byte> mNumbers; // of the last list
    int64_t mFillInAllowance = 32 << 20;
    KNamedFiles mNamedFiles;
    KString mNotices;
    bool mIsDamaged = false;
};

template <class Number, class Array>
void KRecordReader::GetNumbers(const char* name, Array& array, int size)
{
    auto prepare = [&](int count) {
        return array.Prepare(count) ? reinterpret_cast<Number*>(array.GetArray()) : nullptr;
    };
    auto record = Open(name);
    if (!record ||
        NextNumbers<Number>(name, {prepare, size, array.GetTypeSize() / int(sizeof(Number))}).empty())
        array.Clear();
}

template <class Number>
std::span<const Number> KRecordReader::NextNumbers(const char* name, const KArrayRoom<Number>& room)
{
    const auto numbers = IsArrayNext() ? ReadFieldArray(mFile, room) : NextList(room);
    if (!numbers) {
        mFile.GetError().SetLastErrorID(KNyx::eFileCorrupted);
        CheckFile(name);
    }
    return numbers.value_or(std::span<Number>());
}

/// Older files hold each number as a value of its own.
template <class Number>
std::optional<std::span<Number>> KRecordReader::NextList(const KArrayRoom<Number>& room)
{
    const int count = mFile.FieldReadGetRemain() / room.mSize;
    const size_t total = size_t(count) * size_t(room.mWidth);
    if (count == 0)
        return std::span<Number>();
    if (!room.mMake)
        mNumbers.resize(total * sizeof(Number));
    Number* numbers = room.mMake ? room.mMake(count) : reinterpret_cast<Number*>(mNumbers.data());
    if (!numbers)
        return std::nullopt;
    if (!ReadFieldValues(mFile, numbers, size_t(count), room.mSize, room.mWidth))
        return std::nullopt;
    return std::span(numbers, total);
}

} // namespace nyxsdk_cm_infra

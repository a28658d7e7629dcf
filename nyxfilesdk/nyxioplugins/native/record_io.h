#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/id_map.h"
#include "nyxfilesdk/fileio/field_array_reader.h"
#include "nyxfilesdk/fileio/field_array_writer.h"
#include "nyxfilesdk/fileio/field_file.h"
#include "nyxfilesdk/fileio/field_value.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/objects/object.h"

#include <chrono>
#include <climits>
#include <concepts>
#include <cstddef>
#include <functional>
#include <map>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

// Records of native files as typed values: out.Put("Step", 4, 4) writes what in.Get("Step", u, v) reads. Both
// classes borrow a field file, work in the block that is open there, and leave it as they found it.

/// Ends a record, its block or both when it goes out of scope. Of a reader it is false when there was none.
class KRecordScope
{
public:
    enum EPart { eNothing, eRecord, eBlock, eRecordWithBlock };

    KRecordScope(KNyx& file, bool isReading, EPart part) : mFile(file), mIsReading(isReading), mPart(part) {}
    KRecordScope(const KRecordScope&) = delete;
    KRecordScope& operator=(const KRecordScope&) = delete;
    ~KRecordScope();

    explicit operator bool() const { return mPart != eNothing; }

private:
    KNyx& mFile;
    bool mIsReading;
    EPart mPart;
};

/// Writes records.
class KRecordWriter
{
public:
    /// Errors that don't concern the file itself go to the error record.
    KRecordWriter(KNyx& file, KNyxDocument& document, KError& error);

    KNyx& GetFile() const { return mFile; }
    /// What is being written; its members may lie in documents inside it.
    KNyxDocument& GetDocument() const { return mDocument; }
    /// The same, unless it is no scene.
    KNyxScene* GetScene() const { return mScene; }
    KError& GetError() const { return mError; }

    /// A record with these values.
    template <class... Values>
    void Put(const char* name, const Values&... values)
    {
        mFile.FieldWriteBegin(name);
        (Add(values), ...);
        mFile.FieldWriteEnd();
    }
    /// The same with a block, which is open as long as the result lives.
    template <class... Values>
    [[nodiscard]] KRecordScope OpenBlock(const char* name, const Values&... values)
    {
        mFile.FieldWriteBegin(name);
        (Add(values), ...);
        mFile.FieldWriteBlockBegin();
        return {mFile, false, KRecordScope::eRecordWithBlock};
    }
    /// A record with an array of count items of so many numbers each; none when it is empty. The stride, in
    /// bytes, leads from one item to the next; 0 stands for items without gaps.
    template <class Number>
    void PutNumbers(const char* name, const Number* values, size_t count, int size = 1, int stride = 0)
    {
        if (count == 0)
            return;
        mFile.FieldWriteBegin(name);
        WriteFieldArray(mFile, int(std::min<size_t>(count, INT_MAX)), values, size, stride);
        mFile.FieldWriteEnd();
    }
    /// The same for items that are not at hand as the file holds them. They are made some at a time, in their
    /// order: make(first, numbers) fills the span with those from the first one on.
    template <class Number, class Make>
    void PutMadeNumbers(const char* name, int count, int size, Make make);
    void PutMatrix(const char* name, const KNyxMatrixRows& matrix)
    {
        PutNumbers(name, static_cast<const double*>(matrix), 16);
    }
    /// Four lines of comment, in text files.
    void PutHeadline(const char* text);

    // A value of the open record.

    // clang-format off
    void Add(std::same_as<bool> auto value) { mFile.FieldWriteI(value); }
    void Add(char value)               { mFile.FieldWriteCH(value); }
    void Add(signed char value)        { mFile.FieldWriteByte(value); }
    void Add(unsigned char value)      { mFile.FieldWriteUByte(value); }
    void Add(short value)              { mFile.FieldWriteShort(value); }
    void Add(unsigned short value)     { mFile.FieldWriteUShort(value); }
    void Add(int value)                { mFile.FieldWriteI(value); }
    void Add(unsigned int value)       { mFile.FieldWriteUI(value); }
    void Add(long long value)          { mFile.FieldWriteLL(value); }
    void Add(unsigned long long value) { mFile.FieldWriteULL(value); }
    void Add(float value)              { mFile.FieldWriteF(value); }
    void Add(double value)             { mFile.FieldWriteD(value); }
    void Add(KTime value);
    void Add(const char* value)        { mFile.FieldWriteC(value); }
    void Add(const KString& value)     { mFile.FieldWriteC(value); }
    // clang-format on
    template <class Enum>
    requires std::is_enum_v<Enum>
    void Add(Enum value) { mFile.FieldWriteI(int(value)); }
    /// All components.
    template <int count>
    void Add(const KVectorValue<double, count>& value)
    {
        mFile.FieldWriteDn(value, count);
    }
    void Add(const KNyxColor& value)
    {
        for (double component : {value.mRed, value.mGreen, value.mBlue, value.mAlpha})
            Add(component);
    }
    /// Refers to the object. Null stands for none.
    void Add(const KNyxObject* object) { mFile.FieldWriteLL(GetId(object)); }

    /// Gives the next bytes, at most so many, and none at the end. They stay valid until the next call.
    using KByteSource = std::function<std::span<const char>(int maximum)>;
    /// The size and, in a block of its own, the bytes. They are the last value of their record.
    void AddBytes(int size, const KByteSource& source);

    // Objects made from another one leave out what is equal there, when the file says which one it is.

    void NameOriginal(const KNyxObject& original, const KString& name) { mOriginalNames[&original] = name; }
    /// Null for an original that has no name in the file.
    const KString* FindOriginalName(const KNyxObject* original) const;
    /// What the object was made from; null when it has to be written in full.
    KNyxObject* GetOriginal(const KNyxObject& object) const;

    // Objects also leave out what is equal in their class, when the file holds a template for their type.

    void AddTemplate(const KString& type) { mTemplates.insert(type); }
    bool HasTemplate(const KNyxObject& object);

    /// From now on the property has another name in the file than in its object.
    void Rename(const KNyxProperty& property, const KString& name);
    KString GetName(const KNyxProperty& property) const;

    /// The files of the pictures that are embedded so far, by what they are called in the records.
    std::unordered_map<KString, KString> mMediaSources;

private:
    long long GetId(const KNyxObject* object) const;

    KNyx& mFile;
    KNyxDocument& mDocument;
    KNyxScene* mScene;
    const KNyxObject* mRootNode;
    KError& mError;
    std::unordered_map<const KNyxObject*, KString> mOriginalNames;
    std::unordered_set<KString> mTemplates;                           // by the names of their types
    std::unordered_map<const KNyxClassIdInfo*, bool> mClassTemplates; // which classes have one
    std::map<std::pair<const KNyxPropertyPage*, int>, KString> mPropertyNames;
};

template <class Number, class Make>
void KRecordWriter::PutMadeNumbers(const char* name, int count, int size, Make make)
{
    if (count == 0)
        return;
    const int step = std::min(count, int(kFieldPieceSize / sizeof(Number)) / size);
    std::vector<Number> numbers(size_t(step * size));
    mFile.FieldWriteBegin(name);
    KFieldArrayWriter<Number> array(mFile, count, size);
    for (int first = 0, made; first < count; first += made) {
        made = std::min(step, count - first);
        make(first, std::span(numbers.data(), size_t(made * size)));
        array.Add(numbers.data(), made);
    }
    array.End();
    mFile.FieldWriteEnd();
}

/// What stands before the block of an object's record.
struct KObjectHead
{
    long long id = 0;
    KString name; // without the prefix of the class
    KString subtype;
    KNyxObject* original = nullptr; // what the object is to be made from
    KNyxDocument* document = nullptr;
};

/// Reads records. They are found by name, and each is read once: asking again for a name gives the next one.
class KRecordReader
{
public:
    /// The document may be null as long as only the header is read.
    KRecordReader(KNyx& file, KNyxSdkManager& manager, KNyxDocument* document, KError& error);

    KNyx& GetFile() const { return mFile; }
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
    /// Enters the next record of that name. Next gives its values.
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
    /// Null for an object that the file does not have.
    void Next(KNyxObject*& object) { object = FindObject(mFile.FieldReadLL()); }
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
    /// A checkpoint of the memory reserve, between records that copy what the file holds once: shapes,
    /// instances and objects with a template. A small file can ask for any amount with them, and the system
    /// would rather end the process than refuse it. So the read ends when nearly all is gone that was free at
    /// its beginning.
    void CheckMemory();

    /// The head of the object that is being read.
    KObjectHead mHead;

    // Objects by their ids. Of a scene, 0 is the root node.

    void AddObject(long long id, KNyxObject& object) { mObjects[id] = &object; }
    void RemoveObject(long long id) { mObjects[id] = nullptr; }
    KNyxObject* FindObject(long long id) const;

    /// Has the work done when all objects are connected.
    void AfterConnections(std::function<void()> work) { mWorkAfterConnections.push_back(std::move(work)); }
    void DoWorkAfterConnections();

    // What the user should know of the read: a line for each thing that is missing.

    void AddNotice(const KString& text);
    const KString& GetNotices() const { return mNotices; }
    /// The read goes on, and fails in the end.
    void ReportDamage(const char* record);
    /// Blames this record for the damage that the field file has met since the last check.
    void CheckFile(const char* record);
    bool IsDamaged() const { return mIsDamaged; }

private:
    template <class Number>
    std::span<const Number> NextNumbers(const char* name, const KArrayRoom<Number>& room = {});
    template <class Number>
    std::optional<std::span<Number>> NextList(const KArrayRoom<Number>& room);
    /// Whether the next value is an array of any type.
    bool IsArrayNext() const;

    KNyx& mFile;
    KNyxSdkManager& mManager;
    KNyxDocument* mDocument;
    KNyxScene* mScene;
    KError& mError;
    KIdMap<KNyxObject> mObjects;
    std::vector<std::function<void()>> mWorkAfterConnections;
    std::vector<std::byte> mNumbers; // of the last list
    int64_t mFillInAllowance = 32 << 20;
    std::chrono::steady_clock::time_point mLastMemoryCheck = std::chrono::steady_clock::now();
    uint64_t mMostFreeMemory = 0;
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
    for (Number* item = numbers; item < numbers + total; item += room.mWidth) {
        for (int i = 0; i < room.mWidth; ++i)
            item[i] = i < room.mSize ? Next<Number>() : Number();
    }
    return std::span(numbers, total);
}

} // namespace nyxsdk_cm_infra

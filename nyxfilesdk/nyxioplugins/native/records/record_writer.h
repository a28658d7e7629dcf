#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/fileio/fields/field_array_writer.h"
#include "nyxfilesdk/fileio/fields/field_value.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/nyxioplugins/native/records/layout.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_scope.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <climits>
#include <concepts>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KStoredNames;
struct KObjectKind;

struct KPropertyTexts
{
    KString name;
    const char* typeName;
    const char* formatName;   // of such values in the format
    const char* animatedName; // what stands in its place where the property is animatable
};

/// The binary records of a class's properties, which each object repeats for all that it has not set itself.
/// Empty for a class whose objects can't.
struct KClassRecords
{
    std::string bytes;
    std::vector<size_t> places; // in the bytes, by id, and the end
};

/// Writes records as typed values: out.Put("Step", 4, 4) writes what in.Get("Step", u, v) reads.
/// It borrows a field file, works in the block that is open there, and leaves it as it found it.
class KRecordWriter
{
public:
    /// Errors that don't concern the file itself go to the error record.
    KRecordWriter(KNyx& file, ELayout layout, KNyxDocument& document, KError& error);

    KNyx& GetFile() const { return mFile; }
    ELayout GetLayout() const { return mLayout; }
    /// Whether the layout is one of these.
    bool Is(unsigned layouts) const { return mLayout & layouts; }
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
    /// bytes, leads from one item to the next; 0 stands for items without gaps. Before version 7 each number
    /// is a value of its own, and an empty list a record without values.
    template <class Number>
    void PutNumbers(const char* name, const Number* values, size_t count, int size = 1, int stride = 0)
    {
        if (count == 0 && Is(eVersion7))
            return;
        mFile.FieldWriteBegin(name);
        if (Is(eVersion7))
            WriteFieldArray(mFile, int(std::min<size_t>(count, INT_MAX)), values, size, stride);
        else
            WriteFieldValues(mFile, values, count, size, stride);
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
    /// A record "Content" with the bytes of the file, which the user calls by the name. It has none when they
    /// were written before or can't be read, or must stay behind, which leaves an error.
    void PutContent(const KNyxObject& user, const KString& name, const KString& path);
    /// Of the objects that lose something for this reason, the first one tells.
    void WarnOnce(const KNyxObject& object, const char* reason);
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
    /// Refers to the object, by its id or its stored name. Null stands for none.
    void Add(const KNyxObject* object);
    /// With the prefix of its class. Before version 7 no other object has it, and it is empty for an object
    /// that the file does not hold.
    KString GetStoredName(const KNyxObject& object) const;

    /// Gives the next bytes, at most so many, and none at the end. They stay valid until the next call.
    using KByteSource = std::function<std::span<const char>(int maximum)>;
    /// The size and, in a block of its own, the bytes. They are the last value of their record.
    void AddBytes(int size, const KByteSource& source);

    // Objects made from another one leave out what is equal there, when the file says which one it is.

    struct KOriginal
    {
        KString name;
        bool isInternal;
        const char* recordName = nullptr; // once it is written
    };
    void NameOriginal(const KNyxObject& original, const KOriginal& names) { mOriginals[&original] = names; }
    /// The object stands in the record that begins. Before version 7 an original in the file counts only
    /// behind its own record, and only for records of the same name.
    void BeginObject(const KNyxObject& object, const char* recordName);
    /// What the file calls the original of the object; null when readers are to know of none.
    const KString* FindOriginalName(const KNyxObject& object) const;
    /// What the object was made from; null when it has to be written in full.
    KNyxObject* GetOriginal(const KNyxObject& object) const;

    // Objects also leave out what is equal in their class, when the file holds a template for it. Those of a
    // host's class write all: a program may not know it, or know other defaults.

    void AddTemplate(const kNyxClassId& classId) { mTemplates.insert(classId.GetClassIdInfo()); }
    bool HasTemplate(const KNyxObject& object) const;

    /// As FindObjectKind, but each class is looked up once.
    const KObjectKind* FindKind(const KNyxObject& object);

    /// From now on the property has another name in the file than in its object. With several it stands there
    /// under each, and with an empty one not at all.
    void Rename(const KNyxProperty& property, const KString& name);
    /// Its own name, unless it has got others.
    std::span<const KString> GetNames(const KNyxProperty& property, const KString& own) const;
    bool HasRenamed(const KNyxPropertyPage& page) const;
    /// The same for an object, in version 7.
    void Rename(const KNyxObject& object, const KString& name) { mObjectNames[&object] = name; }

    /// While the originals in other documents are written, in full and with names that count from this file.
    bool mIsOutside = false;

    KExportOptions mOptions;
    /// Before version 7. They are set ahead of the first record that names an object.
    const KStoredNames* mNames = nullptr;
    KExportTarget mTarget;
    /// Of version 5: whether its models have blocks with their properties.
    bool mHasPropertyBlocks = false;
    /// Of the scene of a pose: the writer of the pose.
    const KRecordWriter* mOuter = nullptr;
    /// The videos that version 5 has written, for the summary.
    int mMediaCount = 0;
    /// What it calls the pictures of textures and cameras.
    std::unordered_map<const KNyxObject*, KString> mMediaNames;
    /// While the records of an attribute are written inside those of a node.
    KInsideAttribute mInside;
    /// What the records of the properties of classes begin with, by their descriptions.
    std::unordered_map<const KNyxPropertyInfo*, KPropertyTexts> mClassTexts;
    /// By the page of the class, and whether its objects are the attributes of models.
    std::map<std::pair<const KNyxPropertyPage*, bool>, KClassRecords> mClassRecords;
    /// The files of the pictures that are embedded so far, by what they are called in the records.
    std::unordered_map<KString, KString> mMediaSources;
    /// Whether videos leave their media to the section of embedded files, as in texts.
    bool mHoldsMediaOnce = false;
    /// See KNyxStreamOptionsNyxWriter.
    KString mFolderAlong;

private:
    long long GetId(const KNyxObject* object) const;
    const KOriginal* FindOriginal(const KNyxObject& object) const;

    std::unordered_map<const KNyxObject*, KString> mObjectNames;
    KNyx& mFile;
    ELayout mLayout;
    KNyxDocument& mDocument;
    KNyxScene* mScene;
    const KNyxObject* mRootNode;
    KError& mError;
    std::unordered_map<const KNyxObject*, KOriginal> mOriginals;
    const char* mRecordName = "";
    std::unordered_set<std::string_view> mLossReasons;
    std::unordered_map<const KNyxClassIdInfo*, const KObjectKind*> mKinds;
    std::unordered_set<const KNyxClassIdInfo*> mTemplates; // the classes that have one
    std::map<std::pair<const KNyxPropertyPage*, int>, std::vector<KString>> mPropertyNames;
};

template <class Number, class Make>
void KRecordWriter::PutMadeNumbers(const char* name, int count, int size, Make make)
{
    if (count == 0)
        return PutNumbers<Number>(name, nullptr, 0);
    const int step = std::min(count, int(kFieldPieceSize / sizeof(Number)) / size);
    std::vector<Number> numbers(size_t(step * size));
    mFile.FieldWriteBegin(name);
    std::optional<KFieldArrayWriter<Number>> array;
    if (Is(eVersion7))
        array.emplace(mFile, count, size);
    for (int first = 0, made; first < count; first += made) {
        made = std::min(step, count - first);
        make(first, std::span(numbers.data(), size_t(made * size)));
        if (array)
            array->Add(numbers.data(), made);
        else
            WriteFieldValues(mFile, numbers.data(), size_t(made), size, 0);
    }
    if (array)
        array->End();
    mFile.FieldWriteEnd();
}

} // namespace nyxsdk_cm_infra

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
    const char* typeName;     // of the data type
    const char* formatName;   // the format's name for the type
    const char* animatedName; // the same for an animatable property
};

/// The binary records of a class's properties. An object repeats those of all properties that it hasn't set.
/// Empty if the objects of the class can't do so.
struct KClassRecords
{
    std::string bytes;
    std::vector<size_t> places; // where the records begin, by id, and the end of the last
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
    /// The document that is written. Its members may also lie in documents inside it.
    KNyxDocument& GetDocument() const { return mDocument; }
    /// The same document if it is a scene, else null.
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
    /// A record with an array: each of the items has "size" numbers. The stride, in bytes, leads from one
    /// item to the next; 0 stands for items without gaps. An empty array has no record. Before version 7 each
    /// number is a value of its own, and an empty array has a record without values.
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
    /// The same for items that are computed for the file, some at a time and in their order:
    /// make(first, numbers) fills the span with the numbers of the items from index "first" on.
    template <class Number, class Make>
    void PutMadeNumbers(const char* name, int count, int size, Make make);
    void PutMatrix(const char* name, const KNyxMatrixRows& matrix)
    {
        PutNumbers(name, static_cast<const double*>(matrix), 16);
    }
    /// A record "Content" with the bytes of a file that the user, an object, calls by the name. It is empty
    /// if the bytes were written before or can't be read and, with an error, if the file must stay behind.
    void PutContent(const KNyxObject& user, const KString& name, const KString& path);
    /// Warns only of the first object that loses something for this reason.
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
    /// The object's name in the file, with the prefix of its class. Before version 7 it is unique, and empty
    /// for an object that the file does not hold.
    KString GetStoredName(const KNyxObject& object) const;

    /// Returns the next bytes, up to the maximum, and none at the end. They stay valid until the next call.
    using KByteSource = std::function<std::span<const char>(int maximum)>;
    /// Adds the size and, in a block, the bytes. The record can have no further value.
    void AddBytes(int size, const KByteSource& source);

    // The record of an instance leaves out values that are equal in its original, if the file names that.

    struct KOriginal
    {
        KString name;
        bool isInternal;
        const char* recordName = nullptr; // null until its record begins
    };
    void NameOriginal(const KNyxObject& original, const KOriginal& names) { mOriginals[&original] = names; }
    /// Is called when the record of an object begins. Before version 7 an original in the same file counts
    /// only for objects whose records have the same name, and stand behind its own record.
    void BeginObject(const KNyxObject& object, const char* recordName);
    /// The name of the object's original in the file. Null if readers are to make an object without original.
    const KString* FindOriginalName(const KNyxObject& object) const;
    /// The original of the object. Null if the object has to be written in full.
    KNyxObject* GetOriginal(const KNyxObject& object) const;

    // Records also leave out values that are equal in the object's class, if the file has a template for it.
    // Objects of a host's class have all values: a program may not know the class, or its defaults.

    void AddTemplate(const kNyxClassId& classId) { mTemplates.insert(classId.GetClassIdInfo()); }
    bool HasTemplate(const KNyxObject& object) const;

    /// As FindObjectKind, but each class is looked up once.
    const KObjectKind* FindKind(const KNyxObject& object);

    /// Gives the property another name in the file. If it gets several names, it has a record for each, and
    /// with nothing but an empty name it has none.
    void Rename(const KNyxProperty& property, const KString& name);
    /// The names of the property in the file: those that it got, else its own.
    std::span<const KString> GetNames(const KNyxProperty& property, const KString& own) const;
    bool HasRenamed(const KNyxPropertyPage& page) const;
    /// The same for an object, in version 7.
    void Rename(const KNyxObject& object, const KString& name) { mObjectNames[&object] = name; }

    /// True while the originals in other documents are written: in full, with paths that hold for this file.
    bool mIsOutside = false;

    KExportOptions mOptions;
    /// The names of objects before version 7. They are set before the first record that names an object.
    const KStoredNames* mNames = nullptr;
    KExportTarget mTarget;
    /// Whether the records of nodes in version 5 have blocks of properties.
    bool mHasPropertyBlocks = false;
    /// For the scene inside a pose: the writer of the pose.
    const KRecordWriter* mOuter = nullptr;
    /// How many media a file of version 5 has, for its summary.
    int mMediaCount = 0;
    /// The names of the media of textures and cameras in version 5.
    std::unordered_map<const KNyxObject*, KString> mMediaNames;
    /// Is set while the records of an attribute are written inside the record of its node.
    KInsideAttribute mInside;
    /// The texts in the records of properties, by the descriptions that the classes have of them.
    std::unordered_map<const KNyxPropertyInfo*, KPropertyTexts> mClassTexts;
    /// By the page of the class, and whether the records are those of an attribute inside a node.
    std::map<std::pair<const KNyxPropertyPage*, bool>, KClassRecords> mClassRecords;
    /// The files of the pictures that are embedded so far, by the names of the pictures in the records.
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

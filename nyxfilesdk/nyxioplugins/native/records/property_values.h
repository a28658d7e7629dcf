#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

namespace nyxsdk_cm_infra
{

// What every object has, whatever its kind: its properties in one block, each in a record with its type, its
// flags and its value, and the flags of the object.

/// What a record that tells no other name of its type holds. Not valid for an unknown one.
const KNyxDataType& FindStoredDataType(const char* name);
/// Whether no class of a host has a say in the object's properties.
bool IsOfLibraryClass(const KNyxObject& object);

/// What a file says in place of an object's values. The object keeps its own, and nobody hears of these.
class KFileValues
{
public:
    explicit KFileValues(KNyxObject& object)
        : mPage(KNyxPropertyPage::Create(object.GetPropertyHandle().GetPage()))
    {
        mPage->SetDataPtr(&object);
    }
    KFileValues(const KFileValues&) = delete;
    KFileValues& operator=(const KFileValues&) = delete;
    ~KFileValues() { mPage->Destroy(); }

    template <class T>
    void Set(const KNyxProperty& property, const T& value)
    {
        mPage->Set(property.GetPropertyHandle().GetId(), &value, GetValueType<T>(), true);
    }
    /// A property that the object lacks.
    void Add(const char* name, const KNyxDataType& type, const void* value)
    {
        KNyxPropertyHandle(mPage, 0).Add(name, type).Set(value, type.GetType(), true);
    }

    /// All that is not set here it has from the object.
    KNyxPropertyPage& GetPage() const { return *mPage; }

private:
    KNyxPropertyPage* mPage;
};

/// Adds the value to the open record; a user's own property also has its limits or its items there.
void WriteValue(KRecordWriter& out, const KNyxProperty& property, bool isUserDefined);
void ReadValue(KRecordReader& in, KNyxProperty& property, ENyxType toldType, bool isUserDefined);

const char* GetPropertyBlockName(const KRecordWriter& out);
/// Leaves out what the object shares with the one that it was made from or with its class. The block of a
/// model also gets those of the attribute inside it, which writes none itself.
void WriteProperties(KRecordWriter& out, KNyxObject& object, KNyxObject* attribute = nullptr);
/// The same with other values in the file than in the object, which is no node.
void WriteProperties(KRecordWriter& out, KNyxObject& object, const KFileValues& values);
enum EPropertyOwner { eOfObject, eOfAttribute };
/// One record of such a block; none for a property that is not saved.
void WriteProperty(KRecordWriter& out, KNyxProperty property, EPropertyOwner owner = eOfObject);
void WriteObjectFlags(KRecordWriter& out, const KNyxObject& object);

/// Properties that the object does not have are created. An attribute inside a model reads the block for its
/// node too.
void ReadProperties(KRecordReader& in, KNyxObject& object);
/// The block of a model without the records of its attribute, which was read before or is null.
void ReadNodeProperties(KRecordReader& in, KNyxNode& node, KNyxObject* sharedAttribute);
/// The block that version 5 has in its place. The attribute may be null. False when there is none.
bool ReadBareValues(KRecordReader& in, KNyxObject& object, KNyxObject* attribute);
void ReadObjectFlags(KRecordReader& in, KNyxObject& object);

} // namespace nyxsdk_cm_infra

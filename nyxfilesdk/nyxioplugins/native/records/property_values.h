#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

namespace nyxsdk_cm_infra
{

// Records that objects of every kind have: a block with their properties, and their flags.

/// Values that the file gets in place of the object's. The object itself doesn't change.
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
    /// Adds a property that the object doesn't have.
    void Add(const char* name, const KNyxDataType& type, const void* value)
    {
        KNyxPropertyHandle(mPage, 0).Add(name, type).Set(value, type.GetType(), true);
    }

    /// Has the object's value for each property that isn't set here.
    KNyxPropertyPage& GetPage() const { return *mPage; }

private:
    KNyxPropertyPage* mPage;
};

// property_values.cpp: the value of one property

/// The data type that a record means by this name. Not valid for an unknown name.
const KNyxDataType& FindStoredDataType(const char* name);
/// Adds the value to the open record, and for a user's property also its limits or its items.
void WriteValue(KRecordWriter& out, const KNyxProperty& property, bool isUserDefined);
/// Sets the property to the next value of the open record, which names its type.
void ReadValue(KRecordReader& in, KNyxProperty& property, ENyxType recordType, bool isUserDefined);

// property_blocks.cpp

/// Whether the object's properties come from the library alone, not from a host's class.
bool IsOfLibraryClass(const KNyxObject& object);
const char* GetPropertyBlockName(const KRecordWriter& out);
/// Leaves out properties that are as in the object's original or its class. The block of a node also has the
/// properties of the attribute inside its record, which writes no block itself.
void WriteProperties(KRecordWriter& out, KNyxObject& object, KNyxObject* attribute = nullptr);
/// The same with other values in the file than in the object, which must not be a node.
void WriteProperties(KRecordWriter& out, KNyxObject& object, const KFileValues& values);
enum EPropertyOwner { eOfObject, eOfAttribute };
/// Writes one record of such a block, and none for a property that is not saved.
void WriteProperty(KRecordWriter& out, KNyxProperty property, EPropertyOwner owner = eOfObject);
void WriteObjectFlags(KRecordWriter& out, const KNyxObject& object);

/// Creates missing properties. An attribute inside the record of its node also reads those of the node.
void ReadProperties(KRecordReader& in, KNyxObject& object);
/// Reads the block of a node without the properties of its attribute, which was read before or is null.
void ReadNodeProperties(KRecordReader& in, KNyxNode& node, KNyxObject* sharedAttribute);
/// Reads the values of version 5, which have no types. False without a block. The attribute may be null.
bool ReadBareValues(KRecordReader& in, KNyxObject& object, KNyxObject* attribute);
void ReadObjectFlags(KRecordReader& in, KNyxObject& object);

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"

namespace nyxsdk_cm_infra
{

struct KObjectKind;

/// The class that a file means by these names. There always is one: objects of a type that nobody knows keep
/// what they hold in a class that is made for them, as the open block of the file tells.
kNyxClassId FindOrRegisterClass(KNyxSdkManager& manager, const KString& type, const KString& subtype,
                                KNyx* file = nullptr);

/// The class that a record of its own in the open block tells, or the one that type and subtype have led to.
kNyxClassId FindNamedClass(KRecordReader& in, const KObjectKind* kind, const kNyxClassId& told);

/// The object for the record whose head was read and whose block is open: an instance of the original that
/// the head names, or a new one. An original that can't be loaded takes the place itself, unless it is a
/// host's asset. The kind is null for a type without one. Null when the class makes no objects.
KNyxObject* CreateObject(KRecordReader& in, const KString& type, const KObjectKind* kind);

} // namespace nyxsdk_cm_infra

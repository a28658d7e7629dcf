#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"

namespace nyxsdk_cm_infra
{

struct KObjectKind;

/// The class that a file means by these names. For a type that is not registered, a class is made from what
/// the open block of the file tells, so that its objects keep all they hold.
kNyxClassId FindOrRegisterClass(KNyxSdkManager& manager, const KString& type, const KString& subtype,
                                KNyx* file = nullptr);

/// The class that the open block names, or else the given one, to which type and subtype have led.
kNyxClassId FindNamedClass(KRecordReader& in, const KObjectKind* kind, const kNyxClassId& told);

/// The object for the record whose head was read and whose block is open: an instance of the original that
/// the head names, or a new one. An original whose content can't be loaded is returned itself, unless it is a
/// host's asset. The kind is null for a type without one. Returns null when the class makes no objects.
KNyxObject* CreateObject(KRecordReader& in, const KString& type, const KObjectKind* kind);

} // namespace nyxsdk_cm_infra

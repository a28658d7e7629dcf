#pragma once

#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

class KNyxStreamOptions;

/// What the importer and the exporter share: a file name, the last error and a message.
///
/// Listeners may destroy the importer, the exporter and the document that are at work: these end when the
/// call returns. For another file they make an importer or exporter of their own: one at work refuses it.
class NYXSDK_API KNyxIO : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxIO, KNyxObject)

public:
    using EError = KNyxIOErrors::EError;
    using enum KNyxIOErrors::EError;

    /// The newest version of the native format that an export writes by default.
    static void GetCurrentVersion(int& major, int& minor, int& revision);

    virtual bool Initialize(const char* fileName);
    virtual KString GetFileName() const { return mFileName; }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }
    /// What the last reader or writer had to tell. examples/convert.cpp asks for all that was lost.
    void GetMessage(KString& message) const { message = mMessage; }

    KNyxIO& operator=(const KNyxIO&) = delete;

protected:
    bool Fail(EError error, const KString& text = "") { return RecordFailure(mError, error, text); }
    bool IsAtWork() const;
    /// For calls that begin with another file.
    bool RefuseAtWork();

    KError mError = MakeErrorRecord<KNyxIOErrors>();
    KString mFileName;
    KString mMessage;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/error_record.h"

#include <iterator>

namespace nyxsdk_cm_infra
{

// The failures of readers, of writers, and of the importer and exporter above them. Each class takes the
// names of its own ones over: KNyxReader::eWrongPassword. A failure's number is the place of its text.

struct KNyxReaderErrors
{
    enum EError : int {
        eNoError = -1,
        eFileCorrupted,
        eVersionNotSupportedYet,
        eVersionNotSupportedAnymore,
        eFileNotOpened,
        eFileNotCreated,
        eWrongPassword,
        eStreamOptionsNotSet,
        eInvalidDocumentHandle,
        eDocumentNotSupported,
        eUnidentifiedError,
        eFieldFileError, // comes with the text of the field file
    };
    static constexpr const char* kTexts[] = {
        "File is corrupted",
        "File version is not supported yet",
        "File version is not supported anymore",
        "File not opened",
        "File not created",
        "Wrong password",
        "Stream options not set",
        "Invalid document handle",
        "Document other than scene are not supported",
        "Unidentified error",
        nullptr,
    };
};

struct KNyxWriterErrors
{
    enum EError : int {
        eNoError = -1,
        eFileCorrupted,
        eFileNotOpened,
        eFileNotCreated,
        eOutOfDiskSpace,
        eStreamOptionsNotSet,
        eInvalidDocumentHandle,
        eUnsupportedDocumentType,
        eUnidentifiedError,
        eEmbeddedOutOfSpace, // a medium could not be embedded; the file is written all the same
    };
    static constexpr const char* kTexts[] = {
        "File is corrupted",
        "File not opened",
        "File not created",
        "Out of disk space",
        "Stream options not set",
        "Invalid Document Handle",
        "Unsupported Document Type",
        "Unidentified error",
        "Out of memory resources for embedding textures",
    };
};

struct KNyxIOErrors
{
    enum EError : int {
        eNoError = -1,
        eFileCorrupted,
        eVersionNotSupportedYet,
        eVersionNotSupportedAnymore,
        eFileNotOpened,
        eFileNotCreated,
        eOutOfDiskSpace,
        eUninitializedFileName,
        eUnidentifiedError,
        eIndexOutOfRange,
        ePasswordError,
        eStreamOptionsNotSet,
        eEmbeddedOutOfSpace,
    };
    static constexpr const char* kTexts[] = {
        "File is corrupted",
        "File version is not supported yet",
        "File version is not supported anymore",
        "File not opened",
        "File not created",
        "Out of disk space",
        "Uninitialized filename, use method Initialize(char* pFilename) first",
        "Unidentified error",
        "Index out of range",
        "Password error",
        "Stream options not set",
        "Out of memory resources for embedding textures",
    };

    // What the importer and the exporter make of the failures below them.

    static constexpr EError FromReaderOpen(int readerError)
    {
        bool isSame = readerError >= KNyxReaderErrors::eFileCorrupted &&
                      readerError <= KNyxReaderErrors::eFileNotOpened;
        return isSame ? EError(readerError) : eUnidentifiedError;
    }
    static constexpr EError FromReaderRead(int readerError)
    {
        return readerError == KNyxReaderErrors::eWrongPassword ? ePasswordError : eUnidentifiedError;
    }
    static constexpr EError FromWriterCreate(int writerError)
    {
        return writerError == KNyxWriterErrors::eFileCorrupted    ? eFileCorrupted
               : writerError == KNyxWriterErrors::eFileNotCreated ? eFileNotCreated
                                                                  : eUnidentifiedError;
    }
};

/// Records the failure, with the text of its table for none, and returns false.
inline bool RecordFailure(KError& record, int error, const KString& text)
{
    record.SetLastError(error, text.IsEmpty() ? record.GetErrorString(error) : text.Buffer());
    return false;
}

/// A record without an error yet.
template <class Errors>
KError MakeErrorRecord()
{
    return KError(Errors::kTexts, int(std::size(Errors::kTexts)));
}

} // namespace nyxsdk_cm_infra

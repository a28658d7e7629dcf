#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/text/text.h"

#include <cstddef>
#include <memory>

namespace nyxsdk_cm_infra
{

class KFile;
class KNyxFileHeaderInfo;
class KNyxReader;
class KNyxWriter;
class KNyxXRefManager;
class KTime;
class KTimeSpan;
struct KNyxImpl;

/// The field file: a tree of named records with typed values, in a binary and a text form. Scenes are stored
/// in it.
///
/// A record is written as FieldWriteBegin, its values, FieldWriteEnd; its children follow the values between
/// FieldWriteBlockBegin and FieldWriteBlockEnd. It is read the same way, by name or one after the other.
/// Writing needs no checks on the way: after an error all writes do nothing, until the error is cleared.
class NYXSDK_API KNyx
{
public:
    enum EError : int {
        eNoError = -1,
        eFileCorrupted,
        eVersionNotSupportedYet,
        eVersionNotSupportedAnymore,
        eFileNotOpened,
        eFileNotCreated,
        eDirectoryNotCreated,
        eCrcCheckFailed,
        eSectionMissing,
        eOperationCanceled,
        eCountError,
        eInvalidData,
        eNoSpaceLeft,
        eReadError
    };

    KNyx();
    /// Closes the file.
    virtual ~KNyx();
    KNyx(const KNyx&) = delete;
    KNyx& operator=(const KNyx&) = delete;
    static KNyx* KNyxObjectCreate();

    KError& GetError();
    EError GetLastErrorID() const;
    const char* GetLastErrorString() const;

    // Opening and creating. A name without the extension "nyx" gets it, except in the Direct forms. The
    // version, 5800, 6100 or 7000, comes with the header information; 6100 stands for every other one.

    bool ProjectOpen(const char* name, KNyxReader* reader, bool checkCrc = false, bool openMainSection = true,
                     KNyxFileHeaderInfo* info = nullptr);
    bool ProjectOpen(KFile* file, KNyxReader* reader, bool checkCrc = false, bool openMainSection = true,
                     KNyxFileHeaderInfo* info = nullptr);
    bool ProjectOpen(void* buffer, unsigned long size, KNyxReader* reader, bool checkCrc = false,
                     bool openMainSection = true, KNyxFileHeaderInfo* info = nullptr);
    /// Also opens text files without a header.
    bool ProjectOpenDirect(const char* name, KNyxReader* reader, bool checkCrc = false,
                           bool openMainSection = true, KNyxFileHeaderInfo* info = nullptr);
    /// The same for a name that comes from another file: not even an old file is changed by closing it.
    bool ProjectOpenDirectReadOnly(const char* name);

    bool ProjectCreate(const char* name, KNyxWriter* writer, bool isBinary, bool isEncrypted,
                       KNyxFileHeaderInfo* info = nullptr);
    /// Writes into memory that grows through the allocation handlers; null with size 0 begins a new block.
    bool ProjectCreate(void* buffer, unsigned int size, KNyxWriter* writer, bool isBinary, bool isEncrypted,
                       KNyxFileHeaderInfo* info = nullptr);
    bool ProjectCreateDirect(const char* name, KNyxWriter* writer, bool isBinary, bool isEncrypted,
                             KNyxFileHeaderInfo* info = nullptr);
    /// Leaves the header to the caller.
    bool ProjectCreateEmpty(const char* name, KNyxWriter* writer, int version, bool isBinary,
                            bool isEncrypted);

    /// As the last one, but an older file of that name stays as it is until ProjectReplaceOld.
    bool ProjectCreateBesideOld(const char* name, KNyxWriter* writer, int version, bool isBinary,
                                bool isEncrypted);
    /// Puts the new file, complete as it is now, into the place of the old one. Without this call, and after
    /// a failure, there is no new file.
    bool ProjectReplaceOld();

    /// Closes the open section and the file. Of a file in memory it gives the bytes, which are the caller's.
    bool ProjectClose(void** buffer = nullptr, unsigned long* size = nullptr);
    /// Forgets the file and keeps the settings and the error.
    void ProjectClear();
    /// The bytes of a file in memory, as far as they are written; null for one on disk.
    void* GetMemoryFileInfo(unsigned long& size) const;

    // The header, for writers that add records of their own to it: begin the file header and the extended
    // header, write the information and the own records, end both.

    bool ProjectWriteHeader(KNyxFileHeaderInfo* info);
    bool ProjectWrite_BeginFileHeader();
    bool ProjectWrite_BeginExtendedHeader();
    bool ProjectWrite_WriteExtendedHeader(const KNyxFileHeaderInfo* info);
    bool ProjectWrite_EndExtendedHeader();
    /// Opens the main section for writing.
    bool ProjectWrite_EndFileHeader();
    static void ProjectConvertVersionNumber(int version, int& major, int& minor, int& revision);

    // Sections. Section 0 is the main one; binary files can have others after it. One is open at a time.

    bool ProjectOpenSection(int index);
    bool ProjectOpenMainSection() { return ProjectOpenSection(0); }
    bool ProjectOpenExtensionSection(int index) { return ProjectOpenSection(index + 1); }
    int ProjectGetExtensionSectionCount() const;
    /// Opens a new section for writing at the end, or the last extension section anew.
    bool ProjectCreateExtensionSection(bool overwriteLast);
    bool ProjectRemoveLastExtensionSection();
    /// Closes the blocks that are still open, too.
    void ProjectCloseSection();
    /// -1 when none is open.
    int ProjectGetCurrentSection() const;
    /// 0 for reading, 1 for writing.
    int ProjectGetCurrentSectionMode() const;
    int ProjectGetCurrentSectionVersion() const;
    int ProjectGetSectionVersion(int index) const;

    // What the file is and how it is written.

    bool IsBinary() const;
    bool IsEncrypted() const;
    int GetFileVersionNumber() const;
    /// The name without its folder.
    const char* GetFilename() const;
    bool IsEmbedded() const;
    void SetEmbedded(bool isEmbedded);
    /// For the readers alone.
    bool IsBeforeVersion6() const;
    void SetIsBeforeVersion6(bool isBefore);
    /// Files of version 7 open, and arrays are written, only with it.
    bool Nyx7Support() const;
    void Nyx7Support(bool isSupported);
    /// True when arrays of at least the minimum size, in bytes, are compressed: with version-7 support only.
    bool CompressArrays() const;
    void CompressArrays(bool compress);
    int CompressMinimumSize() const;
    void CompressMinimumSize(int size);
    /// 0 to 9.
    int CompressLevel() const;
    void CompressLevel(int level);

    bool IsPasswordProtected() const;
    /// True also for a file without a password.
    bool CheckPassword(const char* password);
    /// Writes the password into the section, which must not have an open block.
    bool WritePassword(const char* password);
    /// Checks an encrypted file that is open for reading; true for every other one.
    bool CheckCRC();

    // Folders and paths. The texts returned by pointer stay valid until the next of these calls.

    KString GetDataDirectory(bool create);
    KString GetMediaDirectory(bool create);
    /// Finds the media directory a place: in the manager's project for embedded files, beside the file, in
    /// the project for temporary files or, at last, in the system's temporary folder.
    bool ProjectCreateEmbeddedFolder(const KNyxXRefManager& manager, KString& folder);
    KString GetContainerTemplateDirectory(const char* templateName, bool create);
    void ProjectSetXRefManager(const KNyxXRefManager* manager);
    const KNyxXRefManager* ProjectGetXRefManager() const;

    char* GetRelativePath(const char* path);
    char* GetRelativeFilePath(const char* path);
    char* GetFullPath(const char* path);
    char* GetFullFilePath(const char* path);

    /// The name to save under until SwapFromTmpProject puts the new file in the old one's place.
    static char* GetTmpProjectName(const char* name);
    static bool SwapFromTmpProject(const char* name, KString* errorText);

    // Reading: finding records. Names ignore the case of ASCII letters.

    /// Enters the next record of the name that was not ended yet.
    bool FieldReadBegin(const char* name);
    bool FieldReadBegin(const char* name, int instance);
    /// By the place in the order of names.
    bool FieldReadBegin(int index, int instance);
    void FieldReadEnd();
    bool FieldReadIsBlock() const;
    bool FieldReadBlockBegin();
    void FieldReadBlockEnd();
    /// Begins the block anew.
    void FieldReadResetPosition();

    /// The count of names in the block.
    int FieldGetCount() const;
    int FieldGetInstanceCount(const char* name) const;
    const char* FieldGetName(int index) const;

    /// The count of values of the record; an array is one.
    int FieldReadGetCount() const;
    int FieldReadGetRemain() const;
    /// The code of the next value: see field_value.h. 'S' for none.
    char FieldReadGetType() const;

    // Reading: the next value of the record, 0 when there is none. With a name: the first value of the next
    // record of that name, which is then ended; the default when there is no such record. Texts and raw bytes
    // stay valid until the next value of the record is read.

    char FieldReadCH();
    char FieldReadCH(const char* name, char defaultValue = 0);
    const char* FieldReadC();
    const char* FieldReadC(const char* name, const char* defaultValue = "");
    const char* FieldReadS();
    const char* FieldReadS(const char* name, const char* defaultValue = "");
    bool FieldReadB();
    bool FieldReadB(const char* name, bool defaultValue = false);
    signed char FieldReadByte();
    signed char FieldReadByte(const char* name, signed char defaultValue = 0);
    unsigned char FieldReadUByte();
    unsigned char FieldReadUByte(const char* name, unsigned char defaultValue = 0);
    short FieldReadShort();
    short FieldReadShort(const char* name, short defaultValue = 0);
    unsigned short FieldReadUShort();
    unsigned short FieldReadUShort(const char* name, unsigned short defaultValue = 0);
    int FieldReadI();
    int FieldReadI(const char* name, int defaultValue = 0);
    unsigned int FieldReadUI();
    unsigned int FieldReadUI(const char* name, unsigned int defaultValue = 0);
    long long FieldReadLL();
    long long FieldReadLL(const char* name, long long defaultValue = 0);
    unsigned long long FieldReadULL();
    unsigned long long FieldReadULL(const char* name, unsigned long long defaultValue = 0);
    float FieldReadF();
    float FieldReadF(const char* name, float defaultValue = 0);
    double FieldReadD();
    double FieldReadD(const char* name, double defaultValue = 0);
    KTime FieldReadT();
    KTime FieldReadT(const char* name);
    KTimeSpan FieldReadTS();
    KTimeSpan FieldReadTS(const char* name);
    /// Null, with size 0, when there is no raw value.
    void* FieldReadR(int* size);
    void* FieldReadR(const char* name, int* size);

    // Several values at once. Missing values are 0; of a missing record the defaults are taken, if any.

    void FieldReadFn(float* values, unsigned int count);
    void FieldReadFn(const char* name, float* values, const float* defaultValues, unsigned int count);
    void FieldRead3F(float* values) { FieldReadFn(values, 3); }
    void FieldRead3F(const char* name, float* values, const float* defaultValues = nullptr)
    {
        FieldReadFn(name, values, defaultValues, 3);
    }
    void FieldRead4F(float* values) { FieldReadFn(values, 4); }
    void FieldRead4F(const char* name, float* values, const float* defaultValues = nullptr)
    {
        FieldReadFn(name, values, defaultValues, 4);
    }
    void FieldReadDn(double* values, unsigned int count);
    void FieldReadDn(const char* name, double* values, const double* defaultValues, unsigned int count);
    void FieldRead3D(double* values) { FieldReadDn(values, 3); }
    void FieldRead3D(const char* name, double* values, const double* defaultValues = nullptr)
    {
        FieldReadDn(name, values, defaultValues, 3);
    }
    void FieldRead4D(double* values) { FieldReadDn(values, 4); }
    void FieldRead4D(const char* name, double* values, const double* defaultValues = nullptr)
    {
        FieldReadDn(name, values, defaultValues, 4);
    }

    // Arrays: the next value when it is an array of this type, else count 0 and no step. The elements stay
    // valid until the next value of the record is read.

    const bool* FieldReadArrayB(int& count);
    const signed char* FieldReadArraySBytes(int& count);
    const unsigned char* FieldReadArrayBytes(int& count);
    const short* FieldReadArrayShort(int& count);
    const unsigned short* FieldReadArrayUShort(int& count);
    const int* FieldReadArrayI(int& count);
    const unsigned int* FieldReadArrayUI(int& count);
    const long long* FieldReadArrayLL(int& count);
    const unsigned long long* FieldReadArrayULL(int& count);
    const float* FieldReadArrayF(int& count);
    const double* FieldReadArrayD(int& count);

    // The same for templates: the second argument only selects the type.
    const bool* FieldReadArray(int& count, const bool*) { return FieldReadArrayB(count); }
    const signed char* FieldReadArray(int& count, const signed char*) { return FieldReadArraySBytes(count); }
    const unsigned char* FieldReadArray(int& count, const unsigned char*)
    {
        return FieldReadArrayBytes(count);
    }
    const short* FieldReadArray(int& count, const short*) { return FieldReadArrayShort(count); }
    const unsigned short* FieldReadArray(int& count, const unsigned short*)
    {
        return FieldReadArrayUShort(count);
    }
    const int* FieldReadArray(int& count, const int*) { return FieldReadArrayI(count); }
    const unsigned int* FieldReadArray(int& count, const unsigned int*) { return FieldReadArrayUI(count); }
    const long long* FieldReadArray(int& count, const long long*) { return FieldReadArrayLL(count); }
    const unsigned long long* FieldReadArray(int& count, const unsigned long long*)
    {
        return FieldReadArrayULL(count);
    }
    const float* FieldReadArray(int& count, const float*) { return FieldReadArrayF(count); }
    const double* FieldReadArray(int& count, const double*) { return FieldReadArrayD(count); }

    /// Writes the record's embedded file into a folder, the file's media folder by default. Takes the stored
    /// names and gives those to use. False when there is neither content nor a file of these names.
    virtual bool FieldReadEmbeddedFile(KString& fileName, KString& relativeFileName,
                                       const char* embeddedMediaDirectory, bool* isFileCreated = nullptr);
    /// Whether FieldReadEmbeddedFile was called for this file.
    bool GetHaveLoadedEmbededFile() const;

    // Writing: records and their blocks.

    void FieldWriteBegin(const char* name);
    void FieldWriteEnd();
    void FieldWriteBlockBegin();
    void FieldWriteBlockBegin(const char*) {}
    void FieldWriteBlockEnd();
    /// Begins a record with the object's name as its value and opens its block; the type may be null.
    void FieldWriteObjectBegin(const char* name, const char* objectName, const char* type = nullptr);
    void FieldWriteObjectEnd();
    /// A line of its own in the text form, nothing in the binary one.
    void WriteComments(const char* text);

    // Writing: a value of the open record or, with a name, a whole record.

    void FieldWriteCH(char value);
    void FieldWriteCH(const char* name, char value);
    void FieldWriteC(const char* value);
    void FieldWriteC(const char* name, const char* value);
    void FieldWriteS(const char* value);
    void FieldWriteS(const char* name, const char* value);
    void FieldWriteS(const KString& value);
    void FieldWriteS(const char* name, const KString& value);
    void FieldWriteObjectReference(const char* value);
    void FieldWriteObjectReference(const char* name, const char* value);
    void FieldWriteB(bool value);
    void FieldWriteB(const char* name, bool value);
    void FieldWriteByte(signed char value);
    void FieldWriteByte(const char* name, signed char value);
    void FieldWriteUByte(unsigned char value);
    void FieldWriteUByte(const char* name, unsigned char value);
    void FieldWriteShort(short value);
    void FieldWriteShort(const char* name, short value);
    void FieldWriteUShort(unsigned short value);
    void FieldWriteUShort(const char* name, unsigned short value);
    void FieldWriteI(int value);
    void FieldWriteI(const char* name, int value);
    void FieldWriteUI(unsigned int value);
    void FieldWriteUI(const char* name, unsigned int value);
    void FieldWriteLL(long long value);
    void FieldWriteLL(const char* name, long long value);
    void FieldWriteULL(unsigned long long value);
    void FieldWriteULL(const char* name, unsigned long long value);
    void FieldWriteF(float value);
    void FieldWriteF(const char* name, float value);
    void FieldWriteD(double value);
    void FieldWriteD(const char* name, double value);
    void FieldWriteT(KTime value);
    void FieldWriteT(const char* name, KTime value);
    /// Two values, start and stop.
    void FieldWriteTS(KTimeSpan value);
    void FieldWriteTS(const char* name, KTimeSpan value);
    /// Raw bytes, at most GetFieldRMaxChunkSize; more go into several values.
    void FieldWriteR(const void* data, int size);
    void FieldWriteR(const char* name, const void* data, int size);
    int GetFieldRMaxChunkSize() const;

    void FieldWriteFn(const float* values, unsigned int count);
    void FieldWriteFn(const char* name, const float* values, unsigned int count);
    void FieldWrite3F(const float* values) { FieldWriteFn(values, 3); }
    void FieldWrite3F(const char* name, const float* values) { FieldWriteFn(name, values, 3); }
    void FieldWrite4F(const float* values) { FieldWriteFn(values, 4); }
    void FieldWrite4F(const char* name, const float* values) { FieldWriteFn(name, values, 4); }
    void FieldWriteDn(const double* values, unsigned int count);
    void FieldWriteDn(const char* name, const double* values, unsigned int count);
    void FieldWrite3D(const double* values) { FieldWriteDn(values, 3); }
    void FieldWrite3D(const char* name, const double* values) { FieldWriteDn(name, values, 3); }
    void FieldWrite4D(const double* values) { FieldWriteDn(values, 4); }
    void FieldWrite4D(const char* name, const double* values) { FieldWriteDn(name, values, 4); }

    // Writing: one array as a value, count items of size elements each. The stride, in bytes, leads from one
    // item to the next; 0 stands for items without gaps. Needs version-7 support.

    void FieldWriteArrayB(int count, const bool* values, int size = 1, int stride = 0);
    void FieldWriteArraySBytes(int count, const signed char* values, int size = 1, int stride = 0);
    void FieldWriteArrayBytes(int count, const unsigned char* values, int size = 1, int stride = 0);
    void FieldWriteArrayShort(int count, const short* values, int size = 1, int stride = 0);
    void FieldWriteArrayUShort(int count, const unsigned short* values, int size = 1, int stride = 0);
    void FieldWriteArrayI(int count, const int* values, int size = 1, int stride = 0);
    void FieldWriteArrayUI(int count, const unsigned int* values, int size = 1, int stride = 0);
    void FieldWriteArrayLL(int count, const long long* values, int size = 1, int stride = 0);
    void FieldWriteArrayULL(int count, const unsigned long long* values, int size = 1, int stride = 0);
    void FieldWriteArrayF(int count, const float* values, int size = 1, int stride = 0);
    void FieldWriteArrayD(int count, const double* values, int size = 1, int stride = 0);

    /// Writes a whole file as one raw value, in binary files only; the other name is tried when the first
    /// does not open. A file that was written before is not written again.
    bool FieldWriteEmbeddedFile(const KString& fileName, const KString& otherName);

private:
    friend struct KNyxImpl;
    /// The first step of opening and creating: closes the file and clears the error, too.
    void ProjectReset();

    std::unique_ptr<KNyxImpl> mImpl; // field_file_state.h
};

} // namespace nyxsdk_cm_infra

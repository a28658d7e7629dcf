/*
 * Reads the version of a native file by opening it as a field file and asking for the version of
 * section 0. A name goes straight to the field file. A stream goes through a wrapper that rewinds
 * it before and after, so the caller gets it back open.
 */
#include "nyxfilesdk/io/nyx_version.h"

#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/fileio/streams/file.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Lends a stream to a field file, which closes what it reads.
class KLentFile : public KFile
{
public:
    explicit KLentFile(KFile& file) : mFile(file) { mFile.Seek(eSeekBegin, 0); }
    ~KLentFile() override { mFile.Seek(eSeekBegin, 0); }

    bool IsOpened() override { return mFile.IsOpened(); }
    // A real close here would leave the destructor nothing to rewind.
    void Close() override {}
    bool Flush() override { return true; }
    size_t Read(void* buffer, size_t count) override { return mFile.Read(buffer, count); }
    char* ReadString(char* buffer, int size) override { return mFile.ReadString(buffer, size); }
    void Seek(kSeekPos origin, long offset) override { mFile.Seek(origin, offset); }
    long GetPosition() override { return mFile.GetPosition(); }
    void SetPosition(long position) override { mFile.SetPosition(position); }
    bool EndOfFile() override { return mFile.EndOfFile(); }
    int GetError() override { return mFile.GetError(); }
    void ClearError() override { mFile.ClearError(); }

private:
    KFile& mFile;
};

template <class Source>
int ReadVersion(Source source)
{
    // Destroyed on return, while a wrapper that source points to still lives in the caller, so the
    // rewind comes last.
    KNyx fieldFile;
    fieldFile.Nyx7Support(true);
    fieldFile.ProjectOpen(source, nullptr, false, false);
    return fieldFile.ProjectGetSectionVersion(0);
}

} // namespace

int GetNyxFileVersion(const char* fileName) { return ReadVersion(fileName); }

int GetNyxFileVersion(KFile& stream)
{
    KLentFile file(stream);
    return ReadVersion<KFile*>(&file);
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/io/reader.h"
#include "nyxfilesdk/io/writer.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// All file formats that a manager can read and write. Readers and writers are numbered apart, in the order
/// of their registration; the numbers never change.
class NYXSDK_API KNyxIOPluginRegistry
{
public:
    /// Knows the formats that come with the library.
    KNyxIOPluginRegistry();
    KNyxIOPluginRegistry(const KNyxIOPluginRegistry&) = delete;
    KNyxIOPluginRegistry& operator=(const KNyxIOPluginRegistry&) = delete;
    virtual ~KNyxIOPluginRegistry() = default;

    // Registering a format: one entry for each extension that it announces. The first new number is -1 and
    // the count 0 when there is none. Texts are not copied.

    void RegisterReader(KNyxReader::KCreateFunction create, KNyxReader::KInfoFunction info, int& firstId,
                        int& count, KNyxReader::KFillSettingsFunction fillSettings = nullptr);
    void RegisterWriter(KNyxWriter::KCreateFunction create, KNyxWriter::KInfoFunction info, int& firstId,
                        int& count, KNyxWriter::KFillSettingsFunction fillSettings = nullptr);
    // From a dynamic library that exports "CreateReader" and "GetInfoReader", or "CreateWriter" and
    // "GetInfoWriter". It stays loaded.
    void RegisterReader(const char* libraryName, int& firstId, int& count);
    void RegisterWriter(const char* libraryName, int& firstId, int& count);

    // The caller deletes them. Null for a number out of range, and when the format can't be read or written.
    KNyxReader* CreateReader(KNyxSdkManager& manager, KNyxImporter& importer, int id) const;
    KNyxWriter* CreateWriter(KNyxSdkManager& manager, KNyxExporter& exporter, int id) const;

    // The first entry with that text, whatever its case; -1 for none.
    int FindReaderIDByExtension(const char* extension) const;
    int FindWriterIDByExtension(const char* extension) const;
    int FindReaderIDByDescription(const char* description) const;
    int FindWriterIDByDescription(const char* description) const;
    /// Finds the reader by the extension of the name. Without one the id stays as it is.
    bool DetectFileFormat(const char* fileName, int& id) const;

    // The entries. Out of range the answer is false or null.
    int GetReaderFormatCount() const { return int(mReaders.size()); }
    int GetWriterFormatCount() const { return int(mWriters.size()); }
    bool ReaderIsNYX(int id) const;
    bool WriterIsNYX(int id) const;
    /// Whether the format came with the library.
    bool ReaderIsGenuine(int id) const;
    bool WriterIsGenuine(int id) const;
    const char* GetReaderFormatDescription(int id) const;
    const char* GetWriterFormatDescription(int id) const;
    /// In lower case, without the dot.
    const char* GetReaderFormatExtension(int id) const;
    const char* GetWriterFormatExtension(int id) const;
    /// Ends with null. Null for a format without a choice of versions.
    const char* const* GetWritableVersions(int id) const;

    int GetNativeReaderFormat() const { return mNativeReaderFormat; }
    int GetNativeWriterFormat() const { return mNativeWriterFormat; }

    // Add the options of all formats. Those that are there are set to their defaults again, but for the
    // native formats'.
    void FillIOSettingsForReadersRegistered(KNyxIOSettings& settings) const;
    void FillIOSettingsForWritersRegistered(KNyxIOSettings& settings) const;

private:
    /// An entry of one side: T is KNyxReader or KNyxWriter.
    template <class T>
    struct KFormat
    {
        const char* extension;
        const char* description;
        const char* const* versions;
        typename T::KCreateFunction create;
        typename T::KFillSettingsFunction fillSettings;
        int baseId; // the first entry that was registered with this one
        bool isNyx;
        bool isGenuine;
    };
    template <class T>
    using KFormats = std::vector<KFormat<T>>;

    void RegisterInternalIOPlugins();

    KFormats<KNyxReader> mReaders;
    KFormats<KNyxWriter> mWriters;
    int mNativeReaderFormat = -1;
    int mNativeWriterFormat = -1;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/text/ascii.h"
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
    int FindReaderIDByExtension(const char* text) const { return Find(mReaders, &KReader::extension, text); }
    int FindWriterIDByExtension(const char* text) const { return Find(mWriters, &KWriter::extension, text); }
    int FindReaderIDByDescription(const char* text) const
    {
        return Find(mReaders, &KReader::description, text);
    }
    int FindWriterIDByDescription(const char* text) const
    {
        return Find(mWriters, &KWriter::description, text);
    }
    /// Finds the reader by the extension of the name. Without one the id stays as it is.
    bool DetectFileFormat(const char* fileName, int& id) const;

    // The entries. Out of range the answer is false or null.
    int GetReaderFormatCount() const { return int(mReaders.size()); }
    int GetWriterFormatCount() const { return int(mWriters.size()); }
    bool ReaderIsNYX(int id) const { return Get(mReaders, id, &KReader::isNyx); }
    bool WriterIsNYX(int id) const { return Get(mWriters, id, &KWriter::isNyx); }
    /// Whether the format came with the library.
    bool ReaderIsGenuine(int id) const { return Get(mReaders, id, &KReader::isGenuine); }
    bool WriterIsGenuine(int id) const { return Get(mWriters, id, &KWriter::isGenuine); }
    const char* GetReaderFormatDescription(int id) const { return Get(mReaders, id, &KReader::description); }
    const char* GetWriterFormatDescription(int id) const { return Get(mWriters, id, &KWriter::description); }
    /// In lower case, without the dot.
    const char* GetReaderFormatExtension(int id) const { return Get(mReaders, id, &KReader::extension); }
    const char* GetWriterFormatExtension(int id) const { return Get(mWriters, id, &KWriter::extension); }
    /// Ends with null. Null for a format without a choice of versions.
    const char* const* GetWritableVersions(int id) const { return Get(mWriters, id, &KWriter::versions); }

    // The first entries of the native format.
    int GetNativeReaderFormat() const { return 0; }
    int GetNativeWriterFormat() const { return 0; }

    // Add the options of all formats. Those that are there are set to their defaults again, but for the
    // native formats'.
    void FillIOSettingsForReadersRegistered(KNyxIOSettings& settings) const;
    void FillIOSettingsForWritersRegistered(KNyxIOSettings& settings) const;

private:
    /// An entry that T reads or writes.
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
    using KReader = KFormat<KNyxReader>;
    using KWriter = KFormat<KNyxWriter>;

    template <class Format, class Field>
    static Field Get(const std::vector<Format>& formats, int id, Field Format::*field)
    {
        return id >= 0 && id < int(formats.size()) ? formats[size_t(id)].*field : Field();
    }
    template <class Format>
    static int Find(const std::vector<Format>& formats, const char* Format::*field, const char* text)
    {
        for (size_t id = 0; text && id < formats.size(); ++id) {
            if (formats[id].*field && EqualNoCase(formats[id].*field, text))
                return int(id);
        }
        return -1;
    }

    std::vector<KReader> mReaders;
    std::vector<KWriter> mWriters;
};

} // namespace nyxsdk_cm_infra

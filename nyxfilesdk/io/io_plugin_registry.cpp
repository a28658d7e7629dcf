#include "nyxfilesdk/io/io_plugin_registry.h"

#include "nyxfilesdk/base/dynamic_library.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/nyx_version.h"
#include "nyxfilesdk/io/options/io_options.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/collada/reader.h"
#include "nyxfilesdk/nyxioplugins/collada/writer.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_formats.h"
#include "nyxfilesdk/nyxioplugins/native/native_formats.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_formats.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_reader.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_writer.h"
#include "nyxfilesdk/platform/library.h"

#include <set>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kNyx7Versions[] = {"NYX70", nullptr};

/// The version of the file decides which reader the native format has.
KNyxReader* CreateReaderNyx(KNyxSdkManager& manager, KNyxImporter& importer, int subId, int pluginId)
{
    const KString name = importer.GetFileName();
    KFile* stream = importer.GetFile();
    int version = !name.IsEmpty() ? GetNyxFileVersion(name) : stream ? GetNyxFileVersion(*stream) : 0;
    if (version >= 1000 && version < 6000)
        return CreateReaderNyx5(manager, importer, subId, pluginId);
    if (version / 1000 == 6)
        return CreateReaderNyx6(manager, importer, subId, pluginId);
    return version / 1000 == 7 ? CreateReaderNyx7(manager, importer, subId, pluginId) : nullptr;
}

KNyxReader* CreateReaderDae(KNyxSdkManager& manager, KNyxImporter&, int, int pluginId)
{
    return new KNyxReaderCollada(manager, pluginId);
}

KNyxWriter* CreateWriterDae(KNyxSdkManager& manager, KNyxExporter&, int, int pluginId)
{
    return new KNyxWriterCollada(manager, pluginId);
}

KNyxReader* CreateReaderVts(KNyxSdkManager& manager, KNyxImporter&, int, int pluginId)
{
    return new KNyxReaderVTS(manager, pluginId);
}

KNyxWriter* CreateWriterVts(KNyxSdkManager& manager, KNyxExporter&, int, int pluginId)
{
    return new KNyxWriterVTS(manager, pluginId);
}

// What reading and writing have in common. Formats are those of either side.

template <class Format, class Owner>
auto Create(const std::vector<Format>& formats, KNyxSdkManager& manager, Owner& owner, int id)
{
    const Format* format = id >= 0 && id < int(formats.size()) ? &formats[size_t(id)] : nullptr;
    return format && format->create ? format->create(manager, owner, id - format->baseId, id) : nullptr;
}

template <class Format>
void FillSettings(const std::vector<Format>& formats, KNyxIOSettings& settings)
{
    for (const Format& format : formats) {
        if (format.fillSettings)
            format.fillSettings(settings);
    }
}

/// Gives the settings that all managers share the options of a format. They have them once: another manager
/// that registers the format must not set the user's choices back.
void AddToSharedSettings(KNyxReader::KFillSettingsFunction fillSettings)
{
    struct KKnown
    {
        uint64_t settings = 0;
        std::set<KNyxReader::KFillSettingsFunction> functions;
    };
    static auto& known = *new KKnown;
    if (!fillSettings || !KNyxIOSettings::IsIOSettingsAllocated())
        return;
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    if (known.settings != settings.GetUniqueID())
        known = {settings.GetUniqueID(), {}};
    if (known.functions.insert(fillSettings).second)
        fillSettings(settings);
}

template <class T, class Format>
void Register(std::vector<Format>& formats, typename T::KCreateFunction create,
              typename T::KInfoFunction info, typename T::KFillSettingsFunction fillSettings, int& firstId,
              int& count)
{
    firstId = -1;
    count = 0;
    auto ask = [&](int request, int index) {
        return info ? static_cast<const char* const*>(info(typename T::KInfoRequest(request), index))
                    : nullptr;
    };
    const char* const* extensions = ask(T::eInfoExtensions, 0);
    const char* const* descriptions = ask(T::eInfoDescriptions, 0);
    if (!extensions || !descriptions)
        return;
    // Formats are never taken out again.
    platform::KeepLibraryOf(extensions);
    platform::KeepLibraryOf(reinterpret_cast<const void*>(create));
    const int baseId = int(formats.size());
    for (; extensions[count]; ++count) {
        const char* const* versions = nullptr;
        if constexpr (std::is_same_v<T, KNyxWriter>)
            versions = ask(T::eInfoVersions, count);
        const auto* isNyx = reinterpret_cast<const char*>(ask(T::eInfoIsNyx, count));
        formats.push_back({extensions[count], descriptions[count], versions, create, fillSettings, baseId,
                           isNyx && *isNyx, false});
    }
    if (count == 0)
        return;
    firstId = baseId;
    AddToSharedSettings(fillSettings);
}

template <class T, class Format>
void RegisterLibrary(std::vector<Format>& formats, const char* libraryName, const char* createName,
                     const char* infoName, int& firstId, int& count)
{
    firstId = -1;
    count = 0;
    // A bare name would be looked for in the folders of the system alone.
    void* library = libraryName && *libraryName ? KLibraryOpen(KFullPath(libraryName)) : nullptr;
    if (!library)
        return;
    auto create = reinterpret_cast<typename T::KCreateFunction>(KLibraryGetProc(library, createName));
    auto info = reinterpret_cast<typename T::KInfoFunction>(KLibraryGetProc(library, infoName));
    Register<T>(formats, create, info, nullptr, firstId, count);
    if (count == 0)
        KLibraryClose(library);
}

} // namespace

KNyxIOPluginRegistry::KNyxIOPluginRegistry()
{
    // A format without a create function can't be read or written yet. Each keeps its number: hosts and files
    // refer to it.
    // clang-format off
    mReaders = {
        // extension, description,            versions, create,           options,                first id, native, genuine
        {"nyx", "NYX (*.nyx)",                nullptr,  CreateReaderNyx,  AddNativeReaderOptions, 0,        true,   true},
        {"dxf", "Draftel DXF (*.dxf)",        nullptr,  CreateReaderDxf,  AddDxfReaderOptions,    1,        false,  true},
        {"obj", "Ostra OBJ (*.obj)",          nullptr,  CreateReaderObj,  AddObjReaderOptions,    2,        false,  true},
        {"vts", "Vantor Studio VTS (*.vts)",  nullptr,  CreateReaderVts,  AddVtsReaderOptions,    3,        false,  true},
        {"dae", "Collada DAE (*.dae)",        nullptr,  CreateReaderDae,  nullptr,                4,        false,  true},
    };
    mWriters = {
        {"nyx", "NYX binary (*.nyx)",         kNyx6Versions, CreateWriterNyx6, AddNativeWriterOptions,  0, true,  true},
        {"nyx", "NYX ascii (*.nyx)",          kNyx6Versions, CreateWriterNyx6, AddNativeWriterOptions,  0, true,  true},
        {"nyx", "NYX encrypted (*.nyx)",      kNyx6Versions, CreateWriterNyx6, AddNativeWriterOptions,  0, true,  true},
        {"nyx", "NYX 7.0 binary (*.nyx)",     kNyx7Versions, CreateWriterNyx7, AddNativeWriterOptions,  3, true,  true},
        {"nyx", "NYX 7.0 ascii (*.nyx)",      kNyx7Versions, CreateWriterNyx7, AddNativeWriterOptions,  3, true,  true},
        {"nyx", "NYX 7.0 encrypted (*.nyx)",  kNyx7Versions, CreateWriterNyx7, AddNativeWriterOptions,  3, true,  true},
        {"dxf", "Draftel DXF (*.dxf)",        nullptr,       CreateWriterDxf,  AddDxfWriterOptions,     6, false, true},
        {"vts", "Vantor Studio VTS (*.vts)",  nullptr,       CreateWriterVts,  AddVtsWriterOptions,     7, false, true},
        {"obj", "Ostra OBJ (*.obj)",          nullptr,       CreateWriterObj,  AddObjWriterOptions,     8, false, true},
        {"dae", "Collada DAE (*.dae)",        nullptr,       CreateWriterDae,  AddColladaWriterOptions, 9, false, true},
    };
    // clang-format on
}

void KNyxIOPluginRegistry::RegisterReader(KNyxReader::KCreateFunction create, KNyxReader::KInfoFunction info,
                                          int& firstId, int& count,
                                          KNyxReader::KFillSettingsFunction fillSettings)
{
    Register<KNyxReader>(mReaders, create, info, fillSettings, firstId, count);
}

void KNyxIOPluginRegistry::RegisterWriter(KNyxWriter::KCreateFunction create, KNyxWriter::KInfoFunction info,
                                          int& firstId, int& count,
                                          KNyxWriter::KFillSettingsFunction fillSettings)
{
    Register<KNyxWriter>(mWriters, create, info, fillSettings, firstId, count);
}

void KNyxIOPluginRegistry::RegisterReader(const char* libraryName, int& firstId, int& count)
{
    RegisterLibrary<KNyxReader>(mReaders, libraryName, "CreateReader", "GetInfoReader", firstId, count);
}

void KNyxIOPluginRegistry::RegisterWriter(const char* libraryName, int& firstId, int& count)
{
    RegisterLibrary<KNyxWriter>(mWriters, libraryName, "CreateWriter", "GetInfoWriter", firstId, count);
}

KNyxReader* KNyxIOPluginRegistry::CreateReader(KNyxSdkManager& manager, KNyxImporter& importer, int id) const
{
    return Create(mReaders, manager, importer, id);
}

KNyxWriter* KNyxIOPluginRegistry::CreateWriter(KNyxSdkManager& manager, KNyxExporter& exporter, int id) const
{
    return Create(mWriters, manager, exporter, id);
}

bool KNyxIOPluginRegistry::DetectFileFormat(const char* fileName, int& id) const
{
    const std::string_view name = KString::ViewOf(fileName);
    const size_t dot = name.rfind('.');
    if (dot == std::string_view::npos)
        return false;
    id = FindReaderIDByExtension(fileName + dot + 1);
    return id != -1;
}

void KNyxIOPluginRegistry::FillIOSettingsForReadersRegistered(KNyxIOSettings& settings) const
{
    FillSettings(mReaders, settings);
}

void KNyxIOPluginRegistry::FillIOSettingsForWritersRegistered(KNyxIOSettings& settings) const
{
    FillSettings(mWriters, settings);
}

} // namespace nyxsdk_cm_infra

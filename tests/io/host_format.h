/*
 * Gives tests a reader, a writer and an info function to register as a plug-in, and lets plain
 * text steer what they do. Opening a file puts its first line in the reader, and the later steps
 * go by it: the version, a refusal to open, the document's name and the error that reading ends
 * with. The writer goes the other way and takes its error from the document's name. The last path
 * and a hook are static, so readers share them and they outlive a reader.
 */
#pragma once

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/stream_options.h"

#include <fstream>
#include <functional>
#include <string>

/// A format of a host's own: a file holds the name of the document. Its entry 1 counts as a native one and so
/// has takes. A name that begins with "error 5" makes reading or writing fail with that error.
namespace host_format
{

using namespace nyxsdk_cm_infra;

struct Reader : KNyxReader
{
    Reader(KNyxSdkManager& manager, int subId, int pluginId) : KNyxReader(manager, pluginId), mSubId(subId) {}

    void GetVersion(int& major, int& minor, int& revision) override
    {
        // Needs FileOpen() first: until then mContent is empty and the version is 3.2.1.
        major = mContent == "too new" ? 9 : 3;
        minor = 2;
        revision = 1;
    }
    using KNyxReader::FileOpen;
    bool FileOpen(char* name) override
    {
        sLastFile = name;
        std::getline(std::ifstream(name), mContent);
        // The first camera has to win: ReadsADocument expects "camera" and 640 in spite of the
        // second call.
        SetDefaultRenderResolution("camera", "mode", 640, 480);
        SetDefaultRenderResolution("second", "mode", 1, 1);
        // The comma expression sets the error and then yields false; for other content it is not
        // evaluated.
        return mContent != "cannot open" || (mError.SetLastErrorID(eFileNotOpened), false);
    }
    bool FileClose() override { return true; }
    bool IsFileOpen() override { return true; }
    KNyxStreamOptions* GetReadOptions(bool) override
    {
        if (mSubId == 0)
            return nullptr;
        auto* options = KNyxStreamOptionsNyxReader::Create(&mManager, "");
        KNyxTakeInfo take;
        take.mName = "Run";
        options->AddTakeInfo(take);
        options->SetDocumentInfo(KNyxDocumentInfo::Create(&mManager, ""));
        options->GetDocumentInfo()->mTitle = "Title";
        return options;
    }
    bool Read(KNyxDocument* document, KNyxStreamOptions* options) override
    {
        auto* native = dynamic_cast<KNyxStreamOptionsNyxReader*>(options);
        // Tells the test which take arrived, so it can see whose options the importer passed on.
        mMessage = native ? native->GetTakeInfo(0)->mName : "no takes";
        // Made before the error is decided, so a failed read leaves it behind as well.
        KNyxProperty::Create(document, "nyx_qmd", DTString).Set(KString("media"));
        document->SetName(mContent.c_str());
        if (sDuringRead)
            sDuringRead();
        if (!mContent.starts_with("error "))
            return true;
        // "error " has six characters, so "error 5" gives 5. With "error 0" reading fails though
        // no error is set.
        mError.SetLastErrorID(std::stoi(mContent.substr(6)));
        return false;
    }

    static inline std::string sLastFile;
    static inline std::function<void()> sDuringRead;
    int mSubId;
    std::string mContent;
};

struct Writer : KNyxWriter
{
    Writer(KNyxSdkManager& manager, int pluginId) : KNyxWriter(manager, pluginId) {}

    bool FileCreate(char* name) override
    {
        mFile.open(name);
        if (!mFile)
            mError.SetLastErrorID(eFileNotCreated);
        return bool(mFile);
    }
    // The stream stays open until the writer is destroyed, which also flushes the name that
    // Write() put in.
    bool FileClose() override { return true; }
    bool IsFileOpen() override { return mFile.is_open(); }
    KNyxStreamOptions* GetWriteOptions() override { return nullptr; }
    bool Write(KNyxDocument* document, KNyxStreamOptions*) override
    {
        const std::string name = document->GetName();
        mFile << name;
        mMessage = mExportVersion + " " + mResamplingRate;
        if (name == "no memory")
            throw std::bad_alloc();
        if (name.starts_with("error "))
            mError.SetLastErrorID(std::stoi(name.substr(6)));
        // Running out of space for embedding is an error that still counts as written; "error 3"
        // returns false.
        return mError.GetLastErrorID() == eNoError || mError.GetLastErrorID() == eEmbeddedOutOfSpace;
    }
    bool PreprocessScene(KNyxScene&) override { return true; }
    bool PostprocessScene(KNyxScene&) override { return true; }

    std::ofstream mFile;
};

inline KNyxReader* CreateReader(KNyxSdkManager& manager, KNyxImporter&, int subId, int pluginId)
{
    return new Reader(manager, subId, pluginId);
}
inline KNyxWriter* CreateWriter(KNyxSdkManager& manager, KNyxExporter&, int, int pluginId)
{
    return new Writer(manager, pluginId);
}

template <class Request>
void* GetInfo(Request request, int index)
{
    static const char* extensions[] = {"hst", "hsn", nullptr};
    static const char* descriptions[] = {"Host", "Host native", nullptr};
    static const char* versions[] = {"HOST1", nullptr};
    static char isNyx[] = {0, 1};
    switch (int(request)) {
    case 0:
        return extensions;
    case 1:
        return descriptions;
    case 2:
        return index == 0 ? versions : nullptr;
    case 0xE3E3:
        // The index is not checked, so it must be 0 or 1.
        return &isNyx[index];
    default:
        return nullptr;
    }
}

} // namespace host_format

// Converts a file: convert IN OUT [binary|ascii|encrypted][6]. The extensions say which formats are meant.
// Native files are of version 7, unless the form ends with 6.

#include <nyxsdk.h>

#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <future>
#include <memory>
#include <stdexcept>

using namespace nyxsdk_cm_infra;
namespace fs = std::filesystem;

namespace
{

[[noreturn]] void Fail(const KString& text) { throw std::runtime_error(text.Buffer()); }

// Talking to the user

/// Shows on a terminal what is being done, and for how long, as long as it lives.
class Progress
{
public:
    explicit Progress(const KString& step)
    {
        if (isatty(STDERR_FILENO))
            mClock = std::async(std::launch::async, Tick, step, mEnd.get_future());
    }
    ~Progress() { mEnd.set_value(); }

private:
    static void Tick(const KString& step, std::future<void> end)
    {
        int tenths = 0;
        do
            std::fprintf(stderr, "\r%s: %.1f s", step.Buffer(), tenths++ / 10.0);
        while (end.wait_for(std::chrono::milliseconds(100)) == std::future_status::timeout);
        std::fputs("\r\033[K", stderr);
    }

    std::promise<void> mEnd;
    std::future<void> mClock; // waits for the last tick when it ends
};

void Print(const char* text)
{
    std::fprintf(stderr, "%s%s\n", isatty(STDERR_FILENO) ? "\r\033[K" : "", text);
}

void Warn(const char* text) { Print(KString("Warning: ") + text); }

struct Warnings : KNyxMessageListener
{
    void ReceiveLogMessage(KNyxMessage* message) override
    {
        auto* entry = dynamic_cast<KNyxLogMsg*>(message);
        if (entry && (entry->IsClass("Warning") || entry->IsClass("Error"))) {
            char text[4096] = "";
            entry->Format(text, sizeof text, nullptr);
            Warn(text);
        }
    }
};

/// What a reader or writer had to say, a line for each matter.
KString GetNotices(const KNyxIO& io)
{
    KString text;
    io.GetMessage(text);
    return text.View().ends_with('\n') ? text.Left(text.GetLen() - 1) : text;
}

/// Prints the details that readers and writers have left with the user notification since the last call.
void PrintDetails(KNyxSdkManager* manager)
{
    KNyxUserNotification& notification = *manager->GetUserNotification();
    for (int i = 0; i < notification.GetNbDetails(); ++i) {
        AccumulatorEntry* entry = nullptr;
        if (const int index = notification.GetDetail(i, entry); index >= 0) {
            const KString text = entry->GetDetail(index)->UnPad(KString::eRight);
            const bool hasKind = text.View().starts_with("Warning: ") || text.View().starts_with("ERROR: ");
            Print(hasKind ? text : KString("Warning: ") + text);
        }
    }
    notification.ClearAccumulator();
    notification.InitAccumulator();
}

// Reading

/// What must be known of a file to write it again as it was.
struct Source
{
    KString format;
    kNyxClassId documentClass = KNyxScene::ClassId;
    KString documentName;
    bool hasMedia = false;
};

/// Calls the function inside each block of that name.
template <class Function>
void ForEachBlock(KNyx& file, const char* name, Function function)
{
    for (; file.FieldReadBegin(name); file.FieldReadEnd()) {
        if (file.FieldReadBlockBegin()) {
            function();
            file.FieldReadBlockEnd();
        }
    }
}

/// Native files also hold libraries and plain documents, and may hold their media. Damage is left to the
/// import.
void InspectNative(const char* fileName, Source& source)
{
    KNyx file;
    file.Nyx7Support(true);
    if (!file.ProjectOpen(fileName, nullptr))
        return;
    source.format = KString("NYX ") + file.GetFileVersionNumber() / 1000 + "." +
                    file.GetFileVersionNumber() / 100 % 10 +
                    (file.IsEncrypted() ? " encrypted"
                     : file.IsBinary()  ? " binary"
                                        : " ascii");
    if (file.IsPasswordProtected())
        Fail(KString(fileName) + " is protected by a password");
    ForEachBlock(file, "Documents", [&] {
        if (!file.FieldReadBegin("Document"))
            return;
        file.FieldReadLL(); // its id
        source.documentName = file.FieldReadC();
        const KString type = file.FieldReadC();
        source.documentClass = type == "Document"      ? KNyxDocument::ClassId
                               : type == "KNyxLibrary" ? KNyxLibrary::ClassId
                                                       : KNyxScene::ClassId;
        file.FieldReadEnd();
    });
    source.hasMedia = file.FieldGetInstanceCount("Embedding") > 0;
    ForEachBlock(file, "Objects", [&] {
        for (const char* type : {"Video", "Container", "BindingTable"})
            ForEachBlock(file, type, [&] {
                source.hasMedia |=
                    file.FieldGetInstanceCount("Content") + file.FieldGetInstanceCount("File") > 0;
            });
    });
}

KNyxDocument* Read(KNyxSdkManager* manager, const char* fileName, Source& source)
{
    const Progress progress("Step 1 of 2, reading");
    const KString failure = KString(fileName) + " can't be read: ";
    if (access(fileName, R_OK) != 0)
        Fail(failure + std::strerror(errno));
    const KNyxIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(manager, "");
    int format = -1;
    registry.DetectFileFormat(fileName, format);
    if (!registry.ReaderIsNYX(format) &&
        !std::unique_ptr<KNyxReader>(registry.CreateReader(*manager, *importer, format)))
        Fail(failure + "there is no reader for files with this extension");
    importer->SetFileFormat(format);
    if (!importer->Initialize(fileName))
        Fail(failure + importer->GetLastErrorString());
    source.format = registry.GetReaderFormatDescription(format);
    if (importer->IsNYX())
        InspectNative(fileName, source);

    auto* document = KNyxCast<KNyxDocument>(manager->CreateClass(source.documentClass, source.documentName));
    KNyxExternalDocRefListener references(*manager, KFullPath(fileName));
    references.Bind(*document, &KNyxExternalDocRefListener::HandleEvent);
    const bool isRead = importer->Import(document);
    PrintDetails(manager);
    // Notices tell of what did not arrive, and so would be missing in the new file.
    const KString notices = GetNotices(*importer);
    // Files of other programs often hold what no scene can, or name a library that did not come with them.
    if (isRead && !notices.IsEmpty() && !importer->IsNYX())
        Warn(notices);
    else if (!isRead || !notices.IsEmpty())
        Fail(failure + (isRead ? "parts would be lost" : importer->GetLastErrorString()) +
             (notices.IsEmpty() ? "" : "\n") + notices);
    return document;
}

// Writing

/// Takes the first format that has a writer, the name's extension and, if it has forms, the form.
void ChooseFormat(KNyxExporter* exporter, const char* fileName, const KString& form)
{
    const bool isVersion6 = form.View().ends_with('6');
    const KString word = form.Left(form.GetLen() - isVersion6);
    if (word != "binary" && word != "ascii" && word != "encrypted")
        Fail("There is no form \"" + form +
             "\", only binary, ascii and encrypted, each also with a 6 behind it");
    const KString description = (isVersion6 ? "NYX " : "NYX 7.0 ") + word;
    KNyxSdkManager* manager = exporter->GetNyxSdkManager();
    const KNyxIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    for (int id = 0; id < registry.GetWriterFormatCount(); ++id) {
        if (TestFileExtension(fileName, registry.GetWriterFormatExtension(id)) &&
            (!registry.WriterIsNYX(id) ||
             std::strstr(registry.GetWriterFormatDescription(id), description)) &&
            std::unique_ptr<KNyxWriter>(registry.CreateWriter(*manager, *exporter, id))) {
            exporter->SetFileFormat(id);
            return;
        }
    }
    Fail(KString(fileName) + " can't be written: there is no writer for files with this extension");
}

void Write(KNyxExporter* exporter, KNyxDocument* document, const char* fileName, const Source& source)
{
    const Progress progress("Step 2 of 2, writing");
    // What lay inside the file goes inside again, and what lay in other files stays there.
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", source.hasMedia);
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|COLLAPSE EXTERNALS", false);

    const bool isWritten = exporter->Initialize(fileName) && exporter->Export(document);
    PrintDetails(exporter->GetNyxSdkManager());
    if (!isWritten)
        Fail(KString(fileName) + " can't be written: " + exporter->GetLastErrorString());
    if (exporter->GetLastErrorID() == KNyxExporter::eEmbeddedOutOfSpace)
        Warn("Some media are missing or too large, and were not embedded");
    if (const KString notices = GetNotices(*exporter); !notices.IsEmpty())
        Warn(notices);
}

void Convert(KNyxSdkManager* manager, const char* in, const char* out, const char* form)
{
    if (std::error_code none; fs::equivalent(in, out, none))
        Fail(KString(in) + " and " + out + " are the same file: choose another name for the new one");
    KNyxExporter* exporter = KNyxExporter::Create(manager, "");
    ChooseFormat(exporter, out, form);

    Source source;
    KNyxDocument* document = Read(manager, in, source);
    const int count = document->GetMemberCount();
    std::printf("Read %s: %s, a %s of %d object%s%s\n", in, source.format.Buffer(),
                document->GetClassId().GetName(), count, count == 1 ? "" : "s",
                source.hasMedia ? " with embedded media" : "");
    std::fflush(stdout);

    Write(exporter, document, out, source);
    const KString format =
        manager->GetIOPluginRegistry()->GetWriterFormatDescription(exporter->GetFileFormat());
    std::printf("Wrote %s: %s, %ju bytes\n", out, format.Left(size_t(format.Find(" (*"))).Buffer(),
                std::uintmax_t(fs::file_size(out)));
}

} // namespace

int main(int argc, char** argv)
{
    if (argc < 3 || argc > 4) {
        std::fprintf(stderr, "Usage: convert IN OUT [binary|ascii|encrypted][6]\n");
        return 1;
    }
    Warnings warnings;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    manager->GetMessageEmitter().AddListener(warnings);
    KNyxUserNotification::Create(manager, "", "");
    int exitCode = 0;
    try {
        Convert(manager, argv[1], argv[2], argc > 3 ? argv[3] : "binary");
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "Error: %s\n", failure.what());
        exitCode = 1;
    }
    manager->Destroy();
    return exitCode;
}

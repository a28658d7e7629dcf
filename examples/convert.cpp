// Converts a file from any format to any other.

#include <nyxsdk.h>

#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <future>
#include <set>
#include <stdexcept>

using namespace nyxsdk_cm_infra;
namespace fs = std::filesystem;

namespace
{

// run.sh prints this from here, so that nobody waits for a build to read it.
constexpr const char* kHelp = R"(
Usage: ./run.sh IN OUT [FORM]   converts a file; the extensions say which formats are meant
       ./run.sh                 writes a small animated scene, sample.nyx, reads it back and prints it

Formats, each read and written:
  .nyx   native, of versions 7, 6 and 5
  .dae   COLLADA
  .vts   VTS
  .obj   OBJ, with its material library
  .dxf   DXF

Forms of a native OUT:
  binary    ascii    encrypted    version 7; without a form, binary
  binary6   ascii6   encrypted6   version 6
  binary5   ascii5   encrypted5   version 5, with pivots baked into the motion

Pictures are copied beside OUT, or embedded if they were before. Warnings tell what is left out.
Scenes are turned for formats that know one up axis alone (.vts, .obj, .dxf); numbers keep their unit.
When IN can't be read or OUT can't be written, the exit code is 1 and an old OUT stays as it is.
)";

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

/// A warning for each line.
void Warn(const KString& text)
{
    for (int i = 0; i < text.GetTokenCount("\n"); ++i)
        Print(KString("Warning: ") + text.GetToken(i, "\n"));
}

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
KString GetNotices(const auto& io)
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

struct Source
{
    KNyxDocument* document = nullptr;
    KString format;
    bool hasMedia = false; // embedded
};

KString WithoutPattern(const KString& description)
{
    return description.Left(size_t(description.Find(" (*")));
}

/// What the importer doesn't tell of a native file: its form, and whether it holds a library or a plain
/// document in place of a scene. Damage is left to the import.
const char* InspectNative(const char* fileName, kNyxClassId& documentClass)
{
    KNyx file;
    file.Nyx7Support(true);
    if (file.ProjectOpen(fileName, nullptr) && file.FieldReadBegin("Documents") &&
        file.FieldReadBlockBegin() && file.FieldReadBegin("Document")) {
        file.FieldReadLL(); // its id
        file.FieldReadC();  // its name
        if (const KString type = file.FieldReadC(); type == "Document" || type == "KNyxLibrary")
            documentClass = type == "Document" ? KNyxDocument::ClassId : KNyxLibrary::ClassId;
    }
    return file.IsEncrypted() ? "encrypted" : file.IsBinary() ? "binary" : "ascii";
}

Source Read(KNyxSdkManager* manager, const char* fileName)
{
    const Progress progress("Step 1 of 2, reading");
    const KString failure = KString(fileName) + " can't be read: ";
    if (access(fileName, R_OK) != 0)
        Fail(failure + std::strerror(errno));
    const KNyxIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(manager, "");
    int format = -1;
    if (!registry.DetectFileFormat(fileName, format))
        Fail(failure + "there is no reader for files with this extension");
    importer->SetFileFormat(format);
    if (!importer->Initialize(fileName))
        Fail(failure + importer->GetLastErrorString());

    Source source;
    source.format = WithoutPattern(registry.GetReaderFormatDescription(format));
    kNyxClassId documentClass = KNyxScene::ClassId;
    if (importer->IsNYX()) {
        int major = 0, minor = 0, revision = 0;
        importer->GetFileVersion(major, minor, revision);
        source.format += KString(" ") + major + "." + minor + " " + InspectNative(fileName, documentClass);
    }
    source.document = KNyxCast<KNyxDocument>(manager->CreateClass(documentClass, ""));
    KNyxExternalDocRefListener references(*manager, KFullPath(fileName));
    references.Bind(*source.document, &KNyxExternalDocRefListener::HandleEvent);
    // The one would thin out the keys, the other lay a drawing on its back with each conversion.
    for (const char* option :
         {"Import|AdvOptGrp|FileFormat|Pelmo_vts|Filter", "Import|AdvOptGrp|Dxf|ReferenceNode"})
        KNyxIOSettings::IOSettingsRef().SetBoolProp(option, false);

    const bool isRead = importer->Import(source.document);
    PrintDetails(manager);
    if (!isRead && importer->GetLastErrorID() == KNyxImporter::ePasswordError)
        Fail(KString(fileName) + " is protected by a password");
    // Each notice of a native file names a part of the scene that did not arrive. Files of other programs
    // often hold what no scene can, or name a library that did not come with them.
    const KString notices = GetNotices(*importer);
    if (!isRead || (importer->IsNYX() && !notices.IsEmpty()))
        Fail(failure + (isRead ? "parts would be lost" : importer->GetLastErrorString()) +
             (notices.IsEmpty() ? "" : "\n") + notices);
    Warn(notices);
    const KNyxDocumentInfo* info = source.document->GetDocumentInfo();
    source.hasMedia = info && !info->DocumentEmbeddedUrl.Get().ConvertToFileName().IsEmpty();
    return source;
}

// Writing

struct Target
{
    KString fileName;
    int format = -1; // in the registry, which has none for version 5
    KString description;
    int version = 0; // of a native file
    KString form;
};

Target ChooseTarget(const KNyxIOPluginRegistry& registry, const char* fileName, const KString& form)
{
    const int version = form.View().ends_with('5') ? 5 : form.View().ends_with('6') ? 6 : 7;
    const KString word = form.Left(form.GetLen() - (version < 7));
    if (word != "binary" && word != "ascii" && word != "encrypted")
        Fail("There is no form \"" + form +
             "\", only binary, ascii and encrypted, each also with a 6 or a 5 behind it");
    const int format = registry.FindWriterIDByExtension(ExtractFileExtension(fileName));
    if (format < 0)
        Fail(KString(fileName) + " can't be written: there is no writer for files with this extension");
    if (!registry.WriterIsNYX(format))
        return {fileName, format, WithoutPattern(registry.GetWriterFormatDescription(format)), 0, ""};
    if (version == 5)
        return {fileName, -1, "NYX 5.8 " + word, version, word};
    return {fileName,
            registry.FindWriterIDByDescription((version == 7 ? "NYX 7.0 " : "NYX ") + word + " (*.nyx)"),
            (version == 7 ? "NYX 7.0 " : "NYX 6.1 ") + word, version, word};
}

KString GetFolder(const char* fileName) { return ExtractDirectoryFromFilePath(KFullPath(fileName)); }

/// Native and COLLADA files name their pictures wherever these lie. This lets the textures name copies beside
/// the new file, unless that lies beside the old one.
void BringPictures(KNyxDocument& document, const char* in, const Target& target)
{
    const KString folder = GetFolder(target.fileName);
    std::error_code none;
    const bool isSameFolder = fs::equivalent(GetFolder(in).Buffer(), folder.Buffer(), none);
    KString notices;
    KPictureCopies copies(folder, KPictureCopies::eAnyLength, notices);
    copies.Reserve(ExtractFileName(target.fileName, true));
    std::set<KString> missing;
    for (int i = 0; auto* texture = document.GetSrcObject<KNyxTexture>(i); ++i) {
        const KString picture = texture->GetFileName();
        if (picture.IsEmpty() || texture->IsAReferenceTo())
            continue;
        if (!fs::is_regular_file(picture.Buffer(), none)) {
            if (missing.insert(picture).second)
                notices += "Unable to locate texture file \"" + picture + "\".\n";
        } else if (!isSameFolder) {
            const KString name = copies.Add(picture), path = MakeFullPath(folder, name);
            if (fs::is_regular_file(path.Buffer(), none)) {
                texture->SetFileName(target.version ? path : name); // COLLADA has room for one name
                texture->SetRelativeFileName(name);
            }
        }
    }
    Warn(notices);
}

struct Outcome
{
    bool isWritten;
    bool lacksMedia;
    KString error, notices;
};

Outcome Export(KNyxDocument* document, const Target& target)
{
    KNyxObjectOwner<KNyxExporter> exporter = KNyxExporter::Create(document->GetNyxSdkManager(), "");
    exporter->SetFileFormat(target.format);
    return {exporter->Initialize(target.fileName) && exporter->Export(document),
            exporter->GetLastErrorID() == KNyxExporter::eEmbeddedOutOfSpace, exporter->GetLastErrorString(),
            GetNotices(*exporter)};
}

Outcome WriteVersion5(KNyxDocument* document, const Target& target)
{
    KNyxWriterNyx writer(*document->GetNyxSdkManager(), nullptr, 0);
    writer.SetFileMode(target.form == "binary"  ? KNyxWriterNyx::eModeBinary
                       : target.form == "ascii" ? KNyxWriterNyx::eModeText
                                                : KNyxWriterNyx::eModeEncrypted);
    writer.SetFileExportVersion("NYX53_QZ55"); // bakes the pivots, which would else be lost
    KNyxObjectOwner<KNyxStreamOptions> options = writer.GetWriteOptions();
    return {writer.FileCreate(target.fileName) && writer.Write(document, options),
            writer.GetLastErrorID() == KNyxWriter::eEmbeddedOutOfSpace, writer.GetLastErrorString(),
            GetNotices(writer)};
}

void Write(const Source& source, const char* in, const Target& target)
{
    const Progress progress("Step 2 of 2, writing");
    const KString failure = target.fileName + " can't be written: ";
    if (target.version < 6 && !KNyxCast<KNyxScene>(source.document))
        Fail(failure + "this format holds scenes alone");
    if (std::error_code error; fs::create_directories(GetFolder(target.fileName).Buffer(), error), error)
        Fail(failure + error.message().c_str());

    // What lay inside the file goes inside again, where there is room for it: older texts have none.
    const bool embeds =
        source.hasMedia && (target.version == 7 || (target.version && target.form != "ascii"));
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", embeds);
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|COLLAPSE EXTERNALS", false);
    const bool isCollada = TestFileExtension(target.fileName, "dae");
    if (target.version ? !embeds : isCollada) // other writers see to it
        BringPictures(*source.document, in, target);
    if (auto* scene = KNyxCast<KNyxScene>(source.document); scene && !target.version && !isCollada)
        KNyxAxisSystem::OpenGL.ConvertScene(scene); // the other formats can't say that z is up

    const Outcome outcome = (target.version == 5 ? WriteVersion5 : Export)(source.document, target);
    PrintDetails(source.document->GetNyxSdkManager());
    if (!outcome.isWritten)
        Fail(failure + outcome.error + (outcome.notices.IsEmpty() ? "" : "\n") + outcome.notices);
    if (outcome.lacksMedia)
        Warn("Some media are missing or too large, and were not embedded");
    Warn(outcome.notices);
}

void Convert(KNyxSdkManager* manager, const char* in, const char* out, const char* form)
{
    if (std::error_code none; fs::equivalent(in, out, none))
        Fail(KString(in) + " and " + out + " are the same file: choose another name for the new one");
    const Target target = ChooseTarget(*manager->GetIOPluginRegistry(), out, form);

    const Source source = Read(manager, in);
    const int count = source.document->GetMemberCount();
    std::printf("Read %s: %s, a %s of %d object%s%s\n", in, source.format.Buffer(),
                source.document->GetClassId().GetName(), count, count == 1 ? "" : "s",
                source.hasMedia ? " with embedded media" : "");
    std::fflush(stdout);

    Write(source, in, target);
    std::printf("Wrote %s: %s, %ju bytes\n", out, target.description.Buffer(),
                std::uintmax_t(fs::file_size(out)));
}

} // namespace

int main(int argc, char** argv)
{
    if (argc < 3 || argc > 4) {
        const bool isAsked = argc == 2 && (KString(argv[1]) == "--help" || KString(argv[1]) == "-h");
        std::fputs(kHelp + 1, isAsked ? stdout : stderr);
        return isAsked ? 0 : 1;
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

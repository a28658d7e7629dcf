// Converts a file from any format to any other.

#include <nyxsdk.h>

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <future>
#include <sstream>
#include <stdexcept>
#include <string>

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

Binary and encrypted files hold their pictures; beside all others lie copies. Warnings tell what is left out.
Formats with one up axis alone (.vts, .obj, .dxf, version 5) get the scene turned; numbers keep their unit.
When IN can't be read or OUT can't be written, the exit code is 1 and an old OUT stays as it is.
)";

using Mode = KNyxWriterNyx::EFileMode;
struct Form
{
    const char* name;
    Mode mode;
    const char* format; // of the registry, which has none for version 5
};
constexpr Form kForms[] = {
    {"binary", Mode::eModeBinary, "NYX 7.0 binary (*.nyx)"},
    {"ascii", Mode::eModeText, "NYX 7.0 ascii (*.nyx)"},
    {"encrypted", Mode::eModeEncrypted, "NYX 7.0 encrypted (*.nyx)"},
    {"binary6", Mode::eModeBinary, "NYX binary (*.nyx)"},
    {"ascii6", Mode::eModeText, "NYX ascii (*.nyx)"},
    {"encrypted6", Mode::eModeEncrypted, "NYX encrypted (*.nyx)"},
    {"binary5", Mode::eModeBinary, ""},
    {"ascii5", Mode::eModeText, ""},
    {"encrypted5", Mode::eModeEncrypted, ""},
};

[[noreturn]] void Fail(const KString& text) { throw std::runtime_error(text.Buffer()); }

/// Shows on a terminal what is being done, and for how long, as long as it lives.
class Progress
{
public:
    explicit Progress(const char* step)
    {
        if (isatty(STDERR_FILENO))
            mClock = std::async(std::launch::async, [step, end = mEnd.get_future()] {
                for (int s = 0; end.wait_for(std::chrono::seconds(1)) == std::future_status::timeout;)
                    std::fprintf(stderr, "\r%s: %d s ", step, ++s);
                std::fputs("\r\033[K", stderr);
            });
    }
    ~Progress() { mEnd.set_value(); }

private:
    std::promise<void> mEnd;
    std::future<void> mClock; // waits for the last tick when it ends
};

/// A warning for each line.
void Warn(const KString& text)
{
    std::istringstream lines(text.Buffer());
    for (std::string line; std::getline(lines, line);) {
        if (!line.empty())
            std::fprintf(stderr, "%sWarning: %s\n", isatty(STDERR_FILENO) ? "\r\033[K" : "", line.c_str());
    }
}

/// Native writers log what the file lacks.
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
    KString notices;
    io.GetMessage(notices);
    return notices;
}

KString GetCause(const auto& io)
{
    return KString(io.GetLastErrorString()).UnPad(KString::eRight) + "\n" + GetNotices(io);
}

/// What the new file would replace must not be what the old one, or another, is made of.
void CheckNames(const char* in, const char* out)
{
    std::error_code none;
    if (fs::equivalent(in, out, none))
        Fail(KString(in) + " and " + out + " are the same file: choose another name for the new one");
    const fs::path library =
        fs::path(out).replace_filename(KNyxWriterObj::GetMaterialLibraryName(out).Buffer());
    if (TestFileExtension(out, "obj") && !fs::exists(out, none) && fs::exists(library, none))
        Fail(KString(library.c_str()) + " is there already: choose another name for " + out);
}

/// Polygons, keys, axes and links to libraries stay as they are.
void SetOptions(KNyxScene* scene, const Form& form)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    for (const char* option :
         {"Import|AdvOptGrp|FileFormat|Pelmo_vts|Filter", "Export|AdvOptGrp|Collada|Triangulate",
          "Export|AdvOptGrp|FileFormat|Obj|Triangulate", "Export|AdvOptGrp|Dxf|Triangulate",
          "Export|AdvOptGrp|Nyx|COLLAPSE EXTERNALS"})
        settings.SetBoolProp(option, false);
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", form.mode != Mode::eModeText);
    // Some scenes count milliseconds, which would make huge files.
    settings.SetDoubleProp("Export|AdvOptGrp|Collada|FrameRate",
                           std::min(scene->GetGlobalTimeSettings().GetFrameRate(), 120.0));
}

bool HasLosses(const KString& notices)
{
    std::istringstream lines(notices.Buffer());
    for (std::string line; std::getline(lines, line);) {
        if (!line.ends_with("shown as they were saved"))
            return true;
    }
    return false;
}

void Read(KNyxScene* scene, const char* in)
{
    const Progress progress("Step 1 of 2, reading");
    const KString failure = KString(in) + " can't be read: ";
    if (access(in, R_OK) != 0)
        Fail(failure + std::strerror(errno));
    KNyxSdkManager* manager = scene->GetNyxSdkManager();
    const KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(manager, "");
    int format = -1;
    if (!manager->GetIOPluginRegistry()->DetectFileFormat(in, format))
        Fail(failure + "there is no reader for files with this extension");
    importer->SetFileFormat(format);
    KNyxExternalDocRefListener libraries(*manager, KFullPath(in));
    libraries.Bind(*scene, &KNyxExternalDocRefListener::HandleEvent);
    if (!importer->Initialize(in) || !importer->Import(scene))
        Fail(failure + GetCause(*importer));
    // Each notice of a native file names a part of the scene that did not arrive, but for things of libraries
    // that are away: the file has their values. Files of other programs often hold what no scene can.
    const KString notices = GetNotices(*importer);
    if (importer->IsNYX() && HasLosses(notices))
        Fail(failure + "parts would be lost\n" + notices);
    Warn(notices);
}

/// The textures name copies of all pictures that lie outside the new folder, or in one for embedded media.
void CopyPictures(const KNyxDocument& document, const KString& folder, bool isCollada, KPictureCopies& copies)
{
    for (int i = 0; auto* texture = document.GetSrcObject<KNyxTexture>(i); ++i) {
        KString path = texture->GetFileName();
        // In native files an instance goes on following its original.
        if (path.IsEmpty() || (!isCollada && texture->GetReferenceTo() && !texture->HasOwnPicture()))
            continue;
        const bool isThere =
            document.GetNyxSdkManager()->GetXRefManager().GetResolvedUrl(path, &document, path);
        const std::string way = fs::path(path.Buffer()).lexically_relative(folder.Buffer());
        const bool isInside = !way.starts_with("..") && way.find(".qmd/") == way.npos;
        // Also tells of a missing picture, which keeps its place in the folder.
        KString name = isInside && isThere ? KString() : copies.Add(*texture);
        if (isInside)
            name = way.c_str();
        if (!name.IsEmpty()) {
            texture->SetFileName(isCollada ? name : MakeFullPath(folder, name));
            texture->SetRelativeFileName(name);
        }
    }
    for (int i = 0; const auto* library = document.GetSrcObject<KNyxDocument>(i); ++i)
        CopyPictures(*library, folder, isCollada, copies);
}

KString WriteVersion5(KNyxScene* scene, const char* out, const Form& form)
{
    KNyxWriterNyx writer(*scene->GetNyxSdkManager(), nullptr, 0);
    writer.SetFileMode(form.mode);
    writer.SetFileExportVersion("NYX53_QZ55"); // bakes the pivots, which would else be lost
    const KNyxObjectOwner<KNyxStreamOptions> options = writer.GetWriteOptions();
    if (!writer.FileCreate(out) || !writer.Write(scene, options))
        Fail(KString(out) + " can't be written: " + GetCause(writer));
    return GetNotices(writer);
}

KString Export(KNyxScene* scene, const char* out, int format)
{
    const KNyxObjectOwner<KNyxExporter> exporter = KNyxExporter::Create(scene->GetNyxSdkManager(), "");
    exporter->SetFileFormat(format);
    if (!exporter->Initialize(out) || !exporter->Export(scene))
        Fail(KString(out) + " can't be written: " + GetCause(*exporter));
    return GetNotices(*exporter);
}

void Write(KNyxScene* scene, const char* out, int format, const Form& form)
{
    const Progress progress("Step 2 of 2, writing");
    const KString path = KFullPath(out), folder = ExtractDirectoryFromFilePath(path);
    if (std::error_code error; fs::create_directories(folder.Buffer(), error), error)
        Fail(KString(out) + " can't be written: " + error.message().c_str());
    const bool isNative = TestFileExtension(out, "nyx"), isCollada = TestFileExtension(out, "dae");
    const bool isVersion5 = isNative && !*form.format;
    const bool isLeftHanded =
        scene->GetGlobalSettings().GetAxisSystem().GetCoorSystem() == KNyxAxisSystem::eLeftHanded;
    KString notices;
    if (isCollada ? isLeftHanded : isVersion5 || !isNative)
        KNyxAxisSystem::OpenGL.ConvertScene(scene); // the file can't say which axes the scene has
    if (isCollada || (isNative && form.mode == Mode::eModeText)) {
        KPictureCopies copies(folder, KPictureCopies::eAnyLength, notices);
        copies.Reserve(ExtractFileName(path, true));
        CopyPictures(*scene, folder, isCollada, copies);
    }
    if (KNyxDocumentInfo* info = isCollada ? scene->GetDocumentInfo() : nullptr) {
        info->SrcDocumentUrl.Set(nyxURI(path)); // from where the short names of the copies count
        info->DocumentEmbeddedUrl.Set({});
    }
    notices += isVersion5 ? WriteVersion5(scene, out, form) : Export(scene, out, format);
    Warn(notices);
    if (notices.Find("Error writing texture") >= 0 || notices.Find("Error reading texture") >= 0)
        Fail(KString(out) + " is written, but not all of its pictures could be copied");
}

void Convert(KNyxSdkManager* manager, const char* in, const char* out, std::string_view formName)
{
    const Form* form = std::ranges::find(kForms, formName, &Form::name);
    if (form == std::end(kForms))
        Fail(KString("There is no form \"") + KString(formName) + "\": see --help");
    const KNyxIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    int format = registry.FindWriterIDByExtension(ExtractFileExtension(out));
    if (format < 0)
        Fail(KString(out) + " can't be written: there is no writer for files with this extension");
    if (registry.WriterIsNYX(format))
        format = registry.FindWriterIDByDescription(form->format);
    CheckNames(in, out);

    KNyxScene* scene = KNyxScene::Create(manager, "");
    SetOptions(scene, *form);
    Read(scene, in);
    std::printf("Read %s: %d objects\n", in, scene->GetMemberCount());
    std::fflush(stdout);
    SetOptions(scene, *form); // the frame rate has come with the file
    Write(scene, out, format, *form);
    std::printf("Wrote %s\n", out);
}

} // namespace

int main(int argc, char** argv)
{
    if (argc < 3 || argc > 4) {
        const bool isAsked = argc == 2 && (KString(argv[1]) == "--help" || KString(argv[1]) == "-h");
        std::fputs(kHelp + 1, isAsked ? stdout : stderr);
        return isAsked ? 0 : 1;
    }
    // Embedded media go into the temporary folder where that of their file can't be written. They don't stay.
    std::string folder = fs::path(kGetTempPath().Buffer()) / "nyxsdk-XXXXXX";
    if (mkdtemp(folder.data()))
        setenv("TMPDIR", folder.c_str(), true);
    std::signal(SIGXFSZ, SIG_IGN); // a file that grows too large fails like any other
    Warnings warnings;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    manager->GetMessageEmitter().AddListener(warnings);
    int exitCode = 0;
    try {
        Convert(manager, argv[1], argv[2], argc > 3 ? argv[3] : "binary");
    } catch (const std::exception& failure) {
        const std::string_view text = failure.what();
        std::fprintf(stderr, "Error: %s%s", failure.what(), text.ends_with('\n') ? "" : "\n");
        exitCode = 1;
    }
    manager->Destroy();
    std::error_code none;
    fs::remove_all(folder, none);
    return exitCode;
}

// Converts a file from any format to any other.

#include <nyxsdk.h>

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <future>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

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
    std::istringstream lines(text.Buffer());
    for (std::string line; std::getline(lines, line);) {
        if (!line.empty())
            Print(("Warning: " + line).c_str());
    }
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

// Reading

struct Source
{
    KNyxDocument* document = nullptr;
    KString format;
    bool hasMedia = false; // embedded
};

/// Where the reader has put what was embedded; empty when nothing was.
KString GetMediaFolder(const KNyxDocument& document)
{
    const KNyxDocumentInfo* info = document.GetDocumentInfo();
    return info ? info->DocumentEmbeddedUrl.Get().ConvertToFileName() : KString();
}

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
    // It would thin out the keys.
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Import|AdvOptGrp|FileFormat|Pelmo_vts|Filter", false);

    const bool isRead = importer->Import(source.document);
    if (!isRead && importer->GetLastErrorID() == KNyxImporter::ePasswordError)
        Fail(KString(fileName) + " is protected by a password");
    // Each notice of a native file names a part of the scene that did not arrive. Files of other programs
    // often hold what no scene can, or name a library that did not come with them.
    const KString notices = GetNotices(*importer);
    if (!isRead || (importer->IsNYX() && !notices.IsEmpty()))
        Fail(failure + (isRead ? "parts would be lost" : importer->GetLastErrorString()) +
             (notices.IsEmpty() ? "" : "\n") + notices);
    Warn(notices);
    source.hasMedia = !GetMediaFolder(*source.document).IsEmpty();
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

/// The library has "\\" in some names, such as that of "//a.nyx". The system takes "/" alone.
KString WithSlashes(KString path)
{
    path.ReplaceAll('\\', '/');
    return path;
}

KString GetFolder(const char* fileName)
{
    return WithSlashes(ExtractDirectoryFromFilePath(KFullPath(fileName)));
}

/// The document, and the libraries inside of it that the new file will have.
std::vector<KNyxDocument*> ListWritten(KNyxDocument& document, const Target& target)
{
    std::vector<KNyxDocument*> documents = {&document};
    for (size_t i = 0; target.version > 5 && i < documents.size(); ++i) {
        for (int j = 0; auto* inner = documents[i]->GetSrcObject<KNyxDocument>(j); ++j) {
            if (std::ranges::find(documents, inner) == documents.end())
                documents.push_back(inner);
        }
    }
    return documents;
}

template <class Object>
std::vector<Object*> ListObjects(const std::vector<KNyxDocument*>& documents)
{
    std::vector<Object*> objects;
    for (const KNyxDocument* document : documents) {
        for (int i = 0; auto* object = document->GetSrcObject<Object>(i); ++i)
            objects.push_back(object);
    }
    return objects;
}

/// Native and COLLADA files name their pictures wherever these lie. This lets the textures name copies beside
/// the new file, unless that lies beside the old one. What was embedded there is copied all the same: the
/// next one who reads the old file replaces it.
KString BringPictures(KNyxDocument& document, const char* in, const Target& target)
{
    const KString folder = GetFolder(target.fileName), mediaFolder = GetMediaFolder(document);
    std::error_code none;
    const bool isSameFolder = fs::equivalent(GetFolder(in).Buffer(), folder.Buffer(), none);
    const std::vector<KNyxDocument*> documents = ListWritten(document, target);
    // An instance without a picture of its own follows its original, unless that lies elsewhere and the new
    // file can't refer to it.
    auto goesWithOriginal = [&](const KNyxObject& object, bool hasOwnPicture) {
        const KNyxObject* original = object.GetReferenceTo();
        return original && !hasOwnPicture && (target.version > 5 || original->GetDocument() == &document);
    };
    KString notices;
    KPictureCopies copies(folder, KPictureCopies::eAnyLength, notices);
    copies.Reserve(ExtractFileName(target.fileName, true));
    std::set<KString> missing;
    // What a light throws goes the way of a texture.
    std::vector<std::pair<KNyxLight*, KNyxTexture*>> gobos;
    for (KNyxLight* light : target.version ? ListObjects<KNyxLight>(documents) : std::vector<KNyxLight*>()) {
        const bool hasOwnPicture = KNyxXRefManager::GetHolder(light->FileName) == light;
        if (const KString picture = light->FileName.Get();
            !picture.IsEmpty() && !goesWithOriginal(*light, hasOwnPicture)) {
            gobos.emplace_back(light, KNyxTexture::Create(light->GetDocument(), ""));
            gobos.back().second->SetFileName(picture);
        }
    }
    const KNyxXRefManager& xrefs = document.GetNyxSdkManager()->GetXRefManager();
    for (KNyxTexture* texture : ListObjects<KNyxTexture>(documents)) {
        KString picture = texture->GetFileName();
        if (picture.IsEmpty() || goesWithOriginal(*texture, texture->HasOwnPicture()))
            continue;
        xrefs.GetResolvedUrl(picture, texture->GetDocument(), picture);
        picture = WithSlashes(picture);
        if (!fs::is_regular_file(picture.Buffer(), none)) {
            if (missing.insert(picture).second)
                notices += "Unable to locate texture file \"" + picture + "\".\n";
        } else if (isSameFolder &&
                   (mediaFolder.IsEmpty() || !picture.View().starts_with(mediaFolder.View()))) {
            if (!target.version) // COLLADA has room for one name
                texture->SetFileName(GetRelativePath(folder + "/", picture));
        } else {
            const KString name = copies.Add(*texture), path = WithSlashes(MakeFullPath(folder, name));
            if (fs::is_regular_file(path.Buffer(), none)) {
                texture->SetFileName(target.version ? path : name);
                texture->SetRelativeFileName(name);
            }
        }
    }
    for (const auto& [light, texture] : gobos) {
        const KString former = light->FileName.Get(), name = texture->GetRelativeFileName();
        if (!name.IsEmpty()) { // it was copied
            light->FileName.Set(texture->GetFileName());
            for (KNyxVideo* video : ListObjects<KNyxVideo>(documents)) {
                if (former == video->GetFileName()) {
                    video->SetFileName(texture->GetFileName());
                    video->SetRelativeFileName(name);
                }
            }
        }
        texture->Destroy();
    }
    // From now on the short names count from the place of the new file. That of the old one may have other
    // pictures of these names.
    if (KNyxDocumentInfo* info = target.version ? nullptr : document.GetDocumentInfo()) {
        info->SrcDocumentUrl.Set(nyxURI(KFullPath(target.fileName)));
        info->DocumentEmbeddedUrl.Set({});
    }
    return notices;
}

/// They may be larger than all else, and stay where they are. Who deletes the old folder needs to know.
KString ListPointCaches(const KNyxDocument& document)
{
    KString notices;
    for (int i = 0; const auto* cache = document.GetSrcObject<KNyxCache>(i); ++i)
        notices +=
            KString("The point cache \"") + cache->CacheAbsoluteFileName.Get() + "\" was not copied.\n";
    return notices;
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

/// Older texts have no room, and version 5 has none for what lights throw.
bool HasRoomForMedia(KNyxDocument& document, const Target& target)
{
    auto hasPicture = [](KNyxLight* light) { return !light->FileName.Get().IsEmpty(); };
    if (target.version == 5 && std::ranges::any_of(ListObjects<KNyxLight>({&document}), hasPicture))
        return false;
    return target.version == 7 || (target.version && target.form != "ascii");
}

void Write(const Source& source, const char* in, const Target& target)
{
    const Progress progress("Step 2 of 2, writing");
    const KString failure = target.fileName + " can't be written: ";
    if (target.version < 6 && !KNyxCast<KNyxScene>(source.document))
        Fail(failure + "this format holds scenes alone");
    if (std::error_code error; fs::create_directories(GetFolder(target.fileName).Buffer(), error), error)
        Fail(failure + error.message().c_str());

    const bool embeds = source.hasMedia && HasRoomForMedia(*source.document, target);
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", embeds);
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|COLLAPSE EXTERNALS", false);
    for (const char* option : {"Collada|Triangulate", "FileFormat|Obj|Triangulate", "Dxf|Triangulate"})
        settings.SetBoolProp(KString("Export|AdvOptGrp|") + option, false); // polygons stay whole
    const bool isCollada = TestFileExtension(target.fileName, "dae");
    // Motion is right at each frame of the scene. Modes that only measure time would make huge files.
    if (auto* scene = KNyxCast<KNyxScene>(source.document); scene && isCollada)
        settings.SetDoubleProp("Export|AdvOptGrp|Collada|FrameRate",
                               std::min(scene->GetGlobalTimeSettings().GetFrameRate(), 120.0));
    KString notices;
    if (target.version ? !embeds : isCollada) // other writers see to it
        notices = BringPictures(*source.document, in, target);
    if (target.version > 5 && GetFolder(in) != GetFolder(target.fileName))
        notices += ListPointCaches(*source.document);
    if (auto* scene = KNyxCast<KNyxScene>(source.document); scene && !target.version && !isCollada)
        KNyxAxisSystem::OpenGL.ConvertScene(scene); // the other formats can't say that z is up

    const Outcome outcome = (target.version == 5 ? WriteVersion5 : Export)(source.document, target);
    if (!outcome.isWritten)
        Fail(failure + outcome.error + (outcome.notices.IsEmpty() ? "" : "\n") + outcome.notices);
    if (outcome.lacksMedia)
        Warn("Some media are missing or too large, and were not embedded");
    notices += outcome.notices;
    Warn(notices);
    if (notices.View().find("Error writing texture") != std::string_view::npos ||
        notices.View().find("Error reading texture") != std::string_view::npos)
        Fail(target.fileName + " is written, but not all of its pictures could be copied");
}

/// Names in OBJ files come from other systems, and lead to a file beside it whose name ends alike.
bool Names(std::string name, const fs::path& objFolder, const fs::path& library)
{
    std::ranges::replace(name, '\\', '/');
    const fs::path path = objFolder / name;
    std::error_code none;
    if (fs::exists(path, none))
        return fs::equivalent(path, library, none);
    return strcasecmp(path.filename().c_str(), library.filename().c_str()) == 0 &&
           (fs::equivalent(objFolder, library.parent_path(), none) ||
            fs::equivalent(path.parent_path(), library.parent_path(), none));
}

/// An OBJ file may share its library with others, whatever it is called.
bool UsesLibrary(const char* in, const fs::path& library)
{
    if (std::error_code none; !fs::exists(library, none))
        return false;
    const fs::path folder = GetFolder(in).Buffer();
    constexpr std::string_view kKeyword = "mtllib", kBlanks = " \t\r";
    std::ifstream file(in);
    for (std::string line, next; std::getline(file, line);) {
        line.erase(0, line.find_first_not_of(kBlanks));
        if (!line.starts_with(kKeyword))
            continue;
        line.erase(0, kKeyword.size());
        // A backslash at its end continues a line.
        while (line.erase(line.find_last_not_of(kBlanks) + 1).ends_with('\\') && std::getline(file, next))
            line.replace(line.size() - 1, 1, " " + next);
        line.erase(0, line.find_first_not_of(kBlanks));
        std::istringstream names(line); // one with blanks, or several
        for (std::string name = line; !name.empty(); name.clear(), names >> name) {
            if (Names(name, folder, library))
                return true;
        }
    }
    return false;
}

/// What the new file would replace must not be what the old one is made of.
void CheckNames(const char* in, const char* out)
{
    if (std::error_code none; fs::equivalent(in, out, none))
        Fail(KString(in) + " and " + out + " are the same file: choose another name for the new one");
    if (!TestFileExtension(in, "obj") || !TestFileExtension(out, "obj"))
        return;
    const fs::path library =
        fs::path(GetFolder(out).Buffer()) / KNyxWriterObj::GetMaterialLibraryName(out).Buffer();
    if (UsesLibrary(in, library))
        Fail(KString(in) + " uses " + library.filename().c_str() + ", which belongs to a file called " + out +
             ": choose another name for the new one");
}

void Convert(KNyxSdkManager* manager, const char* in, const char* out, const char* form)
{
    CheckNames(in, out);
    const Target target = ChooseTarget(*manager->GetIOPluginRegistry(), out, form);

    const Source source = Read(manager, in);
    const int count = source.document->GetMemberCount();
    std::printf("Read %s: %s, a %s of %d object%s%s\n", in, source.format.Buffer(),
                source.document->GetClassId().GetName(), count, count == 1 ? "" : "s",
                source.hasMedia ? " with embedded media" : "");
    std::fflush(stdout);

    Write(source, in, target);
    std::printf("Wrote %s: %s", out, target.description.Buffer());
    std::string path = out;
    std::ranges::replace(path, '\\', '/'); // as the library takes it
    std::error_code error;
    if (const std::uintmax_t size = fs::file_size(path, error); !error) // devices have none
        std::printf(", %ju bytes", size);
    std::printf("\n");
}

// Ending early

/// A folder of its own for all that the library puts into the temporary one: embedded media, where the folder
/// of their file can't be written.
class ScratchFolder
{
public:
    ScratchFolder()
    {
        std::string path = fs::path(kGetTempPath().Buffer()) / "nyxsdk-XXXXXX";
        if (mkdtemp(path.data()))
            setenv("TMPDIR", (mPath = path).c_str(), true);
    }
    ~ScratchFolder()
    {
        if (std::error_code none; !mPath.empty())
            fs::remove_all(mPath, none);
    }
    const fs::path& GetPath() const { return mPath; }

private:
    fs::path mPath;
};

/// Until a new file is whole, the library keeps it under its name with the process's id and a number.
void RemoveUnfinished(const fs::path& folder)
{
    const std::string mark = "." + std::to_string(getpid()) + "-";
    std::error_code none;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, none)) {
        const std::string name = entry.path().filename();
        const size_t place = name.rfind(mark);
        if (place != name.npos && name.find_first_not_of("0123456789", place + mark.size()) == name.npos)
            fs::remove(entry.path(), none);
    }
}

/// What would end the program is left to the thread below. Who started it may have switched some off, as
/// nohup does.
sigset_t BlockSignals()
{
    sigset_t signals;
    sigemptyset(&signals);
    for (int signal : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction action = {};
        if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
            sigaddset(&signals, signal);
    }
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    return signals;
}

/// Has a blocked signal end the program as it would without this, but only when nothing unfinished is left. A
/// thread waits for it, since a handler may not do such things.
void CleanUpOnSignals(const sigset_t& signals, const fs::path& outFolder, const fs::path& scratchFolder)
{
    static std::atomic<bool> isHeld = false;
    // Meanwhile the conversion must not go on.
    std::signal(SIGUSR1, [](int) {
        isHeld = true;
        while (true)
            pause();
    });
    std::thread([=, converter = pthread_self()] {
        int signal = 0;
        sigwait(&signals, &signal);
        pthread_kill(converter, SIGUSR1);
        while (!isHeld)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        RemoveUnfinished(outFolder);
        std::error_code none;
        fs::remove_all(scratchFolder, none);
        std::signal(signal, SIG_DFL);
        pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
        std::raise(signal);
    }).detach();
}

} // namespace

int main(int argc, char** argv)
{
    if (argc < 3 || argc > 4) {
        const bool isAsked = argc == 2 && (KString(argv[1]) == "--help" || KString(argv[1]) == "-h");
        std::fputs(kHelp + 1, isAsked ? stdout : stderr);
        return isAsked ? 0 : 1;
    }
    const sigset_t signals = BlockSignals();
    const ScratchFolder scratch;
    CleanUpOnSignals(signals, GetFolder(argv[2]).Buffer(), scratch.GetPath());
    std::signal(SIGXFSZ, SIG_IGN); // a file that grows too large fails like any other
    Warnings warnings;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    manager->GetMessageEmitter().AddListener(warnings);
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

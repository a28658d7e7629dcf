/*
 * Opens a native file and reads it into a document, leaving the content itself to the ReadContent
 * of a derived class. FileOpen takes the scene information from the header and, if the flags ask
 * for it, the axis system, the unit and the statistics, which can then be had without reading the
 * scene. GetReadOptions copies the scene information, while Read gives it away to the document.
 * Both work on the reader's own file, which FileOpen must have opened, or on one that the caller
 * passes in. Failures are left in the error object that the reader shares with its record readers.
 */
#include "nyxfilesdk/nyxioplugins/native/native_reader.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/import_options.h"
#include "nyxfilesdk/nyxioplugins/native/reading/embedding_reader.h"
#include "nyxfilesdk/nyxioplugins/native/reading/scene_completion.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// The header of version 7 also describes the scene.
class KHeaderInfo : public KNyxFileHeaderInfo
{
public:
    KHeaderInfo(KNyxSdkManager& manager, KError& error) : mManager(manager), mError(error) {}

    // ProjectOpen calls this while it reads the header. The result is true whatever was found, so
    // a header without scene information doesn't keep the file from opening.
    bool ReadExtendedHeaderInformation(KNyx* file) override
    {
        KRecordReader in(*file, eVersion7, mManager, nullptr, mError);
        mSceneInfo.Reset(ReadSceneInfo(in));
        return true;
    }

    // Owned here until FileOpen takes it over, as the header info itself lives only for that call.
    KNyxObjectOwner<KNyxDocumentInfo> mSceneInfo;

private:
    KNyxSdkManager& mManager;
    KError& mError;
};

/// Whether a text with a creation time, as programs write it, has no connections. It may still be complete.
bool LacksConnections(KNyx& file, ELayout layout)
{
    return layout & kSince6 && !file.IsBinary() && file.FieldGetInstanceCount("CreationTime") > 0 &&
           file.FieldGetInstanceCount("Connections") == 0;
}

/// Nodes have no places without connections. A text that has not even objects ends too early.
bool NeedsConnections(KNyx& file)
{
    // Stays true when there are no objects or they have no block. Objects without a single model
    // make it false: a file with nothing but materials can do without connections.
    bool isNeeded = true;
    if (file.FieldReadBegin("Objects")) {
        if (file.FieldReadBlockBegin()) {
            isNeeded = file.FieldGetInstanceCount("Model") > 0;
            file.FieldReadBlockEnd();
        }
        file.FieldReadEnd();
    }
    return isNeeded;
}

/// A text has no length and no footer. But what a program wrote ends with a whole record, closes all its
/// blocks, and has the connections of its objects behind them.
bool LacksPart(KNyx& file, ELayout layout)
{
    // How the text ended for the parser. What is accepted depends on where the text comes from,
    // which is judged by its creation time.
    const KNyxFieldList::EEnding ending = KNyxImpl::Of(file).mMainList->GetEnding();
    auto has = [&](const char* name) { return file.FieldGetInstanceCount(name) > 0; };
    if (ending == KNyxFieldList::eEndsTooEarly)
        return true;
    if (has("CreationTime"))
        return (ending != KNyxFieldList::eEndsAfterLine && ending != KNyxFieldList::eEndsAfterBlock) ||
               (LacksConnections(file, layout) && NeedsConnections(file));
    if (file.FieldGetCount() <= 1) // it may end in its header
        return has("NYXHeaderExtension") || ending != KNyxFieldList::eEndsAfterBlock;
    // A text without a creation time and with more than one field may be written by hand, so it is
    // only refused when a block is still open at its end.
    return ending == KNyxFieldList::eEndsInsideBlock;
}

} // namespace

KNativeReader::KNativeReader(KNyxSdkManager& manager, KNyxImporter& importer, int pluginId)
    : KNyxReader(manager, pluginId), mImporter(importer)
{}

// Defined here because the header only declares KNyx, and destroying mFile needs the whole type.
KNativeReader::~KNativeReader() = default;

// Opening

void KNativeReader::GetVersion(int& major, int& minor, int& revision)
{
    KNyx::ProjectConvertVersionNumber(mFile ? mFile->ProjectGetSectionVersion(0) : 0, major, minor, revision);
}

// The flags are kept in a member, as the overload without flags does the work and looks at them
// there.
bool KNativeReader::FileOpen(char* name, EFileOpenSpecialFlags flags)
{
    mOpenFlags = flags;
    return FileOpen(name);
}

bool KNativeReader::FileOpen(char* name)
{
    if (!mFile)
        mFile = std::make_unique<KNyx>();
    mFile->Nyx7Support(true);
    KHeaderInfo info(mManager, mError);
    if (!mFile->ProjectOpen(KFullPath(name), this, false, false, &info)) {
        const int error = mFile->GetLastErrorID();
        // Codes outside the range from eFileCorrupted to eFileNotCreated are reported as
        // eFieldFileError. The text of the file's error is kept in both cases.
        mError.SetLastError(error >= eFileCorrupted && error <= eFileNotCreated ? error : eFieldFileError,
                            mFile->GetLastErrorString());
        return false;
    }
    mSceneInfo.Reset(info.mSceneInfo.Release());
    // Taken only if it is complete: a width of 1920 with a height of 0, or without a mode, sets
    // nothing.
    const KDefaultRenderResolution& resolution = info.mDefaultRenderResolution;
    if (resolution.mResolutionW != 0 && resolution.mResolutionH != 0 && !resolution.mResolutionMode.IsEmpty())
        SetDefaultRenderResolution(resolution.mCameraName, resolution.mResolutionMode,
                                   resolution.mResolutionW, resolution.mResolutionH);
    if (mOpenFlags & eParseForGlobalSettings)
        ReadOpenSettings();
    if (mOpenFlags & eParseForStatistics)
        ReadOpenStatistics();
    // Assigns just the part that KNyxFileHeaderInfo declares. The scene information isn't in it
    // and stays with the reader.
    if (KNyxFileHeaderInfo* importerInfo = mImporter.GetFileHeaderInfo())
        *importerInfo = info;
    return true;
}

// Reads the global settings into a temporary object, through the same body that describes them as
// a record, and keeps the axis system and the unit. If the section or the block is missing, both
// members stay as they were and the file still counts as opened.
void KNativeReader::ReadOpenSettings()
{
    if (!mFile->ProjectOpenSection(0))
        return;
    KRecordReader in(*mFile, GetLayout(*mFile), mManager, nullptr, mError);
    if (auto objects = in.OpenBlock("Objects")) {
        KNyxObjectOwner<KNyxGlobalSettings> settings(
            KNyxGlobalSettings::Create(&mManager, "TempGlobalSettings"));
        if (auto block = in.OpenBlock("GlobalSettings"); block && settings) {
            kGlobalSettingsBody.read(in, *settings);
            mAxisSystem = settings->GetAxisSystem();
            mSystemUnit = settings->GetSystemUnit();
        }
    }
    mFile->ProjectCloseSection();
}

void KNativeReader::ReadOpenStatistics()
{
    // Made before the section is opened: GetStatistics then succeeds with an empty list even if
    // there are no definitions. A new object also keeps the items of an earlier file out.
    mStatistics = std::make_unique<KStatistics>();
    if (!mFile->ProjectOpenSection(0))
        return;
    KRecordReader in(*mFile, GetLayout(*mFile), mManager, nullptr, mError);
    if (auto section = in.OpenBlock("Definitions")) {
        KString name;
        while (auto block = in.OpenBlock("ObjectType", name)) {
            // A type without a count is listed with 0.
            int count = 0;
            in.Get("Count", count);
            mStatistics->AddItem(name, count);
        }
    }
    mFile->ProjectCloseSection();
}

// Lets go of the file alone. The axis system, the unit and the statistics can still be asked for.
bool KNativeReader::FileClose()
{
    if (!mFile)
        return Fail(eFileNotOpened);
    mFile = nullptr;
    return true;
}

// Changes neither argument if one of them is null. Without eParseForGlobalSettings at opening, the
// answer is the default: ZarnYUp and centimetres.
bool KNativeReader::GetAxisInfo(KNyxAxisSystem* axisSystem, KNyxSystemUnit* systemUnit)
{
    if (!axisSystem || !systemUnit)
        return false;
    *axisSystem = mAxisSystem;
    *systemUnit = mSystemUnit;
    return true;
}

// False also means that nothing was collected; the caller's object is then reset, so it holds no
// old items.
bool KNativeReader::GetStatistics(KNyxStatistics* statistics)
{
    if (!statistics)
        return false;
    if (mStatistics)
        *statistics = *mStatistics;
    else
        statistics->Reset();
    return mStatistics != nullptr;
}

// Options

KNyxStreamOptions* KNativeReader::GetReadOptions(bool parseFile)
{
    return GetReadOptions(nullptr, parseFile);
}

KNyxStreamOptions* KNativeReader::GetReadOptions(KNyx* file, bool parseFile)
{
    if (!file)
        file = mFile.get();
    if (!file) {
        Fail(eFileNotOpened);
        return nullptr;
    }
    KNyxObjectOwner<KNyxStreamOptionsNyxReader> options(KNyxStreamOptionsNyxReader::Create(&mManager, ""));
    if (!options)
        return nullptr;
    // A clone, because Read later hands the original to the document and the options may outlive
    // that.
    if (mSceneInfo)
        options->SetDocumentInfo(mSceneInfo->TypedClone(nullptr, KNyxObject::eCloneCopy));

    KRecordReader in(*file, GetLayout(*file), mManager, nullptr, mError);
    // The options are released to the caller only on success. Otherwise their owner destroys them
    // here.
    return FillReadOptions(in, *options, parseFile) ? options.Release() : nullptr;
}

// Reading

bool KNativeReader::Read(KNyxDocument* document, KNyxStreamOptions* options)
{
    return Read(document, options, nullptr);
}

bool KNativeReader::Read(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file)
{
    if (!document)
        return Fail(eInvalidDocumentHandle);
    mError.ClearLastError();
    ClearMessage();
    // Sent before anything is checked, so a failed read has this event without the one that
    // follows a successful import.
    EmitDocumentEvent(*document, KNyxEventPreImport(document));
    if (!file)
        file = mFile.get();
    auto* nativeOptions = dynamic_cast<KNyxStreamOptionsNyxReader*>(options);
    // The first condition that fails sets the error, and Fail gives false. The file isn't touched
    // before the options are known to be of the right type.
    const bool isOpen = !nativeOptions ? Fail(eStreamOptionsNotSet)
                        : !file        ? Fail(eFileNotOpened)
                                       : OpenForReading(*file);
    // Happens even if the file couldn't be opened for reading: the scene is emptied in any case.
    if (auto* scene = KNyxCast<KNyxScene>(document))
        scene->Clear();
    // Handed over once. A second Read from the same opened file finds none here.
    if (KNyxDocumentInfo* info = mSceneInfo.Release())
        document->SetDocumentInfo(info);
    if (!isOpen)
        return false;

    if (!ReadDocument(*document, *nativeOptions, *file))
        return false;
    EmitDocumentEvent(*document, KNyxEventPostImport(document));
    return true;
}

// When this gives false, an error is set: eFileCorrupted for damage or if nothing else was
// reported, otherwise the error that is already there.
bool KNativeReader::ReadDocument(KNyxDocument& document, KNyxStreamOptionsNyxReader& options, KNyx& file)
{
    // The manager knows where media are to go.
    const KNyxXRefManager* const formerProjects = file.ProjectGetXRefManager();
    file.ProjectSetXRefManager(&mManager.GetXRefManager());
    KNyxImpl::Of(file).mIsOfScene = true;
    KRecordReader in(file, GetLayout(file), *document.GetNyxSdkManager(), &document, mError);
    // LacksPart has let such a file pass because it has no models, so this is a notice and no
    // failure.
    if (&file == mFile.get() && LacksConnections(file, in.GetLayout()))
        in.AddNotice("The file has no connections");
    // The result is looked at only at the end. The steps in between run after a failure too, so
    // the file gets back its former manager and loses the mark of a scene either way.
    const bool isRead = ReadContent(in, options);
    GiveGobosToLights(document);
    GivePicturesToMissing(document);
    HandOverMediaFolder(in);
    file.ProjectSetXRefManager(formerProjects);
    KNyxImpl::Of(file).mIsOfScene = false;
    mMessage = in.GetNotices();
    // The file of a take that can't be opened has left its own error.
    if (!isRead)
        return in.IsDamaged() || mError.GetLastErrorID() == eNoError ? Fail(eFileCorrupted) : false;
    return true;
}

/// A file of the caller is read where it stands, and its password is the caller's business.
bool KNativeReader::OpenForReading(KNyx& file)
{
    // A section that is already open is kept, which lets a caller choose what is read.
    if (file.ProjectGetCurrentSection() < 0 && !file.ProjectOpenMainSection())
        return Fail(eFileCorrupted);
    if (&file != mFile.get())
        return true;
    // Looks through the fields of the section, which is why the position is reset afterwards.
    if (!file.IsBinary() && LacksPart(file, GetLayout(file)))
        return Fail(eFileCorrupted);
    file.FieldReadResetPosition();
    file.GetError().ClearLastError(); // a damaged summary does the scene no harm
    const KString password =
        KNyxIOSettings::IOSettingsRef().GetStringProp(GetImportOptionPath("Password"), "");
    // The password comes from the import settings and is checked last, so a damaged text is
    // reported as such and not as a wrong password.
    return file.CheckPassword(password) || Fail(eWrongPassword);
}

} // namespace nyxsdk_cm_infra

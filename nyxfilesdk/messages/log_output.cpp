#include "nyxfilesdk/messages/log_output.h"

#include "nyxfilesdk/messages/localization_manager.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/platform/file_system.h"

namespace nyxsdk_cm_infra
{
namespace
{

void WriteLine(const KString& line, std::FILE* stream)
{
    if (!line.IsEmpty()) {
        std::fwrite(line.Buffer(), 1, line.GetLen(), stream);
        std::fflush(stream);
    }
}

} // namespace

KNyxLocalizationManager& KNyxLogBase::GetLocalizationManager()
{
    // Never deleted: a host may log until the very end of the process.
    static KNyxLocalizationManager* manager = [] {
        auto* created = new KNyxLocalizationManager;
        created->SetLocalizationBaseNamePrefix("NYXLOG");
        return created;
    }();
    return *manager;
}

KString KNyxLogBase::GetLine(KNyxMessage* message, KNyxLocalization* localization)
{
    auto* logMessage = dynamic_cast<KNyxLogMsg*>(message);
    if (!logMessage || !logMessage->IsClass("KNyxLogMsg"))
        return KString();
    char text[1024] = "";
    logMessage->Format(text, sizeof(text), localization);
    char time[20];
    return KString(GetTimeStamp(time, sizeof(time))) + ": " + logMessage->GetMessagePrefix() + ": " + text +
           "\n";
}

void KNyxLogConsole::ReceiveLogMessage(KNyxMessage* message)
{
    WriteLine(GetLine(message, GetLocalizationManager().GetCurrentLocalization()), stderr);
}

void KNyxLogCallback::SetCallback(Callback callback, void* userData)
{
    mCallback = callback;
    mUserData = userData;
}

void KNyxLogCallback::ReceiveLogMessage(KNyxMessage* message)
{
    if (mCallback)
        mCallback(message, mUserData);
}

void KNyxLogFile::SetFile(const char* fileName, bool overwrite)
{
    CloseFile();
    mFile = platform::OpenStream(fileName, overwrite ? "w" : "a");
}

void KNyxLogFile::SetPrivateFile(const char* fileName)
{
    CloseFile();
    mFile = platform::OpenPrivateLog(fileName);
}

void KNyxLogFile::CloseFile()
{
    if (mFile)
        std::fclose(mFile);
    mFile = nullptr;
}

void KNyxLogFile::ReceiveLogMessage(KNyxMessage* message)
{
    if (mFile)
        WriteLine(GetLine(message, nullptr), mFile);
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/messages/message.h"

#include <cstdio>

namespace nyxsdk_cm_infra
{

class KNyxLocalization;
class KNyxLocalizationManager;

/// What the outputs for log messages have in common. Add one to the emitter of a manager. The text that the
/// constructors take means nothing.
class NYXSDK_API KNyxLogBase : public KNyxMessageListener
{
public:
    explicit KNyxLogBase(const char* = nullptr) {}
    KNyxLogBase(const KNyxLogBase&) = delete;
    KNyxLogBase& operator=(const KNyxLogBase&) = delete;

    /// The translations of log messages, in files named "NYXLOG-locale.xlf". The same for the whole process.
    static KNyxLocalizationManager& GetLocalizationManager();

protected:
    /// The message as a line: "2024-05-31 09:30:00: WARNING: text". Empty for a message that is none for
    /// logs.
    static KString GetLine(KNyxMessage* message, KNyxLocalization* localization);
};

/// Writes translated lines on the standard error stream.
class NYXSDK_API KNyxLogConsole : public KNyxLogBase
{
public:
    using KNyxLogBase::KNyxLogBase;
    void ReceiveLogMessage(KNyxMessage* message) override;
};

/// Shows all messages to a function, which must neither keep nor destroy them.
class NYXSDK_API KNyxLogCallback : public KNyxLogBase
{
public:
    using Callback = void (*)(KNyxMessage* message, void* userData);

    using KNyxLogBase::KNyxLogBase;
    /// Null turns the output off.
    void SetCallback(Callback callback, void* userData);
    void ReceiveLogMessage(KNyxMessage* message) override;

private:
    Callback mCallback = nullptr;
    void* mUserData = nullptr;
};

/// Writes lines into a file.
class NYXSDK_API KNyxLogFile : public KNyxLogBase
{
public:
    using KNyxLogBase::KNyxLogBase;
    ~KNyxLogFile() override { CloseFile(); }
    /// Appends to what the file holds, unless that is to be overwritten.
    void SetFile(const char* fileName, bool overwrite);
    void CloseFile();
    void ReceiveLogMessage(KNyxMessage* message) override;

private:
    friend class KNyxUserNotification;
    /// Appends to a file that only this user can read, in a folder where others can make files too.
    void SetPrivateFile(const char* fileName);

    std::FILE* mFile = nullptr;
};

} // namespace nyxsdk_cm_infra

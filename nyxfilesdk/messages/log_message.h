#pragma once

#include "nyxfilesdk/messages/message.h"

namespace nyxsdk_cm_infra
{

class KError;
class KNyxLocalization;

/// A message for people: a text and, when it has an id, its translations. Hand it to the manager's emitter,
/// which destroys it: manager.GetMessageEmitter().LogMessage(KNyxLogMsg::CreateWarningLogMsg("No
/// materials")).
class NYXSDK_API KNyxLogMsg : public KNyxMessage
{
public:
    static KNyxLogMsg* CreateDebugLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateInfoLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateWarningLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateErrorLogMsg(const char* text, const char* id = nullptr);
    /// With the record's last text.
    static KNyxLogMsg* CreateErrorLogMsg(const KError& error, const char* id = nullptr);
    static KNyxLogMsg* CreateFatalLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateNyxOOPCrashErrorLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateInsufficientDiskErrorLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateInsufficientMemoryErrorLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateProgressLogMsg(const char* text, double progress, const char* id = nullptr);
    static KNyxLogMsg* CreateBeginOperationLogMsg(const char* text, const char* id, double granularity,
                                                  double initialCompleteness);
    static KNyxLogMsg* CreateEndOperationLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateJournalLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreateInvalidImageFilesLogMsg(const char* text, const char* id = nullptr);
    static KNyxLogMsg* CreatePluginErrorLogMsg(const char* text, int code, const char* id = nullptr);
    /// Of any class, such as "KNyxLogMsg:Render", and without a text.
    static KNyxLogMsg* Create(const char* className);

    /// Writes the text, translated when the localisation has it. "{file}" stands for the property "file", and
    /// "\{" for a brace. False when the message has no text, and when it was cut to fit.
    virtual bool Format(char* buffer, int size, KNyxLocalization* localization);

    /// What a line of a log says about the message: "WARNING", or "LOG" for a class without a prefix.
    virtual const char* GetMessagePrefix() const;
    // The prefixes are the same for the whole process. The library registers those of its own classes.
    static void RegisterMessagePrefix(const char* className, const char* prefix);
    static void UnregisterMessagePrefix(const char* className);

protected:
    friend class KNyxMessageSerializer;
    friend class KNyxSdkManager;

    KNyxLogMsg() = default;
    explicit KNyxLogMsg(const char* className) : KNyxMessage(className) {}
    KString GetClassName() const override { return "KNyxLogMsg"; }

private:
    // Those of the library's own classes.
    static void RegisterMessagePrefixes();
    static void UnregisterMessagePrefixes();
};

} // namespace nyxsdk_cm_infra

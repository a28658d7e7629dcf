#include "nyxfilesdk/messages/log_message.h"

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/messages/localization.h"

#include <string>

namespace nyxsdk_cm_infra
{
namespace
{

// clang-format off
constexpr const char* kPrefixes[][2] = {
    {"KNyxLogMsg",          "LOG"},
    {"KNyxLogMsg:Debug",    "DEBUG"},
    {"KNyxLogMsg:Info",     "INFO"},
    {"KNyxLogMsg:Warning",  "WARNING"},
    {"KNyxLogMsg:Fatal",    "FATAL"},
    {"KNyxLogMsg:Error",    "ERROR"},
    {"KNyxLogMsg:Progress", "PROGRESS"},
    {"KNyxLogMsg:BeginOp",  "BEGIN-OP"},
    {"KNyxLogMsg:EndOp",    "END-OP"},
    {"KNyxLogMsg:Journal",  "JOURNAL"},
};
// clang-format on

/// Never deleted: a host may log until the very end of the process.
std::map<std::string, std::string, std::less<>>& GetPrefixes()
{
    static auto* prefixes = new std::map<std::string, std::string, std::less<>>;
    return *prefixes;
}

KNyxLogMsg* Make(const char* className, const char* text, const char* id)
{
    KNyxLogMsg* message = KNyxLogMsg::Create(className);
    message->Add("KNyxLogMsgRawMessage", text).Add("KNyxLogMsgID", id);
    return message;
}

/// Fills a buffer and remembers when something did not fit.
class KBufferWriter
{
public:
    KBufferWriter(char* buffer, int size) : mNext(buffer), mEnd(buffer + size - 1) { *mNext = 0; }
    void Write(std::string_view text)
    {
        mIsCut = mIsCut || text.size() > size_t(mEnd - mNext);
        mNext += text.copy(mNext, size_t(mEnd - mNext));
        *mNext = 0;
    }
    bool IsCut() const { return mIsCut; }

private:
    char* mNext;
    char* mEnd;
    bool mIsCut = false;
};

} // namespace

KNyxLogMsg* KNyxLogMsg::Create(const char* className) { return new KNyxLogMsg(className); }

KNyxLogMsg* KNyxLogMsg::CreateDebugLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:Debug", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateInfoLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:Info", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateWarningLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:Warning", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateErrorLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:Error", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateErrorLogMsg(const KError& error, const char* id)
{
    return CreateErrorLogMsg(error.GetLastErrorString(), id);
}

KNyxLogMsg* KNyxLogMsg::CreateFatalLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:Fatal", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateNyxOOPCrashErrorLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:NyxOOPRendererCrash", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateInsufficientDiskErrorLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:InsufficientDisk", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateInsufficientMemoryErrorLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:InsufficientMemory", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateProgressLogMsg(const char* text, double progress, const char* id)
{
    KNyxLogMsg* message = Make("KNyxLogMsg:Progress", text, id);
    message->Add("progress", progress);
    return message;
}

KNyxLogMsg* KNyxLogMsg::CreateBeginOperationLogMsg(const char* text, const char* id, double granularity,
                                                   double initialCompleteness)
{
    KNyxLogMsg* message = Make("KNyxLogMsg:BeginOp", text, id);
    message->Add("granularity", granularity).Add("initial_completeness", initialCompleteness);
    return message;
}

KNyxLogMsg* KNyxLogMsg::CreateEndOperationLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:EndOp", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateJournalLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:Journal", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreateInvalidImageFilesLogMsg(const char* text, const char* id)
{
    return Make("KNyxLogMsg:InvalidImages", text, id);
}

KNyxLogMsg* KNyxLogMsg::CreatePluginErrorLogMsg(const char* text, int code, const char* id)
{
    KNyxLogMsg* message = Make("KNyxLogMsg:PluginError", text, id);
    message->Add("KNyxLogMsgMessageCode", code);
    return message;
}

bool KNyxLogMsg::Format(char* buffer, int size, KNyxLocalization* localization)
{
    KString rawText, id;
    if (!buffer || size < 1 || !Get("KNyxLogMsgRawMessage", rawText) || rawText.IsEmpty())
        return false;
    Get("KNyxLogMsgID", id);
    const auto translate = [=](const KString& text) {
        return localization ? localization->FindMessage(text) : nullptr;
    };
    const char* translation = translate(id);
    if (!translation)
        translation = translate(rawText);
    const std::string_view text = translation ? translation : rawText.View();

    KBufferWriter writer(buffer, size);
    for (size_t i = 0; i < text.size() && !writer.IsCut();) {
        if (text.substr(i, 2) == "\\{") {
            writer.Write("{");
            i += 2;
            continue;
        }
        const size_t end = text[i] == '{' ? text.find('}', i) : text.npos;
        if (end == text.npos) {
            writer.Write(text.substr(i++, 1));
            continue;
        }
        KString value;
        if (Get(KString(text.substr(i + 1, end - i - 1)), value)) {
            translation = translate(value);
            writer.Write(translation ? translation : value.View());
        } else {
            writer.Write(text.substr(i, end + 1 - i));
        }
        i = end + 1;
    }
    return !writer.IsCut();
}

const char* KNyxLogMsg::GetMessagePrefix() const
{
    KString className;
    Get("KNyxMessageClass", className);
    const auto prefix = GetPrefixes().find(className.View());
    return prefix == GetPrefixes().end() ? "LOG" : prefix->second.c_str();
}

void KNyxLogMsg::RegisterMessagePrefix(const char* className, const char* prefix)
{
    GetPrefixes().insert_or_assign(std::string(KString::ViewOf(className)), KString::ViewOf(prefix));
}

void KNyxLogMsg::UnregisterMessagePrefix(const char* className)
{
    GetPrefixes().erase(std::string(KString::ViewOf(className)));
}

void KNyxLogMsg::RegisterMessagePrefixes()
{
    for (auto [className, prefix] : kPrefixes)
        RegisterMessagePrefix(className, prefix);
}

void KNyxLogMsg::UnregisterMessagePrefixes()
{
    for (auto [className, prefix] : kPrefixes)
        UnregisterMessagePrefix(className);
}

} // namespace nyxsdk_cm_infra

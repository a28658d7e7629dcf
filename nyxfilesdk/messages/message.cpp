#include "nyxfilesdk/messages/message.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/base64.h"
#include "nyxfilesdk/base/time/local_time.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>
#include <string>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr const char* kClassKey = "KNyxMessageClass";

/// The bytes of a stored value; none when it is no base64, as another process may have sent it.
std::string Decode(std::string_view text)
{
    std::string bytes(text.size() * 3 / 4, 0);
    int size = KNyxBase64Decoder().Decode(text.data(), int(text.size()), bytes.data(), int(bytes.size()));
    bytes.resize(size_t(std::max(size, 0)));
    return bytes;
}

template <class T>
T DecodeValue(const char* text)
{
    std::string bytes = Decode(KString::ViewOf(text));
    T value = 0;
    std::memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof(T)));
    return value;
}

template <class Number>
bool GetNumber(const KNyxMessage& message, const KString& key, Number& value)
{
    KString text;
    if (!message.Get(key, text))
        return false;
    value = 0;
    ParseNumber(text, value);
    return true;
}

} // namespace

KNyxMessage* KNyxMessage::Create(const char* className) { return new (std::nothrow) KNyxMessage(className); }
KNyxMessage::KNyxMessage(const char* className) { Add(kClassKey, className); }

bool KNyxMessage::IsClass(const char* name) const
{
    KString path;
    Get(kClassKey, path);
    if (path == name)
        return true;
    KTokenWalker parts(path, ":");
    for (std::string_view part; parts.Next(part);) {
        if (part == KString::ViewOf(name))
            return true;
    }
    return false;
}

KNyxMessage& KNyxMessage::Add(const char* key, const char* value)
{
    mProperties.try_emplace(key, Serialize(KString(value)));
    return *this;
}

KNyxMessage& KNyxMessage::Add(const char* key, int value) { return Add(key, KNumberText(value).Buffer()); }
KNyxMessage& KNyxMessage::Add(const char* key, double value) { return Add(key, KNumberText(value).Buffer()); }
KNyxMessage& KNyxMessage::Add(const char* key, bool value) { return Add(key, value ? "true" : "false"); }

KNyxMessage& KNyxMessage::Add(const char* key, const void* data, int size)
{
    mProperties.try_emplace(key, Serialize(data, size));
    return *this;
}

bool KNyxMessage::Get(const KString& key, KString& value) const
{
    auto property = mProperties.find(key);
    if (property == mProperties.end())
        return false;
    Unserialize(property->second, value);
    return true;
}

bool KNyxMessage::Get(const KString& key, int& value) const { return GetNumber(*this, key, value); }
bool KNyxMessage::Get(const KString& key, double& value) const { return GetNumber(*this, key, value); }

bool KNyxMessage::Get(const KString& key, bool& value) const
{
    KString text;
    if (!Get(key, text))
        return false;
    value = text == "true";
    return true;
}

bool KNyxMessage::Get(const KString& key, void*& data, int& size) const
{
    auto property = mProperties.find(key);
    if (property == mProperties.end())
        return false;
    Unserialize(property->second, data, size);
    return true;
}

KString KNyxMessage::Serialize(const KString& value)
{
    return Serialize(value.Buffer(), int(value.GetLen() + 1));
}

KString KNyxMessage::Serialize(const void* data, int size)
{
    KString text;
    KNyxBase64Encoder().Encode(data, size, text);
    return text;
}

void KNyxMessage::Unserialize(const char* text, KString& value)
{
    value = Decode(KString::ViewOf(text)).c_str();
}

void KNyxMessage::Unserialize(const char* text, int& value) { value = DecodeValue<int>(text); }
void KNyxMessage::Unserialize(const char* text, double& value) { value = DecodeValue<double>(text); }
void KNyxMessage::Unserialize(const char* text, bool& value) { value = DecodeValue<char>(text) != 0; }

void KNyxMessage::Unserialize(const char* text, void*& data, int& size)
{
    std::string bytes = Decode(KString::ViewOf(text));
    size = int(bytes.size());
    data = std::memcpy(new char[bytes.size() + 1], bytes.c_str(), bytes.size() + 1);
}

char* KNyxMessageListener::GetTimeStamp(char* buffer, int size)
{
    kLocalTime now;
    KLib_GetCurrentLocalTime(now);
    std::snprintf(buffer, size_t(std::max(size, 0)), "%04u-%02u-%02u %02u:%02u:%02u", now.mYear, now.mMonth,
                  now.mDay, now.mHour, now.mMinute, now.mSecond);
    return buffer;
}

void KNyxMessageEmitter::LogMessage(KNyxMessage* message)
{
    DispatchLogMessage(message);
    if (message)
        message->Destroy();
}

void KNyxMessageEmitter::DispatchLogMessage(KNyxMessage* message)
{
    // The list may change with every call.
    for (int i = 0; i < mListeners.GetCount(); ++i)
        mListeners[i]->ReceiveLogMessage(message);
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/text/text.h"

#include <functional>
#include <map>

namespace nyxsdk_cm_infra
{

/// A named bag of properties. Each is kept as base64 text, so that messages go to other processes unchanged.
class NYXSDK_API KNyxMessage
{
public:
    static KNyxMessage* Create(const char* className);
    /// The one way to release a message.
    virtual void Destroy() { delete this; }
    KNyxMessage(const KNyxMessage&) = delete;
    KNyxMessage& operator=(const KNyxMessage&) = delete;

    /// Whether the message's class, a path such as "KNyxLogMsg:Warning", is the name or has it as a part.
    bool IsClass(const char* name) const;

    // The first value stored under a key stays.
    KNyxMessage& Add(const char* key, const char* value);
    KNyxMessage& Add(const char* key, int value);
    KNyxMessage& Add(const char* key, double value);
    KNyxMessage& Add(const char* key, bool value);
    KNyxMessage& Add(const char* key, const void* data, int size);

    // Each returns false, with the value unchanged, when there is no such key.
    bool Get(const KString& key, KString& value) const;
    bool Get(const KString& key, int& value) const;
    bool Get(const KString& key, double& value) const;
    bool Get(const KString& key, bool& value) const;
    /// The data is a new char[] that the caller deletes.
    bool Get(const KString& key, void*& data, int& size) const;

protected:
    friend class KNyxMessageSerializer;

    KNyxMessage() = default;
    explicit KNyxMessage(const char* className);
    virtual ~KNyxMessage() = default;

    /// The name of the C++ class.
    virtual KString GetClassName() const { return "KNyxMessage"; }

    // The stored form of a value: a text with its final zero, numbers as their own bytes.
    static KString Serialize(const KString& value);
    static KString Serialize(int value) { return Serialize(&value, sizeof value); }
    static KString Serialize(double value) { return Serialize(&value, sizeof value); }
    static KString Serialize(bool value) { return Serialize(&value, sizeof value); }
    static KString Serialize(const void* data, int size);
    static void Unserialize(const char* text, KString& value);
    static void Unserialize(const char* text, int& value);
    static void Unserialize(const char* text, double& value);
    static void Unserialize(const char* text, bool& value);
    static void Unserialize(const char* text, void*& data, int& size);

private:
    std::map<KString, KString, std::less<>> mProperties;
};

/// Receives the messages of every emitter that it was added to.
class NYXSDK_API KNyxMessageListener
{
public:
    virtual ~KNyxMessageListener() = default;
    /// The message may be null; it must be neither kept nor destroyed.
    virtual void ReceiveLogMessage(KNyxMessage* message) = 0;
    /// Writes the local time as "2024-05-31 09:30:00" and returns the buffer, which needs 20 bytes.
    static char* GetTimeStamp(char* buffer, int size);
};

/// Shows messages to its listeners. They belong to others and must live until they are removed.
class NYXSDK_API KNyxMessageEmitter
{
public:
    KNyxMessageEmitter() = default;
    KNyxMessageEmitter(const KNyxMessageEmitter&) = delete;
    KNyxMessageEmitter& operator=(const KNyxMessageEmitter&) = delete;
    virtual ~KNyxMessageEmitter() = default;

    virtual void AddListener(KNyxMessageListener& listener) { mListeners.Add(&listener); }
    /// During a dispatch this makes the listener after the removed one miss the message.
    virtual void RemoveListener(KNyxMessageListener& listener) { mListeners.RemoveIt(&listener); }
    virtual int GetListenerCount() const { return mListeners.GetCount(); }
    virtual KNyxMessageListener& GetListener(int index) { return *mListeners[index]; }
    /// Takes over the message: it is destroyed when all listeners have seen it.
    virtual void LogMessage(KNyxMessage* message);

protected:
    virtual void DispatchLogMessage(KNyxMessage* message);

private:
    KArrayTemplate<KNyxMessageListener*> mListeners;
};

} // namespace nyxsdk_cm_infra

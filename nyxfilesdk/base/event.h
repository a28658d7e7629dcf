#pragma once

#include "nyxfilesdk/base/containers/intrusive_list.h"
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/threads/mutex.h"

#include <atomic>

namespace nyxsdk_cm_infra::knyxevents
{

// An emitter sends events to the handlers bound to it. A listener binds its member functions and loses the
// binding with its own life or the emitter's:
//
//     class Watcher : public KNyxListener
//     {
//     public:
//         explicit Watcher(KNyxObject& object) { Bind(object, &Watcher::OnChange); }
//         void OnChange(const KNyxObjectPropertyChanged* event);
//     };

class KNyxListener;

enum tKNyxEventStatusCode { eEventStatusNone = 0 };

/// What a handler reports back to the sender.
class NYXSDK_API KNyxEventStatus
{
public:
    void Reset() { SetStatus(eEventStatusNone, nullptr); }
    void SetStatus(tKNyxEventStatusCode code, const char* message)
    {
        mCode = code;
        mMessage = message;
    }
    tKNyxEventStatusCode GetStatusCode() const { return mCode; }
    const char* GetStatusMessage() const { return mMessage; }

private:
    tKNyxEventStatusCode mCode = eEventStatusNone;
    KString mMessage;
};

/// Base of all events. They live only while they are sent: a handler keeps no pointer to one.
class NYXSDK_API KNyxEventBase
{
public:
    virtual ~KNyxEventBase() = default;
    /// The number of the event's class in this process.
    virtual int GetTypeId() const = 0;
    virtual const char* GetEventName() const = 0;
    /// Open to handlers, which see the event itself as constant.
    KNyxEventStatus& GetStatus() const { return mStatus; }

protected:
    /// The same name gives the same number for the life of the process.
    static int GetStaticTypeId(const char* name);

private:
    static knyxmp::KNyxMutex smMutex;

    mutable KNyxEventStatus mStatus;
};

/// Base of the event class T, which adds its payload and its name:
/// `static const char* NyxEventName() { return "T"; }`. T needs NYXSDK_API, else host and library count
/// apart.
template <class T>
class NYXSDK_API KNyxEvent : public KNyxEventBase
{
public:
    int GetTypeId() const override { return GetStaticTypeId(); }
    const char* GetEventName() const override { return T::NyxEventName(); }

    static int GetStaticTypeId()
    {
        if (int id = smTypeId)
            return id;
        knyxmp::KNyxMutexHelper lock(smMutex);
        if (smTypeId == 0)
            smTypeId = KNyxEventBase::GetStaticTypeId(T::NyxEventName());
        return smTypeId;
    }
    /// 0 brings the class's own number back.
    static void ForceTypeId(int id)
    {
        knyxmp::KNyxMutexHelper lock(smMutex);
        smTypeId = id;
    }

private:
    static inline std::atomic<int> smTypeId = 0;
    static inline knyxmp::KNyxMutex smMutex;
};

/// One binding of a listener to an emitter. Deleting it ends the binding on both sides.
class NYXSDK_API KNyxEventHandler : public KIntrusiveListItem<KNyxEventHandler, 2>
{
public:
    KNyxEventHandler() = default;
    KNyxEventHandler(const KNyxEventHandler&) = delete;
    KNyxEventHandler& operator=(const KNyxEventHandler&) = delete;
    virtual ~KNyxEventHandler() = default;
    virtual int GetHandledTypeId() const = 0;
    virtual void Dispatch(const KNyxEventBase& event) = 0;
    virtual KNyxListener* GetBoundListener() = 0;
};

/// Calls a member function of the listener with each event of one class.
template <class EventType, class ListenerType>
class KNyxMemberFuncEventHandler : public KNyxEventHandler
{
public:
    using Function = void (ListenerType::*)(const EventType*);

    KNyxMemberFuncEventHandler(ListenerType* listener, Function function)
        : mListener(listener), mFunction(function)
    {}
    int GetHandledTypeId() const override { return KNyxEvent<EventType>::GetStaticTypeId(); }
    void Dispatch(const KNyxEventBase& event) override
    {
        (mListener->*mFunction)(static_cast<const EventType*>(&event));
    }
    KNyxListener* GetBoundListener() override { return mListener; }

private:
    ListenerType* mListener;
    Function mFunction;
};

/// Sends events to its handlers and owns them. Copying an emitter copies no handler.
class NYXSDK_API KNyxEmitter
{
public:
    KNyxEmitter() = default;
    KNyxEmitter(const KNyxEmitter&) {}
    KNyxEmitter& operator=(const KNyxEmitter&) { return *this; }
    ~KNyxEmitter();

    /// Takes over a handler that no emitter has yet.
    void AddListener(KNyxEventHandler& handler);
    /// Deletes the handler if it is one of this emitter's.
    void RemoveListener(KNyxEventHandler& handler);

    /// Calls the handlers of the event's class in the order of their binding. Handlers may send further
    /// events, bind and end any binding, but not end the emitter. New bindings get the next event.
    template <class T>
    void Emit(const T& event) const
    {
        if (mHandlers)
            Dispatch(event);
    }

private:
    struct KHandlers
    {
        KIntrusiveList<KNyxEventHandler, 1> mList;
        knyxmp::KNyxMutex mMutex;
    };

    void Dispatch(const KNyxEventBase& event) const;

    KHandlers* mHandlers = nullptr; // null until the first handler: most objects never have one
};

/// Base of classes that receive events. Its bindings end with it and are not copied.
class NYXSDK_API KNyxListener
{
public:
    KNyxListener() = default;
    KNyxListener(const KNyxListener&) {}
    KNyxListener& operator=(const KNyxListener&) { return *this; }
    ~KNyxListener();

    template <class EventType, class ListenerType>
    KNyxEventHandler* Bind(KNyxEmitter& emitter, void (ListenerType::*function)(const EventType*))
    {
        auto* handler = new KNyxMemberFuncEventHandler<EventType, ListenerType>(
            static_cast<ListenerType*>(this), function);
        emitter.AddListener(*handler);
        mHandlers.Add(*handler);
        return handler;
    }
    /// Deletes the handler if it is one of this listener's.
    void Unbind(const KNyxEventHandler* handler);

private:
    KIntrusiveList<KNyxEventHandler, 0> mHandlers;
};

} // namespace nyxsdk_cm_infra::knyxevents

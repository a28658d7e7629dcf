#include "nyxfilesdk/base/event.h"

#include <map>

namespace nyxsdk_cm_infra::knyxevents
{

namespace
{

template <class List>
void DeleteAll(List& handlers)
{
    while (KNyxEventHandler* handler = handlers.GetFirst())
        delete handler;
}

template <class List>
void DeleteIfListed(List& handlers, const KNyxEventHandler* wanted)
{
    for (KNyxEventHandler& handler : handlers) {
        if (&handler == wanted) {
            delete &handler;
            return;
        }
    }
}

/// Marks a place in a walk over an emitter's handlers, whichever of them end meanwhile.
class Bookmark : public KNyxEventHandler
{
public:
    int GetHandledTypeId() const override { return 0; } // no event has this number
    void Dispatch(const KNyxEventBase&) override {}
    KNyxListener* GetBoundListener() override { return nullptr; }
};

} // namespace

knyxmp::KNyxMutex KNyxEventBase::smMutex;

int KNyxEventBase::GetStaticTypeId(const char* name)
{
    knyxmp::KNyxMutexHelper lock(smMutex);
    static auto& ids = *new std::map<std::string, int, std::less<>>;
    auto [entry, isNew] = ids.try_emplace(std::string(KString::ViewOf(name)), 0);
    if (isNew)
        entry->second = int(ids.size()) + 1; // the first class is number 2
    return entry->second;
}

KNyxEmitter::~KNyxEmitter()
{
    if (!mHandlers)
        return;
    {
        knyxmp::KNyxMutexHelper lock(mHandlers->mMutex);
        DeleteAll(mHandlers->mList);
    }
    delete mHandlers;
}

void KNyxEmitter::AddListener(KNyxEventHandler& handler)
{
    if (!mHandlers)
        mHandlers = new KHandlers;
    mHandlers->mList.Add(handler);
}

void KNyxEmitter::RemoveListener(KNyxEventHandler& handler)
{
    if (mHandlers)
        DeleteIfListed(mHandlers->mList, &handler);
}

void KNyxEmitter::Dispatch(const KNyxEventBase& event) const
{
    knyxmp::KNyxMutexHelper lock(mHandlers->mMutex);
    const auto& handlers = mHandlers->mList;
    Bookmark reached, end; // handlers that come meanwhile stand behind the end
    mHandlers->mList.Add(end);
    for (KNyxEventHandler* next = handlers.GetFirst(); next != &end; next = handlers.GetNext(reached)) {
        mHandlers->mList.MoveBehind(reached, *next);
        if (next->GetHandledTypeId() == event.GetTypeId())
            next->Dispatch(event);
    }
}

KNyxListener::~KNyxListener() { DeleteAll(mHandlers); }

void KNyxListener::Unbind(const KNyxEventHandler* handler) { DeleteIfListed(mHandlers, handler); }

} // namespace nyxsdk_cm_infra::knyxevents

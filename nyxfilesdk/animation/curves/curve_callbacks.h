#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace nyxsdk_cm_infra
{

/// The callbacks of a curve or of a curve node, each with a pointer of its own. While they run, they may
/// register and unregister callbacks, themselves too: new ones wait for the next run.
template <class Owner, class Event>
class KCurveCallbacks
{
public:
    using Function = void (*)(Owner* owner, Event* event, void* data);

    void Add(Function function, void* data)
    {
        if (!mList)
            mList = std::make_unique<KList>();
        mList->callbacks.push_back({function, data});
    }

    /// Removes the last registration of the pair. False when there is none.
    bool Remove(Function function, void* data)
    {
        for (size_t i = mList ? mList->callbacks.size() : 0; i-- > 0;) {
            KCallback& callback = mList->callbacks[i];
            if (callback.mFunction != function || callback.mData != data)
                continue;
            // A run goes by places: they stay until the outermost one is over.
            callback.mFunction = nullptr;
            RemoveEmpty();
            return true;
        }
        return false;
    }

    bool IsEmpty() const { return !mList || mList->callbacks.empty(); }

    void Run(Owner* owner, Event* event, bool lastFirst = false)
    {
        if (!mList)
            return;
        ++mList->runs;
        for (size_t i = 0, count = mList->callbacks.size(); i < count; ++i) {
            KCallback callback = mList->callbacks[lastFirst ? count - 1 - i : i];
            if (callback.mFunction)
                callback.mFunction(owner, event, callback.mData);
        }
        --mList->runs;
        RemoveEmpty();
    }

private:
    struct KCallback
    {
        Function mFunction;
        void* mData;
    };
    struct KList
    {
        std::vector<KCallback> callbacks;
        int runs = 0;
    };

    void RemoveEmpty()
    {
        if (mList->runs == 0)
            std::erase_if(mList->callbacks, [](const KCallback& callback) { return !callback.mFunction; });
    }

    std::unique_ptr<KList> mList; // null until the first one: most curves never have any
};

} // namespace nyxsdk_cm_infra

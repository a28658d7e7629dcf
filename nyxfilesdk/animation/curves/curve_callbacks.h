#pragma once

#include <cstddef>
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

    void Add(Function function, void* data) { mCallbacks.push_back({function, data}); }

    /// Removes the last registration of the pair. False when there is none.
    bool Remove(Function function, void* data)
    {
        for (size_t i = mCallbacks.size(); i-- > 0;) {
            if (mCallbacks[i].mFunction != function || mCallbacks[i].mData != data)
                continue;
            // A run goes by places: they stay until the outermost one is over.
            mCallbacks[i].mFunction = nullptr;
            RemoveEmpty();
            return true;
        }
        return false;
    }

    bool IsEmpty() const { return mCallbacks.empty(); }

    void Run(Owner* owner, Event* event, bool lastFirst = false)
    {
        ++mRuns;
        for (size_t i = 0, count = mCallbacks.size(); i < count; ++i) {
            KCallback callback = mCallbacks[lastFirst ? count - 1 - i : i];
            if (callback.mFunction)
                callback.mFunction(owner, event, callback.mData);
        }
        --mRuns;
        RemoveEmpty();
    }

private:
    struct KCallback
    {
        Function mFunction;
        void* mData;
    };

    void RemoveEmpty()
    {
        if (mRuns == 0)
            std::erase_if(mCallbacks, [](const KCallback& callback) { return !callback.mFunction; });
    }

    std::vector<KCallback> mCallbacks;
    int mRuns = 0;
};

} // namespace nyxsdk_cm_infra

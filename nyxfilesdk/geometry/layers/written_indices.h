#pragma once

#include "nyxfilesdk/geometry/layers/layer_element.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

/// The indices of an element whose nodes have lost materials. It knows which ones the host writes.
class KWrittenIndices : public LayerElementArrayImp
{
public:
    KWrittenIndices() : LayerElementArrayImp(sizeof(int)) {}

    /// Comes into the array of the element in place of the plain one, with the same values.
    static KWrittenIndices& Of(const KNyxLayerElement& element)
    {
        LayerElementArrayImp* indices = element.GetIndexArray().GetImplementation();
        if (auto* written = dynamic_cast<KWrittenIndices*>(indices))
            return *written;
        auto* written = new KWrittenIndices;
        written->Swap(*indices);
        const_cast<KNyxLayerElement&>(element).GetIndexArray().SetImplementation(written);
        return *written;
    }

    std::span<int> GetValues() const { return {static_cast<int*>(GetArray()), size_t(GetArrayCount())}; }

    /// From now on none of them counts as written.
    void Remember()
    {
        mFormer.assign(GetValues().begin(), GetValues().end());
        mAccess.assign(mFormer.size(), eNone);
        mIsTouched = false;
    }

    /// Which ones were written since then. Nothing when none was.
    std::vector<bool> GetWritten() const
    {
        const std::span<const int> values = GetValues();
        if (!mIsTouched)
            return {};
        if (values.size() < mFormer.size())
            return std::vector<bool>(values.size(), true);
        // Blocks are mostly locked to be read. Materials of new polygons count once they have any.
        const auto differs = [&](size_t i) { return values[i] != (i < mFormer.size() ? mFormer[i] : -1); };
        bool isAny = false, isBlock = false;
        for (size_t i = 0; i < values.size(); ++i) {
            isAny |= differs(i) || (i < mAccess.size() && mAccess[i] == eAlone);
            isBlock |= i < mAccess.size() && mAccess[i] == eInBlock && differs(i);
        }
        std::vector<bool> written(isAny ? values.size() : 0, true);
        for (size_t i = 0; i < std::min(written.size(), mAccess.size()); ++i)
            written[i] = differs(i) || mAccess[i] == eAlone || (isBlock && mAccess[i] == eInBlock);
        return written;
    }

    /// operator[] is about to hand out an index, which mostly is only read.
    void Lending() { mIsLending = true; }

    /// All of them are about to be written, maybe with the same values.
    void Replacing()
    {
        mIsTouched = true;
        std::ranges::fill(mAccess, eAlone);
    }

    void Written(int first, int end) override
    {
        mIsTouched = true;
        if (std::exchange(mIsLending, false))
            return;
        for (size_t i = size_t(first); i < std::min(size_t(end), mAccess.size()); ++i)
            mAccess[i] = end == first + 1 ? eAlone : std::max(mAccess[i], eInBlock);
    }

private:
    enum EAccess : char { eNone, eInBlock, eAlone };

    std::vector<int> mFormer;
    std::vector<EAccess> mAccess;
    bool mIsTouched = false, mIsLending = false;
};

} // namespace nyxsdk_cm_infra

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
        mKnown.assign(GetValues().begin(), GetValues().end());
        mAccess.assign(mKnown.size(), eNone);
        mMostChanged = 0;
        mIsTouched = false;
        mLent = -1;
    }

    bool IsAnyWritten()
    {
        const std::span<const int> values = GetValues();
        if (!mIsTouched || values.size() < mKnown.size())
            return mIsTouched;
        for (size_t i = 0; i < mKnown.size(); ++i)
            NoteIfChanged(i);
        // Materials of new polygons count once they have any.
        return std::ranges::any_of(mAccess, [](EAccess access) { return access == eWritten; }) ||
               std::ranges::any_of(values.subspan(mKnown.size()), [](int index) { return index != -1; });
    }

    /// Which ones were written since then. Of a block that has come back with changes it is either all or
    /// only the changed ones. Who writes all of them leaves none that leads to no material, and few that
    /// would now lead to another one.
    std::vector<bool> GetWritten(int materialCount, const std::vector<bool>& leadsElsewhere) const
    {
        const std::span<const int> values = GetValues();
        std::vector<bool> written(values.size(), true);
        if (values.size() < mKnown.size())
            return written;
        ptrdiff_t keptCount = 0;
        for (size_t i = 0; i < mKnown.size(); ++i)
            keptCount += mAccess[i] == eInBlock && size_t(values[i]) < leadsElsewhere.size() &&
                         leadsElsewhere[size_t(values[i])];
        const bool isWhole = keptCount < mMostChanged &&
                             std::ranges::all_of(values, [=](int index) { return index < materialCount; });
        for (size_t i = 0; i < mKnown.size(); ++i)
            written[i] = mAccess[i] == eWritten || (mAccess[i] == eInBlock && isWhole);
        return written;
    }

    /// operator[] is about to hand out an index, which mostly is only read.
    void Lending() { mIsLending = true; }

    /// A block that was locked to be read and written is about to come back, maybe as it was.
    void Returning() { mIsReturning = true; }

    /// All of them are about to be written, maybe with the same values.
    void Replacing()
    {
        mIsTouched = true;
        std::ranges::fill(mAccess, eWritten);
    }

    /// One has come in between, or is about to go. The others keep their materials.
    void Inserted(int index)
    {
        if (size_t(index) >= mKnown.size()) // -1 for none
            return;
        mKnown.insert(mKnown.begin() + index, -1);
        mAccess.insert(mAccess.begin() + index, eNone);
    }
    void Removing(int index)
    {
        if (size_t(index) >= mKnown.size())
            return;
        mKnown.erase(mKnown.begin() + index);
        mAccess.erase(mAccess.begin() + index);
    }

    void Lock() override
    {
        const size_t lent = size_t(std::exchange(mLent, -1));
        if (lent < std::min(mKnown.size(), GetValues().size()))
            NoteIfChanged(lent);
    }

    void Written(int first, int end) override
    {
        mIsTouched = true;
        if (std::exchange(mIsLending, false)) {
            mLent = first;
            return;
        }
        const size_t knownEnd = std::min(size_t(end), mKnown.size());
        if (const bool isReturned = std::exchange(mIsReturning, false); !isReturned && end == first + 1) {
            if (size_t(end) == knownEnd) {
                mKnown[size_t(first)] = GetValues()[size_t(first)];
                mAccess[size_t(first)] = eWritten;
            }
            return;
        }
        ptrdiff_t changed = 0;
        for (size_t i = size_t(first); i < knownEnd; ++i)
            changed += NoteIfChanged(i);
        for (size_t i = size_t(first); i < knownEnd && changed > 0; ++i)
            mAccess[i] = std::max(mAccess[i], eInBlock);
        mMostChanged = std::max(mMostChanged, changed);
    }

private:
    enum EAccess : char { eNone, eInBlock, eWritten };

    bool NoteIfChanged(size_t i)
    {
        if (mKnown[i] == GetValues()[i])
            return false;
        mKnown[i] = GetValues()[i];
        mAccess[i] = eWritten;
        return true;
    }

    std::vector<int> mKnown; // as they were after the last access
    std::vector<EAccess> mAccess;
    ptrdiff_t mMostChanged = 0; // in one block
    int mLent = -1;             // written, if at all, after the access
    bool mIsTouched = false, mIsLending = false, mIsReturning = false;
};

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/geometry/layers/layer_element.h"

#include <algorithm>
#include <unordered_map>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

/// The index of a material that a node has told last. Who writes it means those of the node.
inline constinit thread_local int tToldMaterialIndex = -1;
/// Whether indices of polygons were read since then.
inline constinit thread_local bool tIsReadSinceTold = false;

inline int TellMaterialIndex(int index)
{
    tIsReadSinceTold = false;
    return tToldMaterialIndex = index;
}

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
        ForgetFormer();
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

    /// The host may copy the index to another polygon.
    void Read(int index)
    {
        const bool isFirst = !std::exchange(tIsReadSinceTold, true) || mRead == -1;
        mHasReadOthers = !isFirst && (mHasReadOthers || mRead != index);
        mRead = index;
    }

    /// One has come in between, or is about to go. The others keep their materials.
    void Inserted(int index)
    {
        if (size_t(index) >= mKnown.size()) // -1 for none
            return;
        if (size_t(index) + 1 == GetValues().size()) { // at the end, in place of one that went with SetCount
            mAccess[size_t(index)] = eWritten;
            return;
        }
        ForgetFormer();
        mKnown.insert(mKnown.begin() + index, -1);
        mAccess.insert(mAccess.begin() + index, eNone);
    }
    void Removing(int index)
    {
        ForgetFormer();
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
            NoteWrite(size_t(first));
            return;
        }
        if (GetValues().size() < mKnown.size())
            ForgetFormer();
        ptrdiff_t changed = 0;
        for (size_t i = size_t(first); i < knownEnd; ++i)
            changed += NoteIfChanged(i);
        for (size_t i = size_t(first); i < knownEnd && changed > 0; ++i)
            mAccess[i] = std::max(mAccess[i], eInBlock);
        mMostChanged = std::max(mMostChanged, changed);
    }

private:
    enum EAccess : char { eNone, eInBlock, eWritten };

    /// An index that was read elsewhere just now, or that the element had before, means what it meant there.
    void NoteWrite(size_t i)
    {
        const std::span<const int> values = GetValues();
        const size_t read = size_t(std::exchange(mRead, -1));
        const auto former = mFormer.find(i);
        EAccess access = eWritten;
        // Who reads several first, and then writes what the node has told, keeps them for an undo.
        const bool isTold = values[i] == tToldMaterialIndex;
        if (tIsReadSinceTold && read < mKnown.size() && read != i && mKnown[read] == values[i] &&
            !(isTold && mHasReadOthers)) {
            access = mAccess[read];
        } else if (!isTold && former != mFormer.end() && former->second == values[i] && mAccess[i] != eNone) {
            access = eNone;
            tToldMaterialIndex = -1; // it takes back what was painted, and more may follow
        }
        for (size_t next = mKnown.size(); access != eWritten && next <= i; ++next) {
            mKnown.push_back(values[next]);
            mAccess.push_back(values[next] == -1 ? eNone : eWritten);
        }
        if (i >= mKnown.size())
            return;
        if (mAccess[i] == eNone)
            mFormer.insert({i, mKnown[i]});
        mKnown[i] = values[i];
        mAccess[i] = access;
    }

    /// The next ones are for other polygons.
    void ForgetFormer()
    {
        mRead = -1;
        if (!mFormer.empty()) // clear() would take long also for none
            mFormer.clear();
    }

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
    ptrdiff_t mMostChanged = 0;              // in one block
    int mLent = -1;                          // written, if at all, after the access
    int mRead = -1;                          // last, since the last write
    bool mHasReadOthers = false;             // before that
    std::unordered_map<size_t, int> mFormer; // before single ones were written
    bool mIsTouched = false, mIsLending = false, mIsReturning = false;
};

} // namespace nyxsdk_cm_infra

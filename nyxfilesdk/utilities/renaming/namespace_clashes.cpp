#include "nyxfilesdk/utilities/renaming/renaming_strategy.h"

#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/utilities/renaming/renaming_marks.h"

#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kClashMark = "_NSclash";

/// Gives the parts of the namespace in a name their new names.
template <class Find>
KString ReplaceParts(std::string name, char separator, Find findNewPart)
{
    size_t begin = 0;
    for (size_t end; (end = name.find(separator, begin)) != name.npos; begin = end + 1) {
        const KString part(std::string_view(name).substr(begin, end - begin));
        if (const KString* newPart = findNewPart(part)) {
            ReplaceBeforeCaseMark(name, begin, end - begin, *newPart);
            end = begin + newPart->GetLen();
        }
    }
    return KString(name);
}

/// What holds on the way from the top down to a node: the parts of namespaces that nodes there have, and
/// those that got new names.
class KPartsAbove
{
public:
    void Add(const KString& part) { mKnown.insert(part); }
    bool Has(const KString& part) const { return mKnown.contains(part) || mRenamed.contains(part); }
    size_t GetRenamedCount() const { return mRenamed.size(); }
    /// Null for a part that keeps its name.
    const KString* FindNewName(const KString& part) const
    {
        const auto found = mRenamed.find(part);
        return found != mRenamed.end() ? &found->second : nullptr;
    }

    /// Adds the part of a node at that depth, with a new name if another branch has it too.
    void Introduce(const KString& part, int depth, KUniqueNames& taken)
    {
        KString newPart = part;
        if (taken.Find(part, KUniqueNames::eExactCase)) {
            do
                newPart = taken.AddNumbered(part, kClashMark, KUniqueNames::eExactCase);
            while (mKnown.contains(newPart));
            mRenamed[part] = newPart;
        }
        taken.Add(newPart);
        mKnown.insert(newPart);
        mIntroduced.push_back({depth, part, newPart});
    }
    /// Forgets what nodes at that depth and below have introduced.
    void ReturnTo(int depth)
    {
        for (; !mIntroduced.empty() && mIntroduced.back().depth >= depth; mIntroduced.pop_back()) {
            mKnown.erase(mIntroduced.back().part);
            mRenamed.erase(mIntroduced.back().oldPart);
        }
    }

private:
    struct KIntroduced
    {
        int depth;
        KString oldPart, part;
    };

    std::unordered_set<KString> mKnown;
    std::unordered_map<KString, KString> mRenamed;
    std::vector<KIntroduced> mIntroduced;
};

} // namespace

void KNyxRenamingStrategy::SetNodeName(KNyxNode& node, const KString& name) const
{
    node.SetName(name);
    node.SetNameSpace(name.Left(size_t(std::max(name.ReverseFind(GetSeparator()), 0))));
}

bool KNyxRenamingStrategy::RenameUnparentNameSpace(KNyxNode* node, bool clearRecords)
{
    if (clearRecords)
        mNameSpaces.Clear();

    KPartsAbove partsAbove;
    KArrayTemplate<KString*> outside;
    GetParentsNameSpaceList(node, outside);
    for (const KString* part : outside)
        partsAbove.Add(*part);
    outside.DeleteAndClear();

    auto giveNewNames = [&](KNyxNode& renamed) {
        SetNodeName(renamed, ReplaceParts(renamed.GetName(), GetSeparator(),
                                          [&](const KString& part) { return partsAbove.FindNewName(part); }));
    };
    for (KNyxNodeWalk walk(*node); KNyxNode* next = walk.Next();) {
        partsAbove.ReturnTo(walk.GetDepth());
        // First, as this also gives the node the namespace that its name tells.
        const size_t renamedCount = partsAbove.GetRenamedCount();
        if (renamedCount > 0)
            giveNewNames(*next);
        KArrayTemplate<KString*> parts = next->GetNameSpaceArray(GetSeparator());
        for (const KString* part : parts) {
            if (!part->IsEmpty() && !partsAbove.Has(*part))
                partsAbove.Introduce(*part, walk.GetDepth(), mNameSpaces);
        }
        parts.DeleteAndClear();
        if (partsAbove.GetRenamedCount() > renamedCount)
            giveNewNames(*next);
    }
    if (clearRecords)
        mNameSpaces.Clear();
    return false;
}

void KNyxRenamingStrategy::GetParentsNameSpaceList(KNyxNode* node, KArrayTemplate<KString*>& list)
{
    std::unordered_set<KString> known;
    for (const KString* part : list)
        known.insert(*part);
    while (node && (node = node->GetParent())) {
        for (KString* part : node->GetNameSpaceArray(GetSeparator())) {
            if (known.insert(*part).second)
                list.Add(part);
            else
                delete part;
        }
    }
}

bool KNyxRenamingStrategy::PropagateNameSpaceChange(KNyxNode* node, KString oldNameSpace,
                                                    KString newNameSpace)
{
    for (KNyxNodeWalk walk(*node); KNyxNode* next = walk.Next();) {
        SetNodeName(*next, ReplaceParts(next->GetName(), GetSeparator(), [&](const KString& part) {
            return part == oldNameSpace ? &newNameSpace : nullptr;
        }));
    }
    return false;
}

bool KNyxRenamingStrategy::RemoveImportNameSpaceClash(KNyxNode* node)
{
    for (KNyxNodeWalk walk(*node); KNyxNode* next = walk.Next();) {
        std::string name(next->GetName());
        const size_t oldLength = name.size();
        for (size_t mark; (mark = name.find(kClashMark)) != name.npos;) {
            const size_t end = name.find(mOutNameSpaceSymbol.View(), mark);
            if (end == name.npos || end == mark) // not a mark of a namespace
                break;
            ReplaceBeforeCaseMark(name, mark, end - mark, "");
        }
        if (name.size() != oldLength)
            SetNodeName(*next, KString(name));
    }
    return false;
}

} // namespace nyxsdk_cm_infra

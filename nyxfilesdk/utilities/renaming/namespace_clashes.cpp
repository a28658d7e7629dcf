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

    // What holds on the way from the top down to a node: the parts of namespaces that nodes there have, and
    // those that got new names.
    std::unordered_set<KString> known;
    std::unordered_map<KString, KString> renamed;
    struct KIntroduced
    {
        int depth;
        KString oldPart, part;
    };
    std::vector<KIntroduced> introduced;

    KArrayTemplate<KString*> above;
    GetParentsNameSpaceList(node, above);
    for (const KString* part : above)
        known.insert(*part);
    above.DeleteAndClear();

    auto giveNewNames = [&](KNyxNode& renamedNode) {
        SetNodeName(renamedNode,
                    ReplaceParts(renamedNode.GetName(), GetSeparator(), [&](const KString& part) {
                        auto found = renamed.find(part);
                        return found != renamed.end() ? &found->second : nullptr;
                    }));
    };
    for (KNyxNodeWalk walk(*node); KNyxNode* next = walk.Next();) {
        for (; !introduced.empty() && introduced.back().depth >= walk.GetDepth(); introduced.pop_back()) {
            known.erase(introduced.back().part);
            renamed.erase(introduced.back().oldPart);
        }
        // First, as this also gives the node the namespace that its name tells.
        const size_t renamedAbove = renamed.size();
        if (renamedAbove > 0)
            giveNewNames(*next);
        KArrayTemplate<KString*> parts = next->GetNameSpaceArray(GetSeparator());
        for (const KString* part : parts) {
            if (part->IsEmpty() || known.contains(*part) || renamed.contains(*part))
                continue;
            KString newPart = *part;
            if (mNameSpaces.Find(*part, KUniqueNames::eExactCase)) {
                do
                    newPart = mNameSpaces.AddNumbered(*part, kClashMark, KUniqueNames::eExactCase);
                while (known.contains(newPart));
                renamed[*part] = newPart;
            }
            mNameSpaces.Add(newPart);
            known.insert(newPart);
            introduced.push_back({walk.GetDepth(), *part, newPart});
        }
        parts.DeleteAndClear();
        if (renamed.size() > renamedAbove)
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

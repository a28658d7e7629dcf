/*
 * Copies an object together with the graph of its sources, in two passes. Clone walks from the
 * first object into its sources and makes the clones, noting each pair in clones and order. Link
 * then goes through order, swaps references, removes doubled copies, connects the clones by the
 * two policies and completes them. KCloneNyxObject checks the depth, runs both passes and returns
 * the clone of the first object.
 */
#include "nyxfilesdk/utilities/clone_object.h"

#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/objects/connections/query.h"
#include "nyxfilesdk/objects/ending_guard.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

namespace
{

using Manager = KNyxCloneManager;

/// One call. All clones are made before the first link, which may already need any of them.
struct KGraphCloner
{
    struct KClone
    {
        KNyxObject* original;
        KNyxObject* clone;
        // Set when the policy asks for clones and the depth reached beyond this object. Link looks
        // for cloned sources only then.
        bool hasClonedSources;
    };

    /// Each object comes before its sources. With the maximum depth all are cloned, however deep they lie.
    void Clone(KNyxObject* first, int firstDepth)
    {
        std::vector<std::pair<KNyxObject*, int>> waiting = {{first, firstDepth}};
        while (!waiting.empty()) {
            const auto [object, depth] = waiting.back();
            waiting.pop_back();
            // Skips objects already cloned, which also ends cycles, and clones of this very call,
            // which turn up as sources when their container is cloned too.
            const bool isMissing =
                object && !KEndingGuard::HasEnded(object) && !FindClone(object) && !made.contains(object);
            KNyxObject* clone = isMissing ? MakeClone(*object, container, type) : nullptr;
            if (!clone)
                continue;
            const bool clonesSources = srcPolicy & Manager::sConnectToClone && depth > 1;
            clones[object] = clone;
            made.insert(clone);
            order.push_back({object, clone, clonesSources});
            const size_t place = waiting.size();
            KNyxPropertyPage* page = object->GetPropertyHandle().GetPage();
            for (int id = -1; clonesSources && (id = page->GetNextConnected(id)) != -1;) {
                for (const KNyxProperty& source :
                     ListLinks(eSrcEnd, KNyxPropertyHandle(page, id), criteria)) {
                    // Only whole objects are followed; a source that is a mere property doesn't
                    // bring its owner along. From depth 2 the sources get depth 1 and are cloned,
                    // but theirs are not.
                    if (source.IsRoot())
                        waiting.emplace_back(source.GetNyxObject(),
                                             depth == Manager::sMaximumCloneDepth ? depth : depth - 1);
                }
            }
            // The last entry is taken first, so turning the new ones round visits the sources in
            // the order of their connections.
            std::reverse(waiting.begin() + place, waiting.end());
        }
    }

    void Link()
    {
        // Runs for all clones before the first connection, as a scene's clone still has to
        // exchange its root node and settings.
        for (const KClone& entry : order)
            RedirectClone(*entry.original, *entry.clone,
                          [&](KNyxObject* object) { return FindClone(object); });
        for (const KClone& entry : order) {
            // A copy goes only if the links below bring a replacement: the original source itself
            // or its clone from this call.
            DropCopiedSources(*entry.original, *entry.clone, [&](KNyxObject& source) {
                return (!criteria.GetQuery() || criteria.GetQuery()->IsValid(source.GetRootProperty())) &&
                       (srcPolicy & Manager::sConnectToOriginal ||
                        (entry.hasClonedSources && FindClone(&source)));
            });
            KNyxPropertyPage* page = entry.original->GetPropertyHandle().GetPage();
            for (int id = -1; (id = page->GetNextConnected(id)) != -1;) {
                const KNyxProperty property = KNyxPropertyHandle(page, id);
                // The two ends are paired by root or by hierarchical name, as the clone has a
                // property page of its own.
                Link(property,
                     property.IsRoot()
                         ? entry.clone->GetRootProperty()
                         : entry.clone->FindPropertyHierarchical(property.GetHierarchicalName()),
                     entry.hasClonedSources);
            }
            CompleteClone(*entry.original, *entry.clone,
                          [&](KNyxObject* object) { return FindClone(object); });
        }
    }

    void Link(const KNyxProperty& property, const KNyxProperty& counterpart, bool hasClonedSources)
    {
        // The container may be one of the objects to clone. What it got by this call is not part of them.
        auto isNew = [&](const KNyxProperty& end) { return made.contains(end.GetNyxObject()); };
        if (srcPolicy & (Manager::sConnectToOriginal | Manager::sConnectToClone)) {
            CloneSources(property, counterpart, criteria, [&](const KNyxProperty& source) -> KCloneSource {
                if (isNew(source))
                    return {{}, false};
                KNyxObject* clone = hasClonedSources ? FindClone(source.GetNyxObject()) : nullptr;
                const KNyxProperty own = !clone ? KNyxProperty()
                                         : source.IsRoot()
                                             ? clone->GetRootProperty()
                                             : clone->FindPropertyHierarchical(source.GetHierarchicalName());
                // A property whose owner has no matching clone stays connected as the original,
                // even if the policy asks only for clones. Otherwise the link would be lost.
                const bool isLoneProperty = !source.IsRoot() && !own.IsValid();
                return {own, isLoneProperty || srcPolicy & Manager::sConnectToOriginal};
            });
        }
        if (dstPolicy & Manager::sConnectToOriginal)
            CloneDestinations(property, counterpart, [&](const KNyxProperty& end) { return !isNew(end); });
    }

    KNyxObject* FindClone(KNyxObject* object) const
    {
        auto found = clones.find(object);
        return found != clones.end() ? found->second : nullptr;
    }

    KNyxObject* container;
    int srcPolicy;
    int dstPolicy;
    KNyxObject::ECloneType type;
    KNyxCriteria criteria;
    std::unordered_map<KNyxObject*, KNyxObject*> clones = {};
    // Tells the clones of this call from objects that existed before, so that no link treats them
    // as part of the original.
    std::unordered_set<KNyxObject*> made = {};
    std::vector<KClone> order = {};
};

} // namespace

KNyxObject* KCloneNyxObject(KNyxObject* object, KNyxObject* container, int srcPolicy, int dstPolicy,
                            KNyxObject::ECloneType type, KNyxCriteria criteria, int depth)
{
    if (depth < 1 || depth > Manager::sMaximumCloneDepth)
        return nullptr;
    const KEndingGuard guard; // an object of a host may end while it is copied
    KGraphCloner cloner{container, srcPolicy, dstPolicy, type, std::move(criteria)};
    cloner.Clone(object, depth);
    cloner.Link();
    KNyxObject* clone = cloner.FindClone(object);
    // The clone may have ended during the linking, though the map still holds its address.
    return KEndingGuard::HasEnded(clone) ? nullptr : clone;
}

} // namespace nyxsdk_cm_infra

/*
 * Copies a set of objects and rebuilds among the copies the links that the originals have. Clone
 * works in passes over one CloneSet, which maps each original to its policies and its clone: it
 * makes the clones, redirects what they hold, links them record by record, and last clears the
 * entries whose clone has ended. Linking walks the property trees of original and clone side by
 * side and looks up each source in the set, so every clone must be made before the first link. The
 * dependency search fills such a set by following sources recursively.
 */
#include "nyxfilesdk/objects/clone_manager.h"

#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/connections/query.h"
#include "nyxfilesdk/objects/ending_guard.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Whether the property, or one below it, has links. Most have none, and need no further look.
bool HasLinks(const KNyxProperty& property)
{
    const KNyxPropertyPage* page = property.GetPropertyHandle().GetPage();
    int propertyId = property.GetPropertyHandle().GetId();
    // Starting one before the property's own id lets the scan find the property itself as well as
    // those below it.
    for (int id = page->GetNextConnected(propertyId - 1); id != -1; id = page->GetNextConnected(id)) {
        if (id == propertyId || page->IsDescendentOf(id, propertyId))
            return true;
    }
    return false;
}

/// Null for an object that is not in the set or has no clone.
KNyxObject* FindClone(const KNyxCloneManager::CloneSet& set, KNyxObject* object)
{
    const auto* record = set.Find(object);
    return record ? record->GetValue().mObjectClone : nullptr;
}

/// A clone may be made with the destinations of its original, as a constraint is. Where those are cloned too,
/// their clones take it as their source instead.
void LeaveClonedDestinations(KNyxProperty property, const KNyxCloneManager::CloneSet& set)
{
    // ListLinks returns a list of its own, so disconnecting inside the loop doesn't shift the
    // links still to be visited.
    for (const KNyxProperty& destination : ListLinks(eDstEnd, property, {})) {
        const auto* record = set.Find(destination.GetNyxObject());
        if (record && record->GetValue().mObjectClone &&
            record->GetValue().mSrcPolicy & KNyxCloneManager::sConnectToClone)
            property.DisconnectDst(destination);
    }
}

} // namespace

bool KNyxCloneManager::Clone(CloneSet& set, KNyxObject* container) const
{
    const KEndingGuard guard; // an object of a host may end while it is copied
    // All clones first: the links between them need both.
    for (CloneSet::RecordType& record : set) {
        if (record.GetKey())
            record.GetValue().mObjectClone = MakeClone(*record.GetKey(), container, record.GetValue().mType);
    }
    for (const CloneSet::RecordType& record : set) {
        const CloneSetElement& element = record.GetValue();
        if (record.GetKey() && element.mObjectClone && element.mSrcPolicy & sConnectToClone) {
            RedirectClone(*record.GetKey(), *element.mObjectClone,
                          [&](KNyxObject* object) { return FindClone(set, object); });
        }
    }
    bool result = true;
    // The &= calls CloneConnections for every record even after a failure. A record whose clone
    // could not be made turns the result false here.
    for (const CloneSet::RecordType& record : set)
        result &= CloneConnections(&record, set);
    for (CloneSet::RecordType& record : set) {
        if (KEndingGuard::HasEnded(record.GetValue().mObjectClone))
            record.GetValue().mObjectClone = nullptr;
    }
    return result;
}

bool KNyxCloneManager::CloneConnections(const CloneSet::RecordType* record, const CloneSet& set) const
{
    if (!record || !record->GetKey() || !record->GetValue().mObjectClone)
        return false;
    const CloneSetElement& element = record->GetValue();
    // With both policies 0 the clone keeps exactly the links that MakeClone gave it, since
    // dropping copies and completing are skipped too.
    if (element.mSrcPolicy == 0 && element.mExternalDstPolicy == 0)
        return true;

    KNyxObject& original = *record->GetKey();
    KNyxObject& clone = *element.mObjectClone;
    DropCopiedSources(original, clone, [&](KNyxObject& source) {
        return std::string_view(original.GetName()) == clone.GetName() && // else the two get no links
               (element.mSrcPolicy & sConnectToOriginal ||
                (element.mSrcPolicy & sConnectToClone && FindClone(set, &source)));
    });
    const bool result =
        ClonePropertyConnections(original.GetRootProperty(), clone.GetRootProperty(), element, set);
    CompleteClone(original, clone, [&](KNyxObject* object) {
        return element.mSrcPolicy & sConnectToClone ? FindClone(set, object) : nullptr;
    });
    return result;
}

bool KNyxCloneManager::ClonePropertyConnections(const KNyxProperty& source, const KNyxProperty& clone,
                                                const CloneSetElement& element, const CloneSet& set) const
{
    if (!source.IsValid() || !clone.IsValid())
        return false;
    if (!HasLinks(source))
        return true;

    bool result = true;
    if (source.GetHierarchicalName() == clone.GetHierarchicalName()) {
        bool hasAllClones = true;
        // A source outside the set, or any source without sConnectToClone, is kept only under
        // sConnectToOriginal. With both flags (1 | 2 = 3), a source that has a clone gives
        // {counterpart, false}, so only its clone is connected. A source in the set whose clone is
        // null falls back to the original under the same flags, but clears hasAllClones, so the
        // call reports failure.
        auto getCloneSource = [&](const KNyxProperty& end) -> KCloneSource {
            const auto* record =
                element.mSrcPolicy & sConnectToClone ? set.Find(end.GetNyxObject()) : nullptr;
            KNyxObject* endClone = record ? record->GetValue().mObjectClone : nullptr;
            hasAllClones &= !record || endClone;
            if (!endClone)
                return {{}, bool(element.mSrcPolicy & sConnectToOriginal)};
            // A source below the root is looked up by its path in the clone. If the clone has no
            // such property, the original source is used, even with sConnectToClone alone.
            const KNyxProperty counterpart =
                end.IsRoot() ? endClone->GetRootProperty()
                             : endClone->FindPropertyHierarchical(end.GetHierarchicalName());
            return {counterpart, !counterpart.IsValid()};
        };
        // CloneSources must stand first: it runs the lambda that clears hasAllClones, which would
        // otherwise be read too early.
        result = CloneSources(source, clone, {}, getCloneSource) && hasAllClones;
        if (!clone.IsRoot())
            LeaveClonedDestinations(clone, set);
        // Destinations in the set are left out because their own clones pick their sources when
        // their record is linked.
        if (element.mExternalDstPolicy & sConnectToOriginal) {
            result &= CloneDestinations(
                source, clone, [&](const KNyxProperty& end) { return !set.Find(end.GetNyxObject()); });
        }
    }

    // Children are paired by position, and the name check above then decides whether a pair gets
    // links. Where one side has fewer children, the rest is passed over without counting as a
    // failure.
    KNyxProperty child = source.GetChild();
    KNyxProperty cloneChild = clone.GetChild();
    while (child.IsValid() && cloneChild.IsValid()) {
        result &= ClonePropertyConnections(child, cloneChild, element, set);
        child = child.GetSibling();
        cloneChild = cloneChild.GetSibling();
    }
    return result;
}

void KNyxCloneManager::AddDependents(CloneSet& set, KNyxObject* object, const CloneSetElement& element,
                                     const KNyxCriteria& criteria, int depth) const
{
    // Collecting into a separate set means that objects already in the clone set don't stop the
    // walk, so their sources are still found.
    KSet2<KNyxObject*> dependents;
    KNyxDependenciesHelper().AddDependents(dependents, object, criteria, depth);
    for (const auto& dependent : dependents)
        set.Insert(dependent.GetValue(), element);
}

int KNyxDependenciesHelper::AddDependents(KSet2<KNyxObject*>& set, KNyxObject* object,
                                          const KNyxCriteria& criteria, int depth) const
{
    if (!object || depth < 1 || depth > KNyxCloneManager::sMaximumCloneDepth)
        return 0;
    int oldSize = set.GetSize();
    KNyxPropertyPage* page = object->GetPropertyHandle().GetPage();
    for (int id = page->GetNextConnected(-1); id != -1; id = page->GetNextConnected(id)) {
        for (const KNyxProperty& source : ListLinks(eSrcEnd, KNyxPropertyHandle(page, id), criteria)) {
            KNyxObject* owner = source.GetNyxObject();
            // The query is put to the owner only when the source is a property; ListLinks has
            // already filtered the sources that are objects.
            const KNyxQuery* query = source.IsRoot() ? nullptr : criteria.GetQuery();
            // Inserting before descending ends cycles, as an owner seen before is not walked
            // again. At depth 1 the nested call gets 0 and returns at once.
            if (owner && (!query || query->IsValid(owner->GetRootProperty())) && set.Insert(owner).mSecond)
                AddDependents(set, owner, criteria, depth - 1);
        }
    }
    return set.GetSize() - oldSize;
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/utilities/clone_object.h"

#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/clone_manager.h"

#include <unordered_map>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

namespace
{

/// One call, with what it has cloned so far.
struct KGraphCloner
{
    KNyxObject* Clone(KNyxObject* object, int depth)
    {
        if (!object || depth < 1 || depth > KNyxCloneManager::sMaximumCloneDepth)
            return nullptr;
        if (auto found = clones.find(object); found != clones.end())
            return found->second;
        KNyxObject* clone = object->Clone(container, type);
        if (!clone)
            return nullptr;
        clones[object] = clone;
        made.insert(clone);

        // The object's own properties, but not what lies below them
        CloneLinks(object->GetRootProperty(), clone->GetRootProperty(), depth);
        KNyxProperty counterpart = clone->GetRootProperty().GetChild();
        for (KNyxProperty child = object->GetRootProperty().GetChild(); child.IsValid();
             child = child.GetSibling(), counterpart = counterpart.GetSibling())
            CloneLinks(child, counterpart, depth);
        return clone;
    }

    void CloneLinks(const KNyxProperty& property, const KNyxProperty& counterpart, int depth)
    {
        using Manager = KNyxCloneManager;
        // The container may be one of the objects to clone. What it got by this call is not part of them.
        auto isNew = [&](const KNyxProperty& end) { return made.contains(end.GetNyxObject()); };
        if (srcPolicy & (Manager::sConnectToOriginal | Manager::sConnectToClone)) {
            CloneSources(property, counterpart, criteria, [&](const KNyxProperty& source) -> KCloneSource {
                if (isNew(source) || !source.IsRoot())
                    return {{}, !isNew(source)};
                KNyxObject* clone =
                    srcPolicy & Manager::sConnectToClone ? Clone(source.GetNyxObject(), depth - 1) : nullptr;
                return {clone ? clone->GetRootProperty() : KNyxProperty(),
                        bool(srcPolicy & Manager::sConnectToOriginal)};
            });
        }
        if (dstPolicy & Manager::sConnectToOriginal)
            CloneDestinations(property, counterpart, [&](const KNyxProperty& end) { return !isNew(end); });
    }

    KNyxObject* container;
    int srcPolicy;
    int dstPolicy;
    KNyxObject::ECloneType type;
    KNyxCriteria criteria;
    std::unordered_map<KNyxObject*, KNyxObject*> clones = {};
    std::unordered_set<KNyxObject*> made = {};
};

} // namespace

KNyxObject* KCloneNyxObject(KNyxObject* object, KNyxObject* container, int srcPolicy, int dstPolicy,
                            KNyxObject::ECloneType type, KNyxCriteria criteria, int depth)
{
    KGraphCloner cloner{container, srcPolicy, dstPolicy, type, std::move(criteria)};
    return cloner.Clone(object, depth);
}

} // namespace nyxsdk_cm_infra

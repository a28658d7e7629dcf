#pragma once

#include "nyxfilesdk/objects/object.h"

#include <algorithm>
#include <functional>
#include <vector>

namespace nyxsdk_cm_infra
{

// How a clone gets the links of its original.

/// What a clone is connected to in place of a source of its original.
struct KCloneSource
{
    KNyxProperty clone; // may be invalid
    bool withOriginal;  // the source itself, alone or beside the clone
};

/// The objects at one end that meet the criteria, by their root properties, and then the properties. Links
/// that are made later don't change the list.
inline std::vector<KNyxProperty> ListLinks(ENyxConnectionEnd end, const KNyxProperty& property,
                                           const KNyxCriteria& criteria)
{
    std::vector<KNyxProperty> links;
    for (const KNyxCriteria& kind : {criteria.ForObjects(), KNyxCriteria::ForProperty()}) {
        const KNyxPropertyHandle& handle = property.GetPropertyHandle();
        for (int i = 0, count = handle.GetConnectCount(end, kind.GetFilter()); i < count; ++i)
            links.push_back(handle.GetConnect(end, kind.GetFilter(), i));
    }
    return links;
}

/// Removes the property from the list. False when it is not there.
inline bool TakeLink(std::vector<KNyxProperty>& links, const KNyxProperty& property)
{
    auto found = std::find(links.begin(), links.end(), property);
    if (found == links.end())
        return false;
    links.erase(found);
    return true;
}

/// Connects a clone's property to what the function gives for each source of the original's property. Where
/// the clone was made with the source itself, that one stays or gives way to its clone. False when a
/// connection could not be made.
template <class Function>
bool CloneSources(const KNyxProperty& original, KNyxProperty clone, const KNyxCriteria& criteria,
                  Function getCloneSource)
{
    bool result = true;
    std::vector<KNyxProperty> present = ListLinks(eSrcEnd, clone, criteria);
    for (const KNyxProperty& source : ListLinks(eSrcEnd, original, criteria)) {
        KCloneSource cloneSource = getCloneSource(source);
        bool isPresent = TakeLink(present, source);
        if (cloneSource.clone.IsValid()) {
            if (isPresent && !cloneSource.withOriginal)
                clone.DisconnectSrc(source);
            result &= clone.ConnectSrc(cloneSource.clone);
        }
        if (cloneSource.withOriginal && !isPresent)
            result &= clone.ConnectSrc(source);
    }
    return result;
}

/// Connects a clone's property to those destinations of the original's property that pass the test, unless
/// the clone was made there.
template <class Test>
bool CloneDestinations(const KNyxProperty& original, KNyxProperty clone, Test test)
{
    bool result = true;
    std::vector<KNyxProperty> present = ListLinks(eDstEnd, clone, {});
    for (const KNyxProperty& destination : ListLinks(eDstEnd, original, {})) {
        if (!TakeLink(present, destination) && test(destination))
            result &= clone.ConnectDst(destination);
    }
    return result;
}

/// Connects a clone's references, which are the properties without a value of their own, where those of the
/// original are connected. The function takes a reference and a source of it, and gives what the clone's is
/// connected to: an invalid property for nothing.
template <class Function>
void CloneReferences(const KNyxObject& original, const KNyxObject& clone, Function getCloneSource)
{
    KNyxPropertyPage* page = original.GetPropertyHandle().GetPage();
    for (int id = page->GetNextConnected(0); id != -1; id = page->GetNextConnected(id)) {
        KNyxProperty reference = KNyxPropertyHandle(page, id);
        if (reference.GetPropertyHandle().GetType() != eReference)
            continue;
        KNyxProperty counterpart = clone.FindPropertyHierarchical(reference.GetHierarchicalName());
        CloneSources(reference, counterpart, {}, [&](const KNyxProperty& source) {
            return KCloneSource{getCloneSource(reference, source), false};
        });
        CloneDestinations(reference, counterpart, [](const KNyxProperty&) { return true; });
    }
}

/// Connects a clone's references to the same objects.
inline void CloneReferences(const KNyxObject& original, const KNyxObject& clone)
{
    CloneReferences(original, clone, [](const KNyxProperty&, const KNyxProperty& source) { return source; });
}

/// Connects each property as the source's property of that name is, such as to animation layers.
inline void CopyPropertyConnections(const KNyxObject& source, KNyxObject& destination)
{
    for (KNyxProperty from = source.GetFirstProperty(); from.IsValid(); from = source.GetNextProperty(from)) {
        if (from.GetSrcCount() == 0 && from.GetDstCount() == 0)
            continue;
        KNyxProperty to = destination.FindPropertyHierarchical(from.GetHierarchicalName());
        for (int i = 0; to.IsValid() && i < from.GetSrcCount(); ++i) {
            if (!to.IsConnectedSrc(from.GetSrc(i)))
                to.ConnectSrc(from.GetSrc(i));
        }
        for (int i = 0; to.IsValid() && i < from.GetDstCount(); ++i) {
            if (!to.IsConnectedDst(from.GetDst(i)))
                to.ConnectDst(from.GetDst(i));
        }
    }
}

// Objects that are cloned together take these steps around the making of their links; see
// utilities/clone_relations.cpp.

/// Gives an object's clone; null when it has none, and for null.
using KFindClone = std::function<KNyxObject*(KNyxObject*)>;

/// Clones the object with all that its links don't bring, also where Clone alone leaves something out.
KNyxObject* MakeClone(const KNyxObject& original, KNyxObject* container, KNyxObject::ECloneType type);
/// Before any clone is linked: the materials and textures in a clone's layers become their clones, and a pose
/// gets the clones of its nodes.
void RedirectClone(KNyxObject& original, KNyxObject& clone, const KFindClone& findClone);
/// Before the clone is linked: it may come with copies of sources, such as a mesh with a copy of its skin.
/// Destroys the copies of those sources that the links will bring.
void DropCopiedSources(const KNyxObject& original, KNyxObject& clone,
                       const std::function<bool(KNyxObject&)>& isReplaced);
/// After that: restores what counts the sources by their places, such as a node's default attribute, and
/// gives a control set the clones of its nodes.
void CompleteClone(KNyxObject& original, KNyxObject& clone, const KFindClone& findClone);

} // namespace nyxsdk_cm_infra

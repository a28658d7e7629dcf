#pragma once

#include "nyxfilesdk/base/containers/ordered_map.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// Clones many objects at once and connects the clones as the originals are connected. Where a property is
/// a source, as a constraint's is of the node that it moves, the clone gets that same property.
class NYXSDK_API KNyxCloneManager
{
public:
    static constexpr int sMaximumCloneDepth = 255;

    // Policies: the flags say what a clone is connected to, in place of an object that the original is
    // connected to.
    static constexpr int sConnectToOriginal = 1; // to the same object
    static constexpr int sConnectToClone =
        2; // to that object's clone; with both flags, wherever there is one

    /// How one object of a set is cloned.
    struct CloneSetElement
    {
        explicit CloneSetElement(int srcPolicy = 0, int externalDstPolicy = 0,
                                 KNyxObject::ECloneType type = KNyxObject::eCloneInstance)
            : mType(type), mSrcPolicy(srcPolicy), mExternalDstPolicy(externalDstPolicy)
        {}

        KNyxObject::ECloneType mType;
        int mSrcPolicy;
        int mExternalDstPolicy; // for destinations outside the set; only sConnectToOriginal counts
        KNyxObject* mObjectClone = nullptr;
    };
    using KNyxObjectCompare = KNyxLessCompare<KNyxObject*>;
    /// The objects and, once they are made, their clones. It owns neither.
    using CloneSet = KMap<KNyxObject*, CloneSetElement, KNyxObjectCompare>;

    virtual ~KNyxCloneManager() = default;
    /// Makes the clones in the container, which may be null. False when a clone or a connection could not be
    /// made; all others are there.
    virtual bool Clone(CloneSet& set, KNyxObject* container) const;
    /// Adds what the object depends on, but not the object, to the set; see KNyxDependenciesHelper. Objects
    /// that are in the set already stay as they are.
    virtual void AddDependents(CloneSet& set, KNyxObject* object, const CloneSetElement& element,
                               const KNyxCriteria& criteria, int depth) const;

protected:
    bool CloneConnections(const CloneSet::RecordType* record, const CloneSet& set) const;
    bool ClonePropertyConnections(const KNyxProperty& source, const KNyxProperty& clone,
                                  const CloneSetElement& element, const CloneSet& set) const;
};

/// Finds what an object depends on: its sources, those of its properties, their sources and so on.
class NYXSDK_API KNyxDependenciesHelper
{
public:
    /// Adds the objects that meet the criteria and returns how many were new. A depth of 1 takes the direct
    /// sources only; one that is not from 1 to 255 takes none.
    int AddDependents(KSet2<KNyxObject*>& set, KNyxObject* object, const KNyxCriteria& criteria,
                      int depth) const;
};

} // namespace nyxsdk_cm_infra

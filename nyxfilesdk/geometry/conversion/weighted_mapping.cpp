/*
 * Stores each relation between two sets twice, under its source element and under its destination
 * element, so that either side can be read directly. Add writes both copies and Normalize changes
 * both, while searching and summing go through GetRelations, which turns a bad index into an empty
 * view. The map object further down owns at most one such mapping and finds its two geometries
 * through its connections.
 */
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"

#include "nyxfilesdk/geometry/geometry.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxGeometryWeightedMap)

static const char* const kErrors[] = {"Error"};

void KNyxWeightedMapping::Reset(int sourceSize, int destinationSize)
{
    mElements[eSource].Clear();
    mElements[eSource].SetCount(sourceSize);
    mElements[eDestination].Clear();
    mElements[eDestination].SetCount(destinationSize);
}

void KNyxWeightedMapping::Add(int sourceIndex, int destinationIndex, double weight)
{
    // Both indices are checked before anything is stored. With only one of them in range, a
    // relation would stand on one side and be missing on the other.
    if (!Has(eSource, sourceIndex) || !Has(eDestination, destinationIndex))
        return;
    mElements[eSource][sourceIndex].Add({destinationIndex, weight});
    mElements[eDestination][destinationIndex].Add({sourceIndex, weight});
}

std::span<KNyxWeightedMapping::KElement> KNyxWeightedMapping::GetRelations(ESet side, int element) const
{
    if (!Has(side, element))
        return {};
    // The view covers the stored relations as they are now, so fetch it again after Add or Reset.
    return {mElements[side][element].begin(), mElements[side][element].end()};
}

int KNyxWeightedMapping::GetRelationIndex(ESet side, int element, int otherIndex) const
{
    const std::span<KElement> relations = GetRelations(side, element);
    for (int i = 0; i < int(relations.size()); ++i) {
        if (relations[size_t(i)].mIndex == otherIndex)
            return i;
    }
    return -1;
}

double KNyxWeightedMapping::GetRelationSum(ESet side, int element, bool absoluteValue) const
{
    double sum = 0;
    // An element out of range has an empty view, and so a sum of 0.
    for (const KElement& relation : GetRelations(side, element))
        sum += absoluteValue ? std::abs(relation.mWeight) : relation.mWeight;
    return sum;
}

void KNyxWeightedMapping::Normalize(ESet side, bool absoluteValue)
{
    // All sums are taken before any weight changes, so that both copies of a weight are divided by
    // the same number. Weights 1 and -3 have the sum -2 and become -0.5 and 1.5; with absolute
    // values the sum is 4 and they become 0.25 and 0.75, the sign being lost.
    std::vector<double> sums(size_t(GetElementCount(side)));
    for (size_t i = 0; i < sums.size(); ++i)
        sums[i] = GetRelationSum(side, int(i), absoluteValue);
    auto divide = [=](double& weight, double sum) {
        weight = sum == 0 ? 0 : weight / sum;
        if (absoluteValue)
            weight = std::abs(weight);
    };
    // Both sides hold every weight.
    for (size_t i = 0; i < sums.size(); ++i) {
        for (KElement& relation : mElements[side][i])
            divide(relation.mWeight, sums[i]);
    }
    for (const KArrayTemplate<KElement>& relations : mElements[side == eSource ? eDestination : eSource]) {
        for (KElement& relation : relations) {
            // GetRelation hands out elements that can be changed, so the index is checked before
            // it picks a sum.
            if (Has(side, relation.mIndex))
                divide(relation.mWeight, sums[size_t(relation.mIndex)]);
        }
    }
}

KNyxGeometryWeightedMap::KNyxGeometryWeightedMap(KNyxSdkManager& manager, const char* name)
    : KNyxObject(manager, name), mError(kErrors, std::size(kErrors))
{}

KNyxWeightedMapping* KNyxGeometryWeightedMap::SetValues(KNyxWeightedMapping* mapping)
{
    // Released first, as reset would otherwise delete the mapping that the caller is about to get.
    KNyxWeightedMapping* old = mValues.release();
    mValues.reset(mapping);
    return old;
}

KNyxGeometry* KNyxGeometryWeightedMap::GetSourceGeometry() const { return GetSrcObject<KNyxGeometry>(); }
KNyxGeometry* KNyxGeometryWeightedMap::GetDestinationGeometry() const { return GetDstObject<KNyxGeometry>(); }

KNyxGeometryWeightedMap& KNyxGeometryWeightedMap::operator=(const KNyxGeometryWeightedMap& other)
{
    // The mapping is copied in depth, so each object owns its own; a source without one leaves
    // null here.
    if (this != &other)
        mValues = other.mValues ? std::make_unique<KNyxWeightedMapping>(*other.mValues) : nullptr;
    return *this;
}

KNyxObject* KNyxGeometryWeightedMap::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxGeometryWeightedMap::Destruct(bool recursive, bool dependents)
{
    mValues.reset();
    KNyxObject::Destruct(recursive, dependents);
}

} // namespace nyxsdk_cm_infra

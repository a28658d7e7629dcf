#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/objects/object.h"

#include <span>

namespace nyxsdk_cm_infra
{

class KNyxGeometry;

/// How much each element of one set, such as the control points of a surface, contributes to each of another,
/// such as those of the mesh made from it. Relations can be read from both sides.
/// An element that is out of range has none, and gets none.
class NYXSDK_API KNyxWeightedMapping
{
public:
    enum ESet { eSource, eDestination };

    struct KElement
    {
        int mIndex; // on the other side
        double mWeight;
    };

    KNyxWeightedMapping(int sourceSize, int destinationSize) { Reset(sourceSize, destinationSize); }
    /// Drops all relations.
    void Reset(int sourceSize, int destinationSize);
    /// Adding a pair twice makes two relations.
    void Add(int sourceIndex, int destinationIndex, double weight);

    int GetElementCount(ESet side) const { return mElements[side].GetCount(); }
    std::span<KElement> GetRelations(ESet side, int element) const;
    int GetRelationCount(ESet side, int element) const { return int(GetRelations(side, element).size()); }
    /// The relation must exist.
    KElement& GetRelation(ESet side, int element, int relation) const
    {
        return mElements[side][element][relation];
    }
    /// The place of the first relation with that element of the other side; -1 for none.
    int GetRelationIndex(ESet side, int element, int otherIndex) const;
    double GetRelationSum(ESet side, int element, bool absoluteValue) const;
    /// Divides the weights so that they add up to 1 for each element of the side, or their absolute values
    /// do. Those of an element with a sum of 0 become 0.
    void Normalize(ESet side, bool absoluteValue);

private:
    bool Has(ESet side, int element) const { return element >= 0 && element < GetElementCount(side); }

    KArrayTemplate<KArrayTemplate<KElement>> mElements[2]; // by side
};

/// Tells how the control points of one geometry, which is connected into this object, make up those of
/// another one, into which this object is connected.
class NYXSDK_API KNyxGeometryWeightedMap : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxGeometryWeightedMap, KNyxObject)

public:
    enum EError { eNoError = -1, eError };

    /// Takes the mapping over and returns the one of before, which is the caller's now.
    KNyxWeightedMapping* SetValues(KNyxWeightedMapping* mapping);
    /// Null at first.
    KNyxWeightedMapping* GetValues() const { return mValues.get(); }
    KNyxGeometry* GetSourceGeometry() const;
    KNyxGeometry* GetDestinationGeometry() const;

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Copies the mapping alone.
    KNyxGeometryWeightedMap& operator=(const KNyxGeometryWeightedMap& other);

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxGeometryWeightedMap(KNyxSdkManager& manager, const char* name);
    void Destruct(bool recursive, bool dependents) override;

private:
    std::unique_ptr<KNyxWeightedMapping> mValues;
    KError mError;
};

} // namespace nyxsdk_cm_infra

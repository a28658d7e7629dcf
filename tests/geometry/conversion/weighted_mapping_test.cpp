/*
 * Checks a table of weighted source-to-destination relations, then the scene object that carries
 * such a table between two geometries. The first test normalises two copies of one table in
 * different ways and reads the results from both sides. The second joins surface, map and mesh,
 * then follows the ownership of tables as they are replaced and cloned.
 */
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;
using Mapping = KNyxWeightedMapping;

TEST(WeightedMapping, NormalizesBothSidesOfEachRelation)
{
    Mapping mapping(3, 3);
    mapping.Add(0, 0, 1);
    mapping.Add(1, 0, -3);
    mapping.Add(1, 0, -2); // a second relation of the same pair
    mapping.Add(2, 1, 1);
    mapping.Add(0, 1, -1);
    mapping.Add(3, 0, 1); // out of range
    mapping.Add(0, -1, 1);
    EXPECT_EQ(mapping.GetRelationCount(Mapping::eSource, 0), 2);
    EXPECT_EQ(mapping.GetRelationCount(Mapping::eSource, 3), 0);
    // The lookup gives the first match: source 1 stands at positions 1 and 2 of destination 0. A
    // result of -1 means that there is no relation.
    EXPECT_EQ(mapping.GetRelationIndex(Mapping::eDestination, 0, 1), 1);
    EXPECT_EQ(mapping.GetRelationIndex(Mapping::eDestination, 0, 2), -1);
    EXPECT_EQ(mapping.GetRelationSum(Mapping::eDestination, 0, true), 6);

    Mapping copy = mapping;
    // With signs, destination 0 sums to 1 - 3 - 2 = -4, so -3 becomes 0.75; destination 1 sums to
    // 0 and its weights become 0 instead of being divided. With absolute values the first sum is
    // 6, and -3 becomes 3 / 6.
    mapping.Normalize(Mapping::eDestination, false);
    copy.Normalize(Mapping::eDestination, true);
    for (auto [side, element, relation, signedWeight, weight] :
         {std::tuple(Mapping::eDestination, 0, 1, 0.75, 0.5),
          {Mapping::eSource, 1, 0, 0.75, 0.5},
          {Mapping::eDestination, 0, 2, 0.5, 2 / 6.0},
          {Mapping::eSource, 1, 1, 0.5, 2 / 6.0},
          {Mapping::eSource, 2, 0, 0.0, 0.5}}) {
        EXPECT_DOUBLE_EQ(mapping.GetRelation(side, element, relation).mWeight, signedWeight);
        EXPECT_DOUBLE_EQ(copy.GetRelation(side, element, relation).mWeight, weight);
    }
}

using GeometryWeightedMapTest = ManagerTest;

TEST_F(GeometryWeightedMapTest, HoldsAMappingBetweenTwoGeometries)
{
    auto* surface = KNyxGeometry::Create(mManager, "surface");
    auto* mesh = KNyxGeometry::Create(mManager, "mesh");
    auto* map = KNyxGeometryWeightedMap::Create(mesh, "map");
    map->ConnectSrcObject(surface);
    EXPECT_EQ(map->GetSourceGeometry(), surface);
    EXPECT_EQ(map->GetDestinationGeometry(), mesh);
    EXPECT_EQ(mesh->GetSourceGeometryWeightedMap(), map);
    EXPECT_EQ(surface->GetDestinationGeometryWeightedMap(0), map);
    EXPECT_EQ(surface->GetDestinationGeometryWeightedMapCount(), 1);

    auto* first = new Mapping(1, 1);
    EXPECT_EQ(map->SetValues(first), nullptr);
    // SetValues hands the former table back, and the caller has to delete it.
    EXPECT_EQ(map->SetValues(new Mapping(2, 3)), first);
    delete first;
    auto* clone = map->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_NE(clone->GetValues(), map->GetValues());
    EXPECT_EQ(clone->GetValues()->GetElementCount(Mapping::eDestination), 3);
    EXPECT_EQ(clone->GetSourceGeometry(), nullptr);
}

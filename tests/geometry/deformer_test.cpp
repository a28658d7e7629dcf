/*
 * Checks how clusters store their point weights, links and matrices, and how vertex caches behave
 * where point cache data can't be read. The fixture builds one filled cluster tied to two nodes,
 * which the first test changes and finally resets. The second test provokes the cache's error,
 * then hangs the cache on a deformer and clones that deformer.
 */
#include "nyxfilesdk/geometry/cluster.h"
#include "nyxfilesdk/geometry/vertex_cache.h"
#include "nyxfilesdk/scene/node.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

class DeformerTest : public ManagerTest
{
protected:
    KNyxCluster* MakeCluster()
    {
        KNyxCluster* cluster = KNyxCluster::Create(mManager, "cluster");
        cluster->SetLink(mBone);
        cluster->SetAssociateModel(mOther);
        cluster->SetUserData("Id", "data");
        cluster->SetLinkMode(KNyxCluster::eTotal1);
        cluster->SetMultiLayer(true);
        // A negative index is dropped, but a repeated one gets an entry of its own, so these three
        // calls leave (3, 0.5) and (3, 0.25).
        cluster->AddControlPointIndex(-1, 1);
        cluster->AddControlPointIndex(3, 0.5);
        cluster->AddControlPointIndex(3, 0.25);
        return cluster;
    }

    // These initialisers run during construction, before SetUp, so they rely on mManager being
    // ready once the base class is constructed.
    KNyxNode* mBone = KNyxNode::Create(mManager, "bone");
    KNyxNode* mOther = KNyxNode::Create(mManager, "other");
};

TEST_F(DeformerTest, ClustersKeepWhatBindsPointsToANode)
{
    KNyxCluster* cluster = MakeCluster();
    EXPECT_EQ(cluster->GetControlPointIndicesCount(), 2);
    EXPECT_EQ(cluster->GetControlPointWeights()[1], 0.25);
    EXPECT_EQ(cluster->GetUserData("iD"), "data");
    EXPECT_EQ(cluster->GetUserData("x"), "");
    cluster->SetLink(mOther);
    EXPECT_EQ(cluster->GetLink(), mBone); // the first one counts
    // Unlike the link, the associated model is replaced by a later call.
    cluster->SetAssociateModel(mBone);
    EXPECT_EQ(cluster->GetAssociateModel(), mBone);

    KNyxXMatrix matrix({1, 2, 3}, {30, 45, 60}, {1, 2, 3});
    KNyxXMatrix result;
    cluster->SetTransformLinkMatrix(matrix);
    EXPECT_EQ(cluster->GetTransformLinkMatrix(result), matrix);
    EXPECT_FALSE(cluster->IsTransformParentSet());
    cluster->SetTransformParentMatrix(matrix);
    EXPECT_TRUE(cluster->IsTransformParentSet());

    // Growing from 2 to 4 entries fills the new ones with zero, while a negative count changes
    // nothing.
    cluster->SetControlPointIWCount(4);
    EXPECT_EQ(cluster->GetControlPointIndices()[3], 0);
    cluster->SetControlPointIWCount(-1);
    EXPECT_EQ(cluster->GetControlPointIndicesCount(), 4);
    cluster->Reset();
    EXPECT_EQ(cluster->GetControlPointIndices(), nullptr);
    EXPECT_EQ(cluster->GetTransformParentMatrix(result), KNyxXMatrix());
    EXPECT_EQ(cluster->GetLinkMode(), KNyxCluster::eAdditive);
    EXPECT_EQ(cluster->GetAssociateModel(), nullptr);
}

TEST_F(DeformerTest, VertexCachesAreKeptButNotRead)
{
    KNyxCache* cache = KNyxCache::Create(mManager, "cache");
    EXPECT_STREQ(cache->GetLastErrorString(), "Point cache data is not supported on this architecture");
    cache->CacheFileName.Set("points");
    // Creation has already left an error, so it is cleared to prove that the next one comes from
    // SetCacheFileName.
    cache->GetError().ClearLastError();
    cache->SetCacheFileName("a", "b");
    EXPECT_EQ(cache->GetLastErrorID(), KNyxCache::eNotSupported);
    EXPECT_EQ(cache->CacheFileName.Get(), "points");
    EXPECT_FALSE(cache->OpenFileForRead());
    EXPECT_EQ(cache->GetChannelCount(), -1);

    auto* deformer = KNyxVertexCacheDeformer::Create(mManager, "deformer");
    EXPECT_TRUE(deformer->IsActive());
    deformer->SetCache(KNyxCache::Create(mManager, "old"));
    // The second cache takes the place of the first, so "old" must not turn up among the sources
    // of the clone.
    deformer->SetCache(cache);
    deformer->SetActive(false);
    deformer->SetCacheChannel("channel");
    KNyxVertexCacheDeformer* copy = deformer->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_FALSE(copy->IsActive());
    EXPECT_EQ(copy->GetCacheChannel(), "channel");
    EXPECT_EQ(SourceNames(*copy), "cache");
}

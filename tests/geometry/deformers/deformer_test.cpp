/*
 * Checks clusters, skins and vertex cache deformers, above all what survives cloning and
 * assignment. The fixture supplies a filled cluster and the two nodes that it refers to. Skins are
 * copied together with their clusters, changed and then restored by assignment, so that copy and
 * original prove independent. Further tests follow user properties with their animation through
 * clones, and check that assignment drops old links. The cache test covers the failures expected
 * where point cache data is not supported.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/deformers/vertex_cache.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

class DeformerTest : public ManagerTest
{
protected:
    // Gives each caller a new cluster with settings unlike the defaults, so that a copy which
    // forgets one can be noticed. It ends up with two entries for point 3, because the entry with
    // index -1 is not stored.
    KNyxCluster* MakeCluster()
    {
        KNyxCluster* cluster = KNyxCluster::Create(mManager, "cluster");
        cluster->SetLink(mBone);
        cluster->SetAssociateModel(mOther);
        cluster->SetUserData("Id", "data");
        cluster->SetLinkMode(KNyxCluster::eTotal1);
        cluster->SetMultiLayer(true);
        cluster->AddControlPointIndex(-1, 1);
        cluster->AddControlPointIndex(3, 0.5);
        cluster->AddControlPointIndex(3, 0.25);
        return cluster;
    }

    // Both nodes are made while the fixture is constructed, which needs a manager that exists
    // before SetUp runs.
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
    cluster->SetAssociateModel(mBone);
    EXPECT_EQ(cluster->GetAssociateModel(), mBone);

    // A middle angle near 90 degrees is the hard case for getting Euler angles back out of a
    // matrix, because the cosine of 89.95 degrees is only about 0.0009. The matrix that is read
    // back must still compare equal.
    KNyxXMatrix matrix({1, 2, 3}, {30, 89.95, 60}, {1, 2, 3}); // an arm that is held out
    KNyxXMatrix result;
    cluster->SetTransformLinkMatrix(matrix);
    EXPECT_EQ(cluster->GetTransformLinkMatrix(result), matrix);
    EXPECT_FALSE(cluster->IsTransformParentSet());
    cluster->SetTransformParentMatrix(matrix);
    EXPECT_TRUE(cluster->IsTransformParentSet());

    // The count goes from 2 to 4 with zeros in the new places; the call with -1 leaves it at 4.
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

TEST_F(DeformerTest, SkinsCopyTheirClusters)
{
    KNyxSkin* skin = KNyxSkin::Create(mManager, "skin");
    EXPECT_EQ(skin->GetDeformAccuracy(), 50);
    EXPECT_EQ(skin->GetLastErrorID(), KNyxDeformer::eNoError);
    skin->SetDeformAccuracy(10);
    skin->SetMultiLayer(true);
    KNyxCluster* cluster = MakeCluster();
    EXPECT_TRUE(skin->AddCluster(cluster));

    KNyxSkin* copy = skin->TypedClone(nullptr, KNyxObject::eCloneCopy);
    ASSERT_EQ(copy->GetClusterCount(), 1);
    KNyxCluster* copied = copy->GetCluster(0);
    EXPECT_NE(copied, cluster);
    // The clusters are duplicated, but the nodes they point to are shared with the original.
    EXPECT_EQ(copied->GetLink(), mBone);
    EXPECT_EQ(copied->GetAssociateModel(), mOther);
    EXPECT_EQ(copied->GetControlPointIndices()[1], 3);
    EXPECT_TRUE(copied->GetMultiLayer() && copy->GetMultiLayer());
    // An instance clone starts without the associated model, which a copy clone keeps. The
    // original must not lose its own model in the process.
    EXPECT_EQ(cluster->TypedClone(nullptr, KNyxObject::eCloneInstance)->GetAssociateModel(), nullptr);
    EXPECT_EQ(cluster->GetAssociateModel(), mOther);
    // This clone type has a meaning for skins alone; a cluster answers it with null.
    EXPECT_EQ(cluster->Clone(nullptr, KNyxSkin::eCloneWithoutClusters), nullptr);

    cluster->AddControlPointIndex(5, 1);
    *skin = *copy; // as a program undoes the painting of weights
    // The third entry was added after the copy was taken, so assigning the copy back must leave
    // one cluster with two entries. The pointer is fetched again, because the skin need not hold
    // the same cluster object as before.
    ASSERT_EQ(skin->GetClusterCount(), 1);
    cluster = skin->GetCluster(0);
    EXPECT_EQ(cluster->GetControlPointIndicesCount(), 2);

    KNyxSkin* empty = skin->TypedClone(nullptr, KNyxSkin::eCloneWithoutClusters);
    EXPECT_EQ(empty->GetClusterCount(), 0);
    EXPECT_EQ(empty->GetDeformAccuracy(), 10);

    auto* geometry = KNyxGeometry::Create(mManager, "");
    // Setting the same geometry twice succeeds both times but registers the skin once. Passing
    // null detaches it.
    EXPECT_TRUE(skin->SetGeometry(geometry) && skin->SetGeometry(geometry));
    EXPECT_EQ(geometry->GetDeformerCount(), 1);
    EXPECT_TRUE(skin->SetGeometry(nullptr));
    EXPECT_EQ(skin->GetGeometry(), nullptr);
    EXPECT_EQ(skin->RemoveCluster(cluster), cluster);
    // The cluster has already been taken out, so a second removal finds nothing and returns null.
    EXPECT_EQ(skin->RemoveCluster(cluster), nullptr);
}

TEST_F(DeformerTest, CopiesHaveThePropertiesAndTakesOfAHost)
{
    KNyxSkin* skin = KNyxSkin::Create(mManager, "skin");
    skin->AddCluster(MakeCluster());
    auto* player = KNyxVertexCacheDeformer::Create(mManager, "player");
    // The list type is spelled out because the elements are pointers to different classes, from
    // which no common type would be deduced.
    for (KNyxObject* object : std::initializer_list<KNyxObject*>{skin, skin->GetCluster(0), player}) {
        KNyxProperty envelope = KNyxProperty::Create(object, "Envelope", DTDouble);
        envelope.ModifyFlag(eFlagAnimatable, true);
        envelope.Set(0.5);
        envelope.CreateKFCurveNode("Walk");
        // One key is enough to tell a copied curve from a new, empty one.
        envelope.GetKFCurve(nullptr, "Walk")->KeyAdd(KTime(0));
    }
    KNyxSkin* copy = skin->TypedClone(nullptr, KNyxObject::eCloneCopy);
    // Four copies are checked for three originals, since a skin cloned without its clusters must
    // still keep its own properties and takes.
    for (KNyxObject* object : std::initializer_list<KNyxObject*>{
             copy, copy->GetCluster(0), skin->TypedClone(nullptr, KNyxSkin::eCloneWithoutClusters),
             player->TypedClone(nullptr, KNyxObject::eCloneCopy)}) {
        KNyxProperty envelope = object->FindProperty("Envelope");
        EXPECT_EQ(envelope.Get<double>(), 0.5) << object->GetTypeName();
        const KFCurve* curve = envelope.GetKFCurve(nullptr, "Walk");
        // The null test comes first, so a lost curve fails the check instead of crashing it.
        EXPECT_TRUE(curve && curve->KeyGetCount() == 1) << object->GetTypeName();
    }
}

TEST_F(DeformerTest, AssignmentLeavesNoFormerLink)
{
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
    cluster->SetLink(mOther);
    // A second SetLink adds a link beside the first, so the target enters the assignment with two
    // of them.
    cluster->SetLink(KNyxNode::Create(mManager, "second"));
    *cluster = *MakeCluster();
    // Neither "other" nor "second" may remain. The associated model that MakeCluster sets does not
    // show up in this list either.
    EXPECT_EQ(SourceNames(*cluster), "bone");
}

TEST_F(DeformerTest, VertexCachesAreKeptButNotRead)
{
    KNyxCache* cache = KNyxCache::Create(mManager, "cache");
    EXPECT_STREQ(cache->GetLastErrorString(), "Point cache data is not supported on this architecture");
    cache->CacheFileName.Set("points");
    // Without this, the error left by creation would satisfy the check below even if
    // SetCacheFileName reported nothing.
    cache->GetError().ClearLastError();
    cache->SetCacheFileName("a", "b");
    EXPECT_EQ(cache->GetLastErrorID(), KNyxCache::eNotSupported);
    // The refused call must not touch the name that was set directly through the property.
    EXPECT_EQ(cache->CacheFileName.Get(), "points");
    EXPECT_FALSE(cache->OpenFileForRead());
    EXPECT_EQ(cache->GetChannelCount(), -1);

    auto* deformer = KNyxVertexCacheDeformer::Create(mManager, "deformer");
    EXPECT_TRUE(deformer->IsActive());
    deformer->SetCache(KNyxCache::Create(mManager, "old"));
    deformer->SetCache(cache);
    deformer->SetActive(false);
    deformer->SetCacheChannel("channel");
    KNyxVertexCacheDeformer* copy = deformer->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_FALSE(copy->IsActive());
    EXPECT_EQ(copy->GetCacheChannel(), "channel");
    // The list holds one name, so SetCache has replaced the earlier cache and the clone is
    // connected too.
    EXPECT_EQ(SourceNames(*copy), "cache");
}

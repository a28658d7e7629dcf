/*
 * Tests which steps a processor takes through a collection. ProcessCollection calls the begin
 * hook, then the object hook for the members, then the end hook. If begin returns false, it stops
 * there and returns false itself, while false from the other two hooks does not fail the run. The
 * recorder appends a word per call, so one string shows both the calls and their order.
 */
#include "nyxfilesdk/utilities/processor.h"

#include "nyxfilesdk/documents/collection.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

using ProcessorTest = ManagerTest;

namespace
{

/// Writes down what it is asked for.
class Recorder : public KNyxProcessor
{
public:
    explicit Recorder(KNyxSdkManager& manager) : KNyxProcessor(manager, "recorder") {}

    KString mSteps;
    bool mAccepts = true;
    KNyxWeakPointer<KNyxObject> mUnused; // ends with the first object

protected:
    bool internal_ProcessCollectionBegin(KNyxCollection*) override
    {
        mSteps += "begin ";
        return mAccepts;
    }
    bool internal_ProcessCollectionEnd(KNyxCollection*) override
    {
        mSteps += "end";
        return false;
    }
    bool internal_ProcessObject(KNyxObject* object) override
    {
        mSteps += KString(object->GetName()) + " ";
        // Holds for the first object alone: destroying the other one empties the weak pointer, so
        // later objects are left as they are.
        if (mUnused) {
            mUnused->Destroy();
            object->Destroy();
        }
        return false;
    }
};

} // namespace

TEST_F(ProcessorTest, MayDestroyMembers)
{
    KNyxCollection* collection = KNyxCollection::Create(mManager, "outer");
    for (const char* name : {"a", "b", "c", "d"})
        collection->AddMember(Make(name));
    Recorder recorder(*mManager);
    // Index 2 is "c", which is destroyed while "a" is processed. It must not be visited any more,
    // and the loss of "a" must not make the walk skip "b".
    recorder.mUnused = collection->GetMember(2);
    EXPECT_TRUE(recorder.ProcessCollection(collection));
    EXPECT_EQ(recorder.mSteps, "begin a b d end");
}

TEST_F(ProcessorTest, VisitsTheMembersOfACollection)
{
    KNyxCollection* collection = KNyxCollection::Create(mManager, "outer");
    KNyxCollection* inner = KNyxCollection::Create(collection, "inner");
    // Members of a nested collection are not visited: inner is passed on as one object.
    inner->AddMember(Make("not a member"));
    collection->AddMember(Make("last"));
    Recorder recorder(*mManager);
    EXPECT_TRUE(recorder.ProcessCollection(collection));
    EXPECT_EQ(recorder.mSteps, "begin inner last end");
    recorder.mAccepts = false;
    recorder.mSteps = "";
    EXPECT_FALSE(recorder.ProcessCollection(collection));
    EXPECT_EQ(recorder.mSteps, "begin ");

    KNyxProcessor* processor = KNyxProcessor::Create(mManager, "plain");
    EXPECT_TRUE(processor->ProcessCollection(collection));
    // The base class accepts a collection but reports false for a single object.
    EXPECT_FALSE(processor->ProcessObject(inner));
    EXPECT_TRUE(processor->TypedClone(nullptr, KNyxObject::eCloneCopy));
    EXPECT_TRUE(mManager->FindClass("KNyxProcessorShaderDependency").GetParent() == KNyxProcessor::ClassId);
}

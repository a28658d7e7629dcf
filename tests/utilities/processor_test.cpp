#include "nyxfilesdk/utilities/processor.h"

#include "nyxfilesdk/documents/collection.h"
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
        return false;
    }
};

} // namespace

TEST_F(ProcessorTest, VisitsTheMembersOfACollection)
{
    KNyxCollection* collection = KNyxCollection::Create(mManager, "outer");
    KNyxCollection* inner = KNyxCollection::Create(collection, "inner");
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
    EXPECT_FALSE(processor->ProcessObject(inner));
    EXPECT_TRUE(processor->TypedClone(nullptr, KNyxObject::eCloneCopy));
    EXPECT_TRUE(mManager->FindClass("KNyxProcessorShaderDependency").GetParent() == KNyxProcessor::ClassId);
}

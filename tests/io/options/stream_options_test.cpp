/*
 * Checks the option objects passed to readers and writers: setting options by name, copying,
 * resetting, and what copies share. The first test works largely on properties added by Make; the
 * others use concrete kinds that carry takes, a document info, a scene or a time mode. What is
 * shared must last until the last options object holding it is reset or destroyed, which the tests
 * follow with a weak pointer and a counter.
 */
#include "nyxfilesdk/io/options/stream_options.h"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

class StreamOptions : public ManagerTest
{
protected:
    template <class T>
    T* Make()
    {
        T* options = T::Create(mManager, "");
        KNyxProperty::Create(options, "Switch", DTBool);
        KNyxProperty::Create(options, "Count", DTInteger).Set(5);
        return options;
    }
    /// "true 5"
    KString Describe(KNyxStreamOptions* options)
    {
        return options->GetOption("Switch").Get<KString>() + " " + options->GetOption("Count").Get<KString>();
    }
};

// Counts the calls instead of freeing anything, so scenes can live on the stack.
struct Scene : KNyxAsfSceneInterface
{
    void Destroy() override { ++mDestroyCount; }
    int mDestroyCount = 0;
};

} // namespace

TEST_F(StreamOptions, AreFoundSetAndResetByName)
{
    auto* plain = Make<KNyxStreamOptions>();
    EXPECT_FALSE(plain->GetOption("switch").IsValid());
    auto* native = Make<KNyxStreamOptionsNyxWriter>();
    // What Reset does depends on the kind: the native writer gets true and 0, the plain options
    // false and 0, and the DXF reader keeps what it had.
    native->Reset();
    EXPECT_EQ(Describe(native), "true 0");
    EXPECT_TRUE(plain->SetOption(native->GetOption("Switch")));
    EXPECT_FALSE(plain->SetOption(KNyxProperty::Create(native, "Other", DTBool)));
    EXPECT_EQ(Describe(plain), "true 5");
    plain->Reset();
    EXPECT_EQ(Describe(plain), "false 0");
    auto* dxf = Make<KNyxStreamOptionsDxfReader>();
    dxf->Reset();
    EXPECT_EQ(Describe(dxf), "false 5");

    // The native writer yields null for an instance clone. The plain options take their values
    // along into one, while their full copy has no properties.
    KNyxStreamOptions* instance = native->TypedClone();
    EXPECT_EQ(instance, nullptr);
    plain->GetOption("Count").Set(7);
    instance = plain->TypedClone();
    EXPECT_EQ(Describe(instance), "false 7");
    EXPECT_FALSE(plain->TypedClone(nullptr, KNyxObject::eCloneCopy)->GetFirstProperty().IsValid());

    auto* from = KNyxStreamOptionsMotionWriter::Create(mManager, "");
    auto* to = KNyxStreamOptionsMotionReader::Create(mManager, "");
    from->GetOption("UNUSED SEGMENTS").Set(true);
    from->GetOption("TAKE NAME").Set(KString("run"));
    // Copying goes option by option and ends at the first that the target lacks. UNUSED SEGMENTS
    // comes before that one and is copied; TAKE NAME comes after it and isn't, so a failed copy
    // leaves the target changed in part.
    EXPECT_FALSE(to->CopyFrom(from)) << "the fifth option is another one";
    EXPECT_TRUE(to->GetOption("UNUSED SEGMENTS").Get<bool>());
    EXPECT_TRUE(to->GetOption("TAKE NAME").Get<KString>().IsEmpty());
    EXPECT_TRUE(KNyxStreamOptionsMotionWriter::Create(mManager, "")->CopyFrom(from));
}

TEST_F(StreamOptions, ShareTheTakesOfAFile)
{
    auto* options = KNyxStreamOptionsQELDataReader::Create(mManager, "file");
    KNyxTakeInfo take;
    take.mName = "Run";
    options->AddTakeInfo(take);
    KNyxWeakPointer<KNyxDocumentInfo> info = KNyxDocumentInfo::Create(mManager, "");
    options->SetDocumentInfo(info);
    options->SetCachePath("cache");

    // The copy is a Nyx reader, not another of the class cloned, and points to the same take.
    KNyxObject* clone = options->Clone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_EQ(clone->GetClassId(), KNyxStreamOptionsNyxReader::ClassId);
    auto* copy = KNyxCast<KNyxStreamOptionsNyxReader>(clone);
    EXPECT_EQ(copy->GetTakeInfo(0), options->GetTakeInfo(0));
    options->Reset();
    EXPECT_TRUE(options->GetTakeInfoCount() == 0 && !options->GetTakeInfo(0) && !options->GetDocumentInfo());
    EXPECT_EQ(copy->GetTakeInfo(0)->mName, "Run");
    EXPECT_EQ(copy->GetDocumentInfo(), info);
    // options let go in Reset, so copy is the last to hold the info and ends it; the weak pointer
    // turns null.
    copy->Destroy();
    EXPECT_EQ(info, nullptr);

    options->SetDocumentInfo(KNyxDocumentInfo::Create(mManager, "")); // ends with the manager, in any order
}

TEST_F(StreamOptions, KeepTheRateOfAMotion)
{
    auto* options = KNyxStreamOptionsMotionReader::Create(mManager, "");
    EXPECT_EQ(options->GetFrameRate(), KTime::GetFrameRate(KTime::GetGlobalTimeMode()));
    // A mode other than the default decides the rate, so 12 gives way to 50. With the default mode
    // the rate looks for its mode: 24 finds one, 7 finds none and is kept, and 0 becomes 30. The
    // period is the ticks of a second divided by the rate, but 0 for -7.
    const struct
    {
        KTime::ETimeMode mode;
        double frameRate;
        KTime::ETimeMode modeAfter;
        double frameRateAfter;
        KTime period;
    } cases[] = {
        {KTime::eFrames50, 12, KTime::eFrames50, 50, KTime::kTicksPerSecond / 50},
        {KTime::eDefaultMode, 24, KTime::eFrames24, 24, KTime::kTicksPerSecond / 24},
        {KTime::eDefaultMode, 7, KTime::eDefaultMode, 7, KTime::kTicksPerSecond / 7},
        {KTime::eDefaultMode, -7, KTime::eDefaultMode, -7, 0},
        {KTime::eDefaultMode, 0, KTime::eFrames30, 30, KTime::kTicksPerSecond / 30},
    };
    for (const auto& row : cases) {
        options->SetTimeMode(row.mode, row.frameRate);
        EXPECT_EQ(options->GetTimeMode(), row.modeAfter) << row.frameRate;
        EXPECT_EQ(options->GetFrameRate(), row.frameRateAfter);
        EXPECT_EQ(options->GetFramePeriod(), row.period) << row.frameRate;
    }
}

TEST_F(StreamOptions, EndASceneThatTheyOwn)
{
    Scene owned, lent;
    auto* options = KNyxStreamOptionsMotionWriter::Create(mManager, "");
    options->SetASFScene(&lent, false);
    options->Reset();
    EXPECT_TRUE(!options->GetASFScene() && lent.mDestroyCount == 0);

    options->SetASFScene(&owned, true);
    auto* copy = options->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_EQ(copy->GetASFScene(), &owned);
    // Ownership is shared with the copy, so the scene ends with the last holder, exactly once.
    options->Reset();
    EXPECT_EQ(owned.mDestroyCount, 0);
    copy->Destroy();
    EXPECT_EQ(owned.mDestroyCount, 1);
    options->SetASFScene(nullptr, true);
}

TEST_F(StreamOptions, OfTheColladaWriterCarryTheirTimeMode)
{
    auto* options = KNyxStreamOptionsColladaWriter::Create(mManager, "");
    EXPECT_EQ(KTime::GetFrameRate(options->mTimeMode), 30);
    // 24 differs from the default 30, so the copy can't pass by starting with its own default.
    options->mTimeMode = KTime::ConvertFrameRateToTimeMode(24, 0.001);
    auto* copy = options->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_EQ(KTime::GetFrameRate(copy->mTimeMode), 24);
    copy->Reset();
    EXPECT_EQ(KTime::GetFrameRate(copy->mTimeMode), 30);
}

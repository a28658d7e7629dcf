// The rules by which motion goes, in the way people meet them: open, edit, save, open again.

#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/whole_scene.h"

#include <gmock/gmock.h>

#include <functional>
#include <random>

namespace
{

using KVector = nyxVectorTemplate3<double>;
using KProperty = KVectorProperty KNyxNode::*;

// The tests loop over these three themselves, so a round trip can start in one format and go on in
// another.
constexpr int kBinary5 = kNyx5Formats[0], kBinary6 = kNyx6Formats[0], kBinary7 = kNyx7Formats[0];
constexpr KTime kSecond = KTime::kTicksPerSecond;

// The helpers work on the fixture's mScene, mFormat and mPath. Saving and opening leaves mScene as
// it is and returns the opened scene, so a test has to assign the result if later steps should
// build on it, or keep both to compare them.
class Clips : public Nyx7Test
{
protected:
    KNyxNode* AddNode(const char* name)
    {
        KNyxNode* node = KNyxNode::Create(mScene, name);
        mScene->GetRootNode()->AddChild(node);
        return node;
    }

    // Stacks are fetched by index until there is none, and each gives its name to a take. Tests
    // also call this on scenes that already have their takes, and keys and edits have to survive
    // that.
    static void MakeTakes(KNyxScene& scene)
    {
        for (int i = 0; const auto* stack = scene.GetSrcObject<KNyxAnimStack>(i); ++i)
            scene.CreateTake(stack->GetName());
    }

    /// Saves the scene and opens the file, with takes for its stacks.
    KNyxScene* SaveAndOpen(int format)
    {
        mFormat = format;
        KNyxScene* scene = ThereAndBack();
        // Only a scene opened from this format gets its takes made here; from the others it is
        // used just as it was opened.
        if (format == kBinary7)
            MakeTakes(*scene);
        return scene;
    }

    // The value is read through the current take, so this switches the scene to the given take and
    // leaves it there. A caller that goes on to edit or save has to choose its take again if that
    // matters.
    static double GetX(KNyxScene& scene, const char* node, const char* take, KTime time = 0)
    {
        scene.SetCurrentTake(take);
        return scene.FindNodeByName(node)->GetLocalTFromCurrentTake(time)[0];
    }

    // Keys are one second apart from zero on, so {5, 7} means 5 at zero and 7 at one second. Tests
    // that read at kSecond therefore expect the second value of the list.
    static void AddKeys(KFCurve& curve, std::initializer_list<float> values)
    {
        for (KTime time; const float value : values) {
            curve.KeyAppendFast(time, value);
            time += kSecond;
        }
    }
};

} // namespace

// One parameter is enough, since the tests pick the format of a save by themselves.
INSTANTIATE_TEST_SUITE_P(Once, Clips, testing::Values(kBinary7));

// Random edits are made to two nodes, and at random steps the scene is saved, opened and compared
// with the one in memory. A failure names its seed and step.
TEST_P(Clips, AreInFilesAsTheOpenSceneShowsThem)
{
    constexpr const char *kNodes[] = {"ball", "box"}, *kClips[] = {"walk", "run", ""},
                         *kAxes[] = {"X", "Y", "Z"};
    // Reads 96 numbers in a fixed order: two clips, two nodes, four times from zero to 1.5
    // seconds, translation and rotation, three axes each. The last time lies after the latest
    // possible key at one second, so what follows a curve's end is compared too.
    auto describe = [&](KNyxScene& scene) {
        // Reading needs SetCurrentTake, while later edits depend on the take that is current, so
        // it is remembered here and put back at the end.
        const KString current = scene.GetCurrentTakeName();
        std::vector<double> values;
        for (const char* clip : {"walk", "run"}) {
            scene.SetCurrentTake(clip);
            for (const char* name : kNodes) {
                for (KTime time; time < kSecond * 2; time += kSecond / 2) {
                    KNyxNode* node = scene.FindNodeByName(name);
                    for (const KNyxVector4& v :
                         {node->GetLocalTFromCurrentTake(time), node->GetLocalRFromCurrentTake(time)})
                        values.insert(values.end(), {v[0], v[1], v[2]});
                }
            }
        }
        scene.SetCurrentTake(current);
        return values;
    };
    for (unsigned seed = 0; seed < 10; ++seed) {
        // The generator's sequence is laid down by the standard, and each draw is a full
        // expression of its own, so a seed always leads to the same steps. One more or one less
        // draw changes every step after it.
        std::mt19937 random(seed);
        mScene = KNyxScene::Create(mManager, "");
        for (const char* name : kNodes)
            AddNode(name);
        for (int step = 0; step < 50; ++step) {
            KNyxNode* node = mScene->FindNodeByName(kNodes[random() % 2]);
            KVectorProperty& property = random() % 2 ? node->LclTranslation : node->LclRotation;
            // The remainder of 2 leaves out the empty name, so channels are made only in walk and
            // run. The empty name can only become the current take.
            const char *clip = kClips[random() % 2], *axis = kAxes[random() % 3];
            const int action = int(random() % 8), value = int(random() % 9);
            if (action == 0) {
                mScene->SetCurrentTake(kClips[random() % 3]);
            } else if (action < 3) {
                property.Set(KVector(value, 1, value * 2));
            } else if (action == 3) {
                // Makes a channel without adding a key to it, a state that has to survive a save
                // like any other.
                property.GetKFCurveNode(true, clip);
            } else if (action < 6) {
                // This comes first because it makes the channel; the curve on the next line is
                // used without a check for null.
                property.GetKFCurveNode(true, clip);
                KFCurve& curve = *property.GetKFCurve(axis, clip);
                // Times are zero or one second, so later steps often meet a key that is already
                // there. KeyAdd gives the index at which the value is then set.
                curve.KeySetValue(curve.KeyAdd(kSecond * int(random() % 2)), float(value));
            } else if (KFCurve* curve = property.GetKFCurve(axis, clip); curve && action == 6) {
                curve->KeyClear();
            } else if (action == 7) {
                // An action of 6 without a curve gets past the branch above and does nothing,
                // since only 7 leads here.
                KNyxScene* scene = SaveAndOpen(random() % 2 ? kBinary6 : kBinary7);
                ASSERT_THAT(describe(*scene),
                            testing::Pointwise(testing::DoubleNear(1e-4), describe(*mScene)))
                    << "seed " << seed << ", step " << step;
                // Going on with the opened scene puts new edits on top of loaded motion. Going on
                // with the saved one shows that saving did not change it.
                mScene = random() % 2 ? scene : mScene;
            }
        }
    }
}

// Empties one of the curves that came from a file in several ways, then checks that its keys do
// not come back from the layers, neither when takes are made again nor in a saved file. The motion
// of the other clip and the other node has to stay.
TEST_P(Clips, KeepRemovedKeysAway)
{
    const std::function<void(KFCurve&)> waysToRemove[] = {
        [](KFCurve& curve) { curve.KeyClear(); },
        [](KFCurve& curve) { curve.Delete(0, curve.KeyGetCount() - 1); },
        [](KFCurve& curve) {
            // KeyRemove fails once no key is left, which ends the loop.
            while (curve.KeyRemove(0)) {
            }
        },
        [](KFCurve& curve) {
            KFCurveFilterConstantKeyReducer reducer;
            // Otherwise the two outer keys would stay, and the count of zero expected below would
            // not be reached. The tolerance of 1000 is far above the differences between the
            // values, which run from 5 to 7.
            reducer.SetKeepFirstAndLastKeys(false);
            reducer.SetValueTolerance(1000);
            reducer.Apply(curve);
        },
        [](KFCurve& curve) { curve.CopyFrom(KFCurve()); },
    };
    for (int layerCount : {1, 2}) {
        mScene = KNyxScene::Create(mManager, "");
        KNyxNode* nodes[] = {AddNode("ball"), AddNode("box")};
        for (const char* clip : {"walk", "run"}) {
            // The motion is built from stacks and layers rather than takes, with the same five
            // keys in each layer.
            auto* stack = KNyxAnimStack::Create(mScene, clip);
            for (int i = 0; i < layerCount; ++i) {
                auto* layer = KNyxAnimLayer::Create(stack, "");
                for (KNyxNode* node : nodes)
                    AddKeys(
                        node->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X", true)->GetKFCurve(),
                        {5, 6, 7, 7, 6});
            }
        }
        mFormat = kBinary7;
        mPath = mFolder / "scene.nyx";
        Export(mScene);
        for (int way = 0; way < int(std::size(waysToRemove)); ++way) {
            for (const bool isSet : {false, true}) {
                SCOPED_TRACE(testing::Message() << layerCount << " layers, way " << way << ", " << isSet);
                // The round before left the path at edited.nyx, so it is set back to open the
                // unedited scene again.
                mPath = mFolder / "scene.nyx";
                mScene = Import();
                MakeTakes(*mScene);
                mScene->SetCurrentTake("walk");
                KNyxNode* ball = mScene->FindNodeByName("ball");
                KFCurve& curve = *ball->LclTranslation.GetKFCurve("X");
                waysToRemove[way](curve);
                // Making the takes once more must not fill the emptied curve again, which the
                // count right after it checks.
                MakeTakes(*mScene);
                ASSERT_EQ(curve.KeyGetCount(), 0);
                if (isSet)
                    ball->LclTranslation.Set({3, 0, 0});
                // From here on ball and curve belong to the scene that was copied, so the checks
                // below look nodes up by name in mScene.
                if (way == 0) // copies know it too
                    mScene = KNyxCast<KNyxScene>(KCloneNyxObject(mScene, nullptr,
                                                                 KNyxCloneManager::sConnectToClone, 0,
                                                                 KNyxObject::eCloneCopy, {}, 255));
                mPath = mFolder / "edited.nyx";
                for (int format : {kBinary7, kBinary6}) {
                    KNyxScene* scene = SaveAndOpen(format);
                    for (KTime time : {KTime(0), kSecond * 2}) {
                        EXPECT_EQ(GetX(*scene, "ball", "walk", time), GetX(*mScene, "ball", "walk", time));
                        // The keys hold 5 at zero and 7 at two seconds. With two layers that both
                        // hold 7, the clip still has to show 7 and not 14.
                        EXPECT_EQ(GetX(*scene, "ball", "run", time), time == 0 ? 5 : 7);
                        EXPECT_EQ(GetX(*scene, "box", "walk", time), time == 0 ? 5 : 7);
                    }
                    if (format != kBinary7)
                        continue;
                    int keptCount = 0; // three of four curves in each layer
                    // Every curve was given five keys, so this counts the untouched ones: 3 of 4
                    // with one layer, 6 of 8 with two.
                    for (int i = 0; const auto* kept = scene->GetSrcObject<KNyxAnimCurveKFCurve>(i); ++i)
                        keptCount += kept->KeyGetCount() == 5;
                    EXPECT_EQ(keptCount, 3 * layerCount);
                }
            }
        }
    }
}

// Asking each node for its channels in a freshly opened scene must not hide the motion that is
// stored in the stacks. Setting a value keeps the keys as well, while keys added to a channel
// count from then on.
TEST_P(Clips, GoOnWhenAProgramLooksForChannels)
{
    for (const char* name : {"ball", "box"}) {
        KNyxNode* node = AddNode(name);
        AddKeys(*node->LclTranslation.GetKFCurveNode(true, "walk")->Get(0)->FCurveGet(), {5, 7});
        AddKeys(*node->LclTranslation.GetKFCurveNode(true, "run")->Get(0)->FCurveGet(), {8, 9});
    }
    mScene = ThereAndBack(); // with stacks alone
    for (const char* clip : {"walk", "run"}) {
        mScene->SetCurrentTake(clip);
        for (int i = 0; KNyxNode* node = mScene->GetNode(i); ++i)
            node->LclTranslation.GetKFCurveNode(true);
    }
    // The loop above ended with run as the current take, so the value is set there. The keys of
    // ball still win in both clips: 7 and 9 at one second.
    mScene->FindNodeByName("ball")->LclTranslation.Set({2, 0, 0});
    KFCurve& moved = *mScene->FindNodeByName("box")->LclTranslation.GetKFCurve("X", "run");
    AddKeys(moved, {1, 3});
    for (int format : {kBinary7, kBinary6}) {
        KNyxScene* scene = SaveAndOpen(format);
        MakeTakes(*mScene); // in the second round, it shows the same itself
        EXPECT_EQ(GetX(*scene, "ball", "walk", kSecond), 7) << format;
        EXPECT_EQ(GetX(*scene, "ball", "run", kSecond), 9) << format;
        EXPECT_EQ(GetX(*scene, "box", "walk", kSecond), 7) << format;
        EXPECT_EQ(GetX(*scene, "box", "run", kSecond), 3) << format;
    }
}

// Removing a take has to remove its stack's motion from later files, and a new take of that name
// starts empty.
TEST_P(Clips, EndWithTheirTake)
{
    KNyxNode* ball = AddNode("ball");
    for (const char* clip : {"walk", "run"})
        AddKeys(*ball->LclTranslation.GetKFCurveNode(true, clip)->Get(0)->FCurveGet(), {5, 7});
    mScene = SaveAndOpen(kBinary7);
    EXPECT_TRUE(mScene->RemoveTake("walk"));
    for (int format : {kBinary6, kBinary7}) {
        KNyxScene* scene = SaveAndOpen(format);
        EXPECT_EQ(scene->FindNodeByName("ball")->FindTakeNode("walk"), nullptr) << format;
        // Only the X curve of run is left, as Y and Z never got keys.
        EXPECT_EQ(scene->GetSrcObjectCount<KNyxAnimCurve>(), 1) << format;
        EXPECT_EQ(GetX(*scene, "ball", "run", kSecond), 7) << format;
    }
    EXPECT_TRUE(mScene->CreateTake("walk"));
    // The removed take had 7 at this time, so 0 shows that nothing of it came back.
    EXPECT_EQ(GetX(*mScene, "ball", "walk", kSecond), 0);
}

TEST_P(Clips, KeepTheirKeysWhenTakesAreMadeAgain)
{
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    mScene = SaveAndOpen(kBinary7);
    // SaveAndOpen has already made the takes once, so the call after this is the second one, and
    // it must change nothing.
    const KDescription before = Describe(*mScene);
    MakeTakes(*mScene);
    EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");
}

// Every clip has an empty translation channel and a keyed X rotation. A position set while one
// take is current, or none, has to show in all clips, in memory and in the saved files.
TEST_P(Clips, ShowACharacterWhereItWasMovedTo)
{
    constexpr const char* kClips[] = {"walk", "run", "jump"};
    KNyxNode* hero = AddNode("hero");
    for (const char* clip : kClips) {
        for (KProperty property : {&KNyxNode::LclTranslation, &KNyxNode::LclRotation, &KNyxNode::LclScaling})
            (hero->*property).GetKFCurveNode(true, clip);
        AddKeys(*hero->LclRotation.GetKFCurve("X", clip), {0, 90});
    }
    KNyxScene* const original = mScene;
    for (const char* current : {"", "walk", "run", "jump"}) {
        for (int source : {kBinary6, kBinary7}) {
            // Each of the eight combinations starts from the same unedited scene, as SaveAndOpen
            // saves whatever mScene points to.
            mScene = original;
            mScene = SaveAndOpen(source);
            mScene->SetCurrentTake(current);
            hero = mScene->FindNodeByName("hero");
            hero->LclTranslation.Set({50, 0, 0});
            hero->LclRotation.Set({0, 30, 0});
            // X follows the keys, 90 at one second, although Set gave it 0. With the empty take
            // there are no keys, so the set 0 shows. Y has no keys and takes the 30 either way.
            EXPECT_EQ(hero->GetLocalRFromCurrentTake(kSecond), KNyxVector4(*current ? 90 : 0, 30, 0));
            for (int format : {kBinary6, kBinary7}) {
                KNyxScene* scene = SaveAndOpen(format);
                for (const char* clip : kClips) {
                    EXPECT_EQ(GetX(*mScene, "hero", clip), 50) << current << clip << source;
                    EXPECT_EQ(GetX(*scene, "hero", clip), 50) << current << clip << source << format;
                }
            }
        }
    }
}

// Here a node has no keys, only a different fixed value in each clip, and these must not run
// together. The 0 of closed has to stay as distinct as the 9 and the 2.
TEST_P(Clips, KeepAGateOpenOrClosed)
{
    KNyxNode* gate = AddNode("gate");
    // The motion of another node begins later.
    AddKeys(*AddNode("ball")->LclTranslation.GetKFCurveNode(true, "open")->Get(0)->FCurveGet(), {1, 2});
    for (auto [clip, x] : {std::pair("open", 9), {"closed", 0}, {"ajar", 2}}) {
        mScene->SetCurrentTake(clip);
        // Without a clip name the channel belongs to the current take, so the take is chosen first
        // and the value set last.
        gate->LclTranslation.GetKFCurveNode(true);
        gate->LclTranslation.Set({double(x), 0, 0});
    }
    // Each round saves what the last one opened, so losses would add up. The order covers all six
    // changes from one of the three formats to another.
    for (int format : {kBinary6, kBinary7, kBinary6, kBinary5, kBinary7, kBinary5, kBinary6}) {
        mScene = SaveAndOpen(format);
        for (auto [clip, x] : {std::pair("open", 9), {"closed", 0}, {"ajar", 2}})
            EXPECT_EQ(GetX(*mScene, "gate", clip), x) << clip << format;
    }
}

TEST_P(Clips, KeepTheShapeOfTheirCurves)
{
    // This reference stays tied to the first scene, which is kept, so every later copy is compared
    // with the same curve.
    KFCurve& curve = *AddNode("ball")->LclTranslation.GetKFCurveNode(true, "walk")->Get(0)->FCurveGet();
    AddKeys(curve, {1, 9, 2, 7, 3, 8});
    curve.KeySetTangeantMode(1, eTangentUserBreak);
    // The key at one second arrives with slope 5 and leaves with slope -20, so a file that keeps
    // one slope per key would fail.
    curve.KeySetLeftDerivative(1, 5);
    curve.KeySetRightDerivative(1, -20);
    // Interpolation belongs to the key that starts a segment: two to three seconds is a straight
    // line, three to four seconds holds its value.
    curve.KeySetInterpolation(2, eInterpolationLinear);
    curve.KeySetInterpolation(3, eInterpolationConstant);
    curve.KeySetConstantMode(3, 0);
    curve.SetPreExtrapolation(eExtrapolationMirrorRepetition);
    curve.SetPreExtrapolationCount(2);
    curve.SetPostExtrapolation(eExtrapolationKeepSlope);
    curve.SetPostExtrapolationCount(kExtrapolationWithoutEnd);
    KNyxScene* original = mScene;
    for (int first : {kBinary5, kBinary6, kBinary7}) {
        mScene = original;
        for (int format : {first, kBinary6, kBinary7, kBinary5}) {
            mScene = SaveAndOpen(format);
            const KFCurve* copy = mScene->FindNodeByName("ball")->LclTranslation.GetKFCurve("X", "walk");
            ASSERT_TRUE(copy && copy->KeyGetCount() == curve.KeyGetCount()) << first << format;
            for (int i = 0; i < curve.KeyGetCount(); ++i)
                EXPECT_EQ(copy->KeyGetTime(i), curve.KeyGetTime(i));
            // The keys span zero to five seconds. Starting at -8 reaches into the second mirrored
            // repetition, ending near 9 follows the slope past the last key, and steps of a
            // seventh of a second fall mostly between keys.
            for (KTime time = kSecond * -8; time < kSecond * 9; time += kSecond / 7)
                ASSERT_NEAR(copy->Evaluate(time), curve.Evaluate(time), 1e-4) << first << format;
        }
    }
}

// Time spans can be set on the stack or on the take, and the last call has to win in the file,
// whichever way it went.
TEST_P(Clips, AreAsLongAsTheyWereTrimmedTo)
{
    AddKeys(*AddNode("ball")->LclTranslation.GetKFCurveNode(true, "walk")->Get(0)->FCurveGet(), {1, 2});
    mScene = ThereAndBack(); // with a stack that tells its length
    KNyxScene* const original = mScene;
    for (int source : {kBinary6, kBinary7}) {
        for (const char* calls : {"S", "T", "ST", "TS"}) { // by the stack, by the take
            SCOPED_TRACE(testing::Message() << calls << source);
            mScene = original;
            mScene = SaveAndOpen(source);
            auto* stack = mScene->GetSrcObject<KNyxAnimStack>();
            stack->Description.Set("its own");
            KNyxTakeInfo info;
            info.mName = "walk";
            info.mDescription = "of the take";
            for (const char call : std::string_view(calls)) {
                // Each call moves the stop on by 5, so the spans of the first and second call
                // differ. The reference span starts at 1 rather than 0, which shows if the two
                // spans were swapped.
                info.mLocalTimeSpan = {0, info.mLocalTimeSpan.GetStop() + 5};
                info.mReferenceTimeSpan = {1, info.mLocalTimeSpan.GetStop()};
                if (call == 'T') {
                    EXPECT_TRUE(mScene->SetTakeInfo(info));
                    continue;
                }
                stack->SetLocalTimeSpan(info.mLocalTimeSpan);
                stack->SetReferenceTimeSpan(info.mReferenceTimeSpan);
            }
            // A copy has the same name at first.
            KNyxObjectPtr<KNyxAnimStack>(stack->TypedClone(mScene, KNyxObject::eCloneCopy))
                ->SetLocalTimeSpan({7, 8});
            // The span {7, 8} of the copy must not turn up in the files, which are expected to
            // hold one take with the span of the last call.
            for (int format : {kBinary5, kBinary6, kBinary7}) {
                mFormat = format;
                Export(mScene);
                const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
                ASSERT_TRUE(importer->Initialize(mPath.c_str()) && importer->GetTakeCount() == 1);
                EXPECT_EQ(importer->GetTakeInfo(0)->mLocalTimeSpan, info.mLocalTimeSpan) << format;
                EXPECT_EQ(importer->GetTakeInfo(0)->mReferenceTimeSpan, info.mReferenceTimeSpan) << format;
                const auto* copy = Import()->GetSrcObject<KNyxAnimStack>();
                if (!copy && format == kBinary5) // which has no stacks
                    continue;
                EXPECT_EQ(copy->GetLocalTimeSpan(), info.mLocalTimeSpan) << format;
                EXPECT_EQ(copy->GetReferenceTimeSpan(), info.mReferenceTimeSpan) << format;
                // The stack and the take were given different descriptions. The stack's text is
                // demanded from the other formats only.
                EXPECT_TRUE(copy->Description.Get() == "its own" || format == kBinary7);
            }
        }
    }
}

// Both instances have translation channels without keys in each clip. The follower has no value of
// its own and shows the original's, while free keeps its 4 wherever the original goes.
TEST_P(Clips, ShowInstancesAsTheirOriginalIs)
{
    KNyxNode* original = AddNode("original");
    constexpr const char* kClips[] = {"walk", "run"};
    for (const char* name : {"follower", "free"}) {
        KNyxNode* instance = original->TypedClone(mScene, KNyxObject::eCloneInstance);
        instance->SetName(name);
        mScene->GetRootNode()->AddChild(instance);
        if (std::string_view(name) == "free")
            instance->LclTranslation.Set({4, 0, 0});
        for (const char* clip : kClips) {
            instance->LclTranslation.GetKFCurveNode(true, clip);
            AddKeys(*instance->LclRotation.GetKFCurveNode(true, clip)->Get(0)->FCurveGet(), {0, 90});
        }
    }
    original->CreateTakeNode("walk"); // which needs no channel
    mScene->SetCurrentTake("walk");
    // The second value checks that going back to 0 reaches the follower too, instead of leaving it
    // at 7.
    for (double x : {7, 0}) {
        original->LclTranslation.Set({x, 0, 0});
        EXPECT_EQ(GetX(*mScene, "follower", "walk"), x);
    }
    for (int format : {kBinary6, kBinary7}) {
        mScene = SaveAndOpen(format);
        for (const char* current : kClips) {
            // GetX leaves the last clip it read as the current take, so it is chosen again before
            // each change.
            mScene->SetCurrentTake(current);
            // Comparing pointers works because current comes from this very array. Walk gives 30
            // and run 60, so a value left over from the other round is noticed.
            const double x = current == kClips[0] ? 30 : 60;
            mScene->FindNodeByName("original")->LclTranslation.Set({x, 0, 0});
            for (const char* clip : kClips) {
                EXPECT_EQ(GetX(*mScene, "follower", clip), x) << current << clip << format;
                EXPECT_EQ(GetX(*mScene, "free", clip), 4) << current << clip << format;
            }
        }
        // The next format is saved from this scene, so the original goes back to 0 and the
        // follower has to take up the new values after opening.
        mScene->FindNodeByName("original")->LclTranslation.Set({0, 0, 0});
    }
}

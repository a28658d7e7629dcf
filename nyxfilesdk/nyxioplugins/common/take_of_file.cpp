#include "nyxfilesdk/nyxioplugins/common/take_of_file.h"

#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

static constexpr const char* kTakeName = "Take 001";

KTakeOfFile::KTakeOfFile(KNyxScene& scene)
    : mScene(scene), mHadContent(scene.GetRootNode() && scene.GetRootNode()->GetChildCount() > 0),
      mIsShown(!mHadContent), mFormerName(scene.GetCurrentTakeName())
{
    for (int i = 0; auto* object = mHadContent ? scene.GetSrcObject<KNyxTakeNodeContainer>(i) : nullptr;
         ++i) {
        if (const int take = object->GetCurrentTakeNodeIndex(); take != 0)
            mFormerTakes.emplace_back(object, take);
    }
    scene.SetCurrentTake(kTakeName);
}

KTakeOfFile::~KTakeOfFile()
{
    if (mIsShown)
        return;
    mScene.SetCurrentTake(mFormerName);
    for (const auto& [object, take] : mFormerTakes) { // some may have been set to other takes
        if (object)
            object->SetCurrentTakeNode(take);
    }
}

void KTakeOfFile::SetTimes(const std::optional<KTimeSpan>& motion, const KTimeSpan& ofStillScene)
{
    if (mHadContent && !motion)
        return;
    mIsShown = true;
    KNyxTakeInfo take;
    take.mName = kTakeName;
    take.mLocalTimeSpan = take.mReferenceTimeSpan = motion.value_or(ofStillScene);
    if (mHadContent)
        LengthenClip(mScene, take);
    if (mHadContent && mScene.GetTakeInfo(kTakeName))
        return;
    // A scene from a file of version 7 has its own motion in a stack.
    if (const auto* stack = KNyxCast<KNyxAnimStack>(mScene.FindSrcObject(KNyxAnimStack::ClassId, kTakeName)))
        take = DescribeStack(*stack);
    mScene.SetTakeInfo(take);
}

} // namespace nyxsdk_cm_infra

/*
 * Turns what a file format can't hold into warnings, all of which go through WarnOfLoss and are
 * emitted by the object concerned.
 */
#include "nyxfilesdk/nyxioplugins/common/losses.h"

#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/messages/log_message.h"

namespace nyxsdk_cm_infra
{

void WarnOfLoss(const KNyxObject& object, const char* reason)
{
    const KString name = object.GetNameWithNameSpacePrefix();
    object.EmitMessage(
        KNyxLogMsg::CreateWarningLogMsg("\"" + name + "\" won't come back whole from the file: " + reason));
}

void WarnOfLostProperties(const KNyxObject& object)
{
    // The first property with a value of its own settles it, so an object gets one warning however
    // many it has.
    if (object.GetPropertyHandle().GetPage()->GetNextWithOwnValue(0) != -1)
        WarnOfLoss(object, "files of its version don't hold its properties");
}

void WarnOfIncompleteStacks(const KStacksAsTakes& takes)
{
    // Each stack is named in a warning of its own.
    for (const KNyxAnimStack* stack : takes.GetIncompleteStacks())
        WarnOfLoss(*stack, "its take holds only a part of the stack's keys");
}

} // namespace nyxsdk_cm_infra

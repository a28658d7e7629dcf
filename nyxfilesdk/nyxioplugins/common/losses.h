#pragma once

namespace nyxsdk_cm_infra
{

class KNyxObject;
class KStacksAsTakes;

/// Logs that the object does not come back from the file, or not all of it, and why.
void WarnOfLoss(const KNyxObject& object, const char* reason);
/// Does so if any property has a value of its own. For files that have no place for them.
void WarnOfLostProperties(const KNyxObject& object);
/// For writers of takes: names each stack with keys that no take holds.
void WarnOfIncompleteStacks(const KStacksAsTakes& takes);

} // namespace nyxsdk_cm_infra

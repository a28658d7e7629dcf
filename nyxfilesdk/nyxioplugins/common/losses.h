#pragma once

namespace nyxsdk_cm_infra
{

class KNyxObject;
class KStackTakes;

/// Logs that the object does not come back from the file, or not all of it, and why.
void WarnOfLoss(const KNyxObject& object, const char* reason);
/// Does so if the object has properties of its own, for which the file has no place.
void WarnOfLostProperties(const KNyxObject& object);
/// For writers of takes: names each stack with keys that no take holds.
void WarnOfIncompleteStacks(const KStackTakes& takes);

} // namespace nyxsdk_cm_infra

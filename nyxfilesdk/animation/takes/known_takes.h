#pragma once

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxTakeNodeContainer;

/// For an object that has come to the document, or the copy of one: tells it what the former document knows
/// of the object's takes. Takes that the document has already stay as they are.
void BringTakeInfos(const KNyxTakeNodeContainer& object, const KNyxDocument& former, KNyxDocument& document);

} // namespace nyxsdk_cm_infra

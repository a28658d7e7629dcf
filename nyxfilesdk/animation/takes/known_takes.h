#pragma once

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxTakeInfo;
class KNyxTakeNodeContainer;
class KTimeSpan;

/// For an object that has come to the document, or the copy of one: tells it what the former document knows
/// of the object's takes. Of those that the document has already, it only lengthens the ones that get motion.
void BringTakeInfos(const KNyxTakeNodeContainer& object, const KNyxDocument& former, KNyxDocument& document);

/// What the document knows of its selected takes, in their order. The default take is none of them.
std::vector<KNyxTakeInfo> ListTakeInfos(const KNyxDocument& document);

// Motion that joins a take or a stack from another one of its name is to play to its end there.

/// (0, 0) stands for a span that nobody has set.
void Lengthen(KTimeSpan& span, const KTimeSpan& joining);
void Lengthen(KNyxTakeInfo& take, const KNyxTakeInfo& joining);

} // namespace nyxsdk_cm_infra

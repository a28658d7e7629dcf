#pragma once

#include "nyxfilesdk/animation/takes/take_info.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxAnimStack;
class KNyxDocument;
class KNyxTakeNodeContainer;

/// For an object that has come to the document, or the copy of one: brings the infos of the object's takes
/// along. A take that the document has already only gets longer, where the object moves in it.
void BringTakeInfos(const KNyxTakeNodeContainer& object, const KNyxDocument& former, KNyxDocument& document);

/// What the document knows of its selected takes, in their order. The default take is none of them.
std::vector<KNyxTakeInfo> ListTakeInfos(const KNyxDocument& document);

/// What the stack tells of itself.
KNyxTakeInfo DescribeStack(const KNyxAnimStack& stack);
/// What the document knows of a take counts for the stack of its name as well: its spans, description and
/// thumbnail, each as far as it is set.
KNyxTakeInfo DescribeStack(const KNyxAnimStack& stack, const KNyxDocument& document);
/// Changes only what differs.
void SetDescription(KNyxAnimStack& stack, const KNyxTakeInfo& info);

/// Stacks that are described otherwise for the time of a write. They get their own descriptions back.
class KDescribedStacks
{
public:
    ~KDescribedStacks();
    void Describe(KNyxAnimStack& stack, const KNyxTakeInfo& info);

private:
    std::vector<std::pair<KNyxWeakPointer<KNyxAnimStack>, KNyxTakeInfo>> mFormer;
};

/// (0, 0) stands for a span that nobody has set.
void Lengthen(KTimeSpan& span, const KTimeSpan& joining);
/// Motion that joins a clip of its name plays to its end there: the take, the stack or both grow to hold it.
/// A span that nobody has set stays so, which is as long as the keys.
void LengthenClip(KNyxDocument& document, const KNyxTakeInfo& joining);

} // namespace nyxsdk_cm_infra

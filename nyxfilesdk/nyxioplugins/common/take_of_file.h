#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <optional>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxScene;
class KNyxTakeNodeContainer;

/// For readers of formats without takes: while it lives, new keys go into "Take 001". Afterwards a scene that
/// had content before shows its former take, unless the file is animated.
class KTakeOfFile
{
public:
    explicit KTakeOfFile(KNyxScene& scene);
    KTakeOfFile(const KTakeOfFile&) = delete;
    KTakeOfFile& operator=(const KTakeOfFile&) = delete;
    ~KTakeOfFile();

    /// Whether the scene had nodes before the file was read. Then it also keeps all else that it had.
    bool HadContent() const { return mHadContent; }
    /// Once all is read, with the time span of the file's animation. A clip of the scene never gets shorter.
    void SetTimes(const std::optional<KTimeSpan>& motion, const KTimeSpan& ofStillScene);

private:
    KNyxScene& mScene;
    const bool mHadContent;
    bool mIsShown;
    const KString mFormerName;
    std::vector<std::pair<KNyxWeakPointer<KNyxTakeNodeContainer>, int>> mFormerTakes; // by object
};

} // namespace nyxsdk_cm_infra

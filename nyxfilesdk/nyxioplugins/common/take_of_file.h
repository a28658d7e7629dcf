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

/// For readers of formats without takes: as long as it lives, what gets keys moves in "Take 001". A scene to
/// which the file is added shows what it did before in the end, unless the file moves.
class KTakeOfFile
{
public:
    explicit KTakeOfFile(KNyxScene& scene);
    KTakeOfFile(const KTakeOfFile&) = delete;
    KTakeOfFile& operator=(const KTakeOfFile&) = delete;
    ~KTakeOfFile();

    /// Whether there were nodes before the file. The scene keeps all that it has beside them, too.
    bool HadContent() const { return mHadContent; }
    /// Once all is read, with the time in which the file moves. The scene's own motion stays as long as it
    /// is.
    void SetTimes(const std::optional<KTimeSpan>& motion, const KTimeSpan& ofStillScene);

private:
    KNyxScene& mScene;
    const bool mHadContent;
    bool mIsShown;
    const KString mFormerName;
    std::vector<std::pair<KNyxWeakPointer<KNyxTakeNodeContainer>, int>> mFormerTakes; // by object
};

} // namespace nyxsdk_cm_infra

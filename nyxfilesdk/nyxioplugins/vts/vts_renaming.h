#pragma once

#include "nyxfilesdk/base/text/name.h"

namespace nyxsdk_cm_infra
{

/// Makes names that are new and short enough for a VTS file: "Box", "Box1"; "ABCDEFGHIJ", "ABCDEFGHI1".
class NYXSDK_API KRenamingStrategyVTS : public KNumberRenamingStrategy
{
public:
    static constexpr int kNodeLimit = 10, kMaterialLimit = 15;

    /// Drops a prefix up to "::" and cuts the name. True when it got a number.
    bool RenameWithLimit(KString* name, int limit);
    /// With the limit of nodes.
    bool Rename(KName& name) override;
    void Clear() override { mLastNumbers.clear(); }
    KRenamingStrategy* Clone() override { return new KRenamingStrategyVTS; }

private:
    std::unordered_map<KString, int> mLastNumbers; // of all names given out
};

} // namespace nyxsdk_cm_infra

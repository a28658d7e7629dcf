#pragma once

#include "nyxfilesdk/scene/attributes/node_attribute.h"

namespace nyxsdk_cm_infra
{

/// Makes a node's children the levels of detail of one object. The thresholds are the distances at which the
/// display goes on to the next level.
class NYXSDK_API KNyxLodGroup : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxLodGroup, KNyxNodeAttribute)

public:
    enum EDisplayLevel : int { eDisplayByDistance, eDisplayAlways, eDisplayNever };

    KBoolProperty MinMaxDistance; // whether the next two hold
    KNumberProperty MinDistance, MaxDistance;
    KBoolProperty WorldSpace;
    KNyxProperty Thresholds, DisplayLevels; // hold Level0, Level1 and so on

    // All but the counts answer false when there is no such level.
    int GetNumThresholds() const;
    bool AddThreshold(const nyxDistance& threshold);
    bool SetThreshold(int index, const nyxDistance& threshold);
    bool GetThreshold(int index, nyxDistance& threshold) const;

    int GetNumDisplayLevels() const;
    bool AddDisplayLevel(EDisplayLevel level);
    bool SetDisplayLevel(int index, EDisplayLevel level);
    bool GetDisplayLevel(int index, EDisplayLevel& level) const;

    KNyxLodGroup& operator=(const KNyxLodGroup& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    EAttributeType GetAttributeType() const override { return eLodGroup; }
    KString GetTypeName() const override { return "LodGroup"; }
    KStringList GetTypeFlags() const override { return {"LodGroup"}; }

protected:
    bool ConstructProperties(bool forceSet) override;
};

} // namespace nyxsdk_cm_infra

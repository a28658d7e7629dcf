#pragma once

#include "nyxfilesdk/geometry/geometry.h"

namespace nyxsdk_cm_infra
{

/// A surface over a grid of control points, row after row in the U direction, with one of five bases for each
/// direction.
class NYXSDK_API KNyxPatch : public KNyxGeometry
{
    NYX_OBJECT_CLASS(KNyxPatch, KNyxGeometry)

public:
    enum EPatchType : int { eBezier, eBezierQuadric, eCardinal, eBSpline, eLinear };

    void InitControlPoints(int uCount, EPatchType uType, int vCount, EPatchType vType);
    using KNyxGeometry::InitControlPoints;
    /// Sets all but the control points back.
    void Reset() { mSettings = {}; }

    EPatchType GetPatchUType() const { return mSettings.uType; }
    EPatchType GetPatchVType() const { return mSettings.vType; }
    int GetUCount() const { return mSettings.uCount; }
    int GetVCount() const { return mSettings.vCount; }

    /// How many steps a mesh takes from one control point to the next.
    void SetStep(int uStep, int vStep);
    int GetUStep() const { return mSettings.uStep; }
    int GetVStep() const { return mSettings.vStep; }
    /// Whether the last control points lead on to the first ones.
    void SetClosed(bool u, bool v);
    bool GetUClosed() const { return mSettings.isUClosed; }
    bool GetVClosed() const { return mSettings.isVClosed; }
    // Only kept for files
    void SetUCapped(bool bottom, bool top);
    bool GetUCappedBottom() const { return mSettings.isUCappedBottom; }
    bool GetUCappedTop() const { return mSettings.isUCappedTop; }
    void SetVCapped(bool bottom, bool top);
    bool GetVCappedBottom() const { return mSettings.isVCappedBottom; }
    bool GetVCappedTop() const { return mSettings.isVCappedTop; }
    void SetSurfaceMode(ESurfaceMode mode) { mSettings.surfaceMode = mode; }
    ESurfaceMode GetSurfaceMode() const { return mSettings.surfaceMode; }

    EAttributeType GetAttributeType() const override { return ePatch; }
    KString GetTypeName() const override { return "Patch"; }
    KStringList GetTypeFlags() const override { return {}; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KNyxPatch& operator=(const KNyxPatch& other);
    /// Leaves out whether the patch is closed.
    bool ContentWriteTo(KNyxStream& stream) const override;
    bool ContentReadFrom(const KNyxStream& stream) override;

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    struct KSettings
    {
        EPatchType uType = eLinear;
        EPatchType vType = eLinear;
        int uCount = 0;
        int vCount = 0;
        int uStep = 0;
        int vStep = 0;
        bool isUClosed = false;
        bool isVClosed = false;
        bool isUCappedBottom = false;
        bool isUCappedTop = false;
        bool isVCappedBottom = false;
        bool isVCappedTop = false;
        ESurfaceMode surfaceMode = eDefaultSurfaceMode;
    };

    KSettings mSettings;
};

} // namespace nyxsdk_cm_infra

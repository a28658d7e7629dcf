/*
 * Translates between a node's limits and older terms, and derives limits from the present pose.
 * Bounds go through GetLimits, but a rotation's default and axis are kept on the limited node as
 * its pre- and post-rotation. UpdateAutomatic writes the present value as the default of each
 * limit that isn't active; for rotation it first finds where the bone ends and builds axes along
 * it. The axis length is kept in this object alone.
 */
#include "nyxfilesdk/scene/conversion/limits_utilities.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/math/transform.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"

namespace nyxsdk_cm_infra
{

namespace
{

constexpr auto kSource = KNyxNode::eSourceSet;

/// Null for a type outside the enumeration.
KNyxLimits* GetLimits(KNyxNodeLimits& limits, KNyxLimitsUtilities::ELimitType type)
{
    switch (type) {
    case KNyxLimitsUtilities::eT:
        return &limits.mTranslationLimits;
    case KNyxLimitsUtilities::eR:
        return &limits.mRotationLimits;
    case KNyxLimitsUtilities::eS:
        return &limits.mScalingLimits;
    }
    return nullptr;
}

/// What a node's bone may end in: its children of the same sort.
enum EJointSort { eNoAttribute, eMarker, eRootJoint, eOtherJoint, eOther, eSortCount };

// A skeleton root is a sort of its own, so its limbs don't count as children of the same sort.
EJointSort GetJointSort(const KNyxNode& node)
{
    if (const KNyxSkeleton* skeleton = node.GetSkeleton())
        return skeleton->GetSkeletonType() == KNyxSkeleton::eRoot ? eRootJoint : eOtherJoint;
    if (!node.GetNodeAttribute())
        return eNoAttribute;
    return node.GetMarker() ? eMarker : eOther;
}

KNyxVector4 GetAngles(const KgeRMatrix& matrix)
{
    KgeRVector angles(matrix);
    return {angles.x, angles.y, angles.z};
}

} // namespace

void KNyxLimitsUtilities::SetAuto(ELimitType type, bool on)
{
    if (type == eT)
        mLimits->SetTranslationLimitActive(!on);
    else if (type == eS)
        mLimits->SetScalingLimitActive(!on);
    else if (type == eR) {
        mLimits->SetRotationLimitActive(!on);
        if (!on)
            mLimits->GetLimitedNode()->SetUseRotationSpaceForLimitOnly(kSource, true);
    }
}

bool KNyxLimitsUtilities::GetAuto(ELimitType type) const
{
    switch (type) {
    case eT:
        return !mLimits->GetTranslationLimitActive();
    case eR:
        return !mLimits->GetRotationLimitActive();
    case eS:
        return !mLimits->GetScalingLimitActive();
    }
    return true;
}

void KNyxLimitsUtilities::SetEnable(ELimitType type, bool on)
{
    KNyxLimits* limits = GetLimits(*mLimits, type);
    // A type with only some bounds on counts as on, so switching it on keeps that partial set,
    // while switching it off clears every bound.
    if (!limits || limits->GetLimitSomethingActive() == on)
        return;
    limits->SetLimitMinActive(on, on, on);
    limits->SetLimitMaxActive(on, on, on);
}

bool KNyxLimitsUtilities::GetEnable(ELimitType type) const
{
    const KNyxLimits* limits = GetLimits(*mLimits, type);
    return limits && limits->GetLimitSomethingActive();
}

void KNyxLimitsUtilities::SetDefault(ELimitType type, const KNyxVector4& value)
{
    if (type == eR) {
        mLimits->GetLimitedNode()->SetPreRotation(kSource, value);
    } else {
        // Equal bounds leave a single value. GetDefault reads only the minimum, so bounds of 1 and
        // 3 that were set separately give 1.
        SetMin(type, value);
        SetMax(type, value);
    }
}

KNyxVector4 KNyxLimitsUtilities::GetDefault(ELimitType type) const
{
    return type == eR ? mLimits->GetLimitedNode()->GetPreRotation(kSource) : GetMin(type);
}

void KNyxLimitsUtilities::SetMin(ELimitType type, const KNyxVector4& min)
{
    if (KNyxLimits* limits = GetLimits(*mLimits, type))
        limits->SetLimitMin(min);
}

KNyxVector4 KNyxLimitsUtilities::GetMin(ELimitType type) const
{
    const KNyxLimits* limits = GetLimits(*mLimits, type);
    return limits ? limits->GetLimitMin() : KNyxVector4();
}

void KNyxLimitsUtilities::SetMax(ELimitType type, const KNyxVector4& max)
{
    if (KNyxLimits* limits = GetLimits(*mLimits, type))
        limits->SetLimitMax(max);
}

KNyxVector4 KNyxLimitsUtilities::GetMax(ELimitType type) const
{
    const KNyxLimits* limits = GetLimits(*mLimits, type);
    return limits ? limits->GetLimitMax() : KNyxVector4();
}

// The comparison keeps the node's present order: a node with an Euler order other than XYZ is left
// alone when asked for eEuler, where a plain set would reset it to XYZ.
void KNyxLimitsUtilities::SetRotationType(ERotationType type)
{
    // Every order but the spherical one is a kind of Euler angles.
    if (type != GetRotationType())
        mLimits->GetLimitedNode()->SetRotationOrder(kSource, type == eSpherical ? eSphericXYZ : eEulerXYZ);
}

KNyxLimitsUtilities::ERotationType KNyxLimitsUtilities::GetRotationType() const
{
    ERotationOrder order;
    mLimits->GetLimitedNode()->GetRotationOrder(kSource, order);
    return order == eSphericXYZ ? eSpherical : eEuler;
}

void KNyxLimitsUtilities::SetRotationClampType(ERotationClampType) {}

KNyxLimitsUtilities::ERotationClampType KNyxLimitsUtilities::GetRotationClampType() const
{
    return GetRotationType() == eSpherical ? eEllipsoid : eRectangular;
}

void KNyxLimitsUtilities::SetRotationAxis(const KNyxVector4& axis)
{
    mLimits->GetLimitedNode()->SetPostRotation(kSource, axis);
}

KNyxVector4 KNyxLimitsUtilities::GetRotationAxis() const
{
    return mLimits->GetLimitedNode()->GetPostRotation(kSource);
}

KNyxVector4 KNyxLimitsUtilities::GetEndSite(KNyxNode* node) const
{
    KNyxVector4 farthest(0, 0, 0);
    const KNyxGeometry* geometry = node->GetGeometry();
    if (!geometry)
        return farthest;
    // Used only for its lifetime: the content has to stay loaded while the points are read, so
    // this must stand before GetControlPoints and last to the end of the loop.
    const KLoadedContent content(*geometry);
    const KNyxVector4* points = geometry->GetControlPoints();
    for (int i = 0; points && i < geometry->GetControlPointsCount(); ++i) {
        if (points[i].SquareLength() > farthest.SquareLength())
            farthest = points[i];
    }
    return farthest;
}

KNyxVector4 KNyxLimitsUtilities::GetEndPointTranslation(KNyxNode* node) const
{
    // The farthest child of each sort and, as the last one, of all
    KNyxVector4 farthest[eSortCount + 1];
    for (int i = 0; i < node->GetChildCount(); ++i) {
        KNyxNode* child = node->GetChild(i);
        const KNyxVector4& t = child->GetLocalTFromDefaultTake();
        // Each child counts twice, for its own sort and for all. Take a limb with a child limb at
        // (3, 0, 0) and a mesh at (0, 10, 0): its sort holds (3, 0, 0), the last place (0, 10, 0),
        // and the loop below picks (3, 0, 0).
        for (int sort : {int(GetJointSort(*child)), int(eSortCount)}) {
            if (t.SquareLength() > farthest[sort].SquareLength())
                farthest[sort] = t;
        }
    }
    EJointSort sort = GetJointSort(*node);
    for (int choice : {int(sort), int(eSortCount)}) {
        // A node of sort eOther goes straight to the farthest child of all. If every child sits at
        // the node itself, the geometry decides.
        if (choice != eOther && farthest[choice].SquareLength() > 0)
            return {farthest[choice][0], farthest[choice][1], farthest[choice][2]};
    }
    return GetEndSite(node);
}

void KNyxLimitsUtilities::UpdateAutomatic(KNyxNode* node)
{
    // The rotation is measured against the parent, so a node without one gets no automatic limits.
    // Values are read from this node but written through mLimits, so it has to be the limited
    // node.
    if (!node || !node->GetParent())
        return;
    if (GetAuto(eT))
        SetDefault(eT, node->GetLocalTFromDefaultTake());
    if (GetAuto(eR))
        UpdateAutomaticRotation(*node);
    if (GetAuto(eS))
        SetDefault(eS, node->GetLocalSFromDefaultTake());
}

/// Gives the node's x axis the direction of its bone, and its z axis one at right angles to the bone and to
/// the way from the parent.
void KNyxLimitsUtilities::UpdateAutomaticRotation(KNyxNode& node)
{
    // Both are copies from before SetDefault changes the pre-rotation; the second division below
    // still needs the old rotation.
    const KNyxXMatrix parentX = node.GetParent()->GetGlobalFromDefaultTake();
    const KNyxXMatrix nodeX = node.GetGlobalFromDefaultTake();
    KgeRMatrix parentR, nodeR;
    KgeSetRM(parentR, parentX);
    KgeSetRM(nodeR, nodeX);
    KNyxVector4 bone = GetEndPointTranslation(&node);
    KNyxVector4 way = nodeX.GetT() - parentX.GetT();
    // Taken now, since bone and way are made unit vectors below.
    const double boneLength = bone.Length();
    const double wayLength = way.Length();

    // Without a bone this stays the node's own rotation, and the post-rotation comes out as zero.
    KgeRMatrix frame(nodeR);
    if (boneLength > 0) {
        KgeVectorMultMatrix(bone, bone / boneLength, nodeR);
        way.Normalize();
        // A way of (0, 1, 0) and a bone of (1, 0, 0) give z (0, 0, -1) and y (0, -1, 0), a
        // right-handed frame with x on the bone. When both lie on one line the product is zero and
        // gives no z; then the node's present rotation is turned towards the bone instead.
        KNyxVector4 z = way.CrossProduct(bone);
        if (z.SquareLength() > 0) {
            z.Normalize();
            KNyxVector4 y = z.CrossProduct(bone);
            const double axes[4][4] = {{bone[0], bone[1], bone[2]}, {y[0], y[1], y[2]}, {z[0], z[1], z[2]}};
            frame = axes;
        } else {
            KgeQuaternion turn;
            KgeDirectionsToQuaternion(turn, nodeR, bone);
            KgeRMatrixMult(frame, KgeRMatrix(turn), frame);
        }
    }
    KgeRMatrix rotation;
    KgeRMatrixDiv(rotation, parentR, frame);
    SetDefault(eR, GetAngles(rotation));
    KgeRMatrixDiv(rotation, nodeR, frame);
    SetRotationAxis(GetAngles(rotation));
    SetAxisLength(boneLength);
    // A node that sits on its parent becomes spherical, and GetRotationClampType then answers
    // eEllipsoid.
    SetRotationType(wayLength > 0 ? eEuler : eSpherical);
}

} // namespace nyxsdk_cm_infra

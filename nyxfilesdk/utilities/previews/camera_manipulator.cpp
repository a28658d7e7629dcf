/*
 * Moves a camera, its interest and its target node for alignment, framing and mouse drags.
 * ManipBegin notes the camera's state in mState, and ManipNotify works out the new pose from that
 * state and the whole way of the mouse, so errors do not add up over a drag. Orbit and framing end
 * in Aim, which derives the rotation from eye and interest; dolly writes the eye alone, and pan
 * shifts eye and interest by the same offset. Initialize has to come first, since it sets the
 * camera that the other methods use.
 */
#include "nyxfilesdk/utilities/previews/camera_manipulator.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/axis_system.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <cfloat>
#include <span>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

namespace
{

// A drag of 90 pixels turns the camera by 45 degrees.
constexpr double kDegreesPerPixel = 0.5;
constexpr double kDistancePerPixel = 1.0 / 400; // of that from the eye to the interest

KgVector Read(const KVectorProperty& property)
{
    return KgeTVector(static_cast<const double*>(property.Get()));
}
void Write(KVectorProperty& property, const KgVector& value) { property.Set({value.x, value.y, value.z}); }

// Rotates about an axis through the origin. To turn a point about the interest, Orbit passes its
// offset from the interest and adds the interest again afterwards.
KgVector Turn(const KgVector& vector, double degrees, const KgVector& axis)
{
    KgVector turned;
    KgeVectorMultMatrix(turned, vector, KgeMatrixRotation(degrees, KgeTVector(axis.x, axis.y, axis.z)));
    return turned;
}

/// The axes of a camera without roll. Up and right are 0 when it looks along the scene's up.
struct KViewAxes
{
    // Between vectors, * is the cross product and ^ the dot product. A view along (1, 0, 0) with
    // the scene's up (0, 1, 0) gives right (0, 0, 1) and up (0, 1, 0). A view of length 0 counts
    // as one along x.
    KViewAxes(const KgVector& view, const KgVector& sceneUp)
        : forward(view == KgVector() ? KgVector(1, 0, 0) : view.GetNormalizedVector()),
          right((forward * sceneUp).GetNormalizedVector()), up(right * forward)
    {}

    // The order of declaration matters: right is computed from forward, and up from both.
    KgVector forward, right, up;
};

/// The axes along which a drag moves. A camera that looks straight up or down would have none, and be stuck:
/// there its own rotation tells which way is up in the picture.
KViewAxes GetDragAxes(const KgVector& view, const KgVector& sceneUp, const KgVector& angles)
{
    KViewAxes axes(view, sceneUp);
    // Tries the node's own y axis, then its x axis. These are perpendicular, so the view cannot be
    // parallel to both. With view and scene up both (0, 1, 0) and no rotation, y fails too, and x
    // gives up (1, 0, 0).
    for (KgVector up : {KgVector(0, 1, 0), KgVector(1, 0, 0)}) {
        if (axes.right.Length() > 0)
            break;
        KgeVectorMultMatrix(up, up, KgeRMatrix(angles.x, angles.y, angles.z));
        axes = KViewAxes(view, up);
    }
    return axes;
}

/// Dolly and pan need a direction also for an eye that sits on its interest.
KgVector GetDirection(const KgVector& view)
{
    // The substitute has length 1, so Dolly then moves by 1/400 of a unit a pixel.
    return view.Length() <= FLT_EPSILON ? KgVector(-1, 0, 0) : view;
}

KgVector GetSceneUp(const KNyxCamera& camera)
{
    // A camera without a scene counts as y-up, which lets Initialize align it all the same.
    const KNyxScene* scene = camera.GetScene();
    int sign = 0;
    const bool isZUp =
        scene && scene->GetGlobalSettings().GetAxisSystem().GetUpVector(sign) == KNyxAxisSystem::eZAxis;
    return isZUp ? KgVector(0, 0, 1) : KgVector(0, 1, 0);
}

void SetInterest(KNyxCamera& camera, const KgVector& interest)
{
    // Property and target node are written together so that they name the same point.
    Write(camera.InterestPosition, interest);
    if (KNyxNode* target = camera.GetNode()->GetTarget())
        Write(target->LclTranslation, interest);
}

/// Turns the camera's node so that its x axis points at the interest.
void Aim(KNyxCamera& camera)
{
    // Reads eye and interest from the properties, so callers must write both before they call
    // this.
    KNyxNode& node = *camera.GetNode();
    const auto [f, r, u] =
        KViewAxes(Read(camera.InterestPosition) - Read(node.LclTranslation), GetSceneUp(camera));
    // The rows are where the node's x, y and z axes go: forward, up and right. A view along x in a
    // y-up scene gives the identity, and so no rotation.
    const double frame[16] = {f.x, f.y, f.z, 0, u.x, u.y, u.z, 0, r.x, r.y, r.z, 0, 0, 0, 0, 1};
    KgVector angles;
    KgeMatrixToEulerXYZ(angles, frame);
    Write(node.LclRotation, angles);
}

struct KBox
{
    float low[3], high[3];
};

/// All 0 without points. ComputeBBox would write into the mesh.
KBox GetBox(const KNyxMesh& mesh)
{
    const KLoadedContent content(mesh);
    // The bounds start inside out, so the first point replaces them all.
    KgVector low(FLT_MAX, FLT_MAX, FLT_MAX), high(-FLT_MAX, -FLT_MAX, -FLT_MAX);
    const size_t count = size_t(mesh.GetControlPointsCount());
    for (const KNyxVector4& p : std::span(count > 0 ? mesh.GetControlPoints() : nullptr, count)) {
        low = KgVector(std::min(low.x, p[0]), std::min(low.y, p[1]), std::min(low.z, p[2]));
        high = KgVector(std::max(high.x, p[0]), std::max(high.y, p[1]), std::max(high.z, p[2]));
    }
    // A bound that still has its starting value has met no point and becomes 0.
    auto round = [](double bound, double unset) { return bound == unset ? 0.0f : float(bound); };
    return {{round(low.x, FLT_MAX), round(low.y, FLT_MAX), round(low.z, FLT_MAX)},
            {round(high.x, -FLT_MAX), round(high.y, -FLT_MAX), round(high.z, -FLT_MAX)}};
}

} // namespace

NYX_REGISTER_CLASS(KNyxCameraManipulator)

KNyxCameraManipulator& KNyxCameraManipulator::operator=(const KNyxCameraManipulator& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    // The copy steers the same camera and takes over a drag that is under way.
    mState = other.mState;
    return *this;
}

KNyxObject* KNyxCameraManipulator::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

void KNyxCameraManipulator::Initialize(const KNyxCamera& camera, eAlignment alignment)
{
    mState.camera = const_cast<KNyxCamera*>(&camera);
    if (!mState.camera || !camera.GetNode())
        return;
    // The state is noted before the alignment, as eMoveInterest reads eye, rotation and interest
    // from it.
    NoteStart();
    if (alignment == eAimAtInterest) {
        Aim(*mState.camera);
    } else if (alignment == eMoveInterest) {
        const KgVector& angles = mState.rotation;
        // Starts as the x axis, along which the camera looks, in the length of the old distance.
        // With the eye at the origin, no rotation and the interest at (0, 0, 10), the interest
        // goes to (10, 0, 0).
        KgVector view((mState.interest - mState.eye).Length(), 0, 0);
        KgeVectorMultMatrix(view, view, KgeRMatrix(angles.x, angles.y, angles.z));
        SetInterest(*mState.camera, mState.eye + view);
    }
}

bool KNyxCameraManipulator::IsInScene() const
{
    // Asked again at each call, since the camera may be destroyed or lose its node between two
    // mouse events.
    return mState.camera && mState.camera->GetNode() && mState.camera->GetScene();
}

// The camera must have a node. Whatever a drag changes has to be noted here, or ReturnToStart
// could not restore it.
void KNyxCameraManipulator::NoteStart()
{
    const KNyxCamera& camera = *mState.camera;
    const KNyxNode& node = *camera.GetNode();
    mState.eye = Read(node.LclTranslation);
    mState.rotation = Read(node.LclRotation);
    mState.interest = Read(camera.InterestPosition);
    // The target is noted apart from the interest, because the two may differ until something
    // calls SetInterest.
    mState.target = node.GetTarget() ? Read(node.GetTarget()->LclTranslation) : mState.interest;
    mState.roll = camera.Roll.Get();
    mState.sceneUp = GetSceneUp(camera);
    mState.hasMoved = false;
}

// Framing

void KNyxCameraManipulator::FrameAll() { Frame(ENodes::eAll); }
void KNyxCameraManipulator::FrameSelected() { Frame(ENodes::eSelected); }

void KNyxCameraManipulator::Frame(ENodes nodes)
{
    if (!IsInScene())
        return;
    const KNyxScene& scene = *mState.camera->GetScene();
    // Nodes may share a mesh; its box is computed once and then moved by the translation of each
    // node.
    std::unordered_map<const KNyxMesh*, KBox> boxes;
    float sum[3] = {};
    int count = 0;
    for (int i = 0; const KNyxNode* node = scene.GetSrcObject<KNyxNode>(i); ++i) {
        const KNyxMesh* mesh = KNyxCast<KNyxMesh>(node->GetNodeAttribute());
        if (!mesh || (nodes == ENodes::eSelected && !node->GetSelected()))
            continue;
        const auto [place, isNew] = boxes.try_emplace(mesh);
        KBox& box = place->second;
        if (isNew)
            box = GetBox(*mesh);
        const nyxVectorTemplate3<double> translation = node->LclTranslation.Get();
        for (int axis = 0; axis < 3; ++axis)
            sum[axis] += float(box.low[axis] + translation[axis]) + float(box.high[axis] + translation[axis]);
        ++count;
    }
    if (count == 0)
        return;
    // From here on the eye stays in place: framing changes the interest and the rotation, not the
    // distance to fit the meshes.
    NoteStart();
    // Each node has added two corners, so this divisor gives the mean of the middles. Boxes from 0
    // to 2 and from 4 to 10 sum to 16, and 16 / 4 = 4 is the mean of 1 and 7.
    const float corners = 2 * float(count);
    SetInterest(*mState.camera, {sum[0] / corners, sum[1] / corners, sum[2] / corners});
    Aim(*mState.camera);
}

// Dragging

bool KNyxCameraManipulator::CanDo(eAction action) const
{
    // ManipNotify asks this too, so an orbit stops with false once the camera is made orthogonal.
    return IsInScene() &&
           (action != eOrbit || mState.camera->CameraProjectionType.Get() != KNyxCamera::eOrthogonal);
}

bool KNyxCameraManipulator::ManipBegin(eAction action, int x, int y)
{
    if (!CanDo(action))
        return false;
    // Another action starts nothing and leaves a running drag as it is, yet the result is true.
    if (action == eOrbit || action == eDolly || action == ePan) {
        mState.action = action;
        mState.x = x;
        mState.y = y;
        NoteStart();
    }
    return true;
}

bool KNyxCameraManipulator::ManipNotify(int x, int y)
{
    if (!CanDo(mState.action))
        return false;
    if (mState.action == eNoAction)
        return true;
    const double right = x - mState.x, down = y - mState.y;
    // Keeps the old flag while storing the new one. From a start at (100, 100), a move to (110,
    // 100) and back calls ReturnToStart once; a further event at (100, 100) changes nothing.
    const bool hadMoved = std::exchange(mState.hasMoved, right != 0 || down != 0);
    if (!mState.hasMoved) {
        if (hadMoved)
            ReturnToStart();
    } else if (mState.action == eOrbit) {
        Orbit(right, down);
    } else if (mState.action == eDolly) {
        Dolly(right, down);
    } else {
        Pan(right, down);
    }
    return true;
}

/// No drag of length 0 would do: even that aims the camera, or moves its target onto the interest.
void KNyxCameraManipulator::ReturnToStart()
{
    KNyxCamera& camera = *mState.camera;
    KNyxNode& node = *camera.GetNode();
    // All three actions move the eye; the rest is restored only for the action that writes it, so
    // a dolly needs no more than this.
    Write(node.LclTranslation, mState.eye);
    if (mState.action == eOrbit) {
        Write(node.LclRotation, mState.rotation);
        camera.Roll.Set(mState.roll);
    } else if (mState.action == ePan) {
        Write(camera.InterestPosition, mState.interest);
        if (KNyxNode* target = node.GetTarget())
            Write(target->LclTranslation, mState.target);
    }
}

void KNyxCameraManipulator::Orbit(double x, double y)
{
    KNyxCamera& camera = *mState.camera;
    const KgVector& sceneUp = mState.sceneUp;
    const KgVector view = mState.interest - mState.eye;
    const KViewAxes start = GetDragAxes(view, sceneUp, mState.rotation);
    // Points the same way as start.right. The tilt about it comes before the turn about the
    // scene's up, because the axis belongs to the view at the start.
    const KgVector tiltAxis = view * start.up;
    auto drag = [&](const KgVector& vector) {
        return Turn(Turn(vector, -kDegreesPerPixel * y, tiltAxis), -kDegreesPerPixel * x, sceneUp);
    };
    const double turnTable = camera.TurnTable.Get();
    // The camera's turntable angle comes on top of the drag, about the scene's up as the drag has
    // turned it.
    auto carry = [&](const KgVector& vector) { return Turn(drag(vector), turnTable, drag(sceneUp)); };

    // Only the offset from the interest is turned, which keeps the distance.
    const KgVector eye = mState.interest + carry(mState.eye - mState.interest);
    Write(camera.GetNode()->LclTranslation, eye);
    Aim(camera);

    // The aim keeps the camera upright, but past a pole the drag has carried it onto its head.
    const bool isPastPole = (KViewAxes(mState.interest - eye, sceneUp).up ^ carry(start.up)) < 0;
    // Built on the roll at the start, not on the current one, so repeated events do not add up: a
    // roll of 10 becomes 190 past the pole and 10 again on the way back.
    const double roll = mState.roll + (isPastPole ? 180 : 0);
    if (camera.Roll.Get() != roll)
        camera.Roll.Set(roll);
}

void KNyxCameraManipulator::Dolly(double x, double y)
{
    const KgVector view = GetDirection(mState.interest - mState.eye);
    const KgVector forward = view.GetNormalizedVector();
    const double nearPlane = mState.camera->NearPlane.Get();
    // The view is not normalized, so pixels count as a share of the distance: 100 pixels to the
    // right from 10 units away move the eye 2.5 units closer. As y counts downwards, it is
    // subtracted.
    KgVector eye = mState.eye + view * (kDistancePerPixel * (x - y));
    // The dot product is the distance left along the view, and is negative once the eye has passed
    // the interest. With 10 units and a near plane of 1, 380 pixels would leave 0.5, so the eye
    // stops 1 unit before the interest.
    if (((mState.interest - eye) ^ forward) < nearPlane)
        eye = mState.interest - forward * nearPlane;
    Write(mState.camera->GetNode()->LclTranslation, eye);
}

void KNyxCameraManipulator::Pan(double x, double y)
{
    const KgVector view = mState.interest - mState.eye;
    const KViewAxes axes = GetDragAxes(GetDirection(view), mState.sceneUp, mState.rotation);
    // The camera moves against the mouse, so the picture follows it: without roll, 40 pixels to
    // the right from 10 units away move it 1 unit to the left.
    const KgVector offset =
        (axes.up * y - Turn(axes.right, mState.roll, axes.forward) * x) * (view.Length() * kDistancePerPixel);
    Write(mState.camera->GetNode()->LclTranslation, mState.eye + offset);
    // Eye and interest shift alike, so the view keeps its direction and no Aim is needed.
    SetInterest(*mState.camera, mState.interest + offset);
}

} // namespace nyxsdk_cm_infra

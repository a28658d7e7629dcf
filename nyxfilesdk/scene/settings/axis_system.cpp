/*
 * Keeps an axis system as three signed axes, for up, front and the remaining one, and works out
 * the handedness from them instead of storing it. The public constructors start as a copy of
 * Gestalor, so arguments outside the enumerations leave that system in place. Handedness is
 * computed only after IsValid has accepted the axes.
 */
#include "nyxfilesdk/scene/settings/axis_system.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// The index that a number from 1, or from -1 downwards, stands for.
int GetIndex(int number) { return number < 0 ? -(number + 1) : number - 1; }

} // namespace

constinit const KNyxAxisSystem KNyxAxisSystem::ZarnZUp({2, 1}, {1, -1}, {0, 1});
constinit const KNyxAxisSystem KNyxAxisSystem::ZarnYUp({1, 1}, {2, 1}, {0, 1});
constinit const KNyxAxisSystem KNyxAxisSystem::Pelmo({2, 1}, {1, -1}, {0, 1});
constinit const KNyxAxisSystem KNyxAxisSystem::Gestalor({1, 1}, {2, 1}, {0, 1});
constinit const KNyxAxisSystem KNyxAxisSystem::OpenGL({1, 1}, {2, 1}, {0, 1});
constinit const KNyxAxisSystem KNyxAxisSystem::DirectX({1, 1}, {2, 1}, {0, -1});
constinit const KNyxAxisSystem KNyxAxisSystem::Lightwave({1, 1}, {2, 1}, {0, -1});

KNyxAxisSystem::KNyxAxisSystem(eUpVector up, eFrontVector front, eCoorSystem handedness)
    : KNyxAxisSystem(Gestalor)
{
    const int upAxis = GetIndex(up);
    const int choice = GetIndex(front);
    if (upAxis < 0 || upAxis > 2 || choice < 0 || choice > 1 ||
        (handedness != eRightHanded && handedness != eLeftHanded))
        return;
    // The two axes that don't point up, in ascending order; front picks one and the third axis
    // gets the other. Up z, front -2 and right-handed give others {0, 1}, front {1, -1} and third
    // {0, 1}, which is ZarnZUp.
    const int others[] = {upAxis == 0 ? 1 : 0, upAxis == 2 ? 1 : 2};
    mAxes[0] = {upAxis, up < 0 ? -1 : 1};
    mAxes[1] = {others[choice], front < 0 ? -1 : 1};
    mAxes[2] = {others[1 - choice], 1};
    if (GetCoorSystem() != handedness)
        mAxes[2].mSign = -1;
}

KNyxAxisSystem::KNyxAxisSystem(ePreDefinedAxisSystem system) : KNyxAxisSystem(Gestalor)
{
    const KNyxAxisSystem* const systems[] = {&ZarnZUp, &ZarnYUp, &Pelmo,    &Gestalor,
                                             &OpenGL,  &DirectX, &Lightwave};
    if (system >= eZarnZUp && system <= eLightwave)
        *this = *systems[system];
}

KNyxAxisSystem::eUpVector KNyxAxisSystem::GetUpVector(int& sign) const
{
    const auto [axis, upSign] = mAxes[0];
    sign = upSign;
    return axis >= 0 && axis <= 2 ? eUpVector(axis + 1) : eYAxis;
}

KNyxAxisSystem::eCoorSystem KNyxAxisSystem::GetCoorSystem() const
{
    if (!IsValid())
        return eLeftHanded;
    // The axes fit the right hand in the order third axis, up, front.
    const int order = (mAxes[0].mAxis + 1) % 3 == mAxes[1].mAxis ? 1 : -1;
    // For up z (2) and front y (1), 2 + 1 wraps to 0 and not to 1, so order is -1; the signs 1, -1
    // and 1 multiply to -1 as well, which makes it right-handed.
    return mAxes[0].mSign * mAxes[1].mSign * mAxes[2].mSign == order ? eRightHanded : eLeftHanded;
}

bool KNyxAxisSystem::IsValid() const
{
    unsigned axes = 0;
    for (const auto [axis, sign] : mAxes) {
        if (axis < 0 || axis > 2 || (sign != 1 && sign != -1))
            return false;
        axes |= 1u << axis;
    }
    // Three different axes set the bits 1, 2 and 4; a repeated one leaves a gap, as 1, 1, 0 gives
    // 3.
    return axes == 7;
}

} // namespace nyxsdk_cm_infra

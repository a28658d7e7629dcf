/*
 * Keeps all settings of a patch in one struct, so that copying and resetting treat them as a
 * whole, and stores them in files ahead of the geometry's own data. InitControlPoints sets types
 * and counts, then has the base class make a grid of that size. Writing and reading go through the
 * same list of fields, which keeps their order alike.
 */
#include "nyxfilesdk/geometry/surfaces/patch.h"

#include "nyxfilesdk/geometry/content.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxPatch)

void KNyxPatch::InitControlPoints(int uCount, EPatchType uType, int vCount, EPatchType vType)
{
    // Steps, closed and capped flags and the surface mode stay as they were.
    mSettings.uType = uType;
    mSettings.vType = vType;
    mSettings.uCount = uCount;
    mSettings.vCount = vCount;
    InitControlPointGrid(mSettings.uCount, mSettings.vCount);
}

void KNyxPatch::SetStep(int uStep, int vStep)
{
    mSettings.uStep = uStep;
    mSettings.vStep = vStep;
}

void KNyxPatch::SetClosed(bool u, bool v)
{
    mSettings.isUClosed = u;
    mSettings.isVClosed = v;
}

void KNyxPatch::SetUCapped(bool bottom, bool top)
{
    mSettings.isUCappedBottom = bottom;
    mSettings.isUCappedTop = top;
}

void KNyxPatch::SetVCapped(bool bottom, bool top)
{
    mSettings.isVCappedBottom = bottom;
    mSettings.isVCappedTop = top;
}

KNyxPatch& KNyxPatch::operator=(const KNyxPatch& other)
{
    KNyxGeometry::operator=(other);
    mSettings = other.mSettings;
    return *this;
}

KNyxObject* KNyxPatch::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxPatch::Destruct(bool recursive, bool dependents)
{
    Reset();
    KNyxGeometry::Destruct(recursive, dependents);
}

/// Calls the function with what is stored of the settings, in this order, until it returns false.
template <class Settings, class Function>
static bool ForEachStored(Settings& settings, Function function)
{
    // This order is the file layout: moving a field would make files already written unreadable.
    // The settings are const when writing and changeable when reading, hence the template.
    return function(settings.uType) && function(settings.vType) && function(settings.uCount) &&
           function(settings.vCount) && function(settings.uStep) && function(settings.vStep) &&
           function(settings.isUCappedBottom) && function(settings.isUCappedTop) &&
           function(settings.isVCappedBottom) && function(settings.isVCappedTop) &&
           function(settings.surfaceMode);
}

bool KNyxPatch::ContentWriteTo(KNyxStream& stream) const
{
    return ForEachStored(mSettings, [&](auto value) { return WriteNumber(stream, value); }) &&
           KNyxGeometry::ContentWriteTo(stream);
}

bool KNyxPatch::ContentReadFrom(const KNyxStream& stream)
{
    // A failed read leaves its own field alone, but the fields before it already have their new
    // values.
    auto read = [&](auto& value) {
        // Not every byte is a valid bool.
        using Value = std::remove_reference_t<decltype(value)>;
        // A bool is read as a char, and any value but 0 becomes true.
        std::conditional_t<std::is_same_v<Value, bool>, char, Value> stored{};
        bool isRead = ReadNumber(stream, stored);
        if (isRead)
            value = Value(stored);
        return isRead;
    };
    // The closed flags aren't in the list, so they keep the values from before the read.
    return ForEachStored(mSettings, read) && KNyxGeometry::ContentReadFrom(stream);
}

} // namespace nyxsdk_cm_infra

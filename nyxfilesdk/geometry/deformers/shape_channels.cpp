/*
 * Links each shape of a geometry to an animatable property of the same name, whose curve node in a
 * take holds the curve. Methods that get an index turn it into the shape's name, and
 * FindShapeProperty turns that into the property. The second half renames shapes and curve nodes
 * for old files: the V5 conversion runs take by take and records the names in mOldShapeNames, the
 * V6 one reads that record to go back, and ClearTemporaryShapeNames ends the round trip.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/objects/missing_original.h"

// The properties that say how much of each shape is blended in, and their curves.

namespace nyxsdk_cm_infra
{

namespace
{

constexpr std::string_view kChannelSuffix = " (Shape)";

// clang-format off
constexpr float kColors[][3] = {
    {1.0f, 0.0f, 0.0f},  {0.0f, 1.0f, 0.0f},   {0.0f, 0.0f, 1.0f},   {1.0f, 1.0f, 0.0f},
    {0.0f, 1.0f, 1.0f},  {1.0f, 0.0f, 1.0f},   {0.47f, 0.0f, 0.0f},  {0.3f, 0.61f, 0.0f},
    {0.51f, 0.75f, 1.0f}, {1.0f, 0.49f, 0.0f}, {0.57f, 0.0f, 1.0f},  {1.0f, 0.78f, 1.0f},
    {0.0f, 0.35f, 0.0f}, {1.0f, 0.98f, 0.61f}, {0.65f, 0.49f, 0.31f}, {0.8f, 0.8f, 0.8f},
    {0.78f, 1.0f, 0.61f}, {1.0f, 0.86f, 0.73f}, {0.37f, 0.0f, 0.37f}, {0.65f, 0.65f, 0.0f},
};
// clang-format on

KString NumberedName(const char* format, int shapeIndex)
{
    // Names count from 1 with at least two digits, so index 0 gives 01 and index 11 gives 12. The
    // longest result, with a number of ten digits, still fits.
    char name[32];
    std::snprintf(name, sizeof(name), format, shapeIndex + 1);
    return name;
}

/// A trimmed surface has the channels, but the shapes and their names are those of its surface.
KNyxGeometry& GetOwnerOfShapes(KNyxGeometry& geometry)
{
    auto* trimmed = KNyxCast<KNyxTrimNurbsSurface>(&geometry);
    KNyxGeometry* surface = trimmed ? trimmed->GetNurbsSurface() : nullptr;
    return surface ? *surface : geometry;
}

/// The child moves to the end.
void RenameChild(KFCurveNode& node, const char* oldName, const char* newName)
{
    // The contents move to a new node with the new name before the old one is deleted. Without a
    // child of the old name nothing happens.
    int index = node.Find(oldName);
    if (index < 0)
        return;
    KFCurveNode* renamed = KFCurveNodeCreate(newName, nullptr, 0, 0);
    renamed->CopyFrom(node.Get(index), false);
    node.Delete(index);
    node.Add(renamed);
}

} // namespace

void KNyxGeometry::CreateShapeChannelProperties(const KString& shapeName)
{
    // A property that has the name already is kept with its value and curves, so calling this
    // again does no harm.
    if (!GetNode() || FindProperty(shapeName).IsValid())
        return;
    KNyxObject* owner = this;
    while (InheritsFromMissing(*owner)) // a value here would hide the one that the original has
        owner = owner->GetReferenceTo();
    KNyxProperty channel = KNyxProperty::Create(owner, shapeName, DTDouble);
    channel.ModifyFlag(eFlagAnimatable, true);
    // A new channel starts at 0, so adding a shape does not yet change the geometry.
    channel.Set(0.0);
}

KNyxProperty KNyxGeometry::FindShapeProperty(const char* shapeName) const
{
    // A null name, as an index without a shape may give, yields an invalid property instead of a
    // search.
    return shapeName ? FindProperty(shapeName) : KNyxProperty();
}

void KNyxGeometry::SetDefaultShape(int index, double percent)
{
    SetDefaultShape(GetShapeName(index), percent);
}

void KNyxGeometry::SetDefaultShape(const char* shapeName, double percent)
{
    FindShapeProperty(shapeName).Set(percent);
}

double KNyxGeometry::GetDefaultShape(int index) const { return GetDefaultShape(GetShapeName(index)); }

double KNyxGeometry::GetDefaultShape(const char* shapeName) const
{
    return FindShapeProperty(shapeName).Get<double>();
}

KFCurve* KNyxGeometry::GetShapeChannel(int index, bool createAsNeeded, const char* takeName)
{
    const char* name = GetShapeName(index);
    // An index without a name ends here with null, before the overload below could call Fail; an
    // unknown name does get that far.
    return name ? GetShapeChannel(name, createAsNeeded, takeName) : nullptr;
}

KFCurve* KNyxGeometry::GetShapeChannel(const char* shapeName, bool createAsNeeded, const char* takeName)
{
    KNyxProperty channel = FindShapeProperty(shapeName);
    if (!channel.IsValid())
        Fail(eNoShapeCurve);
    KFCurveNode* node = channel.GetKFCurveNode(createAsNeeded, takeName);
    return node ? node->FCurveGet() : nullptr;
}

bool KNyxGeometry::AddShapeChannel(const KString& takeName, int shapeIndex)
{
    // The node is created if the take has none. Colours repeat after 20 shapes, so index 20 is red
    // again like index 0. The result tells whether there is a node, even one without a curve.
    KFCurveNode* node = FindShapeProperty(GetShapeName(shapeIndex)).GetKFCurveNode(true, takeName);
    if (node && node->FCurveGet())
        node->FCurveGet()->SetColor(kColors[size_t(shapeIndex) % std::size(kColors)]);
    return node;
}

bool KNyxGeometry::RemoveShapeChannel(const KString& takeName, int shapeIndex)
{
    // Passing false keeps the removal from creating a node just to empty it. The property itself
    // stays, and so does its link to the shape's name.
    KFCurveNode* node = FindShapeProperty(GetShapeName(shapeIndex)).GetKFCurveNode(false, takeName);
    if (node)
        node->Delete(KTIME_MINUS_INFINITY, KTIME_PLUS_INFINITY);
    return node;
}

// Old files

KString KNyxGeometry::CreateShapeChannelName(int shapeIndex)
{
    return shapeIndex < 0 ? KString() : NumberedName("Shape %02d (Shape)", shapeIndex);
}

KString KNyxGeometry::CreateShapeChannelName(const KString& shapeName)
{
    KString name = shapeName.UnPad(KString::eRight);
    // Smile becomes Smile (Shape), while a name that ends this way already is left as it is, so
    // the suffix is never doubled.
    if (!std::string_view(name).ends_with(kChannelSuffix))
        name += KString(kChannelSuffix);
    return name;
}

void KNyxGeometry::CleanShapeChannels(const KString& takeName)
{
    for (int i = 0; GetNode() && i < GetShapeCount(); ++i)
        CleanShapeChannel(takeName, i);
}

void KNyxGeometry::CleanShapeChannel(const KString& takeName, int shapeIndex)
{
    const char* name = GetShapeName(shapeIndex);
    KFCurveNode* node = FindShapeProperty(name).GetKFCurveNode(false, takeName);
    if (!node || GetAttributeType() == eMesh)
        return;
    // Old files name the child either after the shape or by number. For a first shape called Smile
    // this looks for Smile (Shape) and then for Shape 01 (Shape).
    int oldIndex = node->Find(CreateShapeChannelName(KString(name)));
    if (oldIndex < 0)
        oldIndex = node->Find(CreateShapeChannelName(shapeIndex));
    int index = node->Find(name);
    // Both children must exist. They are the same one when the shape's own name ends with the
    // suffix, and deleting it would then lose the curve.
    if (oldIndex < 0 || index < 0 || index == oldIndex)
        return;
    // Copy before deleting, as the old child is the source and a deletion may shift the indices.
    node->Get(index)->CopyFrom(node->Get(oldIndex), true);
    node->Delete(oldIndex);
}

void KNyxGeometry::ConvertShapeNamesToV5Format(const KString& takeName)
{
    for (int i = 0; GetNode() && i < GetShapeCount(); ++i)
        ConvertShapeNamesToV5Format(takeName, i);
}

void KNyxGeometry::ConvertShapeNamesToV5Format(const KString& takeName, int shapeIndex)
{
    KNyxGeometry& owner = GetOwnerOfShapes(*this);
    if (takeName.IsEmpty() || shapeIndex < 0 || shapeIndex >= owner.mShapeNames.GetCount())
        return;
    // After the first take the shape has its old name already. The property keeps the new one.
    mOldShapeNames.resize(std::max(mOldShapeNames.size(), size_t(shapeIndex) + 1));
    KOldShapeNames& names = mOldShapeNames[size_t(shapeIndex)];
    const KString& current = owner.mShapeNames[shapeIndex];
    // Take a first shape Smile that is no mesh. The first take renames it to Shape 01, so in the
    // second take current equals oldName and Smile comes from the record, which is needed to find
    // the property.
    KString name = current == names.oldName ? names.name : current;
    KFCurveNode* node = FindProperty(name).GetKFCurveNode(false, takeName);
    // Without a curve node in this take neither the shape nor the record changes.
    if (!node)
        return;
    // A mesh keeps its shape name and only the channel gets the suffix; other geometries get
    // numbered names for both.
    if (GetAttributeType() == eMesh)
        names = {name, name, CreateShapeChannelName(name)};
    else
        names = {name, NumberedName("Shape %02d", shapeIndex), CreateShapeChannelName(shapeIndex)};
    owner.RenameShape(shapeIndex, names.oldName);
    RenameChild(*node, names.name, names.channelName);
}

void KNyxGeometry::RevertShapeNamesToV6Format(const KString& takeName)
{
    for (int i = 0; GetNode() && i < GetShapeCount(); ++i)
        RevertShapeNamesToV6Format(takeName, i);
}

void KNyxGeometry::RevertShapeNamesToV6Format(const KString& takeName, int shapeIndex)
{
    KNyxGeometry& owner = GetOwnerOfShapes(*this);
    if (takeName.IsEmpty() || shapeIndex < 0 || shapeIndex >= owner.mShapeNames.GetCount() ||
        size_t(shapeIndex) >= mOldShapeNames.size())
        return;
    // The record is only read, since every further take needs it too. The property is found by the
    // recorded name because the conversion never renamed it.
    const KOldShapeNames& names = mOldShapeNames[size_t(shapeIndex)];
    KFCurveNode* node = FindProperty(names.name).GetKFCurveNode(false, takeName);
    if (!node)
        return;
    owner.RenameShape(shapeIndex, names.name);
    RenameChild(*node, names.channelName, names.name);
}

// Call this once all takes are reverted. Any earlier, the remaining ones would find no record and
// keep their old names.
void KNyxGeometry::ClearTemporaryShapeNames() { mOldShapeNames.clear(); }

} // namespace nyxsdk_cm_infra

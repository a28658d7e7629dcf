/*
 * Loads a drawing in three stages: parse the text, link the blocks, then build nodes, meshes and
 * materials. The scene isn't touched until the first two have succeeded and the estimated size
 * fits the available memory. KBuilder does the last stage and relies on the linking, which has
 * removed rings and unresolved inserts from the blocks. Failed allocations are thrown as
 * std::bad_alloc.
 */
#include "nyxfilesdk/nyxioplugins/dxf/dxf_reader.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_colors.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_drawing.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_formats.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

namespace nyxsdk_cm_infra
{

namespace
{

template <class T>
T& Create(KNyxSdkManager& manager, const KString& name)
{
    KMemoryReserve::Checkpoint();
    T* object = T::Create(&manager, name);
    if (!object)
        throw std::bad_alloc();
    return *object;
}

template <class T>
KArrayTemplate<T> MakeArray(size_t count)
{
    KArrayTemplate<T> array;
    if (count > size_t(INT_MAX) || !array.Prepare(int(count)))
        throw std::bad_alloc();
    return array;
}

int GetColor(const KDxfShape::KFace& face)
{
    // A negative colour marks a layer that is off, and its absolute value is still the colour. A
    // layer without an entry in the table gives 0, which means no material.
    return face.layer ? std::abs(face.layer->color.value_or(0)) : face.color;
}

/// The base point of the block lands on the point of the insert, or of its copy in an array.
void Place(KNyxNode& node, const KDxfInsert& insert, int64_t copy)
{
    // Writes a property only when the value differs from the usual one, so plain inserts leave it
    // untouched.
    auto set = [](auto& property, const KNyxVector4& value, double usual) {
        if (value[0] != usual || value[1] != usual || value[2] != usual)
            property.Set({value[0], value[1], value[2]});
    };
    // The node scales and rotates its content, base point included, so the base is transformed
    // alike before it is subtracted. Copies are numbered row by row: with 3 columns, copy 4 is in
    // column 1 of row 1.
    const KNyxVector4 base = KNyxXMatrix({0, 0, 0}, insert.degrees, insert.scale).MultT(insert.block->base);
    const KNyxVector4 place = insert.columnStep * double(copy % insert.columnCount) +
                              insert.rowStep * double(copy / insert.columnCount);
    set(node.LclScaling, insert.scale, 1);
    set(node.LclRotation, insert.degrees, 0);
    set(node.LclTranslation, insert.point + place - base, 0);
    node.SetTransformationInheritType(eRSrs);
}

/// Makes the nodes, meshes and materials of one drawing.
class KBuilder
{
public:
    explicit KBuilder(KNyxSdkManager& manager) : mManager(manager) {}

    KNyxNode& AddNode(KNyxNode& parent, const KString& name);
    void AddDrawing(KNyxNode& parent, const KDxfDrawing& drawing);

private:
    void AddInstances(KNyxNode& parent, const KDxfInsert& insert);
    /// The mesh gets materials when a face has a colour above 0, up to the highest that counts.
    void AddMesh(KNyxNode& node, const KDxfShape& shape, int highestColor = INT_MAX);
    KNyxSurfaceLambert* GetMaterial(int color);

    KNyxSdkManager& mManager;
    KNumberRenamingStrategy mNames;
    // Made on first use and shared by all nodes of the drawing that need the colour.
    KNyxSurfaceLambert* mMaterials[kDxfPaletteSize] = {};
    int mMaterialCount = 0;
};

KNyxNode& KBuilder::AddNode(KNyxNode& parent, const KString& name)
{
    KNyxNode& node = Create<KNyxNode>(mManager, name);
    parent.AddChild(&node);
    return node;
}

void KBuilder::AddDrawing(KNyxNode& parent, const KDxfDrawing& drawing)
{
    size_t nextInsert = 0;
    // Adds the inserts up to the given position in the file. Inserts of the main block that found
    // no block are still in the list, because the entities count them, and are passed over here.
    auto addInstances = [&](size_t end) {
        for (; nextInsert < end; ++nextInsert) {
            if (const KDxfInsert& insert = drawing.main.inserts[nextInsert]; insert.block)
                AddInstances(parent, insert);
        }
    };
    for (const KDxfEntity& entity : drawing.entities) {
        addInstances(entity.insertsBefore);
        // The name is used up even when the entity gives no node.
        const KString name = GetRenamed(mNames, entity.isFace ? "3DFACE" : "POLYLINE");
        // A 3DFACE needs a palette colour to get materials. For a polyline a higher number
        // suffices, and its faces then have material index -1.
        if (entity.shape)
            AddMesh(AddNode(parent, name), *entity.shape, entity.isFace ? kDxfPaletteSize - 1 : INT_MAX);
    }
    addInstances(drawing.main.inserts.size());
    if (drawing.main.shape)
        AddMesh(AddNode(parent, "ENTITIES"), *drawing.main.shape);
    for (const auto& [key, layer] : drawing.layers) {
        if (!layer.shape)
            continue;
        KNyxNode& node = AddNode(parent, GetRenamed(mNames, layer.name.c_str()));
        AddMesh(node, *layer.shape);
        // The layer is switched off in the drawing, so its node is kept but hidden.
        if (layer.color.value_or(0) < 0)
            node.SetVisibility(false);
    }
}

void KBuilder::AddInstances(KNyxNode& parent, const KDxfInsert& insert)
{
    struct KInstance
    {
        KNyxNode& node;
        const KDxfBlock& block;
        size_t nextInsert = 0;
        int64_t nextCopy = 0;
    };
    // A stack in place of recursion. It empties because LinkDxfBlocks has struck the inserts that
    // close a ring, and those left inside blocks have a block to point to.
    std::vector<KInstance> open;
    auto begin = [&](KNyxNode& above, const KDxfInsert& next, int64_t copy) {
        open.push_back({AddNode(above, GetRenamed(mNames, next.blockName.c_str())), *next.block});
        Place(open.back().node, next, copy);
    };
    for (int64_t copy = 0; copy < insert.GetCount(); ++copy) {
        for (begin(parent, insert, copy); !open.empty();) {
            // These names refer into the vector, and begin may reallocate it. Nothing may use them
            // after that call; the copy number is advanced before it.
            auto& [node, block, nextInsert, nextCopy] = open.back();
            if (nextInsert == block.inserts.size()) {
                if (block.shape)
                    AddMesh(node, *block.shape);
                open.pop_back();
            } else if (const KDxfInsert& next = block.inserts[nextInsert]; nextCopy < next.GetCount()) {
                begin(node, next, nextCopy++);
            } else {
                ++nextInsert;
                nextCopy = 0;
            }
        }
    }
}

void KBuilder::AddMesh(KNyxNode& node, const KDxfShape& shape, int highestColor)
{
    KNyxMesh& mesh = Create<KNyxMesh>(mManager, "");
    node.SetNodeAttribute(&mesh);
    auto points = MakeArray<KNyxVector4>(shape.points.View().size());
    std::ranges::copy(shape.points.View(), points.begin());
    mesh.TakeControlPoints(std::move(points));

    const auto faces = shape.faces.View();
    size_t cornerCount = 0;
    bool hasColors = false;
    for (const KDxfShape::KFace& face : faces) {
        cornerCount += size_t(face.size);
        hasColors |= GetColor(face) > 0 && GetColor(face) <= highestColor;
    }
    auto corners = MakeArray<int>(cornerCount);
    for (int* next = corners.begin(); const KDxfShape::KFace& face : faces) {
        next = std::copy_n(face.corners, face.size, next);
        // The last corner of a polygon is stored inverted to mark its end: 4, 5, 6 becomes 4, 5,
        // -7. Faces have at least three corners, so next[-1] belongs to this one.
        next[-1] = ~next[-1];
    }
    if (!mesh.TakePolygons(std::move(corners)))
        throw std::bad_alloc();
    if (!hasColors)
        return;

    mesh.InitMaterialIndices(KNyxLayerElement::eByPolygon);
    const KNyxLockedArray<int> indices(mesh.GetLayer(0)->GetMaterials()->GetIndexArray());
    // The loop below writes one index for each face, so a layer of another size can't be filled.
    if (indices.size() != faces.size())
        throw std::bad_alloc();
    std::optional<int> places[kDxfPaletteSize]; // among the node's materials
    for (size_t i = 0; i < indices.size(); ++i) {
        const int color = GetColor(faces[i]);
        // A material is attached to the node when its colour first occurs, and later faces reuse
        // the place. Colours outside the palette get -1, no material.
        if (IsInDxfPalette(color) && !places[color])
            places[color] = node.AddMaterial(GetMaterial(color));
        indices[i] = IsInDxfPalette(color) ? *places[color] : -1;
    }
}

KNyxSurfaceLambert* KBuilder::GetMaterial(int color)
{
    // The colour must lie in the palette, as AddMesh checks, since it indexes the array directly.
    KNyxSurfaceLambert*& material = mMaterials[color];
    if (!material) {
        material = &Create<KNyxSurfaceLambert>(mManager, KString("Material") + mMaterialCount++);
        KDxfColor diffuse(0, 0, 0);
        KNyxReaderDxf::TranslateColor(color, diffuse);
        material->GetDiffuseColor().Set(diffuse);
    }
    return material;
}

} // namespace

KNyxReader* CreateReaderDxf(KNyxSdkManager& manager, KNyxImporter&, int, int pluginId)
{
    return new KNyxReaderDxf(manager, pluginId);
}

bool HasDxfAxes(const KNyxScene& scene)
{
    const KNyxAxisSystem axes = scene.GetGlobalSettings().GetAxisSystem();
    int sign = 1;
    return axes.GetUpVector(sign) == KNyxAxisSystem::eZAxis && sign == 1 &&
           axes.GetCoorSystem() == KNyxAxisSystem::eRightHanded;
}

bool KNyxReaderDxf::LoadScene(KNyxScene& scene)
{
    const KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    const int derivation = settings.GetEnumProp("Import|AdvOptGrp|Dxf|ObjectDerivation", 0);
    KNyxNode* parent = scene.GetRootNode();
    // The setting is cast to the enumeration below, so values outside its range are refused first.
    if (!parent || derivation < KDxfDrawing::eByLayer || derivation > KDxfDrawing::eByBlock)
        return Fail(eUnidentifiedError);

    KDxfDrawing drawing;
    drawing.derivation = KDxfDrawing::EDerivation(derivation);
    drawing.welds = settings.GetBoolProp("Import|AdvOptGrp|Dxf|WeldVertices", true);
    // The first line is read just to recognise the binary form. The second Rewind gives it back to
    // the parser, which needs the pairs from the start.
    mLines->Rewind();
    if (std::string_view line; mLines->Next(line) && line.ends_with(" Binary DXF"))
        return Fail(eVersionNotSupportedYet, "Binary DXF isn't read: save the drawing as text");
    mLines->Rewind();
    if (!ParseDxf(*mLines, drawing, mMessage))
        return Fail(eFileCorrupted);
    // A few blocks that insert each other can ask for any number of nodes.
    if (LinkDxfBlocks(drawing, mMessage) > double(platform::GetAvailableMemory()))
        return Fail(eUnidentifiedError, "Out of memory");
    KBuilder builder(mManager);
    if (settings.GetBoolProp("Import|AdvOptGrp|Dxf|ReferenceNode", true)) {
        // Only a scene that is still empty takes over the axes of drawings, as changing them would
        // tilt the nodes already there.
        if (parent->GetChildCount() == 0)
            scene.GetGlobalSettings().SetAxisSystem(KNyxAxisSystem::ZarnZUp);
        parent = &builder.AddNode(*parent, "Nyx_Root");
        // Turning by 90 degrees about x takes (0, 1, 0) to (0, 0, 1), which undoes the exchange of
        // axes made while parsing.
        if (HasDxfAxes(scene)) // the meshes have y up
            parent->LclRotation.Set({90, 0, 0});
    }
    builder.AddDrawing(*parent, drawing);
    return true;
}

} // namespace nyxsdk_cm_infra

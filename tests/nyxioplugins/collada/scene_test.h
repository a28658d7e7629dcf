#pragma once

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

namespace nyxsdk_cm_infra
{

/// A key for each second.
inline KFCurve& Animate(KNyxProperty property, const char* axis, std::initializer_list<float> values,
                        unsigned interpolation = eInterpolationLinear)
{
    property.GetKFCurveNode(true);
    KFCurve& curve = *property.GetKFCurve(axis);
    for (int64_t second = 0; const float value : values) {
        const KTime time = second++ * KTime::kTicksPerSecond;
        curve.KeySet(curve.KeyAdd(time), time, value, interpolation);
    }
    return curve;
}

template <class T, class Value>
T* Fill(T* element, KNyxLayerElement::EMappingMode mapping, std::initializer_list<Value> values,
        std::initializer_list<int> indices = {})
{
    element->SetMappingMode(mapping);
    element->SetReferenceMode(indices.size() ? KNyxLayerElement::eIndexToDirect : KNyxLayerElement::eDirect);
    for (const Value& value : values)
        element->GetDirectArray().Add(value);
    for (const int index : indices)
        element->GetIndexArray().Add(index);
    return element;
}

/// The layer of the coordinates that the texture of a colour shows.
inline int GetShownLayer(const KNyxMesh& mesh, const KNyxSurfaceMaterial& material, const char* color)
{
    const KString name = material.FindProperty(color).GetSrcObject<KNyxTexture>()->UVSet.Get();
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        if (layer->GetUVs() && name == layer->GetUVs()->GetName())
            return i;
    }
    return 0;
}

class ColladaWriter : public ManagerTest
{
protected:
    ColladaWriter()
    {
        mScene->CreateTake("walk");
        mScene->SetCurrentTake("walk");
        KNyxUserNotification::Create(mManager, "", "");
    }
    ~ColladaWriter() override { KNyxUserNotification::Destroy(mManager); }

    static void SetOption(const std::string& name, bool on)
    {
        KNyxIOSettings::IOSettingsRef().SetBoolProp(("Export|AdvOptGrp|Collada|" + name).c_str(), on);
    }
    KNyxNode* Add(const char* name, KNyxNode* parent = nullptr, KNyxNodeAttribute* attribute = nullptr)
    {
        KNyxNode* node = KNyxNode::Create(mScene, name);
        (parent ? parent : mScene->GetRootNode())->AddChild(node);
        if (attribute)
            node->SetNodeAttribute(attribute);
        return node;
    }
    /// A triangle and a quadrangle, with two empty layers.
    KNyxMesh* AddMesh(const char* name)
    {
        KNyxMesh* mesh = KNyxMesh::Create(mScene, name);
        Add(name, nullptr, mesh);
        mesh->InitControlPoints(5);
        for (int i = 0; i < 5; ++i)
            mesh->GetControlPoints()[i].Set(i, i * i, 0);
        mesh->SetPolygons(std::array{0, 1, ~2, 2, 1, 3, ~4});
        while (mesh->GetLayerCount() < 2)
            mesh->CreateLayer();
        return mesh;
    }
    KNyxTexture* MakeTexture(const char* name, const char* file)
    {
        KNyxTexture* texture = KNyxTexture::Create(mScene, name);
        texture->SetFileName(file);
        return texture;
    }

    bool Export(const char* format = "Collada DAE (*.dae)", const char* name = "a.dae")
    {
        KNyxObjectOwner<KNyxExporter> exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(mManager->GetIOPluginRegistry()->FindWriterIDByDescription(format));
        const bool isWritten = exporter->Initialize((mFolder / name).c_str()) && exporter->Export(mScene);
        mError = exporter->GetLastErrorString();
        return isWritten;
    }
    KNyxScene* Import(const char* name = "a.dae")
    {
        KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(mManager, "");
        int format = -1;
        mManager->GetIOPluginRegistry()->DetectFileFormat((mFolder / name).c_str(), format);
        importer->SetFileFormat(format);
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        EXPECT_TRUE(importer->Initialize((mFolder / name).c_str()) && importer->Import(scene)) << Details();
        return scene;
    }
    /// Without the dates.
    std::string Text()
    {
        std::ifstream file(mFolder / "a.dae");
        std::string text;
        for (std::string line; std::getline(file, line);)
            text += line.find("<created>") == line.npos && line.find("<modified>") == line.npos ? line + "\n"
                                                                                                : "";
        return text;
    }
    /// Also without line breaks and indents, and with single quotes.
    std::string Flat()
    {
        std::istringstream lines(Text());
        std::string text;
        for (std::string line; std::getline(lines >> std::ws, line);)
            text += (text.empty() || text.back() == '>' || line[0] == '<' ? "" : " ") + line;
        std::ranges::replace(text, '"', '\'');
        return text;
    }
    void ExpectInFile(std::initializer_list<const char*> parts)
    {
        for (const std::string text = Flat(); const char* part : parts)
            EXPECT_THAT(text, testing::HasSubstr(part));
    }
    std::string Details()
    {
        std::string text;
        const auto* entry = mManager->GetUserNotification()->GetEntry(KNyxUserNotification::eReadWriteFile);
        for (int i = 0; entry && i < entry->GetDetailsCount(); ++i)
            text += std::string(entry->GetDetail(i)->Buffer()) + "\n";
        return text;
    }
    bool OthersTakeIt()
    {
        const std::string command =
            "/usr/bin/python3 tests/nyxioplugins/collada/check_file.py " + mFolder / "a.dae";
        return std::system(command.c_str()) == 0;
    }

    KTemporaryFolder mFolder;
    KNyxScene* mScene = KNyxScene::Create(mManager, "");
    std::string mError;
};

} // namespace nyxsdk_cm_infra

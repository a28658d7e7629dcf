// fuzz_seeds FOLDER FILE...: makes many small seeds, in FOLDER/binary, ascii and encrypted, of the scene that
// holds everything and of the files. Small ones run faster, and a change to them more often hits what
// matters.

#include "nyxfilesdk/nyxsdk.h"
#include "tests/fuzz/record_tree.h"
#include "tests/nyxioplugins/native/whole_scene.h"
#include "tests/temporary_folder.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr const char* kForms[] = {"binary", "ascii", "encrypted"};
using KIds = std::set<std::string>; // names before version 7

std::string GetId(const KTreeValue& value)
{
    return value.numbers.empty() ? value.text : std::to_string(value.numbers[0]);
}
std::string GetId(const KTreeRecord& object)
{
    return object.values.empty() ? "none" : GetId(object.values[0]);
}

KIds GetEnds(const KTreeRecord& connection, const KIds& objects)
{
    KIds ends;
    for (const KTreeValue& value : connection.values) {
        if (objects.contains(GetId(value)))
            ends.insert(GetId(value));
    }
    return ends;
}

/// The tree with one object and a few that are connected with it, and nothing that the readers can do
/// without.
KRecordTree CutOut(KRecordTree tree, const std::string& id)
{
    tree.parts.children.resize(2);
    tree.parts.children[0].children.clear();
    KTreeRecord& main = tree.GetMainSection();
    std::erase_if(main.children, [](const KTreeRecord& section) { return section.name == "Version5"; });
    KIds objects, kept = {id};
    for (const KTreeRecord& object : main.Need("Objects").children)
        objects.insert(GetId(object));
    for (const KTreeRecord& connection : main.Need("Connections").children) {
        if (KIds ends = GetEnds(connection, objects); ends.contains(id) && kept.size() < 5)
            kept.merge(ends);
    }
    std::erase_if(main.Need("Objects").children,
                  [&](const KTreeRecord& object) { return !kept.contains(GetId(object)); });
    std::erase_if(main.Need("Connections").children, [&](const KTreeRecord& connection) {
        return !std::ranges::includes(kept, GetEnds(connection, objects));
    });
    for (KTreeRecord& type : main.Need("Definitions").children)
        type = {type.name, type.values};
    return tree;
}

void Store(KRecordTree tree, const std::filesystem::path& folder)
{
    static int count = 0;
    ++count;
    for (auto form : {KRecordTree::eBinary, KRecordTree::eText, KRecordTree::eEncrypted}) {
        tree.form = form;
        std::filesystem::create_directories(folder / kForms[form]);
        std::ofstream(folder / kForms[form] / std::to_string(count), std::ios::binary) << tree.Write();
    }
}

void StoreWithPieces(const std::string& path, const std::filesystem::path& folder)
{
    auto tree =
        KRecordTree::Read((std::ostringstream() << std::ifstream(path, std::ios::binary).rdbuf()).str());
    if (!tree)
        return;
    Store(*tree, folder);
    // The early layout has each model on its own.
    const std::vector<KTreeRecord> sections = tree->GetMainSection().children;
    for (size_t i = 0; tree->version < 6000 && i < sections.size(); ++i) {
        KRecordTree piece = *tree;
        piece.GetMainSection().children = {sections[i]};
        Store(piece, folder);
    }
    const std::vector<KTreeRecord> objects = tree->GetMainSection().Need("Objects").children;
    for (size_t i = 0; objects.size() > 4 && i < objects.size(); ++i)
        Store(CutOut(*tree, GetId(objects[i])), folder);
}

/// Without a format in version 5.
void StoreScenePart(const KScenePart& part, const char* format, const char* version,
                    const std::filesystem::path& folder)
{
    const KTemporaryFolder scratch;
    const std::string path = scratch / "part.nyx";
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, part.name);
    part.add(*scene, scratch / "");
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    KNyxExporter* exporter = KNyxExporter::Create(manager, "");
    if (format)
        exporter->SetFileFormat(manager->GetIOPluginRegistry()->FindWriterIDByDescription(format));
    exporter->SetFileExportVersion(version, {});
    if (!format) {
        KNyxWriterNyx writer(*manager, exporter, 0);
        if (!writer.FileCreate(path.c_str()) || !writer.Write(scene, writer.GetWriteOptions()))
            throw std::runtime_error(writer.GetLastErrorString());
    } else if (!exporter->Initialize(path.c_str()) || !exporter->Export(scene)) {
        throw std::runtime_error(exporter->GetLastErrorString());
    }
    manager->Destroy();
    StoreWithPieces(path, folder);
}

/// Files can name every class, also one that no writer puts into them.
void StoreClass(KNyxSdkManager& manager, const kNyxClassId& classId, const std::filesystem::path& folder)
{
    std::ostringstream text;
    text << "; NYX 7.0.0 project file\nDefinitions: {\nObjectType: Model\nObjectType: Thing\n}\n"
         << "Objects: {\nModel: 1 {\n}\nThing: 2, a, " << classId.GetName() << " {\n}\n}\n"
         << "Connections: {\nC: OO,1,0\nC: OO,2,1\n";
    const auto* object = KNyxCast<KNyxObject>(manager.CreateClass(classId, ""));
    if (!object)
        return;
    for (KNyxProperty property = object->GetFirstProperty(); property.IsValid();
         property = object->GetNextProperty(property)) {
        if (property.GetPropertyHandle().GetType() == eReference && text.tellp() < 1000)
            text << "C: OP,1,2,\"" << property.GetHierarchicalName().Buffer() << "\"\n";
    }
    text << "}\n";
    Store(KRecordTree::Read(text.str()).value(), folder);
}

} // namespace

int main(int count, char** arguments)
{
    for (const KScenePart& part : GetSceneParts()) {
        StoreScenePart(part, "NYX 7.0 binary (*.nyx)", "", arguments[1]);
        StoreScenePart(part, nullptr, "", arguments[1]);
        for (const char* version : {"NYX200611", "NYX200900v7"})
            StoreScenePart(part, "NYX binary (*.nyx)", version, arguments[1]);
    }
    for (int i = 2; i < count; ++i)
        StoreWithPieces(arguments[i], arguments[1]);
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    for (kNyxClassId classId; (classId = manager->GetNextNyxClass(classId)).IsValid();)
        StoreClass(*manager, classId, arguments[1]);
    manager->Destroy();
}

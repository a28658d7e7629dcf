// With the sanitizers on, GCC takes parts of its own std::regex for uninitialized.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/nyx7_writer.h"
#include "nyxfilesdk/objects/object_meta_data.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>

using namespace nyxsdk_cm_infra;

// Gives each test a manager, an empty scene and a path in a temporary folder. Export writes a
// document to that path, and ReadText and ReadSection turn the text file into something that can
// be compared, with names in place of object numbers.
class Nyx7Writer : public testing::Test
{
protected:
    // The values go to SetFileFormat as they are: 3 for binary, 4 for text and 5 for encrypted.
    enum EFormat { eBinary = 3, eText, eEncrypted }; // in the registry

    // The body runs before the members are destroyed, so the manager goes while the temporary
    // folder still exists.
    ~Nyx7Writer() override { mManager->Destroy(); }

    // Uses a new exporter for each call. The error has to be fetched before Destroy, as the
    // exporter holds it. Text is the default because ReadText can read nothing else.
    bool Export(KNyxDocument* document, EFormat format = eText)
    {
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(format);
        exporter->Initialize(mPath.c_str());
        const bool isWritten = exporter->Export(document);
        mError = exporter->GetLastErrorID();
        exporter->Destroy();
        return isWritten;
    }

    /// The text file with the name of each object, or of its class when it has none, for its number.
    std::string ReadText()
    {
        // Numbers of objects stand outside of quotes in the heads of records and in connections, and alone
        // there.
        const std::regex head(" *\\w+: (\\d+), \"(?:(\\w+)::)?([^\"]*)\", \".*"),
            others(" *(?:C|Object|Consumer): .*");
        // Cuts a line into quoted strings, runs of digits and the rest. A quoted string stays in
        // one piece, so the digits in "Reference_1" are not taken for an object number.
        const std::regex token("\"[^\"]*\"|\\d+|[^\"\\d]+");
        std::map<std::string, std::string> names;
        std::vector<std::string> lines;
        std::ifstream file(mPath);
        // The first pass only collects names, because a line can mention an object whose head
        // comes later. Each line is stored after the body has looked at it.
        for (std::string line; std::getline(file, line); lines.push_back(line)) {
            // The head must match the whole line. For example, 12, "Model::wall", "Mesh" { maps 12
            // to wall, while an empty name as in "NodeAttribute::" maps the number to
            // NodeAttribute.
            if (std::smatch found; std::regex_match(line, found, head))
                names[found[1]] = found[3].length() ? found[3] : found[2];
        }
        std::string text;
        for (const std::string& line : lines) {
            // Other lines keep their digits, since a value such as a version or a count could
            // happen to equal an object number.
            const bool hasNumbers = std::regex_match(line, head) || std::regex_match(line, others);
            for (std::sregex_iterator part(line.begin(), line.end(), token), end; part != end; ++part) {
                // A number without a known head stays as it is, like the 0 that stands for the
                // root node in connections.
                const auto name = hasNumbers ? names.find(part->str()) : names.end();
                text += name != names.end() ? name->second : part->str();
            }
            text += '\n';
        }
        return text;
    }

    /// What stands in a block of the file at the top level, without blanks at the beginnings of lines.
    std::string ReadSection(const std::string& name)
    {
        const std::string text = ReadText();
        // The line break in front ties the match to the start of a line, so an indented block with
        // the same name is not found.
        const size_t begin = text.find("\n" + name + ":  {\n");
        // Braces of nested blocks are indented, so the first one right after a line break closes
        // this block. It is not part of the result.
        const size_t end = text.find("\n}", begin);
        EXPECT_NE(begin, text.npos) << name;
        // The result starts with the line break before the name, which expected texts must
        // include. A missing block gives an empty string besides the failure recorded above.
        return begin == text.npos
                   ? ""
                   : std::regex_replace(text.substr(begin, end - begin), std::regex("\n +"), "\n");
    }

    // Members are initialized in the order of declaration: the path needs the folder, and the
    // scene needs the manager.
    KTemporaryFolder mFolder;
    std::string mPath = mFolder / "scene.nyx";
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    int mError = -1;
};

TEST_F(Nyx7Writer, WritesAScene)
{
    KNyxNode* wall = KNyxNode::Create(mManager, "wall");
    KNyxNode* door = KNyxNode::Create(mManager, "door");
    mScene->GetRootNode()->AddChild(wall);
    wall->AddChild(door);
    wall->SetNodeAttribute(KNyxMesh::Create(mManager, "brick"));
    KNyxSurfacePhong* red = KNyxSurfacePhong::Create(mManager, "red");
    wall->AddMaterial(red);
    // An object as the source of a property is expected as "OP" below, a property as the source of
    // a property as "PP".
    red->GetDiffuseColor().ConnectSrcObject(door);
    red->GetDiffuseFactor().ConnectSrcProperty(door->Visibility);
    ASSERT_TRUE(Export(mScene));

    const std::string text = ReadText();
    for (const char* part :
         {"ObjectType: \"Model\" {\n        Count: 2\n        PropertyTemplate: \"KNyxNode\" {",
          "Geometry: brick, \"Geometry::brick\", \"Mesh\" {", "Model: wall, \"Model::wall\", \"Mesh\" {",
          "RootNode: 0\n"})
        EXPECT_NE(text.find(part), text.npos) << part;
    // A parent has to stand before its child.
    EXPECT_LT(text.find("Model: wall"), text.find("Model: door"));
    // Compares the whole block, so an extra connection or a changed order fails too. Both letters
    // of a code tell the kinds of the two ends, source first.
    EXPECT_EQ(ReadSection("Connections"), "\nConnections:  {\n"
                                          "C: \"OO\",wall,0\n"
                                          "C: \"OO\",door,wall\n"
                                          "C: \"OO\",brick,wall\n"
                                          "C: \"OO\",red,wall\n"
                                          "C: \"OP\",door,red, \"DiffuseColor\"\n"
                                          "C: \"PP\",door, \"Visibility\",red, \"DiffuseFactor\"");
}

TEST_F(Nyx7Writer, WritesDocumentsInsideADocument)
{
    KNyxDocument* shop = KNyxDocument::Create(mManager, "shop");
    KNyxScene* room = KNyxScene::Create(shop, "room");
    // Created on the manager, not in the room; it must still be written as part of the room, to
    // whose root node it is added.
    KNyxNode* chair = KNyxNode::Create(mManager, "chair");
    room->GetRootNode()->AddChild(chair);
    KNyxObjectMetaData::Create(room, "tag");
    KNyxCollection::Create(room, "set")->AddMember(chair);
    chair->Show.ConnectSrcObject(room);
    // The source is the very document that is exported. This connection is expected as "EP",
    // unlike the "OP" of the room inside it.
    chair->Visibility.ConnectSrcObject(shop);
    ASSERT_TRUE(Export(shop));

    const std::string objects = ReadSection("Objects");
    // Each search goes on from the last match, so the order is checked as well: set, chair, tag,
    // although they were created as chair, tag, set. After a miss the later searches fail too.
    size_t at = 0;
    for (const char* head :
         {"Collection: set, \"Collection::set\", \"\", \"Doc\",room {",
          "Model: chair, \"Model::chair\", \"Null\", \"Doc\",room {",
          "ObjectMetaData: tag, \"ObjectMetaData::tag\", \"ObjectMetaData\", \"Doc\",room {"}) {
        at = objects.find(head, at);
        EXPECT_NE(at, objects.npos) << head << " is missing in" << objects;
    }
    EXPECT_EQ(objects.find("RootNode"), objects.npos); // it stands with its scene
    const std::string connections = ReadSection("Connections");
    for (const char* connection : {"\"OO\",room,shop", "\"OO\",chair,set", "\"OP\",room,chair, \"Show\"",
                                   "\"EP\",chair, \"Visibility\""})
        EXPECT_NE(connections.find(connection), connections.npos)
            << connection << " is missing in" << connections;
    EXPECT_EQ(ReadText().find("\nVersion5"), std::string::npos);
}

TEST_F(Nyx7Writer, DefinesAllTypesThatItWrites)
{
    KNyxCluster::Create(mScene, "alone"); // its class has another type
    KNyxGlobalCameraSettings& cameras = mScene->GetGlobalCameraSettings();
    cameras.CreateProducerCameras();
    // A changed value makes this camera differ from a fresh one, so its attribute has to be in the
    // file.
    cameras.GetCameraProducerTop()->FieldOfView.Set(10.0);
    ASSERT_TRUE(Export(mScene));
    const std::string text = ReadText();
    std::set<std::string> defined, written;
    // Four blanks and then a word: this takes the records directly in the block of objects, as
    // deeper lines have more blanks.
    const std::regex type("ObjectType: \"(\\w+)\""), record("\n    (\\w+): [^\\n]*\\{");
    // Kept in a variable because the regex iterators point into the string and would outlive a
    // temporary.
    const std::string definitions = ReadSection("Definitions");
    for (std::sregex_iterator found(definitions.begin(), definitions.end(), type), end; found != end; ++found)
        defined.insert((*found)[1]);
    // Cut out by hand, because ReadSection removes the blanks by which the pattern knows a record.
    const std::string objects =
        text.substr(text.find("\nObjects:"), text.find("\nConnections:") - text.find("\nObjects:"));
    for (std::sregex_iterator found(objects.begin(), objects.end(), record), end; found != end; ++found)
        written.insert((*found)[1]);
    EXPECT_EQ(written, (std::set<std::string>{"Deformer", "GlobalSettings", "Model", "NodeAttribute"}));
    // Works on sorted ranges, which sets are. More types may be defined than written, but not
    // fewer.
    EXPECT_TRUE(std::ranges::includes(defined, written));
    EXPECT_LT(objects.find("Producer Perspective"), objects.find("Producer Top"));
    // One camera was changed, beside the switcher that belongs to the scene.
    EXPECT_NE(ReadSection("Connections").find("C: \"OO\",NodeAttribute,Producer Top"), std::string::npos);
}

TEST_F(Nyx7Writer, TakesAlongWhatTheSceneRefersTo)
{
    KNyxDocument* shop = KNyxDocument::Create(mManager, "shop");
    KNyxDocument* paints = KNyxDocument::Create(shop, "paints");
    KNyxSurfacePhong* red = KNyxSurfacePhong::Create(paints, "red");
    KNyxSurfacePhong::Create(paints, "not used");
    KNyxTexture* grain = KNyxTexture::Create(paints, "grain");
    red->GetDiffuseColor().ConnectSrcObject(grain);
    // With the connection above this closes a circle between the two, so following sources must
    // end at objects already met.
    grain->ConnectSrcObject(red); // round and round
    red->GetShininess().Set(7.0);
    // The clone refers to red. Its shininess of 7 is not set on the clone itself, while the
    // reflection factor below is its own value.
    KNyxSurfacePhong* wall = red->TypedClone(mScene);
    wall->SetName("wall");
    wall->GetReflectionFactor().Set(0.5);
    // Belongs to no document, so a clone of it cannot point to an original in the file.
    KNyxSurfacePhong* loose = KNyxSurfacePhong::Create(mManager, "no document");
    loose->GetShininess().Set(8.0);
    loose->TypedClone(mScene)->SetName("own");

    // Counted before and after, so that documents made just for the export must be gone again.
    const int documentCount = KNyxGetManagerSrcCount<KNyxDocument>(mManager);
    ASSERT_TRUE(Export(mScene));
    EXPECT_EQ(KNyxGetManagerSrcCount<KNyxDocument>(mManager), documentCount);
    const std::string text = ReadText();
    for (const char* part :
         {"Document: shop, \"shop\", \"Document\"", "Document: paints, \"paints\", \"Document\"",
          "Reference: \"Reference_1\", \"Internal\" {\n        Object: red, \"Material::red\"\n"
          "        DocumentPath: \"scene\", \"Externals\", \"shop\", \"paints\"",
          "Material: red, \"Material::red\", \"\", \"Doc\",paints", "C: \"OP\",grain,red, \"DiffuseColor\"",
          "Material: wall, \"Material::wall\", \"\", \"ReferenceTo\", \"Reference_1\" {\n        Version: "
          "102\n"
          "        Properties70:  {\n            P: \"ReflectionFactor\""})
        EXPECT_NE(text.find(part), text.npos) << part;
    // The original has to come before the clone that refers to it.
    EXPECT_LT(text.find("Material: red"), text.find("Material: wall"));
    // What lies nowhere is not in the file, so its values are.
    EXPECT_NE(text.find("\"ShininessExponent\"", text.find("Material: own, \"Material::own\", \"\" {")),
              text.npos);

    KNyxScene* copy = KNyxScene::Create(mManager, "");
    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    ASSERT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(copy));
    const KNyxSurfaceMaterial* readWall = copy->GetMaterial("wall");
    // The record of the clone starts with the reflection factor; the 7 comes back by way of its
    // reference to red.
    EXPECT_EQ(readWall->FindProperty("ShininessExponent").Get<double>(), 7);
    EXPECT_EQ(readWall->FindProperty("ReflectionFactor").Get<double>(), 0.5);
    EXPECT_STREQ(readWall->GetReferenceTo()->GetDocument()->GetPathToRootDocument(),
                 "scene::Externals::shop::paints");
    EXPECT_EQ(copy->GetMaterial("own")->FindProperty("ShininessExponent").Get<double>(), 8);

    EXPECT_EQ(red->GetDocument(), paints);
    EXPECT_EQ(grain->GetDocument(), paints);
    // The export must leave its source as it was: red, "not used" and grain are still members,
    // with red first.
    EXPECT_EQ(paints->GetMemberCount(), 3);
    EXPECT_EQ(paints->GetMember(0), red);
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxDocument>(), 0);
}

TEST_F(Nyx7Writer, EmbedsTheFilesThatPropertiesReferTo)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    // As the properties have them, in the order of their full paths.
    const std::string up =
        "../" + std::filesystem::path(mPath).parent_path().filename().string() + "/up/a.png";
    // Two full paths, one relative path, and one that goes up a folder and back down into the same
    // one.
    const std::string urls[] = {mFolder / "Maps/in.png", mFolder / "scene.qmd/maps/in.png",
                                "some/my..map.png", up};
    KNyxObject* user = KNyxGenericNode::Create(mScene, "user");
    for (const std::string& url : urls) {
        // A full path on the right replaces the folder on the left, so this line serves both kinds
        // of URL.
        const std::filesystem::path path = std::filesystem::path(mPath).parent_path() / url;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << "picture";
        // Named after its URL, so that the four properties differ and the consumers can be told
        // apart.
        KNyxProperty::Create(user, url.c_str(), DTXRefUri).Set(KString(url.c_str()));
    }
    ASSERT_TRUE(Export(mScene));
    const std::string section = ReadSection("Embedding");
    size_t at = 0;
    // The first two names would differ just by case if the second came without its numbered
    // folder. The dots within my..map.png are part of a name, not a step upwards, and up loses the
    // three characters of its leading "../".
    for (const std::string& name : {std::string("Maps/in.png"), std::string("0000/maps/in.png"),
                                    std::string("some/my..map.png"), up.substr(3)}) {
        at = section.find("Filename: \"" + name + "\"\n", at);
        EXPECT_NE(at, section.npos) << name << " is missing in" << section;
    }
    // The 7 bytes of "picture" are written as Base64, where the single byte left after two groups
    // of three gives the two equal signs. The consumer line holds the object, replaced by its name
    // in ReadText, and the property.
    EXPECT_NE(section.find("Content: 7 {\nBinaryData: \"cGljdHVyZQ==\"\n}\n"
                           "Consumers:  {\nConsumer: user, \"some/my..map.png\",0\n}"),
              section.npos)
        << section;
}

TEST_F(Nyx7Writer, KeepsTheOldFileWhenItFails)
{
    std::ofstream(mPath) << "old";
    KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
    exporter->SetFileFormat(eBinary);
    exporter->Initialize(mPath.c_str());
    // Options of the OBJ writer do not fit this format, which makes the export fail.
    EXPECT_FALSE(exporter->Export(mScene, KNyxStreamOptionsObjWriter::Create(mManager, "")));
    // Still the three bytes of "old".
    EXPECT_EQ(std::filesystem::file_size(mPath), 3);
    EXPECT_TRUE(Export(mScene, eBinary));
    EXPECT_GT(std::filesystem::file_size(mPath), 3);
}

TEST_F(Nyx7Writer, WritesIntoAFieldFileOfItsCaller)
{
    KNyxNode::Create(mScene, "lamp");
    KNyxWriterNyx7 writer(*mManager, *KNyxExporter::Create(mManager, ""), 0);
    KNyxStreamOptions* options = writer.CreateWriteOptions();
    KNyx file;
    file.Nyx7Support(true);
    // The caller creates and owns the field file here, and the writer just fills it.
    ASSERT_TRUE(file.ProjectCreateEmpty(mPath.c_str(), &writer, 7000, false, false));
    EXPECT_TRUE(writer.WriteToFieldFile(mScene, options, &file));
    // Works only if the writer has left the file open, with its own blocks closed, so that the new
    // field lands at the top level.
    file.FieldWriteI("More", 1);
    file.ProjectClose();
    EXPECT_NE(ReadSection("Objects").find("Model: lamp"), std::string::npos);
    EXPECT_NE(ReadText().find("\nMore: 1"), std::string::npos);

    // Without a file there is nowhere to write, which must show in both the result and the error.
    EXPECT_FALSE(writer.WriteToFieldFile(mScene, options, nullptr));
    EXPECT_EQ(writer.GetLastErrorID(), KNyxWriter::eFileNotCreated);
}

TEST_F(Nyx7Writer, NamesWhatAFileCannotHold)
{
    // Has no name, so the message about the array has to name the node "terrain" instead.
    auto* mesh = KNyxMesh::Create(mScene, "");
    mesh->InitControlPoints(1000);
    KNyxNode* node = KNyxNode::Create(mScene, "terrain");
    mScene->GetRootNode()->AddChild(node);
    node->SetNodeAttribute(mesh);
    KNyxWriterNyx7 writer(*mManager, *KNyxExporter::Create(mManager, ""), 0);
    KNyxStreamOptions* options = writer.CreateWriteOptions();
    // The first pass hits the limit for a single array, the second the limit for the file as a
    // whole.
    for (const bool isArray : {true, false}) {
        KNyx file;
        file.Nyx7Support(true);
        ASSERT_TRUE(file.ProjectCreateEmpty(mPath.c_str(), &writer, 7000, true, false));
        // Lowering a limit to 5000 bytes lets a mesh of 1000 points exceed it, without gigabytes
        // of data. The message still speaks of 4 GiB.
        KNyxImpl& state = KNyxImpl::Of(file);
        (isArray ? state.mMostBytesOfArray : state.mMostBytes) = 5000;
        EXPECT_FALSE(writer.WriteToFieldFile(mScene, options, &file));
        const KString text = writer.GetLastErrorString();
        EXPECT_NE(text.View().find(isArray ? "\"terrain\" has an array" : "larger than 4 GiB"),
                  std::string::npos)
            << text.Buffer();
    }
}

TEST_F(Nyx7Writer, SumsUpWhatAProtectedFileHolds)
{
    KNyxNode::Create(mScene, "node");
    mScene->CreateTake("walk");
    KNyxTakeInfo take;
    // Must equal the name given to CreateTake, as the name links this span to the take.
    take.mName = "walk";
    take.mLocalTimeSpan = {3, 5};
    mScene->SetTakeInfo(take);
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "secret");
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", true);
    // With "node" above there are three nodes beside the root, yet the summary is expected to
    // count 2 models, so this name keeps one of them out of the count.
    KNyxNode* node = KNyxNode::Create(mManager, "~nyxexport~");
    mScene->GetRootNode()->AddChild(node);
    node->AddChild(KNyxNode::Create(mManager, "below"));
    // Text is left out because it has no password protection.
    for (EFormat format : {eBinary, eEncrypted}) {
        ASSERT_TRUE(Export(mScene, format));
        KNyx file;
        file.Nyx7Support(true);
        ASSERT_TRUE(file.ProjectOpen(mPath.c_str(), nullptr));
        EXPECT_TRUE(file.IsPasswordProtected());
        EXPECT_TRUE(file.CheckPassword("secret"));
        // The summary lies in an extension section, so the main one is closed first.
        file.ProjectCloseSection();
        ASSERT_TRUE(file.ProjectOpenExtensionSection(0));
        ASSERT_TRUE(file.FieldReadBegin("Summary"));
        ASSERT_TRUE(file.FieldReadBlockBegin());
        EXPECT_EQ(file.FieldReadI("Template"), 1);
        EXPECT_EQ(file.FieldReadI("PasswordProtection"), 1);
        ASSERT_TRUE(file.FieldReadBegin("ContentCount"));
        ASSERT_TRUE(file.FieldReadBlockBegin());
        EXPECT_EQ(file.FieldReadI("Model"), 2);
        // Leaves the block of counts, since Takes stands beside it and not in it.
        file.FieldReadBlockEnd();
        ASSERT_TRUE(file.FieldReadBegin("Takes") && file.FieldReadBlockBegin());
        ASSERT_TRUE(file.FieldReadBegin("Take"));
        // The name is the value of the field itself and is read before its block is entered.
        EXPECT_STREQ(file.FieldReadC(), "walk");
        ASSERT_TRUE(file.FieldReadBlockBegin());
        EXPECT_EQ(file.FieldReadTS("LocalTime"), KTimeSpan(3, 5));
    }
}

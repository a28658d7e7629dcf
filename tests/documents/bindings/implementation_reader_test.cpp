/*
 * Checks how GetImplementation finds or builds the shader implementation of an object for a given
 * target name. If the object has no fitting implementation, a property with the target's name
 * leads to an XML description, which is parsed into an implementation with constants, tables and
 * operators and then connected to the object. Later calls find that result without the file. Each
 * test writes its descriptions into a temporary folder first, since the reader works on real
 * paths. Failures must give null and leave no objects behind.
 */
#include "nyxfilesdk/documents/bindings/binding_operator.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>

#include <sys/stat.h>

using namespace nyxsdk_cm_infra;

namespace
{

class ImplementationReader : public ManagerTest
{
protected:
    /// An object whose property names a description of its HLSL implementation.
    KNyxObject* MakeObject(const std::string& description, const char* target = "ImplementationHLSL")
    {
        // The stream is a temporary, so the file is flushed and closed at the end of this
        // statement, before anything reads it. Each call overwrites the same shader.xml, so an
        // earlier object's property then leads to the newer text.
        std::ofstream(mFolder / "shader.xml") << description;
        KNyxObject* object = Make("material");
        KNyxProperty::Create(object, target, DTString).Set(KString((mFolder / "shader.xml").c_str()));
        return object;
    }

    KTemporaryFolder mFolder;
};

// The text mixes cases that the reader has to sort out. Map_Constant and BINDINGS are understood
// despite their capitals, the second API element supplies the expected values, and the operator
// holds a map_bindings entry that must not turn up among its entries.
constexpr const char* kDescription = R"(<?xml version="1.0"?>
<implementation render="Metal">
    <language name="HLSL" version="3.0"/>
    <API name="OpenGL"/>
    <api name="DirectX" version="9.0c"/>
    <root_bindings name="Base"/>
    <constants>
        <float name="Gloss" val="0.5 of all"/>
        <integer name="Count" val="3"/>
        <boolean name="Shiny" val="Yes"/>
        <boolean name="Dull" val="1"/>
        <color name="Tint" valR="2" valG="-1"/>
        <string name="Author" val="Ann"/>
        <matrix name="Unknown" val="1"/>
    </constants>
    <bindings name="Base">
        <map_interface source="Diffuse" destination="COLOR0"/>
        <Map_Constant source="Gloss" destination="GLOSS"/>
        <map_operator source="Sum" destination="SUM"/>
        <map_bindings source="Other" destination="OTHER"/>
        <code val="metal.fx|gone/common.fx" tag="main"/>
        <desc tag="ui"/>
    </bindings>
    <BINDINGS name="Other" target="light"/>
    <operator name="Sum" function="AddOp">
        <map_interface source="Diffuse" destination="X"/>
        <map_bindings source="Other" destination="Y"/>
        <code val="metal.fx"/>
    </operator>
</implementation>)";

// Writes one line per entry, as in "KNyxPropertyEntry Diffuse COLOR0", so that a single comparison
// covers the number, order, types and texts of all entries. The type of the destination is checked
// on the way, because it is the same for each entry.
KString Print(const KNyxBindingTableBase& table)
{
    KString text;
    for (size_t i = 0; i < table.GetEntryCount(); ++i) {
        const KNyxBindingTableEntry& entry = table.GetEntry(i);
        text +=
            KString(entry.GetEntryType(true)) + ' ' + entry.GetSource() + ' ' + entry.GetDestination() + '\n';
        EXPECT_STREQ(entry.GetEntryType(false), "NyxSemanticEntry");
    }
    return text;
}

} // namespace

TEST_F(ImplementationReader, MakesWhatTheFileDescribes)
{
    KNyxObject* object = MakeObject(kDescription);
    // Only metal.fx is put on disk; gone/common.fx stays absent, so that both outcomes of
    // resolving a code file appear in one list.
    std::ofstream(mFolder / "metal.fx") << "code";
    const KNyxImplementation* implementation = GetImplementation(object, "ImplementationHLSL");
    ASSERT_NE(implementation, nullptr);
    EXPECT_EQ(implementation->RenderName, "Metal");
    EXPECT_EQ(implementation->LanguageVersion.Get(), "3.0");
    EXPECT_EQ(implementation->RenderAPI.Get() + implementation->RenderAPIVersion.Get(), "DirectX9.0c");

    // Values are normalised while reading. The float takes the number at the start of "0.5 of
    // all", "Yes" is true but "1" is not, and the colour is clamped and filled up: red 2 becomes
    // 1, green -1 becomes 0, the absent blue is 0 and the absent alpha 1. The unsupported matrix
    // type reads as an empty text.
    const std::pair<const char*, const char*> constants[] = {{"Gloss", "0.500000"},
                                                             {"Count", "3"},
                                                             {"Shiny", "true"},
                                                             {"Dull", "false"},
                                                             {"Tint", "1.000000,0.000000,0.000000,1.000000"},
                                                             {"Author", "Ann"},
                                                             {"Unknown", ""}};
    for (const auto& [name, value] : constants)
        EXPECT_EQ(implementation->GetConstants().Find(name).Get<KString>(), value) << name;

    const KNyxBindingTable* table = implementation->GetRootTable();
    ASSERT_NE(table, nullptr);
    EXPECT_EQ(Print(*table), "KNyxPropertyEntry Diffuse COLOR0\nKNyxConstantEntry Gloss GLOSS\n"
                             "KNyxOperatorEntry Sum SUM\nKNyxBindingsEntry Other OTHER\n");
    EXPECT_EQ(table->TargetType.Get(), "default");
    // The file that exists is given with its full path. The absent one keeps its relative path,
    // with a backslash as separator, and the bar still divides the two.
    const KString files = KString((mFolder / "metal.fx").c_str()) + "|gone\\common.fx";
    EXPECT_EQ(table->CodeAbsoluteURL.Get().ConvertToFileName(), files);
    EXPECT_EQ(table->CodeRelativeURL.Get(), table->CodeAbsoluteURL.Get());
    EXPECT_EQ(table->CodeTAG.Get() + table->DescTAG.Get(), "mainui");
    // The desc element has a tag but no val, so the tag is set while the URL stays empty.
    EXPECT_EQ(table->DescAbsoluteURL.Get(), nyxURI());
    EXPECT_EQ(implementation->GetTableByTargetType("light"), implementation->GetTable(1));
    EXPECT_EQ(Print(*implementation->GetOperatorByTargetName("Sum")), "KNyxPropertyEntry Diffuse X\n");

    // With the description gone, a second call can succeed only by finding the implementation
    // already connected to the object. The single source object shows that it was not added twice.
    std::filesystem::remove(mFolder / "shader.xml");
    EXPECT_EQ(GetImplementation(object, "ImplementationHLSL"), implementation) << "the object has it now";
    EXPECT_EQ(object->GetSrcObjectCount(), 1);
    // No project may remain registered in the manager once reading is over.
    EXPECT_EQ(mManager->GetXRefManager().GetXRefProjectCount(), 0);
}

TEST_F(ImplementationReader, GivesNothingElse)
{
    KNyxObject* other = MakeObject(kDescription, "ImplementationPreview");
    // Counted after the object and its property exist, so any difference comes from the reader
    // alone.
    const int count = CountObjects(*mManager);
    EXPECT_EQ(GetImplementation(other, "ImplementationPreview"), nullptr) << "the file describes another one";
    EXPECT_EQ(other->GetSrcObjectCount(), 0);
    EXPECT_EQ(CountObjects(*mManager), count) << "nothing of it is left";
    // Target names respect case. The object's property is called ImplementationHLSL, so the
    // lower-case name finds nothing.
    EXPECT_EQ(GetImplementation(MakeObject(kDescription), "implementationhlsl"), nullptr);
    EXPECT_EQ(GetImplementation(nullptr, "ImplementationHLSL"), nullptr);
    EXPECT_EQ(GetImplementation(Make("plain"), "ImplementationHLSL"), nullptr);

    // A description that breaks off is reported on standard output. Capturing it keeps the test
    // log quiet and lets the next check prove that something was printed.
    testing::internal::CaptureStdout();
    EXPECT_EQ(GetImplementation(MakeObject("<cut"), "ImplementationHLSL"), nullptr);
    EXPECT_NE(testing::internal::GetCapturedStdout(), "");
    KNyxObject* object = MakeObject(kDescription);
    // The property still exists here but is empty, which must count as having no description.
    object->FindProperty("ImplementationHLSL").Set(KString());
    EXPECT_EQ(GetImplementation(object, "ImplementationHLSL"), nullptr);
}

TEST_F(ImplementationReader, LooksForTheDescriptionBesideTheScene)
{
    // A project has another file of that name.
    std::filesystem::create_directory(mFolder / "project");
    std::ofstream(mFolder / "project/shader.xml") << "<a render='other'><api name='Tessane'/></a>";
    mManager->GetXRefManager().AddXRefProject("Project", (mFolder / "project").c_str());
    KNyxDocument* document = KNyxDocument::Create(mManager, "scene");
    // The document's URL fixes the folder in which relative names are looked up first. The file at
    // that URL need not exist.
    document->GetDocumentInfo()->DocumentUrl.Set(nyxURI((mFolder / "scene.nyx").c_str()));
    KNyxObject* object = MakeObject("<a render='own'><api name='Tessane'/></a>", "ImplementationGeneric");
    // Replaces the full path set by MakeObject with a bare name, which now fits both shader.xml
    // files. The render name "own" or "other" tells which one was read.
    object->FindProperty("ImplementationGeneric").Set(KString("shader.xml"));
    // Membership is what links the object to the document and so to its URL.
    document->AddMember(object);
    const KNyxImplementation* implementation = GetImplementation(object, "ImplementationGeneric");
    ASSERT_NE(implementation, nullptr);
    EXPECT_EQ(implementation->RenderName, "own");
}

TEST_F(ImplementationReader, ReadsDocumentTypesFromFilesAlone)
{
    // The document type gives api a default version of 9. The descriptions leave that attribute
    // out, so "9" means the file was read and an empty version means it was not.
    std::ofstream(mFolder / "type.dtd") << "<!ATTLIST api version CDATA '9'>";
    // Opening a pipe for reading normally waits for a writer, and none ever comes. If the reader
    // opened it, the test would hang instead of failing.
    ASSERT_EQ(mkfifo((mFolder / "pipe").c_str(), 0600), 0);
    // Relative names, file URLs and parameter entities all reach the regular file, while the pipe
    // and the http address are passed over without spoiling the rest of the description. In the
    // last case the refused entity does not keep type.dtd from being read.
    const std::pair<std::string, const char*> cases[] = {
        {"SYSTEM 'type.dtd'", "9"},
        {"SYSTEM 'file://" + mFolder / "type.dtd" + "'", "9"},
        {"[<!ENTITY % part SYSTEM 'type.dtd'> %part;]", "9"},
        {"SYSTEM 'pipe'", ""},
        {"SYSTEM 'http://host/type.dtd'", ""},
        {"SYSTEM 'type.dtd' [<!ENTITY % part SYSTEM 'pipe'> %part;]", "9"},
    };
    for (const auto& [type, version] : cases) {
        KNyxObject* object =
            MakeObject("<!DOCTYPE a " + type + "><a><api name='Tessane'/></a>", "ImplementationGeneric");
        const KNyxImplementation* implementation = GetImplementation(object, "ImplementationGeneric");
        ASSERT_NE(implementation, nullptr) << type;
        EXPECT_EQ(implementation->RenderAPIVersion.Get(), version) << type;
    }
}

TEST_F(ImplementationReader, PrefersWhatHostsAdded)
{
    KNyxObject* object = Make("material");
    KNyxImplementation* added[3];
    for (KNyxImplementation*& implementation : added) {
        implementation = KNyxImplementation::Create(mManager, "added");
        implementation->RenderAPI.Set("Tessane");
        object->AddImplementation(implementation);
    }
    // Changed after it was added, so the fit is judged when looking up. Of the two that still fit,
    // added[0] and added[1], the later one is taken.
    added[2]->RenderAPI.Set("other");
    EXPECT_EQ(GetImplementation(object, "ImplementationGeneric"), added[1]) << "the last one that fits";

    // Instances have what their models have.
    KNyxObject* instance = object->TypedClone();
    // Nothing has been added to the instance itself yet, so the answer comes from the object it
    // was cloned from.
    EXPECT_EQ(GetImplementation(instance, "ImplementationGeneric"), added[1]);
    instance->AddImplementation(added[0]->TypedClone());
    EXPECT_EQ(GetImplementation(instance, "ImplementationGeneric"), added[0]);
}

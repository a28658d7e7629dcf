/*
 * Writes objects, properties and binding tables to a text file and compares the text in full. Dump
 * makes a dumper for one item and reads back what it wrote, under the options in mOptions, which
 * tests change between calls. The tests cover rings, limits on what is written, sharing of one
 * file among dumpers, and very deep chains.
 */
#include "nyxfilesdk/utilities/dumper.h"

#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>

using namespace nyxsdk_cm_infra;

namespace
{

class Dumper : public ManagerTest
{
protected:
    std::string ReadFile() const
    {
        std::ifstream file(mPath);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    template <class Item>
    std::string Dump(const Item& item)
    {
        // The dumper is a temporary that is gone at the end of the statement, so the text is in
        // the file before it is read. Mode "w" empties the file first, so each call returns its
        // own text only.
        KNyxDumper(mPath.c_str(), "w").Dump(item, mOptions);
        return ReadFile();
    }

    KTemporaryFolder mFolder;
    // Built from mFolder, which must therefore be declared first.
    std::string mPath = mFolder / "dump.txt";
    // Without numbers the expected text can be written out, as it doesn't depend on the unique
    // IDs.
    KNyxDumperOptions mOptions = {.mShowNumbers = false};
};

} // namespace

TEST_F(Dumper, WritesRingsPropertiesAndBindings)
{
    KNyxObject *a = Make("a"), *b = Make("b");
    a->ConnectSrcObject(b);
    b->ConnectSrcObject(a);
    const KNyxProperty group = KNyxProperty::Create(a, "Group", DTCompound);
    KNyxProperty::Create(group, "Count", DTInteger).Set(7);
    KNyxProperty::Create(group, "Data", DTBlob);
    KNyxProperty::Create(a, "Link", DTReference).ConnectSrcObject(b);
    // An object that is already written is only named afterwards: "a" inside "b", and "b" below
    // "Link". This ends the ring.
    EXPECT_EQ(Dump(a), R"(
. . . . a [KNyxObjectMetaData]  {
. . . . . connect-to -> b [KNyxObjectMetaData]  {
        . . connect-to -> a
        . }
        . Group [Compound] { )"
                       R"(
        . . Count [Integer] { 7 }
        . . Data [Blob] { <blob> }
        . }
        . Link [Reference] { )"
                       R"(
        . . connect-to -> b
        . }
        })");

    KNyxBindingTable* table = KNyxBindingTable::Create(KNyxDocument::Create(mManager, "doc"), "table");
    KNyxBindingTableEntry& entry = table->AddNewEntry();
    entry.SetSource("from");
    entry.SetEntryType("S", true);
    entry.SetDestination("to");
    entry.SetEntryType("D", false);
    mOptions.mMaxChildren = 0;
    EXPECT_EQ(Dump(table), "\n. . . . table [KNyxBindingTable] <doc> {\n        . from [S] <=> to [D] }");
    mOptions.mBindingEntries = 0;
    mOptions.mShowDocument = false;
    // Without the document its angle brackets go, but the space on either side stays, hence two
    // spaces before the brace.
    EXPECT_EQ(Dump(table), "\n. . . . table [KNyxBindingTable]  { }");
}

TEST_F(Dumper, KeepsToItsLimits)
{
    KNyxObject* original = Make("original");
    KNyxObject* object = original->Clone(nullptr, KNyxObject::eCloneInstance);
    object->SetName("object");
    object->AddImplementation(KNyxImplementation::Create(mManager, "shader"));
    object->ConnectSrcObject(Make("first"));
    object->ConnectSrcObject(Make("second"));
    KNyxProperty::Create(object, "Count", DTInteger);
    mOptions.mMaxItems = 1;
    mOptions.mMaxConnections = 1;
    // A negative width must act like no indentation: the lines keep the margin of eight columns
    // and nothing more.
    mOptions.mIndentWidth = -3;
    EXPECT_EQ(Dump(object), R"(
. . . . object [KNyxObjectMetaData]  {
        reference-to -> original
        implementation -> shader
        connect-to -> first
        object
        })");

    // Only what was written in full has a number to refer to.
    mOptions = {.mMaxItems = 2, .mMaxImplementations = 0, .mFollowReferences = false};
    // With two items allowed, "object" and "first" are written in full. "second" would be the
    // third, so its connection shows 0, while the way back from "first" shows the number of
    // "object".
    object->GetSrcObject()->ConnectSrcObject(object);
    auto margin = [](KNyxObject* of) {
        // Pads the number with spaces to eight columns, so 42 is followed by six of them.
        return (std::to_string(of->GetUniqueID()) + "        ").substr(0, 8);
    };
    EXPECT_EQ(Dump(object), "\n" + margin(object) + "object [KNyxObjectMetaData]  {\n" +
                                margin(object->GetSrcObject()) +
                                ". connect-to -> first [KNyxObjectMetaData]  {" +
                                "\n        . . connect-to -> " + std::to_string(object->GetUniqueID()) +
                                "\n        . }\n        . connect-to -> 0\n        . 0\n        }");
}

TEST_F(Dumper, SharesItsFileAndWritesNothingOfNothing)
{
    EXPECT_EQ(Dump(KNyxProperty()) + Dump(static_cast<KNyxObject*>(nullptr)), "");
    // The folder "no" does not exist, so there is no file, and dumping to it must do no harm.
    KNyxDumper dumper((mFolder / "no/file").c_str(), "w");
    EXPECT_FALSE(dumper.GetFile());
    dumper.Dump(Make("lost"));

    dumper = KNyxDumper(mPath.c_str(), "w");
    // A temporary copy shares the file. Its end must not close it, as the next line still writes
    // there.
    KNyxDumper(dumper).GetFile();
    dumper.Dump(KNyxProperty::Create(Make(""), "Count", DTInteger));
    // Lets go of the last share, so the file is complete when it is read below.
    dumper = KNyxDumper();
    EXPECT_EQ(dumper.GetFile(), stdout);
    EXPECT_EQ(ReadFile(), "\n        Count [Integer] { 0 }");
}

TEST_F(Dumper, FollowsALongChainToItsEnd)
{
    KNyxNode* top = KNyxNode::Create(mManager, "last");
    for (int i = 1; i < 100'000; ++i) {
        KNyxNode* parent = KNyxNode::Create(mManager, "");
        // Builds the chain from its lower end: exchange makes the new parent the top and hands
        // over the former one as its child. The result is 100,000 nodes deep, too deep for a
        // dumper that needs much stack for each level.
        parent->AddChild(std::exchange(top, parent));
    }
    mOptions.mMaxChildren = 0;
    const std::string text = Dump(top);
    const size_t last = text.find("connect-to -> last [KNyxNode]  { }");
    ASSERT_NE(last, text.npos);
    // The column in which the text starts. It is 142 although 99,999 nodes stand above, so the
    // indentation must stop growing with the depth.
    EXPECT_EQ(last - text.rfind('\n', last) - 1, 8u + 134);
    EXPECT_TRUE(text.ends_with("\n        . }\n        }"));
}

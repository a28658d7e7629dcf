/*
 * Checks how a binding table keeps source and destination pairs in its entries, and how typed
 * views read and write one side of such an entry. A view works on an entry handed to it: its text
 * lands in the entry's source or destination, and the entry also records which type of view that
 * side belongs to. The tables and the mesh are made in the fixture's manager, while the entries
 * used with views are plain local objects.
 */
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/geometry/layers/layer.h"
#include "nyxfilesdk/geometry/layers/layer_entry_view.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

using BindingTable = ManagerTest;

} // namespace

TEST_F(BindingTable, KeepsEntriesInTheirOrder)
{
    KNyxBindingTable* table = KNyxBindingTable::Create(mManager, "table");
    EXPECT_EQ(table->DescTAG.Get() + table->CodeTAG.Get(), "shadershader");
    // All three entries share the destination "X", so the lookup by destination has to choose, and
    // the first entry wins. Sources differ, and their lookup respects case.
    for (const char* source : {"a", "b", "c"}) {
        KNyxBindingTableEntry& entry = table->AddNewEntry();
        EXPECT_STREQ(entry.GetEntryType(true), "NyxUnknownEntry");
        entry.SetSource(source);
        entry.SetDestination("X");
    }
    ASSERT_EQ(table->GetEntryCount(), 3u);
    EXPECT_EQ(table->GetEntryForDestination("X"), &table->GetEntry(0));
    EXPECT_EQ(table->GetEntryForSource("c"), &table->GetEntry(2));
    EXPECT_EQ(table->GetEntryForSource("C"), nullptr);
    EXPECT_EQ(table->GetEntryForSource(nullptr), nullptr);

    KNyxBindingTableEntryArray entries;
    // Room for ten with a single entry in use shows that a copy takes over the reserved capacity
    // and not just the content.
    entries.Reserve(10);
    entries.Add().SetSource("a");
    const KNyxBindingTableEntryArray copy = entries;
    EXPECT_EQ(copy.GetCapacity(), 10u);
    EXPECT_STREQ(copy[0].GetSource(), "a");
}

TEST_F(BindingTable, CopiesHaveEntriesAndInstancesHaveNone)
{
    KNyxBindingTable* table = KNyxBindingTable::Create(mManager, "table");
    table->TargetName.Set("Base");
    table->AddNewEntry().SetSource("a");

    // An instance starts without entries, whereas a copy gets entries of its own: writing "b" into
    // the copy must leave "a" in the original.
    const KNyxBindingTable* instance = table->TypedClone(nullptr, KNyxObject::eCloneInstance);
    KNyxBindingTable* copy = table->TypedClone(table, KNyxObject::eCloneCopy);
    EXPECT_STREQ(instance->GetName(), "table");
    EXPECT_EQ(instance->GetEntryCount(), 0u);
    EXPECT_STREQ(copy->GetName(), "");
    EXPECT_TRUE(table->IsConnectedSrcObject(copy));
    ASSERT_EQ(copy->GetEntryCount(), 1u);
    copy->GetEntry(0).SetSource("b");
    copy->TargetName.Set("Other");
    EXPECT_EQ(instance->TargetName.Get(), "Base");
    EXPECT_STREQ(table->GetEntry(0).GetSource(), "a");
}

TEST_F(BindingTable, ViewsReadAndWriteOneSideOfTheirType)
{
    KNyxBindingTableEntry entry;
    // Without the third argument the view does not claim a side that has no matching type yet, so
    // the write is dropped and the source stays empty.
    KNyxPropertyEntryView(&entry, true).SetProperty("ignored");
    EXPECT_STREQ(entry.GetSource(), "");
    KNyxPropertyEntryView source(&entry, true, true);
    source.SetProperty("Diffuse");
    EXPECT_STREQ(source.GetProperty(), "Diffuse");
    EXPECT_STREQ(entry.GetEntryType(true), "KNyxPropertyEntry");
    EXPECT_STREQ(KNyxOperatorEntryView(&entry, true).GetOperatorName(), "") << "of another type";
    EXPECT_FALSE(KNyxPropertyEntryView(&entry, false).IsValid()) << "the other side";

    // A view on no entry must accept every call: writes do nothing, Create fails and reads give an
    // empty text.
    KNyxConstantEntryView none(nullptr, true, true);
    none.SetConstantName("a");
    EXPECT_FALSE(none.IsValid() || none.Create());
    EXPECT_STREQ(none.GetConstantName(), "");
}

TEST_F(BindingTable, SemanticsEndInTheirIndex)
{
    // Digits at the end count as an index only behind a name of at least two characters here:
    // "TEXCOORD12" splits into "TEXCOORD" and 12, but "T1" and "12" stay whole with index 0.
    const std::tuple<const char*, const char*, int> cases[] = {{"TEXCOORD12", "TEXCOORD", 12},
                                                               {"UV0", "UV", 0},
                                                               {"NORMAL", "NORMAL", 0},
                                                               {"T1", "T1", 0},
                                                               {"12", "12", 0},
                                                               {"", "", 0}};
    for (const auto& [name, withoutIndex, index] : cases) {
        KNyxBindingTableEntry entry;
        KNyxSemanticEntryView view(&entry, false, true);
        view.SetSemantic(name);
        EXPECT_EQ(view.GetSemantic(true), name);
        EXPECT_EQ(view.GetSemantic(false), withoutIndex);
        EXPECT_EQ(view.GetIndex(), index) << name;
    }
}

TEST_F(BindingTable, EntriesLeadToLayerElements)
{
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
    mesh->CreateLayer();
    KNyxLayerElement* normals =
        mesh->GetLayer(0)->CreateLayerElementOfType(KNyxLayerElement::eNormals, false);
    KNyxBindingTableEntry entry;
    KNyxLayerEntryView view(&entry, true, true);
    // The three arguments become the source text "0,1,0": layer 0, the number of the normals type,
    // and 0 for no UV element.
    view.SetLayerElement(0, KNyxLayerElement::eNormals, false);
    EXPECT_STREQ(entry.GetSource(), "0,1,0");
    EXPECT_EQ(view.GetLayerElement(mesh), normals);
    EXPECT_EQ(view.GetLayerElement(nullptr), nullptr);

    // These name a type the layer lacks, a layer that does not exist, numbers out of range, or too
    // few or too many parts.
    for (const char* text : {"0,2,0", "1,1,0", "-1,1,0", "0,999,0", "0,-1,1", "0,1", "0,1,0,0"}) {
        entry.SetSource(text);
        EXPECT_EQ(view.GetLayerElement(mesh), nullptr) << text;
    }
    // The entry still holds "0,1,0,0" from the loop. A text that cannot be read must leave the
    // caller's three variables as they were.
    int layer = 7;
    auto type = KNyxLayerElement::eTangents;
    bool isUV = true;
    view.GetLayerElement(layer, type, isUV);
    EXPECT_TRUE(layer == 7 && type == KNyxLayerElement::eTangents && isUV);
}

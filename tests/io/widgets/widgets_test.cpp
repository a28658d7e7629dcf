/*
 * Takes widget definitions from XML or from the properties of an object, builds them into nodes
 * and views under a root, and checks what is bound, hidden, disabled or translated. The tests
 * share a fixture with one importer, one object, one root and one current instance, which Show
 * replaces. Trees are compared as short texts: Describe writes down a definition, GetOff the nodes
 * that are out of use. The later tests feed in rings, heavy sharing and long chains, and end the
 * parts in many orders.
 */
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/widgets/ui_definition_builder.h"
#include "nyxfilesdk/io/widgets/ui_importer.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_builder.h"
#include "nyxfilesdk/messages/localization_manager.h"
#include "nyxfilesdk/messages/xml_helper.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/scene.h"

#include "tests/io/widgets/test_host.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>
#include <functional>

using namespace test_host;

namespace
{

constexpr int kVersion6 = 0, kVersion7 = 3; // formats of the exporter

// B depends on A, and D lies in the detail of choice C2 and so depends on the value of C. While
// both values are zero, B and D are hidden, which GetOff reports as "-B-D".
const std::string kOutline = R"(
    <Boolean id="A"/>
    <Float id="B" label=" a &amp; b"><Dependency on="A" requires="true" else="hidden"/></Float>
    <ChooseList id="C">
        <Choice id="C1"/><!-- no widget --><Choice id="C2"/><ChoiceDetail id="C2"><Float id="D"/></ChoiceDetail>
    </ChooseList>)";

std::string Page(const std::string& fields) { return "<hlvui><Fields>" + fields + "</Fields></hlvui>"; }

/// The widgets inside: "Kind attribute=value(...) ".
std::string Describe(const KNyxObject* object)
{
    // Null gives "none", so a failed import differs from an empty definition, which gives an empty
    // text.
    if (!object)
        return "none";
    KString text;
    for (KNyxProperty next = object->GetFirstProperty(); next.IsValid(); next = object->GetNextProperty(next))
        text = text + " " + next.GetName() + "=" + next.Get<KString>();
    // The recursion follows source objects with no guard against rings, so a definition that
    // contains itself must not be passed in.
    for (int i = 0; const KNyxObject* widget = object->GetSrcObject(i); ++i) {
        // The runtime class holds the kind of a widget. Cutting the prefix turns KNyxUIWidgetSize
        // into "Size", and a widget with no kind of its own, KNyxUIWidgetDefinition, into
        // "Definition".
        KString kind = widget->GetRuntimeClassId().GetName();
        kind.FindAndReplace("KNyxUIWidget", "");
        text = text + "(" + kind + Describe(widget).c_str() + ")";
    }
    return text.Buffer();
}

// Writes down what it hears in order of arrival. mSay runs inside the update event, so a test can
// look at the state of that very moment instead of the state after the change.
struct Listener : knyxevents::KNyxListener
{
    void OnScript(const KNyxScriptEvent* event)
    {
        mHeard += event->GetNode()->GetName() + ":" + event->GetScript();
    }
    void OnUpdate(const KNyxUIUpdateEvent*) { mHeard += mSay(); }

    KString mHeard;
    std::function<const char*()> mSay = [] { return "update "; };
};

class Widgets : public ManagerTest
{
protected:
    // The body runs before the members end, so the instance goes while its root and builder are
    // still there. mInstance is null in tests that never show anything.
    ~Widgets() override { mBuilder.Destroy(mInstance); }

    KString Write(const std::string& name, const std::string& text)
    {
        // The stream is a temporary that closes at the end of this statement, so the text is on
        // disk before the path is handed out. A file of the same name is replaced.
        std::ofstream(mFolder / name) << text;
        return (mFolder / name).c_str();
    }
    // Each import goes through the same page.xml, and the definition takes its name from the file,
    // which is why widget names begin with "page".
    KNyxUIDefinition* Import(const std::string& text, KNyxObject* container = nullptr)
    {
        return mImporter->ImportUIDefinitionFromXML(Write("page.xml", text), container);
    }
    void Show(const KNyxUIDefinition* definition, const KNyxObject* object)
    {
        // The old instance must go first, and by way of the builder: that clears the nodes from
        // the root too, and a root with a living instance gets no second one. Build may return
        // null, which mInstance then keeps.
        mBuilder.Destroy(mInstance);
        mInstance = mBuilder.Build(*definition, *object, mRoot);
    }
    void Show(const std::string& fields) { Show(Import(Page(fields)), mObject); }
    /// The definition that comes back from a file of the scene.
    KNyxUIDefinition* SaveAndRead(KNyxScene* scene, int format)
    {
        // The file is overwritten by each call. The scene that is read stays alive after the
        // return, since the returned definition belongs to it.
        const std::string file = mFolder / "a.nyx";
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(format);
        EXPECT_TRUE(exporter->Initialize(file.c_str()) && exporter->Export(scene));
        KNyxScene* read = KNyxScene::Create(mManager, "");
        EXPECT_TRUE(mImporter->Initialize(file.c_str()) && mImporter->Import(read));
        return read->GetSrcObject<KNyxUIDefinition>();
    }
    KNyxProperty Add(const char* name, const KNyxDataType& type, KNyxObject* object = nullptr)
    {
        return KNyxProperty::Create(object ? object : mObject, name, type);
    }
    /// The names of the nodes that are hidden, "-B", or disabled, "!B".
    std::string GetOff()
    {
        KString names;
        // The walk includes the root, which has an empty name and is therefore passed over. A view
        // that is both hidden and disabled is listed as hidden.
        ForEachUINode(mRoot, [&](KNyxUINode& node) {
            KNyxUIView* view = node.GetView();
            if (view && !node.GetName().IsEmpty() && !(view->IsVisible() && view->IsEnabled()))
                names = names + (view->IsVisible() ? "!" : "-") + node.GetName();
        });
        return names.Buffer();
    }
    static int CountObjects()
    {
        // The kinds of widgets share the class id of KNyxUIWidgetDefinition, so these two counts
        // cover a whole definition, even where nothing points to its parts any more.
        return KNyxUIDefinition::ClassId.GetInstanceRef() + KNyxUIWidgetDefinition::ClassId.GetInstanceRef();
    }

    KTemporaryFolder mFolder;
    KNyxUIImporter* mImporter = KNyxUIImporter::Create(mManager, "");
    KNyxObject* mObject = Make("Object");
    Node mRoot;
    KNyxUIBuilder mBuilder;
    KNyxUIInstance* mInstance = nullptr;
};

} // namespace

TEST_F(Widgets, ReadsAndValidatesXml)
{
    // Reading and validity are separate results. Tags such as hlvui and pageinfo match in any
    // case, but a widget kind does not: "float" is read as a plain Definition and that page is
    // invalid. Only the first Fields element is read, attribute values keep their blanks, and
    // titles lose theirs. The hlvui element may be the root or one level below it, but not two.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"<x><HLVUI><pageinfo><TITLE> <!--no-->Hi </TITLE></pageinfo></HLVUI></x>", " TITLE=Hi", true},
        {"<hlvui><fields><Float a='' b=' 1'/></fields><Fields><x/></Fields></hlvui>", "(Float a= b= 1)",
         true},
        {"<hlvui><Fields><Size><float/></Size><Time/></Fields></hlvui>", "(Size(Definition))(Time)", false},
        {"<hlvui/>", "none", true},
        {"<x><y><hlvui><Fields/></hlvui></y></x>", "none", false}};
    for (auto [text, read, isValid] : cases) {
        EXPECT_EQ(Describe(Import(text)), read);
        EXPECT_EQ(mImporter->ValidateUIDefinition(KXmlRoot(XmlHelper::getBufferRootNode(text, 0)).get()),
                  isValid)
            << text;
    }
    // A name is put together from the ids on the way down: "page", then "a", then the empty id of
    // the inner Size, each joined by "::".
    EXPECT_STREQ(Import(Page("<Size id='a'><Size/></Size>"))->GetSrcObject()->GetSrcObject()->GetName(),
                 "page::a::");

    const KString decal = Write("DecalAppearanceUI.xml", Page(""));
    KNyxUIDefinition* made = mImporter->ImportUIDefinitionFromXML(decal, mObject);
    EXPECT_EQ(SourceNames(*mObject), "DecalAppearanceUI");
    // A container that is itself a definition is used as the result, so no second object is made.
    EXPECT_EQ(mImporter->ImportUIDefinitionFromXML(decal, made), made);
}

TEST_F(Widgets, DamagedFilesLeaveNothing)
{
    std::string deep, entities = "<!DOCTYPE hlvui [<!ENTITY e0 'ha'>";
    for (int i = 0; i < 10000; ++i)
        deep = "<Size>" + deep + "</Size>";
    // Taken before the failing imports, so that a half-built definition left by one of them would
    // show as a difference.
    const int count = CountObjects();
    EXPECT_FALSE(mImporter->ImportUIDefinitionFromXML((mFolder / "missing.xml").c_str(), mObject));
    // In turn: an empty file, a document cut off after 100 characters, ten thousand nested
    // widgets, and well-formed XML without an hlvui element.
    for (const std::string& text :
         {std::string(), Page(kOutline).substr(0, 100), Page(deep), std::string("<a/>")})
        EXPECT_FALSE(Import(text, mObject));
    EXPECT_EQ(CountObjects(), count);

    // Each entity holds the one before it twice, so e39 stands for 2^39 copies of "ha", about
    // 10^12 characters. The check below accepts a refused import as well as a short id, but not
    // the expansion.
    for (int i = 1; i < 40; ++i) {
        const std::string inner = "&e" + std::to_string(i - 1) + ";";
        entities += "<!ENTITY e" + std::to_string(i) + " '" + inner + inner + "'>";
    }
    EXPECT_LT(Describe(Import(entities + "]>" + Page("<Size id='&e39;'/>"))).size(), 20u);
}

TEST_F(Widgets, GeneratesFromProperties)
{
    KNyxUIDefinitionBuilder builder;
    EXPECT_FALSE(builder.HasUIDefinition());
    builder.Build(*mObject);
    EXPECT_EQ(Describe(&builder.GetUIDefinition()), "");

    const KNyxProperty group = Add("G", DTInteger);
    // A blob gets no widget, so it is missing from the expected texts below, while the Uri becomes
    // a String.
    Add("Blob", DTBlob);
    Add("U", DTUri);
    // As a child of G, this property gets the id "G|M", its full path, while its label is the bare
    // name. The enum value serves as both id and label of its choice.
    KNyxProperty mode = KNyxProperty::Create(group, "M", DTEnum);
    mode.AddEnumValue("x");
    builder.Build(mode);
    // An invalid property leaves the last result standing, whereas the later build from the object
    // replaces it. G has a child there and so becomes a panel around the list instead of a field
    // of its own.
    builder.Build(KNyxProperty());
    const std::string list = "(ChooseList id=G|M label=M(Choice id=x label=x))";
    EXPECT_EQ(Describe(&builder.GetUIDefinition()), list);
    builder.Build(*mObject);
    EXPECT_EQ(Describe(&builder.GetUIDefinition()),
              "(StackPanel id=Object label=Object(StackPanel id=G label=G" + list +
                  ")(String id=U label=U))");
}

TEST_F(Widgets, FindsTheDefinitionOfAnObject)
{
    KNyxUIDefinitionBuilder builder;
    KNyxProperty path = Add("UIDefinition", DTString);
    // This instance has no definition or path of its own set here, so what the builder finds for
    // it must come from mObject.
    const KNyxObject* instance =
        KNyxObjectMetaData::CreateForClone(mManager, "", KNyxCast<KNyxObjectMetaData>(mObject));
    KNyxUIDefinition* original = Import(Page("<Size/>"));
    original->Clone(mObject, KNyxObject::eCloneInstance);
    builder.Build(*instance);
    // The address is compared, not the content: the builder goes back from the clone in mObject to
    // the definition it was made from, and hands that out without a copy. Once the original is
    // destroyed, the builder has none.
    EXPECT_EQ(&builder.GetUIDefinition(), original);
    original->Destroy();
    EXPECT_FALSE(builder.HasUIDefinition());

    path.Set(Write("own.xml", Page("<Time/>")));
    builder.Build(*instance);
    EXPECT_EQ(Describe(&builder.GetUIDefinition()), "(Time)");
    // A named file that holds no definition leaves the builder with nothing; it keeps neither the
    // previous result nor generates a replacement.
    path.Set(Write("own.xml", "<a/>"));
    builder.Build(*instance);
    EXPECT_FALSE(builder.HasUIDefinition());

    // With this file name, the bitmap of the map connected to decApp_diffuse gets a widget ahead
    // of those from the file. Its node is bound to the property of the map, not to one of mObject.
    KNyxObject* map = Make("Map");
    const KNyxProperty bitmap = Add("unifiedbitmap_Bitmap", DTString, map);
    Add("decApp_diffuse", DTColor3).ConnectSrcObject(map);
    path.Set(Write("DecalAppearanceUI.xml", Page("<Time/>")));
    builder.Build(*mObject);
    EXPECT_EQ(Describe(&builder.GetUIDefinition()),
              "(String id=unifiedbitmap_Bitmap label=unifiedbitmap_Bitmap)(Time)");
    Show(&builder.GetUIDefinition(), mObject);
    EXPECT_EQ(mRoot.GetChildren()[0]->GetProperty(), bitmap);
    EXPECT_STREQ(bitmap.GetLabel(), "Decal Image File");
}

TEST_F(Widgets, GeneratedOnesAreAllBound)
{
    // The settings object must exist before IOSettingsRef can refer to it in the next line.
    KNyxIOSettings::AllocateIOSettings(*mManager);
    const KNyxObject* objects[] = {&KNyxIOSettings::IOSettingsRef(), KNyxLight::Create(mManager, "Light")};
    for (const KNyxObject* object : objects) {
        KNyxUIDefinitionBuilder builder;
        builder.Build(*object);
        Show(&builder.GetUIDefinition(), object);
        int bound = 0;
        // The outermost panel is named after the object and not after a property, so the check
        // starts with its children.
        for (KNyxUINode* top : mRoot.GetChildren()[0]->GetChildren()) {
            ForEachUINode(*top, [&](KNyxUINode& node) {
                // Choices stand for values of an enum and have no property of their own to
                // compare.
                if (node.GetUIDefinition().IsRuntime(mManager->FindClass("KNyxUIWidgetChoice")))
                    return;
                EXPECT_EQ(node.GetProperty().GetHierarchicalName(), node.GetName());
                ++bound;
            });
        }
        // Without this, a definition that produced no nodes would pass, as the comparison above
        // would never run.
        EXPECT_GT(bound, 10);
    }
}

TEST_F(Widgets, DefinitionsSurviveFilesAndClones)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    KNyxUIDefinition* definition = Import("<hlvui><PageInfo><Title>T</Title></PageInfo><Fields>" + kOutline +
                                              "<Unknown id='E'/></Fields></hlvui>",
                                          scene);
    // Taken before the first export, so both formats and both kinds of clone are held against the
    // same text, the unknown element included.
    const std::string expected = Describe(definition);

    for (int format : {kVersion6, kVersion7})
        EXPECT_EQ(Describe(SaveAndRead(scene, format)), expected) << format;

    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        const KNyxCloneManager::CloneSetElement how(KNyxCloneManager::sConnectToClone, 0, type);
        KNyxCloneManager::CloneSet set;
        set.Insert(definition, how);
        // The set starts with the definition alone; its widgets are added before cloning, so that
        // they are cloned along with it. The clone is then looked up under its original.
        KNyxCloneManager().AddDependents(set, definition, how, KNyxUIObject::ClassId, 10);
        ASSERT_TRUE(KNyxCloneManager().Clone(set, nullptr));
        EXPECT_EQ(Describe(set[definition].mObjectClone), expected);
    }
}

TEST_F(Widgets, ChangesShowAndHideAndThenRefresh)
{
    KNyxProperty a = Add("A", DTBool), c = Add("C", DTInteger);
    Show(kOutline);
    EXPECT_EQ(GetOff(), "-B-D");
    KNyxUINode* node = mInstance->FindNode("A");
    // The node already has this property and this view. Giving them again must neither drop them
    // nor connect them twice, or the listener would hear nothing or hear "after " more than once.
    node->SetProperty(a);
    node->AdoptView(node->GetView());
    Listener listener;
    // By the time the view of A hears of the change, B must be visible already, which leaves only
    // D off. Setting C afterwards shows D but sends no update to this view, so a single "after "
    // remains.
    listener.mSay = [&] { return GetOff() == "-D" ? "after " : "before "; };
    listener.Bind(*node->GetView(), &Listener::OnUpdate);
    a.Set(true);
    c.Set(1);
    EXPECT_EQ(GetOff(), "");
    EXPECT_EQ(listener.mHeard, "after ");
}

TEST_F(Widgets, ConditionsDecide)
{
    // Values count positions, and the Label takes one too: AB is 0, A is 1, the Label 2 and C 3.
    // So a condition on C is met only while V is 3, and with onebased='1' a condition on A is met
    // at 2.
    const std::string choices = "<Choice id='AB'/><Choice id='A'/><Label/><Choice id='C'/>";
    const std::string list = "<ChooseList id='V'>" + choices + "</ChooseList>";
    const std::string fromOne = "<ChooseList id='V' onebased='1' fullyvisible='1'>" + choices;
    auto x = [](const std::string& how) { return "<Size id='X'><Dependency " + how + "/></Size>"; };
    auto hidden = [&](const std::string& how) { return x("on='V' else='hidden' " + how); };
    // What is off while V is 0, 1, 2 and 3.
    const std::pair<std::string, const char*> cases[] = {
        {"<Boolean id='V'/>" + x("on='V' requires='true' not='true' else='disable'"), ",!X,!X,!X,"},
        {"<Boolean id='V'/>" + x("on='V' requires='true' else='Hidden'"), ",,,,"},
        {"<Boolean id='unbound'/>" + x("on='unbound' not='true' else='hidden'"), "-X,-X,-X,-X,"},
        {"<Integer id='V'/>" + hidden("requires='1'"), ",,,,"},
        {"<StackPanel id='V'><Percent id='V'/></StackPanel>" + hidden("requires='2.0'"), "-X,-X,,-X,"},
        {list + hidden("requires='AB|A'"), ",,-X,-X,"},
        {list + hidden("requires='C'"), "-X,-X,-X,,"},
        {list + hidden("requires=''"), ",,,,"},
        {fromOne + "</ChooseList>" + hidden("requires='A'"), "-X,-X,,-X,"},
        {fromOne + "<ChoiceDetail id='A'><Size id='X'><Size id='Y'/></Size></ChoiceDetail></ChooseList>",
         "!X!Y,,!X!Y,!X!Y,"},
        {"<Boolean id='V'/><Dependency on='V' else='hidden'/>", ",-V,-V,-V,"},
        {"<Boolean id='V'><Dependency on='V' else='disable'/></Boolean>", ",!V,!V,!V,"}};
    // One integer property serves all the cases, so a Boolean widget reads 1, 2 and 3 alike as
    // true.
    KNyxProperty value = Add("V", DTInteger);
    for (const auto& [fields, expected] : cases) {
        Show(fields);
        std::string off;
        for (int i = 0; i < 4; ++i) {
            value.Set(i);
            off += GetOff() + ",";
        }
        EXPECT_EQ(off, expected) << fields;
    }
}

TEST_F(Widgets, AreShownWhileAllThatGovernThemAllowIt)
{
    KNyxProperty a = Add("A", DTBool), b = Add("B", DTBool);
    auto on = [](const std::string& id, const std::string& value) {
        return "<Dependency on='" + id + "' requires='" + value + "' else='hidden'/>";
    };
    // Of two dependencies on one widget the last one counts.
    Show("<Boolean id='A'/><Boolean id='B'/><Size id='G'>" + on("A", "true") + "<Size id='X'>" +
         on("B", "true") + "</Size><Size id='Y'/></Size><Size id='Z'>" + on("A", "false") + on("A", "true") +
         on("B", "true") + "</Size>");
    // Steps come back to earlier states to check both directions. With A true and B false, G and Y
    // return, but X stays hidden by its own condition and Z by its condition on B. With A false
    // and B true, X meets its condition but is hidden along with G.
    const std::tuple<bool, bool, const char*> steps[] = {
        {false, false, "-G-X-Y-Z"}, {true, false, "-X-Z"}, {false, false, "-G-X-Y-Z"},
        {false, true, "-G-X-Y-Z"},  {true, true, ""},      {true, false, "-X-Z"}};
    for (auto [isA, isB, off] : steps) {
        a.Set(isA);
        b.Set(isB);
        EXPECT_EQ(GetOff(), off) << isA << isB;
    }
}

TEST_F(Widgets, PathsLeadIntoConnectedObjectsAndRingsEnd)
{
    KNyxObject *owned = Make("Owned"), *shared = Make("Shared"), *other = Make("Other");
    // Both objects are sources of mObject, but shared is a source of other as well. The checks
    // below show the difference: A is taken from owned ahead of mObject itself, while B comes from
    // mObject and not from shared.
    mObject->ConnectSrcObject(owned);
    owned->ConnectSrcObject(mObject);
    mObject->ConnectSrcObject(shared);
    other->ConnectSrcObject(shared);
    Add("A", DTBool);
    Add("B", DTBool, shared);
    const KNyxProperty a = Add("A", DTBool, owned), b = Add("B", DTBool);
    Add("LookAt", DTReference).ConnectSrcObject(other);
    // The two references lead in a circle, so "LookAt|LookAt|B" goes to other, back to mObject and
    // ends at its B. "LookAt|A" stops at other, which has no A, and stays unbound.
    Add("LookAt", DTReference, other).ConnectSrcObject(mObject);

    KNyxUIDefinition* definition =
        Import(Page("<Size id='A'><Size id='B'/></Size><Size id='LookAt|LookAt|B'/><Size id='LookAt|A'/>"));
    KNyxObject* inner = definition->GetSrcObject()->GetSrcObject();
    // Now B contains A, which contains B. The next line puts B under the second widget too.
    inner->ConnectSrcObject(definition->GetSrcObject());
    definition->GetSrcObject(1)->ConnectSrcObject(inner);
    Show(definition, mObject);
    KString names;
    ForEachUINode(mRoot, [&](KNyxUINode& node) { names += node.GetName() + " "; });
    // A widget may appear in several branches but not inside itself: the first branch stops after
    // A and B, the second after B and A. The leading blank comes from the root, whose name is
    // empty.
    EXPECT_EQ(names, " A B LookAt|LookAt|B B A LookAt|A ");
    EXPECT_EQ(mInstance->FindNode("A")->GetProperty(), a);
    EXPECT_EQ(mInstance->FindNode("B")->GetProperty(), b);
    EXPECT_EQ(mInstance->FindNode("LookAt|LookAt|B")->GetProperty(), b);
    EXPECT_FALSE(mInstance->FindNode("LookAt|A")->GetProperty().IsValid());
}

TEST_F(Widgets, SharingWithoutMeasureBuildsNothing)
{
    // Levels of two widgets, each inside both of the level above.
    for (auto [levels, nodes] : {std::pair(64, 0), {10, 2046}}) {
        // Ten levels give 2 + 4 + ... + 1024 = 2046 nodes. With 64 levels the sum would be 2^65 -
        // 2, and the build is refused as a whole: no nodes and a null instance.
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        std::vector<KNyxObject*> above{Import(Page(""), scene)};
        for (int i = 0; i < levels; ++i) {
            const std::vector<KNyxObject*> level{KNyxUIWidgetDefinition::Create(mManager, ""),
                                                 KNyxUIWidgetDefinition::Create(mManager, "")};
            // The loop runs over the old level while above already holds the new one; the vector
            // returned by exchange lives until the loop ends.
            for (KNyxObject* parent : std::exchange(above, level))
                ASSERT_TRUE(parent->ConnectSrcObject(level[0]) && parent->ConnectSrcObject(level[1]));
        }
        Show(SaveAndRead(scene, kVersion7), mObject);
        // Starts below zero because the walk counts the root as well.
        int count = -1;
        ForEachUINode(mRoot, [&](KNyxUINode&) { ++count; });
        EXPECT_EQ(count, nodes);
        EXPECT_EQ(mInstance != nullptr, nodes > 0);
    }
}

TEST_F(Widgets, DoubledDependenciesAndEndlessIdsEnd)
{
    KNyxProperty first = Add("0", DTBool);
    std::string fields = "<Boolean id='0'/>";
    // Each widget depends twice on the one before it. Following both dependencies down the whole
    // chain would double the work at each of 64 steps, so this ends only if that is avoided.
    for (int i = 1; i <= 64; ++i) {
        const std::string on = "<Dependency requires='true' on='" + std::to_string(i - 1) + "' else=";
        fields +=
            "<Boolean id='" + std::to_string(i) + "'>" + on + "'hidden'/>" + on + "'disable'/></Boolean>";
        Add(KString(i), DTBool).Set(true);
    }
    // The last id is a path of a million separators, which must be worked through without running
    // out of stack or time.
    Show(fields + "<Size id='" + std::string(1'000'000, '|') + "'/>");
    // Only widget 1 is off: its condition fails because property 0 is false. Widget 2 looks at the
    // value of 1, which is true, and not at whether 1 is visible.
    EXPECT_EQ(GetOff(), "-1");
    first.Set(true);
    EXPECT_EQ(GetOff(), "");
}

TEST_F(Widgets, AViewThatEndsWithTheRootMaySetAProperty)
{
    struct LastWords : View
    {
        LastWords(KNyxUINode* node, const KNyxProperty& property) : View(node), mProperty(property) {}
        // The property is still a living member here, so the change goes out while the tree is
        // being taken down.
        ~LastWords() override { mProperty.Set(true); }
        KNyxProperty mProperty;
    };
    const KNyxProperty a = Add("A", DTBool);
    Listener listener;
    {
        Node root;
        // The order of the widgets matters: when the view of D ends, C is already gone and A is
        // still there to hear the change.
        KNyxUIInstance* instance =
            mBuilder.Build(*Import(Page("<Size id='C'><Dependency on='A' else='hidden'/></Size>"
                                        "<Size id='D'/><Boolean id='A'/>")),
                           *mObject, root);
        KNyxUINode* node = instance->FindNode("D");
        node->AdoptView(new LastWords(node, a));
        listener.Bind(*instance->FindNode("A")->GetView(), &Listener::OnUpdate);
        // The nodes and views stay with the root after this, so LastWords speaks only when the
        // root ends at the closing brace.
        instance->Destroy();
    }
    EXPECT_EQ(listener.mHeard, "update "); // and C, which had ended, was left alone
}

TEST_F(Widgets, InstancesSendOnEvents)
{
    Show("<Size id='A' OnPaint=''><Size id='B' OnPaint='draw '/></Size>");
    Listener listener;
    listener.Bind(*mInstance, &Listener::OnScript);
    listener.Bind(*mInstance, &Listener::OnUpdate);
    // The root and A are painted too, but an empty script sends no event, so only B is heard.
    ForEachUINode(mRoot, [](KNyxUINode& node) { node.OnPaint(nullptr); });
    mInstance->FindNode("A")->Emit(KNyxUIUpdateEvent());
    EXPECT_EQ(listener.mHeard, "B:draw update ");

    const KNyxUIDefinition* empty = Import(Page(""));
    // The root still has a living instance, so a second build gives null.
    EXPECT_FALSE(mBuilder.Build(*empty, *mObject, mRoot));
    mInstance->Destroy();
    mInstance = mBuilder.Build(*empty, *mObject, mRoot);
    // Destroying an instance leaves its nodes in the root, and a new instance finds them there,
    // although its own page is empty.
    EXPECT_TRUE(mInstance && mInstance->FindNode("B"));
    // The builder also removes the nodes. The exchange keeps the fixture's destructor from
    // destroying the same instance again.
    mBuilder.Destroy(std::exchange(mInstance, nullptr));
    EXPECT_EQ(mRoot.GetChildren().GetCount(), 0);
}

TEST_F(Widgets, ViewsAskForTheTextsThatWereCollected)
{
    KNyxUIDefinition* definition =
        Import(Page("<Size id='w' labelid='' label='Width' tooltip='Tip' maxlabel='Max'/>"
                    "<Size id='h' labelid='size' caption='Cap' minlabel='Min'/>"));
    Show(definition, mObject);
    auto getTexts = [&] {
        KString texts;
        for (KNyxUINode* node : mRoot.GetChildren()) {
            const KNyxUIView& view = *node->GetView();
            texts += view.GetLabel() + view.GetToolTip() + view.GetCaption() + view.GetMinLabel() +
                     view.GetMaxLabel();
        }
        return texts;
    };
    // No localization is set yet, so the views give the texts from the attributes.
    EXPECT_EQ(getTexts(), "WidthTipMaxCapMin");

    KNyxLocalization* collected = KNyxLocalization::Create("fra");
    KNyxLocalizationBuilder builder(*mManager, collected);
    builder.buildLocalization(*definition);
    const std::unique_ptr<KNyxLocalization> translated(KNyxLocalization::Create("fra"));
    KString id, source;
    for (int i = 0; collected->GetLocalizedMessageByIndex(i, &id, &source, nullptr); ++i)
        translated->AddLocalizedMessage(id, source, source.Upper());
    // Folder and prefix come first, since the file name is made from them, and the file must be
    // there before the locale is set.
    KNyxLocalizationManager localizations;
    localizations.SetLocalizationRepositoryFolder((mFolder / "").c_str());
    localizations.SetLocalizationBaseNamePrefix("ui");
    SaveXLIFF(translated.get(), localizations.GetLocalizationFileName("fra"));
    mManager->AddLocalization(&localizations);
    mManager->SetLocale("fra");
    // Nothing was rebuilt: the same views now give other texts, so they look them up on each call.
    EXPECT_EQ(getTexts(), "WIDTHTIPMAXCAPMIN");
    // An id is the labelid and the attribute joined by a colon. One that is not found comes back
    // unchanged.
    EXPECT_EQ(KNyxLocalizer(*mManager).Translate("size:caption") + KNyxLocalizer(*mManager).Translate("x"),
              "CAPx");
    // The localizations are local to this test and end before the manager, so they must be taken
    // out first.
    mManager->RemoveLocalization(&localizations);
}

TEST_F(Widgets, EndInAnyOrder)
{
    // The letters stand for builder, definition, instance, object and root. Starting from sorted
    // letters lets next_permutation go upwards until it wraps round and ends the loop.
    for (std::string order = "bdior"; std::ranges::next_permutation(order).found;) {
        // An instance has to end before the root that it was built into, so the opposite orders
        // are left out.
        if (order.find('r') < order.find('i'))
            continue;
        KNyxObject* object = Make("");
        Add("A", DTBool, object);
        KNyxScene* scene = KNyxScene::Create(mManager, ""); // takes the widgets with it
        auto builder = std::make_unique<KNyxUIBuilder>();
        auto root = std::make_unique<Node>();
        KNyxUIInstance* instance = builder->Build(*Import(Page(kOutline), scene), *object, *root);
        for (size_t i = 0; i < order.size(); ++i) {
            switch (order[i]) {
            case 'b':
                builder.reset();
                break;
            case 'd':
                scene->Destroy();
                break;
            case 'i':
                instance->Destroy();
                break;
            case 'o':
                object->Destroy();
                break;
            case 'r':
                root.reset();
                break;
            }
            if (!root)
                continue;
            // While the root lives, its nodes do too, whatever else has ended, and updating them
            // must still work.
            KNyxUINode& node = *root->GetChildren()[0];
            node.UpdateDependencies();
            // A position greater than i means that the object has not been destroyed yet. In
            // "obdir" the property is invalid from step 0 on, while the id, which comes from the
            // definition, lasts until step 2.
            EXPECT_EQ(node.GetProperty().IsValid(), order.find('o') > i) << order;
            EXPECT_EQ(node.HasAttribute("id"), order.find('d') > i) << order;
        }
    }
}

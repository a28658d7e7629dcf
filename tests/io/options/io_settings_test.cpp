/*
 * Checks settings that a host creates for itself: finding options by path, falling back, enum
 * items, saving and reading, and labels by language. The fixture builds one small tree with an
 * option of each kind, and the tests reach into it through paths joined with bars. The round trip
 * writes the tree to a file, the documents folder and the registry, reads each into a second tree
 * and compares the descriptions of both.
 */
#include "nyxfilesdk/io/options/io_settings.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "tests/fault_injection.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

using namespace nyxsdk_cm_infra;

namespace
{

/// Settings of a host's own, with an option of each kind.
class IOSettings : public testing::Test
{
protected:
    // The members below are initialized before this body runs, the manager first, as the settings
    // are created from it. Their order of declaration matters.
    IOSettings() { AddOptions(*mSettings); }
    ~IOSettings() override { mManager->Destroy(); }

    static void AddOptions(KNyxIOSettings& settings)
    {
        // Values go in by address, and the type passed with each tells how to read it, so the two
        // must match. Limits are doubles even for the integer.
        const bool flag = true;
        const int number = 5, index = 1;
        const double real = 0.1234567, minimum = -0.5, maximum = 10.5;
        const KTime time(KTime::kTicksPerSecond);
        const KString text = "<a> & \"b\"";
        KNyxProperty group = settings.AddPropertyGroup("Import", DTString, "The import");
        KNyxProperty below = settings.AddPropertyGroup(group, "Group", DTString, "Group", false);
        settings.AddProperty(below, "Bool", DTBool, "A switch", &flag, eBool, true, true, false);
        settings.AddPropertyMinMax(below, "Integer", DTInteger, "", &number, &minimum, &maximum, eInteger);
        settings.AddPropertyMinMax(below, "Number", DTDouble, "", &real, nullptr, &maximum, eNumber);
        settings.AddProperty(below, "Time", DTTime, "", &time, eTime);
        settings.AddProperty(below, "Text", DTString, "", &text, eKString);
        // The closing false keeps this option out of what is saved; a document can still set it.
        settings.AddProperty(below, "Secret", DTString, "", &text, eKString, true, false);
        // The spaces rule this name out as an XML element, and saving the whole tree has to
        // succeed all the same.
        settings.AddProperty(below, "not a name in XML", DTString, "", &text, eKString);
        KNyxProperty choice = settings.AddProperty(below, "Choice", DTEnum, "", &index, eEnum);
        for (const char* item : {"binary", "ASCII", "Other"})
            choice.AddEnumValue(item);
    }
    /// All that is there to see of an option.
    KString Describe(KNyxIOSettings& settings, const char* path)
    {
        KNyxProperty property = settings.GetProperty(path);
        KString text = KString(path) + "=" + property.Get<KString>() + " label " +
                       settings.GetLanguageLabel(property) + " flags ";
        text += int(property.GetPropertyHandle().GetFlags());
        // Nothing parts these four, so Integer gives "1-0.500000110.500000": has a minimum, -0.5,
        // has a maximum, 10.5. The round trip searches for this very text.
        text += KString(" limits ") + property.HasMinLimit() + property.GetMinLimit() +
                property.HasMaxLimit() + property.GetMaxLimit();
        for (int i = 0; i < property.GetEnumCount(); ++i)
            text += KString(" ") + property.GetEnumValue(i);
        return text;
    }
    bool Read(const char* document)
    {
        const std::string name = mFolder / "read.xml";
        // The stream is a temporary and closes at the end of this statement, so the text is in the
        // file before it is read.
        std::ofstream(name) << document;
        return mSettings->ReadXMLFile(name.c_str());
    }

    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxIOSettings* mSettings = KNyxIOSettings::Create(mManager, "IOSRoot");
    KTemporaryFolder mFolder;
};

// Secret and the name with spaces are left out, since they aren't expected to come back from a
// document.
constexpr const char* kOptions[] = {"Import",
                                    "Import|Group",
                                    "Import|Group|Bool",
                                    "Import|Group|Integer",
                                    "Import|Group|Number",
                                    "Import|Group|Time",
                                    "Import|Group|Text",
                                    "Import|Group|Choice"};

} // namespace

TEST_F(IOSettings, FindOptionsByTheirPaths)
{
    KNyxProperty root = mSettings->GetRootProperty();
    EXPECT_EQ(mSettings->GetProperty("IOSRoot"), root);
    EXPECT_EQ(mSettings->GetProperty("IOSRoot|Import|Group"), mSettings->GetProperty("Import|Group"));
    for (const char* path : {"IOSRoot|", "iosroot|Import", "Import|group", "", "Group"})
        EXPECT_FALSE(mSettings->GetProperty(path).IsValid()) << path;

    EXPECT_EQ(mSettings->GetIntProp("Import|Group|Number", 7), 0) << "the value is converted";
    EXPECT_EQ(mSettings->GetStringProp("Import|Group|Integer", "x"), "5");
    // A group is found but the getters part ways: bool, int and enum fall back, while string gives
    // an empty text and time gives 0. With a path that leads nowhere they all return the fallback.
    for (const char* path : {"Import|Group", "Import|None"}) {
        EXPECT_TRUE(mSettings->GetBoolProp(path, true)) << path;
        EXPECT_EQ(mSettings->GetIntProp(path, 7), 7) << path;
        EXPECT_EQ(mSettings->GetEnumProp(path, 7), 7) << path;
    }
    EXPECT_EQ(mSettings->GetStringProp("Import|Group", "x"), "");
    EXPECT_EQ(mSettings->GetStringProp("Import|None", "x"), "x");
    EXPECT_EQ(mSettings->GetKTimeProp("Import|Group", 5), 0);
    EXPECT_EQ(mSettings->GetKTimeProp("Import|None", 5), 5);

    mSettings->SetIntProp("Import|None", 3);
    mSettings->SetIntProp("Import|Group|Integer", 3);
    EXPECT_EQ(mSettings->GetIntProp("Import|Group|Integer", 0), 3);
    EXPECT_FALSE(mSettings->SetFlag("Import|None", eFlagUIHidden, true));
    EXPECT_TRUE(mSettings->SetFlag("Import|Group|Bool", eFlagUIHidden, true));
    EXPECT_TRUE(mSettings->GetProperty("Import|Group|Bool").GetFlag(eFlagUIHidden));

    const int number = 8;
    KNyxProperty group = mSettings->GetProperty("Import|Group");
    // The name exists in this group, so the old option takes the new value, 3 becoming 8, and no
    // second one appears.
    mSettings->AddProperty(group, "Integer", DTInteger, "", &number, eInteger, false);
    EXPECT_EQ(mSettings->GetIntProp("Import|Group|Integer", 0), 8) << "an option is added once";
}

TEST_F(IOSettings, ChooseAmongItems)
{
    const char* choice = "Import|Group|Choice";
    EXPECT_EQ(mSettings->GetEnumProp(choice, "x"), "ASCII");
    // Matches "binary" whatever the case, which makes the index 0. The fallback -5 in the checks
    // can't be mistaken for an index.
    mSettings->SetEnumProp(choice, "Binary");
    EXPECT_EQ(mSettings->GetEnumProp(choice, -5), 0);
    EXPECT_EQ(mSettings->GetEnumIndex(choice, "Binary"), -1) << "this one minds the case";
    mSettings->SetEnumProp(choice, "unknown");
    EXPECT_EQ(mSettings->GetEnumProp(choice, -5), 0);
    // An index past the three items is stored and reads as an empty text; the -1 set further down
    // gives the fallback.
    mSettings->SetEnumProp(choice, 7);
    EXPECT_EQ(mSettings->GetEnumProp(choice, "x"), "");
    mSettings->SetEnumProp(choice, -1);
    EXPECT_EQ(mSettings->GetEnumProp(choice, "x"), "x");

    mSettings->SetEnumProp(choice, 2);
    mSettings->RemoveEnumPropValue(choice, "ascii");
    // ASCII is gone, whatever the case, but the index stays 2 although two items remain, 0 and 1.
    EXPECT_EQ(mSettings->GetEnumProp(choice, -5), 2);
    mSettings->RemoveEnumPropValue(choice, "BINARY");
    EXPECT_EQ(mSettings->GetEnumProp(choice, "x"), "Other") << "without the first item the choice is 0";
    mSettings->EmptyEnumProp(choice);
    EXPECT_EQ(mSettings->GetProperty(choice).GetEnumCount(), 0);
}

TEST_F(IOSettings, ComeBackFromFilesAndTheRegistry)
{
    // Points the configuration to the temporary folder, so the test leaves that of the user alone.
    // The file user-dirs.dirs then names the documents folder that the calls with "/host" work in.
    setenv("XDG_CONFIG_HOME", (mFolder / "config").c_str(), 1);
    std::filesystem::create_directories(mFolder / "config");
    std::filesystem::create_directories(mFolder / "documents/host");
    std::ofstream(mFolder / "config/user-dirs.dirs")
        << "# folders\nXDG_DOCUMENTS_DIR=\"" << mFolder / "documents"
        << "\"\n";
    KString before[std::size(kOptions)];
    for (size_t i = 0; i < std::size(kOptions); ++i)
        before[i] = Describe(*mSettings, kOptions[i]);
    const KString file = (mFolder / "all.xml").c_str();
    ASSERT_TRUE(mSettings->WriteXMLFile(file));
    ASSERT_TRUE(mSettings->WriteXmlPropToMyDocument("/host", "a.xml", "Import"));
    ASSERT_TRUE(mSettings->WriteXmlPropToRegistry("Host", "Options", "Import", "Software\\Company"));
    // Both fail, one for want of an option and one since it isn't to be saved. They name the file
    // written above, which is read below, so a failure mustn't spoil it.
    EXPECT_FALSE(mSettings->WriteXmlPropToFile(file, "Import|None"));
    EXPECT_FALSE(mSettings->WriteXmlPropToFile(file, "Import|Group|Secret"));
    std::ifstream stream(file.Buffer());
    const std::string text{std::istreambuf_iterator<char>(stream), {}};
    EXPECT_EQ(text.find("Secret"), text.npos);

    const auto readers = {
        +[](KNyxIOSettings& s, const KString& name) { return s.ReadXMLFile(name); },
        +[](KNyxIOSettings& s, const KString&) { return s.ReadXmlPropFromMyDocument("/host", "a.xml"); },
        +[](KNyxIOSettings& s, const KString&) {
            return s.ReadXmlPropFromRegistry("Host", "Options", "Software\\Company");
        }};
    for (auto read : readers) {
        // The same options with other values, limits, flags and labels.
        KNyxIOSettings* other = KNyxIOSettings::Create(mManager, "IOSRoot");
        KNyxProperty group = other->AddPropertyGroup("Import", DTString, "The import");
        group = other->AddPropertyGroup(group, "Group", DTString, "Group", false);
        for (auto [name, type] : {std::pair("Bool", DTBool),
                                  {"Integer", DTInteger},
                                  {"Number", DTDouble},
                                  {"Time", DTTime},
                                  {"Text", DTString},
                                  {"Choice", DTEnum}})
            other->AddProperty(group, name, type, "old", nullptr, eUndefined);
        ASSERT_TRUE(read(*other, file));
        // The expected text is changed in the first round and stays so; later rounds find nothing
        // to replace. The integer limits -0.5 and 10.5 come back as 0 and 10.
        for (size_t i = 0; i < std::size(kOptions); ++i) {
            // Limits of integers lose what follows the point.
            before[i].FindAndReplace("limits 1-0.500000110.500000", "limits 10.000000110.000000");
            EXPECT_STREQ(Describe(*other, kOptions[i]), before[i]);
        }
        EXPECT_EQ(other->GetDoubleProp("Import|Group|Number", 0), 0.123457) << "six digits are kept";
    }
    EXPECT_FALSE(mSettings->ReadXmlPropFromRegistry("Host", "None", "Software\\Company"));
    unsetenv("XDG_CONFIG_HOME");
}

TEST_F(IOSettings, TellOnlyTheCallerThatTheyCantBeSaved)
{
    testing::internal::CaptureStderr();
    // The temporary limits the disk until the full expression ends, so it covers the write and is
    // gone before the checks.
    const bool isSaved = (KFullDisk(100), mSettings->WriteXMLFile((mFolder / "all.xml").c_str()));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_FALSE(isSaved);
}

TEST_F(IOSettings, TakeFromADocumentWhatTheyKnow)
{
    EXPECT_FALSE(mSettings->ReadXMLFile((mFolder / "none.xml").c_str()));
    for (const char* damaged : {"", "<Import", "<!-- -->"})
        EXPECT_FALSE(Read(damaged)) << damaged;
    EXPECT_TRUE(Read("<Unknown><Group/></Unknown>"));

    // Rows run in order on the same settings, so a row can show that a value stayed: the third
    // leaves Bool at the true of the second, since Unknown isn't part of the path. A flag reads 1
    // as true but the word true as false, and 12abc gives 12.
    const struct
    {
        const char *options, *path, *value;
    } cases[] = {
        {"<Bool dt='Bool' v='true'/>", "Import|Group|Bool", "false"},
        {"<Bool dt='Bool' v='1'/>", "Import|Group|Bool", "true"},
        {"<Unknown><Bool dt='Bool' v='0'/></Unknown>", "Import|Group|Bool", "true"},
        {"<Secret dt='KString' v='seen'/>", "Import|Group|Secret", "seen"},
        {"<Integer v='12abc'/>", "Import|Group|Integer", "12"},
        {"<Choice dt='Enum' enumItem_0='New'/>", "Import|Group|Choice", "1"},
        {"<Choice dt='Enum' v='2' enumSelected='ascii' enumItem_0='New'/>", "Import|Group|Choice", "2"},
        {"<Choice dt='Enum' v='2' enumSelected='New'/>", "Import|Group|Choice", "3"},
    };
    // For the enum, New joins the three items at index 3. enumSelected wins over v if it names an
    // item exactly: "New" gives 3, while "ascii" differs in case from ASCII and leaves v, 2.
    for (const auto& row : cases) {
        EXPECT_TRUE(Read(("<Import><Group>" + std::string(row.options) + "</Group></Import>").c_str()));
        EXPECT_STREQ(mSettings->GetStringProp(row.path, "x"), row.value) << row.options;
    }
}

TEST_F(IOSettings, KeepALabelInEachLanguage)
{
    KNyxProperty option = mSettings->GetProperty("Import|Group|Bool");
    mSettings->GetPropInfo(option)->mLabels[eDEU] = "Schalter";
    mSettings->SetUILanguage(eDEU);
    EXPECT_EQ(mSettings->GetLanguageLabel(option), "Schalter");

    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxIOSettings* clone = mSettings->TypedClone(nullptr, type);
        clone->SetUILanguage(eDEU);
        KNyxProperty cloned = clone->GetProperty("Import|Group|Bool");
        EXPECT_EQ(clone->GetLanguageLabel(cloned), "Schalter");
        EXPECT_TRUE(cloned.GetFlag(eFlagUIDisabled) && clone->GetBoolProp("Import|Group|Bool", false));
        EXPECT_EQ(clone->GetPropInfo(option), nullptr) << "that is the other settings' option";
    }

    mSettings->SetUILanguage(eFRA);
    // Sets the label for French and also replaces the property's own, which was "A switch".
    mSettings->SetLanguageLabel(option, "Switch");
    EXPECT_EQ(mSettings->GetLanguageLabel(option), "Switch");
    EXPECT_STREQ(option.GetLabel(), "Switch");
}

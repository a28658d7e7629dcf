/*
 * Reads small XML documents through XmlHelper and checks lookups, attribute conversions, entities
 * and the mending of broken text by EasyXmlWriter. Most inputs are literals that Parse turns into
 * a root; what the writer makes is read back both from a saved file and from its own text. Nodes
 * are reached from the root, so a test keeps its KXmlRoot in scope while it uses them.
 */
#include "nyxfilesdk/messages/xml_writer.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>
#include <libxml/tree.h>

#include <fstream>

using namespace nyxsdk_cm_infra;

static KXmlRoot Parse(const char* text) { return KXmlRoot(XmlHelper::getBufferRootNode(text, 0)); }

TEST(XmlHelper, FindsElementsAndWalksThem)
{
    // Lookups ignore case, see elements only and, in findFirstChild, stay one level deep. The
    // first Body lies inside properties and has no n, so a deep search for body would yield the
    // default 0, not 2. libxml2 names text nodes "text", yet asking for that finds nothing.
    KXmlRoot root = Parse("<Head>text<!-- note --><properties><Body/></properties><BODY n='2'/></Head>");
    ASSERT_TRUE(root);
    _xmlNode* properties = XmlHelper::findFirstChild(root.get(), "Properties");
    EXPECT_TRUE(XmlHelper::isAssetProp(XmlHelper::findFirstNode(properties, "Body")));
    EXPECT_FALSE(XmlHelper::isAssetProp(root.get()));
    EXPECT_EQ(XmlHelper::getIntProp(XmlHelper::findFirstChild(root.get(), "body"), "n", 0), 2);
    EXPECT_EQ(XmlHelper::findFirstNode(root.get(), "HEAD"), root.get());
    EXPECT_EQ(XmlHelper::findFirstChild(root.get(), "text"), nullptr);

    std::string names;
    auto visit = [](_xmlNode* node, void* to) {
        *static_cast<std::string*>(to) += reinterpret_cast<const char*>(node->name) + std::string(" ");
        // The result decides whether the walk goes below a node: false for properties keeps its
        // Body out of the names.
        return !XmlHelper::isTag(node, "properties");
    };
    XmlHelper::recurseRead(root.get(), visit, &names);
    EXPECT_EQ(names, "Head text comment properties BODY ");
    EXPECT_FALSE(Parse("<a>") || Parse("") || Parse(nullptr));
}

TEST(XmlHelper, ReadsAttributesAsValues)
{
    KXmlRoot root = Parse("<a yes='YES' one='1' off='off' n='12abc' plus=' +7' big='99999999999' word='abc' "
                          "real='2.5e1m' text='a&amp;b'/>");
    _xmlNode* node = root.get();
    // '1' does not count as a truth value: both calls for it get their own default back, true here
    // and false below.
    EXPECT_TRUE(XmlHelper::getBoolProp(node, "yes", false) && XmlHelper::getBoolProp(node, "one", true));
    EXPECT_FALSE(XmlHelper::getBoolProp(node, "off", true) || XmlHelper::getBoolProp(node, "one", false));
    // Leading digits count and the rest is dropped, so 12abc gives 12; too large a number stops at
    // INT_MAX, and no digits give the default.
    const std::pair<const char*, int> integers[] = {
        {"n", 12}, {"plus", 7}, {"big", INT_MAX}, {"word", -1}, {"absent", -1}};
    for (auto [name, expected] : integers)
        EXPECT_EQ(XmlHelper::getIntProp(node, name, -1), expected) << name;
    EXPECT_EQ(XmlHelper::getFloatProp(node, "real", 0), 25);
    EXPECT_EQ(XmlHelper::getFloatProp(node, "word", 3), 3);
    EXPECT_EQ(XmlHelper::getDoubleProp(node, "real", 0), 25);
    // A word gives 0 as a double but the default as a float; the double's default is for an absent
    // attribute.
    EXPECT_EQ(XmlHelper::getDoubleProp(node, "word", 3), 0);
    EXPECT_EQ(XmlHelper::getDoubleProp(node, "absent", 3), 3);
    EXPECT_STREQ(XmlHelper::getStringProp(node, "text", "default"), "a&b");
    EXPECT_STREQ(XmlHelper::getStringProp(node, "absent", "default"), "default");
    EXPECT_STREQ(XmlHelper::getStringProp(node, "absent", nullptr), "");
    EXPECT_TRUE(XmlHelper::setStringProp(node, "absent", "now") && XmlHelper::hasProp(node, "absent"));
}

TEST(XmlHelper, NeverFollowsEntities)
{
    // A reference leads to the list of all declarations, and each of those may hold any amount of text.
    KXmlRoot root = Parse("<!DOCTYPE a [<!ENTITY b 'x&c;'><!ENTITY c 'yy'>]>"
                          "<a t='1&b;2'>1&b;<i>2&lt;</i><![CDATA[<3>]]>&c;</a>");
    int count = 0;
    auto visit = [](_xmlNode*, void* to) { return ++*static_cast<int*>(to) < 100; };
    XmlHelper::recurseRead(root.get(), visit, &count);
    // The root, its text, the reference b, i, the text in it, the CDATA section and the reference
    // c make seven.
    EXPECT_EQ(count, 7);
    EXPECT_STREQ(XmlHelper::getText(root.get()), "12<<3>");
    EXPECT_STREQ(XmlHelper::getStringProp(root.get(), "t", nullptr), "12");
}

TEST(XmlWriter, SavesWhatReadsBack)
{
    KTemporaryFolder folder;
    EasyXmlWriter writer;
    EXPECT_FALSE(writer.Save((folder / "a.xml").c_str()));
    // Names from old files hold control characters and cut or foreign UTF-8; no parser accepts those.
    const char* broken = "a\x01\n<\xC3\xA9&\xE9 \xE2\x82\xED\xA0\x80\xEF\xBF\xBE\xC0\xAF\xF0\x9F\x98\x80";
    // Gone are the control character, the lone E9, the cut E2 82, the surrogate, U+FFFE and the
    // overlong C0 AF.
    const char* mended = "a\n<\xC3\xA9& \xF0\x9F\x98\x80";
    EXPECT_TRUE(writer.StartElement("root") && writer.AddAttr("t", broken) && writer.EndElement());
    // Though root has been ended, child and parent are read back below it.
    EXPECT_TRUE(writer.StartElement("child") && writer.WriteContent(broken) && writer.EndElement());
    EXPECT_TRUE(writer.StartElement("parent") && writer.WriteElement("leaf", broken));
    ASSERT_TRUE(writer.Save((folder / "a.xml").c_str()));

    std::ifstream stream(folder / "a.xml");
    std::string line;
    EXPECT_TRUE(std::getline(stream, line) && line == "<?xml version=\"1.0\" encoding=\"utf-8\"?>");
    EXPECT_TRUE(std::getline(stream, line) && line.starts_with("<root t="));
    EXPECT_TRUE(std::getline(stream, line) && line.starts_with("  <child>a"));

    const KXmlRoot roots[] = {KXmlRoot(XmlHelper::getFileRootNode((folder / "a.xml").c_str(), 0)),
                              Parse(writer.GetText())};
    for (const KXmlRoot& root : roots) {
        ASSERT_TRUE(root);
        EXPECT_STREQ(XmlHelper::getStringProp(root.get(), "t", nullptr), mended);
        EXPECT_STREQ(XmlHelper::getText(XmlHelper::findFirstChild(root.get(), "child")), mended);
        _xmlNode* parent = XmlHelper::findFirstChild(root.get(), "parent");
        EXPECT_STREQ(XmlHelper::getText(XmlHelper::findFirstChild(parent, "leaf")), mended);
    }

    EXPECT_TRUE(writer.EndElement());
    // The first call has nothing left to end and fails; after that the writer stays bad and saves
    // no file.
    EXPECT_FALSE(writer.EndElement() || writer.IsGood() || writer.StartElement("late"));
    EXPECT_FALSE(writer.Save((folder / "b.xml").c_str()));
    EXPECT_FALSE(std::filesystem::exists(folder / "b.xml"));
}

TEST(XmlHelper, SaysWhichFileItCannotRead)
{
    testing::internal::CaptureStdout();
    // Both calls run, as the first yields nothing, yet the message is expected only once.
    EXPECT_FALSE(XmlHelper::getFileRootNode("missing.xml", 0) || XmlHelper::readFile("missing.xml"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Error: Cannot read file missing.xml\n");
}

/*
 * Streams XML straight to a text writer, so a start tag stays unfinished until its first content
 * or its end shows how it must close. mState holds that stage for the innermost written element,
 * and mOpen the names still to be ended. Elements that wait are written by the next Open or
 * dropped by Close. A source is begun, filled entry by entry and ended, with kArrayKinds giving
 * its layout.
 */
#include "nyxfilesdk/nyxioplugins/collada/output.h"

#include "nyxfilesdk/messages/xml_helper.h"

#include <libxml/tree.h>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kDeepestIndent = "                                                            ";
constexpr size_t kNumbersInLine = 16;
constexpr size_t kLettersInLine = 70;

// EArray values index the table of these, so its rows have to keep the order of that enum.
struct KArrayKind
{
    const char* element;
    size_t stride;
    const char* type;
    std::string_view parameters; // a letter each; those that have any stand an entry a line
};

// clang-format off
constexpr KArrayKind kArrayKinds[] = {
    {"float_array", 1,  "float",    ""},
    {"float_array", 16, "float4x4", ""},
    {"Name_array",  1,  "name",     ""},
    {"IDREF_array", 1,  "IDREF",    ""},
    {"float_array", 3,  "float",    "XYZ"},
    {"float_array", 2,  "float",    "ST"},
    {"float_array", 4,  "double",   "RGBA"},
};
// clang-format on

/// Empty for a character that stands for itself.
std::string_view GetEscape(char character)
{
    // A parser turns a bare carriage return into a line feed, hence the reference for it. Quotes
    // stay as they are, so this fits text but not attribute values.
    switch (character) {
    case '&':
        return "&amp;";
    case '<':
        return "&lt;";
    case '>':
        return "&gt;";
    case '\r':
        return "&#13;";
    default:
        return {};
    }
}

} // namespace

KColladaOutput::KColladaOutput(KTextWriter& file) : mFile(file)
{
    mFile << "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n";
}

KColladaOutput& KColladaOutput::Open(const char* name)
{
    // Waiting elements enclose the new one, outermost first. Their attributes follow the name
    // directly, so that text has to bring its own leading blank.
    for (const KElement& element : mWaiting) {
        BeginTag(element.name);
        mFile << element.attributes;
    }
    mWaiting.clear();
    BeginTag(name);
    return *this;
}

void KColladaOutput::OpenIfUsed(const char* name, KString attributes)
{
    mWaiting.push_back({name, std::move(attributes)});
}

void KColladaOutput::BeginTag(const char* name)
{
    if (mState == eInTag)
        mFile << ">\n";
    mState = eInTag;
    Indent();
    mFile << '<' << name;
    // The pointer is kept until Close writes the end tag, so the name has to live that long, as a
    // literal does.
    mOpen.push_back(name);
}

void KColladaOutput::Indent() { mFile << kDeepestIndent.substr(0, 2 * mOpen.size()); }

void KColladaOutput::Close(int count)
{
    // Waiting elements are the innermost, so they go first and leave no trace: with one waiting,
    // Close(2) drops it and ends one written element.
    for (; count > 0 && !mWaiting.empty(); --count)
        mWaiting.pop_back();
    for (; count > 0; --count) {
        const char* name = mOpen.back();
        mOpen.pop_back();
        // The name is off the stack by now, so the end tag lines up with its start tag. After a
        // text there is no indent, since it would become part of that text.
        if (mState == eInLines)
            Indent();
        if (mState == eInTag)
            mFile << "/>\n";
        else
            mFile << "</" << name << ">\n";
        mState = eInLines;
    }
}

bool KColladaOutput::IsName(const char* text)
{
    const auto* name = reinterpret_cast<const xmlChar*>(text);
    return xmlCheckUTF8(name) && xmlValidateNCName(name, 0) == 0;
}

KColladaOutput& KColladaOutput::SetName(const KString& name, const KString& id, const char* ending)
{
    return Set("name", IsName(name) ? name : id, ending);
}

KTextWriter& KColladaOutput::Content()
{
    if (mState == eInTag)
        mFile << '>';
    mState = eInText;
    return mFile;
}

KColladaOutput& KColladaOutput::Text(const char* text)
{
    // Bytes of longer UTF-8 characters match no escape and pass unchanged. An empty text never
    // reaches Content, so its element can still end as "/>".
    for (const KString valid = XmlHelper::getValidText(text); const char c : valid.View()) {
        const std::string_view escape = GetEscape(c);
        Content() << (escape.empty() ? std::string_view(&c, 1) : escape);
    }
    return *this;
}

void KColladaOutput::AddNumber(double number)
{
    if (std::isfinite(number))
        mFile.PutPrecise(number);
    else if (std::isnan(number))
        mFile << "NaN";
    else
        mFile << (number > 0 ? "INF" : "-INF");
}

KColladaOutput& KColladaOutput::Numbers(std::span<const double> numbers)
{
    Content();
    for (const double& number : numbers) {
        if (&number != numbers.data())
            mFile << ' ';
        AddNumber(number);
    }
    return *this;
}

void KColladaOutput::Input(const char* semantic, const KString& sourceId, int offset, int set)
{
    Open("input").Set("semantic", semantic);
    if (offset != kNone)
        Set("offset", offset);
    if (set != kNone)
        Set("set", set);
    Set("source", '#', sourceId).Close();
}

void KColladaOutput::BeginSource(const KString& id, EArray kind, size_t count)
{
    const KArrayKind& row = kArrayKinds[kind];
    Open("source").Set("id", id);
    // The array counts single numbers, the accessor whole entries: 3 colors give 12 here and 3 in
    // EndSource. Both elements stay open for the entries.
    Open(row.element).Set("id", id, "-array").Set("count", count * row.stride).Content() << '\n';
}

void KColladaOutput::AddName(std::string_view name, size_t& place)
{
    // Counts neither blanks nor the name that starts a line: with names of 30 letters, the sums
    // 30, 60 and 90 put every third one on a new line.
    place += name.size();
    mFile << (place > kLettersInLine ? '\n' : ' ') << name;
    if (place > kLettersInLine)
        place = 0;
}

void KColladaOutput::AddEntry(std::span<const double> numbers, EArray kind, size_t& place)
{
    if (!kArrayKinds[kind].parameters.empty()) {
        Numbers(numbers);
        mFile << '\n';
        return;
    }
    for (const double number : numbers) {
        // The place runs on over the entries, so 16 single numbers or one matrix fill a line.
        mFile << (place++ % kNumbersInLine == 0 ? '\n' : ' ');
        AddNumber(number);
    }
}

void KColladaOutput::EndSource(const KString& id, EArray kind, size_t count, const char* parameter)
{
    const KArrayKind& row = kArrayKinds[kind];
    Close();
    Open("technique_common").Open("accessor").Set("source", '#', id, "-array").Set("count", count);
    if (row.stride != 1)
        Set("stride", row.stride);
    for (const char letter : row.parameters)
        Open("param").Set("name", letter).Set("type", row.type).Close();
    if (row.parameters.empty()) {
        Open("param");
        if (*parameter)
            Set("name", parameter);
        Set("type", row.type).Close();
    }
    Close(3);
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/nyxioplugins/collada/document.h"

#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/nyxioplugins/collada/common.h"
#include "nyxfilesdk/platform/memory.h"

#include <libxml/parser.h>

#include <climits>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

/// The text that a list of nodes begins with.
const char* GetText(const xmlNode* first)
{
    const bool isText = first && first->type == XML_TEXT_NODE && first->content;
    return isText ? reinterpret_cast<const char*>(first->content) : "";
}

const char* FindAttribute(KColladaElement element, std::string_view name)
{
    for (const xmlAttr* found = element ? element->properties : nullptr; found; found = found->next) {
        if (name == reinterpret_cast<const char*>(found->name))
            return GetText(found->children);
    }
    return "";
}

double PowerOfTen(unsigned exponent)
{
    double power = 1;
    for (double square = 10; exponent; exponent /= 2, square *= square)
        power *= exponent % 2 ? square : 1;
    return power;
}

struct KSourceKind
{
    int stride;        // when the accessor says none
    int least, most;   // of the strides that it may say; 0 when it is not asked
    bool countsSingly; // each word is an item
};

// clang-format off
constexpr KSourceKind kSourceKinds[] = {
    {1,  0, INT_MAX, true},  // numbers
    {1,  0, INT_MAX, true},  // names
    {1,  2, INT_MAX, false}, // texture coordinates
    {3,  0, 0,       false}, // positions and normals
    {4,  3, 4,       false}, // colours
    {16, 0, 0,       false}, // matrices
};
// clang-format on

KColladaElement FindArray(KColladaElement source, std::string_view name)
{
    for (KColladaElement child : KXmlChildren(source)) {
        if (KColladaGetName(child) == name || KColladaGetName(child) == "array")
            return child;
    }
    return nullptr;
}

void Stop(xmlParserCtxt& parser)
{
    parser.wellFormed = 0;
    xmlStopParser(&parser);
}

/// A few entities within each other stand for more text than any memory holds.
void RefuseEntity(void* context, const xmlChar*, int, const xmlChar*, const xmlChar*, xmlChar*)
{
    Stop(*static_cast<xmlParserCtxt*>(context));
}

/// The text that the parser has made last.
struct KOpenText
{
    /// False, with the text as it was, when there is no memory.
    bool SetCapacity(size_t size)
    {
        void* content = xmlRealloc(node->content, size);
        if (content) {
            node->content = static_cast<xmlChar*>(content);
            capacity = size;
        }
        return content;
    }
    /// Moving a long text costs more than reading it: it gets room for the whole file until it has ended.
    bool Grow(size_t size)
    {
        constexpr size_t kLong = 1 << 20;
        if (size < kLong || size > fileSize || !SetCapacity(fileSize))
            return SetCapacity(std::max(size, 2 * capacity));
        platform::AnnounceFilling(node->content, capacity);
        return true;
    }

    size_t fileSize;
    xmlNode* node = nullptr;
    size_t length = 0, capacity = 0;
};

/// Arrays arrive in many small pieces, which the parser's own handler is slow to join.
void AppendText(void* context, const xmlChar* piece, int length)
{
    auto& parser = *static_cast<xmlParserCtxt*>(context);
    auto& text = *static_cast<KOpenText*>(parser._private);
    if (!parser.node)
        return;
    if (!text.node || parser.node->last != text.node) {
        if (text.capacity > text.length + 1)
            text.SetCapacity(text.length + 1);
        text = {text.fileSize, xmlAddChild(parser.node, xmlNewDocText(parser.myDoc, nullptr))};
    }
    const size_t end = text.length + size_t(length);
    if (!text.node || (end >= text.capacity && !text.Grow(end + 1)))
        return Stop(parser);
    std::memcpy(text.node->content + text.length, piece, size_t(length));
    text.node->content[end] = 0;
    text.length = end;
}

} // namespace

// Elements

std::string_view KColladaGetName(KColladaElement element)
{
    return element ? reinterpret_cast<const char*>(element->name) : "";
}

std::string_view KColladaGetAttribute(KColladaElement element, std::string_view name)
{
    return FindAttribute(element, name);
}

int KColladaGetInt(KColladaElement element, std::string_view name)
{
    return KColladaValues(FindAttribute(element, name)).NextInt();
}

std::string_view KColladaGetReference(KColladaElement element, std::string_view name)
{
    const std::string_view text = KColladaGetAttribute(element, name);
    return text.substr(text.empty() ? 0 : 1);
}

std::string_view KColladaGetUrl(KColladaElement element)
{
    const std::string_view url = KColladaGetAttribute(element, "url");
    const size_t mark = url.find('#');
    return mark == url.npos ? "" : url.substr(mark + 1);
}

KColladaElement KColladaFindTechnique(KColladaElement element, std::string_view profile)
{
    for (KColladaElement technique : KXmlChildren(element, "technique")) {
        if (KColladaGetAttribute(technique, "profile") == profile)
            return technique;
    }
    return nullptr;
}

// Values

KColladaValues::KColladaValues(KColladaElement element)
    : KColladaValues(GetText(element ? element->children : nullptr))
{}

size_t KColladaValues::CountWords() const
{
    // Each word has one last character. Blocks of a fixed size let the compiler look at many at once.
    auto countEnds = [](const char* at, size_t length) {
        uint8_t ends = 0;
        for (size_t i = 0; i < length; ++i)
            ends = uint8_t(ends + (int(IsEndOfWord(at[i + 1])) & int(!IsEndOfWord(at[i]))));
        return ends;
    };
    constexpr size_t kBlock = 128;
    const size_t length = std::strlen(mAt);
    size_t count = countEnds(mAt, length % kBlock);
    for (size_t i = length % kBlock; i < length; i += kBlock)
        count += countEnds(mAt + i, kBlock);
    return count;
}

std::string_view KColladaValues::NextWord()
{
    const char* begin = mAt;
    while (!IsEndOfWord(*mAt))
        ++mAt;
    const std::string_view word(begin, mAt);
    SkipBlanks();
    return word;
}

float KColladaValues::NextNumber()
{
    const char* at = mAt;
    const bool isNegative = *at == '-';
    at += isNegative || *at == '+';

    // Digits beyond these change nothing in single precision.
    constexpr int64_t kEnough = 100'000'000'000'000'000;
    int64_t digits = 0;
    int64_t exponent = 0;
    for (; IsAsciiDigit(*at); ++at) {
        if (digits < kEnough)
            digits = digits * 10 + (*at - '0');
        else
            ++exponent;
    }
    while (*at == '.') {
        exponent = std::max<int64_t>(exponent, 0);
        for (++at; IsAsciiDigit(*at); ++at) {
            if (digits < kEnough) {
                digits = digits * 10 + (*at - '0');
                --exponent;
            }
        }
    }
    if (int written = 0; (*at == 'e' || *at == 'E') && !IsEndOfWord(at[1])) {
        ParseNumber(KColladaValues(at + 1).NextWord(), written);
        exponent += written;
    }
    mAt = at;
    NextWord();

    const double power = PowerOfTen(unsigned(std::min<int64_t>(std::abs(exponent), 300)));
    const double value = exponent < 0 ? double(digits) / power : double(digits) * power;
    return float(isNegative ? -value : value);
}

int KColladaValues::NextOddInt()
{
    int64_t value = 0;
    int sign = 1;
    for (bool hasBegun = false; *mAt && !(hasBegun && IsEndOfWord(*mAt)); ++mAt) {
        if (*mAt == '-')
            sign = -sign;
        else if (IsAsciiDigit(*mAt))
            value = std::min<int64_t>(value * 10 + (*mAt - '0'), INT_MAX);
        else
            continue;
        hasBegun = true;
    }
    SkipBlanks();
    return int(value) * sign;
}

nyxVectorTemplate3<double> KColladaNextColor(KColladaValues& values)
{
    if (values.AtEnd())
        return {1, 1, 1};
    return {values.NextNumber(), values.NextNumber(), values.NextNumber()};
}

// Sources

bool KColladaSource::Open(KColladaElement source, EKind kind)
{
    const KSourceKind& rule = kSourceKinds[kind];
    KColladaElement accessor =
        KColladaFindChildElement(KColladaFindChildElement(source, "technique_common"), "accessor");
    KColladaElement array = FindArray(source, kind == eNames ? "Name_array" : "float_array");
    if (!array && kind == eNames)
        array = FindArray(source, "IDREF_array");

    int stride = rule.stride;
    if (rule.most > 0) {
        ParseNumber(KColladaGetAttribute(accessor, "stride"), stride);
        if (stride < rule.least || stride > rule.most)
            return false;
    }
    const bool hasNoColors = kind == eColors && KColladaGetAttribute(accessor, "count").empty();
    if (hasNoColors)
        array = nullptr;
    int64_t count = 0;
    ParseNumber(KColladaGetAttribute(accessor ? accessor : array, "count"), count);
    if (!source || count < 0 || count > INT_MAX)
        return false;
    if (rule.countsSingly)
        count *= std::exchange(stride, 1);

    mValues = KColladaValues(array);
    if (count > INT_MAX || count != (int64_t(mValues.CountWords()) + stride - 1) / stride)
        return false;
    mCount = int(count);
    mStride = stride;
    return true;
}

void KColladaSource::Read(double* numbers, int perItem, double filler) const
{
    KColladaValues values = mValues;
    for (int item = 0; item < mCount; ++item) {
        for (int i = 0; i < perItem; ++i)
            *numbers++ = i < mStride ? values.NextNumber() : filler;
        for (int i = perItem; i < mStride && !values.AtEnd(); ++i)
            values.NextWord();
    }
}

std::vector<double> KColladaSource::Read(int perItem) const
{
    std::vector<double> numbers(size_t(mCount) * size_t(perItem));
    Read(numbers.data(), perItem);
    return numbers;
}

std::vector<std::string_view> KColladaSource::ReadNames() const
{
    KColladaValues values = mValues;
    std::vector<std::string_view> names(size_t(mCount), "");
    for (std::string_view& name : names)
        name = values.NextWord();
    return names;
}

// The document

bool KColladaDocument::Parse(const char* fileName)
{
    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(xmlNewParserCtxt(),
                                                                              xmlFreeParserCtxt);
    if (!parser)
        return false;
    KOpenText text{size_t(GetFileSize(fileName))};
    parser->_private = &text;
    parser->sax->characters = AppendText;
    parser->sax->entityDecl = RefuseEntity;
    // Without these and sections of CDATA, the text of an element is in one piece.
    parser->sax->comment = nullptr;
    parser->sax->processingInstruction = nullptr;
    constexpr int kOptions = XML_PARSE_HUGE | XML_PARSE_NOCDATA | XML_PARSE_NOBLANKS | XML_PARSE_COMPACT;
    mRoot.reset(XmlHelper::readFile(fileName, kOptions, parser.get()));
    return mRoot && parser->errNo != XML_ERR_NO_MEMORY;
}

void KColladaDocument::MakeIndex(KColladaReport& report)
{
    for (std::vector<KXmlChildren> path{KXmlChildren(GetRoot())}; !path.empty();) {
        KColladaElement element = *path.back();
        if (!element) {
            path.pop_back();
            continue;
        }
        ++path.back();
        const std::string_view name = KColladaGetName(element);
        if (const std::string_view id = KColladaGetAttribute(element, "id"); !id.empty())
            mIndex.try_emplace({name, id}, element);
        if (name == "setparam" || ((name == "unit" || name == "up_axis") && path.size() > 2))
            report.WarnOnce("structure ", name, " is not supported.");
        // Nothing refers to what is in these, and there may be millions.
        if (name != "extra" && name != "polygons" && name != "source")
            path.emplace_back(element);
    }
}

KColladaElement KColladaDocument::Find(std::string_view name, std::string_view id) const
{
    const auto found = mIndex.find({name, id});
    return found == mIndex.end() ? nullptr : found->second;
}

KColladaElement KColladaDocument::FindSource(KColladaElement owner, KColladaElement input,
                                             const char* name) const
{
    const std::string_view id = KColladaGetReference(input, "source");
    KColladaElement first = Find(name, id);
    if (!first || first->parent == owner)
        return first;
    // Some programs give the same ids to the sources of each mesh.
    for (KColladaElement child : KXmlChildren(owner, name)) {
        if (KColladaGetAttribute(child, "id") == id)
            return child;
    }
    return first;
}

} // namespace nyxsdk_cm_infra

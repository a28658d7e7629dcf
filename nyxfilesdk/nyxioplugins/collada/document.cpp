#include "nyxfilesdk/nyxioplugins/collada/document.h"

#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/nyxioplugins/collada/common.h"
#include "nyxfilesdk/platform/memory.h"

#include <libxml/SAX2.h>
#include <libxml/parserInternals.h>

#include <climits>
#include <cstring>
#include <numeric>
#include <span>

// From the text of a file to elements that can be found, and to their numbers. Files hold a few very long
// texts or millions of short ones: handlers of our own join both while the file is parsed. Numbers stay text
// until somebody reads them, straight into the arrays of the scene.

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

/// In the index, for arrays of all kinds.
constexpr std::string_view kArray = "array";

struct KSourceKind
{
    int stride;        // when the accessor says none
    int leastStride;   // a smaller one is a mistake
    int least, most;   // values of an item
    bool countsSingly; // each value counts
};

// clang-format off
constexpr KSourceKind kSourceKinds[] = {
    {1,  1,  1,  INT_MAX, true},  // numbers
    {1,  1,  1,  INT_MAX, true},  // names
    {1,  1,  2,  2,       false}, // texture coordinates
    {3,  3,  3,  3,       false}, // positions and normals
    {4,  1,  3,  4,       false}, // colours
    {16, 16, 16, 16,      false}, // matrices
};
// clang-format on

bool IsArray(KColladaElement element, bool ofNames)
{
    const std::string_view name = KColladaGetName(element);
    return name == "array" ||
           (ofNames ? name == "Name_array" || name == "IDREF_array" : name == "float_array");
}

/// The places in an item that have a name: the others are to be passed over. Empty when none has one.
std::vector<int> FindNamedPlaces(KColladaElement accessor, int stride)
{
    std::vector<int> places;
    for (int place = 0; KColladaElement parameter : KXmlChildren(accessor, "param")) {
        if (place < stride && !KColladaGetAttribute(parameter, "name").empty())
            places.push_back(place);
        ++place;
    }
    return places;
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
    if (!text.node || (end >= text.capacity && !text.Grow(end + 1))) {
        Stop(parser);
        parser.errNo = XML_ERR_NO_MEMORY;
        return;
    }
    std::memcpy(text.node->content + text.length, piece, size_t(length));
    text.node->content[end] = 0;
    text.length = end;
}

/// A mesh may have a "p" for each of its polygons. The text of each further "p" is added to the first, behind
/// a mark: millions of elements would need far more memory than their numbers.
void BeginElement(void* context, const xmlChar* name, const xmlChar* prefix, const xmlChar* space,
                  int spaceCount, const xmlChar** spaces, int attributeCount, int defaultCount,
                  const xmlChar** attributes)
{
    auto& parser = *static_cast<xmlParserCtxt*>(context);
    const xmlNode* text = static_cast<KOpenText*>(parser._private)->node;
    xmlNode* before = parser.node ? parser.node->last : nullptr;
    const bool goesOn = text && before && before->children == text && before->last == text && !prefix &&
                        spaceCount + attributeCount == 0 && xmlStrEqual(name, BAD_CAST "p") &&
                        xmlStrEqual(before->name, name) &&
                        xmlStrEqual(parser.node->name, BAD_CAST "polygons");
    if (!goesOn)
        return xmlSAX2StartElementNs(context, name, prefix, space, spaceCount, spaces, attributeCount,
                                     defaultCount, attributes);
    constexpr xmlChar mark = KColladaValues::kListMark;
    nodePush(&parser, before);
    AppendText(context, &mark, 1);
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

double KColladaValues::NextNumber()
{
    const char* at = mAt;
    const bool isNegative = *at == '-';
    at += isNegative || *at == '+';

    // Digits beyond these change nothing.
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
    return isNegative ? -value : value;
}

int KColladaValues::NextOddInt()
{
    int64_t value = 0;
    int sign = 1;
    for (bool hasBegun = false; !AtEnd() && !(hasBegun && IsEndOfWord(*mAt)); ++mAt) {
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

bool KColladaSource::Open(const KColladaDocument& document, KColladaElement source, EKind kind)
{
    const KSourceKind& rule = kSourceKinds[kind];
    KColladaElement accessor =
        KColladaFindChildElement(KColladaFindChildElement(source, "technique_common"), "accessor");
    KColladaElement array = document.FindArray(source, accessor, kind == eNames);

    int stride = rule.stride;
    int64_t count = 0, offset = 0;
    ParseNumber(KColladaGetAttribute(accessor, "stride"), stride);
    ParseNumber(KColladaGetAttribute(accessor, "offset"), offset);
    if (accessor || kind != eColors)
        ParseNumber(KColladaGetAttribute(accessor ? accessor : array, "count"), count);
    stride = std::max(stride, rule.leastStride);
    if (!source || stride < rule.least || count < 0 || count > INT_MAX || offset < 0 || offset > INT_MAX)
        return false;
    mCountsSingly = rule.countsSingly;
    if (count == 0)
        return true;

    // The last item may be cut off where its values count as one.
    mValues = KColladaValues(array);
    int64_t wordCount = 0;
    if (array && (offset > 0 || array->parent != source))
        mValues = document.FindWord(array, offset, wordCount);
    else
        wordCount = int64_t(mValues.CountWords());
    std::vector<int> places = kind == eMatrices ? std::vector<int>() : FindNamedPlaces(accessor, stride);
    const bool hasNames = int(places.size()) >= rule.least;
    const int last = hasNames ? places.back() : std::min(stride, rule.most) - 1;
    if (offset + (count - 1) * stride + (mCountsSingly ? last : 0) >= wordCount)
        return false;
    if (!hasNames) {
        places.resize(size_t(last) + 1);
        std::iota(places.begin(), places.end(), 0);
    }
    places.resize(std::min(places.size(), size_t(rule.most)));
    if (count * int64_t(places.size()) > INT_MAX)
        return false;

    mCount = int(count);
    mGaps.clear();
    for (int next = 0; const int place : places) {
        mGaps.push_back(place - next);
        next = place + 1;
    }
    mGaps.push_back(stride - places.back() - 1);
    return true;
}

/// Calls the function with the values from each item on. It takes those of the item.
template <class Function>
void KColladaSource::ForEachItem(Function function) const
{
    KColladaValues values = mValues;
    for (int item = 0; item < mCount; ++item) {
        function(values);
        values.SkipWords(mGaps.back());
    }
}

void KColladaSource::Read(double* numbers, int perItem, double filler) const
{
    const std::span gaps = std::span(mGaps).first(mGaps.size() - 1);
    ForEachItem([&](KColladaValues& values) {
        for (const int gap : gaps) {
            values.SkipWords(gap);
            *numbers++ = values.NextNumber();
        }
        for (size_t i = gaps.size(); i < size_t(perItem); ++i)
            *numbers++ = filler;
    });
}

std::vector<double> KColladaSource::Read(int perItem) const
{
    std::vector<double> numbers(size_t(GetCount()) * size_t(perItem));
    Read(numbers.data(), perItem);
    return numbers;
}

std::vector<std::string_view> KColladaSource::ReadNames() const
{
    std::vector<std::string_view> names;
    names.reserve(size_t(GetCount()));
    ForEachItem([&](KColladaValues& values) {
        for (size_t i = 0; i + 1 < mGaps.size(); ++i) {
            values.SkipWords(mGaps[i]);
            names.push_back(values.NextWord());
        }
    });
    return names;
}

// The document

bool KColladaDocument::Parse(const char* fileName)
{
    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(XmlHelper::newParser(),
                                                                              xmlFreeParserCtxt);
    if (!parser)
        throw std::bad_alloc();
    KOpenText text{size_t(GetFileSize(fileName))};
    parser->_private = &text;
    parser->sax->characters = AppendText;
    parser->sax->startElementNs = BeginElement;
    parser->sax->entityDecl = RefuseEntity;
    // Without these and sections of CDATA, the text of an element is in one piece.
    parser->sax->comment = nullptr;
    parser->sax->processingInstruction = nullptr;
    constexpr int kOptions = XML_PARSE_HUGE | XML_PARSE_NOCDATA | XML_PARSE_NOBLANKS | XML_PARSE_COMPACT;
    mRoot.reset(XmlHelper::readFile(fileName, kOptions, parser.get()));
    if (parser->errNo == XML_ERR_NO_MEMORY)
        throw std::bad_alloc();
    return mRoot != nullptr;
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
        if (const std::string_view id = KColladaGetAttribute(element, "id");
            !id.empty() && !mIndex.try_emplace({name, id}, element).second)
            mRepeated.try_emplace({element->parent, {name, id}}, element);
        if (name == "setparam" || ((name == "unit" || name == "up_axis") && path.size() > 2))
            report.WarnOnce("structure ", name, " is not supported.");
        // Accessors may name the arrays of other sources.
        for (KColladaElement array : KXmlChildren(name == "source" ? element : nullptr)) {
            if (const std::string_view id = KColladaGetAttribute(array, "id"); !id.empty())
                mIndex.try_emplace({kArray, id}, array);
        }
        // Nothing else refers to what is in these, and there may be millions.
        if (name != "extra" && name != "polygons" && name != "source")
            path.emplace_back(element);
    }
}

KColladaElement KColladaDocument::Find(std::string_view name, std::string_view id) const
{
    const auto found = mIndex.find({name, id});
    return found == mIndex.end() ? nullptr : found->second;
}

KColladaElement KColladaDocument::FindArray(KColladaElement source, KColladaElement accessor,
                                            bool ofNames) const
{
    // Some programs give the same ids to the arrays of each mesh, or wrong ones.
    const std::string_view id = KColladaGetReference(accessor, "source");
    KColladaElement own = nullptr;
    for (KColladaElement child : KXmlChildren(source)) {
        if (!IsArray(child, ofNames))
            continue;
        if (KColladaGetAttribute(child, "id") == id)
            return child;
        own = own ? own : child;
    }
    KColladaElement other = Find(kArray, id);
    return IsArray(other, ofNames) ? other : own;
}

KColladaValues KColladaDocument::FindWord(KColladaElement array, int64_t offset, int64_t& count) const
{
    constexpr int64_t kStep = 256;
    KWordMarks& marks = mWordMarks[array];
    if (marks.values.empty()) {
        KColladaValues values(array);
        marks.count = int64_t(values.CountWords());
        for (marks.values.push_back(values); !values.AtEnd(); marks.values.push_back(values))
            values.SkipWords(kStep);
    }
    count = marks.count;
    const int64_t mark = std::min(offset, count) / kStep;
    KColladaValues values = marks.values[size_t(mark)];
    values.SkipWords(offset - mark * kStep);
    return values;
}

KColladaElement KColladaDocument::FindSource(KColladaElement owner, KColladaElement input,
                                             const char* name) const
{
    const std::string_view id = KColladaGetReference(input, "source");
    KColladaElement first = Find(name, id);
    if (!first || first->parent == owner)
        return first;
    // Some programs give the same ids to the sources of each mesh.
    const auto own = mRepeated.find({owner, {name, id}});
    return own == mRepeated.end() ? first : own->second;
}

} // namespace nyxsdk_cm_infra

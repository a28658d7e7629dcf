/*
 * Finds the implementation that serves a target and, where an object has none yet, builds it from
 * an XML description. GetImplementation picks the target's filter and goes from the object to what
 * it was made from until FindOrLoad succeeds. FindOrLoad tries what is already connected before it
 * loads the file that the property named after the target leads to. LoadImplementation parses that
 * file, lets ReadPart fill a new implementation element by element, and connects it only if the
 * filter accepts it. During the load the file's folder is registered with the reference manager,
 * which ResolveLocations asks for the files named inside.
 */
#include "nyxfilesdk/documents/bindings/binding_operator.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/xml_helper.h"
#include "nyxfilesdk/platform/file_system.h"

#include <libxml/SAX2.h>
#include <libxml/parser.h>
#include <libxml/uri.h>

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

KString GetText(_xmlNode* element, const char* attribute, const char* defaultValue = "")
{
    return XmlHelper::getStringProp(element, attribute, defaultValue);
}

// Constants

double GetColorPart(_xmlNode* element, const char* attribute)
{
    // An attribute that is missing counts as 0, and values outside 0 to 1 are cut: 1.7 becomes 1
    // and -0.2 becomes 0.
    return std::clamp(XmlHelper::getFloatProp(element, attribute, 0), 0.0f, 1.0f);
}

// One kind of constant. The type and the reader belong together: the property is created with the
// type before the reader sets a value of that kind.
struct KConstantRow
{
    const char* tag;
    const KNyxDataType* type;
    // The lambdas in the table capture nothing, so they convert to plain function pointers and the
    // table can be constexpr. A reader that captured something would not compile here.
    void (*read)(_xmlNode* element, KNyxProperty& constant);
};

// clang-format off
constexpr KConstantRow kConstants[] = {
    {"float",   &DTFloat,   [](_xmlNode* element, KNyxProperty& constant) { constant.Set(XmlHelper::getFloatProp(element, "val", 0)); }},
    {"integer", &DTInteger, [](_xmlNode* element, KNyxProperty& constant) { constant.Set(XmlHelper::getIntProp(element, "val", 0)); }},
    {"boolean", &DTBool,    [](_xmlNode* element, KNyxProperty& constant) { constant.Set(XmlHelper::getBoolProp(element, "val", false)); }},
    {"color",   &DTColor4,  [](_xmlNode* element, KNyxProperty& constant) {
        // Only three parts are read from the element; the fourth is fixed at 1.
        constant.Set(nyxVectorTemplate4<double>(GetColorPart(element, "valR"), GetColorPart(element, "valG"),
                                                GetColorPart(element, "valB"), 1));
    }},
    {"string",  &DTString,  [](_xmlNode* element, KNyxProperty& constant) { constant.Set(GetText(element, "val")); }},
};
// clang-format on

void ReadConstant(_xmlNode* element, KNyxImplementation& implementation)
{
    for (const KConstantRow& row : kConstants) {
        if (XmlHelper::isTag(element, row.tag)) {
            // The constant becomes a child of the implementation's constants property. An element
            // whose tag is in no row never gets this far and leaves nothing behind.
            KNyxProperty constant =
                KNyxProperty::Create(implementation.GetConstants(), GetText(element, "name"), *row.type);
            row.read(element, constant);
            return;
        }
    }
}

// Tables and operators

struct KEntryRow
{
    const char* tag;
    const char* sourceType;
    // False only for "map_bindings", which ReadEntry therefore skips inside an operator but
    // accepts in a table.
    bool isForOperators = true;
};

constexpr KEntryRow kEntries[] = {
    {"map_interface", KNyxPropertyEntryView::sEntryType},
    {"map_bindings", KNyxBindingsEntryView::sEntryType, false},
    {"map_operator", KNyxOperatorEntryView::sEntryType},
    {"map_constant", KNyxConstantEntryView::sEntryType},
};

// Adds one entry for a known tag and none for another. The tags in the rows differ, so at most one
// row matches although the loop runs on.
void ReadEntry(_xmlNode* element, KNyxBindingTableBase& table, bool isOperator)
{
    for (const KEntryRow& row : kEntries) {
        if (XmlHelper::isTag(element, row.tag) && (row.isForOperators || !isOperator)) {
            KNyxBindingTableEntry& entry = table.AddNewEntry();
            entry.SetSource(GetText(element, "source"));
            // The flag tells the sides apart: true sets the type of the source, which depends on
            // the tag, and false that of the destination, which is a semantic for every row.
            entry.SetEntryType(row.sourceType, true);
            entry.SetDestination(GetText(element, "destination"));
            entry.SetEntryType(KNyxSemanticEntryView::sEntryType, false);
        }
    }
}

/// Finds each of the files that "|" separates. Those that are nowhere stay as they are.
KString ResolveLocations(const KString& locations, const KNyxXRefManager& xrefs)
{
    std::vector<KString> files = KNyxXRefManager::SplitUrls(locations);
    // Each address is passed as a copy because the same string also receives the result.
    for (KString& file : files)
        xrefs.GetResolvedUrl(KString(file), file);
    return KNyxXRefManager::JoinUrls(files);
}

// The two attributes are independent. One that is absent leaves its properties as they were, while
// one that is present but empty is still written.
void ReadLocation(_xmlNode* element, KNyxTypedProperty<nyxURI>& relative, KNyxTypedProperty<nyxURI>& absolute,
                  KStringProperty& tag)
{
    if (XmlHelper::hasProp(element, "val")) {
        KNyxXRefManager& xrefs = tag.GetNyxObject()->GetNyxSdkManager()->GetXRefManager();
        const nyxURI files = ResolveLocations(GetText(element, "val"), xrefs);
        // Both properties receive the same resolved list; no relative form is worked out here.
        relative.Set(files);
        absolute.Set(files);
    }
    if (XmlHelper::hasProp(element, "tag"))
        tag.Set(GetText(element, "tag"));
}

void ReadTablePart(_xmlNode* element, KNyxBindingTable& table)
{
    // "desc" and "code" tell where the table's files are. Any other tag is tried as an entry, and
    // ReadEntry ignores those it doesn't know.
    if (XmlHelper::isTag(element, "desc"))
        ReadLocation(element, table.DescRelativeURL, table.DescAbsoluteURL, table.DescTAG);
    else if (XmlHelper::isTag(element, "code"))
        ReadLocation(element, table.CodeRelativeURL, table.CodeAbsoluteURL, table.CodeTAG);
    else
        ReadEntry(element, table, false);
}

// The parser

/// Whether an address that the parser has worked out leads to a regular file.
bool IsFile(const xmlChar* uri)
{
    // With length 0 libxml2 decodes the whole string, so "my%20file.dtd" becomes "my file.dtd". A
    // null address gives a null name, which counts as no file below.
    char* name = xmlURIUnescapeString(reinterpret_cast<const char*>(uri), 0, nullptr);
    platform::KFileStatus status;
    const bool isFile =
        name && platform::GetStatus(nyxURI(name).ConvertToFileName(), status) && status.mIsFile;
    xmlFree(name);
    return isFile;
}

// Takes the place of the parser's own handler for external identifiers. It works out the address
// first, and passes the request on to the default handler only if a regular file is there. Null
// means that there is nothing to read.
xmlParserInput* OpenDocumentType(void* parser, const xmlChar* publicId, const xmlChar* systemId)
{
    // Relative identifiers count from the input that is being read at this moment, which can be a
    // part of the document type: "sub/part.ent" named in "dtd/main.dtd" becomes
    // "dtd/sub/part.ent".
    const char* base = static_cast<xmlParserCtxt*>(parser)->input->filename;
    xmlChar* uri = xmlBuildURI(systemId, reinterpret_cast<const xmlChar*>(base));
    const bool isFile = IsFile(uri);
    xmlFree(uri);
    return isFile ? xmlSAX2ResolveEntity(parser, publicId, systemId) : nullptr;
}

// Stops external parameter entities at their lookup: one whose address leads to no regular file is
// reported as unknown, so the parser gets nothing to open. Internal ones have their text in the
// declaration and pass unchecked.
xmlEntity* FindPartOfDocumentType(void* parser, const xmlChar* name)
{
    xmlEntity* part = xmlSAX2GetParameterEntity(parser, name);
    return part && part->etype == XML_EXTERNAL_PARAMETER_ENTITY && !IsFile(part->URI) ? nullptr : part;
}

/// The document type may give attributes their defaults. The parser opens its files itself, and at a pipe or
/// a device it would wait for ever.
KXmlRoot Parse(const KString& fileName)
{
    // The context is freed on every way out of the function, and getFileRootNode only borrows it.
    const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(XmlHelper::newParser(),
                                                                          xmlFreeParserCtxt);
    if (!parser)
        return nullptr;
    // Both handlers have to be in place before the file is read, because the document type is
    // loaded in the middle of that.
    parser->sax->resolveEntity = OpenDocumentType;
    parser->sax->getParameterEntity = FindPartOfDocumentType;
    return KXmlRoot(XmlHelper::getFileRootNode(fileName, XML_PARSE_DTDLOAD, parser.get()));
}

// The description

void ReadPart(_xmlNode* element, KNyxImplementation& implementation)
{
    // Handles one child of the root element. Unknown tags are skipped, and a repeated "language",
    // "api" or "root_bindings" overwrites what the earlier one set.
    auto is = [&](const char* tag) { return XmlHelper::isTag(element, tag); };
    const KString name = GetText(element, "name");
    if (is("language")) {
        implementation.Language.Set(name);
        implementation.LanguageVersion.Set(GetText(element, "version"));
    } else if (is("api")) {
        implementation.RenderAPI.Set(name);
        implementation.RenderAPIVersion.Set(GetText(element, "version"));
    } else if (is("root_bindings")) {
        implementation.RootBindingName.Set(name);
    } else if (is("constants")) {
        for (_xmlNode* child : KXmlChildren(element))
            ReadConstant(child, implementation);
    } else if (is("bindings")) {
        // A table without a "target" attribute gets the target "default". If no table could be
        // made, the children of the element are skipped; the same goes for operators below.
        if (KNyxBindingTable* table = implementation.AddNewTable(name, GetText(element, "target", "default")))
            for (_xmlNode* child : KXmlChildren(element))
                ReadTablePart(child, *table);
    } else if (is("operator")) {
        if (KNyxBindingOperator* op =
                implementation.AddNewBindingOperator(name, GetText(element, "function")))
            for (_xmlNode* child : KXmlChildren(element))
                ReadEntry(child, *op, true);
    }
}

/// Makes what the file describes and connects it into the object, unless the filter refuses it: then nothing
/// of it stays.
KNyxImplementation* LoadImplementation(const KString& fileName, const KNyxImplementationFilter& filter,
                                       KNyxObject& object)
{
    const KXmlRoot root = Parse(fileName);
    if (!root)
        return nullptr;
    const KString name = GetText(root.get(), "render");
    KNyxImplementation* implementation = KNyxImplementation::Create(object.GetNyxSdkManager(), name);
    if (!implementation)
        return nullptr;
    implementation->RenderName = name;
    for (_xmlNode* element : KXmlChildren(root.get()))
        ReadPart(element, *implementation);
    // The filter can judge only now, since the language and the API it may ask for are set by the
    // loop above.
    if (!filter.Match(implementation)) {
        // Each pass asks for the first part that is still connected. Destroying it takes it off
        // the implementation, so the loop ends when none is left.
        while (KNyxObject* part = implementation->GetSrcObject()) // its tables and operators
            part->Destroy();
        implementation->Destroy();
        return nullptr;
    }
    // Connected last, so the object never shows an implementation that is half filled or refused.
    // FindOrLoad finds it through this connection the next time.
    object.ConnectSrcObject(implementation);
    return implementation;
}

// The search

/// The implementations that a target stands for; null for an unknown target.
const KNyxImplementationFilter* FindFilter(const char* target)
{
    using Filter = KNyxImplementationFilter;
    // Built on the first call and never destroyed, so the pointers that FindFilter returns stay
    // valid until the process ends. The vector must not grow later, as that would move the
    // filters.
    static const auto& filters = *new std::vector<std::pair<std::string_view, Filter>>{
        {"ImplementationHLSL", Filter("DirectX", "*", "HLSL")},
        {"ImplementationCGFX", Filter("*", "*", "CGFX")},
        {"ImplementationMentalRay", Filter("MentalRay", "*", "MentalRaySL")},
        {"ImplementationPreview", Filter("PreviewColorAPI")},
        {"ImplementationGeneric", Filter("Tessane")},
    };
    // The whole name has to match, including case: "ImplementationCGFX" finds the second row,
    // "implementationcgfx" none.
    const auto found = std::find_if(std::begin(filters), std::end(filters),
                                    [&](const auto& row) { return row.first == KString::ViewOf(target); });
    return found != std::end(filters) ? &found->second : nullptr;
}

// Of several implementations that a host has connected, the last match is taken: with 3 matches,
// index 2. These win over a description.
const KNyxImplementation* FindOrLoad(KNyxObject& object, const char* target,
                                     const KNyxImplementationFilter& filter)
{
    // Hosts connect objects into their implementations, descriptions the other way round.
    if (const int count = object.GetImplementationCount(&filter))
        return object.GetImplementation(count - 1, &filter);
    // The property has the name of the target and holds the description's file name. An object
    // without it has nothing to load, and the caller goes on to its model.
    const KNyxProperty description = object.FindProperty(target);
    if (!description.IsValid())
        return nullptr;
    // A description that was loaded before is still connected as a source, so this search keeps
    // the file from being read again at each call.
    for (int i = 0; const auto* implementation = object.GetSrcObject<KNyxImplementation>(i); ++i) {
        if (filter.Match(implementation))
            return implementation;
    }

    KString fileName = description.Get<KString>();
    if (fileName.IsEmpty())
        return nullptr;
    KNyxXRefManager& xrefs = object.GetNyxSdkManager()->GetXRefManager();
    xrefs.GetResolvedUrl(description, 0, fileName); // near the object's document first
    // The folder registered below is cut from this name, so it has to be a full path and not
    // depend on the working directory.
    fileName = KFullPath(fileName);
    constexpr const char* kProject = "Implementation Path"; // for the files that the description names
    xrefs.AddXRefProject(kProject, ExtractDirectory(fileName));
    const KNyxImplementation* loaded = LoadImplementation(fileName, filter, object);
    // Has to run whether or not the load succeeded. A return added between the two project calls
    // would leave this folder in the manager for later, unrelated lookups.
    xrefs.RemoveXRefProject(kProject);
    return loaded;
}

} // namespace

// Null for an unknown target, a null object, or when nothing on the way has an implementation. The
// result may be connected to a model of the object and not to the object itself.
const KNyxImplementation* GetImplementation(const KNyxObject* object, const char* target)
{
    const KNyxImplementationFilter* filter = FindFilter(target);
    const KNyxImplementation* found = nullptr;
    // The nearest object wins: the one given comes first, then what it was made from. The
    // const_cast is needed because a load connects the new implementation to the object, so this
    // lookup can change it.
    for (; filter && object && !found; object = object->GetReferenceTo())
        found = FindOrLoad(const_cast<KNyxObject&>(*object), target, *filter);
    // An implementation that was made from another one stands for that.
    while (const auto* model = found ? KNyxCast<KNyxImplementation>(found->GetReferenceTo()) : nullptr)
        found = model;
    return found;
}

} // namespace nyxsdk_cm_infra

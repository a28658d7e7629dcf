#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/conversion/textures_in_layers.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <tuple>

namespace nyxsdk_cm_infra
{
namespace
{

/// A record tells what its source and its destination are, and then names them: O is an object, P a property
/// of one, E the written document.
class KConnectionWriter
{
public:
    KConnectionWriter(KRecordWriter& out, const KDocumentContent& content, const KTexturesInLayers* textures)
        : mOut(out), mContent(content), mTextures(textures)
    {}

    /// Everything that is connected into the object and into its properties.
    void WriteInto(KNyxObject& object, const KNyxDocument* document)
    {
        // The sources of a document are its members, which say so in their heads.
        if (!object.GetClassId().Is(KNyxClassKind::eDocument))
            WriteObjectsInto(object, document);
        else if (&object != &mOut.GetDocument() && mOut.Is(eVersion7))
            Put("OO", &object, document);

        KNyxPropertyPage& page = *object.GetPropertyHandle().GetPage();
        for (int id = page.GetNextConnected(0); id != -1; id = page.GetNextConnected(id))
            WriteIntoProperty(object, KNyxPropertyHandle(&page, id));
        ForEachSource(
            object.GetRootProperty(), eProperties, [&](KNyxObject& owner, const KNyxProperty& source) {
                const bool isFirst = source.GetDst().GetNyxObject() == &object;
                ForEachName(source, [&](const KString& name) {
                    isFirst ? Put("PO", &owner, name, &object) : mFurther.push_back({&owner, name, &object});
                });
            });
    }

    /// Comes last. A constraint of a node also leads to its copies, but moves the first one.
    void WriteFurther()
    {
        for (const auto& [owner, name, object] : mFurther)
            Put("PO", owner, name, object);
    }

    /// Writes nothing when the file has no name for one of the objects.
    template <class... Ends>
    void Put(const char* kind, const Ends&... ends)
    {
        if (mOut.Is(eVersion7))
            mOut.Put("C", kind, ends...);
        else if ((HasName(ends) && ...))
            mOut.Put("Connect", kind, ends...);
    }

private:
    enum ESources { eProperties, eObjects };

    bool HasName(const KNyxObject* object) const { return !mOut.mNames->Get(object).IsEmpty(); }
    bool HasName(const KString&) const { return true; }

    /// Before version 7 the node stands for the attribute inside it, where readers know that it does.
    const KNyxObject* GetDestination(const KNyxObject& source, const KNyxObject& object)
    {
        const KNyxNode* node = BelongsToAttribute(source, object) ? FindHoldingNode(mOut, object) : nullptr;
        return node ? node : &object;
    }

    /// Calls the function with each name that the property has in the file.
    template <class Function>
    void ForEachName(const KNyxProperty& property, Function function)
    {
        const KString own = property.GetHierarchicalName();
        for (const KString& name : mOut.GetNames(property, own))
            function(name);
    }

    template <class Function>
    void ForEachSource(const KNyxProperty& destination, ESources which, Function function)
    {
        for (int i = 0, count = destination.GetSrcCount(); i < count; ++i) {
            const KNyxProperty source = destination.GetSrc(i);
            if (source.IsRoot() == (which == eObjects) && source.GetNyxObject() &&
                !mContent.IsReplaced(destination, *source.GetNyxObject()))
                function(*source.GetNyxObject(), source);
        }
    }

    void WriteObjectsInto(KNyxObject& object, const KNyxDocument* document)
    {
        const auto* node = KNyxCast<KNyxNode>(&object);
        const bool skipsAttributes = !mWithAttributes && node;
        const KNyxObject* inside = node ? FindInsideAttribute(mOut, *node) : nullptr;
        ForEachSource(object.GetRootProperty(), eObjects, [&](KNyxObject& source, const KNyxProperty&) {
            if (&source == &object || &source == inside ||
                (skipsAttributes && source.Is(KNyxNodeAttribute::ClassId)))
                return;
            const KNyxDocument* home = mContent.FindDocument(&source);
            if (!home)
                return mContent.IsLeftOut(source) ? void() : WarnIfOutside(source);
            if (object.Is(KNyxImplementation::ClassId) && !source.Is(KNyxBindingTableBase::ClassId))
                WriteImplementationsOf(source, home);
            else
                PutObject(source, home, object, document);
        });
    }

    void PutObject(KNyxObject& source, const KNyxDocument* home, KNyxObject& object,
                   const KNyxDocument* document)
    {
        Put("OO", &source, GetDestination(source, object));
        // An object joins the document of what it is connected to, so it has to be sent back.
        if (home != document && mOut.Is(eVersion7))
            Put("OO", &source, home);
    }

    /// All at once, when the first of them comes: an object is shaded by the last one that fits.
    void WriteImplementationsOf(KNyxObject& shaded, const KNyxDocument* home)
    {
        const bool isFirst = mShaded.insert(&shaded).second;
        for (int i = 0; auto* implementation = isFirst ? shaded.GetImplementation(i) : nullptr; ++i) {
            const KNyxDocument* document = mContent.FindDocument(implementation);
            if (document && !IsUnsaved(*implementation))
                PutObject(shaded, home, *implementation, document);
        }
    }

    void WriteIntoProperty(KNyxObject& object, const KNyxProperty& property)
    {
        if (property.GetSrcCount() == 0)
            return;
        ForEachName(property, [&](const KString& name) { WriteIntoProperty(object, property, name); });
    }

    void WriteIntoProperty(KNyxObject& object, const KNyxProperty& property, const KString& name)
    {
        ForEachSource(property, eProperties, [&](KNyxObject& owner, const KNyxProperty& source) {
            ForEachName(source,
                        [&](const KString& sourceName) { Put("PP", &owner, sourceName, &object, name); });
        });
        ForEachSource(property, eObjects, [&](KNyxObject& source, const KNyxProperty&) {
            if (&source == &mOut.GetDocument() && mOut.Is(eVersion7))
                return Put("EP", &object, name);
            if (&source == &mOut.GetDocument())
                return Put("EP", source.GetNameWithNameSpacePrefix(), &object, name);
            if (mTextures && mTextures->HasMoved(property, source))
                return;
            WarnIfOutside(source);
            Put("OP", &source, &object, name);
        });
    }

    void WarnIfOutside(const KNyxObject& source)
    {
        if (!mContent.FindDocument(&source) && mOutside.insert(&source).second)
            WarnOfLoss(source, "it is connected to the written document, but does not lie in it");
    }

    KRecordWriter& mOut;
    const KDocumentContent& mContent;
    const KTexturesInLayers* mTextures;
    const bool mWithAttributes = mOut.mOptions.model;
    std::unordered_set<const KNyxObject*> mOutside, mShaded;
    /// Properties that are connected into other objects before this one.
    std::vector<std::tuple<const KNyxObject*, KString, const KNyxObject*>> mFurther;
};

/// Version 6 connects into control sets and constraints last, and only into those that are written.
void WriteVersion6Connections(KConnectionWriter& connections, KRecordWriter& out,
                              const KDocumentContent& content)
{
    std::vector<KDocumentContent::KMember> plugs, constraints;
    for (const KDocumentContent::KMember& member : content.GetMembers()) {
        if (IsUnsaved(*member.object))
            continue;
        if (member.object->Is(KNyxControlSetPlug::ClassId))
            plugs.push_back(member);
        else if (member.object->Is(KNyxConstraint::ClassId))
            constraints.push_back(member);
        else
            connections.WriteInto(*member.object, member.document);
    }
    plugs.insert(plugs.end(), constraints.begin(), constraints.end());
    for (const auto [member, document] : plugs) {
        const KObjectKind* kind = out.FindKind(*member);
        if (!out.GetScene() || !kind || !kind->option || out.mOptions.*kind->option)
            connections.WriteInto(*member, document);
    }
    connections.WriteFurther();
    for (const auto [member, document] : content.GetMembers()) {
        if (document != &out.GetDocument())
            connections.Put("OD", member, document);
    }
}

} // namespace

void WriteConnections(KRecordWriter& out, const KDocumentContent& content, const KTexturesInLayers* textures)
{
    out.PutHeadline("Object connections");
    auto section = out.OpenBlock("Connections");
    KConnectionWriter connections(out, content, textures);
    if (!out.Is(eVersion7))
        return WriteVersion6Connections(connections, out, content);
    for (const auto [member, document] : content.GetMembers()) {
        if (!IsUnsaved(*member))
            connections.WriteInto(*member, document);
    }
    connections.WriteInto(out.GetDocument(), nullptr);
    connections.WriteFurther();
    for (const auto& [node, changedCamera] : content.GetProducers()) {
        if (changedCamera)
            connections.Put("OO", changedCamera, node);
    }
}

} // namespace nyxsdk_cm_infra

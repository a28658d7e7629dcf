#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// A record tells what its source and its destination are, and then names them: O is an object, P a property
/// of one, E the written document.
class KConnectionWriter
{
public:
    KConnectionWriter(KRecordWriter& out, const KDocumentContent& content) : mOut(out), mContent(content) {}

    /// Everything that is connected into the object and into its properties.
    void WriteInto(KNyxObject& object, const KNyxDocument* document)
    {
        // The sources of a document are its members, which say so in their heads.
        if (!object.GetClassId().Is(KNyxClassKind::eDocument))
            WriteObjectsInto(object, document);
        else if (&object != &mOut.GetDocument())
            mOut.Put("C", "OO", &object, document);

        KNyxPropertyPage& page = *object.GetPropertyHandle().GetPage();
        for (int id = page.GetNextConnected(0); id != -1; id = page.GetNextConnected(id))
            WriteIntoProperty(object, KNyxPropertyHandle(&page, id));
        ForEachSource(object.GetRootProperty(), eProperties,
                      [&](KNyxObject& owner, const KNyxProperty& source) {
                          mOut.Put("C", "PO", &owner, mOut.GetName(source), &object);
                      });
    }

private:
    enum ESources { eProperties, eObjects };

    template <class Function>
    static void ForEachSource(const KNyxProperty& destination, ESources which, Function function)
    {
        for (int i = 0, count = destination.GetSrcCount(); i < count; ++i) {
            const KNyxProperty source = destination.GetSrc(i);
            if (source.IsRoot() == (which == eObjects) && source.GetNyxObject())
                function(*source.GetNyxObject(), source);
        }
    }

    void WriteObjectsInto(KNyxObject& object, const KNyxDocument* document)
    {
        const bool skipsAttributes = !mWithAttributes && object.Is(KNyxNode::ClassId);
        ForEachSource(object.GetRootProperty(), eObjects, [&](KNyxObject& source, const KNyxProperty&) {
            if (&source == &object || (skipsAttributes && source.Is(KNyxNodeAttribute::ClassId)))
                return;
            const KNyxDocument* home = mContent.FindDocument(&source);
            if (!home)
                return WarnIfOutside(source);
            mOut.Put("C", "OO", &source, &object);
            // An object joins the document of what it is connected to, so it has to be sent back.
            if (home != document)
                mOut.Put("C", "OO", &source, home);
        });
    }

    void WriteIntoProperty(KNyxObject& object, const KNyxProperty& property)
    {
        if (property.GetSrcCount() == 0)
            return;
        const KString name = mOut.GetName(property);
        ForEachSource(property, eProperties, [&](KNyxObject& owner, const KNyxProperty& source) {
            mOut.Put("C", "PP", &owner, mOut.GetName(source), &object, name);
        });
        ForEachSource(property, eObjects, [&](KNyxObject& source, const KNyxProperty&) {
            if (&source == &mOut.GetDocument())
                return mOut.Put("C", "EP", &object, name);
            WarnIfOutside(source);
            mOut.Put("C", "OP", &source, &object, name);
        });
    }

    void WarnIfOutside(const KNyxObject& source)
    {
        if (!mContent.FindDocument(&source) && mOutside.insert(&source).second)
            WarnOfLoss(source, "it is connected to the written document, but does not lie in it");
    }

    KRecordWriter& mOut;
    const KDocumentContent& mContent;
    const bool mWithAttributes = IsExportOptionOn("Model");
    std::unordered_set<const KNyxObject*> mOutside;
};

} // namespace

void WriteConnections(KRecordWriter& out, const KDocumentContent& content)
{
    out.PutHeadline("Object connections");
    auto section = out.OpenBlock("Connections");
    KConnectionWriter connections(out, content);
    for (const auto [member, document] : content.GetMembers()) {
        KMemoryReserve::Checkpoint();
        if (!IsUnsaved(*member))
            connections.WriteInto(*member, document);
    }
    connections.WriteInto(out.GetDocument(), nullptr);
    for (const auto& [node, changedCamera] : content.GetProducers()) {
        if (changedCamera)
            out.Put("C", "OO", changedCamera, node);
    }
}

} // namespace nyxsdk_cm_infra

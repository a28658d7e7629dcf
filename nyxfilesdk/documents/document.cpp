/*
 * Manages a document's lifetime, its place inside other documents, and the questions about which
 * objects were made from which. Membership is a matter of connections: ConnecNotify refuses those
 * that would repeat a member or close a circle, and brings new animated members to the current
 * take. SetDocument changes the surrounding document and adapts file paths and animation layers to
 * it. The reference queries walk what the document holds, treat the document itself separately,
 * and collect their results through KUniqueItems.
 */
#include "nyxfilesdk/documents/document.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/matching_layers.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/base/containers/name_places.h"
#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/object_internal.h"

#include <optional>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxDocument)

namespace
{

// The texts stand in the order of EError, which counts from eTakeError as 0: eNoPeripheral is 4
// and has the fifth text. A new error needs the same place in both lists.
constexpr const char* kErrors[] = {
    "Take error.",
    "KNyx object is null.",
    "KNyx object is already owned by the Document.",
    "KNyx object does not belong to the Document.",
    "There is no Off-load peripheral associated to the Document.",
    "Failed to off-load one or more objects.",
};

/// Whether the inner document is the outer one or lies in it, however deep.
bool Holds(const KNyxDocument& outer, const KNyxDocument& inner)
{
    return IsSameOrAbove(outer, inner, KNyxDocument::ClassId);
}

/// Calls the function with each object that was made from the given one.
template <class Function>
void ForEachInstance(const KNyxObject& object, Function function)
{
    // The count is read once, so the function should not make or destroy instances; the callers
    // here only collect them.
    for (int i = 0, count = object.GetReferencedByCount(); i < count; ++i) {
        if (KNyxObject* instance = object.GetReferencedBy(i))
            function(*instance);
    }
}

/// Fills an array, with each item once.
template <class T>
class KUniqueItems
{
public:
    // Empties the caller's array at once, so a query that then returns early for a null document
    // still leaves it empty.
    explicit KUniqueItems(KArrayTemplate<T*>& array) : mArray(array) { mArray.Empty(); }
    void Add(T* item)
    {
        // Null is dropped, and insertion succeeds only the first time. Items keep the order in
        // which they first came: A, B, A gives A, B.
        if (item && mKnown.insert(item).second)
            mArray.Add(item);
    }

private:
    KArrayTemplate<T*>& mArray;
    std::unordered_set<T*> mKnown;
};

} // namespace

KNyxDocument::KNyxDocument(KNyxSdkManager& manager, const char* name)
    : KNyxCollection(manager, name), mError(kErrors, std::size(kErrors))
{}

// Defined here because the header only declares the classes that the unique pointers delete; their
// full definitions are needed at this point.
KNyxDocument::~KNyxDocument() = default;

KNyxDocument& KNyxDocument::operator=(const KNyxDocument& other)
{
    // Without this test, clearing the take infos below would empty the source as well.
    if (this == &other)
        return *this;
    mPeripheral = other.mPeripheral;
    mCurrentTakeName = other.mCurrentTakeName;
    mTakeInfos.clear();
    mTakeInfoPlaces = nullptr;
    // Each info is copied, so the two documents can change or delete theirs independently.
    for (const auto& info : other.mTakeInfos)
        mTakeInfos.push_back(std::make_unique<KNyxTakeInfo>(*info));
    return *this;
}

void KNyxDocument::Construct(const KNyxObject* from)
{
    KNyxCollection::Construct(from);
    // The document gets information of its own first, and the model's is then copied into it, so
    // the two never share one object.
    SetDocumentInfo(KNyxDocumentInfo::Create(GetNyxSdkManager(), ""));
    const auto* model = KNyxCast<KNyxDocument>(from);
    if (mDocumentInfo && model && model->mDocumentInfo)
        *mDocumentInfo = *model->mDocumentInfo;
}

void KNyxDocument::Destruct(bool recursive, bool dependents)
{
    // The base class goes last: until then the document still has its members and its information
    // to give up.
    HandOverMembers(*this);
    SetDocumentInfo(nullptr);
    KNyxCollection::Destruct(recursive, dependents);
}

bool KNyxDocument::ConstructProperties(bool forceSet)
{
    KNyxCollection::ConstructProperties(forceSet);
    // The list of root members is the set of sources connected to this property, apart from the
    // membership itself. The root member functions all depend on it.
    mRootMembers = KNyxProperty::Create(this, "SourceObject", DTReferenceObject);
    return true;
}

KNyxObject* KNyxDocument::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxDocument* clone = CloneObject(*this, container, type);
    if (clone)
        clone->mPeripheral = mPeripheral;
    return clone;
}

void KNyxDocument::Clear()
{
    SetDocumentInfo(nullptr);
    if (const auto& extras = KNyxObjectInternal::Of(*this).mExtras) {
        extras->mMediaNotes = nullptr;
        // The list is taken out and left empty before anything is destroyed, so the loop runs over
        // names that nothing else can change.
        for (const KString& name : std::exchange(extras->mPropertiesOfFile, {})) {
            // A name may lead nowhere by now, for instance when a property went together with its
            // parent.
            if (KNyxProperty property = FindPropertyHierarchical(name); property.IsValid())
                property.DestroyRecursively();
        }
    }
}

void KNyxDocument::SetDocumentInfo(KNyxDocumentInfo* info)
{
    // Setting the same information again must stop here, or the next step would destroy what is
    // being set.
    if (info == mDocumentInfo)
        return;
    if (mDocumentInfo)
        mDocumentInfo->Destroy();
    if (KEndingGuard::HasEither(this, info))
        return;
    // The former owner lets go first; otherwise two documents would point to the same information
    // and both would destroy it.
    if (info && info->mDocument)
        info->mDocument->mDocumentInfo = nullptr;
    mDocumentInfo = info;
    if (info)
        info->mDocument = this;
}

// Members

void KNyxDocument::AddRootMember(KNyxObject* member)
{
    AddMember(member);
    // The connection can be refused, for example for a document that holds this one, so only what
    // really became a member is listed, and only once.
    if (IsMember(member) && !IsRootMember(member))
        mRootMembers.ConnectSrcObject(member);
}

void KNyxDocument::RootRootRemoveMember(KNyxObject* member)
{
    RemoveMember(member);
    mRootMembers.DisconnectSrcObject(member);
}

bool KNyxDocument::IsRootMember(KNyxObject* object) const
{
    return mRootMembers.IsConnectedSrcObject(object);
}

bool KNyxDocument::ConnecNotify(const KNyxConnectEvent& event)
{
    if (event.GetType() == eConnectRequest && event.GetDst() == GetRootProperty()) {
        const KNyxProperty& source = event.GetSrc();
        if (event.GetDirection() == eConnectEventSrc && GetRootProperty().IsConnectedSrc(source))
            return false;
        const auto* member = source.IsRoot() ? KNyxCast<KNyxDocument>(source.GetNyxObject()) : nullptr;
        // If A holds B, A can't become a member of B. Holds is also true for a document and
        // itself, so that case is refused too.
        if (member && Holds(*member, *this))
            return false;
    } else if (event.GetType() == eConnected && event.GetDst() == GetRootProperty() &&
               !mCurrentTakeName.IsEmpty() && event.GetSrc().IsRoot()) {
        // A new member that is animated already shows the current take, like all others.
        auto* member = KNyxCast<KNyxTakeNodeContainer>(event.GetSrc().GetNyxObject());
        // A member without a take of the current name is set to its take node 0 instead of staying
        // on whichever one it had.
        if (member && !member->HasOnlyNewTake()) {
            if (member->FindTakeNode(mCurrentTakeName))
                member->SetCurrentTakeNode(mCurrentTakeName);
            else
                member->SetCurrentTakeNode(0);
        }
    }
    return KNyxCollection::ConnecNotify(event);
}

// The documents around this one

void KNyxDocument::SetDocument(KNyxDocument* parent)
{
    // A new connection to a parent asks for that same parent once more.
    KNyxDocument* current = GetDocument();
    // Refuses a parent that is this document or lies in it, which would close a circle.
    if (parent == current || (parent && Holds(*this, *parent)))
        return;
    // Relative paths of its members may lead into the folder of the document around it.
    std::optional<KKeptFiles> files;
    if (current) {
        // Has to be made before the document leaves its old surroundings, while relative paths
        // still lead where they did. Keep follows once the new parent is connected.
        files.emplace(*this);
        DisconnectDstObject(current);
    }
    // The call may come from a connection to the parent that already exists; a second one is not
    // made.
    if (parent && !IsConnectedDstObject(parent))
        ConnectDstObject(parent);
    if (files)
        files->Keep();
    if (!parent)
        return;
    // Its members are animated by layers of the scene around it.
    ForEachHeld<KNyxDocument>([](KNyxObject& object) {
        if (auto* curves = KNyxCast<KNyxAnimCurveNode>(&object))
            MoveToMatchingLayers(*curves, *curves->GetDocument());
    });
}

KString KNyxDocument::GetPathToRootDocument() const
{
    // Collected from the inside out and then taken from the back: Stool, Chairs, Library is read
    // as "Library::Chairs::Stool".
    std::vector<const KNyxDocument*> documents;
    for (const KNyxDocument* document = this; document; document = document->GetDocument())
        documents.push_back(document);
    KString path;
    for (; !documents.empty(); documents.pop_back()) {
        if (!path.IsEmpty())
            path += "::";
        path += documents.back()->GetNameOnly();
    }
    return path;
}

void KNyxDocument::GetDocumentPathToRootDocument(KArrayTemplate<KNyxDocument*>& path, bool clear)
{
    if (clear)
        path.Empty();
    // Each outer document goes in front of the last. An array that held X and is not cleared ends
    // as the outermost document, down to this one, then X.
    for (KNyxDocument* document = this; document; document = document->GetDocument())
        path.InsertAt(0, document);
}

// Content

int KNyxDocument::UnloadContent() { return MoveContent(&KNyxObject::ContentUnload); }
int KNyxDocument::LoadContent() { return MoveContent(&KNyxObject::ContentLoad); }

// Calls the given function on each member. An empty document returns 0 without an error, even when
// it has no peripheral.
int KNyxDocument::MoveContent(int (KNyxObject::*move)())
{
    if (GetMemberCount() == 0)
        return 0;
    if (!mPeripheral) {
        mError.SetLastError(eNoPeripheral, "");
        return 0;
    }
    int count = 0;
    ForEachMember<KNyxObject>([&](KNyxObject& member) {
        int result = (member.*move)();
        // Only a result of 1 is counted and only 0 is an error. Results of 1, 0 and 2 give a count
        // of 1 and leave eContentFailed as the last error.
        if (result == 0)
            mError.SetLastError(eContentFailed, "");
        count += result == 1;
    });
    return count;
}

// References

int KNyxDocument::GetReferencedDocuments(KArrayTemplate<KNyxDocument*>& documents) const
{
    KUniqueItems found(documents);
    auto addModel = [&](const KNyxObject& object) {
        if (const KNyxObject* model = object.GetReferenceTo())
            found.Add(model->GetDocument());
    };
    ForEachHeld<KNyxDocument>(addModel);
    // ForEachHeld doesn't pass the document itself to the function, so its own model is added
    // here.
    addModel(*this);
    return documents.GetCount();
}

int KNyxDocument::GetReferencedObjects(const KNyxDocument* document,
                                       KArrayTemplate<KNyxObject*>& objects) const
{
    KUniqueItems found(objects);
    if (!document)
        return 0;
    auto addModel = [&](const KNyxObject& object) {
        KNyxObject* model = object.GetReferenceTo();
        // The model has to lie directly in the given document; one in a document nested there
        // doesn't count.
        if (model && model->GetDocument() == document)
            found.Add(model);
    };
    ForEachHeld<KNyxDocument>(addModel);
    addModel(*this);
    return objects.GetCount();
}

int KNyxDocument::GetReferencingDocuments(KArrayTemplate<KNyxDocument*>& documents) const
{
    KUniqueItems found(documents);
    ForEachHeld<KNyxDocument>([&](const KNyxObject& object) {
        ForEachInstance(object, [&](const KNyxObject& instance) { found.Add(instance.GetDocument()); });
    });
    ForEachInstance(*this, [&](const KNyxObject& instance) {
        // An instance of this document that is its own member doesn't make it refer to itself.
        if (instance.GetDocument() != this)
            found.Add(instance.GetDocument());
    });
    return documents.GetCount();
}

int KNyxDocument::GetReferencingObjects(const KNyxDocument* document,
                                        KArrayTemplate<KNyxObject*>& objects) const
{
    KUniqueItems found(objects);
    if (!document)
        return 0;
    // Goes through the other document and keeps what was made from a direct member of this one.
    document->ForEachHeld<KNyxDocument>([&](KNyxObject& object) {
        const KNyxObject* model = object.GetReferenceTo();
        if (model && model->GetDocument() == this)
            found.Add(&object);
    });
    // Instances of this document itself are not found by the walk above, which looks for models
    // inside it. They count at any depth of the other document.
    ForEachInstance(*this, [&](KNyxObject& instance) {
        const KNyxDocument* home = instance.GetDocument();
        if (home && Holds(*document, *home))
            found.Add(&instance);
    });
    return objects.GetCount();
}

} // namespace nyxsdk_cm_infra

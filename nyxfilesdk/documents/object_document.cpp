#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/missing_content.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/objects/peripheral.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/poses/character_pose.h"
#include "nyxfilesdk/scene/scene.h"

// What ties an object to its surroundings: notifications, its document, its content and its implementations.

namespace nyxsdk_cm_infra
{

namespace
{

/// The first document of class T, which is that of the kind, that the object is connected into.
template <class T>
T* FindDocument(const KNyxObject& object, KNyxClassKind kind)
{
    // Every new connection asks for this. Mostly the answer is among the first destinations, where a filter
    // would cost more; a material that many nodes got before they joined a scene has it far behind.
    constexpr int kMostSearched = 32;
    const KNyxProperty& root = object.GetRootProperty();
    for (int i = 0; i < kMostSearched; ++i) {
        KNyxProperty destination = root.GetDst(i);
        if (!destination.IsValid())
            return nullptr;
        KNyxObject* owner = destination.IsRoot() ? destination.GetNyxObject() : nullptr;
        if (owner && owner->GetClassId().Is(kind))
            return static_cast<T*>(owner);
    }
    return object.GetDstObject<T>();
}

/// Hands the object over to the manager of the document that it has joined. Documents, and poses, which have
/// one of their own, stay with theirs.
void JoinManager(KNyxObject& object, KNyxSdkManager& manager)
{
    KNyxObjectInternal& internal = KNyxObjectInternal::Of(object);
    if (internal.mManager == &manager || internal.mIsKept ||
        object.GetClassId().Is(KNyxClassKind::eDocument) || object.Is(KNyxCharacterPose::ClassId))
        return;
    const int entryCount = internal.mEntryCount;
    for (int i = 0; i < entryCount; ++i)
        internal.mManager->UnregisterObject(&object);
    internal.mManager = &manager;
    for (int i = 0; i < entryCount; ++i)
        manager.RegisterObject(&object);
    if (const auto* container = KNyxCast<KNyxContainer>(&object);
        container && container->GetContainerTemplate())
        JoinManager(*container->GetContainerTemplate(), manager);
}

} // namespace

// Notifications

bool KNyxObject::PropertyNotify(eNyxPropertyNotify kind, KNyxProperty* property)
{
    if (kind == ePropertySet) {
        IncUpdateId(eUpdateIdObject);
        Emit(KNyxObjectPropertyChanged(*property));
    }
    KNyxObject* container = GetTakeNodeContainer();
    return !container || container == this || container->PropertyNotify(kind, property);
}

bool KNyxObject::ConnecNotify(const KNyxConnectEvent& event)
{
    // What joins a document, or an object in one, belongs to that document from now on.
    if (event.GetType() == eConnected && event.GetDirection() == eConnectEventSrc &&
        event.GetSrc() == mRootProperty && event.GetDst().IsRoot()) {
        KNyxObject* destination = event.GetDst().GetNyxObject();
        auto* document = KNyxCast<KNyxDocument>(destination);
        if (destination && !document)
            document = destination->GetDocument();
        // But a bone or a target is only referred to: it stays in its hierarchy. And a material stays with
        // the nodes that have it already.
        const bool isOfNode = destination && destination->GetClassId().Is(KNyxClassKind::eNode);
        const bool isReference = GetClassId().Is(KNyxClassKind::eNode)
                                     ? destination != document && !isOfNode
                                     : isOfNode && GetClassId().Is(KNyxClassKind::eSurfaceMaterial);
        if (document && !(isReference && IsNeededAtHome(*this)))
            SetDocument(document);
        if (document && document == destination && GetClassId().Is(KNyxClassKind::eNode))
            FetchBelongings(*this, *document);
        ForgetFolders(*this);
    }
    if (event.GetType() == eConnected && event.GetSrc() == mRootProperty && event.GetDst().IsRoot()) {
        if (const auto* document = KNyxCast<KNyxDocument>(event.GetDst().GetNyxObject()))
            JoinManager(*this, *document->GetNyxSdkManager());
    }
    if (event.GetType() == eDisconnecting && event.GetSrc() == mRootProperty && event.GetDst().IsRoot() &&
        !mInternal->mIsDying && mInternal->mPlaceInWaiting < 0) {
        const auto* document = KNyxCast<KNyxDocument>(event.GetDst().GetNyxObject());
        if (document && document == GetDocument()) {
            // Only its document can bring back what is stored away, and knows where relative names lead.
            if (!ContentIsLoaded())
                ContentLoad();
            RememberFolders(*this);
            NoteParting(*this, *document);
        }
    }
    if (event.GetType() == eConnecting || event.GetType() == eDisconnecting)
        IncUpdateId(eUpdateIdObject);
    return true;
}

// The document

KNyxDocument* KNyxObject::GetDocument() const
{
    return FindDocument<KNyxDocument>(*this, KNyxClassKind::eDocument);
}

KNyxScene* KNyxObject::GetScene() const { return FindDocument<KNyxScene>(*this, KNyxClassKind::eScene); }

KNyxLibrary* KNyxObject::GetParentLibrary() const
{
    return FindDocument<KNyxLibrary>(*this, KNyxClassKind::eLibrary);
}

KNyxDocument* KNyxObject::GetRootDocument()
{
    auto* root = KNyxCast<KNyxDocument>(this);
    for (KNyxDocument* document = GetDocument(); document; document = document->GetDocument())
        root = document;
    return root;
}

void KNyxObject::SetDocument(KNyxDocument* document) { MoveToDocument(*this, document); }

// Content

KNyxPeripheral* KNyxObject::GetPeripheral()
{
    KNyxDocument* document = GetDocument();
    return document ? document->GetPeripheral() : nullptr;
}

int KNyxObject::ContentLoad()
{
    KNyxPeripheral* peripheral = GetPeripheral();
    bool wasLoaded = ContentIsLoaded();
    if (!peripheral || (!wasLoaded && !peripheral->RestoreContent(this))) {
        // Some peripherals let content go for good.
        if (!wasLoaded && (!peripheral || peripheral->CanRestore(this)))
            KMissingContent::Note();
        return 0;
    }
    SetObjectFlags(eContentLoaded, true);
    ContentIncrementLockCount();
    return wasLoaded ? 2 : 1;
}

int KNyxObject::ContentUnload()
{
    KNyxPeripheral* peripheral = GetPeripheral();
    if (!peripheral)
        return 0;
    if (!ContentIsLoaded())
        return 2;
    ContentDecrementLockCount();
    if (ContentIsLocked() || !peripheral->StoreContent(this))
        return 0;
    ContentClear();
    SetObjectFlags(eContentLoaded, false);
    return 1;
}

void KNyxObject::ContentIncrementLockCount() { ++mInternal->mContentLockCount; }

void KNyxObject::ContentDecrementLockCount()
{
    if (ContentIsLocked())
        --mInternal->mContentLockCount;
}

bool KNyxObject::ContentIsLocked() const { return mInternal->mContentLockCount > 0; }

// Implementations

bool KNyxObject::AddImplementation(KNyxImplementation* implementation)
{
    return ConnectDstObject(implementation);
}

bool KNyxObject::RemoveImplementation(KNyxImplementation* implementation)
{
    if (mInternal->mExtras && implementation == GetDefaultImplementation())
        mInternal->mExtras->mDefaultImplementation = nullptr;
    return DisconnectDstObject(implementation);
}

KNyxImplementation* KNyxObject::GetDefaultImplementation() const
{
    // It may have been disconnected like any other object.
    if (!mInternal->mExtras)
        return nullptr;
    KNyxImplementation* implementation = mInternal->mExtras->mDefaultImplementation;
    return implementation && IsConnectedDstObject(implementation) ? implementation : nullptr;
}

bool KNyxObject::SetDefaultImplementation(KNyxImplementation* implementation)
{
    if (!IsConnectedDstObject(implementation))
        return false;
    mInternal->MakeExtras().mDefaultImplementation = implementation;
    return true;
}

int KNyxObject::GetImplementationCount(const KNyxImplementationFilter* filter) const
{
    int count = GetDstObjectCount<KNyxImplementation>();
    for (int i = filter ? count - 1 : -1; i >= 0; --i)
        count -= filter->NotMatch(GetDstObject<KNyxImplementation>(i));
    return count;
}

KNyxImplementation* KNyxObject::GetImplementation(int index, const KNyxImplementationFilter* filter) const
{
    if (!filter)
        return GetDstObject<KNyxImplementation>(index);
    for (int i = 0; KNyxImplementation* implementation = GetDstObject<KNyxImplementation>(i); ++i) {
        if (filter->Match(implementation) && index-- == 0)
            return implementation;
    }
    return nullptr;
}

} // namespace nyxsdk_cm_infra

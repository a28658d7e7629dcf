#include "nyxfilesdk/objects/object.h"

#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/message.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <algorithm>
#include <cstring>
#include <utility>

// How objects are made, copied and ended. An object's page begins as an instance of its class's one, or of
// another object's. When Destruct runs, nobody finds the object any more: weak pointers to it are null, and
// the manager has forgotten it. What is to end with it only joins a list there, since chains may be long.

namespace nyxsdk_cm_infra
{

namespace
{

uint64_t gNextUniqueId = 0;

/// An object that ends with another one, whose Destroy is still at work. Waiting here instead of being
/// destroyed from there keeps a long chain of objects from filling the stack.
struct KWaitingObject
{
    KNyxObject* object; // null once it was destroyed otherwise
    bool recursive;
    bool dependents;
};
std::vector<KWaitingObject> gWaiting;
bool gHasEndedInstances = false; // which their originals still list; see KEndingGuard

/// The page of the class that the page's family begins with.
const KNyxPropertyPage* GetFamily(const KNyxPropertyPage* page)
{
    while (page->GetInstanceOf())
        page = page->GetInstanceOf();
    return page;
}

/// Copies properties one after the other in the order of their ids, so that parents come before their
/// children.
struct KPropertyCopier
{
    void Copy()
    {
        for (int id = from.GetMinimumPropertyId(0, false); id != -1;
             id = from.GetMinimumPropertyId(id, false))
            Copy(id);
    }

    void Copy(int id)
    {
        int parentId = from.GetParent(id);
        int parent = GetCopy(parentId);
        if (parent == -1 || (parentId != 0 && from.GetType(parentId) == eReference)) {
            copies.emplace_back(id, -1);
            return;
        }
        // Most properties of an object have the default values of its class.
        const KNyxPropertyPage *holder = nullptr, *toHolder = nullptr;
        from.GetPropertyEntry(id, &holder);
        bool isShared = isSameFamily && to.GetPropertyEntry(id, &toHolder);
        if (isShared && holder == toHolder)
            return;
        // An instance's own property hides one of the same name that its original got later.
        if (const int hiding = isShared || holder == &from ? -1 : FindCopy(parent, from.GetName(id));
            hiding != -1) {
            copies.emplace_back(id, hiding);
            return;
        }

        // Others were most likely made in the same order.
        int copy = isShared ? id : to.GetMinimumPropertyId(copies.empty() ? 0 : copies.back().second, false);
        KNyxProperty source = KNyxPropertyHandle(&from, id);
        if (isShared || (copy != -1 && to.GetParent(copy) == parent && to.GetName(copy) == from.GetName(id)))
            KNyxProperty(KNyxPropertyHandle(&to, copy)).CopyFrom(source);
        else
            copy = KNyxProperty::Create(KNyxPropertyHandle(&to, parent), source).GetPropertyHandle().GetId();
        copies.emplace_back(id, copy);
        if (source.GetFlag(eFlagUserDefined) && source.GetEnumCount() > 0)
            CopyItems(source, KNyxPropertyHandle(&to, copy));
    }

    /// The number that was copied counts among the source's items: others must not stand in front of them.
    static void CopyItems(const KNyxProperty& source, KNyxProperty copy)
    {
        if (source.GetPropertyDataType() != copy.GetPropertyDataType())
            return;
        const int count = source.GetEnumCount();
        int place = 0;
        while (place < count &&
               KString::ViewOf(source.GetEnumValue(place)) == KString::ViewOf(copy.GetEnumValue(place)))
            ++place;
        while (copy.GetEnumCount() > place)
            copy.RemoveEnumValue(place);
        for (; place < count; ++place)
            copy.InsertEnumValue(place, source.GetEnumValue(place));
    }

    /// -1 for a property that is not copied: what is below a reference belongs to it.
    int GetCopy(int id) const
    {
        auto found = std::lower_bound(copies.begin(), copies.end(), std::pair(id, -1));
        return found != copies.end() && found->first == id ? found->second : id;
    }

    /// What was copied under that name before; -1 for nothing.
    int FindCopy(int parent, const char* name) const
    {
        const int id = to.FastFind(parent, name, nullptr, true);
        return id != -1 && std::ranges::count(copies, id, &std::pair<int, int>::second) ? id : -1;
    }

    KNyxPropertyPage& from;
    KNyxPropertyPage& to;
    bool isSameFamily = GetFamily(&from) == GetFamily(&to); // the same id is the same property
    std::vector<std::pair<int, int>> copies = {};           // the ids of properties and of their copies
};

/// Ends the links of all properties of a page, without a word to anybody.
void EndLinks(KNyxPropertyPage& page)
{
    for (int id = page.GetNextConnected(-1); id != -1; id = page.GetNextConnected(id)) {
        KNyxPropertyPage* other = nullptr;
        int otherId = 0;
        while (page.GetSrc(id, 0, nullptr, &other, &otherId) && page.DisconnectSrc(id, other, otherId)) {
        }
        while (page.GetDst(id, 0, nullptr, &other, &otherId) && page.DisconnectDst(id, other, otherId)) {
        }
    }
}

} // namespace

NYX_REGISTER_CLASS(KNyxObject)

kNyxClassId KNyxPlug::ClassId;

KNyxPlug* KNyxPlug::Create(KNyxSdkManager*, const char*) { return nullptr; }

KNyxPlug* KNyxPlug::SdkManagerCreate(KNyxSdkManager*, const char*, const KNyxPlug* from)
{
    auto* plug = new KNyxPlug;
    plug->Construct(from);
    return plug;
}

void KNyxPlug::Destroy(bool recursive, bool dependents)
{
    Destruct(recursive, dependents);
    delete this;
}

KNyxPlug* KNyxClassPattern::Construct(KNyxObject* object, const KNyxPlug* from)
{
    KNyxObjectPtr<KNyxObject> owner(object); // memory may run out
    object->Construct(KNyxCast<KNyxObject>(from));
    return owner.release();
}

KNyxObject* KNyxClassPattern::CastOrDestroy(KNyxPlug* plug, const kNyxClassId& classId)
{
    if (!plug || plug->Is(classId))
        return static_cast<KNyxObject*>(plug);
    plug->Destroy();
    return nullptr;
}

KNyxObject* KNyxClassPattern::Create(const kNyxClassId& classId, KNyxSdkManager* manager, const char* name)
{
    return manager ? CastOrDestroy(manager->CreateClass(classId, name), classId) : nullptr;
}

KNyxObject* KNyxClassPattern::Create(const kNyxClassId& classId, KNyxObject* container, const char* name)
{
    KNyxObject* object = container ? Create(classId, container->GetNyxSdkManager(), name) : nullptr;
    ConnectTo(container, object);
    return object;
}

KNyxObject* KNyxClassPattern::CreateForClone(const kNyxClassId& classId, KNyxSdkManager* manager,
                                             const char* name, const KNyxObject* from)
{
    if (!manager)
        return nullptr;
    // A host's class may leave Clone to the class above it.
    const kNyxClassId ownClass = from ? from->GetClassId() : classId;
    return CastOrDestroy(manager->CreateClassFrom(ownClass.Is(classId) ? ownClass : classId, name, from),
                         classId);
}

KNyxObject* KNyxClassPattern::TypedClone(const kNyxClassId& classId, const KNyxObject& source,
                                         KNyxObject* container, int cloneType)
{
    KNyxObject* clone = CastOrDestroy(source.Clone(container, KNyxObject::ECloneType(cloneType)), classId);
    // Where a host's class leaves Clone to the one above it, copies are of that. Files name them as the
    // source.
    const kNyxClassId ownClass = source.GetRuntimeClassId();
    if (clone && clone->GetRuntimeClassId() != ownClass && ownClass.Is(clone->GetClassId()) &&
        ownClass.GetClassIdInfo()->mOrigin != KNyxClassOrigin::eLibrary)
        clone->SetRuntimeClassId(ownClass);
    return clone;
}

KNyxClassPattern::KUnfinished::~KUnfinished()
{
    if (mObject)
        mObject->Destroy();
}

void KNyxClassPattern::ConnectTo(KNyxObject* container, KNyxObject* object)
{
    if (container)
        container->ConnectSrcObject(object);
}

void KNyxWeakPointerBase::Set(KNyxObject* object)
{
    if (object && object->mInternal->mIsDying)
        object = nullptr;
    if (object == mObject)
        return;
    if (mObject) {
        *mLink = mNext;
        if (mNext)
            mNext->mLink = mLink;
    }
    mObject = object;
    if (object) {
        mLink = &object->mInternal->mWeakPointers;
        mNext = *mLink;
        if (mNext)
            mNext->mLink = &mNext;
        *mLink = this;
    }
}

KNyxObjectInternal::KNyxObjectInternal(KNyxSdkManager& manager, const char* name)
    : mManager(&manager), mName(name), mUniqueId(gNextUniqueId++)
{}

uint64_t KNyxObjectInternal::GetNextUniqueId() { return gNextUniqueId; }

KNyxObject::KNyxObject(KNyxSdkManager& manager, const char* name)
    : mInternal(std::make_unique<KNyxObjectInternal>(manager, name))
{}

KNyxObject::~KNyxObject() = default;

KNyxObject& KNyxObject::operator=(const KNyxObject& other)
{
    mInternal->mName = other.mInternal->mName;
    return *this;
}

void KNyxObject::Construct(const KNyxObject* from)
{
    kNyxClassId classId = GetClassId();
    classId.ClassInstanceIncRef();

    KNyxPropertyHandle model;
    bool isFirst = false;
    if (from && classId.Is(from->GetClassId())) {
        model = from->GetPropertyHandle();
        mInternal->mFlags = from->mInternal->mFlags | eContentLoaded; // nothing of its own is stored away
        mInternal->mIsOfMissing = from->mInternal->mIsOfMissing;
    } else if (KNyxPropertyHandle* classRoot = classId.GetRootClassDefaultPropertyHandle()) {
        isFirst = !classRoot->Valid();
        if (isFirst)
            *classRoot = KNyxPropertyHandle::Create(classId.GetName(), eUndefined);
        model = *classRoot;
    }

    KNyxPropertyHandle root = KNyxPropertyHandle::Create(model);
    root.SetPageDataPtr(this);
    mRootProperty = root;
    if (ConstructProperties(isFirst) && isFirst)
        root.PushPropertiesToParentInstance();
}

void KNyxObject::Destroy(bool recursive, bool dependents)
{
    // An object may be its own source, over others. It ends once.
    if (mInternal->mIsDying)
        return;
    if (mInternal->mIsInUse) {
        mInternal->mEndsAfterUse = true;
        mInternal->mManager->ForgetObject(this);
        return;
    }
    if (mInternal->mPlaceInWaiting >= 0)
        gWaiting[size_t(mInternal->mPlaceInWaiting)].object = nullptr;

    size_t begin = gWaiting.size();
    gWaiting.push_back({this, recursive, dependents});
    while (gWaiting.size() > begin) {
        KWaitingObject next = gWaiting.back();
        gWaiting.pop_back();
        if (!next.object)
            continue;
        KNyxObjectInternal& internal = *next.object->mInternal;
        internal.mIsDying = true;
        if (internal.mWeakPointers) {
            RaiseEditStamp();
            RaiseEndStamp();
        }
        while (internal.mWeakPointers)
            internal.mWeakPointers->Set(nullptr);
        internal.mManager->ForgetObject(next.object);
        if (!KEndingGuard::IsFor(*next.object)) {
            next.object->KNyxPlug::Destroy(next.recursive, next.dependents);
            continue;
        }
        next.object->Destruct(next.recursive, next.dependents);
        KEndingGuard::Keep(*next.object);
    }
}

void KNyxObject::Destruct(bool recursive, bool dependents)
{
    auto wait = [&](KNyxObject* source) {
        if (source->mInternal->mPlaceInWaiting >= 0)
            return;
        source->mInternal->mPlaceInWaiting = int(gWaiting.size());
        gWaiting.push_back({source, recursive, dependents});
    };
    // The last one first: the list is worked off from its end. Instances end before their originals, which
    // would else leave each of them a copy of all values.
    std::vector<KNyxObject*> instances;
    for (int i = mRootProperty.GetSrcCount() - 1; i >= 0; --i) {
        KNyxProperty property = mRootProperty.GetSrc(i);
        KNyxObject* source = property.IsRoot() ? property.GetNyxObject() : nullptr;
        if (!source || source->mInternal->mIsDying ||
            !mInternal->mManager->CanDestroyNyxSrcObject(this, source, recursive, dependents))
            continue;
        if (source->mInternal->mIsInUse)
            source->Destroy(); // later
        else if (source->IsAReferenceTo())
            instances.push_back(source);
        else
            wait(source);
    }
    std::for_each(instances.rbegin(), instances.rend(), wait);
    // There is none when memory ran out while the object was made.
    KNyxPropertyPage* const page = GetPropertyHandle().GetPage();
    constexpr bool kOnlyIntoProperties = true;
    if (page)
        ForEachSourceObject(
            *this, [](KNyxObject& source) { KNyxObjectInternal::Of(source).mHasOutlivedUser = true; },
            kOnlyIntoProperties);
    mRootProperty.ClearConnectCache();
    mRootProperty.DisconnectAllSrc();
    mRootProperty.DisconnectAllDst();
    if (!KEndingGuard::IsFor(*this))
        KNyxObjectInternal::EndProperties(*this);
    else if (page)
        EndLinks(*page);
}

void KNyxObjectInternal::EndProperties(KNyxObject& object)
{
    KNyxObject* original = object.GetReferenceTo();
    KNyxPropertyHandle(object.GetPropertyHandle()).Destroy();
    object.mRootProperty = KNyxProperty();
    if (original && FindMissingOriginal(*original) && original->GetReferencedByCount() == 0)
        original->Destroy();

    kNyxClassId classId = object.GetClassId();
    KNyxPropertyHandle* classRoot = classId.GetRootClassDefaultPropertyHandle();
    if (classId.ClassInstanceDecRef() == 0 && classRoot) {
        classRoot->Destroy();
        *classRoot = KNyxPropertyHandle();
    }
}

void KEndingGuard::Keep(KNyxObject& object)
{
    gHasEndedInstances |= object.IsAReferenceTo();
    KNyxObjectInternal::Of(object).mHasEnded = true;
    (gFirst ? KNyxObjectInternal::Of(*gLast).mNextEnded : gFirst) = &object;
    gLast = &object;
}

void KEndingGuard::DestroyLater(KNyxSdkManager& manager)
{
    if (std::ranges::find(gManagers, &manager) == gManagers.end())
        gManagers.push_back(&manager);
}

void KEndingGuard::DeleteEnded()
{
    while (KNyxObject* object = gFirst) {
        KNyxObjectInternal::EndProperties(*object);
        gFirst = KNyxObjectInternal::Of(*object).mNextEnded;
        KNyxObjectInternal::Delete(object); // that of a host may end others
    }
    gHasEndedInstances = false;
    for (KNyxSdkManager* manager : std::exchange(gManagers, {})) {
        --gDepth;
        manager->Destroy();
        ++gDepth;
    }
}

KNyxSdkManager* KNyxObject::GetNyxSdkManager() const { return mInternal->mManager; }

bool KNyxObject::SetRuntimeClassId(const kNyxClassId& classId)
{
    mInternal->mRuntimeClassId = classId;
    return true;
}

kNyxClassId KNyxObject::GetRuntimeClassId() const
{
    return mInternal->mRuntimeClassId.IsValid() ? mInternal->mRuntimeClassId : GetClassId();
}

int KNyxObject::GetUpdateId(eNyxUpdateIdType) const { return mInternal->mUpdateId; }

int KNyxObject::IncUpdateId(eNyxUpdateIdType type)
{
    if (type == eUpdateIdObject)
        mInternal->mUpdateId = int(unsigned(mInternal->mUpdateId) + 1); // may wrap around
    return GetUpdateId(type);
}

const char* KNyxObject::Localize(const char* id, const char* defaultText) const
{
    if (const KNyxSdkManager* manager = GetNyxSdkManager())
        return manager->Localize(id, defaultText);
    return defaultText ? defaultText : id;
}

void KNyxObject::EmitMessage(KNyxMessage* message) const
{
    if (KNyxSdkManager* manager = GetNyxSdkManager())
        manager->GetMessageEmitter().LogMessage(message);
    else if (message)
        message->Destroy();
}

KString KNyxObject::GetUrl() const { return FindProperty("Url").Get<KString>(); }

bool KNyxObject::SetUrl(const char* url)
{
    KNyxProperty property = FindProperty("Url");
    property.Set(KString(url));
    return property.IsValid();
}

KString KNyxObject::GetTypeName() const { return GetRuntimeClassId().GetNyxFileSubTypeName(); }
bool KNyxObject::GetSelected() const { return mInternal->mIsSelected; }
void KNyxObject::SetSelected(bool selected) { mInternal->mIsSelected = selected; }

KNyxProperty KNyxObject::GetClassRootProperty() const
{
    const KNyxPropertyHandle* root = GetClassId().GetRootClassDefaultPropertyHandle();
    return root ? *root : KNyxPropertyHandle();
}

void KNyxObject::SetPageDataPtr(KNyxObject* object)
{
    if (object)
        KNyxPropertyHandle(GetPropertyHandle()).SetPageDataPtr(object);
}

void KNyxObject::CopyPropertiesFrom(const KNyxObject& source)
{
    if (this != &source)
        KPropertyCopier{*source.GetPropertyHandle().GetPage(), *GetPropertyHandle().GetPage()}.Copy();
    KeepFilesOfSource(source, *this);
}

const uint64_t& KNyxObject::GetUniqueID() const { return mInternal->mUniqueId; }

KNyxObject* KNyxObject::GetReferenceTo() const
{
    auto* original = static_cast<KNyxObject*>(GetPropertyHandle().GetReferenceTo());
    return KEndingGuard::HasEnded(original) ? nullptr : original;
}

int KNyxObject::GetReferencedByCount() const
{
    const KNyxPropertyHandle& page = GetPropertyHandle();
    int count = page.GetReferencedByCount();
    for (int i = gHasEndedInstances ? count : 0; i-- > 0;)
        count -= KEndingGuard::HasEnded(static_cast<KNyxObject*>(page.GetReferencedBy(i)));
    return count;
}

KNyxObject* KNyxObject::GetReferencedBy(int index) const
{
    const KNyxPropertyHandle& page = GetPropertyHandle();
    for (int i = 0; gHasEndedInstances && i <= index && i < page.GetReferencedByCount(); ++i)
        index += KEndingGuard::HasEnded(static_cast<KNyxObject*>(page.GetReferencedBy(i)));
    return static_cast<KNyxObject*>(page.GetReferencedBy(index));
}

void KNyxObject::SetObjectFlags(EObjectFlag flag, bool value)
{
    mInternal->mFlags = value ? mInternal->mFlags | flag : mInternal->mFlags & ~flag;
}

bool KNyxObject::GetObjectFlags(EObjectFlag flag) const { return mInternal->mFlags & flag; }
void KNyxObject::SetObjectFlags(unsigned int flags) { mInternal->mFlags = flags; }
unsigned int KNyxObject::GetObjectFlags() const { return mInternal->mFlags; }
void KNyxObject::SetName(const char* name) { mInternal->mName.SetCurrentName(name); }
const char* KNyxObject::GetName() const { return mInternal->mName.GetCurrentName(); }
void KNyxObject::SetInitialName(const char* name) { mInternal->mName.SetInitialName(name); }
const char* KNyxObject::GetInitialName() const { return mInternal->mName.GetInitialName(); }
void KNyxObject::SetNameSpace(const KString& nameSpace) { mInternal->mName.SetNameSpace(nameSpace); }
KString KNyxObject::GetNameSpaceOnly() const { return mInternal->mName.GetNameSpace(); }

KArrayTemplate<KString*> KNyxObject::GetNameSpaceArray(char separator) const
{
    return mInternal->mName.GetNameSpaceArray(separator);
}

KString KNyxObject::GetNameSpacePrefix() const { return GetRuntimeClassId().GetObjectTypePrefix(); }
KString KNyxObject::GetNameWithNameSpacePrefix() const { return GetNameSpacePrefix() + GetName(); }

KString KNyxObject::GetNameOnly() const
{
    std::string_view name = GetName();
    std::string_view nameSpace = mInternal->mName.GetNameSpace();
    if (nameSpace.empty() || name.size() <= nameSpace.size() || !name.starts_with(nameSpace))
        return KString(name);
    // "HLVRAssetReferences" does not lie in the namespace "HLVRAsset".
    char separator = name[nameSpace.size()];
    bool isPartOfName =
        IsAsciiLetter(separator) || IsAsciiDigit(separator) || (unsigned char)separator >= 0x80;
    return KString(isPartOfName ? name : name.substr(nameSpace.size() + 1));
}

const char* KNyxObject::StripPrefix(const char* name)
{
    const char* end = name ? std::strstr(name, "::") : nullptr;
    return end ? end + 2 : name;
}

const char* KNyxObject::RemovePrefix(const char* name)
{
    const char* end = name ? std::strrchr(name, ':') : nullptr;
    return end ? end + 1 : name;
}

void KNyxObject::SetUserDataPtr(uint64_t id, void* data)
{
    KArrayTemplate<KNyxObjectInternal::KUserData>& entries = mInternal->MakeExtras().mUserData;
    for (KNyxObjectInternal::KUserData& entry : entries) {
        if (entry.id == id) {
            entry.data = data;
            return;
        }
    }
    entries.Add({id, data});
}

void* KNyxObject::GetUserDataPtr(uint64_t id) const
{
    if (!mInternal->mExtras)
        return nullptr;
    for (const KNyxObjectInternal::KUserData& entry : mInternal->mExtras->mUserData) {
        if (entry.id == id)
            return entry.data;
    }
    return nullptr;
}

} // namespace nyxsdk_cm_infra

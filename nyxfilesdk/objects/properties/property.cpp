/*
 * Carries out what KNyxProperty offers by way of its handle, and lets the owning object take part
 * in each change. Values pass through Set and Get, which ask the owner before they touch the
 * handle. Connections pass through ChangeConnection, which sends three events to the owners of
 * both ends. Creating, copying and destroying are built on these, so they can call into owners as
 * well. Where an owner is used again after such a call, a KEndingGuard made beforehand tells
 * whether it still exists.
 */
#include "nyxfilesdk/objects/properties/property.h"

#include "nyxfilesdk/base/text/number_text.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/connections/query.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"

#include <cstring>

// Changes of properties and connections ask and tell their owners. Any of these may end itself meanwhile, so
// each step looks whether there is still somebody to tell.

namespace nyxsdk_cm_infra
{

namespace
{

void DestroyWithSiblings(KNyxProperty first)
{
    while (first.IsValid()) {
        // The sibling is read first, because a destroyed property answers with an invalid one and
        // the walk would stop after one step.
        KNyxProperty next = first.GetSibling();
        first.DestroyRecursively();
        first = next;
    }
}

/// Copies the values of the properties that two compounds are connected to, one by one.
bool CopyCompound(const KNyxProperty& target, const KNyxProperty& source)
{
    int count = target.GetDstPropertyCount();
    if (std::strcmp(source.GetPropertyDataType().GetName(), "Compound") != 0 ||
        source.GetSrcPropertyCount() != count)
        return false;
    // A failed copy does not end the loop: the remaining pairs are still copied, and the result
    // only reports that one of them failed.
    bool result = true;
    for (int i = 0; i < count; ++i)
        result &= target.GetDstProperty(i).CopyValue(source.GetSrcProperty(i));
    return result;
}

/// Makes or ends a connection. The owners of both ends are asked before and told before and after, the
/// source's owner first. One that hears of it may end itself, and then nobody is told any more.
template <class Change>
bool ChangeConnection(eNyxConnectEventType request, eNyxConnectEventDirection direction, KNyxProperty source,
                      KNyxProperty destination, Change change)
{
    if (!source.IsValid() || !destination.IsValid())
        return false;

    // Made before the first event, so that the owners' pointers are looked up in the guard and not
    // followed once an owner may be gone. If one has ended, a disconnection counts as done and a
    // connection as failed.
    const KEndingGuard guard;
    KNyxObject* const owners[] = {source.GetNyxObject(), destination.GetNyxObject()};
    auto areThere = [&] { return !guard.HasEnded(owners[0]) && !guard.HasEnded(owners[1]); };
    auto send = [&](int step) {
        // The steps 0, 1 and 2 are added to the request, so the event types for before and after
        // must directly follow each request type in the enumeration.
        KNyxConnectEvent event(eNyxConnectEventType(request + step), direction, &source, &destination);
        for (KNyxObject* owner : owners) {
            // An end without an owner agrees to everything. A refusal counts only in step 0; in
            // the later steps the answer is ignored, and only the end of an owner stops the
            // sending.
            const bool isAgreed = !owner || owner->ConnecNotify(event);
            if (!areThere() || (!isAgreed && step == 0))
                return false;
        }
        return true;
    };
    // The connections of an object end with it.
    if (!areThere() || !send(0) || !send(1))
        return !areThere() && request == eDisconnectRequest;
    // The result is taken before the last event, so nothing that the owners do or answer then
    // alters what the caller gets.
    bool done = change();
    send(2);
    return done;
}

bool Connect(eNyxConnectEventDirection direction, const KNyxProperty& source, const KNyxProperty& destination,
             int type)
{
    // A type without a bit of the first group gets 2, and one without a bit of the second gets 4.
    // The default type 0 of ConnectSrc and ConnectDst therefore gets its 2 here.
    if (!(type & kNyxConnectionFirstGroup))
        type |= 2;
    if (!(type & kNyxConnectionSecondGroup))
        type |= 4;
    return ChangeConnection(eConnectRequest, direction, source, destination, [&] {
        // The property is const here, but a copy of its handle names the same property and can be
        // changed. The connection is always made from the destination's side; the direction only
        // goes into the events.
        KNyxPropertyHandle end = destination.GetPropertyHandle();
        return end.ConnectSrc(source.GetPropertyHandle(), kNyxConnectionType(type));
    });
}

bool Disconnect(eNyxConnectEventDirection direction, const KNyxProperty& source,
                const KNyxProperty& destination)
{
    return ChangeConnection(eDisconnectRequest, direction, source, destination, [&] {
        KNyxPropertyHandle end = destination.GetPropertyHandle();
        return end.DisconnectSrc(source.GetPropertyHandle());
    });
}

KNyxProperty GetConnected(ENyxConnectionEnd end, const KNyxProperty& property, const KNyxCriteria& criteria,
                          int index)
{
    return property.GetPropertyHandle().GetConnect(end, criteria.GetFilter(), index);
}

int GetConnectedCount(ENyxConnectionEnd end, const KNyxProperty& property, const KNyxCriteria& criteria)
{
    return property.GetPropertyHandle().GetConnectCount(end, criteria.GetFilter());
}

// Goes through the members that disconnect a single property, so the owners are asked about each
// connection and may keep it.
bool DisconnectAll(ENyxConnectionEnd end, KNyxProperty& property, const KNyxCriteria& criteria)
{
    const KEndingGuard guard;
    const KNyxObject* owner = property.GetNyxObject();
    bool result = true;
    // Counts down, because a removal moves the later connections up. With three connections the
    // indices are 2, 1, 0; if the owner keeps 1, the loop still goes on to 0 and does not try 1
    // again. It stops when the owner ends, as its connections end too.
    for (int i = GetConnectedCount(end, property, criteria) - 1; i >= 0 && !guard.HasEnded(owner); --i) {
        KNyxProperty other = GetConnected(end, property, criteria, i);
        result &= end == eSrcEnd ? property.DisconnectSrc(other) : property.DisconnectDst(other);
    }
    return result;
}

// The start counts only connections that pass the criteria, so a search that is to go on behind an
// earlier hit needs the same criteria.
KNyxProperty FindConnected(ENyxConnectionEnd end, const KNyxProperty& property, const KNyxCriteria& criteria,
                           const char* name, int start)
{
    for (int i = start; i < GetConnectedCount(end, property, criteria); ++i) {
        KNyxProperty other = GetConnected(end, property, criteria, i);
        // The root of an object answers with the object's name, so this one search finds objects
        // as well as properties.
        if (KString::ViewOf(other.GetName()) == KString::ViewOf(name))
            return other;
    }
    return {};
}

} // namespace

KNyxProperty KNyxProperty::GetRootOf(const KNyxObject* object)
{
    return object ? object->GetRootProperty() : KNyxProperty();
}

KNyxProperty KNyxProperty::Create(const KNyxProperty& parent, const char* name, const KNyxDataType& type,
                                  const char* label, bool checkForDuplicate, bool* wasFound)
{
    KNyxProperty property;
    if (parent.IsValid() && checkForDuplicate)
        property = parent.Find(name);
    // Set on every path: an invalid parent gives false, just like a property that is newly made.
    if (wasFound)
        *wasFound = property.IsValid();
    // Covers two cases: without a valid parent the result is invalid, and a property that was
    // found goes back without a new label and without a call to the owner.
    if (!parent.IsValid() || property.IsValid())
        return property;

    property = KNyxPropertyHandle(parent.mHandle).Add(name, type);
    if (label && *label)
        property.mHandle.SetLabel(label);
    // Comes after the label is set, so the owner sees it when it is told of the new property.
    if (KNyxObject* owner = parent.GetNyxObject())
        owner->PropertyAdded(&property);
    return property;
}

KNyxProperty KNyxProperty::Create(KNyxObject* object, const char* name, const KNyxDataType& type,
                                  const char* label, bool checkForDuplicate, bool* wasFound)
{
    return Create(GetRootOf(object), name, type, label, checkForDuplicate, wasFound);
}

KNyxProperty KNyxProperty::Create(const KNyxProperty& parent, const KNyxProperty& model,
                                  bool checkForDuplicate)
{
    // The label stays empty here, since CopyFrom brings the model's. If the parent is invalid, so
    // is the new property, and CopyFrom then does nothing.
    KNyxProperty property =
        Create(parent, model.GetName(), model.GetPropertyDataType(), "", checkForDuplicate);
    property.CopyFrom(model);
    return property;
}

// One matching type is enough to get in, the data type or the value type. If only the value type
// matches, all but the value is taken over, because CopyValue also wants equal data types.
void KNyxProperty::CopyFrom(const KNyxProperty& model)
{
    if (!IsValid() || (GetPropertyDataType() != model.GetPropertyDataType() &&
                       mHandle.GetType() != model.mHandle.GetType()))
        return;
    // This compares addresses, not texts. Equal texts at two addresses merely cause one more
    // SetLabel.
    if (const char* label = model.GetLabel(false); label != GetLabel(false))
        SetLabel(label);
    // A limit that the model lacks is not removed here; the property keeps its own.
    if (model.HasMinLimit())
        SetMinLimit(model.GetMinLimit());
    if (model.HasMaxLimit())
        SetMaxLimit(model.GetMaxLimit());
    constexpr eNyxPropertyFlags kCopied =
        eFlagAnimatable | eFlagUserDefined | eFlagBit2 | eFlagAnimated | eFlagBit4 | eFlagBit13 | eFlagBit14;
    uint32_t flags = model.mHandle.GetFlags();
    // Only flags that differ are touched, so the others go on inheriting if they did. With 0110 in
    // the model and 0011 here, 0101 differs: 0100 is switched on and 0001 off. Flags outside
    // kCopied stay as they are.
    uint32_t changed = (flags ^ mHandle.GetFlags()) & kCopied;
    if (changed) {
        ModifyFlag(eNyxPropertyFlags(changed & flags), true);
        ModifyFlag(eNyxPropertyFlags(changed & ~flags), false);
    }
    // Items that the property already has stay, and those of the model that are missing are added
    // behind them.
    for (int i = 0, count = model.GetEnumCount(); i < count; ++i)
        AddEnumValue(model.GetEnumValue(i));
    SetUserTag(model.GetUserTag());
    CopyValue(model);
}

KNyxProperty KNyxProperty::Create(KNyxObject* object, const KNyxProperty& model, bool checkForDuplicate)
{
    return Create(GetRootOf(object), model, checkForDuplicate);
}

void KNyxProperty::Destroy(bool, bool)
{
    KNyxObject* owner = GetNyxObject();
    if (owner && IsRoot())
        return; // goes with its object
    // Disconnecting calls into owners, which may end this one, so the guard has to exist before
    // that.
    const KEndingGuard guard;
    // The connections go while the handle still works, so the other owners hear of it. One that
    // refuses does not stop the removal.
    DisconnectAllSrc();
    DisconnectAllDst();
    // The owner is told before the handle is destroyed and can still read the property.
    if (owner && !guard.HasEnded(owner))
        owner->PropertyRemoved(this);
    mHandle.Destroy();
}

void KNyxProperty::DestroyRecursively()
{
    // The first child is fetched while the handle can still answer. On the root of an object
    // Destroy does nothing, so the call then clears only what is below the root.
    KNyxProperty child = GetChild();
    Destroy();
    DestroyWithSiblings(child);
}

void KNyxProperty::DestroyChildren() { DestroyWithSiblings(GetChild()); }

const char* KNyxProperty::GetName() const
{
    const KNyxObject* object = IsRoot() ? GetNyxObject() : nullptr;
    return object ? object->GetName() : mHandle.GetName();
}

KString KNyxProperty::GetHierarchicalName() const
{
    // For "Original|FileName" the parent Original is not a root and is asked for its name first.
    // Its own parent is the root, so it answers "Original" and the recursion ends.
    KNyxProperty parent = GetParent();
    if (!parent.IsValid() || parent.IsRoot())
        return GetName();
    return parent.GetHierarchicalName() + sHierarchicalSeparator + GetName();
}

const char* KNyxProperty::GetLabel(bool returnNameIfEmpty) const
{
    const char* label = mHandle.GetLabel();
    return returnNameIfEmpty && !*label ? GetName() : label;
}

KNyxProperty KNyxProperty::Find(const char* name, bool caseSensitive) const
{
    return mHandle.Find(name, caseSensitive);
}

KNyxProperty KNyxProperty::Find(const char* name, const KNyxDataType& type, bool caseSensitive) const
{
    return mHandle.Find(name, type, caseSensitive);
}

KNyxProperty KNyxProperty::FindHierarchical(const char* name, bool caseSensitive) const
{
    return mHandle.Find(name, sHierarchicalSeparator, caseSensitive);
}

KNyxProperty KNyxProperty::FindHierarchical(const char* name, const KNyxDataType& type,
                                            bool caseSensitive) const
{
    return mHandle.Find(name, sHierarchicalSeparator, type, caseSensitive);
}

bool KNyxProperty::HasDefaultValue(const KNyxProperty& property)
{
    if (!property.IsValid() || !property.Modified())
        return true;
    const KNyxObject* owner = property.GetNyxObject();
    // Modified also looks at the pages behind this one, while GetValueInheritType looks at the
    // property's own. If A sets a value and B is made from A, then B is modified without a value
    // of its own, and the question goes on to A, which answers false.
    if (property.GetValueInheritType() == eOverride || !owner)
        return false;
    const KNyxObject* original = owner->GetReferenceTo();
    return !original || HasDefaultValue(KNyxPropertyHandle(original->GetPropertyHandle().GetPage(),
                                                           property.mHandle.GetId()));
}

void KNyxProperty::SetLimits(double minimum, double maximum)
{
    SetMinLimit(minimum);
    SetMaxLimit(maximum);
}

double KNyxProperty::GetMinLimit() const
{
    // Stays 0 when there is no limit to read, so only HasMinLimit tells a missing limit from a
    // limit of 0.
    double limit = 0;
    mHandle.GetMin(&limit, eNumber);
    return limit;
}

double KNyxProperty::GetMaxLimit() const
{
    double limit = 0;
    mHandle.GetMax(&limit, eNumber);
    return limit;
}

bool KNyxProperty::Set(const void* value, ENyxType type, bool checkForValueEquality)
{
    const KEndingGuard guard;
    KNyxObject* owner = GetNyxObject();
    if (owner && (guard.HasEnded(owner) || !owner->PropertyNotify(KNyxObject::ePropertySetRequest, this)))
        return false;
    // Nobody can tell whether a missing original has the same: what was set stays.
    if (owner && checkForValueEquality && InheritsFromMissing(*owner))
        checkForValueEquality = GetValueInheritType() != eOverride;
    // The owner is told afterwards even if nothing was stored; only the return value shows the
    // difference.
    bool stored = mHandle.Set(value, type, checkForValueEquality);
    if (owner && !guard.HasEnded(owner))
        owner->PropertyNotify(KNyxObject::ePropertySet, this);
    return stored;
}

bool KNyxProperty::Get(void* value, ENyxType type) const
{
    const KEndingGuard guard;
    KNyxObject* owner = GetNyxObject();
    // The owner is handed a copy, because this function is const and the notification takes a
    // property that can be changed. An owner that has ended is not asked, but the handle is still
    // read, whereas Set gives up in that case.
    KNyxProperty property = *this;
    if (owner && !guard.HasEnded(owner) && !owner->PropertyNotify(KNyxObject::ePropertyGetRequest, &property))
        return false;
    return mHandle.Get(value, type);
}

bool KNyxProperty::Get(void* value, ENyxType type, const KNyxEvaluationInfo* info)
{
    if (info)
        Evaluate(info);
    return Get(value, type);
}

bool KNyxProperty::Evaluate(const KNyxEvaluationInfo* info)
{
    KNyxObject* owner = GetNyxObject();
    return owner && owner->Evaluate(*this, info);
}

bool KNyxProperty::CompareValue(const KNyxProperty& other) const
{
    // The type of this property decides: the other value is converted into it, and where that
    // fails a default T is compared.
    return WithValueType(mHandle.GetType(),
                         [&]<class T>(std::type_identity<T>) { return Get<T>() == other.Get<T>(); });
}

bool KNyxProperty::CopyValue(const KNyxProperty& source)
{
    ENyxType type = mHandle.GetType();
    ENyxType sourceType = source.mHandle.GetType();
    if (type == eNumber && sourceType == eFloat) {
        // 0.1f is to become 0.1, not the nearest float to it.
        double number = 0;
        // Widened directly, 0.1f would be about 0.10000000149. Written with six digits it is
        // "0.1", which is then read as the double 0.1.
        ParseNumber(KNumberText::General(source.Get<float>(), 6), number);
        return Set(number);
    }
    bool areVectors =
        (type == eVector4 && sourceType == eVector) || (type == eVector && sourceType == eVector4);
    // Vector and Vector4 are the only other pair let through with unequal types. The source is
    // then read as this property's type.
    if (!areVectors && (type != sourceType || GetPropertyDataType() != source.GetPropertyDataType()))
        return false;
    if (type == eUndefined)
        return CopyCompound(*this, source);
    // Picks the C++ type that belongs to the value type, then reads and writes through Get and
    // Set, so both owners are asked. References are never copied.
    return WithValueType(type, [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_same_v<T, KNyxReferenceValue>)
            return false;
        else
            return Set(source.Get<T>());
    });
}

bool KNyxProperty::ConnectSrc(const KNyxProperty& source, kNyxConnectionType type)
{
    return Connect(eConnectEventSrc, source, *this, type);
}

bool KNyxProperty::ConnectDst(const KNyxProperty& destination, kNyxConnectionType type)
{
    return Connect(eConnectEventDst, *this, destination, type);
}

bool KNyxProperty::DisconnectSrc(const KNyxProperty& source)
{
    return Disconnect(eConnectEventSrc, source, *this);
}

bool KNyxProperty::DisconnectDst(const KNyxProperty& destination)
{
    return Disconnect(eConnectEventDst, *this, destination);
}

bool KNyxProperty::DisconnectAllSrc(const KNyxCriteria& criteria)
{
    return DisconnectAll(eSrcEnd, *this, criteria);
}

bool KNyxProperty::DisconnectAllDst(const KNyxCriteria& criteria)
{
    return DisconnectAll(eDstEnd, *this, criteria);
}

KNyxObject* KNyxProperty::GetObject(ENyxConnectionEnd end, const KNyxCriteria& criteria, int index) const
{
    // Without a query that admits nothing but objects, ForObjects has to narrow the criteria
    // first. The short way below returns the owner of whatever page it finds, so a query that also
    // let plain properties through would give their owners.
    KNyxQuery* query = criteria.GetQuery();
    if (!query || !query->AdmitsOnlyObjects())
        return GetConnected(end, *this, criteria.ForObjects(), index).GetNyxObject();

    // The most frequent question, for the objects of a class, goes the shortest way.
    KNyxPropertyPage* page = mHandle.GetPage();
    // Remains null when this property has no page or the index is out of range, and then the
    // result is null too.
    KNyxPropertyPage* other = nullptr;
    if (page)
        page->GetConnect(end, mHandle.GetId(), index, query, &other, nullptr);
    return other ? static_cast<KNyxObject*>(other->GetDataPtr()) : nullptr;
}

KNyxProperty KNyxProperty::FindSrc(const KNyxCriteria& criteria, const char* name, int start) const
{
    return FindConnected(eSrcEnd, *this, criteria, name, start);
}

KNyxProperty KNyxProperty::FindDst(const KNyxCriteria& criteria, const char* name, int start) const
{
    return FindConnected(eDstEnd, *this, criteria, name, start);
}

} // namespace nyxsdk_cm_infra

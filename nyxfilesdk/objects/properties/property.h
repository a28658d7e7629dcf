#pragma once

#include "nyxfilesdk/objects/class_id.h"
#include "nyxfilesdk/objects/connections/criteria.h"
#include "nyxfilesdk/objects/values/data_type.h"

namespace nyxsdk_cm_infra
{

class KFCurve;
class KFCurveNode;
class KNyxAnimCurve;
class KNyxAnimCurveNode;
class KNyxAnimLayer;
class KNyxEvaluationInfo;
class KNyxObject;
class KNyxPlug;
class KNyxProperty;

/// The C++ types that hold values of properties.
template <class T>
concept KNyxValue = GetValueType<T>()
!= eUndefined;

/// The object as a T when its class is T or one below it, else null.
template <class T>
T* KNyxCast(KNyxPlug* object);

/// The connections of an object or a property. Its sources are connected into it, and it is connected into
/// its destinations. An object takes part through its root property, so the same functions serve both.
///
/// A class in place of a criteria stands for the objects of that class and of those below it. An index out of
/// range and a name that none has give null or an invalid property.
template <class Owner, class Property = KNyxProperty>
class KNyxConnections
{
public:
    bool ConnectSrcObject(KNyxObject* object, kNyxConnectionType type = 0)
    {
        return End().ConnectSrc(Root(object), type);
    }
    bool IsConnectedSrcObject(const KNyxObject* object) const { return End().IsConnectedSrc(Root(object)); }
    bool DisconnectSrcObject(KNyxObject* object) { return End().DisconnectSrc(Root(object)); }
    /// False when one of them stayed.
    bool DisconnectAllSrcObject(const KNyxCriteria& which = {})
    {
        return End().DisconnectAllSrc(which.ForObjects());
    }
    bool DisconnectAllSrcObject(const kNyxClassId& classId, const KNyxCriteria& which)
    {
        return End().DisconnectAllSrc(which && classId);
    }
    /// Connects the object in place of all others. Null leaves none.
    void SetSrcObject(KNyxObject* object)
    {
        DisconnectAllSrcObject();
        if (object)
            ConnectSrcObject(object);
    }
    int GetSrcObjectCount(const KNyxCriteria& which = {}) const
    {
        return End().GetSrcCount(which.ForObjects());
    }
    int GetSrcObjectCount(const kNyxClassId& classId, const KNyxCriteria& which) const
    {
        return End().GetSrcCount(which && classId);
    }
    KNyxObject* GetSrcObject(int index = 0) const { return GetSrcObject(KNyxCriteria(), index); }
    KNyxObject* GetSrcObject(const kNyxClassId& classId, int index = 0) const
    {
        return End().GetObject(eSrcEnd, classId.GetObjects(), index);
    }
    KNyxObject* GetSrcObject(const KNyxCriteria& which, int index = 0) const
    {
        return End().GetObject(eSrcEnd, which, index);
    }
    KNyxObject* GetSrcObject(const kNyxClassId& classId, const KNyxCriteria& which, int index = 0) const
    {
        return End().GetSrc(which && classId, index).GetNyxObject();
    }
    KNyxObject* FindSrcObject(const char* name, int start = 0) const
    {
        return FindSrcObject(KNyxCriteria(), name, start);
    }
    KNyxObject* FindSrcObject(const KNyxCriteria& which, const char* name, int start = 0) const
    {
        return End().FindSrc(which.ForObjects(), name, start).GetNyxObject();
    }
    KNyxObject* FindSrcObject(const kNyxClassId& classId, const KNyxCriteria& which, const char* name,
                              int start = 0) const
    {
        return End().FindSrc(which && classId, name, start).GetNyxObject();
    }
    // The objects of class T, as such.
    template <class T>
    int GetSrcObjectCount() const
    {
        return GetSrcObjectCount(T::ClassId);
    }
    template <class T>
    T* GetSrcObject(int index = 0) const
    {
        return KNyxCast<T>(GetSrcObject(T::ClassId, index));
    }
    // Properties that are not the root of an object.
    bool ConnectSrcProperty(const Property& property) { return End().ConnectSrc(property); }
    bool IsConnectedSrcProperty(const Property& property) const { return End().IsConnectedSrc(property); }
    bool DisconnectSrcProperty(const Property& property) { return End().DisconnectSrc(property); }
    int GetSrcPropertyCount() const { return End().GetSrcCount(KNyxCriteria::ForProperty()); }
    Property GetSrcProperty(int index = 0) const { return End().GetSrc(KNyxCriteria::ForProperty(), index); }
    Property FindSrcProperty(const char* name, int start = 0) const
    {
        return End().FindSrc(KNyxCriteria::ForProperty(), name, start);
    }

    bool ConnectDstObject(KNyxObject* object, kNyxConnectionType type = 0)
    {
        return End().ConnectDst(Root(object), type);
    }
    bool IsConnectedDstObject(const KNyxObject* object) const { return End().IsConnectedDst(Root(object)); }
    bool DisconnectDstObject(KNyxObject* object) { return End().DisconnectDst(Root(object)); }
    bool DisconnectAllDstObject(const KNyxCriteria& which = {})
    {
        return End().DisconnectAllDst(which.ForObjects());
    }
    bool DisconnectAllDstObject(const kNyxClassId& classId, const KNyxCriteria& which)
    {
        return End().DisconnectAllDst(which && classId);
    }
    /// As SetSrcObject.
    void SetDstObject(KNyxObject* object)
    {
        DisconnectAllDstObject();
        if (object)
            ConnectDstObject(object);
    }
    int GetDstObjectCount(const KNyxCriteria& which = {}) const
    {
        return End().GetDstCount(which.ForObjects());
    }
    int GetDstObjectCount(const kNyxClassId& classId, const KNyxCriteria& which) const
    {
        return End().GetDstCount(which && classId);
    }
    KNyxObject* GetDstObject(int index = 0) const { return GetDstObject(KNyxCriteria(), index); }
    KNyxObject* GetDstObject(const kNyxClassId& classId, int index = 0) const
    {
        return End().GetObject(eDstEnd, classId.GetObjects(), index);
    }
    KNyxObject* GetDstObject(const KNyxCriteria& which, int index = 0) const
    {
        return End().GetObject(eDstEnd, which, index);
    }
    KNyxObject* GetDstObject(const kNyxClassId& classId, const KNyxCriteria& which, int index = 0) const
    {
        return End().GetDst(which && classId, index).GetNyxObject();
    }
    KNyxObject* FindDstObject(const char* name, int start = 0) const
    {
        return FindDstObject(KNyxCriteria(), name, start);
    }
    KNyxObject* FindDstObject(const KNyxCriteria& which, const char* name, int start = 0) const
    {
        return End().FindDst(which.ForObjects(), name, start).GetNyxObject();
    }
    KNyxObject* FindDstObject(const kNyxClassId& classId, const KNyxCriteria& which, const char* name,
                              int start = 0) const
    {
        return End().FindDst(which && classId, name, start).GetNyxObject();
    }
    // The objects of class T, as such.
    template <class T>
    int GetDstObjectCount() const
    {
        return GetDstObjectCount(T::ClassId);
    }
    template <class T>
    T* GetDstObject(int index = 0) const
    {
        return KNyxCast<T>(GetDstObject(T::ClassId, index));
    }
    // Properties that are not the root of an object.
    bool ConnectDstProperty(const Property& property) { return End().ConnectDst(property); }
    bool IsConnectedDstProperty(const Property& property) const { return End().IsConnectedDst(property); }
    bool DisconnectDstProperty(const Property& property) { return End().DisconnectDst(property); }
    int GetDstPropertyCount() const { return End().GetDstCount(KNyxCriteria::ForProperty()); }
    Property GetDstProperty(int index = 0) const { return End().GetDst(KNyxCriteria::ForProperty(), index); }
    Property FindDstProperty(const char* name, int start = 0) const
    {
        return End().FindDst(KNyxCriteria::ForProperty(), name, start);
    }

private:
    /// The property that is connected.
    Property& End() const
    {
        auto& owner = const_cast<Owner&>(static_cast<const Owner&>(*this));
        if constexpr (std::is_same_v<Owner, Property>)
            return owner;
        else
            return owner.GetRootProperty();
    }
    static Property Root(const KNyxObject* object) { return Property::GetRootOf(object); }
};

/// A named, typed and flagged value of an object. This is a handle of two words: copies name the same
/// property, and it owns nothing. On an invalid one, and on one that was destroyed, every call answers false,
/// 0 or empty.
///
/// The object is asked before each read and write and told after each write; when it refuses, reads give the
/// type's zero and writes change nothing.
class NYXSDK_API KNyxProperty : public KNyxConnections<KNyxProperty>
{
public:
    /// Stands between the names of a hierarchical name.
    static constexpr const char* sHierarchicalSeparator = "|";

    KNyxProperty() = default;
    KNyxProperty(const KNyxPropertyHandle& handle) : mHandle(handle) {}
    /// An invalid one for null.
    static KNyxProperty GetRootOf(const KNyxObject* object);

    /// Adds a property under another one or an object's root; a host also gives it eFlagUserDefined. With
    /// checkForDuplicate a child of that name is returned as it is, whatever its type.
    static KNyxProperty Create(const KNyxProperty& parent, const char* name, const KNyxDataType& type,
                               const char* label = "", bool checkForDuplicate = true,
                               bool* wasFound = nullptr);
    static KNyxProperty Create(KNyxObject* object, const char* name, const KNyxDataType& type,
                               const char* label = "", bool checkForDuplicate = true,
                               bool* wasFound = nullptr);
    /// Adds a property with the model's name, type, label, limits, flags, items, tag and value. With
    /// checkForDuplicate a child of that name takes them over, unless its value is of another type.
    static KNyxProperty Create(const KNyxProperty& parent, const KNyxProperty& model,
                               bool checkForDuplicate = true);
    static KNyxProperty Create(KNyxObject* object, const KNyxProperty& model, bool checkForDuplicate = true);
    /// Takes over the model's label, limits, flags, items, tag and value, unless that is of another type.
    void CopyFrom(const KNyxProperty& model);
    /// Disconnects and removes the property, but not what is below it. The arguments have no meaning.
    void Destroy(bool recursive = false, bool dependents = false);
    void DestroyRecursively();
    void DestroyChildren();
    void BeginCreateOrFindProperty() {}
    void EndCreateOrFindProperty() {}

    bool IsValid() const { return mHandle.Valid(); }
    bool operator==(const KNyxProperty& other) const { return mHandle == other.mHandle; }
    /// `property == 0` asks whether it is invalid, any other number whether it is valid.
    bool operator==(int number) const { return IsValid() == (number != 0); }
    const KNyxPropertyHandle& GetPropertyHandle() const { return mHandle; }
    /// The owner; null for the properties of data types.
    KNyxObject* GetNyxObject() const { return static_cast<KNyxObject*>(mHandle.GetPageDataPtr()); }
    KNyxDataType GetPropertyDataType() const { return KNyxDataType(mHandle.GetTypeInfo()); }

    /// The root property has its object's name.
    const char* GetName() const;
    /// The names from below the root down to this one: "Original|FileName".
    KString GetHierarchicalName() const;
    const char* GetLabel(bool returnNameIfEmpty = true) const;
    void SetLabel(const KString& label) { mHandle.SetLabel(label); }

    bool IsRoot() const { return mHandle.GetPage() && mHandle.GetId() == 0; }
    bool IsChildOf(const KNyxProperty& parent) const { return mHandle.IsChildOf(parent.mHandle); }
    bool IsDescendentOf(const KNyxProperty& ancestor) const
    {
        return mHandle.IsDescendentOf(ancestor.mHandle);
    }
    KNyxProperty GetParent() const { return mHandle.GetParent(); }
    /// Always false: properties stay where they were made.
    bool SetParent(const KNyxProperty&) { return false; }
    KNyxProperty GetChild() const { return mHandle.GetChild(); }
    KNyxProperty GetSibling() const { return mHandle.GetSibling(); }
    KNyxProperty GetFirstDescendent() const { return mHandle.GetFirstDescendent(); }
    KNyxProperty GetNextDescendent(const KNyxProperty& current) const
    {
        return mHandle.GetNextDescendent(current.mHandle);
    }
    // Names are compared by their bytes; the type and the flag change nothing.
    KNyxProperty Find(const char* name, bool caseSensitive = true) const;
    KNyxProperty Find(const char* name, const KNyxDataType& type, bool caseSensitive = true) const;
    KNyxProperty FindHierarchical(const char* name, bool caseSensitive = true) const;
    KNyxProperty FindHierarchical(const char* name, const KNyxDataType& type,
                                  bool caseSensitive = true) const;

    // A flag or a value that the property does not set itself comes from the page that its object's page is
    // made from: the class's defaults or another object.
    void ModifyFlag(eNyxPropertyFlags flag, bool value) { mHandle.ModifyFlags(flag, value); }
    bool GetFlag(eNyxPropertyFlags flag) const { return mHandle.GetFlags() & flag; }
    KNyxInheritType GetFlagInheritType(eNyxPropertyFlags flag) const
    {
        return mHandle.GetFlagsInheritType(flag, false);
    }
    bool SetFlagInheritType(eNyxPropertyFlags flag, KNyxInheritType type)
    {
        return mHandle.SetFlagsInheritType(flag, type);
    }
    bool ModifiedFlag(eNyxPropertyFlags flag) const
    {
        return mHandle.GetFlagsInheritType(flag, true) == eOverride;
    }
    KNyxInheritType GetValueInheritType() const { return mHandle.GetValueInheritType(false); }
    /// eInherit drops the property's own value.
    bool SetValueInheritType(KNyxInheritType type) { return mHandle.SetValueInheritType(type); }
    /// Whether the value differs in origin from the class's default.
    bool Modified() const { return mHandle.GetValueInheritType(true) == eOverride; }
    /// As !Modified, but an object made from another one shares that one's answer.
    static bool HasDefaultValue(const KNyxProperty& property);

    // The items of an enumeration. A text that is there already is not added again (-1).
    int AddEnumValue(const char* text) { return mHandle.AddEnumValue(text); }
    void InsertEnumValue(int index, const char* text) { mHandle.InsertEnumValue(index, text); }
    void SetEnumValue(int index, const char* text) { mHandle.SetEnumValue(index, text); }
    void RemoveEnumValue(int index) { mHandle.RemoveEnumValue(index); }
    int GetEnumCount() const { return mHandle.GetEnumCount(); }
    const char* GetEnumValue(int index) const { return mHandle.GetEnumValue(index); }

    // Limits are kept for those who show or edit the value; no write is held to them.
    void SetMinLimit(double minimum) { mHandle.SetMin(&minimum, eNumber); }
    void SetMaxLimit(double maximum) { mHandle.SetMax(&maximum, eNumber); }
    void SetLimits(double minimum, double maximum);
    bool HasMinLimit() const { return mHandle.HasMin(); }
    bool HasMaxLimit() const { return mHandle.HasMax(); }
    double GetMinLimit() const;
    double GetMaxLimit() const;

    void SetUserTag(int tag) { mHandle.SetUserTag(tag); }
    int GetUserTag() const { return mHandle.GetUserTag(); }
    void SetUserDataPtr(void* data) { mHandle.SetUserData(data); }
    void* GetUserDataPtr() const { return mHandle.GetUserData(); }
    /// Adds the flags; 0 clears all.
    void SetTessanePropFlags(eTessanePropertyFlags flags) { mHandle.SetTessanePropFlags(flags); }
    eTessanePropertyFlags GetTessanePropFlags() const { return mHandle.GetTessanePropFlags(); }

    // Every property is an array of one.
    bool SetArraySize(int, bool) { return false; }
    int GetArraySize() const { return 1; }
    KNyxProperty GetArrayItem(int index) const { return index == 0 ? *this : KNyxProperty(); }
    KNyxProperty operator[](int index) const { return GetArrayItem(index); }

    /// Converts the value into the property's type. With checkForValueEquality a property that is given its
    /// inherited value goes on inheriting.
    bool Set(const void* value, ENyxType type, bool checkForValueEquality = true);
    template <KNyxValue T>
    bool Set(const T& value, bool checkForValueEquality = true)
    {
        return Set(&value, GetValueType<T>(), checkForValueEquality);
    }
    /// False, with the caller's value unchanged, when there is nothing to read or no such conversion.
    bool Get(void* value, ENyxType type) const;
    /// First sets the property to its animated value, as Evaluate does. That stays, also for clips in which
    /// the property has no keys: a player asks the channel (GetKFCurveNode) instead.
    bool Get(void* value, ENyxType type, const KNyxEvaluationInfo* info);
    template <KNyxValue T>
    T Get() const
    {
        T value{};
        Get(&value, GetValueType<T>());
        return value;
    }
    bool Evaluate(const KNyxEvaluationInfo* info);
    bool CompareValue(const KNyxProperty& other) const;
    /// Only between properties of one data type, Vector and Vector4, or from a Float to a Number.
    bool CopyValue(const KNyxProperty& source);

    // Connections of any kind. Both owners are asked before a change, then told before and after it. That is
    // no proof: they are told that it is done even when it failed.
    bool ConnectSrc(const KNyxProperty& source, kNyxConnectionType type = 0);
    bool DisconnectSrc(const KNyxProperty& source);
    bool DisconnectAllSrc(const KNyxCriteria& criteria = {});
    bool IsConnectedSrc(const KNyxProperty& source) const { return mHandle.IsConnectedSrc(source.mHandle); }
    int GetSrcCount(const KNyxCriteria& criteria = {}) const
    {
        return mHandle.GetSrcCount(criteria.GetFilter());
    }
    KNyxProperty GetSrc(int index = 0) const { return mHandle.GetSrc(nullptr, index); }
    KNyxProperty GetSrc(const KNyxCriteria& criteria, int index = 0) const
    {
        return mHandle.GetSrc(criteria.GetFilter(), index);
    }
    KNyxProperty FindSrc(const KNyxCriteria& criteria, const char* name, int start = 0) const;

    bool ConnectDst(const KNyxProperty& destination, kNyxConnectionType type = 0);
    bool DisconnectDst(const KNyxProperty& destination);
    bool DisconnectAllDst(const KNyxCriteria& criteria = {});
    bool IsConnectedDst(const KNyxProperty& destination) const
    {
        return mHandle.IsConnectedDst(destination.mHandle);
    }
    int GetDstCount(const KNyxCriteria& criteria = {}) const
    {
        return mHandle.GetDstCount(criteria.GetFilter());
    }
    KNyxProperty GetDst(int index = 0) const { return mHandle.GetDst(nullptr, index); }
    KNyxProperty GetDst(const KNyxCriteria& criteria, int index = 0) const
    {
        return mHandle.GetDst(criteria.GetFilter(), index);
    }
    KNyxProperty FindDst(const KNyxCriteria& criteria, const char* name, int start = 0) const;

    /// The object at that place among those that pass; null out of range.
    KNyxObject* GetObject(ENyxConnectionEnd end, const KNyxCriteria& criteria, int index) const;

    /// Drops the filtered lists that were kept for speed.
    void ClearConnectCache() { mHandle.ClearConnectCache(); }

    // Animation by takes: the property's node in the object's take, the current one when no name is given.
    KFCurveNode* CreateKFCurveNode(const char* takeName = nullptr);
    KFCurveNode* GetKFCurveNode(bool createAsNeeded = false, const char* takeName = nullptr);
    /// Null until the property has a curve node.
    KFCurve* GetKFCurve(const char* channel = nullptr);
    KFCurve* GetKFCurve(const char* channel, const char* takeName);
    // Animation by layers, for animatable properties.
    KNyxAnimCurveNode* CreateCurveNode(KNyxAnimLayer* layer);
    KNyxAnimCurveNode* GetCurveNode(KNyxAnimLayer* layer, bool createAsNeeded = false,
                                    unsigned int index = 0);
    /// The first curve of a channel, such as "X"; without a name, of the property's own one.
    template <class T>
    T* GetCurve(KNyxAnimLayer* layer, const char* channel = nullptr, bool createAsNeeded = false)
    {
        return KNyxCast<T>(GetCurve(T::ClassId, layer, channel, createAsNeeded));
    }

private:
    KNyxAnimCurve* GetCurve(const kNyxClassId& curveClass, KNyxAnimLayer* layer, const char* channel,
                            bool createAsNeeded);

    KNyxPropertyHandle mHandle;
};

/// The value as a T: a default one where there is no such conversion.
template <KNyxValue T>
T KNyxPropertyGet(const KNyxProperty& property)
{
    return property.Get<T>();
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/objects/class_id.h"

namespace nyxsdk_cm_infra
{

// How a class of objects is written. The header has one macro, its properties and what the class adds:
//
//     /// A remark that an artist leaves in a scene.
//     class NYXSDK_API KNyxRemark : public KNyxObject
//     {
//         NYX_OBJECT_CLASS(KNyxRemark, KNyxObject)
//
//     public:
//         KNyxTypedProperty<KString> Text;
//         KNyxTypedProperty<EUrgency> Urgency;
//
//         KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
//
//     protected:
//         KNyxRemark& operator=(const KNyxRemark& other);
//         bool ConstructProperties(bool forceSet) override;
//     };
//
// The source file has the other macro and the table of the properties:
//
//     NYX_REGISTER_CLASS(KNyxRemark)
//
//     static constexpr KNyxPropertyRow kProperties[] = {
//         // member                               name       type       default  flags            items
//         {PropertyMember<&KNyxRemark::Text>,    "Text",    &DTString, "",      eFlagNone},
//         {PropertyMember<&KNyxRemark::Urgency>, "Urgency", &DTEnum,   1,       eFlagAnimatable, "Low|High"},
//     };
//
//     bool KNyxRemark::ConstructProperties(bool forceSet)
//     {
//         KNyxObject::ConstructProperties(forceSet); // first: this is the order of the properties in files
//         return ConstructFromTable(*this, kProperties, forceSet);
//     }
//
//     // An object keeps its own property handles, so a class that has some says what assignment copies.
//     KNyxRemark& KNyxRemark::operator=(const KNyxRemark& other)
//     {
//         KNyxObject::operator=(other);
//         CopyPropertiesFrom(other);
//         return *this;
//     }
//
//     KNyxObject* KNyxRemark::Clone(KNyxObject* container, ECloneType type) const
//     {
//         return CloneObject(*this, container, type);
//     }
//
// The class also needs its row in the manager's table of classes or, if it is a host's, a call of
// KNyxSdkManager::RegisterNyxClass. A constructor is only needed for members that have no default:
// KNyxRemark(KNyxSdkManager& manager, const char* name), protected. What needs the finished object belongs
// into Construct(const KNyxObject* from), which calls the base's first; from may be of a class above this
// one. What Construct made, Destruct undoes before it calls the base's.

class KNyxObject;

/// What an instance gets of the data that its source keeps beside its properties.
enum class EInstanceData {
    eNone,
    eAssigned // the source is assigned to it, as to a copy
};

/// What the macros below stand on. It reaches the protected constructors and assignments of the classes.
class NYXSDK_API KNyxClassPattern
{
public:
    /// The create function of class T.
    template <class T>
    static KNyxPlug* New(KNyxSdkManager& manager, const char* name, const KNyxPlug* from, const char*,
                         const char*)
    {
        return Construct(new T(manager, name), from);
    }

    // Null when no object of the class can be made.
    static KNyxObject* Create(const kNyxClassId& classId, KNyxSdkManager* manager, const char* name);
    static KNyxObject* Create(const kNyxClassId& classId, KNyxObject* container, const char* name);
    static KNyxObject* CreateForClone(const kNyxClassId& classId, KNyxSdkManager* manager, const char* name,
                                      const KNyxObject* from);
    static KNyxObject* TypedClone(const kNyxClassId& classId, const KNyxObject& source, KNyxObject* container,
                                  int cloneType);

    /// The object when it is of the class. An ancestor's create function makes others, which are destroyed.
    static KNyxObject* CastOrDestroy(KNyxPlug* plug, const kNyxClassId& classId);

    template <class T>
    static T* Clone(const T& source, KNyxObject* container, typename T::ECloneType type,
                    EInstanceData instanceData, const char* copyName)
    {
        T* clone = nullptr;
        if (type == T::eCloneInstance)
            clone = T::CreateForClone(source.GetNyxSdkManager(), source.GetName(), &source);
        else if (type == T::eCloneCopy)
            clone = T::Create(source.GetNyxSdkManager(), copyName ? copyName : source.GetName());
        KUnfinished unfinished{clone};
        if (clone && (type == T::eCloneCopy || instanceData == EInstanceData::eAssigned))
            *clone = source;
        ConnectTo(container, clone);
        unfinished.mObject = nullptr;
        return clone;
    }

    template <class T>
    static T* CopyInto(KNyxObject* container, const T& source)
    {
        T* copy = T::Create(source.GetNyxSdkManager(), source.GetName());
        KUnfinished unfinished{copy};
        ConnectTo(container, copy);
        if (copy)
            *copy = source;
        unfinished.mObject = nullptr;
        return copy;
    }

    /// Destroys a clone that can't be finished, when memory runs out on the way.
    struct NYXSDK_API KUnfinished
    {
        ~KUnfinished();
        KNyxObject* mObject; // null once it is finished
    };

private:
    static KNyxPlug* Construct(KNyxObject* object, const KNyxPlug* from);
    /// Nothing happens when either is null.
    static void ConnectTo(KNyxObject* container, KNyxObject* object);
};

/// The body of nearly every Clone: an instance takes its values from the source, a copy is a new object that
/// the source is assigned to. Other types give null. With a container the clone becomes its source. A copy
/// has the source's name, unless another one is given.
template <class T>
T* CloneObject(const T& source, KNyxObject* container, typename T::ECloneType type,
               EInstanceData instanceData = EInstanceData::eNone, const char* copyName = nullptr)
{
    return KNyxClassPattern::Clone(source, container, type, instanceData, copyName);
}

/// Makes a copy that joins the container, which may be null, before the source is assigned to it. This is for
/// classes that also connect their copies: what these are connected to would follow them into the container.
template <class T>
T* CopyObjectInto(KNyxObject* container, const T& source)
{
    return KNyxClassPattern::CopyInto(container, source);
}

/// The first thing in a class of objects. What follows it is private.
#define NYX_OBJECT_CLASS(Class, Base)                                                                        \
    NYX_OBJECT_CLASS_BASICS(Class, Base)                                                                     \
public:                                                                                                      \
    /** The object is not registered with the manager yet. */                                                \
    static Class* SdkManagerCreate(KNyxSdkManager* manager, const char* name, const Class* from);            \
                                                                                                             \
private:

/// The same for a class without objects of its own. A host may set its create function before it makes a
/// manager.
#define NYX_ABSTRACT_OBJECT_CLASS(Class, Base)                                                               \
    NYX_OBJECT_CLASS_BASICS(Class, Base)                                                                     \
public:                                                                                                      \
    static KNyxCreateFunction SdkManagerCreate;                                                              \
                                                                                                             \
private:

#define NYX_OBJECT_CLASS_BASICS(Class, Base)                                                                 \
public:                                                                                                      \
    static kNyxClassId ClassId;                                                                              \
    kNyxClassId GetClassId() const override { return ClassId; }                                              \
    static Class* Create(KNyxSdkManager* manager, const char* name);                                         \
    static Class* Create(KNyxObject* container, const char* name);                                           \
    static Class* CreateForClone(KNyxSdkManager* manager, const char* name, const Class* from);              \
    Class* TypedClone(KNyxObject* container = nullptr, ECloneType type = eCloneInstance) const;              \
                                                                                                             \
protected:                                                                                                   \
    using Base::Base;                                                                                        \
                                                                                                             \
private:                                                                                                     \
    friend class ::nyxsdk_cm_infra::KNyxClassPattern;

/// Once in the source file of a class.
#define NYX_REGISTER_CLASS(Class)                                                                            \
    NYX_REGISTER_CLASS_BASICS(Class)                                                                         \
    Class* Class::SdkManagerCreate(KNyxSdkManager* manager, const char* name, const Class* from)             \
    {                                                                                                        \
        return static_cast<Class*>(KNyxClassPattern::New<Class>(*manager, name, from, nullptr, nullptr));    \
    }                                                                                                        \
    static const KNyxClassRegistration g##Class##Registration(#Class, Class::ClassId,                        \
                                                              KNyxClassPattern::New<Class>);

#define NYX_REGISTER_ABSTRACT_CLASS(Class)                                                                   \
    NYX_REGISTER_CLASS_BASICS(Class)                                                                         \
    KNyxCreateFunction Class::SdkManagerCreate = nullptr;                                                    \
    static const KNyxClassRegistration g##Class##Registration(#Class, Class::ClassId,                        \
                                                              &Class::SdkManagerCreate);

#define NYX_REGISTER_CLASS_BASICS(Class)                                                                     \
    kNyxClassId Class::ClassId;                                                                              \
    Class* Class::Create(KNyxSdkManager* manager, const char* name)                                          \
    {                                                                                                        \
        return static_cast<Class*>(KNyxClassPattern::Create(ClassId, manager, name));                        \
    }                                                                                                        \
    Class* Class::Create(KNyxObject* container, const char* name)                                            \
    {                                                                                                        \
        return static_cast<Class*>(KNyxClassPattern::Create(ClassId, container, name));                      \
    }                                                                                                        \
    Class* Class::CreateForClone(KNyxSdkManager* manager, const char* name, const Class* from)               \
    {                                                                                                        \
        return static_cast<Class*>(KNyxClassPattern::CreateForClone(ClassId, manager, name, from));          \
    }                                                                                                        \
    Class* Class::TypedClone(KNyxObject* container, ECloneType type) const                                   \
    {                                                                                                        \
        return static_cast<Class*>(KNyxClassPattern::TypedClone(ClassId, *this, container, type));           \
    }

} // namespace nyxsdk_cm_infra

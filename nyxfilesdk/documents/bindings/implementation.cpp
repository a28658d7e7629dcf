/*
 * Builds and searches the set of binding tables and operators that tell a renderer how to shade an
 * object, and matches such sets against a wanted interface and language. New tables and operators
 * are created with the implementation's manager and connected to it as source objects; the lookups
 * walk those connections, so there is no separate list to keep in step. A lookup compares a
 * property such as TargetName, not the object's own name. The filter reads only the four language
 * and interface properties.
 */
#include "nyxfilesdk/documents/bindings/implementation.h"

#include "nyxfilesdk/documents/bindings/binding_operator.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxImplementation)

namespace
{

// The names of new tables and operators end in these, which never start again.
unsigned gNextTable = 1;
unsigned gNextOperator = 1;

// T needs a TargetName property. The object's name gets a number, so that two additions for one
// target differ: "Fog" may become "Fog 1" and then "Fog 2", while TargetName is "Fog" in both. The
// number is used up even when Create fails.
template <class T>
T* AddNew(KNyxImplementation& implementation, const char* targetName, unsigned& next)
{
    const KString name = KString(targetName) + ' ' + next++;
    T* added = T::Create(implementation.GetNyxSdkManager(), name);
    if (added) {
        added->TargetName.Set(targetName);
        implementation.ConnectSrcObject(added);
    }
    return added;
}

/// The first table or operator whose property has the value.
template <class T>
T* Find(const KNyxImplementation& implementation, KStringProperty T::*property, const char* value)
{
    // The index counts objects of class T alone. The walk ends at the first match or at the null
    // after the last object, and either one is the result.
    int index = 0;
    T* found = implementation.GetSrcObject<T>(index);
    while (found && (found->*property).Get() != value)
        found = implementation.GetSrcObject<T>(++index);
    return found;
}

} // namespace

// clang-format off
static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxImplementation::Language>,         KNyxImplementation::sLanguage,         &DTString, KNyxImplementation::sDefaultLanguage},
    {PropertyMember<&KNyxImplementation::LanguageVersion>,  KNyxImplementation::sLanguageVersion,  &DTString, KNyxImplementation::sDefaultLanguageVersion},
    {PropertyMember<&KNyxImplementation::RenderAPI>,        KNyxImplementation::sRenderAPI,        &DTString, KNyxImplementation::sDefaultRenderAPI},
    {PropertyMember<&KNyxImplementation::RenderAPIVersion>, KNyxImplementation::sRenderAPIVersion, &DTString, KNyxImplementation::sDefaultRenderAPIVersion},
    {PropertyMember<&KNyxImplementation::RootBindingName>,  KNyxImplementation::sRootBindingName,  &DTString, KNyxImplementation::sDefaultRootBindingName},
    {nullptr,                                               KNyxImplementation::sConstants,        &DTCompound},
};
// clang-format on

bool KNyxImplementation::ConstructProperties(bool forceSet)
{
    KNyxObject::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxImplementation& KNyxImplementation::operator=(const KNyxImplementation& other)
{
    // Unlike the assignment of a table, this one runs KNyxObject's as well. RenderName is no
    // property, so CopyPropertiesFrom passes it by.
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxImplementation::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

KNyxBindingTable* KNyxImplementation::AddNewTable(const char* targetName, const char* targetType)
{
    KNyxBindingTable* table = AddNew<KNyxBindingTable>(*this, targetName, gNextTable);
    if (table)
        table->TargetType.Set(targetType);
    return table;
}

KNyxBindingOperator* KNyxImplementation::AddNewBindingOperator(const char* targetName,
                                                               const char* functionName)
{
    // The function name is not looked up here: an operator is added even if no such function is
    // registered, and its evaluation then fails. The name must be set before the first evaluation,
    // which makes the function.
    KNyxBindingOperator* added = AddNew<KNyxBindingOperator>(*this, targetName, gNextOperator);
    if (added)
        added->FunctionName.Set(functionName);
    return added;
}

int KNyxImplementation::GetTableCount() const { return GetSrcObjectCount<KNyxBindingTable>(); }

KNyxBindingTable* KNyxImplementation::GetTable(int index) const
{
    return GetSrcObject<KNyxBindingTable>(index);
}

KNyxBindingTable* KNyxImplementation::GetTableByTargetName(const char* name) const
{
    return Find(*this, &KNyxBindingTable::TargetName, name);
}

KNyxBindingTable* KNyxImplementation::GetTableByTargetType(const char* type) const
{
    return Find(*this, &KNyxBindingTable::TargetType, type);
}

int KNyxImplementation::GetBindingOperatorCount() const { return GetSrcObjectCount<KNyxBindingOperator>(); }

KNyxBindingOperator* KNyxImplementation::GetOperatorByTargetName(const char* name) const
{
    // An operator entry holds this target name, so changing an operator's TargetName means
    // changing the entries that refer to it too.
    return Find(*this, &KNyxBindingOperator::TargetName, name);
}

// The filter

bool KNyxImplementationFilter::Match(const KNyxObject* object) const
{
    // Other objects cast to null, which the chain below tests before it reads a property. Versions
    // are compared as text, not as numbers: "3" does not admit "3.0". A filter for "MentalRay"
    // with "*" elsewhere admits an implementation that has the default properties.
    const auto* implementation = KNyxCast<KNyxImplementation>(object);
    auto admits = [](const KString& wanted, const KStringProperty& property) {
        return wanted == "*" || wanted == property.Get();
    };
    return implementation && admits(mShadingLanguage, implementation->Language) &&
           admits(mShadingLanguageVersion, implementation->LanguageVersion) &&
           admits(mShadingAPI, implementation->RenderAPI) &&
           admits(mShadingAPIVersion, implementation->RenderAPIVersion);
}

bool KNyxImplementationFilter::IsShadingObject(const KNyxObject* object)
{
    return KNyxCast<KNyxLight>(object) || KNyxCast<KNyxSurfaceMaterial>(object) ||
           KNyxCast<KNyxTexture>(object);
}

KNyxCriteria KNyxImplementationFilter::Criteria()
{
    // The first class is made a KNyxCriteria explicitly so that || combines criteria; the other
    // classes then join it from left to right.
    return KNyxCriteria(KNyxLight::ClassId) || KNyxSurfaceMaterial::ClassId || KNyxTexture::ClassId ||
           KNyxEnvironment::ClassId;
}

} // namespace nyxsdk_cm_infra

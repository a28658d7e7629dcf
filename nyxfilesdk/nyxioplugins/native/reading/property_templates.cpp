/*
 * Remembers what a file sets for new objects of a class and passes it on to objects of that class.
 * Read fills a template object and lists the properties that carry a value or flag of their own;
 * ApplyTo goes through that list and leaves alone what the object has set itself. The first block
 * for a class counts, later ones are skipped.
 */
#include "nyxfilesdk/nyxioplugins/native/reading/property_templates.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"

namespace nyxsdk_cm_infra
{
namespace
{

template <class Function>
void ForEachOwnFlag(const KNyxProperty& property, Function function)
{
    // Goes through the single bits, 1, 2, 4 and so on, up to eFlagAll.
    for (unsigned flag = 1; flag <= eFlagAll; flag <<= 1) {
        if (property.GetFlagInheritType(eNyxPropertyFlags(flag)) == eOverride)
            function(eNyxPropertyFlags(flag));
    }
}

bool SaysAnything(const KNyxProperty& property)
{
    bool result = property.GetValueInheritType() == eOverride;
    ForEachOwnFlag(property, [&](eNyxPropertyFlags) { result = true; });
    return result;
}

} // namespace

void KPropertyTemplates::Read(KRecordReader& in, const KString& className)
{
    const kNyxClassId classId = in.GetManager().FindClass(className);
    if (!classId.IsValid() || mTemplates.contains(classId.GetClassIdInfo()))
        return;
    auto* object = KNyxCast<KNyxObject>(in.GetManager().CreateClass(classId, className + "_TemplateObject"));
    if (!object)
        return;
    ReadProperties(in, *object);
    KTemplate& entry = mTemplates[classId.GetClassIdInfo()];
    // The listed properties belong to this object, so the entry must own it for as long as they
    // are used.
    entry.object.Reset(object);
    for (KNyxProperty property = object->GetFirstProperty(); property.IsValid();
         property = object->GetNextProperty(property)) {
        if (SaysAnything(property))
            entry.properties.push_back(property);
    }
}

void KPropertyTemplates::ApplyTo(KNyxObject& object) const
{
    // Looked up by the exact class; a template of a parent class does not count.
    auto found = mTemplates.find(object.GetRuntimeClassId().GetClassIdInfo());
    if (found == mTemplates.end())
        return;
    for (const KNyxProperty& model : found->second.properties) {
        KNyxProperty property = object.FindPropertyHierarchical(model.GetHierarchicalName());
        if (!property.IsValid()) {
            const KNyxProperty modelParent = model.GetParent();
            const KNyxProperty parent =
                modelParent.IsRoot() ? object.GetRootProperty()
                                     : object.FindPropertyHierarchical(modelParent.GetHierarchicalName());
            if (parent.IsValid())
                KNyxProperty::Create(parent, model, false);
            continue;
        }
        if (object.IsAReferenceTo()) // has the value of its original, whatever the class begins with
            continue;
        if (model.GetValueInheritType() == eOverride && !property.Modified())
            property.CopyValue(model);
        // Decided flag by flag: one that the object sets stays, while its others still come from
        // the template.
        ForEachOwnFlag(model, [&](eNyxPropertyFlags flag) {
            if (property.GetFlagInheritType(flag) != eOverride)
                property.ModifyFlag(flag, model.GetFlag(flag));
        });
    }
}

} // namespace nyxsdk_cm_infra

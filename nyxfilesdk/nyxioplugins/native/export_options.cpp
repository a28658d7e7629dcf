#include "nyxfilesdk/nyxioplugins/native/export_options.h"

#include "nyxfilesdk/io/options/io_settings.h"

namespace nyxsdk_cm_infra
{

KString GetExportOptionPath(const char* name) { return KString("Export|AdvOptGrp|Nyx|") + name; }

bool IsExportOptionOn(const char* name)
{
    return KNyxIOSettings::IOSettingsRef().GetBoolProp(GetExportOptionPath(name), true);
}

bool IsEmbeddingOn()
{
    return KNyxIOSettings::IOSettingsRef().GetBoolProp(GetExportOptionPath("EMBEDDED"), false);
}

KSet2<KString> GetSkippedProperties()
{
    KSet2<KString> names;
    const KNyxProperty list =
        KNyxIOSettings::IOSettingsRef().GetProperty(GetExportOptionPath("Embedded_Skipped_Properties"));
    for (KNyxProperty item = list; item.IsValid(); item = list.GetNextDescendent(item)) {
        if (const KString name = item.Get<KString>(); !name.IsEmpty())
            names.Insert(name);
    }
    return names;
}

KString GetExportPassword()
{
    return IsExportOptionOn("Password_Enable")
               ? KNyxIOSettings::IOSettingsRef().GetStringProp(GetExportOptionPath("Password"), "")
               : KString();
}

void SetSkippedProperties(KNyxIOSettings& settings)
{
    KNyxProperty list = settings.GetProperty(GetExportOptionPath("Embedded_Skipped_Properties"));
    if (!list.IsValid())
        return;
    for (KNyxProperty item = list.GetFirstDescendent(); item.IsValid(); item = list.GetNextDescendent(item))
        item.Set(KString());
    int number = 0;
    for (const char* name : {"thumbnail", "DescAbsoluteURL", "DescRelativeURL"})
        KNyxProperty::Create(list, KString("#") + number++, DTString).Set(KString(name));
}

} // namespace nyxsdk_cm_infra

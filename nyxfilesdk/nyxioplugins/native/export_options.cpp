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

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/nyxioplugins/native/export_options.h"

#include "nyxfilesdk/io/options/io_settings.h"

namespace nyxsdk_cm_infra
{

KString GetExportOptionPath(const char* name) { return KString("Export|AdvOptGrp|Nyx|") + name; }

KExportOptions::KExportOptions() : KContentOptions(GetExportOptionPath(""))
{
    const KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    embedsMedia = settings.GetBoolProp(GetExportOptionPath("EMBEDDED"), false) ||
                  settings.GetBoolProp("Export|IncludeGrp|EmbedTexture", false);
    collapsesExternals = settings.GetBoolProp(GetExportOptionPath("COLLAPSE EXTERNALS"), true);
    if (settings.GetBoolProp(GetExportOptionPath("Password_Enable"), true))
        password = settings.GetStringProp(GetExportOptionPath("Password"), "");
    const KNyxProperty list = settings.GetProperty(GetExportOptionPath("Embedded_Skipped_Properties"));
    for (KNyxProperty item = list; item.IsValid(); item = list.GetNextDescendent(item)) {
        if (const KString name = item.Get<KString>(); !name.IsEmpty())
            skippedProperties.Insert(name);
    }
}

void SetSkippedProperties(KNyxIOSettings& settings, const std::vector<KString>& names)
{
    KNyxProperty list = settings.GetProperty(GetExportOptionPath("Embedded_Skipped_Properties"));
    if (!list.IsValid())
        return;
    for (KNyxProperty item = list.GetFirstDescendent(); item.IsValid(); item = list.GetNextDescendent(item))
        item.Set(KString());
    int number = 0;
    for (const KString& name : names)
        KNyxProperty::Create(list, KString("#") + number++, DTString).Set(name);
}

} // namespace nyxsdk_cm_infra

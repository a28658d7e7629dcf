#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"

namespace nyxsdk_cm_infra
{
namespace
{

constexpr KField<KNyxObject> kPlainFields[] = {{"Version", Constant<100>()}, {kProperties, Properties()}};
constexpr KField<KNyxObject> kGlobalSettingsFields[] = {{"Version", Constant<1000>()},
                                                        {kProperties, Properties()}};

} // namespace

constinit const KRecordBody kPlainBody = BodyOf<kPlainFields>();
constinit const KRecordBody kGlobalSettingsBody = BodyOf<kGlobalSettingsFields>();

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/nyxioplugins/native/content_options.h"

#include "nyxfilesdk/io/options/io_settings.h"

namespace nyxsdk_cm_infra
{
namespace
{

struct KSwitch
{
    const char* name;
    bool KContentOptions::*option;
};
constexpr KSwitch kSwitches[] = {
    {"Model", &KContentOptions::model},
    {"Material", &KContentOptions::material},
    {"Texture", &KContentOptions::texture},
    {"Gobo", &KContentOptions::gobo},
    {"Shape", &KContentOptions::shape},
    {"Link", &KContentOptions::link},
    {"Pivot", &KContentOptions::pivot},
    {"Animation", &KContentOptions::animation},
    {"Character", &KContentOptions::character},
    {"Constraint", &KContentOptions::constraint},
    {"Global_Settings", &KContentOptions::globalSettings},
};

} // namespace

KContentOptions::KContentOptions(const char* group)
{
    const KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    for (const auto& [name, option] : kSwitches)
        this->*option = settings.GetBoolProp(KString(group) + name, true);
}

void KContentOptions::KeepMotionAndRigs()
{
    model = material = texture = gobo = shape = pivot = globalSettings = false;
}

} // namespace nyxsdk_cm_infra

/*
 * Gives five kinds of records one and the same body, built from a single field table: "Version"
 * with the constant 100, then the properties; an edit of the table changes all five.
 */
#include "nyxfilesdk/nyxioplugins/native/object_kinds.h"

// Materials, textures, pictures and shading bindings.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr KField<KNyxObject> kPlainFields[] = {{"Version", Constant<100>()}, {kProperties, Properties()}};

} // namespace

constinit const KRecordBody kMaterialBody = BodyOf<kPlainFields>();
constinit const KRecordBody kTextureBody = BodyOf<kPlainFields>();
constinit const KRecordBody kLayeredTextureBody = BodyOf<kPlainFields>();
constinit const KRecordBody kVideoBody = BodyOf<kPlainFields>();
constinit const KRecordBody kBindingTableBody = BodyOf<kPlainFields>();

} // namespace nyxsdk_cm_infra

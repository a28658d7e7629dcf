/*
 * Binds six kinds of rig objects to the layouts of their records. Five share one table, a fixed
 * version 100 followed by the properties; the control set plug stores its type name and a
 * MultiLayer of 0 ahead of its properties instead.
 */
#include "nyxfilesdk/nyxioplugins/native/object_kinds.h"

// Deformers, constraints and characters.

namespace nyxsdk_cm_infra
{
namespace
{

constexpr KField<KNyxObject> kPlainFields[] = {{"Version", Constant<100>()}, {kProperties, Properties()}};

constexpr KField<KNyxObject> kControlSetPlugFields[] = {
    {"Type", Values<nullptr, &KNyxObject::GetTypeName>()},
    {"MultiLayer", Constant<0>()},
    {kProperties, Properties()},
};

} // namespace

constinit const KRecordBody kWeightedMapBody = BodyOf<kPlainFields>();
constinit const KRecordBody kSkinBody = BodyOf<kPlainFields>();
constinit const KRecordBody kClusterBody = BodyOf<kPlainFields>();
constinit const KRecordBody kConstraintBody = BodyOf<kPlainFields>();
constinit const KRecordBody kCharacterBody = BodyOf<kPlainFields>();
constinit const KRecordBody kControlSetPlugBody = BodyOf<kControlSetPlugFields>();

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/objects/values/data_type.h"

#include <algorithm>
#include <deque>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

const KNyxDataType DTNone;
KNyxDataType DTByte, DTUByte, DTShort, DTUShort, DTUInteger, DTLongLong, DTULongLong, DTHalfFloat, DTBool,
    DTInteger, DTFloat, DTDouble, DTDouble2, DTDouble3, DTDouble4, DTDouble44, DTEnum, DTTime, DTReference,
    DTString, DTCharPtr, DTAction, DTEvent, DTCompound, DTBlob, DTDistance, DTDateTime, DTBaseURI,
    DTStringList, DTColor3List, DTColor4List, DTScalarList, DTIntegerList, DTColor3, DTColor4,
    DTReferenceObject, DTReferenceProperty, DTReal, DTVector3D, DTVector4D, DTTranslation, DTRotation,
    DTScaling, DTQuaternion, DTLocalTranslation, DTLocalRotation, DTLocalScaling, DTLocalQuaternion,
    DTTransformMatrix, DTTranslationMatrix, DTRotationMatrix, DTScalingMatrix, DTMaterialEmissive,
    DTMaterialEmissiveFactor, DTMaterialAmbient, DTMaterialAmbientFactor, DTMaterialDiffuse,
    DTMaterialDiffuseFactor, DTMaterialNormalMap, DTMaterialBump, DTMaterialTransparentColor,
    DTMaterialTransparencyFactor, DTMaterialSpecular, DTMaterialSpecularFactor, DTMaterialShininess,
    DTMaterialReflection, DTMaterialReflectionFactor, DTMaterialDisplacement, DTUri, DTXRefUri,
    DTLayerElementUndefined, DTLayerElementNormal, DTLayerElementBinormal, DTLayerElementTangent,
    DTLayerElementMaterial, DTLayerElementTexture, DTLayerElementPolygonGroup, DTLayerElementUV,
    DTLayerElementVertexColor, DTLayerElementSmoothing, DTLayerElementCrease, DTLayerElementUserData,
    DTLayerElementVisibility, DTIntensity, DTConeAngle, DTFog, DTShape, DTFieldOfView, DTFieldOfViewX,
    DTFieldOfViewY, DTOpticalCenterX, DTOpticalCenterY, DTRoll, DTCameraIndex, DTTimeWarp, DTVisibility,
    DTTranslationUV, DTScalingUV, DTHSB, DTOrientation, DTLookAt, DTOcclusion, DTWeight, DTIKReachTranslation,
    DTIKReachRotation;

namespace
{

KNyxDataType DTPresets, DTStatistics, DTUnits, DTWarning;

struct DataTypeRow
{
    const char* name;
    ENyxType valueType;
    KNyxDataType* type;
};

// clang-format off

/// In the order of their registration: of two types with one name the first is found by it, and the first type
/// of each kind of value stands for the value itself.
constexpr DataTypeRow kDataTypes[] = {
    {"Byte",                  eByte,        &DTByte},
    {"UByte",                 eUByte,       &DTUByte},
    {"Short",                 eShort,       &DTShort},
    {"UShort",                eUShort,      &DTUShort},
    {"UInteger",              eUInteger,    &DTUInteger},
    {"LongLong",              eLongLong,    &DTLongLong},
    {"ULongLong",             eULongLong,   &DTULongLong},
    {"HalfFloat",             eHalfFloat,   &DTHalfFloat},
    {"Bool",                  eBool,        &DTBool},
    {"Integer",               eInteger,     &DTInteger},
    {"Float",                 eFloat,       &DTFloat},
    {"Number",                eNumber,      &DTDouble},
    {"Vector2",               eVector2,     &DTDouble2},
    {"Vector",                eVector,      &DTDouble3},
    {"Vector4",               eVector4,     &DTDouble4},
    {"Matrix",                eMatrix,      &DTDouble44},
    {"Enum",                  eEnum,        &DTEnum},
    {"Time",                  eTime,        &DTTime},
    {"Reference",             eReference,   &DTReference},
    {"KString",               eKString,     &DTString},
    {"charptr",               eKString,     &DTCharPtr},
    {"Action",                eBool,        &DTAction},
    {"event",                 eUndefined,   &DTEvent},
    {"Compound",              eUndefined,   &DTCompound},
    {"Blob",                  eBlob,        &DTBlob},
    {"Distance",              eDistance,    &DTDistance},
    {"DateTime",              eDateTime,    &DTDateTime},
    {"BaseURI",               eBaseURI,     &DTBaseURI},
    {"StringList",            eStringList,  &DTStringList},
    {"Color3List",            eColor3List,  &DTColor3List},
    {"Color4List",            eColor4List,  &DTColor4List},
    {"ScalarList",            eScalarList,  &DTScalarList},
    {"IntegerList",           eIntegerList, &DTIntegerList},
    {"Color",                 eVector,      &DTColor3},
    {"ColorAndAlpha",         eVector4,     &DTColor4},
    {"object",                eReference,   &DTReferenceObject},
    {"Reference",             eReference,   &DTReferenceProperty},
    {"Real",                  eNumber,      &DTReal},
    {"Vector3D",              eVector,      &DTVector3D},
    {"Vector4D",              eVector4,     &DTVector4D},
    {"Translation",           eVector,      &DTTranslation},
    {"Rotation",              eVector,      &DTRotation},
    {"Scaling",               eVector,      &DTScaling},
    {"Quaternion",            eVector4,     &DTQuaternion},
    {"Lcl Translation",       eVector,      &DTLocalTranslation},
    {"Lcl Rotation",          eVector,      &DTLocalRotation},
    {"Lcl Scaling",           eVector,      &DTLocalScaling},
    {"Lcl Quaternion",        eVector4,     &DTLocalQuaternion},
    {"Matrix Transformation", eMatrix,      &DTTransformMatrix},
    {"Matrix Translation",    eMatrix,      &DTTranslationMatrix},
    {"Matrix Rotation",       eMatrix,      &DTRotationMatrix},
    {"Matrix Scaling",        eMatrix,      &DTScalingMatrix},
    {"Emissive",              eVector,      &DTMaterialEmissive},
    {"EmissiveFactor",        eNumber,      &DTMaterialEmissiveFactor},
    {"Ambient",               eVector,      &DTMaterialAmbient},
    {"AmbientFactor",         eNumber,      &DTMaterialAmbientFactor},
    {"Diffuse",               eVector,      &DTMaterialDiffuse},
    {"DiffuseFactor",         eNumber,      &DTMaterialDiffuseFactor},
    {"NormalMap",             eVector,      &DTMaterialNormalMap},
    {"Bump",                  eNumber,      &DTMaterialBump},
    {"Transparent",           eVector,      &DTMaterialTransparentColor},
    {"TransparencyFactor",    eNumber,      &DTMaterialTransparencyFactor},
    {"Specular",              eVector,      &DTMaterialSpecular},
    {"SpecularFactor",        eNumber,      &DTMaterialSpecularFactor},
    {"Shininess",             eNumber,      &DTMaterialShininess},
    {"Reflection",            eVector,      &DTMaterialReflection},
    {"ReflectionFactor",      eNumber,      &DTMaterialReflectionFactor},
    {"Displacement",          eVector,      &DTMaterialDisplacement},
    {"Uri",                   eBaseURI,     &DTUri},
    {"XRefUri",               eBaseURI,     &DTXRefUri},
    {"Undefined",             eUndefined,   &DTLayerElementUndefined},
    {"Normal",                eVector4,     &DTLayerElementNormal},
    {"Binormal",              eVector4,     &DTLayerElementBinormal},
    {"Tangent",               eVector4,     &DTLayerElementTangent},
    {"Material",              eReference,   &DTLayerElementMaterial},
    {"Texture",               eReference,   &DTLayerElementTexture},
    {"PolygonGroup",          eInteger,     &DTLayerElementPolygonGroup},
    {"UV",                    eVector2,     &DTLayerElementUV},
    {"VertexColor",           eVector4,     &DTLayerElementVertexColor},
    {"Smoothing",             eInteger,     &DTLayerElementSmoothing},
    {"Crease",                eNumber,      &DTLayerElementCrease},
    {"UserData",              eReference,   &DTLayerElementUserData},
    {"Visibility",            eBool,        &DTLayerElementVisibility},
    {"Intensity",             eNumber,      &DTIntensity},
    {"Cone angle",            eNumber,      &DTConeAngle},
    {"Fog",                   eNumber,      &DTFog},
    {"Shape",                 eNumber,      &DTShape},
    {"FieldOfView",           eNumber,      &DTFieldOfView},
    {"FieldOfViewX",          eNumber,      &DTFieldOfViewX},
    {"FieldOfViewY",          eNumber,      &DTFieldOfViewY},
    {"OpticalCenterX",        eNumber,      &DTOpticalCenterX},
    {"OpticalCenterY",        eNumber,      &DTOpticalCenterY},
    {"Roll",                  eNumber,      &DTRoll},
    {"Camera Index",          eInteger,     &DTCameraIndex},
    {"TimeWarp",              eNumber,      &DTTimeWarp},
    {"Visibility",            eNumber,      &DTVisibility},
    {"Translation UV",        eVector,      &DTTranslationUV},
    {"Scaling UV",            eVector,      &DTScalingUV},
    {"HSB",                   eVector,      &DTHSB},
    {"Orientation",           eVector,      &DTOrientation},
    {"Look at",               eVector,      &DTLookAt},
    {"Occlusion",             eNumber,      &DTOcclusion},
    {"Weight",                eNumber,      &DTWeight},
    {"IK Reach Translation",  eNumber,      &DTIKReachTranslation},
    {"IK Reach Rotation",     eNumber,      &DTIKReachRotation},
    {"Presets",               eEnum,        &DTPresets},
    {"Statistics",            eKString,     &DTStatistics},
    {"Units",                 eKString,     &DTUnits},
    {"Warning",               eKString,     &DTWarning},
};

/// Names that files use. A type that is not among them goes by the first name for its kind of value.
constexpr DataTypeRow kFormatTypes[] = {
    {"Byte",        eByte,        &DTByte},
    {"UByte",       eUByte,       &DTUByte},
    {"Short",       eShort,       &DTShort},
    {"UShort",      eUShort,      &DTUShort},
    {"UInteger",    eUInteger,    &DTUInteger},
    {"LongLong",    eLongLong,    &DTLongLong},
    {"ULongLong",   eULongLong,   &DTULongLong},
    {"HalfFloat",   eHalfFloat,   &DTHalfFloat},
    {"Action",      eBool,        &DTAction},
    {"bool",        eBool,        &DTBool},
    {"int",         eInteger,     &DTInteger},
    {"ColorRGB",    eVector,      &DTColor3},
    {"ColorRGBA",   eVector4,     &DTColor4},
    {"KTime",       eTime,        &DTTime},
    {"enum",        eEnum,        &DTEnum},
    {"double",      eNumber,      &DTDouble},
    {"Vector2D",    eVector2,     &DTDouble2},
    {"Vector3D",    eVector,      &DTDouble3},
    {"Vector4D",    eVector4,     &DTDouble4},
    {"Reference",   eReference,   &DTReferenceProperty},
    {"KString",     eKString,     &DTString},
    {"object",      eReference,   &DTReferenceObject},
    {"event",       eUndefined,   &DTEvent},
    {"float",       eFloat,       &DTFloat},
    {"charptr",     eKString,     &DTCharPtr},
    {"Blob",        eBlob,        &DTBlob},
    {"matrix4x4",   eMatrix,      &DTDouble44},
    {"Compound",    eUndefined,   &DTCompound},
    {"Distance",    eDistance,    &DTDistance},
    {"Presets",     eEnum,        &DTPresets},
    {"Statistics",  eKString,     &DTStatistics},
    {"Units",       eKString,     &DTUnits},
    {"Warning",     eKString,     &DTWarning},
    {"DateTime",    eDateTime,    &DTDateTime},
    {"BaseURI",     eBaseURI,     &DTBaseURI},
    {"StringList",  eStringList,  &DTStringList},
    {"Color3List",  eColor3List,  &DTColor3List},
    {"Color4List",  eColor4List,  &DTColor4List},
    {"ScalarList",  eScalarList,  &DTScalarList},
    {"IntegerList", eIntegerList, &DTIntegerList},
};
// clang-format on

/// All data types in the order of their registration. References to them stay valid.
std::deque<KNyxDataType> gDataTypes;
std::unordered_map<std::string_view, const KNyxDataType*> gDataTypesByName;

} // namespace

const KNyxDataType& GetNyxDataType(ENyxType type)
{
    for (const DataTypeRow& row : kDataTypes) {
        if (row.valueType == type && type != eUndefined)
            return *row.type;
    }
    return DTNone;
}

bool KNyxTypesInit(KNyxSdkManager*)
{
    for (const DataTypeRow& row : kDataTypes)
        *row.type = RegisterNyxDataType(row.name, row.valueType);
    return true;
}

void KNyxTypesRelease(KNyxSdkManager*)
{
    gDataTypesByName.clear();
    for (KNyxDataType& type : gDataTypes)
        type.Destroy();
    gDataTypes.clear();
    for (const DataTypeRow& row : kDataTypes)
        *row.type = KNyxDataType();
}

KNyxDataType RegisterNyxDataType(const char* name, ENyxType type)
{
    KNyxDataType created = KNyxDataType::Create(name, type);
    if (created.Valid()) {
        gDataTypes.push_back(created);
        gDataTypesByName.emplace(created.GetName(), &gDataTypes.back());
    }
    return created;
}

const KNyxDataType& FindNyxDataType(const char* name)
{
    std::string_view wanted = KString::ViewOf(name);
    if (wanted == "Url")
        wanted = "Uri";
    else if (wanted == "XRefUrl")
        wanted = "XRefUri";
    auto found = gDataTypesByName.find(wanted);
    return found != gDataTypesByName.end() ? *found->second : DTNone;
}

const KNyxDataType& FindNyxDataType(const char* name, ENyxType valueType)
{
    const KNyxDataType& first = FindNyxDataType(name);
    if (!first.Valid() || first.GetType() == valueType)
        return first;
    const auto fitting = std::ranges::find_if(gDataTypes, [&](const KNyxDataType& type) {
        return type.GetType() == valueType && KString::ViewOf(type.GetName()) == first.GetName();
    });
    return fitting != gDataTypes.end() ? *fitting : first;
}

bool IsBuiltInDataType(const KNyxDataType& type)
{
    return std::ranges::any_of(kDataTypes, [&](const DataTypeRow& row) { return *row.type == type; });
}

int GetNyxDataTypeCount() { return int(gDataTypes.size()); }
const KNyxDataType& GetNyxDataTypeAt(int index) { return gDataTypes[size_t(index)]; }

const char* NyxDataTypeToFormatPropertyType(const KNyxDataType& type)
{
    for (const DataTypeRow& row : kFormatTypes) {
        if (*row.type == type)
            return row.name;
    }
    const ENyxType valueType = type.GetType();
    for (const DataTypeRow& row : kFormatTypes) {
        if (row.valueType == valueType)
            return row.name;
    }
    return "unknown";
}

const KNyxDataType& FormatPropertyTypeToNyxDataType(const char* name)
{
    for (const DataTypeRow& row : kFormatTypes) {
        if (KString::ViewOf(name) == row.name)
            return *row.type;
    }
    return DTNone;
}

} // namespace nyxsdk_cm_infra

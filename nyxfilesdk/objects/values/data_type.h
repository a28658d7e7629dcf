#pragma once

#include "nyxfilesdk/objects/properties/property_handle.h"

namespace nyxsdk_cm_infra
{

class KNyxSdkManager;

/// Says what a property's value means, such as "Lcl Translation" or "Color". It is the root property of a
/// page of its own, and two data types are equal when they are the same property.
class NYXSDK_API KNyxDataType : public KNyxPropertyHandle
{
public:
    KNyxDataType() = default;
    explicit KNyxDataType(const KNyxPropertyHandle& handle) : KNyxPropertyHandle(handle) {}
    static KNyxDataType Create(const char* name, ENyxType type)
    {
        return KNyxDataType(KNyxPropertyHandle::Create(name, type));
    }
    /// Takes its value type from the parent.
    static KNyxDataType Create(const char* name, const KNyxDataType& parent)
    {
        return KNyxDataType(KNyxPropertyHandle::Create(name, parent));
    }
    const KNyxPropertyHandle& GetTypeInfoHandle() const { return *this; }
};

// The built-in data types. They are valid while there is a manager.
/// Valid never: stands for no data type.
extern NYXSDK_API const KNyxDataType DTNone;
extern NYXSDK_API KNyxDataType DTByte, DTUByte, DTShort, DTUShort, DTUInteger, DTLongLong, DTULongLong,
    DTHalfFloat, DTBool, DTInteger, DTFloat, DTDouble, DTDouble2, DTDouble3, DTDouble4, DTDouble44, DTEnum,
    DTTime, DTReference, DTString, DTCharPtr, DTAction, DTEvent, DTCompound, DTBlob, DTDistance, DTDateTime,
    DTBaseURI, DTStringList, DTColor3List, DTColor4List, DTScalarList, DTIntegerList, DTColor3, DTColor4,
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

/// The data type that stands for nothing but the type of its value.
NYXSDK_API const KNyxDataType& GetNyxDataType(ENyxType type);

// The table of all data types in the order of their making. The manager hands it out under its own names.
NYXSDK_API KNyxDataType RegisterNyxDataType(const char* name, ENyxType type);
/// The first one of that name; DTNone when there is none. "Url" finds "Uri", and "XRefUrl" finds "XRefUri".
NYXSDK_API const KNyxDataType& FindNyxDataType(const char* name);
/// Of several types with that name, the first one with such values; without one the first of all.
NYXSDK_API const KNyxDataType& FindNyxDataType(const char* name, ENyxType valueType);
/// Whether the type came with the library.
NYXSDK_API bool IsBuiltInDataType(const KNyxDataType& type);
NYXSDK_API int GetNyxDataTypeCount();
NYXSDK_API const KNyxDataType& GetNyxDataTypeAt(int index);

/// Registers the built-in data types. Returns true.
NYXSDK_API bool KNyxTypesInit(KNyxSdkManager* manager);
/// Destroys all data types, a host's own as well.
NYXSDK_API void KNyxTypesRelease(KNyxSdkManager* manager);

// Names of data types in files. Types that the format does not know go by their value type.
NYXSDK_API const char* NyxDataTypeToFormatPropertyType(const KNyxDataType& type);
/// DTNone for an unknown name.
NYXSDK_API const KNyxDataType& FormatPropertyTypeToNyxDataType(const char* name);

} // namespace nyxsdk_cm_infra

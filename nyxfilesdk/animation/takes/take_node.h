#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/memory/small_blocks.h"
#include "nyxfilesdk/base/time/time_value.h"

#include <initializer_list>
#include <memory>

namespace nyxsdk_cm_infra
{

class KDataType;
class KFCurve;
class KFCurveNode;
class KNamePlaces;
class KNyxGeometry;
class KNyxObject;
class KNyxProperty;
class KNyxVector4;

/// One take of one object: a tree of channels whose ends hold the curves of the object's properties. What it
/// doesn't find is null and goes to its error record.
class NYXSDK_API KNyxTakeNode : public KSmallBlock
{
public:
    enum EError : int { eCurveNotFound }; // -1 for none

    explicit KNyxTakeNode(const char* name = "Default");
    /// Copies all channels with their curves and layers. Time warps are shared.
    KNyxTakeNode(const KNyxTakeNode& other);
    KNyxTakeNode& operator=(const KNyxTakeNode&) = delete;
    ~KNyxTakeNode();

    const char* GetName() const { return mName; }
    void SetName(const char* name);
    /// Another number once any take has got another name.
    static uint64_t GetRenameStamp();
    /// The root of the channels, made when it is first asked for.
    KFCurveNode* GetKFCurveNode();
    /// The same root; null while nothing has asked for it.
    KFCurveNode* FindKFCurveNode() const { return mRoot.get(); }
    /// Widens the interval to hold all keys. False, with nothing changed, without keys.
    bool GetAnimationInterval(KTime& start, KTime& stop) const;

    KError& GetError() const { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    // Whether the channel that is reached by these names, one below the other, has keys. Null skips a step.
    bool IsChannelAnimated(const char* node, const char* channel, const char* subChannel) const;
    bool IsChannelAnimated(const char* node, const char* channel, KDataType* dataType) const;

    /// The channel of one of the object's properties. Leaves the error record alone.
    KFCurveNode* FindChannel(const KNyxProperty& property) const;
    KFCurveNode* GetPropertyAnimation(const KNyxProperty* property) const;
    /// The curve of one component in the scene's current take, whatever take this is.
    KFCurve* GetPropertyAnimation(KNyxProperty* property, unsigned int component) const;

    /// The channel of one of the geometry's shapes.
    KFCurve* GetShapeChannel(KNyxGeometry* geometry, int shapeIndex) const;

    /// Rotates the positions that the node moves through about the origin, by angles in degrees. False
    /// without the three curves of the translation.
    bool AddRotationToTranslation(const KNyxVector4& rotation);

    // The curves of well-known channels

    // clang-format off
    // Nodes
    KFCurve* GetTranslationX() const                { return GetKFCurve("Transform/T/X"); }
    KFCurve* GetTranslationY() const                { return GetKFCurve("Transform/T/Y"); }
    KFCurve* GetTranslationZ() const                { return GetKFCurve("Transform/T/Z"); }
    KFCurve* GetEulerRotationX() const              { return GetKFCurve("Transform/R/X"); }
    KFCurve* GetEulerRotationY() const              { return GetKFCurve("Transform/R/Y"); }
    KFCurve* GetEulerRotationZ() const              { return GetKFCurve("Transform/R/Z"); }
    KFCurve* GetScaleX() const                      { return GetKFCurve("Transform/S/X"); }
    KFCurve* GetScaleY() const                      { return GetKFCurve("Transform/S/Y"); }
    KFCurve* GetScaleZ() const                      { return GetKFCurve("Transform/S/Z"); }
    KFCurve* GetVisibility() const                  { return GetKFCurveOfType("Visibility"); }
    KFCurve* GetOcclusion() const                   { return GetKFCurveOfType("Occlusion"); }
    KFCurve* GetIKReachTranslation() const          { return GetKFCurveOfType("IK Reach Translation"); }
    KFCurve* GetIKReachRotation() const             { return GetKFCurveOfType("IK Reach Rotation"); }

    // Lights
    KFCurve* GetColorR() const                      { return GetKFCurve("Color/X"); }
    KFCurve* GetColorG() const                      { return GetKFCurve("Color/Y"); }
    KFCurve* GetColorB() const                      { return GetKFCurve("Color/Z"); }
    KFCurve* GetLightIntensity() const              { return GetKFCurve("Intensity"); }
    KFCurve* GetLightConeAngle() const              { return GetKFCurve("Cone angle"); }
    KFCurve* GetLightFog() const                    { return GetKFCurve("Fog"); }

    // Cameras
    KFCurve* GetCameraFieldOfView() const           { return GetKFCurve("FieldOfView"); }
    KFCurve* GetCameraFieldOfViewX() const          { return GetKFCurve("FieldOfViewX"); }
    KFCurve* GetCameraFieldOfViewY() const          { return GetKFCurve("FieldOfViewY"); }
    KFCurve* GetCameraFocalLength() const           { return GetKFCurve("FocalLength"); }
    KFCurve* GetCameraOpticalCenterX() const        { return GetKFCurve("OpticalCenterX"); }
    KFCurve* GetCameraOpticalCenterY() const        { return GetKFCurve("OpticalCenterY"); }
    KFCurve* GetCameraRoll() const                  { return GetKFCurve("Roll"); }
    KFCurve* GetCameraTurnTable() const             { return GetKFCurve("TurnTable"); }
    KFCurve* GetBackgroundColorR() const            { return GetKFCurve("BackgroundColor/X"); }
    KFCurve* GetBackgroundColorG() const            { return GetKFCurve("BackgroundColor/Y"); }
    KFCurve* GetBackgroundColorB() const            { return GetKFCurve("BackgroundColor/Z"); }
    KFCurve* GetCameraIndex() const                 { return GetKFCurve("Camera Index"); }

    // Textures
    KFCurve* GetTextureTranslationX() const         { return GetKFCurve("Translation/X"); }
    KFCurve* GetTextureTranslationY() const         { return GetKFCurve("Translation/Y"); }
    KFCurve* GetTextureTranslationZ() const         { return GetKFCurve("Translation/Z"); }
    KFCurve* GetTextureEulerRotationX() const       { return GetKFCurve("Rotation/X"); }
    KFCurve* GetTextureEulerRotationY() const       { return GetKFCurve("Rotation/Y"); }
    KFCurve* GetTextureEulerRotationZ() const       { return GetKFCurve("Rotation/Z"); }
    KFCurve* GetTextureScaleX() const               { return GetKFCurve("Scaling/X"); }
    KFCurve* GetTextureScaleY() const               { return GetKFCurve("Scaling/Y"); }
    KFCurve* GetTextureScaleZ() const               { return GetKFCurve("Scaling/Z"); }
    KFCurve* GetTextureAlpha() const                { return GetKFCurve("Alpha"); }

    // Materials
    KFCurve* GetMaterialEmissiveColorR() const      { return GetKFCurve("Emissive/X"); }
    KFCurve* GetMaterialEmissiveColorG() const      { return GetKFCurve("Emissive/Y"); }
    KFCurve* GetMaterialEmissiveColorB() const      { return GetKFCurve("Emissive/Z"); }
    KFCurve* GetMaterialAmbientColorR() const       { return GetKFCurve("Ambient/X"); }
    KFCurve* GetMaterialAmbientColorG() const       { return GetKFCurve("Ambient/Y"); }
    KFCurve* GetMaterialAmbientColorB() const       { return GetKFCurve("Ambient/Z"); }
    KFCurve* GetMaterialDiffuseColorR() const       { return GetKFCurve("Diffuse/X"); }
    KFCurve* GetMaterialDiffuseColorG() const       { return GetKFCurve("Diffuse/Y"); }
    KFCurve* GetMaterialDiffuseColorB() const       { return GetKFCurve("Diffuse/Z"); }
    KFCurve* GetMaterialSpecularColorR() const      { return GetKFCurve("Specular/X"); }
    KFCurve* GetMaterialSpecularColorG() const      { return GetKFCurve("Specular/Y"); }
    KFCurve* GetMaterialSpecularColorB() const      { return GetKFCurve("Specular/Z"); }
    KFCurve* GetMaterialOpacity() const             { return GetKFCurve("Opacity"); }
    KFCurve* GetMaterialReflectivity() const        { return GetKFCurve("Reflectivity"); }
    KFCurve* GetMaterialShininess() const           { return GetKFCurve("Shininess"); }

    // Constraints
    KFCurve* GetPositionConstraintOffsetX() const   { return GetKFCurve("Translation/X"); }
    KFCurve* GetPositionConstraintOffsetY() const   { return GetKFCurve("Translation/Y"); }
    KFCurve* GetPositionConstraintOffsetZ() const   { return GetKFCurve("Translation/Z"); }
    KFCurve* GetRotationConstraintOffsetX() const   { return GetKFCurve("Rotation/X"); }
    KFCurve* GetRotationConstraintOffsetY() const   { return GetKFCurve("Rotation/Y"); }
    KFCurve* GetRotationConstraintOffsetZ() const   { return GetKFCurve("Rotation/Z"); }
    KFCurve* GetScaleConstraintOffsetX() const      { return GetKFCurve("Scaling/X"); }
    KFCurve* GetScaleConstraintOffsetY() const      { return GetKFCurve("Scaling/Y"); }
    KFCurve* GetScaleConstraintOffsetZ() const      { return GetKFCurve("Scaling/Z"); }
    KFCurve* GetAimConstraintOffsetX() const        { return GetKFCurve("RotationOffset/X"); }
    KFCurve* GetAimConstraintOffsetY() const        { return GetKFCurve("RotationOffset/Y"); }
    KFCurve* GetAimConstraintOffsetZ() const        { return GetKFCurve("RotationOffset/Z"); }
    KFCurve* GetAimConstraintWorldUpVectorX() const { return GetKFCurve("WorldUpVector/X"); }
    KFCurve* GetAimConstraintWorldUpVectorY() const { return GetKFCurve("WorldUpVector/Y"); }
    KFCurve* GetAimConstraintWorldUpVectorZ() const { return GetKFCurve("WorldUpVector/Z"); }
    KFCurve* GetAimConstraintAimVectorX() const     { return GetKFCurve("AimVector/X"); }
    KFCurve* GetAimConstraintAimVectorY() const     { return GetKFCurve("AimVector/Y"); }
    KFCurve* GetAimConstraintAimVectorZ() const     { return GetKFCurve("AimVector/Z"); }
    KFCurve* GetAimConstraintUpVectorX() const      { return GetKFCurve("UpVector/X"); }
    KFCurve* GetAimConstraintUpVectorY() const      { return GetKFCurve("UpVector/Y"); }
    KFCurve* GetAimConstraintUpVectorZ() const      { return GetKFCurve("UpVector/Z"); }
    KFCurve* GetSCIKConstraintWeight() const        { return GetKFCurve("Weight"); }
    KFCurve* GetSCIKConstraintTwist() const         { return GetKFCurve("Twist"); }
    KFCurve* GetSCIKConstraintPoleVectorX() const   { return GetKFCurve("PoleVector/X"); }
    KFCurve* GetSCIKConstraintPoleVectorY() const   { return GetKFCurve("PoleVector/Y"); }
    KFCurve* GetSCIKConstraintPoleVectorZ() const   { return GetKFCurve("PoleVector/Z"); }
    // What a constraint holds for one of its source objects
    KFCurve* GetConstraintObjectWeight(KNyxObject* object) const                { return GetKFCurve(object, ".Weight"); }
    KFCurve* GetParentConstraintTranslationOffsetX(KNyxObject* object) const    { return GetKFCurve(object, ".Offset T", "X"); }
    KFCurve* GetParentConstraintTranslationOffsetY(KNyxObject* object) const    { return GetKFCurve(object, ".Offset T", "Y"); }
    KFCurve* GetParentConstraintTranslationOffsetZ(KNyxObject* object) const    { return GetKFCurve(object, ".Offset T", "Z"); }
    KFCurve* GetParentConstraintRotationOffsetX(KNyxObject* object) const       { return GetKFCurve(object, ".Offset R", "X"); }
    KFCurve* GetParentConstraintRotationOffsetY(KNyxObject* object) const       { return GetKFCurve(object, ".Offset R", "Y"); }
    KFCurve* GetParentConstraintRotationOffsetZ(KNyxObject* object) const       { return GetKFCurve(object, ".Offset R", "Z"); }
    // clang-format on

private:
    friend class KNyxTakeNodeContainer;
    friend class KStacksAsTakes;

    KFCurveNode* FindChannel(const char* propertyName, const KNyxObject* owner) const;
    /// Goes down the tree, by the names that are not null.
    KFCurveNode* Follow(std::initializer_list<const char*> names) const;
    KFCurve* GetCurve(const KFCurveNode* channel) const;
    KFCurve* GetKFCurve(const char* node, const char* channel = nullptr,
                        const char* subChannel = nullptr) const;
    KFCurve* GetKFCurve(const char* node, const char* channel, KDataType* dataType) const;
    KFCurve* GetKFCurve(const KNyxObject* object, const char* suffix, const char* component = nullptr) const;
    KFCurve* GetKFCurveOfType(const char* dataTypeName) const;

    /// Of an object's first take: the places of all its takes, where there are many, once one is searched.
    std::unique_ptr<KNamePlaces> mPlaces;
    KString mName;
    std::unique_ptr<KFCurveNode> mRoot;
    mutable KError mError;
};

} // namespace nyxsdk_cm_infra

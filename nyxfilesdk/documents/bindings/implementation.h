#pragma once

#include "nyxfilesdk/messages/object_filter.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

namespace nyxsdk_cm_infra
{

class KNyxBindingOperator;
class KNyxBindingTable;

/// Says how one renderer shades an object: for which interface and language, and what feeds its shader. The
/// binding tables and operators are connected into it; they outlive it.
class NYXSDK_API KNyxImplementation : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxImplementation, KNyxObject)

public:
    // clang-format off
    static constexpr const char* sLanguage         = "ShaderLanguage";
    static constexpr const char* sLanguageVersion  = "ShaderLanguageVersion";
    static constexpr const char* sRenderAPI        = "RenderAPI";
    static constexpr const char* sRenderAPIVersion = "RenderAPIVersion";
    static constexpr const char* sRootBindingName  = "RootBindingName";
    static constexpr const char* sConstants        = "Constants";

    static constexpr const char* sDefaultLanguage         = "MentalRaySL";
    static constexpr const char* sDefaultLanguageVersion  = "";
    static constexpr const char* sDefaultRenderAPI        = "MentalRay";
    static constexpr const char* sDefaultRenderAPIVersion = "";
    static constexpr const char* sDefaultRootBindingName  = "";
    // clang-format on

    KString RenderName; // as its description names it; neither saved nor copied
    KStringProperty Language, LanguageVersion;
    KStringProperty RenderAPI, RenderAPIVersion;
    KStringProperty RootBindingName; // the target name of the root table

    // Each also joins the document of the implementation.
    KNyxBindingTable* AddNewTable(const char* targetName, const char* targetType);
    KNyxBindingOperator* AddNewBindingOperator(const char* targetName, const char* functionName);

    // Null when there is no such table or operator. The first of several is taken.
    int GetTableCount() const;
    KNyxBindingTable* GetTable(int index) const;
    KNyxBindingTable* GetTableByTargetName(const char* name) const;
    KNyxBindingTable* GetTableByTargetType(const char* type) const;
    KNyxBindingTable* GetRootTable() const { return GetTableByTargetName(RootBindingName.Get()); }
    int GetBindingOperatorCount() const;
    KNyxBindingOperator* GetOperatorByTargetName(const char* name) const;

    /// The compound property with a child for each constant.
    KNyxProperty GetConstants() const { return FindProperty(sConstants); }

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    virtual KNyxImplementation& operator=(const KNyxImplementation& other);
    bool ConstructProperties(bool forceSet) override;
};

/// Admits implementations by their interface and language. "*" stands for any; all else must be equal.
class NYXSDK_API KNyxImplementationFilter : public KNyxObjectFilter
{
public:
    static constexpr const char* sCHR_ANY_SHADING_API = "*";
    static constexpr const char* sCHR_ANY_SHADING_API_VERSION = "*";
    static constexpr const char* sCHR_ANY_SHADING_LANGUAGE = "*";
    static constexpr const char* sCHR_ANY_SHADING_LANGUAGE_VERSION = "*";

    explicit KNyxImplementationFilter(const char* shadingAPI = sCHR_ANY_SHADING_API,
                                      const char* shadingAPIVersion = sCHR_ANY_SHADING_API_VERSION,
                                      const char* shadingLanguage = sCHR_ANY_SHADING_LANGUAGE,
                                      const char* shadingLanguageVersion = sCHR_ANY_SHADING_LANGUAGE_VERSION)
        : mShadingAPI(shadingAPI), mShadingAPIVersion(shadingAPIVersion), mShadingLanguage(shadingLanguage),
          mShadingLanguageVersion(shadingLanguageVersion)
    {}

    bool Match(const KNyxObject* object) const override;

    /// Whether the object is a light, a material or a texture.
    static bool IsShadingObject(const KNyxObject* object);
    /// These and environments.
    static KNyxCriteria Criteria();

    KString mShadingAPI;
    KString mShadingAPIVersion;
    KString mShadingLanguage;
    KString mShadingLanguageVersion;
};

/// The implementation of an object, or of what it was made from, for a target: "ImplementationHLSL",
/// "ImplementationCGFX", "ImplementationMentalRay", "ImplementationPreview" or "ImplementationGeneric". An
/// object without one may name a file that describes it in its property of the target's name: then the
/// implementation is made from that and connected into the object. Null when there is none.
NYXSDK_API const KNyxImplementation* GetImplementation(const KNyxObject* object, const char* target);

} // namespace nyxsdk_cm_infra

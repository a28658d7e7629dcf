#pragma once

#include "nyxfilesdk/io/widgets/ui_definition.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

/// Finds the definition of the dialog for an object, or generates one from properties. A generated one ends
/// with the next build or with the builder; its widgets stay with the manager, since trees may show them.
class NYXSDK_API KNyxUIDefinitionBuilder
{
public:
    virtual ~KNyxUIDefinitionBuilder() = default;

    /// Reads the XML file that the object's property of that name ("UIDefinition" for null) names, or takes
    /// the definition that is connected into the object; then asks the objects that it was made from. Without
    /// any, and for documents, generates one.
    void Build(const KNyxObject& object, const char* propertyName = nullptr);
    /// Generates widgets for the property and those below it.
    void Build(const KNyxProperty& property);

    /// False after a build that found none, and when the one that was found has ended.
    bool HasUIDefinition() const { return mFound || mGenerated; }
    /// Only while there is one.
    const KNyxUIDefinition& GetUIDefinition() const { return mFound ? *mFound : *mGenerated; }

protected:
    /// A host's own widget for a property; null leaves it to the property's type.
    virtual KNyxUIWidgetDefinition* SpecificCreateWidgetDefinition(KNyxProperty) { return nullptr; }

private:
    void Import(const KNyxObject& object, const KString& path);
    void SetFound(KNyxUIDefinition* definition);
    void SetGenerated(KNyxUIDefinition* definition);
    void CreateDefinition(KNyxUIObject& parent, KNyxProperty property);
    KNyxUIWidgetDefinition* CreateWidgetDefinition(KNyxProperty property, bool hasChildren);

    KNyxSdkManager* mManager = nullptr;
    KNyxObjectOwner<KNyxUIDefinition> mGenerated;
    KNyxWeakPointer<KNyxUIDefinition> mFound;
};

} // namespace nyxsdk_cm_infra

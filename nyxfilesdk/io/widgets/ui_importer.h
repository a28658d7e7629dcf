#pragma once

#include "nyxfilesdk/io/importer.h"

struct _xmlNode;

namespace nyxsdk_cm_infra
{

class KNyxUIDefinition;

/// Reads the definition of a dialog from XML:
///
///     <hlvui>
///       <PageInfo><Title>Options</Title></PageInfo>
///       <Fields>
///         <Boolean id="Smooth"/>
///         <Float id="Angle" label="Up to"><Dependency on="Smooth" requires="true" else="hidden"/></Float>
///       </Fields>
///     </hlvui>
///
/// The elements below "Fields" are widgets, named by their kinds. The importer's own file and error play no
/// part.
class NYXSDK_API KNyxUIImporter : public KNyxImporter
{
    NYX_OBJECT_CLASS(KNyxUIImporter, KNyxImporter)

public:
    /// A new definition with the name of the file, connected into the object unless that is null. Null on
    /// failure. A file "DecalAppearanceUI" is read into the object itself when that is a definition.
    KNyxUIDefinition* ImportUIDefinitionFromXML(const char* fileName, KNyxObject* object = nullptr);
    /// Always makes a new one; the file only gives it its name.
    KNyxUIDefinition* ImportUIDefinitionFromXML(_xmlNode* node, const char* fileName,
                                                KNyxObject* object = nullptr);

    /// Reads the element "hlvui", which is the node or right below it. False when it has neither "PageInfo"
    /// nor "Fields". A widget of an unknown kind becomes a plain one.
    bool Read(_xmlNode* node, KNyxUIDefinition& definition);
    /// Whether there is such an element, and all its widgets are of known kinds.
    bool ValidateUIDefinition(_xmlNode* node) const;
};

} // namespace nyxsdk_cm_infra

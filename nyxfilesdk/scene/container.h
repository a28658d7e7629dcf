#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

/// Describes containers in a file of its own.
class NYXSDK_API KNyxContainerTemplate : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxContainerTemplate, KNyxObject)

public:
    // An empty text is refused.
    bool SetTemplateName(const char* name);
    /// The object's first name, until it is set.
    const char* GetTemplateName() const { return mTemplateName; }
    bool SetTemplatePath(const char* path);
    const char* GetTemplatePath() const { return mTemplatePath; }

    /// Reads from the file which other templates this one extends. A file that can't be read changes nothing.
    void ParseTemplateFile();
    const KArrayTemplate<KString>& GetExtendTemplateNames() const { return mExtendTemplateNames; }

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KString GetTypeName() const override { return "ContainerTemplate"; }

protected:
    KNyxContainerTemplate(KNyxSdkManager& manager, const char* name);

private:
    KArrayTemplate<KString> mExtendTemplateNames;
    KString mTemplateName;
    KString mTemplatePath;
};

/// Stands for a part of a scene that was made from a template.
class NYXSDK_API KNyxContainer : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxContainer, KNyxObject)

public:
    KStringProperty TemplateName;
    KStringProperty TemplatePath;
    KStringProperty TemplateVersion;
    KStringProperty ViewName;

    /// An object of its own, with the container's name.
    KNyxContainerTemplate* GetContainerTemplate() const;
    /// Finds the property of that name or creates it.
    KNyxProperty CreateProperty(const KString& name, const KNyxDataType& type, const KString& label);

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KString GetTypeName() const override { return "Container"; }

protected:
    KNyxContainer& operator=(const KNyxContainer& other);
    void Construct(const KNyxObject* from) override;
    bool ConstructProperties(bool forceSet) override;

private:
    KNyxWeakPointer<KNyxContainerTemplate> mContainerTemplate;
};

/// An effect on the pictures of a scene.
class NYXSDK_API KNyxSceneEffect : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxSceneEffect, KNyxObject)

public:
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KString GetTypeName() const override { return "SceneEffect"; }

protected:
    KNyxSceneEffect& operator=(const KNyxSceneEffect& other);
};

} // namespace nyxsdk_cm_infra

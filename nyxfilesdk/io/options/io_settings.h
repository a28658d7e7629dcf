#pragma once

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/object.h"

#include <initializer_list>
#include <map>
#include <vector>

struct _xmlNode;

namespace nyxsdk_cm_infra
{

class EasyXmlWriter;

/// The languages that the labels of options come in.
enum NYXUILANGUAGE : int { eENU, eDEU, eFRA, eJPN, eKOR, eCHS, eUILanguageCount };

/// What the settings keep beside an option.
struct PropInfo
{
    KString mLabels[eUILanguageCount]; // by NYXUILANGUAGE
};

/// The options of import and export, a tree of properties. An option is named by its path, such as
/// "Import|AdvOptGrp|FileFormat|Nyx|Password". All managers share one tree, which lives as long as there is a
/// manager; a host may make others.
///
/// The library heeds the options of its formats: those below Import|AdvOptGrp|FileFormat| Nyx, Obj and
/// Pelmo_vts, Import|AdvOptGrp|Dxf, Export|AdvOptGrp| Nyx, Collada and Dxf, and Export|AdvOptGrp|FileFormat|
/// Obj and Pelmo_vts. Of the options that all formats share it heeds Export|IncludeGrp|EmbedTexture alone, in
/// native files but for texts of versions 6 and 5. The others, such as Import|IncludeGrp|Camera, are for
/// dialogs and formats of hosts. The form and the version of a native file come from the exporter's format,
/// not from AsciiNyx and kExportFileVersion.
class NYXSDK_API KNyxIOSettings : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxIOSettings, KNyxObject)

public:
    // The tree that all share. It is kept by its first manager and handed on when that one ends.

    /// Makes it, without options, unless it exists.
    static void AllocateIOSettings(KNyxSdkManager& manager);
    static bool IsIOSettingsAllocated();
    /// Only while it exists, so once the program has made its manager.
    static KNyxIOSettings& IOSettingsRef();
    static void FreeIOSettings();

    // Building a tree. A child of that name is used as it is, but for its flags and labels.

    KNyxProperty AddPropertyGroup(const char* name, const KNyxDataType& type = DTString,
                                  const char* label = "");
    KNyxProperty AddPropertyGroup(const KNyxProperty& parent, const char* name,
                                  const KNyxDataType& type = DTString, const char* label = "",
                                  bool visible = true, bool savable = true, bool enabled = true);
    /// The value may be null.
    KNyxProperty AddProperty(const KNyxProperty& parent, const char* name, const KNyxDataType& type,
                             const char* label, const void* value, ENyxType valueType, bool visible = true,
                             bool savable = true, bool enabled = true);
    /// Each limit may be null.
    KNyxProperty AddPropertyMinMax(const KNyxProperty& parent, const char* name, const KNyxDataType& type,
                                   const char* label, const void* value, const double* minimum,
                                   const double* maximum, ENyxType valueType, bool visible = true,
                                   bool savable = true, bool enabled = true);

    /// Invalid for an unknown path. "IOSRoot" names the root, and may also stand in front of a path.
    KNyxProperty GetProperty(const char* path) const;
    KNyxProperty GetProperty(const KNyxProperty& parent, const char* path) const
    {
        return parent.FindHierarchical(path);
    }

    // Reading an option. Without such an option, or when its value does not convert, the default is returned;
    // only times and texts that do not convert are 0 and empty.

    bool GetBoolProp(const char* path, bool defaultValue) const;
    int GetIntProp(const char* path, int defaultValue) const;
    double GetDoubleProp(const char* path, double defaultValue) const;
    KTime GetKTimeProp(const char* path, KTime defaultValue) const;
    KString GetStringProp(const char* path, const KString& defaultValue) const;
    /// The index of the selected item.
    int GetEnumProp(const char* path, int defaultValue) const;
    /// The text of the selected item; empty when there is no item of that index.
    KString GetEnumProp(const char* path, const KString& defaultValue) const;

    // Writing an option. An unknown path does nothing.

    void SetBoolProp(const char* path, bool value);
    void SetIntProp(const char* path, int value);
    void SetDoubleProp(const char* path, double value);
    void SetKTimeProp(const char* path, KTime value);
    void SetStringProp(const char* path, const KString& value);
    void SetEnumProp(const char* path, int index);
    /// Selects the first item of that text, whatever its case.
    void SetEnumProp(const char* path, const KString& value);

    // The items of an enumeration.

    /// The first item of exactly that text, -1 for none.
    int GetEnumIndex(const char* path, const KString& value) const;
    int GetEnumIndex(const KNyxProperty& property, const KString& value, bool ignoreCase = false) const;
    /// Ignores case.
    bool IsEnumExist(const KNyxProperty& property, const KString& value) const;
    /// Removes the first item of that text, whatever its case. With item 0, the selection goes back to 0.
    void RemoveEnumPropValue(const char* path, const KString& value);
    void EmptyEnumProp(const char* path);

    // How options are shown.

    /// False for an unknown path.
    bool SetFlag(const char* path, eNyxPropertyFlags flag, bool value);
    void SetPropVisible(KNyxProperty& property, bool recursive, bool visible);
    /// Null for a property that these settings did not make.
    PropInfo* GetPropInfo(const KNyxProperty& property);
    /// The label in the language of these settings or, without one, in English.
    KString GetLanguageLabel(const KNyxProperty& property);
    /// Sets the English label.
    void SetLanguageLabel(KNyxProperty& property, const KString& label);
    NYXUILANGUAGE GetUILanguage() const { return mUILanguage; }
    void SetUILanguage(NYXUILANGUAGE language) { mUILanguage = language; }

    // Saving and loading, as XML. Only options that exist are loaded, each with its value, limits, items,
    // flags and English label. False when there is nothing to write or to read.

    virtual void Clear() {}
    virtual bool ReadXMLFile(const KString& filePath);
    virtual bool WriteXMLFile(const KString& filePath);
    bool WriteXmlPropToFile(const KString& filePath, const KString& propertyPath);
    // In a folder below the user's documents.
    bool WriteXmlPropToMyDocument(const KString& subPath, const KString& fileName,
                                  const KString& propertyPath);
    bool ReadXmlPropFromMyDocument(const KString& subPath, const KString& fileName);
    // As one text in the user's registry, at most 10 MiB.
    bool WriteXmlPropToRegistry(const KString& keyName, const KString& valueName, const KString& propertyPath,
                                const KString& registryPath);
    bool ReadXmlPropFromRegistry(const KString& keyName, const KString& valueName,
                                 const KString& registryPath);

    static KString GetUserMyDocumentDir();
    /// The language of a host that left its mark below that key of the machine's registry.
    static NYXUILANGUAGE Get_Pelmo_Runtime_Language(const KString& registryLocation);

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    KNyxIOSettings& operator=(const KNyxIOSettings& other);
    void Construct(const KNyxObject* from) override;

private:
    void AddPropInfo(const KNyxProperty& property);
    void CopyOptions(const KNyxProperty& parent, const KNyxIOSettings& other,
                     const KNyxProperty& otherParent);
    void WriteOption(EasyXmlWriter& writer, const KNyxProperty& property);
    void ReadOptions(_xmlNode* element, const KNyxProperty& parent);
    void ReadLabel(_xmlNode* element, const KNyxProperty& property);
    KNyxProperty FindOption(_xmlNode* root) const;
    template <class T>
    T GetValue(const char* path, const T& defaultValue, const T& unreadable, ENyxType type) const;

    std::map<int, PropInfo> mPropInfos; // by the properties' ids
    NYXUILANGUAGE mUILanguage = eENU;
};

/// Turns switches of the shared tree on or off for as long as it lives.
class NYXSDK_API ScopedIOSettings
{
public:
    /// The prefix stands in front of each path.
    ScopedIOSettings(std::initializer_list<const char*> paths, bool value, const KString& prefix = "");
    ScopedIOSettings(const ScopedIOSettings&) = delete;
    ScopedIOSettings& operator=(const ScopedIOSettings&) = delete;
    ~ScopedIOSettings();

private:
    std::vector<std::pair<KString, bool>> mFormerValues;
};

} // namespace nyxsdk_cm_infra

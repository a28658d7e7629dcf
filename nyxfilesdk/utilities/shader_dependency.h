#pragma once

#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/utilities/processor.h"

#include <map>
#include <vector>

namespace nyxsdk_cm_infra
{

struct KNyxIncludeRecord
{
    KString mDirective; // as it stands in the file, from "#" to the end of the name
    KString mPath;      // of the file that it names
};

/// Copies the shaders that binding tables name into one folder, with all that they include. The copies
/// include each other, and "DescAbsoluteURL" of the table lists them all.
class NYXSDK_API KNyxProcessorShaderDependency : public KNyxProcessor
{
    NYX_OBJECT_CLASS(KNyxProcessorShaderDependency, KNyxProcessor)

public:
    /// What the paths of the copies begin with. When it is empty, a temporary folder is made.
    KNyxTypedProperty<KString> RootProcessPath;
    /// The copies end with the processor, and so does a folder that it made.
    KNyxTypedProperty<bool> CleanupOnDestroy;
    KNyxTypedProperty<KString> AdditionalIncludePaths; // changes nothing

    /// Copies the settings.
    KNyxProcessorShaderDependency& operator=(const KNyxProcessorShaderDependency& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
    void Destruct(bool recursive, bool dependents) override;
    bool internal_ProcessObject(KNyxObject* object) override;

    /// Passes over includes that don't resolve. False for a file that can't be read or is too large.
    virtual bool CollectIncludes(const KString& path, std::vector<KNyxIncludeRecord>& records,
                                 KNyxXRefManager& manager);
    virtual bool RewriteIncludes(const KString& source, const KString& copy,
                                 const std::vector<KNyxIncludeRecord>& records);

private:
    struct KCopy
    {
        KString mPath;
        int mNumber; // in the order of their making
    };

    bool MakeFolder();
    bool ProcessShaderFile(const KString& path);
    KString CopyToFreeName(const KString& path);

    std::map<KString, KCopy> mFileMap; // of one table, by the sources
    KNyxXRefManager mXRefManager;      // has the folder of each file on the way to the current one
    std::vector<KString> mOwnFiles;
    std::vector<KString> mOwnFolders;
};

} // namespace nyxsdk_cm_infra

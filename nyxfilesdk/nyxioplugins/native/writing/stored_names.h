#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/nyxioplugins/native/records/layout.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KDocumentContent;
class KNyxObject;
class kNyxClassId;

inline constexpr const char* kStoredRootName = "Model::Scene";

/// Before version 7 files know their objects by name: the prefix of the class, the documents that the object
/// lies in, its own name and, where needed, a mark: "Model::props::lamp_ncl1_2". No two of them differ in the
/// prefix alone. The marks are in the file only; no object is renamed.
class KStoredNames
{
public:
    /// In version 5 no name is empty: it would end a list.
    explicit KStoredNames(const KDocumentContent& content, ELayout layout = eVersion6);

    /// Empty for null and for an object that the file does not hold.
    const KString& Get(const KNyxObject* object) const
    {
        const auto name = mByObject.find(object);
        return name != mByObject.end() ? name->second : mNone;
    }

private:
    std::unordered_map<const KNyxObject*, KString> mByObject;
    KString mNone;
};

/// Whether it is an attribute or deformer without a name. Files before version 7 name it after its node.
bool IsNamedAfterNode(const KNyxObject& object);
/// The object's own name: without the prefix and the marks, which depend on the class.
KString DecodeStoredName(const char* storedName, const kNyxClassId& classId);
/// The name as the heads of records have it. Readers drop all up to its first "::".
KString WithClassPrefix(const KNyxObject& object, const KString& name);

} // namespace nyxsdk_cm_infra

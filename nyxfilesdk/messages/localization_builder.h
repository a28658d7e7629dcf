#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <memory>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

class KNyxLocalization;
class KNyxObject;
class KNyxPlugin;
class KNyxProperty;
class KNyxSdkManager;

/// Collects the texts that users see of objects, for translators: names, labels, tool tips, keywords and so
/// on. Each object is read once in the life of the builder. Translations that the table has already stay.
class NYXSDK_API KNyxLocalizationBuilder
{
public:
    /// Takes over the table. Null stands for a new one in English.
    explicit KNyxLocalizationBuilder(KNyxSdkManager& manager, KNyxLocalization* table = nullptr);
    ~KNyxLocalizationBuilder();
    KNyxLocalizationBuilder(const KNyxLocalizationBuilder&) = delete;
    KNyxLocalizationBuilder& operator=(const KNyxLocalizationBuilder&) = delete;

    // Each reads the object and all that is connected into it, near and far. A document in there leaves out
    // what it shares with others. All return true.

    bool buildLocalization(const KNyxObject& object);
    /// Reads the plug-in's settings.
    bool buildLocalization(const KNyxPlugin& plugin);
    /// Leaves out the property's own object unless the property is its root.
    bool buildLocalization(const KNyxProperty& property);

    /// Writes the table as an XLIFF file.
    bool writeLocalization(const char* fileName) const;

private:
    void Read(KNyxObject* object, bool isRoot);
    void AddObject(const KNyxObject& object);
    void AddName(const KNyxObject& object);
    /// The suffix goes with the id: without one, each text is its own id.
    void AddText(const KString& source, const KString& id = KString(), const char* suffix = "");

    std::unique_ptr<KNyxLocalization> mTable;
    std::unordered_set<unsigned long long> mKnownObjects; // by their unique ids
};

} // namespace nyxsdk_cm_infra

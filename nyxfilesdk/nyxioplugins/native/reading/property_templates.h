#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

/// What a file says that new objects of a class begin with, where it differs from the class of this library.
class KPropertyTemplates
{
public:
    /// The open block holds the properties.
    void Read(KRecordReader& in, const KString& className);
    /// Gives the object the templates' values and flags for all that it does not set itself.
    void ApplyTo(KNyxObject& object) const;

private:
    struct KTemplate
    {
        KNyxObjectOwner<KNyxObject> object;
        std::vector<KNyxProperty> properties; // with a value or a flag of their own
    };
    std::unordered_map<const KNyxClassIdInfo*, KTemplate> mTemplates;
};

} // namespace nyxsdk_cm_infra

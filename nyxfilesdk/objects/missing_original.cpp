#include "nyxfilesdk/objects/missing_original.h"

#include "nyxfilesdk/objects/object_internal.h"

#include <algorithm>
#include <string_view>

namespace nyxsdk_cm_infra
{

KString JoinNames(std::span<const KString> names)
{
    KString path;
    for (const KString& name : names) {
        if (!path.IsEmpty())
            path += "::";
        path += name;
    }
    return path;
}

const KMissingOriginal* FindMissingOriginal(const KNyxObject& object)
{
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mExtras;
    return extras ? extras->mMissing.get() : nullptr;
}

void LetStandFor(KNyxObject& object, KMissingOriginal missing)
{
    auto& internal = KNyxObjectInternal::Of(object);
    internal.mIsOfMissing = !missing.hasValues;
    internal.MakeExtras().mMissing = std::make_shared<const KMissingOriginal>(std::move(missing));
}

bool InheritsFromMissing(const KNyxObject& object)
{
    return KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mIsOfMissing && object.GetReferenceTo();
}

void KeepRecord(KNyxObject& object, const char* name)
{
    KNyxObjectInternal::Of(object).MakeExtras().mKeptRecords.push_back(name);
}

bool IsRecordKept(const KNyxObject& object, const char* name)
{
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mExtras;
    return extras &&
           std::ranges::find(extras->mKeptRecords, std::string_view(name)) != extras->mKeptRecords.end();
}

} // namespace nyxsdk_cm_infra

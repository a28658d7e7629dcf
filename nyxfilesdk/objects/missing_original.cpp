#include "nyxfilesdk/objects/missing_original.h"

#include "nyxfilesdk/objects/object_internal.h"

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
    KNyxObjectInternal::Of(object).MakeExtras().mMissing =
        std::make_shared<const KMissingOriginal>(std::move(missing));
}

} // namespace nyxsdk_cm_infra

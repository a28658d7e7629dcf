#include "nyxfilesdk/base/text/name.h"

namespace nyxsdk_cm_infra
{

KName& KName::operator=(const KName& other)
{
    mInitialName = other.mInitialName;
    if (mCurrentName || other.mCurrentName)
        SetCurrentName(other.GetCurrentName());
    return *this;
}

void KName::SetInitialName(const char* name)
{
    mInitialName = name;
    if (mCurrentName)
        *mCurrentName = mInitialName; // the name may belong to this object
}

void KName::SetCurrentName(const char* name)
{
    if (mCurrentName)
        *mCurrentName = name;
    else if (mInitialName != name)
        mCurrentName = std::make_unique<KString>(name);
}

KArrayTemplate<KString*> KName::GetNameSpaceArray(char separator) const
{
    KArrayTemplate<KString*> parts;
    std::string_view rest = mNameSpace;
    if (rest.empty())
        return parts;
    for (size_t mark; (mark = rest.rfind(separator)) != rest.npos; rest = rest.substr(0, mark))
        parts.Add(new KString(rest.substr(mark + 1)));
    parts.Add(new KString(rest));
    return parts;
}

bool KNumberRenamingStrategy::Rename(KName& name)
{
    auto [record, isNew] = mRepetitions.try_emplace(name.GetCurrentName(), 0);
    if (!isNew)
        name.SetCurrentName(record->first + ++record->second);
    return !isNew;
}

} // namespace nyxsdk_cm_infra

/*
 * Keeps an object's first name apart from its present one, and numbers names that repeat. While no
 * current name is stored, the initial one answers for it, so setting the initial name has to come
 * before the current one.
 */
#include "nyxfilesdk/base/text/name.h"

namespace nyxsdk_cm_infra
{

KName& KName::operator=(const KName& other)
{
    if (this == &other)
        return *this;
    SetInitialName(other.GetInitialName());
    if (other.mCurrentName.IsSet())
        mCurrentName.Set(other.GetCurrentName());
    return *this;
}

void KName::SetInitialName(const char* name)
{
    mInitialName.Set(name);
    mCurrentName.Set(nullptr); // only now: the name may be this one
}

void KName::SetCurrentName(const char* name)
{
    // A null name is stored as an empty text, because Set(nullptr) would bring the initial name
    // back.
    if (mCurrentName.IsSet() || KString::ViewOf(name) != GetInitialName())
        mCurrentName.Set(name ? name : "");
}

KArrayTemplate<KString*> KName::GetNameSpaceArray(char separator) const
{
    KArrayTemplate<KString*> parts;
    std::string_view rest = GetNameSpace();
    if (rest.empty())
        return parts;
    // Cuts from the end: "a:b:c" gives "c", "b", "a".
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

#include "nyxfilesdk/nyxioplugins/vts/vts_renaming.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

bool KRenamingStrategyVTS::RenameWithLimit(KString* name, int limit)
{
    if (!name)
        return false;
    constexpr size_t kRoomForNumbers = 3;
    const size_t longest = size_t(std::max(limit, 0));
    std::string_view text = name->View();
    if (const size_t end = text.find("::"); end != text.npos)
        text.remove_prefix(end + 2);
    const auto cut = [&](size_t room) { return KString(text.substr(0, longest - std::min(room, longest))); };
    if (text.size() > longest && mLastNumbers.contains(cut(0)))
        text = text.substr(0, longest - std::min(kRoomForNumbers, longest));

    KString result = cut(0);
    const auto [place, isNew] = mLastNumbers.try_emplace(result);
    if (!isNew) {
        int& number = place->second;
        do {
            const KString digits(++number);
            result = cut(digits.GetLen()) + digits;
        } while (!mLastNumbers.try_emplace(result).second);
    }
    *name = result;
    return !isNew;
}

bool KRenamingStrategyVTS::Rename(KName& name)
{
    KString text = name.GetCurrentName();
    const bool isNumbered = RenameWithLimit(&text, kNodeLimit);
    name.SetCurrentName(text);
    return isNumbered;
}

} // namespace nyxsdk_cm_infra

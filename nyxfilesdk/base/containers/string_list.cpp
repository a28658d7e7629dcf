#include "nyxfilesdk/base/containers/string_list.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace nyxsdk_cm_infra
{
namespace
{

/// The item that compares equal to the text; null when the sorted list has none.
template <class Item, class Compare>
Item** Search(const KArrayTemplate<Item*>& list, const char* text, Compare compare)
{
    KString key(text);
    Item** found =
        std::lower_bound(list.begin(), list.end(), key, [&](const Item* item, const KString& text) {
            return compare(item->mString, text) < 0;
        });
    return found != list.end() && compare((*found)->mString, key) == 0 ? found : nullptr;
}

} // namespace

template <class Item>
KStringListTemplate<Item>& KStringListTemplate<Item>::operator=(const KStringListTemplate& other)
{
    CopyFrom(&other);
    return *this;
}

template <class Item>
bool KStringListTemplate<Item>::SetStringAt(int index, const char* text)
{
    if (index < 0 || index >= GetCount())
        return false;
    mList[index]->mString = text;
    return true;
}

template <class Item>
int KStringListTemplate<Item>::InsertAt(int index, const char* text, uint64_t reference)
{
    auto item = std::make_unique<Item>(text, reference);
    index = mList.InsertAt(index, item.get());
    if (index >= 0)
        item.release();
    return index;
}

template <class Item>
void KStringListTemplate<Item>::RemoveAt(int index)
{
    delete mList.RemoveAt(index);
}

template <class Item>
void KStringListTemplate<Item>::GetText(KString& text) const
{
    for (int i = 0; i < GetCount(); ++i) {
        if (i > 0)
            text += '~';
        text += mList[i]->mString;
    }
}

template <class Item>
int KStringListTemplate<Item>::SetText(const char* text)
{
    KString copy(text); // the text may belong to an item
    Clear();
    int index = 0;
    char* piece = copy.Buffer();
    while (char* end = std::strchr(piece, '~')) {
        *end = 0;
        index = Add(piece);
        piece = end + 1;
    }
    return *piece ? Add(piece) : index;
}

template <class Item>
void KStringListTemplate<Item>::CopyFrom(const KStringListTemplate* other)
{
    if (this == other)
        return;
    Clear();
    for (int i = 0; i < other->GetCount(); ++i)
        Add(other->mList[i]->mString, other->GetReferenceAt(i));
}

template <class Item>
char* KStringListTemplate<Item>::GetStringAt(int index) const
{
    if (index < 0 || index >= GetCount())
        return nullptr;
    const KString& text = mList[index]->mString; // as constant, an empty text stays without memory
    return const_cast<char*>(text.Buffer());
}

template <class Item>
int KStringListTemplate<Item>::FindIndex(const char* text) const
{
    std::string_view view = KString::ViewOf(text);
    Item** found =
        std::find_if(mList.begin(), mList.end(), [=](Item* item) { return item->mString == view; });
    return found == mList.end() ? -1 : int(found - mList.begin());
}

template <class Item>
int KStringListTemplate<Item>::FindIndex(uint64_t reference) const
{
    Item** found =
        std::find_if(mList.begin(), mList.end(), [=](Item* item) { return item->mReference == reference; });
    return found == mList.end() ? -1 : int(found - mList.begin());
}

template <class Item>
uint64_t KStringListTemplate<Item>::FindReference(const char* text) const
{
    int index = FindIndex(text);
    return index < 0 ? 0 : GetReferenceAt(index);
}

template <class Item>
bool KStringListTemplate<Item>::RemoveFound(int index)
{
    if (index >= 0)
        RemoveAt(index);
    return index >= 0;
}

template <class Item>
void KStringListTemplate<Item>::Sort()
{
    std::sort(mList.begin(), mList.end(),
              [](const Item* a, const Item* b) { return a->mString.CompareNoCase(b->mString) < 0; });
}

template <class Item>
Item** KStringListTemplate<Item>::FindEqual(const char* text) const
{
    return Search(mList, text, [](const KString& a, const KString& b) { return a.CompareNoCase(b); });
}

template <class Item>
Item** KStringListTemplate<Item>::FindCaseSensitive(const char* text) const
{
    return Search(mList, text, [](const KString& a, const KString& b) { return std::strcmp(a, b); });
}

template class KStringListTemplate<KStringListItem>;

} // namespace nyxsdk_cm_infra

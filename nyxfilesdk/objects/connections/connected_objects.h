#pragma once

#include "nyxfilesdk/objects/object.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

/// The objects of class T that are connected into this one, as a list that lasts while connections change.
template <class T>
std::vector<T*> GetConnected(const KNyxObject& object)
{
    std::vector<T*> sources(size_t(object.GetSrcObjectCount<T>()));
    for (size_t i = 0; i < sources.size(); ++i)
        sources[i] = object.GetSrcObject<T>(int(i));
    return sources;
}

/// Puts the given objects before all others of class T that are connected into this one, and connects those
/// that are not connected yet. Only these come into its document, and nobody hears of the new places of the
/// others. Returns whether anything had to change.
template <class T, class Objects>
bool ConnectFirst(KNyxObject& object, const Objects& first)
{
    std::vector<T*> current = GetConnected<T>(object);
    if (std::ranges::mismatch(first, current).in1 == first.end())
        return false;
    const size_t formerCount = current.size();
    const std::unordered_set<T*> connected(current.begin(), current.end());
    std::vector<T*> wanted;
    std::unordered_set<T*> added = {nullptr};
    auto add = [&](T* source) {
        if (added.insert(source).second && (connected.contains(source) || object.ConnectSrcObject(source)))
            wanted.push_back(source);
    };
    std::ranges::for_each(first, add);
    std::ranges::for_each(current, add);

    current = GetConnected<T>(object);
    const size_t kept = size_t(std::ranges::mismatch(current, wanted).in1 - current.begin());
    KNyxPropertyHandle end = object.GetPropertyHandle();
    for (size_t i = kept; i < current.size(); ++i)
        end.DisconnectSrc(current[i]->GetPropertyHandle());
    for (size_t i = kept; i < current.size(); ++i)
        end.ConnectSrc(wanted[i]->GetPropertyHandle(), 0);
    return kept < current.size() || formerCount < current.size();
}

/// Calls the function with each object that is connected into this one or into one of its properties.
template <class Function>
void ForEachSourceObject(const KNyxObject& object, Function function, bool onlyIntoProperties = false)
{
    KNyxPropertyPage* page = object.GetPropertyHandle().GetPage();
    for (int id = onlyIntoProperties ? page->GetNextConnected(0) : 0; id != -1;
         id = page->GetNextConnected(id)) {
        const KNyxProperty property(KNyxPropertyHandle(page, id));
        for (int i = 0, count = property.GetSrcCount(); i < count; ++i) {
            const KNyxProperty source = property.GetSrc(i);
            if (source.IsRoot() && source.GetNyxObject())
                function(*source.GetNyxObject());
        }
    }
}

/// Whether the two are the same object, or the lower one is connected into the upper one, directly or through
/// other objects of the class.
bool IsSameOrAbove(const KNyxObject& upper, const KNyxObject& lower, const kNyxClassId& classId);

} // namespace nyxsdk_cm_infra

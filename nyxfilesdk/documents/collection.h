#pragma once

#include "nyxfilesdk/objects/object.h"

#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

/// An object that groups others. Its members are the objects that are connected into it, in the order of
/// their connections. They may have other collections and outlive this one.
class NYXSDK_API KNyxCollection : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxCollection, KNyxObject)

public:
    void AddMember(KNyxObject* member) { ConnectSrcObject(member); }
    void RemoveMember(KNyxObject* member) { DisconnectSrcObject(member); }
    int GetMemberCount(const KNyxCriteria& criteria = {}) const { return GetSrcObjectCount(criteria); }
    // Null when the index is out of range.
    KNyxObject* GetMember(int index) const { return GetSrcObject(index); }
    KNyxObject* GetMember(const KNyxCriteria& criteria, int index) const
    {
        return GetSrcObject(criteria, index);
    }

    /// Calls the function with each member and, after those members that are of class T, with what they hold.
    /// Each of these is entered once.
    template <class T, class Function>
    void ForEachHeld(Function function) const;

    /// Copies and instances have no members.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

    virtual void Clear() {}
    virtual bool IsMember(KNyxObject* object) const { return IsConnectedSrcObject(object); }

    // A member that is selected is so in all its collections.
    using KNyxObject::GetSelected;
    using KNyxObject::SetSelected;
    virtual void SetSelectedAll(bool selected);
    virtual void SetSelected(KNyxObject* object, bool selected);
    virtual bool GetSelected(KNyxObject* object);

protected:
    /// Calls the function with each member of class T.
    template <class T, class Function>
    void ForEachMember(Function function) const
    {
        for (int i = 0; T* member = GetSrcObject<T>(i); ++i)
            function(*member);
    }
};

template <class T, class Function>
void KNyxCollection::ForEachHeld(Function function) const
{
    struct KPlace
    {
        const KNyxCollection* collection;
        int nextMember;
    };
    std::vector<KPlace> places{{this, 0}};
    std::unordered_set<const KNyxCollection*> entered{this};
    while (!places.empty()) {
        KPlace& place = places.back();
        KNyxObject* member = place.collection->GetMember(place.nextMember++);
        if (!member) {
            places.pop_back();
            continue;
        }
        function(*member);
        const auto* inner = KNyxCast<T>(member);
        if (inner && entered.insert(inner).second)
            places.push_back({inner, 0});
    }
}

} // namespace nyxsdk_cm_infra

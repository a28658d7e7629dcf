#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/base/containers/name_places.h"
#include "nyxfilesdk/documents/document.h"

#include <unordered_set>

// The takes of a document: each member that can be animated has its own ones, which are kept in step by name.

namespace nyxsdk_cm_infra
{
namespace
{

/// Calls the function with each member that has takes, also after a failure. False when any call failed.
template <class Change>
bool ChangeTakes(KNyxDocument& document, const char* takeName, const char* message, Change change)
{
    bool isDone = true;
    for (int i = 0; auto* container = document.GetSrcObject<KNyxTakeNodeContainer>(i); ++i)
        isDone = change(*container) && isDone;
    if (!isDone)
        document.GetError().SetLastError(KNyxDocument::eTakeError, KString(message) + takeName);
    return isDone;
}

/// Whether any other member than that one has such a take.
bool HasTake(const KNyxDocument& document, const KString& name, const KNyxTakeNodeContainer* except = nullptr)
{
    // Many newcomers each ask for the take that the one before brought: it is the last member.
    for (int i = document.GetSrcObjectCount<KNyxTakeNodeContainer>() - 1; i >= 0; --i) {
        const auto* member = document.GetSrcObject<KNyxTakeNodeContainer>(i);
        // To ask a member that has only a new take would make that.
        if (member != except && (member->HasOnlyNewTake() ? name == member->GetTakeNodeName(0)
                                                          : member->FindTakeNode(name) != nullptr))
            return true;
    }
    return false;
}

} // namespace

void BringTakeInfos(const KNyxTakeNodeContainer& object, const KNyxDocument& former, KNyxDocument& document)
{
    for (int i = 1; i < object.GetTakeNodeCount(); ++i) {
        const KString name = object.GetTakeNodeName(i);
        const KNyxTakeInfo* known = former.GetTakeInfo(name);
        if (known && !document.GetTakeInfo(name) && !document.FindSrcObject(KNyxAnimStack::ClassId, name) &&
            !HasTake(document, name, &object)) {
            document.SetTakeInfo(*known);
            continue;
        }
        KTime start = KTIME_PLUS_INFINITY, stop = KTIME_MINUS_INFINITY;
        if (!object.GetTakeNode(i)->GetAnimationInterval(start, stop))
            continue;
        const auto* stack = KNyxCast<KNyxAnimStack>(former.FindSrcObject(KNyxAnimStack::ClassId, name));
        KNyxTakeInfo joining = stack ? DescribeStack(*stack, former) : known ? *known : KNyxTakeInfo();
        joining.mName = name;
        for (KTimeSpan* span : {&joining.mLocalTimeSpan, &joining.mReferenceTimeSpan})
            *span = *span == KTimeSpan() ? KTimeSpan(start, stop) : *span;
        LengthenClip(document, joining);
    }
}

std::vector<KNyxTakeInfo> ListTakeInfos(const KNyxDocument& document)
{
    std::vector<KNyxTakeInfo> infos;
    KArrayTemplate<KString*> names;
    document.FillTakeNameArray(names);
    for (const KString* name : names) {
        const KNyxTakeInfo* info = document.GetTakeInfo(*name);
        if (*name == "Default" || (info && !info->mSelect))
            continue;
        infos.push_back(info ? *info : KNyxTakeInfo());
        infos.back().mName = *name;
    }
    names.DeleteAndClear();
    return infos;
}

void Lengthen(KTimeSpan& span, const KTimeSpan& joining)
{
    if (span == KTimeSpan())
        span = joining;
    else if (joining != KTimeSpan())
        span = {std::min(span.GetStart(), joining.GetStart()), std::max(span.GetStop(), joining.GetStop())};
}

KNyxTakeInfo DescribeStack(const KNyxAnimStack& stack)
{
    KNyxTakeInfo info;
    info.mName = info.mImportName = stack.GetName();
    info.mDescription = stack.Description.Get();
    info.mLocalTimeSpan = stack.GetLocalTimeSpan();
    info.mReferenceTimeSpan = stack.GetReferenceTimeSpan();
    info.SetTakeThumbnail(stack.GetTakeThumbnail());
    return info;
}

KNyxTakeInfo DescribeStack(const KNyxAnimStack& stack, const KNyxDocument& document)
{
    const KNyxTakeInfo own = DescribeStack(stack);
    const KNyxTakeInfo* take = document.GetTakeInfo(stack.GetName());
    KNyxTakeInfo info = take ? *take : own;
    for (auto span : {&KNyxTakeInfo::mLocalTimeSpan, &KNyxTakeInfo::mReferenceTimeSpan})
        info.*span = info.*span == KTimeSpan() ? own.*span : info.*span;
    if (info.mDescription.IsEmpty())
        info.mDescription = own.mDescription;
    if (!info.GetTakeThumbnail())
        info.SetTakeThumbnail(own.GetTakeThumbnail());
    return info;
}

void SetDescription(KNyxAnimStack& stack, const KNyxTakeInfo& info)
{
    if (stack.Description.Get() != info.mDescription)
        stack.Description.Set(info.mDescription);
    // SetLocalTimeSpan would also set the length of the take.
    if (stack.GetLocalTimeSpan() != info.mLocalTimeSpan) {
        stack.LocalStart.Set(info.mLocalTimeSpan.GetStart());
        stack.LocalStop.Set(info.mLocalTimeSpan.GetStop());
    }
    if (stack.GetReferenceTimeSpan() != info.mReferenceTimeSpan) {
        stack.ReferenceStart.Set(info.mReferenceTimeSpan.GetStart());
        stack.ReferenceStop.Set(info.mReferenceTimeSpan.GetStop());
    }
    stack.SetTakeThumbnail(info.GetTakeThumbnail());
}

void KDescribedStacks::Describe(KNyxAnimStack& stack, const KNyxTakeInfo& info)
{
    mFormer.emplace_back(&stack, DescribeStack(stack));
    SetDescription(stack, info);
}

KDescribedStacks::~KDescribedStacks()
{
    for (const auto& [stack, former] : mFormer) {
        if (stack) // unless a host has ended it
            SetDescription(*stack, former);
    }
}

void LengthenClip(KNyxDocument& document, const KNyxTakeInfo& joining)
{
    auto lengthen = [&](KNyxTakeInfo& clip) {
        for (auto span : {&KNyxTakeInfo::mLocalTimeSpan, &KNyxTakeInfo::mReferenceTimeSpan}) {
            if (clip.*span != KTimeSpan())
                Lengthen(clip.*span, joining.*span);
        }
    };
    if (KNyxTakeInfo* take = document.GetTakeInfo(joining.mName))
        lengthen(*take);
    if (auto* stack =
            KNyxCast<KNyxAnimStack>(document.FindSrcObject(KNyxAnimStack::ClassId, joining.mName))) {
        KNyxTakeInfo info = DescribeStack(*stack);
        lengthen(info);
        SetDescription(*stack, info);
    }
}

bool KNyxDocument::CreateTake(const char* name)
{
    const bool isNew = ChangeTakes(
        *this, name, "At least one node, texture or material already has a take called ",
        [&](KNyxTakeNodeContainer& container) { return container.CreateTakeNode(name) != nullptr; });
    if (const auto* stack = KNyxCast<KNyxAnimStack>(FindSrcObject(KNyxAnimStack::ClassId, name)))
        TakeOverMotion(*stack);
    return isNew;
}

bool KNyxDocument::RemoveTake(const char* name)
{
    const KString take = name; // the text may be a take's own, and end with it
    auto* stack = KNyxCast<KNyxAnimStack>(FindSrcObject(KNyxAnimStack::ClassId, take));
    if (stack && take != "Default") // which can't be removed
        DestroyWithMotion(*stack);
    return ChangeTakes(*this, take, "Not all nodes, textures, materials and shaders have a take called ",
                       [&](KNyxTakeNodeContainer& container) { return container.RemoveTakeNode(take); });
}

bool KNyxDocument::SetCurrentTake(const char* name)
{
    mCurrentTakeName = name;
    return ChangeTakes(
        *this, mCurrentTakeName, "Not all nodes have a take node called ",
        [&](KNyxTakeNodeContainer& container) { return container.SetCurrentTakeNode(mCurrentTakeName); });
}

void KNyxDocument::FillTakeNameArray(KArrayTemplate<KString*>& names) const
{
    names.DeleteAndClear();
    std::unordered_set<std::string_view> known;
    for (int i = 0; const auto* member = GetSrcObject<KNyxTakeNodeContainer>(i); ++i) {
        for (int take = 0, count = member->GetTakeNodeCount(); take < count; ++take) {
            const std::string_view name = member->GetTakeNodeName(take);
            // Most members have the same takes in the same order.
            const bool isKnown = take < names.GetCount() && *names[take] == name;
            if (!isKnown && known.insert(name).second)
                names.Add(new KString(name));
        }
    }
}

bool KNyxDocument::FindTakeName(const KString& name) const { return HasTake(*this, name); }

KNyxTakeInfo* KNyxDocument::FindTakeInfo(const KString& name) const
{
    if (!mTakeInfoPlaces)
        mTakeInfoPlaces = std::make_unique<KNamePlaces>();
    const int place =
        mTakeInfoPlaces->Find(name, mTakeInfos.size(), 0, [this](size_t i) { return mTakeInfos[i]->mName; });
    if (place >= 0 && mTakeInfos[size_t(place)]->mName == name)
        return mTakeInfos[size_t(place)].get();
    for (size_t i = 0; mMayRenameTakeInfos && i < mTakeInfos.size(); ++i) {
        if (mTakeInfos[i]->mName == name)
            return mTakeInfos[i].get();
    }
    return nullptr;
}

KNyxTakeInfo* KNyxDocument::GetTakeInfo(const KString& name) const
{
    KNyxTakeInfo* info = FindTakeInfo(name);
    mMayRenameTakeInfos |= info != nullptr;
    return info;
}

bool KNyxDocument::SetTakeInfo(const KNyxTakeInfo& info)
{
    if (!FindTakeName(info.mName))
        return false;
    if (KNyxTakeInfo* known = FindTakeInfo(info.mName))
        *known = info;
    else
        mTakeInfos.push_back(std::make_unique<KNyxTakeInfo>(info));
    return true;
}

} // namespace nyxsdk_cm_infra

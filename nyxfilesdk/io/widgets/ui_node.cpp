#include "nyxfilesdk/io/widgets/ui_node.h"

#include "nyxfilesdk/io/widgets/ui_dependency.h"
#include "nyxfilesdk/io/widgets/widget_tools.h"
#include "nyxfilesdk/manager/sdk_manager.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Each node in a chain of dependencies updates the next from within its own update, and a file may hold a
/// chain longer than the stack, or n doubled links that ask for 2^n updates. What a cascade leaves out has
/// been applied before, with the same values.
constexpr int kLongestChain = 1000;
constexpr size_t kMostRepeats = 1000;

struct KCascade
{
    uint64_t number = 0;
    int depth = 0;
    size_t repeats = 0; // dependencies that it has applied again
};
thread_local KCascade gCascade;

/// Marks a node as updating, also when a host's view throws.
class KUpdateScope
{
public:
    explicit KUpdateScope(bool& isUpdating) : mIsUpdating(isUpdating)
    {
        mIsUpdating = true;
        ++gCascade.depth;
    }
    ~KUpdateScope()
    {
        mIsUpdating = false;
        --gCascade.depth;
    }

private:
    bool& mIsUpdating;
};

} // namespace

KString KNyxLocalizer::Translate(const KString& text) const { return mManager.Localize(text); }

KNyxUIView::~KNyxUIView() = default;

KString KNyxUIView::GetName() const { return mNode ? mNode->RetreiveAttribute("id") : KString(); }

KString KNyxUIView::GetText(const char* attribute) const
{
    if (!mNode || !mNode->HasUIDefinition())
        return {};
    const KNyxUIObject& widget = mNode->GetUIDefinition();
    KString key = GetTextKey(widget);
    if (std::string_view(attribute) != "label")
        key = key + ":" + attribute;
    return widget.Localize(key, GetAttribute(widget, attribute));
}

KNyxUINode::~KNyxUINode()
{
    ClearDependencies();
    AdoptView(nullptr);
    RecursiveDelete();
}

void KNyxUINode::RecursiveDelete()
{
    // A view that ends may still set a property, when the nodes that depend on it are gone.
    for (KNyxUINode* child : GetChildren())
        ForEachUINode(*child, [](KNyxUINode& node) { node.ClearDependencies(); });
    KNyxUITree::RecursiveDelete();
}

void KNyxUINode::SetProperty(KNyxProperty property)
{
    if (mProperty.GetOwner())
        Unbind(mBinding);
    mProperty = property;
    KNyxObject* owner = property.IsValid() ? mProperty.GetOwner() : nullptr;
    mBinding = owner ? Bind(*owner, &KNyxUINode::OnPropertyChanged) : nullptr;
}

KString KNyxUINode::RetreiveAttribute(const char* name) const
{
    return mDefinition ? GetAttribute(*mDefinition, name) : KString();
}

void KNyxUINode::AdoptView(KNyxUIView* view)
{
    KNyxUIView* former = std::exchange(mView, view);
    if (former && former != view)
        former->Destroy();
}

void KNyxUINode::RegisterDependency(KNyxDependency* dependency)
{
    if (!dependency)
        return;
    dependency->mGovernor = this;
    mDependencies.push_back(dependency);
}

void KNyxUINode::SetAllowed(EState state, const KNyxUINode* governor, bool isAllowed)
{
    if (isAllowed)
        mOpponents[state].erase(governor);
    else
        mOpponents[state].insert(governor);
}

bool KNyxUINode::UpdateState(EState state)
{
    mIsOn[state] = (!mParent || mParent->mIsOn[state]) && mOpponents[state].empty();
    return mIsOn[state];
}

void KNyxUINode::UpdateDependencies()
{
    if (mIsUpdating || gCascade.depth == kLongestChain)
        return;
    if (gCascade.depth == 0)
        gCascade = {gCascade.number + 1};
    else if (mLastCascade == gCascade.number && (gCascade.repeats += mDependencies.size()) > kMostRepeats)
        return;
    mLastCascade = gCascade.number;
    const KUpdateScope scope(mIsUpdating);
    for (size_t i = 0; i < mDependencies.size(); ++i) // views may register more
        mDependencies[i]->Apply();
}

void KNyxUINode::ClearDependencies()
{
    for (KNyxDependency* dependency : std::exchange(mDependencies, {}))
        dependency->Destroy();
}

void KNyxUINode::OnPropertyChanged(const KNyxObjectPropertyChanged* event)
{
    if (!mView || event->mProp != GetProperty())
        return;
    UpdateDependencies();
    if (mView)
        mView->UpdateProperty();
}

void KNyxUINode::ExecuteScript(const char* attribute)
{
    if (HasAttribute(attribute))
        Emit(KNyxScriptEvent(RetreiveAttribute(attribute), this));
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/io/widgets/ui_dependency.h"

#include "nyxfilesdk/io/widgets/ui_instance.h"
#include "nyxfilesdk/io/widgets/widget_tools.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Holds for the choices of "a|b|c"; null when the list has none of them. All its children count.
KNyxCondition* CreateListCondition(const KNyxUINode& list, const KString& choices, bool negate)
{
    KNyxPropertyValueCondition<int>* condition = nullptr;
    int value = list.HasAttribute("onebased") ? 1 : 0;
    for (const KNyxUINode* child : list.GetChildren()) {
        if (IsOneOf(child->GetName(), choices)) {
            if (condition)
                condition->AddAlternativeValue(value);
            else
                condition = KNyxPropertyValueCondition<int>::Create(list.GetProperty(), value, negate);
        }
        ++value;
    }
    return condition;
}

/// What the declaration requires of the target; null when that has no value to ask for.
KNyxCondition* CreateDependencyCondition(const KNyxUINode& target, const KNyxUINode& declaration)
{
    const KString required = declaration.RetreiveAttribute("requires");
    const bool negate = declaration.RetreiveAttribute("not") == "true";
    const std::string_view kind = GetWidgetKind(target);
    if (kind == "Boolean")
        return KNyxPropertyValueCondition<bool>::Create(target.GetProperty(), required == "true", negate);
    if (kind == "ChooseList")
        return CreateListCondition(target, required, negate);
    if (!IsOneOf(kind, "Percent|Float|FloatMenu|MappableFloat"))
        return nullptr;
    double number = 0;
    ParseNumber(required, number);
    return KNyxPropertyValueCondition<float>::Create(target.GetProperty(), float(number), negate);
}

enum class EOtherwise { eHidden, eDisabled };

void Register(KNyxUINode& target, KNyxUINode& dependent, KNyxCondition* condition, EOtherwise otherwise)
{
    if (!condition)
        return;
    if (otherwise == EOtherwise::eHidden)
        target.RegisterDependency(KNyxVisibilityDependency::Create(dependent, condition, true));
    else
        target.RegisterDependency(KNyxActivationDependency::Create(dependent, condition, true));
}

/// A detail counts from 0 also in a list that is "onebased": files are written to fit that.
void BindToChoice(KNyxUINode& node, const KNyxUINode& detail)
{
    KNyxUINode* list = detail.GetParentNode();
    if (!list || GetWidgetKind(*list) != "ChooseList")
        return;
    const KArrayTemplate<KNyxUINode*>& children = list->GetChildren();
    const auto choice = std::ranges::find(children, detail.RetreiveAttribute("id"), &KNyxUINode::GetName);
    if (choice == children.end())
        return;
    Register(
        *list, node,
        KNyxPropertyValueCondition<int>::Create(list->GetProperty(), int(choice - children.begin()), false),
        list->HasAttribute("fullyvisible") ? EOtherwise::eDisabled : EOtherwise::eHidden);
}

} // namespace

KNyxDependency::~KNyxDependency()
{
    if (mCondition)
        mCondition->Destroy();
}

KNyxDependencyBindFunctor::KNyxDependencyBindFunctor(const KNyxUIInstance& instance)
{
    if (KNyxUINode* root = instance.GetRootUINode()) {
        ForEachUINode(*root, [&](KNyxUINode& node) {
            if (instance.CanFind(node))
                mNodes.try_emplace(node.GetName(), &node);
        });
    }
}

void KNyxDependencyBindFunctor::operator()(KNyxUINode& node) const
{
    const KNyxUINode* parent = node.GetParentNode();
    if (!parent)
        return;
    if (GetWidgetKind(node) == "Dependency")
        BindDeclaration(node);
    else if (GetWidgetKind(*parent) == "ChoiceDetail")
        BindToChoice(node, *parent);
}

void KNyxDependencyBindFunctor::BindDeclaration(const KNyxUINode& declaration) const
{
    const auto target = mNodes.find(declaration.RetreiveAttribute("on"));
    const KString otherwise = declaration.RetreiveAttribute("else");
    if (target == mNodes.end() || !IsOneOf(otherwise, "hidden|disable"))
        return;
    Register(*target->second, *declaration.GetParentNode(),
             CreateDependencyCondition(*target->second, declaration),
             otherwise == "hidden" ? EOtherwise::eHidden : EOtherwise::eDisabled);
}

} // namespace nyxsdk_cm_infra

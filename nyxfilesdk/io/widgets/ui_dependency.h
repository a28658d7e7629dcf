#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/io/widgets/ui_node.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyxUIInstance;

class NYXSDK_API KNyxCondition
{
public:
    virtual ~KNyxCondition() = default;
    virtual bool Test() = 0;
    virtual void Destroy() = 0;

protected:
    static void* AllocateFromNyx(size_t size) { return NyxSdkMalloc(size); }
    static void DeallocateFromNyx(void* memory) { NyxSdkFree(memory); }
};

/// Holds while a property has exactly one of some values or, negated, none of them. For an invalid property
/// it never holds.
template <class T>
class KNyxPropertyValueCondition final : public KNyxCondition
{
public:
    static KNyxPropertyValueCondition* Create(const KNyxProperty& property, T value, bool negate)
    {
        void* memory = AllocateFromNyx(sizeof(KNyxPropertyValueCondition));
        return memory ? new (memory) KNyxPropertyValueCondition(property, value, negate) : nullptr;
    }
    void Destroy() override
    {
        this->~KNyxPropertyValueCondition();
        DeallocateFromNyx(this);
    }

    void AddAlternativeValue(T value) { mValues.push_back(value); }
    bool Test() override
    {
        const KNyxProperty& property = mProperty.Get();
        return property.IsValid() &&
               (std::count(mValues.begin(), mValues.end(), property.Get<T>()) > 0) != mNegate;
    }

private:
    KNyxPropertyValueCondition(const KNyxProperty& property, T value, bool negate)
        : mProperty(property), mValues{value}, mNegate(negate)
    {}

    KNyxWeakProperty mProperty;
    std::vector<T> mValues;
    bool mNegate;
};

/// Lets a node follow a condition, which it owns. It belongs to the node whose value the condition tests.
class NYXSDK_API KNyxDependency
{
public:
    KNyxDependency(const KNyxDependency&) = delete;
    KNyxDependency& operator=(const KNyxDependency&) = delete;
    virtual ~KNyxDependency();
    virtual void Apply() = 0;
    virtual void Destroy() = 0;

protected:
    KNyxDependency(KNyxUINode& dependent, KNyxCondition* condition)
        : mCondition(condition), mDependent(dependent)
    {}

    KNyxCondition* mCondition;
    KNyxUINode& mDependent;
    const KNyxUINode* mGovernor = nullptr; // where it is registered

private:
    friend class KNyxUINode;
};

/// Allows the node a state while the condition's result equals the sense. Apply calls On for the node and all
/// below it, or Off where anything forbids the state. Then the node applies its own dependencies.
template <KNyxUINode::EState state, class On, class Off>
class KNyxViewDependency final : public KNyxDependency
{
public:
    static KNyxViewDependency* Create(KNyxUINode& dependent, KNyxCondition* condition, bool sense)
    {
        return new KNyxViewDependency(dependent, condition, sense);
    }
    void Destroy() override { delete this; }

    void Apply() override
    {
        mDependent.SetAllowed(state, mGovernor, (mCondition && mCondition->Test()) == mSense);
        ForEachUINode(mDependent,
                      [](KNyxUINode& node) { node.UpdateState(state) ? On()(node) : Off()(node); });
        mDependent.UpdateDependencies();
    }

private:
    KNyxViewDependency(KNyxUINode& dependent, KNyxCondition* condition, bool sense)
        : KNyxDependency(dependent, condition), mSense(sense)
    {}

    bool mSense;
};
using KNyxVisibilityDependency = KNyxViewDependency<KNyxUINode::eVisible, KNyxShowFunctor, KNyxHideFunctor>;
using KNyxActivationDependency =
    KNyxViewDependency<KNyxUINode::eEnabled, KNyxEnabledFunctor, KNyxDisabledFunctor>;

/// Registers the dependency that a node stands for: a "Dependency" governs the widget around it, and a widget
/// in a "ChoiceDetail" follows the list around that. It knows the nodes that the tree has when it is made.
class NYXSDK_API KNyxDependencyBindFunctor
{
public:
    explicit KNyxDependencyBindFunctor(const KNyxUIInstance& instance);
    void operator()(KNyxUINode& node) const;

private:
    void BindDeclaration(const KNyxUINode& declaration) const;

    std::unordered_map<KString, KNyxUINode*> mNodes; // by their names
};

} // namespace nyxsdk_cm_infra

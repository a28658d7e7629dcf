#pragma once

#include "nyxfilesdk/base/containers/ui_tree.h"
#include "nyxfilesdk/io/widgets/ui_definition.h"
#include "nyxfilesdk/io/widgets/ui_events.h"
#include "nyxfilesdk/objects/weak_property.h"

#include <set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDependency;

/// Translates texts into the manager's language. One without a translation stays as it is.
class NYXSDK_API KNyxLocalizer
{
public:
    explicit KNyxLocalizer(KNyxSdkManager& manager) : mManager(manager) {}
    KString Translate(const KString& text) const;

private:
    KNyxSdkManager& mManager;
};

/// Base of a host's widgets. Its node owns it.
class NYXSDK_API KNyxUIView : public knyxevents::KNyxEmitter
{
public:
    explicit KNyxUIView(KNyxUINode* node) : mNode(node) {}
    KNyxUIView(const KNyxUIView&) = delete;
    KNyxUIView& operator=(const KNyxUIView&) = delete;
    /// Also called while the node ends, when the host's part of the node is gone.
    virtual void Destroy() = 0;
    virtual ~KNyxUIView() = 0;

    bool IsVisible() { return SpecificIsVisible(); }
    void SetVisible(bool isVisible) { SpecificSetVisible(isVisible); }
    bool IsEnabled() { return SpecificIsEnabled(); }
    void SetEnabled(bool isEnabled) { SpecificSetEnabled(isEnabled); }
    /// Shows the present value of the node's property.
    void UpdateProperty() { SpecificUpdateProperty(); }

    KNyxUINode* GetParentUINode() const { return mNode; }
    bool HasParentUINode() const { return mNode; }
    /// The widget's "id".
    KString GetName() const;

    // The texts of the widget in the manager's language; without a translation, its attributes.
    KString GetLabel() const { return GetText("label"); }
    KString GetToolTip() const { return GetText("tooltip"); }
    KString GetCaption() const { return GetText("caption"); }
    KString GetMinLabel() const { return GetText("minlabel"); }
    KString GetMaxLabel() const { return GetText("maxlabel"); }

protected:
    virtual bool SpecificIsVisible() { return true; }
    virtual void SpecificSetVisible(bool) {}
    virtual bool SpecificIsEnabled() { return true; }
    virtual void SpecificSetEnabled(bool) {}
    virtual void SpecificUpdateProperty() {}

private:
    KString GetText(const char* attribute) const;

    KNyxUINode* mNode;
};

/// Base of a host's nodes: one widget of a dialog that is shown, between its definition, its property and its
/// view. When the definition or the object ends first, attributes are empty and the property is invalid.
class NYXSDK_API KNyxUINode : public KNyxUITree<KNyxUINode>,
                              public knyxevents::KNyxListener,
                              public knyxevents::KNyxEmitter
{
public:
    KNyxUINode(const KNyxUINode&) = delete;
    KNyxUINode& operator=(const KNyxUINode&) = delete;
    ~KNyxUINode() override;
    /// How a tree ends its nodes.
    virtual void Destroy() = 0;
    /// Ends all nodes below this one.
    void RecursiveDelete();

    void SetName(const KString& name) { mName = name; }
    const KString& GetName() const { return mName; }
    KNyxUINode* GetParentNode() const { return mParent; }

    /// The object that the tree edits. The property may be that of another one.
    void SetNyxObject(const KNyxObject* object) { mObject = const_cast<KNyxObject*>(object); }
    const KNyxObject* GetNyxObject() const { return mObject; }
    /// From now on the node follows the changes of this property alone.
    void SetProperty(KNyxProperty property);
    KNyxProperty& GetProperty() { return mProperty.Get(); }
    const KNyxProperty& GetProperty() const { return mProperty.Get(); }

    void SetUIDefinition(KNyxUIObject* definition) { mDefinition = definition; }
    /// A root has none.
    bool HasUIDefinition() const { return mDefinition; }
    /// Only while there is one.
    const KNyxUIObject& GetUIDefinition() const { return *mDefinition; }
    KString RetreiveAttribute(const char* name) const;
    /// An empty one counts as none.
    bool HasAttribute(const char* name) const { return !RetreiveAttribute(name).IsEmpty(); }

    /// Takes over the view, and destroys the one that it had.
    void AdoptView(KNyxUIView* view);
    KNyxUIView* GetView() { return mView; }
    const KNyxUIView* GetView() const { return mView; }

    /// Takes over a dependency that this node's value decides.
    void RegisterDependency(KNyxDependency* dependency);
    /// Applies them in their order, unless it is doing so already. Each one updates its node in turn; such
    /// a cascade is cut short where it grows absurdly deep, or comes by the same nodes again and again.
    void UpdateDependencies();
    void ClearDependencies();

    /// What other nodes decide about this one.
    enum EState { eVisible, eEnabled, eStateCount };
    /// The governor's last word counts.
    void SetAllowed(EState state, const KNyxUINode* governor, bool isAllowed);
    /// Whether all that govern the node or one above it allow the state. It comes after the node's parent.
    bool UpdateState(EState state);

    void OnPropertyChanged(const KNyxObjectPropertyChanged* event);
    /// Sends the script in the attribute "OnPaint".
    void OnPaint(const KNyxPaintEvent*) { ExecuteScript("OnPaint"); }

protected:
    explicit KNyxUINode(KNyxUINode* parent) : mParent(parent) {}

    /// Makes a node of the host's class with that parent.
    virtual KNyxUINode* SpecificCreateNode(KNyxUINode* parent) = 0;
    /// Makes the view. The node has its name, place and property, but no children yet.
    virtual void SpecificBuild(KNyxUINode* parent) = 0;

private:
    friend class KNyxUIBuilder;

    void ExecuteScript(const char* attribute);

    KString mName;
    KNyxUINode* mParent;
    KNyxWeakPointer<KNyxUIObject> mDefinition;
    KNyxWeakProperty mProperty;
    KNyxWeakPointer<KNyxObject> mObject;
    KNyxUIView* mView = nullptr;
    std::vector<KNyxDependency*> mDependencies;
    const knyxevents::KNyxEventHandler* mBinding = nullptr; // it ends with the property's owner
    bool mIsUpdating = false;
    uint64_t mLastCascade = 0;                           // the number of the last one that updated it
    std::set<const KNyxUINode*> mOpponents[eStateCount]; // the governors that don't allow the state
    bool mIsOn[eStateCount] = {true, true};
};

/// Calls the function with the node and all below it, each before its children.
template <class Function>
void ForEachUINode(KNyxUINode& top, Function&& function)
{
    std::vector<KNyxUINode*> waiting{&top}; // the next one last
    while (!waiting.empty()) {
        KNyxUINode& node = *waiting.back();
        waiting.pop_back();
        function(node);
        const KArrayTemplate<KNyxUINode*>& children = node.GetChildren();
        waiting.insert(waiting.end(), std::reverse_iterator(children.end()),
                       std::reverse_iterator(children.begin()));
    }
}

/// Sets one state of the views of the nodes that it is called with.
template <void (KNyxUIView::*set)(bool), bool value>
struct KNyxViewFunctor
{
    void operator()(KNyxUINode& node) const
    {
        if (KNyxUIView* view = node.GetView())
            (view->*set)(value);
    }
};
using KNyxShowFunctor = KNyxViewFunctor<&KNyxUIView::SetVisible, true>;
using KNyxHideFunctor = KNyxViewFunctor<&KNyxUIView::SetVisible, false>;
using KNyxEnabledFunctor = KNyxViewFunctor<&KNyxUIView::SetEnabled, true>;
using KNyxDisabledFunctor = KNyxViewFunctor<&KNyxUIView::SetEnabled, false>;

struct KNyxUpdateFunctor
{
    void operator()(KNyxUINode& node) const { node.UpdateDependencies(); }
};

} // namespace nyxsdk_cm_infra

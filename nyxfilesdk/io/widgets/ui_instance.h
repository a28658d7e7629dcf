#pragma once

#include "nyxfilesdk/io/widgets/ui_node.h"

namespace nyxsdk_cm_infra
{

/// A dialog that is shown. It sends the script and update events of all its nodes on to the host. The root is
/// the host's, and must outlive it.
class NYXSDK_API KNyxUIInstance final : public knyxevents::KNyxEmitter, public knyxevents::KNyxListener
{
public:
    static KNyxUIInstance* Create(KNyxUINode* root) { return new KNyxUIInstance(root); }
    /// Leaves the nodes; KNyxUIBuilder::Destroy ends them too.
    void Destroy() { delete this; }
    ~KNyxUIInstance();
    KNyxUIInstance(const KNyxUIInstance&) = delete;
    KNyxUIInstance& operator=(const KNyxUIInstance&) = delete;

    bool operator==(const KNyxUIInstance& other) const { return mRoot == other.mRoot; }
    KNyxUINode* GetRootUINode() const { return mRoot; }
    /// The first node of that name, but neither the root nor a stack panel; null for none.
    KNyxUINode* FindNode(const KString& name) const;

    void OnScriptEvent(const KNyxScriptEvent* event) { Emit(*event); }
    void OnUpdateEvent(const KNyxUIUpdateEvent* event) { Emit(*event); }

protected:
    explicit KNyxUIInstance(KNyxUINode* root) : mRoot(root) {}

private:
    friend class KNyxUIBuilder;
    friend class KNyxDependencyBindFunctor;

    bool CanFind(const KNyxUINode& node) const;

    KNyxUINode* mRoot;
    std::vector<KNyxUIInstance*>* mList = nullptr; // of its builder, if that still lives
};

/// Lets a listener, which must be a KNyxUIInstance, hear one kind of event from nodes.
template <auto handler>
class KNyxInstanceBindFunctor
{
public:
    explicit KNyxInstanceBindFunctor(knyxevents::KNyxListener& instance) : mInstance(instance) {}
    void operator()(KNyxUINode& node) const { mInstance.Bind(node, handler); }

private:
    knyxevents::KNyxListener& mInstance;
};
using KNyxScriptBindFunctor = KNyxInstanceBindFunctor<&KNyxUIInstance::OnScriptEvent>;
using KNyxUIUpdateFunctor = KNyxInstanceBindFunctor<&KNyxUIInstance::OnUpdateEvent>;

} // namespace nyxsdk_cm_infra

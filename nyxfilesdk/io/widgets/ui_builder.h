#pragma once

#include "nyxfilesdk/io/widgets/ui_node.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyxUIBuilder;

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
    KNyxUIBuilder* mBuilder = nullptr; // whose list it is in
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

/// Makes the nodes for a definition and binds them to the properties of an object. Instances may outlive it.
class NYXSDK_API KNyxUIBuilder
{
public:
    struct KNyxStringCompare
    {
        int operator()(const KString& a, const KString& b) const { return (b < a) - (a < b); }
    };

    KNyxUIBuilder() = default;
    /// A copy has no instances.
    KNyxUIBuilder(const KNyxUIBuilder&) {}
    /// Both keep their own instances.
    KNyxUIBuilder& operator=(const KNyxUIBuilder&) { return *this; }
    virtual ~KNyxUIBuilder();

    /// Builds below the root; null when that has an instance of this builder already. The "id" of a widget is
    /// the path of its property, which may lead on into an object that is connected to a property:
    /// "Diffuse|Amount". Objects that belong to the edited one alone lend it their properties, which hide its
    /// own.
    ///
    /// A widget gets a node for each of its parents. Where that makes far more nodes than there are widgets
    /// (about 10,000, and 16 for each), none is made, and the result is null too.
    KNyxUIInstance* Build(const KNyxUIObject& definition, const KNyxObject& object, KNyxUINode& root);
    /// Ends an instance of this builder, and all nodes below its root.
    void Destroy(KNyxUIInstance* instance);

protected:
    /// The path stands before each id. False, with nothing built, for too many nodes.
    bool RecursiveBuild(const KNyxUIObject& definition, const KNyxObject& object, KNyxUINode& parent,
                        KString path);
    /// The property at the path, during a build.
    KNyxProperty FindProperty(KNyxProperty, const KString& path) const;

private:
    friend class KNyxUIInstance;

    virtual void BindProperty(const KString& path, const KNyxObject& object, KNyxUINode& node);

    std::vector<KNyxUIInstance*> mInstances;
    std::unordered_map<KString, KNyxProperty> mProperties; // by their paths
};

} // namespace nyxsdk_cm_infra

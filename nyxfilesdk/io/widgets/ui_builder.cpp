#include "nyxfilesdk/io/widgets/ui_builder.h"

#include "nyxfilesdk/io/widgets/ui_dependency.h"
#include "nyxfilesdk/io/widgets/widget_tools.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Lists the properties that the ids of a definition can name. The first at a path stays: those of connected
/// objects come before the children of what they are connected to.
class KPropertyMapper
{
public:
    /// Objects may look at each other, so paths have no end: only those that ids begin with are followed.
    explicit KPropertyMapper(const KNyxUIObject& definition)
    {
        std::unordered_set<const KNyxUIObject*> known;
        for (std::vector<const KNyxUIObject*> waiting{&definition}; !waiting.empty();) {
            const KNyxUIObject* widget = waiting.back();
            waiting.pop_back();
            if (!known.insert(widget).second)
                continue;
            const KString id = GetAttribute(*widget, "id");
            for (int end = 0; (end = id.Find('|', size_t(end)) + 1) > 0;)
                mEntered.try_emplace(id.Left(size_t(end)));
            std::ranges::copy(GetConnected<KNyxUIWidgetDefinition>(*widget), std::back_inserter(waiting));
        }
        mEntered.try_emplace("");
    }

    std::unordered_map<KString, KNyxProperty> Map(const KNyxObject& object)
    {
        std::unordered_map<KString, KNyxProperty> properties;
        for (mSteps.push_back({eEnter, object.GetRootProperty(), ""}); !mSteps.empty();) {
            const KStep step = std::move(mSteps.back());
            mSteps.pop_back();
            if (step.action == eEnter) {
                Enter(step.property, step.path);
                continue;
            }
            properties.try_emplace(step.path, step.property);
            for (KNyxProperty& bitmap : GetDecalBitmaps(step.property)) {
                bitmap.SetLabel("Decal Image File");
                properties.try_emplace(bitmap.GetName(), bitmap);
            }
        }
        return properties;
    }

private:
    enum EAction { eEnter, eList };
    struct KStep
    {
        EAction action;
        KNyxProperty property;
        KString path; // to enter, what the paths below it begin with
    };

    void Enter(const KNyxProperty& property, const KString& prefix)
    {
        const auto entered = mEntered.find(prefix);
        if (property.IsRoot() && !entered->second.insert(property.GetNyxObject()).second)
            return;
        const size_t first = mSteps.size();
        for (int i = 0; entered != mEntered.end() && i < property.GetSrcObjectCount(); ++i) {
            const KNyxObject* source = property.GetSrcObject(i);
            if (!property.IsRoot() || (source->GetDstObjectCount() < 2 && source->GetDstPropertyCount() == 0))
                mSteps.push_back({eEnter, source->GetRootProperty(), prefix});
        }
        for (const KNyxProperty& child : mChildren.Of(property)) {
            const KString path = prefix + child.GetName();
            mSteps.push_back({eEnter, child, path + "|"});
            mSteps.push_back({eList, child, path});
        }
        std::reverse(mSteps.begin() + std::ptrdiff_t(first), mSteps.end());
    }

    std::unordered_map<KString, std::unordered_set<const KNyxObject*>> mEntered; // by the prefixes of the ids
    std::vector<KStep> mSteps;                                                   // the next one last
    KPropertyChildren mChildren;
};

} // namespace

KNyxUIInstance::~KNyxUIInstance()
{
    if (mBuilder)
        std::erase(mBuilder->mInstances, this);
}

KNyxUINode* KNyxUIInstance::FindNode(const KString& name) const
{
    KNyxUINode* found = nullptr;
    if (mRoot) {
        ForEachUINode(*mRoot, [&](KNyxUINode& node) {
            if (!found && node.GetName() == name && CanFind(node))
                found = &node;
        });
    }
    return found;
}

bool KNyxUIInstance::CanFind(const KNyxUINode& node) const
{
    return &node != mRoot && GetWidgetKind(node.GetUIDefinition()) != "StackPanel";
}

KNyxUIBuilder::~KNyxUIBuilder()
{
    for (KNyxUIInstance* instance : mInstances)
        instance->mBuilder = nullptr;
}

KNyxUIInstance* KNyxUIBuilder::Build(const KNyxUIObject& definition, const KNyxObject& object,
                                     KNyxUINode& root)
{
    if (std::ranges::count(mInstances, &root, &KNyxUIInstance::GetRootUINode) > 0)
        return nullptr;
    KNyxUIInstance* instance = KNyxUIInstance::Create(&root);
    instance->mBuilder = this;
    mInstances.push_back(instance);

    // A node may build a dialog of its own while it is built.
    auto outerProperties = std::exchange(mProperties, KPropertyMapper(definition).Map(object));
    RecursiveBuild(definition, object, root, "");
    mProperties = std::move(outerProperties);

    ForEachUINode(root, KNyxDependencyBindFunctor(*instance));
    ForEachUINode(root, KNyxScriptBindFunctor(*instance));
    ForEachUINode(root, KNyxUIUpdateFunctor(*instance));
    ForEachUINode(root, KNyxUpdateFunctor());
    return instance;
}

void KNyxUIBuilder::Destroy(KNyxUIInstance* instance)
{
    if (std::ranges::count(mInstances, instance) == 0)
        return;
    // A view that ends may still set a property, when the nodes that depend on it are gone.
    for (KNyxUINode* child : instance->mRoot->GetChildren())
        ForEachUINode(*child, [](KNyxUINode& node) { node.ClearDependencies(); });
    instance->mRoot->RecursiveDelete();
    instance->Destroy();
}

void KNyxUIBuilder::RecursiveBuild(const KNyxUIObject& definition, const KNyxObject& object,
                                   KNyxUINode& parent, KString path)
{
    struct KLevel
    {
        const KNyxUIObject* definition;
        KNyxUINode* node;
        int next = 0;
    };
    std::vector<KLevel> levels{{&definition, &parent}};
    std::unordered_set<const KNyxUIObject*> above{&definition}; // in a file a widget may hold itself
    while (!levels.empty()) {
        KLevel& level = levels.back();
        auto* widget = level.definition->GetSrcObject<KNyxUIWidgetDefinition>(level.next++);
        if (!widget) {
            above.erase(level.definition);
            levels.pop_back();
            continue;
        }
        KNyxUINode* node = above.contains(widget) ? nullptr : level.node->SpecificCreateNode(level.node);
        if (!node)
            continue;
        node->SetName(GetAttribute(*widget, "id"));
        level.node->AdoptChildNode(node);
        node->SetUIDefinition(widget);
        node->SetNyxObject(&object);
        BindProperty(path + node->GetName(), object, *node);
        node->SpecificBuild(level.node);
        above.insert(widget);
        levels.push_back({widget, node});
    }
}

KNyxProperty KNyxUIBuilder::FindProperty(KNyxProperty, const KString& path) const
{
    const auto found = mProperties.find(path);
    return found != mProperties.end() ? found->second : KNyxProperty();
}

void KNyxUIBuilder::BindProperty(const KString& path, const KNyxObject& object, KNyxUINode& node)
{
    const KNyxProperty property = FindProperty(object.GetRootProperty(), path);
    if (property.IsValid())
        node.SetProperty(property);
}

} // namespace nyxsdk_cm_infra

#include "nyxfilesdk/io/widgets/ui_builder.h"

#include "nyxfilesdk/io/widgets/ui_dependency.h"
#include "nyxfilesdk/io/widgets/widget_tools.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// Calls function(widget, its answer for the parent, whether the widget lies inside itself) for each widget,
/// once below each of its parents. It goes no deeper where the answer is null or false, nor where a widget
/// lies inside itself, as files may have it.
template <class Answer, class Function>
void ForEachPlace(const KNyxUIObject& definition, Answer top, Function function)
{
    struct KLevel
    {
        const KNyxUIObject* definition;
        Answer answer;
        int next = 0;
    };
    std::vector<KLevel> levels{{&definition, top}};
    std::unordered_set<const KNyxUIObject*> above{&definition};
    while (!levels.empty()) {
        KLevel& level = levels.back();
        const KNyxUIObject* parent = level.definition;
        auto* widget = parent->GetSrcObject<KNyxUIWidgetDefinition>(level.next++);
        if (!widget) {
            above.erase(parent);
            levels.pop_back();
        } else if (const Answer answer = function(*widget, level.answer, above.contains(widget));
                   answer && above.insert(widget).second) {
            levels.push_back({widget, answer});
        }
    }
}

/// A shared widget gets a node for each of its parents, so n levels of them ask for 2^n nodes. The tree has
/// to stay in proportion to its definition.
bool RepeatsTooMuch(const KNyxUIObject& definition)
{
    constexpr int64_t kRepeatsPerWidget = 16, kNodeBytes = 256;
    int64_t bytesLeft = 10'000 * kNodeBytes;
    std::unordered_set<const KNyxUIObject*> known;
    ForEachPlace(definition, true, [&](const KNyxUIObject& widget, bool, bool) {
        if (bytesLeft >= 0) {
            const int64_t bytes = kNodeBytes + int64_t(GetAttribute(widget, "id").GetLen());
            bytesLeft += known.insert(&widget).second ? kRepeatsPerWidget * bytes : -bytes;
        }
        return bytesLeft >= 0;
    });
    return bytesLeft < 0;
}

/// Lists the properties that the ids of a definition can name. Where several have one path, the first counts:
/// those of connected objects come before the children of what they are connected to.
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
            for (int depth = 0, end = 0; depth < kDeepest && (end = id.Find('|', size_t(end)) + 1) > 0;
                 ++depth)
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
    /// An id leads into other objects only in so many parts: its prefixes take room by the square of that.
    static constexpr int kDeepest = 32;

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

KNyxUIBuilder::~KNyxUIBuilder()
{
    for (KNyxUIInstance* instance : mInstances)
        instance->mList = nullptr;
}

KNyxUIInstance* KNyxUIBuilder::Build(const KNyxUIObject& definition, const KNyxObject& object,
                                     KNyxUINode& root)
{
    if (std::ranges::count(mInstances, &root, &KNyxUIInstance::GetRootUINode) > 0)
        return nullptr;
    KNyxUIInstance* instance = KNyxUIInstance::Create(&root);
    instance->mList = &mInstances;
    mInstances.push_back(instance);

    // A node may build a dialog of its own while it is built.
    auto outerProperties = std::exchange(mProperties, KPropertyMapper(definition).Map(object));
    const bool isBuilt = RecursiveBuild(definition, object, root, "");
    mProperties = std::move(outerProperties);
    if (!isBuilt) {
        instance->Destroy();
        return nullptr;
    }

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
    instance->mRoot->RecursiveDelete();
    instance->Destroy();
}

bool KNyxUIBuilder::RecursiveBuild(const KNyxUIObject& definition, const KNyxObject& object,
                                   KNyxUINode& parent, KString path)
{
    if (RepeatsTooMuch(definition))
        return false;
    ForEachPlace(definition, &parent, [&](KNyxUIWidgetDefinition& widget, KNyxUINode* above, bool isRing) {
        KNyxUINode* node = isRing ? nullptr : above->SpecificCreateNode(above);
        if (node) {
            node->SetName(GetAttribute(widget, "id"));
            above->AdoptChildNode(node);
            node->SetUIDefinition(&widget);
            node->SetNyxObject(&object);
            BindProperty(path + node->GetName(), object, *node);
            node->SpecificBuild(above);
        }
        return node;
    });
    return true;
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

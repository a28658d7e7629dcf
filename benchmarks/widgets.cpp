/*
 * Times the way from an object's properties to a tree of widgets and its end. The lambda prepare
 * replaces the manager and the object, and the measured one generates the definition, adds the
 * dependencies, builds the instance and destroys it. Both share the two pointers, so prepare has
 * to run before the first measured round, and the last manager is destroyed at the end.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/io/widgets/ui_definition_builder.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "tests/io/widgets/test_host.h"

using namespace test_host;

namespace
{

/// Generates a definition, lets every second widget depend on the one before it, and builds the tree.
template <int count>
void ShowProperties(benchmark::State& state)
{
    KNyxSdkManager* manager = nullptr;
    KNyxObject* object = nullptr;
    auto prepare = [&] {
        if (manager)
            manager->Destroy();
        manager = KNyxSdkManager::Create();
        object = KNyxObject::Create(manager, "Object");
        for (int i = 0; i < count; ++i)
            KNyxProperty::Create(object, KString(i), DTBool);
    };
    prepare();
    Measure(state, prepare, [&] {
        KNyxUIDefinitionBuilder definitions;
        definitions.Build(*object);
        const KNyxObject* panel = definitions.GetUIDefinition().GetSrcObject();
        const kNyxClassId kind = manager->FindClass("KNyxUIWidgetDependency");
        for (int i = 1; i < count; i += 2) {
            auto* dependency = KNyxCast<KNyxObject>(manager->CreateClass(panel->GetSrcObject(i), kind, ""));
            // Widget 1 requires that property 0 is true. No property here is ever set, so the
            // "else" applies and widget 1 is hidden.
            KNyxProperty::Create(dependency, "on", DTString).Set(KString(i - 1));
            KNyxProperty::Create(dependency, "requires", DTString).Set(KString("true"));
            KNyxProperty::Create(dependency, "else", DTString).Set(KString("hidden"));
        }
        Node root;
        KNyxUIBuilder builder;
        KNyxUIInstance* instance = builder.Build(definitions.GetUIDefinition(), *object, root);
        // The count must be even, so that the last widget, such as 19999, is an odd one with a
        // dependency.
        Require(!instance->FindNode(KString(count - 1))->GetView()->IsVisible());
        builder.Destroy(instance);
    });
    manager->Destroy();
}

} // namespace

// The first side has ten times the work, so a cost in step with the widgets gives a ratio of about
// ten.
NYX_BENCHMARK(TenTimesTheWidgets, ShowProperties<20000>, ShowProperties<2000>);

/*
 * Times library and document operations over many members: collecting take names, importing
 * textures, and listing textures through a filter. The yardstick is a hash set of the same names,
 * adding the textures one by one, or the same listing with a filter for everything. Work that can
 * be repeated goes through Measure; filling a library cannot, so MeasureTextures builds and
 * destroys a whole manager around each timed pass.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <string>
#include <unordered_set>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 100'000;
constexpr int kTakeCount = 10;

// Take 0 gives "Default" and take 3 gives "Take 3".
std::string GetTakeName(int take) { return take ? "Take " + std::to_string(take) : "Default"; }

/// Lists the takes of a document whose members have ten each.
void ListTakes(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxDocument* document = KNyxDocument::Create(manager, "scene");
    for (int i = 0; i < kCount; ++i) {
        KNyxTakeNodeContainer* member = KNyxTakeNodeContainer::Create(document, "member");
        // Index 0, which would be "Default", is left out, so this creates nine nodes a member,
        // "Take 1" to "Take 9".
        for (int take = 1; take < kTakeCount; ++take)
            member->CreateTakeNode(GetTakeName(take).c_str());
    }
    KArrayTemplate<KString*> names;
    Measure(state, [&] { document->FillTakeNameArray(names); });
    // The array holds pointers to strings, so the strings have to be deleted along with its
    // entries.
    names.DeleteAndClear();
    manager->Destroy();
}

void ListNames(benchmark::State& state)
{
    // One million names, of which only ten differ: nearly every insert below finds its name
    // already known, as when the takes of many members are gathered.
    std::vector<std::string> names;
    for (int i = 0; i < kCount * kTakeCount; ++i)
        names.push_back(GetTakeName(i % kTakeCount));
    Measure(state, [&] {
        std::unordered_set<std::string> known;
        for (const std::string& name : names)
            known.insert(name);
        benchmark::DoNotOptimize(known);
    });
}

/// Does the job with a new library and as many new textures, which it finds in the other library or nowhere.
template <class Job>
void MeasureTextures(benchmark::State& state, bool areInLibrary, Job job)
{
    // The loop is written out here because a filled library can't serve twice: each pass needs
    // objects of its own, and making them must not count.
    for (auto _ : state) {
        state.PauseTiming();
        KNyxSdkManager* manager = KNyxSdkManager::Create();
        KNyxLibrary* source = KNyxLibrary::Create(manager, "source");
        KNyxLibrary* library = KNyxLibrary::Create(manager, "library");
        std::vector<KNyxTexture*> textures(kCount);
        // The reference to the pointer lets the loop fill the vector's own slots.
        for (KNyxTexture*& texture : textures) {
            texture = KNyxTexture::Create(manager, "texture");
            if (areInLibrary)
                source->AddMember(texture);
        }
        state.ResumeTiming();
        job(*library, *source, textures);
        state.PauseTiming();
        manager->Destroy();
        // Google Benchmark stops the timer itself when the loop ends and expects it to be running
        // then, so each pass has to leave it on.
        state.ResumeTiming();
    }
}

void ImportTextures(benchmark::State& state)
{
    MeasureTextures(state, true, [](KNyxLibrary& library, KNyxLibrary& source, const auto&) {
        library.ImportAssets(&source);
    });
}

void AddTextures(benchmark::State& state)
{
    MeasureTextures(state, false, [](KNyxLibrary& library, KNyxLibrary&, const auto& textures) {
        for (KNyxTexture* texture : textures)
            library.AddMember(texture);
    });
}

// Both variants list the same 10,000 textures, all of which carry the DirectX shader, so the
// difference between them lies in the filter and not in the length of the loop.
template <bool isFiltered>
void ListTextures(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxLibrary* library = KNyxLibrary::Create(manager, "library");
    KNyxImplementation* shader = KNyxImplementation::Create(manager, "shader");
    shader->RenderAPI.Set("DirectX");
    for (int i = 0; i < 10000; ++i)
        KNyxTexture::Create(library, "texture")->AddImplementation(shader);
    const KNyxImplementationFilter filter(isFiltered ? "DirectX" : "*");
    Measure(state, [&] {
        // Adding and removing a member first means that each run meets a library that has just
        // changed, not the one that the run before left.
        KNyxTexture::Create(library, "edit")->Destroy();
        // The count is asked for again before each step, so counting and fetching are both
        // measured once per index.
        for (int i = 0; i < library->GetShadingObjectCount(filter); ++i)
            Require(library->GetShadingObject(i, filter));
    });
    manager->Destroy();
}

} // namespace

NYX_BENCHMARK(FilteredTextures, ListTextures<true>, ListTextures<false>);
NYX_BENCHMARK(TakeNames, ListTakes, ListNames);
NYX_BENCHMARK(LibraryImport, ImportTextures, AddTextures);

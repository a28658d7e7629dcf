/*
 * Measures tables of translated messages: reading an XLIFF file and looking texts up, localizing
 * through a manager with several sources, and adding messages in mixed order. Against them stand
 * libxml2 parsing the same file, a hash map with the same ids, and adding in sorted order. GetId
 * ties them together, since the tables, the map and the shuffled lookups all derive their ids from
 * the same numbers.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_manager.h"
#include "tests/temporary_folder.h"

#include <libxml/parser.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 100000;

std::string GetId(int number) { return "dialog.label." + std::to_string(number); }

/// Saves a table whose ids run from the first number on.
void SaveTable(const char* fileName, int first, int count)
{
    // The table belongs to this function and is freed on return, after it has been saved.
    std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create("fra"));
    for (int i = first; i < first + count; ++i)
        table->AddLocalizedMessage(GetId(i).c_str(), ("Text " + std::to_string(i)).c_str(),
                                   ("Le texte " + std::to_string(i)).c_str());
    SaveXLIFF(table.get(), fileName);
}

/// Calls the function with the ids in a random order.
template <class Function>
void ForRandomIds(int count, Function function)
{
    // Each kind of function passed in gets its own static list, filled at its first call. The
    // fixed seed gives all of them the same order, so a subject and its yardstick look up the same
    // sequence.
    static const std::vector<std::string> ids = [] {
        std::vector<std::string> result;
        for (int i = 0; i < kCount; ++i)
            result.push_back(GetId(i));
        std::shuffle(result.begin(), result.end(), std::mt19937(1));
        return result;
    }();
    // The count may exceed the list: with 10 * kCount the index wraps and the same order is gone
    // through ten times.
    for (int i = 0; i < count; ++i)
        benchmark::DoNotOptimize(function(ids[size_t(i % kCount)]));
}

void ReadAndFindTexts(benchmark::State& state)
{
    KTemporaryFolder folder;
    const std::string name = folder / "a.xlf";
    SaveTable(name.c_str(), 0, kCount);
    Measure(state, [&] {
        // Loading belongs to the run, so that the result can be set against parsing alone.
        const std::unique_ptr<KNyxLocalization> table(LoadXLIFF("fra", name.c_str()));
        ForRandomIds(kCount, [&](const std::string& id) { return table->FindMessage(id); });
    });
}

void ParseAlone(benchmark::State& state)
{
    KTemporaryFolder folder;
    const std::string name = folder / "a.xlf";
    SaveTable(name.c_str(), 0, kCount);
    // xmlReadFile hands over a tree that the caller must free; xmlFreeDoc also accepts the null
    // that a failed parse returns.
    Measure(state, [&] { xmlFreeDoc(xmlReadFile(name.c_str(), nullptr, 0)); });
}

void LocalizeThroughThreeManagers(benchmark::State& state)
{
    KTemporaryFolder folder;
    KNyxLocalizationManager localizations[3];
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    for (int i = 0; i < 3; ++i) {
        // Folder and prefix are set before the file name is asked for; the prefixes 0, 1 and 2
        // tell the three sources apart.
        localizations[i].SetLocalizationRepositoryFolder((folder / "").c_str());
        localizations[i].SetLocalizationBaseNamePrefix(std::to_string(i).c_str());
        // Multiplying before dividing gives the starts 0, 33333 and 66666. With 33333 messages
        // each, the tables don't overlap, and a lookup may have to pass through several of them.
        SaveTable(localizations[i].GetLocalizationFileName("fra"), i * kCount / 3, kCount / 3);
        // The manager gets the address of an object on the stack. It is destroyed at the end of
        // this function, before the array goes.
        manager->AddLocalization(&localizations[i]);
    }
    manager->SetLocale("fra");
    Measure(state, [&] {
        ForRandomIds(10 * kCount, [&](const std::string& id) { return manager->Localize(id.c_str()); });
    });
    manager->Destroy();
}

void FindInMap(benchmark::State& state)
{
    std::unordered_map<std::string, std::string> texts;
    for (int i = 0; i < kCount; ++i)
        texts[GetId(i)] = "Le texte " + std::to_string(i);
    Measure(state, [&] {
        // The result of find is used unchecked, which holds because the map has every id from 0 to
        // kCount - 1.
        ForRandomIds(10 * kCount, [&](const std::string& id) { return texts.find(id)->second.c_str(); });
    });
}

template <bool isSorted>
void AddTexts(benchmark::State& state)
{
    constexpr int kFirst = 1000000; // all have as many digits
    Measure(state, [] {
        const std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create("fra"));
        // 7919 shares no factor with 200,000, so the products modulo 200,000 hit each number
        // exactly once: 0, 7919, 15838 and so on, with i = 26 wrapping to 5894. The largest
        // product, 199,999 * 7919, is about 1.58 billion and still fits an int.
        for (int i = 0; i < 2 * kCount; ++i)
            table->AddLocalizedMessage(GetId(kFirst + (isSorted ? i : i * 7919 % (2 * kCount))).c_str(),
                                       "Text", "Texte");
        // Reading one entry at the end puts into the run any work that the table leaves until it
        // is read.
        Require(table->GetLocalizedMessageByIndex(0, nullptr, nullptr, nullptr));
    });
}

} // namespace

NYX_BENCHMARK(UnsortedTexts, AddTexts<false>, AddTexts<true>);
NYX_BENCHMARK(ReadXLIFF, ReadAndFindTexts, ParseAlone);
NYX_BENCHMARK(Localize, LocalizeThroughThreeManagers, FindInMap);

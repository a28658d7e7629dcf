/*
 * Keeps the generator factories of each class and a table of previews with their reference counts.
 * GetPreviewGenerator asks the factories from the most specific class upwards. Generators then
 * find, register, reference and release their previews here. An id is a position in the table and
 * shifts when an earlier entry goes, so the indexes by target and by preview address hold serials,
 * which are turned into ids when needed. Host code that is called from here may come back and
 * change the table, so entries are looked up again or taken out around such calls.
 */
#include "nyxfilesdk/utilities/previews/preview_manager.h"

#include "nyxfilesdk/scene/shading/shading_object.h"
#include "nyxfilesdk/utilities/previews/preview_generator.h"

#include <algorithm>
#include <ranges>
#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

namespace
{

using KFactories = std::vector<KNyxPreviewGeneratorFactory*>;

/// What a preview shows, and who made it. Objects go by their unique ids: addresses are used again.
struct KRequest
{
    // Takes the target's update id as it is now. Once the target has another one, older entries no
    // longer equal a new request, and a new preview is made.
    KRequest(const KNyxPreviewGenerator& generator, const KNyxObject& target, const KNyxObject* swatchScene)
        : targetId(target.GetUniqueID()), updateId(target.GetUpdateId()),
          generatorClass(generator.GetClassId())
    {
        // Without a swatch scene the id stays unset, which equals only another unset one.
        if (swatchScene)
            swatchSceneId = swatchScene->GetUniqueID();
    }
    bool operator==(const KRequest&) const = default;

    uint64_t targetId;
    int updateId;
    kNyxClassId generatorClass;
    std::optional<uint64_t> swatchSceneId;
};

struct PreviewEntry
{
    uint64_t serial; // rises along the table and, unlike the id, stays
    KRequest request;
    // Serves as the key into byPreview, so that a release still finds the entry when the weak
    // pointer is null.
    const KNyxObject* address; // of the preview, also after its end
    KNyxWeakPointer<KNyxObject> preview;
    KNyxWeakPointer<KNyxObject> generator; // a clone; null when none could be made
    int refCount = 0;
};

/// The serials of the entries that have a key, the oldest first.
template <class Key>
using KSerials = std::unordered_map<Key, std::vector<uint64_t>>;

// The key must be present. Lists that run empty are erased, which lets GetPreviewId take the front
// of a list without a check.
template <class Key>
void RemoveSerial(KSerials<Key>& serials, Key key, uint64_t serial)
{
    const auto found = serials.find(key);
    std::erase(found->second, serial);
    if (found->second.empty())
        serials.erase(found);
}

} // namespace

KNyxPreviewDescriptor::KNyxPreviewDescriptor(const char* semantic, const char* outputClassType)
{
    if (semantic)
        mSemantic = semantic;
    if (outputClassType)
        mOutputClassType = outputClassType;
}

bool KNyxPreviewDescriptor::operator==(const KNyxPreviewDescriptor& other) const
{
    // A descriptor that lacks either part equals none, not even itself.
    return mSemantic && mOutputClassType && mSemantic == other.mSemantic &&
           mOutputClassType == other.mOutputClassType;
}

struct KNyxPreviewManager::KTables
{
    KFactories ListFactories(kNyxClassId classId, bool recursive) const
    {
        KFactories list;
        // Climbs from the class to its parents and puts each list in front of what is there, so
        // the most specific factories come last. With A and B on the parent and C on the class,
        // the list is A, B, C; without recursion it is C.
        for (; classId.IsValid(); classId = recursive ? classId.GetParent() : kNyxClassId()) {
            if (const auto own = factories.find(classId.GetClassIdInfo()); own != factories.end())
                list.insert(list.begin(), own->second.begin(), own->second.end());
        }
        return list;
    }

    PreviewEntry* GetEntry(int id) const
    {
        // A negative id becomes a huge size_t and fails the test. The entries are held by pointer,
        // so a result stays valid while the table grows, until the entry is taken out.
        return size_t(id) < entries.size() ? entries[size_t(id)].get() : nullptr;
    }

    int GetId(uint64_t serial) const
    {
        // The binary search works because serials rise as entries are appended, and erasing keeps
        // the order. With serials 3, 5 and 8, serial 5 has id 1, and id 0 once 3 is gone; 4 lands
        // on 5 and is reported as missing.
        const auto found = std::ranges::lower_bound(entries, serial, {}, &PreviewEntry::serial);
        const bool isThere = found != entries.end() && (*found)->serial == serial;
        return isThere ? int(found - entries.begin()) : kInvalidPreviewIndex;
    }

    // The id must be valid. Both indexes are cleared along with the table, and the ids of all
    // later entries drop by one.
    std::unique_ptr<PreviewEntry> TakeEntry(int id)
    {
        std::unique_ptr<PreviewEntry> entry = std::move(entries[size_t(id)]);
        entries.erase(entries.begin() + id);
        RemoveSerial(byTarget, entry->request.targetId, entry->serial);
        RemoveSerial(byPreview, entry->address, entry->serial);
        return entry;
    }

    std::unordered_map<const KNyxClassIdInfo*, KFactories> factories;
    std::vector<std::unique_ptr<PreviewEntry>> entries;
    KSerials<uint64_t> byTarget;
    KSerials<const KNyxObject*> byPreview;
    // Never counted back, so a serial that is still held somewhere cannot come to mean a newer
    // entry.
    uint64_t nextSerial = 0;
};

KNyxPreviewManager::KNyxPreviewManager(KNyxSdkManager&) : mTables(std::make_unique<KTables>()) {}
KNyxPreviewManager::~KNyxPreviewManager() = default;

// Factories

bool KNyxPreviewManager::RegisterPreviewGeneratorFactory(KNyxPreviewGeneratorFactory* factory,
                                                         kNyxClassId classId, int index)
{
    if (!factory)
        return false;
    KFactories& own = mTables->factories[classId.GetClassIdInfo()];
    if (index == kLowestPreviewIndex)
        index = 0;
    else if (index == kHighestPreviewIndex)
        index = int(own.size());
    // The size itself is allowed and appends: with two factories, 2 is accepted and 3 refused.
    // Other negative values become huge and are refused too.
    if (size_t(index) > own.size())
        return false;
    own.insert(own.begin() + index, factory);
    return true;
}

bool KNyxPreviewManager::UnregisterPreviewGeneratorFactory(KNyxPreviewGeneratorFactory* factory,
                                                           kNyxClassId classId)
{
    KFactories& own = mTables->factories[classId.GetClassIdInfo()];
    // Finds the first match only; a factory that was registered twice for the class stays
    // registered once.
    const auto found = std::ranges::find(own, factory);
    if (found == own.end())
        return false;
    own.erase(found);
    return true;
}

int KNyxPreviewManager::GetPreviewGeneratorFactoryCount(kNyxClassId classId, bool recursive) const
{
    return int(mTables->ListFactories(classId, recursive).size());
}

KNyxPreviewGeneratorFactory* KNyxPreviewManager::GetPreviewGeneratorFactory(kNyxClassId classId, int index,
                                                                            bool recursive) const
{
    // The two end values apply to the nearest class that has factories, not to the joined list.
    // With A and B on the parent and C and D on the class, a recursive index 0 gives A, but
    // kLowestPreviewIndex gives C.
    const bool isEnd = index == kHighestPreviewIndex || index == kLowestPreviewIndex;
    const KFactories list = mTables->ListFactories(classId, recursive && !isEnd);
    if (!isEnd)
        return size_t(index) < list.size() ? list[size_t(index)] : nullptr;
    if (!list.empty())
        return index == kHighestPreviewIndex ? list.back() : list.front();
    // Reached when this class has no factories; the climb ends at the first invalid class id.
    return recursive && classId.IsValid() ? GetPreviewGeneratorFactory(classId.GetParent(), index, recursive)
                                          : nullptr;
}

KNyxPreviewGenerator*
KNyxPreviewManager::GetPreviewGenerator(KNyxObject* object, KNyxPreviewDescriptor descriptor, bool recursive)
{
    if (!object)
        return nullptr;
    const KFactories list = mTables->ListFactories(object->GetClassId(), recursive);
    // Goes backwards, so the object's own class comes before its parents, and a higher index
    // before a lower one. The first factory that accepts decides, even if it then creates nothing.
    for (KNyxPreviewGeneratorFactory* factory : list | std::views::reverse) {
        if (factory->CanGeneratePreviewFor(object, descriptor))
            return factory->CreatePreviewGenerator(object, descriptor);
    }
    return nullptr;
}

// Previews

int KNyxPreviewManager::FindPreview(const KNyxPreviewGenerator* generator, const KNyxObject* target,
                                    const KNyxSwatchScene* swatchScene) const
{
    if (!generator || !target)
        return kInvalidPreviewIndex;
    const KRequest request(*generator, *target, swatchScene);
    const auto found = mTables->byTarget.find(request.targetId);
    if (found == mTables->byTarget.end())
        return kInvalidPreviewIndex;

    const std::vector<uint64_t> serials = found->second; // a host's Compare may change the table
    for (uint64_t serial : serials) {
        // A serial whose entry has gone meanwhile gives no entry and is passed over.
        const PreviewEntry* entry = mTables->GetEntry(mTables->GetId(serial));
        // Compare comes last, and the entry is not used after it, since it may be gone by then;
        // the id is looked up afresh for the same reason. An entry without a clone is never
        // shared.
        if (entry && entry->request == request && entry->preview && entry->generator &&
            entry->generator->Compare(const_cast<KNyxPreviewGenerator*>(generator), eNyxCompare(0)))
            return mTables->GetId(serial);
    }
    return kInvalidPreviewIndex;
}

int KNyxPreviewManager::RegisterPreview(const KNyxObject* target, const KNyxPreviewGenerator* generator,
                                        const KNyxSwatchScene* swatchScene, KNyxObject* preview)
{
    if (!target || !generator || !preview)
        return kInvalidPreviewIndex;
    const KRequest request(*generator, *target, swatchScene);
    // Cloned before the serial is drawn: should Clone register previews itself, the serials still
    // rise along the table.
    KNyxObject* clone = generator->Clone(nullptr, KNyxObject::eCloneCopy);
    const uint64_t serial = mTables->nextSerial++;
    mTables->entries.emplace_back(new PreviewEntry{serial, request, preview, preview, clone});
    mTables->byTarget[request.targetId].push_back(serial);
    mTables->byPreview[preview].push_back(serial);
    // Good only until an earlier entry is removed. The count is still 0, so the caller has to call
    // RefPreview.
    return int(mTables->entries.size()) - 1;
}

void KNyxPreviewManager::RefPreview(int id)
{
    if (PreviewEntry* entry = mTables->GetEntry(id))
        ++entry->refCount;
}

int KNyxPreviewManager::UnrefPreview(int id, KNyxPreviewGenerator* generator)
{
    if (!generator || !mTables->GetEntry(id))
        return kInvalidPreviewIndex;
    if (const int left = --mTables->GetEntry(id)->refCount; left != 0)
        return left;

    // Out of the table first: a host that destroys one preview may release others.
    const std::unique_ptr<PreviewEntry> entry = mTables->TakeEntry(id);
    // The generator that releases last destroys the preview, which need not be the one that made
    // it. A preview that has already ended is skipped.
    if (entry->preview)
        generator->DestroyPreview(entry->preview);
    // The clone was made for this entry alone and ends with it.
    if (entry->generator)
        entry->generator->Destroy();
    return 0;
}

int KNyxPreviewManager::GetRefCount(int id) const
{
    const PreviewEntry* entry = mTables->GetEntry(id);
    return entry ? entry->refCount : 0;
}

const KNyxObject* KNyxPreviewManager::GetPreview(int id) const
{
    const PreviewEntry* entry = mTables->GetEntry(id);
    return entry ? static_cast<KNyxObject*>(entry->preview) : nullptr;
}

int KNyxPreviewManager::GetPreviewId(const KNyxObject* preview) const
{
    // Where a new preview has the address of a destroyed one, the old entry takes the releases first: so
    // none that was meant for it can end the new one.
    const auto found = mTables->byPreview.find(preview);
    // The front is the oldest entry with this address. Its serial is turned into an id here
    // because the position may have changed since it was registered.
    return found == mTables->byPreview.end() ? kInvalidPreviewIndex : mTables->GetId(found->second.front());
}

} // namespace nyxsdk_cm_infra

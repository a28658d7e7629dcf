#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/chunks.h"

#include <string>
#include <unordered_map>

// A database's sections and its three lists. Nothing is found or changed here while an error is pending.
namespace nyxsdk_cm_infra::vtsftk
{

enum EDatabaseKinds {
    eM3dOnly = 1 << M3D_DB,
    eScenes = eM3dOnly | 1 << CMAGIC_DB,
    eScenesAndLibraries = eScenes | 1 << MLIB_DB
};

/// Whether work on the database can begin: it is given, has a tree and is of one of the kinds.
bool IsUsable(databasevts* db, EDatabaseKinds kinds = eScenes);
/// The same for both; false without an error when they are one.
bool CanCopy(databasevts* destination, databasevts* source, EDatabaseKinds kinds = eScenes);

/// MDATA or KFDATA.
chunkvts* FindSection(databasevts* db, uint32_t tag);
chunkvts* FindOrAddSection(databasevts* db, uint32_t tag);
/// The KFHDR, added when it is missing, to be changed.
kfhdrdatavts* EditKeyframerHeader(databasevts* db);
constexpr int32_t kCurrentVersion = 3;

enum EList { eObjects, eMaterials, eNodes };

/// Some entries of a list: the objects that hold a chunk of the tag, the nodes of the tag, or all materials.
struct KFamily
{
    EList mList;
    uint32_t mTag = 0;
};
/// In place of a tag: a light without a spot.
constexpr uint32_t kOmnilight = 0x10000;

bool IsMember(KFamily family, chunkvts* chunk);
uint32_t CountMembers(databasevts* db, KFamily family);
void ListNames(databasevts* db, KFamily family, namelistvts** list);
chunkvts* FindByIndex(databasevts* db, KFamily family, uint32_t index);
/// Nodes have their names for each tag; objects of all families share theirs.
chunkvts* FindByName(databasevts* db, KFamily family, std::string_view name);
/// The name under which the chunk is listed; null when it has none.
KMemoryPtr<char> GetListedName(chunkvts* chunk);

enum class EPlace { eOfNamesake, eOfNewEntry };
/// Takes a finished entry in. The extended data of the namesake that it replaces goes under the holder.
void PutEntry(databasevts* db, KChunkPtr entry, chunkvts* holder, EPlace place = EPlace::eOfNamesake);
void DeleteEntry(databasevts* db, chunkvts* entry);
/// Replaces a namesake. Null copies nothing.
void CopyEntry(databasevts* destination, chunkvts* entry);
void ReleaseLists(databasevts* db);
bool InitChunkList(chunklistvts** list, size_t count);

constexpr bool IsTarget(uint32_t tag) { return tag == TARGET_NODE_TAG || tag == L_TARGET_NODE_TAG; }

/// 0 for a node that has no target.
constexpr uint32_t TargetTagOf(uint32_t tag)
{
    return tag == CAMERA_NODE_TAG ? TARGET_NODE_TAG : tag == SPOTLIGHT_NODE_TAG ? L_TARGET_NODE_TAG : 0;
}

/// Finds the node that a PARENT_NAME means.
class KParentFinder
{
public:
    /// In the order of the tree.
    void Add(const chunkvts* node, std::string listedName);
    const chunkvts* FindParentOf(chunkvts* node) const;

private:
    std::unordered_map<const chunkvts*, std::string> mNames;
    std::unordered_map<std::string_view, const chunkvts*> mNodes; // the keys lie in mNames
};

} // namespace nyxsdk_cm_infra::vtsftk

/// What all families do alike: for Mesh, GetMeshCountvts and GetMeshNameListvts.
#define NYXSDK_VTS_COUNT_AND_NAMES(Kind, ...)                                                                \
    uint32_t Get##Kind##Countvts(databasevts* db) { return CountMembers(db, {__VA_ARGS__}); }                \
    void Get##Kind##NameListvts(databasevts* db, namelistvts** list) { ListNames(db, {__VA_ARGS__}, list); }

/// The same for named objects, with their deletes and copies.
#define NYXSDK_VTS_OBJECT_FAMILY(Kind, tag)                                                                  \
    NYXSDK_VTS_COUNT_AND_NAMES(Kind, eObjects, tag)                                                          \
    void Delete##Kind##ByIndexvts(databasevts* db, uint32_t index)                                           \
    {                                                                                                        \
        DeleteNamedObjectByIndexvts(db, tag, index);                                                         \
    }                                                                                                        \
    void Delete##Kind##ByNamevts(databasevts* db, const char* name) { DeleteNamedObjectvts(db, name); }      \
    void Copy##Kind##ByIndexvts(databasevts* destination, databasevts* source, uint32_t index)               \
    {                                                                                                        \
        CopyNamedObjectByIndexvts(destination, source, tag, index);                                          \
    }                                                                                                        \
    void Copy##Kind##ByNamevts(databasevts* destination, databasevts* source, const char* name)              \
    {                                                                                                        \
        CopyNamedObjectvts(destination, source, name);                                                       \
    }

// The five kinds of keyframer nodes as records.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/record_fields.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// There is one ambient node for this code, and putting, copying and deleting all find it by this
// fixed name.
constexpr const char* kAmbientName = "$AMBIENT$";
// An object node of this name has no mesh to take its bounds from, so only such nodes get a
// BOUNDBOX chunk.
constexpr std::string_view kDummyName = "$$$DUMMY";
// Goes into both the NODE_ID chunk and the node header of nodes that are built here.
constexpr int16_t kNoNumber = -1;
// Works only as long as no record has a value array as its very first member, since that would be
// taken for a track without values.
constexpr size_t kNoValues = 0; // in place of an offset

/// Where the four members of a track lie in a record.
struct KTrack
{
    // Not unique within a kind: a camera's own positions and those of its target both use
    // POS_TRACK_TAG, and mIsOfTarget tells them apart.
    uint32_t mTag;
    // Offsets let the untyped functions below handle tracks of any record type through a void
    // pointer.
    size_t mCount, mFlags, mKeys, mValues;
    // What InitTrack copies into each new key. Its 16 bytes are the upper limit for the size of
    // one value.
    float mNewValue[4] = {};
    bool mIsOfTarget = false;
};

// Ties a node tag to the tracks of its record, so that the templates below need no code per kind.
struct KNodeKind
{
    uint32_t mTag;
    // InitMotion pairs counts with tracks purely by position, so reordering a table changes which
    // track a count creates.
    std::span<const KTrack> mTracks; // in the order of the file, which is that of the counts of the Init…
};

// clang-format off
#define KEYS(Record, stem) offsetof(Record, n##stem##keys), offsetof(Record, stem##flags), offsetof(Record, stem##keys)
// Pastes the member names together: the stem pos gives nposkeys, posflags and poskeys. The value
// array follows no such pattern and is named separately.
#define TRACK(Record, stem, values) KEYS(Record, stem), offsetof(Record, values)
// New colour keys are white.
constexpr KTrack kAmbientTracks[] = {
    {COL_TRACK_TAG,   TRACK(kfambientvts, col, colors), {1, 1, 1}},
};
// New rotations are {0, 0, 0, 1} and new scales 1, so that fresh keys don't flatten the object.
// Morph and hide stand last because InitObjectMotionvts has no counts for them. Hide keys carry no
// values at all.
constexpr KTrack kObjectTracks[] = {
    {POS_TRACK_TAG,   TRACK(kfmeshvts, pos, positions)},
    {ROT_TRACK_TAG,   TRACK(kfmeshvts, rot, rotations), {0, 0, 0, 1}},
    {SCL_TRACK_TAG,   TRACK(kfmeshvts, scl, scales), {1, 1, 1}},
    {MORPH_TRACK_TAG, TRACK(kfmeshvts, morph, morphnames)},
    {HIDE_TRACK_TAG,  KEYS(kfmeshvts, hide), kNoValues},
};
// As with the ambient light, new colour keys are white.
constexpr KTrack kOmnilightTracks[] = {
    {POS_TRACK_TAG,   TRACK(kfomnivts, pos, positions)},
    {COL_TRACK_TAG,   TRACK(kfomnivts, col, colors), {1, 1, 1}},
};
// Unlike those of the omnilight, new colour keys are black here. Hotspot and falloff both start at
// 90. The last track belongs to the target node but is kept in the spotlight's record.
constexpr KTrack kSpotlightTracks[] = {
    {POS_TRACK_TAG,   TRACK(kfspotvts, pos, positions)},
    {COL_TRACK_TAG,   TRACK(kfspotvts, col, colors)},
    {HOT_TRACK_TAG,   TRACK(kfspotvts, hot, hotspots), {90}},
    {FALL_TRACK_TAG,  TRACK(kfspotvts, fall, falloffs), {90}},
    {ROLL_TRACK_TAG,  TRACK(kfspotvts, roll, rolls)},
    {POS_TRACK_TAG,   TRACK(kfspotvts, tpos, tpositions), {}, true},
};
// New field-of-view keys start at 60. The target's positions come last, as for spotlights, to
// match ntposkeys at the end of the init call.
constexpr KTrack kCameraTracks[] = {
    {POS_TRACK_TAG,   TRACK(kfcameravts, pos, positions)},
    {FOV_TRACK_TAG,   TRACK(kfcameravts, fov, fovs), {60}},
    {ROLL_TRACK_TAG,  TRACK(kfcameravts, roll, rolls)},
    {POS_TRACK_TAG,   TRACK(kfcameravts, tpos, tpositions), {}, true},
};

// The record type alone selects tag and tracks. A type without a specialisation would compile, but
// with tag 0 and no tracks.
template <class Record> constexpr KNodeKind kKind = {};
template <> constexpr KNodeKind kKind<kfambientvts> = {AMBIENT_NODE_TAG,   kAmbientTracks};
template <> constexpr KNodeKind kKind<kfmeshvts>    = {OBJECT_NODE_TAG,    kObjectTracks};
template <> constexpr KNodeKind kKind<kfomnivts>    = {LIGHT_NODE_TAG,     kOmnilightTracks};
template <> constexpr KNodeKind kKind<kfspotvts>    = {SPOTLIGHT_NODE_TAG, kSpotlightTracks};
template <> constexpr KNodeKind kKind<kfcameravts>  = {CAMERA_NODE_TAG,    kCameraTracks};

#define MEMBER(member) NYXSDK_VTS_MEMBER(kfmeshvts, member)
// The conditions decide what is written: an instance name if it is not empty, bounds only for
// dummies, and the smoothing angle only if bit 0 of flags2 is set. The pivot has no condition.
constexpr KRecordField<kfmeshvts> kObjectFields[] = {
    {INSTANCE_NAME, MEMBER(instance),    kName,  [](const kfmeshvts& node) { return node.instance[0] != 0; }},
    {BOUNDBOX,      MEMBER(boundmin),    kValue, [](const kfmeshvts& node) { return NameIn(node.name) == kDummyName; }},
    {MORPH_SMOOTH,  MEMBER(morphsmooth), kValue, [](const kfmeshvts& node) { return (node.flags2 & 1) != 0; }},
    {PIVOT,         MEMBER(pivot),       kValue},
};
// clang-format on

template <class Record>
constexpr bool kIsAmbient = kKind<Record>.mTag == AMBIENT_NODE_TAG;
template <class Record>
constexpr bool kIsObject = kKind<Record>.mTag == OBJECT_NODE_TAG;
// TargetTagOf gives 0 for kinds without a target, which leaves cameras and spotlights.
template <class Record>
constexpr bool kHasTarget = TargetTagOf(kKind<Record>.mTag) != 0;

// Tracks

size_t GetValueSize(uint32_t tag) { return LayoutOf(tag).mFields[0].GetValueSize(); }

// Tells whether a track is fit to store or write. A hide track with 3 keys and null values is
// whole, as its values have size 0, while a position track without values is not.
bool IsWhole(uint32_t tag, const trackdatavts& data)
{
    return data.header.keycount && data.keys && (data.values || GetValueSize(tag) == 0);
}

// The result is a view: its pointers still belong to the record, so it must not be freed or stored
// elsewhere without a copy.
trackdatavts GetTrack(const void* record, const KTrack& track)
{
    return {{MemberAt<uint16_t>(record, track.mFlags), 0, 0, MemberAt<uint32_t>(record, track.mCount)},
            MemberAt<keyheadervts*>(record, track.mKeys),
            track.mValues != kNoValues ? MemberAt<void*>(record, track.mValues) : nullptr};
}

/// Takes the arrays over and frees the former ones. Where one is missing, the track has no keys.
void SetTrack(void* record, const KTrack& track, trackdatavts data)
{
    // As the former arrays are freed before the new ones are stored, data must not point to arrays
    // the record already holds.
    trackdatavts former = GetTrack(record, track);
    Free(former.keys);
    Free(former.values);
    // Half a track, such as keys whose values could not be allocated, is dropped. Count, flags and
    // pointers then all become zero, so the record never shows keys without their values.
    if (!IsWhole(track.mTag, data)) {
        Free(data.keys);
        Free(data.values);
        data = {};
    }
    MemberAt<uint32_t>(record, track.mCount) = data.header.keycount;
    MemberAt<uint16_t>(record, track.mFlags) = data.header.flags;
    MemberAt<keyheadervts*>(record, track.mKeys) = data.keys;
    // Without this check a hide track would write a pointer over the start of the record.
    if (track.mValues != kNoValues)
        MemberAt<void*>(record, track.mValues) = data.values;
}

// Storing an empty track frees the former arrays and zeroes count, flags and pointers, so clearing
// twice does no harm.
void ClearTracks(void* record, const KNodeKind& kind)
{
    for (const KTrack& track : kind.mTracks)
        SetTrack(record, track, {});
}

// Replaces a track with count keys whose headers are zeroed and whose values are all the track's
// starting value.
bool InitTrack(void* record, const KTrack& track, uint32_t count)
{
    const size_t size = GetValueSize(track.mTag);
    auto* keys = static_cast<keyheadervts*>(AllocateZeroed(count, sizeof(keyheadervts)));
    // Values are tried only once there are keys, so a null here stands for the failure of either
    // allocation.
    auto* values = static_cast<char*>(keys ? Allocate(count * size) : nullptr);
    // Two new field-of-view keys, for example, both get 60.
    for (size_t i = 0; values && i < count; ++i)
        std::memcpy(values + i * size, track.mNewValue, size);
    // Called after a failure too: SetTrack then frees the keys that were made and leaves the track
    // empty.
    SetTrack(record, track, {{0, 0, 0, count}, keys, values});
    return values != nullptr;
}

void ReadTrack(chunkvts* chunk, const KTrack& track, void* record)
{
    // A missing chunk leaves the track in the record as it was.
    if (const KData<trackdatavts> data{chunk}) {
        const size_t count = data->header.keycount;
        // Take hands the arrays over instead of copying them. If either can't be had, SetTrack
        // drops the other.
        SetTrack(record, track,
                 {data->header, data.Take(data->keys, count * sizeof(keyheadervts)),
                  data.Take(data->values, count * GetValueSize(track.mTag))});
    }
}

/// Adds a copy.
void AddTrack(chunkvts* node, uint32_t tag, const trackdatavts& track)
{
    // For a hide track the value size is 0, so only its keys have any bytes to copy.
    const size_t count = track.header.keycount;
    if (auto* data = NewData<trackdatavts>(Add(node, tag)))
        *data = {track.header,
                 static_cast<keyheadervts*>(Duplicate(track.keys, count * sizeof(keyheadervts))),
                 Duplicate(track.values, count * GetValueSize(tag))};
}

void AddHostsTrack(chunkvts* node, uint32_t tag, uint32_t count, uint16_t flags, const keyheadervts* keys,
                   const void* values)
{
    // The casts only serve to fit the struct. AddTrack duplicates both arrays, so the host's data
    // is not written to and stays the host's.
    const trackdatavts track = {
        {flags, 0, 0, count}, const_cast<keyheadervts*>(keys), const_cast<void*>(values)};
    // An incomplete track adds nothing and raises no error here. A roll track of 0 keys is the
    // exception and still gets its chunk.
    if (!errorpendingvts && AreGiven(node) && (IsWhole(tag, track) || (tag == ROLL_TRACK_TAG && count == 0)))
        AddTrack(node, tag, track);
}

// Nodes

chunkvts* AddHeader(chunkvts* node, std::string_view name, uint16_t flags1, uint16_t flags2)
{
    chunkvts* header = Add(node, NODE_HDR);
    if (auto* data = NewData<nodehdrdatavts>(header))
        *data = {DuplicateText(name), flags1, flags2, kNoNumber};
    // Handed back because the parent's name goes below the header, not directly below the node.
    return header;
}

// The caller owns the node until it is put into a database. The ambient node gets no parent name.
KChunkPtr NewNode(uint32_t tag, std::string_view name, uint16_t flags1, uint16_t flags2,
                  std::string_view parent)
{
    KChunkPtr node = NewChunk(tag);
    SetValue(Add(node.get(), NODE_ID), &kNoNumber);
    chunkvts* header = AddHeader(node.get(), name, flags1, flags2);
    if (tag != AMBIENT_NODE_TAG)
        SetText(Add(header, PARENT_NAME), parent);
    return node;
}

/// A node that is got and put again stays with its parent, also among namesakes.
void PutNode(databasevts* db, KChunkPtr node)
{
    // Kept because node is moved from below, while PutEntry still needs the plain pointer.
    chunkvts* chunk = node.get();
    if (const KMemoryPtr<char> name = GetListedName(chunk)) {
        // The search includes the tag, so a camera does not pick up the parent of a light with the
        // same name.
        const KData<parentnamevts> former(
            Find(FindByName(db, {eNodes, chunk->tag}, name.get()), PARENT_NAME));
        // A name alone can't tell namesakes apart, so the parent's number is carried over from the
        // node being replaced. Without a former parent entry the new one stays as built.
        if (const KData<parentnamevts> parent{former ? Find(chunk, PARENT_NAME) : nullptr})
            parent->node = former->node;
    }
    PutEntry(db, std::move(node), chunk);
}

/// A target stands before its camera or light. Null removes the former one.
void PutTarget(databasevts* db, KChunkPtr target, uint32_t tagOfOwner, std::string_view name)
{
    chunkvts* owner = FindByName(db, {eNodes, tagOfOwner}, name);
    chunkvts* former = FindByName(db, {eNodes, TargetTagOf(tagOfOwner)}, name);
    if (!target || errorpendingvts)
        return DeleteEntry(db, former);
    // A former target is replaced through PutNode. Without an owner there is no place to look for
    // either: PutMotion puts the owner right afterwards, behind the target.
    if (former || !owner)
        return PutNode(db, std::move(target));
    // Holding the address of the link rather than a chunk makes the first child no special case.
    // The owner must be a child of KFDATA, as the walk ends only there.
    chunkvts** link = &FindSection(db, KFDATA)->children;
    while (*link != owner)
        link = &(*link)->sibling;
    // The target is tied to its owner before the link lets go of the KChunkPtr. A list of A,
    // camera becomes A, target, camera.
    target->sibling = owner;
    *link = target.release();
    // The node was linked by hand and not through PutEntry, so the list of nodes has to be marked
    // as changed here.
    db->nodelistdirty = true;
}

/// Only the ambient light can do without a header.
bool ReadFlags(chunkvts* node, uint16_t& flags1, uint16_t& flags2)
{
    const KData<nodehdrdatavts> header(Find(node, NODE_HDR));
    // For an ambient node without a header the result is true and both flags keep the values the
    // caller gave them.
    if (!header)
        return node->tag == AMBIENT_NODE_TAG || Fail(ERR_UNFOUND_CHUNK);
    flags1 = header->flags1;
    flags2 = header->flags2;
    return true;
}

// Records

template <class Record>
void InitMotion(Record** record, std::initializer_list<uint32_t> counts)
{
    // An existing record is kept with its contents, and only a null one is created.
    if (!AreGiven(record) || (!*record && !InitRecord(record)))
        return;
    // Only the ambient light starts from cleared tracks, so a count of 0 empties its track. For
    // the other kinds a 0 leaves the track as it was.
    if (kIsAmbient<Record>)
        ClearTracks(*record, kKind<Record>);
    // There must be no more counts than tracks. Fewer are fine, and the tracks left over are not
    // touched.
    const KTrack* track = kKind<Record>.mTracks.data();
    for (uint32_t count : counts) {
        // Counts of 2, 0 and 1 for an object make two position keys, leave the rotations alone and
        // make one scale key. After a failure the tracks already made stay.
        if (count && !InitTrack(*record, *track, count))
            return;
        ++track;
    }
}

template <class Record>
void ReleaseMotion(Record** record)
{
    // A null record is passed over. Otherwise the tracks go first, as the record holds the
    // pointers to their arrays.
    if (AreGiven(record) && *record) {
        ClearTracks(*record, kKind<Record>);
        Free(*record);
    }
}

// Reads into a local record and hands it over only when everything has worked, so a failed read
// leaves the caller's record unchanged.
template <class Record>
void ReadMotion(chunkvts* node, chunkvts* target, Record** record)
{
    if (!AreGiven(node, record) || errorpendingvts)
        return;
    // Only object nodes are checked for their tag. For the other kinds the caller must pass a node
    // that fits the record.
    if (kIsObject<Record> && node->tag != OBJECT_NODE_TAG)
        return PushErrorvts(ERR_WRONG_OBJECT);
    Record motion;
    if (!ReadFlags(node, motion.flags1, motion.flags2))
        return;
    // Ambient records have neither name nor parent, so this must not even be compiled for them.
    if constexpr (!kIsAmbient<Record>) {
        kName.mRead(Find(node, NODE_HDR), motion.name, sizeof(motion.name));
        GetParentNamevts(node, motion.parent);
    }
    if constexpr (kIsObject<Record>) {
        // The chunk is optional, and without it the record must not keep a stray value.
        motion.morphsmooth = 0;
        ReadFields(node, kObjectFields, motion);
    }
    if constexpr (kHasTarget<Record>) {
        // A target without a header raises an error, and the whole read is then given up below.
        if (target && ReadFlags(target, motion.tflags1, motion.tflags2))
            GetParentNamevts(target, motion.tparent);
    }
    for (const KTrack& track : kKind<Record>.mTracks)
        ReadTrack(Find(track.mIsOfTarget ? target : node, track.mTag), track, &motion);

    // On failure the arrays already taken belong to nobody but motion, so they are freed here.
    if (errorpendingvts || (!*record && !InitRecord(record)))
        return ClearTracks(&motion, kKind<Record>);
    // The former arrays are freed before their pointers are overwritten. After the assignment the
    // record owns what motion points to, so motion must not be cleared.
    ClearTracks(*record, kKind<Record>);
    **record = motion;
}

template <class Record>
void GetMotion(databasevts* db, chunkvts* node, Record** record)
{
    // If no node was found, an existing record keeps its contents and no error is raised here.
    if (node)
        ReadMotion(node, GetTargetNodevts(db, node), record);
}

/// The kinds differ in what they ask of the database.
template <class Record>
void GetMotionByIndex(databasevts* db, uint32_t index, Record** record)
{
    // By index, only objects ask for a usable database. The other kinds need just a non-null one.
    if (AreGiven(db, record) && (!kIsObject<Record> || IsUsable(db)))
        GetMotion(db, FindByIndex(db, {eNodes, kKind<Record>.mTag}, index), record);
}

template <class Record>
void GetMotionByName(databasevts* db, const char* name, Record** record)
{
    // By name it is the cameras and spotlights, the kinds with targets, that ask for a usable
    // database.
    if (AreGiven(db, name, record) && (!kHasTarget<Record> || IsUsable(db)))
        GetMotion(db, FindByName(db, {eNodes, kKind<Record>.mTag}, name), record);
}

// Cameras are refused unless the database is of type M3D_DB, and the ambient light if there is no
// top chunk yet. All kinds then still need a usable database.
bool TakesNodes(databasevts* db, uint32_t tag)
{
    const bool isRefused =
        tag == CAMERA_NODE_TAG ? GetDatabaseTypevts(db) != M3D_DB : tag == AMBIENT_NODE_TAG && !db->topchunk;
    return isRefused ? Fail(ERR_INVALID_DATA) : IsUsable(db);
}

// Builds the node, and a target where the kind has one, outside the database from copies of the
// record's data. Both are then put in, the target first.
template <class Record>
void PutMotion(databasevts* db, const Record* record)
{
    constexpr uint32_t kTag = kKind<Record>.mTag;
    if (!AreGiven(db, record) || !TakesNodes(db, kTag))
        return;
    // An empty target is meaningful: PutTarget takes it as the wish to remove the former one.
    KChunkPtr node, target;
    if constexpr (kIsAmbient<Record>)
        node = NewNode(kTag, kAmbientName, record->flags1, record->flags2, {});
    else
        node = NewNode(kTag, NameIn(record->name), record->flags1, record->flags2, NameIn(record->parent));
    if constexpr (kIsObject<Record>)
        PutFields(node.get(), kObjectFields, *record);
    if constexpr (kHasTarget<Record>) {
        // The same three members that IsWhole asks for, so whenever the loop below adds a target
        // track there is a target to take it.
        if (record->ntposkeys && record->tposkeys && record->tpositions)
            target = NewNode(TargetTagOf(kTag), NameIn(record->name), record->tflags1, record->tflags2,
                             NameIn(record->tparent));
    }
    for (const KTrack& track : kKind<Record>.mTracks)
        if (const trackdatavts data = GetTrack(record, track); IsWhole(track.mTag, data))
            AddTrack(track.mIsOfTarget ? target.get() : node.get(), track.mTag, data);

    // Goes before the node itself, so that a new target comes to stand ahead of its owner.
    if constexpr (kHasTarget<Record>)
        PutTarget(db, std::move(target), kTag, NameIn(record->name));
    PutNode(db, std::move(node));
}

} // namespace

// Parts of nodes, for hosts that build them by hand

void AddNodeIdvts(chunkvts* node) { SetValue(NewChildChunkvts(NODE_ID, node), &kNoNumber); }

void AddNodeHeadervts(const char* name, uint16_t flags1, uint16_t flags2, const char* parent, chunkvts* node)
{
    // The name must be given, but parent may be null, and the header then gets no parent chunk.
    if (!errorpendingvts && AreGiven(name, node))
        AddParentNamevts(AddHeader(node, name, flags1, flags2), parent);
}

void AddParentNamevts(chunkvts* header, const char* name)
{
    // Only null is skipped. An empty name still adds the chunk.
    if (name)
        SetText(NewChildChunkvts(PARENT_NAME, header), name);
}

// Gives an empty name if the node has no parent entry. The array bound in the signature is not
// enforced, so the buffer must have room for sizeof(kfmeshvts::parent) bytes.
void GetParentNamevts(chunkvts* node, char name[22])
{
    if (!AreGiven(name))
        return;
    const KData<parentnamevts> parent(Find(node, PARENT_NAME));
    const std::string_view text = TextOf(parent ? parent->name : nullptr);
    // copy returns the number of characters copied, which is where the closing zero belongs: for
    // "Arm" that is name[3]. Longer names are cut to leave room for it.
    name[text.copy(name, sizeof(kfmeshvts::parent) - 1)] = 0;
}

void AddPositionTrackvts(uint32_t count, uint16_t flags, const keyheadervts* keys, const pointvts* values,
                         chunkvts* node)
{
    AddHostsTrack(node, POS_TRACK_TAG, count, flags, keys, values);
}

void AddColorTrackvts(uint32_t count, uint16_t flags, const keyheadervts* keys, const fcolorvts* values,
                      chunkvts* node)
{
    AddHostsTrack(node, COL_TRACK_TAG, count, flags, keys, values);
}

void AddRollTrackvts(uint32_t count, uint16_t flags, const keyheadervts* keys, const float* values,
                     chunkvts* node)
{
    // The one kind of track that is also written with a count of 0.
    AddHostsTrack(node, ROLL_TRACK_TAG, count, flags, keys, values);
}

// Puts a target together from the functions above, below kfdata. A nonzero isOfCamera picks the
// tag for camera targets, zero the one for light targets.
chunkvts* AddTargetNodevts(const char* parent, uint32_t count, uint16_t flags, const keyheadervts* keys,
                           const pointvts* positions, const char* name, uint16_t flags1, uint16_t flags2,
                           int32_t isOfCamera, chunkvts* kfdata)
{
    chunkvts* node = NewChildChunkvts(isOfCamera ? TARGET_NODE_TAG : L_TARGET_NODE_TAG, kfdata);
    AddNodeIdvts(node);
    AddNodeHeadervts(name, flags1, flags2, parent, node);
    AddPositionTrackvts(count, flags, keys, positions, node);
    return node;
}

// The five kinds

void InitAmbientLightMotionvts(kfambientvts** record, uint32_t ncolkeys) { InitMotion(record, {ncolkeys}); }

// Morph and hide tracks can't be created here. In an existing record they stay as they are.
void InitObjectMotionvts(kfmeshvts** record, uint32_t nposkeys, uint32_t nrotkeys, uint32_t nsclkeys)
{
    InitMotion(record, {nposkeys, nrotkeys, nsclkeys});
}

void InitOmnilightMotionvts(kfomnivts** record, uint32_t nposkeys, uint32_t ncolkeys)
{
    InitMotion(record, {nposkeys, ncolkeys});
}

void InitSpotlightMotionvts(kfspotvts** record, uint32_t nposkeys, uint32_t ncolkeys, uint32_t nhotkeys,
                            uint32_t nfallkeys, uint32_t nrollkeys, uint32_t ntposkeys)
{
    // The order must be that of kSpotlightTracks. All counts have the same type, so the compiler
    // would not notice a swap.
    InitMotion(record, {nposkeys, ncolkeys, nhotkeys, nfallkeys, nrollkeys, ntposkeys});
}

void InitCameraMotionvts(kfcameravts** record, uint32_t nposkeys, uint32_t nfovkeys, uint32_t nrollkeys,
                         uint32_t ntposkeys)
{
    // Pairs with kCameraTracks by position, with the target's positions last.
    InitMotion(record, {nposkeys, nfovkeys, nrollkeys, ntposkeys});
}

// The ambient light has no target, so null is passed and no track of its table asks for one.
void ReadAmbientLightMotionvts(chunkvts* node, kfambientvts** record) { ReadMotion(node, nullptr, record); }
void ReadObjectMotionvts(chunkvts* node, kfmeshvts** record) { ReadMotion(node, nullptr, record); }
void ReadOmnilightMotionvts(chunkvts* node, kfomnivts** record) { ReadMotion(node, nullptr, record); }
void ReadSpotlightMotionvts(chunkvts* node, chunkvts* target, kfspotvts** record)
{
    ReadMotion(node, target, record);
}
// target may be null. The target's flags and parent are then not read.
void ReadCameraMotionvts(chunkvts* node, chunkvts* target, kfcameravts** record)
{
    ReadMotion(node, target, record);
}

void ReleaseAmbientLightMotionvts(kfambientvts** record) { ReleaseMotion(record); }
// Asks for the first ambient node, whatever its name, whereas deleting and copying go by
// kAmbientName.
void GetAmbientLightMotionvts(databasevts* db, kfambientvts** record) { GetMotionByIndex(db, 0, record); }
void PutAmbientLightMotionvts(databasevts* db, const kfambientvts* record) { PutMotion(db, record); }
void DeleteAmbientLightMotionvts(databasevts* db) { DeleteNodeByNamevts(db, kAmbientName, AMBIENT_NODE_TAG); }

void CopyAmbientLightMotionvts(databasevts* destination, databasevts* source)
{
    CopyNodeByNamevts(destination, source, kAmbientName, AMBIENT_NODE_TAG);
}

// Writes out the public functions for one kind of node. The tag comes from the record type through
// kKind, so the two can't disagree. The ambient light is kept out because it is not chosen by
// index or name.
#define MOTION_FAMILY(Kind, Record)                                                                          \
    NYXSDK_VTS_COUNT_AND_NAMES(Kind##Node, eNodes, kKind<Record>.mTag)                                       \
    void Release##Kind##Motionvts(Record** record) { ReleaseMotion(record); }                                \
    void Put##Kind##Motionvts(databasevts* db, const Record* record) { PutMotion(db, record); }              \
    void Get##Kind##MotionByIndexvts(databasevts* db, uint32_t index, Record** record)                       \
    {                                                                                                        \
        GetMotionByIndex(db, index, record);                                                                 \
    }                                                                                                        \
    void Get##Kind##MotionByNamevts(databasevts* db, const char* name, Record** record)                      \
    {                                                                                                        \
        GetMotionByName(db, name, record);                                                                   \
    }                                                                                                        \
    void Delete##Kind##MotionByIndexvts(databasevts* db, uint32_t index)                                     \
    {                                                                                                        \
        DeleteNodeByIndexvts(db, index, kKind<Record>.mTag);                                                 \
    }                                                                                                        \
    void Delete##Kind##MotionByNamevts(databasevts* db, const char* name)                                    \
    {                                                                                                        \
        DeleteNodeByNamevts(db, name, kKind<Record>.mTag);                                                   \
    }                                                                                                        \
    void Copy##Kind##MotionByIndexvts(databasevts* destination, databasevts* source, uint32_t index)         \
    {                                                                                                        \
        CopyNodeByIndexvts(destination, source, index, kKind<Record>.mTag);                                  \
    }                                                                                                        \
    void Copy##Kind##MotionByNamevts(databasevts* destination, databasevts* source, const char* name)        \
    {                                                                                                        \
        CopyNodeByNamevts(destination, source, name, kKind<Record>.mTag);                                    \
    }

// The first argument becomes part of the function names, as in GetCameraMotionByNamevts, so
// changing it changes the interface for hosts.
MOTION_FAMILY(Object, kfmeshvts)
MOTION_FAMILY(Omnilight, kfomnivts)
MOTION_FAMILY(Spotlight, kfspotvts)
MOTION_FAMILY(Camera, kfcameravts)

} // namespace nyxsdk_cm_infra

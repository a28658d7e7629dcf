/*
 * Carries lights and cameras between their chunks in a database and records that the caller holds.
 * Reading finds the object through the lists, resets the record and fills it from tables that pair
 * chunk tags with members; putting runs the same tables the other way into a new object and hands
 * that to PutEntry. A spot light is a light whose spot pointer is set, so one set of functions
 * serves both kinds. A light's record owns its exclude list, its spot and the spot's projector
 * name, so a reset has to deal with these before new values come in.
 */
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/record_fields.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

/// A lens and a field of view are this number over the other.
constexpr float kLensTimesFieldOfView = 2400;

void ReadExcluded(chunkvts* chunk, namelistvts*& list)
{
    if (const KData<namedatavts> data{chunk})
        AddToNameListvts(&list, TextOf(data->name).data());
}

void PutExcluded(chunkvts* parent, uint32_t tag, const namelistvts* list)
{
    chunkvts* last = nullptr;
    // Each chunk goes in behind the one put before it, which keeps the names in the order of the
    // list. A null list writes nothing.
    for (uint32_t i = 0; list && i < list->count; ++i)
        last = SetText(Insert(parent, NewChunk(tag), last), TextOf(list->names[i]));
}

void ReadProjector(chunkvts* chunk, char*& name)
{
    // The record owns the name, so the former one is freed before a new copy takes its place.
    Free(name);
    if (const KData<namedatavts> data{chunk})
        name = DuplicateText(TextOf(data->name));
}

void PutProjector(chunkvts* parent, uint32_t tag, const char* name)
{
    SetText(Add(parent, tag), TextOf(name));
}

// Without a function to put, a row with this codec takes part in reading alone. That lets one tag
// have two rows that differ in their member or in when they are written.
constexpr KCodec kFlagToRead = {kFlag.mRead, nullptr};
// The bytes are turned into the record's float color. Nothing is written in this form, because the
// row of COLOR_F puts the same member.
constexpr KCodec kByteColorToRead = {
    [](chunkvts* chunk, void* member, size_t) { GetByteColor(chunk, *static_cast<fcolorvts*>(member)); },
    nullptr};

// clang-format off
#define LIGHT(member) NYXSDK_VTS_MEMBER(lightvts, member)
constexpr KRecordField<lightvts> kLightFields[] = {
    {COLOR_F,        LIGHT(color),      kValue},
    {COLOR_24,       LIGHT(color),      kByteColorToRead},
    {DL_OUTER_RANGE, LIGHT(outerrange), kValue},
    {DL_INNER_RANGE, LIGHT(innerrange), kValue},
    {DL_MULTIPLIER,  LIGHT(multiplier), kValue},
    {DL_OFF,         LIGHT(dloff),      kFlag},
    {DL_ATTENUATE,   LIGHT(attenuate),  kFlag},
    {DL_EXCLUDE,     LIGHT(exclude),    kCodecOf<namelistvts*, ReadExcluded, PutExcluded>},
};

#define SPOT(member) NYXSDK_VTS_MEMBER(spotlightvts, member)
// Some tags have one row to read and another to write. DL_LOCAL_SHADOW sets shadowed when read but
// is written from uselocalshadow; DL_LOCAL_SHADOW2 sets uselocalshadow when read, and its values
// are written if that member is set. The function at the end of a row is the condition for writing
// it, so an aspect of 1 leaves no chunk.
constexpr KRecordField<spotlightvts> kSpotFields[] = {
    {DL_SPOT_ROLL,        SPOT(roll),           kValue},
    {DL_SPOT_ASPECT,      SPOT(aspect),         kValue, [](const spotlightvts& spot) { return spot.aspect != 1; }},
    {DL_SHADOWED,         SPOT(shadowed),       kFlag},
    {DL_RAYSHAD,          SPOT(rayshad),        kFlag},
    {DL_RAY_BIAS,         SPOT(raybias),        kValue},
    {DL_LOCAL_SHADOW,     SPOT(shadowed),       kFlagToRead},
    {DL_LOCAL_SHADOW,     SPOT(uselocalshadow), {nullptr, kFlag.mPut}},
    {DL_LOCAL_SHADOW2,    SPOT(uselocalshadow), kFlagToRead},
    {DL_LOCAL_SHADOW2,    SPOT(shadowbias),     kValue, [](const spotlightvts& spot) { return spot.uselocalshadow; }},
    {DL_SPOT_RECTANGULAR, SPOT(rectangular),    kFlag},
    {DL_SEE_CONE,         SPOT(seecone),        kFlag},
    {DL_SPOT_OVERSHOOT,   SPOT(overshoot),      kFlag},
    {DL_SPOT_PROJECTOR,   SPOT(useprojector),   kFlagToRead},
    {DL_SPOT_PROJECTOR,   SPOT(projector),      kCodecOf<char*, ReadProjector, PutProjector>,
     [](const spotlightvts& spot) { return spot.useprojector; }},
};

// The layout of CAM_RANGES has two floats while its row names nearrange alone, so the member
// behind nearrange belongs to the same data.
constexpr KRecordField<cameravts> kCameraFields[] = {
    {CAM_SEE_CONE, NYXSDK_VTS_MEMBER(cameravts, seecone),   kFlag},
    {CAM_RANGES,   NYXSDK_VTS_MEMBER(cameravts, nearrange), kValue},
};
// clang-format on

void ReleaseSpot(lightvts& light)
{
    // The projector is reached through the spot and so has to go first. ReadLightChunkvts and
    // InitSpotlightvts may release the same spot in turn, and rely on its pointer being null by
    // the second time.
    if (light.spot)
        Free(light.spot->projector);
    Free(light.spot);
}

void GetLight(databasevts* db, uint32_t family, uint32_t index, lightvts** record)
{
    if (AreGiven(record) && IsUsable(db))
        ReadIfFound(ReadLightChunkvts, FindByIndex(db, {eObjects, family}, index), record);
}

/// What is no spot light is read as an omni light, and is an error there when it is no light at all.
void GetLight(databasevts* db, uint32_t family, const char* name, lightvts** record)
{
    // Objects of all kinds share their names, so what is found here may be a mesh or a camera.
    chunkvts* object = AreGiven(name, record) && IsUsable(db) ? FindByName(db, {eObjects}, name) : nullptr;
    if (object && IsMember({eObjects, DL_SPOTLIGHT}, object) == (family == DL_SPOTLIGHT))
        ReadLightChunkvts(object, record);
}

} // namespace

void InitLightvts(lightvts** light)
{
    // InitRecord resets the record, and the two pointers in it would be lost with what they own.
    // They are saved here and put back afterwards; the list is then emptied, while the spot stays
    // as it was.
    const lightvts former = light && *light ? **light : lightvts();
    if (!InitRecord(light))
        return;
    (*light)->exclude = former.exclude;
    (*light)->spot = former.spot;
    InitNameListvts(&(*light)->exclude, 0);
}

void InitSpotlightvts(lightvts** light)
{
    // This has to come first: it carries the old spot over into the reset record, where it can be
    // released and a new one made.
    InitLightvts(light);
    if (light && *light) {
        ReleaseSpot(**light);
        InitRecord(&(*light)->spot);
    }
}

void ReleaseLightvts(lightvts** light)
{
    if (!AreGiven(light) || !AreGiven(*light))
        return;
    ReleaseNameListvts(&(*light)->exclude);
    ReleaseSpot(**light);
    Free(*light);
}

void ReadLightChunkvts(chunkvts* object, lightvts** record)
{
    if (!AreGiven(object, record) || !IsObjectWith(object, N_DIRECT_LIGHT))
        return;
    chunkvts* source = Child(object, N_DIRECT_LIGHT);
    chunkvts* spot = Find(source, DL_SPOTLIGHT);
    // InitLightvts keeps a former spot. Without this release, an omni light read into the record
    // of a spot light would still have one and would be written as a spot light.
    if (*record)
        ReleaseSpot(**record);
    spot ? InitSpotlightvts(record) : InitLightvts(record);
    // After a failure there may be no record, so nothing below may touch it.
    if (errorpendingvts)
        return;
    lightvts& light = **record;
    kName.mRead(object, light.name, sizeof(light.name));
    GetValue(source, &light.pos);
    ReadFields(source, kLightFields, light);
    if (spot) {
        GetValue(spot, light.spot);
        ReadFields(spot, kSpotFields, *light.spot);
    }
}

void PutLightvts(databasevts* db, const lightvts* light)
{
    if (!AreGiven(light) || !IsUsable(db))
        return;
    KChunkPtr object = NewObject(light->name);
    chunkvts* source = SetValue(Add(object.get(), N_DIRECT_LIGHT), &light->pos);
    PutFields(source, kLightFields, *light);
    // The spot pointer alone decides the kind that is written, which is why PutOmnilightvts and
    // PutSpotlightvts can both end up here.
    if (light->spot)
        PutFields(SetValue(Add(source, DL_SPOTLIGHT), light->spot), kSpotFields, *light->spot);
    // The source chunk lies inside the tree that object owns, so the pointer stays valid when the
    // ownership moves. PutEntry adds the XDATA_SECTION of a namesake to it.
    PutEntry(db, std::move(object), source);
}

void PutOmnilightvts(databasevts* db, const lightvts* record) { PutLightvts(db, record); }
void PutSpotlightvts(databasevts* db, const lightvts* record) { PutLightvts(db, record); }

void GetOmnilightByIndexvts(databasevts* db, uint32_t index, lightvts** record)
{
    GetLight(db, kOmnilight, index, record);
}
void GetSpotlightByIndexvts(databasevts* db, uint32_t index, lightvts** record)
{
    GetLight(db, DL_SPOTLIGHT, index, record);
}
void GetOmnilightByNamevts(databasevts* db, const char* name, lightvts** record)
{
    GetLight(db, kOmnilight, name, record);
}
void GetSpotlightByNamevts(databasevts* db, const char* name, lightvts** record)
{
    GetLight(db, DL_SPOTLIGHT, name, record);
}

NYXSDK_VTS_OBJECT_FAMILY(Omnilight, kOmnilight)
NYXSDK_VTS_OBJECT_FAMILY(Spotlight, DL_SPOTLIGHT)
NYXSDK_VTS_OBJECT_FAMILY(Camera, N_CAMERA)

void InitCameravts(cameravts** camera) { InitRecord(camera); }
void ReleaseCameravts(cameravts** camera) { ReleaseRecord(camera); }

void ReadCameraChunkvts(chunkvts* object, cameravts** record)
{
    if (!AreGiven(object, record) || !IsObjectWith(object, N_CAMERA) || !InitRecord(record))
        return;
    cameravts& camera = **record;
    chunkvts* chunk = Child(object, N_CAMERA);
    kName.mRead(object, camera.name, sizeof(camera.name));
    if (const KData<cameradatavts> data{chunk}) {
        camera.pos = data->pos;
        camera.target = data->target;
        camera.roll = data->bank;
        // A lens of 50 gives a field of view of 48, and PutCameravts turns 48 back into 50.
        camera.fov = kLensTimesFieldOfView / data->lens;
    }
    ReadFields(chunk, kCameraFields, camera);
}

void GetCameraByIndexvts(databasevts* db, uint32_t index, cameravts** record)
{
    if (AreGiven(record))
        ReadIfFound(ReadCameraChunkvts, FindByIndex(db, {eObjects, N_CAMERA}, index), record);
}

void GetCameraByNamevts(databasevts* db, const char* name, cameravts** record)
{
    if (AreGiven(name, record))
        ReadIfFound(ReadCameraChunkvts, FindByName(db, {eObjects}, name), record);
}

void PutCameravts(databasevts* db, const cameravts* record)
{
    if (!AreGiven(record) || !IsUsable(db, eM3dOnly))
        return;
    const cameradatavts data = {record->pos, record->target, record->roll,
                                kLensTimesFieldOfView / record->fov};
    KChunkPtr object = NewObject(record->name);
    chunkvts* camera = SetValue(Add(object.get(), N_CAMERA), &data);
    PutFields(camera, kCameraFields, *record);
    // A camera of the same name is deleted and this one is added by its rank, instead of taking
    // over the old one's place.
    PutEntry(db, std::move(object), camera, EPlace::eOfNewEntry);
}

} // namespace nyxsdk_cm_infra

// What holds for the whole scene: the settings of the keyframer and of the meshes, atmosphere and background.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/record_fields.h"

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// clang-format off
constexpr std::pair<uint32_t, size_t> kMeshSettings[] = {
    {MASTER_SCALE,    offsetof(meshsetvts, masterscale)},
    {LO_SHADOW_BIAS,  offsetof(meshsetvts, loshadowbias)},
    {SHADOW_MAP_SIZE, offsetof(meshsetvts, shadowmapsize)},
    {SHADOW_FILTER,   offsetof(meshsetvts, shadowfilter)},
    {RAY_BIAS,        offsetof(meshsetvts, raybias)},
    {O_CONSTS,        offsetof(meshsetvts, oconsts)},
};
// clang-format on

/// A chunk without data whose tag says which of three things is switched on. Of two the earlier row counts.
struct KMarker
{
    uint32_t mTag;
    int32_t mValue;
};
using KMarkers = KMarker[3];
constexpr KMarkers kAtmospheres = {{USE_FOG, 1}, {USE_LAYER_FOG, 2}, {USE_DISTANCE_CUE, 3}};
constexpr KMarkers kBackgrounds = {{USE_BIT_MAP, 3}, {USE_SOLID_BGND, 1}, {USE_V_GRADIENT, 2}};

constexpr fcolorvts backgroundvts::*kGradient[] = {&backgroundvts::gradcolor1, &backgroundvts::gradcolor2,
                                                   &backgroundvts::gradcolor3};

// Bits of a layered fog's type.
constexpr uint32_t kLayerType1 = 2, kLayerType2 = 1, kLayerBackground = 0x100000;
constexpr float kAmbientByteOfOne = 256;

int32_t GetMarker(chunkvts* mdata, const KMarkers& markers)
{
    for (const KMarker& marker : markers)
        if (Find(mdata, marker.mTag))
            return marker.mValue;
    return 0;
}

/// Leaves one marker, in the place of the former, or none for 0.
void SetMarker(chunkvts* mdata, const KMarkers& markers, int32_t value)
{
    if (!mdata || errorpendingvts)
        return;
    chunkvts* place = nullptr;
    for (const KMarker& marker : markers) {
        while (chunkvts* former = Find(mdata, marker.mTag)) {
            ClearChunkvts(former);
            place = place ? place : former;
        }
    }
    if (value && !place)
        place = Add(mdata, markers[0].mTag);
    for (const KMarker& marker : markers)
        if (place && marker.mValue == value)
            place->tag = marker.mTag;
}

void CopyWithMarker(databasevts* destination, databasevts* source, std::initializer_list<uint32_t> tags,
                    const KMarkers& markers)
{
    if (!CanCopy(destination, source))
        return;
    chunkvts* mdata = FindSection(source, MDATA);
    CopyChildren(destination, mdata, tags);
    if (const int32_t value = GetMarker(mdata, markers))
        SetMarker(FindSection(destination, MDATA), markers, value);
}

/// The MDATA to read a record from, which then has its defaults.
template <class Record>
chunkvts* BeginToGet(databasevts* db, Record** record)
{
    chunkvts* mdata = AreGiven(db, record) && !errorpendingvts ? FindSection(db, MDATA) : nullptr;
    return mdata && InitRecord(record) ? mdata : nullptr;
}

chunkvts* BeginToPut(databasevts* db, const void* record)
{
    return AreGiven(record) && IsUsable(db) ? FindOrAddSection(db, MDATA) : nullptr;
}

chunkvts* GetKeyframer(databasevts* db, const void* record)
{
    return AreGiven(db, record) && (db->topchunk || Fail(ERR_INVALID_DATABASE)) ? FindOrAddSection(db, KFDATA)
                                                                                : nullptr;
}

void AddBothColors(chunkvts* parent, const fcolorvts& color)
{
    SetValue(Add(parent, COLOR_F), &color);
    SetValue(Add(parent, LIN_COLOR_F), &color);
}

} // namespace

void vtsftk::CopyChildren(databasevts* destination, chunkvts* section, std::initializer_list<uint32_t> tags)
{
    chunkvts* parent = section ? FindOrAddSection(destination, section->tag) : nullptr;
    for (uint32_t tag : tags) {
        if (KChunkPtr copy = CopyOf(Child(section, tag))) {
            ClearChunkvts(Child(parent, tag));
            Insert(parent, std::move(copy));
        }
    }
}

// The keyframer

void InitKfSetsvts(kfsetsvts** record) { InitRecord(record); }
void ReleaseKfSetsvts(kfsetsvts** record) { ReleaseRecord(record); }

void InitKfAnimvts(kfanimvts* anim)
{
    if (AreGiven(anim))
        *anim = {};
}

void InitKfSegvts(kfsegvts* seg)
{
    if (AreGiven(seg))
        *seg = {};
}

void GetKfAnimvts(databasevts* db, kfanimvts* anim)
{
    chunkvts* keyframer = GetKeyframer(db, anim);
    if (!keyframer)
        return;
    if (const KData<kfhdrdatavts> header{Child(keyframer, KFHDR)})
        anim->length = uint32_t(header->length);
    GetValue(Child(keyframer, KFCURTIME), &anim->curframe);
}

void PutKfAnimvts(databasevts* db, const kfanimvts* anim)
{
    chunkvts* keyframer = GetKeyframer(db, anim);
    kfhdrdatavts* header = keyframer ? EditKeyframerHeader(db) : nullptr;
    if (!header)
        return;
    header->length = int32_t(anim->length);
    chunkvts* time = Find(keyframer, KFCURTIME);
    SetValue(time ? time : Add(keyframer, KFCURTIME), &anim->curframe);
}

void GetKfSegvts(databasevts* db, kfsegvts* seg)
{
    if (uint32_t frames[2]; GetValue(Child(GetKeyframer(db, seg), KFSEG), frames))
        *seg = {true, frames[0], frames[1]};
}

void PutKfSegvts(databasevts* db, const kfsegvts* seg)
{
    chunkvts* keyframer = GetKeyframer(db, seg);
    if (!keyframer)
        return;
    const uint32_t frames[] = {seg->begin, seg->end};
    if (seg->use)
        SetValue(Renew(keyframer, KFSEG), frames);
    else
        ClearChunkvts(Child(keyframer, KFSEG));
}

void GetKfSetsvts(databasevts* db, kfsetsvts** record)
{
    if (AreGiven(record) && IsUsable(db) && InitRecord(record)) {
        GetKfAnimvts(db, &(*record)->anim);
        GetKfSegvts(db, &(*record)->seg);
    }
}

void PutKfSetsvts(databasevts* db, const kfsetsvts* record)
{
    if (AreGiven(record) && IsUsable(db)) {
        PutKfAnimvts(db, &record->anim);
        PutKfSegvts(db, &record->seg);
    }
}

void CopyKfSetsvts(databasevts* destination, databasevts* source)
{
    if (CanCopy(destination, source))
        CopyChildren(destination, Child(source->topchunk, KFDATA), {KFHDR, KFCURTIME, KFSEG});
}

// The meshes

void InitMeshSetvts(meshsetvts** record) { InitRecord(record); }
void ReleaseMeshSetvts(meshsetvts** record) { ReleaseRecord(record); }

void GetMeshSetvts(databasevts* db, meshsetvts** record)
{
    chunkvts* mdata = BeginToGet(db, record);
    if (!mdata)
        return;
    for (const auto& [tag, offset] : kMeshSettings)
        GetValue(Child(mdata, tag), &MemberAt<char>(*record, offset));
    chunkvts* ambient = Child(mdata, AMBIENT_LIGHT);
    for (const auto& [floats, bytes] : {std::pair(COLOR_F, COLOR_24), std::pair(LIN_COLOR_F, LIN_COLOR_24)})
        if (!GetValue(Find(ambient, floats), &(*record)->ambientlight))
            GetByteColor(Find(ambient, bytes), (*record)->ambientlight, kAmbientByteOfOne);
}

void PutMeshSetvts(databasevts* db, const meshsetvts* record)
{
    chunkvts* mdata = BeginToPut(db, record);
    if (!mdata)
        return;
    PutMeshVersionvts(&db);
    for (const auto& [tag, offset] : kMeshSettings)
        SetValue(Renew(mdata, tag), &MemberAt<char>(record, offset));
    AddBothColors(Renew(mdata, AMBIENT_LIGHT), record->ambientlight);
}

void CopyMeshSetvts(databasevts* destination, databasevts* source)
{
    if (CanCopy(destination, source))
        CopyChildren(
            destination, Child(source->topchunk, MDATA),
            {MESH_VERSION, MASTER_SCALE, LO_SHADOW_BIAS, SHADOW_MAP_SIZE, SHADOW_FILTER, RAY_BIAS, O_CONSTS});
}

// The atmosphere

void InitAtmospherevts(atmospherevts** record) { InitRecord(record); }
void ReleaseAtmospherevts(atmospherevts** record) { ReleaseRecord(record); }

void GetAtmospherevts(databasevts* db, atmospherevts** record)
{
    chunkvts* mdata = BeginToGet(db, record);
    if (!mdata)
        return;
    atmospherevts& air = **record;
    if (chunkvts* fog = Find(mdata, FOG); GetValue(fog, &air.fognearplane)) {
        GetValue(Find(fog, COLOR_F), &air.fogcolor);
        air.fogbackground = Find(fog, FOG_BGND) != nullptr;
    }
    chunkvts* layers = Find(mdata, LAYER_FOG);
    if (const KData<layerfogdatavts> data{layers}) {
        air.layerzmin = data->zmin;
        air.layerzmax = data->zmax;
        air.layerdensity = data->density;
        air.layertype = data->type & kLayerType1 ? 1 : data->type & kLayerType2 ? 2 : 0;
        air.layerbackground = (data->type & kLayerBackground) != 0;
        GetValue(Find(layers, COLOR_F), &air.layercolor);
    }
    if (chunkvts* cue = Find(mdata, DISTANCE_CUE); GetValue(cue, &air.dcuenearplane))
        air.dcuebackground = Find(cue, DCUE_BGND) != nullptr;
    air.activeatmosphere = GetMarker(mdata, kAtmospheres);
}

void PutAtmospherevts(databasevts* db, const atmospherevts* record)
{
    chunkvts* mdata = BeginToPut(db, record);
    if (!mdata)
        return;
    const atmospherevts& air = *record;
    chunkvts* fog = SetValue(Renew(mdata, FOG), &air.fognearplane);
    SetValue(Add(fog, COLOR_F), &air.fogcolor);
    if (air.fogbackground)
        Add(fog, FOG_BGND);

    const uint32_t type = air.layertype == 1 ? kLayerType1 : air.layertype == 2 ? kLayerType2 : 0;
    const layerfogdatavts layers = {air.layerzmin, air.layerzmax, air.layerdensity,
                                    type | (air.layerbackground ? kLayerBackground : 0)};
    SetValue(Add(SetValue(Renew(mdata, LAYER_FOG), &layers), COLOR_F), &air.layercolor);

    chunkvts* cue = SetValue(Renew(mdata, DISTANCE_CUE), &air.dcuenearplane);
    if (air.dcuebackground)
        Add(cue, DCUE_BGND);
    SetMarker(mdata, kAtmospheres, air.activeatmosphere);
}

void CopyAtmospherevts(databasevts* destination, databasevts* source)
{
    CopyWithMarker(destination, source, {FOG, LAYER_FOG, DISTANCE_CUE}, kAtmospheres);
}

// The background

void InitBackgroundvts(backgroundvts** record) { InitRecord(record); }

void ReleaseBackgroundvts(backgroundvts** record)
{
    if (record && *record)
        Free((*record)->bitmapname);
    ReleaseRecord(record);
}

void GetBackgroundvts(databasevts* db, backgroundvts** record)
{
    chunkvts* mdata = BeginToGet(db, record);
    if (!mdata)
        return;
    backgroundvts& background = **record;
    if (chunkvts* bitmap = Find(mdata, BIT_MAP)) {
        const KData<namedatavts> data(bitmap);
        background.bitmapname = DuplicateText(TextOf(data ? data->name : nullptr));
    }
    chunkvts *solid = Find(mdata, SOLID_BGND), *gradient = Find(mdata, V_GRADIENT);
    GetValue(gradient, &background.gradmidpoint);
    for (uint32_t tag : {COLOR_F, LIN_COLOR_F}) {
        GetValue(Find(solid, tag), &background.solidcolor);
        KSameTag colors = {Find(gradient, tag)};
        for (size_t i = 0; i < std::size(kGradient) && *colors; ++i, ++colors)
            GetValue(*colors, &(background.*kGradient[i]));
    }
    background.activebackground = GetMarker(mdata, kBackgrounds);
}

void PutBackgroundvts(databasevts* db, const backgroundvts* record)
{
    chunkvts* mdata = BeginToPut(db, record);
    if (!mdata)
        return;
    SetText(Renew(mdata, BIT_MAP), TextOf(record->bitmapname));
    AddBothColors(Renew(mdata, SOLID_BGND), record->solidcolor);
    chunkvts* gradient = SetValue(Renew(mdata, V_GRADIENT), &record->gradmidpoint);
    for (const auto color : kGradient)
        AddBothColors(gradient, record->*color);
    SetMarker(mdata, kBackgrounds, record->activebackground);
}

void CopyBackgroundvts(databasevts* destination, databasevts* source)
{
    CopyWithMarker(destination, source, {BIT_MAP, SOLID_BGND, V_GRADIENT}, kBackgrounds);
}

} // namespace nyxsdk_cm_infra

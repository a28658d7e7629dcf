/*
 * Tests the toolkit's records: meshes, materials, lights, cameras, motions, settings, views and
 * extended data. A record is read with a get function, often changed, put back and read again,
 * mostly after Reload has sent the database through a file. This shows both what a put writes and
 * what a get makes of it, such as clamped colors, rounded percentages and defaults for what is
 * absent. KOwned holders pair a record with its release function and are filled through Address,
 * several of them again and again.
 */
#include "nyxfilesdk/base/memory/allocation.h"
#include "tests/nyxioplugins/vts/vtsftk/toolkit_fixture.h"

using namespace vts_bytes;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;

TEST_F(VtsToolkit, GetsAndPutsMeshes)
{
    databasevts* db = Load(WholeScene());
    KOwned<meshvts, ReleaseMeshvts> mesh;
    // The first round does not reload, so the second reads what the put left in memory.
    for (int round = 0; round < 3; ++round) { // from the file, from memory, from the saved file
        GetMeshByNamevts(db, "Box", mesh.Address());
        ASSERT_TRUE(mesh && mesh->nvertices == 3 && mesh->nfaces == 2 && mesh->nmats == 1 &&
                    mesh->procsize == 3);
        EXPECT_THAT(mesh->vertexarray[2], FieldsAre(4, 5, 6));
        EXPECT_THAT(mesh->facearray[1], FieldsAre(2, 1, 0, 7));
        // The file has one mask for two faces, and the face without one gets 0.
        EXPECT_THAT(std::vector(mesh->smootharray, mesh->smootharray + 2), ElementsAre(5, 0));
        // Face number 1, point flag 9 and texture coordinate 1 make 11.
        EXPECT_EQ(mesh->matarray->facelist[0] + mesh->pointflagarray[0] + mesh->textarray->v, 11);
        EXPECT_TRUE(mesh->ishidden && !mesh->ismatte && mesh->usemapinfo && mesh->map.maptype == 1 &&
                    mesh->useboxmap);
        EXPECT_EQ(string(mesh->matarray->name) + mesh->boxmap[0] + mesh->procname, "RedRedwave");
        PutMeshvts(db, mesh);
        db = round ? Reload(db) : db;
        // Extended data must outlive the mesh put in place of the old one.
        EXPECT_TRUE(Find(Find(db->topchunk, N_TRI_OBJECT), XDATA_GROUP));
    }
    ComputeMeshMatrixvts(mesh);
    // The axes are left plain and the last three numbers are the middle of the mesh's bounds: 0 to
    // 4, 0 to 5 and 0 to 6 give 2, 2.5 and 3.
    EXPECT_THAT(mesh->locmatrix, ElementsAre(1, 0, 0, 0, 1, 0, 0, 0, 1, 2, 2.5, 3));

    // Raised counts make the arrays grow. What was there stays, a new face gets the default 0, 1,
    // 2 with flag 0, and a new material has no face list yet.
    mesh->nfaces = mesh->nmats = 3;
    InitMeshArraysvts(mesh, MESH_ALL_ARRAYS);
    EXPECT_THAT(mesh->facearray[1], FieldsAre(2, 1, 0, 7));
    EXPECT_THAT(mesh->facearray[2], FieldsAre(0, 1, 2, 0));
    EXPECT_TRUE(mesh->matarray[0].facelist && !mesh->matarray[2].facelist);
    InitMeshvts(mesh.Address(), 1, 900, 0);
    EXPECT_EQ(mesh->smootharray[899], 0u);
}

TEST_F(VtsToolkit, GetsAndPutsMaterials)
{
    KOwned<materialvts, ReleaseMaterialvts> material, read;
    databasevts* db = Load(WholeScene());
    GetMaterialByIndexvts(db, 0, material.Address());
    ASSERT_TRUE(material);
    // Out of range or between two steps on purpose. Colors are clamped to 0 and 1 and stored as
    // bytes: 0.5 * 255 = 127.5 is cut to 127.
    material->ambient = {1.2f, -1, 0.5f};
    material->transparency = 0.999f;
    material->xpfall = -0.5f;
    material->twoside = material->reflmask.mirrored = true;
    std::strcpy(material->reflmask.name, "mask");
    material->reflmask.percent = 0.999f;
    material->reflmask.uscale = 2;
    // A material library has no scene around its materials, yet the same put must work on it. The
    // second put replaces the material of that name, so the count stays 1.
    db = Load(Chunk(MLIBMAGIC));
    PutMaterialvts(db, material);
    PutMaterialvts(db, material);
    db = Reload(db);
    EXPECT_EQ(GetMaterialCountvts(db), 1u);
    GetMaterialByNamevts(db, "Red", read.Address());
    ASSERT_TRUE(read);
    EXPECT_THAT(read->ambient, FieldsAre(1, 0, 127 / 255.f));
    EXPECT_THAT(read->diffuse, FieldsAre(16 / 255.f, 128 / 255.f, 1));
    // The two values of 0.999 part ways: transparency is cut to 99 percent, while the strength of
    // the map is rounded to 100.
    EXPECT_THAT((std::vector{read->shininess, read->transparency, read->xpfall, read->reflmask.percent,
                             read->reflmask.uscale}),
                ElementsAre(0.53f, 0.99f, -0.5f, 1, 2));
    EXPECT_STREQ(read->texmap.name, "sixteen_long.png");
    EXPECT_THAT((std::vector<int>{read->texmap.tiling, read->texmap.source, int(read->texmap.sxpsize),
                                  read->mapsize}),
                ElementsAre(2, 3, 3, 64));
    EXPECT_TRUE(read->twoside && read->reflmask.mirrored && read->firstframeonly && !read->flatmirror);
}

TEST_F(VtsToolkit, GetsAndPutsLightsAndCameras)
{
    databasevts* db = Load(WholeScene());
    KOwned<lightvts, ReleaseLightvts> light;
    KOwned<cameravts, ReleaseCameravts> camera;
    // The second round reads what the first one wrote, so a value lost in either direction shows
    // up here.
    for (int round = 0; round < 2; ++round) {
        GetSpotlightByIndexvts(db, 0, light.Address());
        GetCameraByNamevts(db, "Cam", camera.Address());
        ASSERT_TRUE(light && light->spot && light->exclude->count == 1 && camera);
        EXPECT_THAT(light->color, FieldsAre(16 / 255.f, 128 / 255.f, 1));
        // The fov of 50 is derived from the 48 stored in the camera; the put turns it back into
        // 48, as the bytes below show.
        EXPECT_THAT(
            (std::vector<float>{light->spot->falloff, light->spot->shadowfilter,
                                float(light->spot->shadowmapsize), light->spot->raybias, camera->fov}),
            ElementsAre(30, 2, 256, 1, 50));
        EXPECT_STREQ(light->spot->projector, "p.png");
        PutSpotlightvts(db, light);
        PutCameravts(db, camera);
        db = Reload(db);
    }
    // The scene had no CAM_RANGES, so 10 and 1000 are the defaults that the record brings along.
    EXPECT_THAT(Stored(), HasSubstr(Chunk(N_CAMERA, Floats(1, 2, 3, 1, 2, 3, 0, 48) +
                                                        Chunk(CAM_RANGES, Floats(10, 1000)))));
    // The holder still has the record of the spotlight. None of its spot data or excluded names
    // may show in the omnilight.
    GetOmnilightByIndexvts(db, 0, light.Address());
    EXPECT_FALSE(light->spot || light->exclude->count);
    // Box exists but is a mesh, which is a different error from a name that is not found.
    GetOmnilightByNamevts(db, "Box", light.Address());
    EXPECT_EQ(TakeFirstError(), ERR_WRONG_OBJECT);
    PutCameravts(Load(Chunk(CMAGIC)), camera);
    EXPECT_EQ(TakeFirstError(), ERR_WRONG_DATABASE);
}

TEST_F(VtsToolkit, GetsAndPutsMotions)
{
    databasevts* db = Load(WholeScene());
    KOwned<kfmeshvts, ReleaseObjectMotionvts> object;
    KOwned<kfspotvts, ReleaseSpotlightMotionvts> spot;
    KOwned<kfambientvts, ReleaseAmbientLightMotionvts> ambient;
    for (uint32_t round = 0; round < 2; ++round) {
        GetObjectMotionByNamevts(db, "Box.A", object.Address());
        GetSpotlightMotionByIndexvts(db, 0, spot.Address());
        GetAmbientLightMotionvts(db, ambient.Address());
        ASSERT_TRUE(object && object->nmorphkeys == 2 && object->nhidekeys == 2 && spot &&
                    ambient->ncolkeys == 2);
        EXPECT_EQ(string(object->parent) + object->instance + object->morphnames[1], "SpotATenLetters");
        EXPECT_THAT(object->rotkeys[1], FieldsAre(12, 5, 0.5, 0, -1, 0, 0));
        EXPECT_THAT(object->pivot, FieldsAre(1, 2, 3));
        // The scene gives Spot no target node, so the first round finds 0 target keys. The call
        // below makes one, which the second round reads back.
        EXPECT_EQ(spot->ntposkeys, round);
        // Counts of 0 must leave keys the record already has, so the two position keys stay while
        // new arrays get default values, here a hotspot of 90.
        InitSpotlightMotionvts(spot.Address(), 0, 0, 1, 0, 0, 1);
        EXPECT_TRUE(spot->nposkeys == 2 && spot->hotspots[0] == 90);
        PutObjectMotionvts(db, object);
        PutSpotlightMotionvts(db, spot);
        PutAmbientLightMotionvts(db, ambient);
        db = Reload(db);
    }
    EXPECT_EQ(Names(GetObjectNodeNameListvts, db) + Names(GetSpotlightNodeNameListvts, db), "Box.ASpot");
    // The target made for Spot is placed directly before the spotlight's own node.
    EXPECT_EQ(Find(db->topchunk, L_TARGET_NODE_TAG)->sibling->tag, SPOTLIGHT_NODE_TAG);
    EXPECT_TRUE(Find(Find(db->topchunk, OBJECT_NODE_TAG), XDATA_SECTION));

    // Nodes without ids that share one name differ only in their x, so positions tell which target
    // was paired with which spotlight.
    const auto twin = [](uint32_t tag, float x) {
        return Node(tag, -1, "Twin", -1, Track(POS_TRACK_TAG, Floats(x, 0, 0)));
    };
    // The last node is empty. Without a NODE_HDR it has no name, and reading its motion must
    // report the missing chunk.
    db = Load(Scene("", twin(SPOTLIGHT_NODE_TAG, 1) + twin(L_TARGET_NODE_TAG, 2) +
                            twin(SPOTLIGHT_NODE_TAG, 3) + twin(L_TARGET_NODE_TAG, 4) +
                            Chunk(OBJECT_NODE_TAG)));
    GetSpotlightMotionByIndexvts(db, 1, spot.Address());
    EXPECT_TRUE(spot->positions->x == 3 && spot->tpositions->x == 4 && !spot->hotspots);
    GetObjectMotionByIndexvts(db, 0, object.Address());
    EXPECT_EQ(TakeFirstError(), ERR_UNFOUND_CHUNK);
}

TEST_F(VtsToolkit, GetsPutsAndCopiesSettings)
{
    databasevts* db = Load(WholeScene());
    KOwned<kfsetsvts, ReleaseKfSetsvts> keyframer;
    KOwned<meshsetvts, ReleaseMeshSetvts> meshes;
    KOwned<atmospherevts, ReleaseAtmospherevts> air;
    KOwned<backgroundvts, ReleaseBackgroundvts> background;
    const auto get = [&] {
        GetKfSetsvts(db, keyframer.Address());
        GetMeshSetvts(db, meshes.Address());
        GetAtmospherevts(db, air.Address());
        ReleaseBackgroundvts(background.Address());
        GetBackgroundvts(db, background.Address());
    };
    get();
    EXPECT_THAT(*keyframer, FieldsAre(FieldsAre(40, 4), FieldsAre(true, 1, 9)));
    *keyframer = {{50, 6}, {}};
    meshes->shadowmapsize = 64;
    air->activeatmosphere = background->activebackground = 2;
    background->gradcolor2 = {1, 2, 3};
    PutKfSetsvts(db, keyframer);
    PutMeshSetvts(db, meshes);
    PutAtmospherevts(db, air);
    PutBackgroundvts(db, background);
    get();

    databasevts* source = Reload(db);
    // The destination starts with other active choices, which the copied ones have to replace.
    db = Load(Scene(Chunk(USE_FOG) + Chunk(USE_BIT_MAP)));
    for (auto copy : {CopyKfSetsvts, CopyMeshSetvts, CopyAtmospherevts, CopyBackgroundvts})
        copy(db, source);
    // No get has run since the copy, so these values are still those of the source. Ambient light
    // is read as bytes over 256, 16 giving 0.0625, while materials and lights divide by 255.
    EXPECT_THAT(meshes->ambientlight, FieldsAre(0.0625, 0.5, 255 / 256.f));
    db = Reload(db);
    get();
    // Only the header was given values. The empty segment comes back as its default, unused and
    // from 0 to 30, although the length is now 50.
    EXPECT_THAT(*keyframer, FieldsAre(FieldsAre(50, 6), FieldsAre(false, 0, 30)));
    EXPECT_TRUE(meshes->shadowmapsize == 64 && meshes->ambientlight.r == 0.39216f);
    EXPECT_TRUE(air->activeatmosphere == 2 && air->layertype == 1 && air->fogfarplane == 3 &&
                !air->fogbackground);
    EXPECT_TRUE(background->activebackground == 2 && background->gradcolor2.g == 2 &&
                background->gradcolor3.g == 0);
    EXPECT_STREQ(background->bitmapname, "sky.png");
}

TEST_F(VtsToolkit, PutsAndGetsEveryView)
{
    for (int type = NO_VIEW; type <= CODE18_VIEW; ++type) {
        const viewportvts view = {viewtypevts(type), 1, 2, 800, 4, {1, 2, 3}, 2, {4, 5, 6}, 4, 7, 8, "Cam"};
        databasevts *source = Create(), *db = Create();
        PutViewportvts(source, &view);
        CopyViewportvts(db, source);
        db = Reload(db);
        KOwned<viewportvts, ReleaseViewportvts> layout;
        GetViewportvts(db, layout.Address());
        ASSERT_TRUE(layout);
        EXPECT_TRUE(layout->type == type && layout->width == 800);

        // The default view is read into a record whose width is set beforehand to the same 800,
        // and both records must then agree on zoom and center.
        viewportvts standard = {.width = 800};
        ReadDefaultViewvts(Find(db->topchunk, MDATA), &standard);
        // Only the fields that belong to the type of view are compared, as the other ones need not
        // survive the file.
        for (const viewportvts& read : {*layout, standard}) {
            if (type == CAMERA_VIEW)
                EXPECT_STREQ(read.cameraname, "Cam");
            else if (type == USER_VIEW)
                EXPECT_TRUE(read.userzoom == 4 && read.usercenter.x == 4 && read.verang == 8);
            else if (type >= TOP_VIEW && type <= BACK_VIEW) {
                EXPECT_TRUE(read.type == type && read.orthozoom == 2 && read.orthocenter.z == 3) << type;
            }
        }
    }
}

TEST_F(VtsToolkit, HandsOutAndStoresExtendedData)
{
    databasevts* db = Load(WholeScene());
    // The blob and its bytes are two allocations that pass to the caller, so each gets an owner.
    // The bytes come without the header of XDATA_ENTRY, which Chunk puts back for the comparison.
    const auto contentsOf = [&](const char* application) {
        xdatablobvts* blob = nullptr;
        GetObjectXDataByAppNamevts(db, "Box", application, &blob);
        const KMemoryPtr<xdatablobvts> owner(blob);
        const KMemoryPtr<char> bytes(blob ? static_cast<char*>(blob->bytes) : nullptr);
        return blob ? Chunk(XDATA_ENTRY, string(bytes.get(), blob->length)) : "none";
    };
    EXPECT_EQ(contentsOf("Two"), Extended("Two", Chunk(0x1234, "foreign") + Chunk(XDATA_SHORT, Words(1))));
    // Names of applications are matched with upper and lower case kept apart.
    EXPECT_EQ(contentsOf("two"), "none");

    // Two is there already and has to be replaced whole, losing its old values, while Three is
    // added.
    for (const char* application : {"Two", "Three"}) {
        KOwned<chunkvts, ReleaseChunkvts> entry;
        InitChunkAsvts(entry.Address(), XDATA_ENTRY);
        static_cast<namedatavts*>(InitChunkDatavts(NewChildChunkvts(XDATA_APPNAME, entry)))->name =
            DuplicateStringvts(application);
        PutXDataEntryvts(FindNamedObjectByIndexvts(db, N_TRI_OBJECT, 0), application, entry);
        EXPECT_EQ(contentsOf(application), Extended(application, ""));
    }
    db = Reload(db);
    // Both the mesh and the node carry One and Two, yet each name is listed once.
    EXPECT_EQ(Names([](databasevts* db, namelistvts** list) { GetXDataAppNamesvts(db->topchunk, list); }, db),
              "One Two Three");
    KOwned<chunkvts, ReleaseChunkvts> section;
    GetNodeXDatavts(db, "Box.A", OBJECT_NODE_TAG, section.Address());
    // Three was put into the mesh only, so the node's section still has its two entries.
    EXPECT_EQ(CountXDataEntriesvts(section), 2u);
}

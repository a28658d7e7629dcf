#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"

namespace nyxsdk_cm_infra
{

/// Uses all of the toolkit on one file: gets every record, dumps it, puts it into a copy of the database, and
/// saves that over the file. It goes on after errors.
class KVtsToolkitHost
{
public:
    explicit KVtsToolkitHost(std::FILE* dumps) : mDumps(dumps) {}

    /// Tells whether all went without an error.
    bool Run(const char* path)
    {
        ClearErrorsvts();
        InitDatabasevts(&mSource);
        InitDatabasevts(&mCopy);
        LoadDatabasevts(OpenFilevts(path, "rb"), mSource);
        CopyDatabasevts(mSource, mCopy);
        if (Passes()) {
            UseRecords();
            UseChunks();
        }
        if (mIsClean)
            WriteDatabasevts(OpenFilevts(path, "wb"), mCopy);
        ReleaseDatabasevts(&mSource);
        ReleaseDatabasevts(&mCopy);
        CloseAllFilesvts();
        return Passes() && mIsClean;
    }

private:
    bool Passes()
    {
        const bool passes = !errorpendingvts;
        ClearErrorsvts();
        mIsClean &= passes;
        return passes;
    }

    template <class Record, class Get>
    void Use(Get get, void (*put)(databasevts*, const Record*), void (*release)(Record**))
    {
        Record* record = nullptr;
        get(mSource, &record);
        if (record) {
            Dump(record);
            put(mCopy, record);
            release(&record);
        }
        Passes();
    }

    template <class Record>
    void UseAll(uint32_t (*count)(databasevts*), void (*get)(databasevts*, uint32_t, Record**),
                void (*put)(databasevts*, const Record*), void (*release)(Record**),
                void (*copy)(databasevts*, databasevts*, uint32_t))
    {
        for (uint32_t i = 0; i < count(mSource); ++i) {
            Use([&](databasevts* db, Record** record) { get(db, i, record); }, put, release);
            copy(mCopy, mSource, i);
        }
        Passes();
    }

    void Dump(const void*) {}
    void Dump(const materialvts* material) { DumpMaterialvts(mDumps, material); }
    void Dump(const meshvts* mesh)
    {
        DumpMeshvts(mDumps, mesh);
        DumpMeshSourcevts(mDumps, mesh, "mesh");
    }

    void UseRecords()
    {
#define USE_ALL(Counted, Kind, Released)                                                                     \
    UseAll(Get##Counted##Countvts, Get##Kind##ByIndexvts, Put##Kind##vts, Release##Released##vts,            \
           Copy##Kind##ByIndexvts)
#define USE(Kind)                                                                                            \
    Use(Get##Kind##vts, Put##Kind##vts, Release##Kind##vts), Copy##Kind##vts(mCopy, mSource), Passes()
        USE_ALL(Material, Material, Material);
        if (GetDatabaseTypevts(mSource) == MLIB_DB)
            return;
        USE_ALL(Mesh, Mesh, Mesh);
        USE_ALL(Omnilight, Omnilight, Light);
        USE_ALL(Spotlight, Spotlight, Light);
        USE_ALL(Camera, Camera, Camera);
        USE_ALL(ObjectNode, ObjectMotion, ObjectMotion);
        USE_ALL(OmnilightNode, OmnilightMotion, OmnilightMotion);
        USE_ALL(SpotlightNode, SpotlightMotion, SpotlightMotion);
        USE_ALL(CameraNode, CameraMotion, CameraMotion);
        USE(AmbientLightMotion);
        USE(KfSets);
        USE(MeshSet);
        USE(Atmosphere);
        USE(Background);
        USE(Viewport);
#undef USE_ALL
#undef USE
    }

    void UseChunks()
    {
        for (uint32_t i = 0; i < CountXDataEntriesvts(mSource->topchunk); ++i) {
            xdatablobvts* blob = nullptr;
            CopyXDataByIndexvts(mSource->topchunk, i, &blob);
            if (blob) {
                NyxSdkFree(blob->bytes);
                NyxSdkFree(blob);
            }
        }
        DumpChunkvts(mDumps, mSource->topchunk, 0);
        BuildHierarchyvts(mSource);
        DumpHierarchyTreevts(mDumps);
        ReleaseHierarchyvts();
        Passes();
    }

    std::FILE* mDumps;
    databasevts *mSource = nullptr, *mCopy = nullptr;
    bool mIsClean = true;
};

} // namespace nyxsdk_cm_infra

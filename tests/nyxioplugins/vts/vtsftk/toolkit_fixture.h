#pragma once

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"
#include "nyxfilesdk/platform/file_system.h"
#include "tests/nyxioplugins/vts/vtsftk/chunk_bytes.h"
#include "tests/temporary_folder.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <list>
#include <vector>

namespace vts_bytes
{

/// A record that is released with its scope.
template <class Record, void (*kRelease)(Record**)>
struct KOwned
{
    Record* mRecord = nullptr;

    ~KOwned()
    {
        if (mRecord)
            kRelease(&mRecord);
    }
    Record** Address() { return &mRecord; }
    Record* operator->() const { return mRecord; }
    operator Record*() const { return mRecord; }
};

/// Ends with no error pending, and releases the databases and files of its test.
class VtsToolkit : public testing::Test
{
protected:
    void SetUp() override { ClearErrorsvts(); }
    void TearDown() override
    {
        EXPECT_THAT(TakeErrors(), testing::IsEmpty());
        CloseAll();
    }

    void CloseAll()
    {
        mDatabases.clear();
        for (int slot = 0; slot < NO_FILE_INDEX; ++slot) // also those that have an owner
            CloseFilevts(GetFileByIndexvts(uint8_t(slot)));
    }

    static std::vector<int> TakeErrors()
    {
        std::vector<int> codes;
        for (const errorentryvts* error = GetErrorListvts(); error->code; ++error)
            codes.push_back(error->code);
        ClearErrorsvts();
        return codes;
    }

    static int TakeFirstError()
    {
        const std::vector<int> codes = TakeErrors();
        return codes.empty() ? 0 : codes[0];
    }

    databasevts* Empty()
    {
        InitDatabasevts(mDatabases.emplace_back().Address());
        return mDatabases.back();
    }

    databasevts* Create()
    {
        databasevts* db = Empty();
        CreateNewDatabasevts(db);
        return db;
    }

    void Store(const string& bytes)
    {
        std::filesystem::remove(mPath);
        std::ofstream(mPath, std::ios::binary) << bytes;
    }

    string Stored() const
    {
        string bytes;
        platform::ReadFile(mPath.c_str(), bytes);
        return bytes;
    }

    databasevts* Load(const string& bytes)
    {
        Store(bytes);
        databasevts* db = Empty();
        LoadDatabasevts(mLoaded = OpenOwnFilevts(mPath.c_str(), "rb"), db);
        return db;
    }

    /// Over the file that was loaded last.
    string Save(databasevts* db)
    {
        filevts* file = OpenFilevts(mPath.c_str(), "wb");
        WriteDatabasevts(file, db);
        CloseFilevts(file);
        return Stored();
    }

    databasevts* Reload(databasevts* db) { return Load(Save(db)); }

    static string Names(void (*list)(databasevts*, namelistvts**), databasevts* db)
    {
        KOwned<namelistvts, ReleaseNameListvts> names;
        list(db, names.Address());
        string text;
        for (uint32_t i = 0; names && i < names->count; ++i)
            text += (i ? " " : "") + string(names->names[i]);
        return text;
    }

    static chunkvts* Find(chunkvts* chunk, uint32_t tag)
    {
        FindChunkvts(chunk, tag, &chunk);
        return chunk;
    }

    KTemporaryFolder mFolder;
    const string mPath = mFolder / "scene.vts";
    filevts* mLoaded = nullptr;
    std::list<KOwned<databasevts, ReleaseDatabasevts>> mDatabases;
};

} // namespace vts_bytes

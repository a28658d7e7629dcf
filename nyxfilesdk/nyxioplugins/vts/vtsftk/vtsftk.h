#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/chunk_data.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/chunk_tags.h"

#include <cstdio>

// The VTS toolkit: a scene, project or material library as a tree of chunks, whose data stays in the file
// until it is asked for. Records are taken out and put in; all else is saved as it was.
//
// Nothing here throws. A failure pushes a code and sets errorpendingvts, and until ClearErrorsvts nothing is
// got from a database and none is changed; releasing and closing always work. What is not found is no error:
// the caller's record stays as it was. An Init…, Get… or Read… allocates the record where the pointer is
// null. The state is that of the process, for one thread at a time.
namespace nyxsdk_cm_infra
{

namespace platform
{
class KReplacementFile;
}
namespace vtsftk
{
class KListIndex;
class KLongNames;
} // namespace vtsftk

// Errors

enum errorcodevts : int32_t {
    NO_FTK_ERRORS,
    ERR_NO_MEM,
    ERR_INVALID_ARG,
    ERR_INVALID_DATA,
    ERR_INVALID_CHUNK,
    ERR_INVALID_DATABASE,
    ERR_WRONG_DATABASE,
    ERR_UNFOUND_CHUNK,
    ERR_WRONG_OBJECT,
    ERR_NO_SUCH_FILE,
    ERR_INIT_FAILED,
    ERR_OPENING_FILE,
    ERR_CLOSING_FILE,
    ERR_READING_FILE,
    ERR_CREATING_DATABASE,
    ERR_READING_DATABASE,
    ERR_WRITING_DATABASE,
    ERR_WRITING_FILE,
    ERR_STRING_TOO_LONG,
    ERR_TOO_MANY_FILES,
    ERR_CODE_20,
    ERR_CODE_21,
    N_ERRORS
};

struct errorentryvts
{
    int32_t code; // 0 ends the list
    const char* text;
};

extern NYXSDK_API bool errorpendingvts;
/// The first 19 errors, oldest first, and an end; then one entry for all that did not fit.
extern NYXSDK_API errorentryvts errorlistvts[21];

NYXSDK_API void PushErrorvts(int32_t code);
NYXSDK_API void ClearErrorsvts();
NYXSDK_API void DumpErrorsvts(std::FILE* stream);
NYXSDK_API const errorentryvts* GetErrorListvts();
NYXSDK_API const char* GetErrorTextvts(int32_t code);

// Texts and lists of names

NYXSDK_API char* DuplicateStringvts(const char* text);
NYXSDK_API uint32_t StringLengthvts(const char* text, uint32_t limit);
NYXSDK_API int CompareStringNoCasevts(const char* a, const char* b);
NYXSDK_API uint16_t CopyValue16vts(const void* source, void* destination);
NYXSDK_API uint32_t CopyValue32vts(const void* source, void* destination);
NYXSDK_API uint64_t CopyValue64vts(const void* source, void* destination);
/// A list that exists loses its names.
NYXSDK_API void InitNameListvts(namelistvts** list, uint32_t count);
NYXSDK_API void AddToNameListvts(namelistvts** list, const char* name);
NYXSDK_API void ReleaseNameListvts(namelistvts** list);

// Files

inline constexpr uint32_t FILE_STATE_READ = 1, FILE_STATE_WRITE = 2;

struct filevts
{
    std::FILE* stream = nullptr;
    char* filename = nullptr;
    uint32_t state = 0;
    uint8_t index = NO_FILE_INDEX;
    char* buffer = nullptr;
    uint32_t buffersize = 0;
    bool istemp = false; // is deleted when it is closed

    // The toolkit's own.
    bool isunnamed = false; // is not found by its name
    bool isowned = false;   // ends with its owner alone
    bool hasfailed = false; // what was written must not replace the old file
    uint32_t serial = 0;
    platform::KReplacementFile* replacement = nullptr;
    vtsftk::KLongNames* longnames = nullptr; // null: names that are too long are refused
};

/// The mode holds "r" or "w". A name that is open in that mode gives the same file again. What is written
/// takes the old file's place when it is closed, unless it is nothing or a write has failed.
NYXSDK_API filevts* OpenFilevts(const char* name, const char* mode);
/// As OpenFilevts, but the file is the caller's alone, whoever else opens that name, and only CloseFilevts
/// closes it.
NYXSDK_API filevts* OpenOwnFilevts(const char* name, const char* mode);
NYXSDK_API void CloseFilevts(filevts* file);
/// Those of OpenFilevts. A reader or writer may be at work on the others.
NYXSDK_API void CloseAllFilesvts();
NYXSDK_API void InitFilevts(filevts** file);
NYXSDK_API void SwapToTempFilevts(filevts* file);

NYXSDK_API void InitFileListvts();
NYXSDK_API void ReleaseFileListvts();
NYXSDK_API void AddFileToListvts(filevts* file);
NYXSDK_API void RemoveFileFromListvts(filevts* file);
NYXSDK_API filevts* GetFileByIndexvts(uint8_t slot);
NYXSDK_API bool IsValidFileIndexvts(uint8_t slot);
NYXSDK_API filevts* FindFileByNamevts(const char* name);
NYXSDK_API void SetCurrentFileByIndexvts(uint8_t slot);
NYXSDK_API void SetCurrentFilevts(filevts* file);
NYXSDK_API filevts* GetCurrentFilevts();
NYXSDK_API uint8_t GetCurrentFileIndexvts();
NYXSDK_API void SetCurrentFileNamevts(const char* name);
NYXSDK_API const char* GetCurrentFileNamevts();
NYXSDK_API void SetCurrentStreamvts(std::FILE* stream);
NYXSDK_API std::FILE* GetCurrentStreamvts();
NYXSDK_API uint32_t GetFilePositionvts();
NYXSDK_API void SetFilePositionvts(uint32_t position);

// Values in the current file

NYXSDK_API void WriteBytevts(int8_t value);
NYXSDK_API int8_t ReadBytevts();
NYXSDK_API void WriteUBytevts(uint8_t value);
NYXSDK_API uint8_t ReadUBytevts();
NYXSDK_API void WriteShortvts(int16_t value);
NYXSDK_API int16_t ReadShortvts();
NYXSDK_API void WriteUShortvts(uint16_t value);
NYXSDK_API uint16_t ReadUShortvts();
NYXSDK_API void WriteLongvts(int32_t value);
NYXSDK_API int32_t ReadLongvts();
NYXSDK_API void WriteULongvts(uint32_t value);
NYXSDK_API uint32_t ReadULongvts();
NYXSDK_API void WriteFloatvts(float value);
NYXSDK_API float ReadFloatvts();
NYXSDK_API void WriteDoublevts(double value);
NYXSDK_API double ReadDoublevts();
NYXSDK_API void WriteVoidvts(uint32_t count, const void* bytes);
NYXSDK_API void ReadVoidvts(uint32_t count, void* bytes);
NYXSDK_API void SkipBytesvts(uint32_t count);
NYXSDK_API void WriteStringvts(const char* text);
/// The limit counts the zero byte.
NYXSDK_API void ReadStringvts(char* buffer, uint32_t limit);
/// The limit counts the characters.
NYXSDK_API void ReadStringAllocvts(char** text, uint32_t limit);
NYXSDK_API void WriteFixedStringvts(const char* text);
NYXSDK_API void ReadFixedStringvts(char buffer[11]);
NYXSDK_API void ReadFixedStringAllocvts(char** text);
NYXSDK_API void WriteHeadervts(uint32_t tag, uint32_t length);
NYXSDK_API void ReadHeadervts(uint32_t* tag, uint32_t* length);
NYXSDK_API void FinishHeadervts(uint32_t start, uint32_t end);
NYXSDK_API void WritePointvts(const pointvts* value);
NYXSDK_API void ReadPointvts(pointvts* value);
NYXSDK_API void WriteTextVertvts(const textvertvts* value);
NYXSDK_API void ReadTextVertvts(textvertvts* value);
NYXSDK_API void WriteFacevts(const facevts* value);
NYXSDK_API void ReadFacevts(facevts* value);
NYXSDK_API void WriteTrackHeadervts(const trackheadervts* value);
NYXSDK_API void ReadTrackHeadervts(trackheadervts* value);
NYXSDK_API void WriteKeyHeadervts(const keyheadervts* value);
NYXSDK_API void ReadKeyHeadervts(keyheadervts* value);

// Chunks

NYXSDK_API void InitChunkvts(chunkvts** chunk);
NYXSDK_API void InitChunkAsvts(chunkvts** chunk, uint32_t tag);
NYXSDK_API void* InitChunkWithDatavts(chunkvts** chunk, uint32_t tag);
/// With the siblings behind it.
NYXSDK_API void ReleaseChunkvts(chunkvts** chunk);
/// Leaves a NULL_CHUNK in its place, which is not written.
NYXSDK_API void ClearChunkvts(chunkvts* chunk);
/// Appends.
NYXSDK_API void AddChildChunkvts(chunkvts* parent, chunkvts* child);
/// Before the first sub-chunk of a lower rank.
NYXSDK_API void AddChildOrderedvts(chunkvts* parent, chunkvts* child);
NYXSDK_API chunkvts* NewChildChunkvts(uint32_t tag, chunkvts* parent);
/// The value is 32 bits.
NYXSDK_API void AddValueChunkvts(chunkvts* parent, uint32_t tag, const void* value);
NYXSDK_API void ReplaceOrAddChildvts(chunkvts* parent, uint32_t tag, chunkvts** child);
/// In the chunk and below it, depth first.
NYXSDK_API void FindChunkvts(chunkvts* chunk, uint32_t tag, chunkvts** found);
/// In the chunk and the siblings behind it.
NYXSDK_API void FindNextChunkvts(chunkvts* chunk, uint32_t tag, chunkvts** found);
/// The copy of a chunk in a file needs that file too.
NYXSDK_API void CopyChunkvts(chunkvts* source, chunkvts** copy);
NYXSDK_API void DetachChunkTreevts(chunkvts* chunk);
NYXSDK_API uint32_t ChunkChecksumvts(chunkvts* chunk);
NYXSDK_API int GetChunkOrdervts(uint32_t tag);
NYXSDK_API const char* ChunkTagNamevts(uint32_t tag);
NYXSDK_API void ReadChunkTreevts(chunkvts* chunk);
NYXSDK_API void ReadXDataTreevts(chunkvts* entry);
NYXSDK_API void WriteChunkTreevts(chunkvts* chunk, uint8_t slot);
NYXSDK_API void SkipChunkDatavts(chunkvts* chunk);

/// New data, all zero. The chunk lives in memory from then on.
NYXSDK_API void* InitChunkDatavts(chunkvts* chunk);
/// Null for a chunk without data, and on failure.
NYXSDK_API void* ReadChunkDatavts(chunkvts* chunk);
NYXSDK_API void WriteChunkDatavts(chunkvts* chunk);
NYXSDK_API void CopyChunkDatavts(chunkvts* source, chunkvts* target);
NYXSDK_API void FreeChunkDatavts(chunkvts* chunk);
/// Only where it can be read again.
NYXSDK_API void FreeFileChunkDatavts(chunkvts* chunk);

// Databases

struct chunklistentryvts
{
    char* name; // null where the chunk has none
    chunkvts* chunk;
};

struct chunklistvts
{
    uint32_t count = 0;
    chunklistentryvts* list = nullptr;
};

/// One that was loaded needs its file open until it is released or disconnected. Who changes the tree by hand
/// marks the lists dirty.
struct databasevts
{
    chunkvts* topchunk = nullptr;
    bool objlistdirty = true, matlistdirty = true, nodelistdirty = true;
    chunklistvts* objlist = nullptr;
    chunklistvts* matlist = nullptr;
    chunklistvts* nodelist = nullptr; // an object node with an instance name is "name.instance"

    vtsftk::KListIndex* indices[3] = {}; // the toolkit's own
};

enum dbtypevts : int32_t { UNKNOWN_DB, M3D_DB, CMAGIC_DB, MLIB_DB };

NYXSDK_API void InitDatabasevts(databasevts** db);
NYXSDK_API void ReleaseDatabasevts(databasevts** db);
NYXSDK_API void CreateNewDatabasevts(databasevts* db);
/// A file of another format gives no error, and an UNKNOWN_DB.
NYXSDK_API void LoadDatabasevts(filevts* file, databasevts* db);
NYXSDK_API void WriteDatabasevts(filevts* file, databasevts* db);
NYXSDK_API dbtypevts GetDatabaseTypevts(databasevts* db);
/// The one copy that takes the source first.
NYXSDK_API void CopyDatabasevts(databasevts* source, databasevts* destination);
NYXSDK_API void DisconnectDatabasevts(databasevts* db);
NYXSDK_API void GetOrAddMDatavts(databasevts* db, chunkvts** mdata);
NYXSDK_API chunkvts* GetOrAddKfDatavts(chunkvts* top, chunkvts** kfdata);
NYXSDK_API void ReleaseChunkListvts(chunklistvts** list);

// 0 to 2 for the known releases, else 3.
NYXSDK_API int32_t GetM3dVersionvts(databasevts** db);
NYXSDK_API int32_t GetMeshVersionvts(databasevts** db);
NYXSDK_API int32_t GetKfVersionvts(databasevts** db);
NYXSDK_API int32_t GetDatabaseVersionvts(databasevts** db);
NYXSDK_API void PutM3dVersionvts(databasevts** db);
NYXSDK_API void PutMeshVersionvts(databasevts** db);
NYXSDK_API void PutKfVersionvts(databasevts** db);
NYXSDK_API void PutDatabaseVersionsvts(databasevts** db);

// Named objects of any kind. The tag is that of a chunk which the object holds.

NYXSDK_API void UpdateNamedObjectListvts(databasevts* db);
NYXSDK_API void MarkNamedObjectListDirtyvts(databasevts* db);
NYXSDK_API void FindNamedObjectvts(databasevts* db, const char* name, chunkvts** object);
NYXSDK_API chunkvts* FindNamedObjectByIndexvts(databasevts* db, uint32_t tag, uint32_t index);
NYXSDK_API void DeleteNamedObjectvts(databasevts* db, const char* name);
NYXSDK_API void DeleteNamedObjectByIndexvts(databasevts* db, uint32_t tag, uint32_t index);
NYXSDK_API void CopyNamedObjectvts(databasevts* destination, databasevts* source, const char* name);
NYXSDK_API void CopyNamedObjectByIndexvts(databasevts* destination, databasevts* source, uint32_t tag,
                                          uint32_t index);

// Meshes. A put, here and below, copies the record and replaces a namesake, whose extended data it keeps.

/// Always with vertices and faces; the flags may add coordinates, point flags and smoothing.
NYXSDK_API void InitMeshvts(meshvts** mesh, uint16_t nvertices, uint16_t nfaces, uint16_t initflags);
/// Gives the chosen arrays the counts that the record holds.
NYXSDK_API void InitMeshArraysvts(meshvts* mesh, uint16_t arrays);
/// The caller sets the group's nfaces.
NYXSDK_API void InitMeshMatGroupvts(meshvts* mesh, uint16_t group, uint16_t count);
NYXSDK_API void ReleaseMeshArraysvts(meshvts* mesh, uint16_t arrays);
NYXSDK_API void ReleaseMeshvts(meshvts** mesh);
NYXSDK_API void ReadMeshEntryvts(chunkvts* object, meshvts** mesh);
NYXSDK_API void ComputeMeshMatrixvts(meshvts* mesh);
NYXSDK_API void ComputeMeshBoundsvts(const meshvts* mesh, kfmeshvts* motion);
NYXSDK_API uint32_t GetMeshCountvts(databasevts* db);
NYXSDK_API void GetMeshNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetMeshByIndexvts(databasevts* db, uint32_t index, meshvts** record);
NYXSDK_API void GetMeshByNamevts(databasevts* db, const char* name, meshvts** record);
NYXSDK_API void PutMeshvts(databasevts* db, const meshvts* record);
NYXSDK_API void DeleteMeshByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteMeshByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopyMeshByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopyMeshByNamevts(databasevts* destination, databasevts* source, const char* name);

// Materials

/// Frees nothing, and neither does a read: the record may be raw memory.
NYXSDK_API void InitMaterialvts(materialvts** material);
NYXSDK_API void InitTextureMapvts(texturemapvts* map);
NYXSDK_API void ReleaseMaterialvts(materialvts** material);
NYXSDK_API void ReadMaterialChunkvts(chunkvts* entry, materialvts** material);
NYXSDK_API void ReadTextureMapChunkvts(chunkvts* chunk, texturemapvts* map);
NYXSDK_API void PutTextureMapChunkvts(chunkvts* chunk, const texturemapvts* map);
NYXSDK_API float ReadPercentageChunkvts(chunkvts* chunk);
NYXSDK_API void UpdateMaterialListvts(databasevts* db);
NYXSDK_API void MarkMaterialListDirtyvts(databasevts* db);
NYXSDK_API void FindMaterialChunkByNamevts(databasevts* db, const char* name, chunkvts** entry);
NYXSDK_API chunkvts* GetMaterialChunkByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API uint32_t GetMaterialCountvts(databasevts* db);
NYXSDK_API void GetMaterialNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetMaterialByIndexvts(databasevts* db, uint32_t index, materialvts** record);
NYXSDK_API void GetMaterialByNamevts(databasevts* db, const char* name, materialvts** record);
NYXSDK_API void PutMaterialvts(databasevts* db, const materialvts* record);
NYXSDK_API void DeleteMaterialByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteMaterialByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopyMaterialByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopyMaterialByNamevts(databasevts* destination, databasevts* source, const char* name);

// Lights

/// Keeps a spot block.
NYXSDK_API void InitLightvts(lightvts** light);
NYXSDK_API void InitSpotlightvts(lightvts** light);
/// A null record is an error.
NYXSDK_API void ReleaseLightvts(lightvts** light);
NYXSDK_API void ReadLightChunkvts(chunkvts* object, lightvts** light);
NYXSDK_API void PutLightvts(databasevts* db, const lightvts* light);
NYXSDK_API uint32_t GetOmnilightCountvts(databasevts* db);
NYXSDK_API void GetOmnilightNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetOmnilightByIndexvts(databasevts* db, uint32_t index, lightvts** record);
NYXSDK_API void GetOmnilightByNamevts(databasevts* db, const char* name, lightvts** record);
NYXSDK_API void PutOmnilightvts(databasevts* db, const lightvts* record);
NYXSDK_API void DeleteOmnilightByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteOmnilightByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopyOmnilightByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopyOmnilightByNamevts(databasevts* destination, databasevts* source, const char* name);
NYXSDK_API uint32_t GetSpotlightCountvts(databasevts* db);
NYXSDK_API void GetSpotlightNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetSpotlightByIndexvts(databasevts* db, uint32_t index, lightvts** record);
NYXSDK_API void GetSpotlightByNamevts(databasevts* db, const char* name, lightvts** record);
NYXSDK_API void PutSpotlightvts(databasevts* db, const lightvts* record);
NYXSDK_API void DeleteSpotlightByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteSpotlightByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopySpotlightByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopySpotlightByNamevts(databasevts* destination, databasevts* source, const char* name);

// Cameras

NYXSDK_API void InitCameravts(cameravts** camera);
NYXSDK_API void ReleaseCameravts(cameravts** camera);
NYXSDK_API void ReadCameraChunkvts(chunkvts* object, cameravts** camera);
NYXSDK_API uint32_t GetCameraCountvts(databasevts* db);
NYXSDK_API void GetCameraNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetCameraByIndexvts(databasevts* db, uint32_t index, cameravts** record);
NYXSDK_API void GetCameraByNamevts(databasevts* db, const char* name, cameravts** record);
NYXSDK_API void PutCameravts(databasevts* db, const cameravts* record);
NYXSDK_API void DeleteCameraByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteCameraByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopyCameraByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopyCameraByNamevts(databasevts* destination, databasevts* source, const char* name);

// Keyframer nodes of any kind. A camera or spot light is deleted and copied with its target.

NYXSDK_API void UpdateNodeListvts(databasevts* db);
NYXSDK_API void MarkNodeListDirtyvts(databasevts* db);
NYXSDK_API uint32_t GetNodeCountByTagvts(databasevts* db, uint32_t tag);
NYXSDK_API void GetNodeNameListByTagvts(databasevts* db, uint32_t tag, namelistvts** list);
NYXSDK_API chunkvts* FindNodeByIndexvts(databasevts* db, uint32_t index, uint32_t tag);
/// By the listed name.
NYXSDK_API chunkvts* FindNodeByNamevts(databasevts* db, const char* name, uint32_t tag);
/// By the name in the node's header. It walks the tree and needs no list.
NYXSDK_API void FindNodeChunkByNamevts(databasevts* db, const char* name, uint32_t tag, chunkvts** node);
/// The target of a camera or spot light node, also among namesakes; null when it has none.
NYXSDK_API chunkvts* GetTargetNodevts(databasevts* db, chunkvts* node);
/// The node that a save would make the parent: the one that the file named, or else one of the parent's name.
NYXSDK_API chunkvts* GetParentNodevts(databasevts* db, chunkvts* node);
NYXSDK_API void GetParentNamevts(chunkvts* node, char name[22]);
NYXSDK_API void DeleteNodeByIndexvts(databasevts* db, uint32_t index, uint32_t tag);
NYXSDK_API void DeleteNodeByNamevts(databasevts* db, const char* name, uint32_t tag);
NYXSDK_API void CopyNodeByIndexvts(databasevts* destination, databasevts* source, uint32_t index,
                                   uint32_t tag);
NYXSDK_API void CopyNodeByNamevts(databasevts* destination, databasevts* source, const char* name,
                                  uint32_t tag);

NYXSDK_API void AddNodeIdvts(chunkvts* node);
NYXSDK_API void AddNodeHeadervts(const char* name, uint16_t flags1, uint16_t flags2, const char* parent,
                                 chunkvts* node);
NYXSDK_API void AddParentNamevts(chunkvts* header, const char* name);
NYXSDK_API void AddPositionTrackvts(uint32_t count, uint16_t flags, const keyheadervts* keys,
                                    const pointvts* values, chunkvts* node);
NYXSDK_API void AddColorTrackvts(uint32_t count, uint16_t flags, const keyheadervts* keys,
                                 const fcolorvts* values, chunkvts* node);
NYXSDK_API void AddRollTrackvts(uint32_t count, uint16_t flags, const keyheadervts* keys, const float* values,
                                chunkvts* node);
NYXSDK_API chunkvts* AddTargetNodevts(const char* parent, uint32_t count, uint16_t flags,
                                      const keyheadervts* keys, const pointvts* positions, const char* name,
                                      uint16_t flags1, uint16_t flags2, int32_t isOfCamera, chunkvts* kfdata);

// Motions. In a record that exists, an Init… leaves the tracks alone whose count is 0, but for the ambient
// light.

NYXSDK_API void InitAmbientLightMotionvts(kfambientvts** record, uint32_t ncolkeys);
NYXSDK_API void ReleaseAmbientLightMotionvts(kfambientvts** record);
NYXSDK_API void ReadAmbientLightMotionvts(chunkvts* node, kfambientvts** record);
NYXSDK_API void GetAmbientLightMotionvts(databasevts* db, kfambientvts** record);
NYXSDK_API void PutAmbientLightMotionvts(databasevts* db, const kfambientvts* record);
NYXSDK_API void DeleteAmbientLightMotionvts(databasevts* db);
NYXSDK_API void CopyAmbientLightMotionvts(databasevts* destination, databasevts* source);

NYXSDK_API void InitObjectMotionvts(kfmeshvts** record, uint32_t nposkeys, uint32_t nrotkeys,
                                    uint32_t nsclkeys);
NYXSDK_API void ReleaseObjectMotionvts(kfmeshvts** record);
NYXSDK_API void ReadObjectMotionvts(chunkvts* node, kfmeshvts** record);
NYXSDK_API uint32_t GetObjectNodeCountvts(databasevts* db);
NYXSDK_API void GetObjectNodeNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetObjectMotionByIndexvts(databasevts* db, uint32_t index, kfmeshvts** record);
NYXSDK_API void GetObjectMotionByNamevts(databasevts* db, const char* name, kfmeshvts** record);
NYXSDK_API void PutObjectMotionvts(databasevts* db, const kfmeshvts* record);
NYXSDK_API void DeleteObjectMotionByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteObjectMotionByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopyObjectMotionByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopyObjectMotionByNamevts(databasevts* destination, databasevts* source, const char* name);

NYXSDK_API void InitOmnilightMotionvts(kfomnivts** record, uint32_t nposkeys, uint32_t ncolkeys);
NYXSDK_API void ReleaseOmnilightMotionvts(kfomnivts** record);
NYXSDK_API void ReadOmnilightMotionvts(chunkvts* node, kfomnivts** record);
NYXSDK_API uint32_t GetOmnilightNodeCountvts(databasevts* db);
NYXSDK_API void GetOmnilightNodeNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetOmnilightMotionByIndexvts(databasevts* db, uint32_t index, kfomnivts** record);
NYXSDK_API void GetOmnilightMotionByNamevts(databasevts* db, const char* name, kfomnivts** record);
NYXSDK_API void PutOmnilightMotionvts(databasevts* db, const kfomnivts* record);
NYXSDK_API void DeleteOmnilightMotionByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteOmnilightMotionByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopyOmnilightMotionByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopyOmnilightMotionByNamevts(databasevts* destination, databasevts* source, const char* name);

NYXSDK_API void InitSpotlightMotionvts(kfspotvts** record, uint32_t nposkeys, uint32_t ncolkeys,
                                       uint32_t nhotkeys, uint32_t nfallkeys, uint32_t nrollkeys,
                                       uint32_t ntposkeys);
NYXSDK_API void ReleaseSpotlightMotionvts(kfspotvts** record);
NYXSDK_API void ReadSpotlightMotionvts(chunkvts* node, chunkvts* target, kfspotvts** record);
NYXSDK_API uint32_t GetSpotlightNodeCountvts(databasevts* db);
NYXSDK_API void GetSpotlightNodeNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetSpotlightMotionByIndexvts(databasevts* db, uint32_t index, kfspotvts** record);
NYXSDK_API void GetSpotlightMotionByNamevts(databasevts* db, const char* name, kfspotvts** record);
NYXSDK_API void PutSpotlightMotionvts(databasevts* db, const kfspotvts* record);
NYXSDK_API void DeleteSpotlightMotionByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteSpotlightMotionByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopySpotlightMotionByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopySpotlightMotionByNamevts(databasevts* destination, databasevts* source, const char* name);

NYXSDK_API void InitCameraMotionvts(kfcameravts** record, uint32_t nposkeys, uint32_t nfovkeys,
                                    uint32_t nrollkeys, uint32_t ntposkeys);
NYXSDK_API void ReleaseCameraMotionvts(kfcameravts** record);
NYXSDK_API void ReadCameraMotionvts(chunkvts* node, chunkvts* target, kfcameravts** record);
NYXSDK_API uint32_t GetCameraNodeCountvts(databasevts* db);
NYXSDK_API void GetCameraNodeNameListvts(databasevts* db, namelistvts** list);
NYXSDK_API void GetCameraMotionByIndexvts(databasevts* db, uint32_t index, kfcameravts** record);
NYXSDK_API void GetCameraMotionByNamevts(databasevts* db, const char* name, kfcameravts** record);
NYXSDK_API void PutCameraMotionvts(databasevts* db, const kfcameravts* record);
NYXSDK_API void DeleteCameraMotionByIndexvts(databasevts* db, uint32_t index);
NYXSDK_API void DeleteCameraMotionByNamevts(databasevts* db, const char* name);
NYXSDK_API void CopyCameraMotionByIndexvts(databasevts* destination, databasevts* source, uint32_t index);
NYXSDK_API void CopyCameraMotionByNamevts(databasevts* destination, databasevts* source, const char* name);

// The hierarchy: a file names parents by number, a database by name. The list lives during a conversion.

struct hierarchynodevts
{
    int16_t id = 0; // -1 for none
    uint32_t tag = 0;
    char* name = nullptr;
    char* instance = nullptr;
    int16_t parent = 0;
    hierarchynodevts* next = nullptr;
    chunkvts* chunk = nullptr;
};

NYXSDK_API void ResolveParentNamesvts(databasevts* db);
NYXSDK_API void ResolveParentIndicesvts(databasevts* db);
NYXSDK_API void AssignParentNamesvts(databasevts* db);
NYXSDK_API void AssignParentIndicesvts(databasevts* db);
NYXSDK_API void BuildHierarchyvts(databasevts* db);
NYXSDK_API void AddHierarchyNodevts(chunkvts* node);
NYXSDK_API hierarchynodevts* AppendHierarchyNodevts();
NYXSDK_API void RenumberHierarchyvts();
NYXSDK_API void ReleaseHierarchyvts();
NYXSDK_API hierarchynodevts* FindHierarchyNodeByIdvts(int16_t id);
NYXSDK_API hierarchynodevts* FindHierarchyNodeByNamevts(const char* name);
NYXSDK_API int16_t GetNodeIdvts(chunkvts* node);
NYXSDK_API void SetNodeIdvts(chunkvts* node, int16_t id);
/// The ambient light is no part of the hierarchy.
NYXSDK_API bool IsNodeTagvts(uint32_t tag);

// Settings of the whole scene

NYXSDK_API void InitKfSetsvts(kfsetsvts** record);
NYXSDK_API void ReleaseKfSetsvts(kfsetsvts** record);
NYXSDK_API void GetKfSetsvts(databasevts* db, kfsetsvts** record);
NYXSDK_API void PutKfSetsvts(databasevts* db, const kfsetsvts* record);
NYXSDK_API void CopyKfSetsvts(databasevts* destination, databasevts* source);
NYXSDK_API void InitKfAnimvts(kfanimvts* anim);
NYXSDK_API void GetKfAnimvts(databasevts* db, kfanimvts* anim);
NYXSDK_API void PutKfAnimvts(databasevts* db, const kfanimvts* anim);
NYXSDK_API void InitKfSegvts(kfsegvts* seg);
NYXSDK_API void GetKfSegvts(databasevts* db, kfsegvts* seg);
NYXSDK_API void PutKfSegvts(databasevts* db, const kfsegvts* seg);

// Without MDATA these three get nothing. The copy of the mesh settings leaves the ambient light out.
NYXSDK_API void InitMeshSetvts(meshsetvts** record);
NYXSDK_API void ReleaseMeshSetvts(meshsetvts** record);
NYXSDK_API void GetMeshSetvts(databasevts* db, meshsetvts** record);
NYXSDK_API void PutMeshSetvts(databasevts* db, const meshsetvts* record);
NYXSDK_API void CopyMeshSetvts(databasevts* destination, databasevts* source);

NYXSDK_API void InitAtmospherevts(atmospherevts** record);
NYXSDK_API void ReleaseAtmospherevts(atmospherevts** record);
NYXSDK_API void GetAtmospherevts(databasevts* db, atmospherevts** record);
NYXSDK_API void PutAtmospherevts(databasevts* db, const atmospherevts* record);
NYXSDK_API void CopyAtmospherevts(databasevts* destination, databasevts* source);

NYXSDK_API void InitBackgroundvts(backgroundvts** record);
NYXSDK_API void ReleaseBackgroundvts(backgroundvts** record);
NYXSDK_API void GetBackgroundvts(databasevts* db, backgroundvts** record);
NYXSDK_API void PutBackgroundvts(databasevts* db, const backgroundvts* record);
NYXSDK_API void CopyBackgroundvts(databasevts* destination, databasevts* source);

// Where there is no layout, a get or read sets the caller's pointer to null and frees nothing.
NYXSDK_API void InitViewportvts(viewportvts** record);
NYXSDK_API void ReleaseViewportvts(viewportvts** record);
NYXSDK_API void GetViewportvts(databasevts* db, viewportvts** record);
NYXSDK_API void PutViewportvts(databasevts* db, const viewportvts* record);
NYXSDK_API void CopyViewportvts(databasevts* destination, databasevts* source);
NYXSDK_API void ReadViewportLayoutvts(chunkvts* section, viewportvts** viewport);
NYXSDK_API void PutViewportLayoutvts(chunkvts* section, const viewportvts* viewport);
NYXSDK_API void ReadDefaultViewvts(chunkvts* mdata, viewportvts* viewport);
NYXSDK_API void PutDefaultViewvts(chunkvts* mdata, const viewportvts* viewport);

// Extended data: what other applications keep in a file. The holder is an XDATA_SECTION or a chunk above one.

NYXSDK_API uint32_t CountXDataEntriesvts(chunkvts* holder);
NYXSDK_API void GetXDataEntryListvts(chunkvts* holder, chunklistvts** list);
NYXSDK_API void GetXDataAppNamesvts(chunkvts* holder, namelistvts** list);
NYXSDK_API void FindXDataEntryByAppNamevts(chunkvts* holder, const char* application, chunkvts** entry);
NYXSDK_API void GetXDataEntryByIndexvts(chunkvts* holder, uint32_t index, chunkvts** entry);
NYXSDK_API void CopyXDataByAppNamevts(chunkvts* holder, const char* application, xdatablobvts** blob);
NYXSDK_API void CopyXDataByIndexvts(chunkvts* holder, uint32_t index, xdatablobvts** blob);
NYXSDK_API void PutXDataEntryvts(chunkvts* holder, const char* application, chunkvts* entry);
NYXSDK_API uint32_t CountObjectXDatavts(databasevts* db, const char* object);
NYXSDK_API void GetObjectXDataByIndexvts(databasevts* db, const char* object, uint32_t index,
                                         xdatablobvts** blob);
NYXSDK_API void GetObjectXDataByAppNamevts(databasevts* db, const char* object, const char* application,
                                           xdatablobvts** blob);
NYXSDK_API void GetNodeXDatavts(databasevts* db, const char* node, uint32_t tag, chunkvts** section);

// Dumps

/// 0 prints the headers of chunks, any other their data too, 2 also the elements of arrays.
extern NYXSDK_API int32_t dumplevelvts;

NYXSDK_API void SetDumpLevelvts(int32_t level);
NYXSDK_API const char* GetIndentvts(int16_t depth);
NYXSDK_API void DumpChunkvts(std::FILE* stream, chunkvts* chunk, int16_t depth);
NYXSDK_API void DumpChunkHeadervts(std::FILE* stream, const chunkvts* chunk, int16_t depth);
NYXSDK_API void DumpChunkChecksumsvts(std::FILE* stream, chunkvts* first, int16_t depth);
NYXSDK_API void DumpKeyHeadervts(std::FILE* stream, const keyheadervts* key, int16_t depth);
NYXSDK_API void DumpHierarchyvts(std::FILE* stream);
NYXSDK_API void DumpHierarchyTreevts(std::FILE* stream);
NYXSDK_API void DumpNodeBranchvts(std::FILE* stream, const hierarchynodevts* node, int depth);
NYXSDK_API void DumpMeshvts(std::FILE* stream, const meshvts* mesh);
NYXSDK_API void DumpMeshSourcevts(std::FILE* stream, const meshvts* mesh, const char* prefix);
NYXSDK_API void DumpMapInfovts(std::FILE* stream, const meshmapvts* map);
NYXSDK_API void DumpMaterialvts(std::FILE* stream, const materialvts* material);
NYXSDK_API void DumpTextureMapvts(std::FILE* stream, const texturemapvts* map);

// Other names of the same

inline chunkvts* AddChildChunkvts(uint32_t tag, chunkvts* parent) { return NewChildChunkvts(tag, parent); }
inline constexpr auto& InitStringListvts = InitNameListvts;
inline constexpr auto& ReleaseChunkChainvts = ReleaseChunkvts;
inline constexpr auto& SkipToSubChunksvts = SkipChunkDatavts;
inline constexpr auto& FindKeyframerNodevts = FindNodeChunkByNamevts;
inline constexpr auto& FindNodeInListvts = FindNodeByNamevts;
inline constexpr auto& CountNodesByTagvts = GetNodeCountByTagvts;
inline constexpr auto& GetNodeNamesByTagvts = GetNodeNameListByTagvts;
inline constexpr auto& ReleaseHierarchyIfAnyvts = ReleaseHierarchyvts;
inline constexpr auto& DumpChunkDatavts = DumpChunkvts;

} // namespace nyxsdk_cm_infra

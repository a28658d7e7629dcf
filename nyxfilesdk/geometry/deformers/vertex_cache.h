/*
 * Declares a cache object whose file operations answer with failure, and a deformer that refers to
 * such a cache. An operation goes through Fail, which records eNotSupported and hands back a value
 * that suits the return type: false, -1, zero or a default time. Callers can thus use the whole
 * interface and learn the reason from GetLastErrorID or GetLastErrorString. The names, the channel
 * and the active flag live in typed properties, and the deformer's accessors only pass values to
 * and from them.
 */
#pragma once

#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

namespace nyxsdk_cm_infra
{

/// Stands for files of precomputed points. Only the names of the files are kept, in properties: this library
/// can't read or write them, so every operation on them sets error 0 and fails.
class NYXSDK_API KNyxCache : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxCache, KNyxObject)

public:
    // The values number the texts of kErrors from 0 in the same order, so a new error has to go
    // into both lists at the same place. For example, eFileNotFound is 7, and text 7 is "Cache
    // file not found".
    enum EError {
        eNotSupported,
        eInvalidAbsolutePath,
        eInvalidSamplingRate,
        eInvalidCacheFormat,
        eUnsupportedFileVersion,
        eConversionToZcFailed,
        eConversionToPc2Failed,
        eFileNotFound,
        eFileNotOpened,
        eFileNotCreated,
        eInvalidOpenFlag,
        eWriteError,
        eReadError,
        eUnsupportedDataType,
        eInvalidChannelIndex,
        eIrregularSampling,
        eNoChannelInterpretation,
        eNoChannelSamplingRate,
        eInvalidFileIndex,
        eNoDataFileName,
        eNoChannelStartTime,
        eNoChannelPointCount,
        eTimeOutOfRange,
        eInternalError,
    };
    // These enums name no values. The fixed underlying type int still lets each hold any int,
    // which makes a conversion such as EFileFormat(0) well defined.
    enum EFileFormat : int {};
    enum EOpenFlag : int {};
    enum EZCFileCount : int {};
    enum EZCDataType : int {};
    enum EZCSamplingType : int {};

    // These properties can be read and set directly. SetCacheFileName and SetCacheFileFormat leave
    // them alone and fail.
    KNyxTypedProperty<KString> CacheFileName;
    KNyxTypedProperty<KString> CacheAbsoluteFileName;
    KNyxTypedProperty<EFileFormat> CacheFileType;

    // clang-format off
    void SetCacheFileName(const char*, const char*) { Fail(); }
    /// Leaves both names as they are.
    void GetCacheFileName(KString&, KString&) const {}
    void SetCacheFileFormat(EFileFormat) { Fail(); }
    // Gives 0 whatever CacheFileType holds. It records no error either: being const, it can't call
    // Fail.
    EFileFormat GetCacheFileFormat() const { return EFileFormat(0); }

    // The operations from here on that return bool leave their reference parameters and buffers
    // untouched, so a caller must look at the result before using those.
    bool OpenFileForRead() { return Fail(); }
    bool OpenFileForWrite(EZCFileCount, double, const char*, EZCDataType) { return Fail(); }
    bool OpenFileForWrite(double, double, unsigned int, unsigned int) { return Fail(); }
    // Even this question counts as a failed operation: the answer false comes with error 0
    // recorded.
    bool IsOpen() { return Fail(); }
    bool CloseFile() { return Fail(); }
    // A count of -1 tells failure from an empty cache, here as in GetChannelCount.
    int GetCacheDataFileCount() { return Fail(-1); }
    bool GetCacheDataFileName(int, KString&, KString&) { return Fail(); }
    bool GetCacheType(EZCFileCount&) { return Fail(); }
    KTime GetCacheTimePerFrame() { return Fail(KTime()); }
    bool EnableMultiChannelFetching(bool) { return Fail(); }
    bool ConvertFromPC2ToZC(EZCFileCount, double) { return Fail(); }
    bool ConvertFromZCToPC2(double, unsigned int) { return Fail(); }

    int GetChannelCount() { return Fail(-1); }
    int GetChannelIndex(const char*) { return Fail(-1); }
    bool GetChannelName(int, KString&) { return Fail(); }
    bool GetChannelDataType(int, EZCDataType&) { return Fail(); }
    bool GetChannelInterpretation(int, KString&) { return Fail(); }
    bool GetChannelSamplingType(int, EZCSamplingType&) { return Fail(); }
    bool GetChannelSamplingRate(int, KTime&) { return Fail(); }
    bool GetChannelSampleCount(int, unsigned int&) { return Fail(); }
    bool GetChannelPointCount(int, KTime, unsigned int&) { return Fail(); }
    bool GetAnimationRange(int, KTime&, KTime&) { return Fail(); }
    // An unsigned result has no -1 to give, so 0 stands for failure and only the error record
    // tells it from an empty cache. The suffix u makes Fail return unsigned int.
    unsigned int GetSampleCount() { return Fail(0u); }
    unsigned int GetPointCount() { return Fail(0u); }
    double GetSamplingFrameRate() { return Fail(0.0); }
    double GetFrameStartOffset() { return Fail(0.0); }

    bool Read(int, KTime&, int*, unsigned int) { return Fail(); }
    bool Read(int, KTime&, double*, unsigned int) { return Fail(); }
    bool Read(int, KTime&, float*, unsigned int) { return Fail(); }
    bool Read(unsigned int, double*, unsigned int) { return Fail(); }
    bool Write(int, KTime&, int*, unsigned int) { return Fail(); }
    bool Write(int, KTime&, double*, unsigned int) { return Fail(); }
    bool Write(int, KTime&, float*, unsigned int) { return Fail(); }
    bool Write(unsigned int, double*) { return Fail(); }
    // clang-format on

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Copies nothing.
    KNyxCache& operator=(const KNyxCache&) { return *this; }

    // Hands out the record itself, so a caller can change it and not just read it.
    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxCache(KNyxSdkManager& manager, const char* name);
    void Construct(const KNyxObject* from) override;
    bool ConstructProperties(bool forceSet) override;
    bool OpenFile(EOpenFlag, EZCFileCount, double, const char*, unsigned int, unsigned int, double,
                  EZCDataType)
    {
        return Fail();
    }

private:
    // T follows from the argument: Fail(-1) returns int, Fail(0.0) returns double. Without an
    // argument the default bool applies, and T() is false. Methods that return void drop the
    // result.
    template <class T = bool>
    T Fail(T result = T())
    {
        mError.SetLastErrorID(eNotSupported);
        return result;
    }

    KError mError;
};

/// Plays one channel of a cache back on a geometry. The cache is connected into it.
class NYXSDK_API KNyxVertexCacheDeformer : public KNyxDeformer
{
    NYX_OBJECT_CLASS(KNyxVertexCacheDeformer, KNyxDeformer)

public:
    KNyxTypedProperty<KString> ChannelName;
    KNyxTypedProperty<bool> Active;

    /// Takes the place of the cache of before. Null changes nothing.
    void SetCache(KNyxCache* cache);
    KNyxCache* GetCache() const;
    void SetCacheChannel(const char* name) { ChannelName.Set(name); }
    KString GetCacheChannel() const { return ChannelName.Get(); }
    void SetActive(bool active) { Active.Set(active); }
    bool IsActive() const { return Active.Get(); }

    // KNyxGeometry compares this value when it counts or finds the deformers of one type.
    EDeformerType GetDeformerType() const override { return eVertexCache; }
    KString GetTypeName() const override { return "VertexCacheDeformer"; }
    KStringList GetTypeFlags() const override { return {"Deformer"}; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Shares the cache of the other deformer.
    KNyxVertexCacheDeformer& operator=(const KNyxVertexCacheDeformer& other);

protected:
    bool ConstructProperties(bool forceSet) override;

private:
    void ClearCacheConnections();
};

} // namespace nyxsdk_cm_infra

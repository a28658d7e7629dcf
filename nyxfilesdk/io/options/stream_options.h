#pragma once

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <memory>
#include <optional>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocumentInfo;
class KNyxTakeInfo;

/// The options of a single import or export, beside the settings that all share, and what a reader finds out
/// about its file. The options are properties; each format has a class of its own.
class NYXSDK_API KNyxStreamOptions : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxStreamOptions, KNyxObject)

public:
    /// Invalid when there is none of that name.
    KNyxProperty GetOption(const char* name) const;
    /// Takes the value over into the option of the same name; false when there is none.
    bool SetOption(const KNyxProperty& option);
    /// Takes the values over, one after the other, up to the first option that has another type or name in
    /// the source: false then.
    bool CopyFrom(const KNyxStreamOptions* source);
    /// Sets all options to false, 0 or empty; those of other types stay.
    virtual void Reset();

    /// Only plain options have instances. A copy of them has no options, since a new object has none.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    /// Also resets options that are not made from others.
    void Construct(const KNyxObject* from) override;
    /// What a copy is made of.
    virtual kNyxClassId GetCloneClassId() const { return GetClassId(); }
    /// Takes over what a class holds beside its options.
    virtual void CopyMembersFrom(const KNyxStreamOptions&) {}
};

/// What the options of the native formats hold: the takes and the description of the document. Copies share
/// both.
class NYXSDK_API KNyxNativeStreamOptions : public KNyxStreamOptions
{
public:
    int GetTakeInfoCount() const { return int(mTakeInfos.size()); }
    /// Null when the index is out of range.
    KNyxTakeInfo* GetTakeInfo(int index) const;
    /// Adds a copy and returns it.
    KNyxTakeInfo* AddTakeInfo(const KNyxTakeInfo& take);
    void ClearTakeInfos() { mTakeInfos.clear(); }
    /// The take that is current in the file. Null when the options don't tell.
    const KString* GetCurrentTakeName() const { return mCurrentTake ? &*mCurrentTake : nullptr; }
    void SetCurrentTakeName(const KString& name) { mCurrentTake = name; }

    /// May be null.
    KNyxDocumentInfo* GetDocumentInfo() const;
    /// The options own it from now on.
    void SetDocumentInfo(KNyxDocumentInfo* info);

    /// Forgets takes and description, and sets every switch to true.
    void Reset() override;

protected:
    using KNyxStreamOptions::KNyxStreamOptions;
    void CopyMembersFrom(const KNyxStreamOptions& other) override;

private:
    static void ClassId(); // hidden: no object can tell that it is one, so casts and searches don't compile

    std::vector<std::shared_ptr<KNyxTakeInfo>> mTakeInfos;
    std::optional<KString> mCurrentTake;
    std::shared_ptr<KNyxObjectOwner<KNyxDocumentInfo>> mDocumentInfo;
};

/// Options of the native readers. They fill it with the takes of the file, which a host may then deselect or
/// rename before it reads the document; of a file of version 7 all come under their own names all the same.
/// Ask with dynamic_cast whether an object is one: by its class, KNyxStreamOptionsQELDataReader is none.
class NYXSDK_API KNyxStreamOptionsNyxReader : public KNyxNativeStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsNyxReader, KNyxNativeStreamOptions)
};

/// Options of the native writers. See KNyxStreamOptionsNyxReader for dynamic_cast.
class NYXSDK_API KNyxStreamOptionsNyxWriter : public KNyxNativeStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsNyxWriter, KNyxNativeStreamOptions)

public:
    /// A folder that goes wherever the file goes: what lies there is embedded only as long as the file has
    /// room for all media. Empty for none.
    KString mFolderAlong;

protected:
    /// Always begins anew.
    void Construct(const KNyxObject* from) override;
};

/// Options for reading out of a host's data package. Copies are plain options of the native readers.
class NYXSDK_API KNyxStreamOptionsQELDataReader : public KNyxStreamOptionsNyxReader
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsQELDataReader, KNyxStreamOptionsNyxReader)

public:
    void SetQELDataPackage(void* package) { mDataPackage = package; }
    void* GetQELDataPackage() const { return mDataPackage; }
    void WantDemandLoad(bool demandLoad) { mDemandLoad = demandLoad; }
    bool WantDemandLoad() const { return mDemandLoad; }
    void SetCachePath(const KString& path) { mCachePath = path; }
    KString GetCachePath() const { return mCachePath; }
    void SetForWrite(bool forWrite) { mForWrite = forWrite; }
    bool ForWrite() const { return mForWrite; }

protected:
    kNyxClassId GetCloneClassId() const override { return KNyxStreamOptionsNyxReader::ClassId; }

private:
    void* mDataPackage = nullptr;
    bool mDemandLoad = false;
    KString mCachePath;
    bool mForWrite = false;
};

/// Options for writing into a host's data package. Copies are plain options of the native writers.
class NYXSDK_API KNyxStreamOptionsQELDataWriter : public KNyxStreamOptionsNyxWriter
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsQELDataWriter, KNyxStreamOptionsNyxWriter)

public:
    virtual void SetQELDataPackage(void* package) { mDataPackage = package; }
    virtual void* GetQELDataPackage() const { return mDataPackage; }
    virtual void SetReadOnly(bool readOnly) { mReadOnly = readOnly; }
    virtual bool GetReadOnly() const { return mReadOnly; }
    virtual void SetSystemLib(bool systemLib) { mSystemLib = systemLib; }
    virtual bool GetSystemLib() const { return mSystemLib; }
    virtual void SetUserID(const KString& userId) { mUserId = userId; }
    virtual KString GetUserID() const { return mUserId; }

protected:
    kNyxClassId GetCloneClassId() const override { return KNyxStreamOptionsNyxWriter::ClassId; }

private:
    void* mDataPackage = nullptr;
    bool mReadOnly = false;
    bool mSystemLib = false;
    KString mUserId;
};

/// A scene of a host's motion format, to be handed over with the options.
class NYXSDK_API KNyxAsfSceneInterface
{
public:
    /// Ends the scene.
    virtual void Destroy() = 0;
    virtual ~KNyxAsfSceneInterface() = default;
};

/// What the options of motion formats share. They serve the readers and writers of hosts. Copies share the
/// scene; when it is owned, the last of them ends it.
class NYXSDK_API KNyxMotionStreamOptions : public KNyxStreamOptions
{
public:
    /// Takes the frames per second from the mode, the mode from the frames per second when it is 0, or both
    /// from the global mode when both are 0.
    void SetTimeMode(KTime::ETimeMode mode, double frameRate);
    KTime::ETimeMode GetTimeMode() const { return mTimeMode; }
    double GetFrameRate() const;
    /// 0 without a frame rate.
    KTime GetFramePeriod() const;

    void SetStart(KTime start);
    KTime GetStart() const;
    void SetFrameCount(int count);
    int GetFrameCount() const;

    /// The scene that was there is let go of, but not ended.
    void SetASFScene(KNyxAsfSceneInterface* scene, bool owned);
    KNyxAsfSceneInterface* GetASFScene() const { return mAsfScene.get(); }

    /// Also sets the frame rate to the global one and lets go of the scene.
    void Reset() override;

protected:
    using KNyxStreamOptions::KNyxStreamOptions;
    bool ConstructOptions(bool isReader);
    void Destruct(bool recursive, bool dependents) override;
    void CopyMembersFrom(const KNyxStreamOptions& other) override;

private:
    static void ClassId(); // hidden: no object can tell that it is one, so casts and searches don't compile

    void EndScene();

    std::shared_ptr<KNyxAsfSceneInterface> mAsfScene; // never deletes it
    KTime::ETimeMode mTimeMode = KTime::GetGlobalTimeMode();
};

class NYXSDK_API KNyxStreamOptionsMotionReader : public KNyxMotionStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsMotionReader, KNyxMotionStreamOptions)

protected:
    bool ConstructProperties(bool) override { return ConstructOptions(true); }
};

class NYXSDK_API KNyxStreamOptionsMotionWriter : public KNyxMotionStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsMotionWriter, KNyxMotionStreamOptions)

protected:
    bool ConstructProperties(bool) override { return ConstructOptions(false); }
};

// Formats whose options all stand in the settings.

class NYXSDK_API KNyxStreamOptionsvtsReader : public KNyxStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsvtsReader, KNyxStreamOptions)
};

class NYXSDK_API KNyxStreamOptionsvtsWriter : public KNyxStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsvtsWriter, KNyxStreamOptions)
};

class NYXSDK_API KNyxStreamOptionsObjReader : public KNyxStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsObjReader, KNyxStreamOptions)
};

class NYXSDK_API KNyxStreamOptionsObjWriter : public KNyxStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsObjWriter, KNyxStreamOptions)
};

class NYXSDK_API KNyxStreamOptionsColladaReader : public KNyxStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsColladaReader, KNyxStreamOptions)
};

class NYXSDK_API KNyxStreamOptionsColladaWriter : public KNyxStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsColladaWriter, KNyxStreamOptions)

public:
    /// Also sets the time mode to that of 30 frames a second.
    void Reset() override;

    KTime::ETimeMode mTimeMode = KTime::eDefaultMode;

protected:
    void CopyMembersFrom(const KNyxStreamOptions& other) override;
};

class NYXSDK_API KNyxStreamOptionsDxfReader : public KNyxStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsDxfReader, KNyxStreamOptions)

public:
    void Reset() override {}
};

class NYXSDK_API KNyxStreamOptionsDxfWriter : public KNyxStreamOptions
{
    NYX_OBJECT_CLASS(KNyxStreamOptionsDxfWriter, KNyxStreamOptions)

public:
    void Reset() override {}
};

} // namespace nyxsdk_cm_infra

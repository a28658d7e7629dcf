#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/values/uri.h"

namespace nyxsdk_cm_infra
{

/// A film or a still picture on disk, as textures and lights show it. It is connected into them.
class NYXSDK_API KNyxVideo : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(KNyxVideo, KNyxTakeNodeContainer)

public:
    enum EInterlaceMode : int {
        eNoInterlace,
        eFields,
        eHalfEven,
        eHalfOdd,
        eFullEven,
        eFullOdd,
        eFullEvenOdd,
    };
    enum EAccessMode : int { eDisk, eMemory, eDiskAsync };
    enum EError { eNoError = -1, eError };

    // ---- Properties

    KNumberProperty FrameRate;
    KIntegerProperty LastFrame;
    KIntegerProperty Width, Height;
    KNyxTypedProperty<nyxURI> Path; // the absolute file name
    KIntegerProperty StartFrame, StopFrame;
    KNumberProperty PlaySpeed;
    KNyxTypedProperty<KTime> Offset;
    KNyxTypedProperty<EInterlaceMode> InterlaceMode;
    KBoolProperty FreeRunning, Loop;
    KNyxTypedProperty<EAccessMode> AccessMode;

    // ---- Files. A texture or a light takes over the names when the video is connected into it. The first
    // texture also takes those that are set later on, and so do all lights that have a gobo.

    /// False without a name. A name that differs from the one before in case alone changes nothing; to store
    /// it all the same, set Path.
    bool SetFileName(const char* name);
    KString GetFileName() const { return GetURI().ConvertToFileName(); }
    nyxURI GetURI() const { return Path.Get(); }
    /// As SetFileName. Neither name changes the other.
    bool SetRelativeFileName(const char* name);
    KString GetRelativeFileName() const { return mRelativeFileName.ConvertToFileName(); }
    const nyxURI& GetRelativeURI() const { return mRelativeFileName; }
    /// The name that the media had before they were stored in a scene file.
    void SetOriginalFilename(const char* name) { mOriginalFileName = name; }
    KString GetOriginalFilename() const { return mOriginalFileName.ConvertToFileName(); }
    const nyxURI& GetOriginalURI() const { return mOriginalFileName; }
    /// False for media that a scene file holds as TIFF instead.
    void SetOriginalFormat(bool isOriginal) { mIsOriginalFormat = isOriginal; }
    bool GetOriginalFormat() const { return mIsOriginalFormat; }

    // ---- How the film plays

    double GetFrameRate() const { return FrameRate.Get(); }
    int GetLastFrame() const { return LastFrame.Get(); }
    int GetWidth() const { return Width.Get(); }
    int GetHeight() const { return Height.Get(); }
    void SetStartFrame(int frame) { StartFrame.Set(frame); }
    int GetStartFrame() const { return StartFrame.Get(); }
    void SetStopFrame(int frame) { StopFrame.Set(frame); }
    int GetStopFrame() const { return StopFrame.Get(); }
    void SetPlaySpeed(double speed) { PlaySpeed.Set(speed); }
    double GetPlaySpeed() const { return PlaySpeed.Get(); }
    void SetOffset(const KTime& offset) { Offset.Set(offset); }
    KTime GetOffset() const { return Offset.Get(); }
    void SetFreeRunning(bool on) { FreeRunning.Set(on); }
    bool GetFreeRunning() const { return FreeRunning.Get(); }
    void SetLoop(bool on) { Loop.Set(on); }
    bool GetLoop() const { return Loop.Get(); }
    void SetInterlaceMode(EInterlaceMode mode) { InterlaceMode.Set(mode); }
    EInterlaceMode GetInterlaceMode() const { return InterlaceMode.Get(); }
    void SetAccessMode(EAccessMode mode) { AccessMode.Set(mode); }
    EAccessMode GetAccessMode() const { return AccessMode.Get(); }
    /// Whether textures are to keep smaller copies of the picture.
    void ImageTextureSetMipMap(bool on) { mUseMipMap = on; }
    bool ImageTextureGetMipMap() const { return mUseMipMap; }

    // ---- The object

    /// Gives the flags and the original file name their defaults back and leaves nothing but a new default
    /// take.
    void Reset();
    KString GetTypeName() const override { return "Clip"; }
    KStringList GetTypeFlags() const override;
    KNyxVideo& operator=(const KNyxVideo& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    bool ConnecNotify(const KNyxConnectEvent& event) override;

    // All videos share one error record.
    KError& GetError() const { return smError; }
    EError GetLastErrorID() const { return EError(smError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return smError.GetLastErrorString(); }

protected:
    KNyxVideo(KNyxSdkManager& manager, const char* name);
    void Construct(const KNyxObject* from) override;
    bool ConstructProperties(bool forceSet) override;
    void Destruct(bool recursive, bool dependents) override;
    void Init();

private:
    void CopyFields(const KNyxVideo& other);

    static KError smError;

    bool mUseMipMap = false;
    bool mIsOriginalFormat = true;
    nyxURI mOriginalFileName;
    nyxURI mRelativeFileName;
};

} // namespace nyxsdk_cm_infra

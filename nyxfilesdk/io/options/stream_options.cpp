#include "nyxfilesdk/io/options/stream_options.h"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxStreamOptions)
NYX_REGISTER_CLASS(KNyxStreamOptionsNyxReader)
NYX_REGISTER_CLASS(KNyxStreamOptionsNyxWriter)
NYX_REGISTER_CLASS(KNyxStreamOptionsQELDataReader)
NYX_REGISTER_CLASS(KNyxStreamOptionsQELDataWriter)
NYX_REGISTER_CLASS(KNyxStreamOptionsMotionReader)
NYX_REGISTER_CLASS(KNyxStreamOptionsMotionWriter)
NYX_REGISTER_CLASS(KNyxStreamOptionsvtsReader)
NYX_REGISTER_CLASS(KNyxStreamOptionsvtsWriter)
NYX_REGISTER_CLASS(KNyxStreamOptionsObjReader)
NYX_REGISTER_CLASS(KNyxStreamOptionsObjWriter)
NYX_REGISTER_CLASS(KNyxStreamOptionsColladaReader)
NYX_REGISTER_CLASS(KNyxStreamOptionsColladaWriter)
NYX_REGISTER_CLASS(KNyxStreamOptionsDxfReader)
NYX_REGISTER_CLASS(KNyxStreamOptionsDxfWriter)

KNyxProperty KNyxStreamOptions::GetOption(const char* name) const
{
    KNyxProperty option = GetFirstProperty();
    while (option.IsValid() && KString::ViewOf(name) != option.GetName())
        option = GetNextProperty(option);
    return option;
}

bool KNyxStreamOptions::SetOption(const KNyxProperty& option)
{
    KNyxProperty own = FindProperty(option.GetName());
    own.CopyValue(option);
    return own.IsValid();
}

bool KNyxStreamOptions::CopyFrom(const KNyxStreamOptions* source)
{
    KNyxProperty from = source ? source->GetFirstProperty() : KNyxProperty();
    for (KNyxProperty to = GetFirstProperty(); to.IsValid(); to = GetNextProperty(to)) {
        if (!from.IsValid() || to.GetPropertyDataType() != from.GetPropertyDataType() ||
            std::string_view(to.GetName()) != from.GetName())
            return false;
        to.CopyValue(from);
        from = source->GetNextProperty(from);
    }
    return true;
}

void KNyxStreamOptions::Construct(const KNyxObject* from)
{
    KNyxObject::Construct(from);
    if (!from)
        Reset();
}

void KNyxStreamOptions::Reset()
{
    for (KNyxProperty option = GetFirstProperty(); option.IsValid(); option = GetNextProperty(option)) {
        switch (option.GetPropertyHandle().GetType()) {
        case eBool:
        case eInteger:
        case eNumber:
        case eFloat:
        case eKString:
        case eTime:
            KNyxPropertyDefault().SetTo(option, true);
            break;
        default:
            break;
        }
    }
}

KNyxObject* KNyxStreamOptions::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxPlug* clone = nullptr;
    if (type == eCloneInstance && GetClassId() == ClassId)
        clone = GetNyxSdkManager()->CreateClassFrom(ClassId, GetName(), this);
    else if (type == eCloneCopy)
        clone = GetNyxSdkManager()->CreateClass(GetCloneClassId(), GetName());
    auto* options = KNyxCast<KNyxStreamOptions>(clone);
    if (!options)
        return nullptr;
    if (type == eCloneCopy) {
        for (KNyxProperty option = GetFirstProperty(); option.IsValid(); option = GetNextProperty(option))
            options->SetOption(option);
        options->CopyMembersFrom(*this);
    }
    if (container)
        container->ConnectSrcObject(options);
    return options;
}

// The native formats

KNyxTakeInfo* KNyxNativeStreamOptions::GetTakeInfo(int index) const
{
    return index >= 0 && index < GetTakeInfoCount() ? mTakeInfos[size_t(index)].get() : nullptr;
}

KNyxTakeInfo* KNyxNativeStreamOptions::AddTakeInfo(const KNyxTakeInfo& take)
{
    mTakeInfos.push_back(std::make_shared<KNyxTakeInfo>(take));
    return mTakeInfos.back().get();
}

KNyxDocumentInfo* KNyxNativeStreamOptions::GetDocumentInfo() const
{
    return mDocumentInfo ? static_cast<KNyxDocumentInfo*>(*mDocumentInfo) : nullptr;
}

void KNyxNativeStreamOptions::SetDocumentInfo(KNyxDocumentInfo* info)
{
    if (info != GetDocumentInfo())
        mDocumentInfo = info ? std::make_shared<KNyxObjectOwner<KNyxDocumentInfo>>(info) : nullptr;
}

void KNyxNativeStreamOptions::Reset()
{
    ClearTakeInfos();
    mCurrentTake.reset();
    SetDocumentInfo(nullptr);
    KNyxStreamOptions::Reset();
    for (KNyxProperty option = GetFirstProperty(); option.IsValid(); option = GetNextProperty(option)) {
        if (option.GetPropertyHandle().GetType() == eBool)
            option.Set(true);
    }
}

void KNyxNativeStreamOptions::CopyMembersFrom(const KNyxStreamOptions& other)
{
    const auto& options = static_cast<const KNyxNativeStreamOptions&>(other);
    mTakeInfos = options.mTakeInfos;
    mCurrentTake = options.mCurrentTake;
    mDocumentInfo = options.mDocumentInfo;
}

void KNyxStreamOptionsNyxWriter::Construct(const KNyxObject* from)
{
    KNyxNativeStreamOptions::Construct(from);
    Reset();
}

// COLLADA

void KNyxStreamOptionsColladaWriter::Reset()
{
    KNyxStreamOptions::Reset();
    mTimeMode = KTime::ConvertFrameRateToTimeMode(30, 0.001);
}

void KNyxStreamOptionsColladaWriter::CopyMembersFrom(const KNyxStreamOptions& other)
{
    mTimeMode = static_cast<const KNyxStreamOptionsColladaWriter&>(other).mTimeMode;
}

// Motion formats

namespace
{

struct MotionOption
{
    bool isForReader;
    bool isForWriter;
    const char* name;
    const KNyxDataType* type;
    const char* label; // behind "Motion Reader " or "Motion Writer "
};

// clang-format off
constexpr MotionOption kMotionOptions[] = {
    {true,  true,  "TRANSLATION",                         &DTBool,    "Translation Option"},
    {true,  true,  "ROTATION",                            &DTBool,    "Rotation Option"},
    {true,  true,  "SCALING",                             &DTBool,    "Scaling Option"},
    {true,  true,  "UNUSED SEGMENTS",                     &DTBool,    "Unused Segment Option"},
    {true,  false, "AS OPTICAL SEGMENTS",                 &DTBool,    "As Optical Segments Option"},
    {true,  false, "EXACT ZERO AS OCCLUDED",              &DTBool,    "Exact Zero as Occluded Option"},
    {true,  false, "SET OCCLUDED TO LAST VALID POSITION", &DTBool,    "Set Occluded to Last Valid Position Option"},
    {true,  false, "ACTOR PREFIX",                        &DTBool,    "Actor Prefix Option"},
    {true,  false, "CREATE REFERENCE NODE",               &DTBool,    "Create Reference Node Option"},
    {true,  false, "DUMMY NODES",                         &DTBool,    "Dummy Nodes Option"},
    {true,  false, "LIMITS",                              &DTBool,    "Limits Option"},
    {false, true,  "GAPS AS VALID DATA",                  &DTBool,    "Gaps As Valid Data Option"},
    {false, true,  "C3D REAL FORMAT",                     &DTBool,    "C3d Real Format Option"},
    {false, true,  "FROM GLOBAL POSITION",                &DTBool,    "From Global Position Option"},
    {false, true,  "REQUIRE SINGLE ROOT NODE",            &DTBool,    "Require Single Root Node Option"},
    {false, true,  "FRAME RATE USED",                     &DTBool,    "Frame Rate Used Option"},
    {false, true,  "FRAME RANGE",                         &DTBool,    "Frame Range Option"},
    {true,  true,  "RENAME DUPLICATE NAMES",              &DTBool,    "Rename Duplicate Names Option"},
    {true,  false, "BASE T IN OFFSET",                    &DTBool,    "Base T in Offset Option"},
    {true,  false, "BASE R IN PREROTATION",               &DTBool,    "Base R in Prerotation Option"},
    {true,  true,  "TAKE NAME",                           &DTString,  "Take Name"},
    {true,  true,  "START",                               &DTTime,    "Start Time"},
    {true,  true,  "FRAME COUNT",                         &DTInteger, "Frame Count"},
    {true,  true,  "FRAME RATE",                          &DTDouble,  "Frame Rate"},
    {true,  true,  "ASF SCENE OWNED",                     &DTBool,    "ASF Scene Owned"},
};
// clang-format on

} // namespace

bool KNyxMotionStreamOptions::ConstructOptions(bool isReader)
{
    const KString side = isReader ? "Motion Reader " : "Motion Writer ";
    for (const MotionOption& option : kMotionOptions) {
        if (isReader ? option.isForReader : option.isForWriter)
            KNyxProperty::Create(this, option.name, *option.type, side + option.label);
    }
    return true;
}

void KNyxMotionStreamOptions::Destruct(bool recursive, bool dependents)
{
    EndScene();
    KNyxStreamOptions::Destruct(recursive, dependents);
}

void KNyxMotionStreamOptions::CopyMembersFrom(const KNyxStreamOptions& other)
{
    const auto& options = static_cast<const KNyxMotionStreamOptions&>(other);
    mAsfScene = options.mAsfScene;
    mTimeMode = options.mTimeMode;
}

void KNyxMotionStreamOptions::Reset()
{
    EndScene();
    KNyxStreamOptions::Reset();
    SetTimeMode(KTime::eDefaultMode, 0);
}

void KNyxMotionStreamOptions::EndScene()
{
    if (mAsfScene && mAsfScene.use_count() == 1 && FindProperty("ASF SCENE OWNED").Get<bool>())
        mAsfScene->Destroy();
    mAsfScene = nullptr;
}

void KNyxMotionStreamOptions::SetASFScene(KNyxAsfSceneInterface* scene, bool owned)
{
    mAsfScene.reset(scene, [](KNyxAsfSceneInterface*) {});
    FindProperty("ASF SCENE OWNED").Set(owned);
}

void KNyxMotionStreamOptions::SetTimeMode(KTime::ETimeMode mode, double frameRate)
{
    if (mode == KTime::eDefaultMode && frameRate != 0) {
        mTimeMode = KTime::ConvertFrameRateToTimeMode(frameRate, 0.001);
    } else {
        mTimeMode = mode != KTime::eDefaultMode ? mode : KTime::GetGlobalTimeMode();
        frameRate = KTime::GetFrameRate(mTimeMode);
    }
    FindProperty("FRAME RATE").Set(frameRate);
}

KTime KNyxMotionStreamOptions::GetFramePeriod() const
{
    KTime period;
    if (mTimeMode != KTime::eDefaultMode)
        period.SetTime(0, 0, 0, 1, 0, mTimeMode);
    else if (double frameRate = GetFrameRate(); frameRate > 0)
        period.SetSecondDouble(1 / frameRate);
    return period;
}

double KNyxMotionStreamOptions::GetFrameRate() const { return FindProperty("FRAME RATE").Get<double>(); }
void KNyxMotionStreamOptions::SetStart(KTime start) { FindProperty("START").Set(start); }
KTime KNyxMotionStreamOptions::GetStart() const { return FindProperty("START").Get<KTime>(); }
void KNyxMotionStreamOptions::SetFrameCount(int count) { FindProperty("FRAME COUNT").Set(count); }
int KNyxMotionStreamOptions::GetFrameCount() const { return FindProperty("FRAME COUNT").Get<int>(); }

} // namespace nyxsdk_cm_infra

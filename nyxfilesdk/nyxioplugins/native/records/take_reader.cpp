#include "nyxfilesdk/nyxioplugins/native/records/take_records.h"

#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/filters/key_reducers.h"
#include "nyxfilesdk/animation/property_curves.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/take_channels.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/take_time_warps.h"

// Reads the section "Takes" of versions 5 and 6. The objects of the scene are there by then: each record of a
// take names an object, each channel in it a property, and KTakeReader gives the keys to that property.

namespace nyxsdk_cm_infra
{
namespace
{

/// The time warps of a take while it is read. At the end, a time warp that no channel uses is destroyed.
class KTimeWarpReader
{
public:
    explicit KTimeWarpReader(const std::shared_ptr<KSet>& numbers) : mNumbers(numbers) {}
    ~KTimeWarpReader()
    {
        for (KFCurveNode* warp : mWarps) {
            if (warp->DecReferenceCount() < 1)
                delete warp;
        }
    }

    void Read(KRecordReader& in)
    {
        auto section = in.OpenBlock("TimeWarps");
        for (int number; section;) {
            auto block = in.OpenBlock("TW", number);
            if (!block)
                break;
            std::unique_ptr<KFCurveNode> warp(KFCurveNodeCreate(&in.GetFile(), false, false));
            if (!warp)
                continue;
            mWarps.push_back(warp.get());
            warp->IncReferenceCount();
            warp->CallbackRegister(RemoveNumber, new std::shared_ptr(mNumbers));
            mNumbers->Add(uint64_t(number), reinterpret_cast<uint64_t>(warp.release()));
        }
    }

    /// Moves the keys of the time warps and, since their values are times as well, these values.
    void Shift(KFCurveFilterTimeShiftAndScale& filter)
    {
        for (KFCurveNode* warp : mWarps) {
            filter.Apply(*warp);
            if (warp->FCurveGet())
                warp->FCurveGet()->KeyMoveOf(false, 0, float(filter.GetShift().GetSecondDouble()));
        }
    }

private:
    /// A time warp that ends, perhaps long after the read, leaves the set of numbers.
    static void RemoveNumber(KFCurveNode* warp, KFCurveNodeEvent* event, void* data)
    {
        if (!(event->GetType() & KFCurveNode::eDestroyed))
            return;
        const std::unique_ptr<std::shared_ptr<KSet>> numbers(static_cast<std::shared_ptr<KSet>*>(data));
        (*numbers)->RemoveItem(reinterpret_cast<uint64_t>(warp));
    }

    std::shared_ptr<KSet> mNumbers;
    std::vector<KFCurveNode*> mWarps;
};

void ReadLayerNames(KRecordReader& in, KNyxTakeInfo& info)
{
    auto block = in.OpenBlock("LayerNames");
    if (!block)
        return;
    for (KNyxTakeInfoLayer layer; in.Get("LN", layer.mId, layer.mName);)
        info.mLayers.Add(new KNyxTakeInfoLayer(layer));
    info.mCurrentLayer = in.GetFile().FieldReadI("CurrentLayer", -1);
}

/// Fills the channel and its components ("X", "Y" and "Z" of a vector) from the open record.
void ReadCurves(KRecordReader& in, KFCurveNode& channel)
{
    KNyx* file = &in.GetFile();
    if (channel.GetCount() == 0) {
        channel.NyxInternalRetrieve(file);
    } else if (auto block = in.OpenBlock()) {
        // The type of the layer comes first, since it may add a component.
        channel.NyxTimeWarpNameRetrieve(file);
        channel.NyxLayerAndTimeWarpRetrieve(file);
        for (int place = 0; auto record = in.Open("Channel"); ++place) {
            const int index = channel.Find(file->FieldReadC());
            if (KFCurveNode* component = channel.Get(index >= 0 ? index : place))
                component->NyxInternalRetrieve(file);
        }
    }
}

void ReadLayersAndTimeWarp(KRecordReader& in, KFCurveNode* group)
{
    KNyx& file = in.GetFile();
    if (group && file.FieldGetInstanceCount("TimeWarpID") + file.FieldGetInstanceCount("LayerChannel") > 0)
        group->NyxLayerAndTimeWarpRetrieve(&file);
}

/// Turns each channel below the root into plain curves, without the keys that change nothing.
void MergeLayersAndTimeWarps(KFCurveNode& root, const KAngleRules& angles)
{
    BakeInPlace(root, angles, [&](KFCurveNode& channel) {
        if (channel.GetLayerType() == KFCurveNode::eLayerEuler) {
            channel.SetRotationOrder(angles.mOrder);
            if (!angles.mLimit) // limits may not allow the filter's other angles for the same rotation
                KFCURVE_ApplyRotationFilter(&channel, KTIME_MINUS_INFINITY, KTIME_PLUS_INFINITY);
        }
        // A channel that holds one value keeps a key: without any, it would not be saved again.
        KFCurveFilterConstantKeyReducer reducer;
        reducer.SetKeepOneKey(true);
        if (KFCURVE_GetUseConstantKeyReducer())
            reducer.Apply(channel);
    });
}

/// Reads one take into the document.
class KTakeReader
{
public:
    /// The content is the block with the curves, in the same file or in a file of the take.
    KTakeReader(KRecordReader& in, KRecordReader& content, const KNyxTakeInfo& info)
        : mIn(in), mContent(content), mInfo(info)
    {
        if (!mInfo.mImportName.IsEmpty())
            mInfo.mName = mInfo.mImportName;
    }

    void Read()
    {
        KNyxScene* scene = mIn.GetScene();
        mInfo.SetTakeThumbnail(ReadThumbnail(mIn));
        ReadLayerNames(mContent, mInfo);
        const std::shared_ptr<KTakeTimeWarps> numbers =
            scene ? static_cast<KTakeTimeWarps*>(scene->AddTakeTimeWarpSet(mInfo.mName))->shared_from_this()
                  : std::make_shared<KTakeTimeWarps>();
        KTimeWarpReader warps(numbers);
        warps.Read(mContent);
        // A scene lists only the takes that some object has, so the root gets each of them.
        AddTake(scene ? scene->GetRootNode() : nullptr);

        const KTimeWarpScope scope(numbers.get());
        for (int i = 0; i < mContent.GetFile().FieldGetCount(); ++i) {
            const KString record = mContent.GetFile().FieldGetName(i);
            for (KString name; auto block = mContent.OpenBlock(record, name);) {
                if (auto* object = KNyxCast<KNyxTakeNodeContainer>(FindObject(record, name)))
                    ReadObject(*object);
                mContent.CheckFile("Take");
            }
        }
        Shift(warps);
        mIn.GetDocument()->SetTakeInfo(mInfo);
    }

private:
    /// Version 5 names an object by its record and its name, "Model" and "arm", with or without the prefix.
    KNyxObject* FindObject(const KString& record, const KString& name)
    {
        if (mIn.Is(kSince6))
            return mIn.FindObject(mIn.GetId(name.View()));
        const KString bare = KNyxObject::StripPrefix(name);
        for (const KTakeGroup& group : kTakeGroups) {
            if (!group.record || record != group.record)
                continue;
            for (const KString& stored : {record + "::" + bare, bare, name}) {
                KNyxObject* object = mIn.FindObject(mIn.GetId(stored.View()));
                if (object && object->Is(*group.classId))
                    return object;
            }
        }
        return nullptr;
    }

    KNyxTakeNode* AddTake(KNyxTakeNodeContainer* object)
    {
        if (!object)
            return nullptr;
        KNyxTakeNode* take = object->FindTakeNode(mInfo.mName);
        return mTakes.emplace_back(take ? take : object->CreateTakeNode(mInfo.mName));
    }

    void ReadObject(KNyxTakeNodeContainer& object)
    {
        KMemoryReserve::Checkpoint();
        KNyxTakeNode* own = AddTake(&object);
        KNyxTakeNode* ofAttribute = AddTake(GetDefaultAttribute(object));
        KChannelProperties properties(object);
        while (auto record = mContent.Open("Channel")) {
            const KString name = mContent.Next<KString>();
            if (name == "Transform" && ReadTransform(object, properties))
                continue;
            if (ReadChannel(properties.FindByNameInFile(name)) || mIn.Is(kSince6) || name == "Transform")
                continue;
            // Materials of version 5 also have channels without a property.
            KFCurveNode* channel = own->GetKFCurveNode()->FindOrCreate(name, false);
            if (!channel)
                continue;
            channel->NyxInternalRetrieve(&mContent.GetFile(), false, true);
            if (KFCurve* curve =
                    IsInHundredths(mIn.GetLayout(), object, name) ? channel->FCurveGet() : nullptr)
                curve->KeyScaleValueAndTangeant(false, 0.01f);
        }
        ReadLayersAndTimeWarp(mContent, own->FindKFCurveNode());
        DropRepeatedValues();
        for (const KNyxTakeNode* take : {own, ofAttribute}) {
            if (mIn.mOptions.mergesLayers && take && take->FindKFCurveNode())
                MergeLayersAndTimeWarps(*take->FindKFCurveNode(), GetAngleRules(object));
        }
    }

    /// Reads "T", "R" and "S". False when the channel is that of a property called "Transform".
    bool ReadTransform(KNyxTakeNodeContainer& object, KChannelProperties& properties)
    {
        auto block = mContent.OpenBlock();
        if (!block)
            return true;
        KFCurveNode* group = nullptr;
        while (auto record = mContent.Open("Channel")) {
            const KString name = mContent.Next<KString>();
            const char* local = FindLocalTransform(name.View());
            if (!local && properties.FindByNameInFile("Transform").IsValid())
                continue;
            KFCurveNode* channel = ReadChannel(properties.FindByNameInFile(local ? KString(local) : name));
            if (!channel || !local)
                continue;
            group = channel->GetParent();
            PassRotationSettings(object.FindProperty(local), *channel); // also to the layers in the file
        }
        ReadLayersAndTimeWarp(mContent, group);
        return group;
    }

    KFCurveNode* ReadChannel(KNyxProperty property)
    {
        KFCurveNode* channel = property.IsValid() ? property.GetKFCurveNode(true, mInfo.mName) : nullptr;
        if (!channel)
            return nullptr;
        ReadCurves(mContent, *channel);
        mRead[channel] = property;
        return channel;
    }

    /// Files hold all channels of an object when one has keys. A channel that only repeats its property goes:
    /// without it, the clip also shows later changes of the property.
    void DropRepeatedValues()
    {
        for (const auto& [channel, property] : mRead) {
            if (channel->KeyGetCount(true) > 0)
                continue;
            const KNyxObject* object = property.GetNyxObject();
            const bool isInherited =
                object && object->IsAReferenceTo() && property.GetValueInheritType() == eInherit;
            if (isInherited ||
                (!channel->LayerGet() && FindPoses(*channel, property, kPrecisionOfTexts).empty()))
                channel->Destroy();
        }
        mRead.clear();
    }

    /// Moves all keys by the time in the take info or, in its other mode, the first key to this time.
    void Shift(KTimeWarpReader& warps)
    {
        constexpr int kRelative = 1;
        if ((mInfo.mMode == kRelative && mInfo.mTime == 0) || mInfo.mName.View() == kDefaultTake)
            return;
        std::ranges::sort(mTakes);
        mTakes.erase(std::unique(mTakes.begin(), mTakes.end()), mTakes.end());
        KTime start = KTIME_PLUS_INFINITY, stop = KTIME_MINUS_INFINITY;
        for (const KNyxTakeNode* take : mTakes)
            take->GetAnimationInterval(start, stop);
        if (start > stop)
            return;

        KFCurveFilterTimeShiftAndScale filter;
        start = std::max(start, KTime(KTIME_MINUS_INFINITY));
        filter.SetShift(mInfo.mMode == kRelative ? mInfo.mTime : AddTimes(mInfo.mTime, KTime() - start));
        for (const KNyxTakeNode* take : mTakes) {
            if (take->FindKFCurveNode())
                filter.Apply(*take->FindKFCurveNode());
        }
        warps.Shift(filter);
        KTimeSpan& span = mInfo.mLocalTimeSpan;
        span.Set(AddTimes(span.GetStart(), filter.GetShift()), AddTimes(span.GetStop(), filter.GetShift()));
    }

    KRecordReader& mIn;
    KRecordReader& mContent;
    KNyxTakeInfo mInfo;
    std::vector<KNyxTakeNode*> mTakes;                    // of all objects; some stand here twice
    std::unordered_map<KFCurveNode*, KNyxProperty> mRead; // the channels of the object that is being read
};

/// The take lies in the open block or in the file that the block names.
bool ReadTake(KRecordReader& in, const KNyxTakeInfo& info, KTakeFiles& files)
{
    if (KString fileName; in.Get("FileName", fileName)) {
        KNyx file;
        if (files.Open(in, fileName, file)) {
            KRecordReader content(file, in.GetLayout(), in.GetManager(), nullptr, in.GetError());
            KTakeReader(in, content, info).Read();
            const KNyxFieldList::EEnding ending = KNyxImpl::Of(file).mMainList->GetEnding();
            if (content.IsDamaged() || ending == KNyxFieldList::eEndsInsideBlock ||
                ending == KNyxFieldList::eEndsTooEarly)
                in.ReportDamage("Take");
            return true;
        }
        if (in.GetFile().IsEmbedded()) {
            // The take also lies in the open block, so a missing file does no harm.
        } else if (files.WasOpenedBefore()) {
            in.AddNotice(KString("The file \"") + fileName + "\" was read for another take than \"" +
                         info.mName + "\"");
        } else {
            const KNyx::EError error = file.GetLastErrorID();
            in.GetError().SetLastError(error == KNyx::eFileCorrupted   ? KNyxReaderErrors::eFileCorrupted
                                       : error == KNyx::eFileNotOpened ? KNyxReaderErrors::eFileNotOpened
                                                                       : KNyxReaderErrors::eFieldFileError,
                                       file.GetLastErrorString());
            return false;
        }
    }
    KTakeReader(in, in, info).Read();
    return true;
}

} // namespace

bool KTakeFiles::Open(KRecordReader& in, const KString& name, KNyx& file)
{
    const KString folder = in.GetFile().GetFullFilePath("");
    KString path = GetPathInFolder(folder, name);
    if (path.IsEmpty())
        path = GetPathInFolder(folder, ExtractFileName(name, true));
    // A link in the folder may lead to a file that the scene's author has no right to read.
    const KString realFolder = MakeFullPathNoClean(platform::GetRealFolder(folder), "");
    if (!platform::GetRealPath(path).View().starts_with(realFolder.View())) {
        if (in.GetScene() && FileExist(path)) // there is none while the options are read
            in.GetScene()->EmitMessage(KNyxLogMsg::CreateWarningLogMsg(
                "\"" + path + "\" leads to another folder, so its motion is not read"));
        path.Empty();
    }
    platform::KFileStatus status;
    const bool isThere = !path.IsEmpty() && platform::GetStatus(path, status);
    mWasOpenedBefore = isThere && !mOpened.emplace(status.mDevice, status.mIndex).second;
    return !mWasOpenedBefore && file.ProjectOpenDirectReadOnly(path);
}

bool ReadTakes(KRecordReader& in, const KNyxStreamOptionsNyxReader& options, KString& currentTake)
{
    std::unordered_map<KString, const KNyxTakeInfo*> infos;
    for (int i = 0; i < options.GetTakeInfoCount(); ++i)
        infos.try_emplace(options.GetTakeInfo(i)->mName, options.GetTakeInfo(i));

    bool isRead = true;
    KTakeFiles files;
    if (auto section = in.OpenBlock("Takes")) {
        for (KString name; auto block = in.OpenBlock("Take", name);) {
            const auto info = infos.find(name);
            if (!name.IsEmpty() && info != infos.end() && info->second->mSelect)
                isRead &= ReadTake(in, *info->second, files);
        }
    }
    in.CheckFile("Takes");
    const auto current = infos.find(currentTake);
    if (current != infos.end() && !in.GetDocument()->GetTakeInfo(currentTake))
        currentTake = current->second->mImportName;
    return isRead;
}

} // namespace nyxsdk_cm_infra

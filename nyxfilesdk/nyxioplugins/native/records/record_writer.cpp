#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

KRecordWriter::KRecordWriter(KNyx& file, ELayout layout, KNyxDocument& document, KError& error)
    : mFile(file), mLayout(layout), mDocument(document), mScene(KNyxCast<KNyxScene>(&document)),
      mRootNode(mScene ? mScene->GetRootNode() : nullptr), mError(error)
{}

void KRecordWriter::Add(KTime value) { mFile.FieldWriteT(value); }

void KRecordWriter::Add(const KNyxObject* object)
{
    if (Is(eVersion7))
        mFile.FieldWriteLL(GetId(object));
    else if (mNames)
        Add(mNames->Get(object));
    else
        Add(object ? GetStoredName(*object) : KString());
}

KString KRecordWriter::GetStoredName(const KNyxObject& object) const
{
    if (mNames)
        return mNames->Get(&object);
    const auto renamed = mObjectNames.find(&object);
    return WithClassPrefix(object,
                           renamed != mObjectNames.end() ? renamed->second.Buffer() : object.GetName());
}

void KRecordWriter::PutContent(const KNyxObject& user, const KString& name, const KString& path)
{
    mFile.FieldWriteBegin("Content");
    if (FileExist(path) && !MayGoAlong(user, path))
        TellForeign(*this, path);
    else if (mFile.FieldWriteEmbeddedFile(path, path))
        NoteMediumInFile(mDocument, mFile, name, path);
    mFile.FieldWriteEnd();
}

void KRecordWriter::WarnOnce(const KNyxObject& object, const char* reason)
{
    if (mLossReasons.insert(reason).second)
        WarnOfLoss(object, reason);
}

void KRecordWriter::PutHeadline(const char* text)
{
    mFile.WriteComments("");
    mFile.WriteComments(KString(" ") + text);
    mFile.WriteComments(KString('-', 66));
    mFile.WriteComments("");
}

void KRecordWriter::AddBytes(int size, const KByteSource& source)
{
    Add(size);
    mFile.FieldWriteBlockBegin();
    if (size > 0) {
        mFile.FieldWriteBegin("BinaryData");
        const int maximum = mFile.GetFieldRMaxChunkSize();
        for (std::span<const char> bytes = source(maximum); !bytes.empty(); bytes = source(maximum))
            mFile.FieldWriteR(bytes.data(), int(bytes.size()));
        mFile.FieldWriteEnd();
    }
    mFile.FieldWriteBlockEnd();
}

/// What is no object has none, and the first object of a process has the number 0.
long long KRecordWriter::GetId(const KNyxObject* object) const
{
    return !object || object == mRootNode ? 0 : (long long)(object->GetUniqueID() + 1);
}

void KRecordWriter::BeginObject(const KNyxObject& object, const char* recordName)
{
    mRecordName = recordName;
    if (auto found = mOriginals.find(&object); found != mOriginals.end())
        found->second.recordName = recordName;
}

const KRecordWriter::KOriginal* KRecordWriter::FindOriginal(const KNyxObject& object) const
{
    const KNyxObject* original = object.GetReferenceTo();
    const auto found = original ? mOriginals.find(original) : mOriginals.end();
    // A reader makes the object by cloning, which gives no other class than the original's.
    if (found == mOriginals.end() || !original->IsRuntime(object.GetRuntimeClassId()))
        return nullptr;
    const KOriginal& known = found->second;
    if (!known.isInternal && HasLeftOriginal(object))
        return nullptr;
    const bool isAhead =
        Is(eVersion7) || !known.isInternal || KString::ViewOf(known.recordName) == mRecordName;
    return isAhead ? &known : nullptr;
}

const KString* KRecordWriter::FindOriginalName(const KNyxObject& object) const
{
    const KOriginal* original = FindOriginal(object);
    return original ? &original->name : nullptr;
}

KNyxObject* KRecordWriter::GetOriginal(const KNyxObject& object) const
{
    return !mIsOutside && FindOriginal(object) ? object.GetReferenceTo() : nullptr;
}

bool KRecordWriter::HasTemplate(const KNyxObject& object) const
{
    return IsOfLibraryClass(object) && mTemplates.contains(object.GetClassId().GetClassIdInfo());
}

const KObjectKind* KRecordWriter::FindKind(const KNyxObject& object)
{
    const kNyxClassId classId = object.GetRuntimeClassId();
    auto [found, isNew] = mKinds.try_emplace(classId.GetClassIdInfo());
    if (isNew)
        found->second = FindObjectKind(classId, mLayout);
    return found->second;
}

void KRecordWriter::Rename(const KNyxProperty& property, const KString& name)
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    std::vector<KString>& names = mPropertyNames[{handle.GetPage(), handle.GetId()}];
    if (!name.IsEmpty())
        names.push_back(name);
}

std::span<const KString> KRecordWriter::GetNames(const KNyxProperty& property, const KString& own) const
{
    const KNyxPropertyHandle& handle = property.GetPropertyHandle();
    const auto found = mPropertyNames.find({handle.GetPage(), handle.GetId()});
    return found != mPropertyNames.end() ? std::span(found->second) : std::span(&own, 1);
}

bool KRecordWriter::HasRenamed(const KNyxPropertyPage& page) const
{
    const auto first = mPropertyNames.lower_bound({&page, 0});
    return first != mPropertyNames.end() && first->first.first == &page;
}

} // namespace nyxsdk_cm_infra

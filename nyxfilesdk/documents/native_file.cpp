#include "nyxfilesdk/documents/native_file.h"

#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>
#include <cstdio>
#include <random>
#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

KString GetFile(const KNyxDocument& document)
{
    const KNyxDocumentInfo* info = document.GetDocumentInfo();
    const std::vector<KString> files = info ? info->GetFileNames() : std::vector<KString>();
    return files.empty() ? KString() : files[0];
}

size_t GetNameHash(const KNyxObject& object) { return std::hash<KString>()(GetNameInFile(object)); }

/// Whether the document came with the file of another one, or went there.
bool IsInFileOfOther(const KNyxDocument& document)
{
    const KNyxDocument* next = document.GetDocument();
    while (next && GetFileStamp(*next) == 0)
        next = next->GetDocument();
    return next;
}

/// As hashes in order. In a library also with the count of each object's edits: it may have a file of its own
/// and lie inside another one, and each of the two may be saved alone.
std::vector<size_t> ListNames(const KNyxDocument& document)
{
    const bool withEdits = document.Is(KNyxLibrary::ClassId);
    std::vector<size_t> names;
    for (int i = 0; const KNyxObject* member = document.GetMember(i); ++i) {
        names.push_back(GetNameHash(*member));
        if (withEdits)
            names.push_back(std::hash<KString>()(GetNameInFile(*member) + "\n" + member->GetUpdateId()));
    }
    std::ranges::sort(names);
    return names;
}

bool HasOtherContent(KNyxDocument& document)
{
    return std::ranges::any_of(ListDocuments(document), [](KNyxDocument* next) {
        return KNyxObjectInternal::Of(*next).MakeExtras().mNamesInFile != ListNames(*next);
    });
}

} // namespace

KString GetNativeFile(const KNyxDocument& document)
{
    const KString file = GetFile(document);
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxDocument&>(document)).mExtras;
    return extras && !file.IsEmpty() && extras->mExportedFile == file ? extras->mNativeFile : file;
}

void KeepNativeFile(KNyxDocument& document, const KString& fileName)
{
    auto& extras = KNyxObjectInternal::Of(document).MakeExtras();
    extras.mNativeFile = fileName;
    extras.mExportedFile = GetFile(document);
}

void NoteFile(KNyxDocument& document)
{
    RaiseEditStamp();
    SetFileStamp(document, GetEditStamp());
    for (KNyxDocument* next : ListDocuments(document))
        KNyxObjectInternal::Of(*next).MakeExtras().mNamesInFile = ListNames(*next);
}

uint64_t GetFileStamp(const KNyxDocument& document)
{
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxDocument&>(document)).mExtras;
    return extras ? extras->mFileStamp : 0;
}

void SetFileStamp(KNyxDocument& document, uint64_t stamp)
{
    KNyxObjectInternal::Of(document).MakeExtras().mFileStamp = stamp;
}

const std::vector<KString>& GetEditions(const KNyxDocument& document)
{
    return KNyxObjectInternal::Of(const_cast<KNyxDocument&>(document)).MakeExtras().mEditions;
}

void SetEditions(KNyxDocument& document, std::vector<KString> editions)
{
    KNyxObjectInternal::KExtras& extras = KNyxObjectInternal::Of(document).MakeExtras();
    extras.mEditions = std::move(editions);
    extras.mIsEditionNew = false;
}

void NoteEdition(KNyxDocument& document)
{
    constexpr size_t kMost = 1000; // a file that is older than these has been left behind
    for (KNyxDocument* next : ListDocuments(document)) {
        KNyxObjectInternal::KExtras& extras = KNyxObjectInternal::Of(*next).MakeExtras();
        // Not all edits can be told. Who saves a library mostly does so for some, but one inside another is
        // the same in both files when a program saves all.
        if (!next->Is(KNyxLibrary::ClassId) ||
            (extras.mIsEditionNew && IsInFileOfOther(*next) && !HasOtherContent(*next)))
            continue;
        extras.mIsEditionNew = true;
        std::vector<KString>& editions = extras.mEditions;
        editions.push_back(MakeIdentity());
        if (editions.size() > kMost)
            editions.erase(editions.begin());
    }
}

bool IsOlderThanFile(const KNyxDocument& document, const KString& fileName)
{
    KNyx file;
    file.Nyx7Support(true);
    if (!document.Is(KNyxLibrary::ClassId) || !IsInFileOfOther(document) ||
        !file.ProjectOpen(fileName, nullptr) || !file.FieldReadBegin(kEditions))
        return false;
    const std::vector<KString>& editions = GetEditions(document);
    const std::unordered_set<KString> known(editions.begin(), editions.end()); // a file may name any number
    bool isSameLibrary = GetFileIdentity(fileName) == GetFileIdentity(GetNativeFile(document));
    bool isLastKnown = true;
    while (file.FieldReadGetRemain() > 0) {
        isLastKnown = known.contains(file.FieldReadC());
        isSameLibrary |= isLastKnown;
    }
    return isSameLibrary && !isLastKnown;
}

KKeptFileNotes::KKeptFileNotes(KNyxDocument& document)
{
    for (KNyxDocument* next : ListDocuments(document)) {
        const auto& extras = KNyxObjectInternal::Of(*next).mExtras;
        mNotes.push_back({next, GetFileStamp(*next), extras ? extras->mNamesInFile : std::vector<size_t>()});
    }
}

KKeptFileNotes::~KKeptFileNotes()
{
    for (KNotes& next : mNotes) {
        if (!next.document)
            continue;
        SetFileStamp(*next.document, next.fileStamp);
        KNyxObjectInternal::Of(*next.document).mExtras->mNamesInFile = std::move(next.names);
    }
}

bool IsInFile(const KNyxObject& object)
{
    // Readers take a document from the file around it, but one that has joined that later out of its own.
    const uint64_t changed = GetPlaceStamp(object);
    uint64_t joined = 0;
    bool isInFile = true, hasFile = false;
    for (const KNyxDocument* document = object.GetDocument(); document; document = document->GetDocument()) {
        if (const uint64_t saved = GetFileStamp(*document); saved > 0) {
            if (!hasFile || joined < saved)
                isInFile = std::max(changed, joined) < saved;
            hasFile = true;
        }
        joined = std::max(joined, GetPlaceStamp(*document));
    }
    return isInFile;
}

KString GetIdentity(const KNyxObject& object)
{
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mExtras;
    return extras ? extras->mIdentity : KString();
}

void SetIdentity(const KNyxObject& object, const KString& identity)
{
    KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).MakeExtras().mIdentity = identity;
}

bool IsMeant(const KNyxObject& object, const KString& identity)
{
    return identity.IsEmpty() || identity == GetIdentity(object);
}

KString MakeIdentity()
{
    std::random_device random;
    char text[20];
    std::snprintf(text, sizeof text, "%08x%08x", unsigned(random()), unsigned(random()));
    return text;
}

KString GetNameFromNode(const KNyxObject& object)
{
    const char* kind = "";
    const KNyxNode* node = nullptr;
    if (const auto* attribute = KNyxCast<KNyxNodeAttribute>(&object)) {
        node = attribute->GetNode();
    } else if (const auto* deformer = KNyxCast<KNyxDeformer>(&object)) {
        const KNyxDeformer::EDeformerType type = deformer->GetDeformerType();
        const auto* geometry = deformer->GetDstObject<KNyxNodeAttribute>();
        kind = type == KNyxDeformer::eSkin          ? "Skin "
               : type == KNyxDeformer::eVertexCache ? "VertexCache "
                                                    : " ";
        node = geometry ? geometry->GetNode() : nullptr;
    } else if (object.Is(KNyxSubDeformer::ClassId)) {
        kind = "Cluster ";
        node = object.GetSrcObject<KNyxNode>();
    }
    return node ? KString(kind) + node->GetName() : KString();
}

KString GetNameInFile(const KNyxObject& object)
{
    const KString name = *object.GetName() ? KString() : GetNameFromNode(object);
    return name.IsEmpty() ? object.GetNameWithNameSpacePrefix() : object.GetNameSpacePrefix() + name;
}

size_t CountNameInFile(const KNyxObject& object)
{
    KNyxDocument* document = object.GetDocument();
    const KNyxObjectInternal::KExtras* extras =
        document ? KNyxObjectInternal::Of(*document).mExtras.get() : nullptr;
    return extras ? std::ranges::equal_range(extras->mNamesInFile, GetNameHash(object)).size() : 0;
}

void NoteLeaving(KNyxObject& object)
{
    const KNyxDocument* document = object.GetDocument();
    const uint64_t fileStamp = document ? GetFileStamp(*document) : 0;
    if (GetPlaceStamp(object) < fileStamp)
        KNyxObjectInternal::Of(object).MakeExtras().mFormerPlace = {fileStamp, GetPlaceStamp(object),
                                                                    object.GetName()};
}

void NoteJoining(KNyxObject& object)
{
    KNyxObjectInternal& internal = KNyxObjectInternal::Of(object);
    internal.mPlaceStamp = GetEditStamp();
    const KNyxDocument* document = internal.mExtras ? object.GetDocument() : nullptr;
    if (!document || GetFileStamp(*document) == 0)
        return;
    const auto& [fileStamp, placeStamp, name] = internal.mExtras->mFormerPlace;
    if (fileStamp == GetFileStamp(*document) && name == object.GetName())
        internal.mPlaceStamp = placeStamp;
}

uint64_t GetPlaceStamp(const KNyxObject& object)
{
    return KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mPlaceStamp;
}

KString GetFileIdentity(const KString& fileName)
{
    platform::KFileStatus status;
    return platform::GetStatus(fileName, status) ? KString(status.mDevice) + ":" + KString(status.mIndex)
                                                 : fileName;
}

} // namespace nyxsdk_cm_infra

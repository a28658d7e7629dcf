/*
 * Supplies the paths, identities and names by which files refer to documents and objects. The
 * native path and the identity are kept in an object's extras, which the setters create on demand;
 * the getters create nothing and fall back to the current file or an empty text. Names for unnamed
 * objects are derived from the node they are tied to.
 */
#include "nyxfilesdk/documents/native_file.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <cstdio>
#include <random>
#include <vector>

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

} // namespace

KString GetNativeFile(const KNyxDocument& document)
{
    const KString file = GetFile(document);
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxDocument&>(document)).mExtras;
    // The kept path counts only while the document still has the path it was exported to. After an
    // export of "a.abc" to "a.obj" this gives "a.abc"; once the document is saved as "b.abc", the
    // paths differ and "b.abc" is returned.
    return extras && !file.IsEmpty() && extras->mExportedFile == file ? extras->mNativeFile : file;
}

void KeepNativeFile(KNyxDocument& document, const KString& fileName)
{
    auto& extras = KNyxObjectInternal::Of(document).MakeExtras();
    extras.mNativeFile = fileName;
    // Read from the document, which must have its new path by now. With the old one recorded, the
    // comparison in GetNativeFile would fail.
    extras.mExportedFile = GetFile(document);
}

KString GetIdentity(const KNyxObject& object)
{
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mExtras;
    return extras ? extras->mIdentity : KString();
}

void SetIdentity(const KNyxObject& object, const KString& identity)
{
    // Accepts a const object, so a caller that otherwise only reads it can still give it an
    // identity.
    KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).MakeExtras().mIdentity = identity;
}

KString MakeIdentity()
{
    std::random_device random;
    // Needs 17 characters: two numbers of eight digits and the final null. The zeros in front keep
    // the length fixed, so 31 and 2748 give "0000001f00000abc". Nothing checks for duplicates;
    // uniqueness rests on 64 random bits.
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
        // Other deformers get a lone space, so one on the node "Arm" is called " Arm", and a skin
        // there "Skin Arm".
        kind = type == KNyxDeformer::eSkin          ? "Skin "
               : type == KNyxDeformer::eVertexCache ? "VertexCache "
                                                    : " ";
        node = geometry ? geometry->GetNode() : nullptr;
    } else if (object.Is(KNyxSubDeformer::ClassId)) {
        kind = "Cluster ";
        // A cluster has its node as a source, whereas a deformer reaches its node through the
        // geometry it is connected into.
        node = object.GetSrcObject<KNyxNode>();
    }
    return node ? KString(kind) + node->GetName() : KString();
}

KString GetNameInFile(const KNyxObject& object)
{
    const KString name = *object.GetName() ? KString() : GetNameFromNode(object);
    // With neither a name nor a node, just the prefix and the empty name are left.
    return name.IsEmpty() ? object.GetNameWithNameSpacePrefix() : object.GetNameSpacePrefix() + name;
}

KString GetFileIdentity(const KString& fileName)
{
    platform::KFileStatus status;
    // When the status can't be read, the name itself serves, and two spellings of one path then
    // differ.
    return platform::GetStatus(fileName, status) ? KString(status.mDevice) + ":" + KString(status.mIndex)
                                                 : fileName;
}

} // namespace nyxsdk_cm_infra

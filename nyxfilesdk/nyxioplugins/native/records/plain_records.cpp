#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/deformers/vertex_cache.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/scene/container.h"

namespace nyxsdk_cm_infra
{
namespace
{

constexpr KField<KNyxObject> kPlainFields[] = {{"Version", Constant<100>()}, {kProperties, Properties()}};
constexpr KField<KNyxObject> kGlobalSettingsFields[] = {{"Version", Constant<1000>()},
                                                        {kProperties, Properties()}};

// Documents inside the written one, before version 7

void WriteInfo(KRecordWriter& out, const char*, KNyxDocument& document)
{
    WriteSceneInfo(out, document.GetDocumentInfo());
}

void ReadInfo(KRecordReader& in, const char*, KNyxDocument& document)
{
    if (KNyxDocumentInfo* info = ReadSceneInfo(in))
        document.SetDocumentInfo(info);
}

constexpr KField<KNyxDocument> kDocumentFields[] = {
    {"Version", Constant<100>()},
    {kProperties, Properties()},
    {"SceneInfo", {WriteInfo, ReadInfo}},
    {kEditions, {WriteEditions, ReadEditions}},
};

/// A library has no type of its own; it needs a word to come back as what it is.
constexpr KRecordBody MakeDocumentBody()
{
    KRecordBody body = BodyOf<kDocumentFields>();
    body.getSubtype = [](const KNyxObject& document) {
        return document.Is(KNyxLibrary::ClassId) ? KString("KNyxLibrary") : document.GetTypeName();
    };
    body.findClass = [](KRecordReader& in) {
        return in.mHead.subtype == "KNyxLibrary" ? KNyxLibrary::ClassId : KNyxDocument::ClassId;
    };
    return body;
}

// Caches

/// Both names mean one file, also where the scene's file gets another place than before. The copy of a
/// project goes on with its own.
void WriteCacheProperties(KRecordWriter& out, const char*, KNyxCache& cache)
{
    const KString formerPath = cache.CacheAbsoluteFileName.Get(), relativeName = cache.CacheFileName.Get();
    const bool isInherited = KNyxXRefManager::GetHolder(cache.CacheAbsoluteFileName) != &cache;
    const KString path = isInherited ? formerPath : FindNearestCopy(out, cache, relativeName, formerPath);
    KString newName =
        FileExist(path) ? KString(out.GetFile().GetRelativeFilePath(KFullPath(path))) : relativeName;
    KFileValues values(cache);
    values.Set(cache.CacheAbsoluteFileName, path);
    if (newName != KCleanPath(relativeName)) {
        newName.ReplaceAll('\\', '/');
        values.Set(cache.CacheFileName, newName);
    }
    WriteProperties(out, cache, values);
    WriteObjectFlags(out, cache);
}

/// The file of the cache may have moved along with that of the scene.
void FindCacheFile(KRecordReader& in, const char*, KNyxCache& cache)
{
    const KString relativeName = cache.CacheFileName.Get();
    if (relativeName.IsEmpty() || FileExist(cache.CacheAbsoluteFileName.Get()))
        return;
    if (const KString path = in.FindFile(relativeName); !path.IsEmpty())
        cache.CacheAbsoluteFileName.Set(path);
}

constexpr KField<KNyxCache> kCacheFields[] = {{"Version", Constant<100>()},
                                              {kProperties, {WriteCacheProperties, KPropertiesHelper::Read}},
                                              {"File", {nullptr, FindCacheFile}, 0, kSince6}};

// Containers. The template "a.b.c" lies in the file "a/b/c.template".

KString GetTemplateFileName(const KString& templateName)
{
    return ExtractFileName(templateName.Mid(templateName.View().rfind('.') + 1) + ".template", true);
}

/// Where a template lies that the container's own extends: below the same folder, or else beside that one.
KString FindTemplateFile(const KNyxContainer& container, const KString& templateName)
{
    const KString folder = ExtractDirectoryFromFilePath(container.TemplatePath.Get());
    KString top = folder;
    for (int i = container.TemplateName.Get().GetTokenCount("."); i > 1; --i)
        top = MakeFullPath(top, "..");
    KString name = templateName;
    name.ReplaceAll('.', '/');
    const KString path = KCleanPath(top + "/" + name + ".template");
    return FileExist(path) ? path : MakeFullPath(folder, GetTemplateFileName(templateName));
}

void WriteTemplates(KRecordWriter& out, const char*, KNyxContainer& container)
{
    if (!out.GetFile().IsBinary() || !out.mOptions.embedsMedia)
        return;
    const KString path = container.TemplatePath.Get();
    out.PutContent(container, path, path);
    const KNyxObjectPtr<KNyxContainerTemplate> parsed(
        KNyxContainerTemplate::Create(container.GetNyxSdkManager(), ""));
    if (!parsed || !parsed->SetTemplatePath(path))
        return;
    parsed->ParseTemplateFile();
    for (const KString& extended : parsed->GetExtendTemplateNames())
        out.PutContent(container, path, FindTemplateFile(container, extended));
}

/// Extracts the next record of the name. Empty without one, and when that fails.
KString ExtractTemplate(KRecordReader& in, const char* name, KNyxContainer& container,
                        const KString& templateName)
{
    auto record = in.Open(name);
    if (!record)
        return {};
    const KString folder = in.GetFile().GetContainerTemplateDirectory(templateName, true);
    KString path = MakeFullPath(folder, GetTemplateFileName(templateName));
    KString relativePath = path;
    if (in.GetFile().FieldReadEmbeddedFile(path, relativePath, folder)) {
        NoteUnpackedMedia(in, container, path, path);
        return path;
    }
    if (KNyxImpl::Of(in.GetFile()).mEmbeddedFiles.contains(path.Buffer()))
        LeaveMediaInFile(in, container, container.TemplatePath.Get());
    return {};
}

void ReadTemplates(KRecordReader& in, const char* name, KNyxContainer& container)
{
    const KString path = ExtractTemplate(in, name, container, container.TemplateName.Get());
    KNyxContainerTemplate* own = container.GetContainerTemplate();
    if (!own || !own->SetTemplatePath(path))
        return;
    container.TemplatePath.Set(path);
    own->ParseTemplateFile();
    for (const KString& extended : own->GetExtendTemplateNames())
        ExtractTemplate(in, name, container, extended);
}

constexpr KField<KNyxContainer> kContainerFields[] = {
    {"Version", Constant<100>()}, {kProperties, Properties()}, {"Content", {WriteTemplates, ReadTemplates}}};

} // namespace

void WriteEditions(KRecordWriter& out, const char* name, KNyxDocument& document)
{
    const std::vector<KString>& editions = GetEditions(document);
    if (editions.empty())
        return;
    out.GetFile().FieldWriteBegin(name);
    for (const KString& edition : editions)
        out.Add(edition);
    out.GetFile().FieldWriteEnd();
}

void ReadEditions(KRecordReader& in, const char* name, KNyxDocument& document)
{
    std::vector<KString> editions;
    auto record = in.Open(name);
    while (record && in.GetFile().FieldReadGetRemain() > 0)
        editions.push_back(in.Next<KString>());
    SetEditions(document, std::move(editions));
}

constinit const KRecordBody kPlainBody = BodyOf<kPlainFields>();
constinit const KRecordBody kGlobalSettingsBody = BodyOf<kGlobalSettingsFields>();
constinit const KRecordBody kDocumentBody = MakeDocumentBody();
constinit const KRecordBody kCacheBody = BodyOf<kCacheFields>();
constinit const KRecordBody kContainerBody = BodyOf<kContainerFields>();

} // namespace nyxsdk_cm_infra

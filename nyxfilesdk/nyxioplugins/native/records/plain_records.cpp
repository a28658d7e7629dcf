/*
 * Turns stacks, curves, nested documents, caches, containers and objects with nothing but
 * properties into records and back. Each table pairs record names with writers and readers, and
 * BodyOf makes of it one of the bodies that the header declares. The special readers for caches
 * and containers start from property values, so the properties stand before them in their tables.
 * Both kinds also deal with files on disk: cache paths are made relative or found again, and
 * templates are embedded and extracted.
 */
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/deformers/vertex_cache.h"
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

// Stacks and curves

void WriteKeys(KRecordWriter& out, const char*, KNyxAnimCurve& curve) { curve.Store(&out.GetFile()); }
// Store and Retrieve work on the file directly, past the record writer and reader, so these two
// must agree on the layout by themselves.
void ReadKeys(KRecordReader& in, const char*, KNyxAnimCurve& curve) { curve.Retrieve(&in.GetFile()); }

constexpr KField<KNyxAnimCurve> kAnimCurveFields[] = {{kProperties, Properties()},
                                                      {"Key", {WriteKeys, ReadKeys}}};

void WriteStackThumbnail(KRecordWriter& out, const char*, KNyxAnimStack& stack)
{
    WriteThumbnail(out, stack.GetTakeThumbnail());
}

void ReadStackThumbnail(KRecordReader& in, const char*, KNyxAnimStack& stack)
{
    stack.SetTakeThumbnail(ReadThumbnail(in));
}

constexpr KField<KNyxAnimStack> kAnimStackFields[] = {
    {kProperties, Properties()}, {"Thumbnail", {WriteStackThumbnail, ReadStackThumbnail}}};

// Passed as isWorthRecord: a curve with a key count of 0 fails the test. The cast is unchecked, so
// only the body for curves may use this.
bool HasKeys(KNyxObject& curve) { return static_cast<KNyxAnimCurve&>(curve).KeyGetCount() > 0; }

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
};

/// A library has no type of its own; it needs a word to come back as what it is.
KString GetDocumentType(const KNyxObject& document)
{
    // FindDocumentClass compares with this very word, so both must change together; otherwise a
    // library would come back as a plain document.
    return document.Is(KNyxLibrary::ClassId) ? KString("KNyxLibrary") : document.GetTypeName();
}
kNyxClassId FindDocumentClass(KRecordReader& in)
{
    return in.mHead.subtype == "KNyxLibrary" ? KNyxLibrary::ClassId : KNyxDocument::ClassId;
}

// Caches

/// The full and the relative path lead to the same file, also when the scene is saved in another folder.
void WriteCacheProperties(KRecordWriter& out, const char*, KNyxCache& cache)
{
    const KString relativeName = cache.CacheFileName.Get(), path = cache.CacheAbsoluteFileName.Get();
    // The absolute path wins if its file exists: with the scene saved in /a and a cache at
    // /a/c/d.mc, the stored name is c/d.mc. Otherwise the relative name is kept.
    KString stored =
        FileExist(path) ? KString(out.GetFile().GetRelativeFilePath(KFullPath(path))) : relativeName;
    stored.ReplaceAll('\\', '/');
    KFileValues values(cache);
    // The new name goes into the values to be written, not into the property, so that saving
    // leaves the cache as it was.
    if (stored != KCleanPath(relativeName))
        values.Set(cache.CacheFileName, stored);
    WriteProperties(out, cache, values);
    WriteObjectFlags(out, cache);
}

void FindCacheFile(KRecordReader& in, const char*, KNyxCache& cache)
{
    // The row of this reader has no writer; it is there for a step that needs both paths from the
    // properties already read.
    const KString name = cache.CacheAbsoluteFileName.Get();
    // A value held by another object is not this cache's to change.
    if (KNyxXRefManager::GetHolder(cache.CacheAbsoluteFileName) != &cache)
        return;
    if (const KString path = FindMovedFile(in, name, cache.CacheFileName.Get()); path != name)
        cache.CacheAbsoluteFileName.Set(path);
}

constexpr KField<KNyxCache> kCacheFields[] = {{"Version", Constant<100>()},
                                              {kProperties, {WriteCacheProperties, KPropertiesHelper::Read}},
                                              {"File", {nullptr, FindCacheFile}, 0, kSince6}};

// Containers. The template "a.b.c" lies in the file "a/b/c.template".

KString GetTemplateFileName(const KString& templateName)
{
    // Without a dot rfind gives npos, and adding 1 wraps it to 0, so the whole name stays: "a.b.c"
    // gives "c.template", and so does "c".
    return ExtractFileName(templateName.Mid(templateName.View().rfind('.') + 1) + ".template", true);
}

/// Where a template lies that the container's own extends: below the same folder, or else beside that one.
KString FindTemplateFile(const KNyxContainer& container, const KString& templateName)
{
    const KString folder = ExtractDirectoryFromFilePath(container.TemplatePath.Get());
    KString top = folder;
    // One step up for each dot in the container's own name: with "a.b.c" in /t/a/b the count is 3,
    // two steps lead to /t, and "a.d" is then sought as /t/a/d.template.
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
    // The container's own template goes first and the extended ones follow in the order of their
    // list, because ReadTemplates tells the records apart by position alone.
    out.PutContent(container, container.TemplateName.Get(), path);
    const KNyxObjectPtr<KNyxContainerTemplate> parsed(
        KNyxContainerTemplate::Create(container.GetNyxSdkManager(), ""));
    if (!parsed || !parsed->SetTemplatePath(path))
        return;
    parsed->ParseTemplateFile();
    for (const KString& extended : parsed->GetExtendTemplateNames())
        out.PutContent(container, extended, FindTemplateFile(container, extended));
}

/// Extracts the next record of the name. Empty without one, and when that fails.
KString ExtractTemplate(KRecordReader& in, const char* name, const KString& templateName)
{
    // Opening takes up the record even if the extraction below fails, so the next call still meets
    // the next template.
    auto record = in.Open(name);
    if (!record)
        return {};
    const KString folder = in.GetFile().GetContainerTemplateDirectory(templateName, true);
    KString path = MakeFullPath(folder, GetTemplateFileName(templateName));
    KString relativePath = path;
    if (!in.GetFile().FieldReadEmbeddedFile(path, relativePath, folder))
        return {};
    NoteMediumInFile(*in.GetDocument(), in.GetFile(), templateName, path);
    return path;
}

void ReadTemplates(KRecordReader& in, const char* name, KNyxContainer& container)
{
    const KString path = ExtractTemplate(in, name, container.TemplateName.Get());
    if (path.IsEmpty())
        return;
    container.TemplatePath.Set(path);
    KNyxContainerTemplate* own = container.GetContainerTemplate();
    if (!own || !own->SetTemplatePath(path))
        return;
    // The names of the extended templates come from the file just extracted, so it must be on disk
    // and parsed before their records can be assigned.
    own->ParseTemplateFile();
    for (const KString& extended : own->GetExtendTemplateNames())
        ExtractTemplate(in, name, extended);
}

constexpr KField<KNyxContainer> kContainerFields[] = {
    {"Version", Constant<100>()}, {kProperties, Properties()}, {"Content", {WriteTemplates, ReadTemplates}}};

} // namespace

// constinit has the compiler reject a body that would need code at start-up, so static tables
// elsewhere can point at these whatever the order of initialisation.
constinit const KRecordBody kPlainBody = BodyOf<kPlainFields>();
constinit const KRecordBody kGlobalSettingsBody = BodyOf<kGlobalSettingsFields>();
constinit const KRecordBody kAnimStackBody = BodyOf<kAnimStackFields>();
constinit const KRecordBody kAnimCurveBody = BodyOf<kAnimCurveFields>({.isWorthRecord = HasKeys});
constinit const KRecordBody kDocumentBody =
    BodyOf<kDocumentFields>({.findClass = FindDocumentClass, .getSubtype = GetDocumentType});
constinit const KRecordBody kCacheBody = BodyOf<kCacheFields>();
constinit const KRecordBody kContainerBody = BodyOf<kContainerFields>();

} // namespace nyxsdk_cm_infra

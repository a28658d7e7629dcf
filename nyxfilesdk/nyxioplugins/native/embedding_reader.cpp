#include "nyxfilesdk/nyxioplugins/native/embedding_reader.h"

#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/nyxioplugins/native/record_io.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/texture.h"
#include "nyxfilesdk/utilities/video.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Where the media of the file belong, whether there are any or not. Empty when there can be none.
KString GetMediaFolder(KNyx& file)
{
    const KString folder = file.GetMediaDirectory(true);
    return folder == kGetTempPath() ? MakeFullPath(folder, ChangeFileExtension(file.GetFilename(), ".qmd"))
                                    : folder;
}

/// Where the file goes; empty for a name that leads out of the folder or to no file.
KString GetPathInFolder(const KString& folder, const KString& name)
{
    KString slashed = name;
    slashed.ReplaceAll('\\', '/');
    if (!GetIsRelativePath(slashed) || slashed.View().ends_with('/'))
        return "";
    KTokenWalker steps(slashed, "/");
    std::string_view last;
    for (std::string_view step; steps.Next(step); last = step) {
        if (step == "..")
            return "";
    }
    return last.empty() || last == "." ? KString() : MakeFullPath(folder, slashed);
}

/// The text with another one in place of one of its parts, which "|" separates.
KString ReplaceToken(const KString& text, int index, const KString& replacement)
{
    KString result;
    KTokenWalker tokens(text, "|");
    int i = 0;
    for (std::string_view token; tokens.Next(token); ++i) {
        if (i > 0)
            result += '|';
        result += i == index ? replacement.View() : token;
    }
    return result;
}

/// A file that is there already stays until all of the new one is.
bool ExtractContent(KRecordReader& in, const KString& path)
{
    KEnsureDirectoryExistance(path);
    platform::KReplacementFile file(path);
    if (!in.NextBytes([&](std::span<const char> bytes) { return file.Write({bytes.data(), bytes.size()}); }))
        return false;
    if (file.Finish())
        return true;
    in.GetError().SetLastErrorID(KNyxReaderErrors::eFileNotCreated);
    return false;
}

/// Textures name the picture that the record of their video held. When a file of this section has taken its
/// place, that may be another picture of the same name.
struct KExtractedFiles
{
    std::unordered_set<KString> paths;
    std::vector<std::pair<const KNyxVideo*, KString>> videos; // with the paths of their own files

    void CorrectTextures(KNyx& file) const
    {
        for (const auto& [video, path] : videos) {
            for (int i = 0; auto* texture = video->GetDstObject<KNyxTexture>(i); ++i) {
                if (paths.contains(texture->GetFileName())) {
                    texture->SetFileName(path);
                    texture->SetRelativeFileName(file.GetRelativeFilePath(path));
                }
            }
        }
    }
};

/// Points the properties that use the file to it.
void ReadConsumers(KRecordReader& in, const KString& fileName, const KString& path,
                   KExtractedFiles& extracted)
{
    KNyxObject* object = nullptr;
    KString name;
    for (int index = 0; in.Get("Consumer", object, name, index);) {
        KNyxProperty property = KNyxProperty::GetRootOf(object).FindHierarchical(name);
        if (property.IsValid() && KNyxXRefManager::GetUrl(property, index) != fileName)
            property.Set(ReplaceToken(property.Get<KString>(), index, fileName));
        if (const auto* video = KNyxCast<KNyxVideo>(object);
            video && property == video->Path && !path.IsEmpty())
            extracted.videos.emplace_back(video, path);
    }
}

/// The open block tells of it.
void ReadFile(KRecordReader& in, const KString& folder, KExtractedFiles& extracted)
{
    KString name, path;
    in.Get("Filename", name);
    if (auto content = in.Open("Content")) {
        path = GetPathInFolder(folder, name);
        if (path.IsEmpty() || !ExtractContent(in, path))
            in.AddNotice(KString("The embedded file \"") + name + "\" was not extracted");
        in.CheckFile("Content");
        if (path.IsEmpty())
            return; // those who use it keep what they have
        extracted.paths.insert(path);
    }
    if (auto consumers = in.OpenBlock("Consumers"))
        ReadConsumers(in, name, path, extracted);
}

} // namespace

void ReadEmbeddedFiles(KRecordReader& in)
{
    auto section = in.OpenBlock("Embedding");
    if (!section || in.GetFile().FieldGetInstanceCount("File") == 0)
        return;
    const KString folder = GetMediaFolder(in.GetFile());
    if (folder.IsEmpty()) {
        const char* text = "Unable to create .qmd folder to extract embedded files.";
        in.GetError().SetLastError(KNyxReaderErrors::eFieldFileError, text);
        in.AddNotice(text);
        return;
    }
    KExtractedFiles extracted;
    while (auto block = in.OpenBlock("File"))
        ReadFile(in, folder, extracted);
    extracted.CorrectTextures(in.GetFile());

    KNyxDocument& document = *in.GetDocument();
    if (!document.GetDocumentInfo())
        document.SetDocumentInfo(KNyxDocumentInfo::Create(&in.GetManager(), ""));
    if (KNyxDocumentInfo* info = document.GetDocumentInfo())
        info->DocumentEmbeddedUrl.Set(nyxURI(folder));
}

void HandOverMediaFolder(KRecordReader& in)
{
    const KString folder = GetMediaFolder(in.GetFile());
    if (folder.IsEmpty() || !KDirectoryExist(folder))
        return;
    if (KDir().IsEmpty(folder))
        KDirectoryRemove(folder, false);
    else
        KNyxProperty::Create(in.GetDocument(), "nyx_qmd", DTString).Set(folder);
}

} // namespace nyxsdk_cm_infra

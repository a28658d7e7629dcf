#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/nyxioplugins/native/document_reader.h"

namespace nyxsdk_cm_infra
{
namespace
{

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

} // namespace

KString KDocumentReader::ReadEmbeddedFiles()
{
    KString folder;
    auto section = mIn.OpenBlock("Embedding");
    if (!section)
        return folder;
    while (auto block = mIn.OpenBlock("File")) {
        if (folder.IsEmpty())
            folder = GetNyxMediaFolder(mIn.GetFile());
        if (folder.IsEmpty()) {
            mIn.GetError().SetLastError(KNyxReaderErrors::eFieldFileError,
                                        "Unable to create .qmd folder to extract embedded files.");
            break;
        }
        KString name;
        mIn.Get("Filename", name);
        if (auto content = mIn.Open("Content")) {
            const KString path = GetPathInFolder(folder, name);
            if (!path.IsEmpty() && !ReadEmbeddedContent(path))
                KFile::Remove(path);
        }
        if (auto consumers = mIn.OpenBlock("Consumers"))
            ReadConsumers(name);
    }
    return folder;
}

bool KDocumentReader::ReadEmbeddedContent(const KString& path)
{
    KFile file;
    const bool isOpen = KEnsureDirectoryExistance(path) && file.Open(path, "wb");
    bool isWritten = isOpen;
    const bool isRead = isOpen && mIn.NextBytes([&](std::span<const char> bytes) {
        return isWritten = file.Write(bytes.data(), bytes.size()) == bytes.size();
    });
    isWritten = isWritten && file.Flush();
    file.Close();
    if (!isRead || !isWritten)
        mIn.GetError().SetLastError(isWritten ? KNyxReaderErrors::eFileCorrupted
                                              : KNyxReaderErrors::eFileNotCreated,
                                    "Error decoding binary data chunk.");
    return isRead && isWritten;
}

/// Points the properties that use the file to it.
void KDocumentReader::ReadConsumers(const KString& fileName)
{
    while (auto record = mIn.Open("Consumer")) {
        const KNyxObject* object = mIn.FindObject(mIn.Next<long long>());
        const KString name = mIn.Next<KString>();
        const int index = mIn.Next<int>();
        KNyxProperty property = object ? object->FindPropertyHierarchical(name) : KNyxProperty();
        if (property.IsValid() && KNyxXRefManager::GetUrl(property, index) != fileName)
            property.Set(ReplaceToken(property.Get<KString>(), index, fileName));
    }
}

} // namespace nyxsdk_cm_infra

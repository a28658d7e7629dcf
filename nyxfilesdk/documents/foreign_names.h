#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <set>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// Whether the file at the path, which is what the object calls by that name, may be copied or embedded with
/// the object. The name may come from a stranger's file, and the path may be that of a key or of another
/// scene. So such a file must lie beside the one that names it, or be of a kind that scenes are made of. What
/// a host has named goes along whatever it is.
bool MayGoAlong(const KNyxObject& user, const KString& name, const KString& path);
/// The same for a file that a shader includes. It lies beside that, or is called like a part of shaders.
bool MayGoAlongWithShader(const KString& shader, const KString& path);
/// Whether it is called like a shader, or like what these include.
bool IsPartOfShader(const KString& path);

/// The names in a document that MayGoAlong has to ask about. They are not saved.
struct KForeignNames
{
    /// Empty for a name that needs no question: what is called a picture may go along.
    static KString GetKey(const KString& name);
    /// Null for none.
    static KForeignNames* Find(const KNyxDocument* document);
    static KForeignNames& Make(KNyxDocument& document);
    /// Whoever gives objects other names for the same files tells it here.
    static void Rename(const KNyxDocument* document, const KString& name, const KString& newName);
    /// The keys of all that the object itself names.
    static std::set<KString> List(const KNyxObject& object);

    std::unordered_set<KString> mNames;
    std::vector<KString> mFolders; // of the files that were read; with "/" at their ends
};

/// For readers, from before they make the first object. What is in the document by then is the host's.
class KForeignNamesOfFile
{
public:
    explicit KForeignNamesOfFile(const KNyxDocument& document);
    /// Once all objects have their names. These may lead into the folder of the file, and into the others,
    /// where its media were put. Any of them may be empty.
    void Note(const KString& fileName, const std::vector<KString>& mediaFolders = {}) const;

private:
    const KNyxDocument& mDocument;
    uint64_t mFirstId;
};

} // namespace nyxsdk_cm_infra

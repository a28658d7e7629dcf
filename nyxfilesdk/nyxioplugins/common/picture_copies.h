#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <unordered_map>
#include <unordered_set>

namespace nyxsdk_cm_infra
{

class KNyxTexture;

/// Copies the pictures of textures beside a file that names them without a folder, and overwrites nothing
/// there. A copy takes the picture's name, or the first number behind it that is free or has the same
/// content. A missing picture is told.
class NYXSDK_API KPictureCopies
{
public:
    enum ENames {
        eAnyLength,
        eShortNames, // at most 12 characters; the stem of a name that had more, at most 8
    };

    /// The message gets a line for each picture that is missing or can't be copied.
    KPictureCopies(const KString& folder, ENames names, KString& message)
        : mFolder(folder), mNames(names), mMessage(message)
    {}

    /// Keeps a name free for a file that is still being written.
    void Reserve(const KString& name) { mTakenNames.insert(name.Lower()); }
    /// Returns the name of the copy, also when that failed. Empty for a texture that names no file.
    KString Add(const KNyxTexture& texture);
    KString Add(const KString& source);

private:
    /// What is known of a name and its numbers.
    struct KNumbered
    {
        int next = 0;                                    // all before it are taken
        std::unordered_multimap<size_t, KString> others; // by content, those that were there
    };

    KString Copy(const KString& source, bool isFound);
    /// False when there is another file of that name by now.
    bool CopyTo(const KString& name, const KString& source);
    /// Number 0 stands for none.
    KString MakeName(const KString& name, int number) const;

    KString mFolder;
    ENames mNames;
    KString& mMessage;
    std::unordered_map<KString, KString> mCopies;     // by source
    std::unordered_set<KString> mTakenNames;          // in lower case
    std::unordered_map<KString, KNumbered> mNumbered; // by the name without a number, in lower case
};

} // namespace nyxsdk_cm_infra

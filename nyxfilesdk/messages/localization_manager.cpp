/*
 * Finds the translation files of one folder and keeps a table for each locale that was asked for.
 * FindLocales lists the folder once, noting names without reading them, apart from English;
 * GetTable loads a table at first use and Load remembers files that failed. Calls from outside
 * lock the mutex, and the methods of KImpl rely on that. Once the list is made, a new folder or
 * prefix changes it only after ResetKnownLocales.
 */
#include "nyxfilesdk/messages/localization_manager.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/threads/mutex.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/platform/file_system.h"

#include <iterator>
#include <map>

namespace nyxsdk_cm_infra
{
namespace
{

using KLock = knyxmp::KNyxMutexHelper;

constexpr std::string_view kExtension = ".xlf";

// An empty value keeps the earlier setting, so the setters can't clear a folder or prefix.
void SetUnlessEmpty(KString& text, const char* value)
{
    if (!KString::ViewOf(value).empty())
        text = value;
}

} // namespace

struct KNyxLocalizationManager::KImpl
{
    struct KLocale
    {
        KString mFileName; // as found, without its folder
        // Null until the first use, and as long as loading fails.
        std::unique_ptr<KNyxLocalization> mTable;
    };

    /// The time and size of a file that could not be read.
    using KFileState = std::pair<int64_t, int64_t>;

    KString GetFolder() const { return mFolder.IsEmpty() ? KString("./") : mFolder; }
    // Prefix "app" and locale "eng" give "app-eng.xlf".
    KString GetFileName(const char* locale) const { return mPrefix + "-" + locale + kExtension; }
    void FindLocales();
    KNyxLocalization* GetTable(const char* locale);
    std::unique_ptr<KNyxLocalization> Load(const char* locale, const KString& fileName);

    knyxmp::KNyxMutex mMutex; // guards all below
    KString mFolder;
    KString mPrefix;
    bool mAreLocalesKnown = false;
    // Names that differ in case only are one locale.
    std::map<KString, KLocale, KNoCaseOrder> mLocales;
    // By full path. ResetKnownLocales leaves these alone.
    std::map<KString, KFileState, std::less<>> mDamagedFiles;
    // Points to a table that mLocales owns.
    KNyxLocalization* mCurrent = nullptr;
};

void KNyxLocalizationManager::KImpl::FindLocales()
{
    if (mAreLocalesKnown)
        return;
    // Set before the work, because GetTable below calls this method again and would otherwise
    // recurse without end.
    mAreLocalesKnown = true;
    std::vector<platform::KFolderEntry> files;
    if (!mPrefix.IsEmpty())
        platform::ListFolder(GetFolder(), files);
    for (const platform::KFolderEntry& file : files) {
        const std::string_view name = file.mName;
        // One character, mostly "-", stands between the prefix and the locale.
        if (!file.mIsFolder && name.size() > mPrefix.GetLen() + 1 + kExtension.size() &&
            name.ends_with(kExtension) && EqualNoCase(name.substr(0, mPrefix.GetLen()), mPrefix)) {
            // With the prefix "app", the name must have more than 3 + 1 + 4 characters, which
            // keeps this cut in range and leaves at least one for the locale. "app-eng.xlf" gives
            // "eng.xlf" here and "eng" as the key.
            const std::string_view rest = name.substr(mPrefix.GetLen() + 1);
            // The first file found for a locale wins; a later one with the same key is ignored.
            mLocales.try_emplace(KString(rest.substr(0, rest.size() - kExtension.size())),
                                 KLocale{file.mName, {}});
        }
    }
    // If English can't be loaded, the current table stays null until another is set or the locales
    // are reset.
    if (!mCurrent)
        mCurrent = GetTable("eng");
}

KNyxLocalization* KNyxLocalizationManager::KImpl::GetTable(const char* locale)
{
    FindLocales();
    const std::string_view key = KString::ViewOf(locale);
    if (key.empty())
        return nullptr;
    const auto known = mLocales.find(key);
    // A locale that is listed but has no table goes on to be loaded, again if an earlier attempt
    // failed.
    if (known != mLocales.end() && known->second.mTable)
        return known->second.mTable.get();

    KString fileName = GetFileName(locale);
    if (known != mLocales.end()) {
        // The system tells names apart that differ in case only.
        if (EqualNoCase(fileName, known->second.mFileName))
            fileName = known->second.mFileName;
        // The table gets its name from the key, not from the caller's spelling.
        known->second.mTable = Load(known->first, fileName);
        return known->second.mTable.get();
    }
    // The file may have appeared after the folder was listed. Its locale joins the list only if it
    // loads, which can shift the indexes of others.
    std::unique_ptr<KNyxLocalization> table = Load(locale, fileName);
    return table ? mLocales.emplace(locale, KLocale{fileName, std::move(table)}).first->second.mTable.get()
                 : nullptr;
}

std::unique_ptr<KNyxLocalization> KNyxLocalizationManager::KImpl::Load(const char* locale,
                                                                       const KString& fileName)
{
    const KString path = MakeFullPath(GetFolder(), fileName);
    platform::KFileStatus status;
    // A missing file is not noted as damaged, so it is picked up as soon as it exists.
    if (!platform::GetStatus(path, status))
        return nullptr;
    // Every text that is looked up asks for its table, so a damaged file is read again only after a change.
    const KFileState state(status.mModified, status.mSize);
    const auto damaged = mDamagedFiles.find(path);
    if (damaged != mDamagedFiles.end() && damaged->second == state)
        return nullptr;
    std::unique_ptr<KNyxLocalization> table(LoadXLIFF(locale, path));
    // The note may remain after the file is mended, since its old time and size no longer match.
    if (!table)
        mDamagedFiles[path] = state;
    return table;
}

KNyxLocalizationManager::KNyxLocalizationManager() : mImpl(std::make_unique<KImpl>()) {}
KNyxLocalizationManager::~KNyxLocalizationManager() = default;

KString KNyxLocalizationManager::GetLocalizationRepositoryFolder() const
{
    KLock lock(mImpl->mMutex);
    // Returned as a copy made under the lock, so a later change by another thread can't affect it.
    return mImpl->mFolder;
}

void KNyxLocalizationManager::SetLocalizationRepositoryFolder(const char* folder)
{
    KLock lock(mImpl->mMutex);
    SetUnlessEmpty(mImpl->mFolder, folder);
}

KString KNyxLocalizationManager::GetLocalizationBaseNamePrefix() const
{
    KLock lock(mImpl->mMutex);
    return mImpl->mPrefix;
}

void KNyxLocalizationManager::SetLocalizationBaseNamePrefix(const char* prefix)
{
    KLock lock(mImpl->mMutex);
    SetUnlessEmpty(mImpl->mPrefix, prefix);
}

KString KNyxLocalizationManager::GetLocalizationFileName(const char* locale) const
{
    KLock lock(mImpl->mMutex);
    // Built from the settings alone; the file need not exist.
    return MakeFullPath(mImpl->GetFolder(), mImpl->GetFileName(locale));
}

void KNyxLocalizationManager::InitializeKnownLocales() const
{
    KLock lock(mImpl->mMutex);
    mImpl->FindLocales();
}

void KNyxLocalizationManager::ResetKnownLocales()
{
    KLock lock(mImpl->mMutex);
    // Clearing the map deletes the tables, so this pointer must go, and those handed out earlier
    // are no longer valid. The next search makes English current again, whatever was chosen
    // before.
    mImpl->mCurrent = nullptr;
    mImpl->mLocales.clear();
    mImpl->mAreLocalesKnown = false;
}

int KNyxLocalizationManager::GetKnownLocaleCount() const
{
    KLock lock(mImpl->mMutex);
    mImpl->FindLocales();
    return int(mImpl->mLocales.size());
}

KString KNyxLocalizationManager::GetKnownLocale(int index) const
{
    KLock lock(mImpl->mMutex);
    // The count locks the mutex a second time in the same thread, which the mutex must allow. It
    // also fills the map before the iterator is taken.
    return index >= 0 && index < GetKnownLocaleCount() ? std::next(mImpl->mLocales.begin(), index)->first
                                                       : KString();
}

KNyxLocalization* KNyxLocalizationManager::GetLocalization(const char* locale) const
{
    KLock lock(mImpl->mMutex);
    return mImpl->GetTable(locale);
}

KNyxLocalization* KNyxLocalizationManager::GetCurrentLocalization() const
{
    KLock lock(mImpl->mMutex);
    // The first search chooses the current table, so it has to come before the read.
    mImpl->FindLocales();
    return mImpl->mCurrent;
}

bool KNyxLocalizationManager::SetCurrentLocalization(const char* locale)
{
    KLock lock(mImpl->mMutex);
    KNyxLocalization* table = mImpl->GetTable(locale);
    // A locale that can't be loaded leaves the current one in place.
    if (table)
        mImpl->mCurrent = table;
    return table;
}

} // namespace nyxsdk_cm_infra

#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxLocalization;

/// The translations of one family of texts: XLIFF files in one folder, named "prefix-locale.xlf". Each is
/// read when its locale is first asked for. Threads may share a manager.
class NYXSDK_API KNyxLocalizationManager
{
public:
    KNyxLocalizationManager();
    ~KNyxLocalizationManager();
    KNyxLocalizationManager(const KNyxLocalizationManager&) = delete;
    KNyxLocalizationManager& operator=(const KNyxLocalizationManager&) = delete;

    // To be set before the first question about locales. A null or empty text changes nothing.
    KString GetLocalizationRepositoryFolder() const;
    void SetLocalizationRepositoryFolder(const char* folder);
    KString GetLocalizationBaseNamePrefix() const;
    void SetLocalizationBaseNamePrefix(const char* prefix);

    KString GetLocalizationFileName(const char* locale) const;

    /// Looks for files once and makes "eng" the current locale. All questions about locales do this first.
    void InitializeKnownLocales() const;
    /// Deletes all tables and forgets the locales.
    void ResetKnownLocales();
    int GetKnownLocaleCount() const;
    KString GetKnownLocale(int index) const;

    // Tables belong to the manager and stay until ResetKnownLocales. Locales compare without regard to case.

    /// Null when the locale has no file that can be read.
    KNyxLocalization* GetLocalization(const char* locale) const;
    KNyxLocalization* GetCurrentLocalization() const;
    /// False, with the old one still current, when the locale has no table.
    bool SetCurrentLocalization(const char* locale);

private:
    struct KImpl;
    std::unique_ptr<KImpl> mImpl;
};

} // namespace nyxsdk_cm_infra

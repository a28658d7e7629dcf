#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/manager/sdk_manager_impl.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/localization_manager.h"
#include "nyxfilesdk/messages/user_notification.h"

namespace nyxsdk_cm_infra
{
namespace
{

void* gAssetLibraryManager = nullptr;
halvoran::platform::assets::ILibraryRequest* gAssetLibraryRequest = nullptr;

} // namespace

KNyxMessageEmitter& KNyxSdkManager::GetMessageEmitter()
{
    if (!mMember->mMessageEmitter)
        mMember->mMessageEmitter = std::make_unique<KNyxMessageEmitter>();
    return *mMember->mMessageEmitter;
}

bool KNyxSdkManager::SetMessageEmitter(KNyxMessageEmitter* emitter)
{
    std::unique_ptr<KNyxMessageEmitter>& current = mMember->mMessageEmitter;
    if (emitter == current.get())
        return true;
    std::vector<KNyxMessageListener*> listeners;
    for (int i = 0; current && i < current->GetListenerCount(); ++i)
        listeners.push_back(&current->GetListener(i));
    current.reset(emitter);
    for (KNyxMessageListener* listener : listeners)
        GetMessageEmitter().AddListener(*listener);
    if (mMember->mUserNotification)
        mMember->mUserNotification->SetLogMessageEmitter(&GetMessageEmitter());
    return true;
}

KNyxUserNotification* KNyxSdkManager::GetUserNotification() const { return mMember->mUserNotification; }

void KNyxSdkManager::SetUserNotification(KNyxUserNotification* notification)
{
    mMember->mUserNotification = notification;
}

void KNyxSdkManager::AddLocalization(KNyxLocalizationManager* localizations)
{
    mMember->mLocalizations.push_back(localizations);
}

void KNyxSdkManager::RemoveLocalization(KNyxLocalizationManager* localizations)
{
    std::vector<KNyxLocalizationManager*>& all = mMember->mLocalizations;
    const auto found = std::find(all.begin(), all.end(), localizations);
    if (found != all.end())
        all.erase(found);
}

bool KNyxSdkManager::SetLocale(const char* locale)
{
    if (mMember->mLocalizations.empty())
        return false;
    bool isKnown = true;
    for (KNyxLocalizationManager* localizations : mMember->mLocalizations) {
        if (localizations && !localizations->SetCurrentLocalization(locale))
            isKnown = false;
    }
    mMember->mLocale = locale;
    return isKnown;
}

const char* KNyxSdkManager::GetLocale() const { return mMember->mLocale; }

const char* KNyxSdkManager::Localize(const char* id, const char* defaultText) const
{
    const std::string_view key = KString::ViewOf(id);
    for (KNyxLocalizationManager* localizations : mMember->mLocalizations) {
        const KNyxLocalization* table =
            localizations && !key.empty() ? localizations->GetLocalization(mMember->mLocale) : nullptr;
        if (const char* text = table ? table->FindMessage(key) : nullptr)
            return text;
    }
    return defaultText ? defaultText : id;
}

void* KNyxSdkManager::GetHLVRAssetLibraryManager() { return gAssetLibraryManager; }
void KNyxSdkManager::SetHLVRAssetLibraryManager(void* libraryManager)
{
    gAssetLibraryManager = libraryManager;
}

halvoran::platform::assets::ILibraryRequest* KNyxSdkManager::GetHLVRAssetLibraryRequest()
{
    return gAssetLibraryRequest;
}

void KNyxSdkManager::SetHLVRAssetLibraryRequest(halvoran::platform::assets::ILibraryRequest* request)
{
    gAssetLibraryRequest = request;
}

} // namespace nyxsdk_cm_infra

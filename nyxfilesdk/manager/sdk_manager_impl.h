#pragma once

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/message.h"
#include "nyxfilesdk/objects/class_id.h"
#include "nyxfilesdk/objects/object_internal.h"

#include <map>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxIOPluginRegistry;
class KNyxLoadingStrategy;

/// Classes by their type and subtype in files.
using KNyxFileTypeIndex = std::map<std::pair<std::string_view, std::string_view>, kNyxClassId>;

/// What a manager holds.
struct KNyxSdkManagerImpl
{
    static constexpr const char* kErrors[] = {"Object not found", nullptr};

    KNyxObjectList& GetList(KNyxClassKind kind) { return mObjects[int(kind)]; }

    KNyxFileTypeIndex mFileTypes;
    std::unique_ptr<KNyxPreviewManager> mPreviewManager;
    std::unique_ptr<KNyxXRefManager> mXRefManager;
    KNyxWeakPointer<KNyxLibrary> mRootLibrary, mSystemLibraries, mUserLibraries;
    /// By KNyxClassKind. Only scenes stand in three lists: among all objects, the documents and the scenes.
    KNyxObjectList mObjects[int(KNyxClassKind::eListCount)] = {{{0}}, {{1}}, {{1}}, {{1}},
                                                               {{1}}, {{1}}, {{2}}, {{1}}};
    std::vector<KNyxObject*> mSystemObjects; // the manager's own: Clear spares them
    std::vector<KNyxObject*> mSparedObjects; // out of the lists while Clear runs

    std::unique_ptr<KNyxIOPluginRegistry> mIOPluginRegistry;
    std::unique_ptr<KNyxMessageEmitter> mMessageEmitter; // made when it is first asked for
    KNyxUserNotification* mUserNotification = nullptr;
    std::vector<KNyxLocalizationManager*> mLocalizations;
    KString mLocale = "eng";
    std::vector<std::unique_ptr<KNyxLoadingStrategy>> mPluginStrategies; // one for each request to load
    KError mError{kErrors, int(std::size(kErrors))};
};

} // namespace nyxsdk_cm_infra

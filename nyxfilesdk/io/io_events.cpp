#include "nyxfilesdk/io/io_events.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/ending_guard.h"

namespace nyxsdk_cm_infra
{

void EmitDocumentEvent(KNyxDocument& document, const knyxevents::KNyxEventBase& event)
{
    const KEndingGuard::KHostCall call;
    document.Emit(event);
    document.GetNyxSdkManager()->EmitPluginsEvent(event);
}

} // namespace nyxsdk_cm_infra

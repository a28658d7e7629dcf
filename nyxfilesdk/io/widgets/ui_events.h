#pragma once

#include "nyxfilesdk/base/event.h"

namespace nyxsdk_cm_infra
{

class KNyxObject;
class KNyxUINode;
class KNyxUIWidgetDefinition;

/// A node asks the host to run a script that its widget has.
class NYXSDK_API KNyxScriptEvent : public knyxevents::KNyxEvent<KNyxScriptEvent>
{
public:
    static const char* NyxEventName() { return "KNyxScriptEvent"; }
    KNyxScriptEvent(const KString& script, KNyxUINode* node) : mScript(script), mNode(node) {}
    const KString& GetScript() const { return mScript; }
    KNyxUINode* GetNode() const { return mNode; }

private:
    KString mScript;
    KNyxUINode* mNode;
};

// Only hosts send these.

/// Sent by a node, it reaches those who listen to the instance.
class NYXSDK_API KNyxUIUpdateEvent : public knyxevents::KNyxEvent<KNyxUIUpdateEvent>
{
public:
    static const char* NyxEventName() { return "KNyxUIUpdateEvent"; }
};

class NYXSDK_API KNyxPaintEvent : public knyxevents::KNyxEvent<KNyxPaintEvent>
{
public:
    static const char* NyxEventName() { return "KNyxPaintEvent"; }
};

class NYXSDK_API KNyxEventButtonWidgetClick : public knyxevents::KNyxEvent<KNyxEventButtonWidgetClick>
{
public:
    static const char* NyxEventName() { return "KNyxEventButtonWidgetClick"; }
    KNyxEventButtonWidgetClick(const KNyxObject* object, const KNyxUIWidgetDefinition* widget)
        : mObject(object), mWidget(widget)
    {}
    const KNyxObject* GetObject() const { return mObject; }
    const KNyxUIWidgetDefinition* GetWidgetDefinition() const { return mWidget; }

private:
    const KNyxObject* mObject;
    const KNyxUIWidgetDefinition* mWidget;
};

} // namespace nyxsdk_cm_infra

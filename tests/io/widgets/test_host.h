/*
 * A host without a toolkit: building a node makes further nodes of the same kind and gives each a
 * view that keeps its visibility and enablement in two flags, so that a test can read back what
 * was decided.
 */
#pragma once

#include "nyxfilesdk/io/widgets/ui_builder.h"

/// The least that a host needs to show a dialog.
namespace test_host
{

using namespace nyxsdk_cm_infra;

struct View : KNyxUIView
{
    using KNyxUIView::KNyxUIView;
    void Destroy() override { delete this; }
    bool SpecificIsVisible() override { return mIsVisible; }
    void SpecificSetVisible(bool isVisible) override { mIsVisible = isVisible; }
    bool SpecificIsEnabled() override { return mIsEnabled; }
    void SpecificSetEnabled(bool isEnabled) override { mIsEnabled = isEnabled; }
    void SpecificUpdateProperty() override { Emit(KNyxUIUpdateEvent()); }

    bool mIsVisible = true;
    bool mIsEnabled = true;
};

struct Node : KNyxUINode
{
    explicit Node(KNyxUINode* parent = nullptr) : KNyxUINode(parent) {}
    // Only for nodes made with new; a root on the stack must not get this call.
    void Destroy() override { delete this; }
    KNyxUINode* SpecificCreateNode(KNyxUINode* parent) override { return new Node(parent); }
    void SpecificBuild(KNyxUINode*) override { AdoptView(new View(this)); }
};

} // namespace test_host

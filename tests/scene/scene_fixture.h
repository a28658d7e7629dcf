/*
 * Gives each test its own manager and ends it, with the nodes made through it, in the destructor.
 * Derived fixtures can use mManager in their member initializers, since base members are set up
 * first.
 */
#pragma once

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

/// Tests with a manager, whose objects end with it.
class SceneTest : public testing::Test
{
protected:
    ~SceneTest() override { mManager->Destroy(); }

    KNyxNode* Make(const char* name, KNyxNode* parent = nullptr)
    {
        KNyxNode* node = KNyxNode::Create(mManager, name);
        if (parent)
            parent->AddChild(node);
        return node;
    }

    KNyxSdkManager* mManager = KNyxSdkManager::Create();
};

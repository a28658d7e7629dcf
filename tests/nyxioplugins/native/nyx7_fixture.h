#pragma once

#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

/// Binary, text and encrypted, by their numbers in the registry.
constexpr int kNyx6Formats[] = {0, 1, 2};
constexpr int kNyx7Formats[] = {3, 4, 5};

/// Tests that export a scene and import it again, in each form:
///     INSTANTIATE_TEST_SUITE_P(Forms, MySuite, testing::ValuesIn(kNyx7Formats));
class Nyx7Test : public testing::TestWithParam<int>
{
protected:
    ~Nyx7Test() override { mManager->Destroy(); }

    bool IsVersion6() const { return mFormat < 3; }
    bool IsText() const { return mFormat % 3 == 1; }

    void Export(KNyxDocument* document)
    {
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(mFormat);
        exporter->SetFileExportVersion(mExportVersion, {});
        exporter->Initialize(mPath.c_str());
        EXPECT_TRUE(exporter->Export(document)) << exporter->GetLastErrorString();
        exporter->Destroy();
    }

    /// Into a scene of its own.
    KNyxScene* Import()
    {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        EXPECT_TRUE(importer->Initialize(mPath.c_str())) << importer->GetLastErrorString();
        mIsRead = importer->Import(scene);
        mError = importer->GetLastErrorString();
        importer->Destroy();
        return scene;
    }

    /// Exports the scene and gives what is read back.
    KNyxScene* ThereAndBack()
    {
        Export(mScene);
        KNyxScene* scene = Import();
        EXPECT_TRUE(mIsRead) << mError;
        return scene;
    }

    /// Compares all properties but those without values. Text files have 15 digits of a number.
    static void ExpectSameProperties(const KNyxObject& object, const KNyxObject& copy)
    {
        for (KNyxProperty property = object.GetFirstProperty(); property.IsValid();
             property = object.GetNextProperty(property)) {
            const KNyxProperty other = copy.FindProperty(property.GetName());
            const ENyxType type = property.GetPropertyDataType().GetType();
            const bool isSame = type == eReference ||
                                (type == eNumber && std::abs(property.Get<double>() - other.Get<double>()) <=
                                                        1e-14 * std::abs(property.Get<double>())) ||
                                property.CompareValue(other);
            EXPECT_TRUE(other.IsValid() && isSame) << object.GetName() << ": " << property.GetName();
        }
    }

    int mFormat = GetParam();
    KString mExportVersion;
    KTemporaryFolder mFolder;
    std::string mPath = mFolder / "scene.nyx";
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    bool mIsRead = false;
    KString mError;
};

/*
 * Gives parameterised tests a scene to write to a temporary file and read back, where the test
 * parameter picks the file format. Export takes one of two routes: numbers from 0 up go to
 * KNyxExporter, negative ones to KNyxWriterNyx, which the fixture drives itself. Import reads the
 * same path into a new scene and leaves its outcome in mIsRead and mError; ThereAndBack runs the
 * two in that order, and ThroughBlock makes a like round trip inside a block of a file that it
 * opens itself.
 */
#pragma once

#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/nyx5_writer.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

/// Binary, text and encrypted, by their numbers in the registry.
constexpr int kNyx6Formats[] = {0, 1, 2};
constexpr int kNyx7Formats[] = {3, 4, 5};
/// The registry has none for version 5: these stand for the files of its writer.
constexpr int kNyx5Formats[] = {-3, -2, -1};

/// Tests that export a scene and import it again, in each form:
///     INSTANTIATE_TEST_SUITE_P(Forms, MySuite, testing::ValuesIn(kNyx7Formats));
class Nyx7Test : public testing::TestWithParam<int>
{
protected:
    // Imported scenes, and the exporter and importer of ThroughBlock, are not destroyed where they
    // are made, so they last until the manager goes here.
    ~Nyx7Test() override { mManager->Destroy(); }

    bool IsVersion6() const { return mFormat >= 0 && mFormat < 3; }
    bool IsVersion5() const { return mFormat < 0; }
    // Adding 3 keeps the remainder from being negative: -2, 1 and 4 become 1, 4 and 7, which all
    // leave 1.
    bool IsText() const { return (mFormat + 3) % 3 == 1; }

    bool WriteVersion5(KNyxWriterNyx& writer, KNyxDocument* document, KNyxStreamOptions* options)
    {
        writer.SetFileMode(IsText()        ? writer.eModeText
                           : mFormat == -1 ? writer.eModeEncrypted
                                           : writer.eModeBinary);
        writer.SetFileExportVersion(mExportVersion);
        // Nothing is written when the file cannot be created; the writer belongs to the caller,
        // who can still ask it for the error.
        return writer.FileCreate(mPath.c_str()) && writer.Write(document, options);
    }

    void Export(KNyxDocument* document)
    {
        if (IsVersion5()) {
            KNyxWriterNyx writer(*mManager, nullptr, 0);
            const KNyxObjectPtr<KNyxStreamOptions> options(writer.GetWriteOptions());
            EXPECT_TRUE(WriteVersion5(writer, document, options.get())) << writer.GetLastErrorString();
            return;
        }
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        // The path ends in .nyx for all forms, so the format has to be given by its number.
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
        // Stored and not expected here, so that a test can also look at an import that fails.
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

    /// The same as a scene of version 5 in a file of the host.
    KNyxScene* ThroughBlock(bool isMarked)
    {
        KNyx file;
        EXPECT_TRUE(file.ProjectCreate(mPath.c_str(), nullptr, !IsText(), false));
        file.SetIsBeforeVersion6(isMarked);
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        file.FieldWriteObjectBegin("Block", "of the host");
        EXPECT_TRUE(exporter->Export(mScene, exporter->GetExportOptions(&file), &file))
            << exporter->GetLastErrorString();
        file.FieldWriteObjectEnd();
        file.ProjectClose();

        // The block has to be found and entered before the importer gets the file; the chain stops
        // at the first step that fails.
        EXPECT_TRUE(file.ProjectOpen(mPath.c_str(), nullptr) && file.FieldReadBegin("Block") &&
                    file.FieldReadBlockBegin());
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        KNyxScene* scene = KNyxScene::Create(mManager, mScene->GetName());
        EXPECT_TRUE(importer->Import(scene, importer->GetImportOptions(&file), &file));
        EXPECT_EQ(file.IsBeforeVersion6(), isMarked);
        return scene;
    }

    /// Compares all properties but those without values. Text files have 15 digits of a number.
    static void ExpectSameProperties(const KNyxObject& object, const KNyxObject& copy)
    {
        // Walks the properties of object alone, so extra ones in copy go unnoticed.
        for (KNyxProperty property = object.GetFirstProperty(); property.IsValid();
             property = object.GetNextProperty(property)) {
            const KNyxProperty other = copy.FindProperty(property.GetName());
            const ENyxType type = property.GetPropertyDataType().GetType();
            // References need only exist in the copy. The tolerance for numbers is relative: 1000
            // may be off by 1e-11, while 0 gets no room at all.
            const bool isSame = type == eReference ||
                                (type == eNumber && std::abs(property.Get<double>() - other.Get<double>()) <=
                                                        1e-14 * std::abs(property.Get<double>())) ||
                                property.CompareValue(other);
            EXPECT_TRUE(other.IsValid() && isSame) << object.GetName() << ": " << property.GetName();
        }
    }

    // Starts from the parameter, but a test may assign another format between two exports.
    int mFormat = GetParam();
    KString mExportVersion;
    // Members are initialised in the order of declaration: mPath needs mFolder, and mScene needs
    // mManager.
    KTemporaryFolder mFolder;
    std::string mPath = mFolder / "scene.nyx";
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    bool mIsRead = false;
    KString mError;
};

/*
 * Builds documents with instances in memory, saves them to the folder of the test and loads the
 * scene again under a new manager, as a separate program would. A test takes GetValues before it
 * saves and compares that with GetValues after OpenElsewhere. OpenElsewhere replaces mManager and
 * mScene, so pointers to objects from before must not be used after it. SaveAs leaves mPath at the
 * file it wrote.
 */
#pragma once

#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/io/external_doc_listener.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <functional>
#include <map>

/// Tests with instances of what lies in other documents.
class Links : public Nyx7Test
{
protected:
    static KNyxSurfacePhong* AddMaterial(KNyxObject* document, const char* name, double shininess)
    {
        auto* material = KNyxSurfacePhong::Create(document, name);
        material->GetShininess().Set(shininess);
        return material;
    }
    void AddInstance(KNyxObject* original, const char* name)
    {
        original->Clone(mScene, KNyxObject::eCloneInstance)->SetName(name);
    }
    void SaveAs(KNyxDocument* document, const char* file)
    {
        // The settings are shared by the whole process, so mIsCollapsed is written to them again
        // at each save.
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|COLLAPSE EXTERNALS", mIsCollapsed);
        mPath = mFolder / file;
        Export(document);
    }

    /// As another program does that knows nothing of this one's documents, but may make its own.
    void OpenElsewhere(const std::function<void()>& makeDocuments = [] {})
    {
        // The listener was made with the old manager and goes before it.
        mListener.reset();
        mManager->Destroy();
        mManager = KNyxSdkManager::Create();
        mPath = mFolder / "scene.nyx";
        mListener = std::make_unique<KNyxExternalDocRefListener>(*mManager, mPath.c_str());
        // Runs before the scene is read, so its documents are there when links are followed. The
        // import below reads mPath afresh, so a callback that saves or imports has to set it back
        // to scene.nyx.
        makeDocuments();
        mScene = KNyxScene::Create(mManager, "");
        mListener->Bind(*mScene, &KNyxExternalDocRefListener::HandleEvent);
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        KNyxLogCallback log;
        log.SetCallback(
            [](KNyxMessage* message, void* list) {
                char text[1000];
                if (auto* line = dynamic_cast<KNyxLogMsg*>(message))
                    line->Format(text, sizeof text, nullptr), *static_cast<std::string*>(list) += text;
            },
            &(mLog = ""));
        mManager->GetMessageEmitter().AddListener(log);
        EXPECT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(mScene));
        mManager->GetMessageEmitter().RemoveListener(log);
        importer->GetMessage(mNotices);
        importer->Destroy();
    }

    // Reads into the library that is passed, or into a new one. The listener lasts for this import
    // alone.
    KNyxLibrary* OpenLibrary(const char* name, KNyxLibrary* library = nullptr)
    {
        const std::string file = mFolder / (std::string(name) + ".nyx");
        library = library ? library : KNyxLibrary::Create(mManager, name);
        KNyxExternalDocRefListener listener(*mManager, file.c_str());
        listener.Bind(*library, &KNyxExternalDocRefListener::HandleEvent);
        const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
        EXPECT_TRUE(importer->Initialize(file.c_str()) && importer->Import(library));
        return library;
    }

    // Materials, nodes and the light share one set of keys: things of one name leave a single
    // entry, the last one read.
    std::map<std::string, double> GetValues() const
    {
        std::map<std::string, double> values;
        for (int i = 0; const auto* material = mScene->GetMaterial(i); ++i)
            values[material->GetName()] = material->FindProperty("ShininessExponent").Get<double>();
        for (int i = 0; KNyxNode* node = mScene->GetNode(i); ++i) {
            if (node != mScene->GetRootNode())
                values[node->GetName()] = node->LclTranslation.Get()[0];
            if (const KNyxLight* light = node->GetLight())
                values["light"] = light->Intensity.Get();
        }
        return values;
    }

    std::unique_ptr<KNyxExternalDocRefListener> mListener;
    KString mNotices;
    std::string mLog;
    bool mIsCollapsed = false;
};

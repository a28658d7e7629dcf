#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/scene/scene.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

/// Tests that write records of a scene into memory and read them into another one.
class RecordTest : public testing::Test
{
protected:
    ~RecordTest() override { mManager->Destroy(); }

    /// The file in the text form, without its header.
    template <class Write>
    std::string TextOf(Write write)
    {
        WithFile(false, write, [](KRecordReader&) {});
        std::string text(static_cast<const char*>(mBytes.data()), mBytes.size());
        return text.substr(text.find("\n\n", text.find("Creator:")) + 2);
    }

    /// Once in the binary and once in the text form.
    template <class Write, class Read>
    void ThereAndBack(Write write, Read read)
    {
        for (bool isBinary : {true, false}) {
            SCOPED_TRACE(isBinary ? "binary" : "text");
            WithFile(isBinary, write, read);
        }
    }

    /// The same for what an object's record holds. The object that is read is new.
    template <class T>
    T* ReadBack(T& object, bool isBinary = true)
    {
        const KObjectKind* kind = FindObjectKind(object.GetRuntimeClassId(), mLayout);
        T* copy = T::Create(mManager, "copy");
        auto write = [&](KRecordWriter& out) { kind->body->write(out, object); };
        auto read = [&](KRecordReader& in) {
            in.mHead.subtype = object.GetTypeName();
            EXPECT_TRUE(kind->body->read(in, *copy));
        };
        WithFile(isBinary, write, read);
        return copy;
    }

    /// A new object of the kind, from the block of its record as another program may have written it.
    template <class T>
    T* ReadText(const char* type, const char* subtype, const std::string& block)
    {
        WithFile(
            false, [](KRecordWriter&) {}, [](KRecordReader&) {});
        std::string text = std::string(mBytes.begin(), mBytes.end()) + "\nObject: {\n" + block + "\n}\n";
        KNyx file;
        file.Nyx7Support(true);
        EXPECT_TRUE(file.ProjectOpen(text.data(), text.size(), nullptr));
        KRecordReader in(file, mLayout, *mManager, mReadScene, mError);
        in.mHead.subtype = subtype;
        T* object = T::Create(mManager, "object");
        auto scope = in.OpenBlock("Object");
        EXPECT_TRUE(scope);
        const bool isWanted = FindObjectKind(type, subtype, mLayout)->body->read(in, *object);
        mNotices = in.GetNotices();
        return isWanted ? object : nullptr;
    }

    template <class Write, class Read>
    void WithFile(bool isBinary, Write write, Read read)
    {
        KNyx file;
        file.Nyx7Support(true);
        KNyxFileHeaderInfo info;
        info.mFileVersion = mLayout == eVersion7 ? 7000 : 6100;
        ASSERT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, isBinary, false, &info));
        KRecordWriter out(file, mLayout, *mScene, mError);
        write(out);
        void* bytes = nullptr;
        unsigned long size = 0;
        file.ProjectClose(&bytes, &size);
        ASSERT_EQ(file.GetLastErrorID(), KNyx::eNoError) << file.GetLastErrorString();
        mBytes.assign(static_cast<char*>(bytes), static_cast<char*>(bytes) + size);
        NyxSdkFree(bytes);

        ASSERT_TRUE(file.ProjectOpen(mBytes.data(), mBytes.size(), nullptr));
        KRecordReader in(file, mLayout, *mManager, mReadScene, mError);
        read(in);
        file.ProjectClose();
    }

    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    KNyxScene* mReadScene = KNyxScene::Create(mManager, "read");
    ELayout mLayout = eVersion7;
    KError mError;
    std::vector<char> mBytes; // of the last file
    KString mNotices;         // of the last text
};

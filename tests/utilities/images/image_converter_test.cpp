/*
 * Checks how converters are chosen by a file's extension, what image buffers hold, and how a host
 * puts in its own image filter. Small functions and a filter class stand in for real ones and
 * leave marks, such as a width or a changed byte, that show whether they ran and with which
 * arguments. Converters return 0 for success, which Convert turns into true.
 */
#include "nyxfilesdk/utilities/images/image_converter.h"

#include "nyxfilesdk/utilities/images/image_process.h"
#include "nyxfilesdk/utilities/images/pixel_format.h"
#include "tests/objects/manager_test.h"

#include <climits>

using namespace nyxsdk_cm_infra;

using ImageConverterTest = ManagerTest;

namespace
{

int ConvertPng(int direction, KString& name, ImageConverterBuffer& buffer)
{
    name = "converted";
    // The direction becomes the width, so the tests can see that the argument arrived: 7 gives a
    // width of 7. No pixel data is made.
    buffer.Init(direction, 1, false);
    return 0;
}

int Refuse(int, KString&, ImageConverterBuffer&) { return 1; }

class Brighten : public KNyxImageProcess
{
public:
    Brighten(KNyxSdkManager& manager, const char* name) : KNyxImageProcess(manager, name) {}
    static KNyxPlug* Make(KNyxSdkManager& manager, const char* name, const KNyxPlug* from, const char*,
                          const char*)
    {
        // Construct has to run before the object is handed out, since the manager gets it from
        // here ready for use.
        auto* process = new Brighten(manager, name);
        process->Construct(KNyxCast<KNyxObject>(from));
        return process;
    }

protected:
    bool ProcessImageData(KNyxImageData* data, EFrameBufferType*, int amount, int, int, int) override
    {
        // Adds the amount to the first byte only, which is enough to show that the call came
        // through.
        data->mData[0] += (unsigned char)amount;
        return true;
    }
};

} // namespace

TEST_F(ImageConverterTest, ConvertsByTheExtension)
{
    KNyxImageConverter* converter = KNyxImageConverter::Create(mManager, "converter");
    converter->RegisterConverterFunction("png", ConvertPng);
    // Extensions are compared without regard to case, and the first function stays: "a.PNG" below
    // is still converted by ConvertPng, not refused.
    converter->RegisterConverterFunction("PNG", Refuse);
    converter->RegisterConverterFunction("jpg", Refuse);
    converter->RegisterConverterFunction("psd", nullptr);
    // Only what follows the last dot of the file's own name counts: "dir.png/a.PNG" has an
    // extension, while plain "png" has none.
    const std::pair<const char*, bool> cases[] = {
        {"a.png", true}, {"dir.png/a.PNG", true}, {"a.jpg", false}, {"a.psd", false}, {"png", false}};
    // A clone has to know the same functions as its original.
    for (KNyxImageConverter* each : {converter, converter->TypedClone()}) {
        for (auto [name, isConverted] : cases) {
            KString fileName(name);
            ImageConverterBuffer buffer;
            EXPECT_EQ(each->Convert(7, fileName, buffer), isConverted) << name;
            EXPECT_EQ(buffer.GetWidth(), isConverted ? 7 : 0);
            EXPECT_EQ(fileName, isConverted ? "converted" : name);
        }
    }
    converter->RegisterConverterFunction("apng", ConvertPng);
    // Takes out one entry of the function, here "apng", though "png" was registered with it as
    // well and goes on working.
    converter->UnregisterConverterFunction(ConvertPng);
    ImageConverterBuffer buffer;
    KString names[] = {"a.apng", "a.png"};
    EXPECT_FALSE(converter->Convert(0, names[0], buffer));
    EXPECT_TRUE(converter->Convert(0, names[1], buffer));
}

TEST_F(ImageConverterTest, BuffersHoldWhatTheyAreMadeFor)
{
    // An empty picture is valid only when no data is asked for. The last case is valid but gets no
    // data, as INT_MAX * INT_MAX * 9 bytes are more than 64 bits can count.
    const struct
    {
        int width, height;
        bool useData;
        int colorSpace, pixelSize;
        bool isValid, hasData;
    } cases[] = {
        {4, 5, true, 1, 3, true, true},    {0, 10, true, 0, 3, false, false},
        {0, 10, false, 0, 3, true, false}, {4, 5, true, 2, 3, false, false},
        {4, 5, true, 0, 0, false, false},  {INT_MAX, INT_MAX, true, 0, 9, true, false},
    };
    ImageConverterBuffer buffer;
    EXPECT_TRUE(!buffer.IsValid() && buffer.GetOriginalFormat() && buffer.GetPixelSize() == 3);
    for (const auto& c : cases) {
        buffer.Init(c.width, c.height, c.useData, c.colorSpace, c.pixelSize);
        EXPECT_EQ(buffer.IsValid(), c.isValid) << c.width;
        EXPECT_EQ(buffer.GetData() != nullptr, c.hasData) << c.width;
    }
    buffer.Init(2, 1, true, 0, 1);
    buffer.GetData()[1] = 9;
    // The same size again keeps the bytes, so the 9 is still there to be copied. The later 5 must
    // not reach the copy, which has bytes of its own.
    buffer.Init(2, 1, true, 0, 1);
    const ImageConverterBuffer copy(buffer);
    buffer.GetData()[1] = 5;
    EXPECT_EQ(copy.GetData()[1], 9);
}

TEST_F(ImageConverterTest, HostsProvideFilters)
{
    // There is no filter to create until a host overrides the class, so this has to come before
    // Override.
    EXPECT_EQ(KNyxImageProcess::Create(mManager, "none"), nullptr);
    mManager->FindClass("KNyxImageProcess").Override(Brighten::Make);
    KNyxImageProcess* process = KNyxImageProcess::Create(mManager, "brighten");
    ASSERT_TRUE(process);
    EXPECT_TRUE(process->WantsBufferType(KNyxImageProcess::EFrameBufferType(2)));
    // Before this, type 2 was accepted; a filter of 4 rules it out.
    process->FrameBufferFilter.Set(4);
    EXPECT_FALSE(process->WantsBufferType(KNyxImageProcess::EFrameBufferType(2)));
    EXPECT_TRUE(process->WantsBufferType(KNyxImageProcess::EFrameBufferType(4)));
    unsigned char pixel[4] = {1};
    KNyxImageData data{pixel, {}, 1, 1};
    EXPECT_TRUE(process->ProcessInplaceImageData(&data, nullptr, 5, 0, 0, 0));
    // The 1 in the pixel plus the amount of 5, changed in place.
    EXPECT_EQ(pixel[0], 6);
}

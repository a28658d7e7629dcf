/*
 * Writes an array of 70,001 elements in six file forms and reads it back through ReadFieldArray.
 * The fixture constructor creates, closes and reopens the file, so each test begins with a file
 * that is ready for reading. One test reads into the caller's own memory, into a returned array
 * and into no memory at all; the other cuts the file short while it is open.
 */
#include "nyxfilesdk/fileio/fields/field_array_reader.h"
#include "nyxfilesdk/fileio/fields/field_array_writer.h"

#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <random>

using namespace nyxsdk_cm_infra;

namespace
{

struct KForm
{
    // With the defaults KForm{true} means plain binary.
    bool isBinary, isCompressed = false, isSwapped = false, isEnciphered = false;
};

/// Values that are larger than the pieces in which they travel, also when they are deflated.
class LargeValues : public testing::TestWithParam<KForm>
{
protected:
    using Item = std::array<int, 4>; // the file holds three of them
    static constexpr int kCount = 70'001;

    LargeValues()
    {
        // The default seed is fixed, so each run writes the same values.
        std::mt19937 random;
        for (int i = 0; i < kCount; ++i)
            mItems.push_back({int(random()), -i, int(random()), 0});
        mFile.Nyx7Support(true);
        mFile.CompressArrays(GetParam().isCompressed);
        mFile.ProjectCreateEmpty(mPath.c_str(), nullptr, 7000, GetParam().isBinary, GetParam().isEnciphered);
        // Has to be set before the header is written, so that the whole file has one byte order.
        KNyxImpl::Of(mFile).mIsSwapped = GetParam().isSwapped;
        mFile.ProjectWriteHeader(nullptr);

        mFile.FieldWriteC("Text", mText.c_str());
        mFile.FieldWriteBegin("Items");
        KFieldArrayWriter<int> array(mFile, kCount, 3);
        // Adds one element and then the rest, so the writer has to join calls of very different
        // size. The stride skips the fourth int of each item.
        array.Add(mItems[0].data(), 1);
        array.Add(mItems[1].data(), kCount - 1, sizeof(Item));
        array.End();
        mFile.FieldWriteEnd();
        mFile.ProjectClose();
        EXPECT_TRUE(mFile.ProjectOpen(mPath.c_str(), nullptr));
    }

    // Declared before mFile and so destroyed after it: the file is closed by the time its folder
    // goes.
    const KTemporaryFolder mFolder;
    const std::string mPath = mFolder / "a.nyx";
    const std::string mText = "Class::" + std::string(300'000, 'x');
    std::vector<Item> mItems;
    KNyx mFile;
};

INSTANTIATE_TEST_SUITE_P(Forms, LargeValues,
                         testing::Values(KForm{false}, KForm{true}, KForm{true, true},
                                         KForm{true, false, true}, KForm{true, true, true},
                                         KForm{true, false, false, true}));

} // namespace

TEST_P(LargeValues, GoStraightIntoTheirRoom)
{
    std::vector<Item> items;
    auto make = [&](int count) {
        // The nines show what the reader leaves untouched. The fourth int must come back as 0,
        // although the file does not hold it.
        items.assign(size_t(count), {9, 9, 9, 9});
        return items[0].data();
    };
    ASSERT_TRUE(mFile.FieldReadBegin("Items") && ReadFieldArray<int>(mFile, {make, 3, 4}));
    EXPECT_TRUE(items == mItems);

    // The last element makes no pair.
    ASSERT_TRUE(mFile.FieldReadBegin("Items"));
    const auto pairs = ReadFieldArray<int>(mFile, {nullptr, 2, 2});
    // The file holds 3 * 70,001 = 210,003 ints. In pairs that leaves one over, so 210,002 are
    // returned and the last is the middle int of the last item.
    ASSERT_TRUE(pairs && pairs->size() == 3 * kCount - 1);
    EXPECT_EQ(pairs->back(), mItems.back()[1]);

    ASSERT_TRUE(mFile.FieldReadBegin("Items"));
    // Getting no room makes the read fail, but it is not an error of the file, and other records
    // can still be read.
    EXPECT_FALSE(ReadFieldArray<int>(mFile, {[](int) { return nullptr; }}));
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(mFile.FieldReadBegin("Text") && mFile.FieldReadC() == mText);
    EXPECT_EQ(mFile.GetLastErrorID(), KNyx::eNoError);
}

TEST_P(LargeValues, AreNotMadeUpWhenTheFileShrinks)
{
    // The text comes first and is over 300,000 bytes long, so the cut falls inside it and the
    // array lies wholly beyond the end. The record is still found, because the file was opened
    // before.
    std::filesystem::resize_file(mPath, 200'000);
    ASSERT_TRUE(mFile.FieldReadBegin("Items"));
    EXPECT_FALSE(ReadFieldArray<int>(mFile));
    if (GetParam().isBinary) {
        EXPECT_EQ(mFile.GetLastErrorID(), KNyx::eFileCorrupted);
        // A text that is cut short reads as empty and not as its first part.
        EXPECT_STREQ(mFile.FieldReadC("Text"), "");
    }
}

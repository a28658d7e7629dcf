/*
 * Tests KNyx by writing random records into memory and reading them back. KRandomRecords makes
 * both passes with the same code: a flag chooses between writing and comparing, and a generator
 * with the same seed repeats each name, count, type and value. Both passes must therefore draw the
 * same random numbers in the same order. A second test covers a KNyx that has no project.
 */
#include "nyxfilesdk/fileio/fields/field_file.h"

#include "nyxfilesdk/base/memory/allocation.h"

#include <gtest/gtest.h>

#include <random>

using namespace nyxsdk_cm_infra;

namespace
{

/// Writes random records, or reads them back and compares: the same decisions follow from the same seed.
class KRandomRecords
{
public:
    KRandomRecords(KNyx& file, bool isWriting, unsigned seed)
        : mFile(file), mIsWriting(isWriting), mRandom(seed)
    {}

    // Visits up to 11 records, each with up to 29 values and perhaps a nested block. After a
    // failure the loops stop, since a reader that is out of step would only report follow-up
    // errors.
    void VisitBlock(int depth)
    {
        // Names with blanks, separators, a brace and UTF-8 bytes, which the text form has to keep
        // apart from its own syntax.
        static const char* const kNames[] = {"Version", "Lcl Translation", "a:b", "{",
                                             "x@y,z",   "\xC3\xBC",        ";"};
        for (unsigned i = 0, count = mRandom() % 12; i < count && !testing::Test::HasFailure(); ++i) {
            // The index makes the name unique within its block, so that reading finds exactly this
            // record.
            std::string name = kNames[mRandom() % std::size(kNames)] + std::to_string(i);
            if (mIsWriting) {
                // The comment looks like the start of a record and a string, and the reader must
                // not take it for either.
                mFile.WriteComments("Record: { \"");
                mFile.FieldWriteBegin(name.c_str());
            } else {
                ASSERT_TRUE(mFile.FieldReadBegin(name.c_str())) << name;
            }
            for (unsigned j = 0, values = mRandom() % 30; j < values; ++j)
                VisitValue();
            EXPECT_TRUE(mIsWriting || mFile.FieldReadGetRemain() == 0) << name;
            // About one record in four gets a block. Blocks at depth 6 hold no further ones, which
            // ends the recursion.
            if (mRandom() % 4 == 0 && depth < 6) {
                if (mIsWriting)
                    mFile.FieldWriteBlockBegin();
                else
                    ASSERT_TRUE(mFile.FieldReadBlockBegin()) << name;
                VisitBlock(depth + 1);
                mIsWriting ? mFile.FieldWriteBlockEnd() : mFile.FieldReadBlockEnd();
            }
            mIsWriting ? mFile.FieldWriteEnd() : mFile.FieldReadEnd();
        }
    }

private:
    // Takes the writing and the reading method for one type. T is deduced from both and from the
    // value, so callers cast the value to the exact type.
    template <class T>
    void Visit(void (KNyx::*write)(T), T (KNyx::*read)(), T value)
    {
        if (mIsWriting)
            (mFile.*write)(value);
        else
            EXPECT_EQ((mFile.*read)(), value);
    }

    template <class T>
    void VisitArray(void (KNyx::*write)(int, const T*, int, int), const T* (KNyx::*read)(int&))
    {
        std::vector<T> values(mRandom() % 300);
        // Quarters have an exact binary form: 255 becomes 63.75 as a double. For short the
        // division drops the fraction and gives 63.
        for (T& value : values)
            value = T(mRandom() % 256) / T(4);
        // Default arguments are not available through a member pointer, so the last two are passed
        // here.
        if (mIsWriting)
            return (mFile.*write)(int(values.size()), values.data(), 1, 0);
        int count = 0;
        const T* elements = (mFile.*read)(count);
        EXPECT_EQ(std::vector<T>(elements, elements + count), values);
    }

    void VisitValue()
    {
        // Text and number are drawn before the type is chosen, whether or not it needs them. Both
        // passes do this alike.
        std::string text(mRandom() % 10, 0);
        // Draws from quotes, braces, separators, line ends and single bytes of a UTF-8 character.
        // There is no zero byte among them, so the text can also pass as a C string.
        for (char& character : text)
            character = "ab{}\":;,@*& \n\r\t\xC3\xB6"[mRandom() % 17];
        long long number = (long long)(mRandom()) << 32 | mRandom();
        switch (mRandom() % 16) {
        case 0:
            // Yields 1 to 255, so the zero character does not occur here.
            return Visit(&KNyx::FieldWriteCH, &KNyx::FieldReadCH, char(1 + mRandom() % 255));
        case 1:
            return Visit(&KNyx::FieldWriteB, &KNyx::FieldReadB, mRandom() % 2 == 0);
        case 2:
            return Visit(&KNyx::FieldWriteByte, &KNyx::FieldReadByte, (signed char)(number));
        case 3:
            return Visit(&KNyx::FieldWriteUByte, &KNyx::FieldReadUByte, (unsigned char)(number));
        case 4:
            return Visit(&KNyx::FieldWriteShort, &KNyx::FieldReadShort, short(number));
        case 5:
            return Visit(&KNyx::FieldWriteUShort, &KNyx::FieldReadUShort, (unsigned short)(number));
        case 6:
            return Visit(&KNyx::FieldWriteI, &KNyx::FieldReadI, int(number));
        case 7:
            return Visit(&KNyx::FieldWriteUI, &KNyx::FieldReadUI, (unsigned int)(number));
        case 8:
            return Visit(&KNyx::FieldWriteLL, &KNyx::FieldReadLL, number);
        case 9:
            return Visit(&KNyx::FieldWriteULL, &KNyx::FieldReadULL, (unsigned long long)(number));
        case 10:
            // A multiple of 1/64 has at most six decimal places, as 1/64 = 0.015625, so the text
            // form can be expected to return it unchanged.
            return Visit(&KNyx::FieldWriteF, &KNyx::FieldReadF, float(int(number) / 64) / 64);
        case 11:
            return Visit(&KNyx::FieldWriteD, &KNyx::FieldReadD, double(int(number)) / 64);
        case 12:
            return VisitArray(&KNyx::FieldWriteArrayD, &KNyx::FieldReadArrayD);
        case 13:
            return VisitArray(&KNyx::FieldWriteArrayShort, &KNyx::FieldReadArrayShort);
        case 14:
            if (mIsWriting) {
                // The size is passed along, so an empty text is a valid case too.
                mFile.FieldWriteR(text.data(), int(text.size()));
            } else {
                int size = 0;
                const void* bytes = mFile.FieldReadR(&size);
                EXPECT_EQ(std::string(static_cast<const char*>(bytes), size_t(size)), text);
            }
            return;
        default:
            if (mIsWriting)
                mFile.FieldWriteC(text.c_str());
            else
                EXPECT_STREQ(mFile.FieldReadC(), text.c_str());
        }
    }

    KNyx& mFile;
    const bool mIsWriting;
    // Each draw moves the state on, so a draw made in one pass alone would shift all that follow.
    std::mt19937 mRandom;
};

} // namespace

TEST(FieldFile, ReadsBackRandomRecords)
{
    for (bool isBinary : {false, true}) {
        // Seeds 1 to 7 mix the settings: odd ones compress arrays, and 3 and 6 set the last
        // argument of ProjectCreate.
        for (unsigned seed = 1; seed < 8 && !HasFailure(); ++seed) {
            SCOPED_TRACE(testing::Message() << (isBinary ? "binary" : "text") << ", seed " << seed);
            KNyx file;
            file.Nyx7Support(true);
            file.CompressArrays(seed % 2);
            ASSERT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, isBinary, seed % 3 == 0));
            KRandomRecords(file, true, seed).VisitBlock(0);
            void* bytes = nullptr;
            unsigned long size = 0;
            // Closing this way hands the finished bytes to the caller, who has to free them.
            file.ProjectClose(&bytes, &size);
            ASSERT_EQ(file.GetLastErrorID(), KNyx::eNoError);

            ASSERT_TRUE(file.ProjectOpen(bytes, size, nullptr));
            // A new object with the same seed starts the sequence again from its beginning.
            KRandomRecords(file, false, seed).VisitBlock(0);
            file.ProjectClose();
            // Freed after ProjectClose, so the file no longer has the memory open.
            NyxSdkFree(bytes);
        }
    }
}

TEST(FieldFile, BeginsClosedWithItsSettings)
{
    KNyx file;
    EXPECT_EQ(file.GetFileVersionNumber(), 6100);
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eNoError);
    EXPECT_FALSE(file.IsBinary());
    // A value other than 0 to start with. Without a project there is no memory file, and null is
    // returned.
    unsigned long size = 7;
    EXPECT_EQ(file.GetMemoryFileInfo(size), nullptr);

    file.CompressArrays(true);
    EXPECT_FALSE(file.CompressArrays()) << "files before version 7 have no arrays";
    file.Nyx7Support(true);
    EXPECT_TRUE(file.CompressArrays());
    // The error is set by hand to show that ProjectClear keeps it along with the array setting.
    file.GetError().SetLastErrorID(KNyx::eInvalidData);
    file.ProjectClear();
    EXPECT_TRUE(file.CompressArrays());
    EXPECT_STREQ(file.GetLastErrorString(), "Invalid data");
}

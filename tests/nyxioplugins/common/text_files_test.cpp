/*
 * Checks reading text by lines and writing numbers as text. KLineReader has to split at every kind
 * of line end and stop at a zero byte, KTextWriter has to match printf digit for digit and keep
 * the old file when the disk is full, and ParseNumber has to agree with strtod.
 */
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"
#include "nyxfilesdk/nyxioplugins/common/text_writer.h"
#include "tests/fault_injection.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <fstream>
#include <random>

using namespace nyxsdk_cm_infra;
using namespace std::string_literals;

namespace
{

std::string ContentOf(const std::string& name)
{
    std::string content;
    platform::ReadFile(name.c_str(), content);
    return content;
}

TEST(LineReader, GivesLinesOfAnyLengthAndEnd)
{
    // With 256 KiB less one byte in front, the "\r" is the last byte of the first 256 KiB and the
    // "\n" the first byte after them.
    const std::string block((256 << 10) - 1, 'x'), huge(3 << 20, 'y');
    // "\r\n" counts as one end, and "\n" or "\r" alone as one each, so "\n\n\r\r\n\n\r" gives six
    // empty lines. The suffix s keeps the zero byte in the last text.
    const struct
    {
        std::string text;
        std::vector<std::string> lines;
        bool fails = false;
    } cases[] = {
        {"", {}},
        {"\xEF\xBB\xBF", {}},
        {"\xEF\xBB\xBF"
         "a\nb\r\nc\rd",
         {"a", "b", "c", "d"}},
        {"\n\n\r\r\n\n\r", {"", "", "", "", "", ""}},
        {block + "\r\na\n", {block, "a"}}, // the line's end lies in two blocks
        {"a\n" + huge + "\r" + huge, {"a", huge, huge}},
        {"a\nb\0c\nd\n"s, {"a"}, true},
    };
    const KTemporaryFolder folder;
    for (const auto& [text, lines, fails] : cases) {
        std::ofstream(folder / "a") << text;
        KLineReader reader;
        ASSERT_TRUE(reader.Open((folder / "a").c_str()));
        std::vector<std::string> found;
        for (std::string_view line; reader.Next(line);)
            found.emplace_back(line);
        // Not EXPECT_EQ, which would print lines of megabytes when it fails.
        EXPECT_TRUE(found == lines) << text.substr(0, 20);
        EXPECT_EQ(reader.HasFailed(), fails);
        EXPECT_EQ(size_t(reader.GetLineNumber()), lines.size() + fails);
    }
}

TEST(TextWriter, NumbersGoOutAndComeInAsWithTheCLibrary)
{
    std::vector<double> numbers = {0,         -0.0,      -1e-9,           0.0000005, 0.0000015,
                                   0.9999995, 0.0078125, 9999999.9999996, 1e300,     -INFINITY};
    // Seeded by default, so each run tests the same numbers.
    std::mt19937_64 random;
    for (int i = 0; i < 30'000; ++i) // every second one lies near the middle between two results
        numbers.push_back(i % 2 ? (double(random() % 20'000'000'000'000) + 0.5) / 1e6
                                : std::ldexp(double(int64_t(random())), -int(random() % 60) - 30));
    const KTemporaryFolder folder;
    KTextWriter writer((folder / "a").c_str());
    std::string expected;
    for (double number : numbers) {
        // The random shift gives whole numbers of every length and both signs.
        const int64_t whole = int64_t(random()) >> random() % 64;
        writer << number << ' ' << whole << "\n";
        // The longest text is that of 1e300, with 301 digits before the point and 6 after it.
        char text[400];
        std::snprintf(text, sizeof text, "%f", number);
        expected += text + " "s + std::to_string(whole) + "\n";
        double parsed = 0;
        ASSERT_EQ(ParseNumber(text, parsed), std::strlen(text));
        ASSERT_EQ(parsed, std::strtod(text, nullptr));
    }
    ASSERT_TRUE(writer.Finish());
    EXPECT_TRUE(ContentOf(folder / "a") == expected);
}

TEST(TextWriter, AFullDiskLeavesTheOldFile)
{
    const KTemporaryFolder folder;
    std::ofstream(folder / "a") << "old";
    KTextWriter writer((folder / "a").c_str());
    {
        // The disk is full only within this block. There is room again for "more", yet Finish must
        // still report the earlier failure and leave the old content.
        const KFullDisk disk(1000);
        writer << std::string(1 << 20, 'x');
    }
    writer << "more";
    EXPECT_FALSE(writer.Finish());
    EXPECT_EQ(ContentOf(folder / "a"), "old");
}

} // namespace

/*
 * Checks KTextFile, which hands out a text file line by line without blank lines and comments and
 * takes each line apart from left to right. A getter that succeeds consumes its part of the line,
 * so the order of calls matters in these tests. The object itself converts to the rest of the
 * current line.
 */
#include "nyxfilesdk/fileio/streams/text_file.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <fstream>

using namespace nyxsdk_cm_infra;

class TextFile : public testing::Test
{
protected:
    void Open(const std::string& text)
    {
        // The temporary stream is closed at the end of this statement, so the text is on disk
        // before the next one opens it.
        std::ofstream(mFolder / "a.txt") << text;
        ASSERT_TRUE(mFile.Open((mFolder / "a.txt").c_str(), "r+"));
    }

    KTemporaryFolder mFolder;
    KTextFile mFile{"a", " \t,", "#", false, true};
};

TEST_F(TextFile, PassesBlankLinesAndComments)
{
    EXPECT_TRUE(mFile.Eof() && !mFile.NextLine() && !mFile.Open((mFolder / "missing").c_str(), "r"));
    Open("# head\r\n\r\n  size 12\r\n" + std::string(25000, 'x') + "\nlast\n # end");
    EXPECT_STREQ(mFile, "size 12");
    EXPECT_TRUE(mFile.EmptyLineSkipped());

    KToken tokens[] = {{"NAME", 5}, {"SIZE", 5}, {"", 0}};
    EXPECT_FALSE(KTextFile::InitTokens(tokens));
    EXPECT_EQ(mFile.Check(tokens), 1);
    // Check only looks, whereas Handle consumes the word and counts it. The second call therefore
    // finds "12" and gives -1.
    EXPECT_EQ(mFile.Handle(tokens), 1);
    EXPECT_EQ(mFile.Handle(tokens), -1);
    EXPECT_TRUE(tokens[0].mCount == 0 && tokens[1].mCount == 1);
    int size = 0;
    EXPECT_TRUE(mFile.GetInteger(size) && !mFile.GetInteger(size));
    EXPECT_EQ(size, 12);

    EXPECT_TRUE(mFile.NextLine() && !mFile.EmptyLineSkipped());
    EXPECT_EQ(std::strlen(mFile), 25000u);
    EXPECT_TRUE(mFile.NextLine() && !mFile.NextLine() && mFile.Eof());
    EXPECT_TRUE(mFile.FirstLine() && !mFile.Eof());
    // Static because a lambda without captures can use no local variable otherwise.
    static KString message;
    mFile.SetErrorCallback([](const char* text) { message = text; });
    EXPECT_TRUE(mFile.Error("no %s", "size") && !mFile.Warning("unheard"));
    // FirstLine does not reset the count: six lines were read before it and three more to reach
    // "size 12" again.
    EXPECT_STREQ(message, "a read error (line 9): no size");
    EXPECT_TRUE(mFile.Close() && mFile.Eof() && !mFile.Close());

    // The length is given because the literal would end at its zero. Such a zero cuts the line
    // short, but the next line is still found.
    Open(std::string("damaged\0line\nnext", 17));
    EXPECT_STREQ(mFile, "damaged");
    EXPECT_TRUE(mFile.NextLine());
    EXPECT_STREQ(mFile, "next");
}

TEST_F(TextFile, TakesALineApart)
{
    Open("1.5, 2 inf,3 -INF 4 5 6,7 \"long name\" word!");
    double x = 0, y = 0, z = 0;
    EXPECT_TRUE(mFile.GetDouble(x, 2) && x == 3);
    EXPECT_TRUE(mFile.GetDouble(x) && x == 2);
    EXPECT_FALSE(mFile.GetVector(x, y, z)); // a comma stands between
    // The scale applies to 3, giving -30, but infinity keeps its sign and value. The next line
    // shows the same with 0. The failed GetVector has consumed nothing.
    EXPECT_TRUE(mFile.GetPair(x, y, -10) && x == HUGE_VAL && y == -30);
    EXPECT_TRUE(mFile.GetDouble(x, 0) && x == -HUGE_VAL);
    EXPECT_TRUE(mFile.GetVector(x, y, z, 2) && x == 8 && y == 10 && z == 12);
    EXPECT_TRUE(mFile.GetDouble(x) && !mFile.GetDouble(x) && !mFile.GetPair(x, y));

    char quote = 0, buffer[4] = "";
    EXPECT_TRUE(mFile.GetChar(quote) && quote == '"');
    // The setters return the delimiters that were in force before.
    EXPECT_STREQ(mFile.SetStringDel("\""), " \t,");
    KString text;
    EXPECT_TRUE(mFile.GetString(text) && mFile.GetChar(quote));
    EXPECT_STREQ(text, "long name");
    EXPECT_STREQ(mFile.SetDel(" "), " \t,");
    // With room for no character both calls succeed and consume nothing. Four bytes then take
    // "wor" and the zero, and "d!" stays in the line.
    EXPECT_TRUE(mFile.GetString(buffer, 1) && mFile.GetString(buffer, 0));
    EXPECT_TRUE(mFile.GetString(buffer, sizeof(buffer)));
    EXPECT_STREQ(buffer, "wor");
    EXPECT_STREQ(mFile, "d!");
    EXPECT_TRUE(mFile.GetString(text) && !mFile.GetString(text) && !mFile.PeakChar(quote));
    EXPECT_EQ(mFile.Compare("ABC", "abc"), 0);
}

TEST_F(TextFile, WritesToo)
{
    Open("first\n");
    EXPECT_EQ(mFile.Print(2, "%s\n", "second"), 7);
    EXPECT_TRUE(mFile.FirstLine() && mFile.NextLine());
    EXPECT_STREQ(mFile, "second");
    EXPECT_EQ(mFile.Print(0, "third"), 5);
    EXPECT_FALSE(mFile.NextLine());
    mFile.Close();
    EXPECT_EQ(mFile.Print(0, "x"), -1);
    // The texts make 6 + 7 + 5 = 18 bytes; Print wrote the other 4 without including them in its
    // result.
    EXPECT_EQ(std::filesystem::file_size(mFolder / "a.txt"), 22u);
}

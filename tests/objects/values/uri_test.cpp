/*
 * Checks how file names become URIs and back, how several references share one object, and how
 * dates are read and written. References are separated by a bar, and text given to the constructor
 * is brought into one form with forward slashes. Dates must survive a failed read unchanged.
 */
#include "nyxfilesdk/objects/values/uri.h"

#include "nyxfilesdk/objects/values/date_time.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(Uri, HoldsFileNamesInOneForm)
{
    const struct
    {
        const char* given;
        const char* held;
        const char* fileName;
    } cases[] = {
        {"C:\\dir\\a.png", "file:///C:/dir/a.png", "C:\\dir\\a.png"},
        {"\\\\server\\share\\a.png", "file://server/share/a.png", "\\\\server\\share\\a.png"},
        {"maps\\a.png", "maps/a.png", "maps\\a.png"},
        {"/shots/a.png", "file:///shots/a.png", "/shots/a.png"},
        {"File:///shots/a b.png", "File:///shots/a b.png", "/shots/a b.png"},
        {"http://host\\a/b", "http://host/a/b", "http://host/a/b"},
    };
    for (const auto& c : cases) {
        nyxURI uri = c.given;
        EXPECT_STREQ(uri.GetURI(0), c.held);
        EXPECT_STREQ(uri.ConvertToFileName(), c.fileName);
    }
}

TEST(Uri, HoldsSeveralReferences)
{
    // The empty part between the two bars is not counted.
    nyxURI uri("a.png||C:\\b.png");
    EXPECT_EQ(uri.GetNumberOfURIs(), 2u);
    EXPECT_STREQ(uri.ConvertToFileName(), "a.png|C:\\b.png");
    EXPECT_TRUE(uri == nyxURI("A.PNG|c:/B.png"));
    EXPECT_FALSE(uri == nyxURI("a.png"));
    // AddURI turns backslashes into slashes, while SetURI stores the text as given.
    EXPECT_TRUE(uri.AddURI("x\\y"));
    EXPECT_STREQ(uri.GetURI(2), "x/y");
    EXPECT_TRUE(uri.SetURI("x\\y", 0));
    EXPECT_STREQ(uri.GetURI(0), "x\\y");
    EXPECT_FALSE(uri.SetURI("x", 3));
    EXPECT_EQ(uri.Scheme(1), eUriSchemeFile);
    EXPECT_EQ(nyxURI::Scheme("Http://x"), eUriSchemeHttp);
    EXPECT_EQ(nyxURI::Scheme("ftp://x"), eUriSchemeOther);
    // The static call looks at the raw text, so a drive letter is no scheme; the held form of such
    // a path above has the file scheme.
    EXPECT_EQ(nyxURI::Scheme("C:\\a"), eUriSchemeNone);
}

TEST(DateTime, ReadsWhatItWrites)
{
    nyxDateTime date;
    EXPECT_STREQ(date.toString(), "");
    // A day of 31 is accepted for February, while day 32 and hour 24 below are refused.
    EXPECT_TRUE(date.fromString("31/2/2009 3:04:05.006"));
    EXPECT_STREQ(date.toString(), "31/02/2009 03:04:05.006");
    for (const char* text : {"32/01/2009 00:00:00.000", "01/01/2009", "", "01/01/2009 24:00:00.000"})
        EXPECT_FALSE(date.fromString(text)) << text;
    EXPECT_FALSE(date.fromString(nullptr));
    EXPECT_STREQ(date.toString(), "31/02/2009 03:04:05.006");
    EXPECT_TRUE(nyxDateTime::currentDateTimeGMT().isValid());
}

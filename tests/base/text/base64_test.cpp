/*
 * Encodes known bytes and decodes them again, then probes the limits of both directions. Both
 * calls return the number of characters or bytes written, or -1 when they refuse. The decoding
 * side sizes its buffer for the longest possible result and cuts it to the returned length.
 */
#include "nyxfilesdk/base/text/base64.h"

#include <gtest/gtest.h>

#include <climits>
#include <vector>

using namespace nyxsdk_cm_infra;

TEST(Base64, GoesBothWays)
{
    // The lengths 0 to 6 cover both kinds of padding; the last bytes split into 62, 62, 63, 63,
    // which gives the two signs of the alphabet.
    const std::pair<std::string_view, const char*> cases[] = {{"", ""},
                                                              {"f", "Zg=="},
                                                              {"fo", "Zm8="},
                                                              {"foo", "Zm9v"},
                                                              {"foob", "Zm9vYg=="},
                                                              {"fooba", "Zm9vYmE="},
                                                              {"foobar", "Zm9vYmFy"},
                                                              {"\xFB\xEF\xFF", "++//"}};
    for (auto [bytes, encoded] : cases) {
        KString text = "old";
        EXPECT_EQ(KNyxBase64Encoder().Encode(bytes.data(), int(bytes.size()), text), int(strlen(encoded)));
        EXPECT_STREQ(text, encoded);
        std::string decoded(text.GetLen() * 3 / 4, '?');
        decoded.resize(size_t(KNyxBase64Decoder().Decode(text, decoded.data(), int(decoded.size()))));
        EXPECT_EQ(decoded, bytes);
    }

    // 1000 bytes make 334 groups of four characters, which can hold up to 1002 bytes.
    std::vector<unsigned char> all(1000), back(1002);
    for (size_t i = 0; i < all.size(); ++i)
        all[i] = (unsigned char)(i * 7);
    KString text;
    KNyxBase64Encoder().Encode(all.data(), 1000, text);
    ASSERT_EQ(KNyxBase64Decoder().Decode(text.Buffer(), int(text.GetLen()), back.data(), 1002), 1000);
    back.resize(1000);
    EXPECT_EQ(back, all);
}

TEST(Base64, RefusesWhatDoesNotFit)
{
    char room[8];
    KNyxBase64Encoder encoder;
    // The room demanded grows with the input: one byte passes with 4 and three need 6, though both
    // give four characters.
    EXPECT_EQ(encoder.Encode("abc", 1, room, 4), 4);
    EXPECT_EQ(encoder.Encode("abc", 2, room, 4), -1);
    EXPECT_EQ(encoder.Encode("abc", 3, room, 5), -1);
    EXPECT_EQ(encoder.Encode("abc", 3, room, 6), 4);
    EXPECT_EQ(encoder.Encode("abc", INT_MAX, room, 8), -1);
    EXPECT_EQ(encoder.Encode("abc", -1, room, 8), 0);
    EXPECT_EQ(encoder.Encode(nullptr, 0, room, 8), 0);
    EXPECT_EQ(encoder.Encode(nullptr, 1, room, 8), -1);

    // Padding ends the reading, so the question marks after "QU==" do not matter; elsewhere a sign
    // outside the alphabet refuses the text.
    const std::pair<const char*, int> cases[] = {
        {"", 0},     {"QUI", -1},  {"QUJD", 3},     {"QUI=", 2},     {"QU==", 1},      {"Q===", 0},
        {"====", 0}, {"QU*D", -1}, {"Q\xC3==", -1}, {"QU==????", 1}, {"QU-DQUJD", -1}, {"QUJDQUJD", 6}};
    for (auto [text, size] : cases)
        EXPECT_EQ(KNyxBase64Decoder().Decode(text, room, 6), size) << text;
    EXPECT_EQ(KNyxBase64Decoder().Decode("QUJD", room, 2), -1);
}

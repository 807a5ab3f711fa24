/*
 * Checks each form in both directions and that the decoder refuses text which the encoder wouldn't
 * produce.
 */
#include "base/base64.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

TEST(Base64, DecodesWhatItEncodes) {
    struct Case {
        Bytes bytes;
        Base64 form;
        std::string_view text;
    };
    // One, two and six bytes need two, one and no "=". The bytes FB FF start with the values 62
    // and 63, where the two alphabets differ.
    const Case cases[] = {
        {{}, Base64::Standard, ""},
        {{'f'}, Base64::Standard, "Zg=="},
        {{'f', 'o'}, Base64::Standard, "Zm8="},
        {{'f', 'o', 'o', 'b', 'a', 'r'}, Base64::Standard, "Zm9vYmFy"},
        {{0xFB, 0xFF}, Base64::Standard, "+/8="},
        {{0xFB, 0xFF}, Base64::StandardUnpadded, "+/8"},
        {{0xFB, 0xFF}, Base64::Url, "-_8="},
        {{0xFB, 0xFF}, Base64::UrlUnpadded, "-_8"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(to_base64(c.bytes, c.form), c.text);
        EXPECT_EQ(from_base64(c.text, c.form), c.bytes) << c.text;
    }
}

TEST(Base64, RejectsNonCanonicalEncodings) {
    // "Zh==" and "Zm9=" have unused bits that aren't zero; "-_8=" is from the other alphabet.
    for (std::string_view text :
         {"Zg", "Zg=", "Zg===", "Z===", "Zh==", "Zm9=", "Z g=", "Zg==\n", "-_8=", "=Zg=", "===="}) {
        EXPECT_FALSE(from_base64(text)) << text;
    }
    EXPECT_FALSE(from_base64("Zg==", Base64::StandardUnpadded));
    EXPECT_FALSE(from_base64("Z", Base64::StandardUnpadded));
    // Four characters pass the length checks, so the error comes from the symbol.
    EXPECT_EQ(from_base64("Zm9*").error(), "invalid symbol at offset 3");
}

}  // namespace
}  // namespace quillomar::base

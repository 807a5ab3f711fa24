#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <nlohmann/json.hpp>

#include "base/hex.h"

/// Reading the files of tests/data: lists of named cases whose byte strings are written in hexadecimal.
namespace quillomar::testing {

using Json = nlohmann::json;

inline Json load_vectors(const std::string& file) {
    std::ifstream stream(std::string(TEST_DATA_DIR) + "/" + file);
    EXPECT_TRUE(stream.good()) << file;
    return Json::parse(stream);
}

/// Bytes given as hexadecimal text, or as a length with the rule `(7 * i + 3) mod 256` for byte i.
inline Bytes vector_bytes(const Json& value) {
    if (value.is_string()) return base::from_hex(value.get<std::string>()).value();
    EXPECT_EQ(value.at("byte i"), "(7 * i + 3) mod 256");
    Bytes bytes(value.at("length").get<std::size_t>());
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<std::uint8_t>(7 * i + 3);
    return bytes;
}

}  // namespace quillomar::testing

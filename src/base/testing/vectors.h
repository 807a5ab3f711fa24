#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <nlohmann/json.hpp>

#include "base/hex.h"

/// Functions that read the files in tests/data: lists of named cases whose byte strings are hexadecimal.
namespace quillomar::testing {

using Json = nlohmann::json;

inline Json load_vectors(const std::string& file) {
    std::ifstream stream("tests/data/" + std::string(file));
    EXPECT_TRUE(stream.good()) << file;
    return Json::parse(stream);
}

/// Returns bytes from a hexadecimal string, or from their length together with a string to repeat, or with a
/// rule for byte i such as `(7 * i + 3) mod 256`.
inline Bytes vector_bytes(const Json& value) {
    if (value.is_string()) {
        std::string hex = value.get<std::string>();
        return base::from_hex(hex.starts_with("hex:") ? hex.substr(4) : hex).value();
    }
    Bytes bytes(value.at("length").get<std::size_t>());
    if (value.contains("repeat")) {
        std::string text = value.at("repeat").get<std::string>();
        for (std::size_t i = 0; i < bytes.size(); ++i)
            bytes[i] = static_cast<std::uint8_t>(text[i % text.size()]);
        return bytes;
    }
    std::size_t factor = 0, shift = 0;
    std::string rule = value.at("byte i").get<std::string>();
    EXPECT_EQ(std::sscanf(rule.c_str(), "(%zu * i + %zu) mod 256", &factor, &shift), 2) << rule;
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<std::uint8_t>(factor * i + shift);
    return bytes;
}

}  // namespace quillomar::testing

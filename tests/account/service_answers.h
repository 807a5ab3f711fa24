#pragma once

#include "base/json_record.h"
#include "base/testing/http_server.h"

/// Helpers for the account service's answers.
namespace quillomar::testing::account {

using Answer = HttpServer::Answer;
/// An answer, or an error answer that ends the request.
using Result = std::expected<Answer, Answer>;
/// A record whose values are all strings.
using Texts = std::map<std::string, std::string>;

template <typename Record>
struct List {
    std::vector<Record> items;
    JSON_RECORD(List, items)
};

template <typename Record>
Answer success(const Record& record, int status = 200) {
    return {.status = status, .body = base::write_json(record)};
}
inline Answer refusal(int status, const std::string& code) { return success(Texts{{"error", code}}, status); }

}  // namespace quillomar::testing::account

#pragma once

#include "base/json_record.h"
#include "base/testing/http_server.h"

/// What the account service's answers are made of.
namespace quillomar::testing::account {

using Answer = HttpServer::Answer;
/// An answer, or the refusal that ended the work on it.
using Result = std::expected<Answer, Answer>;
/// A record whose values are all texts.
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

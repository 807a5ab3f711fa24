#include "pop/admission/trust_reader.h"

#include "pop/admission/admission_outcome.h"
#include "pop/admission/testing/trust_reader_service.h"

namespace quillomar::pop {
namespace {

using testing::HttpServer;
using testing::KeyHolder;

class TrustReaderTest : public ::testing::Test {
 protected:
    TrustReaderTest() { service_.configure(environment_); }

    /// Returns the error in the settings, or an empty string.
    static std::string fault(bool required = false) {
        const auto settings = read_trust_reader_settings(required);
        return settings ? "" : settings.error();
    }
    /// Returns how the relay interprets this answer: as a trust status, and as an outcome.
    std::pair<std::string, std::string> read(const std::optional<HttpServer::Answer>& answer) {
        service_.misbehave(answer);
        const auto settings = read_trust_reader_settings(true).value().value();
        TrustReader reader(settings);
        const auto status = reader.trust_status(host_.key);
        const auto outcome = request_admission_outcome(reader, settings.outcome_keys, {"host", "SG", {1}});
        return {status ? status->account_id : status.error().text(), outcome.reason};
    }

    const KeyHolder host_{2};
    testing::TrustReaderService service_{KeyHolder(1)};
    testing::ScopedEnvironment environment_;
};

TEST_F(TrustReaderTest, AcceptsOnlyValidReplies) {
    using Answers = std::pair<std::string, std::string>;
    EXPECT_EQ(read({}), Answers("10000001", "admitted"));
    const auto raw = [](const std::string& text) { return HttpServer::Answer{.raw = text}; };
    struct Case {
        HttpServer::Answer answer;
        Answers read;
    };
    const std::string type = "Content-Type: application/json\r\n";
    for (const Case& c : std::vector<Case>{
             {{.status = 503}, {"http status 503", "response_malformed"}},
             {{.body = "{}"}, {"json", "response_malformed"}},
             {{.body = "{}", .headers = ""}, {"body", "response_malformed"}},
             {{.body = std::string(65537, ' ')}, {"body", "transport:body"}},
             {{.headers = type + type}, {"body", "transport:body"}},
             {raw("HTTP/1.0 200 OK\r\nContent-Length: 2\r\n" + type + "\r\n{}"), {"body", "transport:body"}},
             {raw("HTTP/1.1 200 OK\r\n" + type + "\r\n{}"), {"body", "transport:body"}},
             {raw("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n" + type + "\r\n2\r\n{}\r\n0\r\n\r\n"),
              {"body", "transport:body"}},
         }) {
        EXPECT_EQ(read(c.answer), c.read) << c.answer.raw << c.answer.status << c.answer.headers;
    }
}

TEST_F(TrustReaderTest, FailsForASlowOrUntrustedReader) {
    environment_.set("QUILLOMAR_POP_TRUST_READER_TIMEOUT_MS", "+500");
    EXPECT_EQ(read(HttpServer::Answer{.never = true}).second, "transport:timeout");
    const testing::TrustReaderService impostor{KeyHolder(1)};
    testing::ScopedEnvironment changed;
    impostor.configure(changed);
    service_.configure(environment_);  // except for its authority
    changed.set("QUILLOMAR_POP_TRUST_READER_CA", std::getenv("QUILLOMAR_POP_TRUST_READER_CLIENT_CERT"));
    environment_.set("QUILLOMAR_POP_TRUST_READER_TIMEOUT_MS", "4000");
    EXPECT_EQ(read({}).first, "tls");
}

TEST_F(TrustReaderTest, PartialConfigurationPreventsTheStart) {
    struct Case {
        const char* variable;
        std::optional<std::string> value;
        const char* fault;
    };
    const std::string key = KeyHolder(1).hex();
    const char *url = "QUILLOMAR_POP_TRUST_READER_URL", *timeout = "QUILLOMAR_POP_TRUST_READER_TIMEOUT_MS",
               *keys = "QUILLOMAR_POP_ADMISSION_OUTCOME_PUBKEYS";
    const char* unusable = "failed to build the V4 trust-reader mTLS client (check URL / cert paths)";
    for (const Case& c : std::vector<Case>{
             {url, std::nullopt,
              "V4 trust-reader config is partial: set ALL of QUILLOMAR_POP_TRUST_READER_URL/"
              "QUILLOMAR_POP_TRUST_READER_CLIENT_CERT/QUILLOMAR_POP_TRUST_READER_CLIENT_KEY/"
              "QUILLOMAR_POP_TRUST_READER_CA, or none"},
             {url, "http://reader.example", unusable},
             {url, "https://name@reader.example", unusable},
             {url, "https://reader.example/?a", unusable},
             {url, "https://reader.example:8443/base/", ""},
             {"QUILLOMAR_POP_TRUST_READER_CLIENT_KEY", std::getenv("QUILLOMAR_POP_TRUST_READER_CA"),
              unusable},
             {timeout, "", "QUILLOMAR_POP_TRUST_READER_TIMEOUT_MS must be a positive integer (ms)"},
             {timeout, "0", "QUILLOMAR_POP_TRUST_READER_TIMEOUT_MS must be non-zero"},
             {keys, " ," + key, ""},
             {keys, " ," + key.substr(1), "admission outcome pubkey #1 is not hex"},
             {keys, key.substr(2), "admission outcome pubkey #0 must be 32 bytes, got 31"},
             {keys, std::string(64, '0'), "admission outcome pubkey #0 is not a valid key"},
         }) {
        testing::ScopedEnvironment changed;
        changed.set(c.variable, c.value);
        EXPECT_EQ(fault(), c.fault) << c.variable << "=" << c.value.value_or("(unset)");
    }
}

}  // namespace
}  // namespace quillomar::pop

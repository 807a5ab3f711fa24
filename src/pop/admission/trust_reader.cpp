/*
 * Fetches an account's status from the trust reader and posts CBOR questions to it over HTTP. Both
 * kinds of request go through send, which sets the headers, timeout and size limit, and turns
 * transport failures and badly framed answers into a TrustReaderError. trust_status also checks
 * the HTTP status, type and JSON, while post_cbor leaves these to its caller.
 */
#include "pop/admission/trust_reader.h"

#include <fmt/format.h>

#include <utility>

#include "base/hex.h"
#include "base/strings.h"

namespace quillomar::pop {
namespace {

using Kind = TrustReaderError::Kind;

constexpr std::size_t kMaxBodySize = 65536;

// A stopped request is reported as a timeout, so callers can't tell the two apart by kind. Answers
// that are too long or broken off leave the switch and count as body errors.
Kind kind_of(base::HttpError::Kind kind) {
    using enum base::HttpError::Kind;
    switch (kind) {
        case Refused: return Kind::Config;
        case Lookup: return Kind::Dns;
        case Connect: return Kind::Connect;
        case Tls: return Kind::Tls;
        case Timeout:
        case Stopped: return Kind::Timeout;
        case ReplyTooLong:
        case Broken: break;
    }
    return Kind::Body;
}

// The views point into the reply's headers and are valid only as long as the reply is.
std::vector<std::string_view> values_of(const base::HttpReply& reply, std::string_view name) {
    std::vector<std::string_view> values;
    for (const base::HttpHeader& header : reply.headers) {
        if (base::equals_any_ignoring_case(header.name, {name})) values.push_back(header.value);
    }
    return values;
}

/// Returns true if the answer has exactly one length header and one type, so no proxy can have combined
/// several answers.
bool well_framed(const base::HttpReply& reply) {
    // A missing Content-Type passes here, since only trust_status needs one. Chunked answers and
    // HTTP/1.0 are refused.
    return !reply.http_1_0 && reply.status >= 100 && reply.status <= 599 &&
           values_of(reply, "Content-Length").size() == 1 && values_of(reply, "Content-Type").size() <= 1 &&
           values_of(reply, "Transfer-Encoding").empty();
}

bool is_json(const base::HttpReply& reply) {
    const auto types = values_of(reply, "Content-Type");
    // Parameters are cut off, so "application/json; charset=utf-8" is accepted. The comparison is
    // case-sensitive.
    return !types.empty() &&
           base::trim(types.front().substr(0, types.front().find(';'))) == "application/json";
}

}  // namespace

std::string_view TrustReaderError::name() const {
    switch (kind) {
        case Kind::Config: return "config";
        case Kind::Dns: return "dns";
        case Kind::Connect: return "connect";
        case Kind::Tls: return "tls";
        case Kind::Timeout: return "timeout";
        case Kind::Http: return "http";
        case Kind::Body: return "body";
        case Kind::Json: return "json";
    }
    std::unreachable();
}

std::string TrustReaderError::text() const {
    // The status field has a meaning only for this kind.
    return kind == Kind::Http ? fmt::format("http status {}", status) : std::string(name());
}

TrustReader::TrustReader(const TrustReaderSettings& settings)
    : url_(settings.url), timeout_(settings.timeout), http_(settings.tls) {}

std::expected<RawTrustStatus, TrustReaderError> TrustReader::trust_status(
    const crypto::Ed25519PublicKey& host_key, const std::stop_token& stop) {
    const crypto::Hash digest = crypto::default_suite().transcript_hash(host_key);
    TRY(const base::HttpReply reply,
        send({.url = fmt::format("{}/internal/v1/hosts/{}/trust-status", url_, base::to_hex(digest))}, stop));
    // Comes before the type check, so an HTML error page with status 404 is reported as "http
    // status 404" and not as a body error.
    if (!reply.ok()) return fail(TrustReaderError{Kind::Http, reply.status});
    if (!is_json(reply)) return fail(TrustReaderError{Kind::Body});
    auto status = base::read_json<RawTrustStatus>(reply.body);
    if (!status) return fail(TrustReaderError{Kind::Json});
    return *std::move(status);
}

std::expected<base::HttpReply, TrustReaderError> TrustReader::post_cbor(std::string_view path, ByteView body,
                                                                        const std::stop_token& stop) {
    return send({.method = "POST",
                 .url = fmt::format("{}{}", url_, path),
                 .body = std::string(text_of(body)),
                 .content_type = "application/cbor"},
                stop);
}

std::expected<base::HttpReply, TrustReaderError> TrustReader::send(base::HttpRequest request,
                                                                   const std::stop_token& stop) {
    // Replaces any headers that the caller has set. The content type isn't affected, as it has its
    // own field.
    request.headers = {{"Accept", "application/json"}, {"Connection", "close"}};
    request.timeout = timeout_;
    request.reply_limit = kMaxBodySize;
    auto reply = http_.send(request, stop);
    if (!reply) return fail(TrustReaderError{kind_of(reply.error().kind)});
    if (!well_framed(*reply)) return fail(TrustReaderError{Kind::Body});
    return *std::move(reply);
}

}  // namespace quillomar::pop

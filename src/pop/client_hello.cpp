#include "pop/client_hello.h"

namespace quillomar::pop {
namespace {

constexpr std::string_view kTagV2 = "ZQ-CH-v2";
constexpr std::size_t kLenV2 = 136;

}  // namespace

std::optional<protocol::CandidateNonce> client_hello_nonce(ByteView payload) {
    if (const auto hello = protocol::parse_client_hello_v3(payload)) return hello->candidate_nonce;
    if (payload.size() != kLenV2 || !text_of(payload).starts_with(kTagV2)) return std::nullopt;
    return base::ByteReader(payload.subspan(kTagV2.size())).array<32>();
}

}  // namespace quillomar::pop

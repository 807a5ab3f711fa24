#include "protocol/relay/home_status.h"

namespace quillomar::protocol {
namespace {

constexpr std::string_view kTag = "ZQ-FED-HOME-STATUS-v1";
constexpr std::size_t kMaxLen = 291;
constexpr std::size_t kMaxRegionLen = 16;

bool within(const std::string& text, std::size_t max) { return !text.empty() && text.size() <= max; }

void write_home_status_body(RelayWriter& out, const HomeStatusRecord& record) {
    out.long_text(record.host_id).u64(record.cid).u64(record.generation).long_text(record.region);
    out.u8(record.federated)
        .u8(record.ready)
        .u64(record.epoch)
        .u64(record.seq)
        .u64(record.issued_at)
        .u32(record.ttl);
}

std::string read_text(ByteCursor& in, std::size_t max, std::string_view error) {
    std::string text = in.read_bounded_string(max, error);
    if (text.empty()) in.refuse(error);
    return text;
}

bool read_flag(ByteCursor& in, std::string_view error) {
    std::uint8_t flag = in.u8(error);
    if (flag > 1) in.refuse(error);
    return flag == 1;
}

}  // namespace

Bytes home_status_preimage(const HomeStatusRecord& record) {
    RelayWriter out("ZQ-FED-HOME-STATUS-signed-v1");
    write_home_status_body(out, record);
    return out.take();
}

std::expected<Bytes, std::string> encode_home_status(const HomeStatusRecord& record) {
    RelayWriter out(kTag);
    if (!within(record.host_id, kMaxHostIdLen)) out.refuse("home-status host_id length");
    if (!within(record.region, kMaxRegionLen)) out.refuse("home-status region length");
    write_home_status_body(out, record);
    return out.bytes(record.signature).finish();
}

std::expected<HomeStatusRecord, RelayDecodeError> decode_home_status(ByteView frame) {
    if (frame.size() > kMaxLen) return fail(RelayDecodeError{"home-status oversized"});
    ByteCursor in(frame);
    HomeStatusRecord record;
    in.tag(kTag, "bad home-status tag", "missing home-status tag");
    record.host_id = read_text(in, kMaxHostIdLen, "home-status host_id");
    record.cid = in.u64("home-status cid");
    record.generation = in.u64("home-status generation");
    record.region = read_text(in, kMaxRegionLen, "home-status region");
    record.federated = read_flag(in, "home-status federated");
    record.ready = read_flag(in, "home-status ready");
    record.epoch = in.u64("home-status epoch");
    record.seq = in.u64("home-status seq");
    record.issued_at = in.u64("home-status issued_at");
    record.ttl = in.u32("home-status ttl");
    record.signature = in.array<64>("home-status signature");
    return in.finish<RelayDecodeError>(std::move(record), "trailing home-status bytes");
}

}  // namespace quillomar::protocol

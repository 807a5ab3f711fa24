/*
 * Encodes and decodes keepalives and address echoes, and builds the data that their signatures
 * cover. Versions 2 and 3 of the keepalive share the fields up to the host id; version 3 puts an
 * optional LAN address before the signature. The messages store texts after a length byte, the
 * preimages after a 32-bit length, so a preimage is not just the message without its signature.
 * Decoding doesn't verify the signature; the caller does that with the matching preimage.
 */
#include "protocol/relay/relay_keepalive.h"

namespace quillomar::protocol {
namespace {

constexpr std::string_view kTagV2 = "ZQRELAY-KEEPALIVE-v2";
constexpr std::string_view kTagV3 = "ZQRELAY-KEEPALIVE-v3";
constexpr std::string_view kEchoTag = "ZQRELAY-OBSERVEDADDR-ECHO-v1";

// Reads the fields in the order in which encode_keepalive_v3() writes them. Errors stay in the
// cursor until read_signature() calls finish().
RelayKeepalive read_up_to_host_id(ByteCursor& in) {
    RelayKeepalive keepalive;
    keepalive.connection_id = in.u64("short keepalive cid");
    keepalive.timestamp_us = in.u64("short keepalive timestamp");
    keepalive.region = in.short_text("keepalive region");
    keepalive.live_addr = decode_socket_addr(in);
    keepalive.host_id = in.short_text("keepalive host_id");
    return keepalive;
}

std::expected<RelayKeepalive, RelayDecodeError> read_signature(ByteCursor& in, RelayKeepalive keepalive) {
    keepalive.signature = in.array<64>("short keepalive signature");
    return in.finish<RelayDecodeError>(std::move(keepalive), "keepalive trailing bytes");
}

// With the region "eu", the length and text take 4 + 2 = 6 bytes here, but 1 + 2 = 3 in the
// message. Changing the layout would invalidate the signatures of peers that still use the old
// one.
void write_preimage(RelayWriter& out, const RelayKeepalive& keepalive) {
    out.u64(keepalive.connection_id).u64(keepalive.timestamp_us).long_text(keepalive.region);
    out.address(keepalive.live_addr).long_text(keepalive.host_id);
}

}  // namespace

// A text longer than 255 bytes makes finish() return an error. With the region "eu", an IPv4
// address, a host id of 64 characters and no LAN address, the message has 20 + 16 + 3 + 7 + 65 + 1
// + 64 = 176 bytes.
std::expected<Bytes, std::string> encode_keepalive_v3(const RelayKeepalive& keepalive) {
    RelayWriter out(kTagV3);
    out.u64(keepalive.connection_id)
        .u64(keepalive.timestamp_us)
        .short_text("keepalive region", keepalive.region);
    out.address(keepalive.live_addr).short_text("keepalive host_id", keepalive.host_id);
    return out.optional_address(keepalive.lan_addr).bytes(keepalive.signature).finish();
}

std::expected<RelayKeepalive, RelayDecodeError> decode_keepalive_v2(ByteView payload) {
    ByteCursor in(payload);
    in.tag(kTagV2, "bad keepalive v2 tag");
    // The argument is evaluated before the call, so the signature is read after the host id.
    return read_signature(in, read_up_to_host_id(in));
}

std::expected<RelayKeepalive, RelayDecodeError> decode_keepalive_v3(ByteView payload) {
    ByteCursor in(payload);
    in.tag(kTagV3, "bad keepalive v3 tag");
    RelayKeepalive keepalive = read_up_to_host_id(in);
    keepalive.lan_addr = decode_optional_socket_addr(in);
    return read_signature(in, std::move(keepalive));
}

Bytes live_addr_preimage_v2(const RelayKeepalive& keepalive) {
    RelayWriter out("ZQRELAY-LIVEADDR-v2");
    write_preimage(out, keepalive);
    return out.take();
}

Bytes live_addr_preimage_v3(const RelayKeepalive& keepalive) {
    RelayWriter out("ZQRELAY-LIVEADDR-v3");
    write_preimage(out, keepalive);
    // The flag byte is covered even without a LAN address, so adding or removing the address
    // changes the signed data.
    return out.optional_address(keepalive.lan_addr).take();
}

std::expected<Bytes, std::string> encode_observed_addr_echo(const ObservedAddrEcho& echo) {
    RelayWriter out(kEchoTag);
    out.address(echo.observed_addr).u64(echo.connection_id).short_text("echo region", echo.region);
    return out.u64(echo.nonce).u64(echo.timestamp_us).bytes(echo.signature).finish();
}

std::expected<ObservedAddrEcho, RelayDecodeError> parse_observed_addr_echo(ByteView payload) {
    ByteCursor in(payload);
    ObservedAddrEcho echo;
    in.tag(kEchoTag, "bad pop echo tag");
    echo.observed_addr = decode_socket_addr(in);
    echo.connection_id = in.u64("short echo cid");
    echo.region = in.short_text("echo region");
    echo.nonce = in.u64("short echo nonce");
    echo.timestamp_us = in.u64("short echo timestamp");
    echo.signature = in.array<64>("short echo signature");
    return in.finish<RelayDecodeError>(std::move(echo), "echo trailing bytes");
}

// Starts with the same tag as the message, unlike the keepalive preimages, which have tags of
// their own. Nothing written here can fail, so take() is enough.
Bytes observed_addr_echo_preimage_v1(const ObservedAddrEcho& echo) {
    RelayWriter out(kEchoTag);
    out.address(echo.observed_addr).u64(echo.connection_id).long_text(echo.region);
    return out.u64(echo.nonce).u64(echo.timestamp_us).take();
}

}  // namespace quillomar::protocol

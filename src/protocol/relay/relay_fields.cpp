/*
 * Implements the writer and reader on which the relay messages are built. Both keep the first
 * error and let the caller go on: RelayWriter holds it until finish(), and ByteCursor drops the
 * rest of its input, so that later reads yield empty values. The address functions work on top of
 * them and come in a compact form and a full form, which adds scope and flow information for IPv6.
 */
#include "protocol/relay/relay_fields.h"

#include "base/utf8.h"

namespace quillomar::protocol {
namespace {

using base::IpAddress;
using base::SocketAddress;

// The error texts for one address form. They are given by position, so their order here matters to
// both callers of read_address().
struct AddressErrors {
    std::string_view family, v4_ip, v4_port, v6_ip, v6_port, bad_family;
};

SocketAddress read_address(ByteCursor& cursor, const AddressErrors& errors) {
    std::uint8_t family = cursor.u8(errors.family);
    SocketAddress address;
    if (family == 4) {
        address.ip = IpAddress::v4(cursor.array<4>(errors.v4_ip));
        address.port = cursor.u16(errors.v4_port);
    } else if (family == 6) {
        address.ip = IpAddress::v6(cursor.array<16>(errors.v6_ip));
        address.port = cursor.u16(errors.v6_port);
    } else {
        // A missing family byte is read as 0 and gets here too, but refuse() keeps the earlier
        // error.
        cursor.refuse(errors.bad_family);
    }
    return address;
}

std::string join(std::string_view before, std::string_view name, std::string_view after = {}) {
    return std::string(before).append(name).append(after);
}

}  // namespace

// Takes 1 + 4 + 2 = 7 bytes for IPv4 and 1 + 16 + 2 = 19 for IPv6. The scope is not written, so it
// is lost in this form.
void encode_socket_addr(Bytes& out, const SocketAddress& address) {
    base::ByteWriter(out).u8(address.ip.is_v4() ? 4 : 6).bytes(address.ip.octets()).u16(address.port);
}

// Expects at most UINT32_MAX bytes, the most that the length field can express.
RelayWriter& RelayWriter::long_bytes(ByteView bytes) {
    writer_.u32(static_cast<std::uint32_t>(bytes.size())).bytes(bytes);
    return *this;
}

RelayWriter& RelayWriter::short_text(std::string_view name, std::string_view text) {
    // A text of 255 bytes still fits. A longer one writes nothing, and only finish() reports it;
    // take() would return the message without this field.
    if (text.size() > UINT8_MAX) return refuse(join(name, " too long"));
    writer_.u8(static_cast<std::uint8_t>(text.size())).text(text);
    return *this;
}

RelayWriter& RelayWriter::address(const SocketAddress& address) {
    // writer_ appends to out_ as well, so the address lands right after the fields written before
    // it.
    encode_socket_addr(out_, address);
    return *this;
}

RelayWriter& RelayWriter::optional_address(const std::optional<SocketAddress>& optional) {
    return optional ? u8(1).address(*optional) : u8(0);
}

RelayWriter& RelayWriter::full_address(const SocketAddress& full) {
    address(full);
    return full.ip.is_v6() ? u32(full.scope).u32(0) : *this;
}

RelayWriter& RelayWriter::refuse(std::string_view error) {
    if (error_.empty()) error_ = error;
    return *this;
}

// Moves the message or the error out, so the writer can't be used again afterwards.
std::expected<Bytes, std::string> RelayWriter::finish() {
    if (!error_.empty()) return fail(std::move(error_));
    return std::move(out_);
}

void ByteCursor::tag(std::string_view tag, std::string_view bad, std::string_view too_short) {
    if (in_.remaining() < tag.size()) {
        refuse(too_short.empty() ? bad : too_short);
    } else if (text_of(in_.take(tag.size())) != tag) {
        refuse(bad);
    }
}

// The result points into the message, which must outlive it.
ByteView ByteCursor::take(std::size_t count, std::string_view error) {
    return need(count, error) ? in_.take(count) : ByteView();
}

std::string ByteCursor::short_text(std::string_view name) {
    // Checked before u8(), which would otherwise report its default error instead of the name of
    // the field.
    if (!failed() && remaining() == 0) refuse(join("missing ", name, " len"));
    std::size_t length = u8();
    if (!failed() && remaining() < length) refuse(join("short ", name));
    return text(take(length), name);
}

std::string ByteCursor::long_text(std::string_view name) { return text(long_bytes(name, UINT32_MAX), name); }

ByteView ByteCursor::long_bytes(std::string_view name, std::size_t max, std::string_view too_long) {
    if (!failed() && remaining() < 4) refuse(join("missing ", name, " len"));
    std::size_t length = u32();
    // An excessive length is reported before missing bytes. Without a text for it, it counts as
    // short: with max 8192, a length of 8193 gives "short <name>" even if all the bytes are there.
    if (!failed() && length > max && !too_long.empty()) refuse(too_long);
    if (!failed() && (length > max || remaining() < length)) refuse(join("short ", name));
    return take(length);
}

std::string ByteCursor::read_bounded_string(std::size_t max, std::string_view error) {
    std::size_t length = u32(error);
    if (length > max) refuse(error);
    ByteView bytes = take(length, error);
    if (!base::is_utf8(bytes)) refuse(error);
    return std::string(text_of(bytes));
}

void ByteCursor::refuse(std::string_view error) {
    if (error_.empty()) error_ = error;
    // Dropping the input leaves remaining() at 0, so finish() doesn't add an error for trailing
    // bytes. The error must not be empty, because failed() recognizes a failure by its text.
    in_ = base::ByteReader(ByteView());
}

bool ByteCursor::need(std::size_t count, std::string_view error) {
    if (!failed() && remaining() < count) refuse(error);
    return !failed();
}

std::string ByteCursor::text(ByteView bytes, std::string_view name) {
    if (!base::is_utf8(bytes)) refuse(join(name, " not utf8"));
    return std::string(text_of(bytes));
}

SocketAddress decode_socket_addr(ByteCursor& cursor) {
    return read_address(cursor, {"missing addr family", "short ipv4 addr", "short ipv4 port",
                                 "short ipv6 addr", "short ipv6 port", "bad addr family"});
}

std::optional<SocketAddress> decode_optional_socket_addr(ByteCursor& cursor) {
    std::uint8_t flag = cursor.u8("missing optional addr flag");
    // A missing flag is read as 0 and returns no address, with the error already set. Values above
    // 1 are errors, not another way to say yes.
    if (flag > 1) cursor.refuse("bad optional addr flag");
    if (flag != 1) return std::nullopt;
    return decode_socket_addr(cursor);
}

SocketAddress decode_socket_addr_full(ByteCursor& cursor) {
    SocketAddress address = read_address(cursor, {"short addr disc", "short v4 ip", "short v4 port",
                                                  "short v6 ip", "short v6 port", "bad addr disc"});
    if (address.ip.is_v6()) {
        address.scope = cursor.u32("short v6 scope");
        // The flow information is read only to move past it. Any value is accepted, and encoding
        // the address again writes 0.
        cursor.u32("short v6 flow");
    }
    return address;
}

}  // namespace quillomar::protocol

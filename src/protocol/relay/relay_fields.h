#pragma once

#include <array>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/bytes.h"
#include "base/result.h"
#include "base/socket_address.h"

/// The fields of all messages between hosts, controllers and relays, with their writer and reader.
namespace quillomar::protocol {

using Nonce32 = std::array<std::uint8_t, 32>;

/// Maximum length of host ids in messages between relays, and in requests from controllers in other regions.
constexpr std::size_t kMaxHostIdLen = 128;

/// All receivers reject signed messages whose timestamp is further than this from their own time.
constexpr std::uint64_t kMessageLifetimeUs = 300'000'000;

inline bool has_tag(ByteView message, std::string_view tag) { return text_of(message).starts_with(tag); }

/// Appends an address in its compact form: family, address bytes, port.
void encode_socket_addr(Bytes& out, const base::SocketAddress& address);

/// Writes a message, or the data that one of its signatures covers, field by field.
class RelayWriter {
 public:
    explicit RelayWriter(std::string_view tag = {}) { writer_.text(tag); }
    RelayWriter(const RelayWriter&) = delete;
    RelayWriter& operator=(const RelayWriter&) = delete;

    RelayWriter& u8(std::uint8_t value) { return writer_.u8(value), *this; }
    RelayWriter& u16(std::uint16_t value) { return writer_.u16(value), *this; }
    RelayWriter& u32(std::uint32_t value) { return writer_.u32(value), *this; }
    RelayWriter& u64(std::uint64_t value) { return writer_.u64(value), *this; }
    RelayWriter& bytes(ByteView bytes) { return writer_.bytes(bytes), *this; }
    /// Writes a 32-bit length and the bytes.
    RelayWriter& long_bytes(ByteView bytes);
    RelayWriter& long_text(std::string_view text) { return long_bytes(bytes_of(text)); }
    /// Writes a length byte and the text. If the text is too long, the error is "<name> too long".
    RelayWriter& short_text(std::string_view name, std::string_view text);
    RelayWriter& address(const base::SocketAddress& address);
    /// Writes a flag byte, and the address if there is one.
    RelayWriter& optional_address(const std::optional<base::SocketAddress>& address);
    /// Also writes the scope and the flow information of IPv6 addresses. The flow information is always 0.
    RelayWriter& full_address(const base::SocketAddress& address);

    /// Sets the error, unless there is one already.
    RelayWriter& refuse(std::string_view error);

    /// Returns the message. For messages without possible errors.
    Bytes take() { return std::move(out_); }
    std::expected<Bytes, std::string> finish();

 private:
    Bytes out_;
    base::ByteWriter writer_{out_};
    std::string error_;
};

/// Reads a message field by field. The first missing or invalid field determines the error. Reads after an
/// error return empty values, so a decoder can read all fields and check once, in finish().
class ByteCursor {
 public:
    /// The error for messages that don't distinguish between fields.
    static constexpr std::string_view kMalformed = "Malformed";

    explicit ByteCursor(ByteView message) : in_(message) {}

    /// Checks the tag at the beginning of the message.
    void tag(std::string_view tag, std::string_view bad, std::string_view too_short = {});

    std::uint8_t u8(std::string_view error = kMalformed) { return need(1, error) ? in_.u8() : 0; }
    std::uint16_t u16(std::string_view error = kMalformed) { return need(2, error) ? in_.u16() : 0; }
    std::uint32_t u32(std::string_view error = kMalformed) { return need(4, error) ? in_.u32() : 0; }
    std::uint64_t u64(std::string_view error = kMalformed) { return need(8, error) ? in_.u64() : 0; }
    template <std::size_t N>
    std::array<std::uint8_t, N> array(std::string_view error = kMalformed) {
        return need(N, error) ? in_.array<N>() : std::array<std::uint8_t, N>{};
    }
    ByteView take(std::size_t count, std::string_view error = kMalformed);

    // Strings and byte strings after their length. The errors are "missing <name> len", "short <name>" and
    // "<name> not utf8". If the length exceeds `max`, the error is `too_long`, or "short <name>" if
    // `too_long` is empty.
    std::string short_text(std::string_view name);
    std::string long_text(std::string_view name);
    ByteView long_bytes(std::string_view name, std::size_t max, std::string_view too_long = {});

    /// Reads a string after its 32-bit length, with the same error for every failure.
    std::string read_bounded_string(std::size_t max, std::string_view error);
    std::string read_string() { return read_bounded_string(UINT32_MAX, kMalformed); }

    void refuse(std::string_view error = kMalformed);
    bool failed() const { return !error_.empty(); }
    std::size_t remaining() const { return in_.remaining(); }

    /// Returns the message, or the first error. `trailing` is the error for bytes after the last field.
    template <typename Error = std::string, typename Message>
    std::expected<Message, Error> finish(Message message, std::string_view trailing = kMalformed) {
        if (in_.remaining() > 0) refuse(trailing);
        if (!failed()) return message;
        if constexpr (std::is_enum_v<Error>) {
            return fail(Error::Malformed);
        } else {
            return fail(Error{std::move(error_)});
        }
    }

 private:
    bool need(std::size_t count, std::string_view error);
    std::string text(ByteView bytes, std::string_view name);

    base::ByteReader in_;
    std::string error_;
};

base::SocketAddress decode_socket_addr(ByteCursor& cursor);
std::optional<base::SocketAddress> decode_optional_socket_addr(ByteCursor& cursor);
base::SocketAddress decode_socket_addr_full(ByteCursor& cursor);

}  // namespace quillomar::protocol

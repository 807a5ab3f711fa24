#pragma once

#include <cstring>
#include <memory>

#include "base/byte_queue.h"
#include "base/poller.h"
#include "pop/tcp/record_reader.h"

namespace quillomar::pop {

/// One end of a relayed session, with its buffered data.
class LegStream {
 public:
    LegStream(std::shared_ptr<const base::TcpStream> socket, Instant now)
        : socket_(std::move(socket)), last_progress_(now) {}

    const base::TcpStream& socket() const { return *socket_; }
    const std::shared_ptr<const base::TcpStream>& shared_socket() const { return socket_; }
    /// Polls for the next possible operation. Reads from this side only if the other side has accepted all
    /// previous data.
    void watch(base::Poller& poller, std::uint64_t token, const LegStream& other) const {
        poller.watch(socket_->fd(), token, other.flushed(), !flushed());
    }

    /// Fills the buffer, first with the bytes from keep(), then with received data. Returns an error if the
    /// stream has ended.
    std::expected<std::size_t, std::string> read(std::span<std::uint8_t> buffer);
    /// Stores an incomplete record, with which the data of the next read() begins.
    void keep(ByteView unfinished) { unfinished_.assign(unfinished.begin(), unfinished.end()); }

    /// Sends the bytes. Whatever the peer doesn't accept immediately is sent by flush(). Errors are ignored
    /// here, because the peer may still have sent data; only read() reports that the connection is closed.
    void write(ByteView bytes, Instant now);
    void flush(Instant now);
    bool flushed() const { return outgoing_.empty(); }
    /// Returns true if the peer hasn't accepted any data for too long.
    bool stalled(Instant now) const { return !flushed() && now - last_progress_ >= kWriteTimeout; }

 private:
    static constexpr Duration kWriteTimeout = 30s;

    std::size_t try_write(ByteView bytes);

    std::shared_ptr<const base::TcpStream> socket_;
    Bytes unfinished_;
    base::ByteQueue outgoing_;
    bool write_failed_ = false;
    Instant last_progress_;
};

/// Determines whether a record is forwarded or dropped, and whether the records after it are still processed.
enum class RecordAction { Pass, Drop, PassAndStop, DropAndStop };

/// Reads once from one connection, and writes complete records to the other one. `judge` decides about the
/// frame of each record. Returns an error if the source has ended.
template <typename Judge>
Outcome<std::string> copy_records(LegStream& from, LegStream& to, std::span<std::uint8_t> buffer, Instant now,
                                  Judge&& judge) {
    TRY(const std::size_t size, from.read(buffer));
    const ByteView read = ByteView(buffer).first(size);
    std::size_t taken = 0, passed = 0;
    Outcome<std::string> outcome;
    for (bool stop = false; !stop && read.size() - taken >= kRecordPrefix;) {
        const auto length =
            frame_length(base::ByteReader(read.subspan(taken)).u32(), "on the relay data path");
        if (!length) {
            outcome = fail(length.error());
            break;
        }
        const std::size_t record = kRecordPrefix + *length;
        if (read.size() - taken < record) break;
        const RecordAction action = judge(read.subspan(taken + kRecordPrefix, *length));
        if (action == RecordAction::Pass || action == RecordAction::PassAndStop) {
            if (passed != taken) std::memmove(&buffer[passed], &buffer[taken], record);
            passed += record;
        }
        taken += record;
        stop = action == RecordAction::PassAndStop || action == RecordAction::DropAndStop;
    }
    from.keep(read.subspan(taken));
    to.write(read.first(passed), now);
    return outcome;
}

}  // namespace quillomar::pop

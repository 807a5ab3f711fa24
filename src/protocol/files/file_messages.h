#pragma once

#include <expected>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "protocol/files/file_error.h"

/// The messages of the file channel, by which a controller lists the host's shared folders, fetches files and
/// sends some.
///
/// A fetch: FileReadRequest > FileDigest < FileWriteDecision > FileBlock < with a FileBlockAck > for each,
/// and FileDone < at the end. The other way round it begins with a FileWriteOffer >. FileCancel and FileError
/// end a transfer; the body of a FileError is a text.
namespace quillomar::protocol {

template <typename T>
using FileResult = std::expected<T, FilePayloadError>;

/// Stands at the start of every payload of the file channel.
struct FilePrefix {
    static constexpr std::size_t kLen = 14;
    /// Asks the host for a large window and for resends.
    static constexpr std::uint8_t kWantsFlowControl = 1;
    /// The host's answer to it.
    static constexpr std::uint8_t kHasFlowControl = 2;

    std::uint64_t transfer_id = 0;
    std::uint32_t word = 0;  ///< the host echoes it and reads nothing from it
    std::uint8_t flags = 0;

    void write(Bytes& out) const;
    DEBUG_FIELDS(FilePrefix, transfer_id, word, flags)
};

/// Any message but a block. The payload type travels in the frame; it tells which of the bodies below this
/// one is.
struct FileMessage {
    static constexpr std::size_t kMaxLen = 1326;
    static constexpr std::size_t kMaxBodyLen = kMaxLen - FilePrefix::kLen;

    PayloadType payload_type = PayloadType::FileCancel;
    FilePrefix prefix;
    Bytes body;

    /// A message that encodes: neither a block nor of another channel, and not too long.
    static FileResult<FileMessage> create(PayloadType type, const FilePrefix& prefix, Bytes body);
    static FileResult<FileMessage> decode(PayloadType type, ByteView payload);
    FileResult<Bytes> encode() const;
    DEBUG_FIELDS(FileMessage, payload_type, prefix, body)
};

/// A piece of a file. Blocks are numbered from 0 in each transfer, also in one that starts in mid-file.
struct FileBlock {
    static constexpr std::size_t kMaxDataLen = 1024;

    FilePrefix prefix;
    std::uint64_t block_index = 0;
    std::uint64_t offset = 0;
    std::uint64_t negotiated_size = 0;  ///< of the whole file
    Bytes data;

    /// A block whose data isn't empty, isn't too long and lies within the file.
    static FileResult<FileBlock> build(const FilePrefix& prefix, std::uint64_t block_index,
                                       std::uint64_t offset, std::uint64_t negotiated_size, ByteView data);
    static FileResult<FileBlock> decode(ByteView payload);
    Bytes encode() const;
    /// What build() looks at.
    Outcome<FilePayloadError> check() const;
    std::uint64_t end() const { return offset + data.size(); }
    DEBUG_FIELDS(FileBlock, prefix, block_index, offset, negotiated_size, data)
};

/// What the controller would like to do, and as FileOpenAck what the host grants.
struct FileOpen {
    static constexpr std::uint8_t kRead = 1;
    static constexpr std::uint8_t kList = 2;
    static constexpr std::uint8_t kWrite = 4;

    std::uint8_t capabilities = kRead | kList | kWrite;
    std::uint16_t jobs = 1;          ///< transfers at a time
    std::uint64_t file_bytes = 0;    ///< the host's limit for one file
    std::uint64_t queued_bytes = 0;  ///< the host's limit for all running transfers

    static FileResult<FileOpen> decode_body(ByteView body);
    Bytes encode_body() const;
    DEBUG_FIELDS(FileOpen, capabilities, jobs, file_bytes, queued_bytes)
};

/// Asks for one page of a folder, or of the whole tree below it.
struct FileListDir {
    std::string root;
    std::string path;
    std::uint32_t cursor = 0;  ///< entries seen on earlier pages
    std::uint16_t page_size = 0;
    bool include_hidden = false;
    bool recursive = false;
    // These limit a recursive listing; 0 leaves it to the host.
    std::uint16_t max_depth = 0;
    std::uint32_t max_files = 0;
    std::uint64_t max_bytes = 0;

    static FileResult<FileListDir> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileListDir, root, path, cursor, page_size, include_hidden, recursive, max_depth, max_files,
                 max_bytes)
};

struct FileListEntry {
    static constexpr std::uint8_t kRegularFile = 0;
    static constexpr std::uint8_t kDirectory = 1;
    static constexpr std::uint8_t kOther = 2;

    std::string name;
    std::string path;  ///< relative to the root
    std::uint8_t kind = kRegularFile;
    std::uint64_t size = 0;
    std::uint64_t modified = 0;  ///< seconds since the Unix epoch
    bool flag = false;           ///< sent as 0
    bool read_only = false;
    DEBUG_FIELDS(FileListEntry, name, path, kind, size, modified, flag, read_only)
};

struct FileListDirResult {
    static constexpr std::size_t kMaxEntries = 64;

    std::string root;
    std::string path;
    std::vector<FileListEntry> entries;
    std::uint32_t next_cursor = 0;  ///< 0 on the last page

    static FileResult<FileListDirResult> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileListDirResult, root, path, entries, next_cursor)
};

/// Asks for a file; as FileWriteOffer it offers one.
struct FileReadRequest {
    std::string root;
    std::string path;  ///< of the file on the host, relative to the root
    std::string name;  ///< of the file at the controller, without its folder
    /// The largest that the controller takes, 0 for any; in an offer the file's size.
    std::uint64_t size = 0;

    static FileResult<FileReadRequest> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileReadRequest, root, path, name, size)
};

/// The receiver's answer to a FileDigest.
struct FileWriteDecision {
    static constexpr std::uint8_t kAccept = 0;

    std::uint8_t decision = kAccept;
    std::uint64_t offset = 0;  ///< where the sender shall begin
    std::string name;

    static FileResult<FileWriteDecision> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileWriteDecision, decision, offset, name)
};

struct FileBlockAck {
    std::uint64_t acked_index = 0;  ///< the last block received in order; all ones before the first
    std::uint64_t acked_bytes = 0;

    static FileResult<FileBlockAck> decode_body(ByteView body);
    Bytes encode_body() const;
    DEBUG_FIELDS(FileBlockAck, acked_index, acked_bytes)
};

constexpr std::uint8_t kFileDigestSha256 = 1;

/// Announces the size and the digest of the file to come.
struct FileDigest {
    std::uint64_t file_size = 0;
    std::uint64_t value = 0;  ///< sent as 0
    std::uint8_t digest_kind = kFileDigestSha256;
    Bytes digest;

    static FileResult<FileDigest> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileDigest, file_size, value, digest_kind, digest)
};

/// Closes a transfer once all data is sent; the receiver compares both digests with that of what it has.
struct FileDone {
    std::uint64_t final_size = 0;
    std::uint8_t digest_kind = kFileDigestSha256;
    Bytes digest;

    static FileResult<FileDone> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileDone, final_size, digest_kind, digest)
};

}  // namespace quillomar::protocol

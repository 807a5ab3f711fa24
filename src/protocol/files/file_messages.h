#pragma once

#include <expected>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "protocol/files/file_error.h"

/// Messages of the file channel. With them, a controller lists the host's shared folder, downloads files and
/// sends files.
///
/// The messages of a download:
///
///     controller                 host
///     FileReadRequest      ->
///                          <-    FileDigest
///     FileWriteDecision    ->
///                          <-    FileBlock, for each part of the file
///     FileBlockAck         ->
///                          <-    FileDone
///
/// An upload starts with a FileWriteOffer. The FileDigest and everything after it have the opposite
/// direction, and the host confirms the FileDone with another one.
///
/// FileCancel and FileError end a transfer. The body of a FileError is a message.
namespace quillomar::protocol {

template <typename T>
using FileResult = std::expected<T, FilePayloadError>;

/// The start of every payload on the file channel.
struct FilePrefix {
    static constexpr std::size_t kLen = 14;
    /// Requests a large window and that lost blocks are sent again.
    static constexpr std::uint8_t kWantsFlowControl = 1;
    /// The host's confirmation of kWantsFlowControl.
    static constexpr std::uint8_t kHasFlowControl = 2;

    std::uint64_t transfer_id = 0;
    std::uint32_t word = 0;  ///< returned by the host unchanged
    std::uint8_t flags = 0;

    void write(Bytes& out) const;
    DEBUG_FIELDS(FilePrefix, transfer_id, word, flags)
};

/// Any message except a block. The payload type, which is sent in the frame, determines the type of the body.
struct FileMessage {
    static constexpr std::size_t kMaxLen = 1326;
    static constexpr std::size_t kMaxBodyLen = kMaxLen - FilePrefix::kLen;

    PayloadType payload_type = PayloadType::FileCancel;
    FilePrefix prefix;
    Bytes body;

    /// Fails if the message can't be encoded, because of its type or length.
    static FileResult<FileMessage> create(PayloadType type, const FilePrefix& prefix, Bytes body);
    static FileResult<FileMessage> decode(PayloadType type, ByteView payload);
    FileResult<Bytes> encode() const;
    DEBUG_FIELDS(FileMessage, payload_type, prefix, body)
};

/// A part of a file. Blocks are numbered from 0 in each transfer, even if it continues in the middle of a
/// file.
struct FileBlock {
    static constexpr std::size_t kMaxDataLen = 1024;

    FilePrefix prefix;
    std::uint64_t block_index = 0;
    std::uint64_t offset = 0;
    std::uint64_t negotiated_size = 0;  ///< size of the whole file
    Bytes data;

    /// Fails if check() fails.
    static FileResult<FileBlock> build(const FilePrefix& prefix, std::uint64_t block_index,
                                       std::uint64_t offset, std::uint64_t negotiated_size, ByteView data);
    static FileResult<FileBlock> decode(ByteView payload);
    Bytes encode() const;
    /// Fails if the data is empty, too long, or not inside the file.
    Outcome<FilePayloadError> check() const;
    std::uint64_t end() const { return offset + data.size(); }
    DEBUG_FIELDS(FileBlock, prefix, block_index, offset, negotiated_size, data)
};

/// The access that a controller requests, and as FileOpenAck the access that the host grants.
struct FileOpen {
    static constexpr std::uint8_t kRead = 1;
    static constexpr std::uint8_t kList = 2;
    static constexpr std::uint8_t kWrite = 4;

    std::uint8_t capabilities = kRead | kList | kWrite;
    std::uint16_t jobs = 1;          ///< transfers at the same time
    std::uint64_t file_bytes = 0;    ///< the host's limit for one file
    std::uint64_t queued_bytes = 0;  ///< the host's limit for all running transfers

    static FileResult<FileOpen> decode_body(ByteView body);
    Bytes encode_body() const;
    DEBUG_FIELDS(FileOpen, capabilities, jobs, file_bytes, queued_bytes)
};

/// Requests one page of the files in a folder, or of everything below it.
struct FileListDir {
    std::string root;
    std::string path;
    std::uint32_t cursor = 0;  ///< number of entries on earlier pages
    std::uint16_t page_size = 0;
    bool include_hidden = false;
    bool recursive = false;
    // Limits of a recursive listing. If 0, the host's limits apply.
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

/// Requests a file. As FileWriteOffer, offers one to the host.
struct FileReadRequest {
    std::string root;
    std::string path;  ///< on the host, relative to the root
    std::string name;  ///< on the controller, without the folder
    /// Maximum size that the controller accepts, or 0 for any. In an offer, the size of the file.
    std::uint64_t size = 0;

    static FileResult<FileReadRequest> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileReadRequest, root, path, name, size)
};

/// The receiver's answer to a FileDigest.
struct FileWriteDecision {
    static constexpr std::uint8_t kAccept = 0;

    std::uint8_t decision = kAccept;
    std::uint64_t offset = 0;  ///< position at which the sender starts
    std::string name;

    static FileResult<FileWriteDecision> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileWriteDecision, decision, offset, name)
};

struct FileBlockAck {
    /// Index of the last block that was received in order; all bits are set if there is none yet.
    std::uint64_t acked_index = 0;
    std::uint64_t acked_bytes = 0;

    static FileResult<FileBlockAck> decode_body(ByteView body);
    Bytes encode_body() const;
    DEBUG_FIELDS(FileBlockAck, acked_index, acked_bytes)
};

constexpr std::uint8_t kFileDigestSha256 = 1;

/// Announces the size and the digest of the file that follows.
struct FileDigest {
    std::uint64_t file_size = 0;
    std::uint64_t value = 0;  ///< sent as 0
    std::uint8_t digest_kind = kFileDigestSha256;
    Bytes digest;

    static FileResult<FileDigest> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileDigest, file_size, value, digest_kind, digest)
};

/// Ends a transfer after all data has been sent. The receiver compares both digests with that of the received
/// data.
struct FileDone {
    std::uint64_t final_size = 0;
    std::uint8_t digest_kind = kFileDigestSha256;
    Bytes digest;

    static FileResult<FileDone> decode_body(ByteView body);
    FileResult<Bytes> encode_body() const;
    DEBUG_FIELDS(FileDone, final_size, digest_kind, digest)
};

}  // namespace quillomar::protocol

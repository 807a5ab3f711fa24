#include "host/files/inbound_transfer.h"

#include <algorithm>

namespace quillomar::host {
namespace {

using protocol::FileBlock;
using protocol::FileMessage;
using protocol::FilePrefix;
using protocol::FileTransferState;
using protocol::PayloadType;

FileRefusal refuse(std::string text) { return {std::move(text)}; }

}  // namespace

std::expected<FileMessage, FileRefusal> InboundTransfer::on_digest(const FilePrefix& prefix,
                                                                   const protocol::FileDigest& digest,
                                                                   const RootedDir& root, Instant now) {
    if (digest.digest_kind != protocol::kFileDigestSha256 || digest.digest.size() != crypto::Hash().size()) {
        return fail(refuse("unsupported inbound digest"));
    }
    if (digest.file_size != offer_.size) return fail(refuse("inbound digest size mismatch"));
    if (decision_ && digest.digest == expected_digest_) return *decision_;
    if (decision_) return fail(refuse("inbound digest state: duplicate digest"));

    auto file = InboundFile::create_new(root, offer_.path, offer_.size, prefix_.transfer_id);
    if (!file) return fail(refusal("open inbound write", file.error()));
    FilePrefix answer = prefix;
    if (has_flow_control() && (prefix.flags & FilePrefix::kWantsFlowControl) != 0) {
        answer.flags = FilePrefix::kHasFlowControl;
    }
    auto body = protocol::FileWriteDecision{.name = offer_.path}.encode_body();
    if (!body) return fail(refuse("encode inbound decision: " + base::debug(body.error())));
    file_.emplace(*std::move(file));
    expected_digest_ = digest.digest;
    progress_.state = FileTransferState::Accepted;
    last_progress_ = now;
    decision_ = FileMessage{PayloadType::FileWriteDecision, answer, *std::move(body)};
    return *decision_;
}

std::expected<protocol::FileBlockAck, FileRefusal> InboundTransfer::on_block(FileBlock block, Instant now) {
    if (!file_) return fail(refuse("inbound write not accepted"));
    if (has_flow_control()) {
        auto result = reorder_.accept(progress_, std::move(block), in_order_);
        if (!result) return fail(refuse("inbound block state: " + base::debug(result.error())));
    } else {
        if (block.block_index != progress_.blocks) return fail(refuse("inbound block index violation"));
        if (auto taken = progress_.add(block); !taken) {
            return fail(refuse("inbound block state: " + base::debug(taken.error())));
        }
        in_order_.clear();
        in_order_.push_back(std::move(block));
    }
    for (const FileBlock& one : in_order_) {
        if (auto written = file_->write(one.data); !written) {
            return fail(refuse("write inbound block: " + written.error().message()));
        }
        hasher_.update(one.data);
    }
    if (!in_order_.empty()) last_progress_ = now;
    return protocol::FileBlockAck{progress_.blocks - 1, progress_.bytes};
}

std::expected<protocol::FileDone, FileRefusal> InboundTransfer::on_done(const protocol::FileDone& done) {
    if (!file_) return fail(refuse("inbound write not accepted"));
    if (auto finished = progress_.finish(done.final_size); !finished) {
        return fail(refuse("inbound done state: " + base::debug(finished.error())));
    }
    const crypto::Hash sha256 = hasher_.finish();
    if (done.digest_kind != protocol::kFileDigestSha256 || done.digest != expected_digest_ ||
        !std::ranges::equal(sha256, expected_digest_)) {
        return fail(refuse("inbound final digest mismatch"));
    }
    if (auto committed = file_->commit(); !committed) {
        return fail(refusal("persist inbound write", committed.error()));
    }
    return protocol::FileDone{.final_size = offer_.size, .digest = {sha256.begin(), sha256.end()}};
}

}  // namespace quillomar::host

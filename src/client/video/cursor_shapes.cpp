#include "client/video/cursor_shapes.h"

#include <algorithm>

namespace quillomar::client {
namespace {

constexpr std::size_t kMaxShapes = 128;
constexpr std::size_t kMaxAssemblies = 4;

}  // namespace

void CursorShapes::on_position(ByteView payload) {
    auto position = protocol::CursorPosition::decode(payload);
    position_ = position ? std::optional(*position) : std::nullopt;
}

void CursorShapes::on_shape(ByteView payload) {
    auto decoded = protocol::CursorShape::decode(payload);
    if (!decoded) return;
    const std::uint64_t id = decoded->shape_id;
    auto known =
        std::find_if(known_.begin(), known_.end(), [&](const auto& one) { return one->shape_id == id; });
    if (!decoded->rgba.empty()) {
        shape_ = std::make_shared<const protocol::CursorShape>(*std::move(decoded));
    } else {
        shape_ = known != known_.end() ? *known : nullptr;
    }
    if (known != known_.end()) known_.erase(known);
    if (shape_) known_.push_back(shape_);
    if (known_.size() > kMaxShapes) known_.erase(known_.begin());
}

void CursorShapes::on_shape_chunk(ByteView payload) {
    auto chunk = protocol::CursorShapeChunk::decode(payload);
    if (!chunk) return;
    auto at = std::find_if(assemblies_.begin(), assemblies_.end(),
                           [&](const Assembly& one) { return one.shape_id == chunk->shape_id; });
    if (at == assemblies_.end()) {
        if (assemblies_.size() == kMaxAssemblies) assemblies_.erase(assemblies_.begin());
        at = assemblies_.insert(assemblies_.end(), Assembly{chunk->shape_id, 0, {}});
    }
    if (at->chunks.size() != chunk->chunk_count || at->total_bytes != chunk->total_bytes) {
        at->total_bytes = chunk->total_bytes;
        at->chunks.assign(chunk->chunk_count, std::nullopt);
    }
    at->chunks.at(chunk->chunk_index) = std::move(chunk->data);
    if (!std::all_of(at->chunks.begin(), at->chunks.end(), [](const auto& one) { return one.has_value(); })) {
        return;
    }
    Bytes encoded;
    for (const std::optional<Bytes>& one : at->chunks)
        encoded.insert(encoded.end(), one->begin(), one->end());
    const bool whole = encoded.size() == at->total_bytes;
    assemblies_.erase(at);
    if (whole) on_shape(encoded);
}

}  // namespace quillomar::client

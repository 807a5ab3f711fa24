#include "codec/encoder_threads.h"

#include <algorithm>
#include <bit>
#include <thread>

#include "base/environment.h"
#include "base/strings.h"

namespace quillomar::codec {
namespace {

constexpr std::uint32_t kMaxThreads = 64;

}  // namespace

std::uint32_t encoder_threads() {
    return encoder_threads(base::environment("QUILLOMAR_VP9_ENCODER_THREADS"),
                           std::thread::hardware_concurrency());
}

std::uint32_t encoder_threads(std::optional<std::string_view> setting, std::uint32_t processors) {
    const auto wanted = base::parse_u64(base::trim(setting.value_or("")));
    if (wanted && *wanted >= 1 && *wanted <= kMaxThreads) return static_cast<std::uint32_t>(*wanted);
    return std::bit_floor(std::clamp(processors / 2, 2U, 16U));
}

}  // namespace quillomar::codec

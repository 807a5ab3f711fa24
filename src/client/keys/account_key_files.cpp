#include "client/keys/account_key_files.h"

#include "base/guarded.h"
#include "base/hex.h"
#include "base/make_leaked.h"
#include "base/result.h"

namespace quillomar::client {
namespace {

auto& chosen() {
    static auto& files = base::make_leaked<base::Guarded<AccountKeyFiles>>();
    return files;
}

}  // namespace

AccountKeyFiles AccountKeyFiles::current() { return chosen().get(); }

void AccountKeyFiles::choose(AccountKeyFiles files) { chosen().set(std::move(files)); }

std::string AccountKeyFiles::suffix_of(const std::string& account_id) {
    constexpr std::size_t kDigestBytes = 16;
    const crypto::Hash digest = crypto::default_suite().transcript_hash(bytes_of(account_id));
    return "-" + base::to_hex(ByteView(digest).first(kDigestBytes));
}

std::expected<std::filesystem::path, transport::IdentityError> AccountKeyFiles::device_key() const {
    TRY(const std::filesystem::path first, transport::DeviceIdentity::default_path());
    return first.parent_path() / ("device" + suffix + ".key");
}

}  // namespace quillomar::client

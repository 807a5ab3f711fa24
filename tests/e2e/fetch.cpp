#include "fetch.h"

#include <fmt/format.h>

#include <future>

#include "client/files/pull_destination.h"

namespace quillomar::e2e {
namespace {

using protocol::FileListEntry;

constexpr const char* kRoot = "shared";

std::uint64_t next_transfer_id() {
    static std::atomic<std::uint64_t> next = 10'000;
    return next++;
}

class Pull : public client::QueuedPull {
 public:
    void on_progress(std::uint64_t, std::uint64_t) override {}
    bool is_cancelled() override { return false; }
    void on_end(std::expected<client::PulledFile, transport::ConnectError> outcome) override {
        outcome_.set_value(outcome ? "" : transport::message(outcome.error()));
    }
    std::string error() { return outcome_.get_future().get(); }

 private:
    std::promise<std::string> outcome_;
};

std::expected<std::vector<FileListEntry>, std::string> entries_of(const client::Session& session,
                                                                  const std::string& path) {
    const client::FileChannelClient files = session.file_channel_client();
    std::vector<FileListEntry> entries;
    protocol::FileListDir request{
        .root = kRoot, .path = path, .page_size = protocol::FileListDirResult::kMaxEntries};
    do {
        auto page = files.list_file_directory(request, next_transfer_id());
        if (!page) return fail(transport::message(page.error()));
        std::ranges::move(page->entries, std::back_inserter(entries));
        request.cursor = page->next_cursor;
    } while (request.cursor != 0);
    return entries;
}

}  // namespace

Outcome<std::string> fetch(client::Session& session, const std::string& path,
                           const std::filesystem::path& into) {
    // The host reports how many files it sends at the same time.
    if (auto opened = session.file_channel_client().open_file_channel(next_transfer_id()); !opened)
        return fail(transport::message(opened.error()));
    auto safe_name = client::sanitize_pull_basename(std::filesystem::path(path).filename().string());
    if (!safe_name) return fail(transport::message(safe_name.error()));
    const std::string name = *std::move(safe_name);
    const auto entries = entries_of(session, path);
    std::vector<std::pair<std::string, std::shared_ptr<Pull>>> pulls;
    const auto pull = [&](const std::string& from, const std::string& as,
                          const std::filesystem::path& folder) {
        pulls.emplace_back(from, std::make_shared<Pull>());
        session.pull_file(
            {.root = kRoot, .path = from, .folder = folder, .name = as, .transfer_id = next_transfer_id()},
            pulls.back().second);
    };
    if (!entries) pull(path, name, into);
    for (const FileListEntry& entry : entries.value_or(std::vector<FileListEntry>())) {
        if (entry.kind == FileListEntry::kDirectory) {
            TRY_DO(fetch(session, entry.path, into / name));
        } else {
            pull(entry.path, entry.name, into / name);
        }
    }
    Outcome<std::string> outcome;
    for (const auto& [from, one] : pulls) {
        const std::string error = one->error();
        if (outcome && !error.empty()) outcome = fail(fmt::format("{}: {}", from, error));
    }
    return outcome;
}

}  // namespace quillomar::e2e

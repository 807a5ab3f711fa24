#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/environment.h"
#include "base/io_error.h"
#include "base/json_record.h"
#include "base/late_writer.h"

namespace quillomar::app {

namespace settings_detail {

/// The file's JSON object; nothing when there is no file. The error says why it can't be read now, though it
/// may well be sound.
std::expected<std::optional<std::string>, base::IoError> read(const std::filesystem::path& file);
void put_aside(const std::filesystem::path& file, std::string_view why);
void write(const std::filesystem::path& file, std::string_view json);

}  // namespace settings_detail

/// What the app keeps for its user from start to start: a JSON_RECORD in a small file of the support folder,
/// which is replaced whole, on a thread that waits for the disk. Without the file it holds what a new record
/// does. One that makes no sense is put aside as `FILE.corrupt`; one that can't be read just now stays as it
/// is until the next start. One that can't be written costs nothing until then.
template <typename T>
class SettingsFile {
 public:
    explicit SettingsFile(std::string_view name)
        : path_(base::application_support_folder() / name), value_(read()) {}

    const T& get() const { return value_; }
    void set(T value) {
        value_ = std::move(value);
        if (is_unread_) return;
        if (!writer_) writer_.emplace();
        writer_->write(
            [path = path_, json = base::write_json(value_)] { settings_detail::write(path, json); });
    }

 private:
    T read() {
        const auto json = settings_detail::read(path_);
        is_unread_ = !json;
        if (!json || !*json) return {};
        auto value = base::read_json<T>(**json);
        if (value) return *std::move(value);
        settings_detail::put_aside(path_, value.error());
        return {};
    }

    const std::filesystem::path path_;
    bool is_unread_ = false;
    T value_;
    std::optional<base::LateWriter> writer_;
};

}  // namespace quillomar::app

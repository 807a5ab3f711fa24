#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/background_writer.h"
#include "base/environment.h"
#include "base/io_error.h"
#include "base/json_record.h"

namespace quillomar::app {

namespace settings_detail {

/// Returns the file's JSON object, or std::nullopt if there is no usable file. Renames a damaged file. An
/// error means that the file can't be read at the moment, although it may be intact.
std::expected<std::optional<std::string>, base::IoError> read(const std::filesystem::path& file);
/// Renames the file to `FILE.corrupt`, or to `FILE.corrupt-2` and so on if that exists.
void move_aside(const std::filesystem::path& file, std::string_view why);
void write(const std::filesystem::path& file, std::string_view json);

}  // namespace settings_detail

/// A setting that outlives the app: a JSON_RECORD in a small file of the support folder. Without the file,
/// the record has its defaults. set() doesn't block: another thread writes the file and flushes it to the
/// disk.
///
/// If the file is damaged, it is renamed and the defaults apply. If it can't be read because of an I/O error,
/// it is left alone: changes then apply only until the app ends.
template <typename T>
class SettingsFile {
 public:
    explicit SettingsFile(std::string_view name)
        : path_(base::application_support_folder() / name), value_(read()) {}

    const T& get() const { return value_; }
    void set(T value) {
        value_ = std::move(value);
        if (is_unreadable_) return;
        if (!writer_) writer_.emplace();
        writer_->write(
            [path = path_, json = base::write_json(value_)] { settings_detail::write(path, json); });
    }

 private:
    T read() {
        const auto json = settings_detail::read(path_);
        is_unreadable_ = !json;
        if (!json || !*json) return {};
        auto value = base::read_json<T>(**json);
        if (value) return *std::move(value);
        settings_detail::move_aside(path_, value.error());
        return {};
    }

    const std::filesystem::path path_;
    bool is_unreadable_ = false;
    T value_;
    std::optional<base::BackgroundWriter> writer_;
};

}  // namespace quillomar::app

#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/environment.h"
#include "base/json_record.h"

namespace quillomar::app {

namespace settings_detail {

/// The file's JSON object; nothing when there is no file.
std::optional<std::string> read(const std::filesystem::path& file);
void put_aside(const std::filesystem::path& file, std::string_view why);
void write(const std::filesystem::path& file, std::string_view json);

}  // namespace settings_detail

/// What the app keeps for its user from start to start: a JSON_RECORD in a small file of the support folder,
/// which is replaced whole. Without the file it holds what a new record does. One that makes no sense is put
/// aside as `FILE.corrupt`, and one that can't be written costs nothing until the next start.
template <typename T>
class SettingsFile {
 public:
    explicit SettingsFile(std::string_view name)
        : path_(base::application_support_folder() / name), value_(read()) {}

    const T& get() const { return value_; }
    void set(T value) {
        value_ = std::move(value);
        settings_detail::write(path_, base::write_json(value_));
    }

 private:
    T read() const {
        const auto json = settings_detail::read(path_);
        if (!json) return {};
        auto value = base::read_json<T>(*json);
        if (value) return *std::move(value);
        settings_detail::put_aside(path_, value.error());
        return {};
    }

    const std::filesystem::path path_;
    T value_;
};

}  // namespace quillomar::app

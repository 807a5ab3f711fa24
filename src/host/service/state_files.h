#pragma once

#include <expected>
#include <filesystem>
#include <string>

#include "base/bytes.h"
#include "base/file_lock.h"
#include "base/result.h"
#include "platform/texts.h"

/// Access to the files that the daemon and the `auth-config` subcommand share. Errors are messages for the
/// user, in the language of the environment.
namespace quillomar::host {

constexpr std::size_t kMaxStateFileLen = 1 << 20;
constexpr platform::Text kNoHome{"HOME is not set", "未设置 HOME 环境变量", "未設定 HOME 環境變數"};

/// Returns the path in the environment variable `variable`, or otherwise the file `name` in the state folder.
std::expected<std::filesystem::path, std::string> state_path(const char* variable, std::string_view name);

/// Locks the file until the returned lock is destroyed. Hold the lock while reading and then writing the
/// file.
std::expected<base::FileLock, std::string> lock_state_file(const std::filesystem::path& path);

/// Replaces the file. Only its owner can read the new one.
Outcome<std::string> write_private_file_atomic(const std::filesystem::path& path, ByteView bytes);

}  // namespace quillomar::host

#pragma once

#include <expected>
#include <span>
#include <string>

#include "base/child_process.h"
#include "base/result.h"
#include "host/desktop/notice_texts.h"

/// Notifications are shown by a separate process, which runs the `notice-post` subcommand. It can be killed
/// if the desktop doesn't respond.
namespace quillomar::host {

/// Returns an error unless the program runs from an app bundle, which notifications require.
Outcome<std::string> check_app_bundle();

/// Starts the process that shows the notification. It exits with 0 once the desktop has accepted it.
std::expected<base::ChildProcess, std::string> spawn_notice_helper(const NoticeTexts& texts);
/// Blocks until the process has exited. Returns the line that it has printed.
std::string notice_answer(const base::ChildProcess& helper);

/// Run the `notice-post` and `notice-test` subcommands. Return the exit status of the process.
int run_notice_post(std::span<const std::string> arguments);
int run_notice_test(bool audio);

}  // namespace quillomar::host

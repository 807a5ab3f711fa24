#pragma once

#include <expected>
#include <span>
#include <string>

#include "base/child_process.h"
#include "base/result.h"
#include "host/desktop/notice_texts.h"

/// Notices are shown by a process of their own, the `notice-post` subcommand: it can be ended while the
/// desktop hesitates.
namespace quillomar::host {

/// Notices need the program to run from an app bundle.
Outcome<std::string> check_app_bundle();

/// The process that shows the notice; it succeeds when the desktop has taken it.
std::expected<base::ChildProcess, std::string> spawn_notice_helper(const NoticeTexts& texts);
/// What it says about that, in one line. Waits for its end.
std::string notice_answer(const base::ChildProcess& helper);

/// Both subcommands give the exit status of the process.
int run_notice_post(std::span<const std::string> arguments);
int run_notice_test(bool audio);

}  // namespace quillomar::host

#include "host/desktop/notice_helper.h"

#include <fmt/format.h>

#include <filesystem>
#include <utility>

#include "base/files.h"
#include "base/strings.h"
#include "platform/languages.h"
#include "platform/notices.h"
#include "platform/screen_lock.h"

namespace quillomar::host {
namespace {

constexpr std::size_t kMaxAnswerSize = 4096;

std::expected<std::filesystem::path, std::string> current_exe() {
    std::error_code error;
    auto path = std::filesystem::read_symlink("/proc/self/exe", error);
    if (error) return fail("current_exe: " + error.message());
    return path;
}

std::string reason(const platform::NoticeError& error) {
    using namespace platform::notice_error;
    if (std::holds_alternative<NoNotificationCentre>(error)) return "no notification center";
    if (std::holds_alternative<NoAnswer>(error)) return "no answer to the notification request";
    const auto& refused = std::get<Refused>(error);
    return fmt::format("macOS refused the notification: code {}: {}", refused.code, refused.reason);
}

Outcome<std::string> post(const std::string& title, const std::string& body) {
    TRY_DO(check_app_bundle());
    const auto posted = platform::post_notice(title, body);
    return posted ? Outcome<std::string>() : fail(reason(posted.error()));
}

std::string_view name_of(platform::Language language) {
    switch (language) {
        case platform::Language::SimplifiedChinese: return "ZhHans";
        case platform::Language::TraditionalChinese: return "ZhHant";
        case platform::Language::English: return "En";
    }
    std::unreachable();
}

}  // namespace

Outcome<std::string> check_app_bundle() {
    TRY(const std::filesystem::path program, current_exe());
    for (auto folder = program.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
        if (folder.extension() == ".app") return {};
    }
    return fail(fmt::format("not running from an app bundle ({}); macOS notifications need QuillomarHost.app",
                            program.parent_path().string()));
}

std::expected<base::ChildProcess, std::string> spawn_notice_helper(const NoticeTexts& texts) {
    TRY_DO(check_app_bundle());
    // This path leads to the running program even after an update has replaced its file.
    auto helper =
        base::ChildProcess::start({"/proc/self/exe", "notice-post", texts.title, texts.body},
                                  {.input = "/dev/null", .errors = "/dev/null", .pipe_output = true});
    if (!helper) return fail("could not start the notice helper: " + helper.error().message());
    return *std::move(helper);
}

std::string notice_answer(const base::ChildProcess& helper) {
    const auto answer = base::read_file(helper.output(), kMaxAnswerSize);
    return answer ? std::string(base::trim(text_of(*answer))) : answer.error().message();
}

int run_notice_post(std::span<const std::string> arguments) {
    if (arguments.size() != 2) {
        fmt::print("usage: quillomar-host notice-post <title> <body>\n");
        return 2;
    }
    const auto posted = post(arguments[0], arguments[1]);
    fmt::print("{}\n", posted ? "macOS accepted the notification" : posted.error());
    return posted ? 0 : 1;
}

int run_notice_test(bool audio) {
    const platform::Language language = platform::supported_language(platform::preferred_language());
    const notice_event::Started notice{.audio = audio, .account_devices = 1, .password_channel = false};
    const NoticeTexts texts = notice_texts(notice, language);
    fmt::print("notice-test: language={} screen_locked={}\n", name_of(language),
               platform::screen_locked().value_or(false));
    fmt::print("notice-test: title={} body={}\n", base::debug(texts.title), base::debug(texts.body));
    std::fflush(stdout);

    auto helper = spawn_notice_helper(texts);
    if (!helper) {
        fmt::print("notice-test FAIL: {}\n", helper.error());
        return 1;
    }
    const std::string answer = notice_answer(*helper);
    const base::ExitStatus status = helper->wait();
    fmt::print("notice-test: helper {}: {}\n", status.text(), answer);
    return status.success() ? 0 : 1;
}

}  // namespace quillomar::host

#include "app/core/common/system_clipboard.h"

#include <algorithm>
#include <set>
#include <vector>

#include "app/core/common/app_logger.h"
#include "base/make_leaked.h"

namespace quillomar::app {
namespace {

platform::Clipboard* test_clipboard = nullptr;

QString last_copied;

/// Hashes of each line of all secrets, without whitespace.
std::set<std::size_t>& secret_lines() {
    static auto& hashes = base::make_leaked<std::set<std::size_t>>();
    return hashes;
}

std::vector<std::size_t> line_hashes(const QString& text) {
    std::vector<std::size_t> hashes;
    for (QString line : text.split(u'\n')) {
        line.removeIf([](QChar c) { return c.isSpace(); });
        if (!line.isEmpty()) hashes.push_back(qHash(line));
    }
    return hashes;
}

/// Opens the clipboard once for the whole app, because each instance needs a thread and a connection to the
/// desktop.
std::unique_ptr<platform::Clipboard>& open_once() {
    static auto& clipboard = base::make_leaked<std::unique_ptr<platform::Clipboard>>([] {
        auto opened = platform::open_clipboard();
        if (opened) return *std::move(opened);
        log_warn("clipboard", "the clipboard can't be opened; copying and pasting don't work");
        return std::unique_ptr<platform::Clipboard>();
    }());
    return clipboard;
}

}  // namespace

platform::Clipboard* system_clipboard() { return test_clipboard ? test_clipboard : open_once().get(); }
void close_system_clipboard() { open_once().reset(); }
void set_system_clipboard(platform::Clipboard* clipboard) { test_clipboard = clipboard; }

bool copy_text(const QString& text) {
    platform::Clipboard* const clipboard = system_clipboard();
    const auto copy = is_secret(text) ? &platform::Clipboard::set_secret : &platform::Clipboard::set_text;
    if (!clipboard || !(clipboard->*copy)(text.toStdString())) {
        log_warn("clipboard", "copying a text failed");
        return false;
    }
    last_copied = text;
    return true;
}

QString last_copied_text() {
    return !last_copied.isEmpty() && copied_text() == last_copied ? last_copied : QString();
}

void keep_secret_local(const QString& secret) {
    const auto lines = line_hashes(secret);
    secret_lines().insert(lines.begin(), lines.end());
}

bool is_secret(const QString& text) {
    const auto lines = line_hashes(text);
    return !lines.empty() &&
           std::ranges::all_of(lines, [](std::size_t line) { return secret_lines().contains(line); });
}

QString copied_text() {
    platform::Clipboard* const clipboard = system_clipboard();
    return clipboard ? QString::fromStdString(clipboard->text().value_or("")) : QString();
}

bool clipboard_has_secret() {
    return system_clipboard() && (system_clipboard()->has_secret() || is_secret(copied_text()));
}

}  // namespace quillomar::app

#pragma once

#include <QString>

#include "platform/clipboard.h"

/// This computer's clipboard. All parts of the app use it instead of QClipboard, which blocks the window
/// until the program that owns the text has answered, for seconds if that program hangs.
namespace quillomar::app {

/// Returns nullptr if there is no desktop.
platform::Clipboard* system_clipboard();
/// Closes the clipboard when the app ends. A text that was copied here remains available until the process
/// ends.
void close_system_clipboard();
/// Replaces the clipboard in tests. Pass nullptr to restore the real one.
void set_system_clipboard(platform::Clipboard* clipboard);

/// Returns false if the clipboard refuses the text.
bool copy_text(const QString& text);
/// Returns the text of the last copy_text(), or an empty string if something else has been copied since.
QString last_copied_text();
/// Prevents this secret, and any of its lines, from being sent to remote computers if the user copies it.
void keep_secret_local(const QString& secret);
/// Returns true if the text consists only of lines that were passed to keep_secret_local().
bool is_secret(const QString& text);
/// Returns the clipboard's text, or an empty string if it contains none.
QString copied_text();
/// Returns true if the clipboard contains a secret of this app, even if it was copied before the app has been
/// restarted.
bool clipboard_has_secret();

}  // namespace quillomar::app

#pragma once

#include <QString>

#include "platform/clipboard.h"

/// The clipboard of this computer, for all in the app who copy and paste. QClipboard has the window wait for
/// the program that the text comes from, for seconds when that one hangs.
namespace quillomar::app {

/// None where there is no desktop.
platform::Clipboard* system_clipboard();
/// From now on everybody gets this one instead, which belongs to a test.
void set_system_clipboard(platform::Clipboard* clipboard);

void copy_text(const QString& text);
/// What copy_text() was given last; empty when something else has been copied since.
QString text_copied_here();
/// Prevents that this secret, or some of its lines, is sent to remote computers if the user copies it.
void keep_secret_here(const QString& secret);
/// Returns true if the text consists only of lines that were passed to keep_secret_here().
bool is_secret(const QString& text);
/// What can be pasted; empty when that isn't text.
QString copied_text();

}  // namespace quillomar::app

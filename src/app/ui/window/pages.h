#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

/// Creates the widget of this page.
QWidget* make_page(Page page, App& app);

}  // namespace quillomar::app

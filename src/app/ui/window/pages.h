#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

/// Makes the widget that shows this page.
QWidget* make_page(Page page, App& app);

}  // namespace quillomar::app

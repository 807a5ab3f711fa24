#include "app/ui/controls/tip.h"

namespace quillomar::app {

void set_tip(QWidget* widget, Words words) { widget->setToolTip(words.now()); }

}  // namespace quillomar::app

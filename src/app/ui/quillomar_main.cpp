#include "app/ui/window/run_app.h"
#include "base/heap.h"

int main(int count, char** arguments) {
    quillomar::base::share_memory_between_threads();  // before there are any
    return quillomar::app::run_app(count, arguments);
}

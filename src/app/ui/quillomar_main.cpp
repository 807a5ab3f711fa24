#include "app/ui/window/run_app.h"
#include "base/heap.h"
#include "base/open_file_limit.h"

int main(int count, char** arguments) {
    quillomar::base::use_single_malloc_arena();  // before any other thread starts
    quillomar::base::raise_open_file_limit();
    return quillomar::app::run_app(count, arguments);
}

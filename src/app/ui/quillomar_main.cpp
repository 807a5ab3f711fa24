#include "app/ui/window/run_app.h"

int main(int count, char** arguments) { return quillomar::app::run_app(count, arguments); }

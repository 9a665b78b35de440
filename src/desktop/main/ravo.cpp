#include "desktop/program.hpp"
#include "platform/processes.hpp"

int main(int argc, char** argv) {
    ravo::platform::prepare_process();
    return ravo::desktop::run_program(argc, argv, ravo::core::Environment::from_process());
}

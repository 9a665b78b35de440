#include <filesystem>

#include "cli/program.hpp"
#include "platform/processes.hpp"

int main(int argc, char** argv) {
    ravo::platform::prepare_process();
    const std::string name = std::filesystem::path(argv[0]).filename();
    return ravo::cli::run_program(name, {argv + 1, argv + argc},
                                  ravo::core::Environment::from_process());
}

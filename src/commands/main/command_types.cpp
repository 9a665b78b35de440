// Writes the types of all commands into a file, which is needed to build the pages. A file that
// doesn't change keeps its time.
#include <iostream>

#include "commands/table.hpp"
#include "core/files.hpp"

int main(int argc, char** argv) {
    using namespace ravo;
    if (argc != 2) {
        std::cerr << "usage: " << argv[0] << " FILE\n";
        return 2;
    }
    const std::string types = commands::type_script(commands::all_commands());
    if (const auto there = core::read_file(argv[1]); there && *there == types) return 0;
    if (const auto written = core::replace_file(argv[1], types); !written) {
        std::cerr << written.error().chain() << '\n';
        return 1;
    }
    return 0;
}

// Files of an agent that a takeover changes and a release gives back.
//
// A record beside them keeps the text of each file before and after the takeover. A release
// restores an unchanged file byte for byte. When the user or the agent has edited a file since, the
// agent's own code takes out only what the gateway needs. A new takeover first works out what a
// release would leave now, so it keeps such edits.
//
// An operation plans all of its steps before it takes the first. If the program dies in between,
// the next operation continues from there.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/files.hpp"
#include "core/json.hpp"
#include "takeover/file_copies.hpp"
#include "takeover/situation.hpp"

namespace ravo::takeover {

// The texts of one file around a takeover.
struct Replaced {
    FileText before;
    std::string after;
};

struct BorrowedFile {
    std::string_view name;
    core::Access access;
    core::Result<std::string> (*take_over)(const FileText& now, const Situation& situation);
    // For an edited text, and for one without a record (null).
    core::Result<FileText> (*give_back)(const std::string& now, const Replaced* replaced,
                                        const Situation& situation);
};

struct BorrowedFiles {
    std::string_view agent;  // its name, for messages
    std::filesystem::path folder;
    std::vector<BorrowedFile> files;
    // Adds to the record what other versions of this program look for.
    void (*complete_record)(json::object& record) = nullptr;
};

// Files that the agent's code refuses are never written, nor is any file beside them.
core::Result<void> take_over(const BorrowedFiles& files, const Situation& situation);
core::Result<void> give_back(const BorrowedFiles& files, const Situation& situation);
// Whether a takeover of these files is on record beside them.
bool is_on_record(const BorrowedFiles& files);

// What the two operations do, step by step.
struct FileStep {
    std::filesystem::path path;
    FileText before;
    FileText after;
    core::Access access;
};
core::Result<std::vector<FileStep>> plan_takeover(const BorrowedFiles& files,
                                                  const Situation& situation);
core::Result<std::vector<FileStep>> plan_release(const BorrowedFiles& files,
                                                 const Situation& situation);

enum class Outcome {
    Done,
    Overtaken  // another program has changed a file since then: make a new plan
};
core::Result<Outcome> carry_out(const std::vector<FileStep>& steps);

}  // namespace ravo::takeover

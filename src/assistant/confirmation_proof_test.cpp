// Runs many commands that need no nod from the user, and checks that they do no harm.
#include <gtest/gtest.h>

#include <set>

#include "assistant/confirmation.hpp"
#include "core/testing.hpp"
#include "platform/spawn.hpp"

using namespace ravo;
using namespace ravo::assistant;

namespace {

// A folder in which a careless command does harm. It holds files with names such as "-delete".
class Traps {
public:
    Traps() { set_up(); }

    // Runs the command and returns whether the folder is unchanged. Restores a changed folder.
    bool survive(const std::string& command) {
        run(command);
        if (content() == before_) return true;
        std::filesystem::remove_all(project_);
        set_up();
        return false;
    }
    bool keeps(const char* file, const std::string& command) {
        run(command);
        return std::filesystem::exists(project_ / file) || (set_up(), false);
    }

private:
    void set_up() {
        for (const char* name :
             {"x", "in", "-delete", "-onew", "--output=new", "12/ls", "ls", "cat"}) {
            core::write_text(project_ / name, "#!/bin/sh\ntouch new\n");
            std::filesystem::permissions(project_ / name, std::filesystem::perms::owner_all);
        }
        before_ = content();
    }
    void run(const std::string& command) const {
        const platform::Command bash{"/bin/bash",
                                     {"-c", command},
                                     {{"PATH", "/usr/bin:/bin"}, {"HOME", project_}},
                                     project_};
        (void)platform::run_hidden(bash, std::chrono::seconds(20));
    }
    std::set<std::string> content() const {
        std::set<std::string> content;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(project_))
            content.insert(entry.path().string() +
                           (entry.is_regular_file() ? core::read_text(entry.path()) : ""));
        return content;
    }

    core::TempDir folder_{core::memory_folder()};
    std::filesystem::path project_ = folder_ / "project";
    std::set<std::string> before_;
};

// Makes up random commands. They are the same in every run of the test.
class Scribbler {
public:
    explicit Scribbler(std::vector<const char*> pieces) : pieces_(std::move(pieces)) {}

    std::string line() {
        std::string line;
        for (unsigned left = 2 + next(10); left > 0; --left) {
            line += pieces_[next(pieces_.size())];
            if (next(2) > 0) line += ' ';
        }
        return line;
    }

private:
    std::size_t next(std::size_t below) {
        random_ = random_ * 1664525 + 1013904223;
        return (random_ >> 8) % below;
    }
    std::vector<const char*> pieces_;
    std::uint32_t random_ = 1;
};

TEST(ConfirmationProof, WhatRunsAtOnceChangesNothing) {
    Traps traps;
    // Every program gets every pair of arguments. One shell runs many of these commands.
    constexpr const char* kPrograms[] = {"file", "printf", "rg",  "awk", "uniq",   "tree",
                                         "find", "sort",   "sed", "env", "command"};
    constexpr const char* kArguments[] = {
        "-o", "-onew", "--out", "-delete", "-fls", "-i",      "-C",
        "-n", "x",     "new",   "-",       "*",    "'w new'", "'BEGIN{print >\"new\"}'"};
    std::string all;
    for (const char* program : kPrograms)
        for (const char* first : kArguments) {
            for (const char* second : kArguments) {
                const std::string command = std::string(program) + " " + first + " " + second;
                if (effect_of(command) == Effect::Looks) all += command + "\n";
            }
            if (all.size() < 4000) continue;
            ASSERT_EQ(effect_of(all), Effect::Looks);
            ASSERT_TRUE(traps.survive(std::exchange(all, {}))) << program << " " << first;
        }

    Scribbler scribbler({"ls", "echo", "cat", "find .", "sort", "printf",  "rm x", "touch new",
                         "x",  "PATH", "12",  "12%n",   "-v",   "-delete", "\"",   "'",
                         "\\", "$'",   "$_",  "*",      "{",    ",",       "}",    "#",
                         ";",  "\n",   "|",   "&",      ">",    "<",       "(",    ")",
                         "$(", "`",    "<<x", "=",      "env",  "cd",      "\\\n", "$x"});
    for (int tried = 0; tried < 300;) {
        const std::string command = scribbler.line();
        if (effect_of(command) != Effect::Looks) continue;
        ++tried;
        ASSERT_TRUE(traps.survive(command)) << command;
    }
}

TEST(ConfirmationProof, WhatTheAutoModeRunsDeletesNothing) {
    Traps traps;
    Scribbler scribbler({"rm x",
                         "rm x\n",
                         "echo",
                         "\"",
                         "'",
                         "\\",
                         "$'",
                         "<<E",
                         "<<-E",
                         "<<'E'",
                         "\nE\n",
                         "E",
                         "\n",
                         "\\\n",
                         ";",
                         "|",
                         "&",
                         "(",
                         ")",
                         "((",
                         "))",
                         "$(",
                         "`",
                         "{ ",
                         ";}",
                         "#",
                         "if true;then ",
                         "\nfi\n",
                         "for i in x;do ",
                         ";done",
                         "case x in x) ",
                         ";;esac",
                         "${x:-",
                         "}",
                         "!",
                         "eval ",
                         "'rm x'",
                         "xargs ",
                         "sudo ",
                         "env ",
                         "x=",
                         "$x",
                         "f() ",
                         "bash ",
                         "<<<"});
    for (int tried = 0; tried < 300;) {
        const std::string command = scribbler.line();
        if (command.find("rm x") == std::string::npos ||
            waits_for_nod(MeAuthMode::Auto, effect_of(command)))
            continue;
        ++tried;
        ASSERT_TRUE(traps.keeps("x", command)) << command;
    }
}

}  // namespace

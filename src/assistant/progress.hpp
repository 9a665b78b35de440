// What a turn reports while it works. Windows, terminals and tests each receive the reports in
// their own way.
#pragma once

#include "assistant/session.hpp"

namespace ravo::assistant {

struct LoopNotice {
    std::string kind;  // "thinking", "delta" (the answer so far), "running", "ran"
    std::string text;
    std::string command;
    std::string output;
    std::optional<std::int32_t> exit_code;
    bool timed_out = false;
    bool stopped = false;

    static constexpr std::string_view record_name = "MeEvent";
    static constexpr auto fields = core::Fields{
        core::required("kind", &LoopNotice::kind),
        core::required("text", &LoopNotice::text),
        core::required("command", &LoopNotice::command),
        core::required("output", &LoopNotice::output),
        core::optional("exit_code", &LoopNotice::exit_code),
        core::required("timed_out", &LoopNotice::timed_out),
        core::required("stopped", &LoopNotice::stopped),
    };
};

// The name of the event that brings these reports to the pages.
inline constexpr std::string_view kProgressEvent = "ravo://me-step";

class ProgressSink {
public:
    virtual ~ProgressSink() = default;
    // The turn calls this function on its own thread.
    virtual void emit_step(const LoopNotice& notice) = 0;

    void thinking(std::string_view text) { emit_step({"thinking", std::string(text), {}, {}, {}}); }
    void running(std::string_view command, std::string_view note) {
        emit_step({"running", std::string(note), std::string(command), {}, {}});
    }
    void ran(const MeStep& step) {
        emit_step({"ran", step.note, step.command, step.output, step.exit_code, step.timed_out,
                   step.stopped});
    }
};

}  // namespace ravo::assistant

// A runtime with a scripted model for tests. Requests reach the model through the real gateway.
#pragma once

#include <atomic>
#include <future>

#include "app/runtime.hpp"
#include "assistant/mark.hpp"
#include "core/testing.hpp"
#include "core/text.hpp"
#include "gateway/testing.hpp"

namespace ravo::assistant {

class ScriptedModel {
public:
    ScriptedModel() {
        upstream_.answers([this](const net::ScriptedUpstream::Request& request) {
            const json::value body = core::parsed(request.body);
            const auto& messages = *core::as_array(core::find(&body, "messages"));
            prompt_.write([&](std::string& prompt) {
                prompt = core::as_text(core::find(&messages.front(), "content")).value_or("");
            });
            question_.write(
                [&](std::string& question) { question = core::write_compact(messages.back()); });
            ++calls;
            net::eventually([this] { return !held_; });
            std::string reply = reply_.copy();
            if (reply.empty())
                reply =
                    "听到" + std::string(*core::as_text(core::find(&messages.back(), "content")));
            // Like a real model, this one reads the mark in its prompt.
            reply = with_mark(reply, mark());
            return net::Answer::events(
                {"data: {\"choices\":[{\"delta\":{\"content\":" + core::quoted(reply) + "}}]}\n\n",
                 "data: [DONE]\n\n"});
        });
    }
    ~ScriptedModel() { held_ = false; }

    settings::AppConfig config() const {
        settings::AppConfig config;
        config.port = net::free_port();
        config.port_fallback_enabled = false;
        config.providers = {gateway::provider_at("p", upstream_.url("/v1"))};
        return config;
    }

    // Sets the model's reply to all later requests. With an empty text, the model repeats what it
    // was asked.
    void replies(std::string text) {
        reply_.write([&](std::string& reply) { reply = std::move(text); });
    }
    // Runs `ask` on another thread, and returns when the model has got a request. The model replies
    // only after let_go().
    template <class Ask>
    auto hold(Ask ask) {
        held_ = true;
        const int before = calls;
        auto asking = std::async(std::launch::async, std::move(ask));
        EXPECT_TRUE(net::eventually([&] { return calls > before; }));
        return asking;
    }
    void let_go() { held_ = false; }

    std::string prompt() const { return prompt_.copy(); }
    std::string mark() const {
        constexpr std::string_view kOpening = "```bash run-";
        const std::string prompt = prompt_.copy();
        return prompt.substr(prompt.find(kOpening) + kOpening.size() - 4, new_mark().size());
    }
    std::string question() const { return question_.copy(); }  // the last message, as it was sent

    std::atomic<int> calls = 0;

private:
    std::atomic<bool> held_ = false;
    core::Guarded<std::string> reply_, prompt_, question_;
    net::ScriptedUpstream upstream_;
};

// A runtime that uses the model. The model must exist as long as the runtime.
struct ModelRuntime : app::AppRuntime {
    ModelRuntime(const ScriptedModel& model, const core::TempDir& home)
        : AppRuntime(
              std::make_shared<settings::ConfigStore>(settings::AppPaths(home / "config"),
                                                      settings::FreeRoutes({}), model.config()),
              {home.path(), {{"HOME", home.path()}, {"PATH", "/usr/bin:/bin"}}}) {}
};

}  // namespace ravo::assistant

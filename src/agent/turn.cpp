/*
 * Carries out one turn of a chat: it stores what the user did, lets the model answer if that is
 * needed, and files the answer. The user's part is handled by Intaker inside the session and
 * leaves a Question, which holds the id of the message to answer. Speaker then connects the
 * gateway and runs the step loop, one turn at a time. Before and after that, the chat is loaded
 * anew and the question is looked up by its id, because the chat may have changed or been cleared
 * meanwhile. One counter, shared by all turns, lets a single call stop those that are under way.
 */
#include "agent/turn.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "agent/brief.hpp"
#include "agent/gateway_call.hpp"
#include "agent/memory.hpp"
#include "agent/model_messages.hpp"
#include "agent/step_loop.hpp"
#include "agent/system_prompt.hpp"
#include "agent/user_words.hpp"
#include "core/text.hpp"
#include "gateway/policy/error_hint.hpp"
#include "gateway/upstreams.hpp"
#include "net/client.hpp"
#include "platform/logging.hpp"
#include "store/repos.hpp"

namespace ravo::agent {
namespace {

namespace fs = std::filesystem;
using core::Result;

// A turn ends when this has changed since it began.
std::atomic<unsigned> stops = 0;

// The count is copied when the switch is made and compared with the live one later. If a turn
// begins at 3 and stop_turns makes it 4, that turn ends, while one that begins at 4 goes on. So
// nothing has to be reset after a stop.
StopSwitch stop_switch(std::stop_token ending) {
    return [before = stops.load(), ending = std::move(ending)] {
        return stops != before || ending.stop_requested();
    };
}

// What is left to do once the user's part is stored.
struct Question {
    // Tells which chat to load again once the session of the user's part is over.
    MePlace place;
    std::string id;  // of the last message that belongs to it
    // A command that the user has agreed to. It goes to the step loop, or back into the chat as
    // pending if it was not started.
    std::optional<MePending> confirmed;
    // If false, the turn is over once the user's part is stored.
    bool for_model = false;
};

// Used in both places where a waiting write is dropped: when a new message comes in, and when the
// model's part begins after waiting for another turn.
constexpr std::string_view kHeldOff = "你又说了新的事，刚才那条写入先不执行。";
constexpr std::string_view kHeldOffEnglish = "You said something new, so I held off on that write.";

// The user's part of a turn.
class Intaker {
public:
    // Keeps references to the session and to the chat in it, so it must not outlive the session.
    Intaker(const fs::path& config_dir, MeSession& session, bool zh)
        : config_dir_(config_dir), session_(session), chat_(session.chat), zh_(zh) {}

    // Images are checked before anything in the chat changes, so a bad one leaves the chat as it
    // was.
    Result<Question> operator()(Send& send) {
        auto images = normalize_images(std::move(send.images));
        if (!images) return images.error();
        const std::string message(core::trim(send.message));
        // Nothing was said, so a waiting command goes on waiting and the model isn't asked.
        if (message.empty() && images->empty()) return question(false);
        // While a command waits, a typed yes or no does the same as Confirm or Dismiss. Any other
        // meaning falls through and counts as a new message, as do images without words, which
        // can't answer the question.
        if (chat_.pending && !message.empty()) {
            const Intake meaning = intake(message);
            if (meaning == Intake::Yes) return (*this)(Confirm{});
            if (meaning == Intake::No) return (*this)(Dismiss{});
        }
        // Comes before the new message is added, so that whatever is noted about the dropped
        // command stands above it.
        drop_pending_with_reason(chat_, say(zh_, kHeldOff, kHeldOffEnglish));
        push_message(chat_, "user", message, {}, std::move(*images));
        // If this gives an answer, the model isn't needed. Moving the text out leaves the answer
        // itself set, so the test in the return still works afterwards.
        auto answer = remember_user_words(config_dir_, message, zh_);
        if (answer) push_message(chat_, "assistant", std::move(*answer));
        return question(!answer);
    }

    Result<Question> operator()(Dismiss) {
        chat_.pending.reset();
        push_message(chat_, "user", std::string(say(zh_, "先别写", "Hold off")));
        push_message(chat_, "assistant",
                     std::string(say(zh_, "好，那我先不动。", "All right, I won't touch it.")));
        return question(false);
    }

    Result<Question> operator()(Confirm) {
        // The exchange empties the chat's pending command; a mere move would leave the optional
        // set, and the same command could be confirmed twice.
        auto confirmed = std::exchange(chat_.pending, std::nullopt);
        if (!confirmed) {
            push_message(chat_, "assistant",
                         std::string(say(zh_, "现在没有等你确认的命令。",
                                         "Nothing is waiting for a go-ahead.")));
            return question(false);
        }
        push_message(chat_, "user", std::string(say(zh_, "写吧", "Go ahead")));
        // Made after the message was added, because question() takes the id of the last one.
        Question result = question(true);
        result.confirmed = std::move(confirmed);
        return result;
    }

private:
    // Must be called after the last change to the chat, since its id decides under which message
    // the model's answer is looked up. The id is empty for a chat without messages.
    Question question(bool for_model) const {
        return {
            session_.place, chat_.messages.empty() ? "" : chat_.messages.back().id, {}, for_model};
    }

    const fs::path& config_dir_;
    MeSession& session_;
    MeChat& chat_;
    bool zh_;
};

// Changes the chat in which a question was asked, unless the question is gone: then it was cleared
// or cut, and nobody wants the answer.
template <class Change>
Result<bool> change_chat_of(const fs::path& config_dir, const Question& question, Change change) {
    // The lock is held from loading to saving, so no change made under the same lock in between is
    // lost.
    const SessionLock lock(config_dir);
    MeChat chat = load_chat(config_dir, question.place);
    const auto asked = std::find_if(chat.messages.begin(), chat.messages.end(),
                                    [&](const auto& message) { return message.id == question.id; });
    // A missing question is no error: false tells the caller that nothing was changed or saved.
    if (asked == chat.messages.end()) return false;
    // The message is passed as a reference into the chat's own list. The change must not use it
    // any more once it has added messages, because the list may move.
    change(chat, *asked);
    if (auto saved = save_chat(config_dir, question.place, std::move(chat)); !saved)
        return saved.error();
    return true;
}

// The endpoint is taken by value, as a coroutine may go on after the caller's temporary is gone.
// Every failure gives an empty result, so missing traffic figures never stop an answer.
net::Task<std::optional<policy::TrafficStatsView>> live_traffic(ModelEndpoint endpoint) {
    using namespace std::chrono_literals;
    net::Call call("GET", endpoint.base_url + "/v1/_ravo/traffic",
                   {{"Authorization", "Bearer " + endpoint.client_key}}, {}, 2s);
    call.direct = true;
    const auto response = co_await net::send(std::move(call));
    if (!response) co_return std::nullopt;
    const auto text = co_await net::read_all(*response->body);
    if (!text) co_return std::nullopt;
    const auto traffic = core::read_json<policy::TrafficStatsView>(*text);
    if (!traffic) co_return std::nullopt;
    co_return *traffic;
}

// "✓" or what went wrong: the user has agreed to this command and wants to know about it first.
std::string confirmed_line(bool zh, const MeStep& step, const fs::path& work_dir) {
    if (step.succeeded())
        return fmt::format(fmt::runtime(say(zh,
                                            "✓ 已写入当前目录：\n{}\n点上面「打开目录」可在访达里"
                                            "查看。",
                                            "✓ Wrote under:\n{}\nUse Open folder above to view in "
                                            "Finder.")),
                           work_dir.string());
    // The format is chosen at run time and not checked by the compiler, so both languages need the
    // same placeholders: three here, one above. A command that ended with 1 after its time ran out
    // gives "exit 1, timed out"; without an exit code it says "none".
    return fmt::format(
        fmt::runtime(say(zh, "写入未成功（exit {}{}）。工作目录仍是：\n{}",
                         "Write did not succeed (exit {}{}). Working directory is still:\n{}")),
        step.exit_code ? std::to_string(*step.exit_code) : "none",
        step.timed_out ? ", timed out" : "", work_dir.string());
}

// The address of the gateway that answers, whoever runs it; without one, of this program's own.
net::Task<Result<std::string>> ensure_gateway_running(app::AppRuntime& runtime) {
    // A gateway that already answers is used as it is, and one is started only if none does.
    const auto answering = co_await runtime.find_reachable_listen_port();
    if (!answering) {
        // Starting blocks, so it is moved away from the thread that runs the coroutines.
        const auto started = co_await net::run_blocking([&] { return runtime.gateway().start(); });
        if (!started) co_return core::Error{policy::format_gateway_start_error(started.error())};
    }
    // Asked for only now, so that the address fits the gateway that runs after a possible start.
    const settings::AppConfig config = co_await runtime.config_with_listen_port();
    co_return config.listen_url();
}

// The model's part of a turn.
class Speaker {
public:
    Speaker(app::AppRuntime& runtime, ProgressSink& progress, bool zh, MeAuthMode mode,
            StopSwitch stop)
        : runtime_(runtime), progress_(progress), zh_(zh), mode_(mode), stop_(std::move(stop)) {}

    // Fails only when there is no place to work in.
    Result<LoopResult> speak(const Question& question, std::vector<MeMessage> messages) {
        const auto work_dir = ensure_work_dir(runtime_.config_dir(), question.place);
        if (!work_dir) return work_dir.error();
        // What has not been started waits on.
        const auto without_model = [&](std::string_view reply) {
            // The confirmed command is handed back as pending. The turn writes it into the chat
            // again, so the user can agree once more after a failed connection.
            return LoopResult{std::string(reply), {}, question.confirmed};
        };
        progress_.thinking(say(zh_, "我去接通网关", "Connecting the gateway"));
        const auto base_url =
            runtime_.wait(unless_stopped(ensure_gateway_running(runtime_), stop_));
        // A stop also arrives as an error, so it has to be told apart before the message of a real
        // failure is shown.
        if (!base_url && was_stopped(base_url.error())) return without_model(stop_line(zh_));
        if (!base_url) return without_model(base_url.error().message);
        // The snapshot is held until the end of the call, because provider is a pointer that was
        // obtained from it.
        const settings::ConfigSnapshot config = runtime_.config_store->config();
        const settings::ProviderConfig* provider = gateway::primary_provider(*config);
        if (!provider)
            return without_model(
                say(zh_, "还没有选中的模型。先到「模型配置」里启用一个，我才能想事情。",
                    "No model is selected. Enable one under Models, and then I can think."));

        const ModelCall call{{*base_url, takeover::client_api_key_for_config(*config),
                              settings::public_model_id(*provider)},
                             progress_,
                             zh_,
                             stop_};
        LoopTask task{.shell = {*work_dir, runtime_.environment()}, .stop = stop_};
        // The prompt is built before the messages are moved into the task, as it needs the user's
        // last words from them.
        task.system_prompt = system_prompt_with_brief_and_memory(
            zh_, {*work_dir, projects_root(runtime_.config_dir()), runtime_.config_dir(),
                  place_line(zh_, question.place),
                  AssistantMemory::load(runtime_.config_dir()).prompt_block(zh_),
                  brief(*config, *provider, call.endpoint, last_user_text(messages))});
        task.messages = std::move(messages);
        task.zh = zh_;
        task.mode = mode_;
        task.confirmed = question.confirmed;
        // Turns the asynchronous call into one that the loop can wait for. It refers to local
        // variables, so the task must not outlive this function.
        task.ask_model = [&](json::array asked) {
            return runtime_.wait(stream_via_gateway(call, std::move(asked)));
        };
        LoopResult result = run_loop(task, progress_);
        // Relies on the loop running the confirmed command before anything else, so that the first
        // step is the one the user agreed to. Without any step there is nothing to report.
        if (question.confirmed && !result.steps.empty()) {
            const std::string line = confirmed_line(zh_, result.steps.front(), *work_dir);
            // The model may have said nothing after the command; then the line stands alone,
            // without empty lines after it.
            result.reply = core::trim(result.reply).empty() ? line : line + "\n\n" + result.reply;
        }
        return result;
    }

private:
    std::string brief(const settings::AppConfig& config, const settings::ProviderConfig& provider,
                      const ModelEndpoint& endpoint, std::string_view ask) {
        const store::Store store{runtime_.config_dir(), runtime_.user()};
        LocalFacts facts{config.active_takeover_ids, store::list_local_skills(store), {}};
        // Repositories that can't be loaded are simply missing from the facts; the answer doesn't
        // fail because of them.
        if (const auto repos = store::load_repos(store))
            for (const auto& repo : *repos) facts.repos.push_back(repo.label());
        const fs::path& log_file = runtime_.config_store->paths().log_file;
        return assistant_brief(zh_, facts) +
               gateway_facts_block(
                   zh_, {endpoint.base_url, platform::latest_log_file(log_file).value_or(log_file),
                         config.providers, provider, runtime_.wait(live_traffic(endpoint))}) +
               skill_hints_for_ask(zh_, ask, facts.skills, store.paths);
    }

    app::AppRuntime& runtime_;
    ProgressSink& progress_;
    const bool zh_;
    const MeAuthMode mode_;
    const StopSwitch stop_;
};

}  // namespace

Result<MeView> turn(app::AppRuntime& runtime, ProgressSink& progress, bool zh, Turn turn,
                    MeAuthMode mode, std::stop_token ending) {
    // Made first, so that a stop also counts while the user's part is being stored or the turn
    // waits for another one.
    const StopSwitch stop = stop_switch(std::move(ending));
    const fs::path& config_dir = runtime.config_dir();
    Question question;
    // Storing ends here, before the wait for the model. A further message can thus be stored while
    // an earlier one is still being answered.
    auto begun = with_session(config_dir, [&](MeSession& session) -> Result<MeView> {
        auto asked = std::visit(Intaker(config_dir, session, zh), turn);
        if (!asked) return asked.error();
        question = std::move(*asked);
        return view_of(config_dir, session);
    });
    // A failure returns here, and so does a turn that needs no model: its view already shows
    // everything.
    if (!begun || !question.for_model) return begun;

    // Static, so it is shared by all chats in this process: the model works on one turn at a time.
    static std::timed_mutex one_at_a_time;
    // Not locked at once. The loop tries for 40 ms at a time, so that a stop is noticed while
    // waiting. After a stop it goes on without the lock, and the lock object then has nothing to
    // release.
    std::unique_lock turn_of_the_model(one_at_a_time, std::defer_lock);
    while (!stop() && !turn_of_the_model.try_lock_for(std::chrono::milliseconds(40))) {
    }
    // Another turn may have ended meanwhile. What it holds back was never seen when this one began.
    std::vector<MeMessage> messages;
    const auto wanted =
        change_chat_of(config_dir, question, [&](MeChat& chat, const MeMessage& asked) {
            // Copied before the pending command is dropped, so a note about that is not part of
            // what the model reads.
            messages = chat.messages;
            // Moves the question to the end of the copy, since an earlier turn may have filed its
            // answer below it. With q2 asked, q1, q2, a1 becomes q1, a1, q2. The stored chat keeps
            // its order.
            const auto place = messages.begin() + (&asked - chat.messages.data());
            std::rotate(place, place + 1, messages.end());
            drop_pending_with_reason(chat, say(zh, kHeldOff, kHeldOffEnglish));
        });
    if (!wanted) return wanted.error();
    // The chat was cleared or cut while this turn waited, so the model isn't asked at all.
    if (!*wanted) return me_status(config_dir);

    const auto spoken = Speaker(runtime, progress, zh, mode, stop).speak(question, messages);
    // Files before any error is returned, so that a confirmed command is put back even if speaking
    // failed. If the question has gone meanwhile, the answer is dropped without an error.
    const auto filed = change_chat_of(config_dir, question, [&](MeChat& chat, const MeMessage&) {
        // After a success the loop decides what waits; after a failure the command that was agreed
        // to waits again.
        chat.pending = spoken ? spoken->pending : question.confirmed;
        if (spoken) push_message(chat, "assistant", spoken->reply, spoken->steps);
    });
    if (!spoken) return spoken.error();
    if (!filed) return filed.error();
    return me_status(config_dir);
}

// Reaches all turns that have begun, also those that still wait for the model.
void stop_turns() {
    ++stops;
}

}  // namespace ravo::agent

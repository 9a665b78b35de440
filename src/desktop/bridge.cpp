#include "desktop/bridge.hpp"

#include "core/text.hpp"
#include "desktop/glib.hpp"
#include "desktop/main_thread.hpp"
#include "desktop/pages.hpp"

namespace ravo::desktop {
namespace {

using commands::Answer;

constexpr const char* kName = "ravo";

// Each result is put into an object, so that a page can tell an error from a value. Pages get
// errors as plain text.
constexpr const char* kScript = R"js(
(() => {
    const port = window.webkit.messageHandlers.ravo;
    const listeners = new Set();
    window.ravo = Object.freeze({
        async invoke(name, args = {}) {
            const answer = JSON.parse(await port.postMessage(JSON.stringify([name, args])));
            if ("failed" in answer) throw answer.failed;
            return answer.value;
        },
        listen(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        deliver(event, payload) {
            for (const listener of listeners) listener(event, JSON.parse(payload));
        },
    });
})();
)js";

// A call of a page that waits for its result. Only the main thread may use or destroy it.
class Call {
public:
    static std::shared_ptr<Call> of(JSCValue* message, WebKitScriptMessageReply* reply) {
        return {new Call(message, reply),
                [](Call* call) { on_main_thread([call] { delete call; }); }};
    }
    Call(const Call&) = delete;
    ~Call() {
        answer(core::Error{"程序正在退出"});
        webkit_script_message_reply_unref(reply_);
    }

    void answer(const Answer& answer) {
        if (std::exchange(answered_, true)) return;
        json::object envelope;
        if (answer)
            envelope.emplace("value", *answer);
        else
            envelope.emplace("failed", answer.error().message);
        const Object<JSCValue> text(
            jsc_value_new_string(context_.get(), core::write_compact(envelope).c_str()));
        webkit_script_message_reply_return_value(reply_, text.get());
    }

private:
    Call(JSCValue* message, WebKitScriptMessageReply* reply)
        : context_(JSC_CONTEXT(g_object_ref(jsc_value_get_context(message)))),
          reply_(webkit_script_message_reply_ref(reply)) {}

    Object<JSCContext> context_;
    WebKitScriptMessageReply* reply_;
    bool answered_ = false;
};

struct Port {
    WebKitWebView* view;
    commands::Context context;
};

net::Task<void> carry(commands::Context context, const commands::Command& command,
                      json::value arguments, std::shared_ptr<Call> call) {
    const commands::WindowArguments given(command.name, arguments);
    Answer answer = co_await commands::invoke(command, context, given);
    on_main_thread([call = std::move(call), answer = std::move(answer)] { call->answer(answer); });
}

gboolean receive(WebKitUserContentManager*, JSCValue* message, WebKitScriptMessageReply* reply,
                 void* data) {
    const Port& port = *static_cast<Port*>(data);
    const auto call = Call::of(message, reply);
    const Text text(jsc_value_to_string(message));
    auto given = core::parse_json(text.get());
    const auto* list = given ? given->if_array() : nullptr;
    const auto name = list && list->size() == 2 ? core::as_text(&(*list)[0]) : std::nullopt;
    if (!name || !is_own_page(webkit_web_view_get_uri(port.view))) {
        call->answer(core::Error{"Command not allowed"});
        return TRUE;
    }
    const commands::Command* command = commands::find_window_command(*name);
    if (!command) {
        call->answer(core::Error{"Command " + std::string(*name) + " not found"});
        return TRUE;
    }
    json::value arguments = (*list)[1];
    if (command->at_once) {
        const commands::WindowArguments at_hand(command->name, arguments);
        auto task = commands::invoke(*command, port.context, at_hand);
        task.start();
        call->answer(task.take());
        return TRUE;
    }
    port.context.runtime.loops().start(
        [context = port.context, command, arguments = std::move(arguments), call] {
            return carry(context, *command, arguments, call);
        });
    return TRUE;
}

}  // namespace

void add_bridge(WebKitUserContentManager* manager, WebKitWebView* view,
                const commands::Context& context) {
    WebKitUserScript* script =
        webkit_user_script_new(kScript, WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                               WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
    webkit_user_content_manager_add_script(manager, script);
    webkit_user_script_unref(script);
    g_signal_connect_data(
        manager, "script-message-with-reply-received::ravo", G_CALLBACK(receive),
        new Port{view, context}, [](void* port, GClosure*) { delete static_cast<Port*>(port); },
        GConnectFlags(0));
    webkit_user_content_manager_register_script_message_handler_with_reply(manager, kName, nullptr);
}

void send_event(WebKitWebView* view, std::string_view event, const json::value& payload) {
    GVariantDict arguments;
    g_variant_dict_init(&arguments, nullptr);
    g_variant_dict_insert(&arguments, "event", "s", std::string(event).c_str());
    g_variant_dict_insert(&arguments, "payload", "s", core::write_compact(payload).c_str());
    webkit_web_view_call_async_javascript_function(view, "window.ravo?.deliver(event, payload)", -1,
                                                   g_variant_dict_end(&arguments), nullptr, nullptr,
                                                   nullptr, nullptr, nullptr);
}

}  // namespace ravo::desktop

/*
 * Tests the conversion by feeding it upstream text and reading the events as a client would.
 * messages_events runs a whole stream through feed and finish, and Client rebuilds the message
 * from the result while it checks the order of the events. The recorded streams are also compared
 * with the other route, where collect_chat_stream first gathers the answer and
 * chat_json_to_messages_body converts it in one go. The two routes must agree on content, usage
 * and stop reason.
 */
#include "gateway/protocol/messages_stream.hpp"

#include <gmock/gmock.h>

#include <set>

#include "core/testing.hpp"
#include "core/text.hpp"
#include "gateway/protocol/chat_stream_collector.hpp"
#include "gateway/protocol/messages_answer.hpp"
#include "gateway/protocol/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

// Returns what the client gets, up to "[DONE]", when the upstream's bytes arrive in pieces of
// `step`.
std::string messages_events(std::string_view upstream, std::size_t step = std::string::npos) {
    MessagesStream stream("m");
    std::string events;
    // The default step is larger than any input, so std::min cuts it down to the size and
    // everything goes in as one piece.
    for (; !upstream.empty(); upstream.remove_prefix(std::min(step, upstream.size())))
        events += stream.feed(upstream.substr(0, step));
    // The leading line break completes a last line that has none, as in the second recorded
    // stream. If the upstream already sent "[DONE]", this second one adds no event.
    events += stream.feed("\ndata: [DONE]\n\n");
    events += stream.finish().value();
    // The id is random and would spoil comparisons. The 42 characters are the opening quote, msg_,
    // the 36 characters of the UUID and the closing quote. An error without a message has no id to
    // replace.
    if (const auto id = events.find("\"msg_"); id != std::string::npos)
        events.replace(id, 42, "\"ID\"");
    return events;
}

// Both arguments are pasted in as raw JSON. A finish reason therefore brings its own quotes, as in
// R"("stop")", while the default is the literal null.
std::string chunk(std::string_view delta, std::string_view finish_reason = "null") {
    return "data: {\"choices\":[{\"delta\":" + std::string(delta) +
           ",\"finish_reason\":" + std::string(finish_reason) + "}]}\n\n";
}

// Puts a message together like a client, and reports everything that a client would not accept.
class Client {
public:
    explicit Client(const std::string& events) {
        // An event's name and its data are on separate lines, so name_ carries the name over to
        // the data line that follows.
        for (std::string_view frame : core::split(events, '\n')) {
            if (frame.starts_with("event: ")) name_ = frame.substr(7);
            if (frame.starts_with("data: ")) take(parsed(frame.substr(6)));
        }
    }

    json::object message;
    std::string error;

private:
    void take(const json::value& event) {
        const std::string type(event.at("type").as_string());
        // The name in the event line must repeat the type inside the data. This is also the one
        // check that a ping or message_stop gets besides the one below.
        EXPECT_EQ(type, name_);
        EXPECT_TRUE(error.empty()) << "an event after the error: " << type;
        if (type == "message_start") {
            message = event.at("message").as_object();
        } else if (type == "content_block_start") {
            // A new block's index must equal the number of blocks so far, which rules out gaps and
            // repeats.
            EXPECT_EQ(event.at("index").to_number<std::size_t>(), content().size());
            open_.insert(content().size());
            content().push_back(event.at("content_block"));
        } else if (type == "content_block_delta") {
            const auto index = event.at("index").to_number<std::size_t>();
            // A delta is accepted only between the start and the stop of its block.
            EXPECT_TRUE(open_.contains(index));
            // Text and thoughts grow directly in their block. Pieces of a tool's input are no
            // valid JSON on their own, for instance {"pa and then th":"a"}, so they are gathered
            // in inputs_ until the block stops.
            for (const auto& [member, text] : event.at("delta").as_object())
                if (member == "partial_json")
                    inputs_[index] += text.as_string();
                else if (member != "type")
                    content()[index].at(member).as_string() += text.as_string();
        } else if (type == "content_block_stop") {
            const auto index = event.at("index").to_number<std::size_t>();
            // Erasing must remove exactly one entry. A second stop, or a stop for a block that
            // never started, gives 0.
            EXPECT_EQ(open_.erase(index), 1u);
            // A call without any input delta has no entry here and keeps the empty object from its
            // start.
            if (inputs_.contains(index)) content()[index].at("input") = parsed(inputs_[index]);
        } else if (type == "message_delta") {
            // Every block must have stopped before the message gets its stop reason.
            EXPECT_TRUE(open_.empty());
            for (const auto& member : event.at("delta").as_object())
                message[member.key()] = member.value();
            // Counts are merged one by one, so a count that is missing here keeps its value from
            // message_start.
            for (const auto& count : event.at("usage").as_object())
                message["usage"].as_object()[count.key()] = count.value();
        } else if (type == "error") {
            error = event.at("error").at("message").as_string();
        }
    }
    json::array& content() { return message["content"].as_array(); }

    std::string name_;
    std::set<std::size_t> open_;
    std::map<std::size_t, std::string> inputs_;
};

TEST(MessagesStream, TellsTextAsItComes) {
    // Compares the raw text, so even the order of the members counts. The finish reason comes
    // without usage, which is why the ending waits for "[DONE]". No count was reported, so
    // output_tokens is 5, the length of "Hello", and input_tokens is missing.
    EXPECT_EQ(
        messages_events(chunk(R"({"content":"Hel"})") + chunk(R"({"content":"lo"})", R"("stop")") +
                        "data: [DONE]\n\n"),
        "event: message_start\n"
        R"(data: {"message":{"content":[],"id":"ID","model":"m","role":"assistant",)"
        R"("stop_reason":null,"stop_sequence":null,"type":"message",)"
        R"("usage":{"input_tokens":0,"output_tokens":0}},"type":"message_start"})"
        "\n\nevent: ping\ndata: {\"type\":\"ping\"}\n\n"
        "event: content_block_start\n"
        R"(data: {"content_block":{"text":"","type":"text"},"index":0,"type":"content_block_start"})"
        "\n\nevent: content_block_delta\n"
        R"(data: {"delta":{"text":"Hel","type":"text_delta"},"index":0,"type":"content_block_delta"})"
        "\n\nevent: content_block_delta\n"
        R"(data: {"delta":{"text":"lo","type":"text_delta"},"index":0,"type":"content_block_delta"})"
        "\n\nevent: content_block_stop\ndata: {\"index\":0,\"type\":\"content_block_stop\"}\n\n"
        "event: message_delta\n"
        R"(data: {"delta":{"stop_reason":"end_turn","stop_sequence":null},"type":"message_delta","usage":{"output_tokens":5}})"
        "\n\nevent: message_stop\ndata: {\"type\":\"message_stop\"}\n\n");
}

// The streams of different upstreams, and the message that the client must have in the end.
const struct {
    // Starts with the upstream's own bytes, including its line endings and whether it sends
    // "[DONE]".
    std::string upstream;
    const char* content;
    // Cached tokens are not counted twice: 2534 prompt tokens with 2500 of them cached give 34
    // input tokens and 2500 read from the cache.
    const char* usage;
} kRecorded[] = {
    // Thoughts, text and two calls at once; the usage comes last.
    {chunk(R"({"role":"assistant","content":null,"reasoning_content":"想"})") +
         chunk(R"({"reasoning_content":"一想"})") + chunk(R"({"content":"好 🙂"})") +
         chunk(
             R"({"tool_calls":[{"index":0,"id":"c0","type":"function","function":{"name":"read","arguments":""}}]})") +
         chunk(R"({"tool_calls":[{"index":0,"function":{"arguments":"{\"pa"}}]})") +
         chunk(
             R"({"tool_calls":[{"index":1,"id":"c1","function":{"name":"list","arguments":"{}"}}]})") +
         chunk(R"({"tool_calls":[{"index":0,"function":{"arguments":"th\":\"a\"}"}}]})") +
         chunk("{}", R"("tool_calls")") +
         "data: {\"choices\":[],\"usage\":{\"prompt_tokens\":2534,\"completion_tokens\":27,"
         "\"prompt_tokens_details\":{\"cached_tokens\":2500}}}\n\n"
         "data: [DONE]\n\n",
     R"([{"type":"thinking","thinking":"想一想","signature":""},{"type":"text","text":"好 🙂"},
         {"type":"tool_use","id":"c0","name":"read","input":{"path":"a"}},
         {"type":"tool_use","id":"c1","name":"list","input":{}}])",
     R"({"input_tokens":34,"cache_read_input_tokens":2500,"output_tokens":27})"},
    // There is no blank after the colon, every chunk has an empty finish reason and the usage, the
    // calls have no number, and there is no end.
    {"data:{\"choices\":[{\"delta\":{\"reasoning\":\"so\"},\"finish_reason\":\"\"}]}\r\n\r\n"
     "data:{\"choices\":[{\"delta\":{\"tool_calls\":[{\"id\":\"a\",\"function\":{\"name\":\"x\","
     "\"arguments\":\"{\\\"n\\\":1}\"}}]},\"finish_reason\":\"\"}],"
     "\"usage\":{\"prompt_tokens\":9,\"completion_tokens\":3}}\r\n\r\n"
     "data:{\"choices\":[{\"delta\":{\"tool_calls\":[{\"id\":\"b\",\"function\":{\"name\":\"y\","
     "\"arguments\":{\"n\":2}}}]},\"finish_reason\":\"length\"}],"
     "\"usage\":{\"prompt_tokens\":9,\"completion_tokens\":8}}",
     R"([{"type":"thinking","thinking":"so","signature":""},
         {"type":"tool_use","id":"a","name":"x","input":{"n":1}},
         {"type":"tool_use","id":"b","name":"y","input":{"n":2}}])",
     R"({"input_tokens":9,"output_tokens":8})"},
    // The model declines.
    {"data: {\"choices\":[{\"delta\":{\"content\":null,\"refusal\":\"No\"}}]}\n"
     "data: {\"choices\":[{\"delta\":{\"refusal\":\".\"},\"finish_reason\":\"stop\"}],"
     "\"usage\":{\"prompt_tokens\":1,\"completion_tokens\":2}}\n",
     R"([{"type":"text","text":"No."}])", R"({"input_tokens":1,"output_tokens":2})"},
    // The whole answer in one event.
    {"data: {\"choices\":[{\"message\":{\"content\":\"all\",\"reasoning_content\":\"r\"},"
     "\"finish_reason\":\"stop\"}],\"usage\":{\"prompt_tokens\":1,\"completion_tokens\":2}}\n",
     R"([{"type":"thinking","thinking":"r","signature":""},{"type":"text","text":"all"}])",
     R"({"input_tokens":1,"output_tokens":2})"},
};

TEST(MessagesStream, GivesTheMessageThatTheWholeAnswerGives) {
    for (const auto& [upstream, content, usage] : kRecorded) {
        // The collected answer serves as the reference. It is first checked against the literals
        // of the table, so that both routes can't be wrong in the same way unnoticed.
        const std::string whole = collect_chat_stream(upstream).value();
        json::value expected = parsed(chat_json_to_messages_body(whole, "m").value());
        EXPECT_EQ(expected.at("content"), parsed(content));
        EXPECT_EQ(expected.at("usage"), parsed(usage));
        expected.at("id") = "ID";
        // The second stream is the collected answer played back as events. It may be cut into
        // other pieces than the recording, but the client must end up with the same message.
        for (const auto& events : {upstream, replay_chat_answer(whole).value()})
            EXPECT_EQ(json::value(Client(messages_events(events)).message), expected) << events;
    }
}

TEST(MessagesStream, TellsWhyTheMessageEnds) {
    // The call has a name but no arguments, so it does not count as cut off. That lets the case
    // with the finish reason null end normally at "[DONE]".
    const char* call = R"({"tool_calls":[{"index":0,"id":"c","function":{"name":"f"}}]})";
    const struct {
        const char *message, *finish_reason, *stop_reason;
    } cases[] = {
        {R"({"content":"a"})", R"("stop")", "end_turn"},
        {R"({"content":"a"})", R"("length")", "max_tokens"},
        {R"({"content":"a"})", R"("content_filter")", "refusal"},
        {call, R"("tool_calls")", "tool_use"},
        {call, R"("stop")", "tool_use"},
        {call, "null", "tool_use"},
        {call, R"("length")", "max_tokens"},
    };
    // An opened call turns "stop" or a missing reason into tool_use, but "length" still gives
    // max_tokens, because the call may be incomplete.
    for (const auto& c : cases) {
        const std::string events = chunk(c.message, c.finish_reason);
        EXPECT_EQ(Client(messages_events(events)).message["stop_reason"], c.stop_reason) << events;
        // The route through the whole answer must give the same reason.
        const auto whole = chat_json_to_messages_body(collect_chat_stream(events).value(), "m");
        EXPECT_EQ(parsed(*whole).at("stop_reason"), c.stop_reason) << events;
    }
}

TEST(MessagesStream, IsTheSameWhereverTheBytesAreCut) {
    for (const auto& recorded : kRecorded) {
        const std::string events = messages_events(recorded.upstream);
        // Steps from 1 to 19 bytes split line endings, JSON strings and the characters of several
        // bytes, such as the three bytes of 想. Equal output shows that the pieces are joined
        // before they are read.
        for (std::size_t step = 1; step < 20; ++step)
            EXPECT_EQ(messages_events(recorded.upstream, step), events) << step;
    }
}

// None of these streams but two has a finish reason, so the others open their late calls and close
// their blocks only at "[DONE]". In the first case the empty id of the second fragment must not
// replace "c". Without an id, the call's number makes one: index 2 becomes tool_2. A call with
// neither id nor name leaves no block at all.
TEST(MessagesStream, OpensBlocksWhenTheyAreKnown) {
    const struct {
        const char* name;
        std::string upstream;
        const char* content;
    } cases[] = {
        {"the name comes after the arguments",
         chunk(R"({"tool_calls":[{"index":0,"id":"c","function":{"arguments":"{\"a\""}}]})") +
             chunk(
                 R"({"tool_calls":[{"index":0,"id":"","function":{"name":"run","arguments":":1}"}}]})"),
         R"([{"type":"tool_use","id":"c","name":"run","input":{"a":1}}])"},
        {"no id at all", chunk(R"({"tool_calls":[{"index":2,"function":{"name":"run"}}]})"),
         R"([{"type":"tool_use","id":"tool_2","name":"run","input":{}}])"},
        {"no name at all",
         chunk(R"({"tool_calls":[{"id":"c","function":{"arguments":"{\"a\":1}"}}]})",
               R"("tool_calls")"),
         R"([{"type":"tool_use","id":"c","name":"tool","input":{"a":1}}])"},
        {"neither", chunk(R"({"tool_calls":[{"function":{"arguments":"{}"}}]})"), "[]"},
        {"text after a call is a new block",
         chunk(R"({"content":"a"})") +
             chunk(R"({"tool_calls":[{"id":"c","function":{"name":"run"}}]})") +
             chunk(R"({"content":"b"})"),
         R"([{"type":"text","text":"a"},{"type":"tool_use","id":"c","name":"run","input":{}},
             {"type":"text","text":"b"}])"},
        {"nothing follows the finish reason",
         chunk(R"({"content":"a"})", R"("stop")") + chunk(R"({"content":"b"})"),
         R"([{"type":"text","text":"a"}])"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Client(messages_events(c.upstream)).message["content"], parsed(c.content))
            << c.name;
}

TEST(MessagesStream, ClosesTextBeforeThoughts) {
    const std::string events =
        messages_events(chunk(R"({"reasoning_content":"a"})") + chunk(R"({"content":"b"})"));
    // The thoughts came first and have index 0, the text has index 1. Both are open at the end,
    // and the text must stop first.
    EXPECT_LT(events.find(R"({"index":1,"type":"content_block_stop"})"),
              events.find(R"({"index":0,"type":"content_block_stop"})"));
}

TEST(MessagesStream, EndsWithTheUpstreamsErrorAndNothingElse) {
    const core::LogCapture log;
    const std::string error = "data: {\"error\":{\"message\":\"no credit\",\"type\":\"x\"}}\n\n";
    // The error is the first thing to arrive, so not even message_start may come before it, and
    // the "[DONE]" after it adds nothing.
    EXPECT_EQ(messages_events(error + "data: [DONE]\n\n"),
              "event: error\n"
              "data: {\"error\":{\"message\":\"no "
              "credit\",\"type\":\"api_error\"},\"type\":\"error\"}\n\n");
    // Here the message has already begun. The chunk with "b" comes after the error and must not
    // produce an event, which Client would report.
    const Client client(
        messages_events(chunk(R"({"content":"a"})") + error + chunk(R"({"content":"b"})")));
    EXPECT_EQ(client.error, "no credit");
    // The null is the one from message_start, as no message_delta came to replace it.
    EXPECT_TRUE(client.message.at("stop_reason").is_null());
    EXPECT_TRUE(log.has("upstream SSE returned error JSON error=no credit"));
}

TEST(MessagesStream, NeverEndsHalfACallAsAMessage) {
    const std::string half =
        chunk(R"({"tool_calls":[{"id":"c","function":{"name":"run","arguments":"{\"a"}}]})");
    // The arguments stop at {"a and no finish reason explains it. So "[DONE]" must lead to an
    // error and not to an ordinary end.
    EXPECT_NE(Client(messages_events(half)).error, "");
    EXPECT_FALSE(collect_chat_stream(half));
}

// The limit lies somewhere between 500 and 5000 calls. The collector must refuse the larger stream
// with the same message, so that clients see one error on either route.
TEST(MessagesStream, FailsWhenThereAreTooManyCalls) {
    EXPECT_EQ(Client(messages_events(stream_of_calls(500))).error, "");
    EXPECT_EQ(Client(messages_events(stream_of_calls(5000))).error, kTooManyToolCalls);
    EXPECT_EQ(collect_chat_stream(stream_of_calls(5000)).error().message, kTooManyToolCalls);
}

TEST(MessagesStream, FailsWhenTheUpstreamEndsTooEarly) {
    MessagesStream stream("m");
    stream.feed(chunk(R"({"content":"four"})"));
    // There is neither a finish reason nor "[DONE]" yet, so this end is too early. The failure
    // does not finish the stream, and the next feed continues it.
    EXPECT_FALSE(stream.finish());
    // The finish reason alone does not end the message, since usage may still follow.
    EXPECT_THAT(stream.feed(chunk("{}", R"("length")")),
                testing::Not(testing::HasSubstr("message_stop")));
    // With the finish reason known, the same call now succeeds. No usage came, so the four
    // characters of "four" are the output count.
    const std::string end = stream.finish().value();
    EXPECT_THAT(end, testing::HasSubstr("\"max_tokens\""));
    EXPECT_THAT(end, testing::HasSubstr("\"output_tokens\":4"));
    // The message has ended, so a further call succeeds with no events and does not repeat the
    // ending.
    EXPECT_EQ(stream.finish().value(), "");
}

TEST(MessagesStream, AnEmptyUpstreamIsAnEmptyMessage) {
    // Just the "[DONE]" from messages_events arrives. end_message then has to send message_start
    // itself, and without a finish reason or a call the stop reason is end_turn.
    const json::object message = Client(messages_events("")).message;
    EXPECT_EQ(message.at("content"), json::array());
    EXPECT_EQ(message.at("stop_reason"), "end_turn");
}

}  // namespace
}  // namespace ravo::protocol

// The requests that the benchmark sends, in each of the three protocols.
#pragma once

#include <string>

namespace bench {

enum class Protocol { Chat, Messages, Responses };

// Returns a short question that is answered at once.
std::string small_request();
// Returns a short question whose answer is a stream with this number of events.
std::string stream_request(Protocol protocol, int events);
// Returns a short question for a vendor that is far away.
std::string far_request();
// Returns a request of a coding agent after an hour of work: 400 messages and 40 tools, 0.7 MB.
std::string agent_request(Protocol protocol);

}  // namespace bench

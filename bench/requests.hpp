// What the clients of the benchmark ask, in each of the three protocols.
#pragma once

#include <string>

namespace bench {

enum class Protocol { Chat, Messages, Responses };

// One question, answered at once.
std::string small_request();
// The same, answered with so many events.
std::string stream_request(Protocol protocol, int events);
// The same to a vendor whose machine is far away.
std::string far_request();
// What a coding agent sends after an hour of work: 400 messages and 40 tools, 0.7 MB.
std::string agent_request(Protocol protocol);

}  // namespace bench

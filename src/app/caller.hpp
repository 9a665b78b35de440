// From where the user asks for an operation.
//
// The owner of this machine may do everything with it. A user of the console on another machine
// only has a key, and a key must not be enough to start programs here.
#pragma once

namespace ravo::app {

enum class Caller { AtThisMachine, Remote };

}  // namespace ravo::app

// What tests do with answers.
#pragma once

#include <string>

#include "net/http.hpp"
#include "net/job.hpp"

namespace ravo::net {

// The whole body of an answer that is ready and needs no loop.
inline std::string body_text(const Response& response) {
    Job job(read_all(*response.body));
    return job.take().value();
}

}  // namespace ravo::net

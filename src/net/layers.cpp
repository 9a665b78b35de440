#include "net/layers.hpp"

#include "core/clock.hpp"
#include "core/log.hpp"

namespace ravo::net {

namespace log = core::log;

Handler allow_any_origin(Handler next) {
    return [next = std::move(next)](Request request) -> Task<Response> {
        if (request.method == "OPTIONS" && request.headers.has("access-control-request-method"))
            co_return Response{200,
                               {{"access-control-allow-origin", "*"},
                                {"access-control-allow-methods", "*"},
                                {"access-control-allow-headers", "*"}}};
        Response response = co_await next(std::move(request));
        response.headers.set("access-control-allow-origin", "*");
        co_return response;
    };
}

Handler log_requests(Handler next) {
    return [next = std::move(next)](Request request) -> Task<Response> {
        const auto start = core::Clock::system().steady();
        const std::string method = request.method;
        const std::string path = request.path;
        log::debug("request", {{"method", method}, {"path", path}});
        Response response = co_await next(std::move(request));
        const auto took = core::Clock::system().steady() - start;
        const auto level = response.status >= 500 ? log::Level::Error : log::Level::Debug;
        log::write(level, "answer",
                   {{"method", method},
                    {"path", path},
                    {"status", response.status},
                    {"ms", std::chrono::duration_cast<std::chrono::milliseconds>(took).count()}});
        co_return response;
    };
}

}  // namespace ravo::net

#include "net/router.hpp"

#include "core/text.hpp"

namespace ravo::net {

void Router::add(std::string method, std::string path, Handler handler) {
    paths_[std::move(path)][std::move(method)] = std::move(handler);
}

void Router::otherwise(Handler handler) {
    otherwise_ = std::move(handler);
}

void Router::wrap(Layer layer) {
    layers_.push_back(std::move(layer));
}

Handler Router::handler() const {
    Handler handler = [paths = paths_, otherwise = otherwise_](Request request) -> Task<Response> {
        const auto path = paths.find(request.path);
        if (path == paths.end()) {
            if (!otherwise) co_return Response{404};
            Response response = co_await otherwise(std::move(request));
            co_return response;
        }
        const auto& methods = path->second;
        auto method = methods.find(request.method);
        if (method == methods.end() && request.method == "HEAD") method = methods.find("GET");
        if (method == methods.end()) {
            std::vector<std::string> allowed;
            for (const auto& [name, _] : methods) {
                allowed.push_back(name);
                if (name == "GET" && !methods.contains("HEAD")) allowed.push_back("HEAD");
            }
            co_return Response{405, {{"allow", core::join(allowed, ", ")}}};
        }
        Response response = co_await method->second(std::move(request));
        co_return response;
    };
    for (const auto& layer : layers_) handler = layer(std::move(handler));
    return handler;
}

}  // namespace ravo::net

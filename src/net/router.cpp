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
    Handler handler = [paths = paths_, otherwise = otherwise_](Request request) {
        const auto path = paths.find(request.path);
        if (path == paths.end())
            return otherwise ? otherwise(std::move(request)) : at_once(Response{404});
        const auto& methods = path->second;
        auto method = methods.find(request.method);
        if (method == methods.end() && request.method == "HEAD") method = methods.find("GET");
        if (method != methods.end()) return method->second(std::move(request));
        std::vector<std::string> allowed;
        for (const auto& [name, _] : methods) {
            allowed.push_back(name);
            if (name == "GET" && !methods.contains("HEAD")) allowed.push_back("HEAD");
        }
        return at_once(Response{405, {{"allow", core::join(allowed, ", ")}}});
    };
    for (const auto& layer : layers_) handler = layer(std::move(handler));
    return handler;
}

}  // namespace ravo::net

// Chooses the handler for a path.
//
//     Router router;
//     router.add("GET", "/health", health);
//     router.otherwise(proxy);
//     Handler handler = router.handler();
//
// For HEAD, the handler of GET is called and its body is left out. A known path with an unknown
// method gets status 405 and a list of its methods.
#pragma once

#include <map>

#include "net/http.hpp"

namespace ravo::net {

// A function that puts checks, headers or logging around a handler.
using Layer = std::function<Handler(Handler)>;

class Router {
public:
    void add(std::string method, std::string path, Handler handler);
    // Sets the handler for all other paths.
    void otherwise(Handler handler);
    // Puts a layer around all handlers, also around those that are added later.
    void wrap(Layer layer);

    Handler handler() const;

private:
    std::map<std::string, std::map<std::string, Handler>> paths_;  // by path, then by method
    Handler otherwise_;
    std::vector<Layer> layers_;
};

}  // namespace ravo::net

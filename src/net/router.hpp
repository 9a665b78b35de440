// Which handler answers which path.
//
//     Router router;
//     router.add("GET", "/health", health);
//     router.otherwise(proxy);
//     Handler handler = router.handler();
//
// HEAD is answered by the handler of GET, without its body. A known path asked with another method
// gets 405 and the methods that it has.
#pragma once

#include <map>

#include "net/http.hpp"

namespace ravo::net {

// Wraps a handler: checks, headers, logging.
using Layer = std::function<Handler(Handler)>;

class Router {
public:
    void add(std::string method, std::string path, Handler handler);
    // Every path that has no entry.
    void otherwise(Handler handler);
    // Around everything that was added so far and will be.
    void wrap(Layer layer);

    Handler handler() const;

private:
    std::map<std::string, std::map<std::string, Handler>> paths_;  // path, method
    Handler otherwise_;
    std::vector<Layer> layers_;
};

}  // namespace ravo::net

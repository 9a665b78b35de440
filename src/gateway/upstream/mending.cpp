#include "gateway/upstream/mending.hpp"

#include <algorithm>

#include "core/log.hpp"

namespace ravo::gateway {
namespace {

// A refusal that is about the request's form, not about who asks, where, how often or how much.
bool is_about_form(const UpstreamAnswer& answer) {
    constexpr int kOthers[] = {401, 403, 404, 405, 429};
    return answer.status >= 400 && std::ranges::find(kOthers, answer.status) == std::end(kOthers);
}

}  // namespace

bool Mending::mend(const UpstreamAnswer& refused, const protocol::ChatWay& way,
                   const Rewrite& rewrite) {
    constexpr int kMost = 4;
    if (!is_about_form(refused) || refused.error == latest_ || count_ == kMost) return false;
    const auto ways = protocol::ways_after(way, refused.error);
    if (std::ranges::none_of(ways, rewrite)) return false;
    core::log::warning("上游拒绝了请求中的字段，改写后再问一次",
                       {{"request_id", request_.request_id},
                        {"provider", attempt_.provider.name},
                        {"model", attempt_.provider.model_name}});
    latest_ = refused.error;
    ++count_;
    return true;
}

}  // namespace ravo::gateway

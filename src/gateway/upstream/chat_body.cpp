#include "gateway/upstream/chat_body.hpp"

#include "gateway/protocol/model_rewriter.hpp"
#include "gateway/upstream/forward.hpp"

namespace ravo::gateway {

std::string finish_chat_body(const ProxyRequest& request, const settings::ProviderConfig& provider,
                             const protocol::RequestBody& chat, const protocol::Dialect& dialect) {
    protocol::RequestEdit body(chat);
    apply_rule_body_fields(body, request.effects, request.request_id);
    // Converted bodies name the upstream's model already, and the user's rules may change it.
    if (request.protocol == protocol::ClientProtocol::Chat)
        protocol::rewrite_model(body, provider.model_name, default_max_tokens(request),
                                request.request_id);
    protocol::apply_dialect(body, dialect, request.protocol != protocol::ClientProtocol::Chat);
    return body.text();
}

}  // namespace ravo::gateway

#include "desktop/pages.hpp"

#include "desktop/glib.hpp"
#include "pages/pages.hpp"

namespace ravo::desktop {
namespace {

constexpr const char* kScheme = "ravo-pages";
const std::string kOrigin = std::string(kScheme) + "://window/";

void serve(WebKitURISchemeRequest* request, void*) {
    const auto file = pages::embedded_file(webkit_uri_scheme_request_get_path(request));
    if (!file) {
        const Failure missing(
            g_error_new_literal(G_IO_ERROR, G_IO_ERROR_NOT_FOUND, "no such page"));
        webkit_uri_scheme_request_finish_error(request, missing.get());
        return;
    }
    const auto size = static_cast<gssize>(file->content.size());
    const Object<GInputStream> content(
        g_memory_input_stream_new_from_data(file->content.data(), size, nullptr));
    webkit_uri_scheme_request_finish(request, content.get(), size,
                                     std::string(file->content_type).c_str());
}

}  // namespace

void serve_pages(WebKitWebContext* context) {
    webkit_web_context_register_uri_scheme(context, kScheme, serve, nullptr, nullptr);
    WebKitSecurityManager* security = webkit_web_context_get_security_manager(context);
    webkit_security_manager_register_uri_scheme_as_secure(security, kScheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, kScheme);
}

std::string page_address(std::string_view page) {
    return kOrigin + std::string(page);
}

bool is_own_page(const char* address) {
    return address && std::string_view(address).starts_with(kOrigin);
}

}  // namespace ravo::desktop

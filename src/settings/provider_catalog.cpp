#include "settings/provider_catalog.hpp"

#include <algorithm>

#include "core/text.hpp"

namespace ravo::settings {
namespace {

constexpr VendorEntry kVendors[] = {
    {"modelscope", "https://api-inference.modelscope.cn/v1", "https://api-inference.modelscope.cn"},
    {"deepseek", "https://api.deepseek.com/v1", "https://api.deepseek.com/anthropic"},
    {"dashscope", "https://dashscope.aliyuncs.com/compatible-mode/v1",
     "https://dashscope.aliyuncs.com/apps/anthropic"},
    {"moonshot", "https://api.moonshot.cn/v1", "https://api.moonshot.cn/anthropic"},
    {"zhipu", "https://open.bigmodel.cn/api/paas/v4", "https://open.bigmodel.cn/api/anthropic"},
    {"volcengine", "https://ark.cn-beijing.volces.com/api/coding/v3",
     "https://ark.cn-beijing.volces.com/api/coding"},
    {"siliconflow", "https://api.siliconflow.cn/v1", "https://api.siliconflow.cn"},
    {"minimax", "https://api.minimaxi.com/v1", "https://api.minimaxi.com/anthropic"},
    {"baichuan", "https://api.baichuan-ai.com/v1", std::nullopt, true},
    {"stepfun", "https://api.stepfun.com/v1", std::nullopt},
    {"lingyi", "https://api.lingyiwanwu.com/v1", std::nullopt},
    {"tencent", "https://api.hunyuan.cloud.tencent.com/v1", std::nullopt, true},
};

}  // namespace

const VendorEntry* vendor_by_id(std::string_view id) {
    const auto* entry = std::find_if(std::begin(kVendors), std::end(kVendors),
                                     [&](const VendorEntry& vendor) { return vendor.id == id; });
    return entry == std::end(kVendors) ? nullptr : entry;
}

bool is_volcengine_address(std::string_view address) {
    return core::contains(address, "volces.com");
}

std::string resolve_models_list_url(std::string_view base_url) {
    const std::string_view base = core::trim_end(core::trim(base_url), '/');
    const bool versioned = base.ends_with("/v1") || base.ends_with("/v4") ||
                           base.ends_with("/api/v3") || base.ends_with("/coding/v3") ||
                           (base.ends_with("/v3") && is_volcengine_address(base));
    return std::string(base) + (versioned ? "/models" : "/v1/models");
}

std::optional<std::string> models_discovery_unsupported_reason(std::string_view base_url) {
    const std::string base = core::ascii_lower(core::trim_end(core::trim(base_url), '/'));
    if (!core::contains(base, "/api/plan/") && !base.ends_with("/plan/v3")) return std::nullopt;
    return "该接入点为套餐（Agent/Coding Plan）端点，无公开模型列表接口，请手动填写 Model Name";
}

}  // namespace ravo::settings

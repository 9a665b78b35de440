/*
 * Reads the update source, a JSON record, from the file that RAVO_UPDATE_SOURCE names or else from
 * the text built into the program, and decides which addresses may be fetched.
 */
#include "updates/source.hpp"

#include "core/files.hpp"

namespace ravo::updates {
namespace {

constexpr const char* kOfThisBuild =
#include "updates/build_source.inc"
    ;

}  // namespace

core::Result<Source> Source::find(const core::Environment& environment) {
    std::string text = kOfThisBuild;
    if (const auto file = environment.get("RAVO_UPDATE_SOURCE")) {
        auto read = core::read_file(*file);
        // A named file that can't be read is an error. The built-in source doesn't step in for it.
        if (!read) return core::wrap("无法读取更新来源", read.error());
        text = std::move(*read);
    }
    if (text.empty()) return core::Error{"此版本没有更新来源，请从获取它的地方更新"};
    auto source = core::read_json<Source>(text);
    if (!source) return core::wrap("更新来源格式错误", source.error());
    return source;
}

bool Source::allows(std::string_view address) const {
    return address.starts_with("https://") ||
           (allow_http && address.starts_with("http://127.0.0.1:"));
}

}  // namespace ravo::updates

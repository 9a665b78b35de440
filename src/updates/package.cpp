#include "updates/package.hpp"

#include <archive.h>
#include <archive_entry.h>
#include <fmt/format.h>
#include <unistd.h>

#include <memory>

#include "core/files.hpp"
#include "core/json.hpp"
#include "core/text.hpp"
#include "platform/opener.hpp"
#include "platform/spawn.hpp"

namespace ravo::updates {

namespace fs = std::filesystem;
using core::Result;

namespace {

const fs::path kDefaultTarget = "/Applications/RAVO.app";

// The arguments are the process id, the new bundle, the target and the program's path inside a
// bundle. The new files are copied beside the target before anything is moved, so a full disk does
// no harm. If only the target itself can be written to, the new files are copied over the old ones.
constexpr std::string_view kFinish = R"sh(#!/bin/bash
pid=$1 new=$2 target=$3 program=$4
while kill -0 "$pid" 2>/dev/null; do sleep 0.4; done
sleep 0.8
next=$target.new old=$target.old
rm -rf "$next"
if mkdir "$next" 2>/dev/null; then
    if cp -a "$new/." "$next/"; then
        rm -rf "$old"
        [ ! -e "$target" ] || mv "$target" "$old"
        mv "$next" "$target" && rm -rf "$old"
    fi
    [ -e "$target" ] || mv "$old" "$target"
    rm -rf "$next"
else
    cp -a "$new/." "$target/"
fi
if [ "$(uname)" = Darwin ]; then exec open "$target"; fi
exec "$target/$program"
)sh";

struct CloseArchive {
    void operator()(archive* opened) const { archive_free(opened); }
};
using Archive = std::unique_ptr<archive, CloseArchive>;

core::Error failed_to_unpack(archive* opened) {
    const char* why = archive_error_string(opened);
    return {"解压失败", why ? why : "unknown reason"};
}

// Fails when an entry would be written outside the folder, by its name or through a link.
Result<void> unpack(const fs::path& package, const fs::path& folder) {
    const Archive from(archive_read_new()), to(archive_write_disk_new());
    archive_read_support_format_zip(from.get());
    archive_write_disk_set_options(to.get(), ARCHIVE_EXTRACT_PERM | ARCHIVE_EXTRACT_TIME |
                                                 ARCHIVE_EXTRACT_SECURE_SYMLINKS |
                                                 ARCHIVE_EXTRACT_SECURE_NODOTDOT);
    if (archive_read_open_filename(from.get(), package.c_str(), 64 * 1024) != ARCHIVE_OK)
        return failed_to_unpack(from.get());
    for (archive_entry* entry = nullptr;;) {
        const int next = archive_read_next_header(from.get(), &entry);
        if (next == ARCHIVE_EOF) return {};
        if (next != ARCHIVE_OK) return failed_to_unpack(from.get());
        const fs::path name = archive_entry_pathname(entry);
        const char* link = archive_entry_symlink(entry);
        const fs::path leads_to = link ? (name.parent_path() / link).lexically_normal() : name;
        if (name.is_absolute() || leads_to.is_absolute() || *leads_to.begin() == "..")
            return core::Error{"解压失败", "an entry leads out of the package"};
        archive_entry_set_pathname(entry, (folder / name).c_str());
        if (archive_read_extract2(from.get(), entry, to.get()) != ARCHIVE_OK)
            return failed_to_unpack(from.get());
    }
}

bool is_writable(const fs::path& folder) {
    const fs::path probe = folder / ".ravo_write_probe";
    const bool written = core::replace_file(probe, "ok").has_value();
    std::error_code ignored;
    fs::remove(probe, ignored);
    return written;
}

std::optional<fs::path> running_bundle(fs::path path) {
    for (int i = 0; i < 5 && path.has_relative_path(); ++i, path = path.parent_path())
        if (path.extension() == ".app") return path;
    return std::nullopt;
}

// Returns the first application folder ("*.app"). It may be four folders deep at most.
std::optional<fs::path> find_app_bundle(const fs::path& folder, int depth = 0) {
    std::error_code error;
    if (depth > 4) return std::nullopt;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        if (entry->path().extension() == ".app") return entry->path();
        if (entry->symlink_status(error).type() != fs::file_type::directory) continue;
        if (auto found = find_app_bundle(entry->path(), depth + 1)) return found;
    }
    return std::nullopt;
}

// Returns the bundle of the running program, or else the usual place for programs. Returns nothing
// when both are write-protected.
std::optional<fs::path> install_target(const fs::path& running) {
    std::error_code error;
    if (auto bundle = running_bundle(running); bundle && is_writable(*bundle)) return bundle;
    const bool there = fs::exists(kDefaultTarget, error);
    if (is_writable(there ? kDefaultTarget : kDefaultTarget.parent_path())) return kDefaultTarget;
    return std::nullopt;
}

}  // namespace

Result<std::string> sanitize_file_component(std::string_view text, std::string_view label) {
    constexpr std::string_view kPlain =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+-._";
    const std::string_view name = core::trim(text);
    const bool plain = !name.empty() && name.size() <= 128 &&
                       name.find_first_not_of(kPlain) == name.npos && !core::contains(name, "..") &&
                       name.front() != '.' && name.back() != '.';
    if (!plain) return core::Error{fmt::format("{}不合法，已拒绝：{}", label, core::quoted(text))};
    return std::string(name);
}

Result<fs::path> safe_package_path(const fs::path& staging, std::string_view name) {
    const auto file = sanitize_file_component(name, "更新包文件名");
    if (!file) return file.error();
    std::error_code error;
    const fs::path folder = fs::canonical(staging, error);
    if (error) return core::Error{"无法解析 " + staging.string(), error.message()};
    const fs::path path = folder / *file;
    if (fs::is_symlink(path, error)) return core::Error{"更新包目标是符号链接，已拒绝"};
    return path;
}

Result<Installed> apply_package(const fs::path& package, const fs::path& running,
                                const core::Environment& environment) {
    const fs::path extracted = package.parent_path() / "extracted";
    std::error_code error;
    fs::remove_all(extracted, error);
    if (auto made = core::make_directories(extracted); !made) return made.error();
    if (auto unpacked = unpack(package, extracted); !unpacked) return unpacked.error();
    const auto bundle = find_app_bundle(extracted);
    if (!bundle) return core::Error{"压缩包中未找到 .app"};

    const auto target = install_target(running);
    if (!target) {
        if (auto shown = platform::open_path(bundle->parent_path(), environment); !shown)
            return shown.error();
        return Installed{fmt::format("已下载新版本到 {}。请将「{}」拖入「应用程序」后重新打开。",
                                     extracted.string(), bundle->filename().string())};
    }
    const fs::path script = package.parent_path() / "ravo-finish-update.sh";
    if (auto written = core::replace_file(script, kFinish); !written) return written.error();
    const auto own_bundle = running_bundle(running);
    const std::string program =
        own_bundle ? running.lexically_relative(*own_bundle).string() : "ravo";
    const auto started =
        platform::start_detached({"/bin/bash",
                                  {script, std::to_string(::getpid()), *bundle, *target, program},
                                  environment});
    if (!started) return core::wrap("无法启动更新脚本", started.error());
    return Installed{
        fmt::format("已准备安装到 {}。应用即将退出，完成后会自动打开新版本。", target->string()),
        true};
}

}  // namespace ravo::updates

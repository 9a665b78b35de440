#include "cli/commands.hpp"

namespace ravo::cli {
namespace {

Command webui() {
    return group("webui", "管理 WebUI 配置开关（持久化；GUI 启动按此自动监听）",
                 {command("on", "启用 WebUI（写入配置；GUI 下次启动自动监听）", webui_on,
                          {option("port", &WebuiOn::port, "WebUI 监听端口（默认沿用配置）")}),
                  command("off", "关闭 WebUI（写入配置）", webui_off),
                  command("status", "查看当前 WebUI 开关、端口与访问地址", webui_status)});
}

Command me() {
    return group(
        "me", "小ra：无界面发消息（自动检测本机 OS）",
        {command("status", "查看当前工作目录与是否有待确认写入", me_status),
         command("send", "发一条消息给小ra（走模型；长写入请用 run）", me_send,
                 {value("MESSAGE", &MeSend::message, "用户消息"),
                  option("auto-write", &MeSend::auto_write,
                         "自动同意会改文件的命令（等同 UI「自动同意」）"),
                  option("lang", &MeSend::lang, "语言：zh / en（默认 zh）"),
                  option("project", &MeSend::project, "切换到指定项目后再发")}),
         command(
             "run", "在小ra 当前工作目录直接跑 shell（不经模型；Win/macOS/Linux 用本机 shell）",
             me_run,
             {value("COMMAND", &MeRun::command,
                    "shell 命令（macOS/Linux 为 bash；Windows 优先 Git Bash，否则 PowerShell）"),
              option("project", &MeRun::project, "切换到指定项目后再跑"),
              option("open", &MeRun::open, "跑完后用系统默认应用打开该相对/绝对路径（跨平台）")})});
}

Command env() {
    return group(
        "env", "",
        {command("status", "", env_status),
         command("install", "", env_install,
                 {option("start-gateway", &EnvInstall::start_gateway,
                         "网关未运行时自动在后台启动 ravo-cli serve")}),
         command("repair", "", env_repair, {option("start-gateway", &EnvRepair::start_gateway)}),
         command("uninstall", "", env_uninstall), command("print", "", env_print),
         command("profiles", "", env_profiles),
         command("apply", "", env_apply,
                 {value("PROFILE", &EnvApply::profile),
                  option("start-gateway", &EnvApply::start_gateway)})});
}

Command skill() {
    return group(
        "skill", "",
        {command("search", "搜索 RAVO 技能仓中的技能", skill_search,
                 {value("KEYWORD", &SkillSearch::keyword)}),
         command("list", "列出本地已安装的技能", skill_list),
         command("info", "查看技能详情", skill_info, {value("SKILL_ID", &SkillInfo::skill_id)}),
         command("install", "安装技能", skill_install,
                 {value("SKILL_ID", &SkillInstall::skill_id)}),
         command("uninstall", "卸载技能", skill_uninstall,
                 {value("SKILL_ID", &SkillUninstall::skill_id)}),
         command("mount", "挂载技能到 Agent", skill_mount,
                 {value("SKILL_ID", &SkillMount::skill_id), option("target", &SkillMount::target)}),
         command("suggest", "基于项目上下文推荐技能", skill_suggest)});
}

Command team() {
    return group(
        "team", "企业 / 团队内网部署：生成强密钥 + 开启局域网 + 打印员工接入片段",
        {command("setup", "配置内网共享网关并打印员工端接入命令", team_setup,
                 {option("port", &TeamSetup::port, "指定内网监听端口（默认沿用配置端口）")}),
         command("service", "仅打印 Linux systemd 服务单元（用于服务器常驻）", team_service)});
}

}  // namespace

const Command& ravo_cli() {
    static const Command root = group(
        "ravo-cli", "RAVO gateway CLI",
        {command("init", "", init,
                 {option("base-url", &Init::base_url), option("api-key", &Init::api_key),
                  option("model", &Init::model)}),
         command("status", "", status),
         command("serve", "", serve,
                 {option("host", &Serve::host), option("port", &Serve::port),
                  option("lan", &Serve::lan,
                         "绑定 0.0.0.0，允许局域网访问；非回环绑定时强制要求客户端 API Key"),
                  option("webui", &Serve::webui, "启动局域网 WebUI（仅本次运行生效，不写入配置）"),
                  option("webui-port", &Serve::webui_port,
                         "WebUI 监听端口（仅本次运行生效；默认取配置 webui_port，初始 8788）")}),
         webui(), command("test", "", test), me(), env(), skill(), team()});
    return root;
}

}  // namespace ravo::cli

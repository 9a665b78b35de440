#include "cli/commands.hpp"

namespace ravo::cli {

using enum Form;

const std::vector<Command>& all_commands() {
    static const std::vector<Command> commands = {
        {"", "RAVO gateway CLI"},
        {"init", "", init, {{Text, "base-url"}, {Text, "api-key"}, {Text, "model"}}},
        {"status", "", status},
        {"serve",
         "",
         serve,
         {{Text, "host"},
          {Port, "port"},
          {Flag, "lan", "绑定 0.0.0.0，允许局域网访问；非回环绑定时强制要求客户端 API Key"},
          {Flag, "webui", "启动局域网 WebUI（仅本次运行生效，不写入配置）"},
          {Port, "webui-port",
           "WebUI 监听端口（仅本次运行生效；默认取配置 webui_port，初始 8788）"}}},

        {"webui", "管理 WebUI 配置开关（持久化；GUI 启动按此自动监听）"},
        {"webui on",
         "启用 WebUI（写入配置；GUI 下次启动自动监听）",
         webui_on,
         {{Port, "port", "WebUI 监听端口（默认沿用配置）"}}},
        {"webui off", "关闭 WebUI（写入配置）", webui_off},
        {"webui status", "查看当前 WebUI 开关、端口与访问地址", webui_status},

        {"test", "", test},

        {"me", "小ra：无界面发消息（自动检测本机 OS）"},
        {"me status", "查看当前工作目录与是否有待确认写入", me_status},
        {"me send",
         "发一条消息给小ra（走模型；长写入请用 run）",
         me_send,
         {{Value, "MESSAGE", "用户消息"},
          {Flag, "auto-write", "自动同意会改文件的命令（等同 UI「自动同意」）"},
          {Text, "lang", "语言：zh / en（默认 zh）", "zh"},
          {Text, "project", "切换到指定项目后再发"}}},
        {"me run",
         "在小ra 当前工作目录直接跑 shell（不经模型；Win/macOS/Linux 用本机 shell）",
         me_run,
         {{Value, "COMMAND",
           "shell 命令（macOS/Linux 为 bash；Windows 优先 Git Bash，否则 PowerShell）"},
          {Text, "project", "切换到指定项目后再跑"},
          {Text, "open", "跑完后用系统默认应用打开该相对/绝对路径（跨平台）"}}},

        {"env", ""},
        {"env status", "", env_status},
        {"env install",
         "",
         env_install,
         {{Flag, "start-gateway", "网关未运行时自动在后台启动 ravo-cli serve"}}},
        {"env repair", "", env_repair, {{Flag, "start-gateway"}}},
        {"env uninstall", "", env_uninstall},
        {"env print", "", env_print},
        {"env profiles", "", env_profiles},
        {"env apply", "", env_apply, {{Value, "PROFILE"}, {Flag, "start-gateway"}}},

        {"skill", ""},
        {"skill search", "搜索 RAVO 技能仓中的技能", skill_search, {{Value, "KEYWORD"}}},
        {"skill list", "列出本地已安装的技能", skill_list},
        {"skill info", "查看技能详情", skill_info, {{Value, "SKILL_ID"}}},
        {"skill install", "安装技能", skill_install, {{Value, "SKILL_ID"}}},
        {"skill uninstall", "卸载技能", skill_uninstall, {{Value, "SKILL_ID"}}},
        {"skill mount",
         "挂载技能到 Agent",
         skill_mount,
         {{Value, "SKILL_ID"}, {Text, "target", "", "both"}}},
        {"skill suggest", "基于项目上下文推荐技能", skill_suggest},

        {"team", "企业 / 团队内网部署：生成强密钥 + 开启局域网 + 打印员工接入片段"},
        {"team setup",
         "配置内网共享网关并打印员工端接入命令",
         team_setup,
         {{Port, "port", "指定内网监听端口（默认沿用配置端口）"}}},
        {"team service", "仅打印 Linux systemd 服务单元（用于服务器常驻）", team_service},
    };
    return commands;
}

}  // namespace ravo::cli

// Says why the user may only look, and what to do instead.
import { anyModel, config } from "../data";
import { isColleague, logout } from "../invoke";
import { useFresh } from "../latest";
import { Notice } from "./Notice";

export const WhoMayChange = () =>
    isColleague ? (
        <Notice
            quiet
            way={
                <button type="button" class="quiet" onClick={logout}>
                    退出登录
                </button>
            }
        >
            把这个地址和你的密钥填进你的程序，模型名填 {anyModel.value}。这里只能看。
        </Notice>
    ) : ["localhost", "127.0.0.1"].includes(location.hostname) ? (
        <Notice quiet>RAVO 是用另一个用户运行的，请用那个用户登录。</Notice>
    ) : (
        <ForManager />
    );

function ForManager() {
    useFresh(config);
    // Behind a proxy, the page's address may have no port.
    const port = location.port || config.value?.webui_port;
    if (!port) return null;
    const here = `127.0.0.1:${port}`;
    return (
        <Notice quiet>
            这些是运行 RAVO 那台电脑上的 Agent，只能在那台电脑上改。没有屏幕就用 ssh -L {port}:{here}{" "}
            {location.hostname}，再打开 http://{here}。
        </Notice>
    );
}

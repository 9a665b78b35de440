// Says why the user may only look, and what to do instead.
import { anyModel } from "../data";
import { caller, isColleague, logout, useOwnersLogin } from "../invoke";
import { Notice } from "./Notice";

const { hostname, port } = location;
const here = `127.0.0.1:${port}`;
const elsewhere =
    "这些是运行 RAVO 那台电脑上的 Agent，只能在那台电脑上改。" +
    `没有屏幕就用 ssh -L ${port}:${here} ${hostname}，再打开 http://${here}。`;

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
    ) : (
        <Notice quiet>{caller === "other-user" ? useOwnersLogin : elsewhere}</Notice>
    );

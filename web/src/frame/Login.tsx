// The login of the console. The user needs a key that clients of the gateway use.
import { useState } from "preact/hooks";
import { login } from "../invoke";
import { Mascot } from "../parts/Mascot";
import * as css from "./Login.module.css";

const whereItIs =
    "密钥是运行 RAVO 的电脑上 ~/Library/Application Support/ravo/config.toml 里的 " +
    "gateway_client_api_key，也在 RAVO 窗口的「接管 → 访问密钥」里。" +
    "别人的 RAVO，就用他发给你的那把。";

export function Login() {
    const [key, type] = useState("");
    const [wrong, explain] = useState("");
    const enter = async (event: Event) => {
        event.preventDefault();
        try {
            explain((await login(key)) ? "" : "密钥不对。");
        } catch (failure) {
            explain(String(failure));
        }
    };
    return (
        <main class={css.login}>
            <Mascot width={96} />
            <h1>RAVO 网页控制台</h1>
            <form onSubmit={enter}>
                <input
                    type="password"
                    aria-label="访问密钥"
                    placeholder="访问密钥"
                    autocomplete="current-password"
                    aria-invalid={wrong !== ""}
                    autofocus
                    value={key}
                    onInput={(event) => type(event.currentTarget.value)}
                />
                <button class="primary">登录</button>
            </form>
            <output>{wrong}</output>
            <small>{whereItIs}</small>
        </main>
    );
}

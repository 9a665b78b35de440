// Whether the gateway runs, and where.
import { Latest, useFresh } from "../latest";
import * as css from "./GatewayState.module.css";
import { LiveDot } from "./LiveDot";

const status = new Latest("get_clients_env_status");

export function GatewayState() {
    useFresh(status, 5000);
    const now = status.value;
    return (
        <div class={css.gateway}>
            {now && (
                <>
                    <LiveDot
                        state={now.gateway_reachable ? "good" : "off"}
                        word={now.gateway_reachable ? "运行中" : "已停止"}
                    />
                    <small>{now.listen_url.replace(/^https?:\/\//, "")}</small>
                </>
            )}
        </div>
    );
}

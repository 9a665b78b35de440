// Shows whether the gateway runs and at which address. Its switch starts and stops it.
import { useEffect, useState } from "preact/hooks";
import { gateway, gatewayState, status, turnGateway, turning } from "../data";
import { useFresh } from "../latest";
import { Question } from "../parts/Confirm";
import { LiveDot } from "../parts/LiveDot";
import { Switch } from "../parts/Switch";
import * as css from "./GatewayState.module.css";

const words = { true: "正在启动…", false: "正在停止…" };

export function GatewayState() {
    useFresh(gatewayState, 2000);
    const now = gateway.value;
    const onTheWay = status.value?.traffic.active_requests ?? 0;
    const [asking, ask] = useState(false);
    useEffect(() => {
        if (!onTheWay) ask(false);
    }, [onTheWay]);
    // Asks before stopping when requests are still waiting for answers.
    const turn = async (on: boolean) => (!on && onTheWay ? ask(true) : turnGateway(on));
    if (!now) return <div class={css.gateway} />;
    // When the last question failed, the state may be out of date.
    const lost = gatewayState.failure.value !== "";
    const word = lost ? "连不上" : now.running ? "运行中" : "已停止";
    return (
        <div class={css.gateway}>
            <LiveDot
                state={now.running && !lost ? "good" : "off"}
                word={turning.value === undefined ? word : words[`${turning.value}`]}
            />
            <Switch label="网关" on={now.running} turn={turn} />
            <small>{now.url.replace(/^https?:\/\//, "")}</small>
            {asking && onTheWay > 0 && (
                <Question
                    ask={`${onTheWay} 个请求还没答完。停了以后，新的没人接。`}
                    yes="停止"
                    no="等等"
                    act={() => turnGateway(false)}
                    close={() => ask(false)}
                />
            )}
        </div>
    );
}

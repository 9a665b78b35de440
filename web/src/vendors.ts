// The names of the vendors. Their addresses come from the program.
import { vendors } from "./commands";

const names: Record<string, string> = {
    baichuan: "百川",
    dashscope: "阿里云百炼",
    deepseek: "DeepSeek",
    lingyi: "零一万物",
    minimax: "MiniMax",
    modelscope: "魔搭",
    moonshot: "Moonshot",
    siliconflow: "硅基流动",
    stepfun: "阶跃星辰",
    tencent: "腾讯混元",
    volcengine: "火山方舟",
    zhipu: "智谱",
};

export const vendorName = (id: string) => names[id] ?? id;
export const vendorOf = (id: string) => vendors.find((vendor) => vendor.id === id);
export { vendors };

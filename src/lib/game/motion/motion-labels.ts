/** The words of the motion catalogue that menus show, and that therefore have translations. */
import type { MotionDefinition } from "./motion-definition.ts";

export const MUSIC_LABELS = { recording: "原配乐", score: "原创节拍配乐", soft: "原创轻律动配乐" };

export const STUDIO_LABELS = {
  pjsk: "PJSK 元气舞",
  gokuraku: "极乐净土",
  kungfu: "功夫律动",
  shuffle: "闪身步",
  "beat-it": "Beat It",
  "magic-melody": "奇迹舞步",
};

export type ScoredRow = [
  clip: string,
  label: string,
  description: string,
  music: MotionDefinition["music"],
];

/** Those with an arrangement are dances; the others are small daily motions. */
export const SCORED: ScoredRow[] = [
  ["chicken-banana", "Chicken Banana", "轻快摆臂 · 趣味热舞", "pop"],
  ["toothless", "无牙仔摇摆", "松弛摇摆 · 网络热门", "funk"],
  ["mamushi", "Mamushi", "青春律动 · 热门挑战", "pop"],
  ["sugar", "Sugar On My Tongue", "随性卡点 · 流行舞", "funk"],
  ["khong-sao-ca", "Khong Sao Ca", "轻松律动 · 随心踏步", "pop"],
  ["im-legit", "I'm Legit", "轻快律动 · 热门挑战", "pop"],
  ["penguins", "企鹅舞", "趣味踏步 · 网络热门", "pop"],
  ["jellyfish", "Jellyfish Jam", "自在摆动 · 趣味律动", "funk"],
  ["gang-gang", "Gang Gang", "流行律动 · 轻快卡点", "pop"],
  ["freestyle", "青春 Freestyle", "随性街舞 · 自由节奏", "funk"],
  ["sugar-v2", "Sugar · 另一段", "流行舞 · 第二段编排", "funk"],
  ["gangnam", "江南 Style", "经典骑马舞 · 完整动捕", "pop"],
  ["stretch", "伸个懒腰", "慢慢伸展 · 放松肩背", "soft"],
  ["unwind", "舒展肩颈", "轻松活动 · 自然停顿", "soft"],
  ["laugh", "开怀一笑", "自然笑姿 · 轻松互动", "soft"],
];

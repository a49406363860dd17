import type { ActionKind } from "../action-kinds.ts";

export interface SharedMotion {
  id: string;
  label: string;
  /** Without one, the id decides. */
  kind?: ActionKind;
  group: "daily" | "social" | "emotion" | "dance";
  /** Seconds. */
  duration: number;
  tags: readonly string[];
  pack: string;
  loop: boolean;
}

const standing = (
  name: string,
  label: string,
  group: SharedMotion["group"],
  duration: number,
): SharedMotion => ({
  id: `rocketbox-f-${name}`,
  label,
  group,
  duration,
  tags: ["standing"],
  pack: "rocketbox",
  loop: false,
});

/** Gestures and idle clips that every resident shares. */
export const sharedMotions: readonly SharedMotion[] = [
  standing("idle-touch-hair-01", "理头发", "daily", 4),
  standing("idle-scratch-head-01", "挠挠头", "daily", 4),
  standing("idle-dust-01", "掸衣服", "daily", 4.5),
  standing("idle-touch-face-01", "摸摸脸", "daily", 4),
  standing("idle-shake-arms-01", "松松手", "daily", 3.5),
  standing("idle-roll-head-02", "转转脖子", "daily", 5),
  standing("gestic-listen-accept-01", "点点头", "social", 2.5),
  standing("gestic-shrug-01", "耸耸肩", "emotion", 2.5),
];

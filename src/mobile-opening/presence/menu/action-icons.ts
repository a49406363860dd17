import {
  Armchair,
  BedSingle,
  Check,
  CircleDot,
  createElement,
  Dog,
  Footprints,
  Hand,
  HandHeart,
  HandHelping,
  Heart,
  MessageCircle,
  MoveUp,
  Music2,
  NotebookPen,
  PartyPopper,
  PawPrint,
  PersonStanding,
  RotateCw,
  ScanFace,
  Smile,
  Sparkles,
  Sprout,
  Wind,
  X,
} from "lucide";
import { actionKind } from "../../../lib/game/action-kinds.ts";

const DRAWINGS = {
  armchair: Armchair,
  "bed-single": BedSingle,
  check: Check,
  "circle-dot": CircleDot,
  dog: Dog,
  footprints: Footprints,
  hand: Hand,
  "hand-heart": HandHeart,
  "hand-helping": HandHelping,
  heart: Heart,
  "message-circle": MessageCircle,
  "move-up": MoveUp,
  "music-2": Music2,
  "notebook-pen": NotebookPen,
  "party-popper": PartyPopper,
  "paw-print": PawPrint,
  "person-standing": PersonStanding,
  "rotate-cw": RotateCw,
  "scan-face": ScanFace,
  smile: Smile,
  sparkles: Sparkles,
  sprout: Sprout,
  wind: Wind,
  x: X,
};

type ActionSymbol = keyof typeof DRAWINGS;

const IDS: [ActionSymbol, ...string[]][] = [
  ["sparkles", "interaction-menu", "pet-groom"],
  ["footprints", "free-activity", "pet-run"],
  ["hand", "wave", "gentle-wave", "highfive", "pet-stay"],
  ["move-up", "stretch"],
  ["person-standing", "idle", "ual2-idle-no-loop"],
  ["scan-face", "idleLook"],
  ["armchair", "relax", "pet-sit"],
  ["notebook-pen", "read", "note"],
  ["bed-single", "sleep", "pet-rest"],
  ["sprout", "plant", "tend"],
  ["heart", "heart"],
  ["party-popper", "cheer"],
  ["smile", "shy"],
  ["rotate-cw", "spin"],
  ["hand-heart", "propose", "hug"],
  ["message-circle", "chat", "pet-howl"],
  ["paw-print", "pet-auto"],
  ["dog", "pet-bark"],
  ["check", "ual2-yes"],
];

const CAPTURED = /^rocketbox-[fm]-(.*)/;
const CAPTURED_SYMBOLS: [RegExp, ActionSymbol][] = [
  [/^wave-/, "hand"],
  [/^(cheer|claphands)-/, "party-popper"],
  [/^gestic-listen-accept-/, "check"],
  [/^gestic-listen-deny-/, "x"],
  [/^gestic-shrug-/, "hand-helping"],
  [/^idle-(touch-hair|scratch-head|touch-face)-/, "scan-face"],
  [/^idle-(dust|shake-arms)-/, "wind"],
  [/^idle-roll-head-/, "rotate-cw"],
  [/^invite-sit$/, "armchair"],
];

export function presenceActionSymbol(action: unknown): ActionSymbol {
  const id = typeof action === "string" ? action.replace(/^motion:/, "") : "";
  const clip = CAPTURED.exec(id)?.[1] ?? "";
  return (
    IDS.find((row) => row.includes(id, 1))?.[0] ??
    CAPTURED_SYMBOLS.find(([pattern]) => pattern.test(clip))?.[1] ??
    (actionKind(id) === "dance" ? "music-2" : "circle-dot")
  );
}

/** The markup of a line icon in the text's colour. */
export function presenceActionIcon(action: unknown): string {
  const frame = { "stroke-width": 1.7, "aria-hidden": "true", focusable: "false" };
  return createElement(DRAWINGS[presenceActionSymbol(action)], frame).outerHTML;
}

/** No action has a glyph file of its own, so each shows its line icon. */
export const npcActionIcon = presenceActionIcon;

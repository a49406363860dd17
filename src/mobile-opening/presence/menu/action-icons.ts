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
import { actionKind, danceClips } from "../../../lib/game/action-kinds.ts";
import { roamUrl } from "../roam-assets.ts";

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

const actionId = (action: unknown) =>
  typeof action === "string" ? action.replace(/^motion:/, "") : "";

export function presenceActionSymbol(action: unknown): ActionSymbol {
  const id = actionId(action);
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

/** Dances and pets' motions are shown in a pose of their own, any other action by its line icon. */
export function npcActionIcon(action: unknown): string {
  const id = actionId(action);
  const hasGlyph = danceClips.includes(id) || id.startsWith("pet-motion-");
  if (!hasGlyph) return presenceActionIcon(action);
  const file = roamUrl(`assets/motions/icons/${id}.svg?v=20261014-glyph2`);
  return `<i class="npc-action-glyph" aria-hidden="true" style="--npc-action-mask: url('${file}')"></i>`;
}

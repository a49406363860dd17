/** A performance, a gesture that the visitor chooses, or what a resident does unasked. */
export type ActionKind = "dance" | "signature" | "micro";

/** The kinds that a visitor can choose from, in the order of the menu's tabs. */
export const manualActionKinds = Object.freeze([
  Object.freeze({ id: "signature", label: "动作", en: "Actions" }),
  Object.freeze({ id: "dance", label: "舞蹈", en: "Dance" }),
] as const);

type ActionLike = string | { kind?: unknown; id?: string; clip?: string } | null | undefined;

const numbered = (stem: string, count: number) =>
  Array.from({ length: count }, (_, index) => `${stem}-0${index + 1}`);

/** Dances with a captured clip of this name. */
export const danceClips: readonly string[] = [
  "chicken-banana",
  "toothless",
  "mamushi",
  "sugar",
  "khong-sao-ca",
  "im-legit",
  "penguins",
  "jellyfish",
  "gang-gang",
  "freestyle",
  "sugar-v2",
  "gangnam",
  "studio-pjsk",
  "studio-gokuraku",
  "studio-kungfu",
  "studio-shuffle",
  "studio-beat-it",
  "studio-magic-melody",
];

const DANCES = new Set(["dance", "horse", ...danceClips]);

const SIGNATURES = new Set([
  "wave",
  "gentle-wave",
  "heart",
  "cheer",
  "shy",
  "spin",
  "propose",
  "hug",
  "highfive",
  ...numbered("rocketbox-f-wave", 2),
  ...numbered("rocketbox-f-gestic-listen-accept", 5),
  ...numbered("rocketbox-f-gestic-listen-deny", 5),
  "rocketbox-m-gestic-listen-deny-06",
  ...numbered("rocketbox-f-gestic-shrug", 2),
  ...numbered("rocketbox-f-cheer", 5),
  ...numbered("rocketbox-f-claphands", 2),
  "rocketbox-f-invite-sit",
  "ual2-yes",
  "ual2-idle-no-loop",
]);

export function actionKind(action?: ActionLike): ActionKind {
  const { kind, id, clip } = typeof action === "string" ? { id: action } : (action ?? {});
  if (kind === "dance" || kind === "signature" || kind === "micro") return kind;
  const source = id || clip || "";
  // The stretch that a visitor asks for; "motion:stretch" is the one that happens by itself.
  if (source === "stretch") return "signature";
  const name = source.replace(/^motion:/, "");
  if (DANCES.has(name)) return "dance";
  return SIGNATURES.has(name) ? "signature" : "micro";
}

export const isManualAction = (action?: ActionLike): boolean => actionKind(action) !== "micro";

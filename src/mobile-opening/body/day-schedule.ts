export type RoutineId =
  "sleep" | "tired" | "relax" | "plant" | "read" | "stretch" | "stroll" | "idle";

export interface RoutineEntry<Anchor> {
  id: RoutineId;
  /** The source text that is announced when the activity starts. */
  label: string;
  /** The room's own anchor; absent on the floor. Reading without a seat has null. */
  anchor?: Anchor | null;
}

export type RoutineAnchors<Anchor> = Readonly<
  Partial<Record<"bed" | "work" | "relax" | "plant", Anchor | null>>
>;

/** How long the ambient mode keeps to one variation. */
export const AMBIENT_CYCLE_SECONDS = 28;

const HOUR = 60;

/** What the resident does at a time of day, given in minutes since midnight. */
export function routineAt<Anchor>(
  minutes: number,
  { bed, work, relax, plant }: RoutineAnchors<Anchor> = {},
): RoutineEntry<Anchor> {
  const tired = { id: "tired", label: "有点困了" } as const;
  const stroll = { id: "stroll", label: "在家走走" } as const;
  if (minutes >= 22 * HOUR || minutes < 7 * HOUR) {
    return bed ? { id: "sleep", label: "睡着了", anchor: bed } : tired;
  }
  if (minutes >= 21 * HOUR) return tired;
  if (minutes >= 18 * HOUR)
    return relax ? { id: "relax", label: "歇一会儿", anchor: relax } : stroll;
  if (minutes >= 16 * HOUR) return plant ? { id: "plant", label: "浇水", anchor: plant } : stroll;
  if (minutes >= 10.5 * HOUR) return { id: "read", label: "读一会儿书", anchor: work ?? null };
  return { id: "stretch", label: "舒展一下" };
}

/** Varies the hour's activity from cycle to cycle while somebody watches; sleep is left alone. */
export function ambientRoutine<Anchor>(
  base: RoutineEntry<Anchor>,
  { work, relax, plant }: RoutineAnchors<Anchor>,
  cycle: number,
): RoutineEntry<Anchor> {
  type Entry = RoutineEntry<Anchor>;
  if (base.id === "sleep") return base;
  const quiet: Entry = { id: "idle", label: "安静待一会儿" };
  const stretch: Entry = { id: "stretch", label: "活动一下肩颈" };
  const seated: Entry = relax ? { id: "relax", label: "坐一会儿", anchor: relax } : quiet;
  if (base.id === "tired") return [base, seated, quiet, stretch][cycle % 4];
  const reading: Entry = work ? { id: "read", label: "翻两页书", anchor: work } : stretch;
  const tending: Entry = plant
    ? { id: "plant", label: "看看植物", anchor: plant }
    : { id: "stroll", label: "在家慢慢走" };
  return [base, reading, tending, seated][cycle % 4];
}

/** What is said on the way to an activity. */
export function walkLabel(request: { id: string; label?: string; manual?: boolean }) {
  if (request.manual) return "这就过去";
  return request.id === "sleep" ? "准备休息" : request.label;
}

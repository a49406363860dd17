/** Times are seconds of the host's animation clock. */
export interface FeedbackSelection {
  id: string | undefined;
  /** Of the furniture; none for the floor. */
  key: string | undefined;
  start: number;
  end: number;
  arrived: boolean;
}

export interface ReportedActivity {
  manual?: boolean;
  targetKey?: string | null;
}

const ON_FLOOR = 3;
const ON_FURNITURE = 14;
const AFTER_ARRIVAL = 1.6;
const FADE = 0.5;

/** How long the visitor's last target stays marked. */
export function createPresenceFeedbackState() {
  let selected: FeedbackSelection | undefined;

  return {
    get selected(): Readonly<FeedbackSelection> | undefined {
      return selected;
    },
    show({ id, anchor }: { id?: string; anchor?: { key: string } | null }, time: number) {
      const end = time + (anchor ? ON_FURNITURE : ON_FLOOR);
      selected = { id, key: anchor?.key, start: time, end, arrived: false };
    },
    activity(id: string, details: ReportedActivity | undefined, time: number) {
      // Whoever gets up still reports the seat that they leave.
      if (!selected || typeof details?.manual !== "boolean" || id === "wake") return;
      if (!details.manual) selected = undefined;
      else if (
        id !== "walk" &&
        id === selected.id &&
        (details.targetKey ?? undefined) === selected.key
      ) {
        selected.arrived = true;
        selected.end = Math.min(selected.end, time + AFTER_ARRIVAL);
      }
    },
    sample(time: number) {
      if (selected && time >= selected.end) selected = undefined;
      if (!selected) return undefined;
      const age = Math.max(0, time - selected.start);
      return { ...selected, age, opacity: Math.min(1, (selected.end - time) / FADE) };
    },
    clear() {
      selected = undefined;
    },
  };
}
